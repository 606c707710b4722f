// The signed change, in whole base units, that an entry in the warehouse's adjustment sheet asks for.
import { toBaseQuantity } from '../inventory/packaging.ts';
import { MAX_STOCK_QUANTITY, StockRefusal, sanitizeStockQtyInput } from '../inventory/stock-entry.ts';

export type WarehouseEntry =
  { mode: 'delta'; amount: string; factor: number } | { mode: 'set'; counted: number | null; current: number };

/** Words may follow the number, but no further figures: "9,50" is not 9. */
const AMOUNT = /^([+-]?(\d+\.?\d*|\.\d+))\D*$/;

const amountOf = (typed: string): number => Number(AMOUNT.exec(sanitizeStockQtyInput(typed))?.[1]);

export function warehouseAmountError(typed: string): string | null {
  const amount = amountOf(typed);
  if (!amount) return 'Please enter a non-zero number';
  return Math.abs(amount) > MAX_STOCK_QUANTITY ? 'This quantity is too large' : null;
}

function changeOf(entry: WarehouseEntry): number {
  if (entry.mode === 'set') {
    // An empty count is no count of 0: one stray press would empty the line.
    if (entry.counted === null) throw new StockRefusal('Invalid Quantity', 'Please enter a valid count of 0 or more');
    return Math.round(entry.counted - entry.current);
  }
  const refusal = warehouseAmountError(entry.amount);
  if (refusal) throw new StockRefusal('Invalid Quantity', refusal);
  const amount = amountOf(entry.amount);
  return Math.sign(amount) * Math.round(toBaseQuantity(Math.abs(amount), entry.factor));
}

export function warehouseChangeOf(entry: WarehouseEntry): number {
  const change = changeOf(entry);
  if (change === 0) throw new StockRefusal('No change', 'Adjustment results in no stock change.');
  return change;
}
