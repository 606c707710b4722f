// Amounts typed into a grid. Commas are dropped and the number ends at a blank: "9,50" is 950 and "1 500" is 1.
import { formatAmount, getCurrencySymbol } from '#lib/money.ts';
import { firstNumber } from '#lib/values.ts';
import { typedCents } from './units/typed-amounts.ts';

export type MoneyCellState = 'unchanged' | 'invalid' | 'dirty';

export const parseMoneyToCents = (text: string): number | null => typedCents(text);

export const draftCents = (text: string): number | undefined => parseMoneyToCents(text) ?? undefined;

/** As it is typed: two decimals, no symbol, no grouping. */
export function formatCents(cents: number | string | null | undefined): string {
  const amount = firstNumber(cents);
  return amount === null ? '' : (amount / 100).toFixed(2);
}

/** In cedis unless the business reckons in something else. */
export const formatCedisPlain = (cents: number | null | undefined, currency?: string): string =>
  formatCents(cents) ? `${getCurrencySymbol(currency)}${formatCents(cents)}` : '—';

/** A blank cell leaves the saved amount alone. */
export function classifyMoneyCell(text: string, savedCents: number | null): MoneyCellState {
  if (text.trim() === '') return 'unchanged';
  const cents = parseMoneyToCents(text);
  if (cents === null) return 'invalid';
  return cents === savedCents ? 'unchanged' : 'dirty';
}

/** What to show under a typed amount; nothing where the text already says it. */
export function moneyReading(text: string): string | undefined {
  if (text.trim() === '') return undefined;
  const cents = parseMoneyToCents(text);
  if (cents === null) return 'Not a price';
  return text.trim() === formatCents(cents) ? undefined : `= ${formatAmount(cents)}`;
}
