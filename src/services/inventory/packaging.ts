// Stock is kept in base units and spoken of in packs: 29 tins are "2 ctns 5 tins".
import { nounFor, roundQuantity, unitNameFor } from '#lib/quantity.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { deriveAbbreviation } from '#lib/trade/goods/unit-name.ts';
import { firstText } from '#lib/values.ts';

/**
 * `conversionFactor` is the number of base units in one of this unit: 12 for a carton of 12
 * pieces. A factor of 0 or less makes the unit unusable, and normalizing drops it.
 */
export interface PackagingUnit {
  uomId: string;
  conversionFactor: number;
  abbr: string | null;
  name: string | null;
  allowBuying?: boolean;
}

/**
 * NaN, infinite and negative quantities all become 0, so a caller that needs the sign must take it
 * before calling this.
 */
export const countable = (quantity: number): number =>
  Number.isFinite(quantity) && quantity > 0 ? roundQuantity(quantity) : 0;

export const formatPlainStockQuantity = (quantity: number): string => String(countable(quantity));

/** The unit's short name in lower case, plural unless the count is 1, as the till has always had it: 2 ctns. "KENK" is no short name, but a kenkey cut off. */
export function unitWord(unit: PackagingUnit | undefined, count: number): string {
  // Digits and spaces at the end go before the comparison: "Carton 12" is compared as "Carton".
  const name = unit?.name?.replace(/[\s\d]+$/, '');
  const isCutOff = name && unit?.abbr?.toUpperCase() === deriveAbbreviation(name);
  const word = firstText(isCutOff ? name : unit?.abbr, unit?.name) ?? 'unit';
  return nounFor(count, word.toLowerCase());
}

export interface StockPart {
  uomId: string;
  qty: number;
  /** "2 Cartons" */
  label: string;
  /** "2 ctn" */
  shortLabel: string;
  conversionFactor: number;
}

export interface StockBreakdown {
  parts: StockPart[];
  baseTotal: number;
  baseUomId: string | null;
  baseLabel: string;
  short: string;
  long: string;
}

type Units = readonly PackagingUnit[];
type UomId = string | null | undefined;

const displayName = (unit: PackagingUnit | undefined): string => firstText(unit?.name, unit?.abbr) ?? 'unit';

/** Each usable unit once: the largest first, the base unit last. */
export function normalizePackagingUnits(units: Units, baseUomId?: UomId): PackagingUnit[] {
  const byId = new Map<string, PackagingUnit>();
  for (const unit of units) {
    const uomId = unit.uomId.trim();
    const earlier = byId.get(uomId);
    if (!uomId || !Number.isFinite(unit.conversionFactor)) continue;
    // Of two entries with one id the larger factor wins, and the first on a tie. A missing earlier
    // entry counts as 0, which also turns away factors of 0 and below.
    if (unit.conversionFactor <= (earlier?.conversionFactor ?? 0)) continue;
    // The winner takes over a name or abbreviation it lacks from the smaller entry it replaces.
    byId.set(uomId, {
      ...unit,
      uomId,
      name: unit.name ?? earlier?.name ?? null,
      abbr: unit.abbr ?? earlier?.abbr ?? null,
      allowBuying: unit.allowBuying ?? earlier?.allowBuying,
    });
  }
  // As a number, true sorts after false, which puts the base unit last. A given `baseUomId`
  // decides this by id, whatever the factor.
  const isBase = (unit: PackagingUnit) => Number(baseUomId ? unit.uomId === baseUomId : unit.conversionFactor === 1);
  return [...byId.values()].sort(
    (a, b) => isBase(a) - isBase(b) || b.conversionFactor - a.conversionFactor || a.uomId.localeCompare(b.uomId),
  );
}

/**
 * Fills the largest unit first and hands the rest down, so `ordered` must come from
 * `normalizePackagingUnits`. With units of 12 and 1, 26 gives 2 and leaves 2 for the pieces.
 */
function countInUnits(baseQuantity: number, ordered: Units): { unit: PackagingUnit; qty: number }[] {
  const counts = [];
  let left = countable(baseQuantity);
  for (const unit of ordered) {
    // The last unit takes the whole rest, fractions included, or part of the stock would vanish:
    // 30 with just a carton of 12 gives 2.5 cartons.
    const takesAll = unit === ordered.at(-1) || unit.conversionFactor === 1;
    const packs = left / unit.conversionFactor;
    // The small addition saves a quotient that floating point leaves just below a whole number:
    // 0.3 / 0.1 is 2.9999999999999996 and would be floored to 2.
    const qty = takesAll ? roundQuantity(packs) : Math.floor(packs + 1e-9);
    left = takesAll ? 0 : roundQuantity(left - qty * unit.conversionFactor);
    // Units with a count of 0 are left out, but if nothing was counted the last one still reports
    // 0, as in "0 pc". Without units the list is empty.
    if (qty > 0 || (unit === ordered.at(-1) && counts.length === 0)) counts.push({ unit, qty });
  }
  return counts;
}

/** Stock below 0 reads as 0. */
export function decomposeStock(
  baseQuantity: number,
  units: Units,
  baseUomId?: UomId,
  options: { baseLabel?: string } = {},
): StockBreakdown {
  const ordered = normalizePackagingUnits(units, baseUomId);
  // Stays null if no base id is given and no unit has a factor of 1; the label then falls back to
  // "unit".
  const baseId = baseUomId || ordered.find((unit) => unit.conversionFactor === 1)?.uomId || null;
  // The short label asks for the word at a count of 1, so it reads "2 ctn" where the till reads "2
  // ctns".
  const parts = countInUnits(baseQuantity, ordered).map(({ unit, qty }) => ({
    uomId: unit.uomId,
    qty,
    label: `${qty} ${unitNameFor(qty, displayName(unit))}`,
    shortLabel: countText({ quantity: qty, unit: unitWord(unit, 1) }),
    conversionFactor: unit.conversionFactor,
  }));
  // Stands in for both texts when there are no usable units: 26 then reads "26".
  const plain = formatPlainStockQuantity(baseQuantity);
  return {
    parts,
    baseTotal: countable(baseQuantity),
    baseUomId: baseId,
    baseLabel: options.baseLabel ?? displayName(ordered.find((unit) => unit.uomId === baseId)),
    short: parts.map((part) => part.shortLabel).join(' · ') || plain,
    long: parts.map((part) => part.label).join(' · ') || plain,
  };
}

export const formatStockShort = (baseQuantity: number, units: Units, baseUomId?: UomId): string =>
  decomposeStock(baseQuantity, units, baseUomId).short;

export const formatStockLong = (baseQuantity: number, units: Units, baseUomId?: UomId): string =>
  decomposeStock(baseQuantity, units, baseUomId).long;

/** "26 Pieces total"; null where the breakdown says just that already. */
export function formatStockBaseSecondary({ parts, baseTotal, baseLabel }: StockBreakdown): string | null {
  // A single part of packs still gets its total: 24 is just "2 ctn", and "24 Pieces total" adds
  // something.
  if (parts.length === 0 || (parts.length === 1 && parts[0]?.conversionFactor === 1)) return null;
  return `${baseTotal} ${unitNameFor(baseTotal, baseLabel)} total`;
}

export const formatTillStockLabel = (baseQuantity: number, units: Units, baseUomId?: UomId): string =>
  countInUnits(baseQuantity, normalizePackagingUnits(units, baseUomId))
    .map(({ unit, qty }) => `${qty} ${unitWord(unit, qty)}`)
    .join(' ') || formatPlainStockQuantity(baseQuantity);

export function formatMovementQuantityLabel(
  quantity: number,
  units: Units,
  baseUomId?: UomId,
  { signed = false } = {},
): string {
  // The size is taken without its sign because `countable` would turn -5 into 0. The sign is put
  // back in front of the finished text.
  const size = countable(Math.abs(quantity));
  const plus = signed ? '+' : '';
  const sign = quantity < 0 ? '-' : plus;
  const ordered = normalizePackagingUnits(units, baseUomId);
  const hasPacks = ordered.length > 1 || ordered.some((unit) => unit.conversionFactor > 1);
  // A size of 0 carries no sign, even when `signed` is set. With no pack among the units the bare
  // number is returned, without a unit word.
  return (size > 0 ? sign : '') + (hasPacks ? formatStockShort(size, ordered, baseUomId) : size);
}

interface StackRow {
  uom_id: string;
  conversion_factor?: number | null;
  display_name?: string | null;
  uom_name?: string | null;
  uom_abbr?: string | null;
  allow_buying?: boolean | null;
  deleted_at?: string | null;
}

/**
 * A missing or unreadable factor becomes 0, so the unit is still listed here but drops out when
 * normalized.
 */
export const stackRowsToPackagingUnits = (rows: readonly StackRow[]): PackagingUnit[] =>
  rows
    .filter((row) => !row.deleted_at)
    .map((row) => ({
      uomId: row.uom_id,
      conversionFactor: Number(row.conversion_factor) || 0,
      name: firstText(row.display_name, row.uom_name),
      abbr: firstText(row.uom_abbr),
      allowBuying: row.allow_buying === true,
    }));

/** The largest unit that the product is bought in. */
export function pickDefaultPackagingUnit(units: readonly PackagingUnit[], baseUomId?: string | null) {
  // If no unit is marked for buying, the first in order is taken; without usable units the result
  // is null.
  const ordered = normalizePackagingUnits(units, baseUomId);
  return ordered.find((unit) => unit.allowBuying) ?? ordered[0] ?? null;
}

/**
 * A factor that is not above 0 counts as 1: 3 at 12 gives 36, 3 at 0 gives 3. A negative quantity
 * gives 0.
 */
export const toBaseQuantity = (quantity: number, factor: number): number =>
  countable(quantity * (factor > 0 ? factor : 1));
