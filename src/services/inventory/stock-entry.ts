// A quantity typed unit by unit: 2 cartons and 5 pieces.

import { isWholeInPacks, numberText, roundQuantity, unitNameFor } from '#lib/quantity.ts';
import { TitledError } from '#lib/titled-error.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { QUANTITY_DECIMALS, readNumber } from '#lib/typed-number.ts';
import { sumBy } from '#lib/values.ts';
import { formatStockLong, type PackagingUnit } from './packaging.ts';

/** Marks the single line of a product without packaging units. */
export const PLAIN_STOCK_UOM_ID = '__plain__';

/** Above any shelf, and below any barcode that a scanner types into the field. */
const MAX_STOCK_QUANTITY = 1_000_000;

export interface StockLine {
  id: string;
  uomId: string;
  qty: string;
}

export interface StockCountUnit {
  uomId: string;
  name: string;
  conversionFactor: number;
  isBase: boolean;
  isFractional: boolean;
}

type Units = readonly Pick<StockCountUnit, 'uomId' | 'conversionFactor'>[];

/** 0 for anything that is no quantity. */
export const parseStockQty = (value: string | number): number =>
  readNumber(String(value), { decimals: QUANTITY_DECIMALS }).value ?? 0;

/** What is wrong with a quantity, or with a change. An empty field is not wrong. */
export function stockQtyError(quantity: number | null, allowsFractions: boolean, packSize = 1): string | undefined {
  if (quantity === null || Number.isNaN(quantity)) return undefined;
  if (Math.abs(quantity) > MAX_STOCK_QUANTITY) return 'This quantity is too large';
  return allowsFractions || isWholeInPacks(quantity, packSize) ? undefined : 'Enter a whole number';
}

export const lineToBaseQuantity = (quantity: number, factor: number): number =>
  quantity > 0 && factor > 0 && Number.isFinite(quantity * factor) ? roundQuantity(quantity * factor) : 0;

export function totalBaseFromStockLines(lines: readonly StockLine[], units: Units): number {
  if (units.length === 0) return parseStockQty(lines[0]?.qty ?? '');
  const factorOf = (line: StockLine) => units.find((unit) => unit.uomId === line.uomId)?.conversionFactor ?? 0;
  return roundQuantity(sumBy(lines, (line) => lineToBaseQuantity(parseStockQty(line.qty), factorOf(line))));
}

export const buildStockLinesForUnits = (units: Units): StockLine[] =>
  (units.length > 0 ? units : [{ uomId: PLAIN_STOCK_UOM_ID }]).map(({ uomId }) => ({ id: uomId, uomId, qty: '' }));

interface StackRow {
  uom_id: string;
  conversion_factor: number;
  display_order?: number | null;
  display_name?: string | null;
  uom_name?: string | null;
  is_fractional?: boolean;
}

/** The smallest unit first. */
export function stackToStockCountUnits(rows: readonly StackRow[], baseUomId?: string | null): StockCountUnit[] {
  return rows
    .filter((row) => row.uom_id && row.conversion_factor > 0)
    .sort((a, b) => a.conversion_factor - b.conversion_factor || (a.display_order ?? 0) - (b.display_order ?? 0))
    .filter((row, index, all) => all.findIndex((other) => other.uom_id === row.uom_id) === index)
    .map((row) => ({
      uomId: row.uom_id,
      name: unitName(row),
      conversionFactor: row.conversion_factor,
      isBase: row.uom_id === baseUomId || row.conversion_factor === 1,
      isFractional: row.is_fractional === true,
    }));
}

export const pluralizeUnitName = (name: string, count: number): string => unitNameFor(count, name.trim() || 'item');

export const unitConversionHint = ({ isBase, conversionFactor }: StockCountUnit, baseName: string): string =>
  isBase ? 'Base unit' : `${conversionFactor} × ${pluralizeUnitName(baseName.toLowerCase(), conversionFactor)}`;

export const formatOpeningStockTotal = (total: number, baseName: string): string =>
  `Total ${numberText(total)} ${pluralizeUnitName(baseName.toLowerCase(), total)} on the shelf`;

export class StockRefusal extends TitledError {}

/** A correction takes no more than the record holds: what is below 0 is a slip, or wants a count. */
export function requireStock(taken: number, stock: number, units: readonly PackagingUnit[], baseUomId?: string | null) {
  if (taken <= 0 || taken <= roundQuantity(stock)) return;
  const [amount, held] = [taken, stock].map((quantity) => formatStockLong(quantity, units, baseUomId));
  throw new StockRefusal('Insufficient Stock', `Cannot remove ${amount}. Current stock is only ${held}.`);
}

/** A count is sent first: it may equal this device's record and still differ from the cloud's. */
export function requireChange(change: number): void {
  if (change === 0) throw new StockRefusal('No change', 'Adjustment results in no stock change.');
}
