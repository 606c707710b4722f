// What the refreshers share: when one may overwrite the device's rows with the cloud's.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { sharedDb, withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { MINUTE_MS, msSince, nowIso, parseTimeMs, SECOND_MS } from '#lib/time.ts';
import { firstNumber } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { isEnginePaused, isSyncPaused } from '#services/outbox/sync-pause.ts';
import type { SnapshotList, StoreBootstrapData } from '../download/receiving/snapshot.ts';
import { getBootstrapData } from '../download/receiving/snapshot-request.ts';
import { getOplogCursor } from '../pull/oplog-cursor.ts';
import type { ServerCounts } from './server-counts.ts';

const REFRESH_EVERY_MS = 5 * MINUTE_MS;

/** No sale goes up and no event is written until the cycle ends, so a longer download goes on without it. */
const CYCLE_WAITS_MS = 2 * SECOND_MS;

/** Sums of fractional quantities differ in their last digits with the order of adding. */
const TOLERANCE = 1e-4;

type SkipReason =
  | 'no_store'
  | 'offline'
  | 'pending_outbox'
  | 'no_drift'
  | 'throttled'
  | 'still_downloading'
  | 'empty_server_snapshot'
  | 'incomplete_envelope';

export interface RefreshOutcome {
  applied: number;
  skipped: boolean;
  skipReason?: SkipReason;
}

export interface RefreshOptions {
  serverCounts?: ServerCounts | null;
  /** Refresh without drift, and however recently it was done. */
  force?: boolean;
  /** For whoever follows what is read of the device. */
  reading?: typeof withLocalDb;
}

export const skipped = (skipReason: SkipReason): RefreshOutcome => ({ applied: 0, skipped: true, skipReason });

/** A figure that the cloud left out differs from nothing; one that is no number differs from everything. */
export const differs = (server: unknown, local: number): boolean =>
  server != null && Math.abs((firstNumber(server) ?? Infinity) - local) > TOLERANCE;

export async function isThrottled(stampKey: string): Promise<boolean> {
  const at = parseTimeMs(await getAppState(stampKey));
  return msSince(at) < REFRESH_EVERY_MS;
}

export const stamp = (stampKey: string): Promise<void> => setAppState(stampKey, nowIso());

const isPaused = () => isSyncPaused() || isEnginePaused();

/** Differs once anything has been sent or fetched. */
async function syncPosition(storeId: string): Promise<string> {
  const sent = await sharedDb.first(`SELECT count(*) AS count FROM sync_queue WHERE sync_status = 'synced'`);
  return JSON.stringify([sent, await getOplogCursor(storeId)]);
}

interface SnapshotRefresher {
  stampKey: string;
  /** Of the snapshot, what it writes. */
  lists: readonly SnapshotList[];
  hasUnsentWork(): Promise<boolean>;
  hasDrifted(db: LocalDb): Promise<boolean>;
  /** Returns the rows written; null for a snapshot that lacks them. */
  write(snapshot: StoreBootstrapData): Promise<number | null>;
}

/** When a download last began that has not been written. Failing ones are spaced like those that succeed. */
const triedKeyOf = ({ stampKey }: SnapshotRefresher) => `${stampKey}:tried`;

/** By stamp key: trade went on during the last download, so the next one keeps the cycle waiting, or none might count. */
const overtaken = new Set<string>();

let downloads = 0;

async function downloadAndWrite(storeId: string, refresher: SnapshotRefresher): Promise<RefreshOutcome> {
  await stamp(triedKeyOf(refresher));
  const [position, wasPaused] = [await syncPosition(storeId), isPaused()];
  const snapshot = await getBootstrapData(storeId, refresher.lists);
  if (snapshot?.store.id !== storeId) return skipped('empty_server_snapshot');
  // A download can take minutes. What was exchanged meanwhile is not in it, and the feed would not bring it again.
  if ((isPaused() && !wasPaused) || (await syncPosition(storeId)) !== position) {
    overtaken.add(refresher.stampKey);
    return skipped('pending_outbox');
  }
  const applied = await refresher.write(snapshot);
  if (applied === null) return skipped('empty_server_snapshot');
  if (applied > 0) await stamp(refresher.stampKey);
  await deleteAppState(triedKeyOf(refresher));
  return { applied, skipped: false };
}

export async function refreshFromSnapshot(
  storeId: string,
  { force, reading = withLocalDb }: RefreshOptions,
  refresher: SnapshotRefresher,
): Promise<RefreshOutcome> {
  if (!storeId) return skipped('no_store');
  if (!(await isOnline())) return skipped('offline');
  if (await refresher.hasUnsentWork()) return skipped('pending_outbox');
  if (force) return downloadAndWrite(storeId, refresher);
  if (!(await reading(refresher.hasDrifted))) return skipped('no_drift');
  if (downloads > 0 || (await isThrottled(refresher.stampKey)) || (await isThrottled(triedKeyOf(refresher))))
    return skipped('throttled');

  const mustFinish = overtaken.delete(refresher.stampKey);
  downloads += 1;
  const download = downloadAndWrite(storeId, refresher).finally(() => {
    downloads -= 1;
  });
  const outcome = await (mustFinish ? download : withTimeoutOr(download, CYCLE_WAITS_MS, null));
  if (outcome) return outcome;
  download.catch((error) => console.warn('[localDataIntegrity] Snapshot refresh failed in the background', error));
  return skipped('still_downloading');
}
