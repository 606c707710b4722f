// The short texts that sum a unit up. They are in cedis whatever the outlet's currency.

import { dollarsToCents, formatAmount } from '#lib/money.ts';
import { counted, unitNameFor } from '#lib/quantity.ts';
import { dotted } from '#lib/values.ts';
import { normalizeUnitKey } from './unit-catalog.ts';

const CEDI = 'GH₵';
export const DEFAULT_QUICK_UNITS = ['Carton', 'Box', 'Case', 'Crate', 'Dozen'];
export const FALLBACK_PACK_UNITS = ['Pack', 'Crate', 'Carton', 'Dozen', 'Bag', 'Box', 'Tray', 'Bale', 'Bundle', 'Case'];

/**
 * Takes cedis, not cents. The size is converted without its sign, which is put back afterwards, so
 * a loss rounds just as a profit of the same size does.
 */
export const formatMoneyAmount = (amount: number): string =>
  formatAmount(Math.sign(amount) * dollarsToCents(Math.abs(amount)));

export const cediText = (amount: number): string => CEDI + formatMoneyAmount(amount);

/**
 * The 2 stands for any plural count. A blank label becomes 'item'.
 */
export const pluralUnitLabel = (label: string): string => unitNameFor(2, label.trim() || 'item');

export function channelSummary(pos: boolean, online: boolean): string {
  if (pos) return online ? 'POS & online' : 'POS only';
  return online ? 'Online only' : 'Nowhere';
}

export const isDefaultChannelSummary = (pos: boolean, online: boolean): boolean => pos && online;

/**
 * A minimum that is unreadable, 0 or negative reads as 1. "2.5" and "10" give "Min 2 · Max 10", or
 * "Min 2.5 · Max 10" with fractions. The maximum is shown as typed, and left out when blank.
 */
export function orderLimitSummary(min: string, max: string, fractional = false): string {
  const read = fractional ? Number.parseFloat(min) : Number.parseInt(min, 10);
  return `Min ${read > 0 ? read : 1}${max.trim() && ` · Max ${max.trim()}`}`;
}

/**
 * Compares the finished text, so the wording above and this 'Min 1' must change together.
 */
export const isDefaultLimitSummary = (min: string, max: string, fractional = false): boolean =>
  orderLimitSummary(min, max, fractional) === 'Min 1';

/**
 * Only an explicit false is noted; a setting left out counts as allowed. The base unit never gets
 * the buying and selling notes.
 */
export function moreOptionsSummary(unit: {
  isFractional?: boolean;
  isBase?: boolean;
  allowBuying?: boolean;
  allowSelling?: boolean;
}): string {
  const notes = [
    unit.isFractional && 'Fractions',
    !unit.isBase && unit.allowBuying === false && 'No buying',
    !unit.isBase && unit.allowSelling === false && 'Not sold',
  ];
  return dotted(...notes) || 'Defaults';
}

export const volumeSummary = (tiers: number): string => (tiers > 0 ? counted(tiers, 'tier') : 'None');

export const fractionGuidance = (label: string): string =>
  `Turn this on if you sell half or a quarter of a ${normalizeUnitKey(label) || 'unit'}.`;

export function cardPeekParts(card: {
  isBase: boolean;
  factor: string;
  baseUnitLabel: string;
  sellAmount: number;
  marginPct: number | null;
}) {
  // The margin is rounded by size and signed afterwards, so −2.5 becomes −3 as 2.5 becomes 3.
  // `Math.round` alone would give −2.
  const { marginPct } = card;
  return {
    factorLabel: card.isBase ? null : `${card.factor.trim() || '—'} × ${pluralUnitLabel(card.baseUnitLabel)}`,
    priceLabel: card.sellAmount > 0 ? cediText(card.sellAmount) : 'no price',
    marginLabel: marginPct === null ? null : `${Math.sign(marginPct) * Math.round(Math.abs(marginPct))}%`,
  };
}

/**
 * The margin goes first and the pack size fills in where there is none. A base unit without a
 * margin has neither, so the second label is null.
 */
export const collapsedPeekFigures = (parts: ReturnType<typeof cardPeekParts>, { showSecond = true } = {}) => ({
  priceLabel: parts.priceLabel,
  secondLabel: showSecond ? (parts.marginLabel ?? parts.factorLabel) : null,
});

/**
 * Drops the decimals only where they are ".00"; 5.50 keeps them.
 */
export const formatChainMoney = (amount: number): string =>
  amount > 0 ? cediText(amount).replace(/\.00$/, '') : 'Not set';

/**
 * The plus comes from the profit, so without one a positive margin has no sign. A minus comes from
 * the number itself.
 */
export const formatChainMargin = (marginPct: number | null, profit: number | null): string =>
  marginPct === null ? 'Not set' : `${profit !== null && profit >= 0 ? '+' : ''}${marginPct.toFixed(2)}%`;

export function buildQuickUnitPills(options: {
  excludeKeys: Iterable<string>;
  recent: readonly string[];
  catalogNames?: readonly string[];
  fallbackNames?: readonly string[];
  limit?: number;
}): string[] {
  const { excludeKeys, recent, catalogNames = [], fallbackNames = FALLBACK_PACK_UNITS, limit = 3 } = options;
  // The empty key keeps blank names out.
  const taken = new Set(['', ...excludeKeys].map(normalizeUnitKey));
  // The order is the priority, and the limit is applied after duplicates are gone. `add` returns
  // the set, which is truthy, so the filter records a name as it lets it through. With "carton"
  // excluded and "Bag" and "box." recent, the result is "Bag", "box.", "Case".
  return [...recent, ...DEFAULT_QUICK_UNITS, ...catalogNames, ...fallbackNames]
    .filter((name) => !taken.has(normalizeUnitKey(name)) && taken.add(normalizeUnitKey(name)))
    .slice(0, limit)
    .map((name) => name.trim());
}
