/*
 * Turns declared tables, columns and indexes into SQLite statements. A column's kind, nullability
 * and default become its definition, and a table's statement joins these definitions with the
 * primary key. The statements for the declared tables are joined into one script when the module
 * loads. With IF NOT EXISTS, running them again leaves an existing table or index as it is.
 */
import { type ColumnKind, type ColumnSpec, type Index, NOW, type Table } from './declare.ts';
import { TABLE_NAMES, tableOf } from './index.ts';

const SQL_TYPES: Record<ColumnKind, string> = {
  text: 'TEXT',
  method: 'TEXT',
  time: 'TEXT',
  json: 'TEXT',
  flag: 'INTEGER',
  integer: 'INTEGER',
  cents: 'INTEGER',
  real: 'REAL',
};

/**
 * SQLite takes an expression as a column default only in parentheses, so the outer pair must stay.
 */
export const NOW_SQL = "(strftime('%Y-%m-%dT%H:%M:%fZ','now'))";

function defaultSql(value: ColumnSpec['default']): string {
  // Only undefined means no default: a default of 0 still gives ` DEFAULT 0`.
  if (value === undefined) return '';
  if (value === NOW) return ` DEFAULT ${NOW_SQL}`;
  return typeof value === 'string' ? ` DEFAULT '${value}'` : ` DEFAULT ${value}`;
}

export const columnSql = (name: string, spec: ColumnSpec): string =>
  `${name} ${SQL_TYPES[spec.kind]}${spec.nullable ? '' : ' NOT NULL'}${defaultSql(spec.default)}`;

export function createTableSql(name: string, { columns, primaryKey }: Table): string {
  const definitions = Object.entries(columns).map(([column, { spec }]) => columnSql(column, spec));
  return `CREATE TABLE IF NOT EXISTS ${name} (${definitions.join(', ')}, PRIMARY KEY (${primaryKey.join(', ')}));`;
}

export function createIndexSql(table: string, { name, on, where, unique }: Index): string {
  return `CREATE ${unique ? 'UNIQUE ' : ''}INDEX IF NOT EXISTS ${name} ON ${table} (${on})${where ? ` WHERE ${where}` : ''};`;
}

/** Creates the tables that a file lacks. Indexes follow after the repairs, as they may need a repaired column. */
export const LOCAL_DB_SCHEMA = TABLE_NAMES.map((name) => createTableSql(name, tableOf(name))).join('\n');
