import { attemptSync } from '#lib/attempt.ts';
import { MINUTE_MS, nowMs, parseTimeMs, toIso } from '#lib/time.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { clockSurelySetMs } from '#services/cloud/clock.ts';

export const LAST_MEANINGFUL_ACTIVITY_KEY = 'session:last_meaningful_activity_at';

const WRITE_INTERVAL_MS = MINUTE_MS;

let lastActivityMs: number | null = null;
/** What `clockSurelySetMs` said then. */
let clockSetAtActivity = 0;
let lastWriteMs: number | null = null;

/** Called where real work happens: adding to the cart, taking a payment, counting or receiving stock. */
export function recordMeaningfulActivity(now = nowMs()): void {
  lastActivityMs = now;
  clockSetAtActivity = clockSurelySetMs();
  if (lastWriteMs !== null && now - lastWriteMs < WRITE_INTERVAL_MS) return;
  lastWriteMs = now;
  attemptSync('[SessionPolicy] Failed to persist last activity', () =>
    keyValueStorage.setItem(LAST_MEANINGFUL_ACTIVITY_KEY, toIso(now)),
  );
}

export function seedMeaningfulActivity(now = nowMs()): void {
  lastWriteMs = null;
  recordMeaningfulActivity(now);
}

/**
 * Work in another tab counts too: a forgotten tab must not sign out the one that is selling. Nor must a clock that was put
 * right in mid-work.
 */
export function getLastMeaningfulActivityMs(): number | null {
  const stored = attemptSync('[SessionPolicy] Failed to read last activity', () =>
    parseTimeMs(keyValueStorage.getItem(LAST_MEANINGFUL_ACTIVITY_KEY)),
  );
  const own = lastActivityMs && lastActivityMs + clockSurelySetMs() - clockSetAtActivity;
  return Math.max(stored ?? 0, own ?? 0) || null;
}

export function clearSessionPolicyActivity(): void {
  lastActivityMs = null;
  lastWriteMs = null;
  attemptSync('[SessionPolicy] Failed to clear last activity', () =>
    keyValueStorage.removeItem(LAST_MEANINGFUL_ACTIVITY_KEY),
  );
}
