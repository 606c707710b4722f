/*
 * Lets the user pick an outlet's store type scope from chips and, for an open market, the market
 * itself. It keeps no state: each choice goes to the caller as a partial change to merge into the
 * value.
 */
import { OpenMarketPicker } from '#features/outlets/setup/store-type-scope-fields.tsx';
import { STORE_TYPE_SCOPES } from '#services/outlets/store-type-scope.ts';
import { Banner, FilterChip, Row } from '#ui/index.ts';
import { Captioned } from './pieces.tsx';

interface Environment {
  storeTypeScope: string;
  openMarketId: string | null;
}

interface EnvironmentProps {
  value: Environment;
  countryCode: string;
  /**
   * Gets only the fields that change, so the caller must merge them and not replace the value.
   */
  onChange(changes: Partial<Environment>): void;
  autoFocus?: boolean;
  error?: string;
}

const LABEL = 'Operating Environment (store type scope)';

/**
 * Picking a scope other than open_market sends openMarketId null in the same change, because the
 * market picker then disappears and a market left behind could no longer be seen. Picking
 * open_market leaves the id alone. With autoFocus, the focus goes to the selected chip, or to the
 * first one while no scope is set.
 */
export function EnvironmentFields({ value, countryCode, onChange, autoFocus, error }: EnvironmentProps) {
  return (
    <>
      <Captioned label={LABEL}>
        <Row wrap role="group" aria-label={LABEL}>
          {STORE_TYPE_SCOPES.map(({ id, label }, index) => (
            <FilterChip
              key={id}
              autoFocus={autoFocus && (value.storeTypeScope ? id === value.storeTypeScope : index === 0)}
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
      {error && <Banner tone="danger">{error}</Banner>}
    </>
  );
}
