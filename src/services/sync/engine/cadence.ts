// How often sync ought to run just now, and why. Recorded with each cycle for the diagnostics.
import { MINUTE_MS, nowMs, parseTimeMs } from '#lib/time.ts';
import { getCachedNetworkStatus } from '#platform/network.ts';
import type { BackgroundSyncConfig, SyncCadence } from '#services/outbox/cycle-result.ts';
import { getBackgroundSyncConfig } from '#services/outbox/schedule.ts';
import { socketService } from '../socket/socket-service.ts';
import { breakerWaitMs } from './circuit-breaker.ts';

const MINUTES = { online: 5, partition: 2, offline: 15, overnight: 30 };
/**
 * The range runs over midnight, so an hour belongs to it when it passes either bound: 23 and 4 are
 * night, 5 is not.
 */
const NIGHT = { from: 22, until: 5 };

/**
 * The first match wins: being offline outweighs the night, and the socket counts only by day.
 */
function reasonNow(isOnline: boolean): keyof typeof MINUTES {
  if (!isOnline) return 'offline';
  const hour = new Date(nowMs()).getHours();
  if (hour >= NIGHT.from || hour < NIGHT.until) return 'overnight';
  return socketService.isConnected() ? 'online' : 'partition';
}

export function computeSyncCadence(
  { isOnline } = getCachedNetworkStatus(),
  schedule: BackgroundSyncConfig = getBackgroundSyncConfig(),
): SyncCadence {
  const { overrideIntervalMinutes, overrideReason, overrideExpiresAt } = schedule;
  // An override without a readable expiry never runs out. It comes before the breaker and the
  // network state, so it holds even while either would ask for another interval.
  if (overrideIntervalMinutes !== null && (parseTimeMs(overrideExpiresAt) ?? Infinity) >= nowMs()) {
    // At least one minute, while the result still reports the override as it was set: 0 runs as 1
    // but is recorded as 0.
    const intervalMinutes = Math.max(1, overrideIntervalMinutes);
    return { intervalMinutes, reason: 'override', overrideIntervalMinutes, overrideReason, overrideApplied: true };
  }
  const noOverride = { overrideIntervalMinutes: null, overrideReason: null, overrideApplied: false };
  const waitMs = breakerWaitMs();
  // Rounded up so that the next run does not fall inside the wait: 90 seconds left give 2 minutes.
  if (waitMs > 0) return { intervalMinutes: Math.ceil(waitMs / MINUTE_MS), reason: 'circuit_breaker', ...noOverride };
  const reason = reasonNow(isOnline);
  return { intervalMinutes: MINUTES[reason], reason, ...noOverride };
}
