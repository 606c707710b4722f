// The field plan: the month's goals, each rep's rounds, and the focus products.
import { addCalendarDay, businessDateInTimezone } from '#lib/calendar/index.ts';
import { rebase } from '#lib/rebase.ts';
import { withPastStops } from '#lib/trade/field/goals.ts';
import { asRecord, asRecords, firstNumber, firstText, isRecord, type JsonRecord } from '#lib/values.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { withLoaded } from '../core/field-changes.ts';
import { pick, requireText } from '../core/input.ts';
import { found, invalid } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { membershipOf } from '../members/access.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { displayName } from '../members/members.ts';
import { planCalls } from './calls.ts';
import { monthStartOf, productPlan, saveProductPlan } from './focus-products.ts';
import { GOALS, tellOfLoweredGoals, tellOfLoweredProducts } from './lowered-goals.ts';
import { readRound, saveRound } from './rounds.ts';

const outletOf = (call: WorkCall): string => call.actor.store.id;

/**
 * The id comes from the membership found in this store and not straight from the form, so a user
 * who is no member here never becomes the owner of goals or of a round.
 */
function repIn(source: JsonRecord, cloud: Cloud, storeId: string): string {
  return found(membershipOf(cloud, storeId, requireText(source, 'agent_user_id')), 'Sales Rep').user_id;
}

/**
 * The row without an agent_user_id holds the goals of the whole team and goes out as `default`,
 * which is null when there is no such row. The other rows go out one by one with the rep's name.
 */
function targetsOf(cloud: Cloud, store_id: string, month_start: string) {
  const rows = cloud.db.where('agent_targets', { store_id, month_start, deleted_at: null });
  const team = rows.find((row) => !row.agent_user_id);
  const agents = rows
    .filter((row) => row.agent_user_id)
    .map((row) => ({ ...pick(row, ['agent_user_id', ...GOALS]), name: displayName(cloud, row.agent_user_id) }));
  return { data: { month_start, default: team ? pick(team, GOALS) : null, agents } };
}

/**
 * Stands in for an owner that one of the compared plans lacks, so that the merge meets a null for
 * each goal instead of a missing record.
 */
const NO_GOALS = Object.fromEntries(GOALS.map((goal) => [goal, null]));

/**
 * Gives each goal a key, null where the form has no number, so that two plans can be compared goal
 * by goal. The range is checked before rounding: 100.4 percent is refused although it would round
 * to 100, while 12.6 is kept as 13.
 */
function goalsIn(form: JsonRecord): JsonRecord {
  const entries = GOALS.map((goal) => {
    const value = firstNumber(form[goal]);
    const isOutOfRange = value !== null && (value < 0 || (goal.endsWith('_pct') && value > 100));
    if (isOutOfRange) throw invalid(goal, 'A goal cannot be below zero, or above 100 percent.');
    // Null has to stay null here. Math.round(null) is 0, which would turn a goal that nobody set
    // into a goal of zero.
    return [goal, value && Math.round(value)];
  });
  return Object.fromEntries(entries);
}

/** By rep; those of the whole team stand under null. */
function goalsByOwner({ cloud, actor }: WorkCall, plan: JsonRecord): Map<string | null, JsonRecord> {
  // A rep who is listed twice keeps the later form, as a Map holds one value for each key.
  const forms = new Map<string | null, JsonRecord>(
    asRecords(plan.agents).map((form) => [repIn(form, cloud, actor.store.id), goalsIn(form)]),
  );
  return isRecord(plan.default) ? forms.set(null, goalsIn(plan.default)) : forms;
}

/** Those of a month stand in one row for good, so that it is known who set or removed them. */
function saveGoals(
  cloud: Cloud,
  key: { store_id: string; month_start: string; agent_user_id: string | null },
  goals: JsonRecord,
) {
  // The key says nothing of deleted_at, so removed rows are found as well and can be used again.
  const rows = cloud.db.where('agent_targets', key);
  // The live row comes first, otherwise the last removed one. Its id goes into the write below,
  // which brings that row back instead of adding a second for the same owner and month.
  const known = rows.find((row) => !row.deleted_at) ?? rows.at(-1);
  // Only nulls count as empty. A goal of 0 is a goal and keeps the row alive. When all are null
  // and no row is live, nothing is written.
  const isEmpty = Object.values(goals).every((goal) => goal === null);
  if (!isEmpty) create(cloud, 'agent_targets', { ...key, ...goals, id: known?.id, deleted_at: null });
  else if (known && !known.deleted_at)
    save(cloud, 'agent_targets', { ...goals, id: known.id, deleted_at: cloud.nowIso() });
}

/** A round is that of a weekday, or of one date. */
function routeKeyOf(call: WorkCall, source: JsonRecord) {
  const store_id = outletOf(call);
  const route_date = firstText(source.route_date, source.date);
  // A date wins over a weekday sent with it, so a key never carries both.
  const weekday = route_date ? null : firstNumber(source.weekday);
  // Weekdays run from 1 to 7. A missing one becomes 0, which is not in the list and is refused.
  const isDay = route_date ? /^\d{4}-\d\d-\d\d$/.test(route_date) : [1, 2, 3, 4, 5, 6, 7].includes(weekday ?? 0);
  if (!isDay) throw invalid('weekday', 'Choose a weekday or a date.');
  // The same object serves as the filter that finds the round and as the fields it is saved with,
  // hence the null for whichever of weekday and date does not apply.
  return { store_id, agent_user_id: repIn(source, call.cloud, store_id), weekday, route_date, deleted_at: null };
}

function routeOf(cloud: Cloud, key: ReturnType<typeof routeKeyOf>) {
  const route = cloud.db.find('agent_routes', key);
  if (!route) return { data: null };
  const stops = cloud.db
    .where('agent_route_stops', { route_id: route.id, deleted_at: null })
    .sort((a, b) => a.sequence - b.sequence)
    .map((stop) => pick(stop, ['customer_id', 'sequence', 'planned_time']));
  return { data: { ...pick(route, ['id', 'agent_user_id', 'weekday', 'route_date', 'zone_name']), stops } };
}

/** People are paid by how they did against the plan, so nobody changes it once the day or the month is over. */
function assertNotOver({ cloud, actor }: WorkCall, field: 'route_date' | 'month', planned: string): void {
  // Today is taken in the store's timezone, so the plan closes by the store's calendar and not by
  // the server's.
  const today = businessDateInTimezone(cloud.now(), actor.store.timezone);
  // Compares text of equal length, which works as both are written year first. If today is
  // 2024-05-17, the month 2024-05 is held against 2024-05 and passes, and 2024-04 is refused. The
  // current day or month can still be changed.
  if (planned >= today.slice(0, planned.length)) return;
  const [what, plan] = field === 'month' ? ['month', 'targets'] : ['day', 'route'];
  throw invalid(field, `That ${what} is over, so its ${plan} can no longer be changed.`);
}

/** With the round as it is before this save, which yesterday was still planned by. */
function pastStopsOf({ cloud, actor }: WorkCall, route: Row<'agent_routes'> | undefined) {
  const today = businessDateInTimezone(cloud.now(), actor.store.timezone);
  // Counts the stops as stored now, so this has to run before saveRound changes them. A round that
  // does not exist yet counts 0.
  const stops = route ? cloud.db.where('agent_route_stops', { route_id: route.id, deleted_at: null }).length : 0;
  return withPastStops(route?.past_stops, { until: addCalendarDay(today, -1), stops });
}

export const planRoutes = described(planCalls, {
  'GET /stores/:storeId/field-plan/targets': atOutlet('agents:manage', (call) =>
    targetsOf(call.cloud, outletOf(call), monthStartOf(call.cloud, call.query.month)),
  ),

  'PUT /stores/:storeId/field-plan/targets': atOutlet('agents:manage', (call) => {
    const { cloud, body } = call;
    const month = { store_id: outletOf(call), month_start: monthStartOf(cloud, body.month), deleted_at: null };
    assertNotOver(call, 'month', month.month_start.slice(0, 7));
    // The stored goals are read before the loop writes, because they are both the base of the
    // merge and the "before" for telling of lowered goals.
    const [wanted, stored] = [goalsByOwner(call, body), cloud.db.where('agent_targets', month)];
    const saved = new Map(stored.map((row) => [row.agent_user_id, pick(row, GOALS)]));
    // A form that does not say what it was opened with is taken to start from what is stored, so
    // its goals simply replace those.
    const loaded = isRecord(body.loaded) ? goalsByOwner(call, body.loaded) : saved;
    // Takes in owners that are stored but left out of the form. If the form was opened with their
    // goals, leaving them out clears them; if someone else added them since, they stay.
    for (const agent_user_id of new Set([...saved.keys(), ...wanted.keys()])) {
      const [from, to, onto] = [loaded, wanted, saved].map((goals) => goals.get(agent_user_id) ?? NO_GOALS);
      const key = { store_id: month.store_id, month_start: month.month_start, agent_user_id };
      // Only what the form changed is laid over the stored goals. Opened with 10 and 5 and sent
      // with 12 and 5, while the second now stands at 8, it saves 12 and 8.
      withLoaded(cloud, from, () => saveGoals(cloud, key, rebase(from, to, onto) as JsonRecord));
    }
    const now = new Map(cloud.db.where('agent_targets', month).map((row) => [row.agent_user_id, pick(row, GOALS)]));
    tellOfLoweredGoals(call, month.month_start, saved, now);
    return targetsOf(cloud, month.store_id, month.month_start);
  }),

  'GET /stores/:storeId/field-plan/routes': atOutlet('agents:manage', (call) =>
    routeOf(call.cloud, routeKeyOf(call, call.query)),
  ),

  'PUT /stores/:storeId/field-plan/routes': atOutlet('agents:manage', (call) => {
    const { cloud, body } = call;
    const key = routeKeyOf(call, body);
    // A weekday's round comes back each week and has no last day, so only a dated one can be over.
    if (key.route_date) assertNotOver(call, 'route_date', key.route_date);
    const known = cloud.db.find('agent_routes', key);
    // Only a weekday's round keeps past stops, as its earlier days were planned by the stops it
    // had then. It is worked out before the save for that reason.
    const past_stops = key.weekday === null ? undefined : pastStopsOf(call, known);
    // The stored round goes through the same reader as the forms, so that all three can be
    // compared. Where there is none, it reads as a round without stops.
    const stands = readRound(cloud, key.store_id, asRecord(routeOf(cloud, key).data));
    const loaded = isRecord(body.loaded) ? readRound(cloud, key.store_id, body.loaded) : stands;
    const wanted = readRound(cloud, key.store_id, body);
    saveRound(cloud, { ...key, id: known?.id, ...(past_stops && { past_stops }) }, { loaded, wanted, stands });
    return routeOf(cloud, key);
  }),

  'GET /stores/:storeId/field-plan/product-targets': atOutlet('agents:manage', (call) => ({
    data: productPlan(call.cloud, call.actor.store, monthStartOf(call.cloud, call.query.month)),
  })),

  'PUT /stores/:storeId/field-plan/product-targets': atOutlet('agents:manage', (call) => {
    const { cloud, body } = call;
    const { store } = call.actor;
    const monthStart = monthStartOf(cloud, body.month);
    assertNotOver(call, 'month', monthStart.slice(0, 7));
    const loaded = isRecord(body.loaded) ? asRecords(body.loaded.products) : undefined;
    // Read before saving, since the two plans are compared afterwards to tell of lowered products.
    const before = productPlan(cloud, store, monthStart);
    saveProductPlan(cloud, store, monthStart, asRecords(body.products), loaded);
    const data = productPlan(cloud, store, monthStart);
    tellOfLoweredProducts(call, monthStart, before.products, data.products);
    return { data };
  }),
});
