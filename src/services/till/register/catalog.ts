// The register's goods, kept in memory: read whole once, and after that only the products that were written.

import { create } from 'zustand';
import { createFollower } from '#db/following.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { findByCode } from '#lib/barcode.ts';
import { chunk, isEqual } from '#lib/values.ts';
import { isCatalogListingMode } from '#services/catalog/listing-mode.ts';
import { readDiscountCap } from '#services/catalog/products/discount-cap.ts';
import { enrichLocalSellOptions } from '#services/catalog/sell-options.ts';
import { isNotedByProduct, takeTouchedProductIds } from '#services/catalog/touched-products.ts';
import { isServerUnreachableError } from '#services/cloud/api-failures.ts';
import { findFloorLocationId, readStockAuthority } from '#services/inventory/floor-stock.ts';
import { listLocalBagStock, overlayCatalogWithFieldStock } from '#services/inventory/van-stock.ts';
import { useCartStore } from '#state/cart-store.ts';
import { partnerPricingSettled } from '../cart/partner-sync.ts';
import { applyCatalogPrices } from '../cart/prices.ts';
import { applyLiveStock } from '../cart/quantities.ts';
import { isPaymentUnderWay } from '../cart/standing.ts';
import { isTillPaymentOpen } from '../session/pause.ts';
import { answerCodesFrom } from './goods-codes.ts';
import { productIdsByName, productIdsWithCode, type RegisterProduct, readRegisterProducts } from './product.ts';
import { prepareSearch, searchTextOf } from './search.ts';

/** More than a screen shows. */
const FIRST_SCREEN = 60;
/** Products are read so many at a time, so that a sale never waits long for the database. */
const STEP = 500;

export interface CatalogScope {
  storeId: string;
  /** Set while the register sells from this user's van. */
  vanUserId: string | null;
}

export const catalogScopeKey = ({ storeId, vanUserId }: CatalogScope): string => `${storeId}|${vanUserId ?? ''}`;

interface RegisterCatalog {
  scopeKey: string | null;
  products: readonly RegisterProduct[];
  /** From 0 to 1 while the goods are still coming in; then null. */
  progress: number | null;
}

export const useRegisterCatalog = create<RegisterCatalog>(() => ({ scopeKey: null, products: [], progress: null }));

answerCodesFrom(() => useRegisterCatalog.getState().products);

const goods = createFollower();
const rules = createFollower();

/** Calls `listener` after each write to what the register's goods are made of. */
export function watchRegisterCatalog(listener: () => void): () => void {
  const stops = [goods, rules].map(({ changed }) => changed.subscribe(listener));
  return () => {
    for (const stop of stops) stop();
  };
}

const findCatalog = async (db: LocalDb, storeId: string) =>
  (await db.first<{ catalog_id: string | null }>('SELECT catalog_id FROM stores WHERE id = ?', [storeId]))?.catalog_id;

/** Settings that change every product's row without writing any. */
const readRules = (storeId: string): Promise<string> =>
  rules.read(async (db) => {
    const settings = [isCatalogListingMode, readStockAuthority, findFloorLocationId, findCatalog];
    const reads = settings.map((read) => read(db, storeId));
    return (await Promise.all([...reads, readDiscountCap(storeId, db)])).join();
  });

/** How often something was written that tells neither a product nor a setting. All goods are then read again. */
let unnoted = 0;
goods.changed.subscribe(({ tables }) => {
  if (tables.some((table) => !isNotedByProduct(table) && !rules.follows(table))) unnoted += 1;
});

const readProducts = (storeId: string, ids: readonly string[]) =>
  goods.read((db) => readRegisterProducts(storeId, ids, db));
const readIdsByName = (limit?: number) => goods.read((db) => productIdsByName(limit, db));

/** A van that can't be read is an empty van. */
const readVan = async (storeId: string, userId: string) =>
  (await attempt('[POSScreen] Van Inventory scope failed', () =>
    goods.read((db) => listLocalBagStock(storeId, userId, db)),
  )) ?? [];

async function readFromVan(storeId: string, userId: string): Promise<RegisterProduct[]> {
  const van = await readVan(storeId, userId);
  return overlayCatalogWithFieldStock(
    await readProducts(
      storeId,
      van.map((line) => line.product_id),
    ),
    van,
  );
}

type Show = (products: readonly RegisterProduct[], progress: number | null) => void;

/** The device holds none, as in a shop that opened today: out of the cloud's reach, that is the answer. */
async function readFromCloud(storeId: string): Promise<RegisterProduct[]> {
  const { productService } = await import('#services/catalog/product-service.ts');
  const listed = await productService.getProducts(storeId).catch((error) => {
    if (isServerUnreachableError(error)) return [];
    throw error;
  });
  return goods.read((db) => enrichLocalSellOptions(storeId, listed, db));
}

async function readAll(storeId: string, shown: readonly RegisterProduct[], showSoFar?: Show) {
  const shownById = new Map(shown.map((product) => [product.id, product]));
  let products: RegisterProduct[] = [];
  async function read(ids: string[], progress: number): Promise<void> {
    const next = (await readProducts(storeId, ids)).map((product) => {
      const before = shownById.get(product.id);
      return before && isEqual(before, product) ? before : product;
    });
    // Build the search keys now, so that the first keystroke is fast.
    next.forEach(searchTextOf);
    products = products.concat(next);
    if (products.length > shown.length && progress < 1) showSoFar?.(products, progress);
  }

  const firstIds = await readIdsByName(FIRST_SCREEN);
  await read(firstIds, firstIds.length < FIRST_SCREEN ? 1 : 0);
  const known = new Set(firstIds);
  const otherIds = (await readIdsByName()).filter((id) => !known.has(id));
  const steps = chunk(otherIds, STEP);
  for (const [done, ids] of steps.entries()) await read(ids, (done + 1) / steps.length);
  return products.length > 0 ? products : readFromCloud(storeId);
}

const byName = (a: RegisterProduct, b: RegisterProduct) => Number(a.name > b.name) - Number(a.name < b.name);

async function readTouched(storeId: string, known: readonly RegisterProduct[], ids: string[]) {
  if (ids.length === 0) return known;
  const fresh = new Map((await readProducts(storeId, ids)).map((product) => [product.id, product]));
  const touched = new Set(ids);
  // Keep the existing order, or two products with the same name could swap places during a tap.
  const products: RegisterProduct[] = [];
  let isChanged = false;
  let isRenamed = false;
  for (const product of known) {
    if (!touched.has(product.id)) {
      products.push(product);
      continue;
    }
    const replacement = fresh.get(product.id);
    isChanged ||= !isEqual(product, replacement);
    if (!replacement) continue;
    fresh.delete(product.id);
    products.push(replacement);
    isRenamed ||= replacement.name !== product.name;
  }
  // The cloud mostly confirms the stock that the till has counted, and then nothing is drawn anew.
  if (!isChanged && fresh.size === 0) return known;
  // A sale changes only stock, so skip the sort and keep the register fast.
  return isRenamed || fresh.size > 0 ? products.concat([...fresh.values()]).sort(byName) : products;
}

async function bringCartUpToDate(products: readonly RegisterProduct[], storeId: string): Promise<void> {
  await partnerPricingSettled();
  const cart = useCartStore.getState();
  // The customer is handing over what they were told. The cart catches up when the payment is closed.
  if (isTillPaymentOpen() || isPaymentUnderWay() || cart.storeId !== storeId || cart.items.length === 0) return;
  applyCatalogPrices(products);
  const inCart = new Set(cart.items.map((line) => line.product_id));
  const stocked = products.filter(({ id, stock_quantity }) => inCart.has(id) && stock_quantity !== null);
  applyLiveStock(new Map(stocked.map((product) => [product.id, product.stock_quantity ?? 0])));
}

let wantedScopeKey: string | null = null;

/** The outlet and settings under which the products in memory were read; null forces a full reload. */
let readUnder: string | null = null;

async function readFromFloor(storeId: string, showSoFar?: Show): Promise<readonly RegisterProduct[]> {
  const before = readUnder;
  // The list of changed products is consumed here, so if this read fails the next must be a full one.
  readUnder = null;
  // Somebody waits for these. They are read again below, since a change in between would be missed.
  const first = showSoFar ? await readProducts(storeId, await readIdsByName(FIRST_SCREEN)) : [];
  if (first.length > 0) showSoFar?.(first, 0);
  const touched = await takeTouchedProductIds();
  const under = `${storeId},${unnoted},${await readRules(storeId)}`;
  const isSmallChange = !showSoFar && before === under && touched !== null && touched.length <= STEP;
  const products = isSmallChange
    ? await readTouched(storeId, useRegisterCatalog.getState().products, touched)
    : await readAll(storeId, first, showSoFar);
  readUnder = under;
  return products;
}

async function refresh(scope: CatalogScope): Promise<void> {
  const { storeId, vanUserId } = scope;
  const scopeKey = catalogScopeKey(scope);
  const isWanted = () => scopeKey === wantedScopeKey;
  const show: Show = (products, progress) =>
    isWanted() && useRegisterCatalog.setState({ scopeKey, products, progress });
  if (!isWanted()) return;

  const shown = useRegisterCatalog.getState();
  const isShownWhole = shown.scopeKey === scopeKey && shown.progress === null;
  const products = await (vanUserId
    ? readFromVan(storeId, vanUserId)
    : readFromFloor(storeId, isShownWhole ? undefined : show));
  if (!isWanted()) {
    readUnder = null;
    return;
  }
  prepareSearch(products);
  show(products, null);
  await bringCartUpToDate(products, storeId);
}

let running: Promise<unknown> = Promise.resolve();
/** Offers begin and end by the clock, and a payment may have held changes back: no change of the data tells the cart. */
export async function bringCartToThisMinute(): Promise<void> {
  const { scopeKey, products, progress } = useRegisterCatalog.getState();
  const { storeId } = useCartStore.getState();
  if (progress === null && storeId && scopeKey === wantedScopeKey && scopeKey?.startsWith(`${storeId}|`))
    await bringCartUpToDate(products, storeId);
}

let waiting: { scopeKey: string; done: Promise<void> } | null = null;

/** Loads run in sequence, so the latest always wins; loads that are waiting are merged into one. */
export function loadRegisterCatalog(scope: CatalogScope): Promise<void> {
  const scopeKey = catalogScopeKey(scope);
  wantedScopeKey = scopeKey;
  if (waiting?.scopeKey === scopeKey) return waiting.done;
  const done: Promise<void> = running.then(() => {
    if (waiting?.done === done) waiting = null;
    return refresh(scope);
  });
  waiting = { scopeKey, done };
  running = Promise.allSettled([done]);
  return done;
}

/** The product for a scanned code. While the catalog is still loading, it is read from the database. */
export async function findScannedProduct(scope: CatalogScope, code: string): Promise<RegisterProduct | undefined> {
  const { scopeKey, products, progress } = useRegisterCatalog.getState();
  if (scopeKey === catalogScopeKey(scope) && progress === null) return findByCode(products, code);
  if (scope.vanUserId) return findByCode(await readFromVan(scope.storeId, scope.vanUserId), code);
  return findByCode(await readRegisterProducts(scope.storeId, await productIdsWithCode(code)), code);
}
