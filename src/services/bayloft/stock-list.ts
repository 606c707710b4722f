// The stock list over the chosen places, and its CSV file.
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import {
  type BayloftBalances,
  type BayloftPlace,
  type BayloftProduct,
  type BayloftStockStatus,
  matchesStockQtyFilter,
  qtyAt,
  type StockQtyFilter,
  statusLabel,
  stockStatus,
} from './model.ts';
import { breakdownStock, stockHeadline, unitsWord } from './unit-words.ts';

type Places = readonly BayloftPlace[];

export interface StockListRow {
  product: BayloftProduct;
  byPlace: { place: BayloftPlace; qty: number }[];
  total: number;
  valueGhs: number;
  status: BayloftStockStatus;
}

/**
 * Products keep their given order. A product whose summed quantity fails the filter gives an empty
 * array, which flatMap drops.
 */
export function buildStockListRows(
  products: readonly BayloftProduct[],
  balances: BayloftBalances,
  places: Places,
  filter: StockQtyFilter,
): StockListRow[] {
  return products.flatMap((product) => {
    // One entry per chosen place, in the order of `places`, so packBreakdown can take its lines
    // straight from here.
    const byPlace = places.map((place) => ({ place, qty: qtyAt(balances, product.id, place.id) }));
    // Rounded before anything reads it: filter, status and value all work from this one sum.
    const total = roundQuantity(sumBy(byPlace, ({ qty }) => qty));
    if (!matchesStockQtyFilter(total, filter)) return [];
    // The reorder floor is held against the sum over the chosen places, so choosing fewer places
    // can change a product's status.
    const status = stockStatus(total, product.reorderFloor);
    return { product, byPlace, total, valueGhs: total * product.unitCostGhs, status };
  });
}

export const stockAlertLabel = (status: BayloftStockStatus) => (status === 'ok' ? undefined : statusLabel(status));

/** The totals add up the packs as they stand: two half boxes at two places make no box. */
export function packBreakdown({ product, byPlace, total }: StockListRow) {
  // A quantity of 0 still gives every unit, largest first. The unit order depends on the product
  // alone, so an index means the same unit here and in the `counts` of each line.
  const units = breakdownStock(product, 0);
  const lines = byPlace.map(({ place: { id, name }, qty }) => ({
    id,
    name,
    qty,
    counts: breakdownStock(product, qty).map(({ count }) => count),
  }));
  // With units of 12 and 1, places holding 18 and 6 give [1, 6] and [0, 6]. The total is then [1,
  // 12], beside a quantity of 24.
  const counts = units.map((_, index) => roundQuantity(sumBy(lines, (line) => line.counts[index] ?? 0)));
  return { units, lines, total: lines.length > 1 ? { id: 'total', name: 'Total', qty: total, counts } : undefined };
}

export const formatStockPlaceQtyLine = (parts: readonly { count: number; label: string }[]): string =>
  parts.map(({ count, label }) => `${count} ${label}`).join(' · ');

/**
 * In the order of the cells that buildStocksCsv writes; change both together.
 */
const STOCK_CSV_HEADERS = ['Product', 'SKU', 'Barcode', 'Warehouse', 'Status', 'Quantity', 'Base qty', 'Base unit'];

export function buildStocksCsv(rows: readonly StockListRow[], places: Places): string {
  // Each row carries the same joined names, because its quantity is the sum over all these places.
  const where = places.map(({ name }) => name).join(' + ');
  return buildCsv(
    STOCK_CSV_HEADERS,
    rows.map(({ product, status, total }) => [
      ...[product.name, product.sku, product.barcode, where].map(spreadsheetText),
      statusLabel(status),
      stockHeadline(product, total),
      total,
      spreadsheetText(unitsWord(product)),
    ]),
  );
}

/**
 * "Shop No. 2" becomes "shop-no-2". Only a-z and 0-9 survive, so a name without them becomes
 * "place".
 */
function placesSlug([first, ...others]: Places): string {
  if (!first) return 'no-place';
  if (others.length > 0) return `${others.length + 1}-places`;
  return (
    first.name
      .toLowerCase()
      .match(/[a-z0-9]+/g)
      ?.join('-') ?? 'place'
  );
}

/**
 * The day is the UTC one, and toISOString throws on an invalid date.
 */
export const stocksCsvFileName = (places: Places, filter: StockQtyFilter, date: Date): string =>
  `stocks_${placesSlug(places)}_${filter}_${date.toISOString().slice(0, 10)}.csv`;
