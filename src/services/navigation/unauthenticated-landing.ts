/*
 * Decides whether a signed-out user starts at login or at the welcome screen, by looking for
 * traces of earlier use on the device. The lookup goes from stored outlet ids to the local
 * database, and a find is remembered in `knownAsSetUp`. Synchronous callers read that flag alone,
 * so they get the welcome screen until a lookup has found something. Navigation waits for the
 * lookup and compares the address from before with the one after.
 */
import { withLocalDb } from '#db/connection.ts';
import { sleep, withTimeoutOr } from '#lib/async.ts';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { router, useAddress } from '#platform/navigation.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { useAuthStore } from '#state/auth-store.ts';

type UnauthenticatedLanding = '/auth/login' | '/auth/welcome';

const VISITED_KEY = 'auth:has_visited';
const OUTLET_KEY = /^vuno_secure_current_store_(id__|ids_)/;
const RECHECK_MS = 150;
const DATABASE_WAIT_MS = 2000;

/** Only "set up" is cached: a device that isn't set up yet may be a moment later. */
let knownAsSetUp = false;

async function databaseHoldsAnybody(): Promise<boolean> {
  const row = attempt('[Landing] Could not read the local database', () =>
    withLocalDb((db) => db.first('SELECT 1 FROM stores UNION ALL SELECT 1 FROM users LIMIT 1')),
  );
  // A read that takes longer than 2000 ms counts as finding nobody, so a slow database can't hold
  // up the landing.
  return Boolean(await withTimeoutOr(row, DATABASE_WAIT_MS, null));
}

export async function hasDevicePriorSetup(): Promise<boolean> {
  if (await secureStorage.getCurrentStoreId()) return true;
  if (keyValueStorage.keys().some((key) => OUTLET_KEY.test(key))) return true;
  if (await databaseHoldsAnybody()) return true;
  // Reached only when nothing was found; the database gets one more look after 150 ms. At worst
  // the two reads and the pause take about 4150 ms.
  await sleep(RECHECK_MS);
  return databaseHoldsAnybody();
}

export const hasReturningWelcomeVisitor = (): boolean => keyValueStorage.getItem(VISITED_KEY) === '1';

export function markAppVisited(): void {
  attemptSync('[Landing] Could not note the visit', () => keyValueStorage.setItem(VISITED_KEY, '1'));
}

/** Which button is the primary one on the welcome screen. */
export function resolveWelcomeCtaHierarchy(): 'login-primary' | 'signup-primary' {
  // Asking changes the answer: the first call notes the visit and gives `signup-primary`, and once
  // that is stored the next gives `login-primary`. Ask once for each showing.
  if (hasReturningWelcomeVisitor()) return 'login-primary';
  markAppVisited();
  return 'signup-primary';
}

export const getCachedUnauthenticatedLanding = (): UnauthenticatedLanding =>
  knownAsSetUp ? '/auth/login' : '/auth/welcome';

export function resetUnauthenticatedLandingCache(): void {
  knownAsSetUp = false;
}

export async function resolveUnauthenticatedLanding(): Promise<UnauthenticatedLanding> {
  // A lookup that finds nothing leaves the flag false, so the next call looks again.
  if (!knownAsSetUp && (await hasDevicePriorSetup())) {
    knownAsSetUp = true;
    markAppVisited();
  }
  return getCachedUnauthenticatedLanding();
}

export const primeUnauthenticatedLanding = (): void => void resolveUnauthenticatedLanding();

/** Does nothing if the user navigated or signed in during the lookup. */
export async function navigateToUnauthenticatedLanding(): Promise<void> {
  const from = useAddress.getState();
  const landing = await resolveUnauthenticatedLanding();
  if (useAddress.getState() === from && !useAuthStore.getState().isAuthenticated) router.replace(landing);
}
