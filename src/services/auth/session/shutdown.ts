// On the desktop a sign-in never outlives the running app. In a browser it survives a reload, behind the lock.
import { attempt, attemptSync } from '#lib/attempt.ts';
import { getRuntimeTarget, isDesktopHost, type RuntimeTarget } from '#platform/runtime.ts';
import { isPosPwaReloadPasscodeLockEnabled } from '#platform/session-settings.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { markPwaReloadLockRequired, useSessionLockStore } from '#state/session-lock-store.ts';
import { forceLogout, logout } from './sign-out.ts';
import { hasStoredCredentials } from './tokens.ts';

const TAG = '[SessionShutdown]';
/**
 * '1' means the previous run ended through a sign-out or without a session. Every other value
 * counts as unclean, a missing entry included.
 */
const CLEAN_SHUTDOWN_KEY = 'session:clean_shutdown_v1';

function writeMarker(value: '0' | '1'): void {
  attemptSync(`${TAG} Failed to write the marker`, () => keyValueStorage.setItem(CLEAN_SHUTDOWN_KEY, value));
}

export const markCleanShutdown = (): void => writeMarker('1');

export const markUncleanShutdown = (): void => writeMarker('0');

export const shouldPreserveSessionAcrossReload = (runtime: RuntimeTarget): boolean => runtime === 'web-browser';

/**
 * The store flag is checked first, and storage is read only when the flag is false. Tokens can lie
 * in storage while the store does not show a signed-in user, and they count as a session too.
 */
const hasSession = async (): Promise<boolean> => useAuthStore.getState().isAuthenticated || hasStoredCredentials();

/** A sign-out that fails leaves the run marked unclean, so that the next start finishes it. */
async function signOutAndMarkClean(cause: 'quit' | 'update', note: string): Promise<void> {
  if (await hasSession()) {
    console.info(note);
    await logout(cause);
  }
  // Also reached when nobody was signed in, so that a run without a session still ends as clean.
  markCleanShutdown();
}

export const signOutOnAppQuit = (): Promise<void> =>
  attempt(`${TAG} signOutOnAppQuit failed`, () => signOutAndMarkClean('quit', `${TAG} Signing out on app quit`));

export const signOutBeforeAppUpdate = (): Promise<void> =>
  attempt('[AppUpdate] Sign-out before update failed (continuing with update)', () =>
    signOutAndMarkClean('update', '[AppUpdate] Signing out before update'),
  );

async function lockPreservedSession(): Promise<void> {
  const { lock, unlock } = useSessionLockStore.getState();
  // Without the setting or without a session there is nothing to protect, so a lock that is
  // already set is lifted instead of standing in front of no session.
  if (!isPosPwaReloadPasscodeLockEnabled() || !(await hasSession())) return unlock();
  console.info(`${TAG} PWA reload — keeping session and requiring passcode lock`);
  lock('reload');
}

async function signOutAfterCrash(): Promise<void> {
  // The marker is good for one start. Quit writes '1', the next start reads '1' and writes '0' at
  // once; if that run then dies without a sign-out, the start after it reads '0' and clears the
  // session.
  if (keyValueStorage.getItem(CLEAN_SHUTDOWN_KEY) === '1') return markUncleanShutdown();
  if (!(await hasSession())) return;
  console.warn(`${TAG} Unclean exit detected — clearing session`);
  // The marker is left as it is, so the run after a crash counts as unclean until a sign-out on
  // quit or update succeeds.
  await forceLogout('crash', 'Please sign in again.');
}

/** Decides after a page load what happens to the stored session. */
export const applyStartUpRule = (): Promise<void> =>
  attempt(
    `${TAG} enforceLoginAfterUncleanShutdown failed`,
    shouldPreserveSessionAcrossReload(getRuntimeTarget()) ? lockPreservedSession : signOutAfterCrash,
  );

let startUpRule: Promise<void> | undefined;

export function enforceLoginAfterUncleanShutdown(): Promise<void> {
  // The promise is kept, not its result, so callers that arrive while the rule still runs share
  // that run. Off the browser a second run would do harm: the first has turned '1' into '0', and
  // the second would take that for a crash and sign the user out.
  startUpRule ??= applyStartUpRule();
  return startUpRule;
}

/** Returns the function that removes the guard. */
export function installQuitSignOutGuard(): () => void {
  const removal = new AbortController();
  const signedIn = () => useAuthStore.getState().isAuthenticated;
  // A persisted page goes into the back/forward cache and can return with its memory intact, so it
  // needs no lock. Only a page that is really unloaded asks for one.
  globalThis.window?.addEventListener(
    'pagehide',
    (event) => !event.persisted && !isDesktopHost() && signedIn() && markPwaReloadLockRequired(),
    { signal: removal.signal },
  );
  // A hidden page can be ended without a further event, so the marker is set to unclean while
  // there is still time to write it.
  globalThis.document?.addEventListener(
    'visibilitychange',
    () => document.hidden && signedIn() && markUncleanShutdown(),
    {
      signal: removal.signal,
    },
  );
  return () => removal.abort();
}
