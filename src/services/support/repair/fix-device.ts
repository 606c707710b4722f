// The guarded repair: a new database, and the outlet downloaded into it.
import { isDatabaseDamaged } from '#db/damage.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { asRecords, errorMessage } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { enqueueSecurityAuditEvent } from '#services/auth/security-audit-queue.ts';
import { getPending } from '#services/outbox/queries.ts';
import { downloadAndBootstrapStore, isBootstrapInProgress } from '#services/sync/download/download-store.ts';
import { getLocalStoreStatus, isSavedHere } from '#services/sync/download/local-status.ts';
import type { SchemaHandshakeResult } from '#services/sync/handshake/types.ts';
import { backupPendingUploadsBeforeUpdate } from '#services/sync/rescue/backup.ts';
import { BACKUP_FAILED } from '#services/sync/rescue/wipe.ts';
import { SYNC_IN_PROGRESS } from '../free-space.ts';
import { updateAppAndWait } from './app-files.ts';
import { rebuildDatabase, withTillAtRest } from './rebuild.ts';
import {
  failed,
  isAppTooOld,
  type OnProgress,
  type QuickFixResult,
  reporterFor,
  shakeHands,
  succeeded,
  TAG,
} from './steps.ts';
import { getRecoveryRuntime, NOTHING_TO_SELL, OUTLET_DATA_MISSING, UNSENT_SALES, updateStillNeeded } from './texts.ts';

export const hasPushableQueueRows = async (db?: LocalDb): Promise<boolean> => (await getPending(1, db)).length > 0;

async function assertNothingToPush(db?: LocalDb): Promise<void> {
  const waits = await attempt(`${TAG} Could not inspect pushable queue before wipe`, () => hasPushableQueueRows(db));
  if (waits !== false) throw new Error(UNSENT_SALES);
}

function assertWipeWouldHelp({ reason, localCapability }: SchemaHandshakeResult): void {
  // The outlet could not be downloaded again, and the till would be left with nothing to sell.
  if (reason === 'request_failed' || reason === 'remote_capability_failed') throw new Error(OUTLET_DATA_MISSING);
  const missing = reason === 'local_capability_failed' ? asRecords(localCapability?.missing) : [];
  if (!missing.some((item) => item.reason === 'column_missing' || item.reason === 'table_missing')) return;
  const runtime = getRecoveryRuntime();
  console.warn(`${TAG} required columns missing after migration retry; not wiping`, { runtime, missing });
  throw new Error(updateStillNeeded());
}

async function backUp(): Promise<void> {
  const backup = await backupPendingUploadsBeforeUpdate();
  if (!backup.ok) throw new Error(backup.error ?? BACKUP_FAILED);
}

async function rebuild(isDamaged: boolean, report: OnProgress): Promise<void> {
  report('saving', 'Backing up pending uploads…');
  if (!isDamaged) await backUp();

  report('clearing', 'Refreshing this device…');
  const storeId = await secureStorage.getCurrentStoreId();
  await attempt(`${TAG} Could not record the wipe`, () =>
    enqueueSecurityAuditEvent({
      action: 'device_wipe',
      entityType: 'device',
      entityId: storeId,
      payload: { outcome: 'wipe', runtime: getRecoveryRuntime() },
      flush: true,
    }),
  );
  await rebuildDatabase({
    isDamaged,
    async assertMayWipe(db) {
      if (storeId && isBootstrapInProgress(storeId)) throw new Error(SYNC_IN_PROGRESS);
      await assertNothingToPush(db);
    },
    onWiped: () => report('preparing', 'Updating this device…'),
  });
}

function assertFitToDownload({ reason }: SchemaHandshakeResult): void {
  if (reason === 'local_capability_failed') {
    console.warn(`${TAG} local capability still failing after wipe`);
    throw new Error(updateStillNeeded());
  }
  if (reason === 'remote_capability_failed') {
    throw new Error('The server is still updating. Wait a minute, then tap Repair this device again.');
  }
}

async function downloadOutlet(storeId: string, report: OnProgress): Promise<void> {
  report('checking', 'Downloading outlet data…');
  try {
    await downloadAndBootstrapStore(storeId, {
      force: true,
      skipPreSync: true,
      skipCatchUp: true,
      onProgress: ({ message }) => report('checking', message),
    });
  } catch (cause) {
    throw new Error(`${NOTHING_TO_SELL} ${errorMessage(cause)}`, { cause });
  }
  if (!(await getLocalStoreStatus(storeId)).available) throw new Error(OUTLET_DATA_MISSING);
}

/**
 * One way back for every device, from wherever it stands: a damaged file is replaced, a doubtful one too once all is
 * sent, and the outlet is downloaded. A repair that was cut short has only the download left to do.
 */
async function repair(report: OnProgress): Promise<QuickFixResult> {
  const storeId = await secureStorage.getCurrentStoreId();
  const isDamaged = await isDatabaseDamaged();
  const isEmpty = !isDamaged && storeId !== null && !isSavedHere(await getLocalStoreStatus(storeId));
  if (!isDamaged && !isEmpty) await assertNothingToPush();

  report('checking', 'Checking this device…');
  const before = await shakeHands(true);
  if (isAppTooOld(before)) return updateAppAndWait(report);
  assertWipeWouldHelp(before);

  if (!isEmpty) {
    await rebuild(isDamaged, report);
    report('checking', 'Checking this device…');
    const after = await shakeHands();
    if (isAppTooOld(after)) return updateAppAndWait(report);
    assertFitToDownload(after);
  }
  if (storeId) await downloadOutlet(storeId, report);
  // On the list of outlets there is none to download yet.
  else if (!isDamaged) throw new Error(OUTLET_DATA_MISSING);
  return succeeded(report);
}

export async function fixDeviceAndWait(onProgress?: OnProgress): Promise<QuickFixResult> {
  const report = reporterFor(onProgress);
  report('starting', 'Starting fix…');
  try {
    return await withTillAtRest('repairing this device', () => repair(report));
  } catch (error) {
    console.warn(`${TAG} fixDeviceAndWait failed`, { runtime: getRecoveryRuntime() }, error);
    return failed(report, error, 'Something went wrong. Tap Repair this device again.');
  }
}
