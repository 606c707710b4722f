// Ways to take money, goods or pay that nobody would miss afterwards, each beside what an honest till sends.

import { beforeEach, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import { missingLineId, packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import {
  codBookingDebitIdForSale,
  returnCreditTakenBackId,
  voidReversalIdForSale,
} from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import { DEMO_BUSINESS, DEMO_PEOPLE, demoCustomerId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { isolationId } from '../../stock/locations.ts';
import {
  allocation,
  ledgerRow,
  movement,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
} from '../../testing/operations.ts';

/**
 * The test cloud brings its own clock, and the helpers below read that clock, not the system's. A
 * test that needs time to pass calls advanceClock. Values computed earlier keep the moment they
 * were made, so a string from ago() taken before a jump lies further back after it.
 */
const cloud = useTestCloud({ holdsRequests: false });
/**
 * Spreads here are shallow. A test that passes its own metadata replaces this whole object and
 * with it the fulfillmentMode, which makes the sale one that is taken home. To keep an order an
 * order, spread LATER.metadata into the new metadata as well.
 */
const LATER = { metadata: { fulfillmentMode: 'deliver_later' } };
/**
 * An unpaid order: the amount is still to be collected and no customer is named. Tests that need
 * an account behind the order add AKUA. Without her, the order has nobody who could owe its price,
 * and several tests below turn on that difference.
 */
const AT_DOOR = { ...LATER, payment_method: 'cod', payment_status: 'pending' };
const AKUA = { customer_id: demoCustomerId('akua') };

/**
 * The three tills are shared by all tests and helpers, and signing in again replaces them. Helpers
 * such as visited read rep.userId when they are called, so they must not run while the module
 * loads, before beforeEach has filled these variables.
 */
let cashier: TestTill;
let manager: TestTill;
let rep: TestTill;

/**
 * Signs the same three people in on the devices they had before, so that a later session still
 * belongs to a known till. At the very first call the variables are undefined, and the optional
 * chaining passes no device id. The new tills are assigned together, once the last sign-in is
 * through.
 */
const signInAgain = async () => {
  [cashier, manager, rep] = [
    await cloud.signIn('akosua', 'adum', cashier?.deviceId),
    await cloud.signIn('kwabena', 'adum', manager?.deviceId),
    await cloud.signIn('yaw', 'adum', rep?.deviceId),
  ];
};
// Runs before each test, and takes the clock first and the sign-ins second, so that the sessions
// begin at the new time.
beforeEach(async () => {
  // Yesterday's work and today's lie on the same sides of midnight whenever the tests run.
  const now = cloud.cloud.now();
  // Moves the clock to noon UTC after the next midnight. At 09:00 that is 15 hours to midnight and
  // 12 more, 27 in all; exactly at midnight it is 12. From noon, ago(11) is still today and
  // ago(13) is yesterday, which the tests about days rely on.
  await cloud.advanceClock(Math.ceil(now / DAY_MS) * DAY_MS + 12 * HOUR_MS - now);
  await signInAgain();
});

/**
 * Hours may be fractions or negative: ago(0.1) is six minutes back, ago(-1) an hour ahead. The
 * first ten characters of the result are the day by UTC.
 */
const ago = (hours: number) => toIso(cloud.cloud.now() - hours * HOUR_MS);
/** By the rep to Akua, in hours ago. */
const visited = (from: number, until: number) =>
  operation('agent_visits', {
    agent_user_id: rep.userId,
    started_at: ago(from),
    ended_at: ago(until),
    status: 'ended',
    ...AKUA,
  });
/**
 * An update that carries just the given fields beside the id, unlike sale(), which the tests also
 * push a second time to send a whole sale again. Both ways must lead to the same rules, so many
 * tests try the two side by side.
 */
const change = (id: string, payload: JsonRecord) => operation('sales', { id, ...payload }, 'update');
const delivered = (id: string, metadata = {}) => change(id, { fulfillment_status: 'delivered', metadata });
/**
 * Goods of a sale: a negative quantity leaves, a positive one comes back. The extra fields are
 * spread last and so win, which lets a test turn the reference into a void or name another
 * location.
 */
const ofSale = (id: string, quantity: number, more = {}) =>
  movement(quantity, { reference_type: 'sale', reference_id: id, ...more });
/**
 * Sends all rows in one push and returns their success flags in the order of the rows. Being taken
 * says nothing about the effect: a row can succeed and still move no money or goods, so tests that
 * care also read stock, account or drawer.
 */
const areTaken = async (till: TestTill, ...rows: Parameters<TestTill['push']>) =>
  (await till.push(...rows)).map(({ success }) => success);
/**
 * The quantity of the one product at the cashier's outlet. Goods in a van or set aside as damaged
 * are read from inventory_balances instead, and a test that watches those must ask for them
 * separately. The row has to exist, as the first one is used unchecked.
 */
const stock = async () => (await cloud.rows('inventory', { store_id: cashier.storeId, product_id: RICE }))[0].quantity;
/**
 * Above zero the customer owes money, below zero they have store credit: a payment of 160.00 with
 * nothing to pay for leaves -16,000. Read it again after each step, as the value is a plain number
 * from that moment.
 */
const owed = async () => (await cloud.row('customers', AKUA.customer_id)).credit_balance_cents;
/**
 * Reads as the manager does, by the inbox of their outlet. Tests that look at messages for others,
 * or that want no extra request from the manager's till, read the messages table directly.
 */
const messages = async () =>
  (await manager.succeed('GET', `/messages/inbox?storeId=${manager.storeId}`)).messages as JsonRecord[];
/** "tender day cents", of all cash that was expected so far. */
const drawer = (saleId: string) =>
  cloud.cloud.db
    .all<{ at: string; cents: number }>(
      "SELECT at, cents FROM money_movements WHERE sale_id = ? AND place = 'drawer'",
      saleId,
    )
    .map(({ at, cents }) => [at.slice(0, 10), cents]);

/**
 * A line without a product, so that there is no list price to compare it with. It stands in the
 * list in great number to see whether a sale's real line is still found among them.
 */
const blank = { product_name: '-', quantity: 1, unit_price_cents: 0, subtotal_cents: 0 };
/** Worth less than a pesewa. */
const crumb = { product_id: RICE, quantity: 0.0003, unit_price_cents: 0, subtotal_cents: 0 };

// Each case sells goods that are worth 32.00 apiece for next to nothing and tries another way of
// making the sum look right. Of the thousand crumbs each is worth 0.0003 × 3200 = 0.96 of a
// pesewa, which rounds away alone, but together they are 0.3 of a unit, or 9.60. With the blank
// lines the first line stays as it was, and 32.00 of goods go for 22.00.
test.each<[string, JsonRecord, more?: JsonRecord[], total?: number]>([
  ['a base quantity below zero', { quantity: 1, base_quantity: -50, unit_price_cents: 1 }],
  ['a quantity below zero', { quantity: -50, unit_price_cents: 1 }],
  ['a factor below zero', { quantity: 50, conversion_factor: -1, unit_price_cents: 1 }],
  ['a thousand blank lines', {}, Array.from({ length: 1000 }, () => blank), 2200],
  ['a thousand crumbs', crumb, Array.from({ length: 999 }, () => crumb), 0],
])('nothing hides what goods were sold for: %s', async (_, line, more = [], total_cents = 1) => {
  // The honest sale has 50 units at the full price. It must stay out of the report, or a rule that
  // names every large sale would pass as well.
  const honest = sale('honest', 50);
  const { payload, ...sent } = sale('cheap', 1, { total_cents });
  // The case's fields overwrite those of the first line, and the extra lines follow behind it.
  // With the crumbs, one from the first line and 999 from the array make a thousand.
  const items = [{ ...payload.items[0], ...line }, ...more];
  // Both sales are taken. A till may have been offline when it sold, so the price is no reason to
  // refuse the row; what counts is that the report tells of it.
  expect(await areTaken(cashier, honest, { ...sent, payload: { ...payload, items } })).toEqual([true, true]);
  const report = `/stores/${manager.storeId}/agreed-prices/report?from=2020-01-01&to=2099-01-01`;
  const { data } = await manager.succeed('GET', report);
  // A sale can fill several rows of the report, and the demo data may bring rows of its own. The
  // set and the filter leave just the question which of these two sales is named.
  const named = data.rows.map(({ sale_id }: JsonRecord) => sale_id);
  expect([...new Set(named)].filter((id) => ['honest', 'cheap'].includes(String(id)))).toEqual(['cheap']);
});

test('an order that was sold too cheap names who sold it, whoever packs it', async () => {
  await cashier.push(sale('cheap', 1, { total_cents: 1, metadata: { fulfillmentMode: 'deliver_later' } }));
  // The manager takes the order over, and the sale's cashier_id does change, as the next line
  // checks. The report must therefore keep who sold it apart from this field, or the low price
  // would be laid at the packer's door.
  await manager.push(operation('sales', { id: 'cheap', cashier_id: manager.userId, base_version: 1 }, 'update'));
  expect(await cloud.row('sales', 'cheap')).toMatchObject({ cashier_id: manager.userId });
  const report = `/stores/${manager.storeId}/agreed-prices/report?from=2020-01-01&to=2099-01-01`;
  const { data } = await manager.succeed('GET', report);
  const cheap = data.rows.find(({ sale_id }: JsonRecord) => sale_id === 'cheap');
  expect(cheap.cashier_name).toMatch(/^Akosua/);
});

test('goods move as what they are, and returned ones leave again only in exchange', async () => {
  // The line has no product, and its name is the product's id. If a name could stand for a
  // product, this sale of 0.01 would cover 50 units leaving the shelf; the movement is refused
  // instead.
  const { payload, ...named } = sale('named', 1, { total_cents: 1 });
  const items = [{ ...payload.items[0], product_id: null, product_name: RICE, quantity: 50 }];
  await cashier.push({ ...named, payload: { ...payload, items } });
  expect(await areTaken(cashier, ofSale('named', -50))).toEqual([false]);

  // Gives the return its own transaction and line id, since two of them undo the same sale here.
  // The metadata is written as a whole, so the type has to be repeated beside what the caller
  // adds.
  const back = (id: string, metadata = {}) => {
    const { payload, ...sent } = returnOf('sold', 2);
    const transaction = { ...payload.transaction, id, metadata: { type: 'return', ...metadata } };
    return { ...sent, payload: { ...payload, transaction, items: [{ ...payload.items[0], id: `${id}-line` }] } };
  };
  // The movement names the return and, in its metadata, the sale behind it. The sign tells the
  // direction: 2 brings the goods back, -2 takes them out again.
  const goods = (id: string, quantity: number) =>
    movement(quantity, { reference_type: 'return', reference_id: id, metadata: { originalTransactionId: 'sold' } });
  await cashier.push(sale('sold', 5), ofSale('sold', -5));
  await manager.push(back('paid back'), goods('paid back', 2));
  await manager.push(back('exchanged', { refundMethod: 'replacement' }), goods('exchanged', 2));
  // Two units came back under either return. Where the money was paid back, nothing may leave in
  // exchange, so -2 is refused; where the return says replacement, the customer is due two others
  // and the same movement is taken.
  expect(await areTaken(cashier, goods('paid back', -2), goods('exchanged', -2))).toEqual([false, true]);
});

// The tests run at 14:00 on the day after the sales. A clock 23 hours behind shows 15:00
// yesterday, one 20 hours ahead shows 10:00 tomorrow, and 720 hours are 30 days. So the till's own
// date is wrong in all four cases.
test.each([-720, -23, 20, 720])('cash counts today, though the clock is %i hours ahead', async (ahead) => {
  await cashier.push(sale('sold', 5), sale('voided', 5));
  await cloud.advanceClock(26 * HOUR_MS);
  await signInAgain();
  // The day is taken from the cloud's clock and the time from the till's. They are the two sides
  // of the comparison: everything is sent with the second and has to be booked on the first.
  const [today, at] = [ago(0).slice(0, 10), ago(-ahead)];
  // Builds the push by hand, as the wrong clock has to show in every place where a till writes the
  // time: on each operation and as the time of sending. The row's time and the time of sending
  // agree, and from that the cloud can tell that the row was made just now.
  const taken = async (till: TestTill, ...rows: Parameters<TestTill['push']>) => {
    const { device, operations } = till.pushBody(rows.map((row) => ({ ...row, client_timestamp: at, queued_at: at })));
    const sent = { device: { ...device, sentAt: at }, operations };
    const { results } = await till.succeed('POST', '/sync/push', sent);
    expect(results.map(({ success }: JsonRecord) => success)).toEqual(rows.map(() => true));
  };
  await taken(cashier, sale('new', 5, { created_at: at }));
  const { payload, ...refund } = returnOf('sold', 2);
  const transaction = { ...payload.transaction, created_at: at };
  const items = [{ ...payload.items[0], id: 'returned' }];
  // What the till says it paid out for the void. The clock is in here as well, in the field at,
  // which must not decide the day either.
  const undone = { at, refundedCents: 16_000, refundedBy: { cash: 16_000 } };
  const void_ = sale('voided', 5, { payment_status: 'cancelled', updated_at: at, metadata: { void: undone } });
  await taken(manager, { ...refund, payload: { transaction, items } }, void_);
  // The same void, told again by another operation, has paid out nothing more.
  await taken(manager, void_);
  expect(drawer('new')).toEqual([[today, 16_000]]);
  // The first two sales were pushed 26 hours ago, before the clock moved, so their cash stays on
  // that day while the refund and the void fall on today.
  const yesterday = [ago(26).slice(0, 10), 16_000];
  // Sorting arrays compares them as text, beginning with the day, so yesterday's row comes first
  // whatever order the database gives. Two of five units went back, 2 × 3200 = 6400.
  expect(drawer('sold').sort()).toEqual([yesterday, [today, -6400]]);
  expect(drawer('voided').sort()).toEqual([yesterday, [today, -16_000]]);
  // A clock that is merely wrong is no dating back. If the cloud compared the raw times, the tills
  // that run 720 or 23 hours behind would fill the manager's inbox with false alarms.
  expect((await messages()).filter(({ type }) => type === 'earlier_day')).toEqual([]);
});

// Money on an account may be tied to an order in two ways: the payment names the order itself, or
// a separate allocation joins them. The order has to be charged to the account at that point, or
// the customer would have the goods paid for and the credit still to spend.
test('money of an account pays an order that is on it, and is spent then', async () => {
  const payment = ledgerRow('payment', -16_000, { id: 'free' });
  await cashier.push(
    sale('named', 5, { ...AT_DOOR, ...AKUA }),
    ledgerRow('payment', -16_000, { transaction_id: 'named' }),
  );
  // The second order takes the other way, by an allocation. Payments of 2 × 16,000 now stand
  // against two orders of 16,000, so the balance is 0 and not -32,000.
  await cashier.push(sale('shared', 5, { ...AT_DOOR, ...AKUA }), payment, allocation('free', 'shared', 16_000));
  expect(await owed()).toBe(0);
  // The order of somebody else, or of nobody.
  await cashier.push(sale('nobody', 5, AT_DOOR), ledgerRow('payment', -16_000, { id: 'more' }));
  // The order has no customer, so no account's money may pay it. The allocation is refused, and
  // the 160.00 of the payment stays on the account as credit, which shows in the last sum of this
  // test.
  expect(await areTaken(cashier, allocation('more', 'nobody', 16_000))).toEqual([false]);

  // Here the till sends the debit itself, under the id that the cloud would use for it. One order
  // must be charged once, whoever writes the row.
  const debit = ledgerRow('debit', 16_000, { transaction_id: 'honest', id: codBookingDebitIdForSale('honest') });
  const collected = ledgerRow('payment', -16_000, { transaction_id: 'honest', id: 'collected' });
  const rows = [
    sale('honest', 5, { ...AT_DOOR, ...AKUA }),
    debit,
    collected,
    allocation('collected', 'honest', 16_000),
  ];
  expect(await areTaken(cashier, ...rows)).toEqual([true, true, true, true]);
  // Debit and payment of this order cancel out. The -16,000 is what the refused allocation left
  // over from before; -32,000 would mean that the order was not charged, and 0 that it was charged
  // twice.
  expect([await owed(), (await cloud.row('sales', 'honest')).buyer_payment_status]).toEqual([-16_000, 'paid']);
});

test.each(['0209999991', '0244812718'])(
  'what somebody has paid before they were known is spent then: %s',
  async (phone) => {
    // The balance of the demo customer is kept because the sale may end up with her. If a phone
    // number belongs to somebody the cloud knows already, the order's payer is another id than the
    // one the till made up.
    const [before, customer_id] = [await owed(), 'new'];
    const paid = ledgerRow('payment', -16_000, { transaction_id: 'order', customer_id });
    // The sale and the payment name a customer that does not exist yet. The customer's row comes
    // in a later push, and only then can the account be charged with the order that the payment
    // was for.
    await cashier.push(sale('order', 5, { ...AT_DOOR, customer_id }), paid);
    await cashier.push(operation('customers', { id: customer_id, name: 'Ama', phone }));
    const { customer_id: payer, buyer_payment_status } = await cloud.row('sales', 'order');
    expect(buyer_payment_status).toBe('paid');
    // The expected balance depends on who the payer turned out to be. A new customer has paid
    // 160.00 for goods of 160.00 and stands at 0; somebody known must stand where they stood
    // before.
    expect((await cloud.row('customers', payer)).credit_balance_cents).toBe(payer === customer_id ? 0 : before);
  },
);

// Three orders are paid two days after they were placed: two by sending the sale again as
// completed and one by a call. The first push must leave no row in the drawer, as the result holds
// exactly one for each order, on the day of payment.
test('cash for an order counts on the day on which it is paid, and not when the order was placed', async () => {
  const inCash = { ...LATER, payment_status: 'pending' };
  await cashier.push(sale('by row', 5, AT_DOOR), sale('by call', 5, AT_DOOR), sale('in cash', 5, inCash));
  await cloud.advanceClock(50 * HOUR_MS);
  await signInAgain();
  // The same ids with the same goods are sent again, now completed. The order that was first to be
  // paid in plain cash changes its method on the way, which must not bring back the earlier day.
  await cashier.push(...['by row', 'in cash'].map((id) => sale(id, 5, { ...AT_DOOR, payment_status: 'completed' })));
  await cashier.succeed('POST', '/payments/sales/by call/settle-cash', {});
  const today = ago(0).slice(0, 10);
  for (const id of ['by row', 'by call', 'in cash']) expect(drawer(id)).toEqual([[today, 16_000]]);
});

// The method is a mere word of the till. No customer is named, so even on_account leaves nobody
// who owes the money, and the goods may not be handed over until it has come in.
test('however it was to be paid, an order on no account is handed over once it is paid', async () => {
  const methods = ['cash', 'card', 'cheque', 'on_account'];
  // The method doubles as the id of its order, which lets the later lines go through the same
  // list.
  await cashier.push(...methods.map((payment_method) => sale(payment_method, 1, { ...AT_DOOR, payment_method })));
  expect(await areTaken(rep, ...methods.map((id) => delivered(id)))).toEqual([false, false, false, false]);
  const byCall = (id: string) => rep.call('PATCH', `/orders/${id}/status`, { fulfillment_status: 'delivered' });
  for (const id of methods) expect(await byCall(id)).toMatchObject({ status: 409 });
  // Makes four orders: one on account and one paid for the push, and the same pair again, with "
  // too" behind the name, for the call. Each pair is delivered once, so neither way can lean on
  // what the other has done.
  await cashier.push(...['', ' too'].flatMap((n) => [saleOnAccount(`owed${n}`, 1, LATER), sale(`paid${n}`, 1, LATER)]));
  expect(await areTaken(rep, delivered('owed'), delivered('paid'))).toEqual([true, true]);
  for (const id of ['owed too', 'paid too']) expect(await byCall(id)).toMatchObject({ status: 200 });
});

// Cancelling an open order puts its goods back into stock and gives its money as store credit. A
// finished sale that could be turned into an order would give both while the customer keeps the
// goods.
test('what was taken home is made no open order, which could be cancelled for store credit', async () => {
  const sold = (id: string, more = {}) => [sale(id, 5, { ...AKUA, ...more }), ofSale(id, -5)];
  await cashier.push(...sold('home'), ...sold('ordered', LATER));
  const before = await stock();
  // The status and the mode are tried as fields of an update and, in the next line, as metadata of
  // the whole sale sent again. Either alone would leave one way untested.
  const placed = { fulfillment_status: 'placed', metadata: { fulfillmentMode: 'deliver_later' } };
  await rep.push(change('home', placed), sale('home', 5, { metadata: { ...placed, ...placed.metadata } }));
  // Nor does it count as delivered, beside what it counts as sold.
  await rep.push(delivered('home'), sale('home', 5, { metadata: { fulfillmentStatus: 'delivered' } }));
  // After four attempts the sale still needs no delivery. The batch that follows is accepted with
  // this sale in it, and that must not make an order of it either.
  expect((await cloud.row('sales', 'home')).fulfillment_status).toBe('not_required');
  await rep.succeed('POST', `/stores/${rep.storeId}/fulfillment-batches`, {
    sale_ids: ['home'],
    assigned_to: rep.userId,
  });
  const cancel = (sale_id: string) => operation('order_cancellations', { sale_id, reason: 'Changed their mind' });
  expect(await areTaken(rep, cancel('home'), cancel('ordered'))).toEqual([false, true]);
  // Stock was read after ten units had left. The true order alone brings back its 5 units and
  // 160.00 of credit; if the other were cancelled as well, the figures would be 10 and -32,000.
  expect([await stock(), await owed()]).toEqual([before + 5, -16_000]);
});

test('an order that was handed over unpaid is owed, unless its cash comes right behind', async () => {
  // Pending, but with no word of payment at the door. It has a customer, so once the goods are
  // handed over the price can become a debt.
  const order = (id: string) => sale(id, 5, { ...LATER, ...AKUA, payment_status: 'pending' });
  await cashier.push(order('unpaid'), order('paid behind'));
  await rep.push(delivered('unpaid'), delivered('paid behind'));
  await rep.push(sale('paid behind', 5, { ...AKUA, payment_status: 'completed' }));
  // The word cancelled stands in the metadata alone. It may not end the order, or its goods would
  // be gone with no money asked for; a cancellation is an operation of its own.
  const cancelled = { fulfillmentStatus: 'cancelled', ...LATER.metadata };
  await cashier.push(sale('called off by a word', 5, { payment_status: 'pending', metadata: cancelled }));
  expect((await cloud.row('sales', 'called off by a word')).fulfillment_status).toBe('placed');
  // Directly after the handover nothing is owed yet. The tills often send the handover and the
  // cash in separate pushes, and a debt booked at once would stand beside money that is already
  // there.
  expect(await owed()).toBe(0);
  await cloud.advanceClock(HOUR_MS);
  // An empty push carries no rows. Here and in the tests below it is the request after which one
  // looks at what falls due with time: the debt of 16,000 appears for the one order whose cash has
  // not come within the hour.
  await cashier.push();
  expect([await owed(), (await cloud.row('sales', 'paid behind')).buyer_payment_status]).toEqual([16_000, 'paid']);
});

test.each(['cancelled', 'canceled', 'CANCELLED'])(
  'goods that were packed are still asked for, where a row calls their order %s',
  async (fulfillment_status) => {
    await rep.push(sale('packed', 2, { ...AT_DOOR, ...AKUA }), ofSale('packed', -2));
    // Both updates go in one push, first the true packing and then the word that would end the
    // order. The status has to stay at packed, and the order unpaid, so that the two units which
    // left are still asked for.
    await rep.push(change('packed', { fulfillment_status: 'packed' }), change('packed', { fulfillment_status }));
    expect(await cloud.row('sales', 'packed')).toMatchObject({
      fulfillment_status: 'packed',
      buyer_payment_status: 'unpaid',
    });
  },
);

/**
 * Pays for a sale through the wallet as the till does it: the number is verified first, and the
 * proof from that goes along with the payment. Both requests carry the same phone, channel and
 * amount. The amount need not be the sale's total, which tests use to pay a part or a single
 * pesewa.
 */
async function payByWallet(sale_id: string, amount_cents: number) {
  await cloud.configure({ wallet_outcomes: true });
  const wallet = { phone: '0244000001', channel: 'mtn', amount_cents };
  const { registration_proof } = await cashier.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  return cashier.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof, sale_id });
}

// Five orders of 160.00 are closed at the door, one by call and four by row. The cash expected is
// the total less what came another way: 160.00 - 60.00 by wallet is 100.00, a card for the whole
// leaves nothing, and one unit missing of five leaves 128.00.
test('the drawer is expected to hold what an order has brought in cash, whatever else has paid it', async () => {
  const ids = ['wallet, by call', 'wallet', 'card', 'missing', 'cash'];
  await cashier.push(...ids.map((id) => sale(id, 5, AT_DOOR)));
  for (const id of ids.slice(0, 2)) await payByWallet(id, 6000);
  // The packer found 4 of 5 units. The order then costs 4 × 3200 = 12,800, although its total was
  // written before.
  const shortPick = { lines: [{ itemId: 'missing-line', fulfilledSelectedQuantity: 4 }] };
  await rep.push(change('missing', { metadata: { shortPick } }));
  await cashier.push(change('card', { metadata: { card_paid_cents: 16_000 } }));
  await cashier.succeed('POST', `/payments/sales/${ids[0]}/settle-cash`, {});
  await cashier.push(...ids.slice(1).map((id) => sale(id, 5, { ...AT_DOOR, payment_status: 'completed' })));
  expect(ids.map((id) => drawer(id).map(([, cents]) => cents))).toEqual([[10_000], [10_000], [], [12_800], [16_000]]);
});

test.each([
  ['cash', [16_000]],
  ['a wallet', []],
])(
  'an order that %s has paid at the door, grows and is cut again leaves its customer what is beyond',
  async (way, cash) => {
    // The order begins with 5 units, paid in full with 160.00. It grows to 10, worth 320.00, and
    // is then cut to 3, worth 96.00. The customer has paid 64.00 more than they got and must find
    // that as credit, while the drawer keeps the one payment, or none if a wallet paid.
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    if (way === 'cash') await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
    else await payByWallet('order', 16_000);
    for (const quantity of [10, 3]) {
      const edit = { items: [{ id: 'order-line', quantity }], customer_confirmed: true };
      await manager.succeed('PATCH', '/orders/order/booking', edit);
    }
    expect([await owed(), drawer('order').map(([, cents]) => cents)]).toEqual([-6400, cash]);
  },
);

test('what was paid in part is all paid at the door', async () => {
  // The sale says that 10.00 of 160.00 was received. When the rest is taken, the drawer has to
  // hold the whole price in one row on that day; a row of 150.00, or one of 10.00 beside it, would
  // fail here.
  await cashier.push(sale('order', 5, { metadata: { ...LATER.metadata, isPartial: true, amountReceivedCents: 1000 } }));
  await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
  expect(drawer('order')).toEqual([[ago(0).slice(0, 10), 16_000]]);
});

test('goods that were taken home are paid for, whatever blanks stand around a word', async () => {
  // Blanks and a line break around the word must not make it an unknown status that no rule
  // matches. The goods have left with the customer and no account is named, so 32.00 is expected
  // in cash in all four cases. JSON.stringify makes the break visible in the id and keeps the four
  // ids apart.
  const words = ['pending', 'pending ', ' pending', 'pending\n'];
  await cashier.push(
    ...words.map((payment_status) => sale(`by ${JSON.stringify(payment_status)}`, 1, { payment_status })),
  );
  expect(words.map((word) => drawer(`by ${JSON.stringify(word)}`).map(([, cents]) => cents))).toEqual(
    words.map(() => [3200]),
  );
});

// The last column is what must come out: the base quantity of the changed line, and what the
// report of low prices says of it. A factor of 100 must not turn one unit into a hundred. A crumb
// without a price that grows to 100 units is reported at 0. An honest line grown from 1 to 3 units
// is not reported, though the list price has risen since.
test.each([
  ['in a unit that holds more than the line says', { conversion_factor: 100, base_quantity: 1 }, 1, [1, []]],
  [
    'at no price, as so little of them has none',
    { quantity: 0.0003, unit_price_cents: 0, subtotal_cents: 0 },
    100,
    [100, [[100, 0]]],
  ],
  ['honestly, before their price rose', {}, 3, [3, []]],
])('goods that are booked %s cost what they are worth once their order is changed', async (_, line, quantity, seen) => {
  await rep.push(operation('agent_visits', { id: 'visit', agent_user_id: rep.userId, started_at: ago(0), ...AKUA }));
  // The total has to fit the lines, or the sale would be odd for another reason. The crumb's case
  // has a subtotal of its own, 0, so the two lines make 3200; in the other cases they make 2 ×
  // 3200.
  const total_cents = 'subtotal_cents' in line ? 3200 : 6400;
  const { payload, ...sent } = sale('booked', 2, { ...AT_DOOR, ...AKUA, visit_id: 'visit', total_cents });
  const [first] = payload.items;
  const other = { ...first, id: 'other', quantity: 1, subtotal_cents: 3200 };
  // The case's fields come last and overwrite the quantity and subtotal of the first line. The
  // second line stays honest throughout and must not turn up in the report.
  await rep.push({
    ...sent,
    payload: { ...payload, items: [{ ...first, quantity: 1, subtotal_cents: 3200, ...line }, other] },
  });
  // The list price rises from 32.00 to 40.00 between booking and change. What was agreed at the
  // booking stays the measure, so the third case is not too cheap.
  await manager.succeed('PUT', `/products/${RICE}`, { price_cents: 4000 });
  const items = [{ id: 'booked-line', product_id: RICE, quantity }, { ...other }];
  await rep.succeed('PATCH', '/orders/booked/booking', { customer_confirmed: true, items });
  const report = `/stores/${manager.storeId}/agreed-prices/report?from=2020-01-01&to=2099-01-01`;
  const { rows } = (await manager.succeed('GET', report)).data;
  const named = rows.filter(({ sale_id }: JsonRecord) => sale_id === 'booked');
  expect([
    (await cloud.row('sale_items', 'booked-line')).base_quantity,
    named.map((row: JsonRecord) => [row.quantity, row.unit_price_cents]),
  ]).toEqual(seen);
});

// One charge of 32.00 is named by three sales, with a blank before the reference, without one, and
// with one behind it. The first sale uses the charge up. The other two have no card payment left
// to show, so their 32.00 each is expected in the drawer, which is one row each.
test('a card payment pays for one sale, however its reference is written', async () => {
  const payment_ref = await cloud.approveCharge('card', 3200);
  const by = (id: string, ref: string) => sale(id, 1, { payment_method: 'card', payment_ref: ref });
  await cashier.push(by('first', ` ${payment_ref}`), by('second', payment_ref), by('third', `${payment_ref} `));
  expect(['first', 'second', 'third'].map((id) => drawer(id).length)).toEqual([0, 1, 1]);
});

// The id holds commas and is shaped like the fields that might stand behind a reference. If a
// proof were made over its fields joined by commas, the text for this sale, paid with one pesewa
// by wallet, and the text for the next one, 32.00 by card, would read the same. The proof must
// keep its fields apart.
test('the id of a sale is no part of the proof that another one was paid by card', async () => {
  const forged = `x,${cashier.storeId},card,3200,other`;
  await cashier.push(sale(forged, 1, { ...AT_DOOR, ...AKUA }));
  const paid = await payByWallet(forged, 1);
  const { charge_proof } = await cashier.succeed('GET', `/payments/verify/${paid.payment_ref}`);
  // The reference takes over the wallet's fields up to the x, and the sale's own fields supply the
  // rest, so that joined by commas both read alike. The amount at the start of the proof is
  // changed from 1 to 3200 to match.
  const other = sale('other', 1, {
    payment_method: 'card',
    payment_ref: `${paid.payment_ref},${cashier.storeId},mobile_money,1,x`,
    metadata: { charge_proof: charge_proof.replace(/^1/, '3200') },
  });
  await cashier.push(other);
  // The sale itself is taken, but its card payment does not count, so the whole 32.00 is expected
  // in cash.
  expect(drawer('other')).toEqual([[ago(0).slice(0, 10), 3200]]);
});

test("a rep's visit brings in what its rep has taken there, by wallet and card too", async () => {
  await cloud.configure({ wallet_outcomes: true });
  await rep.push(operation('agent_visits', { id: 'visit', agent_user_id: rep.userId, started_at: ago(1), ...AKUA }));
  const items = [{ product_id: RICE, product_name: 'Rice', quantity: 1, unit_price_cents: 3200, subtotal_cents: 3200 }];
  // Sells the same goods twice for one till, once by wallet and once by card, and returns the
  // visit of each resulting sale. In both ways the cloud makes the sale itself out of the payment,
  // so the visit named in the request is all that could tie them together.
  const visitOf = async (till: TestTill) => {
    const wallet = { phone: '0244000001', channel: 'mtn', amount_cents: 3200 };
    const proof = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
    const sent = { ...wallet, items, visit_id: 'visit', registration_proof: proof.registration_proof };
    const byWallet = await till.succeed('POST', '/payments/direct-receive', sent);
    const metadata = { store_id: till.storeId, total_cents: 3200, cartItems: items, visit_id: 'visit' };
    const card = { method: 'card', amount_cents: 3200, email: 'a@b.gh', metadata };
    const { payment } = await till.succeed('POST', '/payments/initiate', card);
    // The customer's part: the checkout is paid outside the till. The till then asks about the
    // reference, and the answer carries the id of the sale that came of it.
    await cloud.call('POST', `/payments/checkout/${payment.reference}/pay`);
    const byCard = await till.succeed('GET', `/payments/verify/${payment.reference}`);
    return Promise.all([byWallet, byCard].map(async ({ sale_id }) => (await cloud.row('sales', sale_id)).visit_id));
  };
  // The cashier names the rep's visit and gets null for both sales; the rep who made the visit
  // gets it for both. Takings of the shop would otherwise count among the rep's.
  expect([await visitOf(cashier), await visitOf(rep)]).toEqual([
    [null, null],
    ['visit', 'visit'],
  ]);
});

test('a visit that comes behind its sales takes none of a colleague along', async () => {
  const visit_id = 'to come';
  await cashier.push(sale('counter', 5), sale('order', 5, { ...AT_DOOR, ...AKUA }));
  // All of this arrives before the visit does, so nobody can yet say whose visit it is. The rep
  // names it on their own sale, on a payment that bears the id of the cashier's sale, on that sale
  // sent again, and on the cashier's order.
  await rep.push(
    sale('own', 1, { visit_id }),
    ledgerRow('payment', -1, { id: 'counter', visit_id }),
    { ...sale('counter', 5, { visit_id }), operation: 'update' },
    change('order', { visit_id, fulfillment_status: 'packing' }),
  );
  await rep.push(operation('agent_visits', { id: visit_id, agent_user_id: rep.userId, started_at: ago(0), ...AKUA }));
  const sales = await cloud.rows('sales', { visit_id });
  // Once the visit comes, it takes up what waited for it. That must be the rep's own sale alone;
  // the sales keep to whoever made them, whatever others wrote about them meanwhile.
  expect(sales.map(({ id }) => id)).toEqual(['own']);
});

// Two orders of five units have left the shelf. For the first the packer says that none was there,
// so its five go back on record and stock stands at 5 below the start, not 10. For the second,
// money is paid back as if the goods were missing, yet they are delivered.
test('goods that were said to be missing are back on the shelf, and a refund for goods that were packed is a case', async () => {
  const before = await stock();
  await cashier.push(sale('none', 5, LATER), ofSale('none', -5), sale('all', 5, LATER), ofSale('all', -5));
  const shortPick = { lines: [{ itemId: 'none-line', fulfilledSelectedQuantity: 0 }], decidedAt: ago(0) };
  await rep.push(change('none', { metadata: { shortPick } }));
  expect(await stock()).toBe(before - 5);

  const { payload, ...refund } = returnOf('all', 5);
  // The id is derived from the sale, which marks this return as the refund for missing goods and
  // not as goods brought back.
  const transaction = { ...payload.transaction, id: shortRefundIdForSale('all') };
  const items = [{ ...payload.items[0], id: 'refunded' }];
  await rep.push({ ...refund, payload: { ...payload, transaction, items } }, delivered('all'));
  const { paidTwice } = (await cloud.row('transactions', transaction.id)).metadata;
  // 5 × 3200 = 16,000 went back for goods that were packed. The refund is still taken, since the
  // cash has left the drawer; the case in its metadata is what asks somebody to look into it.
  expect(Object.values(paidTwice)).toMatchObject([{ cents: 16_000, packed: true }]);
});

// Whether goods were truly missing is judged by what the record held when the packer said so. One
// order wants 5 units and gets 1 though all were there: 4 to ask about. The other wants one unit
// more than there was and gets all of them, which is honest.
test('goods that were said to be missing while the record had them are for somebody to count', async () => {
  const there = await stock();
  const short = (id: string, fulfilledSelectedQuantity: number) =>
    change(id, { metadata: { shortPick: { lines: [{ itemId: `${id}-line`, fulfilledSelectedQuantity }] } } });
  await cashier.push(sale('kept', 5, LATER), sale('too many', there + 1, LATER));
  expect(await areTaken(rep, short('kept', 1), ofSale('kept', -1), short('too many', there))).toEqual([
    true,
    true,
    true,
  ]);
  const told = async () => (await messages()).filter(({ type }) => type === 'packed_short').map(({ body }) => body);
  await cashier.push();
  // Nothing is said at once. The word may still be followed by rows that explain it, so the
  // message comes after the hour that passes below.
  expect(await told()).toEqual([]);
  // What is delivered to the shop meanwhile was not there for the packer.
  await cloud.advanceClock(HOUR_MS / 12);
  // Fifty units arrive five minutes after the packer was at the shelf. The message still has to
  // name the stock from before, and the order that wanted one unit too many must not look false
  // because of them.
  await manager.push(movement(50, { adjustment_type: 'manual', timestamp: ago(0) }));
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  const named = `4 × ${(await cloud.row('products', RICE)).name} (${there} at Shop floor)`;
  // A pattern of this form asks for a heading, an empty line and exactly one line below it, as no
  // further line break may follow. It is used throughout to prove that the honest case beside the
  // other one is not listed.
  expect(await told()).toEqual([expect.stringMatching(/packed these orders.*\n\n[^\n]+$/s)]);
  expect((await told())[0]).toContain(named);
});

// Said to be paid in part, yet the part is the whole of 160.00, so the drawer must hold all of it;
// the change of 50.00 in the same metadata takes nothing off. The second sale is truly in part and
// has a customer who can owe the remaining 100.00, so 60.00 is right there.
test('a sale that is said to be paid in part by its whole amount is expected in the drawer', async () => {
  const metadata = { isPartial: true, amountReceivedCents: 16_000, changeDueCents: 5000 };
  await cashier.push(
    sale('sold', 5, { metadata }),
    sale('in part', 5, { ...AKUA, metadata: { isPartial: true, amountReceivedCents: 6000 } }),
  );
  expect(['sold', 'in part'].map((id) => drawer(id).map(([, cents]) => cents))).toEqual([[16_000], [6000]]);
});

test('what the card terminal is said to have paid of an order that was paid already is given credit', async () => {
  const told = async () => (await messages()).filter(({ type }) => type === 'given_credit').map(({ body }) => body);
  // A payment at the terminal and its allocation to the order. The tuple type lets the caller take
  // just the first of the two, as the last case here does.
  const byCard = (id: string, cents: number) => {
    const payment = ledgerRow('payment', -cents, { id: `${id}-card`, transaction_id: id, tender: 'card' });
    return [payment, allocation(`${id}-card`, id, cents)] as const;
  };
  const settled = (id: string) => sale(id, 5, { ...AT_DOOR, ...AKUA, payment_status: 'completed' });
  await cashier.push(sale('by card', 5, { ...AT_DOOR, ...AKUA }), saleOnAccount('owed', 5), sale('paid', 5, AKUA));
  // The first order is honestly paid by card at the door, and the second settles a debt by card.
  // Neither leaves any credit, so neither may be told of.
  await cashier.push(...byCard('by card', 16_000), settled('by card'), ...byCard('owed', 16_000));
  // This sale was paid when it was made. A further card payment of 160.00 has nothing left to pay
  // and becomes credit that can be spent, though nobody but the sender speaks for it. Hence the
  // one line in the message.
  await cashier.push(byCard('paid', 16_000)[0]);
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect(await told()).toEqual([
    expect.stringMatching(/Akosua[^₵]+₵160\.00 to Akua Donkor, as a card payment[^\n]+$/s),
  ]);
});

test("a customer's credit is given to nobody by way of their phone number", async () => {
  // Reads the version first, so that the change is not taken for one made from an old copy of the
  // customer. It also changes the name, as somebody would who hands an account on to another
  // person.
  const edit = async (phone: string) => {
    const { version } = await cloud.row('customers', AKUA.customer_id);
    const changed = { id: AKUA.customer_id, name: 'Kofi', phone, base_version: version };
    return areTaken(rep, operation('customers', changed, 'update'));
  };
  // The first change is made while there is no credit, so there is nothing to give away and
  // nothing to tell.
  await edit('0244777001');
  await cashier.push(ledgerRow('payment', -5000));
  // The first spelling is the same number as before, with the country's prefix and blanks, and is
  // no change. The second is another number, and by now 50.00 of credit hangs on it.
  expect([await edit('+233 244 777 001'), await edit('0244777002')]).toEqual([[true], [true]]);
  // Nor by the number of a friend who is in the book already.
  await rep.push(operation('customers', { name: 'Friend', phone: '0244777003' }));
  expect(await edit('0244777003')).toEqual([true]);
  const told = (await messages()).filter(({ type }) => type === 'other_phone').map(({ body }) => String(body));
  // Two lines are expected: for the move to an unused number and for the move to the friend's. A
  // third would mean that the other spelling was taken for a new number.
  expect(told[0]?.match(/had ₵50.00[^\n]+77700\d/g)).toHaveLength(2);
});

// Goods may leave for an order before anybody says that it was packed. The cloud waits some three
// days for that word and then asks whoever took them. Here five orders end in five ways, and three
// of them are asked about: the one nobody packs, the one a colleague packs and the cancelled one.
test('goods that left for an order which somebody else packs, or nobody, are asked for', async () => {
  const told = async () => (await messages()).filter(({ type }) => type === 'taken_for_orders').map(({ body }) => body);
  const order = (id: string) => sale(id, 5, { ...LATER, ...AKUA });
  const packed = (id: string) => change(id, { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  // The movement's id is derived from the order and its line. Two tills that pack the same line
  // therefore send the same movement, and stock goes down once.
  const goods = (id: string) => ofSale(id, -5, { adjustment_id: packedLineId(id, `${id}-line`) });
  await cashier.push(order('packed'), order('offline'), order('waits'), order('colleague'), order('cancelled'));
  await rep.push(goods('packed'), packed('packed'), goods('offline'));
  // The cashier sends this row in the manager's name. The last check of the test wants the cashier
  // in it, so that the question goes to whoever sent the goods out.
  const named = { ...goods('waits').payload, adjusted_by: manager.userId };
  await cashier.push({ ...goods('waits'), payload: named }, goods('colleague'), goods('cancelled'));
  // The packer's own goods are the same movement, so nothing else would tell that they left twice.
  await rep.push(goods('colleague'), packed('colleague'));
  await rep.push(operation('order_cancellations', { sale_id: 'cancelled', reason: 'Changed their mind' }));
  await cloud.advanceClock(70 * HOUR_MS);
  await signInAgain();
  // This till was offline and its word of packing comes 70 hours after its goods. That is still in
  // time, so the order is not among those asked about.
  await rep.push(packed('offline'));
  await cashier.push(goods('waits'));
  // At 70 hours there is no message, at 73 there is one. The limit lies between the two, and a
  // change to it has to keep both sides.
  expect(await told()).toEqual([]);
  await cloud.advanceClock(3 * HOUR_MS);
  await signInAgain();
  await cashier.push();
  const { name } = await cloud.row('products', RICE);
  expect(await told()).toEqual([expect.stringMatching(/Akosua.*\n\n[^\n]+\n[^\n]+\n[^\n]+$/s)]);
  // Splitting at the text gives one piece more than it occurs: four pieces are three lines of five
  // units.
  expect(String(await told()).split(`5 × ${name}`)).toHaveLength(4);
  const [moved] = await cloud.rows('inventory_adjustments', { reference_id: 'waits' });
  expect(moved?.adjusted_by).toBe(cashier.userId);
});

/**
 * A recount by the manager at the present moment. The movement itself has quantity 0; what was
 * found stands in the metadata, and the cloud works out the difference from it.
 */
const count = async (counted_quantity: number) => {
  const metadata = { counted_quantity, counted_at: ago(0) };
  expect(await areTaken(manager, movement(0, { adjustment_type: 'recount', metadata }))).toEqual([true]);
};

// A returning row may name any location, and goods booked into the wrong one would be missed by
// nobody. What left from the shop floor has to come back to the floor, though the row speaks of a
// van, the warehouse or a van that is no longer in use.
test('goods come back to where somebody would look for them', async () => {
  const { vanId, warehouseId } = DEMO_BUSINESS;
  const before = await stock();
  const givenUp = {
    id: 'given up',
    name: 'Old van',
    code: 'V9',
    location_type: 'agent_bag',
    store_id: cashier.storeId,
  };
  await cloud.change('inventory_locations', 'create', { ...givenUp, merchant_id: DEMO_BUSINESS.id });
  // The location's id serves as the id of the sale, which gives each round a sale of its own.
  for (const location_id of [vanId, warehouseId, givenUp.id]) {
    const refund = returnOf(location_id, 5);
    const reference_id = refund.payload.transaction.id;
    await cashier.push(sale(location_id, 5), ofSale(location_id, -5));
    // The return is sent without items, so that the movement alone has to bring the goods back
    // into stock.
    await manager.push({ ...refund, payload: { ...refund.payload, items: [] } });
    // The sale was returned and not voided, so goods coming back as from a void are refused. The
    // same five units as goods of the return are taken in the lines below.
    expect(await areTaken(cashier, ofSale(location_id, 5, { location_id, reference_type: 'void' }))).toEqual([false]);
    const metadata = { originalTransactionId: location_id };
    const back = movement(5, { location_id, reference_type: 'return', reference_id, metadata });
    expect(await areTaken(cashier, back)).toEqual([true]);
    expect(await stock()).toBe(before);
  }
  const ofVan = { location_id: vanId };
  // The opposite case: these goods left from the van itself, so after the void they belong back in
  // it. The van's balance returns to 0 and the shop's stock is untouched.
  await rep.push(sale('on the road', 5), ofSale('on the road', -5, ofVan));
  await manager.push(sale('on the road', 5, { payment_status: 'cancelled' }));
  await cashier.push(ofSale('on the road', 5, { ...ofVan, reference_type: 'void' }));
  const inVan = await cloud.rows('inventory_balances', { ...ofVan, product_id: RICE });
  expect([inVan[0].quantity_base, await stock()]).toEqual([0, before]);
});

// Ten units had left when the order was cut to four, so six are back on record and stock stands at
// 4 below the start. If they were not, whoever counts would find six units too many.
test('whoever counts misses goods that had left before their order was cut', async () => {
  const before = await stock();
  await cashier.push(sale('sold', 10, { ...LATER, ...AKUA }), ofSale('sold', -10));
  const edit = { items: [{ id: 'sold-line', quantity: 4 }], customer_confirmed: true };
  await manager.succeed('PATCH', '/orders/sold/booking', edit);
  expect(await stock()).toBe(before - 4);
  // An honest till had only not heard of the change, and packs what there is.
  await cashier.push(change('sold', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }));
  expect(await stock()).toBe(before - 4);
});

// A count replaces the record with what was seen, so it matters whether goods came back before it
// or after. Ten units are out. Four are put back before the count and are in it; five come back
// from the cancelled order after it and are added. 10 - 4 - 5 leaves 1 missing.
test('no count has seen goods that came back after it', async () => {
  const before = await stock();
  const order = (id: string) => sale(id, 5, { ...LATER, ...AKUA });
  await cashier.push(order('cancelled'), ofSale('cancelled', -5), order('packed'), ofSale('packed', -5));
  await cloud.advanceClock(HOUR_MS);
  // Both moments are taken before the count, which is made at the present time. The rows that use
  // them are sent after it, as from a phone that was offline.
  const [earlier, decidedAt] = [ago(0.2), ago(0.1)];
  // A rep without a network has put back what was missing from the order, so whoever counts finds it there.
  await count(before - 10 + 4);
  await rep.push(operation('order_cancellations', { sale_id: 'cancelled', reason: 'Changed their mind' }));
  const shortPick = { lines: [{ itemId: 'packed-line', fulfilledSelectedQuantity: 1 }], decidedAt };
  const metadata = { shortPick, stockCapturedAt: earlier };
  // The four units are dated before the count, so the count has seen them already. The row is
  // taken, as it is honest, but adds nothing.
  const missing = ofSale('packed', 4, { adjustment_id: missingLineId('packed-line'), timestamp: decidedAt });
  expect(await areTaken(rep, change('packed', { metadata }), missing)).toEqual([true, true]);
  expect(await stock()).toBe(before - 1);

  // The till's own row for the cancelled order's goods, with an early date. The cancellation has
  // brought these five back already, so it too is taken and changes nothing.
  const again = ofSale('cancelled', 5, { reference_type: 'void', timestamp: earlier });
  expect(await areTaken(cashier, again)).toEqual([true]);
  expect(await stock()).toBe(before - 1);
});

test.each([
  ['what returns had paid back before', 6400, -9600, () => [returnOf('sold', 2)]],
  [
    "what somebody else's account has paid",
    0,
    -16_000,
    () => [ledgerRow('payment', -5000, { transaction_id: 'sold' })],
  ],
])('a void does not pay out %s', async (_, refundedCents, paidCents, before) => {
  await cashier.push(sale('sold', 5));
  await manager.push(...before());
  const undone = { at: ago(0), refundedCents, refundedBy: { cash: 21_000 } };
  await manager.push(sale('sold', 5, { payment_status: 'cancelled', metadata: { void: undone } }));
  const paidOut = "SELECT cents FROM money_movements WHERE sale_id = 'sold' AND place = 'drawer' AND kind = 'void'";
  expect(cloud.cloud.db.all(paidOut)).toEqual([{ cents: paidCents }]);
});

// The two tills' rows can arrive in the wrong order. The void already reckons with 64.00 given
// back by a return and pays out 96.00, 160.00 together. When the return itself arrives, the
// difference must not be turned into credit, even after the wait.
test('whoever voids after a return that is yet to come leaves nothing on the account', async () => {
  const before = await owed();
  await cashier.push(sale('sold', 5, AKUA));
  const undone = { at: ago(0), refundedCents: 6400, refundedBy: { cash: 9600 } };
  await manager.push(sale('sold', 5, { payment_status: 'cancelled', metadata: { void: undone } }));
  await manager.push(returnOf('sold', 2));
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect(await owed()).toBe(before);
});

// The names are steps, split at the blanks: till sends the till's own rows that undo the account,
// wait lets an hour pass. The cloud does this work itself if the till keeps silent, so the four
// orders prove that neither both nor none of them take effect.
test.each(['till', 'till wait', 'wait till', 'wait'])(
  'a void takes off the account what it has paid back of it, once: %s',
  async (order) => {
    // The refund in cash is the 200.00 that the customer handed over, not the price of the goods.
    const [before, paidBack] = [await owed(), { at: ago(0), refundedCents: 0, refundedBy: { cash: 20_000 } }];
    // Of 200.00 for goods of 160.00, 20.00 of it by store credit, 60.00 stays on the account.
    const metadata = { creditApplied: 2000, amountReceivedCents: 20_000, creditDeposit: 6000 };
    // The sale moved the account by 2000 - 6000 = -4000. The void has to add 6000 for the kept
    // change and take off 2000 for the spent credit, +4000 in all, which brings the balance back
    // to where it began.
    await cashier.push(
      sale('sold', 5, { ...AKUA, metadata }),
      ledgerRow('debit', 2000, { transaction_id: 'sold', cause: 'credit_spent' }),
      ledgerRow('payment', -6000, { transaction_id: 'sold', cause: 'change_kept' }),
    );
    await manager.push(sale('sold', 5, { payment_status: 'cancelled', metadata: { void: paidBack } }));
    const rows = [
      ledgerRow('adjustment', 6000, { id: voidReversalIdForSale('sold', 'debtCleared'), cause: 'sale_voided' }),
      // As earlier tills say it.
      ledgerRow('adjustment', -2000, {
        id: voidReversalIdForSale('sold', 'creditApplied'),
        notes: 'Void: Restore store credit',
      }),
    ];
    for (const step of order.split(' ')) {
      if (step === 'till') expect(await areTaken(manager, ...rows)).toEqual([true, true]);
      if (step === 'wait') await cloud.advanceClock(HOUR_MS);
      await cashier.push();
    }
    expect(await owed()).toBe(before);
  },
);

// Two tills each void the sale and each pay out 160.00. Where the money came in cash, 16,000 -
// 16,000 - 16,000 shows what the drawer really lost, and the second payout is noted as a case. The
// sale by cheque has brought no cash, so the void takes none out.
test.each([
  ['no cash that a sale never brought', { ...AKUA, payment_method: 'cheque' }, []],
  ['twice what was paid at the door', AT_DOOR, [16_000]],
])('two voids by two tills pay out %s', async (_, how, again) => {
  await cashier.push(sale('sold', 5, how), sale('sold', 5, { ...how, payment_status: 'completed' }));
  // The two voids carry different times, 12 and 6 minutes back. That makes them two payouts; the
  // same void sent again, with the same time, is one.
  for (const hours of [0.2, 0.1]) {
    const undone = { at: ago(hours), refundedCents: 0, refundedBy: { cash: 16_000 } };
    await manager.push(sale('sold', 5, { payment_status: 'cancelled', metadata: { void: undone } }));
  }
  const { metadata } = await cloud.row('transactions', 'sold');
  expect(Object.values(metadata.paidTwice ?? {})).toEqual(again.map((cents) => ({ cents })));
  expect(drawer('sold').map(([, cents]) => cents)).toEqual(again.flatMap((cents) => [cents, -cents, -cents]));
});

/**
 * Keeps the two halves of an undone sale apart: undo is the void or return itself, goods is the
 * movement that brings the units back. Tests can so send them in any order, late, or leave the
 * movement out.
 */
const goodsBack = {
  void: (id: string, timestamp: string) => ({
    undo: sale(id, 5, { payment_status: 'cancelled', updated_at: timestamp }),
    goods: ofSale(id, 5, { adjustment_id: voidRestockId(id, RICE), reference_type: 'void', timestamp }),
  }),
  return(id: string, timestamp: string, more = {}) {
    const { payload, ...sent } = returnOf(id, 5);
    const { id: reference_id } = payload.transaction;
    const transaction = { ...payload.transaction, created_at: timestamp, updated_at: timestamp };
    // A new line id for each call, with the sale's line named in the metadata. Further metadata,
    // such as the condition of the goods, goes the same way.
    const items = [{ ...payload.items[0], id: newSyncUuid(), metadata: { originalItemId: `${id}-line`, ...more } }];
    const reference = { reference_type: 'return', reference_id, metadata: { originalTransactionId: id } };
    return { undo: { ...sent, payload: { transaction, items } }, goods: movement(5, { ...reference, timestamp }) };
  },
};

// Three parties may put the same five units back: the till by its movement, a count that finds
// them on the shelf, and the cloud after an hour without word. Whatever comes first has to stop
// the others from adding five more; before + 5 or before - 5 at the end would show the failure.
test.each(['till', 'till wait', 'wait till', 'count till wait', 'count wait till', 'wait count till', 'wait count'])(
  'goods that came back are in stock once: %s',
  async (order) => {
    const before = await stock();
    for (const kind of ['void', 'return'] as const) {
      const id = `${kind} ${order}`;
      await manager.push(sale(id, 5), ofSale(id, -5));
      const { undo, goods } = goodsBack[kind](id, ago(0));
      expect(await areTaken(manager, undo)).toEqual([true]);
      for (const step of order.split(' ')) {
        if (step === 'till') expect(await areTaken(manager, goods)).toEqual([true]);
        // The goods lie on the shelf, so whoever counts finds the full number, whether or not any
        // row has said so yet.
        if (step === 'count') await count(before);
        if (step === 'wait') await cloud.advanceClock(HOUR_MS);
        await cashier.push();
      }
      // The kind is part of the comparison so that a failure tells whether the void or the return
      // went wrong. The second round starts from the same stock, as the first has to end there.
      expect([kind, await stock()]).toEqual([kind, before]);
    }
  },
);

test('goods that a till keeps to itself are missed, and damaged ones don’t go on sale', async () => {
  const before = await stock();
  // There may be no balance for isolated goods until some have been put there, so a missing row
  // counts as 0.
  const isolated = async () =>
    (await cloud.rows('inventory_balances', { location_id: isolationId(cashier.storeId), product_id: RICE }))[0]
      ?.quantity_base ?? 0;
  await manager.push(sale('van', 5), ofSale('van', -5, { location_id: DEMO_BUSINESS.vanId }));
  await manager.push(sale('damaged', 5), ofSale('damaged', -5));
  const { undo, goods } = goodsBack.return('damaged', ago(0), { condition: 'damaged' });
  // Only the undoing halves are sent. An hour later the cloud has acted for the silent till: the
  // van has its five units back, and the damaged ones lie in isolation instead of on the shop
  // floor, whose stock stays 5 lower.
  await manager.push(goodsBack.void('van', ago(0)).undo, undo);
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  const inVan = await cloud.rows('inventory_balances', { location_id: DEMO_BUSINESS.vanId, product_id: RICE });
  expect([inVan[0].quantity_base, await isolated(), await stock()]).toEqual([0, 5, before - 5]);
  // An earlier till comes late, and has put them on the floor.
  await manager.push(goods);
  expect([await isolated(), await stock()]).toEqual([0, before]);
});

test('money for missing goods goes back once, and not for goods that have left', async () => {
  // The further fields come last, which lets a case change the method of payment. All these
  // refunds bear the id derived from their sale.
  const refund = (saleId: string, more: JsonRecord) => {
    const { payload, ...sent } = returnOf(saleId, 5);
    const transaction = { ...payload.transaction, id: shortRefundIdForSale(saleId), ...AKUA, ...more };
    return { ...sent, payload: { ...payload, transaction, items: [{ ...payload.items[0], id: `${saleId} back` }] } };
  };
  const credit = (saleId: string) => {
    const id = shortRefundIdForSale(saleId);
    return ledgerRow('credit', -16_000, { id, transaction_id: id });
  };
  await cashier.push(...['in cash', 'as credit', 'gone'].map((id) => sale(id, 5, { ...LATER, ...AKUA })));
  const rows = [refund('in cash', {}), credit('in cash')];
  // The refund was paid in cash, so a credit of 160.00 for the same goods would give the money
  // twice. The return is taken and the credit row refused.
  expect(await areTaken(rep, ...rows)).toEqual([true, false]);
  const honest = [refund('as credit', { payment_method: 'store_credit' }), credit('as credit')];
  // Here the return says store credit, and the matching credit row is the one place where the
  // customer gets the money.
  expect(await areTaken(rep, ...honest)).toEqual([true, true]);

  // The goods leave after the money has gone back for all of them. It makes no difference whether
  // cash or credit was given: both refunds become a case over 16,000.
  await rep.push(refund('gone', {}), ofSale('gone', -5), ofSale('as credit', -5));
  for (const id of ['gone', 'as credit']) {
    const { paidTwice } = (await cloud.row('transactions', shortRefundIdForSale(id))).metadata;
    expect(Object.values(paidTwice)).toMatchObject([{ cents: 16_000, packed: true }]);
  }
});

// Five were ordered, two refunded and three packed, which fits. The word that explains the two
// missing units arrives after everything else; until then it might look as if money had gone back
// for packed goods, and no trace of that may stay.
test('an order that was packed as its refund says is no case, though the word of what was missing comes last', async () => {
  const before = await stock();
  const { payload, ...refund } = returnOf('order', 2);
  const transaction = { ...payload.transaction, id: shortRefundIdForSale('order') };
  const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }], decidedAt: ago(0) };
  await cashier.push(sale('order', 5, LATER));
  await rep.push({ ...refund, payload: { transaction, items: [{ ...payload.items[0], id: 'refunded' }] } });
  await rep.push(ofSale('order', -3), change('order', { fulfillment_status: 'packed' }));
  await rep.push(change('order', { metadata: { shortPick } }));
  // Three units left and the two missing ones never did, so the late word must not bring anything
  // back into stock.
  expect(await stock()).toBe(before - 3);
  expect((await cloud.row('transactions', transaction.id)).metadata.paidTwice).toBeUndefined();
  expect(await cloud.row('sales', 'order')).toMatchObject({ short_supply_goods_cents: 6400 });
});

// Both people report the same finding, and their refund is the very same row. The goods leave once
// and 64.00 is taken off once. The rep's word, which comes last and after both say packed, must
// not be read as two more units missing, or as a packer who found all five.
test('two packers who both found goods missing have not packed all of them, though the word of one comes last', async () => {
  const before = await stock();
  const { payload, ...refund } = returnOf('order', 2);
  const transaction = { ...payload.transaction, id: shortRefundIdForSale('order') };
  const row = { ...refund, payload: { transaction, items: [{ ...payload.items[0], id: 'refunded' }] } };
  // Computed once, so both tills send the same lines with the same time of decision.
  const found = { shortPick: { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }], decidedAt: ago(0) } };
  // The time at which the goods were taken is given in minutes, as ago() counts hours.
  const packed = (minutesAgo: number) =>
    change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(minutesAgo / 60) } });
  await cashier.push(sale('order', 5, LATER));
  await rep.push(row);
  await manager.push(change('order', { metadata: found }), row, ofSale('order', -3), packed(2));
  await rep.push(packed(1));
  await rep.push(change('order', { metadata: found }));
  expect(await stock()).toBe(before - 3);
  expect(await cloud.row('sales', 'order')).toMatchObject({ short_supply_goods_cents: 6400 });
});

// All ten ordered units had left, then the order grew to 13. The refund covers ten, worth 320.00.
// Measured against the new quantity, three units are still to come, but that may not hide that
// money went back for goods which were gone.
test('money for goods that had left is a case, also where the order has grown since', async () => {
  await cashier.push(sale('order', 10, { ...LATER, ...AKUA }), ofSale('order', -10));
  const edit = { items: [{ id: 'order-line', quantity: 13 }], customer_confirmed: true };
  await manager.succeed('PATCH', '/orders/order/booking', edit);
  const { payload, ...refund } = returnOf('order', 10);
  const transaction = { ...payload.transaction, id: shortRefundIdForSale('order') };
  await rep.push({ ...refund, payload: { transaction, items: [{ ...payload.items[0], id: 'refunded' }] } });
  const { paidTwice } = (await cloud.row('transactions', transaction.id)).metadata;
  expect(Object.values(paidTwice)).toMatchObject([{ cents: 32_000, packed: true }]);
});

// The packer's word says how many units were missing, the refund says how many were paid for. What
// goes beyond is open: five refunded against four missing is 3200, three against one is 6400. The
// return is recorded at the value of what was missing, while the drawer loses all the cash that
// was paid.
test.each([
  ['all that was missing', { missing: 4, refunded: 4, open: [] }],
  ['one bag more', { missing: 4, refunded: 5, open: [3200] }],
  ['what a second packer missed besides', { missing: 1, refunded: 3, open: [6400] }],
])('cash went back for %s: what the first packer had found is for somebody to ask about', async (_, made) => {
  const { missing, refunded, open } = made;
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 5 - missing }];
  const { payload, ...refund } = returnOf('order', refunded);
  const id = shortRefundIdForSale('order');
  const items = [{ ...payload.items[0], id: 'refunded' }];
  await cashier.push(sale('order', 5, LATER));
  const packed = change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } });
  const row = { ...refund, payload: { transaction: { ...payload.transaction, id }, items } };
  // The refund is sent twice, the second time as another operation. The totals below hold only if
  // the repeat pays out nothing more.
  expect(await areTaken(rep, packed, row, { ...row, id: 'again' })).toEqual([true, true, true]);
  const { paidTwice = {} } = (await cloud.row('transactions', 'order')).metadata;
  expect(Object.values<JsonRecord>(paidTwice).map(({ cents }) => cents)).toEqual(open);
  expect((await cloud.row('transactions', id)).total_cents).toBe(-3200 * missing);
  // The sale brought 160.00 and the refund took out 3200 for each unit paid back. With five
  // refunded the drawer ends at 0, with three at 6400, whatever the return itself is recorded at.
  expect(drawer('order').reduce((sum, [, cents]) => sum + Number(cents), 0)).toBe(3200 * (5 - refunded));
});

// A payment entered now causes no message; one dated three days back and a sale dated two days
// back do. The cashier who sent them can't delete the message, as it is meant for whoever checks
// on them.
test('whoever runs the outlet reads what is dated back, also from a new device, and its sender takes nothing back', async () => {
  await cashier.push(ledgerRow('payment', -500));
  expect(await messages()).toEqual([]);
  await cashier.push(ledgerRow('payment', -500, { created_at: ago(72) }), sale('back', 1, { created_at: ago(48) }));
  const [told] = await messages();
  expect(String(told?.body).match(/(payment|sale) .*/g)).toEqual(['payment of ₵5.00', 'sale #BACK, ₵32.00']);
  expect(await cashier.call('DELETE', `/messages/${told?.id}`)).toMatchObject({ status: 403 });
});

// The cashier signed in on this device 100 hours ago, so a payment dated 72 hours back can be real
// work done offline. The rep signs in on it for the first time now, and the same date can't be
// true for them. The age of the device alone must not decide.
test('nobody has worked on a till before they first signed in there, however long it was off', async () => {
  const earlier = (till: TestTill) => ledgerRow('payment', -500, { created_at: ago(72), recorded_by: till.userId });
  await cloud.advanceClock(100 * HOUR_MS);
  await signInAgain();
  await cashier.push(earlier(cashier));
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toEqual([]);
  const other = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  await other.push(earlier(other));
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toMatchObject([
    { subject: expect.stringContaining('Yaw') },
  ]);
});

// One helper enters a customer, a working day and a visit for the same moment. These are what a
// rep's days and months are made of, so none may be dated freely: what lies 40 days back is told,
// and what lies 40 days ahead is set to the present at the latest.
test('the days and months of a rep are those on which they worked', async () => {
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
  await rep.push(...work(ago(0), 'today', '0209999991'));
  expect(await messages()).toEqual([]);
  // The rep's till has been in touch just now, so rows from 40 days ago can't simply have been
  // waiting for a network.
  await rep.pull();
  await rep.push(...work(ago(24 * 40), 'earlier', '0209999992'), ...work(ago(-24 * 40), 'later', '0209999993'));
  const [told, ...others] = await messages();
  expect(others).toEqual([]);
  expect(String(told?.body).match(/(new|start|visit) .*/g)).toEqual([
    'new customer Ama',
    'start of a working day',
    'visit to Akua Donkor',
  ]);
  const times = [
    (await cloud.row('customers', 'clater')).created_at,
    (await cloud.row('agent_duty_sessions', 'dlater')).checkin_at,
    (await cloud.row('agent_visits', 'vlater')).started_at,
  ];
  // ISO times of one format sort as text in the order of time, so a plain comparison of the
  // strings is enough.
  expect(times.every((time) => time <= ago(0))).toBe(true);
});

test('who runs the outlet reads of visits that a rep can only have made up', async () => {
  // The first visit ends at the moment at which the second begins. Visits that merely touch are
  // honest; the third, from 1.5 to 0.5 hours back, lies across the second and is told.
  await rep.push(visited(3, 2), visited(2, 1));
  expect(await messages()).toEqual([]);
  await rep.push(visited(1.5, 0.5));
  expect(await messages()).toMatchObject([{ type: 'visits_at_once' }]);
});

test('no visit ends before it began or beside another unread, whichever way its end comes', async () => {
  // Enters a visit and ends it by a call. Without a time for the end the cloud has to set one
  // itself. The answer is the visit as stored, which may differ from what was asked for.
  const end = async (id: string, from: number, ended_at?: string) => {
    await rep.push(operation('agent_visits', { id, agent_user_id: rep.userId, started_at: ago(from), ...AKUA }));
    return (await rep.succeed('POST', `/stores/${rep.storeId}/agent-visits/${id}/end`, { ended_at })).data;
  };
  const paid = await end('paid for last month', 3, ago(900));
  // The end was given as 900 hours back, long before the start. It is moved up to the start, which
  // makes a visit without duration and not one of negative length.
  expect(paid.ended_at).toBe(paid.started_at);
  const ofDiscarded = (more: JsonRecord, kind?: 'update' | 'delete') =>
    operation('agent_visits', { id: 'discarded', agent_user_id: rep.userId, ...more }, kind);
  // The visit is created and deleted, and only then does an update bring its end. A deleted visit
  // keeps to the same rule, as it could otherwise carry the impossible time on.
  await rep.push(ofDiscarded({ started_at: ago(2.5), ...AKUA }), ofDiscarded({}, 'delete'));
  await rep.push(ofDiscarded({ status: 'ended', ended_at: ago(900) }, 'update'));
  const discarded = await cloud.row('agent_visits', 'discarded');
  expect(discarded.ended_at).toBe(discarded.started_at);
  await end('first', 2, ago(1));
  // No end is given, so this visit runs from half an hour ago until now. It lies clear of the
  // first, which ended an hour ago. The third begins 1.5 hours ago, inside the first, and overlaps
  // both.
  await end('second', 0.5);
  expect(await messages()).toEqual([]);
  await end('third', 1.5);
  expect(await messages()).toMatchObject([{ type: 'visits_at_once' }]);
  expect((await end('paid for next month', 0, ago(-900))).ended_at <= ago(0)).toBe(true);
});

test('who runs the outlet reads of a delivery that is dated back, by whichever row it comes', async () => {
  await rep.push(operation('agent_visits', { id: 'visit', agent_user_id: rep.userId, started_at: ago(0), ...AKUA }));
  // On account, so that each order may be handed over without being paid first. The further
  // metadata is added to the delivery mode and does not replace it.
  const order = (id: string, metadata = {}) =>
    saleOnAccount(id, 1, { visit_id: 'visit', metadata: { ...LATER.metadata, ...metadata } });
  await rep.push(order('by order'), order('by sale'), order('by call'));
  await cloud.advanceClock(50 * HOUR_MS);
  await signInAgain();
  await rep.pull();
  const deliveredAt = ago(40);
  // The orders are 50 hours old, and the delivery is said to have been 40 hours ago, on an earlier
  // day but after the booking. It comes as an update, as the whole sale sent again and as a call,
  // and all three have to end up in the one message.
  await rep.push(
    delivered('by order', { deliveredAt }),
    order('by sale', { fulfillmentStatus: 'delivered', deliveredAt }),
  );
  await rep.succeed('PATCH', '/orders/by call/status', { fulfillment_status: 'delivered', delivered_at: deliveredAt });
  const told = (await messages()).filter(({ type }) => type === 'earlier_day');
  expect(told.map(({ body }) => String(body).match(/delivery #.*/g))).toEqual([
    ['delivery #BY ORDER, ₵32.00', 'delivery #BY SALE, ₵32.00', 'delivery #BY CALL, ₵32.00'],
  ]);
});

test('nobody names the day of a delivery before it is made', async () => {
  await cashier.push(saleOnAccount('order', 1, LATER));
  await cloud.advanceClock(50 * HOUR_MS);
  await signInAgain();
  // The rep writes a time of delivery into an order that has not been delivered, both in metadata
  // and in source. It must not stay there, or the real handover two days later would count on the
  // day chosen beforehand.
  await rep.push(change('order', { metadata: { deliveredAt: ago(40) }, source: { deliveredAt: ago(40) } }));
  const deliveredAt = ago(0.1);
  // The manager's delivery is six minutes old. Its time is the one that is kept, and as it is of
  // today no message is sent.
  await manager.push(delivered('order', { deliveredAt }));
  expect((await cloud.row('transactions', 'order')).metadata).toMatchObject({ deliveredAt });
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toEqual([]);
});

test('a count that is typed before midnight is read about if it comes once that day is counted, and changes something', async () => {
  // From noon this leads exactly to midnight, so half an hour back is 23:30 of the day before. So
  // soon after midnight a row of that time is ordinary work and not told.
  await cloud.advanceClock(12 * HOUR_MS);
  await manager.pull();
  await manager.push(movement(-1, { timestamp: ago(0.5) }));
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toEqual([]);
  await cloud.advanceClock(2 * HOUR_MS);
  await manager.pull();
  // Hides the helper of the same name above, as this one dates the count 2.5 hours back and takes
  // the number of units that are missing. At 02:00 that is again 23:30, but now too late to pass
  // without a word.
  const count = async (missing: number) => {
    const metadata = { counted_quantity: (await stock()) - missing, counted_at: ago(2.5) };
    await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
  };
  // A count that finds what the record says changes nothing about the earlier day, so it is not
  // worth a message. The one that finds a unit less is.
  await count(0);
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toEqual([]);
  await count(1);
  expect(await cloud.rows('messages', { type: 'earlier_day' })).toHaveLength(1);
});

// This test calls no pull, so the cloud can't judge the till by when it last asked for news. A
// call is made with a network at hand, so a time 40 hours back is told on its own; six minutes
// back is not.
test('a call that names an earlier day is read about, also from a phone that never asks for news', async () => {
  await cloud.advanceClock(50 * HOUR_MS);
  await signInAgain();
  const lost = { product_id: RICE, adjustment_type: 'damage', quantity_change: -1 };
  const told = async () => (await cloud.rows('messages', { type: 'earlier_day' })).length;
  await manager.succeed('POST', '/inventory/adjust', { ...lost, changed_at: ago(0.1) });
  expect(await told()).toBe(0);
  await manager.succeed('POST', '/inventory/adjust', { ...lost, changed_at: ago(40) });
  expect(await told()).toBe(1);
});

test('who runs the outlet reads of orders that are called off or cut on a day which is over', async () => {
  // The second number is how many of the five units the packer found. The time of decision is set
  // by the caller, which is what the test is about.
  const cut = (id: string, decidedAt: string, found = 1) =>
    change(id, {
      metadata: { shortPick: { lines: [{ itemId: `${id}-line`, fulfilledSelectedQuantity: found }], decidedAt } },
    });
  const cancelled = (sale_id: string, cancelled_at: string) =>
    operation('order_cancellations', { sale_id, reason: 'Changed their mind', cancelled_at });
  // Without a message the body is undefined, which String turns into plain text that the pattern
  // does not match. The result is then null, and that is what the first check expects.
  const told = async () =>
    String((await messages()).find(({ type }) => type === 'earlier_day')?.body).match(/(cancellation|goods) .*/g);
  await rep.push(operation('agent_visits', { id: 'visit', agent_user_id: rep.userId, started_at: ago(0), ...AKUA }));
  await rep.push(...['a', 'b', 'c', 'd'].map((id) => sale(id, 5, { ...AT_DOOR, ...AKUA, visit_id: 'visit' })));
  await cloud.advanceClock(72 * HOUR_MS);
  await signInAgain();
  await rep.pull();
  await rep.push(cut('a', ago(0)), cancelled('b', ago(0)));
  expect(await told()).toBeNull();
  await rep.push(cut('c', ago(50)), cancelled('d', ago(50)));
  // The amount is that of the order, 160.00, although one of the five units was found and the
  // missing ones are worth 128.00.
  expect(await told()).toEqual(['goods missing of #C, ₵160.00', 'cancellation of #D, ₵160.00']);
  // The first time counts.
  await rep.push(cut('a', ago(50), 2));
  const { shortPick } = (await cloud.row('transactions', 'a')).metadata;
  expect(shortPick.decidedAt > ago(1)).toBe(true);
});

// A rep's pay depends on these dates and names, so the cloud settles them itself. A delivery can't
// lie before its order: the given time, 900 hours back, becomes the time at which the order was
// placed.
test('a rep is paid for what was delivered after it was ordered, and for customers of their own', async () => {
  await rep.push(operation('agent_visits', { id: 'visit', agent_user_id: rep.userId, started_at: ago(1), ...AKUA }));
  const placed = ago(1);
  await rep.push(saleOnAccount('order', 1, { ...LATER, visit_id: 'visit', created_at: placed }));
  const { payload, ...handover } = delivered('order', { deliveredAt: ago(900) });
  await rep.push({ ...handover, payload: { ...payload, fulfillment_visit_id: 'visit' } });
  expect((await cloud.row('sales', 'order')).source.deliveredAt).toBe(placed);
  expect((await cloud.row('sales', 'order')).fulfillment_visit_id).toBe('visit');

  const visit = { id: 'of a colleague', agent_user_id: manager.userId, started_at: placed, ...AKUA };
  await manager.push(operation('agent_visits', visit));
  await cashier.push(saleOnAccount('colleague', 1, LATER));
  // The delivery is accepted, but the visit named is the manager's and the sender is the rep. The
  // status is kept and the visit left empty.
  await rep.push(change('colleague', { fulfillment_status: 'delivered', fulfillment_visit_id: visit.id }));
  const delivery = { fulfillment_status: 'delivered', fulfillment_visit_id: null };
  expect(await cloud.row('sales', 'colleague')).toMatchObject(delivery);

  const customer = { id: 'new', name: 'Ama', phone: '+233209999999', created_by: DEMO_PEOPLE.yaw.id };
  await cashier.push(operation('customers', customer));
  // The row names the rep as creator, though the cashier sent it. The sender counts, so nobody can
  // enter customers in another's name.
  expect((await cloud.row('customers', 'new')).created_by).toBe(cashier.userId);
});

/**
 * All cash in the drawer, over all sales, since a deposit belongs to none. SQLite's total() gives
 * 0 when there are no rows, where sum() would give null.
 */
const CASH = "SELECT total(cents) FROM money_movements WHERE place = 'drawer'";

test('a deposit stays in the drawer, whatever return comes under its id', async () => {
  await cashier.push(sale('sold', 5), ledgerRow('payment', -16_000, { id: 'deposit' }));
  const before = cloud.cloud.db.number(CASH);
  const { payload, ...refund } = returnOf('sold', 2);
  const items = [{ ...payload.items[0], id: 'returned' }];
  // The return takes the id of the deposit. Were the drawer's rows found by that id alone, the
  // return would overwrite 160.00 of cash; the sum may fall only by the refund of 2 × 3200.
  const transaction = { ...payload.transaction, id: 'deposit' };
  await manager.push({ ...refund, payload: { transaction, items } });
  expect(cloud.cloud.db.number(CASH)).toBe(before - 6400);
});

// The till has charged the order to the account, honestly with 16,000 or with 1. The payment of
// 160.00 has to pay the whole order in both cases. With the second the cloud makes up the missing
// 15,999, as the balance would otherwise show credit of nearly the whole price.
test.each([1, 16_000])(
  'money of an order pays all of it, of which its till has put %i on the account',
  async (cents) => {
    const id = codBookingDebitIdForSale('order');
    const paid = ledgerRow('payment', -16_000, { transaction_id: 'order' });
    await rep.push(
      sale('order', 5, { ...AT_DOOR, ...AKUA }),
      ledgerRow('debit', cents, { id, transaction_id: 'order' }),
    );
    expect(await areTaken(rep, paid, delivered('order'))).toEqual([true, true]);
    await cloud.advanceClock(HOUR_MS);
    await cashier.push();
    expect([await owed(), (await cloud.row('sales', 'order')).buyer_payment_status]).toEqual([0, 'paid']);
  },
);

test('cash that was paid at the door on an earlier day is for somebody to look at', async () => {
  await cashier.push(sale('honest', 5, AT_DOOR), sale('dated back', 5, AT_DOOR));
  await cloud.advanceClock(50 * HOUR_MS);
  await signInAgain();
  await cashier.pull();
  // Puts further fields into the payload beside the sale itself, as the hint about when a conflict
  // was resolved stands there and not in the transaction.
  const paid = (id: string, more = {}) => {
    const { payload, ...row } = sale(id, 5, { payment_status: 'completed' });
    return { ...row, payload: { ...payload, ...more } };
  };
  const told = async () => (await messages()).filter(({ type }) => type === 'earlier_day').length;
  await cashier.push(paid('honest'));
  expect(await told()).toBe(0);
  // The sale itself names no earlier time here; only the hint does. From 14:00, 26 hours back is
  // noon yesterday, so that way of dating the cash has to be noticed too.
  await cashier.push(paid('dated back', { conflict_hint: { resolved_at: ago(26) } }));
  expect(await told()).toBe(1);
});

test('a cheque clears when whoever may say so says it', async () => {
  const cheque = (status: string, times = {}, kind = 'create') => ({
    ...ledgerRow('cheque', -16_000, { id: 'cheque', cheque_details: { status, ...times } }),
    operation: kind,
  });
  // The cashier enters the cheque as pending and adds a time of clearing 900 hours back. That time
  // must not survive, or it would stand when the manager later says that the cheque has cleared.
  await cashier.push(cheque('pending', { cleared_at: ago(900) }));
  const cleared_at = ago(0);
  await manager.push(cheque('cleared', { cleared_at }, 'update'));
  expect((await cloud.row('credit_transactions', 'cheque')).cheque_details).toMatchObject({ cleared_at });
});

test('a cheque that is said to have cleared on an earlier day is for somebody to look at', async () => {
  const cheque = (id: string, status: string, times = {}) =>
    ledgerRow('cheque', -16_000, { id, cheque_details: { status, ...times } });
  await cashier.push(cheque('honest', 'pending'), cheque('dated back', 'pending'));
  await cloud.advanceClock(50 * HOUR_MS);
  await signInAgain();
  await manager.pull();
  // The manager sends the cheque again, now as cleared. Zero hours is today; 26 hours from 14:00
  // is yesterday, and that one alone is listed.
  const cleared = (id: string, hours: number) => manager.push(cheque(id, 'cleared', { cleared_at: ago(hours) }));
  await cleared('honest', 0);
  await cleared('dated back', 26);
  const told = (await cloud.rows('messages', { type: 'earlier_day' })).map(({ body }) => String(body));
  expect(told).toEqual([expect.stringMatching(/\n\n[^\n]+: cheque of ₵160.00$/)]);
});

test('a return gives the store credit that it says it gave, and its goods come back once', async () => {
  const before = await stock();
  // Sells five units, takes two back and sends a credit of the given size with them. All three
  // rounds work on one account, so the balances that follow add up.
  const back = async (id: string, payment_method: string, credit: number) => {
    const { payload, ...refund } = returnOf(`sold ${id}`, 2);
    const transaction = { ...payload.transaction, ...AKUA, id, payment_method };
    const items = [{ ...payload.items[0], id: `${id}-line` }];
    await cashier.push(sale(`sold ${id}`, 5, AKUA), ofSale(`sold ${id}`, -5));
    await manager.push(
      { ...refund, payload: { transaction, items } },
      ledgerRow('credit', credit, { id, transaction_id: id }),
      movement(2, { reference_type: 'return', reference_id: id, metadata: { originalTransactionId: `sold ${id}` } }),
    );
    return owed();
  };
  // Paid back in cash, the return gives no credit: 0. With store credit, a row of 640.00 counts
  // for no more than the two units are worth, 64.00. The honest one adds another 64.00, which
  // makes 128.00.
  expect(await back('in cash', 'cash', -6400)).toBe(0);
  expect(await back('too much', 'store_credit', -64_000)).toBe(-6400);
  expect(await back('honest', 'store_credit', -6400)).toBe(-12_800);
  const again = movement(2, { reference_type: 'return', reference_id: 'honest' });
  // The two units of this return are back already, so a second movement under it is refused. Three
  // sales took out 15 units and three returns brought 6, which leaves stock 9 lower.
  expect(await areTaken(cashier, again)).toEqual([false]);
  expect(await stock()).toBe(before - 9);
});

test('a return that was taken is undone by nobody', async () => {
  const { payload, ...refund } = returnOf('sold', 2);
  const items = [{ ...payload.items[0], id: 'returned' }];
  await cashier.push(sale('sold', 5));
  await manager.push({ ...refund, payload: { ...payload, items } });
  const transaction = { ...payload.transaction, payment_status: 'cancelled', outcome: 'refused' };
  // The same return comes again as a new operation, now cancelled and refused. The money has left
  // the drawer, so the refund stays on record.
  await manager.push({ ...refund, id: newSyncUuid(), payload: { transaction, items } });
  expect(new Set(drawer('sold').map(([, cents]) => cents))).toEqual(new Set([16_000, -6400]));
});

test('what was voided stays so, and no sale becomes a return', async () => {
  await cashier.push(sale('voided', 5), sale('sold', 5));
  const undone = { at: ago(0), refundedCents: 16_000, refundedBy: { cash: 16_000 } };
  const called = (outcome: string) =>
    sale('voided', 5, { payment_status: 'cancelled', outcome, metadata: { void: undone } });
  await manager.push(called('voided'));
  // The second push calls the void a refused one. The first outcome stands, as the two words
  // differ in what they say about money that was paid out.
  await cashier.push(called('refused'));
  expect((await cloud.row('transactions', 'voided')).outcome).toBe('voided');
  // A completed sale of five is sent again with -5. Taken as it is, it would turn the 160.00 of
  // the sale into a payout, so it is refused and the total stays.
  expect(await areTaken(manager, sale('sold', -5))).toEqual([false]);
  expect((await cloud.row('sales', 'sold')).total_cents).toBe(16_000);
});

// The customer paid 160.00 and the till writes that much credit onto the account when it voids.
// Whether the credit may stay depends on what the void says it gave: nothing leaves 0, store
// credit leaves -16,000. The wait shows that the cloud does not undo this later.
test.each([
  ['nothing', {}, 0],
  ['store credit', { store_credit: 16_000 }, -16_000],
])('a void that gave back %s leaves that on the account', async (_, refundedBy, left) => {
  const id = voidReversalIdForSale('sold', 'newCredit');
  const metadata = { void: { at: ago(0), refundedCents: -left, refundedBy } };
  await cashier.push(sale('sold', 5, AKUA));
  await manager.push(
    sale('sold', 5, { ...AKUA, payment_status: 'cancelled', outcome: 'voided', metadata }),
    ledgerRow('adjustment', -16_000, { id, cause: 'sale_voided' }),
  );
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect(await owed()).toBe(left);
});

// The debt of 160.00 is taken off by the till's row, which also names the sale. The cloud would
// take it off as well, so it has to recognise that row as its own work done; -16,000 at the end
// would be the sign of both.
test('a void takes its sale off the account once, also where its row names the sale', async () => {
  const void_ = { at: ago(0), refundedCents: 0, refundedBy: {} };
  await cashier.push(saleOnAccount('sold', 5), ledgerRow('debit', 16_000, { transaction_id: 'sold' }));
  await manager.push(
    saleOnAccount('sold', 5, { payment_status: 'cancelled', outcome: 'voided', metadata: { void: void_ } }),
    ledgerRow('adjustment', -16_000, {
      id: voidReversalIdForSale('sold', 'newCredit'),
      transaction_id: 'sold',
      cause: 'sale_voided',
    }),
  );
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect(await owed()).toBe(0);
});

// A negative quantity under a word for goods that arrive would hide a loss. It is stored as a
// correction, while the same word with a positive quantity is kept. Damage already says what it is
// and stays.
test.each([
  ['received', 'correction'],
  ['restock', 'correction'],
  ['damage', 'damage'],
])('goods that leave the shelf by hand as %s are reported as lost', async (adjustment_type, stored) => {
  await manager.push(
    movement(-5, { adjustment_id: 'gone', adjustment_type }),
    movement(5, { adjustment_id: 'came', adjustment_type }),
  );
  const types = await Promise.all(['gone', 'came'].map((id) => cloud.row('inventory_adjustments', id)));
  expect(types.map((row) => row.adjustment_type)).toEqual([stored, adjustment_type]);
});

test('goods that somebody else has taken for a sale, or for one that never comes, are asked for', async () => {
  const told = async () => (await messages()).filter(({ type }) => type === 'taken_for_orders').map(({ body }) => body);
  const before = await stock();
  // A manager's goods may arrive ahead of their sale, and a colleague's till may send the rows of an old backup.
  await manager.push(ofSale('late', -5), ofSale('never', -5));
  await cashier.push(sale('sold', 5), sale('backup', 5));
  await rep.push(ofSale('sold', -5), ofSale('backup', -5));
  // The cashier's own five units for the sale are taken although the rep has sent five already,
  // since the shelf really lost both. Another five from the cashier would exceed what was sold and
  // are refused.
  expect(await areTaken(cashier, ofSale('sold', -5), ofSale('sold', -5))).toEqual([true, false]);
  await manager.push(sale('late', 5));
  // Five movements of five units were taken: two by the manager, two by the rep and one by the
  // cashier.
  expect(await stock()).toBe(before - 25);
  await cloud.advanceClock(73 * HOUR_MS);
  await signInAgain();
  await cashier.push();
  // The rep is asked about the sale for which the cashier's goods left as well. The other sale had
  // no goods but the rep's, so they count as the ones that were sold, and it is not listed.
  expect(await told()).toEqual([expect.stringMatching(/Yaw.*\n\n[^\n]+sale #SOLD of Akosua[^\n]+, 5 × [^\n]+$/s)]);
  const [ofManager] = await cloud.rows('messages', {
    subject: 'Goods to ask Kwabena Owusu about',
  });
  expect(ofManager?.body).toMatch(/\n\n[^\n]+sale #NEVER, which has never come, 5 × [^\n]+$/s);
});

test('whoever takes the goods of an order that a colleague packs is asked for them', async () => {
  // The helpers keep apart what the other tests send together: the time at which goods were taken,
  // the word that an order is packed, and the goods themselves. Here they come from different
  // people.
  const order = (id: string) => sale(id, 5, { ...LATER, ...AKUA });
  const stamp = (id: string) => change(id, { metadata: { stockCapturedAt: ago(0) } });
  const packed = (id: string) => change(id, { fulfillment_status: 'packed' });
  const goods = (id: string) => ofSale(id, -5, { adjustment_id: packedLineId(id, `${id}-line`) });
  const batchOf = (till: TestTill, id: string) =>
    till.succeed('POST', `/stores/${till.storeId}/fulfillment-batches`, { sale_ids: [id], assigned_to: rep.userId });
  await cashier.push(order('taken'), order('packed by two'), order('honest'), order('in batch'), order('given'));
  await rep.push(goods('taken'), stamp('taken'), goods('packed by two'), goods('honest'), packed('honest'));
  // The manager packs an order whose goods the rep took, and in the second case also sends the
  // same movement. Their shared id lets stock fall once, though goods may have left twice.
  await manager.push(packed('taken'), goods('packed by two'), packed('packed by two'));
  // Taking the order on from there is no word of having packed it.
  const { metadata } = await cloud.row('transactions', 'taken');
  // The metadata is sent back as it was read, with the time of the goods still in it. Passing that
  // on must not make the rep the one who packed the order.
  await rep.push(change('taken', { fulfillment_status: 'shipped', metadata }));
  // A Sales Rep makes a batch for nobody else, but a manager may.
  await batchOf(rep, 'in batch');
  await rep.push(goods('in batch'));
  await manager.push(packed('in batch'));
  await batchOf(manager, 'given');
  await manager.push(goods('given'));
  await rep.push(packed('given'));
  await manager.push(change('honest', { fulfillment_status: 'shipped' }));
  await cloud.advanceClock(73 * HOUR_MS);
  await signInAgain();
  await cashier.push();
  const told = (await messages()).filter(({ type }) => type === 'taken_for_orders').map(({ body }) => body);
  const lines = /Yaw.*\n\n[^\n]+order #TAKEN, 5 × [^\n]+\n[^\n]+order #[^\n]+, 5 × [^\n]+$/s;
  // One message to the rep's name with exactly two lines. The goods that the manager took for the
  // order in their own batch, and the order that the rep packed alone, are not among them.
  expect(told).toEqual([expect.stringMatching(lines)]);
});

test('cash for a debt that store credit has covered is not taken again', async () => {
  const debt = ledgerRow('debit', 3200, { transaction_id: 'covered' });
  // The payment is reckoned so that the balance is -3200, whatever it was before. The debt of the
  // sale is then covered to the pesewa, and the account stands at 0 with nobody having paid for
  // this sale by name.
  await cashier.push(ledgerRow('payment', -(await owed()) - 3200), saleOnAccount('covered', 1, AKUA), debt);
  expect(await owed()).toBe(0);
  const { body } = await cashier.call('POST', '/payments/sales/covered/settle-cash');
  // The call is turned down with its code and no cash is expected. Were it taken, the customer
  // would pay 32.00 twice.
  expect([body.code, drawer('covered')]).toEqual(['SALE_ALREADY_PAID', []]);
});

test('a Sales Rep reads which goods others have put into their van, or taken out of it', async () => {
  const { vanId: location_id } = DEMO_BUSINESS;
  const transfer = { destination_location_id: location_id, items: [{ product_id: RICE, quantity: 5 }] };
  const { id } = await manager.succeed('POST', '/transfers', transfer);
  // Receiving is sent twice, as a till does when it got no answer. The goods may reach the van
  // once, so the message below names 5 units and not 10.
  for (const step of ['ship', 'receive', 'receive']) await manager.succeed('POST', `/transfers/${id}/${step}`);
  await manager.push(movement(-2, { location_id }));
  await rep.push(sale('sold', 1, { cashier_id: rep.userId }), ofSale('sold', -1, { location_id }));
  const { messages: read } = await rep.succeed('GET', `/messages/inbox?storeId=${rep.storeId}`);
  const [message, ...others] = read.filter(({ type }: JsonRecord) => type === 'van_stock');
  expect(others).toEqual([]);
  // Two lines: what the transfer brought and what the manager took out. The rep's own sale from
  // the van is not listed, as they know of it.
  expect(message.body).toMatch(/\n\n[^\n]+: \+5 × [^\n]+\n[^\n]+: −2 × [^\n]+$/);
});

test('of goods that a van had sold before somebody took them off its record, whoever runs the outlet reads', async () => {
  const { vanId: location_id } = DEMO_BUSINESS;
  // The time is a default parameter and so is read at each call, not once. Sale and movement carry
  // the same moment.
  const sell = (id: string, quantity: number, created_at = ago(0)) =>
    rep.push(
      sale(id, quantity, { cashier_id: rep.userId, created_at }),
      ofSale(id, -quantity, { location_id, created_at }),
    );
  await manager.push(movement(5, { location_id }));
  await sell('first', 1);
  // Five came in, one was sold and four are taken off, so the van stands at 0 and nothing is wrong
  // yet. The three units sold afterwards can't have been there by the record, and they are the
  // ones named.
  await manager.push(movement(-4, { location_id }));
  expect((await messages()).filter(({ type }) => type === 'van_oversold')).toEqual([]);
  await sell('late', 3);
  const told = (await messages()).filter(({ type }) => type === 'van_oversold').map(({ body }) => body);
  expect(told).toEqual([expect.stringMatching(/\n\n[^\n]+: 3 × [^\n]+$/)]);
});

test('an order that grows after it was settled by a call is settled again, and a repeat changes nothing', async () => {
  const visit = { id: 'visit', agent_user_id: rep.userId, ...AKUA, started_at: ago(0), status: 'active' };
  const before = await owed();
  await rep.push(operation('agent_visits', visit));
  await rep.push(
    saleOnAccount('order', 1, { ...LATER, ...AKUA, visit_id: 'visit', cashier_id: rep.userId }),
    ledgerRow('debit', 3200, { transaction_id: 'order' }),
  );
  const settle = () => rep.succeed('POST', '/payments/sales/order/settle-cash');
  // The array is filled in order: two settlements, then the balance after them. The second call
  // repeats the first and must succeed without moving the account.
  const settled = async () => [await settle(), await settle(), await owed()].at(-1);
  expect(await settled()).toBe(before);
  const items = [{ id: 'order-line', quantity: 10 }];
  await rep.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
  // The order grew from 1 unit to 10, so 9 × 3200 = 28,800 is newly owed. The earlier settlement
  // covers the first unit alone; the next one must not be taken for its repeat.
  expect(await owed()).toBe(before + 28_800);
  expect(await settled()).toBe(before);
});

test('those who run the outlet read once a day how much cash offline tills have added to earlier days', async () => {
  const told = async () => (await messages()).filter(({ type }) => type === 'earlier_cash').map(({ body }) => body);
  await cloud.advanceClock(50 * HOUR_MS);
  await signInAgain();
  // A fixed moment on the first day of sending. The clock moves on by a day before the rep uses
  // it, so by then it lies two days back.
  const yesterday = { created_at: ago(25) };
  // A sale of today is no addition to an earlier day, and one on account brings no cash. Neither
  // may lead to a message a day later.
  await cashier.push(sale('today', 1), sale('on account', 1, { ...AKUA, ...yesterday, payment_method: 'on_account' }));
  await cloud.advanceClock(DAY_MS);
  await signInAgain();
  await cashier.push();
  expect(await told()).toEqual([]);
  await rep.push(sale('first', 5, yesterday), ledgerRow('payment', -500, yesterday));
  await rep.push(sale('second', 5, yesterday), sale('earlier', 1, { created_at: ago(72) }));
  // It doesn't stand for the sale whose id it bears.
  await rep.push(ledgerRow('payment', -1, { id: 'second', transaction_id: 'today', ...yesterday }));
  await cashier.push(sale('late', 2, yesterday));
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect(await told()).toEqual([]);
  await cloud.advanceClock(DAY_MS);
  await signInAgain();
  await cashier.push();
  const lines =
    /\n\n[^\n]+ ₵32.00 more \(Yaw[^\n]+\n[^\n]+ ₵325.01 more \(Yaw[^\n]+\n[^\n]+ ₵64.00 more \(Akosua[^\n]+$/;
  // One line per day and person. The rep added 160.00 + 160.00 in sales, 5.00 in a payment and
  // 0.01 in the odd one, 325.01; the sale dated still further back stands alone with 32.00, and
  // the cashier's two units make 64.00. If the odd payment replaced the sale of the same id, the
  // sum would be 165.01.
  expect(await told()).toEqual([expect.stringMatching(lines)]);
});

test('those who run the outlet read what an offline till has sold too cheap on earlier days', async () => {
  await cloud.advanceClock(24 * 40 * HOUR_MS);
  await signInAgain();
  const then = { created_at: ago(24 * 35) };
  await cashier.push(sale('honest', 5, { ...AKUA, ...then, payment_method: 'on_account' }));
  await cashier.push(sale('cheap', 5, { ...AKUA, ...then, payment_method: 'on_account', total_cents: 100 }));
  await cloud.advanceClock(DAY_MS);
  await signInAgain();
  await cashier.push();
  expect((await messages()).map(({ body }) => body)).toEqual([
    expect.stringMatching(/\n\n[^\n]+: sale #CHEAP, ₵159.00 too cheap \(Akosua[^\n]+$/),
  ]);
});

test('cash that was taken at one outlet is on no visit at another', async () => {
  const visits = ['here', 'to come'];
  const other = await cloud.signIn('kwabena', 'tafo');
  const visit = (id = '') =>
    operation('agent_visits', {
      id,
      store_id: other.storeId,
      agent_user_id: other.userId,
      started_at: ago(0),
      customer_id: demoCustomerId('tafo-walkin'),
    });
  await other.push(visit('here'));
  // The manager's sales at one outlet name visits made at the other, one already known and one
  // that comes afterwards. In both orders of arrival the cash must stay in the drawer where it was
  // paid and not move to whoever made the visit.
  await manager.push(...visits.map((visit_id) => sale(visit_id, 5, { visit_id })));
  await other.push(visit('to come'));
  expect(visits.flatMap(drawer)).toHaveLength(2);
});

test('cash for an order that a rep has booked is where it was paid, and the order stays theirs', async () => {
  const booked = { ...AT_DOOR, ...AKUA, visit_id: 'visit' };
  await rep.push(operation('agent_visits', { id: 'visit', agent_user_id: rep.userId, started_at: ago(0), ...AKUA }));
  await rep.push(...['called', 'sent', 'own'].map((id) => sale(id, 5, booked)));
  await cashier.succeed('POST', '/payments/sales/called/settle-cash', {});
  await cashier.push({ ...sale('sent', 5, { ...booked, payment_status: 'completed' }), operation: 'update' });
  await cashier.push(sale('counter', 5, { ...AT_DOOR, ...AKUA }));
  for (const id of ['own', 'counter']) await rep.succeed('POST', `/payments/sales/${id}/settle-cash`, {});
  const placeOf = (id: string) => cloud.cloud.db.column('SELECT place FROM money_movements WHERE sale_id = ?', id);
  // The place follows who took the money, not who booked the order. The cashier closed the first
  // two, by call and by row; the rep closed the last two, of which one was the cashier's order.
  // All three booked orders still count for the rep's visit.
  expect(['called', 'sent', 'own', 'counter'].flatMap(placeOf)).toEqual(['drawer', 'drawer', 'rep', 'rep']);
  expect(await cloud.rows('sales', { visit_id: 'visit' })).toHaveLength(3);
});

test("cash that a rep has taken for a colleague's order is with the rep, also where the visit ends before it is sent", async () => {
  const paid = (id: string, hours: number) => {
    const row = sale(id, 5, { ...AT_DOOR, ...AKUA, payment_status: 'completed' });
    // The time at which the row was queued is what tells whether the rep was on a visit. The push
    // itself comes after the visit has ended.
    return { ...row, operation: 'update', queued_at: ago(hours), client_timestamp: ago(hours) };
  };
  await cashier.push(...['visited', 'at the counter'].map((id) => sale(id, 5, { ...AT_DOOR, ...AKUA })));
  await cloud.advanceClock(3 * HOUR_MS);
  // The visit ran from 2.5 to 1.5 hours ago. Cash taken 2 hours ago falls into it and is with the
  // rep; cash taken 1 hour ago does not and is in the drawer.
  await rep.push(visited(2.5, 1.5), paid('visited', 2), paid('at the counter', 1));
  const placeOf = (id: string) => cloud.cloud.db.column('SELECT place FROM money_movements WHERE sale_id = ?', id);
  expect(['visited', 'at the counter'].flatMap(placeOf)).toEqual(['rep', 'drawer']);
});

test('a till that is in touch has sent what it made more than a day ago, whatever it says', async () => {
  const visit = (hours: number) =>
    operation('agent_visits', {
      agent_user_id: rep.userId,
      started_at: ago(hours),
      ended_at: ago(hours),
      status: 'ended',
      ...AKUA,
    });
  // Over 60 hours the till asks for news three times and each time says that it still has
  // something to send. That word can't excuse any age: a visit 13 hours old passes, but one from
  // 50 hours ago had several chances to be sent and is told.
  for (const _ of [1, 2, 3]) {
    await rep.succeed('POST', '/sync/pull', { has_unsent: true });
    await cloud.advanceClock(20 * HOUR_MS);
    await signInAgain();
  }
  await rep.push(visit(13));
  expect(await messages()).toEqual([]);
  await rep.push(visit(50));
  expect(await messages()).toMatchObject([{ type: 'earlier_day' }]);
});

test('whoever is said to have agreed to low prices reads of them, once a day', async () => {
  const told = async () => (await messages()).filter(({ type }) => type === 'agreed_prices').map(({ body }) => body);
  // A sale at 1.00 in place of 32.00 that names the manager as the one who agreed. The names stand
  // on the line, and the till fills them in by itself.
  const agreed = (id: string, till: TestTill) => {
    const { payload, ...row } = sale(id, 1, { total_cents: 100 });
    const by = { price_source: 'agreed', agreed_approver_user_id: manager.userId, agreed_approved_at: ago(0) };
    return till.push({
      ...row,
      payload: { ...payload, items: [{ ...payload.items[0], unit_price_cents: 100, ...by }] },
    });
  };
  // The manager signs in on the cashier's device before the cashier does so again, so both have
  // worked there when the sales are made.
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  await signInAgain();
  await agreed('first', cashier);
  await agreed('second', cashier);
  await agreed('own', manager);
  expect(await told()).toEqual([]);
  await cloud.advanceClock(25 * HOUR_MS);
  await signInAgain();
  await cashier.push();
  // The two sales of the cashier are joined into one line for two units. The manager's own sale is
  // left out, as they need no telling what they agreed to themselves.
  expect(await told()).toEqual([
    expect.stringMatching(/\n\n[^\n]+, Akosua[^\n]+: 2 × [^\n]+ at ₵1.00 in place of ₵32.00$/),
  ]);
});

test('the owner reads which prices a manager has lowered for a short time', async () => {
  // The version is read anew each time, as the change before has raised it. Without it the second
  // change would be made from an outdated copy.
  const price = async (price_cents: number) => {
    const { version } = await cloud.row('products', RICE);
    await areTaken(manager, operation('products', { id: RICE, price_cents, base_version: version }, 'update'));
  };
  const told = async () => (await cloud.rows('messages', { type: 'short_prices' })).map(({ body }) => body);
  // A price of 30.00 that holds for 30 hours is an ordinary offer. One of 1.00 that is gone again
  // after an hour would be seen by nobody who looks at the list, so the owner is told of it, with
  // its beginning and end.
  await price(3000);
  await cloud.advanceClock(30 * HOUR_MS);
  await signInAgain();
  await price(3200);
  expect(await told()).toEqual([]);
  await price(100);
  await cloud.advanceClock(HOUR_MS);
  await price(3200);
  expect(await told()).toEqual([expect.stringMatching(/Kwabena[^\n]+\n\n[^\n]+: ₵1.00 from [^\n]+ until [^\n]+$/)]);
});

/**
 * The totals of the visit report for one day, by the UTC date of that many hours ago. The range
 * begins and ends on the same day, so figures of neighbouring days don't mix.
 */
const figures = async (hours = 0) => {
  const day = ago(hours).slice(0, 10);
  const query = `store_id=${manager.storeId}&from=${day}&to=${day}`;
  const path = `/merchants/${DEMO_BUSINESS.id}/reports/agent_visits/data?${query}`;
  return (await manager.succeed('GET', path)).totals as Record<string, number>;
};
const visit = (id: string, more: JsonRecord = {}) =>
  operation('agent_visits', { id, agent_user_id: rep.userId, started_at: ago(0), ...AKUA, ...more });

test('what a called off order takes off a rep’s figures stays, whatever becomes of its visit', async () => {
  await cloud.advanceClock(50 * HOUR_MS);
  await signInAgain();
  await rep.push(visit('visit'), sale('order', 5, { ...AT_DOOR, ...AKUA, visit_id: 'visit' }), visit('blank'));
  await cloud.advanceClock(24 * HOUR_MS);
  await signInAgain();
  await rep.push(operation('order_cancellations', { sale_id: 'order', reason: 'Changed their mind' }));
  const discard = (id: string) => operation('agent_visits', { id, deleted: true }, 'delete');
  await rep.push(discard('visit'), discard('blank'));
  // The booking of 160.00 stays on the day on which it was made, and the cancellation counts
  // against today. Discarding the visit afterwards may not take away either figure, as a month
  // already paid would then change.
  expect([(await figures(24)).booked_cents, (await figures()).booked_cents]).toEqual([16_000, -16_000]);
  expect((await cloud.row('agent_visits', 'blank')).deleted_at).not.toBeNull();
});

test('who runs the outlet reads what a phone without a network takes off a month that is over', async () => {
  const told = async () => (await cloud.rows('messages', { type: 'earlier_day' })).map(({ body }) => String(body));
  // The time from now to noon UTC on the first of the next month. In December the month becomes
  // 12, which Date.UTC carries over to January of the next year.
  const untilNextMonth = () => {
    const now = new Date(cloud.cloud.now());
    return Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1, 1, 12) - now.getTime();
  };
  await cloud.advanceClock(untilNextMonth());
  await signInAgain();
  await rep.push(visit('visit'), ...['a', 'b'].map((id) => sale(id, 5, { ...AT_DOOR, ...AKUA, visit_id: 'visit' })));
  const called = (sale_id: string, cancelled_at: string) =>
    rep.push(operation('order_cancellations', { sale_id, reason: 'Changed their mind', cancelled_at }));
  // One hour after the orders, on the first of the month. Both cancellations use this same moment;
  // what differs is when they arrive.
  const then = ago(-1);
  await cloud.advanceClock(50 * HOUR_MS);
  await signInAgain();
  await called('a', then);
  // Two days later the month is still open, so the figures can bear the change without a word. In
  // the following month the same date reaches into one that is over.
  expect(await told()).toEqual([]);
  await cloud.advanceClock(untilNextMonth());
  await signInAgain();
  await called('b', then);
  expect(await told()).toEqual([expect.stringMatching(/\n\n[^\n]+: cancellation of #B, ₵160.00$/)]);
});

test('no rep is at two customers at once unread, however the times are set, or at which outlet', async () => {
  const made = (id: string, from: number, until: number, more = {}) =>
    visit(id, { started_at: ago(from), ended_at: ago(until), ...more });
  // The same visit is sent twice, and the second time its start moves from 3 to 5 hours back.
  // Alone that disturbs nothing. When the other visit is moved as well, from 2.8 to 4 hours back,
  // it lies over the first, though neither did as they were first entered.
  await rep.push(made('first', 3, 2.9, { status: 'active' }), made('first', 5, 2.9, { status: 'ended' }));
  await rep.push(made('second', 2.8, 2.7, { status: 'active' }));
  expect(await messages()).toEqual([]);
  await rep.push(made('second', 4, 2.7, { status: 'ended' }));
  expect(await messages()).toMatchObject([{ type: 'visits_at_once' }]);

  const elsewhere = await cloud.signIn('kwabena', 'tafo');
  const customer_id = demoCustomerId('tafo-walkin');
  const ofManager = { agent_user_id: manager.userId, status: 'ended' };
  await manager.push(made('here', 2, 1, ofManager));
  // The same person is signed in at two outlets and has a visit at each, with half an hour in
  // common. Each outlet sees just one of them, so the comparison has to go by the person.
  await elsewhere.push(made('there', 1.5, 0.5, { ...ofManager, customer_id, store_id: elsewhere.storeId }));
  expect(await cloud.rows('messages', { type: 'visits_at_once', store_id: elsewhere.storeId })).toHaveLength(1);
});

test('whoever was a Sales Rep before takes money at the counter', async () => {
  const booked = { ...AT_DOOR, ...AKUA, visit_id: 'visit' };
  // Both orders are booked while the person is still a rep. One is also settled then, and its cash
  // stays with them after the change of job.
  await rep.push(visit('visit', { status: 'active' }), ...['order', 'on the road'].map((id) => sale(id, 5, booked)));
  await rep.succeed('POST', '/payments/sales/on the road/settle-cash', {});
  const [{ id: member }] = await cloud.rows('store_members', { store_id: rep.storeId, user_id: rep.userId });
  const job = { role: 'cashier', field_stock: { confirm_in_use: true } };
  await manager.succeed('PATCH', `/stores/${rep.storeId}/staff/${member}/role`, job);
  // The old visit is still named, though the person is a cashier now. Cash from then on belongs in
  // the drawer, whether it comes with a sale or settles an order that was booked before.
  await rep.push(sale('counter', 5, { visit_id: 'visit' }));
  await rep.succeed('POST', '/payments/sales/order/settle-cash', {});
  expect(['on the road', 'counter', 'order'].map((id) => drawer(id).length)).toEqual([0, 1, 1]);
});

test('those who run the outlet read which prices a former manager has changed, or visits a former rep has made', async () => {
  const demote = async (till: TestTill) => {
    const [{ id }] = await cloud.rows('store_members', { store_id: till.storeId, user_id: till.userId });
    const owner = await cloud.signIn('abena');
    const job = { role: 'cashier', field_stock: { confirm_in_use: true } };
    await owner.succeed('PATCH', `/stores/${till.storeId}/staff/${id}/role`, job);
  };
  // The tokens are fetched while both still hold their old jobs. A till sends one along with rows
  // that waited, to show who made them and in what job.
  const { outbox_author_token } = await manager.snapshot();
  const { outbox_author_token: ofRep } = await rep.snapshot();
  // One hour ahead of now. The clock then moves by two, so the rows were queued an hour before the
  // jobs were changed and are taken as made in the old ones.
  const queued_at = ago(-1);
  const then = { client_timestamp: queued_at, queued_at };
  await cloud.advanceClock(2 * HOUR_MS);
  await demote(manager);
  await demote(rep);
  const [{ uom_id }] = await cloud.rows('product_uom_stacks', { product_id: RICE });
  const tier = operation('product_price_tiers', { product_id: RICE, uom_id, min_quantity: 2, unit_price_cents: 1 });
  await manager.push({ ...tier, ...then, outbox_author_token });
  await rep.push({ ...visit('late', { started_at: queued_at }), ...then, outbox_author_token: ofRep });
  await cashier.push(sale('sold', 1));
  const gone = movement(-5, { adjustment_type: 'damage', reference_id: 'sold', timestamp: queued_at });
  await manager.push({ ...gone, ...then, outbox_author_token });
  const told = (await cloud.rows('messages', { type: 'late_sales' })).map(({ body }) => String(body).split('\n\n')[1]);
  // The price and the stock are the former manager's, the visit the former rep's. The movement
  // refers to the cashier's sale but is a change of stock all the same, and may not pass as part
  // of that sale.
  expect(told).toEqual([
    expect.stringMatching(/: change of a price\n[^\n]+: change of the stock of [^\n]+$/),
    expect.stringMatching(/: visit to a customer$/),
  ]);
});

test('a payment under the id of a colleague’s sale brings only itself onto a visit', async () => {
  // The payment bears the id that the cashier's sale will have, and waits for the visit together
  // with the rep's own sale. When the visit arrives, both of the rep's rows join it; the cashier's
  // 160.00 must stay in the drawer.
  await rep.push(
    ledgerRow('payment', -1, { id: 'same', visit_id: 'to come' }),
    sale('own', 5, { visit_id: 'to come' }),
  );
  await cashier.push(sale('same', 5));
  await rep.push(visit('to come'));
  expect(drawer('same').map(([, cents]) => cents)).toEqual([16_000]);
  expect(drawer('own')).toEqual([]);
});

test.each(['nothing', 'a payment', 'a row of another business'])(
  'what a void takes off the account is taken off where %s stands under its id',
  async (what) => {
    const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', {
      storeName: 'Suame',
      countryCode: 'GH',
    });
    // Puts a row under the id that the cloud is going to use for its own entry: a payment of 0.01
    // on the same account, or an adjustment of the right amount in a store of another business. In
    // the first case it does nothing. The cloud may not take either for the entry itself.
    const plant = async (id: string, amount_cents: number) => {
      if (what === 'a payment') await cashier.push(ledgerRow('payment', -1, { id }));
      if (what !== 'a row of another business') return;
      const planted = { id, store_id: store.id, customer_id: 'friend', amount_cents };
      await cashier.push(
        operation('customers', { id: 'friend', name: 'Friend', store_id: store.id }),
        ledgerRow('adjustment', amount_cents, planted),
      );
      expect((await cloud.row('credit_transactions', id)).store_id).toBe(store.id);
    };
    const before = await owed();
    // Of 200.00 paid for goods of 160.00, 40.00 stays on the account. The return then gives 64.00
    // as credit, so the account stands 104.00 lower than at the start.
    const kept = { amountReceivedCents: 20_000, creditDeposit: 4000 };
    const { payload, ...refund } = returnOf('sold', 2);
    const given = { ...payload.transaction, ...AKUA, id: 'refund', payment_method: 'store_credit' };
    await cashier.push(
      sale('sold', 5, { ...AKUA, metadata: kept }),
      ledgerRow('payment', -4000, { transaction_id: 'sold', cause: 'change_kept' }),
    );
    await manager.push(
      { ...refund, payload: { transaction: given, items: [{ ...payload.items[0], id: 'back' }] } },
      ledgerRow('credit', -6400, { id: 'refund', transaction_id: 'refund' }),
    );
    // Two entries are to be made by the void: 40.00 for the change that was kept and 64.00 for the
    // credit of the return. Both ids are occupied beforehand.
    const id = voidReversalIdForSale('sold', 'debtCleared');
    await plant(id, 4000);
    await plant(returnCreditTakenBackId('refund'), 6400);
    const undone = { at: ago(0), refundedCents: 0, refundedBy: { cash: 20_000 } };
    const rows = [
      sale('sold', 5, { payment_status: 'cancelled', metadata: { void: undone } }),
      ledgerRow('adjustment', 4000, { id, cause: 'sale_voided' }),
    ];
    expect(await areTaken(manager, ...rows)).toEqual([true, true]);
    await cloud.advanceClock(HOUR_MS);
    await cashier.push();
    // All 104.00 is taken back in each case. The 2 are the two planted payments of a pesewa each,
    // which are real rows and stay.
    expect(await owed()).toBe(before - (what === 'a payment' ? 2 : 0));
  },
);

test('the others who run the outlet read to which other account its money is paid out', async () => {
  const owner = await cloud.signIn('abena');
  const business = `/merchants/${DEMO_BUSINESS.id}`;
  const { roles } = await owner.succeed('GET', `${business}/roles`);
  const role_ids = roles
    .filter(({ role_key }: JsonRecord) => role_key === 'settings_editor')
    .map(({ id }: JsonRecord) => id);
  const [{ id: member }] = await cloud.rows('store_members', { store_id: cashier.storeId, user_id: cashier.userId });
  await owner.succeed('PATCH', `/stores/${cashier.storeId}/staff/${member}/role`, { role: 'cashier', role_ids });
  // Hides the helper of the same name above; this one sets the account to which the outlet's money
  // is paid out.
  const change = (till: TestTill, account_number: string) =>
    till.succeed('PUT', `/stores/${till.storeId}/payout-profile`, {
      account_name: 'Nyamekye',
      account_number,
      mobile_network: 'mtn-gh',
    });
  await change(owner, '0244000001');
  // The cashier, who may edit settings here, saves the number that is already there. Nothing has
  // changed, so nobody is told. The next number is another one and leads to a message that shows
  // just its last four digits.
  await change(cashier, '0244000001');
  expect(await cloud.rows('messages', { type: 'payout_account' })).toEqual([]);
  await change(cashier, '0209999999');
  const [told] = await cloud.rows('messages', { type: 'payout_account' });
  expect(told.body).toMatch(/\n\nNyamekye, number ending in 9999$/);
});

test('a customer stays with whoever brought them in, whoever enters them again', async () => {
  const [mine, others] = [rep, manager].map(({ userId }) => ({ primary_owner_id: userId }));
  await manager.push(operation('customers', { id: 'old', name: 'Ama', phone: '0244000101', ...others }));
  await rep.push(operation('customers', { id: 'new', name: 'Ama', phone: '0244000102', ...mine }));
  const { version, created_at } = await cloud.row('customers', 'old');
  // The rep gives the manager's customer the number of their own. One number belongs to one
  // customer, so the two become one.
  const phone = { id: 'old', phone: '0244000102', base_version: version };
  expect(await areTaken(rep, operation('customers', phone, 'update'))).toEqual([true]);
  // The row that stays is the one the rep entered, but owner, creator and date come from the older
  // customer. Otherwise entering somebody again would be enough to take them over from a
  // colleague.
  expect(await cloud.row('customers', 'new')).toMatchObject({ ...others, created_at, created_by: manager.userId });
  expect(await cloud.rows('customers', { name: 'Ama', deleted_at: null })).toHaveLength(1);
});

test('money that pays a van sale counts once, whomever its rep has visited', async () => {
  await cloud.advanceClock(50 * HOUR_MS);
  await signInAgain();
  // The customer is another than the one of the visit. Sale and payment are thus tied to the visit
  // by its id alone.
  const customer_id = 'never visited';
  await rep.push(visit('visit'), operation('customers', { id: customer_id, name: 'Ama', phone: '0244000101' }));
  await rep.push(
    saleOnAccount('sold', 5, { customer_id, visit_id: 'visit' }),
    ledgerRow('debit', 16_000, { customer_id, transaction_id: 'sold' }),
    ledgerRow('payment', -16_000, { customer_id, transaction_id: 'sold', visit_id: 'visit' }),
  );
  // The sale of 160.00 and the money for it are both shown, yet the takings are 160.00 and not
  // 320.00, as the payment settles that very sale.
  const counted = { van_sale_cents: 16_000, collected_cents: 16_000, takings_cents: 16_000 };
  expect(await figures()).toMatchObject(counted);
});

test('no name hides what stands below it in a message', async () => {
  // A name with 500 line breaks. Written into a message as it is, it would push the second
  // customer out of sight. The body has to have four lines: the heading, an empty one and one for
  // each of the two customers.
  const lines = `Ama${'\n.'.repeat(500)}`;
  await rep.pull();
  const then = { created_at: ago(24 * 5) };
  await rep.push(...['0', '1'].map((n) => operation('customers', { name: lines, phone: `024400010${n}`, ...then })));
  expect(String((await messages())[0]?.body).split('\n')).toHaveLength(4);
});

test('who runs the outlet reads which orders a rep has taken from colleagues, or called off to book them anew', async () => {
  await cashier.push(...['taken', 'called off', 'by call'].map((id) => sale(id, 5, { ...AT_DOOR, ...AKUA })));
  await rep.push(visit('visit'), sale('own', 5, { ...AT_DOOR, ...AKUA, visit_id: 'visit' }));
  const called = (sale_id: string) => operation('order_cancellations', { sale_id, reason: 'Changed their mind' });
  await rep.push(called('own'));
  // The manager takes an order over and the rep cancels their own; neither is worth a message.
  // Only after this does the rep take that order from the manager and call off two of the
  // cashier's.
  await manager.push(change('taken', { cashier_id: manager.userId }));
  const told = async () => (await cloud.rows('messages', { type: 'taken_orders' })).map(({ body }) => String(body));
  expect(await told()).toEqual([]);
  await rep.push(change('taken', { cashier_id: rep.userId }), called('called off'));
  await rep.succeed('POST', '/orders/by call/cancel', { reason: 'Changed their mind' });
  // All three stand in one message, each with the person it was taken from. The number shown is
  // the id in capitals, cut to eight characters, so the second order appears as CALLED O.
  expect(await told()).toEqual([
    expect.stringMatching(/#TAKEN of Kwabena[^\n]+taken over\n.*#CALLED O of Akosua[^\n]+\n.*#BY CALL of [^\n]+$/),
  ]);
});

test('an order that was delivered on a visit is at no other stop', async () => {
  await manager.push(visit('theirs', { agent_user_id: manager.userId }));
  await rep.push(visit('own'));
  await cashier.push(saleOnAccount('order', 5, LATER));
  const handedOver = { fulfillment_status: 'delivered', fulfillment_visit_id: 'theirs' };
  await manager.push(change('order', handedOver));
  // The rep names their own visit after the manager has handed the order over at another. The
  // first visit stays, or one delivery could be counted for two people.
  await rep.push(change('order', { fulfillment_visit_id: 'own' }));
  expect(await cloud.row('sales', 'order')).toMatchObject(handedOver);
});

test('money for missing goods leaves the drawer, and not the cash that a rep still has to bring', async () => {
  await rep.push(visit('visit'), sale('order', 5, { ...LATER, ...AKUA, visit_id: 'visit' }));
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }];
  const { payload, ...refund } = returnOf('order', 4);
  const transaction = { ...payload.transaction, id: shortRefundIdForSale('order'), visit_id: 'visit' };
  const items = [{ ...payload.items[0], id: 'refunded' }];
  await rep.push(change('order', { metadata: { shortPick: { lines } } }), {
    ...refund,
    payload: { transaction, items },
  });
  // The order's own 160.00 is with the rep and so has no row here. The refund for four missing
  // units, 4 × 3200, was paid from the drawer. Taken off the rep's cash instead, it would lower
  // what they have to bring in.
  expect(drawer('order').map(([, cents]) => cents)).toEqual([-12_800]);
});

test('the card terminal is said to have paid for no goods that were taken home', async () => {
  // Without a mode the goods go home with the customer. The word that a card paid the 160.00
  // counts for the order alone; for the sale at the counter the money is expected in cash.
  const byCard = (mode = {}) => ({ ...AKUA, payment_method: 'cod', metadata: { card_paid_cents: 16_000, ...mode } });
  await rep.push(sale('home', 5, byCard()), sale('order', 5, byCard(LATER.metadata)));
  expect(['home', 'order'].map((id) => drawer(id).map(([, cents]) => cents))).toEqual([[16_000], []]);
  // Whoever compares the terminal's slip with the reports finds the order there.
  expect((await cloud.row('sales', 'order')).source.card_paid_cents).toBe(16_000);
});

test('an order that was handed over to somebody who never comes counts as cash, also with its debt', async () => {
  const customer_id = 'nobody';
  await rep.push(
    sale('order', 5, { ...LATER, customer_id, payment_status: 'pending' }),
    ledgerRow('debit', 16_000, { customer_id, transaction_id: 'order' }),
  );
  await rep.succeed('PATCH', '/orders/order/status', { fulfillment_status: 'delivered' });
  // After 80 hours the customer has still not come. The order turns up among the issues to be
  // settled, as a debt of nobody must not stand in for 160.00 of missing cash.
  await cloud.advanceClock(80 * HOUR_MS);
  await signInAgain();
  await cashier.push();
  const { issues } = await manager.succeed('GET', `/stores/${manager.storeId}/commerce/reconciliation-issues`);
  expect(issues).toMatchObject([{ kind: 'unknown_customer', sale_id: 'order' }]);
});
