/*
 * Reads duty sessions from the local database and puts changed ones in the outbox. The reads go
 * through `withLocalDb`, on the caller's `db` when there is one, and pass their rows through
 * `toSession`, so callers meet one normalised shape. They are bound to one store and skip deleted
 * rows. Changes are stored elsewhere first; `queueSession` then records them for the cloud and
 * asks for a sync.
 */
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { storeLocalDayBounds } from '#lib/calendar/business-dates.ts';
import { nowMs } from '#lib/time.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { isFlagOn } from '#lib/values.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { loadStoreTimezone } from '#services/reports/store-timezone.ts';
import { canUndoSelfCheckout, type Instant, storeLocalCalendarDate } from './duty-rules.ts';

type Stored = Row<'agent_duty_sessions'>;

/** A Sales Rep's working day, from Start day to End day. */
export interface AgentDutySession
  extends Omit<Stored, 'undo_used' | 'synced' | 'deleted_at' | 'created_at' | 'updated_at'> {
  /** The one undo has been used, or given up. */
  undo_used: boolean;
  /** In the day's list only. */
  agent_name: string | null;
}

type SessionRow = Stored & { agent_name?: string };

/**
 * Drops the bookkeeping columns of the sync. The spread comes first so that the normalised fields
 * win over it. A missing status reads as open, a missing version as 1, and a row that was read
 * without the join gets a null `agent_name`.
 */
const toSession = ({ synced, deleted_at, created_at, updated_at, ...row }: SessionRow): AgentDutySession => ({
  ...row,
  merchant_id: row.merchant_id || null,
  status: row.status || 'open',
  checkout_at: row.checkout_at || null,
  checkout_kind: row.checkout_kind || null,
  undo_used: isFlagOn(row.undo_used),
  version: row.version || 1,
  agent_name: row.agent_name || null,
});

/**
 * `where` is pasted into the SQL behind the store and deletion checks, so it may also carry ORDER
 * BY and LIMIT. Values belong in `params`, which follow the store id. An OR in it needs brackets,
 * since AND binds tighter and the store check would no longer cover both sides.
 */
export async function selectSessions(storeId: string, where: string, params: SqlParams, db?: LocalDb) {
  const sql = `SELECT * FROM agent_duty_sessions WHERE store_id = ? AND deleted_at IS NULL AND ${where}`;
  return (await withLocalDb((db) => db.all<SessionRow>(sql, [storeId, ...params]), db)).map(toSession);
}

export const getDutySession = async (storeId: string, sessionId: string, db?: LocalDb) =>
  (await selectSessions(storeId, 'id = ?', [sessionId], db))[0] ?? null;

export async function findOpenDutySession(storeId: string, userId: string, db?: LocalDb) {
  // Two phones can each have started a day, so several may be open. The latest check-in wins.
  const newestOpen = `agent_user_id = ? AND status = 'open' ORDER BY checkin_at DESC LIMIT 1`;
  return (await selectSessions(storeId, newestOpen, [userId], db))[0] ?? null;
}

/** When a manager ended the rep's last day, if that is how it ended. */
export async function findForcedEndOfDay(storeId: string, userId: string, db?: LocalDb): Promise<string | null> {
  // The status is no part of the condition: a day begun after the forced one is then the newest,
  // and the answer becomes null.
  const [last] = await selectSessions(storeId, 'agent_user_id = ? ORDER BY checkin_at DESC LIMIT 1', [userId], db);
  return last?.status === 'checked_out' && last.checkout_kind === 'manager_force' ? last.checkout_at : null;
}

export const checkoutOf = (session: AgentDutySession, now: Instant) => ({
  status: session.status,
  checkoutKind: session.checkout_kind,
  checkoutAt: session.checkout_at,
  undoUsed: session.undo_used,
  now,
});

export const canUndoDuty = (session?: AgentDutySession | null, now: Instant = nowMs()): boolean =>
  session ? canUndoSelfCheckout(checkoutOf(session, now)) : false;

/** The rep's last End day, while it can be taken back. An open day goes before it, and so does whatever ended later. */
export async function findUndoableDutySession(storeId: string, userId: string, now: Instant = nowMs(), db?: LocalDb) {
  // Days that were ended together share one `checkout_at`. Sorting by `undo_used` next puts the
  // one that still has its undo before its twins, which carry 1.
  const lastEnd = `agent_user_id = ? AND status = 'checked_out' ORDER BY checkout_at DESC, undo_used LIMIT 1`;
  const [session] = await selectSessions(storeId, lastEnd, [userId], db);
  return session && canUndoDuty(session, now) ? session : null;
}

/**
 * A null ?2 lifts the filter on the rep. ?3 and ?4 are the start of the day and the start of the
 * next. A day that ended exactly at ?3 is left out, because that comparison is strict. The left
 * join keeps a session whose user is not in `users`.
 */
const DAY_SQL = `
  SELECT d.*, ${personNameSql('u')} AS agent_name FROM agent_duty_sessions d LEFT JOIN users u ON u.id = d.agent_user_id
  WHERE d.store_id = ?1 AND d.deleted_at IS NULL AND (?2 IS NULL OR d.agent_user_id = ?2)
    AND unixepoch(d.checkin_at) < unixepoch(?4)
    AND (unixepoch(d.checkin_at) >= unixepoch(?3) OR d.status = 'open' OR unixepoch(d.checkout_at) > unixepoch(?3))
  ORDER BY d.checkin_at`;

/** Those begun on the outlet's today, or before it and not ended by then, the earliest first. */
export async function listTodayDutySessions(
  filter: {
    storeId: string;
    currentUserId: string;
    readAll?: boolean;
    timezone?: string | null;
    now?: Instant;
  },
  db?: LocalDb,
): Promise<AgentDutySession[]> {
  const timezone = filter.timezone ?? (await loadStoreTimezone(filter.storeId, db));
  const today = storeLocalCalendarDate(filter.now ?? nowMs(), timezone);
  if (!today) return [];
  const { startIso, endExclusiveIso } = storeLocalDayBounds(today, timezone);
  // Null means everybody here, so an absent user id must not reach the query as null.
  const params = [filter.storeId, filter.readAll ? null : filter.currentUserId || '', startIso, endExclusiveIso];
  return (await withLocalDb((db) => db.all<SessionRow>(DAY_SQL, params), db)).map(toSession);
}

/**
 * Call it after the row is written and with the same transaction's `db`, so that the row and its
 * outbox entry are kept or lost together.
 */
export async function queueSession(operation: 'create' | 'update', session: AgentDutySession, db: LocalDb) {
  await enqueue({ entityType: 'agent_duty_sessions', entityId: session.id, operation, payload: { ...session } }, db);
  requestSync(db);
  return session;
}
