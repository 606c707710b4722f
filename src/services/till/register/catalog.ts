// The register's goods, kept in memory: read whole once, and after that only the products that were written.
import { create } from 'zustand';
import { withLocalDb } from '#db/connection.ts';
import { attempt } from '#lib/attempt.ts';
import { chunk } from '#lib/values.ts';
import { isCatalogListingMode } from '#services/catalog/listing-mode.ts';
import { listLocalSellableProducts } from '#services/catalog/product-list.ts';
import { productService } from '#services/catalog/product-service.ts';
import { enrichLocalSellOptions } from '#services/catalog/sell-options.ts';
import { takeTouchedProductIds } from '#services/catalog/touched-products.ts';
import { listLocalBagStock, overlayCatalogWithFieldStock } from '#services/field/van-stock.ts';
import { findFloorLocationId, readStockAuthority } from '#services/inventory/floor-stock.ts';
import { useCartStore } from '#stores/cart-store.ts';
import { partnerPricingSettled } from '../cart/partner-sync.ts';
import { applyCatalogPrices } from '../cart/prices.ts';
import { applyLiveStock } from '../cart/quantities.ts';
import type { RegisterProduct } from './product.ts';
import { searchTextOf } from './search.ts';

export const REGISTER_CATALOG_TABLES = [
  'products',
  'inventory',
  'inventory_balances',
  'inventory_locations',
  'global_units',
  'product_categories',
  'product_uom_stacks',
  'product_price_tiers',
  'store_products',
  'store_product_sell_options',
  'store_settings',
];

/** More than a screen shows. */
const FIRST_SCREEN = 60;
/** Units are read in steps of so many products, so that a sale never waits long for the database. */
const STEP = 1000;

export interface CatalogScope {
  storeId: string;
  /** Set while the register sells from this user's van. */
  vanUserId: string | null;
}

export const catalogScopeKey = ({ storeId, vanUserId }: CatalogScope): string => `${storeId}|${vanUserId ?? ''}`;

interface RegisterCatalog {
  scopeKey: string | null;
  products: readonly RegisterProduct[];
  /** What the rows were read under, once all are in with their units. */
  rules: string | null;
}

export const useRegisterCatalog = create<RegisterCatalog>(() => ({ scopeKey: null, products: [], rules: null }));

/** Settings that change every product's row without writing any. */
const readRules = (storeId: string): Promise<string> =>
  withLocalDb(async (db) => {
    const reads = [isCatalogListingMode, readStockAuthority, findFloorLocationId].map((read) => read(db, storeId));
    return (await Promise.all(reads)).join();
  });

async function inScope(products: RegisterProduct[], { storeId, vanUserId }: CatalogScope): Promise<RegisterProduct[]> {
  if (vanUserId === null) return products;
  const van = await attempt('[POSScreen] Van Inventory scope failed', () => listLocalBagStock(storeId, vanUserId));
  return overlayCatalogWithFieldStock(products, van ?? []);
}

async function withUnits(products: RegisterProduct[], storeId: string): Promise<RegisterProduct[]> {
  const enriched = await enrichLocalSellOptions(storeId, products);
  // Now, so that the first letter typed finds them ready.
  enriched.forEach(searchTextOf);
  return enriched;
}

/** `show` is given what is there early, for a screen that has nothing yet. */
async function readAll(scope: CatalogScope, show?: (products: RegisterProduct[]) => void): Promise<RegisterProduct[]> {
  const listed = await inScope(await productService.getProducts(scope.storeId), scope);
  const products = await withUnits(listed.slice(0, FIRST_SCREEN), scope.storeId);
  const rest = listed.slice(FIRST_SCREEN);
  show?.(products.concat(rest));
  for (const step of chunk(rest, STEP)) products.push(...(await withUnits(step, scope.storeId)));
  return products;
}

const byName = (a: RegisterProduct, b: RegisterProduct) => Number(a.name > b.name) - Number(a.name < b.name);

async function readTouched(scope: CatalogScope, known: readonly RegisterProduct[], ids: string[]) {
  if (ids.length === 0) return known;
  const listed = await inScope(await listLocalSellableProducts(scope.storeId, ids), scope);
  const fresh = new Map((await withUnits(listed, scope.storeId)).map((product) => [product.id, product]));
  const touched = new Set(ids);
  // Each stays in its place, so that two of one name don't change places under the cashier's finger.
  const products = known.flatMap((product) => {
    if (!touched.has(product.id)) return product;
    const replacement = fresh.get(product.id);
    fresh.delete(product.id);
    return replacement ?? [];
  });
  return products.concat([...fresh.values()]).sort(byName);
}

async function bringCartUpToDate(products: readonly RegisterProduct[], storeId: string): Promise<void> {
  await partnerPricingSettled();
  const cart = useCartStore.getState();
  // What is being paid for must not change under the payment.
  if (cart.paymentProcessing || cart.storeId !== storeId || cart.items.length === 0) return;
  applyCatalogPrices(products);
  const inCart = new Set(cart.items.map((line) => line.product_id));
  const stocked = products.filter(({ id, stock_quantity }) => inCart.has(id) && stock_quantity !== null);
  applyLiveStock(new Map(stocked.map((product) => [product.id, product.stock_quantity ?? 0])));
}

let wantedScopeKey: string | null = null;

async function refresh(scope: CatalogScope): Promise<void> {
  const scopeKey = catalogScopeKey(scope);
  const isWanted = () => scopeKey === wantedScopeKey;
  const show = (products: readonly RegisterProduct[], rules: string | null = null) =>
    isWanted() && useRegisterCatalog.setState({ scopeKey, products, rules });
  if (!isWanted()) return;

  const known = useRegisterCatalog.getState();
  const isShown = known.scopeKey === scopeKey;
  // The notes can be taken once only: should the reading fail, the next one must be whole.
  useRegisterCatalog.setState({ rules: null });
  const touched = await takeTouchedProductIds();
  const rules = await readRules(scope.storeId);
  const isSmallChange = isShown && known.rules === rules && touched !== null && touched.length <= STEP;
  const products =
    isSmallChange && scope.vanUserId === null
      ? await readTouched(scope, known.products, touched)
      : await readAll(scope, isShown ? undefined : show);
  show(products, rules);
  if (isWanted()) await bringCartUpToDate(products, scope.storeId);
}

let running: Promise<unknown> = Promise.resolve();
let waiting: { scopeKey: string; done: Promise<void> } | null = null;

/** Loads run one after the other, so a later one always wins; those that wait together become one. */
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
