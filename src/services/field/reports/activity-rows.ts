// From a stored activity to the lines and photos of the reports. What is malformed in a payload is skipped.
import { asRecord, asRecords, firstNumber, type JsonRecord } from '#lib/values.ts';
import type { StockCountLine } from '../activities/payloads.ts';

export const FIELD_ACTIVITY_REPORT_COPY = {
  merchandisingTitle: 'Merchandising',
  merchandisingSubtitle: 'Products and photos from Dedo Zoz merchandising. Outlet / date.',
  stockTitle: 'Stock Count',
  stockSubtitle: 'Counted qty and UoM from Dedo Zoz stock count. Outlet / date.',
  ownMerchandisingSubtitle: 'Your merchandising only — products, photo count, and links.',
  ownStockSubtitle: 'Your stock counts only — product, qty, and UoM.',
  tableHint: 'Visit time is when the activity was saved. Visits stay Begin / End visit.',
  galleryTitle: 'Shelf photos',
  gallerySubtitle:
    'Merchandising photos by outlet, date, Sales Rep, and stop. Tap a photo to open the full ImageKit URL. No AI.',
  ownGallerySubtitle: 'Your merchandising photos only. Tap a photo to open the full ImageKit URL.',
  customerShelfTitle: 'Shelf photos',
  customerShelfEmpty: 'No merchandising photos at this visit yet.',
} as const;

/**
 * The payload is left unknown because it comes straight from storage; the helpers below read it
 * field by field and put up with missing parts.
 */
export interface FieldActivityRow {
  id: string;
  agentUserId: string;
  agentName: string;
  customerId: string | null;
  customerName: string;
  storeId: string;
  storeName?: string;
  /** 2026-03-31 14:05, on the device's clock. */
  recordedAt: string;
  businessDate: string;
  activityType: 'merchandising' | 'stock_count';
  payload: unknown;
}

/**
 * Null and undefined become an empty string, but 0 becomes '0' and is kept.
 */
const text = (value: unknown): string => String(value ?? '').trim();

const texts = (list: unknown): string[] => (Array.isArray(list) ? list.map(text).filter(Boolean) : []);

/**
 * The set removes repeated ids and keeps the order in which they first appear. Photo addresses are
 * not reduced in this way.
 */
export const merchandisingProductIds = (payload: unknown): string[] => [
  ...new Set(texts(asRecord(payload).product_ids)),
];

const merchandisingPhotoUrls = (payload: unknown): string[] => texts(asRecord(payload).photo_urls);

export const isHttpPhotoUrl = (url: unknown): boolean => /^https?:\/\//i.test(text(url));

/**
 * A line without a product id is dropped, after trimming, so an id of spaces goes too. Other gaps
 * are filled: the id stands in for a missing name, 0 for a quantity that cannot be read, and
 * 'Unit' for a missing unit.
 */
const stockCountLines = (payload: unknown): StockCountLine[] =>
  asRecords(asRecord(payload).lines)
    .map((line) => ({
      product_id: text(line.product_id),
      name: text(line.name) || text(line.product_id),
      qty: firstNumber(line.qty) ?? 0,
      uom_id: text(line.uom_id),
      uom_name: text(line.uom_name) || 'Unit',
    }))
    .filter((line) => line.product_id);

/**
 * The part that product lines, stock lines and photo tiles have in common. A store name that is
 * not known becomes an empty string.
 */
const whoAndWhen = (activity: FieldActivityRow) => ({
  activityId: activity.id,
  agentUserId: activity.agentUserId,
  agentName: activity.agentName,
  customerId: activity.customerId,
  customerName: text(activity.customerName) || 'Stop',
  storeId: text(activity.storeId),
  storeName: text(activity.storeName),
  recordedAt: activity.recordedAt,
  businessDate: activity.businessDate,
});

/** A product whose name is not known shows by its id. */
export function expandMerchandisingRow(activity: FieldActivityRow, productNames?: ReadonlyMap<string, string>) {
  // With product_ids ['p1', 'p1', 'p2'] and a name 'Milk' for p1 alone, products is 'Milk, p2' and
  // productCount is 2. The photo count takes in every filled address, including those that
  // tilesFromMerchandisingRows leaves out for not being http.
  const [ids, photoUrls] = [merchandisingProductIds(activity.payload), merchandisingPhotoUrls(activity.payload)];
  return {
    ...whoAndWhen(activity),
    products: ids.map((id) => productNames?.get(id) || id).join(', '),
    productCount: ids.length,
    photoCount: photoUrls.length,
    photoLinks: photoUrls.join(' '),
    photoUrls,
  };
}

export type MerchandisingReportRow = ReturnType<typeof expandMerchandisingRow>;

/**
 * One activity gives as many rows as its count has usable lines, and none when the payload has no
 * lines.
 */
export const expandStockCountRows = (activity: FieldActivityRow) =>
  stockCountLines(activity.payload).map((line) => ({
    ...whoAndWhen(activity),
    productId: line.product_id,
    product: line.name,
    qty: line.qty,
    uom: line.uom_name,
  }));

export type StockCountReportRow = ReturnType<typeof expandStockCountRows>[number];

/**
 * The rep's id is called agentId here, to match the key used in ShelfPhotoFilters.
 */
export interface ShelfPhotoTile extends Omit<ReturnType<typeof whoAndWhen>, 'agentUserId'> {
  photoId: string;
  photoUrl: string;
  photoIndex: number;
  agentId: string;
}

/**
 * The destructuring takes off what belongs to the products, so that the rest can be spread into
 * each tile. Positions are counted after the filter: if the first of two addresses is not http,
 * the second gets photoIndex 0 and an id ending in ':0'.
 */
export const tilesFromMerchandisingRows = (rows: readonly MerchandisingReportRow[]): ShelfPhotoTile[] =>
  rows.flatMap(({ agentUserId, photoUrls, products, productCount, photoCount, photoLinks, ...activity }) =>
    photoUrls.filter(isHttpPhotoUrl).map((photoUrl, photoIndex) => ({
      ...activity,
      photoId: `${activity.activityId}:${photoIndex}`,
      photoUrl,
      photoIndex,
      agentId: agentUserId,
    })),
  );

/**
 * No product names are passed, because the tiles drop the products anyway.
 */
export const expandMerchandisingPhotos = (activity: FieldActivityRow): ShelfPhotoTile[] =>
  tilesFromMerchandisingRows([expandMerchandisingRow(activity)]);

/** From the rows of the cloud's gallery report. */
export const galleryTilesFromApiRows = (rows: readonly JsonRecord[]): ShelfPhotoTile[] =>
  rows
    .filter((row) => isHttpPhotoUrl(row.photo_url))
    .map((row) => ({
      photoId: text(row.photo_id) || `${text(row.activity_id)}:${text(row.photo_index) || '0'}`,
      activityId: text(row.activity_id),
      photoUrl: text(row.photo_url),
      photoIndex: firstNumber(row.photo_index) ?? 0,
      storeId: text(row.store_id),
      storeName: text(row.store_name),
      agentId: text(row.agent_id),
      agentName: text(row.agent_name),
      customerId: text(row.customer_id) || null,
      customerName: text(row.customer_name) || 'Stop',
      recordedAt: text(row.recorded_at),
      businessDate: text(row.business_date),
    }));

/** An empty one lets everything pass. */
export type ShelfPhotoFilters = Partial<
  Record<'storeId' | 'agentId' | 'customerId' | 'fromDate' | 'toDate', string | null>
>;

/**
 * A tile has to pass the address, the date and all three id filters. The date bounds are both
 * inclusive.
 */
export function filterMerchandisingPhotos(tiles: readonly ShelfPhotoTile[], filters: ShelfPhotoFilters = {}) {
  // Cuts a timestamp down to its date, so that a bound with a time of day still takes in its whole
  // day.
  const dayOf = (date: unknown) => text(date).slice(0, 10);
  const [from, to] = [dayOf(filters.fromDate), dayOf(filters.toDate)];
  // Dates in year-month-day form sort as text. An empty from is below every day, an empty to has
  // to be let through explicitly, and a tile without a date passes whatever the range.
  const isInRange = (day: string) => !day || (day >= from && (!to || day <= to));
  // An empty filter matches the '' in the list; a filled one must equal the tile's own value. A
  // tile whose customer is null therefore passes only while no customer is asked for.
  return tiles.filter(
    (tile) =>
      isHttpPhotoUrl(tile.photoUrl) &&
      isInRange(dayOf(tile.businessDate)) &&
      (['storeId', 'agentId', 'customerId'] as const).every((key) => ['', tile[key]].includes(text(filters[key]))),
  );
}
