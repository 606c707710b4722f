import { confirmNewDatabase, reinitializeLocalDbAfterWipe } from '#db/connection.ts';
import { localDataEvents } from '#db/events.ts';
import { TABLE_NAMES } from '#db/schema/index.ts';
import { sleep } from '#lib/async.ts';
import { UserError } from '#lib/user-error.ts';
import { isOpenInOtherTabs } from '#platform/tabs/single-instance.ts';
import { imageUploadQueue } from '#services/catalog/images/upload-queue.ts';
import { resetUnauthenticatedLandingCache } from '#services/navigation/unauthenticated-landing.ts';
import { withSyncPaused } from '#services/outbox/sync-pause.ts';
import { isSyncInProgress } from '#services/outbox/triggers.ts';
import { restorePendingUploadsBackupIfNeeded } from '#services/sync/rescue/restore.ts';
import { isHandOverInMemory } from '#services/sync/rescue/till-hand-over.ts';
import {
  BACKUP_FAILED,
  bringBackWipedDatabase,
  replaceDamagedDatabase,
  wipeKeepingUnsentWork,
} from '#services/sync/rescue/wipe.ts';
import { assertNoOpenSale, SYNC_IN_PROGRESS } from '../free-space.ts';
import { TAG } from './steps.ts';

const POLL_MS = 100;
const CYCLE_PATIENCE_MS = 30_000;

/**
 * A cycle that ran on across the wipe would leave its cursor, and marks for rows it sent, in the new database. A photo
 * on its way would miss its entry there, and be taken for deleted.
 */
export function withTillAtRest<T>(before: string, work: () => Promise<T>): Promise<T> {
  return withSyncPaused(async () => {
    assertNoOpenSale(before);
    // Another tab could sell or sync while the database goes, and can't be paused from here.
    if (await isOpenInOtherTabs()) throw new UserError(`Close the app’s other tabs before ${before}.`);
    for (let waited = 0; isSyncInProgress() || imageUploadQueue.isSending(); waited += POLL_MS) {
      if (waited >= CYCLE_PATIENCE_MS) throw new UserError(SYNC_IN_PROGRESS);
      await sleep(POLL_MS);
    }
    return work();
  });
}

interface RebuildOptions {
  /** The file is set aside, not deleted, and asked only for what it can still tell. */
  isDamaged?: boolean;
  /** Who may sign in here offline stays known. */
  keepsSignIns?: boolean;
  /** The database before it comes back, also after a power cut, until `confirmNewDatabase`. Not with a damaged one. */
  mayComeBack?: boolean;
  onWiped?(): void;
}

/** Leaves a new database that holds nothing but the unsent work of the old one. */
export async function rebuildDatabase(options: RebuildOptions = {}): Promise<void> {
  const { isDamaged, keepsSignIns, mayComeBack, onWiped } = options;
  await (isDamaged ? replaceDamagedDatabase({ keepsSignIns }) : wipeKeepingUnsentWork({ keepsSignIns, mayComeBack }));
  resetUnauthenticatedLandingCache();
  onWiped?.();
  await reinitializeLocalDbAfterWipe();
  const { ok, error } = await restorePendingUploadsBackupIfNeeded();
  if (!ok) console.warn(`${TAG} Silent restore after wipe failed`, error);
  tellNewDatabase();
  if (isDamaged || mayComeBack) return;
  try {
    if (isHandOverInMemory()) throw new UserError(BACKUP_FAILED);
    await confirmNewDatabase();
  } catch (failure) {
    await bringBackDatabase();
    throw failure;
  }
}

/** No screen may go on showing what the last one held, or that it could not be read. */
const tellNewDatabase = (): void =>
  localDataEvents.emit({ tables: TABLE_NAMES, source: 'bootstrap', reason: 'new-database' });

export async function bringBackDatabase(): Promise<void> {
  await bringBackWipedDatabase();
  resetUnauthenticatedLandingCache();
  tellNewDatabase();
}
