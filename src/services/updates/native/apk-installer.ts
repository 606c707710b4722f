// Hands a checked package to Android's installer.
import { attempt } from '#lib/attempt.ts';
import { errorMessage } from '#lib/values.ts';
import { getNativePlatform, requireNativePlatform } from '#platform/native.ts';
import { isNewerVersion } from '../release-policy.ts';
import { type ApkUpdateResult, failure, files, removeFiles, stagingPathOf, TAG } from './apk-files.ts';

/** A new task, which may read and write the file. */
export const APK_INSTALL_INTENT_FLAGS = 0x10000003;
/**
 * Tried in this order; the second is used only when the first throws.
 */
const INSTALL_ACTIONS = ['android.intent.action.VIEW', 'android.intent.action.INSTALL_PACKAGE'];
/**
 * Takes the place of a channel name in stagingPathOf, so packages of all channels share one staged
 * file, tavo-pos-update.apk.
 */
const STAGING_NAME = 'update';
const NO_INSTALLER = 'Could not open the Android installer. Allow installs from this app in Settings.';

export const getInstallDidNotCompleteMessage = (): string =>
  'The update was not installed, and the old version is still here. Do not uninstall the app: tap Update now and finish the install.';

/**
 * Works on a copy in the cache and falls back to the given path when there is no cache folder or
 * the copy fails. A path that is already the staged one must return early, because the remove
 * below would delete the package itself.
 */
async function stageApkForInstaller(path: string): Promise<string> {
  const staged = stagingPathOf(STAGING_NAME);
  if (!staged || staged === path) return path;
  const copy = await attempt(`${TAG} Could not stage APK in cache; installing from download path`, async () => {
    await files().remove(staged);
    await files().copy(path, staged);
    return staged;
  });
  return copy ?? path;
}

async function openInstaller(path: string): Promise<ApkUpdateResult> {
  const data = await files().contentUri(await stageApkForInstaller(path));
  console.info(`${TAG} Opening APK installer:`, data);
  const intent = {
    data,
    type: 'application/vnd.android.package-archive',
    flags: APK_INSTALL_INTENT_FLAGS,
    extra: { 'android.intent.extra.RETURN_RESULT': true },
  };
  // Kept across the loop, so that when both actions fail the message comes from the last one, with
  // NO_INSTALLER as the fallback.
  let lastError: unknown;
  for (const action of INSTALL_ACTIONS) {
    try {
      await requireNativePlatform().startActivity(action, intent);
      return { success: true, installerOpened: true };
    } catch (error) {
      console.warn(`${TAG} Install intent ${action} failed`, error);
      lastError = error;
    }
  }
  return failure(errorMessage(lastError, NO_INSTALLER));
}

/**
 * Errors from staging, the content address or the start of the installer come back as a failure
 * result, so callers check success and need no catch.
 */
export async function installApk(path: string): Promise<ApkUpdateResult> {
  if (!getNativePlatform()) return failure('APK installation only supported on Android');
  const result = await openInstaller(path).catch((error) => {
    console.error(`${TAG} Install error:`, error);
    return failure(errorMessage(error, 'Failed to open installer'));
  });
  // After a success the copy has to stay, as the installer may still be reading it; the next
  // staging replaces it.
  if (!result.success) await removeFiles('Failed to remove the staged APK', stagingPathOf(STAGING_NAME));
  return result;
}

/** The installer also returns when the user backs out of it. */
export async function verifyInstallApplied(targetVersion: string): Promise<ApkUpdateResult> {
  const installed = await requireNativePlatform().getInstalledVersion();
  // Opening the installer proves nothing, so the versions decide. With target 9.0.0, an installed
  // 9.0.0 or higher is a success, while 1.0.0 gives the failure with versionUnchanged.
  if (!isNewerVersion(targetVersion, installed)) return { success: true, installerOpened: true };
  return { ...failure(getInstallDidNotCompleteMessage()), installerOpened: true, versionUnchanged: true };
}
