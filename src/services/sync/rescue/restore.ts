import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { attempt } from '#lib/attempt.ts';
import { errorMessage } from '#lib/values.ts';
import { enqueueSecurityAuditEvent } from '#services/auth/security-audit-queue.ts';
import { getStoreId } from '#services/auth/store-context.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { clearCopies, digestOf, inRescueTurn, noteCopiesOf, readCopiesNote, writeCopiesNote } from './copies-note.ts';
import { isWaiting, keepWaiting, takeWaiting } from './documents.ts';
import { type ImportCounts, isStepAhead, NOTHING_IMPORTED, type QueueEntry, UnusablePackError } from './pack.ts';
import { type BackupSource, type FoundPack, findCloudCopy, findDeviceCopy, TAG } from './places.ts';
import { finishTillHandOver } from './till-hand-over.ts';

export interface RestoreResult extends ImportCounts {
  ok: boolean;
  skipped: boolean;
  restored: boolean;
  source?: BackupSource;
  error?: string;
}

const SKIPPED: RestoreResult = { ok: true, skipped: true, restored: false, ...NOTHING_IMPORTED };

async function takeIn({ pack, source }: FoundPack, storeId: string): Promise<RestoreResult> {
  // Most databases are new because the till is: their first download doesn't wait for the import's code.
  const counts =
    pack.queue.length > 0 ? await (await import('./import-pack.ts')).importRescuePack(pack, storeId) : null;
  await noteCopiesOf(storeId);
  await clearCopies();
  if (!counts) return SKIPPED;

  const { queueInserted, queueSkipped, relatedInserted } = counts;
  void attempt(`${TAG} Could not record the restore`, () =>
    enqueueSecurityAuditEvent({
      action: 'pending_backup_restore',
      entityType: 'pending_upload_backup',
      entityId: storeId,
      payload: { source, queue_inserted: queueInserted, queue_skipped: queueSkipped },
      flush: true,
    }),
  );
  console.info(`${TAG} Restored pending uploads`, { source, ...counts });
  return { ok: true, skipped: false, restored: queueInserted + relatedInserted > 0, source, ...counts };
}

async function ofStore(found: FoundPack | null, storeId: string | null): Promise<FoundPack | null> {
  if (!found || found.pack.storeId === storeId) return found;
  console.warn(`${TAG} The copy on this device is for another store`, found.pack.storeId);
  if (found.source === 'desktop-host-documents') await keepWaiting(found.pack);
  return null;
}

export function restorePendingUploadsBackupIfNeeded(givenStoreId?: string | null): Promise<RestoreResult> {
  return inRescueTurn(async () => {
    let found: FoundPack | null = null;
    try {
      await finishTillHandOver();
      const storeId = givenStoreId ?? (await getStoreId());
      if (!storeId) return SKIPPED;
      found = (await ofStore(await findDeviceCopy(), storeId)) ?? (await findCloudCopy(storeId));
      return found ? await takeIn(found, storeId) : SKIPPED;
    } catch (failure) {
      const error = errorMessage(failure, 'Could not restore pending-upload backup');
      return { ...SKIPPED, ok: false, skipped: false, source: found?.source, error };
    }
  });
}

/**
 * A disk that said "written" too early has cost this database its last writes in a power cut, but not the copy beside
 * it. By the note's digest the copy is then another one than this database knows of.
 */
export async function takeInLostWrites(): Promise<void> {
  const copy = await findDeviceCopy();
  if (copy?.source !== 'local' || copy.pack.queue.length === 0) return;
  const { storeId, queue } = copy.pack;
  if ((await readCopiesNote())?.digest === digestOf(storeId, queue)) return;
  const rows = await selectOutboxRows(`id IN ${SQL_LIST}`, [listOf(queue.map(({ id }) => id))]);
  const here = new Map(rows.map((row) => [row.id, row]));
  const isLost = (entry: QueueEntry) => {
    const row = here.get(String(entry.id));
    return !row || isStepAhead(entry, row);
  };
  // A page that died before it could note its backup has lost nothing, and may have gone on since.
  if (!queue.some(isLost)) return noteCopiesOf(storeId);
  const counts = await (await import('./import-pack.ts')).importRescuePack(copy.pack, storeId, { isLater: true });
  // The copy stays until the next backup takes its place.
  await noteCopiesOf(storeId);
  if (counts.queueInserted > 0) console.warn(`${TAG} The database had lost its last writes:`, counts);
}

let hasLookedForLostWrites = false;

async function lookForLostWritesOnce(): Promise<void> {
  if (hasLookedForLostWrites) return;
  await takeInLostWrites().catch((error) => {
    if (!(error instanceof UnusablePackError)) throw error;
    console.error(`${TAG} The copy on this device cannot be read:`, error);
  });
  hasLookedForLostWrites = true;
}

/** The caller holds the rescue turn. */
export async function takeInDeviceCopy(): Promise<void> {
  if (await readCopiesNote()) return lookForLostWritesOnce();
  await finishTillHandOver();
  try {
    // The outbox serves all outlets, so this installation's own copy is taken whichever of them is open.
    const copy = await findDeviceCopy();
    const found = copy?.source === 'local' ? copy : await ofStore(copy, await getStoreId());
    if (found) {
      await takeIn(found, found.pack.storeId);
      return;
    }
  } catch (error) {
    if (!(error instanceof UnusablePackError)) throw error;
    console.error(`${TAG} The copy on this device cannot be restored:`, error);
  }
  await writeCopiesNote({ storeIds: [], digest: null });
}

const takeInWaiting = (storeId: string): Promise<void> =>
  takeWaiting(storeId, async (pack) => {
    const counts = await (await import('./import-pack.ts')).importRescuePack(pack, storeId);
    console.info(`${TAG} Restored what waited for this outlet:`, counts);
  });

/**
 * Gives a new database what the one before it had not sent. It comes before every cycle and download, so a
 * repair that was cut short is finished at the next start.
 */
export const restoreIntoNewDatabase = (): Promise<void> =>
  attempt(`${TAG} Restore failed; the copies stay for the next try:`, async () => {
    if (!hasLookedForLostWrites || !(await readCopiesNote())) await inRescueTurn(takeInDeviceCopy);
    const storeId = await getStoreId();
    if (storeId && (await isWaiting(storeId))) await inRescueTurn(() => takeInWaiting(storeId));
  });
