// Where an outlet trades: in an open market, on its own, in a mall.
import * as v from 'valibot';
import { apiClient } from '#services/cloud/api-client.ts';
import { withQuery } from '#services/cloud/api-request.ts';
import { cloudQuery } from '#services/cloud/query.ts';
import { checked, listOf, textOrNull } from '#services/cloud/reply.ts';

/**
 * These values, the ids of STORE_TYPE_SCOPES and the literal 'open_market' in the two helpers
 * below have to stay the same strings; only the labels differ between the two lists.
 */
export const STORE_TYPE_SCOPE_OPTIONS = [
  { value: 'open_market', label: 'Open Market' },
  { value: 'standalone', label: 'Standalone' },
  { value: 'mall', label: 'Mall' },
  { value: 'other', label: 'Other' },
] as const;

/** The same, as the business's outlet settings word them. */
export const STORE_TYPE_SCOPES = [
  { id: 'open_market', label: 'Open Market' },
  { id: 'standalone', label: 'Standalone' },
  { id: 'mall', label: 'Mall Complex' },
  { id: 'other', label: 'Kiosk / Other' },
] as const;

/**
 * An open market is complete only with a market id beside it, while any other non-empty scope is
 * enough alone. So 'mall' passes without an id, 'open_market' with null does not, and a null or
 * empty scope fails.
 */
export const isStoreTypeScopeComplete = (scope: string | null | undefined, openMarketId?: string | null): boolean =>
  Boolean(scope) && (scope !== 'open_market' || Boolean(openMarketId));

/** The two columns as the cloud takes them. */
export const storeTypeScopeBody = (entry: { storeTypeScope: string | null; openMarketId: string | null }) => ({
  store_type_scope: entry.storeTypeScope || null,
  open_market_id: entry.storeTypeScope === 'open_market' ? entry.openMarketId : null,
});

const Markets = v.looseObject({
  markets: listOf(v.looseObject({ id: v.string(), name: v.string(), region: textOrNull, country_name: textOrNull })),
});

async function fetchEnabledOpenMarkets(countryCode: string, signal: AbortSignal) {
  const code = countryCode.trim().toUpperCase();
  // A code that is not two characters long after trimming is replaced by null: ' gh ' goes out as
  // 'GH', 'Ghana' as null.
  const path = withQuery('/open-markets', { status: 'enabled', country_code: code.length === 2 ? code : null });
  return (await checked(Markets, apiClient.get(path, undefined, { signal }))).markets;
}

export const openMarketsQuery = cloudQuery({
  name: 'outlets/open-markets',
  // The signal is handed on to the request, so the fetch can be aborted from outside.
  fetch: ({ countryCode }: { countryCode: string }, signal) => fetchEnabledOpenMarkets(countryCode, signal),
});
