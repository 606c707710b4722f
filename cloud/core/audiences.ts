// Who gets a row. An audience is the id of an outlet, a catalog or a business, or everybody.

import { BUSINESS, FEED_ONLY, OUTLET, ofParent } from '#lib/trade/feed-only.ts';
import type { Database, StoredRow } from './database.ts';
import { valuesOf } from './known-rows.ts';
import { oncePerTable, type Row, type TableName } from './tables.ts';

const EVERYBODY = '*';

const ofLocation = (alias: string): string =>
  `iif(${alias}.location_type IN ('floor', 'warehouse'), ${alias}.merchant_id, ${alias}.store_id)`;

const PRODUCT = ofParent('products', 'product_id', 'coalesce(catalog_id, merchant_id)');

/** SQL over the row `t`. */
const IN_SNAPSHOT = {
  merchants: 't.id',
  stores: 't.id',
  store_settings: OUTLET,
  store_members: OUTLET,
  store_devices: OUTLET,
  global_units: `'${EVERYBODY}'`,
  product_categories: OUTLET,
  products: 'coalesce(t.catalog_id, t.merchant_id)',
  product_images: PRODUCT,
  product_uom_stacks: PRODUCT,
  product_price_tiers: `coalesce(t.store_id, ${PRODUCT})`,
  store_products: OUTLET,
  store_product_sell_options: OUTLET,
  inventory: OUTLET,
  inventory_locations: ofLocation('t'),
  inventory_balances: ofParent('inventory_locations', 'location_id', ofLocation('parent')),
  inventory_adjustments: `coalesce(${ofParent('inventory_locations', 'location_id', "iif(location_type = 'warehouse', merchant_id, NULL)")}, t.store_id)`,
  location_assignments: BUSINESS,
  customer_profiles: BUSINESS,
  customers: OUTLET,
  transactions: OUTLET,
  sales: OUTLET,
  credit_transactions: OUTLET,
  payment_allocations: OUTLET,
  payment_balance_allocations: OUTLET,
  use_credit_allocations: OUTLET,
};

const AUDIENCE_SQL = { ...IN_SNAPSHOT, ...FEED_ONLY };

/** An outlet gets the shelf labels of every product that it gets, whichever outlet made them. */
const LABEL_AUDIENCES = `(SELECT json_group_array(audience) FROM (SELECT t.store_id AS audience
  UNION SELECT catalog_id FROM products WHERE shelf_label_id = t.id
  UNION SELECT store_id FROM store_products WHERE shelf_label_id = t.id))`;

const LABEL_REACHES_OUTLET = `(t.store_id = @store
  OR t.id IN (SELECT shelf_label_id FROM products WHERE catalog_id = @catalog)
  OR t.id IN (SELECT shelf_label_id FROM store_products WHERE store_id = @store))`;

export type AddressedTable = keyof typeof AUDIENCE_SQL;

export const ADDRESSED_TABLES = Object.keys(AUDIENCE_SQL) as AddressedTable[];

export const isSentDown = (table: TableName): boolean => table === 'users' || Object.hasOwn(AUDIENCE_SQL, table);

/** SQL for the JSON list of a row's audiences. A person is known at every outlet where they work. */
function audiencesSql(table: TableName): string {
  if (table === 'users') return '(SELECT json_group_array(store_id) FROM store_members WHERE user_id = t.id)';
  return table === 'product_categories' ? LABEL_AUDIENCES : `json_array(${AUDIENCE_SQL[table as AddressedTable]})`;
}

// e.g. table = 'customers'
// e.g. columns = ['store_id']
const audienceQuery = oncePerTable((table) => {
  const audiences = audiencesSql(table);
  const columns = [...new Set(Array.from(audiences.matchAll(/\bt\.(\w+)/g), ([, name]) => String(name)))];
  const values = ['1', ...columns.map((name) => `? AS ${name}`)].join();
  return {
    columns,
    sql: `SELECT ${audiences} FROM (SELECT ${values}) t`,
    asked: Array.from(audiences.matchAll(/\bFROM (\w+)/g), ([, name]) => name as TableName),
  };
});

const MOST_KNOWN = 1000;

/** Tells who gets a row, and asks the tables beside it only once for all rows that stand in the same place. */
export function audienceFinder(db: Database): (table: TableName, row: StoredRow) => string[] {
  const known = new Map<string, string[]>();
  return (table, row) => {
    const { columns, sql, asked } = audienceQuery(table);
    const values = valuesOf(row, columns);
    const place = [table, ...values, asked.length > 0 && db.stateOf(...asked)].join();
    const found = known.get(place);
    if (found) return found;
    const audiences = (JSON.parse(db.column<string>(sql, ...values)[0] ?? '[]') as (string | null)[]).filter(
      (audience) => audience !== null,
    );
    if (known.size >= MOST_KNOWN) known.clear();
    known.set(place, audiences);
    return audiences;
  };
}

/** The named parameters of `OF_OUTLET`. */
export const outletParams = (store: Row<'stores'>) => ({
  store: store.id,
  catalog: store.catalog_id,
  merchant: store.merchant_id,
});

export const OF_OUTLET = `(@store, @catalog, @merchant, '${EVERYBODY}')`;

export const reachesOutletSql = (table: AddressedTable): string =>
  table === 'product_categories' ? LABEL_REACHES_OUTLET : `${AUDIENCE_SQL[table]} IN ${OF_OUTLET}`;

export function audiencesOfOutlet(db: Database, storeId: string): (string | null | undefined)[] {
  const store = db.get('stores', storeId);
  return [storeId, store?.catalog_id, store?.merchant_id, EVERYBODY];
}
