import { formatStoreDate } from '#lib/calendar/store-instants.ts';
import { DAY_MS, parseTimeMs, SECOND_MS, toIso } from '#lib/time.ts';
import { WORK_UNDONE_AT, wasWorkOn } from '#lib/trade/field/dated-money-sql.ts';
import { ENDED_WITH_DAY, STALE_VISIT_POLICY_NOTE } from '#lib/trade/field/reasons.ts';
import { ENDED_BY_SQL, PRODUCTIVE_VISIT_PRED, VISIT_HAS_WORK_SQL } from '#lib/trade/field/work-sql.ts';
import { ALL_RIGHTS, type Right } from '#lib/trade/people/rights.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { Call } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { clockErrorOf } from '../core/device-clock.ts';
import { missingIn, omit, pick, textList } from '../core/input.ts';
import { Refusal } from '../core/refusal.ts';
import { type SaveOptions, save } from '../core/rows.ts';
import { enteredColumns, type Patch, type Row } from '../core/tables.ts';
import { soldHere } from '../devices/syncs.ts';
import { type Actor, actorOf, membershipOf } from '../members/access.ts';
import { entry } from '../members/entries.ts';
import { displayName } from '../members/members.ts';
import { heldBy } from '../members/past-rights.ts';
import type { Need } from '../members/rights.ts';
import { tellOf } from '../messages/send.ts';

/** Either lets somebody end another's visit or day. */
export const FORCE_END_RIGHTS: Right[] = ['agents:manage', 'visits:read_all'];

/** Like `actorOf`, but a Sales Rep works only at an outlet that sells to businesses alone. */
export function fieldActorOf(call: Call, ...needs: Need[]): Actor {
  const actor = actorOf(call, ...needs);
  if (actor.member.role === 'agent' && textList(actor.store.target).join() !== 'b2b') {
    throw new Refusal(403, 'Sales Reps are not available at this outlet.', { code: 'SALES_REPS_OUTLET_UNAVAILABLE' });
  }
  return actor;
}

export const atFieldOutlet = entry(fieldActorOf);

/** When and where its rep left. */
const LEFT = ['ended_at', 'end_latitude', 'end_longitude'];

export const END_FIELDS = [...LEFT, ...enteredColumns('agent_visits')];

/** A phone's clock may be corrected between two visits. Of a shorter one, half its time. */
const OVERLAP_MS = 5000;

const OTHERS = `SELECT * FROM agent_visits WHERE store_id IN (SELECT id FROM stores WHERE merchant_id = @merchant)
  AND started_at > @from AND started_at < @until AND ended_at IS NOT NULL AND agent_user_id = @rep AND id <> @id
  AND deleted_at IS NULL AND status <> 'cancelled'`;

type Span = [fromMs: number, untilMs: number];

/** Nobody ends one and begins the next in less, however short they are. */
const BEGIN_APART_MS = SECOND_MS;

const areAtOnce = ([fromMs, untilMs]: Span, [otherFromMs, otherUntilMs]: Span): boolean => {
  if (Math.abs(fromMs - otherFromMs) < BEGIN_APART_MS) return true;
  const overlapMs = Math.min(OVERLAP_MS, (untilMs - fromMs) / 2);
  const isSameDay = otherFromMs > fromMs + overlapMs - DAY_MS;
  return isSameDay && otherFromMs < untilMs - overlapMs && otherUntilMs > fromMs + overlapMs;
};

/** As the phone says, and by the cloud's clock. Somebody may have put the phone's right between two visits, or during one. */
function spansOf(cloud: Cloud, { id, started_at, ended_at }: Row<'agent_visits'>): [Span, Span] {
  const aheadMs = clockErrorOf(cloud, `agent_visits:${id}`);
  const [fromMs, untilMs] = [parseTimeMs(started_at) ?? 0, parseTimeMs(ended_at) ?? 0];
  return [
    [fromMs, untilMs],
    [fromMs - aheadMs, untilMs - aheadMs],
  ];
}

/**
 * Of a visit that nobody has ended only its beginning is known: its rep may have gone on with another phone. That leaves one
 * open, and not several.
 */
const asBegun = (visit: Row<'agent_visits'>, other: Row<'agent_visits'>): Row<'agent_visits'> =>
  wentWithDay(visit) && !wentWithDay(other) ? { ...visit, ended_at: visit.started_at } : visit;

/** Sales Reps are paid by their visits, and a phone ends one before the next begins. */
function tellOfVisitAtOnce(cloud: Cloud, store: Row<'stores'>, visit: Row<'agent_visits'>): void {
  const { id, agent_user_id: rep, started_at } = visit;
  const [[fromMs, untilMs]] = spansOf(cloud, visit);
  const near = { from: toIso(fromMs - DAY_MS), until: toIso(untilMs + BEGIN_APART_MS) };
  const others = cloud.db.all<Row<'agent_visits'>>(OTHERS, { ...near, merchant: store.merchant_id, rep, id });
  const isAtOnce = others.some((other) => {
    const [said, here] = spansOf(cloud, asBegun(visit, other));
    const [otherSaid, otherHere] = spansOf(cloud, asBegun(other, visit));
    return areAtOnce(said, otherSaid) && areAtOnce(here, otherHere);
  });
  if (!isAtOnce) return;
  const customer = cloud.db.get('customers', visit.customer_id)?.name ?? 'a customer';
  const name = displayName(cloud, rep);
  tellOf(cloud, {
    store_id: store.id,
    by: rep,
    type: 'visits_at_once',
    subject: `Visits at the same time by ${name}`,
    body: `${name} was at two customers at once, says their phone. These visits count all the same. Please see whether they are right.`,
    at: started_at,
    line: customer,
  });
}

export const visitText = ({ db }: Cloud, { customer_id }: Row<'agent_visits'>): string =>
  `visit to ${db.get('customers', customer_id)?.name ?? 'a customer'}`;

/** Over the visit ?: on the day of its end something had come of it, as the reports count it. */
const OUTCOME = `SELECT ${PRODUCTIVE_VISIT_PRED} AS isWork, ${WORK_UNDONE_AT} AS undoneAt,
  COALESCE(${ENDED_BY_SQL}, v.deleted_at) AS endedBy FROM agent_visits v WHERE v.id = ?`;

export function cameToSomething({ db }: Cloud, { id, store_id }: Row<'agent_visits'>): boolean {
  const outcome = db.first<{ isWork: number; undoneAt: string | null; endedBy: string | null }>(OUTCOME, id);
  const dayOf = (time: string) => formatStoreDate(time, db.get('stores', store_id)?.timezone);
  return Boolean(outcome?.endedBy && wasWorkOn(dayOf(outcome.endedBy), outcome, dayOf));
}

/** What a phone says of a visit, `known` as it stood. None ends before it began: reps are paid by the month in which theirs end. */
export function saveVisit(
  cloud: Cloud,
  store: Row<'stores'>,
  known: Row<'agent_visits'> | undefined,
  change: Patch<'agent_visits'>,
  options?: SaveOptions,
): Row<'agent_visits'> {
  const start = firstText(change.started_at, known?.started_at);
  const isBefore = (parseTimeMs(change.ended_at) ?? Infinity) < (parseTimeMs(start) ?? 0);
  // Else its end could be chosen once the month is over. What is not under way has ended, whatever a phone calls that.
  const lacksEnd =
    (change.status ?? known?.status ?? 'active') !== 'active' && !firstText(change.ended_at, known?.ended_at);
  const end = isBefore ? start : lacksEnd ? cloud.nowIso() : undefined;
  const visit = save(cloud, 'agent_visits', end ? { ...change, ended_at: end } : change, options);
  const isMoved =
    visit.ended_at !== known?.ended_at || visit.started_at !== known?.started_at || known.deleted_at !== null;
  if (visit.ended_at && isMoved && !visit.deleted_at) tellOfVisitAtOnce(cloud, store, visit);
  return visit;
}

/** Where its phone has not said so itself. */
function endVisit(cloud: Cloud, visit: Row<'agent_visits'>, ended_at: string, more: Patch<'agent_visits'> = {}): void {
  const store = cloud.db.get('stores', visit.store_id);
  if (store) saveVisit(cloud, store, visit, { ...more, id: visit.id, status: 'ended', ended_at });
}

/** Nobody ended it, nor said why it came to nothing. Its rep may have ended or discarded it on another phone before. */
export const wentWithDay = ({ notes }: { notes?: unknown }): boolean =>
  [...Object.values(ENDED_WITH_DAY), STALE_VISIT_POLICY_NOTE].some((note) => note === notes);

/**
 * Of two ends the earlier one counts: whoever ends a visit again had left by then. Else the second one may only add what the first lacked,
 * unless that went with its day, which is noted with the end alone.
 */
export function lackedBy(visit: Row<'agent_visits'>, end: JsonRecord): JsonRecord {
  const isEarlier = visit.ended_at !== null && (firstText(end.ended_at) ?? visit.ended_at) < visit.ended_at;
  if (wentWithDay(visit) && isEarlier) return pick(end, END_FIELDS);
  const lacked = missingIn(visit, wentWithDay(end) ? omit(end, ['notes']) : end);
  return isEarlier ? { ...lacked, ...pick(end, LEFT) } : lacked;
}

/**
 * Call with a row that names visits, once it is booked. A phone may have discarded the visit as blank while another one had
 * yet to send what was done there: it comes back as an ended one.
 */
export function bringBackVisits(cloud: Cloud, row: JsonRecord): void {
  for (const visitId of [row.visit_id, row.fulfillment_visit_id]) {
    const visit = cloud.db.get('agent_visits', firstText(visitId));
    if (!visit?.deleted_at || !cloud.db.first(VISIT_HAS_WORK_SQL, visit.id)) continue;
    endVisit(cloud, visit, visit.ended_at ?? visit.deleted_at, { deleted_at: null });
  }
}

/** Whoever has another job by then takes money at the counter, also for what they had booked on a visit. */
export function goesOnVisits(cloud: Cloud, storeId: string, userId: string): boolean {
  const member = membershipOf(cloud, storeId, userId);
  const held = member && heldBy(cloud, member)(cloud.madeMsOf?.('payment_status') ?? cloud.now());
  return held?.rights.some((right) => right === 'visits:create' || right === ALL_RIGHTS) ?? false;
}

const AT_CUSTOMER = `SELECT * FROM agent_visits WHERE store_id = @store_id AND customer_id = @customer_id
    AND agent_user_id = @agent_user_id AND deleted_at IS NULL AND status <> 'cancelled'
    AND started_at < @until AND (ended_at IS NULL OR ended_at > @from) ORDER BY started_at DESC`;

/** By more no phone is wrong that has named the day. */
const MOST_ERROR_MS = 2 * DAY_MS;

type AtCustomer = Pick<Row<'agent_visits'>, 'store_id' | 'agent_user_id'> & { customer_id: string | null };

/** Also where it has ended since. A visit bears the times of its phone, unless these were on a wrong day. */
export function visitHeldAt(cloud: Cloud, at: string, customer: AtCustomer): Row<'agent_visits'> | undefined {
  const isHeld = ({ started_at, ended_at }: Row<'agent_visits'>, then: string) =>
    started_at <= then && (ended_at ?? then) >= then;
  const near = { from: toIso(Date.parse(at) - MOST_ERROR_MS), until: toIso(Date.parse(at) + MOST_ERROR_MS) };
  return cloud.db.all<Row<'agent_visits'>>(AT_CUSTOMER, { ...customer, ...near }).find((visit) => {
    const aheadMs = clockErrorOf(cloud, `agent_visits:${visit.id}`);
    return isHeld(visit, at) || isHeld(visit, toIso(Date.parse(at) + aheadMs));
  });
}

const BEGAN_HERE = `SELECT max(started_at) FROM agent_visits visit WHERE store_id = @store_id AND agent_user_id = @agent_user_id
  AND deleted_at IS NULL AND EXISTS (SELECT 1 FROM clock_errors WHERE id = 'agent_visits:' || visit.id AND device_key = @device)`;

/** What its Sales Rep is paid at the shop's till lies there, whatever they have booked on the visit, or their phone's clock says. */
export function isPaidInShop(cloud: Cloud, { id, store_id, agent_user_id }: Row<'agent_visits'>): boolean {
  const phone = cloud.db.get('clock_errors', `agent_visits:${id}`)?.device_key;
  if (!phone || phone === cloud.deviceKey) return false;
  const [beganAt] = cloud.db.column<string | null>(BEGAN_HERE, { store_id, agent_user_id, device: cloud.deviceKey });
  // On the road they may use each other's phones, and a till of the shop may have become one.
  return soldHere(cloud, store_id, parseTimeMs(beganAt) ?? 0).some(({ userId, atMs }) => {
    const member = membershipOf(cloud, store_id, userId);
    return userId !== agent_user_id && !(member && heldBy(cloud, member)(atMs).role === 'agent');
  });
}

/** Whoever takes money from that customer then has it on this visit, unless they are in the shop. */
export function visitPaidOn(cloud: Cloud, at: string, customer: AtCustomer): Row<'agent_visits'> | undefined {
  const visit = visitHeldAt(cloud, at, customer);
  return visit && isPaidInShop(cloud, visit) ? undefined : visit;
}

const NEXT_BEGAN = `SELECT min(started_at) FROM agent_visits WHERE store_id = @store_id AND agent_user_id = @agent_user_id
  AND started_at > @started_at AND deleted_at IS NULL AND status <> 'cancelled'`;

/** A rep with two devices can begin two visits, but no device can hold both. The earlier ends where the next one began. */
export function keepOneActiveVisit(cloud: Cloud, store_id: string, agent_user_id: string): void {
  const [latest, ...earlier] = cloud.db
    .where('agent_visits', { store_id, agent_user_id, status: 'active', deleted_at: null })
    .sort((a, b) => b.started_at.localeCompare(a.started_at));
  for (const visit of earlier) {
    const [nextAt] = cloud.db.column<string | null>(NEXT_BEGAN, {
      store_id,
      agent_user_id,
      started_at: visit.started_at,
    });
    endVisit(cloud, visit, nextAt ?? latest?.started_at ?? cloud.nowIso());
  }
}

/**
 * A day takes the visit along that is open at its end, whoever hears of the visit or of the end first. One that began
 * after a manager's end, on a phone that had not heard of it, is known to belong to that day once the end comes in; it is
 * left to the phone when it comes in itself, as visits travel ahead of the next day's start.
 */
export function endVisitWithItsDay(
  cloud: Cloud,
  store_id: string,
  agent_user_id: string,
  { isNewsOfDay = false } = {},
) {
  const [visit] = cloud.db.where('agent_visits', { store_id, agent_user_id, status: 'active', deleted_at: null });
  if (!visit) return;
  const [day] = cloud.db
    .where('agent_duty_sessions', { store_id, agent_user_id, deleted_at: null })
    .filter(({ checkin_at }) => checkin_at <= visit.started_at)
    .sort((a, b) => b.checkin_at.localeCompare(a.checkin_at));
  if (day?.status !== 'checked_out' || !day.checkout_at) return;
  const isLater = visit.started_at > day.checkout_at;
  if (isLater && !(isNewsOfDay && day.checkout_kind === 'manager_force')) return;
  const notes = firstText(visit.notes) ?? ENDED_WITH_DAY[day.checkout_kind as keyof typeof ENDED_WITH_DAY];
  endVisit(cloud, visit, isLater ? cloud.nowIso() : day.checkout_at, { notes });
}
