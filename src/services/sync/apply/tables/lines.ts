// The lines of sales, transactions and orders.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecords, type JsonRecord } from '#lib/values.ts';
import { applyMappedRows } from '../mapped-row.ts';
import { readStored, runForEach, textOf, valuesOf } from '../stored-rows.ts';

/**
 * Table and column names cannot be bound as SQL parameters, so the statements below splice them in
 * from here. `LineTable` follows from these keys.
 */
const PARENT_COLUMN = { transaction_items: 'transaction_id', sale_items: 'sale_id', order_items: 'order_id' } as const;

export type LineTable = keyof typeof PARENT_COLUMN;

export const parentOfLine = (table: LineTable, line: JsonRecord): string => textOf(line[PARENT_COLUMN[table]]);

/** Those of the parents that have lines on this device. */
export async function findParentsWithLines(db: LocalDb, table: LineTable, parents: readonly string[]) {
  if (parents.length === 0) return new Set<string>();
  // Several lines often share a parent, so the ids are made distinct before they are bound as one
  // list.
  const sql = `SELECT DISTINCT ${PARENT_COLUMN[table]} AS id FROM ${table} WHERE ${PARENT_COLUMN[table]} IN ${SQL_LIST}`;
  return new Set((await db.all<{ id: string }>(sql, [listOf(new Set(parents))])).map(({ id }) => id));
}

export async function writeLines(db: LocalDb, table: LineTable, lines: readonly JsonRecord[], now: string) {
  // Products are read just for lines with a missing or blank name. A product that is not stored
  // gives 'Unknown Product'; a line without a product gets null.
  const unnamed = lines.filter((line) => !line.product_name);
  const products = await readStored(db, 'products', valuesOf(unnamed, 'product_id'), ['name']);
  const nameOf = ({ product_id }: JsonRecord) =>
    product_id ? (products.get(textOf(product_id))?.name ?? 'Unknown Product') : null;
  // A line with `quantity` 3 and neither of the newer quantities gets 3 for both. `??` lets a 0
  // that was sent stand.
  const from = {
    product_name: (line: JsonRecord) => line.product_name || nameOf(line),
    selected_quantity: (line: JsonRecord) => line.selected_quantity ?? line.quantity,
    base_quantity: (line: JsonRecord) => line.base_quantity ?? line.quantity,
    unit_price_cents: (line: JsonRecord) => line.unit_price_cents ?? line.unit_price,
    subtotal_cents: (line: JsonRecord) => line.subtotal_cents ?? line.total_price,
  };
  await applyMappedRows(db, table, lines, { from }, now);
}

/** A row that carries lines carries all of them; one that carries none leaves the stored ones alone. */
export async function writeCarriedLines(db: LocalDb, table: LineTable, parents: readonly JsonRecord[], now: string) {
  const parentColumn = PARENT_COLUMN[table];
  // `parent.id` comes after the spread, so it overrides whatever parent the line names itself.
  const lines = parents.flatMap((parent) =>
    asRecords(parent.items).map((line) => ({
      ...line,
      [parentColumn]: parent.id,
      created_at: line.created_at ?? parent.created_at,
    })),
  );
  if (lines.length === 0) return;
  const stored = await db.all<JsonRecord>(`SELECT id FROM ${table} WHERE ${parentColumn} IN ${SQL_LIST}`, [
    listOf(valuesOf(lines, parentColumn)),
  ]);
  if (stored.length > 0) {
    // With a, b and c stored and a, c and d carried, b is deleted before a, c and d are written.
    // The set spans all parents of the batch, so a line that moved from one to another is not
    // dropped.
    const carried = new Set<unknown>(valuesOf(lines, 'id'));
    const dropped = stored.filter((line) => !carried.has(line.id));
    await runForEach(db, `DELETE FROM ${table} WHERE id = ?`, dropped, ['id']);
  }
  await writeLines(db, table, lines, now);
}
