/*
 * Sums sales per product into one row shape by two routes. `aggregateLineItemsByProduct` groups
 * lines already in memory, while `loadSoldProducts` turns a period into two instants and has
 * `getProductPerformance` do the summing. Both follow the same conventions for mixed units and
 * prices, so a change to one row builder usually needs its twin in the other.
 */
import type { LocalDb } from '#db/types.ts';
import type { StoreDateRange } from '#lib/calendar/index.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { toIso } from '#lib/time.ts';
import { unitsText } from '#lib/trade/goods/unit-counts.ts';
import { soldUnit } from '#lib/trade/goods/unit-name.ts';
import { sumBy } from '#lib/values.ts';
import { getProductPerformance, type ProductPerformance, soldIn, unitsSold } from '../sales-insights.ts';
import type { OrderReportItem } from './stored-rows.ts';
import { spanOf } from './ticket-sums.ts';
import type { TicketScope } from './tickets.ts';

export interface ProductSalesRow {
  key: string;
  productId: string | null;
  productSku: string | null;
  productName: string;
  /**
   * Adds up across units: 2 box and 5 pcs give 7 here, so show `qtyLabel` where `mixedUom` is set.
   */
  quantity: number;
  qtyLabel: string;
  uomLabel: string;
  mixedUom: boolean;
  mixedPrice: boolean;
  /** Null when the product sold at more than one price. */
  unitPriceCents: number | null;
  /** A sum of lines, so before any coupon. */
  salesCents: number;
  /**
   * Distinct orders: a product on two lines of one order counts 1 here and 2 in `lineCount`.
   */
  orderCount: number;
  lineCount: number;
}

/**
 * An empty id falls back to the name as null does, so lines without a product are grouped by their
 * name.
 */
export const productSalesGroupKey = (item: Pick<OrderReportItem, 'productId' | 'productName'>): string =>
  item.productId || item.productName;

const quantityOf = (lines: readonly OrderReportItem[]): number => roundQuantity(sumBy(lines, (line) => line.quantity));

/**
 * Lines without a unit share '', which counts as a unit of its own when `productRow` looks for
 * mixed ones.
 */
const unitOf = (line: OrderReportItem): string => soldUnit(line) ?? '';

/** "2 box · 5 pcs" */
export const soldOfLines = (lines: readonly OrderReportItem[]): string =>
  unitsText(lines.map((line) => ({ ...line, unit: unitOf(line) })));

/**
 * Id, name, unit and price come from the first line, the SKU from the first line that has one.
 * Subtotals of 1000 at a price of 500 and 450 at 450 give sales of 1450 and a null unit price.
 */
function productRow(key: string, first: OrderReportItem, lines: readonly OrderReportItem[]): ProductSalesRow {
  const [quantity, mixedUom] = [quantityOf(lines), new Set(lines.map(unitOf)).size > 1];
  const mixedPrice = lines.some((line) => line.unitPriceCents !== first.unitPriceCents);
  return {
    key,
    productId: first.productId,
    productSku: lines.find((line) => line.productSku)?.productSku ?? null,
    productName: first.productName,
    quantity,
    qtyLabel: mixedUom ? soldOfLines(lines) : String(quantity),
    uomLabel: mixedUom ? 'Mixed' : unitOf(first),
    mixedUom,
    mixedPrice,
    unitPriceCents: mixedPrice ? null : first.unitPriceCents,
    salesCents: sumBy(lines, (line) => line.subtotalCents),
    orderCount: new Set(lines.map((line) => line.orderId)).size,
    lineCount: lines.length,
  };
}

function productRowOf(sold: ProductPerformance): ProductSalesRow {
  const units = new Set(unitsSold(sold).map(({ unit }) => unit));
  // With no units at all, the default makes the label '' instead of undefined.
  const [[unit = ''], mixedUom] = [[...units], units.size > 1];
  return {
    key: sold.product_id || sold.product_name,
    productId: sold.product_id,
    productSku: sold.product_sku,
    productName: sold.product_name,
    quantity: sold.total_quantity_sold,
    qtyLabel: mixedUom ? soldIn(sold) : String(sold.total_quantity_sold),
    uomLabel: mixedUom ? 'Mixed' : unit,
    mixedUom,
    mixedPrice: sold.unit_price_cents === null,
    unitPriceCents: sold.unit_price_cents,
    salesCents: sold.total_revenue_cents,
    orderCount: sold.total_transactions,
    lineCount: sold.line_count,
  };
}

/** All of a period, however many lines that has. */
export async function loadSoldProducts({ storeId, cashierId }: TicketScope, range: StoreDateRange, db?: LocalDb) {
  const [startDate, endDate] = (await spanOf(storeId, range, db)).map(toIso);
  const sold = await getProductPerformance({ storeId, cashierId, startDate, endDate }, db);
  return { products: sold.map(productRowOf), units: unitsText(sold.flatMap(unitsSold)) };
}

/**
 * Best sales first, ties by name.
 */
export const aggregateLineItemsByProduct = (items: readonly OrderReportItem[]): ProductSalesRow[] =>
  [...Map.groupBy(items, productSalesGroupKey)]
    .flatMap(([key, lines]) => (lines[0] ? productRow(key, lines[0], lines) : []))
    .sort((a, b) => b.salesCents - a.salesCents || a.productName.localeCompare(b.productName));
