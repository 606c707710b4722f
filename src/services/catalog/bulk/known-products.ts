// Which rows of an import are of products that the catalog has already, and what their new price would be.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { attempt } from '#lib/attempt.ts';
import { withoutLeadingZeros } from '#lib/barcode.ts';
import { inOldEncoding } from '#lib/csv-reader.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { type Discount, fixedOfferOf } from '#lib/trade/money/product-prices.ts';
import { readMoney } from '#lib/typed-number.ts';
import { chunk, errorMessage } from '#lib/values.ts';
import { type CatalogProduct, listCatalogProducts } from '#services/cloud/business/catalogs.ts';
import { updateProductStoreSellOptions } from '#services/cloud/business/listings.ts';
import { readProducts } from '#services/cloud/business/page-query.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { PRICE_UPDATE_MAX_PRODUCTS } from '../price-review.ts';
import {
  hidesNewPrice,
  type OffersChoice,
  type PriceUpdatePatch,
  readPriceGrid,
  savePriceUpdate,
  tiersOf,
} from '../price-update.ts';
import { sendWaitingCatalogChanges } from '../send-waiting-changes.ts';
import { loadGlobalUnitCatalog, normalizeUnitKey } from '../units/unit-catalog.ts';
import { idleTiersNote, type TierPrice } from '../units/volume-tiers.ts';
import { type BulkRow, bulkRowSeed, DEFAULT_BULK_UOM } from './bulk-row.ts';
import { cleanBarcode, cleanCell, cleanCode } from './cells.ts';
import type { BulkPublishRowResult } from './publish.ts';
import { codeKey } from './review.ts';

export interface KnownProduct {
  id: string;
  name: string;
  sku: string | null;
  barcode: string | null;
  priceCents: number;
  /** What tills charge in its place while it is on offer. */
  offerCents: number | null;
  baseUnitId: string | null;
  unitKeys: string[];
  /** Of outlets that have a price of their own, if the file's is not the catalog's. */
  outletPrices: OutletPrice[];
  /** Of its base unit, as far as the cloud told them. */
  volumePrices: TierPrice[];
  /** The outlets that charge another price than the catalog's, as far as the whole list tells. */
  pricedAt: string[];
}

interface OutletPrice {
  storeId: string | null;
  storeName: string;
  cents: number;
}

export interface KnownRow {
  /** Null where several products could be meant. */
  product: KnownProduct | null;
  /** The file's price, where it is another one. */
  priceCents: number | null;
  /** The outlet that has the file's price for its own: the list may have come from there, and changes nothing. */
  chargedAt?: string;
}

type Held = Pick<
  CatalogProduct,
  'id' | 'name' | 'sku' | 'barcode' | 'base_price_cents' | 'offer_price_cents' | 'base_uom_id'
> &
  Partial<Pick<CatalogProduct, 'listings'>>;

/** What is charged has the offer in it, which shows nowhere at the catalog's price. */
function pricedAt({ base_price_cents: shared, listings = [] }: Held): string[] {
  const own = listings.filter(({ effective_price_cents: charged }) => charged !== shared);
  return own.length < listings.length ? own.map(({ store_id }) => store_id) : [];
}

async function readHeldHere(catalogId: string): Promise<Held[]> {
  const sql = `SELECT id, name, sku, barcode, price_cents AS base_price_cents, base_uom_id,
      discount_price_cents, discount_percentage, discount_end_date
    FROM products WHERE catalog_id = ? AND deleted_at IS NULL`;
  const products = await withLocalDb((db) => db.all<Omit<Held, 'offer_price_cents'> & Discount>(sql, [catalogId]));
  return products.map((product) => ({ ...product, offer_price_cents: fixedOfferOf(product) }));
}

async function readOutletPricesHere(productIds: readonly string[]) {
  const sql = `SELECT o.product_id, o.store_id AS storeId, s.name AS storeName, o.sell_price_cents AS cents
    FROM store_product_sell_options o JOIN products p ON p.id = o.product_id AND p.base_uom_id = o.uom_id
    JOIN stores s ON s.id = o.store_id
    WHERE o.product_id IN ${SQL_LIST} AND o.sell_price_cents IS NOT NULL ORDER BY s.name`;
  return withLocalDb((db) => db.all<OutletPrice & { product_id: string }>(sql, [listOf(productIds)]));
}

async function readOtherPrices(merchantId: string, products: readonly KnownProduct[]) {
  const unitOf = new Map(products.map(({ id, baseUnitId }) => [id, baseUnitId]));
  const prices: (OutletPrice & { product_id: string })[] = [];
  const volumePrices = new Map<string, TierPrice[]>();
  for (const ids of chunk([...unitOf.keys()], PRICE_UPDATE_MAX_PRODUCTS)) {
    const grid = await attempt('[bulk-products] The cloud did not list the outlets’ prices', () =>
      readPriceGrid(merchantId, new Set(ids)),
    );
    const ofBase = grid?.filter(({ product_id, uom_id }) => unitOf.get(product_id) === uom_id);
    for (const unit of ofBase ?? []) volumePrices.set(unit.product_id, tiersOf(unit));
    const read = ofBase?.flatMap(({ product_id, outlet_prices }) =>
      outlet_prices.map((price) => ({
        product_id,
        storeId: price.store_id,
        storeName: price.store_name,
        cents: price.sell_price_cents,
      })),
    );
    prices.push(...(read ?? (await readOutletPricesHere(ids))));
  }
  return { outletPrices: Map.groupBy(prices, ({ product_id }) => product_id), volumePrices };
}

interface Catalog {
  merchantId: string;
  catalogId: string;
}

/** The catalog's products, and what else is charged for those that the list has at another price than the catalog. */
export async function readKnownProducts(catalog: Catalog, rows: readonly BulkRow[] = []): Promise<KnownProduct[]> {
  const products = await readCatalog(catalog);
  const known = [...findKnownRows(rows, products, catalog.catalogId).values()];
  const differing = known.flatMap(({ product, priceCents }) => (product && priceCents ? product : []));
  const { outletPrices, volumePrices } = await readOtherPrices(catalog.merchantId, differing);
  return products.map((product) => ({
    ...product,
    outletPrices: outletPrices.get(product.id) ?? [],
    volumePrices: volumePrices.get(product.id) ?? [],
  }));
}

/** The whole of it: a device holds only what its own outlets sell. */
async function readCatalog({ merchantId, catalogId }: Catalog): Promise<KnownProduct[]> {
  const [held, units] = await Promise.all([
    attempt('[bulk-products] The cloud did not list the catalog', () =>
      readProducts(Infinity, (page) => listCatalogProducts(merchantId, catalogId, page)),
    ),
    loadGlobalUnitCatalog(),
  ]);
  const products: readonly Held[] = held?.products ?? (await readHeldHere(catalogId));
  return products.map((product) => {
    const { id, name, sku, barcode, base_uom_id: baseUnitId } = product;
    const unit = units.find((unit) => unit.id === baseUnitId);
    return {
      ...{ id, name, sku, barcode, baseUnitId },
      priceCents: product.base_price_cents,
      offerCents: product.offer_price_cents,
      unitKeys: unit ? [unit.name, unit.abbr].map(normalizeUnitKey) : [],
      outletPrices: [],
      volumePrices: [],
      pricedAt: pricedAt(product),
    };
  });
}

/** As a file would have it. */
const FILE_KEYS = {
  barcode: (code: string | null) => codeKey(cleanBarcode(code ?? '')),
  sku: (code: string | null) => codeKey(cleanCode(code ?? '')),
  name: (name: string | null) => codeKey(cleanCell(name ?? '')),
};

/** The products that a cell means: those that have it as it stands, else those of which a spreadsheet leaves that. */
function finder(products: readonly KnownProduct[], field: keyof typeof FILE_KEYS) {
  const keyOf = FILE_KEYS[field];
  const bareOf = field === 'name' ? (name: string) => name : withoutLeadingZeros;
  const exact = Map.groupBy(products, (product) => keyOf(product[field]));
  const damaged = Map.groupBy(products, (product) => inOldEncoding(bareOf(keyOf(product[field]))));
  return (row: BulkRow): KnownProduct[] => {
    const key = keyOf(row[field]);
    return key ? (exact.get(key) ?? damaged.get(bareOf(key)) ?? []) : [];
  };
}

/**
 * An outlet's own price in its own list is no change. Such a list has most of that outlet's prices: where it has the
 * catalog's in their place, somebody gives the outlet's price to all.
 */
function leaveOwnPrices(known: ReadonlyMap<string, KnownRow>): void {
  const rows = [...known.values()];
  const ownIn = ({ product, priceCents }: KnownRow) =>
    product?.outletPrices.filter(({ cents }) => cents === priceCents) ?? [];
  const count = (stores: (string | null)[]) => Map.groupBy(stores, (id) => id);
  const has = count(rows.flatMap(ownIn).map(({ storeId }) => storeId));
  const lacks = count(rows.flatMap(({ product, priceCents }) => (priceCents ? [] : (product?.pricedAt ?? []))));
  for (const row of rows) {
    const from = ownIn(row).find(({ storeId }) => (has.get(storeId)?.length ?? 0) > (lacks.get(storeId)?.length ?? 0));
    if (from) Object.assign(row, { priceCents: null, chargedAt: from.storeName });
  }
}

/** By row id. One that was imported before at the price of today is not among them: it makes no second product. */
export function findKnownRows(
  rows: readonly BulkRow[],
  products: readonly KnownProduct[],
  catalogId: string,
): Map<string, KnownRow> {
  const finders = (['barcode', 'sku', 'name'] as const).map((field) => finder(products, field));
  const known = new Map<string, KnownRow>();
  for (const row of rows) {
    const alike = finders.map((find) => find(row));
    const nearest = alike.find((same) => same.length > 0);
    if (!nearest) continue;
    const own = alike.flat().find(({ id }) => id === seededUuid(bulkRowSeed(row, catalogId)));
    const cents = readMoney(row.price).value;
    if (own?.priceCents === cents) continue;
    const product = own ?? (nearest.length === 1 ? (nearest[0] ?? null) : null);
    const unit = normalizeUnitKey(row.uom);
    const isSameUnit = unit === DEFAULT_BULK_UOM || product?.unitKeys.includes(unit);
    const isRepriced = product?.baseUnitId && isSameUnit && cents && cents !== product.priceCents;
    known.set(row.id, { product, priceCents: isRepriced ? cents : null });
  }
  leaveOwnPrices(known);
  // Two lines for one product do not say which price is meant.
  for (const group of Map.groupBy(known.values(), ({ product }) => product?.id).values()) {
    if (group.length > 1) for (const row of group) row.priceCents = null;
  }
  return known;
}

/** The rows whose product this import has made, before it was interrupted. They are published again as they are. */
export async function readRowsImportedBefore(rows: readonly BulkRow[], catalogId: string): Promise<Set<BulkRow>> {
  const idOf = new Map(rows.map((row) => [row, seededUuid(bulkRowSeed(row, catalogId))]));
  const sql = `SELECT id FROM products WHERE id IN ${SQL_LIST} AND deleted_at IS NULL`;
  const made = await withLocalDb((db) => db.all<{ id: string }>(sql, [listOf([...idOf.values()])]));
  const ids = new Set(made.map(({ id }) => id));
  return new Set(rows.filter((row) => ids.has(idOf.get(row) ?? '')));
}

/** What to do with the rows that are held back because the catalog has their products. */
export type KnownRowsChoice = 'leave' | 'reprice_here' | 'reprice' | 'reprice_and_end_offers' | 'add';

/** The new price would not be charged, as the product is on offer for less. */
export const isOnOfferBelow = ({ product, priceCents }: KnownRow): boolean =>
  hidesNewPrice(product?.offerCents ?? null, priceCents);

/** One alone would cost no more than many. */
export const makesTiersIdle = (row?: KnownRow): boolean =>
  idleTiersNote(row?.product?.volumePrices ?? [], row?.priceCents) !== null;

/** The list has nothing new about it. */
export const isAsItWas = (row: BulkRow, known: ReadonlyMap<string, KnownRow>): boolean => {
  const { product, chargedAt } = known.get(row.id) ?? {};
  return Boolean(product) && (chargedAt !== undefined || readMoney(row.price).value === product?.priceCents);
};

export function planImport(ready: readonly BulkRow[], known: ReadonlyMap<string, KnownRow>, choice: KnownRowsChoice) {
  return {
    toAdd: choice === 'add' ? [...ready] : ready.filter(({ id }) => !known.has(id)),
    toReprice: choice.startsWith('reprice') ? ready.filter(({ id }) => known.get(id)?.priceCents) : [],
  };
}

/** The list price there, or that of all others. */
export const priceAt = ({ outletPrices, priceCents }: KnownProduct, outletId?: string | null): number =>
  outletPrices.find(({ storeId }) => storeId === outletId)?.cents ?? priceCents;

/** Which other outlets go on charging prices of their own for these rows, by name, and for how many. */
export function keptOutletPrices(
  rows: readonly BulkRow[],
  known: ReadonlyMap<string, KnownRow>,
  hereId?: string | null,
): [string, number][] {
  const prices = rows.flatMap(({ id }) => known.get(id)?.product?.outletPrices ?? []);
  const owners = prices.filter(({ storeId }) => storeId !== hereId);
  return [...Map.groupBy(owners, ({ storeName }) => storeName)].map(([name, { length }]) => [name, length]);
}

/** Price and cost from the file, for every outlet that has no price of its own. Stock stays as it is. */
export async function repriceKnownRows(
  merchantId: string,
  rows: readonly BulkRow[],
  known: ReadonlyMap<string, KnownRow>,
  offers: OffersChoice = 'keep',
): Promise<BulkPublishRowResult[]> {
  const changes = rows.flatMap((row): { row: BulkRow; patch: PriceUpdatePatch }[] => {
    const held = known.get(row.id);
    const { product, priceCents } = held ?? {};
    if (!held || !product?.baseUnitId || !priceCents) return [];
    const cost = readMoney(row.cost).value;
    const price = { product_id: product.id, uom_id: product.baseUnitId, sell_price_cents: priceCents };
    const ends = offers === 'end' && isOnOfferBelow(held) && { end_offer: true };
    const loaded = { sell_price_cents: product.priceCents };
    return [{ row, patch: { ...price, ...(cost && { buy_cost_cents: cost }), ...ends, loaded } }];
  });
  const results: BulkPublishRowResult[] = [];
  for (let at = 0; at < changes.length; at += PRICE_UPDATE_MAX_PRODUCTS) {
    const batch = changes.slice(at, at + PRICE_UPDATE_MAX_PRODUCTS);
    const patches = batch.map(({ patch }) => patch);
    const error = await savePriceUpdate(merchantId, patches).then(
      () => undefined,
      (thrown) => errorMessage(thrown, 'The price was not changed.'),
    );
    for (const { row, patch } of batch) {
      const about = { rowId: row.id, name: row.name.trim(), productId: patch.product_id };
      results.push({ ...about, ok: !error, error, isRepriced: true });
    }
  }
  return results;
}

const OUTLET_PRICES_AT_ONCE = 10;

/** The file's prices as this outlet's own. All others, and the cost, stay as they are. */
async function repriceKnownRowsAt(
  storeId: string,
  merchantId: string,
  rows: readonly BulkRow[],
  known: ReadonlyMap<string, KnownRow>,
): Promise<BulkPublishRowResult[]> {
  async function reprice(row: BulkRow): Promise<BulkPublishRowResult[]> {
    const { product, priceCents } = known.get(row.id) ?? {};
    if (!product?.baseUnitId || !priceCents) return [];
    const before = product.outletPrices.find((own) => own.storeId === storeId)?.cents ?? null;
    const price = { uom_id: product.baseUnitId, sell_price_cents: priceCents, loaded: { sell_price_cents: before } };
    const error = await updateProductStoreSellOptions(merchantId, product.id, storeId, [price]).then(
      () => undefined,
      (thrown) => errorMessage(thrown, 'The price was not changed.'),
    );
    return [{ rowId: row.id, name: row.name.trim(), productId: product.id, ok: !error, error, isRepriced: true }];
  }
  await sendWaitingCatalogChanges();
  const results: BulkPublishRowResult[] = [];
  for (const together of chunk(rows, OUTLET_PRICES_AT_ONCE)) {
    results.push(...(await Promise.all(together.map(reprice))).flat());
  }
  requestSync();
  return results;
}

interface Outlet {
  merchantId: string;
  /** For which the list is taken in. */
  originStoreId: string | null;
}

/** The prices of the file, there or everywhere. Another outlet with a price of its own keeps it. */
export async function takePrices(
  { merchantId, originStoreId }: Outlet,
  rows: readonly BulkRow[],
  known: ReadonlyMap<string, KnownRow>,
  choice: KnownRowsChoice,
): Promise<BulkPublishRowResult[]> {
  if (choice === 'reprice_here' && originStoreId) return repriceKnownRowsAt(originStoreId, merchantId, rows, known);
  const offers = choice === 'reprice_and_end_offers' ? 'end' : 'keep';
  const results = await repriceKnownRows(merchantId, rows, known, offers);
  const hasOwn = ({ id }: BulkRow) =>
    known.get(id)?.product?.outletPrices.some(({ storeId }) => storeId === originStoreId);
  const changed = rows.filter((row) => hasOwn(row) && results.some(({ rowId, ok }) => ok && rowId === row.id));
  if (!originStoreId || changed.length === 0) return results;
  const own = new Map(
    (await repriceKnownRowsAt(originStoreId, merchantId, changed, known)).map((each) => [each.rowId, each]),
  );
  return results.map((result) => own.get(result.rowId) ?? result);
}
