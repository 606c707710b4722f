// All that the device knows of one product.

import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { knownCurrency } from '#lib/money.ts';
import { chosenLabelSql, shelfJoinSql, shelfLabelSql } from '#lib/trade/goods/shelf-labels.ts';
import { listPriceOf, resolvePosUnitPriceCents, type SoldUnit } from '#lib/trade/money/product-prices.ts';
import { resolveMerchantId } from '#services/auth/selected-store.ts';
import { CANONICAL_FLOOR_STOCK_EXPR, floorStockJoinsSql } from '#services/inventory/floor-stock.ts';
import { SQL_KEPT_HERE } from '#services/outbox/kept-here.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { categoryService } from '../category-service.ts';
import { getProductImages } from '../images/image-rows.ts';
import { isCatalogListingMode } from '../listing-mode.ts';
import { readDiscountCap } from './discount-cap.ts';

/**
 * The two added fields are not columns of the product: both are worked out for one outlet when the
 * details are loaded.
 */
export type DetailedProduct = Row<'products'> & { shelf_label_name: string | null; current_stock: number };

/**
 * The flags are stored as numbers and become booleans in readUnits. A product that has a base unit
 * but no unit rows gets a single made-up entry of this shape.
 */
export interface ProductUnit extends SoldUnit {
  uom_id: string;
  display_name: string | null;
  uom_name: string | null;
  uom_abbr: string | null;
  allow_buying: boolean;
  allow_selling: boolean;
  is_fractional: boolean;
  buy_cost_cents: number | null;
  /** The outlet's own price, which hides the other there. */
  outlet_price_cents: number | null;
  /** Its till offers it. */
  at_till: boolean;
}

/**
 * Covers queue entries of the product row alone; a waiting change to its listing or its units does
 * not show here. Entries that are kept here affect the status but have no count.
 */
export interface ProductSyncState {
  status: 'failed' | 'processing' | 'pending' | 'kept_here' | 'synced';
  pendingCount: number;
  failedCount: number;
  processingCount: number;
  lastError: string | null;
}

export type ProductDetails = NonNullable<Awaited<ReturnType<typeof loadProductDetails>>>;

/**
 * Gives the units in display order with this outlet's price beside the shared one. The list is
 * empty only if the product has neither unit rows nor a base unit.
 */
async function readUnits(db: LocalDb, product: Row<'products'>, storeId: string): Promise<ProductUnit[]> {
  type Flag = 'allow_buying' | 'allow_selling' | 'is_fractional' | 'at_till';
  // IS NOT 0 lets a null through, so a unit without a row for this outlet is still offered at its
  // till; only an explicit 0 takes it off. The store id is bound first because its placeholder, in
  // the join, comes before the product's.
  const rows = await db.all<Omit<ProductUnit, Flag> & Record<Flag, number>>(
    `SELECT pus.*, gu.name AS uom_name, gu.abbreviation AS uom_abbr, here.sell_price_cents AS outlet_price_cents,
            pus.allow_selling IS NOT 0 AND pus.pos_enabled IS NOT 0 AND here.is_active IS NOT 0 AS at_till
     FROM product_uom_stacks pus LEFT JOIN global_units gu ON gu.id = pus.uom_id
     LEFT JOIN store_product_sell_options here
       ON here.store_id = ? AND here.product_id = pus.product_id AND here.uom_id = pus.uom_id
     WHERE pus.product_id = ? AND pus.deleted_at IS NULL
     ORDER BY pus.display_order, pus.conversion_factor, pus.created_at`,
    [storeId, product.id],
  );
  if (rows.length > 0 || !product.base_uom_id) {
    return rows.map((row) => ({
      ...row,
      allow_buying: row.allow_buying === 1,
      allow_selling: row.allow_selling === 1,
      is_fractional: row.is_fractional === 1,
      at_till: row.at_till === 1,
    }));
  }
  // No unit rows, so the product's own price and cost stand in for them, at a factor of 1. The
  // outlet price stays null, which makes priceHere fall back to the product's price.
  const unit = await getRow('global_units', product.base_uom_id, db);
  return [
    {
      uom_id: product.base_uom_id,
      conversion_factor: 1,
      display_name: null,
      uom_name: unit?.name || 'Base unit',
      uom_abbr: unit?.abbreviation ?? null,
      allow_buying: true,
      allow_selling: true,
      is_fractional: false,
      buy_cost_cents: product.cost_cents,
      sell_price_cents: product.price_cents,
      outlet_price_cents: null,
      at_till: true,
    },
  ];
}

type Priced = Pick<ProductDetails, 'product' | 'outletPriceCents' | 'discountCap'>;

/** The list price here: the outlet's own, else the one that all share. */
export const priceHere = ({ product, outletPriceCents }: Priced): number => outletPriceCents ?? product.price_cents;

/** What this outlet's till charges for the unit today, and the price that an offer replaces. */
export function chargeHere(details: Priced, unit?: ProductUnit) {
  // The outlet's prices are put in place before the resolver runs, both on the product and on the
  // unit. With a shared unit price of 900 and an outlet price of 1000, the resolver sees 1000.
  // Without a unit it works from the product alone.
  const { product, discountCap: discount_cap } = details;
  const sold = unit && { ...unit, sell_price_cents: unit.outlet_price_cents ?? unit.sell_price_cents };
  return resolvePosUnitPriceCents({ ...product, price_cents: priceHere(details), discount_cap }, sold);
}

/** Another price than the catalog's is charged here. */
export const isPricedHere = (details: Priced, unit: ProductUnit): boolean =>
  chargeHere(details, unit).listPriceCents !== listPriceOf(details.product, unit);

/**
 * Any one row is enough to count as history. The first two look at this outlet; the third asks for
 * a positive sum over warehouses, whichever outlet is open.
 */
const STOCK_HISTORY = [
  'SELECT 1 FROM inventory_adjustments WHERE product_id = ?1 AND store_id = ?2 LIMIT 1',
  `SELECT 1 FROM sale_items si JOIN sales s ON s.id = si.sale_id
   WHERE si.product_id = ?1 AND s.store_id = ?2 AND si.deleted_at IS NULL LIMIT 1`,
  `SELECT 1 FROM inventory_balances ib JOIN inventory_locations loc ON loc.id = ib.location_id
   WHERE ib.product_id = ?1 AND loc.location_type = 'warehouse' AND loc.deleted_at IS NULL
   GROUP BY ib.product_id HAVING SUM(ib.quantity_base) > 0`,
];

async function readHasStockHistory(db: LocalDb, productId: string, storeId: string): Promise<boolean> {
  for (const sql of STOCK_HISTORY) {
    // The warehouse query has no ?2, so it is given the product id alone: the values bound have to
    // match the placeholders.
    const read = () => db.first(sql, sql.includes('?2') ? [productId, storeId] : [productId]);
    // The first hit ends the search. A query that fails counts as no hit, and the next one is
    // still tried.
    if (await attempt('[ProductDetail] Could not read the stock history:', read)) return true;
  }
  return false;
}

async function readSyncState(db: LocalDb, productId: string): Promise<ProductSyncState> {
  // An entry that is kept here is grouped as such whatever its sync_status says, so it is not
  // counted as failed or pending too. Grouping by that result leaves at most one group for each
  // status.
  const groups = await db.all<{ status: string; count: number; last_error: string | null }>(
    `SELECT iif(${SQL_KEPT_HERE}, 'kept_here', sync_status) AS status, COUNT(*) AS count, MAX(last_error) AS last_error
     FROM sync_queue WHERE entity_type = 'products' AND entity_id = ? AND (${SQL_OPEN} OR ${SQL_KEPT_HERE})
     GROUP BY 1`,
    [productId],
  );
  const group = (status: string) => groups.find((each) => each.status === status);
  // The order of this list is the order of urgency: with one failed and two pending entries the
  // status is "failed", while pendingCount still says 2. No group at all means "synced".
  return {
    status: (['failed', 'processing', 'pending', 'kept_here'] as const).find(group) ?? 'synced',
    pendingCount: group('pending')?.count ?? 0,
    failedCount: group('failed')?.count ?? 0,
    processingCount: group('processing')?.count ?? 0,
    lastError: group('failed')?.last_error ?? null,
  };
}

/** The open outlet, or null where the Control Centre works for a product of another business. */
export async function ifOfProduct(
  { merchant_id }: Pick<Row<'products'>, 'merchant_id'>,
  openStoreId: string | null,
  db?: LocalDb,
): Promise<string | null> {
  const business = merchant_id && (await resolveMerchantId(openStoreId, db));
  // Only a known mismatch drops the open outlet. If the product names no business, or none can be
  // resolved for the outlet, the outlet is kept.
  return business && business !== merchant_id ? null : openStoreId;
}

/** Null when the device has no such product. */
export const loadProductDetails = (productId: string, atStoreId: string | null, db?: LocalDb) =>
  withLocalDb(async (db) => {
    const stored = await getRow('products', productId, db);
    if (!stored) return null;
    const openStoreId = await ifOfProduct(stored, atStoreId, db);
    const homeId = stored.store_id ?? openStoreId ?? '';
    // Read before storeId is settled, because having a listing here is what decides whose stock,
    // prices and cap are shown.
    const listing = await db.first<{ is_active: number }>(
      'SELECT is_active FROM store_products WHERE store_id = ? AND product_id = ?',
      [openStoreId ?? homeId, productId],
    );
    // A product made at another outlet shows this outlet's stock, as its row in the list does.
    const storeId = (listing && openStoreId) || homeId;
    // The row was found above, hence the cast. label_here is the shelf label that applies at this
    // outlet, and it replaces the product's stored shelf_label_id just below, so that id and name
    // belong together.
    const { label_here, ...row } = (await db.first<DetailedProduct & { label_here: string | null }>(
      `SELECT p.*, pc.id AS label_here, pc.name AS shelf_label_name, ${CANONICAL_FLOOR_STOCK_EXPR} AS current_stock
       FROM products p ${shelfJoinSql(shelfLabelSql(chosenLabelSql('?2')))} ${floorStockJoinsSql('?2')}
       WHERE p.id = ?1`,
      [productId, storeId],
    )) as DetailedProduct & { label_here: string | null };
    const product = { ...row, shelf_label_id: label_here };
    // Asked of the open outlet, even where storeId has fallen back to the product's home: a
    // product that the open outlet does not list must not look active there.
    const byListing = await isCatalogListingMode(db, openStoreId ?? homeId);
    // What another business lists may not have come to this device yet.
    const isListed = listing ? listing.is_active === 1 : openStoreId === null;
    const units = await readUnits(db, product, storeId);
    // In listing mode the product is active only if it is listed and not switched off itself;
    // otherwise its own flag decides alone. The cap is that of the outlet shown, while the time
    // zone comes from the product's home outlet.
    return {
      product,
      storeId,
      currency: knownCurrency((await getRow('stores', storeId, db))?.currency_code),
      merchantId: product.merchant_id ?? (await resolveMerchantId(storeId, db)),
      /** What this outlet charges in place of the product's price. Null where that holds. */
      outletPriceCents: units.find(({ uom_id }) => uom_id === product.base_uom_id)?.outlet_price_cents ?? null,
      isActive: byListing ? isListed && product.is_active !== 0 : product.is_active === 1,
      discountCap: await readDiscountCap(storeId, db),
      /** In which the days of its discount begin and end. */
      timeZone: (await getRow('store_settings', homeId, db))?.timezone ?? null,
      units,
      photos: await getProductImages(productId, db),
      shelfLabels: await categoryService.getOffered(openStoreId ?? homeId, label_here, db),
      hasStockHistory: await readHasStockHistory(db, productId, storeId),
      syncState: await readSyncState(db, productId),
    };
  }, db);
