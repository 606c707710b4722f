// The one path that opens an outlet on this device and makes it the current one.

import { withLocalDb } from '#db/connection.ts';
import { withDbTurn } from '#db/turns.ts';
import { withUnbrickRetry } from '#db/unbrick.ts';
import { throwIfAborted } from '#lib/abort.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import {
  checkDeviceAuth,
  recallDeviceAuth,
  rememberDeviceBlocked,
} from '#services/auth/devices/device-authorization.ts';
import { deviceAuthRequiresWall, deviceDenialReason } from '#services/auth/devices/device-denial.ts';
import { refreshEffectivePermissions } from '#services/auth/permissions/grants.ts';
import { loadSelectedStore, toSelectedStore } from '#services/auth/selected-store.ts';
import { runCriticalConvergence } from '#services/auth/session/outlet-state.ts';
import {
  ensureActiveServerSession,
  isServerSessionUsable,
  switchStoreContext,
} from '#services/auth/session/server-session.ts';
import { clearSessionStateOnStoreSwitch } from '#services/auth/session/session-cleanup.ts';
import { ApiError, hasApiStatus } from '#services/cloud/api-error.ts';
import { withSyncPaused } from '#services/outbox/sync-pause.ts';
import { setActiveStore } from '#services/sync/download/import/outlet.ts';
import { downloadAndBootstrapStore, type StoreDownloadResult } from '#services/sync/download/store/download-store.ts';
import { isSavedHere } from '#services/sync/download/store/local-status.ts';
import type { DownloadProgress, DownloadStage } from '#services/sync/download/store/progress.ts';
import {
  clearError,
  requireOnlineLogin,
  type SelectedStore,
  setSelectedStore,
  useAuthStore,
} from '#state/auth-store.ts';
import { outletLaunchSignal, setOutletLaunchMessage } from '#state/outlet-launch-store.ts';
import { refreshUnlessSlow } from './refresh-copy.ts';
import { canOpenCachedOutletWithoutServerSession, readLocalStatus } from './saved-copy.ts';

export const REAUTH_AFTER_CACHED_OPEN = 'Signed in on this device. Enter your passcode when you want to sync.';

/** How long to wait for a cloud reply when the outlet could also open from its saved copy. */
const CLOUD_PATIENCE_MS = 4 * SECOND_MS;

/**
 * Adds 'device' to the download stages, for the device check and for opening the saved copy.
 */
export interface OutletEntryProgress extends Omit<DownloadProgress, 'stage'> {
  stage: DownloadStage | 'device';
}

export interface OutletEntryOptions {
  storeId: string;
  userId?: string | null;
  /** Download the whole outlet again, however fresh its saved copy is. */
  forceDownload?: boolean;
  onProgress?(progress: OutletEntryProgress): void;
  /** Cancels the entry; by default that of the running launch. */
  signal?: AbortSignal;
}

export interface OutletEntryResult {
  storeId: string;
  /**
   * True may come before or after the outlet was made current, since the device is checked at both
   * points.
   */
  deviceRequiresAuth: boolean;
  /** Absent when the saved copy was opened without the cloud. */
  download?: StoreDownloadResult;
}

/**
 * One changeable record for the whole entry. askCloud may turn withCloud and sessionUsable false,
 * and later steps read them, so hand on the record itself and not a copy.
 */
interface Entry extends OutletEntryOptions {
  report(progress: OutletEntryProgress): void;
  /** The saved copy may stand in when the cloud fails. */
  hasFallback: boolean;
  /** Turns false for good when the entry goes on from the saved copy. */
  withCloud: boolean;
  sessionUsable: boolean;
}

/** A network or server failure, as opposed to a refusal of this member or device. */
const isOutage = (error: unknown): boolean =>
  error instanceof ApiError && (error.statusCode === undefined || error.statusCode === 429 || error.statusCode >= 500);

/**
 * Nothing sets withCloud back to true, so later calls of askCloud return null at once.
 */
function goOnWithSavedCopy(entry: Entry): void {
  entry.withCloud = false;
  entry.report({ stage: 'device', message: 'Opening saved outlet…' });
}

/** Returns null when the saved copy must be used instead. */
async function askCloud<T>(entry: Entry, ask: () => Promise<T | null>): Promise<T | null> {
  if (!entry.withCloud) return null;
  try {
    const answer = await ask();
    // A null answer, such as a timeout, is no error but leads to the saved copy just as an outage
    // does.
    if (answer !== null) return answer;
  } catch (error) {
    const sessionRefused = hasApiStatus(error, 401);
    // With a saved copy, a 401, a 429, a 503 or an ApiError without a status lets the entry go on.
    // A 403 is thrown, because a saved copy must not get round a refusal. Without a saved copy
    // every error is thrown.
    if (!entry.hasFallback || !(sessionRefused || isOutage(error))) throw error;
    console.warn('[outlet-entry] The cloud did not help; opening the saved copy', error);
    // Makes enterOutlet ask for an online login at the end.
    if (sessionRefused) entry.sessionUsable = false;
    clearError();
  }
  goOnWithSavedCopy(entry);
  return null;
}

async function isDeviceWalled(entry: Entry): Promise<boolean> {
  const { storeId, hasFallback } = entry;
  const check = () => checkDeviceAuth(storeId);
  // With a saved copy the check gets four seconds, and then counts as unanswered. Without one
  // there is nothing to fall back on, so it is waited for in full.
  const answer = await askCloud(entry, hasFallback ? () => withTimeoutOr(check(), CLOUD_PATIENCE_MS, null) : check);
  // Without an answer, what the device remembers from earlier decides.
  return deviceAuthRequiresWall(answer ?? (await recallDeviceAuth(storeId)));
}

/** The screens and the socket follow the selected store, so set it last, when everything else is ready. */
async function makeCurrent(store: SelectedStore, { userId, withCloud }: Entry): Promise<void> {
  await withLocalDb((db) => setActiveStore(db, store.id));
  if (userId) await secureStorage.addStoreIdForUser(userId, store.id);
  await secureStorage.setCurrentStoreId(store.id);
  // The switch is started even without the cloud, but then nothing waits for it. With the cloud it
  // holds up the entry for four seconds at most.
  const serverContext = switchStoreContext(store.id, store.merchant_id);
  if (withCloud) await withTimeoutOr(serverContext, CLOUD_PATIENCE_MS, null);
  await clearSessionStateOnStoreSwitch(store.id);
  setSelectedStore(store);
}

async function openSnapshot(entry: Entry): Promise<OutletEntryResult> {
  const { storeId, forceDownload: force = false, signal, report: onProgress } = entry;
  try {
    // A refresh may be given up when a saved copy exists; a first or forced download has to
    // finish.
    const fetchCopy = entry.hasFallback ? refreshUnlessSlow : downloadAndBootstrapStore;
    // The download's own pre-sync and catch-up are turned off, since enterOutlet holds sync paused
    // around this and calls levelWithCloud afterwards.
    const download = await askCloud(entry, () =>
      fetchCopy(storeId, { force, skipPreSync: true, skipCatchUp: true, signal, onProgress }),
    );
    const store = download ? toSelectedStore(download.store) : await loadSelectedStore(storeId);
    if (!store) throw new UserError('Could not open outlet');
    // makeCurrent changes several places in turn without looking at the signal, so a cancelled
    // entry has to stop before it.
    throwIfAborted(signal);
    await makeCurrent(store, entry);
    return { storeId, deviceRequiresAuth: await isDeviceWalled(entry), download: download ?? undefined };
  } catch (error) {
    // A blocked device is a result and not a failure. It is remembered first, so that a later
    // entry without the cloud can meet the wall too.
    if (deviceDenialReason(error) !== 'device_blocked') throw error;
    await rememberDeviceBlocked(storeId);
    return { storeId, deviceRequiresAuth: true };
  }
}

/**
 * The default replaces an undefined userId but not null; with null the rights are not refreshed.
 */
async function levelWithCloud(
  { storeId, userId = useAuthStore.getState().user?.id }: Entry,
  isNewCopy: boolean,
): Promise<void> {
  // Started before the convergence and awaited after it, so that the two run side by side.
  const rights = attempt(
    '[outlet-entry] Going on with the saved rights',
    async () => userId && withTimeoutOr(refreshEffectivePermissions(storeId, userId), CLOUD_PATIENCE_MS, null),
  );
  // An error here reaches the caller of enterOutlet at a time when the outlet is already current.
  useAuthStore.setState(await runCriticalConvergence(storeId, isNewCopy ? 'new-copy' : 'store-select'));
  await rights;
}

async function beginEntry(options: OutletEntryOptions): Promise<Entry> {
  const { storeId, forceDownload, onProgress, signal = outletLaunchSignal() } = options;
  // Not awaited yet, so the session check runs while the saved status is read.
  const session = attempt('[outlet-entry] Could not check the server session', ensureActiveServerSession);
  const local = await readLocalStatus(storeId);
  const { authMode, isAuthenticated } = useAuthStore.getState();
  // A forced download rules out the saved copy, so a cloud failure then ends the entry.
  const hasFallback = isSavedHere(local) && isAuthenticated && !forceDownload;
  // A check that takes over four seconds gives undefined here, which counts as no usable session.
  const state = await (hasFallback ? withTimeoutOr(session, CLOUD_PATIENCE_MS, undefined) : session);
  const sessionUsable = state !== undefined && isServerSessionUsable(state);
  const cachedOpen = canOpenCachedOutletWithoutServerSession({
    authMode,
    isAuthenticated,
    hasStoreRow: local.available,
    hasBootstrapMetadata: local.metadata !== null,
    forceDownload,
    serverSessionUsable: sessionUsable,
  });
  // When the saved copy may open without a session, the cloud is left out. With no fallback this
  // is true even offline, so the download is still tried and its error shown. Otherwise the
  // network decides.
  const withCloud = !cachedOpen && (!hasFallback || (await isOnline()));
  function report(progress: OutletEntryProgress): void {
    // A cancelled entry must not write its message over that of a later launch.
    if (signal?.aborted) return;
    setOutletLaunchMessage(progress.message);
    onProgress?.(progress);
  }
  // The signal comes after the spread, so that the running launch's signal fills in for an absent
  // one.
  return { ...options, signal, report, hasFallback, withCloud, sessionUsable };
}

/** Opens the outlet without routing. When it throws before the download has ended, the last outlet is untouched. */
export async function enterOutlet(options: OutletEntryOptions): Promise<OutletEntryResult> {
  const { storeId } = options;
  const entry = await beginEntry(options);
  if (entry.withCloud) entry.report({ stage: 'device', message: 'Checking this device…' });
  else goOnWithSavedCopy(entry);
  // Comes before any change, so a device known to be refused leaves the current outlet as it is.
  if (await isDeviceWalled(entry)) return { storeId, deviceRequiresAuth: true };

  // The order of nesting matters: sync stays paused across all attempts, while each attempt takes
  // a database turn of its own and runs openSnapshot from the start.
  const label = `outlet-entry:${storeId}`;
  const turn = () => withDbTurn('bootstrap', label, () => openSnapshot(entry), { stealExclusiveOnTimeout: true });
  const result = await withSyncPaused(() => withUnbrickRetry(label, turn));
  if (result.deviceRequiresAuth) return result;

  // withCloud is read again here because openSnapshot may have turned it false. If the saved copy
  // was opened while the session is still usable, neither branch runs.
  if (entry.withCloud) await levelWithCloud(entry, result.download?.status === 'updated');
  else if (!entry.sessionUsable) requireOnlineLogin(REAUTH_AFTER_CACHED_OPEN);
  return result;
}
