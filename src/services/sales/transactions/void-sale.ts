import { updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import type { Refunds } from '#lib/trade/money/refunds.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { voidedNotes } from '#lib/trade/orders/order-notes.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { giveBackSaleStock } from './sale-stock.ts';
import { assertLinesAreHere, getTransaction } from './stored-sale.ts';
import { queueTransaction } from './upload.ts';

interface VoidedMoney {
  /** What returns had paid back before, as far as this till knows. */
  refundedCents?: number;
  /** How the rest goes back. */
  refundedBy?: Refunds;
  /** Of its cash, what stays here as a payment for spent store credit. */
  keptCents?: number;
  /** What the customer owes of it besides. */
  spentCents?: number;
}

export function assertNotVoided({ payment_status }: { payment_status: string | null }): void {
  if (CALLED_OFF.includes(payment_status)) throw new UserError('Transaction already voided');
}

/** Cancels a sale and puts its stock back. Its ledger rows are the caller's to reverse, on the same `db`. */
export function voidTransaction(
  id: string,
  reason = 'Customer cancelled',
  db?: LocalDb,
  { refundedCents = 0, refundedBy, keptCents = 0, spentCents = 0 }: VoidedMoney = {},
): Promise<void> {
  return withDbTransaction(
    async (db) => {
      await assertCanMutateOffline(db);
      const sale = await getTransaction(id, db);
      if (!sale) throw new UserError('Transaction not found');
      assertNotVoided(sale);
      assertLinesAreHere(sale.items, sale.metadata);

      const notes = voidedNotes(sale.notes, reason);
      const at = nowIso();
      const kept = { ...(keptCents > 0 && { keptCents }), ...(spentCents > 0 && { spentCents }) };
      const metadata = JSON.stringify({ ...asRecord(sale.metadata), void: { at, refundedCents, refundedBy, ...kept } });
      const changes = { payment_status: 'cancelled', outcome: 'voided', notes, metadata, updated_at: at };
      await updateRow('transactions', id, changes, db);
      await updateRow(
        'sales',
        id,
        { lifecycle_status: 'voided', notes, updated_at: changes.updated_at, synced: 0 },
        db,
      );
      await giveBackSaleStock(db, { ...sale, ...changes });
      await queueTransaction(db, { ...sale, ...changes }, { operation: 'create' });
    },
    { db, reason: 'void-sale', label: `voidTransaction:${id}` },
  );
}
