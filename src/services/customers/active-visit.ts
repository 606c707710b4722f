import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { businessDateInTimezone } from '#lib/calendar/business-dates.ts';
import { nowMs, parseTimeMs } from '#lib/time.ts';
import { resolveStoreTimezone } from '#lib/time-zone.ts';

type NamedVisit = Row<'agent_visits'> & { customer_name: string | null };

const ACTIVE_VISIT_SQL = `
  SELECT v.*, c.name AS customer_name FROM agent_visits v LEFT JOIN customers c ON c.id = v.customer_id
  WHERE v.store_id = ?1 AND (?2 IS NULL OR v.agent_user_id = ?2) AND v.status = 'active' AND v.deleted_at IS NULL
  ORDER BY v.started_at DESC, v.id DESC LIMIT 1`;

/** The row as it is stored; of any rep when none is named. Screens ask the visit service, which ends leftovers first. */
export const readActiveVisit = (storeId: string, userId: string | null, db?: LocalDb) =>
  withLocalDb((db) => db.first<NamedVisit>(ACTIVE_VISIT_SQL, [storeId, userId]), db);

interface MoneyTaken {
  storeId: string;
  customerId?: string | null;
  /** Who took it. */
  recordedBy?: string | null;
  /** The visit on which the order was booked that it pays. */
  bookedOn?: string | null;
}

/** One that was left open overnight is over. */
async function isOfToday({ store_id, started_at }: Row<'agent_visits'>, db: LocalDb): Promise<boolean> {
  const outlet = await getRow('store_settings', store_id, db);
  const dayOf = (ms: number) => businessDateInTimezone(ms, resolveStoreTimezone(outlet?.timezone));
  return dayOf(parseTimeMs(started_at) ?? 0) === dayOf(nowMs());
}

/**
 * The visit that a customer's money belongs to, on whatever screen it is taken: the one that its taker has open with
 * them, or else the one on which they had booked the order.
 */
export async function visitOfMoney(
  { storeId, customerId, recordedBy, bookedOn }: MoneyTaken,
  db?: LocalDb,
): Promise<string | null> {
  if (!customerId || !recordedBy) return null;
  return withLocalDb(async (db) => {
    const visit = await readActiveVisit(storeId, recordedBy, db);
    if (visit?.customer_id === customerId && (await isOfToday(visit, db))) return visit.id;
    const booked = bookedOn ? await getRow('agent_visits', bookedOn, db) : null;
    return booked?.agent_user_id === recordedBy ? booked.id : null;
  }, db);
}
