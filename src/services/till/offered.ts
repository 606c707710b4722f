// Offered to callers to come: quantities in pasted texts and in files, whose commas are always thousands. What somebody
// types is read by `readSellQuantity`.
import { roundQuantity } from '#lib/quantity.ts';
import {
  formatSellQuantityValue,
  isPosFractionalQuantitySupported,
  type SellUnit,
} from '#lib/trade/goods/sell-quantity.ts';
import { WHOLE_UNIT_QUANTITY_MESSAGE } from './typed-quantity.ts';

/**
 * `empty` means there is nothing to read, `invalid` a zero or no number, and `whole_only` a
 * fraction of a unit that is not sold in fractions.
 */
type QuantityError = 'empty' | 'invalid' | 'whole_only';

type ParsedQuantity = { ok: true; quantity: number } | { ok: false; error: QuantityError };

export const sellQuantityErrorMessage = (error: QuantityError): string =>
  error === 'whole_only' ? WHOLE_UNIT_QUANTITY_MESSAGE : 'Enter a valid quantity.';

/**
 * A minus sign is dropped like a comma, so "-1,250.5" becomes "1250.5".
 */
const digitsAndPoints = (text: string): string => text.replace(/[^\d.]/g, '');

/** A whole unit keeps its point too: 1.5 must be refused, not read as 15. */
export function sanitizeQuantityInput(text: string, fractional: boolean): string {
  const [whole = '', ...rest] = digitsAndPoints(text).split('.');
  // The lookahead spares the last digit: "007" becomes "7", but "0" stays "0".
  const head = fractional ? whole : whole.replace(/^0+(?=\d)/, '');
  // "2." leaves one empty part in `rest`, so the point stays while decimals are being typed. Later
  // points go, and a fractional unit's decimals are cut, not rounded: "1.2.34567" becomes
  // "1.2345".
  return rest.length === 0 ? head : `${head}.${rest.join('').slice(0, fractional ? 4 : undefined)}`;
}

export function parseSellQuantityInput(text: string, unit: SellUnit): ParsedQuantity {
  const digits = digitsAndPoints(text);
  if (digits === '' || digits === '.') return { ok: false, error: 'empty' };
  const quantity = Number(digits);
  // Two points, as in "1.2.3", make NaN and end here.
  if (!Number.isFinite(quantity) || quantity <= 0) return { ok: false, error: 'invalid' };
  if (isPosFractionalQuantitySupported(unit)) return { ok: true, quantity: roundQuantity(quantity) };
  return Number.isInteger(quantity) ? { ok: true, quantity } : { ok: false, error: 'whole_only' };
}

interface QuantityDraft {
  value: string;
  lastValidValue: string;
  rejectedWholeOnly: boolean;
  clampedToMax: boolean;
}

const quantityDraft = (value: string, lastValidValue = value): QuantityDraft => ({
  value,
  lastValidValue,
  rejectedWholeOnly: false,
  clampedToMax: false,
});

/** What a quantity field shows after a keystroke. */
export function nextSellQuantityDraft(typed: {
  source: SellUnit;
  text: string;
  lastValidValue: string;
  maxQuantity: number | null;
}): QuantityDraft {
  const { source, lastValidValue, maxQuantity: max } = typed;
  const fractional = isPosFractionalQuantitySupported(source);
  const text = sanitizeQuantityInput(typed.text, fractional);
  const parsed = parseSellQuantityInput(text, source);
  if (!parsed.ok) {
    // An empty field or a 0 may be the start of "0.5", so the text stays and the last valid value
    // is kept.
    if (parsed.error !== 'whole_only') return quantityDraft(text, lastValidValue);
    // After a valid "12", typing "12.5" goes back to "12"; with nothing valid before, it becomes
    // "1".
    return { ...quantityDraft(Number(lastValidValue) > 0 ? lastValidValue : '1'), rejectedWholeOnly: true };
  }
  // A maximum of null, or of 0 and less, limits nothing. For a whole unit, 7.5 in stock allows 7.
  if (max !== null && max > 0 && parsed.quantity > max) {
    return { ...quantityDraft(formatSellQuantityValue(fractional ? max : Math.floor(max))), clampedToMax: true };
  }
  return quantityDraft(text, formatSellQuantityValue(parsed.quantity));
}

/** The stricter reading of a cart line's own field, where 0 is an answer too. */
export function parseCartQtyInput(text: string, unit: SellUnit): number | null {
  const typed = text.trim().replaceAll(',', '');
  // Only digits pass for a whole unit, so "", "-1" and "1.5" are null while "0" is 0.
  if (!isPosFractionalQuantitySupported(unit) && !/^\d+$/.test(typed)) return null;
  const quantity = Number.parseFloat(typed);
  return Number.isFinite(quantity) ? quantity : null;
}
