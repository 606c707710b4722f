// Records hold money in whole minor units ("cents"); only what is typed or shown is in major units.

import { firstNumber, firstText, sumBy } from './values.ts';

const SYMBOLS = {
  GHS: '₵',
  NGN: '₦',
  XOF: 'CFA',
  XAF: 'CFA',
  USD: '$',
  EUR: '€',
  GBP: '£',
  KES: 'KSh',
  ZAR: 'R',
  TZS: 'TSh',
  UGX: 'USh',
  RWF: 'FRw',
} as const;

type CurrencyCode = keyof typeof SYMBOLS;

export const SUPPORTED_CURRENCIES = Object.keys(SYMBOLS) as readonly CurrencyCode[];

type Cents = number | null | undefined;
type Code = string;

/** Of an outlet or a sale. One that names no currency is from before there was another. */
export const knownCurrency = (code: string | null | undefined): string => firstText(code) ?? 'GHS';

/** Every amount is shown with the currency of its outlet or business: nothing is assumed. */
export function getCurrencySymbol(code: Code): string {
  if (!code) return SYMBOLS.GHS;
  return Object.hasOwn(SYMBOLS, code) ? SYMBOLS[code as CurrencyCode] : code;
}

/**
 * From any currency's major units to its minor ones: cedis to pesewas in Ghana. Fifteen digits drop the binary noise that
 * would turn 1.005 into 100.49999… cents.
 */
export const dollarsToCents = (major: number): number => Math.round(Number((major * 100).toPrecision(15))) + 0;

/** A stored or received amount as whole cents, halves rounded up. What is no number counts 0. */
export const wholeCents = (value: unknown): number => Math.round(firstNumber(value) ?? 0) + 0;

export const nonNegativeCents = (value: unknown): number => Math.max(0, wholeCents(value));

export const averageCents = (cents: number, count: number): number => (count > 0 ? wholeCents(cents / count) : 0);

/** What a part of the whole bears of an amount. Up to a billionth, all of it is the whole. */
export function allocateCents(cents: number, portion: number, full: number): number {
  if (!(full > 0 && portion > 0)) return 0;
  return portion >= full - 1e-9 ? wholeCents(cents) : wholeCents((wholeCents(cents) * portion) / full);
}

/** An amount over the parts of a whole, which together bear it exactly. 10 over 60 and 40 is 6 and 4. */
export function splitCents(cents: number, parts: readonly number[]): number[] {
  const whole = sumBy(parts, (part) => part);
  let [reached, given] = [0, 0];
  return parts.map((part) => {
    const before = given;
    reached += part;
    given = allocateCents(cents, reached, whole);
    return given - before;
  });
}

export const centsToDollars = (cents: number): number => cents / 100;

/** 1234.50, as amounts are typed and as files have them. */
export const plainAmount = (cents: number): string => centsToDollars(cents).toFixed(2);

const groupThousands = (digits: string): string => digits.replace(/\B(?=(\d{3})+$)/g, ',');

/** Major units with two decimals and no symbol. */
export function formatMoney(major: number): string {
  const fixed = Math.abs(major).toFixed(2);
  return `${major < 0 && fixed !== '0.00' ? '-' : ''}${fixed.replace(/^\d+/, groupThousands)}`;
}

export const formatAmount = (cents: Cents): string => formatMoney(centsToDollars(cents ?? 0));

export const formatCurrency = (cents: Cents, code: Code): string => getCurrencySymbol(code) + formatAmount(cents);

/** For a price that may not be set. */
export const formatPrice = (cents: Cents, code: Code): string => (cents == null ? '—' : formatCurrency(cents, code));

/** Some ready-made labels have "GH₵12" or "₵ 12" in them. On a screen they read as all other amounts do. */
export const withShortSign = (label: string, code: Code): string => label.replace(/GH₵|₵ /g, getCurrencySymbol(code));

function formatShort(cents: Cents, code: Code, from: number, shorten: (major: number) => string): string {
  const major = centsToDollars(cents ?? 0);
  if (Math.abs(major) < from) return formatCurrency(cents, code);
  return `${getCurrencySymbol(code)}${major < 0 ? '-' : ''}${shorten(Math.abs(major))}`;
}

const inTenthsOf = (unit: number, value: number): number => Math.round(value / (unit / 10)) / 10;

/** For tiles of statistics: ₵12.3K from a thousand on. */
export function formatCurrencyStatShorthand(cents: Cents, code: Code): string {
  return formatShort(cents, code, 1000, (major) => {
    if (major >= 1e9) return `${inTenthsOf(1e9, major)}B`;
    if (major >= 1e6) return `${inTenthsOf(1e6, major)}M`;
    return `${major >= 1e5 ? Math.round(major / 1000) : inTenthsOf(1000, major)}K`;
  });
}

/** Exact below a hundred thousand, then to the nearest ten thousand: ₵120K, ₵1.05M. */
export function formatCurrencyCompact(cents: Cents, code: Code): string {
  return formatShort(cents, code, 1e5, (major) => {
    const rounded = Math.round(major / 1e4) * 1e4;
    if (rounded >= 1e9) return `${rounded / 1e9}B`;
    return rounded >= 1e6 ? `${rounded / 1e6}M` : `${rounded / 1000}K`;
  });
}

/** Groups a money field while it is typed; a trailing point stays, so that the decimals can follow. */
export function formatMoneyInput(typed: string, pad = false): string {
  const cleaned = typed.replace(/[^\d.]/g, '');
  if (!cleaned) return '';
  const [whole = '', decimals] = cleaned.split('.');
  if (decimals !== undefined) return `${groupThousands(whole)}.${decimals.slice(0, 2)}`;
  return groupThousands(whole) + (pad ? '.00' : '');
}

export const unformatMoney = (text: string): string => text.replaceAll(',', '');
