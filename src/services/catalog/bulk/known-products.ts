// Which rows of an import are of products that the catalog has already, and what their new price would be.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { attempt } from '#lib/attempt.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { type Discount, fixedOfferOf } from '#lib/trade/money/product-prices.ts';
import { readMoney } from '#lib/typed-number.ts';
import { errorMessage } from '#lib/values.ts';
import { type CatalogProduct, listCatalogProducts } from '#services/cloud/business/catalogs.ts';
import { readProducts } from '#services/cloud/business/page-query.ts';
import { PRICE_UPDATE_MAX_PRODUCTS } from '../price-review.ts';
import { hidesNewPrice, type OffersChoice, type PriceUpdatePatch, savePriceUpdate } from '../price-update.ts';
import { loadGlobalUnitCatalog, normalizeUnitKey } from '../units/unit-catalog.ts';
import { type BulkRow, bulkRowSeed, DEFAULT_BULK_UOM } from './bulk-row.ts';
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
}

export interface KnownRow {
  /** Null where several products could be meant. */
  product: KnownProduct | null;
  /** The file's price, where it is another one. */
  priceCents: number | null;
}

type Held = Pick<
  CatalogProduct,
  'id' | 'name' | 'sku' | 'barcode' | 'base_price_cents' | 'offer_price_cents' | 'base_uom_id'
>;

async function readHeldHere(catalogId: string): Promise<Held[]> {
  const sql = `SELECT id, name, sku, barcode, price_cents AS base_price_cents, base_uom_id,
      discount_price_cents, discount_percentage, discount_end_date
    FROM products WHERE catalog_id = ? AND deleted_at IS NULL`;
  const products = await withLocalDb((db) => db.all<Omit<Held, 'offer_price_cents'> & Discount>(sql, [catalogId]));
  return products.map((product) => ({ ...product, offer_price_cents: fixedOfferOf(product) }));
}

/** The whole catalog's: a device holds only what its own outlets sell. */
export async function readKnownProducts(catalog: { merchantId: string; catalogId: string }): Promise<KnownProduct[]> {
  const { merchantId, catalogId } = catalog;
  const [held, units] = await Promise.all([
    attempt('[bulk-products] The cloud did not list the catalog', () =>
      readProducts(Infinity, (page) => listCatalogProducts(merchantId, catalogId, page)),
    ),
    loadGlobalUnitCatalog(),
  ]);
  const products: readonly Held[] = held?.products ?? (await readHeldHere(catalogId));
  return products.map(
    ({
      id,
      name,
      sku,
      barcode,
      base_price_cents: priceCents,
      offer_price_cents: offerCents,
      base_uom_id: baseUnitId,
    }) => {
      const unit = units.find((unit) => unit.id === baseUnitId);
      const unitKeys = unit ? [unit.name, unit.abbr].map(normalizeUnitKey) : [];
      return { id, name, sku, barcode, priceCents, offerCents, baseUnitId, unitKeys };
    },
  );
}

const index = (products: readonly KnownProduct[], field: 'barcode' | 'sku' | 'name') =>
  Map.groupBy(products, (product) => codeKey(product[field]));

/** By row id. One that was imported before at the price of today is not among them: it makes no second product. */
export function findKnownRows(
  rows: readonly BulkRow[],
  products: readonly KnownProduct[],
  catalogId: string,
): Map<string, KnownRow> {
  const fields = (['barcode', 'sku', 'name'] as const).map((field) => [field, index(products, field)] as const);
  const known = new Map<string, KnownRow>();
  for (const row of rows) {
    const alike = fields.map(([field, by]) => (codeKey(row[field]) && by.get(codeKey(row[field]))) || []);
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
export type KnownRowsChoice = 'leave' | 'reprice' | 'reprice_and_end_offers' | 'add';

/** The new price would not be charged, as the product is on offer for less. */
export const isOnOfferBelow = ({ product, priceCents }: KnownRow): boolean =>
  hidesNewPrice(product?.offerCents ?? null, priceCents);

export function planImport(ready: readonly BulkRow[], known: ReadonlyMap<string, KnownRow>, choice: KnownRowsChoice) {
  return {
    toAdd: choice === 'add' ? [...ready] : ready.filter(({ id }) => !known.has(id)),
    toReprice: choice.startsWith('reprice') ? ready.filter(({ id }) => known.get(id)?.priceCents) : [],
  };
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
