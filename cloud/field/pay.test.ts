// What Sales Reps are paid by: visits, orders, money and customers that are really theirs.

import { beforeEach, describe, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { HOUR_MS, MINUTE_MS, toIso } from '#lib/time.ts';
import { ENDED_WITH_DAY, STALE_VISIT_POLICY_NOTE } from '#lib/trade/field/reasons.ts';
import { codBookingDebitIdForSale, keptFromVoidIdForSale } from '#lib/trade/money/ledger-ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  drawer,
  edit,
  inDrawer,
  manager,
  messages,
  pass,
  readBy,
  rep,
  signInKeeper,
  visit,
} from '#tests/adum.ts';
import { DEMO_BUSINESS, DEMO_PEOPLE, demoCustomerId, demoMemberId, type TestTill } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import {
  AKUA,
  AT_DOOR,
  allocation,
  change,
  delivered,
  LATER,
  ledgerRow,
  ofSale,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
  shortRefundOf,
} from '../testing/operations.ts';

/**
 * The report covers a single day of the whole outlet, not of one rep, so a test that compares
 * these totals must account for whatever else was sold on that day. `hours` counts back from the
 * clock of the test.
 */
const figures = async (hours = 0) => {
  const day = ago(hours).slice(0, 10);
  const query = `store_id=${manager.storeId}&from=${day}&to=${day}`;
  const path = `/merchants/${DEMO_BUSINESS.id}/reports/agent_visits/data?${query}`;
  return (await manager.succeed('GET', path)).totals as Record<string, number>;
};

/** Of today, by who has them. */
const takings = async (): Promise<JsonRecord> => {
  const [day, path] = [ago(0).slice(0, 10), `/merchants/${DEMO_BUSINESS.id}/reports/agent_visits/data`];
  const { rows } = await manager.succeed('GET', `${path}?store_id=${manager.storeId}&from=${day}&to=${day}`);
  return Object.fromEntries(rows.map((row: JsonRecord) => [row.agent_id, row.takings_cents]));
};

/**
 * The report is narrowed to the rep, so the first row is theirs. The result is a percentage: one
 * productive visit of three gives 33.3. Without a row for the rep this throws.
 */
const productiveOn = async (hours: number): Promise<number> => {
  const day = ago(hours).slice(0, 10);
  const query = `store_id=${manager.storeId}&from=${day}&to=${day}&agent_id=${rep.userId}`;
  const path = `/merchants/${DEMO_BUSINESS.id}/reports/field_target_attainment/data?${query}`;
  return (await manager.succeed('GET', path)).rows[0].productive_pct;
};

/**
 * Thirty-five days are longer than any month, so this time lies in an earlier calendar month
 * whatever the date, though not necessarily in the one just before.
 */
const LAST_MONTH = 35 * 24;

/**
 * The visit lasts half an hour: `ended('visit', 2.5)` runs from 2.5 to 2 hours ago. `more` comes
 * last and can override the times, as one test does with an end of null.
 */
const ended = (id: string, from: number, more: JsonRecord = {}) =>
  visit(id, { status: 'ended', started_at: ago(from), ended_at: ago(from - 0.5), ...more });

test("a rep's visit brings in what its rep has taken there, by wallet and card too", async () => {
  await cloud.configure({ wallet_outcomes: true });
  await rep.push(visit('visit', { started_at: ago(1) }));
  const items = [{ product_id: RICE, product_name: 'Rice', quantity: 1, unit_price_cents: 3200, subtotal_cents: 3200 }];
  // Pays once by wallet and once by card from the given till, naming the same visit both times,
  // and returns the visit that each of the two sales was stored with. The wallet needs the proof
  // from the number check before it, and the card sale exists only once its checkout is paid.
  const visitOf = async (till: TestTill) => {
    const wallet = { phone: '0244000001', channel: 'mtn', amount_cents: 3200 };
    const proof = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
    const sent = { ...wallet, items, visit_id: 'visit', registration_proof: proof.registration_proof };
    const byWallet = await till.succeed('POST', '/payments/direct-receive', sent);
    const metadata = { store_id: till.storeId, total_cents: 3200, cartItems: items, visit_id: 'visit' };
    const card = { method: 'card', amount_cents: 3200, email: 'a@b.gh', metadata };
    const { payment } = await till.succeed('POST', '/payments/initiate', card);
    await cloud.call('POST', `/payments/checkout/${payment.reference}/pay`);
    const byCard = await till.succeed('GET', `/payments/verify/${payment.reference}`);
    return Promise.all([byWallet, byCard].map(async ({ sale_id }) => (await cloud.row('sales', sale_id)).visit_id));
  };
  // The visit is the rep's, so the cashier's sales are stored without it although they named it.
  // If the name alone were enough, anybody could raise or spoil a rep's figures.
  expect([await visitOf(cashier), await visitOf(rep)]).toEqual([
    [null, null],
    ['visit', 'visit'],
  ]);
});

test('a visit that comes behind its sales takes none of a colleague along', async () => {
  const visit_id = 'to come';
  await cashier.push(sale('counter', 5), sale('order', 5, { ...AT_DOOR, ...AKUA }));
  // The visit does not exist yet, so the cloud has to remember these names. Three of the four rows
  // touch a colleague's work: a payment that shares the id of the counter sale, an update of that
  // sale, and a change of the cashier's order.
  await rep.push(
    sale('own', 1, { visit_id }),
    ledgerRow('payment', -1, { id: 'counter', visit_id }),
    { ...sale('counter', 5, { visit_id }), operation: 'update' },
    change('order', { visit_id, fulfillment_status: 'packing' }),
  );
  // Now the remembered names are resolved. Only the sale that the rep made may follow, or a visit
  // sent late would be a way to collect other people's sales.
  await rep.push(visit(visit_id));
  const sales = await cloud.rows('sales', { visit_id });
  expect(sales.map(({ id }) => id)).toEqual(['own']);
});

test('what is taken on a visit is with the shop until that visit is here', async () => {
  // The same visit is named in the column, in the metadata and in the source within it, because a
  // till may read it from any of these.
  const named = { visit_id: 'late', metadata: { visit_id: 'late', source: { visit_id: 'late' } } };
  await rep.push(sale('sold', 1, named), ledgerRow('payment', -500, { id: 'paid', visit_id: 'late' }));
  const visits = async () => [
    (await cloud.row('transactions', 'sold')).visit_id,
    (await cloud.row('sales', 'sold')).visit_id,
    (await cloud.row('credit_transactions', 'paid')).visit_id,
  ];
  // Until the visit arrives none of the rows may show it, though the name must be kept somewhere,
  // since the same rows carry it after the visit has been pushed.
  expect(await visits()).toEqual([null, null, null]);
  // Without the column, tills look for it there.
  const { metadata } = await cloud.row('transactions', 'sold');
  expect(JSON.stringify([metadata, (await cloud.row('sales', 'sold')).source])).not.toContain('visit_id');
  await rep.push(visit('late'));
  expect(await visits()).toEqual(['late', 'late', 'late']);
});

test("a payment on a visit to come takes along no colleague's sale that has its id", async () => {
  // The payment and the cashier's sale below have the same id in different tables. A visit that
  // looked up its waiting rows by id alone, without their kind, would take the sale along with the
  // payment.
  await rep.push(ledgerRow('payment', -100, { id: 'one', visit_id: 'visit' }), sale('own', 1, { visit_id: 'visit' }));
  await cashier.push(sale('one', 5));
  await rep.push(visit('visit'));
  expect((await cloud.rows('sales', { visit_id: 'visit' })).map(({ id }) => id)).toEqual(['own']);
  expect(await cloud.rows('credit_transactions', { visit_id: 'visit' })).toHaveLength(1);
});

test('a payment under the id of a colleague’s sale brings only itself onto a visit', async () => {
  await rep.push(
    ledgerRow('payment', -1, { id: 'same', visit_id: 'to come' }),
    sale('own', 5, { visit_id: 'to come' }),
  );
  await cashier.push(sale('same', 5));
  await rep.push(visit('to come'));
  // The cashier's 16,000 stay in the drawer, while the rep's own sale of the same amount leaves
  // nothing there, as that cash went onto the visit. Both halves are needed: the first alone would
  // also pass if nothing had been moved.
  expect(drawer('same').map(([, cents]) => cents)).toEqual([16_000]);
  expect(drawer('own')).toEqual([]);
});

test('cash that was taken at one outlet is on no visit at another', async () => {
  const visits = ['here', 'to come'];
  const other = await cloud.signIn('kwabena', 'tafo');
  const there = {
    store_id: other.storeId,
    agent_user_id: other.userId,
    customer_id: demoCustomerId('tafo-walkin'),
  };
  await other.push(visit('here', there));
  // Each sale has the id of the visit that it names, so the same list serves to look up the drawer
  // below. The manager sells here but visits at the other outlet, once with the visit known before
  // the sale and once with it sent afterwards.
  await manager.push(...visits.map((visit_id) => sale(visit_id, 5, { visit_id })));
  await other.push(visit('to come', there));
  // One entry for each sale is still in this outlet's drawer. Being the same person is not enough
  // for cash to move onto a visit; the outlet has to be the same too.
  expect(visits.flatMap(drawer)).toHaveLength(2);
});

test('a visit stays on which somebody has taken cash for an order of the counter', async () => {
  // Begins a visit, lets something be done during it, tries to delete it, and tells whether the
  // deletion held. Without work the visit is blank and may go.
  const discarded = async (id: string, work = async () => {}) => {
    await rep.push(visit(id, { status: 'active' }));
    await work();
    await rep.push(operation('agent_visits', { id, agent_user_id: rep.userId }, 'delete'));
    return (await cloud.row('agent_visits', id)).deleted_at !== null;
  };
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  const settle = () => rep.succeed('POST', '/payments/sales/order/settle-cash');
  // The two run one after the other, so the blank visit is gone before the second begins. The call
  // names no visit, which means the cloud itself has to tie the cash to the one that is open.
  expect([await discarded('blank'), await discarded('paid', settle)]).toEqual([true, false]);
});

test('who runs the outlet reads of visits that a rep can only have made up', async () => {
  const visited = (from: number, until: number, notes?: string) =>
    visit(newSyncUuid(), { started_at: ago(from), ended_at: ago(until), status: 'ended', notes });
  // One visit ends at the moment at which the other begins, two hours ago. Touching times are no
  // overlap, so this must raise no message.
  await rep.push(visited(3, 2), visited(2, 1));
  // A phone whose battery was empty comes back, and ends by itself what its rep has long left.
  await rep.push(visited(4, 0, STALE_VISIT_POLICY_NOTE));
  expect(await messages()).toEqual([]);
  // This runs from 1.5 to 0.5 hours ago and so shares half an hour with the visit from 2 to 1. It
  // has no note that would explain a late end, unlike the one before.
  await rep.push(visited(1.5, 0.5));
  expect(await messages()).toMatchObject([{ type: 'visits_at_once' }]);
});

test.each([
  ['begin and end at one moment', 0, 0, 1],
  ['last for seconds, one after the other', 2000, 2000, 0],
])('visits that %s are read about where nobody can have made them', async (_, apart, length, told) => {
  // Both visits lie an hour back, so neither reaches into the future. `apart` and `length` are
  // milliseconds: with 2000 and 2000 the second begins exactly as the first ends, while with 0 and
  // 0 both are a single shared moment, which counts as an overlap although it has no length.
  const beganMs = cloud.cloud.now() - HOUR_MS;
  const visited = [0, apart].map((ms) =>
    visit(newSyncUuid(), {
      started_at: toIso(beganMs + ms),
      ended_at: toIso(beganMs + ms + length),
      status: 'ended',
    }),
  );
  await rep.push(...visited);
  expect(await readBy(manager, 'visits_at_once')).toHaveLength(told);
});

test.each([
  ['to have been left open', () => ({ ended_at: ago(0), status: 'ended', notes: STALE_VISIT_POLICY_NOTE })],
  ['to be neither under way nor over', () => ({ status: 'paused' })],
])('who runs the outlet reads of visits at the same time also where each is said %s', async (_, said) => {
  // The visits begin six minutes apart. The note that excuses one visit left open among others
  // excuses nothing where both have it, and a status that is neither active nor ended must not
  // hide a visit from the comparison.
  await rep.push(...[1.5, 1.4].map((from) => visit(newSyncUuid(), { ...said(), started_at: ago(from) })));
  expect(await messages()).toMatchObject([{ type: 'visits_at_once' }]);
});

test('no visit ends before it began or beside another unread, whichever way its end comes', async () => {
  // Begins a visit by a push and ends it by a call, since an end can come either way and both must
  // keep the same limits. Where no end is given, the time of the call counts.
  const end = async (id: string, from: number, ended_at?: string) => {
    await rep.push(visit(id, { started_at: ago(from) }));
    return (await rep.succeed('POST', `/stores/${rep.storeId}/agent-visits/${id}/end`, { ended_at })).data;
  };
  const paid = await end('paid for last month', 3, ago(900));
  // The visit began 3 hours ago and is said to have ended 900 hours ago. The end is moved up to
  // the start, so the length is zero and not negative.
  expect(paid.ended_at).toBe(paid.started_at);
  const ofDiscarded = (more: JsonRecord, kind?: 'update' | 'delete') =>
    operation('agent_visits', { id: 'discarded', agent_user_id: rep.userId, ...more }, kind);
  await rep.push(ofDiscarded({ started_at: ago(2.5), ...AKUA }), ofDiscarded({}, 'delete'));
  // The same false end, now by a push and for a visit that is already deleted. The limit must hold
  // there too, as a deleted visit can come back.
  await rep.push(ofDiscarded({ status: 'ended', ended_at: ago(900) }, 'update'));
  const discarded = await cloud.row('agent_visits', 'discarded');
  expect(discarded.ended_at).toBe(discarded.started_at);
  await end('first', 2, ago(1));
  await end('second', 0.5);
  expect(await messages()).toEqual([]);
  // So far the visits ran from 2 to 1 hours ago and from 0.5 until now, with a gap between. This
  // one runs from 1.5 until now and lies across both.
  await end('third', 1.5);
  expect(await messages()).toMatchObject([{ type: 'visits_at_once' }]);
  // An end 900 hours ahead is cut to the present, or one open visit would fill weeks to come.
  expect((await end('paid for next month', 0, ago(-900))).ended_at <= ago(0)).toBe(true);
});

test.each([
  ['at the same time', 0, 1],
  ['one after the other', 1, 0],
])('visits that were discarded, and come back with what was done there %s, are read about', async (_, apart, told) => {
  for (const [index, id] of ['first', 'second'].entries()) {
    // With `apart` 1 the visits begin 2 hours and 1 hour ago and last half an hour each, so they
    // are clear of each other. With 0 both begin 2 hours ago and stay open.
    const began = 2 - apart * index;
    const end = apart ? { ended_at: ago(began - 0.5), status: 'ended' } : {};
    await rep.push(visit(id, { started_at: ago(began), ...end }));
    await rep.push(operation('agent_visits', { id, agent_user_id: rep.userId }, 'delete'));
    // Work that is recorded on a deleted visit brings it back. The comparison with other visits
    // has to be made again at that point, or deleting first would be a way around it.
    await rep.push(operation('agent_visit_activities', { visit_id: id, activity_type: 'feedback', payload: {} }));
  }
  expect(await cloud.rows('messages', { type: 'visits_at_once' })).toHaveLength(told);
});

test('no rep is at two customers at once unread, however the times are set, or at which outlet', async () => {
  const made = (id: string, from: number, until: number, more = {}) =>
    visit(id, { started_at: ago(from), ended_at: ago(until), ...more });
  // The same visit is sent twice, the second time with a start two hours earlier. Both copies are
  // in one push, so the later one meets a visit that is already stored.
  await rep.push(made('first', 3, 2.9, { status: 'active' }), made('first', 5, 2.9, { status: 'ended' }));
  await rep.push(made('second', 2.8, 2.7, { status: 'active' }));
  expect(await messages()).toEqual([]);
  // If this new start counted, the visit would run from 4 to 2.7 hours ago and cover the first,
  // which began 3 hours ago. No message follows, because the start that was sent first stands.
  await rep.push(made('second', 4, 2.7, { status: 'ended' }));
  expect(await messages()).toEqual([]);
  // The second visit still runs from 2.8 to 2.7 hours ago, and this one begins at 2.75, within it.
  // So an overlap is found by the times that were kept, not by those claimed later.
  await rep.push(made('third', 2.75, 2.6, { status: 'ended' }));
  expect(await messages()).toMatchObject([{ type: 'visits_at_once' }]);

  const elsewhere = await cloud.signIn('kwabena', 'tafo');
  const customer_id = demoCustomerId('tafo-walkin');
  const ofManager = { agent_user_id: manager.userId, status: 'ended' };
  await manager.push(made('here', 2, 1, ofManager));
  // The two visits of the manager share half an hour, from 1.5 to 1 hours ago, at different
  // outlets. A comparison within one outlet would miss that, so the message is looked for at the
  // outlet where the second visit was made.
  await elsewhere.push(made('there', 1.5, 0.5, { ...ofManager, customer_id, store_id: elsewhere.storeId }));
  expect(await cloud.rows('messages', { type: 'visits_at_once', store_id: elsewhere.storeId })).toHaveLength(1);
});

test('a rep is paid for what was delivered after it was ordered, and for customers of their own', async () => {
  await rep.push(visit('visit', { started_at: ago(1) }));
  const placed = ago(1);
  await rep.push(saleOnAccount('order', 1, { ...LATER, visit_id: 'visit', created_at: placed }));
  // The delivery is dated 900 hours back, long before the order was placed an hour ago. The
  // payload is taken apart only to add the visit on which the goods were handed over.
  const { payload, ...handover } = delivered('order', { deliveredAt: ago(900) });
  await rep.push({ ...handover, payload: { ...payload, fulfillment_visit_id: 'visit' } });
  // The time of delivery is raised to the time of the order. An earlier one would put the money
  // into a month in which the order did not exist.
  expect((await cloud.row('sales', 'order')).source.deliveredAt).toBe(placed);
  expect((await cloud.row('sales', 'order')).fulfillment_visit_id).toBe('visit');

  const theirs = 'of a colleague';
  await manager.push(visit(theirs, { agent_user_id: manager.userId, started_at: placed }));
  await cashier.push(saleOnAccount('colleague', 1, LATER));
  // The rep names a visit that belongs to the manager. The delivery itself is accepted, but the
  // visit is dropped, as nobody can put an order on somebody else's visit.
  await rep.push(change('colleague', { fulfillment_status: 'delivered', fulfillment_visit_id: theirs }));
  const delivery = { fulfillment_status: 'delivered', fulfillment_visit_id: null };
  expect(await cloud.row('sales', 'colleague')).toMatchObject(delivery);

  const customer = { id: 'new', name: 'Ama', phone: '+233209999999', created_by: DEMO_PEOPLE.yaw.id };
  await cashier.push(operation('customers', customer));
  // The cashier's till named the rep as the one who entered the customer. The cloud puts down who
  // has really sent the entry, because reps are paid for new customers.
  expect((await cloud.row('customers', 'new')).created_by).toBe(cashier.userId);
});

test('an order that was delivered on a visit is at no other stop', async () => {
  await manager.push(visit('theirs', { agent_user_id: manager.userId }));
  await rep.push(visit('own'));
  await cashier.push(saleOnAccount('order', 5, LATER));
  const handedOver = { fulfillment_status: 'delivered', fulfillment_visit_id: 'theirs' };
  await manager.push(change('order', handedOver));
  // The order already has a visit on which it was delivered, so this later claim is ignored.
  // Otherwise one delivery could be moved from stop to stop.
  await rep.push(change('order', { fulfillment_visit_id: 'own' }));
  expect(await cloud.row('sales', 'order')).toMatchObject(handedOver);
});

/**
 * Five bags at 3200 pesewas are 16,000, or ₵160.00. The loose middle part leaves room for the rest
 * of the customer's name, and the end is fixed so that nothing may follow the second person.
 */
const BY_TWO = /₵160.00, delivered by Kwabena Owusu, and on a visit to Akua[^\n]* by Yaw Darko$/;

test.each<[string, () => TestTill, JsonRecord, RegExp[]]>([
  ['a colleague has handed over', () => manager, {}, [BY_TWO]],
  ['two say that they delivered', () => manager, { fulfillment_status: 'delivered' }, [BY_TWO]],
  ['its rep has delivered before', () => rep, {}, []],
])('an order that %s is put on a visit, and that is read about unless it was the rep’s', async (_, by, said, told) => {
  // The visit is open before the order is handed over. Each row of the table then ends with the
  // order on this visit; what differs is whether the manager is told that two people claim the
  // delivery.
  await rep.push(visit('visit', { started_at: ago(1) }));
  await cashier.push(saleOnAccount('order', 5, LATER));
  await by().push(delivered('order'));
  await rep.push(change('order', { ...said, fulfillment_visit_id: 'visit' }));
  expect((await cloud.row('sales', 'order')).fulfillment_visit_id).toBe('visit');
  expect(await readBy(manager)).toEqual(told.map((line) => expect.stringMatching(line)));
});

test('so is one that a rep puts on a visit to come, in the name of whoever has handed it over', async () => {
  await manager.push(saleOnAccount('order', 5, LATER), delivered('order'));
  // The manager signs in on the rep's phone once, so an operation from that phone in the manager's
  // name is plausible to the cloud.
  await cloud.signIn('kwabena', 'adum', rep.deviceId);
  const put = change('order', { fulfillment_status: 'delivered', fulfillment_visit_id: 'visit' });
  // The operation claims that the manager queued it, while the rep sends it. Without a message
  // this would be a quiet way to take over a delivery.
  const made = { queued_by_user_id: manager.userId, queued_at: ago(0), client_timestamp: ago(0) };
  await rep.push({ ...put, ...made });
  // The visit arrives twice, as it begins and as it ends. The expected list has one entry, so the
  // second arrival must not tell the same thing again.
  for (const status of ['active', 'ended']) await rep.push(visit('visit', { status, started_at: ago(1) }));
  expect((await cloud.row('sales', 'order')).fulfillment_visit_id).toBe('visit');
  const owner = await cloud.signIn('abena');
  expect(await readBy(owner)).toEqual([expect.stringMatching(BY_TWO)]);
});

test('what a called off order takes off a rep’s figures stays, whatever becomes of its visit', async () => {
  await pass(50);
  await rep.push(visit('visit'), sale('order', 5, { ...AT_DOOR, ...AKUA, visit_id: 'visit' }), visit('blank'));
  await pass(24);
  await rep.push(operation('order_cancellations', { sale_id: 'order', reason: 'Changed their mind' }));
  const discard = (id: string) => operation('agent_visits', { id, deleted: true }, 'delete');
  await rep.push(discard('visit'), discard('blank'));
  // The booking counts on its own day and comes off on the day of the cancellation, a day later:
  // 16,000 and then −16,000. If deleting the visit removed the deduction or the booking, one of
  // the two days would read 0.
  expect([(await figures(24)).booked_cents, (await figures()).booked_cents]).toEqual([16_000, -16_000]);
  // The blank visit really is gone, so the figures above did not stay merely because deletions
  // have no effect here.
  expect((await cloud.row('agent_visits', 'blank')).deleted_at).not.toBeNull();
});

test('money that pays a van sale counts once, whomever its rep has visited', async () => {
  await pass(50);
  const customer_id = 'never visited';
  await rep.push(visit('visit'), operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101' }));
  await rep.push(
    saleOnAccount('sold', 5, { customer_id, visit_id: 'visit' }),
    ledgerRow('debit', 16_000, { customer_id, transaction_id: 'sold' }),
    ledgerRow('payment', -16_000, { customer_id, transaction_id: 'sold', visit_id: 'visit' }),
  );
  // Sold for 16,000 and collected 16,000 is the same money seen twice. The takings are therefore
  // 16,000 and not 32,000, even though the customer is not the one whom the visit was to.
  const counted = { van_sale_cents: 16_000, collected_cents: 16_000, takings_cents: 16_000 };
  expect(await figures()).toMatchObject(counted);
});

test.each(['credit', 'account'])(
  'money for an order that was called off counts once with the van sale that it pays since, by %s',
  async (way) => {
    await pass(50);
    const customer_id = 'without debts';
    await rep.push(visit('visit'), operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101' }));
    await rep.push(sale('order', 5, { ...AT_DOOR, customer_id }));
    await rep.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    // The cancelled order leaves the customer 16,000 to the good. The sale uses that up in one of
    // two ways: by naming the credit it applied, or by going on the account, where payment and
    // debt cancel each other out.
    const paid =
      way === 'credit'
        ? { metadata: { creditApplied: 16_000 } }
        : { payment_method: 'on_account', payment_status: 'pending' };
    // The payment names the cancelled order and not the sale, so the link between the two has to
    // be found through the customer's account. Missing it would count 32,000.
    await rep.push(
      ledgerRow('payment', -16_000, { customer_id, transaction_id: 'order', visit_id: 'visit' }),
      sale('sold', 5, { customer_id, visit_id: 'visit', ...paid }),
      ledgerRow('debit', 16_000, {
        customer_id,
        transaction_id: 'sold',
        ...(way === 'credit' && { cause: 'credit_spent' }),
      }),
    );
    expect(await figures()).toMatchObject({ van_sale_cents: 16_000, collected_cents: 16_000, takings_cents: 16_000 });
  },
);

test('cash that pays a van sale beside a cheque counts once with it, also before that clears', async () => {
  await pass(50);
  const customer_id = 'without debts';
  await rep.push(visit('visit'), operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101' }));
  // The cheque is still pending, and the cash of 15,000 names no sale at all. The takings have to
  // see that both belong to the same debt of 16,000.
  const cheque_details = { status: 'pending', cheque_number: '7', amount_cents: 1000 };
  await rep.push(
    saleOnAccount('sold', 5, { customer_id, visit_id: 'visit' }),
    ledgerRow('debit', 16_000, { customer_id, transaction_id: 'sold' }),
    ledgerRow('cheque', -1000, { customer_id, transaction_id: 'sold', cheque_details }),
    ledgerRow('payment', -15_000, { customer_id, visit_id: 'visit' }),
  );
  // Collected holds the cash alone, as the cheque has not cleared. The takings are 16,000 and not
  // 31,000: the 15,000 in cash are part of the price of the sale.
  expect(await figures()).toMatchObject({ van_sale_cents: 16_000, collected_cents: 15_000, takings_cents: 16_000 });
});

test.each([
  ['today', 0],
  ['last month', 0],
  ['last month', LAST_MONTH],
])('a cheque for what was sold %s, dated %i hours back, changes nothing of last month', async (sold, hours) => {
  const customer_id = 'without debts';
  // Sells 5 bags on account during the visit and books the debt with it. It is called once before
  // the clock moves and once after, so the customer has an old debt, already paid, and a new one.
  const sell = (id: string) =>
    rep.push(
      saleOnAccount(id, 5, { customer_id, visit_id: 'visit' }),
      ledgerRow('debit', 16_000, { customer_id, transaction_id: id }),
    );
  await rep.push(visit('visit'), operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101' }));
  await sell('last month');
  await rep.push(ledgerRow('payment', -16_000, { customer_id, visit_id: 'visit' }));
  await pass(LAST_MONTH);
  await rep.snapshot();
  await sell('today');
  const cheque_details = { status: 'pending', cheque_number: '7' };
  // The table varies which sale the cheque names and how far back it is dated. The last row is the
  // hardest: it names the old sale and is dated into its month.
  const cheque = { customer_id, transaction_id: sold, created_at: ago(hours), cheque_details };
  expect(await areTaken(rep, ledgerRow('cheque', -16_000, cheque))).toEqual([true]);
  // The old sale and the cash that paid it make 16,000 once. If the cheque took the place of that
  // cash, both would count and the closed month would rise to 32,000.
  expect(await figures(LAST_MONTH)).toMatchObject({ takings_cents: 16_000 });
});

test.each([
  ['that a payment of last month has paid today', 0],
  ['that a payment of last month had paid then', LAST_MONTH],
])('a sale of today of which somebody says %s changes nothing of last month', async (_, hours) => {
  const customer_id = 'without debts';
  const sell = (id: string) => [
    saleOnAccount(id, 5, { customer_id, visit_id: 'visit' }),
    ledgerRow('debit', 16_000, { customer_id, transaction_id: id }),
  ];
  await rep.push(visit('visit'), operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101' }));
  // The payment is kept in a variable because the share below needs its id.
  const payment = ledgerRow('payment', -16_000, { customer_id, visit_id: 'visit', created_at: ago(0) });
  await rep.push(...sell('last month'), payment);
  await pass(LAST_MONTH);
  await rep.snapshot();
  // This assigns last month's payment to today's sale, dated either now or back then. Such a claim
  // is stored, but it may not free the old sale from its payment, or last month would show 32,000
  // instead of 16,000.
  const share = allocation(payment.payload.id, 'today', 16_000, { customer_id, created_at: ago(hours) });
  expect(await areTaken(rep, ...sell('today'), share)).toEqual([true, true, true]);
  expect(await figures(LAST_MONTH)).toMatchObject({ takings_cents: 16_000 });
});

// The cash sale cost 3200, and 16,000 were paid on it, which leaves 12,800 over. One bag later
// uses a part of that, and four bags use exactly the whole: 4 × 3200 = 12,800.
test.each([1, 4])(
  'a debt of today for %i bags changes nothing of last month, in which more was paid on a cash sale than it cost',
  async (bags) => {
    const kofi = { customer_id: 'kofi' };
    await rep.push(visit('visit', kofi), operation('customers', { id: 'kofi', name: 'Kofi', phone: '0244000101' }));
    await rep.push(sale('sold', 1, { ...kofi, visit_id: 'visit' }));
    await rep.push(ledgerRow('payment', -16_000, { ...kofi, transaction_id: 'sold', visit_id: 'visit' }));
    const before = await figures();
    await pass(LAST_MONTH);
    await rep.push(
      saleOnAccount('later', bags, kofi),
      ledgerRow('debit', bags * 3200, { ...kofi, transaction_id: 'later' }),
    );
    // Today's figure is 0, since the new debt was met by money that had already counted in the
    // month when it was paid. The earlier month must read the same as before the debt came.
    expect([await figures(LAST_MONTH), (await figures()).takings_cents]).toEqual([before, 0]);
  },
);

test('a debt that its till has kept back changes nothing of the month in which it was booked without that', async () => {
  const customer_id = 'without debts';
  const sold = (id: string) => saleOnAccount(id, 5, { customer_id, visit_id: 'visit' });
  // The debt is dated when this is called, not when the sale was made. Here that is a whole
  // `LAST_MONTH` after the sale, which is how a debt looks that was held back.
  const debtOf = (id: string) => ledgerRow('debit', 16_000, { customer_id, transaction_id: id, created_at: ago(0) });
  await rep.push(visit('visit'), operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101' }));
  await rep.push(sold('sold'), ledgerRow('payment', -16_000, { customer_id, visit_id: 'visit' }));
  await pass(1);
  await rep.push(sale('later'));
  // Together with the hour above this makes exactly `LAST_MONTH`, so that `figures(LAST_MONTH)`
  // looks at the day of the sale.
  await pass(LAST_MONTH - 1);
  await rep.snapshot();
  expect(await figures(LAST_MONTH)).toMatchObject({ takings_cents: 16_000 });
  expect(await areTaken(rep, debtOf('sold'))).toEqual([true]);
  // Sale and payment counted once even before the debt was known. The debt joins them on paper
  // only now, and the total of the closed month must not react to it.
  expect(await figures(LAST_MONTH)).toMatchObject({ takings_cents: 16_000 });
});

test.each([0, 3])(
  'what a colleague has sold stays theirs, though its payment is dated %i hours back',
  async (hours) => {
    const customer_id = 'without debts';
    await rep.push(operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101' }));
    await pass(4);
    // The manager's sale was made 1.8 hours ago, within a visit from 2 to 1.5 hours ago. The rep's
    // payment comes either after that or, dated 3 hours back, before it.
    const onVisit = { customer_id, visit_id: 'theirs', created_at: ago(1.8) };
    await manager.push(
      visit('theirs', { customer_id, agent_user_id: manager.userId, started_at: ago(2), ended_at: ago(1.5) }),
      saleOnAccount('sold', 5, onVisit),
      ledgerRow('debit', 16_000, { ...onVisit, transaction_id: 'sold' }),
    );
    await rep.snapshot();
    const paid = { customer_id, visit_id: 'own', created_at: ago(hours) };
    await rep.push(visit('own', { customer_id, started_at: ago(hours) }), ledgerRow('payment', -16_000, paid));
    // The money settles a sale that already counts for the manager. The rep who collected it gets
    // 0, whatever date the payment has, so that back-dating is no way to take over a sale.
    expect(await takings()).toEqual({ [manager.userId]: 16_000, [rep.userId]: 0 });
  },
);

test('a payment ahead of its order pays no more of it than that costs, and an older van sale with the rest', async () => {
  const customer_id = 'without debts';
  const sell = (id: string, bags: number) => [
    saleOnAccount(id, bags, { customer_id, visit_id: 'visit' }),
    ledgerRow('debit', bags * 3200, { customer_id, transaction_id: id }),
  ];
  await rep.push(visit('visit'), operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101' }));
  // The payment names an order that is not here yet. For now its 16,000 can only be held against
  // the older sale of the same amount.
  await rep.push(
    ...sell('sold', 5),
    ledgerRow('payment', -16_000, { customer_id, transaction_id: 'order', visit_id: 'visit' }),
  );
  await rep.push(...sell('order', 1));
  // Once the order of 1 bag is here, 3200 go to it and the other 12,800 to the older sale. The
  // sales come to 16,000 + 3200 = 19,200, and the payment adds nothing on top.
  expect(await figures()).toMatchObject({ van_sale_cents: 19_200, collected_cents: 16_000, takings_cents: 19_200 });
});

test('a customer stays with whoever brought them in, whoever enters them again', async () => {
  const [mine, others] = [rep, manager].map(({ userId }) => ({ primary_owner_id: userId }));
  await manager.push(operation('customers', { id: 'old', name: 'Ama', phone: '0244000101', ...others }));
  await rep.push(operation('customers', { id: 'new', name: 'Ama', phone: '0244000102', ...mine }));
  // The version goes into the edit as its base, and the date of entry is kept to compare after the
  // two entries have become one.
  const { version, created_at } = await cloud.row('customers', 'old');
  const phone = { id: 'old', phone: '0244000102', base_version: version };
  expect(await areTaken(rep, operation('customers', phone, 'update'))).toEqual([true]);
  // The newer entry is the one that remains, but it takes over owner, date and creator from the
  // older one. Otherwise the rep would gain a customer by typing them in a second time.
  expect(await cloud.row('customers', 'new')).toMatchObject({ ...others, created_at, created_by: manager.userId });
  expect(await cloud.rows('customers', { name: 'Ama', deleted_at: null })).toHaveLength(1);
});

test.each([
  ['claimed', () => rep.succeed('POST', `/stores/${rep.storeId}/customers/new/claim`, {}), () => manager.userId],
  [
    'been given by a manager',
    () => manager.succeed('POST', `/stores/${rep.storeId}/customers/new/transfer`, { to_owner_id: rep.userId }),
    () => rep.userId,
  ],
])("a colleague's customer, entered anew by a rep who has %s the new entry", async (_, hand, ownerId) => {
  const entry = (id: string, phone: string, by: string) =>
    operation('customers', { id, name: 'Ama', phone, created_by: by, primary_owner_id: by });
  // The rep's entry is made two hours after this one, which settles who came first.
  await manager.push(entry('old', '0244000101', manager.userId));
  await pass(2);
  await rep.push(operation('customers', { id: 'new', name: 'Ama', phone: '0244000102' }));
  await hand();
  // Giving the old entry the number of the new one makes them one customer. From then on two
  // owners compete: the older owner wins over a mere claim by the rep, but a transfer by the
  // manager is a decision and stands.
  await edit(rep, 'customers', 'old', { phone: '0244000102' });
  expect(await cloud.row('customers', 'new')).toMatchObject({ deleted_at: null, primary_owner_id: ownerId() });
});

/**
 * Asks for one calendar month, the first seven characters of the date, and returns how many
 * customers count as brought in by the rep. It throws if the rep has no row in that month.
 */
const broughtIn = async (hours: number): Promise<number> => {
  const path = `/stores/${manager.storeId}/customers/recruiting?month=${ago(hours).slice(0, 7)}`;
  const { rows } = await manager.succeed('GET', path);
  return rows.find(({ user_id }: JsonRecord) => user_id === rep.userId).created;
};

test('two entries of one customer are one whom their rep has brought in, though their month is over', async () => {
  const before = await broughtIn(0);
  await rep.push(operation('customers', { id: 'first', name: 'Ama', phone: '0244000101' }));
  await pass(LAST_MONTH);
  await rep.push(operation('customers', { id: 'second', name: 'Ama', phone: '0244000102' }));
  await edit(rep, 'customers', 'first', { phone: '0244000102' });
  // The pair counts once, in the month of the first entry. The current month falls back to 0,
  // although the second entry was made in it.
  expect([await broughtIn(LAST_MONTH), await broughtIn(0)]).toEqual([before + 1, 0]);
});

test.each([
  ['a debt brings them back', false],
  ['what they owe goes to whoever has their number now', true],
])('who was deleted in the month of their entry is no new customer of it, though %s', async (_, hasSuccessor) => {
  const customer_id = 'made up';
  const enter = (id: string) => rep.push(operation('customers', { id, name: 'Made Up', phone: '0244000101' }));
  await enter(customer_id);
  await manager.push(operation('customers', { id: customer_id }, 'delete'));
  await pass(LAST_MONTH);
  // This is read after the deletion, so the made-up customer is already left out of the count.
  // Whatever happens afterwards may not add them again.
  const before = await broughtIn(LAST_MONTH);
  if (hasSuccessor) await enter('again');
  await rep.push(
    saleOnAccount('sold', 1, { customer_id }),
    ledgerRow('debit', 3200, { customer_id, transaction_id: 'sold' }),
  );
  const holder = await cloud.row('customers', hasSuccessor ? 'again' : customer_id);
  // The debt has found a living account in both cases: the deleted one, which comes back, or the
  // newer one with the same number.
  expect(holder).toMatchObject({ deleted_at: null, credit_balance_cents: 3200 });
  expect(await broughtIn(LAST_MONTH)).toBe(before);
});

test.each([
  ['with a name of their own', 'Ama', 'Ama Serwaa', 1],
  ['whom tills fold into their walk-in customer', 'Walk-in Customer', null, 0],
  ['who get the name of one later', 'Ama', 'Walk-in Customer', 0],
])('a rep has brought in customers %s', async (_, name, later, count) => {
  const before = await broughtIn(0);
  await rep.push(operation('customers', { id: 'new', name }));
  // A null means that the name is left alone. Where the name becomes that of a walk-in later, the
  // customer counts no more, though they were entered under a proper name.
  if (later) await edit(rep, 'customers', 'new', { name: later });
  expect((await broughtIn(0)) - before).toBe(count);
});

test("nobody gets a colleague's customer unread by giving an older entry that number", async () => {
  const bringIn = (by: TestTill, id: string, phone: string) =>
    by.push(operation('customers', { id, name: 'Ama', phone, primary_owner_id: by.userId }));
  // Giving one entry the number of another is how two entries become one in these tests.
  const join = (id: string, phone: string) => edit(rep, 'customers', id, { phone });
  await bringIn(rep, 'older', '0244000101');
  await bringIn(rep, 'own', '0244000102');
  await pass(2);
  await bringIn(cashier, 'real', '0244000103');
  await join('older', '0244000102');
  expect(await messages()).toEqual([]);
  // The rep's own entry is two hours older than the colleague's, so the joined customer now counts
  // for the rep. That is allowed but has to be read, whereas joining two entries of the rep's own
  // above was silent.
  await join('own', '0244000103');
  expect(await messages()).toMatchObject([
    { body: expect.stringMatching(/Ama, whom Akosua[^\n]* had brought in, counts for Yaw[^\n]*$/) },
  ]);
});

test.each<[string, () => Promise<unknown>]>([
  [
    'calling them a walk-in for a moment',
    async () => {
      // The name changes and changes back before the number is used. A check that looked only at
      // the present name, or that forgot the owner on the way, would find nothing to report.
      await edit(rep, 'customers', 'new', { name: 'Walk-in Customer' });
      await edit(rep, 'customers', 'new', { name: 'Ama' });
      await edit(rep, 'customers', 'older', { phone: '0244000101' });
    },
  ],
  [
    'having called an older entry a walk-in',
    async () => {
      await edit(rep, 'customers', 'older', { name: 'Walk-in Customer' });
      await edit(rep, 'customers', 'older', { name: 'Ama', phone: '0244000101' });
    },
  ],
  [
    'giving them the number of an old customer',
    async () => edit(rep, 'customers', 'new', { phone: (await cloud.row('customers', demoCustomerId('akua'))).phone }),
  ],
  [
    "giving them a number of nobody's and entering them anew",
    async () => {
      // Changing the number first breaks the match with the colleague's entry, so the new entry
      // two steps later looks like an unknown customer. The message has to come from the change of
      // number itself or from its memory.
      await edit(rep, 'customers', 'new', { phone: '0244999999' });
      await rep.push(operation('customers', { name: 'Ama', phone: '0244000101' }));
    },
  ],
  [
    "giving them a number of nobody's, and theirs to an older entry",
    async () => {
      await edit(rep, 'customers', 'new', { phone: '0244999999' });
      await edit(rep, 'customers', 'older', { phone: '0244000101' });
    },
  ],
  [
    'giving their number to an older entry that is in their book',
    async () => {
      // The older entry is handed to the colleague first. Both entries then have the same owner as
      // they are joined, yet the credit for bringing the customer in still moves.
      const { userId: to_owner_id } = await cloud.signIn('akosua');
      await manager.succeed('POST', `/stores/${manager.storeId}/customers/older/transfer`, { to_owner_id });
      await edit(rep, 'customers', 'older', { phone: '0244000101' });
    },
  ],
  ['making one of two of theirs', () => edit(rep, 'customers', 'new', { phone: '0244000102' })],
  [
    'making a business of them and entering them anew',
    async () => {
      // Another kind of customer no longer matches a person of the same name and number, so the
      // new entry would pass as a separate customer. It names the colleague as owner, which hides
      // the change further.
      await edit(rep, 'customers', 'new', { party_type: 'business' });
      const anew = { name: 'Ama', phone: '0244000101', primary_owner_id: (await cloud.signIn('akosua')).userId };
      await rep.push(operation('customers', anew));
    },
  ],
  [
    'entering them anew, where the manager had given them to that rep',
    async () => {
      const { userId: to_owner_id } = await cloud.signIn('akosua');
      await edit(manager, 'customers', demoCustomerId('akua'), { name: 'Ama', phone: '0244000103' });
      const path = `/stores/${manager.storeId}/customers/${demoCustomerId('akua')}/transfer`;
      await manager.succeed('POST', path, { to_owner_id });
      // The clock moves on and the rep's till pulls before it edits, so that the edit starts from
      // what the manager has just changed.
      await cloud.advanceClock(1000);
      await rep.pull();
      await edit(rep, 'customers', demoCustomerId('akua'), { phone: '0244999999' });
      await rep.push(operation('customers', { name: 'Ama', phone: '0244000103' }));
    },
  ],
])("nobody gets another rep's customer unread by %s", async (_, take) => {
  await manager.succeed('PATCH', `/stores/${manager.storeId}/staff/${demoMemberId('akosua')}/role`, { role: 'agent' });
  await rep.push(operation('customers', { id: 'older', name: 'Ama' }));
  await pass(1);
  // The colleague signs in again after the change of role, on the same till, and so acts as a
  // Sales Rep from here on.
  const other = await cloud.signIn('akosua', 'adum', cashier.deviceId);
  const hers = { name: 'Ama', primary_owner_id: other.userId };
  await other.push(
    operation('customers', { id: 'new', phone: '0244000101', ...hers }),
    operation('customers', { phone: '0244000102', ...hers }),
  );
  await take();
  // The ways of taking a customer end in different messages: one about who had brought them in,
  // one about a changed number, one about two accounts that are the same. One of the three
  // wordings is enough.
  expect((await readBy(manager)).join()).toMatch(
    /Ama(, whom Akosua[^\n]* had brought in| [^\n]+, now | and Ama of Akosua)/,
  );
});

test('who has brought a customer in without a network is paid for them, though a colleague enters them first here', async () => {
  const ama = { name: 'Ama', phone: '0244000101' };
  const waits = operation('customers', { id: 'his', ...ama, created_at: ago(0) });
  // Both times are noted before the clock moves. The entry therefore says that it was made and
  // queued four hours before it is sent, and two hours before the cashier's.
  const made = { queued_at: ago(0), client_timestamp: ago(0) };
  await pass(2);
  await cashier.push(operation('customers', { id: 'hers', ...ama }));
  await pass(2);
  await rep.push({ ...waits, ...made });
  // The cashier's row stays, but the credit goes to the rep, who was first by the time of the
  // entry and not by the time of arrival. The manager is told, because that takes a customer from
  // somebody.
  expect((await cloud.row('customers', 'hers')).created_by).toBe(rep.userId);
  expect(await readBy(manager, 'joined_accounts')).toEqual([expect.stringMatching(/Akosua Mensah had brought in/)]);
});

test('a Sales Rep who is with a customer finishes there, also where they are given to a colleague meanwhile', async () => {
  await manager.succeed('PATCH', `/stores/${manager.storeId}/staff/${demoMemberId('akosua')}/role`, { role: 'agent' });
  await pass(1);
  const customer_id = 'ama';
  await rep.push(operation('customers', { id: customer_id, name: 'Ama', primary_owner_id: rep.userId }));
  await rep.push(visit('visit', { customer_id }));
  await pass(0.1);
  const path = `/stores/${manager.storeId}/customers/${customer_id}/transfer`;
  await manager.succeed('POST', path, { to_owner_id: cashier.userId });
  await pass(0.1);
  // Phones ask for news all the time.
  await rep.pull();
  // By now the phone knows that the customer belongs to a colleague. The sale still belongs to the
  // visit that was begun before the transfer, so it is no order taken from that colleague.
  await rep.push(sale('sold', 5, { customer_id, visit_id: 'visit' }));
  expect(await readBy(manager, 'taken_orders')).toEqual([]);
});

test.each<[string, JsonRecord]>([
  ['an order before it is delivered', LATER],
  ['a sale', {}],
])(
  'what a customer gives back of %s is returned from its Sales Rep, also where nobody names the goods',
  async (_, how) => {
    await rep.push(visit('visit'), sale('order', 100, { ...how, ...AKUA, visit_id: 'visit' }));
    await pass(1);
    // The list of returned goods is empty, so only the amount can tell what came back: 99 bags at
    // 3200 are 316,800.
    await manager.push(returnOf('order', 99, { ...AKUA, metadata: { type: 'return', returnedItems: [] } }));
    await pass(1);
    // An order for later counts as taken once it is delivered, and here the return comes before
    // that. Takings and returns must then show the same as for a sale that was handed over at
    // once.
    if (how === LATER) await rep.push(delivered('order', { deliveredAt: ago(0) }));
    const day = ago(0).slice(0, 10);
    const path = `/merchants/${DEMO_BUSINESS.id}/reports/agent_visits/data?store_id=${manager.storeId}&from=${day}&to=${day}`;
    expect((await manager.succeed('GET', path)).totals).toMatchObject({
      takings_cents: 320_000,
      returned_cents: 316_800,
    });
  },
);

test('a visit that came to nothing stays in its month, and one that was begun by mistake goes unread', async () => {
  await pass(50);
  const discard = (id: string) => operation('agent_visits', { id, agent_user_id: rep.userId, deleted: true }, 'delete');
  await rep.push(
    ended('fruitful', 4),
    sale('sold', 1, { visit_id: 'fruitful' }),
    ended('fruitless', 3, { unproductive_reason: 'price_objection' }),
    ended('without a reason', 2),
    ended('ended with the day on another phone', 1, { unproductive_reason: 'other', notes: ENDED_WITH_DAY.self }),
    visit('blank', { started_at: ago(0.1) }),
  );
  await rep.push(discard('blank'), discard('ended with the day on another phone'));
  // Two of the five visits are gone, the blank one and the one that ended with the day, and
  // neither needs a message. Three remain and one of them brought a sale, which makes 33.3
  // percent.
  expect([await messages(), await productiveOn(0)]).toEqual([[], 33.3]);
  await pass(LAST_MONTH);
  await rep.push(discard('fruitless'));
  // This visit has a reason why nothing came of it, so the attempt to discard it has no effect.
  // Had it gone, one of two visits would be productive and the month would read 50.
  expect([await messages(), await productiveOn(LAST_MONTH)]).toEqual([[], 33.3]);
  // Without a reason the visit can still be discarded. That raises the rate of a month that is
  // over, and so it is reported.
  await rep.push(discard('without a reason'));
  expect(await messages()).toMatchObject([{ type: 'earlier_day' }]);
});

test('a visit that is sent without its end has ended by then', async () => {
  await pass(50);
  await rep.push(ended('visit', 2, { ended_at: null }));
  // The push leaves the end empty, so the time of arrival is noted here as what the cloud should
  // have put down.
  const end = ago(0);
  await pass(LAST_MONTH);
  await rep.push(operation('agent_visits', { id: 'visit', agent_user_id: rep.userId, ended_at: ago(2) }, 'update'));
  // A month later the phone names another end, and the one that was set on arrival remains. The
  // comparison goes down to the minute, which leaves room for the clock to move a little between
  // push and note.
  expect((await cloud.row('agent_visits', 'visit')).ended_at.slice(0, 16)).toBe(end.slice(0, 16));
});

test.each([
  ['transactions', 'metadata'],
  ['sales', 'metadata'],
  ['sales', 'source'],
  ['orders', 'metadata'],
])(
  'what was handed over as it was sold counts on that day, whatever `%s` say later in their %s',
  async (type, column) => {
    await pass(50);
    await rep.push(
      visit('visit'),
      sale('sold', 5, { visit_id: 'visit', metadata: { fulfillmentStatus: 'delivered' } }),
    );
    await pass(LAST_MONTH);
    await rep.snapshot();
    // The sale was first sent as delivered without a time. Now a time of today is supplied under
    // each column where a reader could look for it; if one were believed, the 16,000 would move
    // out of their month.
    const said = { fulfillment_status: 'delivered', [column]: { fulfillmentStatus: 'delivered', deliveredAt: ago(0) } };
    // An update of the transaction has to carry the complete sale, while the other two kinds of
    // rows need the id and what has changed.
    const row =
      type === 'transactions'
        ? { ...sale('sold', 5, said), operation: 'update' }
        : operation(type, { id: 'sold', ...said }, 'update');
    await rep.push(row);
    const counted = { booked_cents: 0, van_sale_cents: 16_000 };
    expect([await figures(LAST_MONTH), await figures()]).toMatchObject([counted, { van_sale_cents: 0 }]);
  },
);

/**
 * The default date is worked out at each call. The rows of the table below are functions for that
 * reason, so that their feedback is dated after the month has passed.
 */
const feedback = (created_at = ago(0)) =>
  operation('agent_visit_activities', {
    visit_id: 'visit',
    activity_type: 'feedback',
    payload: { outcome: 'no_order' },
    created_at,
  });

// Each row is the first work on a visit that had come to nothing, and so raises the rate of a
// closed month. One pesewa is enough, and a date within the old visit does not excuse it.
test.each([
  ['feedback', () => feedback()],
  ['feedback that is dated back', () => feedback(ago(LAST_MONTH + 2))],
  ['a payment of one pesewa', () => ledgerRow('payment', -1, { visit_id: 'visit' })],
  ['a sale', () => sale('sold', 1, { visit_id: 'visit' })],
  ['a delivery', () => change('order', { fulfillment_status: 'delivered', fulfillment_visit_id: 'visit' })],
])('no visit of last month comes to something unread, by %s', async (_, made) => {
  await pass(50);
  await rep.push(ended('visit', 2.5));
  await pass(LAST_MONTH);
  await cashier.push(saleOnAccount('order', 5, LATER));
  await rep.snapshot();
  await rep.push(made());
  const told = (await messages()).filter(({ type }) => type === 'earlier_day');
  expect(told).toMatchObject([{ body: expect.stringContaining('first work on a visit to Akua') }]);
});

test('nor by a wallet that a call asks for, or from a phone that was never in touch', async () => {
  await cloud.configure({ wallet_outcomes: true });
  await pass(50);
  await rep.push(ended('visit', 2.5), ended('another', 1.5));
  await pass(LAST_MONTH);
  const wallet = { phone: '0244000001', channel: 'mtn', amount_cents: 100, ...AKUA };
  const { registration_proof } = await rep.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  // The wallet comes by a direct call and not through a push, so the check for closed months has
  // to be made on that path as well.
  await rep.succeed('POST', '/payments/direct-receive', { ...wallet, visit_id: 'visit', registration_proof });
  expect(await messages()).toMatchObject([{ type: 'earlier_day', body: expect.stringContaining('first work on') }]);
  // Two things change the old month at once: the sale makes a second visit productive, and a third
  // visit appears. This gives the "1 visit more, 1 productive visit more" of the message.
  await rep.push(sale('sold', 1, { visit_id: 'another' }), ended('third', LAST_MONTH));
  await pass(24);
  // An empty push a day later is enough for the difference to be noticed and told.
  await rep.push();
  const told = (await messages()).filter(({ type }) => type === 'earlier_cash');
  expect(told).toMatchObject([{ body: expect.stringContaining('Yaw Darko: 1 visit more, 1 productive visit more') }]);
});

test('what a phone without a network did on a visit counts there, and nobody is bothered', async () => {
  await pass(50);
  await rep.push(ended('visit', 2.5));
  // Both are made before the clock moves on, dated 2 hours ago, as the visit ended. They are
  // genuine late arrivals: after two days they still make the visit productive, and they raise no
  // message.
  const late = [feedback(ago(2)), sale('sold', 1, { visit_id: 'visit', created_at: ago(2) })];
  await pass(48);
  expect(await areTaken(rep, ...late)).toEqual([true, true]);
  expect([await messages(), await productiveOn(48)]).toEqual([[], 100]);
});

test.each<[string, number, number, unknown[]]>([
  ['on that day comes to something unread', 0.1, 0, [expect.stringContaining('first work on a visit to Akua')]],
  ['later came to nothing by that', 24, 100, []],
])('no visit of last month whose order was called off %s', async (_, cancelledAfter, before, told) => {
  await pass(50);
  const order = { ...AT_DOOR, ...AKUA, visit_id: 'visit', created_at: ago(2.2) };
  await rep.push(ended('visit', 2.5), sale('order', 5, order));
  await pass(cancelledAfter);
  await rep.push(operation('order_cancellations', { sale_id: 'order', reason: 'Changed their mind' }));
  await pass(LAST_MONTH);
  await rep.snapshot();
  // Rounding down turns 0.1 into 0 and leaves 24 as it is, so the day asked for is that of the
  // visit in both rows.
  const day = LAST_MONTH + Math.floor(cancelledAfter);
  // An order cancelled within minutes leaves the visit fruitless from the start. One cancelled a
  // day later had counted on the day of the visit, and that day stays at 100.
  expect(await productiveOn(day)).toBe(before);
  await rep.push(feedback());
  // The feedback makes the visit productive either way. Only where the rate rose from 0 to 100 is
  // there something to tell; in the other row nothing has changed.
  expect(await productiveOn(day)).toBe(100);
  expect(await readBy(manager, 'earlier_day')).toEqual(told);
});

test.each<[string, () => object]>([
  ['takes its end back', () => ({})],
  ['says besides that it began today', () => ({ checkin_at: ago(0) })],
  ['says besides that it never was', () => ({ deleted_at: ago(0) })],
])('a working day of last week stays one of last week when its Sales Rep %s', async (_, say) => {
  const began = { id: 'day', agent_user_id: rep.userId, checkin_at: ago(7 * 24) };
  const ended = { ...began, status: 'checked_out', checkout_at: ago(7 * 24 - 8) };
  await rep.push(operation('agent_duty_sessions', ended));
  // Undoing the end of a day is allowed once it was pressed by mistake. The extra fields come
  // last, so a new start or a deletion travels inside an otherwise proper undo.
  const undone = { ...began, status: 'open', undo_used: 1, checkout_at: null, ...say() };
  expect(await areTaken(rep, operation('agent_duty_sessions', undone, 'update'))).toEqual([true]);
  // The day is open again, but its start and its existence are as they were. Otherwise an undo
  // could carry a day of last week into today, or remove it.
  expect(await cloud.row('agent_duty_sessions', 'day')).toMatchObject({ ...began, status: 'open', deleted_at: null });
});

test('an open visit of last month stays one of last month, whatever its Sales Rep says as it ends', async () => {
  await rep.push(visit('visit', { started_at: ago(0) }));
  const { started_at } = await cloud.row('agent_visits', 'visit');
  await pass(LAST_MONTH);
  // The update mixes a true statement, the end, with a false one, a start an hour ago. The cloud
  // has to take the first and leave the second.
  const said = { id: 'visit', status: 'ended', started_at: ago(1), ended_at: ago(0), ...AKUA };
  expect(await areTaken(rep, operation('agent_visits', said, 'update'))).toEqual([true]);
  const ended = { started_at, status: 'ended', ended_at: said.ended_at };
  expect(await cloud.row('agent_visits', 'visit')).toMatchObject(ended);
});

test('what was done on a visit stays done there, also if its Sales Rep says later that it was elsewhere or never', async () => {
  const feedback = (more: object) => {
    const [at, payload] = [ago(1), { outcome: 'no_order' }];
    return operation('agent_visit_activities', {
      id: 'done',
      activity_type: 'feedback',
      payload,
      created_at: at,
      ...more,
    });
  };
  await rep.push(visit('visit'), visit('other'), feedback({ visit_id: 'visit' }));
  // One change moves the feedback to another visit and the other deletes it. Both are answered as
  // taken, so that the phone stops sending them, but the stored row keeps its visit.
  const changes = [feedback({ visit_id: 'other' }), feedback({ visit_id: 'visit', deleted_at: ago(0) })];
  expect(await areTaken(rep, ...changes)).toEqual([true, true]);
  expect(await cloud.row('agent_visit_activities', 'done')).toMatchObject({ visit_id: 'visit', deleted_at: null });
});

test.each([
  ['has just packed', 0, 'visit'],
  ['packs a day later', 24, null],
])('an order that its Sales Rep says to have handed over on a visit, and that the manager %s', async (_, hours, on) => {
  // The time of delivery is fixed here, so both pushes of this change say the same although up to
  // a day lies between them.
  const onVisit = { fulfillment_status: 'delivered', fulfillment_visit_id: 'visit', metadata: { deliveredAt: ago(0) } };
  await manager.push(sale('order', 5, { ...AKUA, ...LATER }));
  await rep.push(visit('visit', { started_at: ago(1) }), change('order', onVisit));
  await pass(hours);
  await manager.push(ofSale('order', -5), change('order', { fulfillment_status: 'packed' }));
  // The rep repeats the claim after the packing. Packed at about the time of the delivery, the
  // order goes on the visit; packed a day after it, the goods cannot have been handed over then,
  // and no visit is stored.
  await rep.push(change('order', onVisit));
  expect((await cloud.row('sales', 'order')).fulfillment_visit_id).toBe(on);
});

test.each([
  ['is given the phone number of another', { id: 'ama', phone: '0244000555' }, 1],
  ['gets another number', { id: 'ama', phone: '0244000666' }, 0],
])('a new customer of last month who %s is read about as often as they count no more', async (_, edited, told) => {
  const person = (id: string, phone: string) => operation('customers', { id, name: `New ${id}`, phone });
  await rep.push(person('ama', '0244000444'), person('esi', '0244000555'));
  await pass(LAST_MONTH);
  // Taking over the number of the second customer makes one of two, so last month loses a new
  // customer and the manager reads it once. A number that nobody has leaves both counted.
  await rep.push(operation('customers', edited, 'update'));
  expect((await readBy(manager)).filter((text) => text.includes('same as New esi'))).toHaveLength(told);
});

describe('a phone on which a Sales Rep signed in once, and that had no network since', () => {
  let silent: TestTill;

  // Moves the clock and signs in again with the same device id, so to the cloud it is still the
  // same phone that has long been silent.
  const later = async (hours: number) => {
    await pass(hours);
    silent = await cloud.signIn('yaw', 'adum', silent.deviceId);
  };

  beforeEach(async () => {
    const now = new Date(ago(0));
    // The clock goes to noon UTC on the 10th of the next month; month 12 rolls over into January
    // by itself. From there a few days either way stay in the same month, while `LAST_MONTH` hours
    // lead out of it, whatever day the tests run on.
    await pass((Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1, 10, 12) - now.getTime()) / HOUR_MS);
    silent = await cloud.signIn('yaw');
    const order = { ...LATER, visit_id: 'visit', created_at: ago(2.2) };
    await rep.push(ended('visit', 2.5), saleOnAccount('order', 5, order));
    await pass(24);
  });

  // Each key is the wording that the message must contain, and each value the operation that
  // causes it. 100 bags at 3200 give ₵3,200.00, and the delivery of the 5 bags booked in the setup
  // gives ₵160.00.
  const workOf = (hours: number) => {
    const [at, agent_user_id] = [ago(hours), rep.userId];
    const day = { agent_user_id, status: 'checked_out', checkin_at: at, checkout_at: ago(hours - 1) };
    const onVisit = { fulfillment_status: 'delivered', fulfillment_visit_id: 'visit', metadata: { deliveredAt: at } };
    return {
      '1 visit': ended('another', hours),
      '1 working day': operation('agent_duty_sessions', day),
      '1 new customer': operation('customers', { name: 'Made Up', phone: '0244000777', created_at: at }),
      '₵3,200.00 more booked': sale('booked', 100, {
        ...AT_DOOR,
        ...AKUA,
        visit_id: 'visit',
        created_at: at,
      }),
      '₵160.00 more in "Van + collected"': change('order', onVisit),
    };
  };

  // Ties the table below to the keys above, so a wording that is changed in one place alone does
  // not compile.
  type Work = keyof ReturnType<typeof workOf>;

  test.each<Work>([
    '1 visit',
    '1 working day',
    '1 new customer',
    '₵3,200.00 more booked',
    '₵160.00 more in "Van + collected"',
  ])('adds nothing unread to a month that is over: %s', async (what) => {
    await later(LAST_MONTH);
    // The phone's work is dated five hours before the last visit to the cloud, so it belongs to a
    // month that has closed since. It is accepted without objection, and the message follows a day
    // later.
    expect(await areTaken(silent, workOf(LAST_MONTH + 5)[what])).toEqual([true]);
    await later(24);
    await rep.push();
    expect(await messages()).toMatchObject([{ type: 'earlier_cash', body: expect.stringContaining(what) }]);
  });

  test('adds no order unread to figures that people have read, though it is cancelled before they are compared', async () => {
    await later(LAST_MONTH);
    // Other people use the shop in between, a day apart and then an hour, so the figures of the
    // old month have been seen without the order.
    for (const hours of [24, 1]) {
      await manager.push();
      await later(hours);
    }
    const booked = sale('booked', 100, { ...AT_DOOR, ...AKUA, created_at: ago(LAST_MONTH + 25) });
    const cancelled = operation('order_cancellations', { id: 'booked', sale_id: 'booked', reason: 'By mistake' });
    // The cancellation follows at once, before the figures are next compared. Taken together the
    // two would cancel out, yet the day of the order has still gone up by ₵3,200.00, and that is
    // what must be told.
    for (const row of [booked, cancelled]) expect(await areTaken(silent, row)).toEqual([true]);
    await pass(24);
    await manager.push();
    expect(await readBy(manager)).toEqual([expect.stringMatching(/, Yaw Darko: ₵3,200.00 more in sales by cashier$/)]);
  });

  test('adds no order unread that comes ahead of a visit of today', async () => {
    await later(LAST_MONTH);
    const named = { visit_id: 'today', created_at: ago(LAST_MONTH - 1) };
    // The order is dated into the old month but names a visit of today, which is sent after it.
    // Waiting for that visit must not keep the order from being reported.
    await silent.push(sale('booked', 5, { ...AT_DOOR, ...AKUA, ...named }), visit('today'));
    await pass(24);
    await rep.push();
    expect(await messages()).toMatchObject([{ body: expect.stringContaining('Yaw Darko: ₵160.00 more booked') }]);
  });

  test.each([
    ['nothing else', []],
    ['a note that the day had ended it', [{ notes: ENDED_WITH_DAY.self }]],
  ])('discards no visit that its rep has ended with a reason, whatever it says before: %s', async (_, said) => {
    const change = (more: JsonRecord, kind: 'update' | 'delete') =>
      operation('agent_visits', { id: 'fruitless', agent_user_id: rep.userId, ...more }, kind);
    await rep.push(ended('fruitless', 2, { unproductive_reason: 'price_objection' }));
    await later(5 * 24);
    // The note is sent first because a visit that ended with the day may be discarded. Here the
    // rep had given a reason before, and the phone's later note cannot undo that.
    await silent.push(...said.map((more) => change(more, 'update')), change({ deleted: true }, 'delete'));
    expect((await cloud.row('agent_visits', 'fruitless')).deleted_at).toBeNull();
  });

  test('bothers nobody in the same month', async () => {
    await later(24);
    // The work is dated 29 hours back, which still lies in the current month thanks to the fixed
    // date in the setup. A phone that is merely a day or two late is ordinary.
    expect(await areTaken(silent, ...Object.values(workOf(29)))).toEqual([true, true, true, true, true]);
    await later(24);
    await rep.push();
    expect(await messages()).toEqual([]);
  });
});

test.each([
  ['its own customer there', 'akua', 0, 100],
  ['somebody else', 'kofi', 0, 0],
  ['its own customer before it began', 'akua', 1, 0],
])('a visit comes to something by an order that is handed to %s', async (_, customer, hours, expected) => {
  const order = delivered('order');
  // With hours to pass, the manager hands the order over before the visit begins; otherwise the
  // rep does so during it. Only a delivery to the visited customer within the visit makes it
  // productive.
  await manager.push(sale('order', 5, { ...AKUA, ...LATER }), ...(hours ? [order] : []));
  await pass(hours);
  await rep.push(visit('visit', { customer_id: demoCustomerId(customer) }), ...(hours ? [] : [order]));
  await rep.push(change('order', { fulfillment_visit_id: 'visit' }));
  await edit(rep, 'agent_visits', 'visit', { status: 'ended', ended_at: ago(0) });
  expect(await productiveOn(0)).toBe(expected);
});

test('what a colleague has sold stays theirs, though its payment is said to have come before', async () => {
  const customer_id = 'kofi';
  await rep.push(operation('customers', { id: customer_id, name: 'Kofi', phone: '0244000101' }));
  await pass(4);
  const theirs = { customer_id, visit_id: 'theirs', created_at: ago(0.6) };
  await manager.push(
    visit('theirs', { customer_id, agent_user_id: manager.userId, started_at: ago(0.6) }),
    saleOnAccount('sold', 5, theirs),
    ledgerRow('debit', 16_000, { ...theirs, transaction_id: 'sold' }),
  );
  // The payment is dated 0.9 hours ago, before the colleague's sale of 0.6 hours ago. Ordering by
  // time alone, it could look like money that had nothing to do with that sale and push it out of
  // the manager's takings.
  await rep.push(
    visit('own', { customer_id, started_at: ago(0.9) }),
    ledgerRow('payment', -16_000, { customer_id, visit_id: 'own', created_at: ago(0.9) }),
  );
  const path = `/merchants/${DEMO_BUSINESS.id}/reports/agent_visits/data?store_id=${manager.storeId}`;
  const day = ago(0).slice(0, 10);
  const { rows } = await manager.succeed('GET', `${path}&from=${day}&to=${day}&agent_id=${manager.userId}`);
  expect(rows).toMatchObject([{ takings_cents: 16_000 }]);
});

test.each([
  ['had sold before', false],
  ['had sold before, and says that it was for that', true],
])('what a colleague has collected stays theirs, though a phone without a network %s', async (_, isClaimed) => {
  const kofi = { customer_id: 'kofi' };
  const sold = (id: string, hours: number, more: JsonRecord = {}) => [
    saleOnAccount(id, 5, { ...kofi, ...more, created_at: ago(hours) }),
    ledgerRow('debit', 16_000, { ...kofi, transaction_id: id, created_at: ago(hours) }),
  ];
  const collected = (visit_id: string) => ledgerRow('payment', -16_000, { ...kofi, visit_id });
  await manager.push(operation('customers', { id: 'kofi', name: 'Kofi', phone: '0244000101' }));
  const silent = await cloud.signIn('yaw');
  await pass(3);
  // The customer owes for this sale when the manager collects 16,000, so for the cloud that money
  // pays the counter.
  await cashier.push(...sold('counter', 1));
  await manager.push(visit('theirs', { ...kofi, agent_user_id: manager.userId }), collected('theirs'));
  await pass(1);
  // The payment got its id as it was made, so it is read back to be named in the share below.
  const [theirs] = await cloud.rows('credit_transactions', { visit_id: 'theirs' });
  const share = allocation(theirs?.id, 'van', 16_000, { ...kofi, created_at: theirs?.created_at });
  // The silent phone now tells of a van sale that is older than the counter's. Settled by age, or
  // by the share that the phone claims, the manager's money would go to it.
  await silent.push(
    visit('own', { ...kofi, started_at: ago(3) }),
    ...sold('van', 3, { visit_id: 'own' }),
    ...(isClaimed ? [share] : []),
    collected('own'),
  );
  // Each keeps 16,000: the manager what they collected, and the rep the van sale together with the
  // payment for it. Late news may not shift money from one to the other.
  expect(await takings()).toEqual({ [manager.userId]: 16_000, [rep.userId]: 16_000 });
});

test.each([
  ['for a part, and cash for the rest', 1000, 15_000],
  ['for all of it, though it was paid in cash', 16_000, 16_000],
])('a van sale counts once with the money that has paid it, beside a cheque %s', async (_, byCheque, inCash) => {
  const kofi = { customer_id: 'kofi' };
  await rep.push(visit('visit', kofi), operation('customers', { id: 'kofi', name: 'Kofi', phone: '0244000101' }));
  await rep.push(
    saleOnAccount('sold', 5, { ...kofi, visit_id: 'visit' }),
    ledgerRow('debit', 16_000, { ...kofi, transaction_id: 'sold' }),
    ledgerRow('cheque', -byCheque, { ...kofi, transaction_id: 'sold', cheque_details: { status: 'pending' } }),
    ledgerRow('payment', -inCash, { ...kofi, visit_id: 'visit' }),
  );
  // The sale is worth 16,000 however it was paid. A cheque for the full amount must not push the
  // cash aside, or sale and cash would add up to 32,000.
  expect(await figures()).toMatchObject({ takings_cents: 16_000 });
});

test('who has sent a cheque that a colleague took on their visit as taken on another one is read about', async () => {
  const created_at = ago(0);
  // Both copies have the same id and time and differ in who recorded them and on which visit. One
  // cheque can be on one visit only, so the second copy contradicts the first.
  const taken = (by: string, visit_id: string) =>
    ledgerRow('cheque', -50_000, {
      id: 'taken',
      created_at,
      recorded_by: by,
      visit_id,
      cheque_details: { status: 'pending' },
    });
  // The manager stands for another Sales Rep, whose phone or till has yet to send.
  await manager.push(visit('theirs', { agent_user_id: manager.userId, started_at: ago(1) }));
  await rep.push(visit('own', { started_at: ago(1) }), taken(rep.userId, 'own'));
  await manager.push(taken(manager.userId, 'theirs'));
  // Whoever sends first keeps the cheque. The other is not simply lost: the manager reads about it
  // and can settle whose it was.
  expect((await cloud.row('credit_transactions', 'taken')).visit_id).toBe('own');
  expect(await readBy(manager)).toEqual([expect.stringMatching(/cheque #TAKEN/i)]);
});

/** What the month's goal for rice has come to, by that measure. */
async function towardsGoal(metric_type = 'revenue'): Promise<number> {
  const month = ago(0).slice(0, 7);
  const path = `/stores/${manager.storeId}/field-plan/product-targets`;
  // Progress is reported for products with a goal, so a goal is set before each reading. The
  // measure decides whether the result is in units or in money; the tests compare two readings,
  // and sales made before do not matter.
  await manager.succeed('PUT', path, { month, products: [{ product_id: RICE, metric_type, target_value: 5_000_000 }] });
  return (await manager.succeed('GET', `${path}?month=${month}`)).data.products[0].progress.outlet_actual;
}

test.each([
  ['what it was sold for', 3200, 3200],
  ['what it costs without a coupon', 3200, 2880],
  ['fifty thousand cedis', 5_000_000, 3200],
])('a focus product brings what was paid for it, where its line says %s', async (_, subtotal_cents, total_cents) => {
  const before = await towardsGoal();
  const { payload, ...sold } = sale('sold', 1, { ...AKUA, visit_id: 'visit', total_cents });
  // The line is rewritten while the total stays. With a coupon the line says 3200 and the customer
  // paid 2880, which is what counts; a line of 5,000,000 on a sale of 3200 would otherwise fill
  // the goal at one stroke.
  const items = payload.items.map((line) => ({ ...line, subtotal_cents }));
  await rep.push(visit('visit'), { ...sold, payload: { ...payload, items } });
  expect((await towardsGoal()) - before).toBe(total_cents);
});

test.each([
  ['units', 1],
  ['revenue', 3200],
])(
  'what was missing of a focus product has sold none, though it was paid for and refunded: %s',
  async (metric, one) => {
    const before = await towardsGoal(metric);
    await rep.push(visit('visit'), sale('order', 10, { ...LATER, ...AKUA, visit_id: 'visit' }));
    const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }], decidedAt: ago(0) };
    // The refund names no goods, so nothing in it says that it is for the nine bags that the
    // packer had reported missing.
    const refund = shortRefundOf('order', 9, { metadata: { type: 'return', returnedItems: [] } });
    await rep.push(change('order', { metadata: { shortPick } }), refund, delivered('order', { deliveredAt: ago(0) }));
    // Ten ordered and nine missing leave one. Taking the nine off for the short pick and again for
    // the refund would give 10 − 9 − 9 = −8.
    expect((await towardsGoal(metric)) - before).toBe(one);
  },
);

test.each([4, -4, 180, -180])(
  'what is handed over and paid at a customer counts there, by a phone that is %i minutes ahead',
  async (ahead) => {
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    await pass(4);
    const packed = { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } };
    // The packing is stamped by the right time, just before the visit. A phone three hours behind
    // would seem to deliver before that if its times were taken as they are.
    await manager.push(ofSale('order', -5, { timestamp: ago(0) }), change('order', packed));
    const send = async (...rows: ((at: string) => PushedOperation)[]) => {
      // `ago` counts in hours, hence the division by 60. The rows and `sentAt` are both in the
      // phone's time, so the cloud can work out how far that clock is off and correct the rows.
      const at = ago(-ahead / 60);
      const { device, operations } = rep.pushBody(rows.map((row) => ({ ...row(at), queued_at: at })));
      const { results } = await rep.succeed('POST', '/sync/push', { device: { ...device, sentAt: at }, operations });
      expect(results.map(({ success }: JsonRecord) => success)).toEqual(rows.map(() => true));
      await cloud.advanceClock(2 * MINUTE_MS);
    };
    await send((started_at) => visit('visit', { started_at }));
    // Visits travel ahead of what was done there.
    await send(
      (ended_at) => operation('agent_visits', { id: 'visit', status: 'ended', ended_at }, 'update'),
      (updated_at) => sale('order', 5, { ...AT_DOOR, ...AKUA, payment_status: 'completed', updated_at }),
      (deliveredAt) =>
        change('order', {
          fulfillment_status: 'delivered',
          fulfillment_visit_id: 'visit',
          metadata: { deliveredAt },
        }),
    );
    const { visit_id } = await cloud.row('transactions', 'order');
    // The end of the visit is stored before the payment and the delivery are. They must be matched
    // by when they happened and not by whether the visit is still open.
    expect([visit_id, (await cloud.row('sales', 'order')).fulfillment_visit_id]).toEqual(['visit', 'visit']);
  },
);

test.each([
  ['the clock there is hours behind', 3.5, 0],
  ['that of his phone is hours ahead', 0, 3.5],
])('what a Sales Rep is paid at the counter after a visit is in the drawer, though %s', async (_, behind, ahead) => {
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  // The visit lasts one hour, and the payment comes four hours after it began. With the phone 3.5
  // hours ahead the visit seems to run from hour 3.5 to 4.5, so without a correction the payment
  // would fall into it.
  const { device, operations } = rep.pushBody([visit('visit', { started_at: ago(-ahead), ended_at: ago(-ahead - 1) })]);
  await rep.succeed('POST', '/sync/push', { device: { ...device, sentAt: ago(-ahead) }, operations });
  await pass(4);
  const atCounter = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  // An empty push tells the cloud the time on the counter's clock. Being 3.5 hours behind, it
  // shows half an hour after the visit began, when the rep was still there.
  const till = { id: cashier.deviceId, sentAt: ago(behind) };
  await atCounter.succeed('POST', '/sync/push', { device: till, operations: [] });
  await atCounter.succeed('POST', '/payments/sales/order/settle-cash', {});
  expect(drawer('order').map(([, cents]) => cents)).toEqual([16_000]);
});

/**
 * Makes somebody a Sales Rep for long enough to sell on the given device and then gives them the
 * role that is asked for. The cloud thus finds a sale on that device by a person who was a rep
 * then, whatever they are now.
 */
async function sellAsRep(deviceId: string, role = 'agent') {
  await signInKeeper();
  const owner = await cloud.signIn('abena');
  const give = (role: string) =>
    owner.succeed('PATCH', `/stores/${owner.storeId}/staff/${demoMemberId('esi')}/role`, { role });
  await give('agent');
  await (await cloud.signIn('esi', 'adum', deviceId)).push(sale('hers'));
  await pass(0.01);
  await give(role);
}

test.each<[string, ((deviceId: string) => Promise<unknown>)?]>([
  [''],
  [', which a manager has set up', async (deviceId) => (await cloud.signIn('kwabena', 'adum', deviceId)).pull()],
  [
    ' of a manager who goes along, and sells on visits of his own',
    async (deviceId) => {
      const his = await cloud.signIn('kwabena', 'adum', deviceId);
      await his.push(operation('agent_visits', { id: 'his', agent_user_id: his.userId, started_at: ago(0), ...AKUA }));
      await his.push(sale('sold', 1, { visit_id: 'his', ...AKUA }));
    },
  ],
  [' of another Sales Rep', (deviceId) => sellAsRep(deviceId)],
  [' of a colleague who has a job at the counter since', (deviceId) => sellAsRep(deviceId, 'cashier')],
  [
    ' that was a till of the shop before their last visit there',
    async (deviceId) => {
      await (await cloud.signIn('akosua', 'adum', deviceId)).push(sale('hers'));
      await pass(1);
      await (await cloud.signIn('yaw', 'adum', deviceId)).push(ended('earlier', 0));
      await pass(1);
    },
  ],
])('what a Sales Rep is paid on a visit is with them, though they say so on another phone%s', async (_, before) => {
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  await rep.push(visit('visit'));
  const phone = await cloud.signIn('yaw');
  // The history of the device is made before the rep pays anything in. The first row has none,
  // hence the optional call. What each row tests is that such a past does not turn the phone into
  // a till of the shop, which would put the cash in the drawer.
  await before?.(phone.deviceId);
  // The call names neither visit nor place, so both have to follow from who is signed in, on which
  // device, and which visit is open.
  await phone.succeed('POST', '/payments/sales/order/settle-cash', {});
  expect((await cloud.row('transactions', 'order')).visit_id).toBe('visit');
});

describe.each([
  ['on no account, by a call', false, true],
  ["on its customer's account, by a call", true, true],
  ["on its customer's account, by a till", true, false],
])('an order that a Sales Rep has booked is paid the next day: %s', (_, hasAccount, isCalled) => {
  test.each([
    ["to them at the shop's till, and in the drawer", () => cloud.signIn('yaw', 'adum', cashier.deviceId), 16_000],
    // They deliver it on their way, and need not begin a visit for that.
    ['to them on their phone, and with them', async () => rep, 0],
    ['to a cashier, and in the drawer', async () => cashier, 16_000],
  ])('%s', async (_, signIn, cents) => {
    await cashier.push(sale('sold'));
    // The debt gets the id that belongs to the booking of this order, so that a payment by call
    // finds the same debt and does not book a second one.
    const debt = { id: codBookingDebitIdForSale('order'), transaction_id: 'order' };
    await rep.push(
      ended('visit', 1),
      sale('order', 5, { ...AT_DOOR, ...(hasAccount && AKUA), visit_id: 'visit' }),
      ...(hasAccount ? [ledgerRow('debit', 16_000, debt)] : []),
    );
    await pass(24);
    const till = await signIn();
    // The same payment is told in two ways, as a call that settles the order or as a payment row
    // from the till. Both have to arrive at the same place for the cash.
    if (isCalled) await till.succeed('POST', '/payments/sales/order/settle-cash', {});
    else await till.push(ledgerRow('payment', -16_000, { transaction_id: 'order' }));
    // Who booked the order does not matter here. At the shop's till the 16,000 are in the drawer,
    // even if the rep takes them, and on the rep's phone they are not, though the visit ended the
    // day before.
    expect(inDrawer('order')).toBe(cents);
  });
});

test('what a Sales Rep is paid in the shop lies there, though their visit is still open and the till has named it', async () => {
  await cashier.push(sale('sold'), saleOnAccount('owed', 5), ledgerRow('debit', 16_000, { transaction_id: 'owed' }));
  await rep.push(visit('visit'));
  await pass(3);
  const atCounter = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  // Person and visit both point to the rep, and the till even names the visit. The device decides:
  // it is the one at the counter, so the cash is there.
  await atCounter.push(ledgerRow('payment', -16_000, { transaction_id: 'owed', visit_id: 'visit' }));
  expect(inDrawer('owed')).toBe(16_000);
});

test('what is kept back of a void stays with the Sales Rep who was paid on their visit, though a till of the shop says so', async () => {
  await rep.push(visit('visit'), sale('sold', 5, { ...LATER, ...AKUA, visit_id: 'visit' }));
  const kept = { id: keptFromVoidIdForSale('sold'), cause: 'sale_voided', visit_id: 'visit' };
  const undone = { ...LATER.metadata, void: { at: ago(0), refundedBy: { cash: 16_000 } } };
  const atCounter = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  await cashier.push(sale('hers'));
  // The void comes from the counter, with 4000 kept back of the 16,000. The rep was paid on the
  // visit and still holds that cash, so the part that is kept may not appear in the drawer.
  await atCounter.push(
    sale('sold', 5, { ...LATER, ...AKUA, payment_status: 'cancelled', outcome: 'voided', metadata: undone }),
    ledgerRow('payment', -4000, { ...AKUA, ...kept }),
  );
  expect(await cloud.row('credit_transactions', kept.id)).toMatchObject({ visit_id: 'visit' });
});

test.each([-9600, -24, -1, 0, 1])(
  'a visit on a phone that is %i hours ahead is as long as it was, though its end comes by a call',
  async (ahead) => {
    // The push carries the phone's own time as `sentAt`, from which the cloud learns that the
    // clock is wrong, here by up to 400 days (−9600 hours).
    const { device, operations } = rep.pushBody([visit('visit', { started_at: ago(-ahead) })]);
    await rep.succeed('POST', '/sync/push', { device: { ...device, sentAt: ago(-ahead) }, operations });
    await cloud.advanceClock(12 * MINUTE_MS);
    // The call has no such field, only an end by the same wrong clock. The difference learned from
    // the push has to be applied here too, or the length would be off by the whole error instead
    // of being 12 minutes.
    await rep.succeed('POST', `/stores/${rep.storeId}/agent-visits/visit/end`, { ended_at: ago(-ahead) });
    const { started_at, ended_at } = await cloud.row('agent_visits', 'visit');
    expect(Math.round((Date.parse(ended_at) - Date.parse(started_at)) / MINUTE_MS)).toBe(12);
  },
);

test.each([false, true])(
  'cash that a Sales Rep tells of by a call is with them, though their visit comes later: on an account %s',
  async (isOnAccount) => {
    const debit = ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale('order'), transaction_id: 'order' });
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), ...(isOnAccount ? [debit] : []));
    await pass(1);
    // The row is built now and sent later, so the visit begins before the payment but arrives
    // after it.
    const begun = visit('round', { started_at: ago(0) });
    await pass(0.1);
    await rep.succeed('POST', '/payments/sales/order/settle-cash', { visit_id: 'round' });
    await rep.push(begun);
    // Exactly one movement outside the account is expected, and it is with the rep. Cash that was
    // first put in the drawer and then moved would show as more than one.
    const places = cloud.cloud.db.column(
      "SELECT place FROM money_movements WHERE sale_id = 'order' AND place <> 'account'",
    );
    // It was booked at the counter all the same.
    expect([places, (await cloud.row('sales', 'order')).visit_id]).toEqual([['rep'], null]);
  },
);

test('an order stays with the visit to come on which it was booked, whoever is paid for it on another', async () => {
  await rep.push(sale('order', 5, { ...AT_DOOR, ...AKUA, visit_id: 'round', created_at: ago(0) }));
  // The order still waits for its visit, and this call names another one that is not here either.
  // The name that is waiting from the booking must not be replaced by the one from the payment.
  await manager.succeed('POST', '/payments/sales/order/settle-cash', { visit_id: 'another' });
  await rep.push(visit('round', { started_at: ago(0.2) }));
  expect((await cloud.row('sales', 'order')).visit_id).toBe('round');
});

test.each([
  ['was put right in between', 3, 3, 0],
  ['has lost three hours in between', 0, 0, -3],
  ['was put right during the first one', -3, 0, 0],
])(
  'nobody reads of two visits three hours apart, though the clock of their phone %s',
  async (_, began, ended, next) => {
    // Sends one row as a phone would whose clock is `ahead` hours off, with the row and the time
    // of sending by the same clock.
    const send = async (ahead: number, row: (at: string) => PushedOperation) => {
      const { device, operations } = rep.pushBody([row(ago(-ahead))]);
      await rep.succeed('POST', '/sync/push', { device: { ...device, sentAt: ago(-ahead) }, operations });
    };
    // Begin and end can be off by different amounts, which is how a clock looks that was set
    // during the visit.
    const hold = async (id: string, [from, until]: [number, number]) => {
      await send(from, (started_at) => visit(id, { started_at }));
      await pass(0.3);
      await send(until, (ended_at) => operation('agent_visits', { id, status: 'ended', ended_at }, 'update'));
    };
    await hold('first', [began, ended]);
    await pass(2.7);
    // The second visit begins 3 hours after the first. With a clock that has lost three hours
    // since, its start reads the same as that of the first, so uncorrected times would show both
    // at once.
    await hold('second', [next, next]);
    expect(await readBy(manager, 'visits_at_once')).toEqual([]);
  },
);

const atKofi = (started_at: string, ended_at: string) =>
  visit('at Kofi', { customer_id: demoCustomerId('kofi'), status: 'ended', started_at, ended_at });

/**
 * A complete visit row is sent as an update, so the end comes with the same fields that the phone
 * sent at the beginning.
 */
const endedAt = (ended_at: string) => ({ ...visit('first', { status: 'ended', ended_at }), operation: 'update' });

const endOfFirst = async () => (await cloud.row('agent_visits', 'first')).ended_at;

test('a visit that a Sales Rep ends on two phones has ended the first time', async () => {
  await rep.push(visit('first'));
  await pass(1);
  const leftAt = ago(0);
  await pass(2);
  await (await cloud.signIn('yaw')).push(endedAt(ago(0)));
  // The first phone is late with an end that lies two hours back, and it wins over the later end
  // from the second phone. Otherwise the first visit would last until now and cover the one from
  // 1.5 to 1 hours ago.
  await rep.push(endedAt(leftAt), atKofi(ago(1.5), ago(1)));
  expect(await endOfFirst()).toBe(leftAt);
  expect(await readBy(manager, 'visits_at_once')).toEqual([]);
});

test('a visit of days ago was over as the next one began, until its phone tells when', async () => {
  // This is dated now but stays on a phone that sends it more than two days later, after two other
  // visits are known.
  const begun = visit('first');
  await pass(1);
  const leftAt = ago(0);
  await pass(2);
  const nextAt = ago(1);
  await rep.push(atKofi(nextAt, ago(0)));
  await pass(48);
  await rep.push(visit('today'));
  const phone = await cloud.signIn('yaw');
  await phone.push(begun);
  // No end is known, but nobody is at two places at once, so the visit is closed at the start of
  // the next one and not left open across the days since.
  expect(await endOfFirst()).toBe(nextAt);
  await phone.push(endedAt(leftAt));
  // The supposed end gives way to the real one, an hour earlier, as soon as the phone tells it. An
  // end that was only worked out must not block this.
  expect(await endOfFirst()).toBe(leftAt);
  expect(await readBy(manager, 'visits_at_once')).toEqual([]);
});
