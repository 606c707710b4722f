// Remembers, for each outlet, that its feed can't go on before it has been downloaded again.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';
import { HOUR_MS, MINUTE_MS, nowMs, parseTimeMs, SECOND_MS, toIso } from '#lib/time.ts';
import { asRecord, clamp } from '#lib/values.ts';

export const SYNC_RECOVERY_STATE_KEY_PREFIX = 'sync:recovery_state:';

export interface SyncRecoveryState {
  version: 1;
  mode: 'steady' | 'bootstrap_required' | 'bootstrap_deferred' | 'upgrade_committed_refresh_pending';
  code: string | null;
  /** The cursor that the cloud refused. */
  blockedCursor: string | null;
  firstSeenAt: string;
  lastAttemptAt: string;
  nextAttemptAt: string;
  attempts: number;
  /** Sales and stock changes that were still unsent when the attempt was put off. */
  criticalPending: number;
  lastError: string | null;
}

type Previous = SyncRecoveryState | null | undefined;
type StoreId = string | null | undefined;

export const syncRecoveryStateKeyForStore = (storeId: string): string => SYNC_RECOVERY_STATE_KEY_PREFIX + storeId;

export async function getSyncRecoveryState(storeId: StoreId, db?: LocalDb): Promise<SyncRecoveryState | null> {
  if (!storeId) return null;
  const state: Partial<SyncRecoveryState> = asRecord(await getAppState(syncRecoveryStateKeyForStore(storeId), db));
  return state.version === 1 && state.mode && state.firstSeenAt ? (state as SyncRecoveryState) : null;
}

export async function setSyncRecoveryState(storeId: StoreId, state: SyncRecoveryState, db?: LocalDb): Promise<void> {
  if (storeId) await setAppState(syncRecoveryStateKeyForStore(storeId), JSON.stringify(state), db);
}

export async function clearSyncRecoveryState(storeId: StoreId, db?: LocalDb): Promise<void> {
  if (storeId) await deleteAppState(syncRecoveryStateKeyForStore(storeId), db);
}

export const isSyncRecoveryPending = (state: Previous): boolean => !!state && state.mode !== 'steady';

const MAX_BACKOFF_MS = HOUR_MS;
const FIRST_URGENT_WAIT_MS = 5 * SECOND_MS;

export function shouldAttemptSyncRecovery(state: Previous, now = nowMs()): boolean {
  // A last try that lies ahead means that the clock has gone back.
  const wasSetBack = now < (parseTimeMs(state?.lastAttemptAt) ?? now);
  return isSyncRecoveryPending(state) && (wasSetBack || now >= (parseTimeMs(state?.nextAttemptAt) ?? now));
}

export const getSyncRecoveryBackoffMs = (attempts = 1): number =>
  Math.min(MAX_BACKOFF_MS, 5 * MINUTE_MS * 2 ** (clamp(Math.floor(attempts) || 1, 1, 6) - 1));

function dueNow(
  mode: SyncRecoveryState['mode'],
  code: string | null,
  previous: Previous,
  now: number,
): SyncRecoveryState {
  return {
    version: 1,
    mode,
    code,
    blockedCursor: previous?.blockedCursor ?? null,
    firstSeenAt: previous?.firstSeenAt ?? toIso(now),
    lastAttemptAt: toIso(now),
    nextAttemptAt: toIso(now),
    attempts: (previous?.attempts ?? 0) + 1,
    criticalPending: previous?.criticalPending ?? 0,
    lastError: null,
  };
}

export function createBootstrapRequiredState(refusal: {
  code?: string | null;
  blockedCursor?: string | null;
  previous?: Previous;
  now?: number;
}): SyncRecoveryState {
  const state = dueNow('bootstrap_required', refusal.code ?? null, refusal.previous, refusal.now ?? nowMs());
  return { ...state, blockedCursor: refusal.blockedCursor ?? state.blockedCursor };
}

export function createDeferredRecoveryState(deferral: {
  previous?: Previous;
  criticalPending?: number;
  error?: string | null;
  now?: number;
}): SyncRecoveryState {
  const { previous, now = nowMs() } = deferral;
  const attempts = previous?.attempts ?? 1;
  // Nobody can sell until it is there.
  const isUrgent = isOutletMissing(previous);
  const waitMs = isUrgent
    ? Math.min(MAX_BACKOFF_MS, FIRST_URGENT_WAIT_MS * 2 ** (attempts - 1))
    : getSyncRecoveryBackoffMs(attempts);
  return {
    ...dueNow('bootstrap_deferred', previous?.code ?? null, previous, now),
    nextAttemptAt: toIso(now + waitMs),
    attempts: attempts + Number(isUrgent),
    criticalPending: Math.max(0, deferral.criticalPending ?? previous?.criticalPending ?? 0),
    lastError: deferral.error ?? null,
  };
}

const UPGRADE_CODE = 'UPGRADE_COMMITTED_REFRESH_PENDING';

export const createUpgradeRefreshPendingState = (previous?: Previous, now = nowMs()): SyncRecoveryState =>
  dueNow('upgrade_committed_refresh_pending', UPGRADE_CODE, previous, now);

const OUTLET_MISSING_CODE = 'OUTLET_MISSING';

/** For a new database: the feed would bring the goods, but not the members, and nobody could unlock the till offline. */
export const createOutletMissingState = (): SyncRecoveryState =>
  dueNow('bootstrap_required', OUTLET_MISSING_CODE, null, nowMs());

/** Checks the code rather than the mode, because a deferral changes the mode. */
export const isOutletMissing = (state: Previous): boolean => state?.code === OUTLET_MISSING_CODE;

const SET_BACK_CODE = 'CLOUD_SET_BACK';

/** The cloud has come back from a backup: its feed is another one, in which the cursor means nothing. */
export const createSetBackState = (previous?: Previous): SyncRecoveryState =>
  dueNow('bootstrap_required', SET_BACK_CODE, previous, nowMs());

export const wasCloudSetBack = (state: Previous): boolean => state?.code === SET_BACK_CODE;

/** Only a download will do, whatever the cloud says of the cursor. */
export const isFeedNoHelp = (state: Previous): boolean => state?.code === UPGRADE_CODE || isOutletMissing(state);
