/*
 * Turns a product's unit rows into a clean list to count in, and converts quantities between those
 * units and the base unit. `sellableUomList` builds the list that the find and cycle helpers work
 * on, and the conversions take one unit from it. Unusable factors and quantities are replaced by
 * harmless values instead of throwing.
 */
import { counted, isWholeQuantity, roundQuantity, unitNameFor } from '#lib/quantity.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import type { UnitStackRow } from './unit-stack.ts';

export interface SellableUom {
  uom_id: string;
  conversion_factor: number;
  name: string;
}

export const getUomLabel = (row: Pick<UnitStackRow, 'display_name' | 'uom_name' | 'uom_abbr'>): string => unitName(row);

/**
 * Zero, negative, infinite and NaN factors are refused, because quantities are divided by the
 * factor.
 */
const isUsableFactor = (factor: number): boolean => Number.isFinite(factor) && factor > 0;

/** The units a product can be counted in, the largest first. The base unit counts even where it isn't sold. */
export function sellableUomList(rows: UnitStackRow[], baseUomId?: string | null): [SellableUom, ...SellableUom[]] {
  // A given base id decides alone; without one, each row with factor 1 counts as base.
  const isBase = (row: UnitStackRow) => (baseUomId ? row.uom_id.trim() === baseUomId : row.conversion_factor === 1);
  // Sorting comes before the removal of repeated ids, so of two rows with the same id the one with
  // the larger factor stays.
  const [largest, ...others] = rows
    .filter((row) => !row.deleted_at && row.uom_id.trim() && isUsableFactor(row.conversion_factor))
    .filter((row) => row.allow_selling !== false || isBase(row))
    .map((row) => ({ uom_id: row.uom_id.trim(), conversion_factor: row.conversion_factor, name: getUomLabel(row) }))
    .sort((a, b) => b.conversion_factor - a.conversion_factor || a.uom_id.localeCompare(b.uom_id))
    .filter((unit, index, all) => all.findIndex(({ uom_id }) => uom_id === unit.uom_id) === index);
  return [largest ?? { uom_id: baseUomId || 'unit', conversion_factor: 1, name: 'Unit' }, ...others];
}

export const findSellableUom = (list: SellableUom[], uomId?: string | null): SellableUom | null =>
  list.find((unit) => unit.uom_id === uomId) ?? list[0] ?? null;

/**
 * An unknown id gives index -1, so the step lands on the first unit; past the last one the list
 * starts over.
 */
export const cycleSellableUom = (list: SellableUom[], currentUomId?: string | null): SellableUom | null =>
  list[list.findIndex((unit) => unit.uom_id === currentUomId) + 1] ?? list[0] ?? null;

const countable = (quantity: number): number => (Number.isFinite(quantity) && quantity > 0 ? quantity : 0);

const factorOf = (unit: SellableUom): number => (isUsableFactor(unit.conversion_factor) ? unit.conversion_factor : 1);

/**
 * 2 cartons of 12 become 24 in base units.
 */
export const baseQtyFromDisplay = (quantity: number, unit: SellableUom): number =>
  roundQuantity(countable(quantity) * factorOf(unit));

/** In packs where it comes out even, else still in base units. */
export function displayQtyFromBase(baseQuantity: number, unit: SellableUom): number {
  const base = countable(baseQuantity);
  const packs = base / factorOf(unit);
  // The caller gets no sign of which of the two it was: with packs of 12, 24 gives 2 but 25 gives
  // 25.
  return roundQuantity(isWholeQuantity(packs) ? packs : base);
}

export function formatFocusQty(baseQuantity: number, factor: number, unitName?: string | null): string {
  const base = Number.isFinite(baseQuantity) ? baseQuantity : 0;
  const name = unitName?.trim();
  // A factor of 1 or less, NaN or a missing name all end here, with the quantity rounded to whole
  // units.
  if (!(factor > 1 && name)) return counted(Math.round(base), 'unit');
  const packs = roundQuantity(base / factor);
  // `Number` drops the zeros that `toFixed` adds: 30 in packs of 12 reads 2.5, not 2.50.
  return `${Number(packs.toFixed(2))} ${unitNameFor(packs, name)}`;
}
