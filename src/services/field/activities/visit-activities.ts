// What a rep does at a visit besides selling.
import { withLocalDb } from '#db/connection.ts';
import { insertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { wordsOf } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { nowIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { loadStoreTimezone } from '#services/reports/store-timezone.ts';
import { storeLocalCalendarDate } from '../duty/duty-rules.ts';
import { FieldError } from '../field-error.ts';
import { requireVisit } from '../visits/end-visit.ts';
import { wasEndedForRep } from '../visits/visit.ts';

/**
 * Taken from the schema, so that the check at run time and the type below share one list of words.
 */
export const VISIT_ACTIVITY_TYPES = wordsOf('agent_visit_activities', 'activity_type');

export type VisitActivityType = (typeof VISIT_ACTIVITY_TYPES)[number];

type Stored = Row<'agent_visit_activities'>;

/**
 * The payload is an object here, while the table holds it as JSON text.
 */
export type VisitActivity = Omit<Stored, 'payload' | 'synced' | 'deleted_at'> & { payload: JsonRecord };

/**
 * Leaves out rows marked as deleted. A caller can pass its own connection to count through that
 * one.
 */
export const countVisitActivities = async (visitId: string, db?: LocalDb): Promise<number> =>
  (
    await withLocalDb(
      (db) =>
        db.first<{ count: number }>(
          'SELECT COUNT(*) AS count FROM agent_visit_activities WHERE visit_id = ? AND deleted_at IS NULL',
          [visitId],
        ),
      db,
    )
  )?.count ?? 0;

/** Also for what was being written when somebody else ended the visit, until its day is over. */
export async function recordVisitActivity(input: {
  storeId: string;
  visitId: string;
  agentUserId: string;
  activityType: VisitActivityType;
  payload: JsonRecord;
}): Promise<VisitActivity> {
  const { storeId, visitId, agentUserId, activityType, payload } = input;
  await assertCanMutateOffline();
  if (!VISIT_ACTIVITY_TYPES.includes(activityType))
    throw new FieldError('INVALID_ACTIVITY_TYPE', 'Invalid activity type');
  // Loaded before the transaction opens, so that the transaction does not have to wait for it.
  const timezone = await loadStoreTimezone(storeId);
  const dayOf = (time: string) => storeLocalCalendarDate(time, timezone);

  return withDbTransaction(
    async (db) => {
      // Read inside the transaction, so that the checks on owner and status belong to the same
      // unit of work as the insert.
      const visit = await requireVisit(storeId, visitId, db);
      if (visit.agent_user_id !== agentUserId) {
        throw new FieldError('FORBIDDEN', 'You can only record activities on your own visits');
      }
      // A visit that is not active passes only if it was ended for the rep and began on today's
      // date at the store. For one begun at 23:30 and ended by somebody else, a note at 23:50 is
      // stored and one at 00:10 is refused.
      if (visit.status !== 'active' && !(wasEndedForRep(visit) && dayOf(visit.started_at) === dayOf(nowIso()))) {
        throw new FieldError('ENDED_VISIT_ACTIVITY', 'Activities can only be recorded on an active visit');
      }
      // One reading of the clock, so that a new activity has equal creation and update times.
      const now = nowIso();
      const activity = {
        id: newOutletId(storeId),
        store_id: storeId,
        visit_id: visitId,
        agent_user_id: agentUserId,
        activity_type: activityType,
        payload,
        version: 1,
        created_at: now,
        updated_at: now,
      };
      // Only the table gets the payload as text. The outbox and the caller get the object.
      await insertRow('agent_visit_activities', { ...activity, payload: JSON.stringify(payload) }, db);
      // Uses the transaction's connection, so the row and its outbox entry are stored together or
      // not at all. Without that, an activity could be kept and never sent.
      await enqueue(
        { entityType: 'agent_visit_activities', entityId: activity.id, operation: 'create', payload: activity },
        db,
      );
      requestSync(db);
      return activity;
    },
    { reason: 'recordVisitActivity' },
  );
}
