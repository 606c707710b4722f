// What a cart line takes from the unit that it is sold in.
import { roundQuantity } from '#lib/quantity.ts';
import type { SellOption } from '#services/catalog/sell-options.ts';
import type { CartItem } from '#state/cart-types.ts';

/**
 * The line counts in its selected unit and base_quantity in base units: 3 packs of 12 give 36.
 */
export const quantities = (quantity: number, factor: number) => ({
  quantity,
  selected_quantity: quantity,
  base_quantity: roundQuantity(quantity * factor),
});

/**
 * Rounds first, so that the base quantity follows from the same figure that the line shows.
 */
export const withQuantity = (line: CartItem, quantity: number): CartItem => ({
  ...line,
  ...quantities(roundQuantity(quantity), line.conversion_factor),
});

/**
 * No option means a factor of 1 and no limits. An empty display name gives way to the unit's name.
 */
export const unitFields = (option: SellOption | null) => ({
  conversion_factor: option?.conversion_factor ?? 1,
  min_sell_quantity: option?.min_sell_quantity ?? null,
  max_sell_quantity: option?.max_sell_quantity ?? null,
  is_fractional: option?.is_fractional ?? false,
  selected_uom_name: option?.uom_name ?? null,
  selected_uom_abbreviation: option?.uom_abbreviation ?? null,
  selected_uom_label: option?.display_name || option?.uom_name || null,
});

/** The same line when the unit is as it was. */
export function inUnit(line: CartItem, option: SellOption): CartItem {
  const fields = unitFields(option);
  const isCurrent = Object.entries(fields).every(([name, value]) => line[name as keyof typeof fields] === value);
  // The count of units stays and the base quantity follows: 2 packs that shrink from 12 to 10 go
  // from 24 to 20.
  return isCurrent ? line : { ...line, ...fields, ...quantities(line.quantity, fields.conversion_factor) };
}
