// Stock is kept in base units and spoken of in packs: 29 tins are "2 ctns 5 tins".
import { roundQuantity, unitNameFor } from '#lib/quantity.ts';
import { firstText } from '#lib/values.ts';

export interface PackagingUnit {
  uomId: string;
  conversionFactor: number;
  abbr: string | null;
  name: string | null;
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
