// The address that the app was opened on, or that a page without its outlet stood on, carried across sign-in and outlet entry.
import { attemptSync } from '#lib/attempt.ts';
import { nowMs } from '#lib/time.ts';
import { isRecord } from '#lib/values.ts';
import { barePath, type Path, uncheckedPath } from '#platform/navigation.ts';
import { tabStorage } from '#platform/storage.ts';
import { isWithin } from './paths.ts';

export const DEEP_LINK_INTENT_TTL_MS = 900_000;
export const DEEP_LINK_MAX_RESTORES = 2;
export const DEEP_LINK_SETTLE_MS = 8000;

const KEY = 'pos:deep-link-intent';
const STORAGE_FAILED = '[DeepLink] Session storage failed';
const LANDING_PATHS = [
  '/',
  '/index',
  '/store',
  '/home',
  '/merchant',
  '/store-selection',
  '/switch-store',
  '/+not-found',
];

interface DeepLinkIntent {
  path: Path;
  at: number;
  arrivedAt?: number;
  attempts?: number;
}

/**
 * A missing or empty path counts as a landing too, and so does anything at or below /auth.
 */
export const isLandingPath = (path: string | null | undefined): boolean =>
  !path || LANDING_PATHS.includes(barePath(path)) || isWithin(barePath(path), '/auth');

/**
 * Takes exactly one leading slash: a browser reads '//host' as the address of another site.
 */
export const isRestorableDeepLink = (path: string): boolean => /^\/(?!\/)/.test(path) && !isLandingPath(path);

const write = (intent: DeepLinkIntent) => attemptSync(STORAGE_FAILED, () => tabStorage.setJson(KEY, intent));

export const clearDeepLinkIntent = (): void => attemptSync(STORAGE_FAILED, () => tabStorage.removeItem(KEY));

/**
 * Checks what storage holds before anyone uses it. A record that is malformed or too old is also
 * removed, so even peekDeepLinkIntent can clear the intent.
 */
function read(now: number): DeepLinkIntent | null {
  const stored = attemptSync(STORAGE_FAILED, () => tabStorage.getJson(KEY));
  if (!isRecord(stored)) return null;
  const { path, at } = stored;
  if (typeof path === 'string' && isRestorableDeepLink(path) && typeof at === 'number') {
    // The limit itself still counts: an age of 900000 ms passes and 900001 does not. The spread
    // keeps arrivedAt and attempts.
    if (now - at <= DEEP_LINK_INTENT_TTL_MS) return { ...stored, path: uncheckedPath(path), at };
  }
  clearDeepLinkIntent();
  return null;
}

export function captureInitialDeepLink(path: string, now = nowMs()): void {
  // A new link replaces the whole record, so its tries and arrival start afresh. A landing path
  // leaves an earlier intent untouched.
  if (isRestorableDeepLink(path)) write({ path: uncheckedPath(path), at: now });
}

export const peekDeepLinkIntent = (now = nowMs()): Path | null => read(now)?.path ?? null;

export const deepLinkArrivedAt = (now = nowMs()): number | null => read(now)?.arrivedAt ?? null;

export function markDeepLinkArrived(now = nowMs()): void {
  const intent = read(now);
  // The spread comes last so that a stored arrivedAt wins over now: the first arrival keeps its
  // time however often this is called.
  if (intent) write({ arrivedAt: now, ...intent });
}

/** Counts one more try. False after too many, which ends a redirect loop. */
export function recordDeepLinkRestore(now = nowMs()): boolean {
  const intent = read(now);
  if (!intent) return false;
  const attempts = (intent.attempts ?? 0) + 1;
  // The first two calls store 1 and 2 and return true; the third makes 3, clears the intent and
  // returns false.
  if (attempts > DEEP_LINK_MAX_RESTORES) clearDeepLinkIntent();
  else write({ ...intent, attempts });
  return attempts <= DEEP_LINK_MAX_RESTORES;
}

interface RestoreInput {
  intent: Path | null;
  pathname: string;
  inAuthFlow: boolean;
  arrivedAt: number | null;
  nowMs?: number;
}

type DeepLinkRestore = { action: 'arrived' | 'clear' } | { action: 'go'; href: Path };

/**
 * Only decides and changes nothing; null means that there is nothing to do.
 */
export function resolveDeepLinkRestore(input: RestoreInput): DeepLinkRestore | null {
  const { intent, pathname, arrivedAt } = input;
  if (!intent || input.inAuthFlow) return null;
  if (barePath(pathname) === barePath(intent)) return arrivedAt === null ? { action: 'arrived' } : null;
  // An arrival does not count as settled for 8000 ms, so being thrown back to a landing page soon
  // after it leads to the link again. Arrived at 9000 and now 10000 gives 'go' on '/home'; arrived
  // at 1000 gives 'clear'.
  const settled = arrivedAt !== null && (input.nowMs ?? nowMs()) - arrivedAt > DEEP_LINK_SETTLE_MS;
  return isLandingPath(pathname) && !settled ? { action: 'go', href: intent } : { action: 'clear' };
}
