// Many rows on their way to the worker or back. Most columns of a download hold the same in row after row, and copying
// each of their values would cost the page more than all the rest of the import. An answer's rows would also repeat the
// names of their columns, which costs more than the values.
import type { SqlParams, SqlValue } from '../types.ts';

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

export interface PackedRecords extends PackedRows {
  names: string[];
}

/** All have the same properties, in the same order. */
export const packRecords = (records: readonly object[]): PackedRecords => ({
  names: Object.keys(records[0] ?? {}),
  ...packRows(records.map((record) => Object.values(record))),
});

export function unpackRecords({ names, first, columns, count }: PackedRecords): Record<string, SqlValue>[] {
  const common = Object.fromEntries(names.map((name, place) => [name, first[place]]));
  const differing = columns.map(([place, values]) => [names[place] as string, values] as const);
  return Array.from({ length: count }, (_, index) => {
    const record = { ...common };
    for (const [name, values] of differing) record[name] = values[index];
    return record;
  });
}
