/*
 * Narrows a parameter to what is bound: texts and numbers pass, flags become 1 or 0, undefined
 * becomes null, anything else throws.
 */
import type { SqlValue } from '../types.ts';

export type BoundValue = string | number | null;

export function toBound(value: SqlValue): BoundValue {
  if (typeof value === 'string' || typeof value === 'number') return value;
  if (typeof value === 'boolean') return Number(value);
  if (value === null || value === undefined) return null;
  throw new TypeError(`Only texts, numbers and flags can be stored, not ${Object.prototype.toString.call(value)}`);
}
