// What the file lacks of what this build, or the cloud, requires.
import { localTypeSatisfies, normalizeLocalType } from './column-types.ts';
import { hasColumn, type LocalSchemaIntrospection } from './introspection.ts';
import { MIRRORED_COLUMN_ENSURES } from './repairs/columns.ts';
import { LOCAL_REQUIRED_COLUMNS } from './schema/shape.ts';

export type RequiredShape = Record<string, { required_columns?: Record<string, { types?: readonly string[] }> }>;

interface TableColumn {
  table: string;
  column: string;
}

/**
 * expected_types holds the normalized names: a shape that asks for integer is reported as
 * expecting int4.
 */
type CapabilityGap =
  | { table: string; reason: 'table_missing' }
  | (TableColumn & { reason: 'column_missing' })
  | (TableColumn & { reason: 'type_mismatch'; expected_types: string[]; actual_type: string });

export interface LocalCapability {
  ok: boolean;
  missing: CapabilityGap[];
}

const SERVER_ONLY_TABLES = new Set([
  'sync_health',
  'processed_webhooks',
  'merchant_catalogs',
  'merchant_suppliers',
  'outlet_suppliers',
  'outlet_warehouse_assignments',
  'cod_delivery_overrides',
]);

/**
 * Keyed by table and column together, so a tenant_id that another table requires is still checked.
 */
const SERVER_ONLY_COLUMNS = new Set([
  'product_categories.tenant_id',
  'payment_allocations.tenant_id',
  'payment_balance_allocations.tenant_id',
  'use_credit_allocations.tenant_id',
]);

/**
 * A table left without columns is dropped whole, as is one that listed none, and its absence is
 * then no gap. If product_categories requires tenant_id and name, only name stays; if it requires
 * tenant_id alone, the table goes.
 */
export function filterRequiredShapeForLocalCapability(shape: RequiredShape): RequiredShape {
  const local = Object.entries(shape).flatMap(([table, { required_columns = {} }]) => {
    const columns = Object.entries(required_columns).filter(([name]) => !SERVER_ONLY_COLUMNS.has(`${table}.${name}`));
    if (SERVER_ONLY_TABLES.has(table) || columns.length === 0) return [];
    return [[table, { required_columns: Object.fromEntries(columns) }] as const];
  });
  return Object.fromEntries(local);
}

/**
 * Filters the shape itself, so callers can pass it whole. Tables and columns that the file has
 * beyond the shape are no gap.
 */
export function checkLocalCapability({ tables }: LocalSchemaIntrospection, shape: RequiredShape): LocalCapability {
  const missing: CapabilityGap[] = [];
  for (const [table, { required_columns = {} }] of Object.entries(filterRequiredShapeForLocalCapability(shape))) {
    const columns = tables[table]?.columns;
    if (!columns) {
      // One gap stands for the whole table; its columns are not listed as well.
      missing.push({ table, reason: 'table_missing' });
      continue;
    }
    for (const [column, { types = [] }] of Object.entries(required_columns)) {
      const actual = columns[column]?.type;
      // Without types the list is empty, which any declared type satisfies: the column then only
      // has to be there.
      const expected = types.map(normalizeLocalType);
      if (!actual) missing.push({ table, column, reason: 'column_missing' });
      else if (!localTypeSatisfies(actual, expected)) {
        missing.push({ table, column, reason: 'type_mismatch', expected_types: expected, actual_type: actual });
      }
    }
  }
  return { ok: missing.length === 0, missing };
}

export function findMissingLocalRequiredColumns(
  introspection: LocalSchemaIntrospection,
  required = LOCAL_REQUIRED_COLUMNS,
): TableColumn[] {
  // Tables are sorted by name, so the order of the result doesn't depend on how the list was
  // written. Within a table the columns keep their order.
  return Object.keys(required)
    .sort()
    .flatMap((table) => (required[table] ?? []).map((column) => ({ table, column })))
    .filter(({ table, column }) => !hasColumn(introspection, table, column));
}

/** Columns that a repair could add. Those of absent tables are not among them. */
export function findMissingMirroredEnsures(
  introspection: LocalSchemaIntrospection,
  ensures: readonly TableColumn[] = MIRRORED_COLUMN_ENSURES,
): TableColumn[] {
  // Copies out just the two names, so that whatever else an ensure carries doesn't reach the
  // caller.
  return ensures
    .filter(({ table, column }) => introspection.tables[table] && !hasColumn(introspection, table, column))
    .map(({ table, column }) => ({ table, column }));
}
