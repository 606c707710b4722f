/*
 * Replaces an outlet's synced transactions or sales with those of a download, and keeps what the
 * device has not sent. Both exported functions take the same path: large imports drop indexes
 * first, then the synced rows are cleared, the batches are written and the indexes return. Sales
 * also gather the ids of unsent rows beforehand, so that the import knows of them.
 */
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { tableOf } from '#db/schema/index.ts';
import { createIndexSql } from '#db/schema/sql.ts';
import type { RowBatches } from '#lib/shelved-rows.ts';
import { applySyncedTransactionRows } from '../../apply/tables/sales.ts';
import { type ImportRun, importRows, inBatches, type Rows, withStore } from './import-run.ts';

/**
 * These names are put into SQL text as they stand, so they must come from this constant and not
 * from data.
 */
export const LINES = {
  transactions: { table: 'transaction_items', parent: 'transaction_id' },
  sales: { table: 'sale_items', parent: 'sale_id' },
} as const;

export type SaleTable = keyof typeof LINES;

const MANY_SALES = 5000;

/** For many rows an index is built several times faster at the end than kept up row by row. */
async function withIndexesBuiltLast({ db }: ImportRun, table: SaleTable, count: number, write: () => Promise<void>) {
  if (count < MANY_SALES) return write();
  // The index on the parent column stays, because clearSentSales runs within the write and finds
  // the lines by that column. With 4999 rows nothing is dropped, with 5000 the others are.
  const indexes = [table, LINES[table].table].flatMap((name) =>
    tableOf(name)
      .indexes.filter((index) => index.on !== LINES[table].parent)
      .map((index) => ({ drop: `DROP INDEX IF EXISTS ${index.name}`, create: createIndexSql(name, index) })),
  );
  for (const { drop } of indexes) await db.exec(drop);
  await write();
  for (const { create } of indexes) await db.exec(create);
}

/** Only what the cloud holds as it stands here, so that nothing is lost that the snapshot does not bring back. */
async function clearSentSales({ db, storeId, work }: ImportRun, table: SaleTable): Promise<void> {
  const sent = `FROM ${table} WHERE store_id = ? AND synced = 1 AND id NOT IN ${SQL_LIST}`;
  const values = [storeId, listOf(work.saleIds)];
  // Lines go before their parents: the subquery finds them through the parent rows, and would
  // match none once those were deleted.
  await db.run(`DELETE FROM ${LINES[table].table} WHERE ${LINES[table].parent} IN (SELECT id ${sent})`, values);
  await db.run(`DELETE ${sent}`, values);
}

/** While the database works on one, others are turned into its rows. */
const BATCHES_AT_ONCE = 3;

const importBatches = (run: ImportRun, list: RowBatches, write: (run: ImportRun, rows: Rows) => Promise<void>) =>
  inBatches(run, list, (counted, rows) => write(counted, withStore(rows, run.storeId)), BATCHES_AT_ONCE);

export function replaceTransactions(run: ImportRun, transactions: RowBatches): Promise<void> {
  return withIndexesBuiltLast(run, 'transactions', transactions.length, async () => {
    await clearSentSales(run, 'transactions');
    await importBatches(run, transactions, (counted, batch) =>
      importRows(counted, 'transactions', 'receipts', batch, (rows) =>
        applySyncedTransactionRows(run.db, rows, run.now),
      ),
    );
  });
}

export async function replaceSales(run: ImportRun, sales: RowBatches): Promise<void> {
  const { db, storeId, work } = run;
  // Rows with synced = 0 survive the clearing, so their ids join those of the local work: with a
  // in the work and b unsent, the import gets both.
  const unsent = await db.all<{ id: string }>('SELECT id FROM sales WHERE store_id = ? AND synced = 0', [storeId]);
  const saleIds = new Set([...work.saleIds, ...unsent.map((sale) => sale.id)]);
  await withIndexesBuiltLast(run, 'sales', sales.length, async () => {
    await clearSentSales(run, 'sales');
    // The wider set goes into a copy of the run, which leaves the caller's work unchanged.
    await importBatches({ ...run, work: { ...work, saleIds } }, sales, (counted, batch) =>
      importRows(counted, 'sales', 'sales', batch),
    );
  });
}
