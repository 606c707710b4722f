// Stock is kept in base units and spoken of in packs: 29 tins are "2 ctns 5 tins".
import { roundQuantity, unitNameFor } from '#lib/quantity.ts';
import { firstText } from '#lib/values.ts';

export interface PackagingUnit {
  uomId: string;
  conversionFactor: number;
  abbr: string | null;
  name: string | null;
  allowBuying?: boolean;
}

const countable = (quantity: number): number =>
  Number.isFinite(quantity) && quantity > 0 ? roundQuantity(quantity) : 0;

export const formatPlainStockQuantity = (quantity: number): string => String(countable(quantity));

/** The unit's short name in lower case, plural unless the count is 1. */
export function unitWord(unit: PackagingUnit | undefined, count: number): string {
  const word = (firstText(unit?.abbr, unit?.name) ?? 'unit').toLowerCase();
  return unitNameFor(count, word);
}

/** The largest first, the base unit last. */
function inCountingOrder(units: readonly PackagingUnit[], baseUomId?: string | null): PackagingUnit[] {
  const isBase = (unit: PackagingUnit) => Number(baseUomId ? unit.uomId === baseUomId : unit.conversionFactor === 1);
  return units
    .filter((unit) => unit.conversionFactor > 0)
    .sort((a, b) => isBase(a) - isBase(b) || b.conversionFactor - a.conversionFactor || a.uomId.localeCompare(b.uomId));
}

export function formatTillStockLabel(baseQuantity: number, units: readonly PackagingUnit[], baseUomId?: string | null) {
  const ordered = inCountingOrder(units, baseUomId);
  const parts: string[] = [];
  let left = countable(baseQuantity);
  for (const unit of ordered) {
    const takesAll = unit === ordered.at(-1) || unit.conversionFactor === 1;
    const packs = left / unit.conversionFactor;
    const count = takesAll ? roundQuantity(packs) : Math.floor(packs + 1e-9);
    left = takesAll ? 0 : roundQuantity(left - count * unit.conversionFactor);
    if (count > 0 || (unit === ordered.at(-1) && parts.length === 0)) parts.push(`${count} ${unitWord(unit, count)}`);
  }
  return parts.join(' ') || formatPlainStockQuantity(baseQuantity);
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
  const ordered = inCountingOrder(units, baseUomId);
  return ordered.find((unit) => unit.allowBuying) ?? ordered[0] ?? null;
}

export const toBaseQuantity = (quantity: number, factor: number): number =>
  countable(quantity * (factor > 0 ? factor : 1));
