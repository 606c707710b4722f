const COLUMN = /^[A-Za-z_]\w*(\.[A-Za-z_]\w*)?$/;

const REPLACEMENTS = [
  ['T', ' '],
  ['+00:00', ''],
  ['+0000', ''],
  ['+00', ''],
  ['Z', ''],
  ['z', ''],
];

/** SQL under which ISO times and SQLite's own compare rightly, to the second. `expression` is fixed SQL. */
export function sqliteOrderableTimestampSql(expression: string): string {
  return `datetime(${REPLACEMENTS.reduce((sql, [from, to]) => `replace(${sql}, '${from}', '${to}')`, expression)})`;
}

export function sqliteOrderableTimestamp(column: string): string {
  if (!COLUMN.test(column)) throw new Error(`Unsafe timestamp column: ${column}`);
  return sqliteOrderableTimestampSql(column);
}
