// Prices and quantities that a form or a pasted text holds as texts. Commas are thousands, and whatever follows the
// number is ignored. What somebody types comes from `MoneyField` and `NumberField`, which write it like this.
import { unformatMoney } from '#lib/money.ts';

/** Negative numbers pass: the callers refuse them. */
export function parseMoneyAmount(text: string): number | null {
  const amount = Number.parseFloat(unformatMoney(text));
  return Number.isFinite(amount) ? amount : null;
}

export function parsePositiveNumber(text: string): number | null {
  const number = parseMoneyAmount(text);
  return number !== null && number > 0 ? number : null;
}

/** Null for an empty, unreadable or negative text. */
export function typedCents(text: string): number | null {
  const amount = parseMoneyAmount(text);
  return amount === null || amount < 0 ? null : Math.round(amount * 100);
}

export const parseRequiredPriceCents = (text: string): number | null =>
  parsePositiveNumber(text) === null ? null : typedCents(text);

export function parseOptionalCostCents(text: string): { cents: number | null; invalid: boolean } {
  const cents = typedCents(text);
  return { cents, invalid: cents === null && unformatMoney(text).trim() !== '' };
}

export const unitCostFromCardInput = (text: string): number | null => parseMoneyAmount(text) || null;

export interface StepOptions {
  min?: number;
  step?: number;
  integer?: boolean;
}

export function stepNumericInputValue(current: string | number, direction: 1 | -1, options: StepOptions = {}): string {
  const { min = 1, step = 1, integer = true } = options;
  const text = unformatMoney(String(current));
  const read = integer ? Number.parseInt(text, 10) : Number.parseFloat(text);
  const next = Math.max(min, (Number.isFinite(read) ? read : min) + direction * step);
  return String(integer ? Math.round(next) : Math.round(next * 100) / 100);
}
