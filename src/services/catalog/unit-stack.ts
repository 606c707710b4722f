/** A unit of a product as editors and pickers hold it. */
export interface UnitStackRow {
  uom_id: string;
  conversion_factor: number;
  allow_selling?: boolean;
  pos_enabled?: boolean;
  marketplace_enabled?: boolean;
  is_default_pos?: boolean;
  is_default_sell?: boolean;
  is_default_marketplace?: boolean;
  /**
   * Null or absent means that no price was set. A sellable unit other than the base is then
   * refused, while a price of 0 counts as set.
   */
  sell_price_cents?: number | null;
  deleted_at?: string | null;
  display_name?: string | null;
  uom_name?: string | null;
  uom_abbr?: string | null;
}

type UnitNameLookup = (uomId: string) => string | null | undefined;

/**
 * With a base id, that row must exist once and have factor 1, and no other row may have it.
 * Without one, the single row of factor 1 stands in as the base.
 */
function packSizeProblem(rows: UnitStackRow[], nameOf: UnitNameLookup, baseId?: string): string | null {
  if (!baseId) {
    const ofFactorOne = rows.filter((row) => row.conversion_factor === 1);
    return ofFactorOne.length === 1 ? null : 'Exactly one base unit with factor 1 is required.';
  }
  const [base, ...twins] = rows.filter((row) => row.uom_id === baseId);
  if (!base || twins.length > 0) return 'Exactly one base unit is required.';
  if (base.conversion_factor !== 1) return 'The base unit must have a conversion factor of 1.';
  // Written as "not above 0" so that NaN is caught as well, which `<= 0` would let through. A
  // factor of 0.5 passes.
  const odd = rows.find((row) => row !== base && (row.conversion_factor === 1 || !(row.conversion_factor > 0)));
  if (!odd) return null;
  return `${nameOf(odd.uom_id) || 'A non-base unit'} has an invalid pack size. Only the base unit can contain exactly 1 base unit, and every unit must contain more than 0.`;
}

/**
 * An empty list needs no default. Otherwise none flagged is as wrong as two.
 */
const lacksOneDefault = (rows: UnitStackRow[], flag: 'is_default_pos' | 'is_default_marketplace'): boolean =>
  rows.length > 0 && rows.filter((row) => row[flag]).length !== 1;

/** Null when the stack may be saved, else what to tell the user. */
export function validateUomStackBeforeSave(
  rows: UnitStackRow[],
  nameOf: UnitNameLookup = () => null,
  baseUomId?: string | null,
): string | null {
  if (rows.length === 0) return 'Add at least one unit before saving.';
  // A blank id trims to an empty text and is treated like a missing one.
  const problem = packSizeProblem(rows, nameOf, baseUomId?.trim());
  if (problem) return problem;

  // From here on the base unit is the only one with factor 1.
  const sellable = rows.filter((row) => row.allow_selling);
  // The base unit may lack a price of its own here. The loose comparison catches both null and
  // undefined.
  const unpriced = sellable.find((row) => row.conversion_factor !== 1 && row.sell_price_cents == null);
  if (unpriced) {
    return `${nameOf(unpriced.uom_id) || 'Selected unit'} is sellable but has no explicit unit price. Set a sell price before saving.`;
  }
  // A unit that says nothing about the till counts as sold there; the marketplace below needs an
  // explicit true.
  const atTill = sellable.filter((row) => row.pos_enabled !== false);
  if (lacksOneDefault(atTill, 'is_default_pos')) {
    return 'Choose exactly one POS default unit for the sellable POS-enabled units.';
  }
  const online = sellable.filter((row) => row.marketplace_enabled);
  if (lacksOneDefault(online, 'is_default_marketplace')) {
    return 'Choose exactly one Marketplace default unit for the sellable marketplace-enabled units.';
  }
  return null;
}
