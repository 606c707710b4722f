export type CsvValue = string | number | null | undefined;

/** Always quoted, so that no comma, quote or line break in a name can shift a column. */
export const escapeCsvValue = (value: CsvValue): string => `"${String(value ?? '').replaceAll('"', '""')}"`;

/** Lines are joined by a line feed, with none after the last and no byte-order mark. */
export const buildCsv = (headers: readonly string[], rows: readonly (readonly CsvValue[])[]): string =>
  [headers, ...rows].map((row) => row.map(escapeCsvValue).join(',')).join('\n');
