import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { nonNegativeCents } from '#lib/money.ts';
import type { CompletedSaleRecord } from './types.ts';

type Sale = Pick<CompletedSaleRecord, 'id'> & {
  metadata: Pick<CompletedSaleRecord['metadata'], 'customer_id' | 'debtAmount'>;
};

/** What a paid sale has left on the account. Its customer may have paid that since, or brought other goods back. */
export async function stillOwedCents({ id, metadata }: Sale, db?: LocalDb): Promise<number> {
  const restCents = nonNegativeCents(metadata.debtAmount);
  if (restCents === 0) return 0;
  // Until the sale has come down from the cloud, the account here may still show the credit that is spent.
  const sql = `
    SELECT credit_balance_cents AS balanceCents FROM customers
    WHERE id = ? AND EXISTS(SELECT 1 FROM credit_transactions
      WHERE transaction_id = ? AND type = 'debit' AND deleted_at IS NULL)`;
  const account = await withLocalDb((db) => db.first<{ balanceCents: number }>(sql, [metadata.customer_id, id]), db);
  return account ? Math.min(restCents, nonNegativeCents(account.balanceCents)) : restCents;
}
