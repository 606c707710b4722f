// A focus product's target as it is edited. It is stored in cents or base units, and typed in cedis or packs.
import { isWholeQuantity } from '#lib/quantity.ts';
import { firstText } from '#lib/values.ts';
import { listLocalSellableProducts } from '#services/catalog/product-list.ts';
import {
  baseQtyFromDisplay,
  displayQtyFromBase,
  findSellableUom,
  type SellableUom,
  sellableUomList,
} from '#services/catalog/sellable-units.ts';
import { getProductUomStacksLocal } from '#services/warehouse/unit-stacks.ts';
import type { FieldPlanProductTarget, ProductTargetSaveRow } from './field-plan-api.ts';
import { centsToMajorInput, parseGoalInput, parseMoneyGoalInput } from './goal-input.ts';

export type FocusMetric = ProductTargetSaveRow['metric_type'];

/**
 * Holds the target as text while it is edited. targetToRow fills it and rowToSaveRow reads it
 * back, and a row that nobody touched must come out with the same amount.
 */
export interface FocusProductRow {
  product_id: string;
  product_name: string;
  metric_type: FocusMetric;
  /** As typed. */
  target: string;
  /** Ignored while the metric is revenue. */
  target_uom_id: string | null;
  /** Never empty. */
  uom_list: SellableUom[];
}

/**
 * Used where no real unit fits. Its factor of 1 leaves amounts as they are, and its id is never
 * saved: rowToSaveRow turns it into null.
 */
const BASE_UNIT: SellableUom = { uom_id: 'unit', conversion_factor: 1, name: 'Unit' };

/**
 * Gives a unit in each case, so callers can convert without a test for null.
 */
export const focusUnitOf = (row: Pick<FocusProductRow, 'uom_list' | 'target_uom_id'>): SellableUom =>
  findSellableUom(row.uom_list, row.target_uom_id) ?? BASE_UNIT;

export function targetToRow(target: FieldPlanProductTarget, units: SellableUom[] = []): FocusProductRow {
  const uom_list = units.length > 0 ? units : [BASE_UNIT];
  const product = {
    product_id: target.product_id,
    product_name: firstText(target.product_name) ?? 'Product',
    uom_list,
  };
  const value = target.target_value;
  // Whatever is not revenue, a missing metric included, is treated as units below.
  if (target.metric_type === 'revenue') {
    return { ...product, metric_type: 'revenue', target: centsToMajorInput(value), target_uom_id: null };
  }
  // Zero and null fit any unit, so they keep this one. Other amounts must divide evenly: 48 in
  // cartons of 12 shows as 4, but 50 would be 4.17 and moves to a unit with factor 1.
  let unit = focusUnitOf({ uom_list, target_uom_id: target.target_uom_id });
  // 50 tins shown beside "Carton" would be saved as 50 cartons.
  if (value && !isWholeQuantity(value / unit.conversion_factor)) {
    unit = uom_list.find((one) => one.conversion_factor === 1) ?? BASE_UNIT;
  }
  // BASE_UNIT may have been picked without being among the product's units. It is added then, so
  // that the chosen unit can be found in the list again.
  return {
    ...product,
    uom_list: uom_list.includes(unit) ? uom_list : [...uom_list, unit],
    metric_type: 'units',
    target: value === null ? '' : String(displayQtyFromBase(value, unit)),
    target_uom_id: unit.uom_id,
  };
}

export function rowToSaveRow(row: FocusProductRow, sort_order: number): ProductTargetSaveRow | 'invalid' {
  const { product_id, metric_type } = row;
  const value = (metric_type === 'revenue' ? parseMoneyGoalInput : parseGoalInput)(row.target);
  // Handed on for the caller to deal with, so a mistyped number is never saved as empty.
  if (value === 'invalid') return value;
  if (metric_type === 'revenue')
    return { product_id, metric_type, target_value: value, target_uom_id: null, sort_order };
  const unit = focusUnitOf(row);
  // An empty target counts as 0 here, whereas empty revenue above stays null. 4 cartons of 12 give
  // 48; rounding clears what fractions a conversion may leave.
  const target_value = Math.round(baseQtyFromDisplay(value ?? 0, unit));
  const target_uom_id = (unit.uom_id !== BASE_UNIT.uom_id && unit.uom_id) || null;
  return { product_id, metric_type, target_value, target_uom_id, sort_order };
}

/** As the cloud gave it. */
export const targetToSaveRow = (target: FieldPlanProductTarget, sort_order: number): ProductTargetSaveRow => ({
  product_id: target.product_id,
  metric_type: target.metric_type === 'revenue' ? 'revenue' : 'units',
  target_value: target.target_value,
  target_uom_id: target.target_uom_id,
  sort_order,
});

/**
 * Returns only the fields that change, to be spread over the row.
 */
export function switchMetric(row: FocusProductRow, metric_type: FocusMetric): Partial<FocusProductRow> {
  if (metric_type === row.metric_type) return {};
  // The number is cleared because it means something else under the new metric. A revenue row may
  // have no unit, so going back to units picks one again.
  return { metric_type, target: '', ...(metric_type === 'units' && { target_uom_id: focusUnitOf(row).uom_id }) };
}

/** The same for two lists that would be saved alike. */
export const focusRowsKey = (rows: readonly FocusProductRow[]): string =>
  JSON.stringify(rows.map((row) => [row.product_id, row.metric_type, row.target.trim(), row.target_uom_id ?? '']));

/** With the units that the device knows of each product. */
export async function loadFocusRows(storeId: string, targets: readonly FieldPlanProductTarget[]) {
  const ids = targets.map((target) => target.product_id);
  // Two independent reads of the device, started together.
  const [products, stacks] = await Promise.all([
    listLocalSellableProducts(storeId, ids),
    getProductUomStacksLocal(ids),
  ]);
  // Goes by the targets, not by the products found, so the plan's order stays and a product that
  // the device does not know still gets its row.
  return targets.map((target) => {
    const baseUomId = products.find(({ id }) => id === target.product_id)?.base_uom_id;
    return targetToRow(target, sellableUomList(stacks.get(target.product_id) ?? [], baseUomId));
  });
}
