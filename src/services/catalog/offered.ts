// Offered to callers to come: prices and units of one product, its category, and texts of the catalog's screens.
import { attempt } from '#lib/attempt.ts';
import { getCurrencySymbol } from '#lib/money.ts';
import { firstNumber } from '#lib/values.ts';
import { isHttpUrl } from '#platform/images/image-paths.ts';
import { type BulkParseResult, parseBulkProductsWithMapping } from './bulk/parse.ts';
import { readBulkFileText } from './bulk/read-file.ts';
import { listVisibleImageUrls } from './images/visible-images.ts';
import { formatCents } from './money-cells.ts';
import { bookPriceKey } from './price-book.ts';
import { classifyProductSaveError } from './products/save-errors.ts';
import { findSellableUom, type SellableUom, sellableUomList } from './sellable-units.ts';
import { listStockAlerts } from './stock/stock-alerts.ts';
import {
  fetchChannelLeaves,
  fetchPlatformChannels,
  fetchSubcategories,
  savedCategories,
} from './taxonomy/platform-catalog.ts';
import {
  type ChannelTaxonomyIndex,
  parseBreadcrumbPath,
  pathKey,
  type TaxonomyLeaf,
} from './taxonomy/taxonomy-index.ts';
import type { UnitStackRow } from './unit-stack.ts';
import { typedCents } from './units/typed-amounts.ts';
import { computeSavingsCents } from './units/unit-economics.ts';

interface PriceCandidates {
  priceBookUnitPriceCents?: unknown;
  outletPriceCents?: unknown;
  unitPriceCents?: unknown;
  productPriceCents?: unknown;
}

/** The partner's book, else the order of `localBaseUnitPriceSql`. 0 is a price. */
export function resolveUnitPriceCents(prices: PriceCandidates): number | null {
  const cents = firstNumber(
    prices.priceBookUnitPriceCents,
    prices.outletPriceCents,
    prices.unitPriceCents,
    prices.productPriceCents,
  );
  return cents === null ? null : Math.trunc(cents);
}

type Id = string | null | undefined;

export const lookupBookPriceCents = (prices: ReadonlyMap<string, number>, productId: Id, uomId: Id): number | null =>
  productId && uomId ? (prices.get(bookPriceKey(productId, uomId)) ?? null) : null;

export function computeSavingsPercent(basePriceCents: number, units: number, packPriceCents: number): number {
  const singles = basePriceCents * units;
  return singles > 0 ? (computeSavingsCents(basePriceCents, units, packPriceCents) / singles) * 100 : 0;
}

export function pickDefaultSellableUom(rows: UnitStackRow[], baseUomId?: string | null): SellableUom {
  const list = sellableUomList(rows, baseUomId);
  const sold = rows.filter((row) => !row.deleted_at && row.allow_selling !== false);
  const preferred = sold.find((row) => row.is_default_pos) ?? sold.find((row) => row.is_default_sell);
  return findSellableUom(list, preferred?.uom_id) ?? list[0];
}

interface SellableCase {
  deleted?: unknown;
  listing_active?: unknown;
  product_active?: unknown;
  product_catalog_id?: unknown;
  store_catalog_id?: unknown;
}

/** `SELLABLE_LISTING_SQL` for a record in memory. */
export function isSellableAtOutletCase(record?: SellableCase | null): boolean {
  if (!record || record.deleted || record.listing_active !== true || record.product_active === false) return false;
  const catalogId = String(record.product_catalog_id ?? '').trim();
  return catalogId !== '' && catalogId === String(record.store_catalog_id ?? '').trim();
}

export const shouldShowProductCatalogFilter = (catalogCount: number, always = false): boolean =>
  catalogCount > 1 || always;

export const storeCatalogPromptKind = (mayAssign: boolean): 'assign' | 'ask' => (mayAssign ? 'assign' : 'ask');

export const describeProductSaveError = (error: unknown, fallback: string): string =>
  classifyProductSaveError(error, fallback).message;

export const parseBulkProductsCsv = (text: string): BulkParseResult => parseBulkProductsWithMapping(text);

export const parseBulkProductsFile = (bytes: Uint8Array): BulkParseResult =>
  parseBulkProductsCsv(readBulkFileText(bytes));

export const getOutOfStockProducts = async (storeId: string) => (await listStockAlerts(storeId)).out;

/** Only products that were given a threshold of their own. */
export const getLowStockProducts = async (storeId: string) =>
  (await listStockAlerts(storeId)).low.filter((product) => product.low_stock_threshold !== null);

/** The channel that holds a leaf or a subcategory. With nothing saved it costs up to two requests a channel. */
export async function resolveChannelIdForSubcategory(id: string): Promise<string | null> {
  const holds = (list: { id: string }[]) => list.some((each) => each.id === id);
  for (const channel of await fetchPlatformChannels()) {
    if (holds(await fetchChannelLeaves(channel.id)) || holds(await fetchSubcategories(channel.id))) return channel.id;
  }
  return null;
}

export const resolveCategoryIdForSubcategory = resolveChannelIdForSubcategory;

/** By leaf id, from what is saved: the name below the channel's, which is what a report groups by. */
export function getCachedLeafCategoryNames(): Map<string, string> {
  const names = new Map<string, string>();
  for (const leaf of [savedCategories().allLeaves, ...Object.values(savedCategories().leavesByChannel)].flat()) {
    const [top, second] = parseBreadcrumbPath(leaf.breadcrumb_path);
    if (!names.has(leaf.id)) names.set(leaf.id, second ?? top ?? leaf.name);
  }
  return names;
}

export function getCatalogCacheMeta(): { fetchedAt: number; hasLeaves: boolean } {
  const { fetchedAt, allLeaves, leavesByChannel } = savedCategories();
  return { fetchedAt, hasLeaves: [allLeaves, ...Object.values(leavesByChannel)].some((list) => list.length > 0) };
}

export async function warmChannelCatalogCache(channelId: string | null | undefined): Promise<void> {
  if (channelId)
    await attempt('[platform-catalog] warmChannelCatalogCache failed', () => fetchChannelLeaves(channelId, true));
}

/** The names below the first `depth` segments. */
export const getSiblingSegments = (index: ChannelTaxonomyIndex, segments: readonly string[], depth: number): string[] =>
  index.siblingsByParentPath.get(pathKey(segments, depth)) ?? [];

/** The leaves at or below a path, the nearest first. */
function leavesUnder(index: ChannelTaxonomyIndex, segments: readonly string[]) {
  const wanted = segments.flatMap((segment) => segment.trim().toLowerCase() || []);
  if (wanted.length === 0) return [];
  return index.leaves
    .flatMap((leaf) => {
      const crumbs = parseBreadcrumbPath(leaf.breadcrumb_path?.toLowerCase());
      const isBelow = wanted.every((segment, depth) => segment === crumbs[depth]);
      return isBelow ? { leaf, distance: crumbs.length - wanted.length } : [];
    })
    .sort((a, b) => a.distance - b.distance);
}

export const findLeafByPath = (index: ChannelTaxonomyIndex, segments: readonly string[]): TaxonomyLeaf | null =>
  leavesUnder(index, segments).find(({ distance }) => distance === 0)?.leaf ?? null;

export const findBestLeafForPartialPath = (index: ChannelTaxonomyIndex, segments: readonly string[]) =>
  leavesUnder(index, segments)[0]?.leaf ?? null;

export const IMAGE_DOWNLOAD_CONCURRENCY = 3;

/** What is on the screen comes first, also where it was not asked for. */
export function orderImageUrlsForPrefetch(urls: readonly string[], visibleUrls = listVisibleImageUrls()): string[] {
  const distinct = (list: readonly string[]) => [...new Set(list.flatMap((url) => url.trim() || []))];
  const [asked, visible] = [distinct(urls), distinct(visibleUrls).filter(isHttpUrl)];
  return [
    ...visible.filter((url) => !asked.includes(url)).reverse(),
    ...asked.filter((url) => visible.includes(url)),
    ...asked.filter((url) => !visible.includes(url)),
  ];
}

/** An amount in a pasted text or a file. Commas are dropped and the number ends at a blank: "9,50" is 950 and "1 500" is 1. */
export const parseMoneyToCents = (text: string): number | null => typedCents(text);

/** ₵1250.00, without a comma; a dash without an amount. In cedis unless the business reckons in something else. */
export const formatCedisPlain = (cents: number | null | undefined, currency: string): string =>
  formatCents(cents) ? `${getCurrencySymbol(currency)}${formatCents(cents)}` : '—';
