// The catalogs of a business, as its back office reads them.

import { chosenLabelSql, shelfLabelSql } from '#lib/trade/goods/shelf-labels.ts';
import { fixedOfferOf } from '#lib/trade/money/product-prices.ts';
import { clamp, firstNumber, firstText, isFlagOn } from '#lib/values.ts';
import { outletParams } from '../core/audiences.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Stored } from '../core/database.ts';
import { omit, pick, textList } from '../core/input.ts';
import { found } from '../core/refusal.ts';
import type { Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { costsFor } from '../members/costs.ts';
import { inBusiness, type WorkCall } from '../members/entries.ts';
import { businessCatalogCalls } from './calls.ts';
import { listingRecord, outletNames, outletUnits, sellableUnits } from './listing-records.ts';
import { listingModeOf, SELLABLE_SQL } from './listings.ts';
import type { Product } from './products.ts';
import { labelAt } from './shelf-labels.ts';

type Store = Row<'stores'>;

/**
 * A limit is held between 1 and 500: without one a page has 50 rows, 0 becomes 1, and 9999 becomes
 * 500.
 */
const PAGE_SIZE = 50;
const MAX_PAGE_SIZE = 500;

/** A filter that is null lets every product through. */
const MATCHING_SQL = `t.merchant_id = @merchant AND t.deleted_at IS NULL
  AND (@catalog IS NULL OR t.catalog_id = @catalog)
  AND (@ids IS NULL OR t.id IN (SELECT value FROM json_each(@ids)))
  AND (@label IS NULL OR ${shelfLabelSql(chosenLabelSql('@sortedAt', 't'), 't')} = @label)
  AND (@search IS NULL OR instr(lower(concat_ws(' ', t.name, t.sku, t.barcode)), lower(@search)))
  AND (@soldAt IS NULL OR EXISTS (SELECT 1 FROM store_products WHERE product_id = t.id AND store_id = @soldAt AND is_active))
  AND (@notSold IS NULL OR NOT EXISTS (SELECT 1 FROM store_products WHERE product_id = t.id AND is_active))
  AND (@unpriced IS NULL OR t.price_cents = 0)`;

/** With as many products as the label's own outlet keeps under it, and the outlets that were sent goods under it. */
const LABELS_SQL = `
  WITH sorted AS (SELECT s.id AS store_id, ${shelfLabelSql('l.shelf_label_id')} AS label
    FROM stores s JOIN products p ON p.catalog_id = s.catalog_id AND p.deleted_at IS NULL
    LEFT JOIN store_products l ON l.store_id = s.id AND l.product_id = p.id WHERE s.merchant_id = ?1),
  listed AS (SELECT l.store_id, l.shelf_label_id AS here, p.shelf_label_id AS came
    FROM store_products l JOIN products p ON p.id = l.product_id AND p.deleted_at IS NULL
    WHERE l.is_active AND p.merchant_id = ?1),
  sent AS (SELECT store_id, here AS label FROM listed UNION SELECT store_id, came FROM listed)
  SELECT t.id, t.name, t.store_id, count(label) AS product_count,
    (SELECT json_group_array(store_id) FROM sent WHERE label = t.id) AS outlet_ids
  FROM product_categories t LEFT JOIN sorted ON label = t.id AND sorted.store_id = t.store_id
  WHERE t.deleted_at IS NULL AND t.store_id IN (SELECT id FROM stores WHERE merchant_id = ?1)
  GROUP BY t.id ORDER BY t.sort_order, t.name`;

/**
 * The business is taken from the actor's outlet, and deleted outlets are left out. Lookups that
 * start here cannot reach the outlets of another business.
 */
const outletsOf = ({ cloud, actor }: WorkCall): Store[] =>
  cloud.db.where('stores', { merchant_id: actor.store.merchant_id, deleted_at: null });

/**
 * Searches only the outlets of the business, so an id from elsewhere is refused in the same way as
 * one that does not exist.
 */
const outletOf = (call: WorkCall, id: string | undefined): Store =>
  found(
    outletsOf(call).find((store) => store.id === id),
    'Outlet',
  );

/**
 * The id alone is not enough: the catalog must also belong to the actor's business.
 */
const catalogOf = (call: WorkCall): Row<'catalogs'> =>
  found(
    call.cloud.db.find('catalogs', { id: call.params.catalogId, merchant_id: call.actor.store.merchant_id }),
    'Catalog',
  );

/** One page of `SELECT columns FROM from`, over the products that the query asks for. */
function page<T>(call: WorkCall, catalog: string | null, columns = 't.*', from = 'products t', order = 't.id') {
  const { cloud, query, params: path } = call;
  // The same filter under two names; shelf_label_id goes before category_id.
  const label = firstText(query.shelf_label_id, query.category_id);
  // The names here are those in MATCHING_SQL. Flags become 1 or null and not 0, because the query
  // tests for null and a 0 would switch the filter on. sortedAt says whose sorting the label
  // filter follows: the outlet in the path, or else the outlet that the label belongs to. Product
  // ids such as "a,b" become a JSON array for json_each.
  const params: Record<string, Stored> = {
    merchant: call.actor.store.merchant_id,
    catalog,
    search: firstText(query.search),
    ids: query.product_ids ? JSON.stringify(query.product_ids.split(',')) : null,
    label,
    sortedAt: path.outletId ?? cloud.db.get('product_categories', label)?.store_id ?? null,
    soldAt: firstText(query.sold_at_store_id),
    notSold: isFlagOn(query.not_sold) ? 1 : null,
    unpriced: isFlagOn(query.placeholder_price) ? 1 : null,
    limit: clamp(firstNumber(query.limit) ?? PAGE_SIZE, 1, MAX_PAGE_SIZE),
    offset: firstNumber(query.offset) ?? 0,
  };
  // Shared by both queries, so the total counts the same rows that the pages run through. If
  // `from` joins other tables, it counts joined rows and not products.
  const matching = `FROM ${from} WHERE ${MATCHING_SQL}`;
  // Names may repeat, so the order has to end in something unique; otherwise a row could show up
  // on two pages or on none. The casts cut a fraction such as 10.5 down to 10, which SQLite would
  // refuse as a limit.
  const window = `ORDER BY t.name, ${order} LIMIT CAST(@limit AS INTEGER) OFFSET CAST(@offset AS INTEGER)`;
  return {
    rows: cloud.db.all<T>(`SELECT ${columns} ${matching} ${window}`, params),
    total: cloud.db.number(`SELECT count(*) ${matching}`, params),
  };
}

/**
 * A null catalog means the products of all catalogs of the business.
 */
function catalogProducts(call: WorkCall, catalogId: string | null) {
  const { cloud } = call;
  const outlets = outletsOf(call);
  const { rows, total } = page<Product>(call, catalogId);
  // Stock is summed over all inventory rows of the product, whichever outlet holds them. Listings
  // cover only the outlets that use the product's own catalog.
  const products = rows.map((product) => ({
    ...pick(product, ['id', 'name', 'sku', 'barcode', 'catalog_id', 'shelf_label_id', 'base_uom_id']),
    base_price_cents: product.price_cents,
    offer_price_cents: fixedOfferOf(product, cloud.now()),
    is_active: product.is_active !== 0,
    sellable_unit_count: sellableUnits(cloud, product.id).length,
    stock_quantity: cloud.db.number('SELECT sum(quantity) FROM inventory WHERE product_id = ?', product.id),
    uom_name: cloud.db.get('global_units', product.base_uom_id)?.name ?? null,
    listings: outlets
      .filter(({ catalog_id }) => catalog_id === product.catalog_id)
      .map((store) => listingRecord(cloud, product, store)),
  }));
  return { products, total };
}

export function catalogRecord(cloud: Cloud, catalog: Row<'catalogs'>) {
  const { db } = cloud;
  const productCount = db.number(
    'SELECT count(*) FROM products WHERE catalog_id = ? AND deleted_at IS NULL',
    catalog.id,
  );
  // Each outlet gets its own count of what SELLABLE_SQL lets through there, which may differ from
  // the count of products in the catalog.
  const assigned_stores = db.where('stores', { catalog_id: catalog.id, deleted_at: null }).map((store) => ({
    ...pick(store, ['id', 'name']),
    listed_count: db.number(`SELECT count(*) FROM products t WHERE ${SELLABLE_SQL}`, outletParams(store)),
    catalog_listing_mode: listingModeOf(cloud, store.id),
  }));
  // The stored fields come first, so the computed ones win where names meet. The product count is
  // given twice, on its own and under counts.
  return {
    ...wire(db, 'catalogs', catalog),
    assigned_stores,
    productCount,
    productCountKnown: true,
    counts: { products: productCount },
  };
}

/**
 * Only prices that an outlet has set itself, leaving out deleted outlets. The key must have the
 * same product:unit form as keyOf in the price grid, or the prices find no row.
 */
const OWN_PRICES_SQL = `SELECT o.product_id || ':' || o.uom_id AS key, o.store_id, s.name AS store_name, o.sell_price_cents
  FROM store_product_sell_options o JOIN stores s ON s.id = o.store_id AND s.deleted_at IS NULL
  WHERE o.product_id IN (SELECT value FROM json_each(?)) AND o.sell_price_cents IS NOT NULL ORDER BY s.name`;

/**
 * Only tiers that hold for the whole business, bound to neither an outlet nor a price book. The
 * lowest quantity comes first, and grouping keeps that order.
 */
const VOLUME_PRICES_SQL = `SELECT product_id || ':' || uom_id AS key, min_quantity, unit_price_cents
  FROM product_price_tiers WHERE product_id IN (SELECT value FROM json_each(?))
    AND store_id IS NULL AND price_book_id IS NULL AND deleted_at IS NULL ORDER BY min_quantity`;

/**
 * Each route here asks for products:read. The handlers take the business from the actor's outlet,
 * not from merchantId in the path.
 */
export const businessCatalogRoutes = described(businessCatalogCalls, {
  'GET /merchants/:merchantId/catalog': inBusiness('products:read', (call) => ({
    ...catalogProducts(call, firstText(call.query.catalog_id)),
    stores: outletsOf(call).map(({ id, name, target }) => ({ id, name, target: textList(target) })),
  })),

  'GET /merchants/:merchantId/catalogs': inBusiness('products:read', (call) =>
    call.cloud.db
      .where('catalogs', { merchant_id: call.actor.store.merchant_id })
      .map((catalog) => catalogRecord(call.cloud, catalog)),
  ),

  'GET /merchants/:merchantId/catalogs/:catalogId': inBusiness('products:read', (call) =>
    catalogRecord(call.cloud, catalogOf(call)),
  ),

  'GET /merchants/:merchantId/catalogs/:catalogId/products': inBusiness('products:read', (call) =>
    catalogProducts(call, catalogOf(call).id),
  ),

  'GET /merchants/:merchantId/catalogs/:catalogId/detail/products': inBusiness('products:read', (call) =>
    catalogProducts(call, catalogOf(call).id),
  ),

  'GET /merchants/:merchantId/products/:productId/sell-options': inBusiness('products:read', (call) => {
    const { cloud, params } = call;
    const product = found(
      cloud.db.find('products', { id: params.productId, merchant_id: call.actor.store.merchant_id }),
      'Product',
    );
    // Only outlets that use the product's catalog are asked for its units.
    const outlets = outletsOf(call).filter(({ catalog_id }) => catalog_id === product.catalog_id);
    return {
      stores: outlets.map((store) => ({ ...outletNames(store), units: outletUnits(cloud, product.id, store.id) })),
    };
  }),

  'GET /merchants/:merchantId/shelf-labels': inBusiness('products:read', (call) => ({
    shelf_labels: call.cloud.db
      .all<{ outlet_ids: string }>(LABELS_SQL, call.actor.store.merchant_id)
      .map((label) => ({ ...label, outlet_ids: JSON.parse(label.outlet_ids) })),
  })),

  'GET /merchants/:merchantId/outlets/:outletId/catalog-listings': inBusiness('products:read', (call) => {
    const store = outletOf(call, call.params.outletId);
    // An outlet without a catalog must not pass null on, since null would let through the products
    // of every catalog of the business.
    const { rows, total } = page<Product>(call, store.catalog_id ?? '');
    const products = rows.map((product) => {
      const { is_listed, price_cents } = listingRecord(call.cloud, product, store);
      const shelf_label_id = labelAt(call.cloud, store.id, product);
      const master = wire(call.cloud.db, 'products', product, store.id);
      // The outlet's own label is put over the one in the master record. Its price gets a separate
      // name, so that it does not replace the price of the master record.
      return { ...master, shelf_label_id, is_listed, listing_price_cents: price_cents };
    });
    return costsFor(call.actor, { products, total });
  }),

  'GET /merchants/:merchantId/price-grid': inBusiness('products:read', (call) => {
    // A row is one unit of one product, so a product with three units takes three places of the
    // limit and adds three to the total. A unit without its own price gets the base price times
    // its factor: 250 cents and a factor of 12 make 3000. A missing buying cost is filled in from
    // the product only for the base unit, and stays null for others.
    const { rows, total } = page<{ product_id: string; uom_id: string; is_default_sell: number }>(
      call,
      call.query.store_id ? (outletOf(call, call.query.store_id).catalog_id ?? '') : null,
      `t.id AS product_id, t.name AS product_name, t.sku, t.barcode, s.uom_id, coalesce(s.display_name, u.name) AS unit_label,
       s.is_default_sell, coalesce(s.sell_price_cents, round(t.price_cents * s.conversion_factor)) AS sell_price_cents,
       coalesce(s.buy_cost_cents, iif(s.uom_id = t.base_uom_id, t.cost_cents, NULL)) AS buy_cost_cents`,
      `products t JOIN product_uom_stacks s ON s.product_id = t.id AND s.deleted_at IS NULL
       LEFT JOIN global_units u ON u.id = s.uom_id`,
      't.id, s.display_order, s.id',
    );
    const { db } = call.cloud;
    // Joins the unit rows with the prices and offers below. It has to build the same text as the
    // key columns in OWN_PRICES_SQL and VOLUME_PRICES_SQL.
    const keyOf = (unit: { product_id: string; uom_id: string | null }) => `${unit.product_id}:${unit.uom_id}`;
    // A product appears once per unit on the page, so its id is made unique first. The list goes
    // in as one JSON parameter, whatever its length.
    const ids = JSON.stringify([...new Set(rows.map((row) => row.product_id))]);
    const ownPrices = Object.groupBy(db.all<{ key: string }>(OWN_PRICES_SQL, ids), ({ key }) => key);
    const volumePrices = Object.groupBy(db.all<{ key: string }>(VOLUME_PRICES_SQL, ids), ({ key }) => key);
    // Whole products are read again because the page holds only chosen columns, while fixedOfferOf
    // takes a full product.
    const products = db.all<Row<'products'>>(
      'SELECT * FROM products WHERE id IN (SELECT value FROM json_each(?))',
      ids,
    );
    // An offer is filed under the base unit only, so rows for other units find nothing and show
    // null.
    const offers = new Map(
      products.map((product) => [
        keyOf({ product_id: product.id, uom_id: product.base_uom_id }),
        fixedOfferOf(product, call.cloud.now()),
      ]),
    );
    // Units without own or volume prices have no group, hence the empty lists. The key served only
    // for matching and is taken out of the answer.
    return costsFor(call.actor, {
      rows: rows.map((row) => ({
        ...row,
        is_default_sell: row.is_default_sell === 1,
        outlet_prices: (ownPrices[keyOf(row)] ?? []).map((price) => omit(price, ['key'])),
        offer_price_cents: offers.get(keyOf(row)) ?? null,
        volume_prices: (volumePrices[keyOf(row)] ?? []).map((price) => omit(price, ['key'])),
      })),
      total,
    });
  }),
});
