/*
 * Turns the product rows that inventory-list.ts selects into rows for the screen, rows for a file,
 * and totals. A quantity plan from the caller decides whose stock is counted, and it has to reach
 * both the select and the filter. Screen rows are file rows plus the price the till charges, which
 * is read separately once the products are known. File rows go without that price and without
 * paging, and get their unit names in a step of their own.
 */
import type { LocalDb } from '#db/types.ts';
// The rows and figures of the inventory tab.
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { withEach } from '#lib/values.ts';
import type { InventoryQtyPlan } from '#services/inventory/qty-plan.ts';
import { stockStandingOf } from '#services/inventory/stock-status.ts';
import { LISTED_TEXTS } from '../products/product-columns.ts';
import { readTillPrices, type TillPrice } from '../till-prices.ts';
import { loadGlobalUnitCatalog } from '../units/unit-catalog.ts';
import {
  buildInventoryListFilterClause,
  getInventoryStats,
  type InventoryListParams,
  type InventoryPage,
  type InventoryProduct,
  type InventoryStockFilter,
  listInventoryProducts,
  selectInventoryProducts,
} from './inventory-list.ts';

export interface InventoryGridQuery extends InventoryListParams {
  stockFilter?: InventoryStockFilter;
}

/**
 * Takes the till's price for the base unit, not for a pack of it. Without such an option the
 * outlet's list price stands in, and 0 where there is none.
 */
const baseChargeOf = ({ base_uom_id, price_cents }: InventoryProduct, prices: readonly TillPrice[] = []): number =>
  prices.find(({ option }) => option.uom_id === base_uom_id)?.priceCents ?? price_cents ?? 0;

/** As files have it: at the list price, so that an offer is not taken in again as the price. */
function toFileRow(product: InventoryProduct) {
  // A missing price becomes 0 here, so the stock value below is always worked out from numbers.
  // That value goes by cost first: 12 at a cost of 1500 make 18,000, whatever the price. Only a
  // null cost falls back to the price; a cost of 0 stays 0. Stock below 0 gives a negative value.
  const [priceCents, quantity] = [product.price_cents ?? 0, product.stock_quantity];
  const lowStockThreshold = product.low_stock_threshold ?? DEFAULT_LOW_STOCK_THRESHOLD;
  return {
    id: product.id,
    storeId: product.store_id,
    ...withEach({ name: product.name }, LISTED_TEXTS, (column) => product[column]),
    shelfLabelName: product.shelf_label_name,
    priceCents,
    costCents: product.cost_cents,
    lowStockThreshold,
    baseUomId: product.base_uom_id,
    isActive: product.is_active === 1,
    displayedQtyBase: quantity,
    stockStatus: stockStandingOf(quantity, lowStockThreshold, product.was_here === 1),
    stockValueCents: (product.cost_cents ?? priceCents) * quantity,
    hasPendingSync: product.has_pending_sync === 1,
    imageUrl: product.image_url,
    imageThumbnailUrl: product.image_thumbnail_url,
    imagePath: product.image_path,
  };
}

export type InventoryFileRow = ReturnType<typeof toFileRow>;

const toGridRow = (product: InventoryProduct, prices?: readonly TillPrice[]) => ({
  ...toFileRow(product),
  /** What the till charges for one base unit today. */
  chargedCents: baseChargeOf(product, prices),
});

export type InventoryGridRow = ReturnType<typeof toGridRow>;

export async function queryInventoryGridPage(
  plan: InventoryQtyPlan,
  query: InventoryGridQuery,
  db?: LocalDb,
): Promise<InventoryPage<InventoryGridRow>> {
  const page = await listInventoryProducts(query, plan, db);
  // One read for the whole page. A product that has no entry in the map is charged at its list
  // price.
  const prices = await readTillPrices(
    query.storeId,
    page.items.map(({ id }) => id),
    db,
  );
  return { ...page, items: page.items.map((product) => toGridRow(product, prices.get(product.id))) };
}

export async function queryInventoryGridStats(plan: InventoryQtyPlan, { storeId }: { storeId: string }, db?: LocalDb) {
  // Only the outlet id goes in, so the figures stay the same while the user searches or filters
  // the list.
  const { totalValue, ...counts } = await getInventoryStats(storeId, plan, db);
  return { ...counts, totalValueCents: totalValue };
}

export async function queryInventoryGridCsvRows(plan: InventoryQtyPlan, query: InventoryGridQuery) {
  // The filter must test the quantity that the plan shows; without `qtySql` it would test the
  // floor's. Cursor and limit of the query are ignored, so a file holds every match.
  const where = buildInventoryListFilterClause(query, { qtySql: plan.qtySql });
  return (await selectInventoryProducts(plan, query.storeId, where)).map(toFileRow);
}

/** For a file, which has to say what the quantities are counted in. */
export async function withUnitNames(rows: readonly InventoryFileRow[]) {
  // A unit that the catalog does not hold gives a null name, and the row is kept.
  const units = new Map((await loadGlobalUnitCatalog()).map(({ id, name }) => [id, name]));
  return rows.map((row) => ({ ...row, unitName: units.get(row.baseUomId ?? '') ?? null }));
}

export async function queryInventoryGridRowById(
  plan: InventoryQtyPlan,
  { storeId, productId }: { storeId: string; productId: string },
  db?: LocalDb,
): Promise<InventoryGridRow | null> {
  // Inactive products are found too. No quantity is passed, since without a stock filter the
  // clause does not look at one.
  const { clause, bindParams } = buildInventoryListFilterClause({ storeId, activityFilter: 'all' });
  // The product's placeholder comes last in the clause, so its id has to be bound last.
  const where = { clause: `${clause} AND p.id = ?`, bindParams: [...bindParams, productId] };
  const [product] = await selectInventoryProducts(plan, storeId, where, undefined, db);
  return product ? toGridRow(product, (await readTillPrices(storeId, [productId], db)).get(productId)) : null;
}
