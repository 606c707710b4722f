// The signed change, in base units, that an entry in the warehouse's adjustment sheet asks for.
import { roundQuantity } from '#lib/quantity.ts';
import { toBaseQuantity } from '../inventory/packaging.ts';
import { requireChange, StockRefusal, stockQtyError } from '../inventory/stock-entry.ts';

export type WarehouseEntry =
  | { mode: 'delta'; amount: number | null; factor: number; isFractional: boolean }
  | { mode: 'set'; counted: number | null; current: number };

function changeOf(entry: WarehouseEntry): number {
  const invalid = (message: string) => new StockRefusal('Invalid Quantity', message);
  if (entry.mode === 'set') {
    // An empty count is no count of 0: one stray press would empty the line.
    if (entry.counted === null) throw invalid('Please enter a valid count of 0 or more');
    return roundQuantity(entry.counted - entry.current);
  }
  const { amount, factor, isFractional } = entry;
  if (!amount) throw invalid('Please enter a non-zero number');
  const refusal = stockQtyError(amount, isFractional, factor);
  if (refusal) throw invalid(refusal);
  return Math.sign(amount) * toBaseQuantity(Math.abs(amount), factor);
}

export function warehouseChangeOf(entry: WarehouseEntry): number {
  const change = changeOf(entry);
  if (entry.mode !== 'set') requireChange(change);
  return change;
}
