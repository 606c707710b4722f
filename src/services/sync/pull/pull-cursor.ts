// The two times kept for each outlet: up to when its changes are here, and when a sync last succeeded.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { HOUR_MS, MINUTE_MS, nowIso, nowMs, parseTimeMs, toIso } from '#lib/time.ts';
import { latestCloudMs, toCloudTime } from '#services/cloud/clock.ts';
import {
  lastPullAtKeyForStore,
  lastSuccessfulSyncAtKeyForStore,
  lastSyncCloudTimeKeyForStore,
  SYNC_STATE_KEYS,
  successfulSyncFreshnessKeys,
} from '#services/outbox/state-keys.ts';

export const FUTURE_CURSOR_TOLERANCE_MINUTES = 2;
export const CURSOR_SAFETY_WINDOW_HOURS = 336;
export const LONG_OFFLINE_BOOTSTRAP_THRESHOLD_HOURS = 24;

type StoreId = string | null | undefined;

const { LAST_PULL_AT, LAST_SUCCESSFUL_SYNC_AT } = SYNC_STATE_KEYS;

const rewindKey = (storeId: string) => `sync:pull_rewound:${storeId}`;

/** The outlet's own key replaces the one that all outlets once shared. */
function writeOwnKey(ownKey: string | null, sharedKey: string, value: string, db?: LocalDb): Promise<void> {
  return withDbTransaction(
    async (db) => {
      await setAppState(ownKey ?? sharedKey, value, db);
      if (ownKey) await deleteAppState(sharedKey, db);
    },
    { db },
  );
}

export const writePullCursor = (value: string, storeId: StoreId, db?: LocalDb): Promise<void> =>
  writeOwnKey(storeId ? lastPullAtKeyForStore(storeId) : null, LAST_PULL_AT, value, db);

/** A time of the cloud, and so never later than that. A slow clock here must not take it back to what has been read. */
export async function advancePullCursor(serverTime: unknown, storeId: string, db?: LocalDb): Promise<void> {
  const ms = parseTimeMs(serverTime);
  if (ms !== null) await writePullCursor(toIso(Math.min(ms, latestCloudMs())), storeId, db);
}

export async function readPullCursor(storeId: StoreId): Promise<string | null> {
  const own = storeId && (await getAppState(lastPullAtKeyForStore(storeId)));
  if (own) return own;
  const shared = await getAppState(LAST_PULL_AT);
  if (shared && storeId) await writePullCursor(shared, storeId);
  return shared;
}

export const clearPullCursor = (storeId: StoreId, db?: LocalDb): Promise<void> =>
  deleteAppState(storeId ? [lastPullAtKeyForStore(storeId), rewindKey(storeId), LAST_PULL_AT] : LAST_PULL_AT, db);

/** The outlet is pulled by time from here on, and not by the feed, until it has caught up again. */
export const setPullRewind = (to: string, storeId: string, db?: LocalDb): Promise<void> =>
  setAppState(rewindKey(storeId), to, db);

/** The feed can't go back to a time. */
export function rewindPullCursor(to: string, storeId: string): Promise<void> {
  return withDbTransaction(async (db) => {
    await writePullCursor(to, storeId, db);
    await setPullRewind(to, storeId, db);
  });
}

export const readPullRewind = (storeId: string): Promise<string | null> => getAppState(rewindKey(storeId));

export const isPullRewound = async (storeId: string): Promise<boolean> => (await readPullRewind(storeId)) !== null;

export const endPullRewind = (storeId: string, db?: LocalDb): Promise<void> => deleteAppState(rewindKey(storeId), db);

export async function readLastSuccessfulSyncAt(storeId: StoreId): Promise<number | null> {
  const times = await Promise.all(successfulSyncFreshnessKeys(storeId).map((key) => getAppState(key)));
  return Math.max(0, ...times.map((time) => parseTimeMs(time) ?? 0)) || null;
}

export async function writeLastSuccessfulSyncAt(storeId: StoreId, value = nowIso(), db?: LocalDb): Promise<void> {
  await writeOwnKey(storeId ? lastSuccessfulSyncAtKeyForStore(storeId) : null, LAST_SUCCESSFUL_SYNC_AT, value, db);
  if (storeId) await setAppState(lastSyncCloudTimeKeyForStore(storeId), toCloudTime(value), db);
}

export function evaluatePullCursor(
  cursor: string | null | undefined,
  now = nowMs(),
): { ok: true; cursor: string } | { ok: false; reason: 'missing' | 'invalid' | 'future' } {
  if (!cursor?.trim()) return { ok: false, reason: 'missing' };
  const ms = parseTimeMs(cursor);
  if (ms === null) return { ok: false, reason: 'invalid' };
  return ms > now + FUTURE_CURSOR_TOLERANCE_MINUTES * MINUTE_MS
    ? { ok: false, reason: 'future' }
    : { ok: true, cursor };
}

export const safetyWindowCursorIso = (now = nowMs()): string => toIso(now - CURSOR_SAFETY_WINDOW_HOURS * HOUR_MS);

export const shouldAttemptLongOfflineBootstrap = (lastSuccessAt: number | null, now = nowMs()): boolean =>
  lastSuccessAt !== null && now - lastSuccessAt >= LONG_OFFLINE_BOOTSTRAP_THRESHOLD_HOURS * HOUR_MS;
