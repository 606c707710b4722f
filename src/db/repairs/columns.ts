import { type ColumnSpec, NOW } from '../schema/declare.ts';
import { TABLE_NAMES, tableOf } from '../schema/index.ts';
import { columnSql, NOW_SQL } from '../schema/sql.ts';

interface ColumnEnsure {
  id: string;
  table: string;
  column: string;
  sql: string;
}

/** SQLite adds a column as NOT NULL only with a constant default; any other may be null. */
function addColumnSql(table: string, column: string, spec: ColumnSpec): string {
  const isConstant = spec.default !== undefined && spec.default !== NOW;
  const add = `ALTER TABLE ${table} ADD COLUMN ${columnSql(column, isConstant ? spec : { kind: spec.kind, nullable: true })};`;
  return spec.default === NOW ? `${add} UPDATE ${table} SET ${column} = ${NOW_SQL};` : add;
}

/** How each declared column is added to a file whose table lacks it. */
export const MIRRORED_COLUMN_ENSURES: readonly ColumnEnsure[] = TABLE_NAMES.flatMap((table) =>
  Object.entries(tableOf(table).columns).map(([column, { spec }]) => ({
    id: `repair.${table}.${column}`,
    table,
    column,
    sql: addColumnSql(table, column, spec),
  })),
);

/** What else is to be done when a column has been added, by repair id. Runs once all columns are there. */
export const FOLLOW_UPS: Record<string, string> = {
  'repair.products.business_id': `
    UPDATE products SET business_id = (SELECT business_id FROM stores WHERE stores.id = products.store_id)
    WHERE business_id IS NULL`,
  // Unique in files from before pictures were shared; it is made again with the other indexes.
  'repair.product_images.media_asset_id': 'DROP INDEX IF EXISTS idx_local_product_images_file_id',
};
