// A file's rows with their cells sorted into fields, still as they were typed.
import { buildCsv } from '#lib/csv.ts';
import type { CsvRecord } from '#lib/csv-reader.ts';
import { normalizePhoneDigits } from '#lib/dial-codes.ts';
import { BOOK_COLUMN_IDS, BOOK_COLUMNS, bookColumn } from '../book-columns.ts';
import type { SniffedCsv } from './sniff.ts';
import {
  CUSTOMER_IMPORT_TARGETS,
  type CustomerImportTarget,
  type CustomerMapping,
  columnsOf,
  takesManyColumns,
} from './targets.ts';

/**
 * Counts rows that are kept; blank rows and the example row do not use it up.
 */
export const MAX_CUSTOMER_IMPORT_ROWS = 20_000;

const SINGLE_TARGETS = CUSTOMER_IMPORT_TARGETS.filter((target) => !takesManyColumns(target));

/**
 * `values` holds only filled fields, so a missing key means a blank cell. `extraPhones` are the
 * further numbers of the main phone cell, and `row` is the line in the file where the record
 * starts.
 */
export interface MappedRow {
  row: number;
  values: Partial<Record<CustomerImportTarget, string>>;
  extraPhones: string[];
  altPhones: string[];
  plusCodes: string[];
  sourceRefs: { label: string; value: string }[];
}

export interface MappedRows {
  rows: MappedRow[];
  truncated: boolean;
}

const EXAMPLE = { name: BOOK_COLUMNS.name.example, phone: BOOK_COLUMNS.phone.example };

export function customerCsvTemplate(): string {
  const columns = BOOK_COLUMN_IDS.map(bookColumn);
  return buildCsv(
    columns.map(({ header }) => header),
    [columns.map(({ example }) => example)],
  );
}

/** A spreadsheet drops the number's leading zero. */
const isExample = ({ name, phone }: MappedRow['values']): boolean =>
  name?.toLowerCase() === EXAMPLE.name.toLowerCase() && Number(normalizePhoneDigits(phone)) === Number(EXAMPLE.phone);

/**
 * Four to eight code characters, a plus and two or three more, with a place name allowed after a
 * space or comma: "GR2C+4V Accra" fits, "12+5 Road" does not.
 */
const PLUS_CODE = /^[2-9CFGHJMPQRVWX]{4,8}\+[2-9CFGHJMPQRVWX]{2,3}(?:[\s,].*)?$/i;

/** The apostrophe is a spreadsheet's mark for "this is text", which the export sets too. */
const clean = (cell = ''): string => cell.trim().replace(/^'(?=[=+\-@\d])/, '');

const distinct = (texts: string[]): string[] => [...new Set(texts)];

/** Split only where every part could be a number: "024/481/2717", "N/A" and "2,33E+11" are one each. */
export function numbersIn(cell: string): string[] {
  // "or" and "and" split only with space on both sides, so a word that contains them stays whole.
  const parts = cell.split(/[/,;|&\n]|\s(?:or|and)\s/i).flatMap((part) => part.trim() || []);
  // Each part needs seven digits, and a digit followed by "e" marks a number in scientific
  // notation. "024 481 2718 / 0201234567" gives two numbers; if one part fails, the whole cell
  // comes back as it was.
  return parts.length > 0 && parts.every((part) => normalizePhoneDigits(part).length >= 7 && !/\de/i.test(part))
    ? parts
    : [cell];
}

function mapRecord({ line, cells }: CsvRecord, mapping: CustomerMapping, headers: readonly string[]): MappedRow {
  const texts = (...targets: CustomerImportTarget[]) =>
    columnsOf(mapping, ...targets).flatMap((column) => clean(cells[column]) || []);
  const places = texts('address', 'address_extra');
  // Only the first filled phone column is read, and its first number is the phone.
  const [phone, ...extraPhones] = texts('phone').slice(0, 1).flatMap(numbersIn);
  // The fields set by hand must follow the spread, since they replace its plain first texts. First
  // and last names are joined only when the name column is blank.
  const values = {
    ...Object.fromEntries(SINGLE_TARGETS.map((target) => [target, texts(target)[0]])),
    name: (texts('name')[0] ?? [...texts('first_name'), ...texts('last_name')].join(' ')).replace(/\s+/g, ' '),
    phone,
    address: distinct(places.filter((place) => !PLUS_CODE.test(place))).join(', '),
    notes: distinct(texts('notes')).join(' · '),
  };
  return {
    row: line,
    values: Object.fromEntries(Object.entries(values).filter(([, value]) => value)),
    extraPhones,
    altPhones: texts('alt_phone').flatMap(numbersIn),
    plusCodes: distinct([...texts('plus_code'), ...places.filter((place) => PLUS_CODE.test(place))]),
    sourceRefs: columnsOf(mapping, 'source_ref')
      .map((column) => ({ label: headers[column] ?? '', value: clean(cells[column]) }))
      .filter(({ value }) => value),
  };
}

export function applyCustomerMapping({ records, headers }: SniffedCsv, mapping: CustomerMapping): MappedRows {
  const rows: MappedRow[] = [];
  for (const record of records) {
    const row = mapRecord(record, mapping, headers);
    // `extraPhones` needs no look here, as it is never filled without a phone in `values`.
    const isEmpty = [Object.keys(row.values), row.altPhones, row.plusCodes, row.sourceRefs].flat().length === 0;
    if (isEmpty || isExample(row.values)) continue;
    // Checked before adding, so a file of exactly 20,000 rows is not called truncated; it takes
    // one more real row, and blank lines at the end do not count.
    if (rows.length === MAX_CUSTOMER_IMPORT_ROWS) return { rows, truncated: true };
    rows.push(row);
  }
  return { rows, truncated: false };
}
