// Who reads of work that counts on a day which is over.

import { expect, test } from 'vitest';
import { formatCurrency } from '#lib/money.ts';
import { HOUR_MS } from '#lib/time.ts';
import { voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import { cancelCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  edit,
  manager,
  messages,
  pass,
  readBy,
  rep,
  signInKeeper,
  stock,
  visit,
} from '#tests/adum.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, type TestTill } from '#tests/cloud.ts';
import { isolationId } from '../stock/locations.ts';
import {
  AKUA,
  AT_DOOR,
  allocation,
  change,
  delivered,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
  voided,
} from '../testing/operations.ts';

// The first payment bears the present time and leaves no message. The second upload dates a
// payment 72 and a sale 48 hours back, and both end up in one message, the older day first.
test('whoever runs the outlet reads what is dated back, also from a new device, and its sender takes nothing back', async () => {
  await cashier.push(ledgerRow('payment', -500));
  expect(await messages()).toEqual([]);
  await cashier.push(ledgerRow('payment', -500, { created_at: ago(72) }), sale('back', 1, { created_at: ago(48) }));
  const [told] = await messages();
  expect(String(told?.body).match(/(payment|sale) .*/g)).toEqual([
    'payment of ₵5.00 from Akua Donkor',
    'sale #BACK, ₵32.00',
  ]);
  // The cashier who sent the rows is refused with 403 when deleting the message about them, so a
  // sender can't hide what was dated back.
  expect(await cashier.call('DELETE', `/messages/${told?.id}`)).toMatchObject({ status: 403 });
});

test('goods that are taken off the record on a day long ago are read about, also behind others of that day', async () => {
  const timestamp = ago(156 * 24);
  // A line names five changes, so the five of a single unit fill it and the −40 is the one left
  // for "and 1 more". That part must still put a price on what left, or a large loss could hide
  // behind trifles of the same day.
  const changes = [1, -1, 1, -1, 1, -40].map((change) => movement(change, { adjustment_type: 'damage', timestamp }));
  await (await signInKeeper()).push(...changes);
  // Forty times the unit cost: the sum covers the change that isn't named, not the two −1 that the
  // line already shows.
  const cents = (await cloud.row('products', RICE)).cost_cents * 40;
  const [told] = await readBy(manager, 'earlier_day');
  expect(told).toContain(`; and 1 more, by which goods that had cost ${formatCurrency(cents, 'GHS')} left`);
});

test('a till whose uploads had failed for weeks is read about in a line for each day', async () => {
  const sold = (id: string, hours: number) => sale(id, 1, { created_at: ago(hours) });
  // Twelve sales a quarter of an hour apart, from 240 to 237.25 hours ago, so they share one line;
  // the sale of 120 hours ago gets its own. Of the twelve, five are named and 12 − 5 = 7 are
  // counted.
  const busy = Array.from({ length: 12 }, (_, index) => sold(`busy ${index}`, 240 - index / 4));
  // The pull puts the till in touch with the server. Without it, rows this old would pass as work
  // done offline, as in the tests that let time go by and then push at once, and no message would
  // come.
  await cashier.pull();
  await cashier.push(...busy, sold('alone', 120));
  const [told] = await messages();
  // The first piece is the introduction, which is dropped; what remains is one line for each day.
  const [, ...lines] = String(told?.body).split(/\n+/);
  expect(lines).toEqual([
    expect.stringMatching(/^[^:]+: (sale #BUSY \d, ₵32.00; ){5}and 7 more$/),
    expect.stringMatching(/: sale #ALONE, ₵32.00$/),
  ]);
});

test('what comes in several uploads is read day by day', async () => {
  await cashier.pull();
  // The ids say where a sale belongs in the message, not when it is sent: the uploads come as 2,
  // 35 and 3 days ago. The text has to be put in order of day as it grows, since an upload can
  // bring a day older than those already told.
  for (const [id, days] of [
    ['third', 2],
    ['first', 35],
    ['second', 3],
  ] as const)
    await cashier.push(sale(id, 1, { created_at: ago(24 * days) }));
  const [told] = await messages();
  expect(String(told?.body).match(/#\w+/g)).toEqual(['#FIRST', '#SECOND', '#THIRD']);
});

test('torn goods are read about as they go from the floor to isolation', async () => {
  await manager.pull();
  const torn = { adjustment_type: 'damage', timestamp: ago(48) };
  // The two movements add up to nothing for the outlet as a whole, yet both are told, each with
  // its own place, so that a move to isolation can't be mistaken for no change.
  await manager.push(movement(-2, torn), movement(2, { ...torn, location_id: isolationId(manager.storeId) }));
  const owner = await cloud.signIn('abena');
  expect((await readBy(owner)).join().split(': ').slice(-2)).toEqual([
    '−2 × Perfumed rice 1 kg; change of the stock',
    '+2 × Perfumed rice 1 kg at Isolation Depot',
  ]);
});

test('who dates cash back to a day that is counted is read of, and a till that was offline for days is not', async () => {
  const days = (count: number) => ago(24 * count);
  // The sale, its place in the queue and the clock of the device bear the same time, as on a till
  // that really made the row then and kept it.
  const sold = (id: string, at: string) => ({
    ...sale(id, 1, { created_at: at }),
    queued_at: at,
    client_timestamp: at,
  });
  await cashier.snapshot();
  await pass(240);
  // The till was last in touch ten days ago, so rows of nine and three days ago fit a till without
  // a network. The row of two days ago in the next upload is later than both and fits as well.
  await cashier.push(sold('offline', days(9)), sold('later', days(3)));
  await cashier.push(sold('last', days(2)));
  expect(await messages()).toEqual([]);
  // This row claims to have been queued five days ago, but the till has already sent rows queued
  // three and two days ago. A queue that is sent in order would have brought it earlier, so its
  // date is told.
  await cashier.push(sold('back', days(5)));
  expect(await messages()).toMatchObject([{ type: 'earlier_day' }]);
  // Telling doesn't refuse or alter anything: the sale is booked at its full ₵32.00.
  expect((await cloud.row('sales', 'back')).total_cents).toBe(3200);
});

test('a client that names no device dates nothing back unread', async () => {
  const { phone, passcode } = DEMO_PEOPLE.akosua;
  const { token } = await cloud.succeed('POST', '/auth/login-passcode', { phone, passcode, storeId: cashier.storeId });
  // The token and the outlet are all that the headers carry. With no device named, the server
  // can't put the 72 hours down to a till that was offline, so the sale is told.
  const headers = { Authorization: `Bearer ${token}`, 'X-Store-Id': cashier.storeId };
  await cloud.succeed(
    'POST',
    '/sync/push',
    { operations: [{ ...sale('back', 1, { created_at: ago(72) }), operation: 'create' }] },
    headers,
  );
  expect(await messages()).toMatchObject([{ type: 'earlier_day' }]);
});

test('neither a row that had to wait before nor a change of stock is dated back unread', async () => {
  const days = (count: number) => ago(24 * count);
  const told = async () => {
    const owner = await cloud.signIn('abena');
    return (await readBy(owner)).flatMap((body) => body.match(/(sale|change of) .*/g));
  };
  const { outbox_author_token } = await cashier.snapshot();
  const { payload, ...sold } = sale('waited', 1, { created_at: days(0) });
  // The transaction names another outlet than the one the till belongs to, which makes the server
  // put the row off as retriable instead of booking it. The same row can then come again later
  // under its own id.
  const elsewhere = { ...payload, transaction: { ...payload.transaction, store_id: DEMO_OUTLETS.tafo.id } };
  // The row has reached the server but isn't booked. Having been sent once must not spare it the
  // message when it is booked days later.
  expect(await cashier.push({ ...sold, outbox_author_token, payload: elsewhere })).toMatchObject([{ retriable: true }]);
  const taken = (at: string, more = {}) => movement(-1, { adjustment_type: 'correction', timestamp: at, ...more });
  await manager.snapshot();
  // Five days go by, so a change of four days ago lies after the manager's snapshot and passes as
  // made offline.
  await pass(120);
  // Its till was offline until now.
  await manager.push(taken(days(4)));
  expect(await told()).toEqual([]);
  // From here on both tills are in touch, and what they date back is no longer put down to a
  // missing network.
  for (const till of [cashier, manager]) await till.pull();
  await cashier.push({ ...sold, payload });
  const byHand = (at: string) => taken(at, { adjustment_id: 'by hand' });
  // `by hand` is booked with the present time, while the other change is dated four days back and
  // is the one that the owner reads of.
  await manager.push(byHand(days(0)), taken(days(4)));
  // The same `adjustment_id` comes again with an earlier time. It neither adds a second change to
  // what is told nor moves the booked row.
  await manager.push(byHand(days(4)));
  expect(await told()).toEqual([
    expect.stringMatching(/^change of the stock: −1 × /),
    expect.stringMatching(/^sale #WAITED/),
  ]);
  // The date of the first upload stands: a row that could be moved back by sending it again would
  // change a counted day without a message.
  expect((await cloud.row('inventory_adjustments', 'by hand')).created_at > days(1)).toBe(true);
});

test('nobody has worked on a till before they first signed in there, however long it was off', async () => {
  // The row is recorded by whoever is signed in on the till, so that the two pushes differ in the
  // person and not in the date.
  const earlier = (till: TestTill) => ledgerRow('payment', -500, { created_at: ago(72), recorded_by: till.userId });
  await pass(100);
  // The cashier was signed in before the 100 hours passed, so a payment of 72 hours ago can be
  // work done offline and isn't told.
  await cashier.push(earlier(cashier));
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toEqual([]);
  // Yaw uses the same device but signs in there just now. How long the device was off says nothing
  // of him, so the same 72 hours are told under his name.
  const other = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  await other.push(earlier(other));
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toMatchObject([
    { subject: expect.stringContaining('Yaw') },
  ]);
});

test('a till of an earlier build that downloads its outlet after a lost upload may still bring what it made before', async () => {
  await pass(100);
  const created_at = ago(72);
  // This download names the device, yet it must not count as proof that the till has nothing left
  // to send, as a pull does in other tests. Otherwise the payment below, made 28 hours after the
  // till was last in touch, would be told.
  await cashier.succeed('GET', `/stores/${cashier.storeId}/bootstrap?device_id=${cashier.deviceId}`);
  await cashier.push(ledgerRow('payment', -500, { created_at }));
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toEqual([]);
});

test('a till that is in touch has sent what it made more than a day ago, whatever it says', async () => {
  // Hides the imported `visit` within this test. It dates start and end alike, so there is one
  // time to reason about.
  const visit = (hours: number) =>
    operation('agent_visits', {
      agent_user_id: rep.userId,
      started_at: ago(hours),
      ended_at: ago(hours),
      status: 'ended',
      ...AKUA,
    });
  // The pulls happen 60, 40 and 20 hours before the pushes below, and each says that something is
  // still unsent.
  for (const _ of [1, 2, 3]) {
    await rep.succeed('POST', '/sync/pull', { has_unsent: true });
    await pass(20);
  }
  // Thirteen hours ago is later than the last pull, so the phone can't have sent this visit
  // before.
  await rep.push(visit(13));
  expect(await messages()).toEqual([]);
  // Fifty hours ago is earlier than two of the pulls. The phone was in touch since, and its claim
  // of unsent work doesn't excuse the date for more than a day.
  await rep.push(visit(50));
  expect(await messages()).toMatchObject([{ type: 'earlier_day' }]);
});

test('the days and months of a rep are those on which they worked', async () => {
  // The three kinds of work keep their time in different columns: `created_at`, `checkin_at` and
  // `started_at` with `ended_at`. Each must be looked at, or a rep could add to an earlier month
  // through the one that isn't.
  const work = (at: string, id: string, phone: string) => [
    operation('customers', { id: `c${id}`, name: 'Ama', phone, created_at: at }),
    operation('agent_duty_sessions', { id: `d${id}`, agent_user_id: rep.userId, checkin_at: at }),
    operation('agent_visits', {
      id: `v${id}`,
      agent_user_id: rep.userId,
      started_at: at,
      ended_at: at,
      status: 'ended',
      ...AKUA,
    }),
  ];
  await rep.push(...work(ago(1), 'today', '0209999991'));
  expect(await messages()).toEqual([]);
  await rep.pull();
  // One batch lies 40 days back and one 40 days ahead. The message names the earlier batch alone,
  // with its three pieces of work on one line.
  await rep.push(...work(ago(24 * 40), 'earlier', '0209999992'), ...work(ago(-24 * 40), 'later', '0209999993'));
  const [told, ...others] = await messages();
  expect(others).toEqual([]);
  expect(String(told?.body)).toMatch(/: new customer Ama; start of a working day; visit to Akua Donkor$/);
  const times = [
    (await cloud.row('customers', 'clater')).created_at,
    (await cloud.row('agent_duty_sessions', 'dlater')).checkin_at,
    (await cloud.row('agent_visits', 'vlater')).started_at,
  ];
  // Times in the future are brought down to the present as they are booked. Left as sent, they
  // could count in a month that hasn't begun.
  expect(times.every((time) => time <= ago(0))).toBe(true);
});

test('who runs the outlet reads of a delivery that is dated back, by whichever row it comes', async () => {
  await rep.push(visit('visit'));
  // The orders name a visit because `changeOf` passes over the delivery of an order without
  // `visit_id`.
  const order = (id: string, metadata = {}) =>
    saleOnAccount(id, 1, { visit_id: 'visit', metadata: { ...LATER.metadata, ...metadata } });
  await rep.push(order('by order'), order('by sale'), order('by call'));
  await pass(50);
  await rep.pull();
  const deliveredAt = ago(40);
  // The delivery comes by a change of the order in one row and by the whole sale sent again in the
  // other. `changeOf` compares the order before and after, so both give the same words.
  await rep.push(
    delivered('by order', { deliveredAt }),
    order('by sale', { fulfillmentStatus: 'delivered', deliveredAt }),
  );
  // The third way is a direct call. Its delivery has the same time but stands on a line of its
  // own, after the one that the upload's two deliveries share.
  await rep.succeed('PATCH', '/orders/by call/status', { fulfillment_status: 'delivered', delivered_at: deliveredAt });
  const told = (await messages()).filter(({ type }) => type === 'earlier_day');
  expect(told.map(({ body }) => String(body).match(/delivery #.*/g))).toEqual([
    ['delivery #BY ORDER, ₵32.00; delivery #BY SALE, ₵32.00', 'delivery #BY CALL, ₵32.00'],
  ]);
});

test('nobody names the day of a delivery before it is made', async () => {
  await cashier.push(saleOnAccount('order', 1, LATER));
  await pass(50);
  // The rep names a time of delivery, 40 hours ago, for an order that isn't delivered. Were it
  // kept, the later delivery would count on that day with nobody told.
  await rep.push(change('order', { metadata: { deliveredAt: ago(40) }, source: { deliveredAt: ago(40) } }));
  const deliveredAt = ago(0.1);
  await manager.push(delivered('order', { deliveredAt }));
  // The time that came with the delivery itself is the one that stands, and as it is six minutes
  // old there is nothing to tell.
  expect((await cloud.row('transactions', 'order')).metadata).toMatchObject({ deliveredAt });
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toEqual([]);
});

test('a count that is typed before midnight is read about if it comes once that day is counted, and changes something', async () => {
  await cloud.advanceClock(12 * HOUR_MS);
  await manager.pull();
  // Half an hour old and still within the day, so no message. The counts below bear this same
  // moment, since 2.5 hours ago is half an hour before the two hours that pass in between.
  await manager.push(movement(-1, { timestamp: ago(0.5) }));
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toEqual([]);
  await cloud.advanceClock(2 * HOUR_MS);
  await manager.pull();
  const count = async (missing: number) => {
    // The counted quantity is set against the stock at that time: `count(0)` finds what the record
    // says and changes nothing, `count(1)` takes one unit off.
    const metadata = { counted_quantity: (await stock()) - missing, counted_at: ago(2.5) };
    await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
  };
  await count(0);
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toEqual([]);
  await count(1);
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toHaveLength(1);
});

test.each([0, 1, -1])(
  'what a count of an earlier day has missed is read about, though its row says %i',
  async (change) => {
    await pass(50);
    await manager.pull();
    // The count is 50 short of the stock, whereas the row says 0, 1 or −1. The message must give
    // −50, worked out from the count, or a till could play down a loss by the figure it sends
    // along.
    const metadata = { counted_quantity: (await stock()) - 50, counted_at: ago(40) };
    await manager.push(movement(change, { adjustment_type: 'recount', reference_type: 'count', metadata }));
    expect(await readBy(await cloud.signIn('abena'), 'earlier_day')).toEqual([
      expect.stringMatching(/: −50 × [^\n]+$/),
    ]);
  },
);

test('a call that names an earlier day is read about, also from a phone that never asks for news', async () => {
  await pass(50);
  const lost = { product_id: RICE, adjustment_type: 'damage', quantity_change: -1 };
  const told = async () => (await cloud.rows('messages', { type: 'earlier_day' })).length;
  // A call is made while the phone has a network, so there is no offline time to excuse it: six
  // minutes ago is today, 40 hours ago is told although the phone never pulled.
  await manager.succeed('POST', '/inventory/adjust', { ...lost, changed_at: ago(0.1) });
  expect(await told()).toBe(0);
  await manager.succeed('POST', '/inventory/adjust', { ...lost, changed_at: ago(40) });
  expect(await told()).toBe(1);
});

test('who runs the outlet reads of orders that are called off or cut on a day which is over', async () => {
  // `found` is how many of the five bags were there, and `decidedAt` is the time by which
  // `changeOf` dates the missing goods.
  const cut = (id: string, decidedAt: string, found = 1) =>
    change(id, {
      metadata: { shortPick: { lines: [{ itemId: `${id}-line`, fulfilledSelectedQuantity: found }], decidedAt } },
    });
  const cancelled = (sale_id: string, cancelled_at: string) =>
    operation('order_cancellations', { sale_id, reason: 'Changed their mind', cancelled_at });
  const told = async () =>
    String((await messages()).find(({ type }) => type === 'earlier_day')?.body).match(/(cancellation|goods) .*/g);
  await rep.push(visit('visit'));
  await rep.push(...['a', 'b', 'c', 'd'].map((id) => sale(id, 5, { ...AT_DOOR, ...AKUA, visit_id: 'visit' })));
  await pass(72);
  await rep.pull();
  // The orders are three days old, but they are cut and called off now. What counts is the time of
  // the change, not that of the order.
  await rep.push(cut('a', ago(0)), cancelled('b', ago(0)));
  expect(await told()).toBeNull();
  const sold = [1, 2, 3, 4, 5, 6].map((number) => sale(`sold ${number}`, 1, { created_at: ago(51) }));
  await rep.push(...sold, cut('c', ago(50)), cancelled('d', ago(50)));
  // Eight pieces of one day: the two that take something off come first, then five of the six
  // sales, and 1 is left over. `tellOfEarlierOrder` marks them by `takesOff`, so sales can't push
  // them out of the line. The amount is that of the whole order, ₵160.00, also where goods are
  // missing.
  expect(await told()).toEqual([
    expect.stringMatching(/^goods missing of #C, ₵160.00; cancellation of #D, ₵160.00; (sale [^;]+; ){5}and 1 more$/),
  ]);
  // The first time counts.
  await rep.push(cut('a', ago(50), 2));
  const { shortPick } = (await cloud.row('transactions', 'a')).metadata;
  // The second cut finds two bags and claims 50 hours ago; `decidedAt` stays at the time of the
  // first, so a later upload can't move it to an earlier day.
  expect(shortPick.decidedAt > ago(1)).toBe(true);
});

// The three ways to call off an order differ in the time they give. The last gives none, for which
// `changeOf` falls back on `placed_at`, and that too lies in the month that is over.
test.each([
  [
    'a phone without a network',
    (sale_id: string, cancelled_at: string) =>
      rep.push(operation('order_cancellations', { sale_id, reason: 'Changed their mind', cancelled_at })),
  ],
  ['a void that is dated back', (id: string, at: string) => manager.push(sale(id, 5, voided(at, {})))],
  ['a void by a till that notes no time', (id: string) => manager.push(sale(id, 5, { payment_status: 'cancelled' }))],
])('who runs the outlet reads what %s takes off a month that is over', async (_, called) => {
  const told = async () => (await cloud.rows('messages', { type: 'earlier_day' })).map(({ body }) => String(body));
  const hoursUntilNextMonth = () => {
    const now = new Date(cloud.cloud.now());
    // Noon on the first of the next month, in UTC. `Date.UTC` carries a month past December into
    // the next year, so the test holds in any month.
    return (Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1, 1, 12) - now.getTime()) / HOUR_MS;
  };
  await pass(hoursUntilNextMonth());
  await rep.push(visit('visit'), ...['a', 'b'].map((id) => sale(id, 5, { ...AT_DOOR, ...AKUA, visit_id: 'visit' })));
  // An hour after the orders were sent, so that they exist by the time they are said to be called
  // off.
  const then = ago(-1);
  await pass(50);
  // Two days later the month still runs, so a cancellation dated back within it isn't told. The
  // same date is told for `b` once the month is over.
  await called('a', then);
  expect(await told()).toEqual([]);
  await pass(hoursUntilNextMonth());
  await called('b', then);
  expect(await told()).toEqual([expect.stringMatching(/\n\n[^\n]+: cancellation of #B, ₵160.00$/)]);
});

test.each([
  ['', /\n\n[^\n]+: lost goods that had cost ₵[1-9][\d.]+ \(Kwabena[^\n]+$/],
  [
    ', also where nobody has entered what it had cost',
    /\n\n[^\n]+: lost goods that had cost about ₵[1-9][\d.]+ \(Kwabena[^\n]+$/,
  ],
])(
  'who runs the outlet reads what a phone without a network has lost in a month that is over%s',
  async (more, told) => {
    // Clears the cost that the product had. The loss still gets an amount, marked with "about",
    // instead of dropping out of the message.
    if (more) cloud.cloud.db.run('UPDATE products SET cost_cents = NULL WHERE id = ?', RICE);
    const lost = (hours: number) =>
      movement(-2, { adjustment_type: 'damage', reference_type: null, timestamp: ago(hours) });
    await pass(24 * 40);
    // One loss is 35 days old and one is of today; both are booked, but the single line tells of
    // the older.
    expect(await areTaken(manager, lost(24 * 35), lost(0))).toEqual([true, true]);
    await pass(24);
    // What was gathered is told after a day has gone by, so the test waits 24 hours and has a till
    // get in touch with an empty upload before it reads.
    await manager.push();
    const owner = await cloud.signIn('abena', 'adum');
    expect(await readBy(owner)).toEqual([expect.stringMatching(told)]);
  },
);

test('what a till without a network has sold and had back in a month that is over is no loss, whoever has counted since', async () => {
  // Called after the 40 days, so the sales fall two hours before the count and the void one hour
  // before it, within the three hours that passed first.
  const sold = (id: string, bags: number) => [
    sale(id, bags, { created_at: ago(24 * 40 + 2) }),
    ofSale(id, -bags, { timestamp: ago(24 * 40 + 2) }),
  ];
  const held = await stock();
  await pass(3);
  await manager.push(
    movement(-6, { adjustment_type: 'recount', metadata: { counted_quantity: held - 6, counted_at: ago(0) } }),
  );
  await pass(24 * 40);
  const voidedAt = ago(24 * 40 + 1);
  const back = { adjustment_id: voidRestockId('back', RICE), reference_type: 'void', timestamp: voidedAt };
  await manager.push(
    ...sold('kept', 5),
    ...sold('back', 2),
    sale('back', 2, voided(voidedAt, { cash: 6400 })),
    ofSale('back', 2, back),
  );
  // The count had already found 6 bags gone. The sales and the void are from before it, so they
  // must not move the stock a second time, and it stays at `held - 6`.
  expect(await stock()).toBe(held - 6);
  await pass(24);
  await manager.push();
  // The five bags kept bring 5 × ₵32.00 = ₵160.00. The two that were sold and voided bring ₵64.00
  // and give it back, so they don't show.
  expect((await readBy(await cloud.signIn('abena'))).join()).toMatch(/₵160.00 more \(Kwabena/);
  expect((await readBy(await cloud.signIn('abena'))).join()).not.toContain('lost');
});

test('cash that was paid at the door on an earlier day is for somebody to look at', async () => {
  await cashier.push(sale('honest', 5, AT_DOOR), sale('dated back', 5, AT_DOOR));
  await pass(50);
  await cashier.pull();
  // Marks the order as paid. `conflict_hint` lies beside the transaction in the payload, and its
  // `resolved_at` is taken for the time of payment: without it the payment is of now, with 26
  // hours it is told.
  const paid = (id: string, more = {}) => {
    const { payload, ...row } = sale(id, 5, { payment_status: 'completed' });
    return { ...row, payload: { ...payload, ...more } };
  };
  const told = async () => (await messages()).filter(({ type }) => type === 'earlier_day').length;
  await cashier.push(paid('honest'));
  expect(await told()).toBe(0);
  await cashier.push(paid('dated back', { conflict_hint: { resolved_at: ago(26) } }));
  expect(await told()).toBe(1);
});

test('a cheque that is said to have cleared on an earlier day is for somebody to look at', async () => {
  const cheque = (id: string, status: string, times = {}) =>
    ledgerRow('cheque', -16_000, { id, cheque_details: { status, ...times } });
  await cashier.push(cheque('honest', 'pending'), cheque('dated back', 'pending'));
  await pass(50);
  await manager.pull();
  // The cheques were noted 50 hours earlier as pending. It is `cleared_at` that decides, so the
  // one cleared now isn't told and the one said to have cleared 26 hours ago is.
  const cleared = (id: string, hours: number) => manager.push(cheque(id, 'cleared', { cleared_at: ago(hours) }));
  await cleared('honest', 0);
  await cleared('dated back', 26);
  const told = (await cloud.rows('messages', { type: 'earlier_day' })).map(({ body }) => String(body));
  expect(told).toEqual([expect.stringMatching(/\n\n[^\n]+: cheque of ₵160.00 from Akua Donkor, cleared$/)]);
});

test('those who run the outlet read once a day how much cash offline tills have added to earlier days', async () => {
  const told = () => readBy(manager, 'earlier_cash');
  await pass(50);
  // Worked out once, so it keeps naming the same moment while the clock moves on below.
  const yesterday = { created_at: ago(25) };
  await cashier.push(sale('today', 1), sale('on account', 1, { ...AKUA, ...yesterday, payment_method: 'on_account' }));
  await pass(24);
  await cashier.push();
  // Neither sale adds cash to an earlier day: one is of today, the other is on account.
  expect(await told()).toEqual([]);
  await rep.push(sale('first', 5, yesterday), ledgerRow('payment', -500, yesterday));
  await rep.push(sale('second', 5, yesterday), sale('earlier', 1, { created_at: ago(72) }));
  // It doesn't stand for the sale whose id it bears.
  await rep.push(ledgerRow('payment', -1, { id: 'second', transaction_id: 'today', ...yesterday }));
  await cashier.push(sale('late', 2, yesterday));
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  // An hour is too soon: what offline tills add is gathered for a day and then told in one
  // message.
  expect(await told()).toEqual([]);
  await pass(24);
  await cashier.push();
  // A line for each day and person, the older day first. Yaw's second line is 160.00 + 5.00 +
  // 160.00 + 0.01 = ₵325.01; his sale of 72 hours ago stands apart with ₵32.00, and Akosua's two
  // bags make ₵64.00.
  const lines =
    /\n\n[^\n]+ ₵32.00 more \(Yaw[^\n]+\n[^\n]+ ₵325.01 more \(Yaw[^\n]+\n[^\n]+ ₵64.00 more \(Akosua[^\n]+$/;
  expect(await told()).toEqual([expect.stringMatching(lines)]);
});

test.each([
  ['a refund', 6400, (at: string) => returnOf('sold', 2, { created_at: at })],
  ['a void', 16_000, (at: string) => sale('sold', 5, { outcome: 'voided', ...voided(at, { cash: 16_000 }, 16_000) })],
])(
  'they read in the same words of cash that %s has taken out of a drawer which was counted',
  async (_, cents, back) => {
    await cashier.push(sale('sold', 5), sale('other', 5));
    await pass(26);
    const at = ago(25);
    const rows = [sale('late', 1, { created_at: at }), back(at)];
    await manager.push(...rows.map((row) => ({ ...row, client_timestamp: at, queued_at: at })));
    await pass(24);
    await cashier.push();
    // What came in and what went out stand side by side and aren't set off against each other, so
    // a refund of ₵64.00 can't vanish behind a sale.
    const told = new RegExp(`\n\n[^\n]+ ₵32.00 more; ${formatCurrency(cents, 'GHS')} less \\(Kwabena[^\n]+$`);
    expect(await readBy(await cloud.signIn('abena'), 'earlier_cash')).toEqual([expect.stringMatching(told)]);
  },
);

test.each<['kwabena' | 'abena', 'yaw' | 'abena', string[]]>([
  ['kwabena', 'yaw', ['Yaw Darko; sent by Kwabena Owusu']],
  ['abena', 'yaw', ['Yaw Darko']],
  ['abena', 'abena', []],
])('as %s sends what %s has sold on an earlier day, it is that of whoever sold it', async (sender, seller, by) => {
  await pass(50);
  const { userId: cashier_id } = await cloud.signIn(seller);
  // One bag at ₵32.00 is sold for ₵12.00, so the line gives both the cash and the ₵20.00 that are
  // lacking.
  const sold = sale('sold', 1, { cashier_id, created_at: ago(25), total_cents: 1200 });
  await (await cloud.signIn(sender)).push(sold);
  await pass(24);
  await cashier.push();
  // Yaw is named as the seller whoever sends the sale. The manager is added as its sender, the
  // owner isn't, and what the owner has sold leaves no message.
  const told = by.map((name) => expect.stringContaining(`₵12.00 more; sale #SOLD, ₵20.00 too cheap (${name}`));
  expect(await readBy(await cloud.signIn('abena'), 'earlier_cash')).toEqual(told);
});

test.each([
  ['akosua', 'cash', ['₵160.00 more (Akosua Mensah']],
  ['akosua', 'card', ["₵160.00 more on the card terminal's slip (Akosua Mensah"]],
  ['abena', 'cash', []],
] as const)(
  'what %s was paid in %s for an order is not said to be with whoever has booked it',
  async (taker, by, told) => {
    await manager.push(sale('order', 5, AT_DOOR));
    await pass(50);
    const [till, made] = [await cloud.signIn(taker), { queued_at: ago(25), client_timestamp: ago(25) }];
    // The key becomes `cash_paid_cents` or `card_paid_cents`, which decides whether the amount is
    // cash or belongs to the card terminal's slip.
    const metadata = { ...AT_DOOR.metadata, [`${by}_paid_cents`]: 16_000 };
    const paid = sale('order', 5, { ...AT_DOOR, payment_status: 'completed', metadata });
    // The manager booked the order, but the payment is that of the person signed in on the till,
    // so the line names Akosua.
    expect(await areTaken(till, { ...paid, ...made, operation: 'update' })).toEqual([true]);
    await pass(24);
    await manager.push();
    const read = await readBy(await cloud.signIn('abena'), 'earlier_cash');
    expect(read).toEqual(told.map((line) => expect.stringContaining(line)));
  },
);

/**
 * The payment clears the debt through an allocation that ties it to the sale; both are needed for
 * it to count as money for `owed`.
 */
const collected = (created_at: string) => [
  ledgerRow('payment', -16_000, { id: 'paid', transaction_id: 'owed', created_at }),
  allocation('paid', 'owed', 16_000),
];
const paidAtDoor = (paidAt: string) => {
  const { metadata } = AT_DOOR;
  const paid = sale('owed', 5, { ...AT_DOOR, payment_status: 'completed', metadata: { ...metadata, paidAt } });
  return [{ ...paid, operation: 'update' }];
};
const owed = (bags: number, more = {}) => [
  saleOnAccount('owed', bags, more),
  ledgerRow('debit', 16_000, { transaction_id: 'owed' }),
];
/**
 * Six bags cost ₵192.00, of which ₵32.00 is paid at once. That leaves the ₵160.00 of the debit,
 * the same amount as in the other cases.
 */
const paidInPart = { payment_method: 'cash', metadata: { isPartial: true, splitCashReceivedCents: 3200 } };

test.each([
  ['a debt', owed(5), collected],
  ['a debt of which a part was paid at once', owed(6, paidInPart), collected],
  ['an order that the owner has booked', [sale('owed', 5, AT_DOOR)], paidAtDoor],
])(
  'what a colleague was paid on an earlier day for %s is read about, though the owner sends it',
  async (_, sold, paid) => {
    const { deviceId, push } = await cloud.signIn('abena');
    expect(await push(...sold)).toMatchObject(sold.map(() => ({ success: true })));
    // Akosua must have used this device before the days pass. Otherwise work dated eight days ago
    // couldn't be hers there.
    await (await cloud.signIn('akosua', 'adum', deviceId)).pull();
    await pass(24 * 9);
    const at = ago(24 * 8);
    // `queued_by_user_id` keeps who made the row apart from who sends it. What the owner takes
    // isn't told, so without it the cash would go unread.
    const made = { queued_at: at, client_timestamp: at, queued_by_user_id: cashier.userId };
    const owner = await cloud.signIn('abena', 'adum', deviceId);
    expect(await areTaken(owner, ...paid(at).map((row) => ({ ...row, ...made })))).not.toContain(false);
    await pass(24);
    await manager.push();
    expect(await readBy(manager, 'earlier_cash')).toEqual([expect.stringMatching(/₵160.00 more \([^\n]*Akosua/)]);
  },
);

test.each(['yaw', 'abena'] as const)(
  'visits of a month that is over are read about, as %s sends them',
  async (next) => {
    const { deviceId } = await cloud.signIn('abena');
    // Yaw signs in on the device before the 40 days pass, so a visit of 35 days ago can be his,
    // also when the owner is the one to send it.
    await (await cloud.signIn('yaw', 'adum', deviceId)).pull();
    await pass(24 * 40);
    const made = { queued_at: ago(24 * 35), client_timestamp: ago(24 * 35) };
    const till = await cloud.signIn(next, 'adum', deviceId);
    expect(await areTaken(till, { ...visit('old', { started_at: ago(24 * 35) }), ...made })).toEqual([true]);
    await pass(24);
    await manager.push();
    expect(await readBy(manager)).toEqual([expect.stringMatching(/visit[^\n]* \(Yaw Darko/)]);
  },
);

test('a payment of an earlier day is read about, though the credit of an order that the owner calls off has its id', async () => {
  await cashier.push(saleOnAccount('order', 1, LATER));
  await pass(50);
  // The payment takes the very id under which the cancellation would book its credit. The
  // cancellation comes afterwards and must not make the payment look like that credit, or its
  // ₵160.00 would go untold.
  const paid = { id: cancelCreditIdForSale('order'), created_at: ago(25) };
  expect(await areTaken(rep, ledgerRow('payment', -16_000, paid))).toEqual([true]);
  await (await cloud.signIn('abena')).succeed('POST', '/orders/order/cancel', { reason: 'Akua called' });
  await pass(24);
  await cashier.push();
  expect(await readBy(manager, 'earlier_cash')).toEqual([expect.stringContaining('₵160.00 more (Yaw')]);
});

test('those who run the outlet read what an offline till has sold too cheap on earlier days', async () => {
  await pass(24 * 40);
  const then = { created_at: ago(24 * 35) };
  await cashier.push(sale('honest', 5, { ...AKUA, ...then, payment_method: 'on_account' }));
  // Five bags are worth ₵160.00 and go for ₵1.00, which makes ₵159.00 too cheap. Both sales are on
  // account, so no cash is told and the honest one leaves no trace.
  await cashier.push(sale('cheap', 5, { ...AKUA, ...then, payment_method: 'on_account', total_cents: 100 }));
  await pass(24);
  await cashier.push();
  expect((await messages()).map(({ body }) => body)).toEqual([
    expect.stringMatching(/\n\n[^\n]+: sale #CHEAP, ₵159.00 too cheap \(Akosua[^\n]+$/),
  ]);
});

test('what was sold too cheap on an earlier day is read about, though an order needs the id of that sale', async () => {
  await pass(50);
  // The sale has the id that a refund for short supply of `order` would have. It is still judged
  // as a sale: ₵160.00 less ₵32.00 is ₵128.00 too cheap.
  const sold = sale(shortRefundIdForSale('order'), 5, { created_at: ago(25), total_cents: 3200 });
  expect(await areTaken(cashier, sold, sale('order', 1, LATER))).toEqual([true, true]);
  await pass(24);
  await cashier.push();
  expect(await readBy(manager, 'earlier_cash')).toEqual([expect.stringContaining('₵128.00 too cheap (Akosua')]);
});

test.each([
  ['cash', {}, '160.00 more'],
  ['a card payment', { card_paid_cents: 16_000 }, "160.00 more on the card terminal's slip"],
])('%s that is said to have come in yesterday is read about, whenever its order was placed', async (_, by, more) => {
  await pass(100);
  // The order is of 72 hours ago and the payment of 25. The line goes by `resolved_at`, since the
  // money belongs to the day it came in.
  const order = { ...AT_DOOR, metadata: { ...LATER.metadata, ...by }, created_at: ago(72) };
  const { payload, ...row } = sale('order', 5, { ...order, payment_status: 'completed' });
  const paid: JsonRecord = { conflict_hint: { resolved_at: ago(25) } };
  await cashier.push({ ...row, payload: { ...payload, ...paid } });
  await pass(24);
  await cashier.push();
  const told = (await cloud.rows('messages', { type: 'earlier_cash' })).map(({ body }) => body);
  // Owner and manager each read it.
  expect(told).toEqual(Array(2).fill(expect.stringMatching(new RegExp(`\n\n[^\n]+ ₵${more} \\(Akosua[^\n]+$`))));
});

test('a delivery fee that is said to have come in yesterday is read about', async () => {
  const collect = (id: string, hours: number) => ({
    ...change(id, {
      shipping_cents: 1500,
      delivery_settlement: 'store_collect',
      delivery_payment_status: 'collected',
      conflict_hint: { resolved_at: ago(hours) },
    }),
  });
  await cashier.push(sale('honest', 5, AT_DOOR), sale('dated back', 5, AT_DOOR));
  await pass(50);
  // Both fees are ₵15.00, but one is collected now. The message gives ₵15.00 and not ₵30.00, so
  // the time of collection counts and not that of the order.
  await rep.push(collect('honest', 0), collect('dated back', 25));
  await pass(24);
  await cashier.push();
  expect(await readBy(manager, 'earlier_cash')).toEqual([
    expect.stringMatching(/\n\n[^\n]+ ₵15.00 more in delivery fees \(Yaw[^\n]+$/),
  ]);
});

test.each([
  ['this month', 0],
  ['a month that is over', 1],
])('an order of %s that the manager gives to another seller: %i message', async (_, told) => {
  await rep.push(sale('order', 5, { ...AKUA, ...LATER }), ofSale('order', -5), delivered('order'));
  // `told` serves as the number of messages expected and of months to wait. No month is longer
  // than 31 days, so that wait surely leaves the month of the order.
  await pass(told * 31 * 24);
  // `changeOf` compares the sellers before anything else and dates the change by `placed_at`, the
  // day on which the order had counted for the first seller.
  await edit(manager, 'sales', 'order', { cashier_id: cashier.userId });
  const line = 'Akosua Mensah in place of Yaw Darko as the seller of #ORDER, ₵160.00';
  expect(await readBy(await cloud.signIn('abena'), 'earlier_day')).toEqual(
    Array(told).fill(expect.stringMatching(new RegExp(`: ${line}$`))),
  );
});

test('a loss of half a year ago is read about, though its phone was not in touch since', async () => {
  const { deviceId } = await signInKeeper();
  // An hour after the keeper first signed in on this device, so the loss can be work done there.
  const timestamp = ago(-1);
  await pass(200 * 24);
  const keeper = await cloud.signIn('esi', 'adum', deviceId);
  // The keeper's phone was offline for 200 days, which excuses the date of other rows. A loss of
  // 50 bags is told all the same.
  await keeper.push(movement(-50, { adjustment_type: 'damage', timestamp }));
  expect(await readBy(manager, 'earlier_day')).toEqual([expect.stringMatching(/change of the stock: −50 × Perfumed/)]);
});
