export const EXPIRY_KINDS = ['sell_by', 'best_before', 'expiry', 'use_by'] as const;

export type ExpiryKind = (typeof EXPIRY_KINDS)[number];

const ALIASES = new Map([
  ['sellby', 'sell_by'],
  ['bestbefore', 'best_before'],
  ['expires', 'expiry'],
  ['expiration', 'expiry'],
  ['useby', 'use_by'],
]);

/** The YYYY-MM-DD that the value begins with, or null. */
export const normalizeExpiresOn = (value: unknown): string | null =>
  /^\d{4}-\d\d-\d\d/.exec(String(value ?? '').trim())?.[0] ?? null;

export function normalizeExpiryKind(value: unknown): ExpiryKind | null {
  const word = String(value ?? '')
    .trim()
    .toLowerCase()
    .replace(/[\s-]+/g, '_');
  return EXPIRY_KINDS.find((kind) => kind === (ALIASES.get(word) ?? word)) ?? null;
}
