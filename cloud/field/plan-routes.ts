// The field plan: the month's goals, each rep's rounds, and the focus products.
import { addCalendarDay, businessDateInTimezone } from '#lib/calendar/index.ts';
import { withPastStops } from '#lib/trade/field/goals.ts';
import { asRecords, firstNumber, firstText, isRecord, type JsonRecord } from '#lib/values.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, requireText } from '../core/input.ts';
import { found, invalid } from '../core/refusal.ts';
import { create, remove, survivorId } from '../core/rows.ts';
import { enteredColumns, type Row } from '../core/tables.ts';
import { membershipOf } from '../members/access.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { displayName } from '../members/members.ts';
import { planCalls } from './calls.ts';
import { monthStartOf, productPlan, saveProductPlan } from './focus-products.ts';

const GOALS = enteredColumns('agent_targets');

const outletOf = (call: WorkCall): string => call.actor.store.id;

function repIn(source: JsonRecord, cloud: Cloud, storeId: string): string {
  return found(membershipOf(cloud, storeId, requireText(source, 'agent_user_id')), 'Sales Rep').user_id;
}

function targetsOf(cloud: Cloud, store_id: string, month_start: string) {
  const rows = cloud.db.where('agent_targets', { store_id, month_start, deleted_at: null });
  const team = rows.find((row) => !row.agent_user_id);
  const agents = rows
    .filter((row) => row.agent_user_id)
    .map((row) => ({ ...pick(row, ['agent_user_id', ...GOALS]), name: displayName(cloud, row.agent_user_id) }));
  return { data: { month_start, default: team ? pick(team, GOALS) : null, agents } };
}

function goalsIn(form: JsonRecord): JsonRecord {
  const entries = GOALS.map((goal) => {
    const value = firstNumber(form[goal]);
    const isOutOfRange = value !== null && (value < 0 || (goal.endsWith('_pct') && value > 100));
    if (isOutOfRange) throw invalid(goal, 'A goal cannot be below zero, or above 100 percent.');
    return [goal, value && Math.round(value)];
  });
  return Object.fromEntries(entries);
}

/** A round is that of a weekday, or of one date. */
function routeKeyOf(call: WorkCall, source: JsonRecord) {
  const store_id = outletOf(call);
  const route_date = firstText(source.route_date, source.date);
  const weekday = route_date ? null : firstNumber(source.weekday);
  const isDay = route_date ? /^\d{4}-\d\d-\d\d$/.test(route_date) : [1, 2, 3, 4, 5, 6, 7].includes(weekday ?? 0);
  if (!isDay) throw invalid('weekday', 'Choose a weekday or a date.');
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
  const today = businessDateInTimezone(cloud.now(), actor.store.timezone);
  if (planned >= today.slice(0, planned.length)) return;
  const [what, plan] = field === 'month' ? ['month', 'targets'] : ['day', 'route'];
  throw invalid(field, `That ${what} is over, so its ${plan} can no longer be changed.`);
}

/** With the round as it is before this save, which yesterday was still planned by. */
function pastStopsOf({ cloud, actor }: WorkCall, route: Row<'agent_routes'> | undefined) {
  const today = businessDateInTimezone(cloud.now(), actor.store.timezone);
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
    const forms = new Map<string | null, JsonRecord>(
      asRecords(body.agents).map((form) => [repIn(form, cloud, month.store_id), form]),
    );
    if (isRecord(body.default)) forms.set(null, body.default);
    for (const { id, agent_user_id } of cloud.db.where('agent_targets', month)) {
      if (!forms.has(agent_user_id)) remove(cloud, 'agent_targets', { id });
    }
    for (const [agent_user_id, form] of forms) {
      const key = { ...month, agent_user_id };
      create(cloud, 'agent_targets', { ...key, ...goalsIn(form), id: cloud.db.find('agent_targets', key)?.id });
    }
    return targetsOf(cloud, month.store_id, month.month_start);
  }),

  'GET /stores/:storeId/field-plan/routes': atOutlet('agents:manage', (call) =>
    routeOf(call.cloud, routeKeyOf(call, call.query)),
  ),

  'PUT /stores/:storeId/field-plan/routes': atOutlet('agents:manage', (call) => {
    const { cloud, body } = call;
    const key = routeKeyOf(call, body);
    if (key.route_date) assertNotOver(call, 'route_date', key.route_date);
    const known = cloud.db.find('agent_routes', key);
    const past_stops = key.weekday === null ? undefined : pastStopsOf(call, known);
    const route = create(cloud, 'agent_routes', {
      ...key,
      id: known?.id,
      zone_name: firstText(body.zone_name),
      ...(past_stops && { past_stops }),
    });
    remove(cloud, 'agent_route_stops', { route_id: route.id });
    asRecords(body.stops).forEach((stop, index) => {
      const id = survivorId(cloud, requireText(stop, 'customer_id'));
      const customer = found(cloud.db.find('customers', { id, store_id: key.store_id }), 'Customer');
      const planned_time = firstText(stop.planned_time);
      if (planned_time && !/^([01]\d|2[0-3]):[0-5]\d$/.test(planned_time)) {
        throw invalid('planned_time', 'Write a time as HH:MM, such as 08:30.');
      }
      const sequence = firstNumber(stop.sequence) ?? index + 1;
      create(cloud, 'agent_route_stops', { route_id: route.id, customer_id: customer.id, sequence, planned_time });
    });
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
    saveProductPlan(cloud, store, monthStart, asRecords(body.products));
    return { data: productPlan(cloud, store, monthStart) };
  }),
});
