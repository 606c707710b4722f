/*
 * Reads the outlet book for one period, adds the average basket and the trend's points, and tags
 * the answer with the outlet, cashier and preset it was read for. Those tags are compared with the
 * current arguments on each render, so an answer kept from an earlier read is held back instead of
 * standing under the wrong heading.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { averageCents } from '#lib/money.ts';
import { bucketSalesTrend, readOutletBook } from '#services/reports/dashboard.ts';
import type { QuickDateId } from './frame/date-presets.ts';
import { useTillDatePreset } from './use-till-report-gate.ts';

interface Options {
  totalsOnly?: boolean;
  cashierId?: string | null;
}

/** The outlet's paid sales in a period, or one cashier's, read again after each sale or collection. */
export function useOutletSales(
  storeId: string | null,
  preset: QuickDateId,
  { totalsOnly = false, cashierId = null }: Options = {},
) {
  const timezone = useStoreTimezone(storeId);
  const range = useTillDatePreset(timezone, preset);
  const query = useLocalQuery(
    async (db) => {
      if (!storeId) return undefined;
      const book = await readOutletBook({ storeId, cashierId, range, timezone }, { totalsOnly }, db);
      const { soldCents, returnedCents, ticketCount } = book.sums;
      // Net of returns: 10000 cents sold less 1000 returned, over 9 tickets, gives 1000.
      const basketCents = averageCents(soldCents - returnedCents, ticketCount);
      return {
        ...book,
        basketCents,
        points: bucketSalesTrend(book.trend, { range, timezone }),
        storeId,
        cashierId,
        preset,
      };
    },
    [storeId, cashierId, preset, range.start, range.end, timezone],
  );
  // Another outlet's or cashier's figures are dropped at once. Those of the previous preset may
  // stay while the next read runs, but not after it ends.
  const isOurs =
    query.data?.storeId === storeId &&
    query.data.cashierId === cashierId &&
    (query.loading || query.data.preset === preset);
  return { ...query, data: isOurs ? query.data : undefined };
}

export type OutletSales = NonNullable<ReturnType<typeof useOutletSales>['data']>;
