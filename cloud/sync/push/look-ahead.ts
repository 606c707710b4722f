/*
 * Gathers the ids that a batch of uploaded operations names and hands them to the database by
 * table and column, a whole list at a time. Sales give their own ids, those of their lines and
 * their products, while inventory operations give only their own. Nothing is returned, so whatever
 * is found stays with `db`.
 */
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import type { TableName } from '../../core/tables.ts';
import { documentId } from '../../fiscal/documents.ts';
import { linesIn } from './new-sale.ts';
import { answerId, type Operation, recordIdIn, sentRowOf } from './operation.ts';

/** Where the id of a sale may stand, or be named. */
const OF_SALE: readonly [TableName, column: string][] = [
  ['transactions', 'id'],
  ['transactions', 'payment_ref'],
  ['sales', 'id'],
  ['sale_tenders', 'id'],
  ['transfers', 'id'],
  ['consignments', 'id'],
  ['credit_transactions', 'id'],
  ['kept_ids', 'id'],
  ['credit_transactions', 'transaction_id'],
  ['transaction_items', 'transaction_id'],
  ['sale_items', 'sale_id'],
  ['payment_allocations', 'sale_id'],
  ['sale_returns', 'sale_id'],
  ['charges', 'sale_id'],
  ['inventory_adjustments', 'reference_id'],
];

/**
 * A row without text in the column adds nothing, because flatMap drops the empty list.
 */
const textsIn = (rows: JsonRecord[], column: string) => rows.flatMap((row) => firstText(row[column]) ?? []);

/** Nearly all that a till sends is new. What may stand under its ids is looked for together. */
export function lookAhead({ db }: Cloud, storeId: string, operations: readonly Operation[]): void {
  // A type that the batch lacks has no key in the groups, hence the empty defaults.
  const { transactions: sold = [], inventory: moved = [] } = Object.groupBy(operations, ({ entityType }) => entityType);
  const saleIds = sold.map(recordIdIn).filter((id) => id !== null);
  const movedIds = moved.map(recordIdIn).filter((id) => id !== null);
  const lines = sold.flatMap((operation) => linesIn(operation, sentRowOf(operation)));
  const lineIds = textsIn(lines, 'id');
  // Lines for products a, b and a ask for a and b once each.
  const goods = [...new Set(textsIn(lines, 'product_id'))];
  db.lookAhead('saved_answers', 'id', operations.map(answerId));
  // Two sales still take one call for each pair, with both ids in it.
  for (const [table, column] of OF_SALE) db.lookAhead(table, column, saleIds);
  db.lookAhead('transaction_items', 'id', lineIds);
  db.lookAhead('sale_items', 'id', lineIds);
  // Inventory operations are looked for by id among the adjustments; the inventory table is asked
  // by product.
  db.lookAhead('inventory_adjustments', 'id', movedIds);
  db.lookAhead('kept_ids', 'id', movedIds);
  db.lookAhead('products', 'id', goods);
  db.lookAhead('inventory', 'product_id', goods, storeId);
  db.lookAhead('inventory_balances', 'product_id', goods, storeId);
  db.lookAhead('store_product_sell_options', 'product_id', goods, storeId);
  db.lookAhead('product_uom_stacks', 'product_id', goods);
  db.lookAhead('fiscal_events', 'id', saleIds.map(documentId));
}
