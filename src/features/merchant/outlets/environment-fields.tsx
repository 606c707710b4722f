import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { openMarketsQuery, STORE_TYPE_SCOPES } from '#services/outlets/store-type-scope.ts';
import { Banner, Button, FilterChip, Row, SearchableSelect } from '#ui/index.ts';
import { Captioned } from './pieces.tsx';

interface MarketPickerProps {
  value: string | null;
  countryCode: string;
  onChange(id: string): void;
}

export function OpenMarketPicker({ value, countryCode, onChange }: MarketPickerProps) {
  const markets = useCloudQuery(openMarketsQuery, { countryCode });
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
        meta: [region, country_name].filter(Boolean).join(' · '),
      }))}
      value={value}
      onChange={(id) => id && onChange(id)}
    />
  );
}

interface Environment {
  storeTypeScope: string;
  openMarketId: string | null;
}

interface EnvironmentProps {
  value: Environment;
  countryCode: string;
  onChange(changes: Partial<Environment>): void;
}

const LABEL = 'Operating Environment (store type scope)';

export function EnvironmentFields({ value, countryCode, onChange }: EnvironmentProps) {
  return (
    <>
      <Captioned label={LABEL}>
        <Row wrap role="group" aria-label={LABEL}>
          {STORE_TYPE_SCOPES.map(({ id, label }) => (
            <FilterChip
              key={id}
              label={label}
              selected={id === value.storeTypeScope}
              onPress={() => onChange({ storeTypeScope: id, ...(id !== 'open_market' && { openMarketId: null }) })}
            />
          ))}
        </Row>
      </Captioned>
      {value.storeTypeScope === 'open_market' && (
        <OpenMarketPicker
          value={value.openMarketId}
          countryCode={countryCode}
          onChange={(openMarketId) => onChange({ openMarketId })}
        />
      )}
    </>
  );
}
