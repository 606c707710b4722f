// Puts a whole outlet on the device: the first time, and whenever the feed can't catch the device up.
// Nothing here waits for a database turn: outlet entry holds one around the whole download.
import { setAppState } from '#db/app-state.ts';
import { withBulkWriting } from '#db/bulk-writing.ts';
import { unlessDamaged } from '#db/damage.ts';
import { keepRoomForSales } from '#db/room-for-sales.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { keepStatistics } from '#db/statistics.ts';
import { storageFailed } from '#db/storage-trouble.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { withUnbrickRetry } from '#db/unbrick.ts';
import { isAbortError, throwIfAborted } from '#lib/abort.ts';
import { attempt } from '#lib/attempt.ts';
import { createSignal, type Signal } from '#lib/signal.ts';
import { nowIso, nowMs } from '#lib/time.ts';
import { asRecords, type JsonRecord } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { tellOtherTabs } from '#platform/tabs/download-news.ts';
import { getCurrentUser } from '#services/auth/account/profile.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import {
  type BootstrapMetadata,
  getBootstrapMetadata,
  lastBootstrapKey,
  saveBootstrapMetadata,
} from '#services/cloud/bootstrap-metadata.ts';
import { withEnginePaused, withSyncPaused } from '#services/outbox/sync-pause.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { askForWholeCheck } from '../../healers/whole-check.ts';
import { keepFeedMark } from '../../pull/feed-marks.ts';
import { noteOlderSales } from '../../pull/older-sales.ts';
import { isOplogCursorString, setOplogCursor } from '../../pull/oplog-cursor.ts';
import { advancePullCursor, endPullRewind, writeLastSuccessfulSyncAt } from '../../pull/pull-cursor.ts';
import { doubtRowsOfFeed } from '../../recovery/lost-rows.ts';
import { clearSyncRecoveryState, getSyncRecoveryState, wasCloudSetBack } from '../../recovery/recovery-state.ts';
import { sendAgainIfSetBack } from '../../recovery/set-back.ts';
import { restoreIntoNewDatabase } from '../../rescue/restore.ts';
import { addMembers, type DownloadingUser } from '../import/members.ts';
import { repairPlaceholderMerchantIfNeeded } from '../merchant-repair.ts';
import { writingEarly } from '../receiving/early-writing.ts';
import { normalizeBootstrapData, type StoreBootstrapData } from '../receiving/snapshot.ts';
import { fetchBootstrapEnvelope, fetchBootstrapStatus, withRetries } from '../receiving/snapshot-request.ts';
import { openImporter, type SnapshotImporter } from '../worker/importer.ts';
import { isBootstrapFresh } from './local-status.ts';
import { type DownloadProgress, reportProgressTo } from './progress.ts';

export interface StoreDownloadOptions {
  /** Download even when the saved copy is fresh. */
  force?: boolean;
  skipPreSync?: boolean;
  skipCatchUp?: boolean;
  /** Runs when the outlet has arrived whole, and may give it a new database to be saved in. */
  beforeSaving?(): Promise<void>;
  signal?: AbortSignal;
  onProgress?(progress: DownloadProgress): void;
  /** The reason given in the change event that refreshes the screens. */
  reason?: string;
}

export interface StoreDownloadResult {
  status: 'fresh' | 'updated';
  store: Row<'stores'>;
  metadata: BootstrapMetadata;
  /** The pictures that the snapshot names, for the offline cache. */
  media: JsonRecord[];
}

const pendingDownloads = new Map<
  string,
  { result: Promise<StoreDownloadResult>; progress: Signal<DownloadProgress> }
>();

export const isBootstrapInProgress = (storeId: string): boolean => pendingDownloads.has(storeId);

async function resolveBootstrapUserContext(): Promise<DownloadingUser> {
  const [id, username] = [await secureStorage.getUserId(), await secureStorage.getUsername()];
  if (id && username) return { id, username };
  const user = await attempt('[StoreService] Failed to recover bootstrap user context', getCurrentUser);
  if (!user?.id || !user.username) throw new ApiError('User information not found. Please log in again.');
  await secureStorage.setUserId(user.id);
  await secureStorage.setUsername(user.username);
  return { id: user.id, username: user.username };
}

async function readSavedCopy(storeId: string): Promise<StoreDownloadResult | null> {
  const [store, metadata] = [await getRow('stores', storeId), await getBootstrapMetadata(storeId)];
  return store && metadata && { status: 'fresh', store, metadata, media: [] };
}

/** A repair downloads all the same: for the database that takes the damaged one's place. */
const TELLS_NOTHING = '[StoreService] The damaged database does not tell what it holds:';

/** Runs in the import's transaction, so that a crash can't leave the rows saved without this, or the reverse. */
async function stampDownload(
  db: LocalDb,
  { store, oplog_watermark, oplog_mark, feed, sales_since, generatedAt }: StoreBootstrapData,
): Promise<void> {
  await setAppState(lastBootstrapKey(store.id), nowIso(), db);
  await writeLastSuccessfulSyncAt(store.id, nowIso(), db);
  await advancePullCursor(generatedAt ?? nowIso(), store.id, db);
  await endPullRewind(store.id, db);
  await noteOlderSales(store.id, sales_since, db);
  await askForWholeCheck(store.id, db);
  if (!isOplogCursorString(oplog_watermark)) return;
  await setOplogCursor(oplog_watermark, store.id, db);
  await keepFeedMark(store.id, feed ?? { cursor: oplog_watermark, mark: oplog_mark }, generatedAt, db);
  if (wasCloudSetBack(await getSyncRecoveryState(store.id, db))) await doubtRowsOfFeed(store.id, db);
  await clearSyncRecoveryState(store.id, db);
}

async function download(
  storeId: string,
  { force, skipPreSync, beforeSaving, signal, reason = 'store-download' }: StoreDownloadOptions,
  progress: Signal<DownloadProgress>,
  importer: SnapshotImporter,
): Promise<StoreDownloadResult> {
  const report = reportProgressTo(progress.emit);
  throwIfAborted(signal);
  report.stage('checking');
  const fresh = (await isBootstrapFresh(storeId, force)) && (await readSavedCopy(storeId));
  if (fresh) return fresh;

  // First, so that the import counts the unsent sales into stock and balances.
  await restoreIntoNewDatabase();
  await unlessDamaged(TELLS_NOTHING, () => sendAgainIfSetBack(storeId));
  if (!skipPreSync) {
    report.stage('presync');
    // What can't be sent now stays on the device, so the download goes on either way.
    await (await import('../../push/flush.ts')).flushOutboundBeforeBootstrap();
  }
  report.stage('context');
  const user = await resolveBootstrapUserContext();

  report.stage('fetching');
  const envelope = await fetchBootstrapEnvelope(storeId, {
    signal,
    // Where there are older sales already, they would be taken away first.
    isShort: !(await unlessDamaged(TELLS_NOTHING, () => readSavedCopy(storeId))),
    onBytes: report.bytes,
    onRetry: report.retry,
    receive: importer.receive,
  });
  const isWithheld = envelope.payload.is_withheld === true;
  if (beforeSaving && isWithheld) throw new ApiError('Only somebody who works there can download this outlet.', 403);
  const unchanged = (envelope.notModified || isWithheld) && (await readSavedCopy(storeId));
  // Without a job here one gets an empty outlet. It must not take a shared till's goods from those who sell.
  if (unchanged && isWithheld) {
    const { members } = envelope.payload;
    await withDbTransaction((db) => addMembers(db, storeId, asRecords(members)));
  }
  if (unchanged) return unchanged;

  report.stage('processing');
  const data = normalizeBootstrapData(envelope.payload);
  if (data?.store.id !== storeId) throw new ApiError('The server sent no data for this store. Please try again.');

  // The cloud may have been set back while this was on its way, and saving what it tells now would hide that for good.
  await withRetries(() => unlessDamaged(TELLS_NOTHING, () => sendAgainIfSetBack(storeId)), {
    signal,
    onRetry: report.retry,
  });
  await beforeSaving?.();
  report.stage('importing');
  const { version, generatedAt, counts, media } = data;
  const metadata = { version: version ?? generatedAt ?? nowIso(), generatedAt, counts, downloadedAt: nowIso() };
  const save = () =>
    withDbTransaction(
      async (db) => {
        await importer.save(db, user, (step) => {
          throwIfAborted(signal);
          report.rows(step);
        });
        report.stage('finalizing');
        await stampDownload(db, data);
        await saveBootstrapMetadata(storeId, metadata, db);
        await db.exec('PRAGMA optimize = 0x10002');
        await keepStatistics(db);
        return getRow('stores', storeId, db);
      },
      { source: 'bootstrap', reason, label: `bootstrap:${storeId}` },
    );
  const store = await withBulkWriting(save);
  if (!store) throw new Error(`Attempted to activate unknown store ${storeId}`);

  useSyncAttentionStore.getState().setLastSyncAt(nowMs());
  report.stage('completed');
  return { status: 'updated', store, metadata, media };
}

async function followUp(storeId: string, result: StoreDownloadResult, options: StoreDownloadOptions): Promise<void> {
  void repairPlaceholderMerchantIfNeeded(storeId);
  if (result.status !== 'fresh' || options.force || options.skipCatchUp || !(await isOnline())) return;
  await catchUpStore(storeId, options.signal).catch((error) => console.warn('[StoreService] Catch-up failed:', error));
}

/** A download has given up the room that was kept. Whoever sells next must not depend on what else fills the disk. */
async function keepRoomInLog({ status }: StoreDownloadResult): Promise<void> {
  if (status === 'fresh') return;
  const isKept = await attempt('[StoreService] No room is kept for sales yet', () => keepRoomForSales('log'));
  if (isKept === false) storageFailed.emit('full');
}

/**
 * A second caller joins the download that runs: it hears of its progress, but its other options don't count. When the
 * first one cancels, the second goes on with a download of its own.
 */
export function downloadAndBootstrapStore(
  storeId: string,
  options: StoreDownloadOptions = {},
): Promise<StoreDownloadResult> {
  const running = pendingDownloads.get(storeId);
  const progress = running?.progress ?? createSignal<DownloadProgress>('[StoreService]');
  if (options.onProgress) progress.subscribe(options.onProgress);
  if (running) {
    return running.result.catch((error) => {
      if (!isAbortError(error) || options.signal?.aborted) throw error;
      return downloadAndBootstrapStore(storeId, options);
    });
  }

  const otherTabs = tellOtherTabs(storeId);
  progress.subscribe(({ message }) => otherTabs.tell(message));
  const importer = writingEarly(openImporter(), { isAllowed: !options.beforeSaving });
  const run = () => withUnbrickRetry(`bootstrap:${storeId}`, () => download(storeId, options, progress, importer));
  const result = withSyncPaused(() => withEnginePaused(run))
    .finally(async () => {
      importer.end();
      await importer.endEarly();
    })
    .then(async (result) => {
      await keepRoomInLog(result);
      return result;
    })
    .finally(() => {
      otherTabs.end();
      pendingDownloads.delete(storeId);
    })
    .then((result) => {
      void followUp(storeId, result, options);
      return result;
    });
  pendingDownloads.set(storeId, { result, progress });
  return result;
}

/** Brings a saved outlet up to date, by a sync or by a download as the cloud advises. Throws only when cancelled. */
export async function catchUpStore(storeId: string, signal?: AbortSignal): Promise<void> {
  try {
    const status = await fetchBootstrapStatus(storeId, { signal });
    if (status.incremental_ok === true) await triggerForegroundSync('manual');
    else if (status.snapshot_required === true) {
      await downloadAndBootstrapStore(storeId, { force: true, skipPreSync: true, skipCatchUp: true, signal });
    }
  } catch (error) {
    throwIfAborted(signal);
    console.warn('[StoreService] Catch-up failed', error);
  }
}
