import { parseJson } from '../../values.ts';

/** Whom an outlet sells to: shoppers or companies. */
export type StoreTarget = 'b2c' | 'b2b';

const WORDS = new Map<string, StoreTarget>([
  ['b2c', 'b2c'],
  ['consumer', 'b2c'],
  ['b2b', 'b2b'],
  ['organization', 'b2b'],
]);

/** An audience arrives as a list, as the JSON text of one, as a list in braces, or as one word. */
export function parseStoredTarget(value: unknown): string[] | null {
  if (Array.isArray(value)) return value.map(String);
  const text = typeof value === 'string' ? value.trim() : '';
  if (!text) return null;
  const parsed = parseJson(text);
  if (Array.isArray(parsed)) return parsed.map(String);
  const inBraces = /^\{(.*)\}$/s.exec(text)?.[1];
  return inBraces?.split(',').flatMap((word) => word.trim() || []) ?? [text];
}

export function normalizeStoreTargets(value: unknown): StoreTarget[] {
  return [...new Set(parseStoredTarget(value)?.flatMap((word) => WORDS.get(word.trim().toLowerCase()) ?? []))];
}

/** Null for an outlet that names neither kind, or both. */
export function resolveStoreAudience(value: unknown): StoreTarget | null {
  const [first, second] = normalizeStoreTargets(value);
  return first && !second ? first : null;
}

export const isAmbiguousStoreAudience = (value: unknown): boolean => resolveStoreAudience(value) === null;

export const isB2BStoreTargetEnabled = (value: unknown): boolean => resolveStoreAudience(value) === 'b2b';

export const storeAudiencePlainLabel = (value: unknown): string =>
  ({ b2b: 'Companies', b2c: 'Shoppers', unclear: 'Branch' })[resolveStoreAudience(value) ?? 'unclear'];

export function storeAudienceBadges(value: unknown): { key: StoreTarget; label: string }[] {
  const targets = normalizeStoreTargets(value);
  return (targets.length > 0 ? targets : (['b2c'] as const)).map((key) => ({ key, label: key.toUpperCase() }));
}
