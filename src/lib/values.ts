// Readers for values of unknown shape: answers of the cloud, stored JSON, outbox payloads.
import { NOT_DONE_MESSAGE, UserError } from './user-error.ts';

export type JsonRecord = Record<string, unknown>;

export const isRecord = (value: unknown): value is JsonRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The parsed value, or undefined when the text is missing or no JSON. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

/** An object, or the JSON text of one; anything else reads as empty. */
export function asRecord(value: unknown): JsonRecord {
  const parsed = typeof value === 'string' ? parseJson(value) : value;
  return isRecord(parsed) ? parsed : {};
}

/** The objects in a list; anything else reads as empty. */
export const asRecords = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);

/** The first value that is a text and not blank, trimmed. */
export function firstText(...values: unknown[]): string | null {
  for (const value of values) {
    if (typeof value === 'string' && value.trim()) return value.trim();
  }
  return null;
}

/** A status or key as it is compared: trimmed, in lower case, empty when there is none. */
export const statusWord = (...values: unknown[]): string => firstText(...values)?.toLowerCase() ?? '';

/** The first value that is a finite number, or the text of one. */
export function firstNumber(...values: unknown[]): number | null {
  for (const value of values) {
    const number = typeof value === 'string' && value.trim() ? Number(value) : value;
    if (typeof number === 'number' && Number.isFinite(number)) return number;
  }
  return null;
}

/** Flags arrive as booleans, as 0 and 1, and as the texts of both. */
export const isFlagOn = (value: unknown): boolean => value === true || value === 1 || value === '1' || value === 'true';

/** A screen may ask for the same failure at each drawing. */
const logged = new WeakSet<object>();

/**
 * What people read of a failure: a text as it is, an error's own words where it has some for them. All other errors are
 * `fallback` to them, and go to the log whole.
 */
export function errorMessage(error: unknown, fallback = NOT_DONE_MESSAGE): string {
  if (error instanceof UserError) return firstText(error.told, error.message) ?? fallback;
  if (typeof error === 'string' || error == null) return firstText(error) ?? fallback;
  if (!logged.has(Object(error))) console.error(`[App] ${fallback}`, error);
  logged.add(Object(error));
  return fallback;
}

const isPlain = (value: unknown): value is JsonRecord =>
  isRecord(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value));

/** Whether two values say the same. What is neither a list nor a plain record must be the same object. */
export function isEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (Array.isArray(a)) {
    return Array.isArray(b) && a.length === b.length && a.every((item, index) => isEqual(item, b[index]));
  }
  if (!isPlain(a) || !isPlain(b)) return false;
  const keys = Object.keys(a);
  return keys.length === Object.keys(b).length && keys.every((key) => key in b && isEqual(a[key], b[key]));
}

/** "deliveredAt" as "delivered_at". */
export const snakeCase = (name: string): string => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/** The named fields that the source carries. */
export function pick(source: object, fields: readonly string[]): JsonRecord {
  const record = source as JsonRecord;
  const picked: JsonRecord = {};
  for (const field of fields) if (record[field] !== undefined) picked[field] = record[field];
  return picked;
}

/** What is given, and after it a value for each key that it leaves out. */
export const withEach = <Given extends object, Key extends string, Value>(
  given: Given,
  keys: readonly Key[],
  make: (key: Key) => Value,
) =>
  ({
    ...given,
    ...Object.fromEntries(keys.filter((key) => !(key in given)).map((key) => [key, make(key)])),
  }) as Given & Record<Exclude<Key, keyof Given>, Value>;

export function omit(source: object, fields: readonly string[]): JsonRecord {
  if (!fields.some((field) => field in source)) return { ...source };
  return Object.fromEntries(Object.entries(source).filter(([field]) => !fields.includes(field)));
}

/** What `after` says otherwise than `before`. An edit that names no more undoes nobody else's change. */
export function changedFields<T extends object>(before: T, after: T): Partial<T> {
  const stood = before as JsonRecord;
  return Object.fromEntries(
    Object.entries(after).filter(([field, value]) => !isEqual(value, stood[field])),
  ) as Partial<T>;
}

/** The same for the cloud, with what stood there as `loaded`: it tells a colleague whose change since then is replaced. */
export function editSince<T extends object>(loaded: T, draft: T): Partial<T> & { loaded: Partial<T> } {
  const changes = changedFields(loaded, draft);
  return { ...changes, loaded: pick(loaded, Object.keys(changes)) as Partial<T> };
}

/** What was ticked or unticked since `loaded`, on top of what a colleague has saved meanwhile. */
export const withChoices = <T>(chosen: readonly T[], loaded: readonly T[], saved: readonly T[]): T[] => [
  ...saved.filter((id) => chosen.includes(id) || !loaded.includes(id)),
  ...chosen.filter((id) => !loaded.includes(id) && !saved.includes(id)),
];

export const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value));

export const sumBy = <T>(items: readonly T[], pick: (item: T) => number): number =>
  items.reduce((sum, item) => sum + pick(item), 0);

export function chunk<T>(items: readonly T[], size: number): T[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, i) => items.slice(i * size, (i + 1) * size));
}

/** The first `length` characters, with "…" after them when there were more. */
export const truncate = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length)}…` : text;

/** "Rice · 5 kg": leaves out what is empty. */
export const dotted = (...parts: readonly (string | number | false | null | undefined)[]): string =>
  parts.filter(Boolean).join(' · ');

/** The list without the item, or with it at the end where it was missing. */
export const toggled = <T>(list: readonly T[], item: T): T[] =>
  list.includes(item) ? list.filter((each) => each !== item) : [...list, item];
