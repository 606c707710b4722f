// What somebody says with a client of their own, beside what an honest till says.

import { beforeEach, expect, test } from 'vitest';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import { voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import {
  codBookingDebitIdForSale,
  missingDebtIdForSale,
  returnCreditTakenBackId,
} from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  DEMO_OUTLETS,
  DEMO_PEOPLE,
  demoCustomerId,
  demoId,
  demoProductId,
  type TestTill,
  useTestCloud,
} from '#tests/cloud.ts';
import { ledgerRow, movement, operation, RICE, returnOf, sale, saleOnAccount } from '../../testing/operations.ts';

const cloud = useTestCloud({ holdsRequests: false });
const AT = '2026-01-05T09:00:00.000Z';
const change = (type: string, payload: object) => operation(type, { ...payload }, 'update');
const metadataOf = async (id: string) => (await cloud.row('transactions', id)).metadata;

let cashier: TestTill;
let manager: TestTill;

beforeEach(async () => {
  [cashier, manager] = [await cloud.signIn('akosua'), await cloud.signIn('kwabena')];
});

test.each([{}, { fulfillmentStatus: 'delivered' }])(
  'only a void or a return corrects how, by whom and for how much a finished sale was paid: %o',
  async (metadata) => {
    const made = sale('finished', 5, {
      cashier_id: DEMO_PEOPLE.akosua.id,
      metadata: { ...metadata, amountReceivedCents: 16_000 },
    });
    const forged = {
      payment_method: 'mobile_money',
      cashier_id: DEMO_PEOPLE.yaw.id,
      visit_id: 'v',
      created_at: '2020-01-01T00:00:00Z',
      metadata: { isPartial: true, amountReceivedCents: 1, card_paid_cents: 16_000 },
    };
    await cashier.push(made);
    const [before] = await cloud.rows('transactions', { id: 'finished' });
    await cashier.push(
      sale('finished', 1, forged),
      change('sales', {
        id: 'finished',
        cashier_id: DEMO_PEOPLE.yaw.id,
        source: forged.metadata,
        metadata: forged.metadata,
      }),
    );
    const { version, updated_at, ...after } = await cloud.row('transactions', 'finished');
    expect(before).toMatchObject(after);
    expect(await cloud.row('sales', 'finished')).toMatchObject({
      payment_method: 'cash',
      total_cents: 16_000,
      cashier_id: DEMO_PEOPLE.akosua.id,
    });
    expect((await cloud.row('sales', 'finished')).source).not.toHaveProperty('card_paid_cents');
  },
);

test.each<[string, JsonRecord, kept: JsonRecord]>([
  ['no number', { amountReceivedCents: '1x', isPartial: '1x', creditApplied: '99999x' }, {}],
  ['the text of one', { amountReceivedCents: '16000', changeDueCents: '0' }, { amountReceivedCents: 16_000 }],
  ['less than nothing', { amountReceivedCents: -1, creditApplied: -500 }, {}],
  ['more than there is', { creditApplied: 1e300 }, {}],
  ['a return', { type: 'return', originalTransactionId: 'other' }, {}],
  ['what only the cloud knows', { paidTwice: { [AT]: { cents: 500, apart: true } }, bookingChangedAt: AT }, {}],
  ['refunds of its own', { decidedRefund: { at: AT, way: 'cash', cents: 900 }, refundedBy: { cash: 900 } }, {}],
  ['a void before there is one', { void: { at: AT, refundedBy: { cash: 900 } } }, {}],
  [
    'anything else',
    { mine: true, source: { bookingChanges: [{ at: AT, cents: 1 }], type: 'pos' } },
    { source: { type: 'pos' } },
  ],
])('a cash sale that says %s counts in full, without it', async (_, metadata, kept) => {
  const [result] = await cashier.push(sale('sold', 5, { metadata, created_at: 'zzz', total_amount_cents: 1 }));
  expect(result).toMatchObject({ success: true });
  const { metadata: stored, ...row } = await cloud.row('transactions', 'sold');
  const { changeDueCents: _change, fulfillmentStatus: _a, fulfillment_status: _b, ...details } = stored;
  expect(details).toEqual({ ...kept, cashier_id: cashier.userId });
  expect(row).toMatchObject({
    total_cents: 16_000,
    total_amount_cents: 16_000,
    payment_method: 'cash',
    payment_status: 'completed',
  });
  expect(Date.now() - Date.parse(row.created_at)).toBeLessThan(60_000);
});

test('later rows of a sale say what becomes of it, and nothing of who paid or was paid', async () => {
  await cashier.push(saleOnAccount('order', 5, { metadata: { fulfillmentMode: 'deliver_later' } }));
  const forged = {
    paidTwice: { [AT]: { cents: 500, apart: true } },
    bookingChanges: [{ at: AT, cents: 1_000_000 }],
    bookingChangedAt: AT,
    type: 'return',
    creditApplied: 500,
    void: { at: AT, refundedBy: { cash: 900 } },
    decidedRefund: { at: AT, way: 'cash', cents: 900 },
    assignedTo: 'rep',
  };
  const [before, sold] = [await metadataOf('order'), await cloud.row('sales', 'order')];
  await cashier.push(
    change('sales', { id: 'order', metadata: forged, source: forged }),
    change('orders', { id: 'order', metadata: forged, source: forged }),
    sale('order', 5, { metadata: forged }),
  );
  const { assignedTo, ...after } = await metadataOf('order');
  expect([assignedTo, after]).toEqual(['rep', before]);
  expect((await cloud.row('sales', 'order')).source).toEqual({ ...sold.source, assignedTo: 'rep' });
  expect((await manager.push(sale('order', 5, { payment_status: 'cancelled' })))[0]).toMatchObject({ success: true });
});

test('only who may void says what a void gave back, and no more than the sale brought', async () => {
  const voided = (at: string, cash: number) =>
    sale('sold', 5, {
      payment_status: 'cancelled',
      outcome: 'voided',
      metadata: { void: { at, refundedBy: { cash } } },
    });
  await cashier.push(sale('sold', 5));
  expect((await cashier.push(voided(AT, 16_000)))[0]).toMatchObject({ success: false });
  await manager.push(voided(AT, 99_000));
  await cashier.push(voided('2026-01-05T09:30:00.000Z', 99_000));
  expect(await metadataOf('sold')).toMatchObject({ void: { at: AT, refundedBy: { cash: 16_000 } } });
  expect(await metadataOf('sold')).not.toHaveProperty('paidTwice');

  const again = '2026-01-05T10:00:00.000Z';
  await manager.push(voided(again, 99_000));
  expect(await metadataOf('sold')).toMatchObject({
    void: { at: AT, paidAgain: { [again]: 16_000 } },
    paidTwice: { [again]: { cents: 16_000 } },
  });
});

const isTaken = async (till: TestTill, row: Parameters<TestTill['push']>[0]) => (await till.push(row))[0].success;
const stock = async (product_id = RICE) =>
  (await cloud.rows('inventory', { store_id: cashier.storeId, product_id }))[0].quantity;

test('a wallet payment that went onto the account pays no sale besides', async () => {
  await cloud.configure({ wallet_outcomes: true });
  const wallet = { phone: '0244000001', channel: 'mtn', amount_cents: 16_000, customer_id: demoCustomerId('akua') };
  const { registration_proof } = await cashier.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  const { payment_ref } = await cashier.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof });
  await cashier.push(sale('named', 5, { payment_method: 'mobile_money', payment_ref }));
  expect(await cloud.row('sales', 'named')).toMatchObject({ payment_method: 'cash', buyer_payment_status: 'paid' });
});

test('an order that was charged to no account is paid at the door, whoever its customer is', async () => {
  const terms = { payment_method: 'cod', metadata: { fulfillmentMode: 'deliver_later' } };
  const debt = { id: codBookingDebitIdForSale('charged'), transaction_id: 'charged' };
  await cashier.push(saleOnAccount('free', 5, terms), saleOnAccount('charged', 5, terms));
  await cashier.push(ledgerRow('debit', 16_000, debt));
  const paid = { payment_status: 'completed', payment_method: 'cod' };
  await cashier.push(sale('free', 5, paid), sale('charged', 5, paid));
  expect(await cloud.row('sales', 'free')).toMatchObject({ payment_method: 'cash', buyer_payment_status: 'paid' });
  expect(await cloud.row('sales', 'charged')).toMatchObject({ payment_method: 'cod', buyer_payment_status: 'unpaid' });
});

test("a marketplace order's money is not the outlet's to pay out", async () => {
  const owner = await cloud.signIn('abena', 'tafo');
  const id = demoId('transactions', 'marketplace');
  const { preview } = await owner.succeed('POST', '/payments/escrow/payout-batches/preview', {
    items: [{ type: 'goods', id }],
  });
  expect(preview).toMatchObject({ amount_cents: 0, items: [{ eligible: false }] });
});

test('goods that were taken home are neither packed short nor refunded as such', async () => {
  const rep = await cloud.signIn('yaw');
  await cashier.push(sale('sold', 5));
  const lines = [{ itemId: 'sold-line', fulfilledSelectedQuantity: 0 }];
  expect(await rep.call('POST', '/orders/sold/short-pick', { lines })).toMatchObject({ status: 409 });
  await rep.push(change('sales', { id: 'sold', metadata: { shortPick: { lines, decidedAt: AT } } }));
  const refund = returnOf('sold', 5);
  const asShort = { ...refund.payload.transaction, id: shortRefundIdForSale('sold') };
  expect(await isTaken(rep, { ...refund, payload: { ...refund.payload, transaction: asShort } })).toBe(false);
  expect(await cloud.row('sales', 'sold')).toMatchObject({
    lifecycle_status: 'completed',
    short_supply_goods_cents: 0,
  });
});

test('a sold line stands for its own goods, whatever line it names', async () => {
  const cheap = demoProductId('NP-102');
  await manager.push(sale('rice', 5));
  const toffees = sale('toffees', 5, { total_cents: 500 });
  const [line] = toffees.payload.items;
  const named = { ...line, product_id: cheap, unit_price_cents: 100, metadata: { originalItemId: 'rice-line' } };
  await cashier.push({ ...toffees, payload: { ...toffees.payload, items: [named] } });
  const taken = { reference_type: 'sale', reference_id: 'toffees' };
  expect(await isTaken(cashier, movement(-5, taken))).toBe(false);
  expect(await isTaken(cashier, movement(-5, { ...taken, product_id: cheap }))).toBe(true);
});

test('an id that somebody has used before is free for the fact that it belongs to', async () => {
  const before = await stock();
  const taken = { adjustment_id: voidRestockId('sold', RICE), reference_type: 'sale', reference_id: 'sold' };
  await cashier.push(sale('sold', 5), movement(-5, taken));
  const voided = sale('sold', 5, {
    payment_status: 'cancelled',
    metadata: { void: { at: AT, refundedBy: { cash: 16_000 } } },
  });
  const restock = movement(5, { ...taken, reference_type: 'void', adjustment_type: 'correction' });
  await manager.push(voided, restock, { ...restock, id: 'again' });
  expect(await stock()).toBe(before);

  const paid = ledgerRow('payment', -500, { id: missingDebtIdForSale('owed') });
  const balance = async () => (await cloud.row('customers', demoCustomerId('akua'))).credit_balance_cents;
  const owing = await balance();
  await cashier.push(paid, saleOnAccount('owed', 5));
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect((await balance()) - owing).toBe(16_000 - 500);
});

test("nobody takes a customer's payment back as the credit of a return", async () => {
  const payment = ledgerRow('payment', -500, { id: 'paid' });
  const back = ledgerRow('debit', 500, { id: returnCreditTakenBackId('paid'), transaction_id: 'paid' });
  await cashier.push(payment);
  expect(await isTaken(cashier, back)).toBe(false);
});

test("an order stays with the visit that it was booked on, and a quantity is some shop's", async () => {
  const rep = await cloud.signIn('yaw');
  await cashier.push(saleOnAccount('order', 5, { metadata: { fulfillmentMode: 'deliver_later' } }));
  await rep.push(
    operation('agent_visits', {
      id: 'mine',
      agent_user_id: rep.userId,
      customer_id: demoCustomerId('akua'),
      started_at: AT,
    }),
  );
  await rep.push(saleOnAccount('order', 5, { visit_id: 'mine', metadata: { visit_id: 'mine' } }));
  expect([(await cloud.row('sales', 'order')).visit_id, (await cloud.row('transactions', 'order')).visit_id]).toEqual([
    null,
    null,
  ]);
  expect(await isTaken(manager, movement(1e300, { adjustment_type: 'manual' }))).toBe(false);
});

test('a sale is booked on who made it and whom it was made for, from their own shelf', async () => {
  const rep = await cloud.signIn('yaw');
  await rep.push(sale('blamed', 2, { cashier_id: DEMO_PEOPLE.kwabena.id }));
  expect((await cloud.row('sales', 'blamed')).cashier_id).toBe(rep.userId);
  const [blamed, ofNobody] = [{ recorded_by: DEMO_PEOPLE.kwabena.id }, {}].map((by) => ledgerRow('payment', -500, by));
  await rep.push(sale('of nobody', 1), blamed!, ofNobody!);
  const collectors = [blamed, ofNobody].map(async (row) => cloud.row('credit_transactions', String(row?.payload.id)));
  expect((await Promise.all(collectors)).map((row) => row.recorded_by)).toEqual([rep.userId, rep.userId]);
  expect((await cloud.row('sales', 'of nobody')).cashier_id).toBe(rep.userId);
  await cloud.signIn('akosua', 'adum', rep.deviceId);
  await rep.push(sale('from a shared till', 2, { cashier_id: cashier.userId, customer_id: demoCustomerId('akua') }));
  await rep.push(sale('from a shared till', 2, { customer_id: demoCustomerId('efua') }));
  expect(await cloud.row('sales', 'from a shared till')).toMatchObject({
    cashier_id: cashier.userId,
    customer_id: demoCustomerId('akua'),
  });
  // Only an order is given to somebody else.
  const [home, order] = [{}, { metadata: { fulfillmentMode: 'deliver_later' } }];
  await cashier.push(saleOnAccount('home', 1, home), saleOnAccount('order', 1, order));
  const mine = { cashier_id: rep.userId };
  await rep.push(saleOnAccount('home', 1, { ...home, ...mine }), operation('sales', { id: 'home', ...mine }, 'update'));
  await rep.push(
    saleOnAccount('order', 1, { ...order, ...mine }),
    operation('sales', { id: 'order', ...mine }, 'update'),
  );
  const sellers = [cloud.row('sales', 'home'), cloud.row('sales', 'order')];
  expect((await Promise.all(sellers)).map((row) => row.cashier_id)).toEqual([cashier.userId, rep.userId]);
  await rep.push(sale('another', 1, { cashier_id: cashier.userId }));
  await rep.push(sale('rung up by her', 3, { metadata: { cashier_id: cashier.userId } }));
  const { messages } = await cashier.succeed('GET', `/messages/inbox?storeId=${cashier.storeId}`);
  expect(messages).toMatchObject([{ type: 'named_sales', subject: 'Sales in your name, sent by Yaw Darko' }]);
  expect(messages[0].body.match(/₵.*/g)).toEqual(['₵64.00', '₵32.00', '₵96.00']);

  const [van] = await cloud.rows('inventory_locations', {
    store_id: cashier.storeId,
    location_type: 'agent_bag',
    assigned_user_id: rep.userId,
  });
  const before = await stock();
  await cashier.push(movement(-2, { reference_type: 'sale', reference_id: 'from a shared till', location_id: van.id }));
  expect(await stock()).toBe(before - 2);
  await rep.push(sale('own', 2), movement(-2, { reference_type: 'sale', reference_id: 'own', location_id: van.id }));
  expect(await stock()).toBe(before - 2);
});

test('an order that is to be paid at the door is handed over unpaid only where a manager lets it', async () => {
  const rep = await cloud.signIn('yaw');
  const terms = { payment_method: 'cod', metadata: { fulfillmentMode: 'deliver_later' } };
  const delivered = (id: string, metadata = {}) => change('sales', { id, fulfillment_status: 'delivered', metadata });
  const cod_delivery_override = {
    reason: 'Pays tomorrow',
    decided_by: DEMO_PEOPLE.kwabena.id,
    decided_role: 'manager',
  };
  for (const id of ['unpaid', 'paid']) await cashier.push(saleOnAccount(id, 5, terms));
  expect(await isTaken(rep, delivered('unpaid'))).toBe(false);
  expect(await isTaken(rep, delivered('unpaid', { cod_delivery_override }))).toBe(false);
  // The payment comes behind its delivery.
  const [waits] = await rep.push(delivered('paid'), sale('paid', 5, { payment_status: 'completed' }));
  expect([waits.retriable, await isTaken(rep, delivered('paid'))]).toEqual([true, true]);
  await cloud.signIn('kwabena', 'adum', rep.deviceId);
  expect(await isTaken(rep, delivered('unpaid', { cod_delivery_override }))).toBe(true);
});

test('what a checkout says becomes the sale, and nothing of who paid or was paid', async () => {
  const forged = { paidTwice: { [AT]: { cents: 500, apart: true } }, void: { at: AT }, bookingChangedAt: AT };
  const cartItems = [
    { product_id: RICE, product_name: 'Rice', quantity: 1, unit_price_cents: 3200, subtotal_cents: 3200 },
  ];
  const metadata = { store_id: cashier.storeId, total_cents: 3200, cashier_name: 'Akosua', cartItems, ...forged };
  const card = { method: 'card', amount_cents: 3200, email: 'a@b.gh', metadata };
  const { payment } = await cashier.succeed('POST', '/payments/initiate', card);
  await cloud.call('POST', `/payments/checkout/${payment.reference}/pay`);
  const { sale_id } = await cashier.succeed('GET', `/payments/verify/${payment.reference}`);
  const made = await metadataOf(sale_id);
  expect(made).toMatchObject({ cashier_name: 'Akosua', amountReceivedCents: 3200 });
  for (const key of Object.keys(forged)) expect(made).not.toHaveProperty(key);
});

test('goods on the account of nobody count as cash after a while, until the customer comes', async () => {
  /** Sessions end within a day. */
  const wait = async (hours: number) => {
    await cloud.advanceClock(hours * HOUR_MS);
    [cashier, manager] = [await cloud.signIn('akosua'), await cloud.signIn('kwabena')];
    await cashier.push();
  };
  const issues = async () =>
    (await manager.succeed('GET', `/stores/${cashier.storeId}/commerce/reconciliation-issues`)).issues;
  const late = { customer_id: 'late' };
  await cashier.push(
    saleOnAccount('owed', 5, { ...late, cashier_id: cashier.userId }),
    ledgerRow('debit', 16_000, { ...late, id: 'debt', transaction_id: 'owed' }),
  );
  await wait(71);
  expect([(await cloud.row('sales', 'owed')).payment_method, await issues()]).toEqual(['on_account', []]);
  await wait(2);
  expect(await cloud.row('sales', 'owed')).toMatchObject({ payment_method: 'cash', buyer_payment_status: 'paid' });
  expect(await issues()).toMatchObject([
    { sale_id: 'owed', amount_cents: 16_000, summary: expect.stringContaining(DEMO_PEOPLE.akosua.name) },
  ]);
  await cashier.push(operation('customers', { id: 'late', name: 'Late', phone: '0209998811' }));
  expect(await cloud.row('sales', 'owed')).toMatchObject({
    payment_method: 'on_account',
    buyer_payment_status: 'pending',
  });
  expect([(await cloud.row('customers', 'late')).credit_balance_cents, await issues()]).toEqual([16_000, []]);
});

test('what is taken on a visit is with the shop until that visit is here', async () => {
  const rep = await cloud.signIn('yaw');
  const visit = { agent_user_id: rep.userId, customer_id: demoCustomerId('akua'), started_at: AT };
  const named = { visit_id: 'late', metadata: { visit_id: 'late', source: { visit_id: 'late' } } };
  await rep.push(sale('sold', 1, named), ledgerRow('payment', -500, { id: 'paid', visit_id: 'late' }));
  const visits = async () => [
    (await cloud.row('transactions', 'sold')).visit_id,
    (await cloud.row('sales', 'sold')).visit_id,
    (await cloud.row('credit_transactions', 'paid')).visit_id,
  ];
  expect(await visits()).toEqual([null, null, null]);
  // Without the column, tills look for it there.
  expect(JSON.stringify([await metadataOf('sold'), (await cloud.row('sales', 'sold')).source])).not.toContain(
    'visit_id',
  );
  await rep.push(operation('agent_visits', { ...visit, id: 'late' }));
  expect(await visits()).toEqual(['late', 'late', 'late']);
});

test('who dates cash back to a day that is counted is read of, and a till that was offline for days is not', async () => {
  const days = (count: number) => toIso(cloud.cloud.now() - count * DAY_MS);
  const sold = (id: string, at: string) => ({
    ...sale(id, 1, { created_at: at }),
    queued_at: at,
    client_timestamp: at,
  });
  const told = async () => (await manager.succeed('GET', `/messages/inbox?storeId=${manager.storeId}`)).messages;
  await cashier.snapshot();
  await cloud.advanceClock(10 * DAY_MS);
  [cashier, manager] = [await cloud.signIn('akosua', 'adum', cashier.deviceId), await cloud.signIn('kwabena')];
  await cashier.push(sold('offline', days(9)), sold('later', days(3)));
  await cashier.push(sold('last', days(2)));
  expect(await told()).toEqual([]);
  await cashier.push(sold('back', days(5)));
  expect(await told()).toMatchObject([{ type: 'earlier_day' }]);
  expect((await cloud.row('sales', 'back')).total_cents).toBe(3200);
});

test('a client that names no device dates nothing back unread', async () => {
  const { phone, passcode } = DEMO_PEOPLE.akosua;
  const { token } = await cloud.succeed('POST', '/auth/login-passcode', { phone, passcode, storeId: cashier.storeId });
  const headers = { Authorization: `Bearer ${token}`, 'X-Store-Id': cashier.storeId };
  await cloud.succeed('POST', '/sync/push', { operations: [sale('back', 1, { created_at: AT })] }, headers);
  const { messages } = await manager.succeed('GET', `/messages/inbox?storeId=${manager.storeId}`);
  expect(messages).toMatchObject([{ type: 'earlier_day' }]);
});

test('neither a row that had to wait before nor a change of stock is dated back unread', async () => {
  const days = (count: number) => toIso(cloud.cloud.now() - count * DAY_MS);
  const told = async () =>
    (await (await cloud.signIn('abena')).succeed('GET', '/messages/inbox')).messages.flatMap(({ body }: JsonRecord) =>
      String(body).match(/(sale|change of) .*/g),
    );
  const { outbox_author_token } = await cashier.snapshot();
  const { payload, ...sold } = sale('waited', 1, { created_at: days(0) });
  const elsewhere = { ...payload, transaction: { ...payload.transaction, store_id: DEMO_OUTLETS.tafo.id } };
  expect(await cashier.push({ ...sold, outbox_author_token, payload: elsewhere })).toMatchObject([{ retriable: true }]);
  const taken = (at: string, more = {}) => movement(-1, { adjustment_type: 'correction', timestamp: at, ...more });
  await manager.snapshot();
  await cloud.advanceClock(5 * DAY_MS);
  [cashier, manager] = [
    await cloud.signIn('akosua', 'adum', cashier.deviceId),
    await cloud.signIn('kwabena', 'adum', manager.deviceId),
  ];
  // Its till was offline until now.
  await manager.push(taken(days(4)));
  expect(await told()).toEqual([]);
  for (const till of [cashier, manager]) await till.pull();
  await cashier.push({ ...sold, payload });
  const byHand = (at: string) => taken(at, { adjustment_id: 'by hand' });
  await manager.push(byHand(days(0)), taken(days(4)));
  await manager.push(byHand(days(4)));
  expect(await told()).toEqual([
    expect.stringMatching(/^change of the stock of /),
    expect.stringMatching(/^sale #WAITED/),
  ]);
  expect((await cloud.row('inventory_adjustments', 'by hand')).created_at > days(1)).toBe(true);
});

const SPECS = { colour: 'red', sizes: ['S', 'M'], organic: false };
const MORE_SPECS = { ...SPECS, inner: { mine: true }, pieces: 6, weight: 1e300, story: 'x'.repeat(5000) };

test('structured columns keep what their list has, in an upload and in a call', async () => {
  const visit = operation('agent_visits', { customer_id: demoCustomerId('serwaa'), started_at: AT, status: 'active' });
  const count = { lines: [{ product_id: RICE, qty: '3', stolen: 9 }], outcome: 'other', latitude: 'here', mine: {} };
  const activity = { visit_id: visit.payload.id, activity_type: 'stock_count', payload: count };
  const done = operation('agent_visit_activities', activity);
  const rep = await cloud.signIn('yaw');
  expect(await rep.push(visit, done)).toMatchObject([{ success: true }, { success: true }]);
  expect((await cloud.row('agent_visit_activities', done.payload.id)).payload).toEqual({
    lines: [{ product_id: RICE, qty: 3 }],
    outcome: 'other',
  });

  const hours = { monday: '08:00-17:00', sunday: { from: 1 }, mine: 'x' };
  const { store_id, settings } = { store_id: manager.storeId, settings: { business_hours: JSON.stringify(hours) } };
  await manager.push(operation('store_settings', { store_id, ...settings }, 'update'));
  expect((await cloud.rows('store_settings', { store_id }))[0].business_hours).toEqual({ monday: '08:00-17:00' });

  const made = operation('products', {
    name: 'Soap',
    price_cents: 500,
    spec_values: MORE_SPECS,
    metadata: { inner: {} },
  });
  await manager.push(made);
  const { merchant_id, catalog_id } = await cloud.row('stores', store_id);
  const products = `/merchants/${merchant_id}/catalogs/${catalog_id}/products`;
  const called = await manager.succeed('POST', products, { name: 'Soda', price_cents: 500, spec_values: MORE_SPECS });
  for (const id of [made.payload.id, called.id])
    expect((await cloud.row('products', id)).spec_values).toEqual({ ...SPECS, pieces: 6 });
});
