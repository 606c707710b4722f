// What a volume price saves the customer and leaves the shop, in words.
import { computeUnitMargin } from './unit-economics.ts';
import { cediText } from './unit-labels.ts';
import { orderFloor, type TierValidity } from './volume-tiers.ts';

export type TierDisplayMode = 'value' | 'percent';

/**
 * Needs a text for each validity other than 'ok'.
 */
const INVALID_TEXTS = { below_moq: 'Below minimum', above_max: 'Above max' };

/**
 * Drops the sign in both modes; the callers express it with "more" or "Loss".
 */
const figure = (mode: TierDisplayMode, amount: number, percent: number) =>
  mode === 'value' ? cediText(Math.abs(amount)) : `${Math.abs(percent).toFixed(1)}%`;

/**
 * In percent mode a list price of 10 and a tier price of 8 give "20.0%" and 'save'; a tier price
 * of 12 gives "20.0% more" and 'premium', with a negative amount and percent.
 */
export function formatTierSaving(
  listPrice: number,
  tierPrice: number,
  mode: TierDisplayMode,
  validity: TierValidity = 'ok',
) {
  const none = { amount: null, percent: null, isPremium: false };
  if (validity !== 'ok') return { ...none, text: INVALID_TEXTS[validity], kind: 'invalid' as const };
  // The negated test also catches NaN. A list price of 0 would be divided by below, while a tier
  // price of 0 is a saving of 100%.
  if (!(listPrice > 0 && tierPrice >= 0)) return { ...none, text: '—', kind: 'empty' as const };
  const amount = listPrice - tierPrice;
  const [percent, isPremium] = [(amount / listPrice) * 100, amount < 0];
  const kind = isPremium ? ('premium' as const) : amount > 0 ? ('save' as const) : ('flat' as const);
  return { text: figure(mode, amount, percent) + (isPremium ? ' more' : ''), kind, amount, percent, isPremium };
}

/**
 * The short form, in whole percent with a sign for the price: 10 down to 8 gives "−20%", 10 up to
 * 12 gives "+20%".
 */
export function tierSavingLabel(listPrice: number, tierPrice: number) {
  const { kind, percent, isPremium } = formatTierSaving(listPrice, tierPrice, 'percent');
  if (percent === null) return { text: '—', kind };
  const sign = isPremium ? '+' : kind === 'save' ? '−' : '';
  return { text: `${sign}${Math.abs(Math.round(percent))}%`, kind };
}

/**
 * The percentage is over the tier price, not the cost: 8 at a cost of 6 gives "25.0%", at a cost
 * of 10 "Loss 25.0%". Breaking even counts as 'good'.
 */
export function formatTierMargin(tierPrice: number, cost: number | null, mode: TierDisplayMode) {
  const margin = computeUnitMargin(tierPrice, cost);
  if (!margin) return { text: '—', kind: 'empty' as const, profit: null, marginPct: null, isLoss: false };
  const { profit, marginPct } = margin;
  const isLoss = profit < 0;
  const text = (isLoss ? 'Loss ' : '') + figure(mode, profit, marginPct);
  return { text, kind: isLoss ? ('loss' as const) : ('good' as const), profit, marginPct, isLoss };
}

/**
 * The validity affects the saving only. A tier outside the order limits still shows its margin.
 */
export const computeTierEconomics = (
  listPrice: number,
  tierPrice: number,
  cost: number | null,
  modes: Record<'saving' | 'margin', TierDisplayMode>,
  validity: TierValidity = 'ok',
) => ({
  saving: formatTierSaving(listPrice, tierPrice, modes.saving, validity),
  margin: formatTierMargin(tierPrice, cost, modes.margin),
});

/**
 * Both null and Infinity mean no cap, as neither is finite.
 */
export const volumeNoteText = (minOrder: number, maxOrder: number | null): string =>
  `Bulk prices apply above the minimum order (${orderFloor(minOrder)})${Number.isFinite(maxOrder) ? ` and are capped at ${maxOrder}` : ''}.`;

/**
 * A cost of 0 counts as missing, as it does in `computeUnitMargin`.
 */
export const bulkMarginNoteText = (cost: number | null): string =>
  cost !== null && cost > 0 ? "Margin uses this unit's cost price." : 'Add a cost price to see margin.';
