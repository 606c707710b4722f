// A data event names tables, not rows. So that a sale of three products doesn't make the register read twenty
// thousand, triggers note which products were written. They are temporary: they live in this connection's memory,
// never in the file, and where they are missing (a new connection, another tab had the file) nothing is known.

import type { TableName } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';

const EVERY_PRODUCT = '*';

/** The column that names the product; null where a row may concern any of them. */
const WATCHED = {
  products: 'id',
  inventory: 'product_id',
  inventory_balances: 'product_id',
  product_uom_stacks: 'product_id',
  store_products: 'product_id',
  store_product_sell_options: 'product_id',
  global_units: null,
  product_categories: null,
} satisfies Partial<Record<TableName, string | null>>;

/** Whether a write to the table is known by its products. */
export const isNotedByProduct = (table: string): boolean => table in WATCHED;

const ROW_OF_EVENT = { INSERT: 'NEW', UPDATE: 'NEW', DELETE: 'OLD' };

// No "OR IGNORE": a trigger takes on the conflict rule of the statement that fires it.
const TRIGGERS = Object.entries(WATCHED).flatMap(([table, column]) =>
  Object.entries(ROW_OF_EVENT).map(([event, row]) => {
    const id = column ? `${row}.${column}` : `'${EVERY_PRODUCT}'`;
    return `CREATE TEMP TRIGGER IF NOT EXISTS touched_${table}_${event} AFTER ${event} ON main.${table} BEGIN
      INSERT INTO touched_products SELECT ${id} WHERE NOT EXISTS (SELECT 1 FROM touched_products WHERE id = ${id}); END;`;
  }),
);

const START_NOTING_SQL = `CREATE TEMP TABLE IF NOT EXISTS touched_products (id TEXT UNIQUE); ${TRIGGERS.join(' ')}`;

const TRIGGER_COUNT_SQL =
  "SELECT COUNT(*) AS count FROM sqlite_temp_master WHERE type = 'trigger' AND name LIKE 'touched%'";

/** The products written since the last call; null when it may be any. There can be one caller only. */
export function takeTouchedProductIds(): Promise<string[] | null> {
  return withDbTransaction(async (db) => {
    const wasNoting = (await db.first<{ count: number }>(TRIGGER_COUNT_SQL))?.count === TRIGGERS.length;
    if (!wasNoting) await db.exec(START_NOTING_SQL);
    const ids = (await db.all<{ id: string }>('DELETE FROM touched_products RETURNING id')).map(({ id }) => id);
    return wasNoting && !ids.includes(EVERY_PRODUCT) ? ids : null;
  });
}
