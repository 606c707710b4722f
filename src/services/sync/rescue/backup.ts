// The silent backup: keeps the copies of the rescue pack in step with the outbox.
import { sleep } from '#lib/async.ts';
import { SECOND_MS } from '#lib/time.ts';
import { errorMessage } from '#lib/values.ts';
import { getStoreId } from '#services/auth/store-context.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { clearCopies, digestOf, inRescueTurn, noteCopiesOf, readCopiesNote } from './copies-note.ts';
import { buildRescuePack, type QueueEntry, type RescuePack } from './pack.ts';
import { mayUpload, TAG, writeCloudCopy, writeDeviceCopies } from './places.ts';
import { takeInDeviceCopy } from './restore.ts';

export const NO_STORE = 'No store selected for pending-upload backup';
const FAILED = 'Could not back up pending uploads';
const REST_AFTER_BACKUP_MS = 10 * SECOND_MS;

export interface BackupResult {
  ok: boolean;
  skipped: boolean;
  queueCount: number;
  cloudUploaded: boolean;
  error?: string;
}

const SKIPPED: BackupResult = { ok: true, skipped: true, queueCount: 0, cloudUploaded: false };

const failure = (error: string, queueCount = 0) => ({ ...SKIPPED, ok: false, skipped: false, queueCount, error });

async function writeCopies(pack: RescuePack): Promise<BackupResult> {
  const { storeId, queue } = pack;
  // Noted first: a copy that lands unnoticed would never be cleared.
  await noteCopiesOf(storeId);
  const isOnDevice = await writeDeviceCopies(pack);
  const digest = isOnDevice ? digestOf(storeId, queue) : null;
  // Before the upload, which may outlast the page: the next one would take its own copy for another's.
  if (digest) await noteCopiesOf(storeId, { digest, lacksCloud: true });
  const cloudUploaded = await writeCloudCopy(pack);
  if (digest && cloudUploaded) await noteCopiesOf(storeId, { digest });
  if (!isOnDevice && !cloudUploaded) return failure(FAILED, queue.length);
  return { ok: true, skipped: false, queueCount: queue.length, cloudUploaded };
}

/** A day offline makes a pack of many megabytes, and a cycle ends every half minute, also when nothing is sold. */
async function isBackedUp(storeId: string, queue: QueueEntry[]): Promise<boolean> {
  const { digest = null, lacksCloud } = (await readCopiesNote()) ?? {};
  return digest !== null && digest === digestOf(storeId, queue) && !(lacksCloud && (await mayUpload()));
}

function backUp({ mayClear, onlyIfChanged }: { mayClear: boolean; onlyIfChanged: boolean }): Promise<BackupResult> {
  const write = async (): Promise<BackupResult> => {
    const rows = await listOpenQueueItems();
    if (rows.length > 0) {
      const storeId = await getStoreId();
      if (!storeId) return failure(NO_STORE, rows.length);
      if (onlyIfChanged && (await isBackedUp(storeId, rows))) return { ...SKIPPED, queueCount: rows.length };
      const pack = await buildRescuePack(storeId);
      if (pack.queue.length > 0) return writeCopies(pack);
    }
    if (mayClear) await clearCopies();
    return SKIPPED;
  };
  return inRescueTurn(() => takeInDeviceCopy().then(write)).catch((error) => failure(errorMessage(error, FAILED)));
}

export const backupPendingUploadsAfterSyncCycle = ({ cycleStatus }: { cycleStatus: string }): Promise<BackupResult> =>
  backUp({ mayClear: cycleStatus === 'success', onlyIfChanged: true });

export async function backupPendingUploadsBeforeUpdate(): Promise<BackupResult> {
  const result = await backUp({ mayClear: true, onlyIfChanged: false });
  if (!result.skipped) console.info(`${TAG} Backup before update`, result);
  return result;
}

let newestStatus: string | null = null;
let isFollowing = false;

/** Offline every sale ends a cycle, and the pack grows all day: cycles that come close together share one backup. */
export async function followCycleWithBackup(cycleStatus: string): Promise<void> {
  newestStatus = cycleStatus;
  if (isFollowing) return;
  isFollowing = true;
  while (newestStatus) {
    const cycleStatus = newestStatus;
    newestStatus = null;
    const { ok, skipped, error } = await backupPendingUploadsAfterSyncCycle({ cycleStatus });
    if (!ok) console.warn(`${TAG} Backup after the cycle failed:`, error);
    if (!skipped) await sleep(REST_AFTER_BACKUP_MS);
  }
  isFollowing = false;
}
