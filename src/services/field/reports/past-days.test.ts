/*
 * Checks that what happens to a sale, order or cheque on a later day is counted on that day and
 * leaves the day of the visit as it was. Rows are written straight into a test database under one
 * shared visit, and the results are read through loadFieldOwnReport. A table covers single
 * changes, a test with seeded dice compares many ranges with a small model, and the last two look
 * at productive stops and stops.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow, updateRow } from '#db/rows.ts';
import { createDice } from '#lib/dice.ts';
import { withBookingChange } from '#lib/trade/orders/booking-changes.ts';
import { sumBy } from '#lib/values.ts';
import { useTestDatabase } from '#tests/database.ts';
import { loadFieldOwnReport } from './own-report.ts';

const db = useTestDatabase();

const [storeId, userId, customer_id] = ['shop', 'yaw', 'adwoa'];
/**
 * Pads with a single zero, so it only makes valid dates for days 1 to 9.
 */
const on = (day: number) => `2026-03-0${day}T10:00:00.000Z`;
const [SOLD, LATER] = [2, 6];

const ofVisit = { store_id: storeId, visit_id: 'visit' };

/**
 * Writes two rows under one id: the transaction holds the metadata, with the times of voids and
 * the like, and the sale holds the status and amount. The overrides in sale reach only the second
 * row, so the transaction's total stays at 1000 whatever the sale's is.
 */
async function sell(sale: object, metadata: object = {}, id = 'sale') {
  const row = { id, ...ofVisit, customer_id, total_cents: 1000 };
  await insertRow('transactions', { ...row, metadata: JSON.stringify(metadata), created_at: on(SOLD) });
  await insertRow('sales', { ...row, placed_at: on(SOLD), ...sale });
}

/**
 * Money that comes in is a negative amount on the customer's account.
 */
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

/**
 * The status is bounced unless the details say otherwise, so the cases differ only in the times at
 * which the cheque cleared and bounced.
 */
const cheque = (cheque_details: object) =>
  pay({ type: 'cheque', cheque_details: JSON.stringify({ status: 'bounced', ...cheque_details }) });

/**
 * The state is kept apart from its time in isVoided, so that a case can have the one without the
 * other.
 */
const voided = { lifecycle_status: 'voided' };
const isVoided = { void: { at: on(LATER) } };
const delivered = { fulfillment_status: 'delivered' };

/**
 * The share ties the payment to the sale, so day 2 has van 1000 and collected 1000 but takings of
 * 1000. The void on day 6 takes 1000 off the van sales, yet the takings change by 0, because the
 * payment no longer overlaps with a sale.
 */
async function payOnAccountAndVoid() {
  await sell({ ...voided, payment_method: 'on_account' }, isVoided);
  await pay({});
  const share = { id: 'share', store_id: storeId, customer_id, sale_id: 'sale', credit_transaction_id: 'payment' };
  await insertRow('payment_allocations', { ...share, amount_cents: 1000, created_at: on(SOLD) });
}

// The visit's agent_user_id is what links the money to the rep; the other rows only name the
// visit.
beforeEach(async () => {
  const visit = { id: 'visit', store_id: storeId, agent_user_id: userId, customer_id, status: 'ended' };
  await insertRow('agent_visits', { ...visit, started_at: on(SOLD), ended_at: on(SOLD) });
});

type Sums = [van: number, booked: number, collected: number, takings: number];

// The two sums are the reports of day 2 and day 6, both read after all the work is done. In the
// changed order, the total of 1000 is the present one and 300 of it came on day 6, which leaves
// 700 for day 2. A delivery adds to the van sales of its own day and takes nothing off the booked
// ones. Without a time, a void counts on neither day and a delivery counts on the day of the sale.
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
        source: JSON.stringify(withBookingChange(null, { at: on(LATER), cents: 300, discount_cents: 0, by: 'yaw' })),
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
  // The money stays on the account, and counts no more once it buys something.
  ['a sale that was paid at once and is voided later', payOnAccountAndVoid, [1000, 0, 1000, 1000], [-1000, 0, 0, 0]],
])('%s leaves the day of the visit as it was', async (_what, work, then, later) => {
  await work();
  const sumsOf = async (day: number): Promise<Sums> => {
    const date = on(day).slice(0, 10);
    const report = await loadFieldOwnReport({ storeId, userId, fromDate: date, toDate: date });
    return [report.vanSaleCents, report.bookedCents, report.collectedCents, report.takingsCents];
  };
  expect([await sumsOf(SOLD), await sumsOf(LATER)]).toEqual([then, later]);
});

// The seed is fixed, so a failing range comes up again on the next run.
test('any days add up, and each has what it changed', async () => {
  const dice = createDice(7);
  const at = (day: number) => `2026-04-${String(day).padStart(2, '0')}T10:00:00.000Z`;
  // NEVER is a mark and not a day: it must not reach at(), which would make an invalid date of it.
  const [END, NEVER] = [20, 99];
  /** It counts `from` one day `until` another. */
  const span = () => {
    // An until equal to from is possible, and stands for something undone on the day it was done:
    // it counts on no day.
    const from = dice.between(1, END);
    return { from, until: dice.chance(0.4) ? from + dice.between(0, 6) : NEVER, cents: dice.between(1, 9) * 100 };
  };
  // The end is excluded: from 3 until 5 counts on days 3 and 4.
  const isOn = ({ from, until }: ReturnType<typeof span>, day: number) => from <= day && day < until;
  const pairs = Array.from({ length: 60 }, () => ({ sold: span(), paid: span() }));
  for (const [index, { sold, paid }] of pairs.entries()) {
    const [saleId, paymentId] = [`sale ${index}`, `payment ${index}`];
    const sale = { total_cents: sold.cents, placed_at: at(sold.from) };
    if (sold.until === NEVER) await sell(sale, {}, saleId);
    else await sell({ ...sale, ...voided }, { void: { at: at(sold.until) } }, saleId);
    const [cleared_at, bounced_at] = [at(paid.from), paid.until === NEVER ? null : at(paid.until)];
    const details = { status: bounced_at ? 'bounced' : 'cleared', cleared_at, bounced_at };
    await pay({ id: paymentId, type: 'cheque', amount_cents: 0 - paid.cents, cheque_details: JSON.stringify(details) });
    const ids = {
      id: `share ${index}`,
      store_id: storeId,
      customer_id,
      sale_id: saleId,
      credit_transaction_id: paymentId,
    };
    // A share can be no larger than the sale or the cheque. Its created_at lies in March, before
    // all the ranges asked for, so the expected sums rest on the days of the sale and the cheque
    // alone.
    const share = { amount_cents: Math.min(sold.cents, paid.cents), status: bounced_at ? 'reversed' : 'applied' };
    await insertRow('payment_allocations', { ...ids, ...share, created_at: on(SOLD) });
  }
  // What the pairs are worth at the end of a day. While both count, the smaller amount is inside
  // the larger one: a sale of 500 and a cheque of 300 stand at 500, not 800. When only one counts,
  // it stands at its own amount.
  const standing = (day: number) =>
    sumBy(pairs, ({ sold, paid }) => {
      const [isSold, isPaid] = [isOn(sold, day), isOn(paid, day)];
      return isSold && isPaid
        ? Math.max(sold.cents, paid.cents)
        : Number(isSold) * sold.cents + Number(isPaid) * paid.cents;
    });
  const takings = async (first: number, last: number) => {
    const [fromDate, toDate] = [at(first).slice(0, 10), at(last).slice(0, 10)] as [string, string];
    return (await loadFieldOwnReport({ storeId, userId, fromDate, toDate })).takingsCents;
  };
  // The takings of a range must equal the change in standing across it. A sale of 500 that counts
  // from day 3 until day 5 gives -500 for days 4 to 6, as it stood at 500 on day 3 and at 0 on day
  // 6. Ranges run up to 6 days past END because spans can end that late, and first and last are
  // compared too so that a failure names its range.
  for (let split = 0; split < 20; split++) {
    const first = dice.between(1, END);
    const last = dice.between(first, END + 6);
    expect([first, last, await takings(first, last)]).toEqual([first, last, standing(last) - standing(first - 1)]);
  }
});

// The delivery was sold at another visit, so only fulfillment_visit_id links it to this one.
test.each([
  ['sale', {}],
  ['delivery', { visit_id: 'earlier', fulfillment_visit_id: 'visit', ...delivered }],
])('a visit stays productive when its %s is voided on a later day, and not on the same one', async (_what, sale) => {
  // The range holds both days, so the void lies inside it in either half of the test; only its day
  // differs.
  const productive = async () => {
    const [fromDate, toDate] = [SOLD, LATER].map((day) => on(day).slice(0, 10)) as [string, string];
    return (await loadFieldOwnReport({ storeId, userId, fromDate, toDate })).productiveStops;
  };
  await sell({ ...sale, ...voided }, isVoided);
  expect(await productive()).toBe(1);
  await updateRow('transactions', 'sale', { metadata: JSON.stringify({ void: { at: on(SOLD) } }) }, db);
  expect(await productive()).toBe(0);
});

// Only ended_at is moved; started_at stays on 2 March, and the stop stays with it.
test('a visit that was left open overnight is a stop of the day on which it was begun', async () => {
  await updateRow('agent_visits', 'visit', { ended_at: '2026-03-03T00:00:00.000Z' }, db);
  const stopsOn = async (date: string) =>
    (await loadFieldOwnReport({ storeId, userId, fromDate: date, toDate: date })).stops;
  expect([await stopsOn('2026-03-02'), await stopsOn('2026-03-03')]).toEqual([1, 0]);
});
