/*
 * Plays out what Sales Reps do with customers who are in a colleague's book, and checks who reads
 * a message about it. Most cases make the colleague a Sales Rep, enter the customer as theirs, let
 * the other rep's phone pull, and then push visits, sales, payments or deliveries. The order of
 * pushes, pulls and clock steps is what is tested: it decides what a phone had shown when its user
 * acted, and what the cloud had heard by then. Messages are read at the end, by the manager, the
 * colleague or both.
 */
import { expect, test } from 'vitest';
import type { JsonRecord } from '#lib/values.ts';
import { ago, cashier, cloud, manager, pass, readBy, rep, visit } from '#tests/adum.ts';
import { demoMemberId } from '#tests/cloud.ts';
import {
  AT_DOOR,
  allocation,
  change,
  delivered,
  LATER,
  ledgerRow,
  ofSale,
  operation,
  RICE,
  sale,
  saleOnAccount,
} from '../testing/operations.ts';

const customer_id = 'hers';
const ofHers = { customer_id, visit_id: 'visit' };
/**
 * The sale names the colleague's customer in any case. `at` changes the visit alone, so
 * `sells({})` is a sale to that customer on a visit that does not name them.
 */
const sells = (at: JsonRecord = { customer_id }) =>
  rep.push(visit('visit', at), sale('order', 5, { ...AT_DOOR, ...ofHers }));

const give = (path: string, body: object) =>
  manager.succeed('POST', `/stores/${manager.storeId}/customers/${customer_id}/${path}`, body);

/**
 * `when` is either a `route_date` for one day or a `weekday` for a round that comes back.
 */
const putOnRound = (when: JsonRecord) => {
  const body = { agent_user_id: rep.userId, stops: [{ customer_id, sequence: 1 }], ...when };
  return manager.succeed('PUT', `/stores/${manager.storeId}/field-plan/routes`, body);
};

// The number is how many messages the manager should read. Cases with 0 are those in which the rep
// had a reason to serve the customer, or was paid just what the order cost.
test.each<[string, () => Promise<unknown>, number]>([
  ['visits and sells to', sells, 1],
  ['sells on a visit elsewhere to', () => sells({}), 1],
  ['sells on no visit to', () => rep.push(sale('order', 5, { ...AT_DOOR, customer_id })), 1],
  [
    'is paid on a visit elsewhere, of which is heard later, by',
    () => rep.push(ledgerRow('payment', -3200, ofHers), visit('visit')),
    1,
  ],
  [
    'is paid by wallet, on a visit of which is heard later, by',
    async () => {
      // Gives the customer a debt of 16,000, as much as the wallet payment below.
      await cashier.push(ledgerRow('debit', 16_000, { customer_id }));
      await cloud.configure({ wallet_outcomes: true });
      const wallet = { phone: '0244000001', channel: 'mtn', amount_cents: 16_000, store_id: rep.storeId, customer_id };
      const { registration_proof } = await rep.succeed('POST', '/payments/direct-receive/verify-number', wallet);
      await rep.succeed('POST', '/payments/direct-receive', { ...wallet, visit_id: 'visit', registration_proof });
      // The visit arrives after the payment that names it, so the cloud cannot know yet at the
      // time of the payment where the rep was.
      await rep.push(visit('visit'));
      // The stored payment must still name the visit, or the case would be one of a payment on no
      // visit.
      const [paid] = await cloud.rows('credit_transactions', { customer_id, type: 'mobile_money' });
      expect(paid?.visit_id).toBe('visit');
    },
    1,
  ],
  [
    'sells by wallet to',
    async () => {
      await rep.push(visit('visit'));
      await cloud.configure({ wallet_outcomes: true });
      const wallet = { phone: '0244000001', channel: 'mtn', amount_cents: 16_000, store_id: rep.storeId, customer_id };
      const { registration_proof } = await rep.succeed('POST', '/payments/direct-receive/verify-number', wallet);
      // Five at 3200 make the 16,000 that stand as subtotal and as the amount to pay.
      const items = [{ product_id: RICE, quantity: 5, unit_price_cents: 3200, subtotal_cents: 16_000 }];
      await rep.succeed('POST', '/payments/direct-receive', {
        ...wallet,
        visit_id: 'visit',
        registration_proof,
        items,
        subtotal_cents: 16_000,
      });
    },
    1,
  ],
  [
    'hands over what a colleague has sold to',
    async () => {
      // The colleague sells on account, and the rep packs, collects and delivers. The payment is
      // exactly the order's 16,000, so nobody needs to read about it.
      await cashier.push(
        sale('order', 5, { ...AT_DOOR, customer_id }),
        ledgerRow('debit', 16_000, { customer_id, transaction_id: 'order' }),
      );
      await rep.push(
        ofSale('order', -5),
        change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
      );
      await rep.push(
        visit('visit', { customer_id }),
        ledgerRow('payment', -16_000, { ...ofHers, transaction_id: 'order' }),
        delivered('order'),
      );
    },
    0,
  ],
  [
    'hands over a small order to, and collects what others cost, an order at a time, from',
    async () => {
      await cashier.push(sale('order', 1, { ...AT_DOOR, customer_id }));
      await rep.push(
        ofSale('order', -1),
        change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
      );
      // The order is one bag at 3200. Either payment alone would fit it, but together they are
      // 6400, so the sum has to be looked at and not one payment at a time.
      const payment = () => ledgerRow('payment', -3200, { ...ofHers, transaction_id: 'order' });
      await rep.push(visit('visit'), payment(), payment());
    },
    1,
  ],
  [
    'hands over a paid order to, and collects as much of older debts from',
    async () => {
      // No debt is entered for this order, unlike in the case of a colleague's sale on account.
      // The 16,000 that are collected under its name are thus not owed for it.
      await cashier.push(sale('order', 5, { ...LATER, customer_id }));
      await rep.push(
        ofSale('order', -5),
        change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
      );
      await rep.push(visit('visit'), ledgerRow('payment', -16_000, { ...ofHers, transaction_id: 'order' }));
    },
    1,
  ],
  [
    'hands over the one bag that there was to, and collects what all would have cost from',
    async () => {
      await cashier.push(sale('order', 5, { ...AT_DOOR, customer_id }));
      // One of the five bags was there, so what is handed over costs 3200, while the rep takes the
      // 16,000 of the whole order.
      const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }];
      const metadata = { stockCapturedAt: ago(0), shortPick: { lines, decidedAt: ago(0) } };
      await manager.push(ofSale('order', -1), change('order', { fulfillment_status: 'packed', metadata }));
      await rep.push(visit('visit'), ledgerRow('payment', -16_000, { ...ofHers, transaction_id: 'order' }));
    },
    1,
  ],
  [
    'collects by a call what is owed by',
    async () => {
      const debt = ledgerRow('debit', 16_000, { customer_id, transaction_id: 'owed' });
      await cashier.push(saleOnAccount('owed', 5, { customer_id }), debt);
      await rep.push(visit('visit', { customer_id }));
      // The payment is made by a call here, and not by a pushed ledger row. Both ways have to lead
      // to the same message.
      await rep.succeed('POST', '/payments/sales/owed/settle-cash', {});
    },
    1,
  ],
  [
    'sells and delivers to, and only then enters anew,',
    async () => {
      const anew = { customer_id: 'anew', visit_id: 'visit' };
      // The sale and the stock movement come before the customer they name. The new customer then
      // has the phone number of the colleague's, and the message is expected to name the
      // colleague's customer.
      await rep.push(visit('visit', { customer_id: 'anew' }), sale('sold', 5, anew), ofSale('sold', -5));
      await rep.push(operation('customers', { id: 'anew', name: 'Ama', phone: '0244000101' }));
    },
    1,
  ],
  [
    'had on the round of a day that is over',
    async () => {
      await putOnRound({ route_date: ago(0).slice(0, 10) });
      await pass(48);
      // The pull after the 48 hours matters: the phone has heard from the cloud since that day
      // ended. Without it, this would be the case of the phone that lost its network, further
      // down, which expects no message.
      await rep.pull();
      await sells();
    },
    1,
  ],
  [
    'says on a visit that an older debt is paid by',
    async () => {
      const debt = ledgerRow('debit', 16_000, { customer_id, transaction_id: 'owed' });
      await cashier.push(saleOnAccount('owed', 5, { customer_id }), debt);
      // An update of the old sale, with the money in its metadata and no ledger row, has to be
      // noticed as a payment too.
      const paid = sale('owed', 5, { ...ofHers, metadata: { cash_paid_cents: 16_000 } });
      await rep.push(visit('visit', { customer_id }), { ...paid, operation: 'update' });
    },
    1,
  ],
  [
    'will have on the round in three weeks',
    () => putOnRound({ route_date: ago(-24 * 21).slice(0, 10) }).then(() => sells()),
    1,
  ],
  ["has on today's round", () => putOnRound({ route_date: ago(0).slice(0, 10) }).then(() => sells()), 0],
  ['covers', () => give('covers', { rep_user_id: rep.userId, reason: 'Leave' }).then(() => sells()), 0],
  ["has on a weekday's round", () => putOnRound({ weekday: 1 }).then(() => sells()), 0],
  [
    'had on the round of the day on which their phone lost its network',
    async () => {
      // No pull follows here, so the phone may still show the round of two days ago, and the rep
      // is not to blame for keeping to it.
      await putOnRound({ route_date: ago(0).slice(0, 10) });
      await pass(48);
      await sells();
    },
    0,
  ],
  [
    'had until their phone lost its network',
    async () => {
      // The phone pulls while the customer belongs to the rep, and not again after the customer
      // has gone back. What it shows is out of date when the rep sells.
      await give('transfer', { to_owner_id: rep.userId });
      await rep.pull();
      await pass(1);
      await give('transfer', { to_owner_id: cashier.userId });
      await sells();
    },
    0,
  ],
])(
  "who %s a customer in another Sales Rep's book is read about, unless their phone has shown that customer",
  async (...of) => {
    const [, serve, told] = of;
    // The colleague has to be a Sales Rep for this to be about another Sales Rep's book.
    await manager.succeed('PATCH', `/stores/${manager.storeId}/staff/${demoMemberId('akosua')}/role`, {
      role: 'agent',
    });
    await pass(1);
    const hers = { created_by: cashier.userId, primary_owner_id: cashier.userId };
    await cashier.push(operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101', ...hers }));
    await cloud.advanceClock(1000);
    // The rep's phone has pulled before anything is done. A case that needs the phone to have seen
    // more, or less, has its own pulls in `serve`.
    await rep.pull();
    await serve();
    // For 0 this is an empty list, so the test also fails on a message that nobody expected.
    expect(await readBy(manager, 'taken_orders')).toEqual(
      Array(told).fill(expect.stringMatching(/customer Ama of Akosua/)),
    );
  },
);

/**
 * Without a visit the order is just said to be delivered, as when a manager does it.
 */
const handedOver = (fulfillment_visit_id?: string) =>
  change('order', { fulfillment_status: 'delivered', fulfillment_visit_id, metadata: { deliveredAt: ago(0) } });
/**
 * The visit and the delivery go in one push, and the delivery names the colleague's own visit.
 */
const onHerVisit = () =>
  cashier.push(visit('her visit', { customer_id, agent_user_id: cashier.userId }), handedOver('her visit'));

// The columns are whether the rep who was paid says to have delivered, who else says so
// afterwards, and what the manager then reads. One clear claim by the rep means no message; two
// claims are told with both names.
test.each<[string, boolean, (() => Promise<unknown>) | null, RegExp[]]>([
  ['they hand over', true, null, []],
  ['the colleague hands over', false, onHerVisit, [/customer Ama of Akosua/]],
  ['nobody hands over', false, null, [/customer Ama of Akosua/]],
  // Nobody can tell which of two it was.
  ['both say that they hand over', true, onHerVisit, [/delivered by Yaw Darko, and on a visit to Ama by Akosua/]],
  [
    'a manager says to have handed over, too,',
    true,
    () => manager.push(handedOver()),
    [/delivered by Yaw Darko, and by Kwabena/],
  ],
  [
    'a manager says to have handed over, too, by a call,',
    true,
    () => manager.succeed('PATCH', '/orders/order/status', { fulfillment_status: 'delivered' }),
    [/delivered by Yaw Darko, and by Kwabena/],
  ],
])("who is paid for a colleague's packed order that %s is read about unless they have brought it", async (...of) => {
  const [, isTheirs, bring, told] = of;
  await manager.succeed('PATCH', `/stores/${manager.storeId}/staff/${demoMemberId('akosua')}/role`, { role: 'agent' });
  await pass(1);
  // The order is entered, owed for and packed before the rep pulls, so what is left to find out is
  // who handed it over.
  await cashier.push(
    operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101', primary_owner_id: cashier.userId }),
    saleOnAccount('order', 5, { ...LATER, customer_id }),
    ledgerRow('debit', 16_000, { customer_id, transaction_id: 'order' }),
    ofSale('order', -5),
    change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
  );
  await rep.pull();
  await pass(1);
  const paid = ledgerRow('payment', -16_000, { ...ofHers, transaction_id: 'order' });
  const delivery = handedOver('visit');
  // The payment is the same in every case. Just the delivery is left out where the rep does not
  // claim it.
  await rep.push(visit('visit', { customer_id }), paid, ...(isTheirs ? [delivery] : []));
  await pass(1);
  await bring?.();
  // A till that has heard of it sends it back with something else.
  if (isTheirs) await manager.push({ ...delivery, id: 'again' });
  // The other claim comes an hour after the payment. Messages are read after another 96 hours,
  // when there has been time for it to arrive.
  await pass(96);
  await manager.push();
  expect(await readBy(manager, 'taken_orders')).toEqual(told.map((line) => expect.stringMatching(line)));
});

/**
 * Pays the full 16,000 of the order. `more` is spread last, so a case can replace any field, and
 * cheque details also change the kind of ledger row.
 */
const pays = (id: string, more: JsonRecord = {}) =>
  ledgerRow(more.cheque_details ? 'cheque' : 'payment', -16_000, { ...ofHers, id, transaction_id: 'order', ...more });
const byCheque = { cheque_details: { status: 'pending' } };
/**
 * The key tells one prompt from another: `one` and `two` are two payments, and not one that is
 * sent twice.
 */
const askWallet = async (key: string) => {
  const wallet = { phone: '0244000105', channel: 'mtn', amount_cents: 16_000, store_id: rep.storeId };
  const { registration_proof } = await rep.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  const asked = { ...wallet, sale_id: 'order', visit_id: 'visit', registration_proof, idempotency_key: key };
  await rep.succeed('POST', '/payments/direct-receive', asked);
};

// The first number is what the manager reads, the second what the colleague reads, 0 if left out.
test.each<[string, () => Promise<unknown>, number, number?]>([
  ['once', () => rep.push(pays('one'), allocation('one', 'order', 16_000, { customer_id })), 0],
  [
    'once, of which the shop has had a part meanwhile',
    async () => {
      // With 6000 paid at the shop, 10,000 of the order are still owed when the rep takes 16,000.
      // The rep took no more than the order costs, so the colleague reads of it and the manager
      // does not.
      await cashier.push(ledgerRow('payment', -6000, { customer_id, transaction_id: 'order' }));
      await rep.push(pays('one'));
    },
    0,
    1,
  ],
  ['by cheque', () => rep.push(pays('one', byCheque)), 0],
  ['by wallet', () => askWallet('one'), 0],
  [
    'twice, once for an older debt',
    () => rep.push(pays('one'), allocation('one', 'owed', 16_000, { customer_id }), pays('two')),
    1,
  ],
  ['twice, once as change that is kept', () => rep.push(pays('one', { cause: 'change_kept' }), pays('two')), 1],
  ['by two cheques', () => rep.push(pays('one', byCheque), pays('two', byCheque)), 1],
  ['by two wallet prompts', () => askWallet('one').then(() => askWallet('two')), 1],
])(
  "who brings an order of a colleague's customer is paid what it costs, and read about for more: %s",
  async (...of) => {
    const [, pay, told, colleagueTold = 0] = of;
    await manager.succeed('PATCH', `/stores/${manager.storeId}/staff/${demoMemberId('akosua')}/role`, {
      role: 'agent',
    });
    await pass(1);
    // Two debts of the same size let a payment be put to the older one. If `one` goes to `owed`
    // and `two` to `order`, the rep has collected 32,000 for an order of 16,000.
    const debt = (transaction_id: string) => ledgerRow('debit', 16_000, { customer_id, transaction_id });
    await cashier.push(
      operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101', primary_owner_id: cashier.userId }),
      ...[saleOnAccount('owed', 5, { customer_id }), debt('owed')],
      ...[saleOnAccount('order', 5, { ...LATER, customer_id }), debt('order')],
    );
    await rep.pull();
    const packed = { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } };
    await rep.push(ofSale('order', -5), change('order', packed), visit('visit', { customer_id }));
    await pay();
    await cloud.advanceClock(10_000);
    await rep.succeed('GET', `/payments/direct-receive/open?customer_id=${customer_id}`);
    // The delivery is pushed after the payments, so they have to be counted for an order that was
    // not yet delivered when they came in.
    await rep.push(delivered('order', { deliveredAt: ago(0) }));
    await pass(96);
    await manager.push();
    expect(await readBy(manager, 'taken_orders')).toHaveLength(told);
    expect(await readBy(cashier, 'taken_orders')).toHaveLength(colleagueTold);
  },
);

test('whoever says in a colleague’s name to have brought in their new customer before is read about', async () => {
  await manager.succeed('PATCH', `/stores/${manager.storeId}/staff/${demoMemberId('akosua')}/role`, { role: 'agent' });
  // The colleague signs in on the rep's own phone, which is how that phone can send something
  // under the colleague's name.
  await cloud.signIn('akosua', 'adum', rep.deviceId);
  await pass(1);
  await rep.pull();
  await pass(2);
  const ama = { name: 'Ama', phone: '0244000101' };
  await cashier.push(operation('customers', { id: customer_id, ...ama, primary_owner_id: cashier.userId }));
  // The same name and phone number without the customer's id, created an hour before the
  // colleague's entry. It names the rep as the one who brought the customer in.
  const before = {
    ...operation('customers', { ...ama, created_by: rep.userId, created_at: ago(1) }),
    queued_at: ago(1),
  };
  // The operation is queued by the colleague while its row credits the rep. That difference is
  // what the manager has to read about.
  await rep.push({ ...before, queued_by_user_id: cashier.userId });
  // The earlier entry is joined to the existing customer, who now counts as brought in by the rep.
  expect((await cloud.row('customers', customer_id)).created_by).toBe(rep.userId);
  expect(await readBy(manager, 'joined_accounts')).toEqual([expect.stringContaining('counts for Yaw Darko')]);
});

test('what a Sales Rep does hours later on a phone that still takes a customer for theirs is read by whoever has them now', async () => {
  await manager.succeed('PATCH', `/stores/${manager.storeId}/staff/${demoMemberId('akosua')}/role`, { role: 'agent' });
  const ama = { name: 'Ama', phone: '0244000101', address: 'Ring Road 5' };
  await rep.push(operation('customers', { id: customer_id, ...ama, primary_owner_id: rep.userId }));
  const { deviceId, pull } = await cloud.signIn('yaw');
  // From this pull on, the phone shows the customer as the rep's. It does not pull again after the
  // transfer, so the later work is done in good faith.
  await pull();
  await cloud.advanceClock(60_000);
  await give('transfer', { to_owner_id: cashier.userId });
  await pass(3);
  // The same device id makes this the same phone, and not a new one that has shown nothing yet.
  const second = await cloud.signIn('yaw', 'adum', deviceId);
  // The update is based on the current version of the customer.
  const { version: base_version } = await cloud.row('customers', customer_id);
  await second.push(
    operation('customers', { id: customer_id, address: 'House 7', base_version }, 'update'),
    visit('visit', { customer_id }),
    ledgerRow('payment', -3200, ofHers),
  );
  // The customer has a new owner who can act on it, so the messages go to the colleague and not to
  // the manager. One is about serving the customer, the other about the changed address.
  expect(await readBy(manager)).toEqual([]);
  expect(await readBy(cashier)).toEqual([expect.stringMatching(/customer Ama/), expect.stringMatching(/House 7/)]);
});

// `hours` is how long before the transfer the visit began: 0 for just before it, 48 for two days,
// and null for a visit that began after it.
test.each([
  ['had begun before', 0, true],
  ['had begun two days before', 48, false],
  ['has begun since', null, false],
])(
  'a Sales Rep hears that a colleague has their customer now, who pays them on a visit that they %s',
  async (_, hours, isRight) => {
    await manager.succeed('PATCH', `/stores/${manager.storeId}/staff/${demoMemberId('akosua')}/role`, {
      role: 'agent',
    });
    await rep.push(
      operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101', primary_owner_id: rep.userId }),
    );
    await pass(1);
    if (hours !== null) await rep.push(visit('visit', { customer_id }));
    await pass(hours ?? 0);
    await cloud.advanceClock(60_000);
    await give('transfer', { to_owner_id: cashier.userId });
    await pass(2);
    // With this pull the phone has heard of the transfer before the payment is taken. Only a visit
    // that was under way at the transfer still excuses it.
    await rep.pull();
    if (hours === null) await rep.push(visit('visit', { customer_id }));
    await rep.push(ledgerRow('payment', -3200, ofHers));
    expect(await readBy(manager)).toEqual(isRight ? [] : [expect.stringMatching(/customer Ama/)]);
  },
);

// The second function starts what entitles the rep to serve the customer, the optional third ends
// it. A cover is ended in the test itself, as its id is known only once it has begun.
test.each<[string, () => Promise<any>, (() => Promise<unknown>)?]>([
  ["on a colleague's round that was theirs for the day", () => putOnRound({ route_date: ago(0).slice(0, 10) })],
  ['whom they covered until the next morning', () => give('covers', { rep_user_id: rep.userId, reason: 'Leave' })],
  [
    'who was theirs until the next morning',
    () => give('transfer', { to_owner_id: rep.userId }),
    () => give('transfer', { to_owner_id: cashier.userId }),
  ],
])('nobody reads that a Sales Rep served a customer %s, when their phone sends it after that', async (...of) => {
  const [, begin, end] = of;
  await manager.succeed('PATCH', `/stores/${manager.storeId}/staff/${demoMemberId('akosua')}/role`, { role: 'agent' });
  await pass(1);
  const ama = { id: customer_id, name: 'Ama', phone: '0244000101', primary_owner_id: cashier.userId };
  await cashier.push(operation('customers', ama));
  const begun = await begin();
  await rep.pull();
  await pass(1);
  // One moment is kept for the sale, the payment and the queueing of all three rows. They are sent
  // about 20 hours later, still with the time at which the work was done.
  const created_at = ago(0);
  const done = [
    visit('visit', { customer_id }),
    sale('order', 5, { ...AT_DOOR, ...ofHers, created_at }),
    ledgerRow('payment', -3200, { ...ofHers, created_at }),
  ].map((row) => ({ ...row, queued_at: created_at }));
  await pass(20);
  // Among these answers, that of a cover is the one with a `rep_user_id`; the others skip this
  // call.
  if (begun.data?.rep_user_id) await give(`covers/${begun.data.id}/end`, {});
  await end?.();
  // The phone learns that its right is over before it sends the old work. What was allowed when it
  // was queued must not be judged by what the phone shows now.
  await rep.pull();
  await rep.push(...done);
  // Both are asked, so that a message which went to the colleague instead of the manager does not
  // go unnoticed.
  expect([...(await readBy(manager, 'taken_orders')), ...(await readBy(cashier, 'taken_orders'))]).toEqual([]);
});

test('a manager reads of colleagues’ customers also while the owner has an unread message of her own about one', async () => {
  await manager.succeed('PATCH', `/stores/${manager.storeId}/staff/${demoMemberId('akosua')}/role`, { role: 'agent' });
  await cashier.push(operation('customers', { id: 'colleagues', name: 'Esi', primary_owner_id: cashier.userId }));
  await rep.push(operation('customers', { id: customer_id, name: 'Ama', primary_owner_id: rep.userId }));
  const { deviceId, pull } = await cloud.signIn('yaw');
  await pull();
  await pass(1);
  // The owner takes this customer herself, so a change by the old phone is for her to read, while
  // the other customer stays with the colleague.
  await give('transfer', { to_owner_id: (await cloud.signIn('abena')).userId });
  await pass(3);
  const second = await cloud.signIn('yaw', 'adum', deviceId);
  // The owner's customer comes first, so that her message is already there, unread, when the
  // colleague's customer is changed.
  for (const [id, address] of Object.entries({ [customer_id]: 'House 7', colleagues: 'House 8' })) {
    const { version: base_version } = await cloud.row('customers', id);
    await second.push(operation('customers', { id, address, base_version }, 'update'));
  }
  // The manager gets the one about the colleague's customer alone. The owner's unread message must
  // neither hold it back nor be shown to the manager.
  expect(await readBy(manager, 'other_phone')).toEqual([expect.stringMatching(/Esi.*House 8/)]);
});
