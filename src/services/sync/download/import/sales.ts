import { listOf } from '../../apply/stored-rows.ts';
import { applySyncedTransactionRows } from '../../apply/tables/sales.ts';
import { SQL_LIST } from '../../outbox/rules.ts';
import { type ImportRun, importRows, type Rows, withStore } from './import-run.ts';

const LINES = {
  transactions: 'transaction_items WHERE transaction_id',
  sales: 'sale_items WHERE sale_id',
} as const;

/** Only what the cloud holds as it stands here, so that nothing is lost that the snapshot does not bring back. */
async function clearSentSales({ db, storeId, work }: ImportRun, table: keyof typeof LINES): Promise<void> {
  const sent = `FROM ${table} WHERE store_id = ? AND synced = 1 AND id NOT IN ${SQL_LIST}`;
  const values = [storeId, listOf(work.saleIds)];
  await db.run(`DELETE FROM ${LINES[table]} IN (SELECT id ${sent})`, values);
  await db.run(`DELETE ${sent}`, values);
}

export async function replaceTransactions(run: ImportRun, transactions: Rows): Promise<void> {
  await clearSentSales(run, 'transactions');
  await importRows(run, 'transactions', 'receipts', withStore(transactions, run.storeId), (rows) =>
    applySyncedTransactionRows(run.db, rows, run.now),
  );
}

export async function replaceSales(run: ImportRun, sales: Rows): Promise<void> {
  const { db, storeId, work } = run;
  await clearSentSales(run, 'sales');
  const unsent = await db.all<{ id: string }>('SELECT id FROM sales WHERE store_id = ? AND synced = 0', [storeId]);
  const saleIds = new Set([...work.saleIds, ...unsent.map((sale) => sale.id)]);
  await importRows({ ...run, work: { ...work, saleIds } }, 'sales', 'sales', withStore(sales, storeId));
}
