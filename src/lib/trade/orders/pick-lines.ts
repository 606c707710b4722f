// What is to be fetched for a pick batch, product by product. Till and cloud list it alike.
import { roundQuantity } from '../../quantity.ts';
import { sumBy } from '../../values.ts';
import { UNIT_SQL, unitsText } from '../goods/unit-counts.ts';
import { CALLED_OFF } from './called-off.ts';
import { suppliedLines } from './short-supply.ts';

/**
 * The one parameter is the batch's id. The columns in camel case bear the names that
 * `suppliedLines` reads, so `pickLinesOf` takes the rows as they come. A line without a selected
 * or base quantity falls back to its plain quantity.
 */
export const PICK_LINES_SQL = `
  SELECT line.product_id, line.product_name, sale.id AS sale_id, ${UNIT_SQL} AS unit,
    line.quantity, COALESCE(line.selected_quantity, line.quantity) AS selectedQuantity,
    COALESCE(line.base_quantity, line.quantity) AS baseQuantity, line.subtotal_cents AS subtotalCents,
    COALESCE(line.unavailable_selected_quantity, 0) AS unavailableSelectedQuantity
  FROM fulfillment_batch_items item JOIN sales sale ON sale.id = item.sale_id
  JOIN sale_items line ON line.sale_id = sale.id AND line.deleted_at IS NULL
  WHERE item.batch_id = ? AND NOT ${CALLED_OFF.sql('sale.lifecycle_status')} ORDER BY line.product_name`;

export interface PickRow {
  product_id: string | null;
  product_name: string | null;
  sale_id: string;
  unit: string;
  quantity: number;
  selectedQuantity: number;
  baseQuantity: number;
  subtotalCents: number;
  unavailableSelectedQuantity: number;
}

/**
 * What was missing comes off first, so a line of which nothing was there adds neither goods nor an
 * order. Of 2 crates that hold 24 base units, with 1 missing, 1 crate and 12 units are left. Lines
 * without a product id are grouped by name, and a sale with two lines of a product counts as one
 * order.
 */
export const pickLinesOf = (rows: readonly PickRow[]) =>
  [...Map.groupBy(suppliedLines(rows), (line) => line.product_id ?? line.product_name)].map(([, lines]) => ({
    product_id: lines[0]?.product_id ?? null,
    product_name: lines[0]?.product_name ?? null,
    total_base_qty: roundQuantity(sumBy(lines, (line) => line.baseQuantity)),
    /** As they were ordered: "2 crate · 5 btl" */
    packs: unitsText(lines.map(({ selectedQuantity, unit }) => ({ quantity: selectedQuantity, unit }))),
    order_count: new Set(lines.map((line) => line.sale_id)).size,
  }));
