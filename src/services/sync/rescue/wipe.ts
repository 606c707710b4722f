import {
  bringBackLocalDatabase,
  clearLocalDatabaseStorage,
  replaceLocalDatabase,
  setLocalDatabaseAside,
  sharedDb,
} from '#db/connection.ts';
import { unlessDamaged } from '#db/damage.ts';
import { withExclusiveDbAccess } from '#db/exclusive.ts';
import { StorageError } from '#db/storage-trouble.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { UserError } from '#lib/user-error.ts';
import { getStoreId } from '#services/auth/store-context.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { sweepOrphanedLocalWrites } from '#services/sales/transactions/outbox-sweep.ts';
import { backupPendingUploadsBeforeUpdate, NO_STORE } from './backup.ts';
import { clearCopies, inRescueTurn, noteCopiesOf, readCopiesNote } from './copies-note.ts';
import { buildRescuePack } from './pack.ts';
import { writeDeviceCopies } from './places.ts';
import { takeInDeviceCopy, takeInLostWrites } from './restore.ts';
import { beginTillHandOver, isHandOverInMemory } from './till-hand-over.ts';

export const BACKUP_FAILED =
  'We could not back up pending uploads yet, so this device was left unchanged. Free up space or try again — then tap Repair this device.';

/** A sale that has lost its outbox row would not be in the pack. */
async function queueEveryUnsentSale(): Promise<void> {
  for (;;) {
    const { failed, deferred } = await sweepOrphanedLocalWrites({ force: true });
    if (failed > 0) throw new UserError(BACKUP_FAILED);
    if (deferred === 0) return;
  }
}

/** An empty pack is written too: it keeps the restore from taking an old one that the cloud may still hold. */
async function saveQueue(storeId: string | null, hasOlderCopies: boolean, db: LocalDb): Promise<void> {
  const hasUnsent = (await listOpenQueueItems(db)).length > 0;
  if (hasUnsent && !storeId) throw new UserError(NO_STORE);
  if (!storeId || !(hasUnsent || hasOlderCopies)) return;
  const isSaved = await writeDeviceCopies(await buildRescuePack(storeId, db));
  if (hasUnsent && !isSaved) throw new UserError(BACKUP_FAILED);
}

const saveTill = (db: LocalDb, options: Parameters<typeof beginTillHandOver>[1]): Promise<void> =>
  beginTillHandOver(db, options).catch((cause) => {
    throw cause instanceof StorageError ? cause : new UserError(BACKUP_FAILED, { cause });
  });

interface WipeOptions {
  keepsSignIns?: boolean;
  /** Until `confirmNewDatabase`. */
  mayComeBack?: boolean;
}

/**
 * Deletes the database once all that is unsent lies safely beside it. Nothing can be written between the last look
 * at the outbox and the wipe. When it throws, nothing was deleted.
 */
export function wipeKeepingUnsentWork({ keepsSignIns, mayComeBack }: WipeOptions = {}): Promise<void> {
  return inRescueTurn(async () => {
    await takeInDeviceCopy();
    await queueEveryUnsentSale();
    const storeId = await getStoreId();
    if ((await listOpenQueueItems()).length === 0) await clearCopies();
    else if (storeId) await noteCopiesOf(storeId);
    const hasOlderCopies = Boolean((await readCopiesNote())?.storeIds.length);

    await withExclusiveDbAccess(async (db) => {
      // The transaction keeps the file from other tabs, and fails at its end if the access was lost meanwhile.
      await withDbTransaction(
        async (db) => {
          await saveQueue(storeId, hasOlderCopies, db);
          await saveTill(db, { keepsSignIns });
        },
        { db, label: 'rescue:before-wipe' },
      );
      await (mayComeBack || isHandOverInMemory() ? replaceLocalDatabase() : clearLocalDatabaseStorage());
    });
  });
}

/** What can't be read is left to the copies that lie beside the database already. */
const NOTHING_NEWER = '[PendingUploadsBackup] The damaged database gave nothing newer than the copies:';

/**
 * For a database that can't be read whole. The next one starts with what was unsent, from this one where it still
 * tells, else from the last copies.
 */
export function replaceDamagedDatabase({ keepsSignIns }: { keepsSignIns?: boolean } = {}): Promise<void> {
  return inRescueTurn(async () => {
    await unlessDamaged(NOTHING_NEWER, async () => {
      // Without a note this database has not taken the copies in, and they hold more than it does.
      if (await readCopiesNote()) await saveQueue(await getStoreId(), true, sharedDb);
    });
    await saveTill(sharedDb, { isDamaged: true, keepsSignIns });
    await setLocalDatabaseAside();
  });
}

/** For a new database that could not be filled. What was recorded in it goes along. */
export async function bringBackWipedDatabase(): Promise<void> {
  await backupPendingUploadsBeforeUpdate();
  await bringBackLocalDatabase();
  await inRescueTurn(takeInLostWrites);
}
