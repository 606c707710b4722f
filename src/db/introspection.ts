/*
 * Asks SQLite's own catalogue for its tables and columns, and folds the rows into one record per
 * table that `hasColumn` can look things up in.
 */
import { normalizeLocalType } from './column-types.ts';
import type { LocalDb } from './types.ts';

interface TableShape {
  columns: Record<string, { type: string; nullable: boolean }>;
  primary_key: string[];
}

export interface LocalSchemaIntrospection {
  tables: Record<string, TableShape>;
}

export interface IntrospectionOptions {
  /** Absent or empty: every table. */
  includeTables?: readonly string[];
}

interface CatalogueRow {
  table_name: string;
  name: string;
  type: string;
  notnull: number;
  pk: number;
}

/**
 * `?1` stands twice but is bound once, as a JSON list of names.
 */
const COLUMNS_SQL = `
  SELECT t.name AS table_name, c.name, c.type, c."notnull", c.pk
  FROM sqlite_master t, pragma_table_info(t.name) c
  WHERE t.type = 'table' AND t.name NOT GLOB 'sqlite_*'
    AND (?1 = '[]' OR t.name IN (SELECT value FROM json_each(?1)))
  ORDER BY t.name, c.cid`;

/** The shape that the file really has. */
export async function introspectLocalSchema(
  db: LocalDb,
  { includeTables = [] }: IntrospectionOptions = {},
): Promise<LocalSchemaIntrospection> {
  const tables: Record<string, TableShape> = {};
  for (const column of await db.all<CatalogueRow>(COLUMNS_SQL, [JSON.stringify(includeTables)])) {
    const table = tables[column.table_name] ?? { columns: {}, primary_key: [] };
    tables[column.table_name] = table;
    table.columns[column.name] = { type: normalizeLocalType(column.type), nullable: !column.notnull };
    // `pk` is 0 outside the key and otherwise the place in it, from 1. A column with `pk` 2 goes
    // to index 1, so the key keeps its own order, whatever the order of the columns.
    if (column.pk > 0) table.primary_key[column.pk - 1] = column.name;
  }
  return { tables };
}

/**
 * An unknown table has no columns. `Object.hasOwn` keeps inherited names such as `constructor`
 * from counting as columns.
 */
export const hasColumn = ({ tables }: LocalSchemaIntrospection, table: string, column: string): boolean =>
  Object.hasOwn(tables[table]?.columns ?? {}, column);
