import { SELLABLE_SQL } from '../catalog/listings.ts';
import { outletParams } from '../core/audiences.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Database } from '../core/database.ts';
import { digest } from '../core/signing.ts';
import type { Row } from '../core/tables.ts';
import { floorId } from '../stock/locations.ts';

interface Sellable {
  /** Of the tables that `SELLABLE_SQL` reads, as this was worked out. */
  state: string;
  products: number;
  products_id_digest: string;
}

/** By outlet and catalog. Each device asks with each pull, and a large shop has thousands of products. */
const known = new WeakMap<Database, Map<string, Sellable>>();

function sellableOf(db: Database, store: Row<'stores'>): Omit<Sellable, 'state'> {
  const outlets = known.get(db) ?? new Map<string, Sellable>();
  known.set(db, outlets);
  const [name, state] = [`${store.id}:${store.catalog_id}`, db.stateOf('products', 'store_products')];
  const before = outlets.get(name);
  if (before?.state === state) return before;
  const ids = db.column<string>(`SELECT id FROM products t WHERE ${SELLABLE_SQL}`, outletParams(store)).sort();
  const sellable = { state, products: ids.length, products_id_digest: digest(ids.join('\n')) };
  outlets.set(name, sellable);
  return sellable;
}

/** What a device compares its own copy with. */
export function countsOf({ db }: Cloud, store: Row<'stores'>) {
  const { products, products_id_digest } = sellableOf(db, store);
  return {
    products,
    products_id_digest,
    ...db.first<Record<string, number>>(
      `SELECT * FROM
        (SELECT total(credit_balance_cents) AS customers_credit_balance_sum, total(credit_balance_cents > 0) AS customers_with_due
         FROM customers WHERE store_id = @store AND deleted_at IS NULL),
        (SELECT count(*) AS inventory, round(total(quantity), 6) AS inventory_quantity_sum
         FROM inventory WHERE store_id = @store AND deleted_at IS NULL),
        (SELECT count(*) AS inventory_balances_floor_count, round(total(quantity_base), 6) AS inventory_balances_floor_quantity_sum
         FROM inventory_balances WHERE location_id = @floor)`,
      { store: store.id, floor: floorId(store.id) },
    ),
  };
}
