// The guarded repair: a new database, and the outlet downloaded into it.
import { confirmNewDatabase } from '#db/connection.ts';
import { isDatabaseDamaged } from '#db/damage.ts';
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecords, errorMessage } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { enqueueSecurityAuditEvent } from '#services/auth/security-audit-queue.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { getPending } from '#services/outbox/queries.ts';
import { downloadAndBootstrapStore, isBootstrapInProgress } from '#services/sync/download/store/download-store.ts';
import { getLocalStoreStatus, isSavedHere, listOutletsSavedHere } from '#services/sync/download/store/local-status.ts';
import type { SchemaHandshakeResult } from '#services/sync/handshake/types.ts';
import { flushOutboundBeforeBootstrap } from '#services/sync/push/flush.ts';
import { backupPendingUploadsBeforeUpdate } from '#services/sync/rescue/backup.ts';
import { BACKUP_FAILED } from '#services/sync/rescue/wipe.ts';
import { assertNoOpenSale, SYNC_IN_PROGRESS } from '../free-space.ts';
import { updateAppAndWait } from './app-files.ts';
import { bringBackDatabase, rebuildDatabase, withTillAtRest } from './rebuild.ts';
import {
  failed,
  isAppTooOld,
  type OnProgress,
  type QuickFixPhase,
  type QuickFixResult,
  reporterFor,
  shakeHands,
  succeeded,
  TAG,
  type UntilFree,
} from './steps.ts';
import {
  getRecoveryRuntime,
  NOTHING_CHANGED,
  NOTHING_TO_SELL,
  OUTLET_DATA_MISSING,
  UNSENT_SALES,
  updateStillNeeded,
} from './texts.ts';

const PURPOSE = 'repairing this device';

export const hasPushableQueueRows = async (): Promise<boolean> => (await getPending(1)).length > 0;

/** A sale of a moment ago is no reason to press again. */
async function sendWhatWaits(): Promise<void> {
  const isAnyWaiting = () =>
    attempt(`${TAG} Could not inspect pushable queue before wipe`, () => hasPushableQueueRows());
  if (await isAnyWaiting()) await flushOutboundBeforeBootstrap();
  if ((await isAnyWaiting()) !== false) throw new UserError(UNSENT_SALES);
}

function assertWipeWouldHelp({ reason, localCapability }: SchemaHandshakeResult): void {
  // The outlet could not be downloaded again, and the till would be left with nothing to sell.
  if (reason === 'request_failed' || reason === 'remote_capability_failed') throw new UserError(OUTLET_DATA_MISSING);
  const missing = reason === 'local_capability_failed' ? asRecords(localCapability?.missing) : [];
  if (!missing.some((item) => item.reason === 'column_missing' || item.reason === 'table_missing')) return;
  const runtime = getRecoveryRuntime();
  console.warn(`${TAG} required columns missing after migration retry; not wiping`, { runtime, missing });
  throw new UserError(updateStillNeeded());
}

async function backUp(): Promise<void> {
  const backup = await backupPendingUploadsBeforeUpdate();
  if (!backup.ok) throw new UserError(backup.error ?? BACKUP_FAILED);
}

/** What was sold while the outlets arrived goes along into the new database. */
async function rebuild(isDamaged: boolean, report: OnProgress, onWiped: () => void, untilFree?: UntilFree) {
  report('receiving', 'Waiting until nobody is being served…');
  await untilFree?.();
  assertNoOpenSale(PURPOSE);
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
    keepsSignIns: true,
    mayComeBack: true,
    onWiped() {
      onWiped();
      report('preparing', 'Updating this device…');
    },
  });
}

function assertIsFit({ reason }: SchemaHandshakeResult): void {
  if (reason === 'local_capability_failed') {
    console.warn(`${TAG} local capability still failing after wipe`);
    throw new UserError(updateStillNeeded());
  }
  if (reason === 'remote_capability_failed') {
    throw new UserError('The server is still updating. Wait a minute, then tap Repair this device again.');
  }
}

async function downloadOutlet(storeId: string, report: OnProgress, beforeSaving?: () => Promise<void>): Promise<void> {
  // What is there can be sold from until the new database takes its place.
  let phase: QuickFixPhase = beforeSaving ? 'receiving' : 'checking';
  report(phase, 'Downloading outlet data…');
  // It would go on to save into the old database.
  if (beforeSaving && isBootstrapInProgress(storeId)) throw new UserError(SYNC_IN_PROGRESS);
  async function giveWay(): Promise<void> {
    await beforeSaving?.();
    phase = 'checking';
  }
  await downloadAndBootstrapStore(storeId, {
    force: true,
    skipPreSync: true,
    skipCatchUp: true,
    beforeSaving: beforeSaving && giveWay,
    onProgress: ({ message }) => report(phase, message),
  });
  if (!(await getLocalStoreStatus(storeId)).available) throw new UserError(OUTLET_DATA_MISSING);
}

interface Outlet {
  id: string;
  name: string;
}

/** All that this device must still sell from afterwards. The one that is open comes last, as the first to be saved. */
async function outletsToBringBack(openId: string | null, isDamaged: boolean): Promise<Outlet[]> {
  const saved = isDamaged
    ? ((await attempt(`${TAG} The damaged database does not tell its outlets`, listOutletsSavedHere)) ?? [])
    : await listOutletsSavedHere();
  const open = saved.find(({ id }) => id === openId) ?? (openId ? { id: openId, name: 'This outlet' } : null);
  return [...saved.filter(({ id }) => id !== openId), ...(open ? [open] : [])];
}

/** The old database gives way only once every outlet has arrived whole, so a line that breaks costs the till nothing. */
async function replaceDatabase(
  outlets: Outlet[],
  isDamaged: boolean,
  report: OnProgress,
  untilFree?: UntilFree,
): Promise<void> {
  let isReplaced = false;
  const failures: unknown[] = [];

  async function receiveFrom(index: number): Promise<void> {
    const outlet = outlets[index];
    if (!outlet) {
      const onWiped = () => {
        isReplaced = true;
      };
      return rebuild(isDamaged, report, onWiped, untilFree).catch((error) => {
        if (!isReplaced) throw error;
        // What was unsent waits beside the new database for its first sync.
        console.warn(`${TAG} The new database was not quite ready`, error);
      });
    }
    let isReceived = false;
    const next = async () => {
      // A database that was busy has the whole download tried again.
      if (isReplaced) return;
      isReceived = true;
      await receiveFrom(index + 1);
    };
    try {
      await downloadOutlet(outlet.id, report, next);
    } catch (error) {
      // The others can still be saved.
      if (isReplaced) failures.push(error);
      else if (isReceived) throw error;
      // What nobody can read any more is not lost by this.
      else if (isDamaged && index < outlets.length - 1) await receiveFrom(index + 1);
      else {
        const standing = isDamaged ? OUTLET_DATA_MISSING : NOTHING_CHANGED;
        const name = outlets.length > 1 ? `${outlet.name}: ` : '';
        throw new UserError(`${standing} ${name}${errorMessage(error)}`, { cause: error });
      }
    }
  }

  try {
    await receiveFrom(0);
    if (failures.length > 0) throw failures[0];
    if (!isDamaged) await confirmNewDatabase();
  } catch (error) {
    if (!isReplaced) throw error;
    if (!isDamaged) await bringBackDatabase();
    throw new UserError(`${isDamaged ? NOTHING_TO_SELL : NOTHING_CHANGED} ${errorMessage(error)}`, { cause: error });
  }
}

const isRefusedHere = (error: unknown): boolean => hasApiStatus(error, 403);

/**
 * Nobody may download every outlet of a till that the staff of several share. The file stays, and what this person may
 * have is saved in it.
 */
async function renewInPlace(outlets: Outlet[], report: OnProgress, untilFree?: UntilFree): Promise<void> {
  const refusals: unknown[] = [];
  for (const { id } of outlets) {
    await downloadOutlet(id, report, async () => untilFree?.()).catch((error) => {
      if (!isRefusedHere(error)) throw error;
      refusals.push(error);
    });
  }
  if (refusals.length === outlets.length) throw refusals[0];
}

/**
 * One way back for every device, from wherever it stands: a damaged file is replaced, a doubtful one too once all is
 * sent, and its outlets are downloaded. A repair that was cut short has only the download left to do.
 */
async function repair(report: OnProgress, untilFree?: UntilFree): Promise<QuickFixResult> {
  const storeId = await secureStorage.getCurrentStoreId();
  const isDamaged = await isDatabaseDamaged();
  const isEmpty = !isDamaged && storeId !== null && !isSavedHere(await getLocalStoreStatus(storeId));
  if (!isDamaged && !isEmpty) await sendWhatWaits();

  report('checking', 'Checking this device…');
  const before = await shakeHands(true);
  if (isAppTooOld(before)) return updateAppAndWait(report, untilFree);
  assertWipeWouldHelp(before);

  if (isEmpty) {
    await downloadOutlet(storeId, report).catch((cause) => {
      throw new UserError(`${NOTHING_TO_SELL} ${errorMessage(cause)}`, { cause });
    });
    return succeeded(report);
  }
  const outlets = await outletsToBringBack(storeId, isDamaged);
  await replaceDatabase(outlets, isDamaged, report, untilFree).catch((error) => {
    if (isDamaged || !isRefusedHere(error.cause)) throw error;
    return renewInPlace(outlets, report, untilFree);
  });
  report('checking', 'Checking this device…');
  const after = await shakeHands();
  if (isAppTooOld(after)) return updateAppAndWait(report, untilFree);
  assertIsFit(after);
  return succeeded(report);
}

export async function fixDeviceAndWait(onProgress?: OnProgress, untilFree?: UntilFree): Promise<QuickFixResult> {
  const report = reporterFor(onProgress);
  report('starting', 'Starting fix…');
  try {
    return await withTillAtRest(PURPOSE, () => repair(report, untilFree));
  } catch (error) {
    console.warn(`${TAG} fixDeviceAndWait failed`, { runtime: getRecoveryRuntime() }, error);
    return failed(report, error, 'Something went wrong. Tap Repair this device again.');
  }
}
