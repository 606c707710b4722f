/*
 * Reads a typed sale quantity, handing the number reader its rules for typing fractions only when
 * the unit supports fractional quantities at the till.
 */
import { isPosFractionalQuantitySupported, type SellUnit } from '#lib/trade/goods/sell-quantity.ts';
import { readNumber, type TypedNumber, typingOf } from '#lib/typed-number.ts';

export const WHOLE_UNIT_QUANTITY_MESSAGE =
  'This product sells in whole units only. Enter a whole number, or turn on Allow fractions for this unit to sell 0.5.';

export const readSellQuantity = (text: string, unit: SellUnit): TypedNumber =>
  readNumber(text, isPosFractionalQuantitySupported(unit) ? typingOf(true) : {});
