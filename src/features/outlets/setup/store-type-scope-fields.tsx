/*
 * Asks where an outlet operates and, for an open market, which one. The fields keep no draft of
 * their own: each choice goes out through onChange as a complete scope, and the parent passes it
 * back in. The market query starts only once the open market option is chosen, because that is
 * when its picker mounts.
 */
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { SignupSection } from '#features/signup/kit/controls.tsx';
import { dotted } from '#lib/values.ts';
import { openMarketsQuery, STORE_TYPE_SCOPE_OPTIONS } from '#services/outlets/store-type-scope.ts';
import { Banner, Button, FilterChip, Row, SearchableSelect } from '#ui/index.ts';

interface MarketPickerProps {
  value: string | null;
  countryCode: string;
  onChange(id: string): void;
}

export function OpenMarketPicker({ value, countryCode, onChange }: MarketPickerProps) {
  const markets = useCloudQuery(openMarketsQuery, { countryCode });
  // An empty list still counts as data and gives the select below; this warning needs loading to
  // be over with no data at all.
  if (!markets.data && !markets.loading) {
    return (
      <Banner
        tone="warning"
        action={<Button size="sm" variant="secondary" title="Try again" onPress={markets.reload} />}
      >
        Could not load markets. Check your connection and try again.
      </Banner>
    );
  }
  // While markets load the select is disabled. An empty id is ignored, so a chosen market can be
  // replaced here but not cleared.
  return (
    <SearchableSelect
      label="Open market"
      hint="Required — pick the physical market for this outlet."
      searchPlaceholder="Search markets"
      emptyText="No markets match that search."
      disabled={markets.loading}
      options={(markets.data ?? []).map(({ id, name, region, country_name }) => ({
        id,
        label: name,
        meta: dotted(region, country_name),
      }))}
      value={value}
      onChange={(id) => id && onChange(id)}
    />
  );
}

interface Scope {
  storeTypeScope: string | null;
  openMarketId: string | null;
}

interface ScopeFieldsProps extends Scope {
  countryCode: string;
  error?: string;
  onChange(scope: Scope): void;
}

export function StoreTypeScopeFields(props: ScopeFieldsProps) {
  // Choosing anything but 'open_market' sets the market to null, so an old market can't go along
  // with a scope that has none. Pressing 'open_market' again keeps the market already picked.
  const { storeTypeScope, openMarketId, countryCode, error, onChange } = props;
  return (
    <SignupSection
      title="Where do you operate?"
      helper="Required — pick the setting that best describes your store location."
    >
      <Row wrap role="group" aria-label="Where do you operate?">
        {STORE_TYPE_SCOPE_OPTIONS.map(({ value, label }) => (
          <FilterChip
            key={value}
            label={label}
            selected={value === storeTypeScope}
            onPress={() =>
              onChange({ storeTypeScope: value, openMarketId: value === 'open_market' ? openMarketId : null })
            }
          />
        ))}
      </Row>
      {storeTypeScope === 'open_market' && (
        <OpenMarketPicker
          value={openMarketId}
          countryCode={countryCode}
          onChange={(id) => onChange({ storeTypeScope, openMarketId: id })}
        />
      )}
      {error && <Banner tone="danger">{error}</Banner>}
    </SignupSection>
  );
}
