// A product's units as plain rows with all their switches.
import { validateUomStackBeforeSave } from '../catalog/unit-stack.ts';
import { isPricedByContents, type UomStackRow } from './unit-stacks.ts';

export type UnitFlag =
  | `allow_${'buying' | 'selling'}`
  | `is_default_${'buy' | 'sell' | 'pos' | 'marketplace'}`
  | `${'marketplace' | 'pos' | 'warehouse'}_enabled`
  | 'is_fractional';

export type UnitRow = Pick<UomStackRow, 'uom_id' | 'conversion_factor'> & Partial<UomStackRow>;

const DEFAULT_OF: Partial<Record<UnitFlag, UnitFlag>> = {
  pos_enabled: 'is_default_pos',
  marketplace_enabled: 'is_default_marketplace',
};

export const isUnitFlagOn = (row: UnitRow, flag: UnitFlag): boolean => row[flag] ?? flag === 'marketplace_enabled';

export function toggleUnitFlag(rows: UnitRow[], uomId: string, flag: UnitFlag): UnitRow[] {
  const chosen = rows.find((row) => row.uom_id === uomId);
  if (!chosen) return rows;
  const on = !isUnitFlagOn(chosen, flag);
  const lostDefault = !on && DEFAULT_OF[flag];
  const isChoice = on && Object.values(DEFAULT_OF).includes(flag);
  return rows.map((row) => {
    if (row === chosen) return { ...row, [flag]: on, ...(lostDefault && { [lostDefault]: false }) };
    return isChoice ? { ...row, [flag]: false } : row;
  });
}

/** Asked again with the base unit, whose size the save sets to 1: a carton would else come to hold one piece. */
export function unitSettingsProblem(
  rows: UnitRow[],
  nameOf: (uomId: string) => string,
  baseUomId: string | null,
  stored: readonly UomStackRow[] = [],
): string | null {
  // Only a pack that costs what it holds already may be left without a price.
  const isAutomatic = (row: UnitRow) =>
    row.sell_price_cents == null &&
    stored.some(({ uom_id, ...was }) => uom_id === row.uom_id && isPricedByContents(was));
  const priced = rows.map((row) => (isAutomatic(row) ? { ...row, sell_price_cents: 0 } : row));
  return validateUomStackBeforeSave(priced, nameOf) ?? validateUomStackBeforeSave(priced, nameOf, baseUomId);
}
