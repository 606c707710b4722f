// What the lines of a receive entry and of a new transfer have in common.
import { nowMs } from '#lib/time.ts';
import type { ProductListRow } from '../catalog/product-list.ts';
import { stockQtyError } from '../inventory/stock-entry.ts';
import { getProductUomStack, type UomStackRow } from './unit-stacks.ts';

export type FormProduct = Pick<ProductListRow, 'id' | 'name' | 'sku' | 'barcode' | 'cost_cents' | 'base_uom_id'> &
  Partial<Pick<ProductListRow, 'price_cents'>>;

export type LineUnit = Pick<UomStackRow, 'uom_id' | 'conversion_factor'> & Partial<UomStackRow>;

export interface FormLine {
  id: string;
  product: FormProduct | null;
  /** In the line's unit. Null while none is typed, NaN for a text that is no number. */
  qty: number | null;
  uomId: string;
  uomList: LineUnit[];
}

const NO_UNIT = 'unit';

let lastLineId = 0;

/** The time, moved on where two lines are made within a millisecond. */
export function nextLineId(): string {
  lastLineId = Math.max(nowMs(), lastLineId + 1);
  return String(lastLineId);
}

export const standByUnit = (product: FormProduct) => ({ uom_id: product.base_uom_id || NO_UNIT, conversion_factor: 1 });

/** None when they cannot be read: the line then takes its stand-by unit. */
export async function readLiveUnits(product: FormProduct, warning: string): Promise<UomStackRow[]> {
  try {
    return (await getProductUomStack(product.id)).filter((row) => !row.deleted_at);
  } catch (error) {
    console.warn(warning, error);
    return [];
  }
}

export const unitOfLine = ({ uomList, uomId }: FormLine): LineUnit | undefined =>
  uomList.find((unit) => unit.uom_id === uomId) ?? uomList[0];

export const factorOf = (unit?: LineUnit): number => unit?.conversion_factor || 1;

/** Of a unit that is not known, parts may be; of a sack too, where the kilogram in it is sold in parts. */
export const lineTakesParts = (line: FormLine): boolean =>
  (unitOfLine(line)?.is_fractional ?? true) ||
  line.uomList.some((unit) => unit.is_fractional && unit.conversion_factor === 1);

export const lineQtyError = (line: FormLine): string | undefined =>
  line.qty ? stockQtyError(line.qty, lineTakesParts(line), factorOf(unitOfLine(line))) : 'Enter more than 0';

/** The cloud does not know the unit that is made up for a product without one. */
export const itemOfLine = (product: FormProduct, uomId: string) => ({
  product_id: product.id,
  uom_id: uomId === NO_UNIT ? null : uomId,
});
