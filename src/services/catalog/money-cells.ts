// Amounts typed into a grid.
import { formatAmount, plainAmount } from '#lib/money.ts';
import { readMoney } from '#lib/typed-number.ts';
import { firstNumber } from '#lib/values.ts';

export type MoneyCellState = 'unchanged' | 'invalid' | 'dirty';

export const draftCents = (text: string): number | undefined => readMoney(text).value ?? undefined;

/** As it is typed: two decimals, no symbol, no grouping. */
export function formatCents(cents: number | string | null | undefined): string {
  const amount = firstNumber(cents);
  return amount === null ? '' : plainAmount(amount);
}

/** A blank cell leaves the saved amount alone. */
export function classifyMoneyCell(text: string, savedCents: number | null): MoneyCellState {
  if (text.trim() === '') return 'unchanged';
  const cents = readMoney(text).value;
  if (cents === null) return 'invalid';
  return cents === savedCents ? 'unchanged' : 'dirty';
}

/** What to show under a typed amount; nothing where the text already says it. */
export function moneyReading(text: string): string | undefined {
  if (text.trim() === '') return undefined;
  const cents = readMoney(text).value;
  if (cents === null) return 'Not a price';
  return text.trim() === formatCents(cents) ? undefined : `= ${formatAmount(cents)}`;
}
