// What makes a page sync by itself: being shown, getting its network back, taking the lead, and the clock.
import { localDataEvents } from '#db/events.ts';
import { OTHER_TAB } from '#db/tab-relay.ts';
import { unbrickLocalSqlite } from '#db/unbrick.ts';
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { subscribeToNetworkStatus } from '#platform/network.ts';
import { getRuntimeTarget } from '#platform/runtime.ts';
import { getSingleInstanceManager } from '#platform/tabs/single-instance.ts';
import { shouldReleaseSqliteHandleOnHidden, shouldRunVisibilitySync } from '#services/auth/session/visibility-rules.ts';
import { clearDeviceSyncPause, isDeviceSyncPaused } from '#services/outbox/device-pause.ts';
import { startSchedule, stopSchedule } from '#services/outbox/schedule.ts';
import { isSyncPaused, pauseSync, resumeSync } from '#services/outbox/sync-pause.ts';
import { isSyncInProgress, requestSync, triggerThrottledSync } from '#services/outbox/triggers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';

const POLL_MS = 30 * SECOND_MS;
/** Focus, network and power events come in bursts. */
export const EVENT_THROTTLE_MS = 5 * SECOND_MS;

const isVisible = () => globalThis.document?.visibilityState !== 'hidden';

/** Nothing can be sent while nobody is signed in, and the sign-in page need not load the engine. */
export function syncByItself(minIntervalMs: number, trigger = 'manual'): void {
  if (useAuthStore.getState().isAuthenticated && !isSyncPaused()) void triggerThrottledSync(minIntervalMs, trigger);
}

function syncByTheClock(minIntervalMs: number): void {
  if (isVisible() && !isDeviceSyncPaused() && !isSyncInProgress()) syncByItself(minIntervalMs);
}

function syncOnReturn(): void {
  const sessionLocked = useSessionLockStore.getState().isLocked;
  if (!shouldRunVisibilitySync({ visible: isVisible(), syncPaused: isSyncPaused(), sessionLocked })) return;
  clearDeviceSyncPause();
  syncByItself(0);
}

let pausedWhileHidden = false;

function endHiddenPause(): void {
  if (pausedWhileHidden) resumeSync();
  pausedWhileHidden = false;
}

/** A browser may freeze a hidden tab at any moment, so it lets go of the database first. */
function followVisibility(): void {
  if (isVisible()) {
    endHiddenPause();
    syncOnReturn();
  } else if (shouldReleaseSqliteHandleOnHidden(getRuntimeTarget())) {
    if (!pausedWhileHidden) pauseSync();
    pausedWhileHidden = true;
    void attempt('[BackgroundSync Web] Background SQLite release failed', () => unbrickLocalSqlite('pwa-background'));
  }
}

let subscriptions: (() => void)[] = [];

export function unregisterBackgroundSync(): void {
  for (const unsubscribe of subscriptions.splice(0)) unsubscribe();
}

export function registerBackgroundSync(): void {
  if (subscriptions.length > 0) return;
  startSchedule(() => syncByTheClock(0));
  // The throttle is a second shorter than the poll, or a slightly early tick would be dropped and halve the rate.
  const poll = setInterval(() => syncByTheClock(POLL_MS - SECOND_MS), POLL_MS);
  globalThis.document?.addEventListener('visibilitychange', followVisibility);
  const manager = getSingleInstanceManager();
  subscriptions = [
    stopSchedule,
    endHiddenPause,
    () => clearInterval(poll),
    () => globalThis.document?.removeEventListener('visibilitychange', followVisibility),
    // Not throttled: a request made offline a second ago sent nothing.
    subscribeToNetworkStatus(({ isOnline }) => isOnline && syncByItself(0, 'network-online')),
    // A tab becomes leader just after it is shown, when its own sync request has already been refused.
    manager.subscribe((status) => status === 'primary' && syncOnReturn()),
    // Two windows may be in sight. One of them sends what is sold in either.
    localDataEvents.subscribe(({ tables, reason }) => {
      if (reason === OTHER_TAB && tables.includes('sync_queue') && manager.isPrimary()) requestSync();
    }),
  ];
}
