import type { LocalDb } from '#db/types.ts';
import { sumBy } from '#lib/values.ts';
import { centsWithStatus, isBookingDebit, readSaleAccounts } from '#services/sales/allocations/linked-ledger.ts';

export const isPartPaid = (fundsStatus: string | null, paidCents: number | null): boolean =>
  fundsStatus === 'not_received' && (paidCents ?? 0) > 0;

/**
 * Those of these part-paid sales whose rest has been collected. Only the cloud marks such a sale as paid, so without
 * this its money would be missing from the reports until the next sync.
 */
export async function findPaidOff(db: LocalDb, saleIds: readonly string[]): Promise<Set<string>> {
  if (saleIds.length === 0) return new Set();
  const accountOf = await readSaleAccounts(saleIds, db);
  const isPaidOff = (id: string) => {
    const { rows, shares } = accountOf(id);
    const restCents = sumBy(rows.filter(isBookingDebit), (row) => row.amount_cents);
    return restCents > 0 && centsWithStatus(shares, 'applied') >= restCents;
  };
  return new Set(saleIds.filter(isPaidOff));
}
