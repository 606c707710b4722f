// The values of one statement for many rows, on their way to the worker. Most columns of a download hold the same in row
// after row, and copying each of their values would cost the page more than all the rest of the import.
import type { SqlParams } from '../types.ts';

export interface PackedRows {
  first: SqlParams;
  /** Those that are not the same in all rows, by their place. */
  columns: [place: number, values: SqlParams][];
  count: number;
}

export function packRows(rows: readonly SqlParams[]): PackedRows {
  const first = rows[0] ?? [];
  const columns = first.flatMap((value, place): PackedRows['columns'] =>
    rows.every((row) => row[place] === value) ? [] : [[place, rows.map((row) => row[place])]],
  );
  return { first, columns, count: rows.length };
}

export function unpackRows({ first, columns, count }: PackedRows): SqlParams[] {
  return Array.from({ length: count }, (_, index) => {
    const row = [...first];
    for (const [place, values] of columns) row[place] = values[index];
    return row;
  });
}
