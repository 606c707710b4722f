// How many of a unit may be sold, and in which steps. Every screen counts by these rules.
import { isWholeQuantity, roundQuantity } from '../../quantity.ts';
import { dotted, firstNumber, firstText } from '../../values.ts';

/** A sell option or a cart line. A missing one counts as a whole unit without limits. */
export type SellUnit =
  | {
      is_fractional?: boolean | number | null;
      min_sell_quantity?: number | string | null;
      max_sell_quantity?: number | string | null;
      conversion_factor?: number | null;
    }
  | null
  | undefined;

const FRACTIONAL_STEP = 0.25;
const TOLERANCE = 1e-9;

/** The card's plus and minus count in ones, whatever the unit. */
export const QUICK_QUANTITY_STEP = 1;

export const formatSellQuantityValue = (quantity: number): string =>
  Number.isFinite(quantity) ? String(roundQuantity(quantity)) : '0';

export const isPosFractionalQuantitySupported = (unit: SellUnit): boolean => Boolean(unit?.is_fractional);

function positive(value: unknown): number | null {
  const number = firstNumber(value);
  return number !== null && number > 0 ? number : null;
}

export function getMinSellQuantity(unit: SellUnit): number {
  const stored = positive(unit?.min_sell_quantity) ?? 1;
  if (!unit?.is_fractional) return Math.ceil(stored);
  // Ignore the default of 1, which would forbid the fractions that the unit allows.
  return stored === 1 ? FRACTIONAL_STEP : roundQuantity(stored);
}

export function getMaxSellQuantity(unit: SellUnit): number | null {
  const stored = positive(unit?.max_sell_quantity);
  if (stored === null) return null;
  return unit?.is_fractional ? roundQuantity(stored) : Math.floor(stored) || null;
}

/** Whether a till sells so little of this unit: a dozen that is cheaper by the dozen has no price for one. */
export const isEnoughOfUnit = (unit: SellUnit, quantity: number): boolean =>
  quantity >= getMinSellQuantity(unit) - TOLERANCE && (Boolean(unit?.is_fractional) || isWholeQuantity(quantity));

/** Null: the stock sets no limit. A negative figure is a miscount, not an empty shelf. */
export function getMaxQuantityFromStock(unit: SellUnit, baseStock: number | null | undefined): number | null {
  const factor = positive(unit?.conversion_factor ?? 1);
  if (typeof baseStock !== 'number' || !(baseStock >= 0) || factor === null) return null;
  if (!unit?.is_fractional) return Math.floor(baseStock / factor + TOLERANCE);
  const most = roundQuantity(baseStock / factor);
  // Rounded up, it would need more than there is, and the payment would be refused.
  return roundQuantity(most * factor) > baseStock ? roundQuantity(most - 1e-4) : most;
}

/** The quantity added when the same unit is added again. */
export const getQuantityStep = (unit: SellUnit): number => (unit?.is_fractional ? getMinSellQuantity(unit) || 1 : 1);

export const getQuantityEditorStep = (unit: SellUnit): number => (unit?.is_fractional ? FRACTIONAL_STEP : 1);

/** The quantity after the cart's plus or minus. 0 removes the line; null means no step is possible. */
export function stepSellQuantity(quantity: number, direction: number, unit: SellUnit, max: number | null) {
  const current = roundQuantity(positive(quantity) ?? 0);
  const min = getMinSellQuantity(unit);
  const step = getQuantityEditorStep(unit);
  if (direction > 0) {
    const next = current > 0 ? current + step : min;
    return max !== null && next > max + TOLERANCE ? null : roundQuantity(next);
  }
  if (current === 0) return null;
  return current <= min + TOLERANCE ? 0 : roundQuantity(Math.max(min, current - step));
}

export function getSellRuleSummary(unit: SellUnit): string | null {
  const max = getMaxSellQuantity(unit);
  const rules = [
    unit?.min_sell_quantity != null && `Min ${formatSellQuantityValue(getMinSellQuantity(unit))}`,
    max !== null && `Max ${formatSellQuantityValue(max)}`,
    unit?.is_fractional && 'Fractional enabled',
  ];
  return dotted(...rules) || null;
}

interface StockInWords {
  availableBaseQuantity?: number | null;
  /** What the cart holds is taken off already. */
  isWhatIsLeft?: boolean;
  unitDisplayName?: string | null;
  baseUnitLabel?: string | null;
}

/** Why the stock doesn't allow even the least of this unit; null when it does. */
export function getPosSellOptionUnsupportedReason(unit: SellUnit, stock: StockInWords): string | null {
  const available = stock.availableBaseQuantity;
  if (!unit || available == null) return null;
  const min = getMinSellQuantity(unit);
  if ((getMaxQuantityFromStock(unit, available) ?? min) >= min) return null;

  const base = roundQuantity(min * (positive(unit.conversion_factor) ?? 1));
  const needed = formatSellQuantityValue(unit.is_fractional ? base : Math.ceil(base));
  const label = (firstText(stock.baseUnitLabel) ?? 'units').toLowerCase();
  const name = firstText(stock.unitDisplayName) ?? 'this unit';
  return `Only ${formatSellQuantityValue(available)} ${label} ${stock.isWhatIsLeft ? 'left' : 'in stock'}, need ${needed} for ${name}`;
}
