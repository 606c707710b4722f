import { parseTimeMs, toIso } from '#lib/time.ts';
import { normalizePaymentMethod } from '#lib/trade/money/payment-methods.ts';
import { firstNumber, isFlagOn, type JsonRecord } from '#lib/values.ts';
import type { ColumnKind } from './declare.ts';
import { type EnteredColumn, enteredColumns, type Row, type TableName, tableOf } from './index.ts';

type Stored = string | number | null;

const toText = (value: unknown): string => (typeof value === 'object' ? JSON.stringify(value) : String(value));

function toWhole(value: unknown): Stored {
  const number = firstNumber(value);
  return number === null ? null : Math.round(number);
}

const STORED_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;

function toTime(value: unknown): Stored {
  if (typeof value === 'string' && STORED_TIME.test(value)) return value;
  const ms = parseTimeMs(value);
  return ms === null ? toText(value) || null : toIso(ms);
}

const COERCIONS: Record<ColumnKind, (value: unknown) => Stored> = {
  text: toText,
  method: (value) => normalizePaymentMethod(toText(value)),
  json: toText,
  time: toTime,
  flag: (value) => Number(isFlagOn(value)),
  integer: toWhole,
  cents: toWhole,
  real: firstNumber,
};

/** A value from outside as a column of that kind stores it. Times come out in one form, so they sort as text. */
export const coerceValue = (kind: ColumnKind, value: unknown): Stored =>
  value === null || value === undefined ? null : COERCIONS[kind](value);

/**
 * The columns of `table` that a row from the cloud carries, as they are stored. Unknown and device-only keys are
 * dropped, and so is a null where none is allowed: the stored value or the default then stands.
 */
export function coerceRow<T extends TableName>(table: T, source: JsonRecord): Partial<Row<T>> {
  const { columns } = tableOf(table);
  const row: Record<string, Stored> = {};
  for (const name in columns) {
    const spec = columns[name]?.spec;
    if (!spec || spec.deviceOnly || source[name] === undefined) continue;
    const value = coerceValue(spec.kind, source[name]);
    if (value !== null || spec.nullable) row[name] = value;
  }
  return row as Partial<Row<T>>;
}

/** What a form says of the columns that people fill in, as it is stored: a text that was emptied is null. */
export function enteredRow<T extends TableName>(table: T, form: object): Partial<Pick<Row<T>, EnteredColumn<T>>> {
  const values = enteredColumns(table).map((column) => [column, (form as JsonRecord)[column]]);
  return coerceRow(table, Object.fromEntries(values.map(([column, value]) => [column, value === '' ? null : value])));
}
