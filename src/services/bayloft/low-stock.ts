// What needs attention at one place, and what to do about it.
import {
  type BayloftBalances,
  type BayloftPlace,
  type BayloftProduct,
  type BayloftStockStatus,
  byId,
  qtyAt,
  type StockRecord,
  stockStatus,
} from './model.ts';
import { productHasNoOpeningStock } from './opening-rules.ts';

export interface LowStockRow {
  place: BayloftPlace;
  product: BayloftProduct;
  qty: number;
  status: BayloftStockStatus;
  needsOpening: boolean;
}

/**
 * Place and product together, since one product can be low at several places and would otherwise
 * give the same key twice.
 */
export const lowStockRowKey = ({ place, product }: LowStockRow): string => `${place.id}-${product.id}`;

/** A warehouse or a van is not expected to carry every product. */
const isLowStockAlert = (type: BayloftPlace['locationType'], status: BayloftStockStatus): boolean =>
  type === 'floor' ? status !== 'ok' : status === 'low';

/**
 * Keeps the order of `products`. Without `records`, the balances alone decide whether a row needs
 * opening stock.
 */
export function lowStockRowsForPlace(
  balances: BayloftBalances,
  products: readonly BayloftProduct[],
  places: readonly BayloftPlace[],
  placeId: string,
  records: readonly StockRecord[] = [],
): LowStockRow[] {
  const place = byId(places, placeId);
  // An id that is not among the places gives no rows, rather than a list of products at zero.
  if (!place) return [];
  return products.flatMap((product) => {
    const qty = qtyAt(balances, product.id, place.id);
    const status = stockStatus(qty, product.reorderFloor);
    if (!isLowStockAlert(place.locationType, status)) return [];
    // Asked across all the given places, not just this one: a product with 10 in a warehouse and 0
    // on the floor is low on the floor, yet does not need opening.
    const needsOpening = productHasNoOpeningStock(product.id, balances, records, places);
    return { place, product, qty, status, needsOpening };
  });
}

export function lowStockEmptyLabel(place: BayloftPlace | undefined): string {
  if (!place) return 'No low or empty rows on this outlet.';
  if (place.locationType === 'warehouse') return `No low products in ${place.name}.`;
  return `No low or empty products on ${place.name}.`;
}

/**
 * The missing opening is tested first, because a product without any record would otherwise be
 * called empty or sold out.
 */
export function lowStockReplenishHint({ place: { name, locationType }, product, qty, needsOpening }: LowStockRow) {
  // With a reorder level of 5, a quantity of 3 reads "Below reorder (5)" and a quantity of 5 reads
  // "At reorder (5)".
  const below = `${qty < product.reorderFloor ? 'Below' : 'At'} reorder (${product.reorderFloor})`;
  if (needsOpening) {
    return `Nothing recorded on ${name} yet. Opening stock is the first qty; Physical Count if the shelf already has it.`;
  }
  if (locationType !== 'floor') {
    // Negative stock is worded as empty too.
    return qty <= 0
      ? `${name} is empty. Transfer can replenish it.`
      : `${below} in ${name}. Transfer can replenish it.`;
  }
  return qty <= 0
    ? `Sold out on ${name}. Transfer in, or Physical Count if the shelf is not empty.`
    : `${below} on ${name}. Transfer from a warehouse, or Physical Count if the shelf is different.`;
}
