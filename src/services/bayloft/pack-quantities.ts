// Quantities as they are typed, a count for each pack size, and what they come to in base units.
import { isWholeInPacks, isWholeQuantity, roundQuantity } from '#lib/quantity.ts';
import { firstNumber, sumBy } from '#lib/values.ts';
import {
  type BayloftProduct,
  type BayloftUnit,
  baseUom,
  productAllowsPartQuantities,
  productUoms,
  uomById,
} from './model.ts';
import { breakdownStock } from './unit-words.ts';

/** By unit id. Empty while nothing was entered; NaN where a text is no number. */
export type QtyByUom = Record<string, number>;

/** More than this is a barcode that landed in a quantity field. */
const MAX_PACK_COUNT = 999_999;

/** The count of one pack. A paper that is kept over a reload has null for NaN. */
export function packCount(qtyByUom: QtyByUom, unitId: string): number {
  const { [unitId]: count = 0 } = qtyByUom;
  return count ?? Number.NaN;
}

export function packCountError(qtyByUom: QtyByUom): string | null {
  const counts = Object.keys(qtyByUom).map((id) => packCount(qtyByUom, id));
  if (counts.some(Number.isNaN)) return 'Enter a number of 0 or more.';
  return counts.some((count) => count > MAX_PACK_COUNT) ? 'That quantity is too large.' : null;
}

/** A colleague has removed the pack since. What was counted in it would count as nothing. */
export function lostPackError(product: BayloftProduct, qtyByUom: QtyByUom): string | null {
  const isLost = ([id, count]: [string, number]) => count > 0 && !uomById(product, id);
  return Object.entries(qtyByUom).some(isLost)
    ? 'The pack that you typed is no longer there. Type the quantity again.'
    : null;
}

/** What is typed next stands for what was typed in packs that are gone. */
export const inKnownPacks = (product: BayloftProduct, qtyByUom: QtyByUom): QtyByUom => ({
  ...emptyQtyByUom(product),
  ...Object.fromEntries(Object.entries(qtyByUom).filter(([id]) => uomById(product, id))),
});

/** 2.5 cartons of 12 are 2 cartons and 6 pieces. What comes to no whole pieces stays as it is. */
export function inWholePacks(product: BayloftProduct, qtyByUom: QtyByUom): QtyByUom {
  const packs = { ...qtyByUom };
  const base = baseUom(product);
  for (const { id, factor } of productUoms(product)) {
    const count = packCount(qtyByUom, id);
    if (isWholeQuantity(count) || !isWholeInPacks(count, factor) || base.factor !== 1) continue;
    packs[id] = Math.floor(count);
    packs[base.id] = packCount(packs, base.id) + Math.round((count - Math.floor(count)) * factor);
  }
  return packs;
}

/** Consignments and transfers take whole packs, and would lose the rest without a word. */
export function wholePacksError(
  product: BayloftProduct | undefined,
  qtyByUom: QtyByUom,
  verb: 'Receive' | 'Transfer',
): string | null {
  const packs = product ? inWholePacks(product, qtyByUom) : qtyByUom;
  const refusal = packCountError(qtyByUom) ?? (product ? lostPackError(product, qtyByUom) : null);
  return refusal ?? (Object.values(packs).every(isWholeQuantity) ? null : `${verb} whole packs only.`);
}

const atLeastZero = (quantity: unknown): number => Math.max(0, firstNumber(quantity) ?? 0);

export const wholeQty = (quantity: unknown): number => Math.floor(atLeastZero(quantity));

export function toBaseQty(product: BayloftProduct, uomId: string, quantity: unknown): number {
  const unit = uomById(product, uomId);
  if (!unit) return 0;
  const count = atLeastZero(quantity);
  const isTaken = unit.isFractional || isWholeInPacks(count, unit.factor);
  return roundQuantity((isTaken ? count : wholeQty(count)) * unit.factor);
}

export const emptyQtyByUom = (product: BayloftProduct): QtyByUom =>
  Object.fromEntries(productUoms(product).map(({ id }) => [id, 0]));

export const uomQtyToBase = (product: BayloftProduct, qtyByUom: QtyByUom): number =>
  roundQuantity(sumBy(productUoms(product), ({ id }) => toBaseQty(product, id, qtyByUom[id])));

export function qtyByUomFromBase(product: BayloftProduct, quantity: number): QtyByUom {
  if (productAllowsPartQuantities(product)) {
    return { ...emptyQtyByUom(product), [baseUom(product).id]: roundQuantity(atLeastZero(quantity)) };
  }
  return Object.fromEntries(breakdownStock(product, quantity).map(({ uomId, count }) => [uomId, count]));
}

/** Whole packs only: decimals are dropped. */
export const flattenProductQtyByUom = (product: BayloftProduct, qtyByUom: QtyByUom) =>
  productUoms(product)
    .map(({ id }) => ({ productId: product.id, uomId: id, qty: wholeQty(qtyByUom[id]) }))
    .filter(({ uomId, qty }) => toBaseQty(product, uomId, qty) > 0);

export const normalizeCountBaseQty = (product: BayloftProduct, quantity: unknown): number =>
  productAllowsPartQuantities(product) ? roundQuantity(atLeastZero(quantity)) : wholeQty(quantity);

export function resolveCountPostQuantities(product: BayloftProduct, counted: number, live: number) {
  const [countedBase, liveBase] = [normalizeCountBaseQty(product, counted), roundQuantity(live)];
  return { countedBase, liveBase, variance: roundQuantity(countedBase - liveBase) };
}

const largestOf = (units: readonly BayloftUnit[]): BayloftUnit =>
  units.reduce((largest, unit) => (unit.factor > largest.factor ? unit : largest));

/** The largest pack; the first among equals. */
export const primaryReceiveUom = (product: BayloftProduct): BayloftUnit => largestOf(productUoms(product));

export const unitsWithCount = (product: BayloftProduct, qtyByUom: QtyByUom) =>
  productUoms(product).filter(({ id }) => (qtyByUom[id] ?? 0) > 0);

/** A supplier names the price of what came; before anything is typed, of the largest pack. */
export function pricedUom(product: BayloftProduct, qtyByUom: QtyByUom = {}): BayloftUnit {
  const came = unitsWithCount(product, qtyByUom);
  return came.length > 0 ? largestOf(came) : primaryReceiveUom(product);
}

/** What lies there is typed in these: loose goods are weighed, others counted in every pack that there is one of. */
export function countUoms(product: BayloftProduct, onRecord: QtyByUom): BayloftUnit[] {
  if (productAllowsPartQuantities(product)) return [baseUom(product)];
  const filled = unitsWithCount(product, onRecord);
  return filled.length > 0 ? filled.toSorted((a, b) => b.factor - a.factor) : [primaryReceiveUom(product)];
}

export const secondaryPackCount = (
  product: BayloftProduct,
  qtyByUom: QtyByUom,
  shown: readonly BayloftUnit[] = [primaryReceiveUom(product)],
): number => unitsWithCount(product, qtyByUom).filter((unit) => !shown.includes(unit)).length;

export const qtyBreakdownText = (product: BayloftProduct, qtyByUom: QtyByUom): string =>
  unitsWithCount(product, qtyByUom)
    .map(({ id, label }) => `${qtyByUom[id]} ${label}`)
    .join(' + ');
