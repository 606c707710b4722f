import { beforeEach, expect, test } from 'vitest';
import { insertRow, updateRow } from '#db/rows.ts';
import { withBookingChange } from '#lib/trade/orders/booking-changes.ts';
import { useTestDatabase } from '#tests/database.ts';
import { loadFieldOwnReport } from './own-report.ts';

const db = useTestDatabase();

const [storeId, userId, customer_id] = ['shop', 'yaw', 'adwoa'];
const on = (day: number) => `2026-03-0${day}T10:00:00.000Z`;
const [SOLD, LATER] = [2, 6];

const ofVisit = { store_id: storeId, visit_id: 'visit' };

async function sell(sale: object, metadata: object = {}) {
  const row = { id: 'sale', ...ofVisit, customer_id, total_cents: 1000 };
  await insertRow('transactions', { ...row, metadata: JSON.stringify(metadata), created_at: on(SOLD) });
  await insertRow('sales', { ...row, placed_at: on(SOLD), ...sale });
}

const pay = (payment: object) =>
  insertRow('credit_transactions', {
    id: 'payment',
    ...ofVisit,
    customer_id,
    type: 'payment',
    amount_cents: -1000,
    created_at: on(SOLD),
    ...payment,
  });

const cheque = (cheque_details: object) =>
  pay({ type: 'cheque', cheque_details: JSON.stringify({ status: 'bounced', ...cheque_details }) });

const voided = { lifecycle_status: 'voided' };
const isVoided = { void: { at: on(LATER) } };
const delivered = { fulfillment_status: 'delivered' };

async function payOnAccountAndVoid() {
  await sell({ ...voided, payment_method: 'on_account' }, isVoided);
  await pay({});
  const share = { id: 'share', store_id: storeId, customer_id, sale_id: 'sale', credit_transaction_id: 'payment' };
  await insertRow('payment_allocations', { ...share, amount_cents: 1000 });
}

beforeEach(async () => {
  const visit = { id: 'visit', store_id: storeId, agent_user_id: userId, customer_id, status: 'ended' };
  await insertRow('agent_visits', { ...visit, started_at: on(SOLD), ended_at: on(SOLD) });
});

type Sums = [van: number, booked: number, collected: number, takings: number];

test.each<[what: string, work: () => Promise<unknown>, then: Sums, later: Sums]>([
  ['a sale that is voided later', () => sell(voided, isVoided), [1000, 0, 0, 1000], [-1000, 0, 0, -1000]],
  ['a void of an older build, without its time', () => sell(voided), [0, 0, 0, 0], [0, 0, 0, 0]],
  [
    'an order that is delivered later',
    () => sell({ ...delivered, source: JSON.stringify({ deliveredAt: on(LATER) }) }),
    [0, 1000, 0, 0],
    [1000, 0, 0, 1000],
  ],
  ['an old delivery without its time', () => sell(delivered), [1000, 0, 0, 1000], [0, 0, 0, 0]],
  [
    'an order that is cancelled later',
    () => sell({ lifecycle_status: 'cancelled', fulfillment_status: 'cancelled' }, { cancelledAt: on(LATER) }),
    [0, 1000, 0, 0],
    [0, -1000, 0, 0],
  ],
  [
    'an order that is changed later',
    () =>
      sell({
        fulfillment_status: 'placed',
        source: JSON.stringify(withBookingChange(null, { at: on(LATER), cents: 300 })),
      }),
    [0, 700, 0, 0],
    [0, 300, 0, 0],
  ],
  [
    'an order that is packed short later',
    () =>
      sell({ fulfillment_status: 'packed', short_supply_goods_cents: 400 }, { shortPick: { decidedAt: on(LATER) } }),
    [0, 1000, 0, 0],
    [0, -400, 0, 0],
  ],
  [
    'a cheque that one till cleared and another let bounce later',
    () => cheque({ cleared_at: on(SOLD), bounced_at: on(LATER) }),
    [0, 0, 1000, 1000],
    [0, 0, -1000, -1000],
  ],
  ['a cheque that only bounced', () => cheque({ bounced_at: on(LATER) }), [0, 0, 0, 0], [0, 0, 0, 0]],
  // The money stays on the account, and counts again once it buys something.
  [
    'a sale that was paid at once and is voided later',
    payOnAccountAndVoid,
    [1000, 0, 1000, 1000],
    [-1000, 0, 0, -1000],
  ],
])('%s leaves the day of the visit as it was', async (_what, work, then, later) => {
  await work();
  const sumsOf = async (day: number): Promise<Sums> => {
    const date = on(day).slice(0, 10);
    const report = await loadFieldOwnReport({ storeId, userId, fromDate: date, toDate: date });
    return [report.vanSaleCents, report.bookedCents, report.collectedCents, report.takingsCents];
  };
  expect([await sumsOf(SOLD), await sumsOf(LATER)]).toEqual([then, later]);
});

test.each([
  ['sale', {}],
  ['delivery', { visit_id: 'earlier', fulfillment_visit_id: 'visit', ...delivered }],
])('a visit stays productive when its %s is voided on a later day, and not on the same one', async (_what, sale) => {
  const productive = async () => {
    const [fromDate, toDate] = [SOLD, LATER].map((day) => on(day).slice(0, 10)) as [string, string];
    return (await loadFieldOwnReport({ storeId, userId, fromDate, toDate })).productiveStops;
  };
  await sell({ ...sale, ...voided }, isVoided);
  expect(await productive()).toBe(1);
  await updateRow('transactions', 'sale', { metadata: JSON.stringify({ void: { at: on(SOLD) } }) }, db);
  expect(await productive()).toBe(0);
});

test('a visit that was left open overnight is a stop of the day on which it was begun', async () => {
  await updateRow('agent_visits', 'visit', { ended_at: '2026-03-03T00:00:00.000Z' }, db);
  const stopsOn = async (date: string) =>
    (await loadFieldOwnReport({ storeId, userId, fromDate: date, toDate: date })).stops;
  expect([await stopsOn('2026-03-02'), await stopsOn('2026-03-03')]).toEqual([1, 0]);
});
