// Undoes a return that the cloud has refused for good, mostly because another till took the same goods back first.
import { getRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction, withSavepoint } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstNumber } from '#lib/values.ts';
import { recordCreditTransaction } from '#services/customers/ledger.ts';
import { returnClearedDebtId } from '#services/customers/ledger-ids.ts';
import { SALE_TABLES } from '../transactions/stored-sale.ts';
import { moveReturnStock, returnedSaleIdOf } from './return-stock.ts';
import { refreshOriginalReturnStatus } from './returned-so-far.ts';

async function takeCreditBack(db: LocalDb, row: Row<'transactions'>): Promise<void> {
  for (const id of [row.id, returnClearedDebtId(row.id)]) {
    const credit = await getRow('credit_transactions', id, db);
    if (!credit) continue;
    const options = {
      transactionId: credit.transaction_id ?? row.id,
      notes: `Compensate rejected return ${row.id}`,
      recordedBy: row.cashier_id,
    };
    await recordCreditTransaction(
      credit.customer_id,
      row.store_id,
      Math.abs(credit.amount_cents),
      'debit',
      options,
      db,
    );
  }
}

async function refreshSale(db: LocalDb, row: Row<'transactions'>): Promise<void> {
  const sale = await getRow('sales', returnedSaleIdOf(row), db);
  const versionThen = firstNumber(asRecord(row.metadata).saleVersion) ?? Infinity;
  // A newer copy is the cloud's, which never counted this return and may count some that have not arrived here.
  if (sale && sale.version <= versionThen) await refreshOriginalReturnStatus(sale.id, db);
}

export function compensateRejectedReturn(returnId: string, code = 'OVER_RETURN'): Promise<void> {
  const undo = async (db: LocalDb) => {
    const row = await getRow('transactions', returnId, db);
    if (!row || asRecord(row.metadata).type !== 'return' || row.payment_status === 'cancelled') return;
    await moveReturnStock(db, row, 'undo');
    await takeCreditBack(db, row);
    const notes = `${row.notes ?? ''} [rejected: ${code}]`;
    await updateRow('transactions', returnId, { payment_status: 'cancelled', notes, updated_at: nowIso() }, db);
    await attempt('[transactionService] Failed to refresh original status after compensate:', () =>
      withSavepoint(db, (db) => refreshSale(db, row)),
    );
  };
  return withDbTransaction(undo, { changed: SALE_TABLES, label: `compensateRejectedReturn:${returnId}` });
}
