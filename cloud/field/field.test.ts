/*
 * Runs the field calls and uploads against a test cloud filled with the demo business: who may use
 * them, how visits end, how stock moves between floor and van, and how plans are saved. People
 * sign in by their demo names, act through calls or pushes, and the tests then read the answers or
 * the rows. Tests about days and months move the clock first, and sign in afterwards.
 */
import { expect, test } from 'vitest';
import { DAY_MS, toIso } from '#lib/time.ts';
import { useTestCloud } from '#tests/cloud.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId, demoProductId } from '../demo/business.ts';
import { demoVisitId } from '../demo/seed-field.ts';

const cloud = useTestCloud();

const STORE = `/stores/${DEMO_OUTLETS.adum.id}`;
const [YAW, RICE] = [DEMO_PEOPLE.yaw.id, demoProductId('NP-101')];

/**
 * Names no rep: the visit is taken to be that of whoever pushes it.
 */
const visit = (id: string, started_at: string) => ({
  entity_type: 'agent_visits',
  payload: { id, customer_id: demoCustomerId('adwoa'), status: 'active', started_at },
});

test("a cashier begins no visit, ends nobody's, and sees neither vans nor plan", async () => {
  const cashier = await cloud.signIn('akosua');
  // The push itself reports nothing here, so the missing row is what shows the refusal.
  await cashier.push(visit('hers', '2026-03-01T09:00:00.000Z'));
  expect(await cloud.row('agent_visits', 'hers')).toBeUndefined();
  // The visit to end is one of the demo's, so the 403 speaks of the cashier's rights. A visit that
  // isn't there would be a 404.
  const calls = [`POST agent-visits/${demoVisitId('adwoa')}/end`, `GET agent-bags/${YAW}`, 'GET field-plan/targets'];
  for (const [method = '', path] of calls.map((call) => call.split(' '))) {
    expect((await cashier.call(method, `${STORE}/${path}`)).status).toBe(403);
  }
});

test('of two visits that a rep began on two devices, the later stays open', async () => {
  const rep = await cloud.signIn('yaw');
  // The later visit is sent first, so the order of arrival and the times of the start disagree.
  // Only a choice by `started_at` leaves the one of ten o'clock open.
  await rep.push(visit('later', '2026-03-01T10:00:00.000Z'), visit('earlier', '2026-03-01T09:00:00.000Z'));
  // An array in `toMatchObject` must match in length too, so this also proves that the earlier
  // visit is no longer active.
  expect((await rep.succeed('GET', `${STORE}/agent-visits?status=active`)).data).toMatchObject([{ id: 'later' }]);
});

test('a visit that a device took for blank is ended, not deleted, when the cloud knows of work there', async () => {
  const rep = await cloud.signIn('yaw');
  // An activity with an empty payload is already work: that it exists is enough to keep the visit.
  const work = { id: 'count', visit_id: 'worked', activity_type: 'stock_count', payload: {} };
  await rep.push(visit('worked', '2026-03-01T10:00:00.000Z'), { entity_type: 'agent_visit_activities', payload: work });
  await rep.push({ entity_type: 'agent_visits', payload: { id: 'worked', deleted: true } });
  expect(await cloud.row('agent_visits', 'worked')).toMatchObject({ status: 'ended', deleted_at: null });
});

test('a load-out takes no more than the floor has, and a return brings all of it back', async () => {
  const owner = await cloud.signIn('abena');
  await cloud.change('inventory_locations', 'create', {
    id: 'van',
    location_type: 'agent_bag',
    assigned_user_id: owner.userId,
  });
  const onFloor = async () =>
    (await cloud.rows('inventory', { store_id: owner.storeId, product_id: RICE }))[0].quantity;
  // Uses `call` and not `succeed`, as the first load is meant to fail.
  const load = (quantity_base: number) =>
    owner.call('POST', `${STORE}/agent-bags/me/loadout`, { items: [{ product_id: RICE, quantity_base }] });
  // The floor has 240, so 241 is one too many. The 40 that follow leave 200, which also shows that
  // the refused load took nothing.
  expect((await load(241)).status).toBe(409);
  expect((await load(40)).body.data.items).toEqual([
    { product_id: RICE, quantity_base: 40, product_name: 'Perfumed rice 1 kg', sku: 'NP-101' },
  ]);
  expect(await onFloor()).toBe(200);
  // Without `items` everything in the van goes back, here the 40.
  await owner.succeed('POST', `${STORE}/agent-bags/me/return`, {});
  expect(await onFloor()).toBe(240);
});

test('a van gets a new name and keeps its rep', async () => {
  const manager = await cloud.signIn('kwabena');
  const vans = `${STORE}/field-stock`;
  const [van] = (await manager.succeed('GET', vans)).data;
  const { data } = await manager.succeed('PATCH', `${vans}/${van.id}`, { name: 'Blue van' });
  // Compares the whole van, so a rename that dropped the rep or changed the counts would fail as
  // well.
  expect(data).toEqual({ ...van, name: 'Blue van' });
});

test('goals and rounds are replaced as a whole', async () => {
  const manager = await cloud.signIn('kwabena');
  const put = async (what: string, body: object) =>
    (await manager.succeed('PUT', `${STORE}/field-plan/${what}`, body)).data;
  // A null default means that the team has no goal. What is left out for a rep, as `sales_cents`
  // is here, comes back as null.
  expect(await put('targets', { default: null, agents: [{ agent_user_id: YAW, visits: 9 }] })).toMatchObject({
    default: null,
    agents: [{ name: 'Yaw Darko', visits: 9, sales_cents: null }],
  });
  const stops = [{ customer_id: demoCustomerId('efua'), sequence: 1, planned_time: '07:15' }];
  expect((await put('routes', { agent_user_id: YAW, weekday: 1, stops })).stops).toEqual(stops);
  // One row for Monday, so the new round took the place of any that was there and doesn't stand
  // beside it.
  expect(await cloud.rows('agent_routes', { weekday: 1 })).toHaveLength(1);
});

test('a plan can be changed until its day or its month is over', async () => {
  // Noon on 15 March 2027 lies inside both the day and the month, so the 14th and February are
  // just over while the 15th and March are still open.
  await cloud.advanceClock(Date.parse('2027-03-15T12:00:00Z') - Date.now());
  const manager = await cloud.signIn('kwabena');
  const statusOf = async (what: string, body: object) =>
    (await manager.call('PUT', `${STORE}/field-plan/${what}`, body)).status;
  // The lists are empty in all of these requests, so nothing but the date can decide the answer.
  const round = { agent_user_id: YAW, stops: [] };
  const answers = {
    yesterday: await statusOf('routes', { ...round, route_date: '2027-03-14' }),
    today: await statusOf('routes', { ...round, route_date: '2027-03-15' }),
    lastMonth: [
      await statusOf('targets', { agents: [], month: '2027-02' }),
      await statusOf('product-targets', { products: [], month: '2027-02' }),
    ],
    thisMonth: [
      await statusOf('targets', { agents: [], month: '2027-03' }),
      await statusOf('product-targets', { products: [], month: '2027-03' }),
    ],
  };
  expect(answers).toEqual({ yesterday: 400, today: 200, lastMonth: [400, 400], thisMonth: [200, 200] });
});

test("devices get the current month's focus products only", async () => {
  // Rows that were taken out stay in the table with `deleted_at`, so they are filtered away before
  // comparing.
  const inFeed = async () =>
    (await cloud.rows('outlet_product_sales_targets')).filter((row) => !row.deleted_at).map((row) => row.product_id);
  const manager = await cloud.signIn('kwabena');
  const { data } = await manager.succeed('GET', `${STORE}/field-plan/product-targets`);
  expect(data.products[0]).toMatchObject({ target_uom_name: 'Carton', conversion_factor: 40 });

  // 35 days from the first of a month land between the 5th and the 8th of the next one, whether
  // the month has 31 days or 28.
  const nextMonthMs = Date.parse(data.month_start) + 35 * DAY_MS;
  const products = [{ product_id: RICE, metric_type: 'units', target_value: 5 }];
  await manager.succeed('PUT', `${STORE}/field-plan/product-targets`, {
    month: toIso(nextMonthMs).slice(0, 7),
    products,
  });
  // Saving next month's plan must leave the rows of this month as they are.
  expect(await inFeed()).toEqual([demoProductId('NP-137'), demoProductId('NP-119')]);

  await cloud.advanceClock(nextMonthMs - Date.now());
  const till = await cloud.signIn('kwabena');
  // Nobody saves the plan again. Once the month has turned, a sign-in and a heartbeat are enough
  // for its products to replace the old ones.
  await till.succeed('POST', '/sync/health/heartbeat', { device_id: till.deviceId });
  expect(await inFeed()).toEqual([RICE]);
});

test('a month that is over stays as it was, and an order stands at the stop that delivered it', async () => {
  const at = (day: string) => `2027-${day}T10:00:00.000Z`;
  const stamps = { store_id: DEMO_OUTLETS.adum.id, created_at: at('03-30') };
  // On 31 March the month is still open. A day later the plan that is saved below would be
  // refused.
  await cloud.advanceClock(Date.parse(at('03-31')) - Date.now());
  const manager = await cloud.signIn('kwabena');
  const products = [{ product_id: RICE, metric_type: 'units', target_value: 5 }];
  await manager.succeed('PUT', `${STORE}/field-plan/product-targets`, { month: '2027-03', products });

  const stop = { ...stamps, agent_user_id: YAW, customer_id: demoCustomerId('efua'), status: 'ended' };
  // Two stops at the same customer, on two days: the order is booked at the first and handed over
  // at the second.
  for (const [id, day] of [['booked', '03-30'] as const, ['delivered', '03-31'] as const])
    await cloud.change('agent_visits', 'create', { ...stop, id, started_at: at(day), ended_at: at(day) });
  const metadata = { fulfillmentMode: 'deliver_later' };
  const order = { ...stamps, id: 'order', visit_id: 'booked', total_cents: 900, metadata };
  await cloud.change('transactions', 'create', { transaction: order });
  const delivery = { fulfillment_status: 'delivered', fulfillment_visit_id: 'delivered' };
  const sale = { ...order, ...delivery, placed_at: at('03-30'), source: { deliveredAt: at('03-31') } };
  await cloud.change('sales', 'create', sale);
  await cloud.change('sale_items', 'create', { id: 'line', sale_id: 'order', product_id: RICE, quantity: 3 });
  const shop = { ...stamps, id: 'new', name: 'New shop', created_by: YAW };
  await cloud.change('customers', 'create', shop);

  const report = `/merchants/${DEMO_BUSINESS.id}/reports`;
  // Signs in anew each time, as the clock moves three days between the two readings. The two
  // reports cover 31 March only, so an order that stood at the stop where it was booked, on the
  // 30th, would be absent from them.
  async function readMarch() {
    const till = await cloud.signIn('abena');
    const { data } = await till.succeed('GET', `${STORE}/field-plan/product-targets?month=2027-03`);
    const { rows } = await till.succeed('GET', `${STORE}/customers/recruiting?month=2027-03`);
    const run = await till.succeed('GET', `${report}/field_agent_run/data?from=2027-03-31&to=2027-03-31`);
    const score = await till.succeed('GET', `${report}/agent_visits/data?from=2027-03-31&to=2027-03-31`);
    return {
      sold: data.products[0].progress.outlet_actual,
      recruited: rows.find((row: { user_id: string }) => row.user_id === YAW).created,
      run: run.rows.map((row: { van_sale_cents: number }) => row.van_sale_cents),
      strikeRate: score.totals.strike_rate,
    };
  }
  // The 3 are the quantity of the one line and the 900 its order's total. The only stop on the
  // 31st delivered something, which makes the rate 100.
  const march = { sold: 3, recruited: 1, run: [900], strikeRate: 100 };
  expect(await readMarch()).toEqual(march);

  await cloud.advanceClock(3 * DAY_MS);
  // Both the void and the customer's deletion are dated 2 April, after March had ended, so each
  // figure for March has to stay the same.
  const voided = { ...order, payment_status: 'cancelled', metadata: { ...metadata, void: { at: at('04-02') } } };
  await cloud.change('transactions', 'update', { transaction: voided });
  await cloud.change('customers', 'update', { ...shop, deleted_at: at('04-02') });
  expect(await readMarch()).toEqual(march);
});
