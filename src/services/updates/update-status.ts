// "Check for updates": one look, and the dialog that tells what it found.
import { errorMessage } from '#lib/values.ts';
import { APP_VERSION } from '#platform/version.ts';
import { fetchAppReleasePolicyInTime } from './release-policy.ts';
import { updateService } from './update-service.ts';

/**
 * `matchedOverdeck` is set only when the status is "up_to_date".
 */
export interface UpdateStatusResult {
  status: 'up_to_date' | 'update_available' | 'error';
  currentVersion: string;
  latestVersion?: string;
  matchedOverdeck?: boolean;
  /** "apk" stands for every whole release, on the desktop and in the browser too. */
  kind?: 'ota' | 'apk';
  releaseNotes?: string;
  title: string;
  message: string;
}

const AVAILABLE = { status: 'update_available', title: 'Update Available' } as const;
const NEW_VERSION = 'A new version of Tavo POS is available.';

export const upToDateMessage = (versions: { currentVersion: string; latestVersion: string }): string =>
  `You're running the latest version (v${versions.currentVersion}).\n\nThis matches Overdeck (v${versions.latestVersion}).`;

/**
 * Asks the release policy first and then the over-the-air client. A whole release wins when both
 * have something, since the policy's branch returns first.
 */
async function look(currentVersion: string): Promise<UpdateStatusResult> {
  const policy = await fetchAppReleasePolicyInTime(currentVersion);
  // Null wherever over-the-air updates are not enabled, so only the policy decides there.
  const overTheAir = updateService.isUpdatesEnabled() ? await updateService.checkForUpdates() : null;
  const latestVersion = policy?.latestVersion ?? currentVersion;
  const versions = { currentVersion, latestVersion };

  if (policy?.updateAvailable) {
    const { releaseNotes } = policy;
    const paragraphs = [NEW_VERSION, `Current: v${currentVersion}\nNew: v${latestVersion}`, releaseNotes?.trim()];
    // `filter` drops missing or blank notes, so the message does not end in empty lines.
    return { ...AVAILABLE, ...versions, kind: 'apk', releaseNotes, message: paragraphs.filter(Boolean).join('\n\n') };
  }
  if (overTheAir?.updateAvailable && !overTheAir.error) {
    // Names no new version: the policy has announced none, and `latestVersion` merely repeats what
    // it knows.
    return { ...AVAILABLE, ...versions, kind: 'ota', message: `${NEW_VERSION}\n\nCurrent: v${currentVersion}` };
  }
  // Without a policy the text claims no match, and `matchedOverdeck` is false, though the status
  // is still "up_to_date".
  const message = policy
    ? upToDateMessage(versions)
    : `You're running v${currentVersion}.\n\nNo update is available right now.`;
  return { status: 'up_to_date', ...versions, matchedOverdeck: policy !== null, title: 'Up to date', message };
}

/**
 * Turns a throw inside `look` into an "error" result, so the dialog has a title and a message to
 * show.
 */
export const checkAppUpdateStatus = (version = APP_VERSION): Promise<UpdateStatusResult> =>
  look(version).catch((error) => ({
    status: 'error',
    currentVersion: version,
    title: 'Update Check Failed',
    message: errorMessage(error, 'Could not check for updates.'),
  }));
