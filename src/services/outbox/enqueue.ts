import { SQL_LIST } from '#db/json-sql.ts';
import { insertRow, upsertRows } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso, parseTimeMs, toIso } from '#lib/time.ts';
import { activeStoreId, useAuthStore } from '#stores/auth-store.ts';
import { findOutboxAuthorToken } from './author-token.ts';
import { outboxHooks } from './hooks.ts';
import { markSuperseded, withOutboxWrite } from './marks.ts';
import { selectOutboxRows } from './queries.ts';
import { isInDoubt, isRemoval, SQL_QUEUE_ORDER, SQL_WAITING } from './rules.ts';
import type { OutboxEntry, OutboxOperation } from './types.ts';

export const CUSTOMER_SUPERSEDED = 'Superseded by newer local customer intent';

/**
 * Types whose edits are whole rows, so that a new edit replaces the author's older unsent ones. A colleague's stay: the
 * cloud takes them by the colleague's rights.
 */
const SUPERSEDING: Record<string, { operations: OutboxOperation[]; note: string }> = {
  products: { operations: ['update'], note: 'Superseded by newer local product intent' },
  customers: { operations: ['update', 'upsert'], note: CUSTOMER_SUPERSEDED },
};

export const newOutboxRowId = (): string => `sync_${newSyncUuid()}`;

/** Queues a change for the cloud and returns the row's id. Pass the `db` of the transaction that makes the change. */
export async function enqueue(entry: OutboxEntry, db?: LocalDb): Promise<string> {
  if (entry.assertPolicy !== false) await outboxHooks.assertCanMutateOffline(db);
  const now = nowIso();
  const author = await authorOf(entry);
  const row = rowOf(entry, author, now);
  await withOutboxWrite(async (db) => {
    const created_at = await queueTimeOf(entry, now, db);
    await supersedeOlderEdits(entry, author.userId, db);
    await insertRow('sync_queue', { ...row, created_at }, db);
  }, db);
  return row.id;
}

/** Queues many changes of the signed-in user in one step. They replace no older ones: new rows, or steps of a count. */
export async function enqueueAll(entries: readonly OutboxEntry[], db: LocalDb): Promise<void> {
  if (entries.some((entry) => entry.assertPolicy !== false)) await outboxHooks.assertCanMutateOffline(db);
  const now = nowIso();
  const author = await authorOf({});
  const rows = entries.map((entry) => rowOf(entry, author, now));
  await withOutboxWrite((db) => upsertRows('sync_queue', rows, db), db);
}

const rowOf = (entry: OutboxEntry, author: Awaited<ReturnType<typeof authorOf>>, now: string) => ({
  id: newOutboxRowId(),
  entity_type: entry.entityType,
  entity_id: entry.entityId,
  operation: entry.operation,
  payload: JSON.stringify(entry.payload),
  client_timestamp: entry.clientTimestamp ?? now,
  sync_status: entry.syncStatus ?? 'pending',
  conflict_resolution: entry.conflictResolution ?? null,
  created_by_user_id: author.userId,
  outbox_author_token: author.token,
  created_at: now,
});

async function authorOf(entry: Partial<OutboxEntry>) {
  const userId = entry.createdByUserId ?? useAuthStore.getState().user?.id ?? null;
  return { userId, token: entry.outboxAuthorToken ?? (await findOutboxAuthorToken(activeStoreId(), userId)) };
}

/** The cloud orders edits by this time, so it must rise even when the clock is set back, or a late copy would win. */
async function queueTimeOf({ entityType, entityId }: OutboxEntry, now: string, db: LocalDb): Promise<string> {
  if (!SUPERSEDING[entityType]) return now;
  const last = await db.first<{ created_at: string }>(
    `SELECT created_at FROM sync_queue WHERE entity_type = ? AND entity_id = ? ORDER BY ${SQL_QUEUE_ORDER} DESC LIMIT 1`,
    [entityType, entityId],
  );
  return toIso(Math.max(Date.parse(now), (parseTimeMs(last?.created_at) ?? 0) + 1));
}

async function supersedeOlderEdits(
  { entityType, entityId, operation, payload }: OutboxEntry,
  authorId: string | null,
  db: LocalDb,
): Promise<void> {
  const rule = SUPERSEDING[entityType];
  if (!rule?.operations.includes(operation) || isRemoval(payload)) return;
  const older = await selectOutboxRows(
    `entity_type = ? AND entity_id = ? AND created_by_user_id IS ? AND ${SQL_WAITING} AND operation IN ${SQL_LIST}`,
    [entityType, entityId, authorId, JSON.stringify(rule.operations)],
    db,
  );
  await markSuperseded(
    older.filter((row) => !isInDoubt(row)).map((row) => row.id),
    rule.note,
    db,
  );
}
