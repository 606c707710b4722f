/*
 * Moves a device onto newer app files and restarts it, by one of three routes: the native update
 * service on a phone, the desktop host's service, or the browser's. updateAppAndWait reports
 * progress and turns errors into a result, refreshWebAppFiles makes a backup first, and
 * loadNewestAppFiles picks the route. An untilFree given to updateAppAndWait is handed down to
 * whichever route is taken, to be awaited before the running version goes.
 */
import { attempt } from '#lib/attempt.ts';
import { getNativePlatform } from '#platform/native.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { backUpBeforeUpdate } from '#services/updates/before-update.ts';
import type { WebRelease } from '#services/updates/web-release.ts';
import {
  clearAttention,
  failed,
  type OnProgress,
  type QuickFixResult,
  reporterFor,
  TAG,
  type UntilFree,
} from './steps.ts';
import { getRecoveryRuntime, updateStillNeeded } from './texts.ts';

async function restartPhoneApp(untilFree?: UntilFree): Promise<boolean> {
  const { updateService } = await import('#services/updates/update-service.ts');
  const { error } = updateService.isUpdatesEnabled() ? await updateService.checkAndDownloadUpdate() : {};
  // The reload below still follows, so an error returned by the check costs the new version but
  // not the restart.
  if (error) console.warn(`${TAG} Native OTA check failed during recovery`, error);
  await untilFree?.();
  const restart = () => updateService.reloadApp().then(() => true);
  return (await attempt(`${TAG} Native reload unavailable; continuing in-process`, restart)) ?? false;
}

const browserUpdates = async () => (await import('#services/updates/pwa-update-service.ts')).pwaUpdateService;

/**
 * Only a phone signs out. False when there was nothing to install, so that the page stays. A browser reloads either way,
 * with the files fetched afresh where the site has none that are newer.
 */
export async function loadNewestAppFiles(untilFree?: UntilFree): Promise<boolean> {
  if (getNativePlatform()) return restartPhoneApp(untilFree);
  // No untilFree is passed on here, because refreshWebAppFiles handles the browser itself when
  // there may be one to wait for.
  if (!isDesktopHost()) return (await browserUpdates()).applyUpdate();
  const { desktopHostUpdateService } = await import('#services/updates/desktop-update-service.ts');
  return desktopHostUpdateService.applyUpdate({ beforeInstall: untilFree });
}

export async function refreshWebAppFiles(untilFree?: UntilFree): Promise<boolean> {
  await backUpBeforeUpdate(`${TAG} Pending-upload backup failed before forced update:`);
  if (getNativePlatform() || isDesktopHost()) return loadNewestAppFiles(untilFree);
  const { assertFetched } = await import('#services/updates/web-release.ts');
  // The release is checked before anybody is asked to wait: if assertFetched throws, untilFree is
  // not called and the till is not taken.
  const beforeReload = async (release: WebRelease) => {
    await assertFetched(release);
    await untilFree?.();
  };
  return (await browserUpdates()).applyUpdate({ keepCachedApp: true, beforeReload });
}

/** The version that runs sells on until the new one is there. */
export async function updateAppAndWait(onProgress?: OnProgress, untilFree?: UntilFree): Promise<QuickFixResult> {
  const report = reporterFor(onProgress);
  report('receiving', 'Getting the latest update…');
  const takeTheTill = async () => {
    await untilFree?.();
    report('updating_app', 'Opening the new version…');
  };
  try {
    // False ends as a failure with the text of updateStillNeeded, and the attention is left
    // standing because clearAttention is not reached.
    if (!(await refreshWebAppFiles(takeTheTill))) return failed(report, updateStillNeeded());
    clearAttention();
    return { ok: true, reloading: true, runtime: getRecoveryRuntime() };
  } catch (error) {
    return failed(report, error, 'Could not update the app. Try again.');
  }
}
