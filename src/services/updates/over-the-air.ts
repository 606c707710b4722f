// Updates that a phone app takes without an installer. Elsewhere they are simply not enabled.
import { createSignal } from '#lib/signal.ts';
import { DAY_MS, MINUTE_MS, msSince, nowMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage, firstNumber } from '#lib/values.ts';
import { getNativePlatform, onNativeForeground } from '#platform/native.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { APP_VERSION } from '#platform/version.ts';
import { signOutBeforeAppUpdate } from '#services/auth/session/shutdown.ts';
import { backUpBeforeUpdate } from './before-update.ts';
import { TAG } from './channel.ts';

const LAST_CHECK_KEY = 'last_update_check';
const NOT_ENABLED = 'Updates not available in development mode';
const KB = 1024;

export interface UpdateCheckResult {
  updateAvailable: boolean;
  currentVersion: string;
  /** The client's own answer. */
  updateInfo?: unknown;
  error?: string;
}

/**
 * The base of each answer below, so `currentVersion` is filled in even when a check fails. It
 * carries no `error`, so a skipped check reads like one that found nothing.
 */
const NO_UPDATE: UpdateCheckResult = { updateAvailable: false, currentVersion: APP_VERSION };

const found = createSignal<UpdateCheckResult>(TAG);
/**
 * One flag for the whole module. A second caller is turned away with an error; it does not wait
 * for the running check or share its result.
 */
let isChecking = false;

export function enabledClient() {
  const client = getNativePlatform()?.overTheAir;
  return client?.isEnabled ? client : null;
}

export const isUpdatesEnabled = (): boolean => enabledClient() !== null;

export const addUpdateListener = found.subscribe;

/**
 * A client that fails is reported in `error` and not thrown, so callers have to look at that
 * field.
 */
export async function checkForUpdates(): Promise<UpdateCheckResult> {
  const client = enabledClient();
  if (isChecking) return { ...NO_UPDATE, error: 'Update check already in progress' };
  if (!client) return { ...NO_UPDATE, error: NOT_ENABLED };
  // No await stands between the test of this flag and the setting of it, so two calls cannot both
  // get through.
  isChecking = true;
  let result: UpdateCheckResult;
  try {
    const updateInfo = await client.check();
    result = { ...NO_UPDATE, updateAvailable: updateInfo.isAvailable, updateInfo };
  } catch (error) {
    result = { ...NO_UPDATE, error: errorMessage(error, 'Failed to check for updates') };
  }
  // Before the listeners hear of it: one of them checks again, and must not be turned away.
  isChecking = false;
  if (result.updateAvailable) found.emit(result);
  return result;
}

export async function checkWithThrottle(minutes = 60): Promise<UpdateCheckResult> {
  try {
    const last = firstNumber(keyValueStorage.getItem(LAST_CHECK_KEY));
    const since = msSince(last) / MINUTE_MS;
    // With 60 minutes and a last check 12.5 minutes ago, 12.5 < 60 skips the client altogether.
    if (since < minutes) {
      console.info(`${TAG} Skipping check, last check was ${since.toFixed(1)} mins ago`);
      return NO_UPDATE;
    }
    const result = await checkForUpdates();
    // A check that ended in an error leaves the old time in place, so the next call tries again at
    // once instead of waiting out the interval.
    if (!result.error) keyValueStorage.setItem(LAST_CHECK_KEY, String(nowMs()));
    return result;
  } catch (error) {
    return { ...NO_UPDATE, error: errorMessage(error, 'Failed to check with throttle') };
  }
}

/**
 * There is no timer: it checks at the start and whenever `onNativeForeground` calls back, and the
 * throttle holds back what comes too soon. The default day becomes 1440 minutes.
 */
export function startBackgroundUpdateCheck(intervalMs = DAY_MS): () => void {
  const check = () => void checkWithThrottle(intervalMs / MINUTE_MS);
  check();
  return onNativeForeground(check);
}

/**
 * Asks the client afresh and does not go through `checkForUpdates`, so neither its flag nor its
 * listeners are involved. Success means the update is fetched; running it still takes `reloadApp`.
 */
export async function downloadAndInstallUpdate(): Promise<{ success: boolean; error?: string }> {
  const client = enabledClient();
  if (!client) return { success: false, error: NOT_ENABLED };
  try {
    if (!(await client.check()).isAvailable) return { success: false, error: 'No updates available' };
    if (!(await client.fetch()).isNew) return { success: false, error: 'Update already installed' };
    // Last: nobody is signed out for an update that never comes.
    await signOutBeforeAppUpdate();
    return { success: true };
  } catch (error) {
    return { success: false, error: errorMessage(error, 'Failed to download update') };
  }
}

export async function checkAndDownloadUpdate() {
  const { updateAvailable, error } = await checkForUpdates();
  // With nothing to download, the check's own error is passed on, so the one `error` field serves
  // both steps.
  const download = updateAvailable ? await downloadAndInstallUpdate() : { success: false, error };
  return { updateAvailable, downloaded: download.success, readyToReload: download.success, error: download.error };
}

/**
 * The backup comes first, because the reload ends the running code. Unlike the functions above,
 * this one throws when it fails.
 */
export async function reloadApp(): Promise<void> {
  await backUpBeforeUpdate(`${TAG} Pending-upload backup failed before reload; continuing:`);
  try {
    const client = getNativePlatform()?.overTheAir;
    if (!client) throw new UserError(NOT_ENABLED);
    await client.reload();
  } catch (error) {
    console.error(`${TAG} Could not reload:`, error);
    throw error;
  }
}

export function formatUpdateSize(bytes?: number | null): string {
  // Zero counts as unknown too, like null and undefined.
  if (!bytes) return 'Unknown size';
  // The border is 1,048,576 bytes: 1536 gives "1.5 KB" and 1,572,864 gives "1.5 MB".
  return bytes < KB * KB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / KB / KB).toFixed(1)} MB`;
}
