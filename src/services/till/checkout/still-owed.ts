import type { LocalDb } from '#db/types.ts';
import { nonNegativeCents } from '#lib/money.ts';
import { isDebit } from '#lib/trade/money/ledger-rows.ts';
import { openCents } from '#lib/trade/orders/open-orders.ts';
import { readSaleAccount } from '#services/sales/allocations/linked-ledger.ts';
import { readOpenOrder } from '#services/sales/allocations/open-orders.ts';
import type { CompletedSaleRecord } from './types.ts';

type Sale = Pick<CompletedSaleRecord, 'id'> & { metadata: Pick<CompletedSaleRecord['metadata'], 'debtAmount'> };

/** What a paid sale has left on the account. Its customer may have paid that since, or brought other goods back. */
export async function stillOwedCents({ id, metadata }: Sale, db?: LocalDb): Promise<number> {
  const restCents = nonNegativeCents(metadata.debtAmount);
  if (restCents === 0) return 0;
  // Until the sale has come down from the cloud, the account here may still show the credit that is spent.
  const isHere = (await readSaleAccount(id, db)).rows.some(isDebit);
  return isHere ? openCents(await readOpenOrder(id, db)) : restCents;
}
