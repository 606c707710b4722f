import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord } from '#lib/values.ts';
import { isPaymentOnly } from '../server-sale-rules.ts';

export type TransactionWithItems = Row<'transactions'> & { items: Row<'transaction_items'>[] };

export const SALE_TABLES = ['transactions', 'transaction_items', 'sales', 'sale_items'] as const;

/** Of a transaction that was made up here from its order or sale. The cloud's own begin at 1. */
export const MADE_UP_VERSION = 0;

export const STILL_ARRIVING = 'This sale is still arriving from another till. Sync, then try again.';

/** Without its lines nobody knows which goods to take back. */
export function assertLinesAreHere(lines: readonly unknown[], metadata: unknown): void {
  if (lines.length === 0 && !isPaymentOnly(asRecord(metadata))) throw new UserError(STILL_ARRIVING);
}

export async function withItems(db: LocalDb, transactions: Row<'transactions'>[]): Promise<TransactionWithItems[]> {
  const lines = await db.all<Row<'transaction_items'>>(
    `SELECT * FROM transaction_items
     WHERE transaction_id IN ${SQL_LIST} AND deleted_at IS NULL ORDER BY rowid`,
    [listOf(transactions.map(({ id }) => id))],
  );
  const linesOf = Map.groupBy(lines, (line) => line.transaction_id);
  return transactions.map((transaction) => ({ ...transaction, items: linesOf.get(transaction.id) ?? [] }));
}

export function getTransaction(id: string, db?: LocalDb): Promise<TransactionWithItems | null> {
  return withLocalDb(async (db) => {
    const transaction = await getRow('transactions', id, db);
    return transaction && ((await withItems(db, [transaction]))[0] ?? null);
  }, db);
}

/** For what knows an order by its id alone: the answer knows any number of them by the name people use. */
export async function readOrderNumbers(saleIds: readonly string[], db?: LocalDb): Promise<(saleId: string) => string> {
  const sql = `SELECT id, payment_ref FROM transactions WHERE id IN ${SQL_LIST}`;
  const rows = await withLocalDb(
    (db) => db.all<Pick<Row<'transactions'>, 'id' | 'payment_ref'>>(sql, [listOf(saleIds)]),
    db,
  );
  const references = new Map(rows.map((row) => [row.id, row.payment_ref]));
  return (saleId) => orderNumber(saleId, references.get(saleId));
}

export const readOrderNumber = async (saleId: string): Promise<string> => (await readOrderNumbers([saleId]))(saleId);
