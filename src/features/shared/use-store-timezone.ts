import { DEFAULT_STORE_TIMEZONE } from '#lib/time-zone.ts';
import { loadStoreTimezone } from '#services/reports/store-timezone.ts';
import { useLocalQuery } from './use-local-query.ts';

/** The outlet's time zone; the default until it is read, and when it cannot be. */
export function useStoreTimezone(storeId: string | null | undefined): string {
  const zone = useLocalQuery(async (db) => storeId && loadStoreTimezone(storeId, db), [storeId]);
  return (storeId && !zone.error && zone.data) || DEFAULT_STORE_TIMEZONE;
}
