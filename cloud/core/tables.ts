import { type Column, enteredIn, index, sharedIndex, type Table } from '#db/schema/declare.ts';
import { TABLES as DEVICE_TABLES } from '#db/schema/index.ts';
import { createIndexSql, createTableSql } from '#db/schema/sql.ts';
import { bookingWasChangedSql } from '#lib/trade/orders/booking-changes.ts';
import { deliveredAtSql } from '#lib/trade/orders/delivery-time.ts';
import * as own from './own-tables.ts';

const TABLES = { ...DEVICE_TABLES, ...own };

export type TableName = keyof typeof TABLES;

type ColumnsOf<T extends TableName> = (typeof TABLES)[T]['columns'];

export type Row<T extends TableName> = {
  readonly [C in keyof ColumnsOf<T>]: ColumnsOf<T>[C] extends Column<infer Value, boolean> ? Value : never;
};

/** Values for some columns, in whatever form a client sent them. */
export type Patch<T extends TableName> = { [C in keyof ColumnsOf<T>]?: unknown };

export const TABLE_NAMES = Object.keys(TABLES) as TableName[];

export const isTableName = (name: string): name is TableName => Object.hasOwn(TABLES, name);

export const tableOf = (name: TableName): Table => TABLES[name];

/** Works a thing out once for each table. */
export function oncePerTable<Value>(make: (table: TableName) => Value): (table: TableName) => Value {
  const made = new Map<TableName, Value>();
  return (table) => {
    const known = made.get(table);
    if (known !== undefined) return known;
    const value = make(table);
    made.set(table, value);
    return value;
  };
}

/** The columns that people fill in. */
export const enteredColumns = (name: TableName): string[] => enteredIn(tableOf(name));

export const hasColumn = (table: TableName, column: string): boolean => Object.hasOwn(tableOf(table).columns, column);

const CLOUD_INDEXES: Partial<Record<TableName, Table['indexes']>> = {
  customers: [sharedIndex('idx_cloud_customers_gone', 'id', 'deleted_at IS NOT NULL')],
  fiscal_events: [index('idx_cloud_fiscal_status', 'status')],
  inventory_adjustments: [
    index('idx_cloud_movements_of_cause', 'reference_id, product_id'),
    sharedIndex('idx_cloud_counts', 'product_id, created_at', "reference_type = 'count'"),
  ],
  product_price_tiers: [index('idx_cloud_tiers_product', 'product_id')],
  // Without IN: for a list of words SQLite would make a table of its own at each sale.
  sales: [
    index('idx_cloud_sales_delivered', `store_id, ${deliveredAtSql()}`),
    index('idx_cloud_sales_lifecycle', "store_id, COALESCE(lifecycle_status, '')"),
    sharedIndex('idx_cloud_sales_of_visit', 'visit_id', 'visit_id IS NOT NULL'),
    sharedIndex('idx_cloud_sales_delivered_on', 'fulfillment_visit_id', 'fulfillment_visit_id IS NOT NULL'),
    sharedIndex('idx_cloud_sales_short', 'store_id', 'short_supply_goods_cents > 0'),
    sharedIndex('idx_cloud_sales_rebooked', 'store_id', bookingWasChangedSql()),
  ],
  store_products: [index('idx_cloud_listings_product', 'product_id')],
};

/** No statement of the cloud would use them, and each takes time at every sale. */
const UNUSED_INDEXES = [
  'idx_cloud_movements_reference',
  'idx_transactions_visit',
  'idx_transaction_items_product',
  'idx_sale_items_product',
  'idx_sales_visit',
  'idx_sales_fulfillment_visit',
  'idx_sales_store_fulfillment',
  'idx_sales_batch',
  'idx_fiscal_events_store_updated',
  'idx_tenders_debts',
];

/** No index is unique here: two devices may each have kept a rule offline that their rows break together. */
function tableSql(name: TableName): string {
  const indexes = [...tableOf(name).indexes, ...(CLOUD_INDEXES[name] ?? [])].filter(
    ({ name, where, isShared }) => (!where || isShared) && !UNUSED_INDEXES.includes(name),
  );
  const statements = indexes.map((each) => createIndexSql(name, { ...each, unique: false }));
  return [createTableSql(name, tableOf(name)), ...statements].join('\n');
}

export const SCHEMA_SQL = `${TABLE_NAMES.map(tableSql).join('\n')}
  ${UNUSED_INDEXES.map((name) => `DROP INDEX IF EXISTS ${name};`).join('\n')}
  CREATE TABLE IF NOT EXISTS change_log (
    position INTEGER PRIMARY KEY AUTOINCREMENT, at_ms INTEGER NOT NULL UNIQUE, audience TEXT NOT NULL,
    table_name TEXT NOT NULL, operation TEXT NOT NULL, entity_id TEXT NOT NULL, data TEXT NOT NULL, mark TEXT
  );`;
