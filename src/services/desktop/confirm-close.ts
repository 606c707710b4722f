import { withTimeoutOr } from '#lib/async.ts';
import { leavePageFor } from '#platform/navigation.ts';
import { signOutBeforeAppUpdate, signOutOnAppQuit } from '#services/auth/session/shutdown.ts';
import { countChangesWaiting } from '#services/outbox/whole-changes.ts';
import { enableCustomerDisplay, isCustomerDisplayEnabled } from '#services/till/customer-display.ts';
import { isPendingSaleGuardActive } from '#services/till/session/pending-sale.ts';
import { flushTillPersist } from '#services/till/session/persistence.ts';
import { useDesktopHostQuitConfirmStore } from './quit-confirm-store.ts';
import { buildQuitConfirmReasons, type QuitConfirmReason, summarizeQuitQueue } from './quit-reasons.ts';

const TAG = '[DesktopHostLifecycle]';
const SUMMARY_WAIT_MS = 700;
const UNKNOWN_WORK: QuitConfirmReason[] = [{ id: 'work-in-progress', label: 'Unfinished work on this till' }];

/** Null when the outbox cannot be counted. */
async function readReasons(salePending: boolean): Promise<QuitConfirmReason[] | null> {
  try {
    return buildQuitConfirmReasons({ salePending, ...summarizeQuitQueue(await countChangesWaiting()) });
  } catch (error) {
    console.warn(`${TAG} Could not read sync summary:`, error);
    return null;
  }
}

async function mayQuit(): Promise<boolean> {
  await flushTillPersist();
  // The installer is already waiting, and what is unsent has been backed up.
  if (globalThis.__POS_UPDATING__) return true;
  const salePending = isPendingSaleGuardActive();
  const reading = readReasons(salePending);
  const known = salePending
    ? buildQuitConfirmReasons({ salePending, waiting: 0, attention: 0 })
    : await withTimeoutOr(reading, SUMMARY_WAIT_MS, undefined);
  if (known?.length === 0) return true;

  const dialog = useDesktopHostQuitConfirmStore.getState();
  const answer = dialog.open({ reasons: known ?? UNKNOWN_WORK, loading: known === undefined });
  // A count that comes after the user's answer must not speak for a later dialog.
  const late = await Promise.race([answer.then(() => undefined), reading]);
  if (late?.length === 0) dialog.resolve(true);
  else if (late !== undefined) dialog.updateReasons(late ?? known ?? UNKNOWN_WORK);
  return answer;
}

/** The page's answer when the host wants to close the window. No failure may trap the user in it. */
export async function confirmClose(): Promise<boolean> {
  let quit = false;
  const ask = async () => {
    quit = await mayQuit();
  };
  await (globalThis.__POS_UPDATING__ ? ask() : leavePageFor(ask)).catch((error) => {
    console.warn(`${TAG} confirmClose failed, allowing close:`, error);
    quit = true;
  });
  const signOut = globalThis.__POS_UPDATING__ ? signOutBeforeAppUpdate : signOutOnAppQuit;
  if (quit) await signOut().catch((error) => console.warn(`${TAG} Sign-out failed:`, error));
  // A quit has closed the customer's window before the till was asked.
  else if (isCustomerDisplayEnabled()) void enableCustomerDisplay();
  return quit;
}
