// What no till says: of a row that holds it, the rest counts.

import { beforeEach, expect, test } from 'vitest';
import { DAY_MS } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { DEMO_PEOPLE, demoCustomerId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { LATER, ledgerRow, operation, RICE, sale, saleOnAccount } from '../../testing/operations.ts';
import { readOperations } from './operation.ts';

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
    // The forgery takes both roads to a sale. First comes the whole sale again under the same id,
    // for 1 unit and so 3,200 cents instead of 16,000; then an update of `sales`, with the details
    // under `source` as well as `metadata`, because its handler reads the two separately.
    await cashier.push(
      sale('finished', 1, forged),
      change('sales', {
        id: 'finished',
        cashier_id: DEMO_PEOPLE.yaw.id,
        source: forged.metadata,
        metadata: forged.metadata,
      }),
    );
    // A sale that is sent again with another total makes the handler save the row with a touch, so
    // these two may move while everything else must stand.
    const { version, updated_at, ...after } = await cloud.row('transactions', 'finished');
    // With the later row as the pattern, every field that it has now must have been there before
    // with the same value, so a detail that the forgery added fails as surely as one that it
    // changed.
    expect(before).toMatchObject(after);
    expect(await cloud.row('sales', 'finished')).toMatchObject({
      payment_method: 'cash',
      total_cents: 16_000,
      cashier_id: DEMO_PEOPLE.akosua.id,
    });
    expect((await cloud.row('sales', 'finished')).source).not.toHaveProperty('card_paid_cents');
  },
);

// Each case gives the details that are sent and those that must be left. Text counts only if all
// of it is a number: '16000' becomes 16,000, while '99999x' is not cut down to 99,999. Nested
// records are sorted too: `source` loses its `bookingChanges` and keeps its `type`.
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
  // Besides the odd details, the row has a date that cannot be read and two totals that disagree.
  // The handler copies `total_cents` over `total_amount_cents`, so the 1 never reaches the stored
  // sale.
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
  // An unreadable date becomes about the present. Had 'zzz' been stored, the difference would be
  // NaN, which is not less than a minute.
  expect(Date.now() - Date.parse(row.created_at)).toBeLessThan(60_000);
});

test('later rows of a sale say what becomes of it, and nothing of who paid or was paid', async () => {
  await cashier.push(saleOnAccount('order', 5, LATER));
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
  // Three ways in: two updates and the whole sale again. The last cannot carry the assignment,
  // since `ownPartOf` leaves out whose the order is, so 'rep' has to come from an update. The
  // answers are not compared: `orders` refuses a change that brings no news.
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

test('what a checkout says becomes the sale, and nothing of who paid or was paid', async () => {
  const forged = { paidTwice: { [AT]: { cents: 500, apart: true } }, void: { at: AT }, bookingChangedAt: AT };
  const cartItems = [
    { product_id: RICE, product_name: 'Rice', quantity: 1, unit_price_cents: 3200, subtotal_cents: 3200 },
  ];
  // The forged keys lie beside the honest ones in the details of the payment, from which the sale
  // is made. `amountReceivedCents` is not among them, so the 3,200 expected below has to come from
  // the payment itself.
  const metadata = { store_id: cashier.storeId, total_cents: 3200, cashier_name: 'Akosua', cartItems, ...forged };
  const card = { method: 'card', amount_cents: 3200, email: 'a@b.gh', metadata };
  const { payment } = await cashier.succeed('POST', '/payments/initiate', card);
  await cloud.call('POST', `/payments/checkout/${payment.reference}/pay`);
  const { sale_id } = await cashier.succeed('GET', `/payments/verify/${payment.reference}`);
  const made = await metadataOf(sale_id);
  expect(made).toMatchObject({ cashier_name: 'Akosua', amountReceivedCents: 3200 });
  for (const key of Object.keys(forged)) expect(made).not.toHaveProperty(key);
});

const SPECS = { colour: 'red', sizes: ['S', 'M'], organic: false };
/**
 * What goes beyond `SPECS` is there to be sorted: `pieces` is a plain number and stays, while a
 * nested record, a number as large as 1e300 and a text of 5,000 characters are left out.
 */
const MORE_SPECS = { ...SPECS, inner: { mine: true }, pieces: 6, weight: 1e300, story: 'x'.repeat(5000) };

test('structured columns keep what their list has, in an upload and in a call', async () => {
  const visit = operation('agent_visits', { customer_id: demoCustomerId('serwaa'), started_at: AT, status: 'active' });
  // The text '3' is to become the number 3. `stolen` and `mine` are no part of the column and
  // 'here' is no latitude, so these are dropped without the activity being refused.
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
  // The hours are sent as JSON text and stored as a record. Sunday falls out because its value is
  // a record and not a text, `mine` because it is no day.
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

// Capitals make no difference, but a status that is not accepted from a till falls back to
// pending, as does none at all: 'to_give_back' ends there just as 'soon' does.
test.each([
  ['soon', 'pending'],
  ['to_give_back', 'pending'],
  ['Deposited', 'deposited'],
  [undefined, 'pending'],
])('a cheque that is said to be "%s" is kept as %s', async (status, kept) => {
  const cheque_details = { status, cheque_number: '004513' };
  const cheque = ledgerRow('cheque', -16_000, { cheque_details });
  expect(await manager.push(cheque)).toMatchObject([{ success: true }]);
  expect((await cloud.row('credit_transactions', cheque.payload.id)).cheque_details.status).toBe(kept);
});

test('a sale at a till is none of the marketplace, whose goods tills hand out without moving them', async () => {
  const source = { type: 'pos', fulfillmentMode: 'take_now' };
  const [online, here] = [
    { platform: 'marketplace', channel: 'online_b2c' },
    { platform: 'pos', channel: 'field' },
  ];
  await cashier.push(sale('online', 1, { metadata: { source: { ...source, ...online } } }));
  await cashier.push(sale('here', 1, { metadata: { source: { ...source, ...here } } }));
  expect((await metadataOf('online')).source).toEqual(source);
  expect((await metadataOf('here')).source).toEqual({ ...source, ...here });
});

test('a clock that is wrong by more years than a date has counts as right, and one of 1970 as it is', () => {
  // A JavaScript date reaches 8.64e15 ms either side of 1970, so an offset of 9e15 leads out of
  // that range whichever way it is applied today. 57 years of 365 days are about 1.8e12 ms, far
  // inside it, so that offset is kept.
  const [endless, of1970] = readOperations([
    { id: 'endless', clock_ahead_ms: -9e15, clock_set_ms: 1.7e308, queued_at: '+275760-01-01T00:00:00.000Z' },
    { id: 'of1970', clock_ahead_ms: -57 * 365 * DAY_MS },
  ]);
  expect(endless).toMatchObject({ clockAheadMs: 0, queuedAt: null });
  expect(of1970).toMatchObject({ clockAheadMs: -57 * 365 * DAY_MS });
});
