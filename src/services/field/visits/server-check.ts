// Compares the open visits on this device with the cloud's: a manager may have ended one from the office.
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import { getRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { msSince, nowIso, nowMs, SECOND_MS } from '#lib/time.ts';
import { isOnline } from '#platform/network.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, numeric } from '#services/cloud/reply.ts';
import { readActiveVisit } from '#services/customers/active-visit.ts';
import { countOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { applyMappedRows } from '#services/sync/apply/mapped-row.ts';
import { leftoverEnd } from './end-visit.ts';
import { localActiveIdsMissingFromServer, shouldApplyIncomingVisit, toAgentVisit, type VisitRow } from './visit.ts';

const THROTTLE_MS = 30 * SECOND_MS;
const LIMIT = 200;

const ServerVisit = v.looseObject({
  ...v.entriesFromList(['id', 'agent_user_id', 'customer_id', 'status', 'started_at'], v.string()),
  version: v.nullish(numeric, 1),
});
// A missing list must fail: taken for an empty one, it would end every visit of the outlet.
const Reply = v.looseObject({ data: v.array(ServerVisit) });

/**
 * Kept per outlet. `finishedAt` 0 means that the next call may ask at once, and `unsupported`
 * stays set as long as this module is loaded.
 */
interface Check {
  finishedAt: number;
  running?: Promise<void>;
  unsupported?: boolean;
}

const checks = new Map<string, Check>();

/**
 * A visit with an unsent change is left out, since the cloud may not know of it yet. So is one
 * that began at or after the moment of asking.
 */
const DELIVERED_SQL = `
  SELECT * FROM agent_visits v WHERE store_id = ? AND status = 'active' AND deleted_at IS NULL AND synced = 1
    AND started_at < ?
    AND NOT EXISTS (SELECT 1 FROM sync_queue WHERE entity_type = 'agent_visits' AND entity_id = v.id AND ${SQL_OPEN})`;

/** The open visits that the cloud must know. */
const listDelivered = (storeId: string, before: string, db?: LocalDb) =>
  withLocalDb((db) => db.all<VisitRow>(DELIVERED_SQL, [storeId, before]), db);

/**
 * The list is read again inside the transaction: a visit that was ended or changed here while the
 * answer was on its way no longer fits the query, and is left alone.
 */
async function endVisitsMissingFromServer(storeId: string, missingIds: string[], askedAt: string, db: LocalDb) {
  const rows = (await listDelivered(storeId, askedAt, db)).filter(({ id }) => missingIds.includes(id));
  for (const row of rows) {
    const now = nowIso();
    // Unlike saveEnd, this neither raises the version nor queues anything, so the end is not sent
    // to the cloud as the rep's own.
    await updateRow(
      'agent_visits',
      row.id,
      { ...leftoverEnd(toAgentVisit(row), now), status: 'ended', updated_at: now },
      db,
    );
  }
  return rows.length;
}

async function applyServerVisit(storeId: string, visit: v.InferOutput<typeof ServerVisit>, db: LocalDb) {
  const local = await getRow('agent_visits', visit.id, db);
  // An equal version is skipped too: with 3 here, an incoming 3 changes nothing, while a 4 goes on
  // to the next tests. A reply without a version counts as 1.
  if (local && local.version >= visit.version) return false;
  if (!shouldApplyIncomingVisit({ localStatus: local?.status, incomingStatus: visit.status })) return false;
  // A delete counts even when it has gone up: this answer may be older.
  const ownWord = `entity_type = 'agent_visits' AND entity_id = ? AND (${SQL_OPEN} OR operation = 'delete')`;
  if ((await countOutboxRows(ownWord, [visit.id], db)) > 0) return false;
  // A rep has one open visit at a time here. While another one stands, the incoming visit is
  // refused instead of being put beside it.
  const standing = await readActiveVisit(storeId, visit.agent_user_id, db);
  if (standing && standing.id !== visit.id) return false;
  await applyMappedRows(db, 'agent_visits', [{ ...visit, store_id: storeId }]);
  return true;
}

async function compareWithServer(storeId: string, db?: LocalDb): Promise<void> {
  const askedAt = nowIso();
  // Read before asking: a visit that goes up while the answer is on its way is rightly not in it.
  const expectedIds = (await listDelivered(storeId, askedAt, db)).map(({ id }) => id);
  const path = `${apiPath`/stores/${storeId}/agent-visits`}?status=active&limit=${LIMIT}`;
  const quiet = { suppressPermissionDenied: true, suppressExpectedNotFoundLog: true };
  const { data } = await checked(Reply, apiClient.get(path, undefined, quiet));
  const listedIds = data.map(({ id }) => id);
  // A full page may have been cut off, so a visit that is not on it proves nothing. With 200 rows
  // no visit is ended for being missing; with 199 the list is complete.
  const missingIds = data.length < LIMIT ? localActiveIdsMissingFromServer(expectedIds, listedIds) : [];

  // The request is finished before the transaction begins, so the database is not held while the
  // network is slow.
  await withDbTransaction(
    async (db) => {
      // The ends go first. A visit that is gone from the cloud would otherwise still stand as the
      // rep's open one, and applyServerVisit would refuse the new visit in its place.
      await endVisitsMissingFromServer(storeId, missingIds, askedAt, db);
      for (const visit of data) await applyServerVisit(storeId, visit, db);
    },
    { db, source: 'background-sync', reason: 'visit-check' },
  );
}

async function runCheck(storeId: string, check: Check, db?: LocalDb): Promise<void> {
  try {
    // Offline, `finishedAt` stays as it was, so the failed try does not use up the waiting time.
    if (!(await isOnline())) return;
    await compareWithServer(storeId, db);
    check.finishedAt = nowMs();
  } catch (error) {
    // With these answers the outlet is not asked again. A 403 waits out the usual time, as a
    // success does; after other errors the next call may try at once.
    check.unsupported = hasApiStatus(error, 404, 405, 501);
    check.finishedAt = hasApiStatus(error, 403) ? nowMs() : 0;
    if (!check.unsupported) console.warn('[agent-visits] server status refresh failed', error);
  } finally {
    check.running = undefined;
  }
}

/** Never fails. Callers share a check that is under way. */
export async function refreshActiveVisitsFromServer(storeId: string, db?: LocalDb): Promise<void> {
  const check = checks.get(storeId) ?? { finishedAt: 0 };
  checks.set(storeId, check);
  if (!storeId || check.unsupported) return;
  // A check that finished 10 seconds ago starts no new one, and the await below returns at once.
  // After 30 seconds the first caller starts one, and later callers wait for the same promise.
  if (msSince(check.finishedAt) >= THROTTLE_MS) check.running ??= runCheck(storeId, check, db);
  await check.running;
}
