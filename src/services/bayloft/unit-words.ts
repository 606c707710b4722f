// Stock in a storekeeper's words: "2+ Crates". The till has its own, shorter ones in inventory/packaging.ts.
import { isWholeQuantity, roundQuantity, unitNameFor } from '#lib/quantity.ts';
import { type BayloftProduct, type BayloftUnit, baseUom, productAllowsPartQuantities, productUoms } from './model.ts';

/** "Crate 12" is a Crate. */
export const unitFamilyName = (label: string): string => label.replace(/[\s\d]+$/, '').trim() || label;

/**
 * `force` asks for the plural whatever the count is; stockHeadline needs it for "1+ Crates". A
 * blank name is read as "Unit".
 */
export const pluralizeFamily = (name: string, count: number, force = false): string =>
  unitNameFor(force ? 2 : count, name.trim() || 'Unit');

export const baseUnitFamily = (product: BayloftProduct): string => unitFamilyName(baseUom(product).label);

/**
 * The count of 2 is there only to get the plural.
 */
export const unitsWord = (product: BayloftProduct): string => pluralizeFamily(baseUnitFamily(product), 2).toLowerCase();

export const openingUnitsBadge = (product: BayloftProduct, qty: number): string => `${qty} ${unitsWord(product)}`;

export const asUnitsHeader = (product: BayloftProduct): string => `As ${unitsWord(product)}`;

export const timesUnitsHint = (product: BayloftProduct, factor: number): string => `×${factor} ${unitsWord(product)}`;

/** Every unit, largest first. The smallest keeps the decimals of goods sold in parts; others are dropped. */
export function breakdownStock(product: BayloftProduct, quantity: number) {
  const inParts = productAllowsPartQuantities(product);
  // Stock below zero is broken down as none; callers that show a sign take it off first and put it
  // back.
  let remaining = Math.max(0, inParts ? roundQuantity(quantity) : Math.floor(quantity));
  return productUoms(product)
    .toSorted((a, b) => b.factor - a.factor)
    .map(({ id, label, factor }, index, { length }) => {
      // Each unit takes what it can and leaves the rest to the next smaller one: 30 with factors
      // 12 and 1 gives 2, leaves 6, then gives 6. This holds only because the units are sorted
      // largest first.
      const packs = remaining / factor;
      const count = inParts && index === length - 1 ? roundQuantity(packs) : Math.floor(packs);
      // Rounded so that a tiny error from decimals does not make Math.floor lose a pack further
      // down.
      remaining = roundQuantity(remaining - count * factor);
      return { uomId: id, label, family: unitFamilyName(label), factor, count };
    });
}

export const stockDetailParts = (product: BayloftProduct, quantity: number) =>
  breakdownStock(product, quantity).filter(({ count }) => count > 0);

/**
 * Names only the largest unit present, and "+" stands for the rest: with crates of 12, 24 is "2
 * Crates" and 30 is "2+ Crates". Zero and less give a bare "0".
 */
export function stockHeadline(product: BayloftProduct, quantity: number): string {
  const [largest, ...smaller] = stockDetailParts(product, quantity);
  if (!largest) return '0';
  const leftover = smaller.length > 0;
  return `${largest.count}${leftover ? '+' : ''} ${pluralizeFamily(largest.family, largest.count, leftover)}`;
}

/** To the last piece: in `unit` where that comes out even, else "1 Box + 7 Units". */
export function exactStock(product: BayloftProduct, quantity: number, unit?: BayloftUnit): string {
  const [sign, size] = [quantity < 0 ? '-' : '', roundQuantity(Math.abs(quantity))];
  // With a unit of 12, 24 comes out as 2, while 30 is uneven and falls through to mixed packs.
  // Zero is even in any unit, so it stays in the one asked for.
  const inUnit = unit && isWholeQuantity(size / unit.factor) && [{ ...unit, count: Math.round(size / unit.factor) }];
  // Loose goods are weighed, and packs would call half a tin nothing.
  const isCounted = isWholeQuantity(size) && !productAllowsPartQuantities(product);
  const packs = inUnit || (isCounted ? stockDetailParts(product, size) : []);
  const text = packs.map(({ count, label }) => `${count} ${pluralizeFamily(unitFamilyName(label), count)}`).join(' + ');
  // The text is empty for goods sold in parts, for uneven sizes and for zero without a unit; the
  // size is then given in base units.
  return sign + (text || openingUnitsBadge(product, size));
}

/**
 * stockHeadline shows "0" for anything negative, so it gets the size and the sign goes in front.
 */
export const signedStockHeadline = (product: BayloftProduct, quantity: number): string =>
  (quantity < 0 ? '-' : '') + stockHeadline(product, Math.abs(quantity));

/**
 * The packs keep their full labels, and the whole quantity follows in base units, so zero stock
 * still gives a text.
 */
export function stockDetailLabel(product: BayloftProduct, quantity: number): string {
  const packs = stockDetailParts(product, quantity).map(({ count, label }) => `${count} ${label}`);
  return [...packs, `${Math.max(0, roundQuantity(quantity))} ${unitsWord(product)}`].join(' · ');
}
