/*
 * Gathers a store's places, documents, products and balances into one `BayloftSnapshot`. Both
 * loaders begin with `loadPlacesAndDocuments` and fill in the figures through `withStock`.
 * `loadSnapshot` reads the whole list and adds the stock records, while `loadFirstLook` takes a
 * short list and does not ask the cloud for places. The optional `db` is passed down through every
 * read, so a caller can have them all use one connection.
 */
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { firstNumber } from '#lib/values.ts';
import { resolveMerchantId } from '#services/auth/selected-store.ts';
import { loadStockRecords, projectDocuments } from './documents.ts';
import type { BayloftLiveContext } from './live-types.ts';
import { type BayloftBalances, type BayloftPlace, type BayloftSnapshot, emptyPlaceQty } from './model.ts';
import { loadPlaces } from './places.ts';
import { type ListedProduct, loadFirstProducts, loadProducts } from './products.ts';

/**
 * Carries who and where, with nothing loaded. `loadPlacesAndDocuments` spreads it, so a part that
 * is not loaded stays an empty list.
 */
export const emptySnapshot = (context: Omit<BayloftLiveContext, 'can'>): BayloftSnapshot => ({
  storeId: context.storeId,
  merchantId: context.merchantId,
  actorUserId: context.actorUserId,
  actorName: context.actorName,
  floor: null,
  locations: [],
  products: [],
  balances: {},
  documents: [],
  stockRecords: [],
});

/**
 * With a floor quantity of 7 and a balance of 3, the floor shows 7 and any other place 3. Where no
 * number is found the grid shows 0, never a gap.
 */
export const resolvePlaceGridQty = (locationType: string, floorQty: unknown, balanceQty: unknown): number =>
  firstNumber(locationType === 'floor' ? floorQty : balanceQty) ?? 0;

/** By place, then by product. */
async function loadPlaceBalances(places: readonly BayloftPlace[], productIds?: readonly string[], db?: LocalDb) {
  // Several balance rows of a product at one place are added up. A product without rows is absent
  // from the result, and `withStock` turns that into 0.
  const sql = `
    SELECT product_id, SUM(quantity_base) AS quantity FROM inventory_balances
    WHERE location_id = ? ${productIds ? `AND product_id IN ${SQL_LIST}` : ''} GROUP BY product_id`;
  // Bound only when the query has its `IN` part, so the values match the placeholders.
  const ids = productIds ? [listOf(productIds)] : [];
  const stored = new Map<string, Map<string, number>>();
  for (const { id } of places) {
    const rows = await withLocalDb((db) => db.all<{ product_id: string; quantity: number }>(sql, [id, ...ids]), db);
    stored.set(id, new Map(rows.map(({ product_id, quantity }) => [product_id, quantity])));
  }
  return stored;
}

/** `productIds` are those of `listed`, where they are few: a warehouse is then not read whole. */
async function withStock(
  base: BayloftSnapshot,
  listed: readonly ListedProduct[],
  productIds?: readonly string[],
  db?: LocalDb,
): Promise<BayloftSnapshot> {
  const { locations } = base;
  // The floor is left out of the balance query because its quantity comes with each listed
  // product.
  const others = locations.filter(({ locationType }) => locationType !== 'floor');
  const stored = await loadPlaceBalances(others, productIds, db);
  const balances: BayloftBalances = {};
  // Every listed product gets a figure for every place, so the grid has no holes. Stored balances
  // of products that are not listed are ignored.
  for (const { product, floorQty } of listed) {
    const row = emptyPlaceQty();
    for (const { id, locationType } of locations) {
      row[id] = resolvePlaceGridQty(locationType, floorQty, stored.get(id)?.get(product.id));
    }
    balances[product.id] = row;
  }
  return { ...base, products: listed.map(({ product }) => product), balances };
}

async function loadPlacesAndDocuments(asked: BayloftLiveContext, options?: { askCloud: boolean }, db?: LocalDb) {
  const merchantId = asked.merchantId ?? (await resolveMerchantId(asked.storeId, db));
  // The places and the documents both need the resolved merchant, so it replaces the one asked
  // with, which may be missing.
  const context = { ...asked, merchantId };
  const locations = await loadPlaces(context, options, db);
  const floor = locations.find(({ locationType }) => locationType === 'floor') ?? null;
  return { ...emptySnapshot(context), floor, locations, documents: await projectDocuments(context, locations, db) };
}

export async function loadSnapshot(context: BayloftLiveContext, db?: LocalDb): Promise<BayloftSnapshot> {
  // The cloud is asked first, so that the figures are not old by the time a slow answer comes.
  const base = await loadPlacesAndDocuments(context, undefined, db);
  // The products are awaited before `withStock` starts, so the balances are read after them and
  // not at the same time.
  const grid = await withStock(base, await loadProducts(context.storeId, undefined, db), undefined, db);
  // Comes last, as the stock records are loaded from the finished grid.
  return { ...grid, stockRecords: await loadStockRecords(grid, db) };
}

/** Enough to draw the top of the stock list and the history, from the device alone. Nothing may be saved on it. */
export async function loadFirstLook(context: BayloftLiveContext, db?: LocalDb): Promise<BayloftSnapshot> {
  const base = await loadPlacesAndDocuments(context, { askCloud: false }, db);
  // Products named in the documents are asked for too, so that the history can show them. An id
  // may occur more than once here.
  const moved = base.documents.flatMap(({ lines }) => lines.map(({ productId }) => productId));
  const listed = await loadFirstProducts(context.storeId, moved, db);
  // Passing the ids keeps each balance query to the listed products. `stockRecords` stays empty,
  // and the opening check in `writeOpeningLines` reads it.
  return withStock(
    base,
    listed,
    listed.map(({ product }) => product.id),
    db,
  );
}
