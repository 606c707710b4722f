/*
 * Checks for an app update on request and leads the user through it. For the kind `ota` the path
 * is check, offer, download and an offer to restart; for others it is check, offer and install.
 * Checking, downloading and installing are separate actions, and whichever is busy supplies the
 * text in `doing`, which also holds off another check.
 */
import { applyUpdate } from '#features/updates/use-app-update-status.ts';
import { errorMessage } from '#lib/values.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import { updateService } from '#services/updates/update-service.ts';
import { checkAppUpdateStatus } from '#services/updates/update-status.ts';
import { useAction } from '#ui/index.ts';

const offer = (title: string, message: string, confirmText: string) =>
  confirm(title, message, { confirmText, cancelText: 'Later' });

async function offerRestart(): Promise<void> {
  const question =
    'The update has been downloaded successfully.\n\nWould you like to restart the app now to apply the update?';
  if (!(await offer('✅ Update Downloaded', question, 'Restart Now'))) return;
  try {
    await updateService.reloadApp();
  } catch (error) {
    console.error('[Settings] Restart failed:', error);
    showInfo('Restart Failed', 'Failed to restart the app. Please close and reopen the app manually.');
  }
}

async function download(): Promise<void> {
  try {
    // Failure comes in two forms: `success` is false, perhaps with a text to show, or the promise
    // rejects and a general text is used.
    const { success, error } = await updateService.downloadAndInstallUpdate();
    // Not awaited, so the download counts as finished while the restart question is still open.
    if (success) void offerRestart();
    else showInfo('Download Failed', error || 'Failed to download update. Please try again later.');
  } catch (error) {
    console.error('Error downloading update:', error);
    showInfo('Download Failed', 'An unexpected error occurred while downloading the update.');
  }
}

async function install(): Promise<void> {
  try {
    await applyUpdate();
  } catch (error) {
    showInfo('Update Failed', errorMessage(error));
  }
}

export function useUpdateCheck() {
  const downloading = useAction(download);
  const installing = useAction(install);
  const checking = useAction(async () => {
    try {
      const { status, kind, title, message } = await checkAppUpdateStatus();
      if (status !== 'update_available') return showInfo(title, message);
      // The button's text and its action are picked as a pair, so the offer always names the step
      // that follows.
      const [answer, next] = kind === 'ota' ? (['Download', downloading] as const) : (['Update', installing] as const);
      // Not awaited either: the check ends while the question is open, and a yes starts the next
      // step under its own busy text.
      void offer(title, message, answer).then((isWanted) => (isWanted ? next.run() : undefined));
    } catch (error) {
      console.error('[Settings] Update check failed:', error);
      showInfo('Error', 'An unexpected error occurred while checking for updates.');
    }
  });
  const doing =
    (checking.busy && 'Checking…') || (downloading.busy && 'Downloading…') || (installing.busy && 'Updating…');
  // While a step runs, a press only returns its text and starts nothing.
  return { doing, check: () => doing || checking.run() };
}
