/*
 * Empties the local database and starts the app afresh, after unsent work has been handed over as
 * a file. clearOfflineDataAndReload runs the steps with sync paused: save, rebuild, then leave the
 * page. A failed save ends it before the wipe, while an error after the wipe still makes the page
 * go. The counts of getWebRecoveryImpact decide nothing here.
 */
import { isDatabaseDamaged } from '#db/damage.ts';
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { reloadAtOnce } from '#platform/navigation.ts';
import { getSummary, openRowCount } from '#services/outbox/summary.ts';
import { countChangesWaiting } from '#services/outbox/whole-changes.ts';
import { exportAndShareRescuePack } from '#services/sync/rescue/rescue-file.ts';
import { BACKUP_FAILED } from '#services/sync/rescue/wipe.ts';
import { loadNewestAppFiles } from './app-files.ts';
import { rebuildDatabase, withTillAtRest } from './rebuild.ts';
import { type OnProgress, reporterFor, TAG } from './steps.ts';

export interface WebRecoveryImpact {
  pendingChanges: number;
  processingChanges: number;
  failedChanges: number;
  totalUnsyncedChanges: number;
}

type SaveResult = { ok: true; skipped: boolean } | { ok: false; skipped: false; error: string };

const COUNT_FAILED = `${TAG} Failed to inspect sync queue before recovery`;

const inspectOutbox = () => attempt(COUNT_FAILED, getSummary);

/** For the warning only: its zeros may mean that the outbox could not be read. */
export async function getWebRecoveryImpact(): Promise<WebRecoveryImpact> {
  const counts = (await attempt(COUNT_FAILED, () => countChangesWaiting())) ?? { pending: 0, processing: 0, failed: 0 };
  return {
    pendingChanges: counts.pending,
    processingChanges: counts.processing,
    failedChanges: counts.failed,
    totalUnsyncedChanges: openRowCount(counts),
  };
}

export async function saveMySalesBeforeWipe(onProgress?: OnProgress): Promise<SaveResult> {
  const counts = await inspectOutbox();
  // An outbox that cannot be read is not an empty one: a missing count stops the wipe, where zeros
  // would let it through as skipped.
  if (!counts) return { ok: false, skipped: false, error: BACKUP_FAILED };
  if (openRowCount(counts) === 0) return { ok: true, skipped: true };
  reporterFor(onProgress)('saving', 'Backing up pending uploads…');
  const exported = await exportAndShareRescuePack();
  if (exported.ok) return { ok: true, skipped: false };
  console.warn(`${TAG} save-my-sales failed before wipe`, exported.error);
  return { ok: false, skipped: false, error: exported.error };
}

export function clearOfflineDataAndReload(): Promise<void> {
  return withTillAtRest('clearing offline data', async () => {
    const isDamaged = await isDatabaseDamaged();
    // A damaged file is not asked for its sales, so true stands for the result. Otherwise ok is
    // false when the count or the export failed.
    const saved = isDamaged || (await saveMySalesBeforeWipe());
    if (saved !== true && !saved.ok) throw new UserError(saved.error);
    let isWiped = false;
    try {
      await rebuildDatabase({
        isDamaged,
        // Set as soon as the old data is gone, not when rebuildDatabase returns, since a failure
        // in its later steps must still take the old screens away.
        onWiped() {
          isWiped = true;
        },
      });
    } finally {
      // No outlet is open any more, so the next page begins at the start.
      if (isWiped) globalThis.history?.replaceState(null, '', '/');
      // The screens still show the old data, so the page goes even when there is no update to take it away.
      const isLeaving = isWiped && (await attempt(`${TAG} No update after clearing`, loadNewestAppFiles));
      // The plain reload steps in when the update route answers false or fails. Without a wipe
      // neither runs, and the page stays with its data.
      if (isWiped && !isLeaving) reloadAtOnce();
    }
  });
}
