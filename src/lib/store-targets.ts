import { parseJson } from './values.ts';

/** Whom an outlet sells to: shoppers or companies. */
export type StoreTarget = 'b2c' | 'b2b';

const WORDS = new Map<string, StoreTarget>([
  ['b2c', 'b2c'],
  ['consumer', 'b2c'],
  ['b2b', 'b2b'],
  ['organization', 'b2b'],
]);

/** An audience arrives as a list, as the JSON text of one, as a list in braces, or as one word. */
function itemsOf(value: unknown): unknown[] {
  if (typeof value !== 'string') return Array.isArray(value) ? value : [];
  const parsed = parseJson(value);
  if (Array.isArray(parsed)) return parsed;
  return /^\{(.*)\}$/s.exec(value.trim())?.[1]?.split(',') ?? [value];
}

export function normalizeStoreTargets(value: unknown): StoreTarget[] {
  return [...new Set(itemsOf(value).flatMap((item) => WORDS.get(String(item).trim().toLowerCase()) ?? []))];
}
