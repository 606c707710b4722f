/*
 * Works out the numbers by which a device can tell whether its copy of an outlet is right. Each
 * part reads a few tables and names them, and `countsOf` keeps its result until the state of those
 * tables changes. The parts are then merged into one flat record, so their field names must not
 * collide.
 */
import { SELLABLE_SQL } from '../catalog/listings.ts';
import { outletParams } from '../core/audiences.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Database } from '../core/database.ts';
import { digest } from '../core/signing.ts';
import type { Row, TableName } from '../core/tables.ts';
import { floorId } from '../stock/locations.ts';

type Counts = Record<string, number | string>;

/**
 * A table that `of` reads but `tables` omits would leave old counts in use after a change to it.
 */
interface Part {
  /** All that it reads. */
  tables: TableName[];
  of(db: Database, store: Row<'stores'>): Counts;
}

const PARTS: Part[] = [
  {
    tables: ['products', 'store_products'],
    of(db, store) {
      // The default sort goes by code unit, as the device must do too: another order gives another
      // digest for the same ids.
      const ids = db.column<string>(`SELECT id FROM products t WHERE ${SELLABLE_SQL}`, outletParams(store)).sort();
      return { products: ids.length, products_id_digest: digest(ids.join('\n')) };
    },
  },
  {
    tables: ['customers'],
    // `total` gives 0 for no rows, where `sum` gives null. Balances of 500, 0 and -200 give a sum
    // of 300 and one customer with money due.
    of: (db, { id }) => ({
      ...db.first<Counts>(
        `SELECT total(credit_balance_cents) AS customers_credit_balance_sum,
           total(credit_balance_cents > 0) AS customers_with_due
         FROM customers WHERE store_id = ? AND deleted_at IS NULL`,
        id,
      ),
    }),
  },
  {
    tables: ['inventory', 'inventory_balances'],
    // Each inner query gives one row, so their join is one row as well. Rounding to six places
    // hides the noise of adding fractions, such as 0.1 and 0.2.
    of: (db, { id }) => ({
      ...db.first<Counts>(
        `SELECT * FROM
          (SELECT count(*) AS inventory, round(total(quantity), 6) AS inventory_quantity_sum
           FROM inventory WHERE store_id = ? AND deleted_at IS NULL),
          (SELECT count(*) AS inventory_balances_floor_count,
             round(total(quantity_base), 6) AS inventory_balances_floor_quantity_sum
           FROM inventory_balances WHERE location_id = ?)`,
        id,
        floorId(id),
      ),
    }),
  },
];

/** By part, outlet and catalog. Each device asks with each pull, and a large shop has thousands of products. */
const known = new WeakMap<Database, Map<string, { state: string; counts: Counts }>>();

/** What a device compares its own copy with. */
export function countsOf({ db }: Cloud, store: Row<'stores'>): Counts {
  const kept = known.get(db) ?? new Map<string, { state: string; counts: Counts }>();
  known.set(db, kept);
  const parts = PARTS.map((part) => {
    // The catalog is part of the key, because an outlet can move to another one while the product
    // tables stay unchanged.
    const [name, state] = [[part.tables, store.id, store.catalog_id].join(), db.stateOf(...part.tables)];
    const before = kept.get(name);
    if (before?.state === state) return before.counts;
    const counts = part.of(db, store);
    kept.set(name, { state, counts });
    return counts;
  });
  return Object.assign({}, ...parts);
}
