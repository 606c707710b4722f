// Offered to callers to come: reading the feed anew, and this device's data measured as the cloud measures it.
import { getAppState } from '#db/app-state.ts';
import { type LocalDataSource, localDataEvents } from '#db/events.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { HOUR_MS, nowMs, toIso } from '#lib/time.ts';
import { type FulfillmentStage, familiarStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { isRecord, type JsonRecord, parseJson } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { writeRetiredCatalogProductLocal } from '#services/catalog/products/retire-product.ts';
import { stageTextOf } from '#services/outbox/compaction.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { fulfillmentStatusLabel } from '#services/sales/fulfillment/stages/status-words.ts';
import { applierOf } from './apply/tables/index.ts';
import { getSyncLeaderState } from './engine/leader.ts';
import { readSellableIds } from './healers/catalog-drift.ts';
import { catalogValueDigest, membershipIdDigest, storeSettingsDigest } from './healers/digests.ts';
import { INTEGRITY_REPORT_KEY, type IntegrityReport } from './healers/integrity.ts';
import { RECONCILERS } from './healers/reconcilers.ts';
import { clearOplogCursor } from './pull/oplog-cursor.ts';
import { clearPullCursor, readPullCursor, rewindPullCursor } from './pull/pull-cursor.ts';
import { clearSyncRecoveryState } from './recovery/recovery-state.ts';

/**
 * Nobody waits for this sync. The catch keeps its failure from becoming an unhandled rejection,
 * and the reset that came before it stands either way.
 */
function syncSoon(): void {
  triggerForegroundSync('manual').catch((error) =>
    console.error('[backgroundSync] Sync after full resync failed', error),
  );
}

/** Forgets where the pull stood: the next one reads the feed from its start. */
export async function forceFullResync({ autoSync = true } = {}): Promise<void> {
  const storeId = await secureStorage.getCurrentStoreId();
  // All three are forgotten in one transaction, so a failure cannot leave one cursor cleared
  // beside another that still stands.
  await withDbTransaction(async (db) => {
    await clearPullCursor(storeId, db);
    await clearOplogCursor(storeId, db);
    await clearSyncRecoveryState(storeId, db);
  });
  // Only after the transaction has ended, so that the sync starts from the cleared state. Callers
  // that sync by themselves pass autoSync: false.
  if (autoSync) syncSoon();
}

/** The next pull fetches the last `hours` again. */
export async function resetSyncCursor(hours = 24, { autoSync = true } = {}): Promise<void> {
  const storeId = await secureStorage.getCurrentStoreId();
  // Without a current outlet nothing is rewound, and no sync is started either.
  if (!storeId) return;
  await rewindPullCursor(toIso(nowMs() - hours * HOUR_MS), storeId);
  if (autoSync) syncSoon();
}

export const getSyncCursor = async (): Promise<string | null> =>
  readPullCursor(await secureStorage.getCurrentStoreId());

export const canRunSyncCycle = async (): Promise<boolean> => (await getSyncLeaderState()).canRunSync;

export const canSeeOwnSyncUploads = (can: PermissionCheck): boolean =>
  can('sales', 'create') || can('visits', 'create') || can('agents', 'read');

export const listLocalReconcilerIds = (): string[] => RECONCILERS.map(({ id }) => id);

/**
 * Several reconcilers may name the same table; the Set keeps it once, in the order of first
 * mention.
 */
export const listLocalReconcilerTables = (): string[] => [...new Set(RECONCILERS.flatMap(({ tables }) => tables))];

export const reconcilerCoversTable = (table: string): boolean => listLocalReconcilerTables().includes(table.trim());

/**
 * Anything stored that does not parse to a record gives null. The fields of a record are not
 * checked, so a report in an older shape would pass as it is.
 */
export async function getLastLocalIntegrityReport(): Promise<IntegrityReport | null> {
  const report = parseJson(await getAppState(INTEGRITY_REPORT_KEY));
  return isRecord(report) ? (report as unknown as IntegrityReport) : null;
}

export async function applyRetiredCatalogProductLocally(
  productId: string,
  source: LocalDataSource,
  reason = 'product:retire',
): Promise<void> {
  if (!productId) return;
  // The event goes out after the transaction, so that listeners who read again find the product
  // already retired. It names the tables that the applier touches besides its own, or screens
  // built on those would stay as they were.
  await withDbTransaction((db) => writeRetiredCatalogProductLocal(db, productId), { source, reason });
  const { table, touches } = applierOf('products');
  localDataEvents.emit({ tables: [table, ...touches], source, reason });
}

/**
 * Takes a function rather than a promise, so the queries behind a digest start under attempt too.
 * Null means that there is no digest to compare, not that the data differ.
 */
const orNull = async (digest: () => Promise<string>): Promise<string | null> =>
  (await attempt('[serverCatalogRefresh] Could not compute a local digest', digest)) ?? null;

/**
 * Unlike the digests below it is not wrapped in orNull, so a failed read rejects.
 */
export const countLocalSellableListings = async (db: LocalDb, storeId: string): Promise<number> =>
  (await readSellableIds(db, storeId)).length;

export const localSellableMembershipDigest = (db: LocalDb, storeId: string): Promise<string | null> =>
  orNull(async () => membershipIdDigest(await readSellableIds(db, storeId)));

export const localStoreSettingsDigest = (db: LocalDb, storeId: string): Promise<string | null> =>
  orNull(async () => storeSettingsDigest(await getRow('store_settings', storeId, db)));

export const localSellableValueDigest = (db: LocalDb, storeId: string): Promise<string | null> =>
  orNull(async () => {
    const ids = await readSellableIds(db, storeId);
    // The product filter is appended to the SQL, so each query passed in must end inside its WHERE
    // clause. The id list is bound last, behind the query's own parameters. Grouping the rows by
    // product keeps it at one query for each table, however many products there are.
    const byProduct = async (sql: string, ...params: SqlParams) => {
      const rows = await db.all<JsonRecord>(`${sql} AND product_id IN ${SQL_LIST}`, [...params, listOf(ids)]);
      return Map.groupBy(rows, (row) => row.product_id);
    };
    const options = await byProduct('SELECT * FROM store_product_sell_options WHERE store_id = ?', storeId);
    // COALESCE(store_id = ?, 1) keeps the tiers of this outlet and those of no outlet: for a NULL
    // store_id the comparison is NULL and becomes 1, while another outlet's id gives 0 and drops
    // out.
    const tiers = await byProduct(
      `SELECT id, product_id, uom_id, channel, store_id, COALESCE(min_quantity, 0) AS min_quantity,
         COALESCE(unit_price_cents, 0) AS unit_price_cents
       FROM product_price_tiers WHERE deleted_at IS NULL AND price_book_id IS NULL AND COALESCE(store_id = ?, 1)`,
      storeId,
    );
    const stacks = await byProduct(
      `SELECT id, product_id, uom_id, COALESCE(conversion_factor, 0) AS conversion_factor
       FROM product_uom_stacks WHERE deleted_at IS NULL`,
    );
    // A product without rows in a table gets undefined there, not an empty list. is_active is a
    // constant, since the ids already come from the sellable list.
    return catalogValueDigest(
      ids.map((id) => ({
        id,
        is_active: 1,
        sell_options: options.get(id),
        price_tiers: tiers.get(id),
        uom_stacks: stacks.get(id),
      })),
    );
  });

/** Those that are called otherwise than on the screens of orders. */
const STAGES: Partial<Record<FulfillmentStage, string>> = { placed: 'Placed', packing: 'Processing' };

/**
 * A payload with 'packing' reads 'Processing' if familiarStage knows the word. A stage missing
 * from STAGES gets the general label, and a status that is no familiar stage is passed to that
 * label as it stands.
 */
export function describeOrderQueuePayload(payload: JsonRecord): string | null {
  const status = stageTextOf(payload);
  const stage = familiarStage(status);
  return status && ((stage && STAGES[stage]) ?? fulfillmentStatusLabel(stage ?? status));
}
