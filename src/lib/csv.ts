export type CsvValue = string | number | null | undefined;

/** Always quoted, so that no comma, quote or line break in a name can shift a column. */
export const escapeCsvValue = (value: CsvValue): string => `"${String(value ?? '').replaceAll('"', '""')}"`;

/** Lines are joined by a line feed, with none after the last and no byte-order mark. */
export const buildCsv = (headers: readonly string[], rows: readonly (readonly CsvValue[])[]): string =>
  [headers, ...rows].map((row) => row.map(escapeCsvValue).join(',')).join('\n');

/** A typed text that a spreadsheet would run as a formula gets an apostrophe before it. Phones and amounts stay. */
export function spreadsheetText(value: CsvValue): string {
  const text = String(value ?? '');
  return /^\s*[=+\-@]/.test(text) && !/^[+-][\d\s().,/-]*$/.test(text) ? `'${text}` : text;
}

/** A typed text, quoted only where it has to be. */
export function csvCell(value: CsvValue): string {
  const text = spreadsheetText(value);
  return /[",\r\n]/.test(text) ? escapeCsvValue(text) : text;
}

const BYTE_ORDER_MARK = '\uFEFF';

/** Without its mark a spreadsheet takes the file for an older encoding, and Kɔfi's name for gibberish. */
export const withByteOrderMark = (csv: string): string =>
  csv.startsWith(BYTE_ORDER_MARK) ? csv : BYTE_ORDER_MARK + csv;
