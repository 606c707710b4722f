import { nowIso } from '#lib/time.ts';

export type SyncStatus = 'success' | 'partial' | 'failed' | 'skipped';

export interface SyncCadence {
  intervalMinutes: number;
  reason: 'override' | 'circuit_breaker' | 'overnight' | 'online' | 'partition' | 'offline';
  overrideIntervalMinutes: number | null;
  overrideReason: string | null;
  overrideApplied: boolean;
}

export interface BackgroundSyncConfig {
  registered: boolean;
  lastIntervalMinutes: number;
  lastUpdatedAt: string;
  overrideIntervalMinutes: number | null;
  overrideReason: string | null;
  overrideExpiresAt: string | null;
}

/** What failed as a whole. A change that is refused by itself is no fault of the cycle. */
export interface CycleFault {
  uploads: boolean;
  downloads: boolean;
  /** For the person at the till, after "Online …:". */
  cause: string;
}

export interface SyncCycleResult {
  trigger: string;
  didSync: boolean;
  status: SyncStatus;
  /** How many outbox rows were pushed, and with what result. */
  processed: number;
  succeeded: number;
  failed: number;
  queueDepthBefore: number;
  queueDepthAfter: number;
  durationMs: number;
  errorMessage?: string;
  timestamp: string;
  cadence: SyncCadence | null;
  pullSuccess: boolean;
  /** A pull really fetched from the cloud. */
  pullRan: boolean;
  pullError: string | null;
  /** The cloud has more changes than one cycle fetches. */
  pullHasMore?: boolean;
  fault?: CycleFault;
  /** The cloud is well, and waits for a passcode. */
  needsPasscode?: boolean;
  serverTimestamp?: string;
  clockSkewMs?: number;
}

/** The answer to a request that started no cycle. A refusal is never thrown. */
export const skippedResult = (
  trigger: string,
  errorMessage: string | undefined,
  details: Partial<SyncCycleResult> = {},
): SyncCycleResult => ({
  trigger,
  didSync: false,
  status: 'skipped',
  processed: 0,
  succeeded: 0,
  failed: 0,
  queueDepthBefore: 0,
  queueDepthAfter: 0,
  durationMs: 0,
  errorMessage,
  timestamp: nowIso(),
  cadence: null,
  pullSuccess: false,
  pullRan: false,
  pullError: null,
  ...details,
});

export const devicePausedOutcome = (reason: string) =>
  ({ status: 'skipped', errorMessage: `Device access paused (${reason})`, pullError: reason }) as const;
