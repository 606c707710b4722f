// What follows a tap on an outlet: sign-in, the questions, and outlet entry.

import { isDbBusyError } from '#db/errors.ts';
import { unbrickLocalSqlite } from '#db/unbrick.ts';
import { attempt } from '#lib/attempt.ts';
import { confirm, showAlert } from '#platform/alerts.ts';
import type { Path } from '#platform/navigation.ts';
import { isOnline } from '#platform/network.ts';
import { handleApiError } from '#services/auth/handle-api-error.ts';
import { OfflinePasscodeError } from '#services/auth/passcodes/offline-passcode-error.ts';
import { ensureStoredSessionIsActive } from '#services/auth/session/session-expiry.ts';
import { login, loginWithOfflinePasscode } from '#services/auth/sign-in/login.ts';
import {
  clearPendingStoreLogin,
  type PendingStoreLogin,
  readPendingStoreLogin,
} from '#services/auth/sign-in/pending-store-login.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { isServerUnreachableError } from '#services/cloud/api-failures.ts';
import { getLoginFailureDetails } from '#services/cloud/login-failure.ts';
import { offerStorageFix } from '#services/cloud/quick-fix.ts';
import type { StoreDownloadResult } from '#services/sync/download/store/download-store.ts';
import { isSavedHere } from '#services/sync/download/store/local-status.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { enterOutlet, type OutletEntryOptions } from '../entry/enter-outlet.ts';
import { catchUpAtWork } from '../entry/launch.ts';
import { openFailureText, STORE_OPEN_BUSY_HINT } from '../entry/open-failure.ts';
import { deviceWallHref, resolvePostStoreEntryRoute } from '../entry/post-entry.ts';
import { readLocalStatus } from '../entry/saved-copy.ts';
import type { SelectionVariant, StoreChoice } from './store-choices.ts';
import { mayDropOpenSale, mayLeaveCurrentStore } from './switch-check.ts';

export interface SnapshotNotice {
  title: string;
  message: string;
}

/** Where to go now, after the notice where there is one. */
export interface Selection {
  href: Path;
  notice?: SnapshotNotice;
}

interface Watch extends Pick<OutletEntryOptions, 'onProgress' | 'signal'> {
  /** Where the screen asks for a new passcode, when one is due. */
  onSignedIn?(passcode: string): Promise<unknown>;
}

const NO_MEMBERSHIP = 'This outlet is missing its offline membership data. Sign in online once and try again.';
const ACCESS_FAILED = 'Failed to access store. Please try again.';

/**
 * Shows why and answers no in one go, so that the checks below can end with `return refuse(…)`.
 */
function refuse(title: string, message: string): false {
  showAlert(title, message);
  return false;
}

/**
 * Completes a sign-in that was waiting for the choice of an outlet. False means the member stays
 * on the list, having seen an alert where the sign-in was refused.
 */
async function finishSignIn(
  { phone, passcode, offline }: PendingStoreLogin,
  { id, memberId }: StoreChoice,
  { onSignedIn }: Watch,
) {
  try {
    if (!offline) await login(phone, passcode, id);
    else if (memberId) await loginWithOfflinePasscode({ phone, passcode, memberId });
    else return refuse('Sign-in failed', NO_MEMBERSHIP);
  } catch (error) {
    // This error already carries a text for the member; others are first turned into a title and
    // message.
    if (error instanceof OfflinePasscodeError) return refuse('Sign-in failed', error.message);
    const { title, message } = await getLoginFailureDetails(error);
    return refuse(title, message);
  }
  // Reached only after a successful sign-in. A refused one stays pending, so the member can tap
  // again without typing everything anew.
  clearPendingStoreLogin();
  await onSignedIn?.(passcode);
  // Read from the store at this point because the sign-in and the callback have run since; false
  // stops `selectStore` before it touches an outlet.
  return useAuthStore.getState().isAuthenticated;
}

/**
 * Asked only for an outlet that is not saved on this device. It needs a connection, the member's
 * yes and a session, in that order.
 */
async function mayDownload({ name }: StoreChoice): Promise<boolean> {
  if (!(await isOnline())) return refuse('Offline', 'Connect to the internet to download this store to your device.');
  const question = `"${name}" is not available on this device. Download it now? This will fetch all products, inventory, and sample data.`;
  if (!(await confirm('Download Store', question, { confirmText: 'Download' }))) return false;
  // The question may have stood open for a while, so the connection is looked at again before the
  // session is checked.
  if (!(await isOnline())) return refuse('Offline', 'Connect to the internet to download this store.');
  const reason = 'Your session expired. Please sign in again to refresh this store.';
  // A refresh that only failed to reach the cloud leaves the member signed in: the download then says what is wrong.
  return (
    (await ensureStoredSessionIsActive({ reason, source: 'store-selection' })) ||
    useAuthStore.getState().isAuthenticated
  );
}

/**
 * Words the notice after a download. A first download takes precedence over `status`, which only
 * tells a refresh from a rebuild of a copy that was already here.
 */
function noticeOf(
  { name }: StoreChoice,
  isNew: boolean,
  { status, metadata: { counts } }: StoreDownloadResult,
): SnapshotNotice {
  // Stays empty when the download gave no counts, and the text then goes without figures. A single
  // missing count is shown as 0.
  const figures =
    counts &&
    `Products: ${counts.products ?? 0} • Customers: ${counts.customers ?? 0} • Transactions: ${counts.transactions ?? 0}`;
  const withFigures = (text: string, separator: string) => (figures ? text + separator + figures : text);
  if (isNew) {
    return { title: 'Offline snapshot ready', message: withFigures(`"${name}" is now cached for offline use.`, '\n') };
  }
  return status === 'updated'
    ? { title: 'Offline data refreshed', message: withFigures('Latest snapshot downloaded.', ' ') }
    : { title: 'Offline snapshot restored', message: 'We rebuilt the offline cache for this store.' };
}

/**
 * Picks one answer to a failed entry, and the order matters: the first branch that fits wins, and
 * the last takes whatever is left. `firstDownload` changes the wording, and lets an unreachable
 * server be named as the cause.
 */
async function reportFailure(error: unknown, id: string, firstDownload: boolean): Promise<void> {
  // True means the failure has been dealt with there, so a second alert must not follow.
  if (offerStorageFix(error)) return;
  if (firstDownload && isServerUnreachableError(error)) {
    showAlert("Couldn't Download Store", (await getLoginFailureDetails(error)).message);
  } else if (error instanceof ApiError && (error.statusCode === 403 || error.reason)) {
    handleApiError(error, { screen: 'store-selection', storeId: id });
  } else if (isDbBusyError(error)) {
    const label = firstDownload ? 'store-selection-download' : 'store-selection-existing';
    // Wrapped in an attempt so that the member is told to wait even if the reset itself fails.
    await attempt('[StoreSelection] Could not reset the connection', () => unbrickLocalSqlite(label));
    showAlert('Device still saving', STORE_OPEN_BUSY_HINT);
  } else {
    showAlert(firstDownload ? 'Download Failed' : 'Error', openFailureText(error, ACCESS_FAILED));
  }
}

/**
 * Enters the outlet and works out where to go next. `download` is set only when entry fetched a
 * copy, and it decides three things below: the catch-up, the `hydrate` flag and the notice.
 */
async function open(choice: StoreChoice, isNew: boolean, { onProgress, signal }: Watch): Promise<Selection | null> {
  const { id: storeId, name, role: memberRole } = choice;
  const userId = useAuthStore.getState().user?.id;
  try {
    const { deviceRequiresAuth, download } = await enterOutlet({ storeId, userId, onProgress, signal });
    // The device must be let in first, so neither catch-up nor notice comes with this route.
    if (deviceRequiresAuth) return { href: deviceWallHref(storeId, name) };
    // Not awaited, so the outlet opens without waiting for the catch-up to end.
    if (download) void catchUpAtWork(storeId);
    return {
      href: await resolvePostStoreEntryRoute(storeId, { memberRole, hydrate: download !== undefined }),
      notice: download && noticeOf(choice, isNew, download),
    };
  } catch (error) {
    // An aborted entry was called off, so it ends without an alert; the result is null all the
    // same.
    if (!signal?.aborted) await reportFailure(error, storeId, isNew);
    return null;
  }
}

/** Null when the member stays on the list; they have been told why, or chose to. */
export async function selectStore(
  choice: StoreChoice,
  variant: SelectionVariant,
  watch: Watch = {},
): Promise<Selection | null> {
  try {
    // A pending sign-in counts only on the login list; the other variants have a member already.
    const pending = variant === 'login' ? readPendingStoreLogin() : null;
    if (pending && !(await finishSignIn(pending, choice, watch))) return null;
    // The outlet that is already open can be tapped again without questions, since nothing is left
    // behind. For another one, unsent changes are asked about only on 'switch', an open sale on
    // each variant.
    if (choice.id !== activeStoreId()) {
      if (variant === 'switch' && !(await mayLeaveCurrentStore())) return null;
      if (!(await mayDropOpenSale(choice.id))) return null;
    }
    // Read again at the tap instead of trusting the list, as a download may have ended since it
    // was shown. An outlet saved here skips the question and opens offline too.
    const isNew = !isSavedHere(await readLocalStatus(choice.id));
    if (isNew && !(await mayDownload(choice))) return null;
    // Awaited here so that an error thrown while `open` reports a failure still ends in the catch
    // below and not with the caller.
    return await open(choice, isNew, watch);
  } catch (error) {
    console.warn('[StoreSelection] Failed to access the store', error);
    showAlert('Error', ACCESS_FAILED);
    return null;
  }
}
