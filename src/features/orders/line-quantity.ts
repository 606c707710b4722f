/*
 * Writes the quantity of an order line as text, in the unit it was sold in where there is one.
 */
import { unitNameFor } from '#lib/quantity.ts';
import { soldUnit } from '#lib/trade/goods/unit-name.ts';
import { firstNumber } from '#lib/values.ts';

export interface LineQuantity {
  quantity?: number | null;
  selectedQuantity?: number | null;
  selectedUomAbbreviation?: string | null;
  selectedUomName?: string | null;
}

/** Three decimals at most, unless that would make something look like nothing. */
export const formatQuantityNumber = (quantity: number): string =>
  String(Number.isFinite(quantity) ? Number(quantity.toFixed(3)) || quantity : 0);

export function formatLineQuantityWithUnit(line: LineQuantity): string {
  const unit = soldUnit(line);
  const selected = firstNumber(line.selectedQuantity) ?? 0;
  // The selected quantity counts only with a unit and above zero. With `selectedQuantity` 2 and
  // `quantity` 24, the line says 2 and the unit, or plain 24 if it has no unit.
  const quantity = unit && selected > 0 ? selected : (line.quantity ?? 0);
  const number = formatQuantityNumber(quantity);
  return unit ? `${number} ${unitNameFor(quantity, unit)}` : number;
}
