// The rows of an answer, on their way to the page. By itself each would repeat the names of its columns, which costs more
// than the values, and most columns of a long list hold the same in row after row.
import type { SqlValue } from '../types.ts';

type Values = Record<string, SqlValue>;

export interface PackedRecords {
  /** With the values that all of them share. */
  first: Values;
  columns: [name: string, values: SqlValue[]][];
  count: number;
}

/** All have the same properties, in the same order. */
export function packRecords(records: readonly object[]): PackedRecords {
  const rows = records as readonly Values[];
  const first = rows[0] ?? {};
  const columns = Object.entries(first).flatMap(([name, value]): PackedRecords['columns'] =>
    rows.every((row) => row[name] === value) ? [] : [[name, rows.map((row) => row[name])]],
  );
  return { first, columns, count: rows.length };
}

export function unpackRecords({ first, columns, count }: PackedRecords): object[] {
  return Array.from({ length: count }, (_, index) => {
    const record = { ...first };
    for (const [name, values] of columns) record[name] = values[index];
    return record;
  });
}
