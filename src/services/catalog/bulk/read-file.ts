// From the bytes of a picked file to its lines. A wrong kind of file is known by its first bytes, not by its name.
import { decodeCsvBytes } from '#lib/csv-reader.ts';
import { UserError } from '#lib/user-error.ts';

export const MAX_BULK_FILE_BYTES = 5 * 1024 * 1024;
const FILE_TOO_LARGE = 'File is too large. Split it into smaller CSV files (under 5 MB).';
const FILE_EMPTY = 'The file is empty.';

export const BULK_IMPORT_WEB_ACCEPT = [
  '.csv',
  '.tsv',
  '.txt',
  '.xlsx',
  '.xls',
  'text/csv',
  'text/comma-separated-values',
  'application/csv',
  'text/plain',
  'text/tab-separated-values',
  'text/tsv',
  'application/vnd.ms-excel',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
] as const;

/** A phone's picker greys out the CSV files whose type it does not know. */
export const getBulkImportPickerTypes = (platform = 'web'): string | string[] =>
  platform === 'ios' || platform === 'android' ? '*/*' : [...BULK_IMPORT_WEB_ACCEPT];

const OTHER_FORMATS: [start: RegExp, message: string][] = [
  [
    /^504b(0304|0506)/,
    'Excel workbooks (.xlsx) are not supported. In Excel or Sheets choose File → Download/Save As → CSV.',
  ],
  [/^d0cf11e0/, 'Excel workbooks (.xls) are not supported. In Excel choose File → Save As → CSV.'],
  [/^(89504e47|ffd8ff)/, 'That looks like a photo. Export the product list as a CSV file.'],
  [/^25504446/, 'That looks like a PDF. Export the product list as a CSV file.'],
];

/** Throws what to tell the person. */
export function readBulkFileText(bytes: Uint8Array): string {
  if (bytes.length === 0) throw new UserError(FILE_EMPTY);
  if (bytes.length > MAX_BULK_FILE_BYTES) throw new UserError(FILE_TOO_LARGE);
  const start = Array.from(bytes.subarray(0, 4), (byte) => byte.toString(16).padStart(2, '0')).join('');
  const other = OTHER_FORMATS.find(([signature]) => signature.test(start));
  if (other) throw new UserError(other[1]);
  return decodeCsvBytes(bytes);
}

/** What a text is that can't be a list, as its reader is told; else null. */
export function otherKindOfText(text: string, list: 'product' | 'customer'): string | null {
  const start = text.trimStart();
  if (/^<(!doctype|html|head|body|table|meta|\?xml)/i.test(start)) {
    return 'This looks like a web page, not a CSV. In Excel choose File → Save As → CSV.';
  }
  return /^[{[]/.test(start) ? `This looks like JSON, not a ${list} CSV. Use the CSV template.` : null;
}

export function splitBulkLines(fileText: string): { lines: string[] } | { error: string } {
  const text = fileText.replace(/^\uFEFF/, '').normalize('NFC');
  if (text.trim() === '') return { error: FILE_EMPTY };
  const error = otherKindOfText(text, 'product');
  return error ? { error } : { lines: text.split(/\r\n|\r|\n/) };
}
