/*
 * Measures what the app keeps on this device and turns the figures into warnings and readable
 * lines. The snapshot is read from the database, the caches and the sync state in parallel once
 * the outlet is known; the functions after it work on those figures and read nothing more. Null
 * stands for a size that is not known, as opposed to 0. A database handle given by the caller is
 * passed down to the queries.
 */
import type { LocalDb } from '#db/types.ts';
// How much the app keeps on this device, in figures and in words.

import { getAppState } from '#db/app-state.ts';
import { withLocalDb } from '#db/connection.ts';
import { attempt } from '#lib/attempt.ts';
import { numberText } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import { measureCdnCacheFromWindow } from '#platform/images/cdn-cache.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { successfulSyncFreshnessKeys } from '#services/outbox/state-keys.ts';
import { getSummary } from '#services/outbox/summary.ts';
import type { SyncQueueSummary } from '#services/outbox/types.ts';
import { socketService } from '#services/sync/socket/socket-service.ts';

const TAG = '[DeviceStorage]';
const KB = 1024;
const MB = KB * KB;
const MANY_PRODUCTS = 2000;
const LARGE_DATABASE_BYTES = 200 * MB;

export interface DeviceStorageSnapshot {
  dbBytesApprox: number | null;
  productCount: number;
  saleCount: number;
  transactionCount: number;
  syncQueue: SyncQueueSummary;
  lastSuccessfulSyncAt: string | null;
  socketState: string;
  /** Only a phone app has a file cache for pictures. */
  imageCacheBytesApprox: number | null;
  cdnCacheBytesApprox: number | null;
  cdnCacheEntryCount: number;
  cdnCacheMeasurable: boolean;
  httpCacheBytesApprox: number | null;
  httpCacheMaxBytes: number | null;
  httpCacheMeasurable: boolean;
  generatedAt: string;
}

/**
 * The query must name its result column figure. Null means no row or a NULL value.
 */
async function readFigure(sql: string, params: (string | null)[] = [], db?: LocalDb): Promise<number | null> {
  return (await withLocalDb((db) => db.first<{ figure: number }>(sql, params), db))?.figure ?? null;
}

async function countProducts(storeId: string | null, db?: LocalDb): Promise<number> {
  // The parameter ?1 stands twice, so one value is bound for both places; a null outlet counts the
  // products of all outlets.
  const sql = 'SELECT COUNT(*) AS figure FROM products WHERE deleted_at IS NULL AND (?1 IS NULL OR store_id = ?1)';
  return (await readFigure(sql, [storeId], db)) ?? 0;
}

/** SQLite counts a whole table at once, but of a part each row, and few rows here are another outlet's. */
async function countSales(table: 'sales' | 'transactions', storeId: string | null, db?: LocalDb): Promise<number> {
  const all = await readFigure(`SELECT COUNT(*) AS figure FROM ${table}`, undefined, db);
  if (!all || !storeId) return all ?? 0;
  // Two ranges instead of one unequal test, which SQLite cannot answer by searching an index. Of
  // 1000 rows with 3 below and 2 above, 995 are left.
  const ofOthers = (way: '<' | '>') =>
    readFigure(`SELECT COUNT(*) AS figure FROM ${table} WHERE store_id ${way} ?`, [storeId], db);
  return all - ((await ofOthers('<')) ?? 0) - ((await ofOthers('>')) ?? 0);
}

async function readLastSuccessfulSync(storeId: string | null, db?: LocalDb): Promise<string | null> {
  const values = await Promise.all(successfulSyncFreshnessKeys(storeId).map((key) => getAppState(key, db)));
  // The order of the keys decides, not the newest time: the first that holds a value wins.
  return values.find(Boolean) ?? null;
}

export async function getDeviceStorageSnapshot(db?: LocalDb): Promise<DeviceStorageSnapshot> {
  // Awaited first because the counts below need it; without an outlet they cover the whole device.
  const storeId = (await attempt(`${TAG} No store id`, () => secureStorage.getCurrentStoreId())) ?? null;
  // Pages times page size: 1000 pages of 4096 bytes, for example, make 4,096,000.
  const sizeSql = 'SELECT page_count * page_size AS figure FROM pragma_page_count, pragma_page_size';
  // The names must stay in the order of the calls below. The two reads wrapped in attempt may be
  // missing from the snapshot, while a failed count rejects all of it.
  const [cdn, http, size, productCount, saleCount, transactionCount, syncQueue, lastSuccessfulSyncAt] =
    await Promise.all([
      measureCdnCacheFromWindow(),
      attempt(`${TAG} No HTTP cache size`, () => getDesktopHostApi()?.getHttpCacheStats()),
      attempt(`${TAG} No database size`, () => readFigure(sizeSql, undefined, db)),
      countProducts(storeId, db),
      countSales('sales', storeId, db),
      countSales('transactions', storeId, db),
      getSummary(db),
      readLastSuccessfulSync(storeId, db),
    ]);
  return {
    dbBytesApprox: size ?? null,
    productCount,
    saleCount,
    transactionCount,
    syncQueue,
    lastSuccessfulSyncAt,
    socketState: socketService.getState(),
    imageCacheBytesApprox: null,
    cdnCacheBytesApprox: cdn.bytes,
    cdnCacheEntryCount: cdn.entries,
    cdnCacheMeasurable: cdn.measurable,
    httpCacheBytesApprox: http?.bytes ?? null,
    httpCacheMaxBytes: http?.maxBytes ?? null,
    httpCacheMeasurable: http?.measurable === true && http.bytes !== null,
    generatedAt: nowIso(),
  };
}

export function getDeviceStorageWarnings({
  productCount,
  dbBytesApprox,
}: Pick<DeviceStorageSnapshot, 'productCount' | 'dbBytesApprox'>): string[] {
  const warnings: string[] = [];
  // 2000 products give no warning, 2001 do.
  if (productCount > MANY_PRODUCTS) {
    warnings.push(`This device has ${numberText(productCount)} products — consider using filters and search.`);
  }
  // An unknown size counts as 0 and so gives no warning.
  if ((dbBytesApprox ?? 0) > LARGE_DATABASE_BYTES) {
    warnings.push('Local database is large. Free up space only after a recent successful sync.');
  }
  return warnings;
}

export function formatBytes(bytes: number | null | undefined): string {
  if (bytes == null || !Number.isFinite(bytes)) return 'Unknown';
  // The limits belong to the larger unit: 1023 is 1023 B, 1024 is 1.0 KB and 1,048,576 is 1.0 MB.
  if (bytes < KB) return `${bytes} B`;
  return bytes < MB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}

export function formatCacheUsageLines(snapshot: DeviceStorageSnapshot): string[] {
  const { imageCacheBytesApprox: images, cdnCacheBytesApprox: cdn, cdnCacheEntryCount: entries } = snapshot;
  const { httpCacheBytesApprox: http, httpCacheMaxBytes: ceiling } = snapshot;
  const lines: string[] = [];
  if (images !== null) lines.push(`Native image cache: ${formatBytes(images)}`);
  // Entries can be counted even when their bytes cannot, so the second line gives just the number;
  // an empty cache that cannot be measured gives no line.
  if (snapshot.cdnCacheMeasurable && cdn !== null)
    lines.push(`ImageKit cache: ${formatBytes(cdn)} (${entries} entries)`);
  else if (entries > 0) lines.push(`ImageKit cache: ${entries} entries (opaque bytes not measurable)`);
  if (snapshot.httpCacheMeasurable && http !== null) {
    lines.push(`HTTP cache: ${formatBytes(http)}${ceiling === null ? '' : ` / ${formatBytes(ceiling)}`}`);
  }
  return lines;
}
