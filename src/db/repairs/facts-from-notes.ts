// Fills the columns of rows from before they had them.
import { CONFIRM_CARD_PAYMENTS, ledgerFactsFromNotes, outcomeFromNotes } from '#lib/trade/money/facts-from-notes.ts';
import type { Row } from '../schema/index.ts';
import type { LocalDb } from '../types.ts';

/**
 * Works in two passes, ledger entries first and then cancelled transactions. It reads whole tables
 * into memory.
 */
export async function fillFactsFromNotes(db: LocalDb): Promise<void> {
  const entries = await db.all<Row<'credit_transactions'>>(
    'SELECT id, type, notes, transaction_id, amount_cents FROM credit_transactions',
  );
  await db.runMany(
    'UPDATE credit_transactions SET tender = ?, cause = ?, request_key = ? WHERE id = ?',
    entries.flatMap((entry) => {
      const { tender, cause, request_key } = ledgerFactsFromNotes({ ...entry });
      // An entry whose notes yield nothing is left out and keeps its columns. If one fact is
      // found, all three columns are written.
      return tender || cause || request_key ? [[tender, cause, request_key, entry.id]] : [];
    }),
  );
  await db.run(CONFIRM_CARD_PAYMENTS);

  // The lifecycle is null where no sale has the transaction's id.
  const calledOff = await db.all<Row<'transactions'> & { lifecycle: string | null }>(
    `SELECT t.*, (SELECT lifecycle_status FROM sales WHERE id = t.id) AS lifecycle FROM transactions t
     WHERE payment_status = 'cancelled'`,
  );
  await db.runMany(
    'UPDATE transactions SET outcome = ? WHERE id = ?',
    calledOff.flatMap(({ lifecycle, ...sale }) => {
      const outcome = outcomeFromNotes(sale, lifecycle);
      // Without an outcome the row is not written.
      return outcome ? [[outcome, sale.id]] : [];
    }),
  );
}
