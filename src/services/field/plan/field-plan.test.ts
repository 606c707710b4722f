/*
 * Follows a field plan from what a manager types to what the cloud and the device hold afterwards,
 * for monthly goals, rounds and focus products. The table tests check parsing and conversion
 * alone. The later ones save through field-plan-api and read back, and they call sync before
 * looking at the device, because a save reaches only the cloud. Several play two managers by
 * sending the same loaded state twice. The last test replaces a request with failures and must put
 * the real one back.
 */
import * as v from 'valibot';
import { expect, test, vi } from 'vitest';
import { withLocalDb } from '#db/connection.ts';
import { isoDateOf, isoWeekdayOf, monthKeyOf, shiftIsoDate, shiftMonthKey } from '#lib/trade/field/calendar.ts';
import { countPlannedRouteStops } from '#lib/trade/field/goals.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { DEMO_PEOPLE, demoCustomerId, demoProductId } from '../../../../cloud/demo/business.ts';
import * as plan from './field-plan-api.ts';
import { loadFocusRows, rowToSaveRow, switchMetric, targetToRow } from './focus-rows.ts';
import { GoalForm, goalsToForm } from './goal-form.ts';
import { parseGoalInput } from './goal-input.ts';
import { readPlannedStopCounts } from './plan-reads.ts';
import { loadRouteChoices } from './route-choices.ts';

const { storeId, sync } = useSyncedDevice('abena');
const YAW = DEMO_PEOPLE.yaw.id;

// Null as the expected goals means that the form is refused: one bad field is enough, even beside
// a good one. Money is typed in cedis and kept in cents, so "50,000" is 5,000,000.
test.each([
  [{ sales: '50,000' }, { sales_cents: 5_000_000, visits: null }],
  [
    { sales: '12.', visits: '1,200', attendancePct: '100' },
    { sales_cents: 1200, visits: 1200, attendance_pct: 100 },
  ],
  [{ sales: '12.345', visits: '5' }, null],
  [{ visits: '12.5' }, null],
  [{ sales: '5', attendancePct: '101' }, null],
])('the goals %j are taken whole or not at all', (typed, goals) => {
  // The fields that a case does not type come from goalsToForm().
  const result = v.safeParse(GoalForm, { ...goalsToForm(), ...typed });
  // A refused form has no goals to compare, so only its success is checked then.
  if (goals) expect(result.output).toMatchObject(goals);
  expect(result.success).toBe(goals !== null);
});

// A comma before three digits groups thousands. "2,5" could mean 2.5 or 25, so it is refused
// instead of guessed.
test.each([
  ['2.5', 'invalid'],
  ['2,5', 'invalid'],
  ['1 200', 1200],
  ['1,200', 1200],
  [' ', null],
])('a whole number typed as "%s" is never read as another', (text, goal) => {
  expect(parseGoalInput(text)).toBe(goal);
});

/**
 * Twelve tins to a carton: a stored 48 is 4 cartons, and a stored 50 is no whole number of them.
 */
const CARTON = { uom_id: 'carton', conversion_factor: 12, name: 'Carton' };
const TIN = { uom_id: 'tin', conversion_factor: 1, name: 'Tin' };
/**
 * Unless told otherwise, a target in base units that was set in cartons.
 */
const target = (target_value: number | null, metric_type = 'units', target_uom_id: string | null = 'carton') => ({
  product_id: 'p',
  product_name: null,
  metric_type,
  target_value,
  target_uom_id,
});

// The last column is the unit that is saved, which can differ from the stored one. 50 falls back
// to tins, or to null where no base unit is known, and a crate that is gone gives way to the
// carton. The amount in base units must survive each time.
test.each([
  ['whole cartons', target(48), [CARTON, TIN], '4', 'carton'],
  ['no whole cartons', target(50), [CARTON, TIN], '50', 'tin'],
  ['no whole cartons and no base unit', target(50), [CARTON], '50', null],
  ['a unit that is gone', target(48, 'units', 'crate'), [CARTON, TIN], '4', 'carton'],
  ['no units known', target(48), [], '48', null],
  ['zero', target(0), [CARTON], '0', 'carton'],
  ['revenue', target(1250, 'revenue'), [CARTON], '12.50', null],
  ['revenue that is not set', target(null, 'revenue'), [CARTON], '', null],
])('an untouched focus target is saved as it was: %s', (_, stored, units, shown, target_uom_id) => {
  const row = targetToRow(stored, units);
  expect(row.target).toBe(shown);
  expect(rowToSaveRow(row, 0)).toMatchObject({ target_value: stored.target_value, target_uom_id });
});

test('cartons never turn into cedis, and half a carton is refused', () => {
  const row = targetToRow(target(48), [CARTON, TIN]);
  // Choosing the metric that is already set must not wipe the typed number.
  expect(switchMetric(row, 'units')).toEqual({});
  // Were the "4" kept, 4 cartons would turn into 4 cedis.
  expect(rowToSaveRow({ ...row, ...switchMetric(row, 'revenue') }, 0)).toMatchObject({ target_value: null });
  // 2.5 cartons would be 30 whole tins, yet the typed number itself has to be whole.
  expect(rowToSaveRow({ ...row, target: '2.5' }, 0)).toBe('invalid');
});

test('the cloud takes back what it gave, in the units that the device knows, and empty targets too', async () => {
  // loadFocusRows takes the products and their units from the device, so these must have arrived
  // first.
  await sync();
  const month = monthKeyOf();
  const { data } = await plan.fetchFieldPlanProductTargets(storeId, month);
  const rows = await loadFocusRows(storeId, data.products);
  expect(rows.map((row) => row.target)).toEqual(['40', '6000']);
  const products = rows
    .map((row, index) => rowToSaveRow({ ...row, target: '' }, index))
    .filter((row) => row !== 'invalid');
  const saved = await plan.saveFieldPlanProductTargets(storeId, { month, products });
  // An emptied target in units is saved as 0, an emptied one in revenue as null.
  expect(saved.products.map((product) => product.target_value)).toEqual([0, null]);
  // A second sync brings the saved plan down. The table is then read directly, so that no
  // conversion can hide a wrong value.
  await sync();
  const sql = 'SELECT target_value FROM outlet_product_sales_targets WHERE deleted_at IS NULL ORDER BY sort_order';
  expect(await withLocalDb((db) => db.all(sql))).toEqual([{ target_value: 0 }, { target_value: null }]);
});

test('two managers who set the goals of two reps keep both', async () => {
  const month = monthKeyOf();
  const shown = await plan.fetchFieldPlanTargets(storeId, month);
  // The names are taken off, since saved goals do not carry them.
  const loaded = { default: shown.default, agents: shown.agents.map(({ name: _, ...own }) => own) };
  const goals = { ...v.parse(GoalForm, goalsToForm()), visits: 90 };
  const KWABENA = DEMO_PEOPLE.kwabena.id;
  // Both rounds start from the same loaded goals, so the second save still has Yaw as he was
  // before the first. The cloud must take that as "not touched", not as a wish to undo.
  for (const agent_user_id of [YAW, KWABENA]) {
    const others = loaded.agents.filter((agent) => agent.agent_user_id !== agent_user_id);
    const agents = [...others, { ...goals, agent_user_id }];
    await plan.saveFieldPlanTargets(storeId, { month, default: loaded.default, agents, loaded });
  }
  const { default: team, agents } = await plan.fetchFieldPlanTargets(storeId, month);
  expect(team).toEqual(loaded.default);
  // Sorted on both sides, because the order of the agents does not matter here.
  expect(
    agents
      .filter(({ visits }) => visits === 90)
      .map((agent) => agent.agent_user_id)
      .sort(),
  ).toEqual([YAW, KWABENA].sort());
});

// Weekday 7 is Sunday. The place is written twice because the fetch and the save name its fields
// differently.
test('two managers who plan one round, or one month of focus products, keep both', async () => {
  const day = { agentUserId: YAW, weekday: 7 };
  const place = { agent_user_id: YAW, weekday: 7, route_date: null };
  const stop = (key: string, planned_time: string | null = null) => ({
    customer_id: demoCustomerId(key),
    planned_time,
  });
  const round = { zone_name: 'Suame', stops: [stop('suame'), stop('adwoa')] };
  // Saved without loaded, as the common starting point.
  await plan.saveFieldPlanRoute(storeId, { ...place, ...round });
  // The first manager sets a time for suame and puts kofi in the place of adwoa.
  const mornings = { ...round, stops: [stop('suame', '08:30'), stop('kofi')] };
  await plan.saveFieldPlanRoute(storeId, { ...place, ...mornings, loaded: round });
  // The second, who opened the same round, renames it and adds efua, still showing suame without a
  // time and adwoa in place.
  const longer = { zone_name: 'Bantama', stops: [...round.stops, stop('efua')] };
  await plan.saveFieldPlanRoute(storeId, { ...place, ...longer, loaded: round });
  // Each change survives: the new name, the time, both added stops, and the removal of adwoa. The
  // later manager's stops come before the one merged in.
  expect(await plan.fetchFieldPlanRoute(storeId, day)).toMatchObject({
    zone_name: 'Bantama',
    stops: [stop('suame', '08:30'), stop('efua'), stop('kofi')],
  });

  // Next month, so that the products already planned for this month stay out of the comparison.
  const month = shiftMonthKey(monthKeyOf(), 1);
  const focus = (product: number, target_value: number, metric_type: 'units' | 'revenue' = 'units') => ({
    product_id: demoProductId(`NP-10${product}`),
    metric_type,
    target_value,
    target_uom_id: null,
  });
  const loaded = [focus(1, 10), focus(2, 20)];
  const save = (chosen: typeof loaded, opened: typeof loaded) => {
    // The position in a list becomes its sort_order, for the chosen and the opened rows alike.
    const inOrder = (rows: typeof loaded) => rows.map((row, sort_order) => ({ ...row, sort_order }));
    const plans = { products: inOrder(chosen), loaded: { products: inOrder(opened) } };
    return plan.saveFieldPlanProductTargets(storeId, { month, ...plans });
  };
  await save(loaded, []);
  // The first manager turns product 1 into a revenue target and adds product 3.
  await save([focus(1, 500, 'revenue'), focus(2, 20), focus(3, 30)], loaded);
  // The second leaves product 1 alone, drops product 2 and adds 4 and 5.
  const mine = [focus(1, 10), focus(4, 40), focus(5, 50)];
  const { products } = await save(mine, loaded);
  // Product 1 keeps the colleague's change, 2 is gone, and 3 follows the second manager's own
  // rows.
  expect(products).toMatchObject([focus(1, 500, 'revenue'), focus(4, 40), focus(5, 50), focus(3, 30)]);
  // Five chosen products and the colleague's product 3 make six, one over the limit of five.
  const tooMany = save([...mine, focus(6, 60), focus(7, 70)], loaded);
  await expect(tooMany).rejects.toThrow('Remove 1 of yours');
});

test('a saved round comes back in its order, and replaces the one on the device, but not for days that are over', async () => {
  await sync();
  const before = (await loadRouteChoices(storeId, YAW)).stopCounts[1];
  expect(before).toBeGreaterThan(0);
  const stops = ['suame', 'adwoa'].map((key, index) => ({
    customer_id: demoCustomerId(key),
    sequence: index + 1,
    planned_time: null,
  }));
  await plan.saveFieldPlanRoute(storeId, { agent_user_id: YAW, weekday: 1, route_date: null, zone_name: null, stops });
  // The date is given too, to show that the weekday wins and the standing round comes back.
  expect(await plan.fetchFieldPlanRoute(storeId, { agentUserId: YAW, weekday: 1, date: '2026-03-02' })).toMatchObject({
    stops,
  });
  await sync();
  const { customers, stopCounts } = await loadRouteChoices(storeId, YAW);
  expect([stopCounts[1], customers[0]?.isOwn]).toEqual([2, 1]);

  // Saved again on the same day: what is over keeps the four stops that it had.
  await plan.saveFieldPlanRoute(storeId, {
    agent_user_id: YAW,
    weekday: 1,
    route_date: null,
    zone_name: null,
    stops: [],
  });
  await sync();
  const planned = await withLocalDb((db) => readPlannedStopCounts(db, storeId, YAW));
  // Exactly one of the next seven days is a Monday. Counting starts tomorrow, so it is never
  // today.
  const [monday] = [1, 2, 3, 4, 5, 6, 7]
    .map((days) => shiftIsoDate(isoDateOf(), days))
    .filter((d) => isoWeekdayOf(d) === 1);
  // Weeks are counted from that coming Monday. One week back could still be today, so the test
  // goes back two, which is at least seven days ago.
  const mondayStops = (weeks: number) => {
    const day = shiftIsoDate(monday as string, weeks * 7);
    return countPlannedRouteStops(day, day, planned);
  };
  expect([mondayStops(-9), mondayStops(-2), mondayStops(0)]).toEqual([before, before, 0]);
});

test('a cloud without focus products gives an empty plan; a failing one does not', async () => {
  // The rejection holds for one call, and that call never reaches the cloud.
  const get = vi.spyOn(apiClient, 'get').mockRejectedValueOnce(new ApiError('No', 501));
  expect(await plan.fetchFieldPlanProductTargets(storeId, '2025-03')).toEqual({
    apiAvailable: false,
    data: { month_start: '2025-03-01', max_products: 5, products: [] },
  });
  // A 500 has to come through as an error; an empty plan would look as if nothing had been set.
  get.mockRejectedValueOnce(new ApiError('Down', 500));
  await expect(plan.fetchFieldPlanProductTargets(storeId, '2025-03')).rejects.toThrow('Down');
  // Without this, apiClient.get would stay a spy for whatever runs after it.
  get.mockRestore();
});
