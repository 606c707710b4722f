// What a till says of others' facts, and the cloud knows itself.

import { expect, test } from 'vitest';
import { seededUuid } from '#lib/seeded-ids.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, toIso } from '#lib/time.ts';
import { voidReversalIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { refundsOf } from '#lib/trade/money/refunds.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { DEMO_PEOPLE, demoCustomerId, demoProductId, useTestCloud } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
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
 * The tests reuse ids such as `sold`, so they rely on not meeting each other's rows.
 */
const cloud = useTestCloud();
const OTHER_GOODS = demoProductId('NP-102');

/**
 * A negative change takes goods out for the sale `sold`, which most tests push first. No fixed
 * movement id is given, so two calls stand for two separate movements.
 */
const ofSale = (change: number, more = {}) =>
  movement(change, { reference_type: 'sale', reference_id: 'sold', ...more });
const back = (change: number, type: 'void' | 'return', more = {}) =>
  movement(change, { adjustment_type: 'correction', reference_type: type, reference_id: 'sold', ...more });
/**
 * A return has an id of its own, so the sale is named only in the metadata. A test that passes
 * another `reference_id` keeps that link, because `more` replaces just the keys it holds.
 */
const returned = (change: number, more = {}) =>
  back(change, 'return', { reference_id: 'refused', metadata: { originalTransactionId: 'sold' }, ...more });
/**
 * A fixed movement id makes separate pushes the same movement. In the table below, two plain
 * movements of -5 end in a refusal, while two with this id are both taken and move 5 in all.
 */
const packed = { adjustment_id: seededUuid('packed') };
/**
 * Holds a whole `metadata` object, so spreading it beside another `metadata` lets the last one
 * win. Tests that need more keys spread `later.metadata` instead.
 */
const later = { metadata: { fulfillmentMode: 'deliver_later' } };

type Outcome = 'taken' | 'refused' | 'waits';

const outcomes = (results: { success: boolean; retriable?: boolean; code?: string }[]): Outcome[] =>
  results.map(({ success, retriable }) => {
    if (success) return 'taken';
    // A failure without `retriable` counts as refused. Only one that is marked as retriable waits.
    return retriable ? 'waits' : 'refused';
  });

// Each case lists movements with the outcome expected of each, then the net change in stock. They
// go up in one push after a sale of 5, so a later row is judged with the earlier ones in place: -2
// and -3 use up the five, whereas a second -5 finds nothing left.
test.each<[string, [PushedOperation, Outcome][], moved: number]>([
  [
    'what was sold, in two movements',
    [
      [ofSale(-2), 'taken'],
      [ofSale(-3), 'taken'],
    ],
    -5,
  ],
  [
    'what was sold, twice',
    [
      [ofSale(-5), 'taken'],
      [ofSale(-5), 'refused'],
    ],
    -5,
  ],
  ['more than was sold', [[ofSale(-6), 'refused']], 0],
  [
    'one movement that comes again',
    [
      [ofSale(-5, packed), 'taken'],
      [ofSale(-5, packed), 'taken'],
    ],
    -5,
  ],
  ['other goods than were sold', [[ofSale(-1, { product_id: OTHER_GOODS }), 'refused']], 0],
  ['goods of a sale that is still to come', [[ofSale(-1, { reference_id: 'later' }), 'waits']], 0],
  [
    'goods put back from a sale that stands',
    [
      [ofSale(-5), 'taken'],
      [back(5, 'void'), 'waits'],
    ],
    -5,
  ],
  [
    'goods exchanged for their like',
    [
      [returned(2), 'taken'],
      [returned(-2), 'taken'],
    ],
    0,
  ],
  ['goods taken out in exchange for nothing', [[returned(-2), 'waits']], 0],
  ['more goods brought back than were sold', [[returned(6), 'refused']], 0],
])('a cashier moves %s', async (_, rows, moved) => {
  const till = await cloud.signIn();
  const stock = async () => (await cloud.rows('inventory', { store_id: till.storeId, product_id: RICE }))[0].quantity;
  // Read before the sale is pushed. Cases whose movements are refused or wait still expect 0,
  // which shows that the sale alone moves no stock.
  const before = await stock();
  await till.push(sale('sold', 5));
  expect(outcomes(await till.push(...rows.map(([row]) => row)))).toEqual(rows.map(([, outcome]) => outcome));
  expect((await stock()) - before).toBe(moved);
});

test('an order that two tills packed left the shelf with the first, which a count in between has seen', async () => {
  const [till, other] = [await cloud.signIn(), await cloud.signIn('kwabena', 'adum', 'O4_WEB')];
  const ago = (minutes: number) => toIso(Date.now() - minutes * MINUTE_MS);
  // The count of 140 lies 20 minutes back, between the two packing times used below.
  const counted = { counted_quantity: 140, counted_at: ago(20) };
  await till.push(saleOnAccount('sold', 5, later));
  await other.push(movement(-3, { adjustment_type: 'recount', metadata: counted }));
  const stock = async () => (await cloud.rows('inventory', { store_id: till.storeId, product_id: RICE }))[0].quantity;
  // Packed 10 minutes ago, after the count, so the goods were still among the 140: 140 - 5 = 135.
  await other.push(ofSale(-5, { ...packed, timestamp: ago(10) }));
  expect(await stock()).toBe(135);
  // The same movement, now with a time before the count. The earlier time holds, so the 140 had
  // already been counted without these goods and nothing more comes off.
  await till.push(ofSale(-5, { ...packed, timestamp: ago(30) }));
  expect(await stock()).toBe(140);
  // Sending the later time again must not bring the 135 back, so the result does not depend on
  // which till speaks last.
  await other.push(ofSale(-5, { ...packed, timestamp: ago(10) }));
  expect(await stock()).toBe(140);
});

test('goods of a sale that was voided here and returned there were back before the count that follows', async () => {
  const [till, other] = [await cloud.signIn('kwabena'), await cloud.signIn('kwabena', 'adum', 'O4_WEB')];
  const ago = (minutes: number) => toIso(Date.now() - minutes * MINUTE_MS);
  const sold = sale('sold', 3, { created_at: ago(60), updated_at: ago(60) });
  // One of the three bags comes back by this return, which leaves two for the void to put back.
  const taken = returnOf('sold', 1);
  await other.push(sold, ofSale(-3, { timestamp: ago(60) }));
  await other.push(taken, returned(1, { reference_id: taken.payload.transaction.id, timestamp: ago(50) }));
  const counted = { counted_quantity: 140, counted_at: ago(20) };
  await other.push(movement(-3, { adjustment_type: 'recount', metadata: counted }));
  // The line broke between the void and its goods.
  await till.push(sale('sold', 3, { payment_status: 'cancelled', outcome: 'voided', updated_at: ago(40) }));
  // The void is dated 40 minutes ago and the count 20, so the two bags it gives back were on the
  // shelf when 140 were counted. Adding them on top would give 142.
  expect((await cloud.rows('inventory', { store_id: till.storeId, product_id: RICE }))[0].quantity).toBe(140);
});

test('goods that one till put back with a void and another with a return came once, before the count between them', async () => {
  const [till, other] = [await cloud.signIn('kwabena'), await cloud.signIn('kwabena', 'adum', 'O4_WEB')];
  const ago = (minutes: number) => toIso(Date.now() - minutes * MINUTE_MS);
  const sold = sale('sold', 3, { created_at: ago(60), updated_at: ago(60) });
  const taken = returnOf('sold', 3);
  await till.push(sold, ofSale(-3, { timestamp: ago(60) }));
  // The return puts its three bags back 10 minutes ago, after the count, while the void below puts
  // the same three back 40 minutes ago, before it.
  await other.push(taken, returned(3, { reference_id: taken.payload.transaction.id, timestamp: ago(10) }));
  await till.push(
    ofSale(3, { reference_type: 'void', timestamp: ago(40) }),
    sale('sold', 3, { payment_status: 'cancelled', outcome: 'voided', updated_at: ago(40) }),
    movement(-3, { adjustment_type: 'recount', metadata: { counted_quantity: 140, counted_at: ago(20) } }),
  );
  // The earlier of the two times holds and the goods count once, so the 140 already include them.
  // Going by the return's time would give 143.
  expect((await cloud.rows('inventory', { store_id: till.storeId, product_id: RICE }))[0].quantity).toBe(140);
});

test('an order that was changed while a till packed it takes what it is billed for, and nothing besides', async () => {
  const [till, manager] = [await cloud.signIn(), await cloud.signIn('kwabena', 'adum', 'O4_WEB')];
  const stock = async () => (await cloud.rows('inventory', { store_id: till.storeId, product_id: RICE }))[0].quantity;
  const before = await stock();
  await till.push(saleOnAccount('sold', 5, later));
  const { items } = await manager.succeed('GET', '/orders/sold/booking-edit-context');
  // The order is cut from 5 to 2 in the cloud while the till still holds the old figure.
  const fewer = items.map((item: object) => ({ ...item, quantity: 2 }));
  await manager.succeed('PATCH', '/orders/sold/booking', { customer_confirmed: true, items: fewer });
  // Both movements are taken, even the one of 20, yet the stock falls by only 2, the quantity now
  // billed. A refusal would tell the till that goods it has already packed were not accepted.
  expect(outcomes(await till.push(ofSale(-5), ofSale(-20)))).toEqual(['taken', 'taken']);
  expect((await stock()) - before).toBe(-2);
});

test('a cashier folds a second walk-in customer into the first, and no other customer', async () => {
  const till = await cloud.signIn();
  const [walkIn] = await cloud.rows('customers', { store_id: till.storeId, is_default: true });
  const into = { merge_into_customer_id: walkIn.id, consolidation_reason: 'duplicate_default_customer' };
  const kofi = demoCustomerId('kofi');
  // Another member of staff prepares two customers: one who bears the walk-in name, and one who
  // has money on the account.
  await (await cloud.signIn('kwabena', 'adum', 'O4_WEB')).push(
    operation('customers', { id: 'namesake', name: 'Walk-in Customer' }),
    ledgerRow('payment', -50_000, { customer_id: kofi }),
  );
  // The fold makes the same claim, `loser_is_default`, for each id, so the different outcomes must
  // come from what the cloud knows of the customer and not from the flag. An id it has never seen
  // is taken as well.
  const fold = (id: string) => operation('customers', { id, ...into, loser_is_default: true }, 'delete');
  expect(outcomes(await till.push(fold(kofi), fold('namesake'), fold('never seen')))).toEqual([
    'refused',
    'taken',
    'taken',
  ]);
  expect(await cloud.row('customers', kofi)).toMatchObject({ deleted_at: null, is_active: true });
});

test('the report of agreed prices names each line that was sold below what the outlet charged, with no approval', async () => {
  const [till, manager] = [await cloud.signIn(), await cloud.signIn('kwabena', 'adum', 'O4_WEB')];
  // The manager signs in on the till's own device, so an approval in his name can have been given
  // there. No such sign-in is made for `abena`, and her name is therefore not accepted below.
  await cloud.signIn('kwabena', 'adum', till.deviceId);
  // Sells two bags at the given price. `line` changes the item and `more` the sale, so a case can
  // make the two disagree, for instance a list price on the line with a total of 1.
  const priced = (id: string, cents: number, line = {}, more = {}) => {
    const made = sale(id, 2, { total_cents: 2 * cents, customer_id: demoCustomerId('akua'), ...more });
    const [item] = made.payload.items;
    return {
      ...made,
      payload: { ...made.payload, items: [{ ...item, unit_price_cents: cents, subtotal_cents: 2 * cents, ...line }] },
    };
  };
  const agreedBy = (person: 'kwabena' | 'abena' | 'akosua') => ({
    price_source: 'agreed',
    agreed_approver_user_id: DEMO_PEOPLE[person].id,
    agreed_approved_at: toIso(Date.now()),
    public_unit_price_cents: 3200,
  });
  // The till learns the price of 3200 before the manager raises it to 4000. Its sales are measured
  // against what it knew, so 3200 is not reported at first.
  await till.pull();
  await manager.push(operation('products', { id: RICE, price_cents: 4000, base_version: 1 }, 'update'));
  const named = async () => {
    const { data } = await manager.succeed(
      'GET',
      `/stores/${till.storeId}/agreed-prices/report?from=2020-01-01&to=2099-01-01`,
    );
    // Only sales whose id starts with "at " are kept; the ids double as the descriptions in the
    // expected results.
    const rows = data.rows.filter(({ sale_id }: { sale_id: string }) => sale_id.startsWith('at '));
    return Object.fromEntries(rows.map((row: any) => [row.sale_id, [row.public_unit_price_cents, row.approver_name]]));
  };
  const withLineBelowNothing = priced('at a price that another line takes back', 3200, {}, { total_cents: 0 });
  const [rice] = withLineBelowNothing.payload.items;
  // Two bags at 3200 make 6400, and this line takes 6400 off again, so the total of 0 agrees with
  // the lines although goods were sold.
  withLineBelowNothing.payload.items.push({ ...rice!, id: 'taken back', quantity: -2, subtotal_cents: -6400 });
  await till.push(
    priced('at the price that the till knew', 3200),
    priced('at next to nothing', 1),
    priced('at a list price that was not paid', 3200, {}, { total_cents: 1 }),
    priced('at the price of one bag for ten', 3200, { base_quantity: 20 }),
    withLineBelowNothing,
    priced('at an agreed price', 3000, agreedBy('kwabena')),
    priced('at an agreed price beside none', 3000, { ...agreedBy('kwabena'), public_unit_price_cents: null }),
    priced('at a price that she agreed with herself', 3000, agreedBy('akosua')),
    priced('at a price under the name of somebody who was never here', 3000, agreedBy('abena')),
  );
  // The first sale is absent, as it was at the known price. With `base_quantity` 20 for a quantity
  // of 2, each unit holds ten bags, so the outlet's price is 10 x 3200 = 32,000. An approver is
  // named only where somebody other than the cashier, who had signed in on this till, agreed.
  expect(await named()).toEqual({
    'at next to nothing': [3200, null],
    'at a list price that was not paid': [3200, null],
    'at a price that another line takes back': [3200, null],
    'at the price of one bag for ten': [32_000, null],
    'at an agreed price': [3200, DEMO_PEOPLE.kwabena.name],
    'at an agreed price beside none': [3200, DEMO_PEOPLE.kwabena.name],
    'at a price that she agreed with herself': [3200, null],
    'at a price under the name of somebody who was never here': [3200, null],
  });
  // After this pull the till knows 4000, so the same 3200 now counts as too low. The new device
  // has pulled nothing and is measured against 4000 too.
  await till.pull();
  await till.push(priced('at the price of yesterday', 3200));
  const unheardOf = await cloud.signIn();
  await unheardOf.push(priced('at the price of yesterday, from a new device', 3200));
  expect(await named()).toMatchObject({
    'at the price of yesterday': [4000, null],
    'at the price of yesterday, from a new device': [4000, null],
  });
});

test('an offer is no low price under the cap that the till knew, nor a fixed one that an earlier build held to none', async () => {
  const till = await cloud.signIn();
  const owner = await cloud.signIn('abena', 'adum', 'O4_WEB');
  const offer = (changes: object) => owner.succeed('PUT', `/products/${RICE}`, changes);
  const cap = (max_product_discount_percent: number) =>
    owner.succeed('PUT', `/stores/${till.storeId}/product-discount-policy`, { max_product_discount_percent });
  // Sells one bag at 2560, which is 3200 less 20 percent. It returns the running total of flagged
  // lines, so an expected number that stays the same means that this sale was not flagged.
  const sold = async (id: string) => {
    const made = sale(id, 1, { total_cents: 2560, customer_id: demoCustomerId('akua') });
    const items = made.payload.items.map((item) => ({ ...item, unit_price_cents: 2560, subtotal_cents: 2560 }));
    await till.push({ ...made, payload: { ...made.payload, items } });
    return (await cloud.rows('unapproved_prices')).length;
  };
  await cap(20);
  await offer({ discount_percentage: 20 });
  await till.pull();
  // The cap drops to 5 percent after the till's pull. The next sale still passes under the 20 that
  // the till knew, and the one after the following pull does not.
  await cap(5);
  expect(await sold('before it heard of the cap')).toBe(0);
  await till.pull();
  expect(await sold('after that')).toBe(1);
  // The same 2560 as a fixed price is not held to the cap of 5 percent, so the total stays at 1.
  await offer({ discount_price_cents: 2560, discount_percentage: null });
  await till.pull();
  expect(await sold('at a fixed price')).toBe(1);
  // The offer runs from one hour to two hours from now. The till pulls it beforehand and sells
  // three hours later, so the window has opened and closed between its pulls. That sale passes;
  // the one after a fresh pull does not.
  const [discount_start_date, discount_end_date] = [1, 2].map((hours) => toIso(Date.now() + hours * HOUR_MS));
  await offer({ discount_start_date, discount_end_date });
  await till.pull();
  await cloud.advanceClock(3 * HOUR_MS);
  expect(await sold('while an offer came and went that the till knew')).toBe(1);
  await till.pull();
  expect(await sold('after it')).toBe(2);
});

test("a partner's customer gets the book and the coupon of that partner, for as long as they hold", async () => {
  const [till, manager] = [await cloud.signIn(), await cloud.signIn('kwabena', 'adum', 'O4_WEB')];
  const [outlet, customer_id] = [`/stores/${till.storeId}`, demoCustomerId('akua')];
  // Prefixes the outlet's path and unwraps `data`, so the calls below read as requests about this
  // one outlet.
  const ask = async (method: string, path: string, body?: object) =>
    (await manager.succeed(method, outlet + path, body)).data;
  const { base_uom_id: uom_id } = await cloud.row('products', RICE);
  // Makes a price book with a single price, for the base unit of the rice.
  const newBook = async (name: string, cents: number) => {
    const { id } = await ask('POST', '/price-books', { name });
    await ask('PATCH', `/price-books/${id}/grid`, { changes: [{ product_id: RICE, uom_id, sell_price_cents: cents }] });
    return id;
  };
  const [own, others] = [await newBook('Schools', 3000), await newBook('Staff', 100)];
  const school = await ask('POST', '/partners', { name: 'Asafo Teachers', price_book_id: own });
  const member = await ask('POST', `/partners/${school.id}/members`, { customer_id });
  const coupons = `/partners/${school.id}/benefits/coupons`;
  await ask('POST', coupons, { code: 'TERM10', percent_off: 10 });
  // This coupon ended in 2020, so a price that rests on it has to be flagged.
  await ask('POST', coupons, { code: 'PAST90', percent_off: 90, valid_to: '2020-01-31' });

  // Sells one bag at the given price and tells whether its line was flagged. It looks for that
  // sale's line alone, so the answers do not add up from call to call.
  const named = async (id: string, cents: number, more: object) => {
    const made = sale(id, 1, { total_cents: cents, customer_id, ...more });
    const items = made.payload.items.map((line) => ({ ...line, unit_price_cents: cents, subtotal_cents: cents }));
    await till.push({ ...made, payload: { ...made.payload, items } });
    return (await cloud.rows('unapproved_prices', { id: `${id}-line` })).length > 0;
  };
  const by = (price_book_id: string) => ({ partner_id: school.id, price_book_id });
  await till.pull();
  expect(await named('by their book', 3000, by(own))).toBe(false);
  expect(await named('by the book of others', 100, by(others))).toBe(true);
  // 3200 less 10 percent is 2880. The code is accepted in lower case although it was created as
  // TERM10.
  expect(await named('with their coupon', 2880, { metadata: { coupon_code: 'term10' } })).toBe(false);
  // 3000 less 10 percent is 2700. The coupon does not come on top of the book, so this is flagged
  // although each of the two holds by itself.
  expect(await named('with both', 2700, { ...by(own), metadata: { coupon_code: 'TERM10' } })).toBe(true);
  expect(await named('with one that has ended', 320, { metadata: { coupon_code: 'PAST90' } })).toBe(true);

  // The partner moves to another book and the customer leaves it. The till is still measured by
  // what it last pulled, so the old price passes once more and is flagged after the next pull.
  await ask('PATCH', `/partners/${school.id}`, { price_book_id: others });
  await ask('DELETE', `/partners/${school.id}/members/${member.id}`);
  expect(await named('before the till has heard of that', 3000, by(own))).toBe(false);
  await till.pull();
  expect(await named('after they have left', 3000, by(own))).toBe(true);
});

// Each case claims a way of paying, a delay or a deduction that nothing else in the push bears
// out. In one, `creditApplied` of 16,000 would cover the whole sale of 5 x 3200 without naming a
// customer.
test.each([
  ['no wallet paid for', { payment_method: 'mobile_money', payment_ref: 'MM-1' }],
  ['was paid in a way that no till knows', { payment_method: 'store_credit' }],
  ['brought less than it came to, and leaves nothing owed', { metadata: { amountReceivedCents: 1 } }],
  ["names a Sales Rep's visit", { visit_id: 'visit' }],
  ['is put off', { payment_status: 'pending', customer_id: demoCustomerId('akua') }],
  ['stands on no account', { payment_method: 'on_account', payment_status: 'pending' }],
  ["was paid by nobody's cheque", { payment_method: 'cheque', payment_status: 'pending' }],
  ["is to be paid at nobody's door", { payment_method: 'cod', payment_status: 'pending' }],
  ['spent the store credit of nobody', { metadata: { creditApplied: 16_000 } }],
  ['spent it beside a wallet', { payment_method: 'mobile_money', metadata: { creditApplied: 5000 } }],
  ['waits for a wallet that nobody has asked', { payment_method: 'mobile_money', payment_status: 'pending' }],
  ["stands on nobody's account, in another word", { payment_method: 'credit' }],
  ['does not say how it was paid', { payment_method: undefined, payment_status: 'pending' }],
  [
    'was delivered as it was ordered, and never paid',
    {
      payment_method: 'cod',
      payment_status: 'pending',
      metadata: { ...later.metadata, fulfillmentStatus: 'delivered' },
    },
  ],
])('a sale that %s is expected in the drawer', async (_, claim) => {
  const till = await cloud.signIn();
  await till.push(sale('sold', 5, claim));
  // The sale is kept despite the claim, but as paid in cash, so that the drawer is expected to
  // hold the money.
  expect(await cloud.row('sales', 'sold')).toMatchObject({ payment_method: 'cash', buyer_payment_status: 'paid' });
  // The claims themselves must not survive either: neither the visit nor the lower amount received
  // is stored.
  const { visit_id, metadata } = await cloud.row('transactions', 'sold');
  expect([visit_id, metadata.amountReceivedCents]).toEqual([null, undefined]);
});

test('a cheque that takes money out is no payment, and leaves the drawer alone', async () => {
  const till = await cloud.signIn();
  // `total` gives 0 where no row matches, whereas `sum` would give null, so the comparison also
  // works on an empty drawer.
  const expected = () => cloud.cloud.db.number("SELECT total(cents) FROM money_movements WHERE place = 'drawer'");
  const before = expected();
  // A cheque for a positive amount would add to what is owed, and is refused. The negative one is
  // taken, but a cheque is no cash, so the drawer stays as it was.
  const rows = [ledgerRow('cheque', 500, { cause: 'refunded_twice' }), ledgerRow('cheque', -500)];
  expect(outcomes(await till.push(...rows))).toEqual(['refused', 'taken']);
  expect(expected()).toBe(before);
});

test.each(['on_account', 'cheque'])(
  'a sale by %s stays owed, whatever a till says of it later',
  async (payment_method) => {
    const till = await cloud.signIn();
    const owed = { customer_id: demoCustomerId('akua'), payment_method };
    await till.push(sale('sold', 5, { ...owed, payment_status: 'pending' }));
    // Two later attempts: one says that the sale was paid by card, the other repeats the method
    // without the pending status. Neither settles what is owed or changes the method.
    await till.push(sale('sold', 5, { ...owed, payment_method: 'card' }), sale('sold', 5, owed));
    expect(await cloud.row('sales', 'sold')).toMatchObject({ payment_method, buyer_payment_status: 'pending' });
  },
);

// The last column is what the customer's balance grows by: the full 5 x 3200 = 16,000 for goods
// already taken home, and nothing for an order still to be paid at the door.
test.each([
  ['taken home', {}, 16_000],
  ['to be paid at the door', later, 0],
])(
  'goods on delivery terms that were sent without their debt are owed after a while if they were %s',
  async (_, terms, owed) => {
    const till = await cloud.signIn();
    const balance = async () => (await cloud.row('customers', demoCustomerId('akua'))).credit_balance_cents;
    const before = await balance();
    await till.push(
      sale('sold', 5, {
        ...terms,
        payment_method: 'cod',
        payment_status: 'pending',
        customer_id: demoCustomerId('akua'),
      }),
    );
    // The debt row never comes from the till. Time has to pass first, and the empty push
    // afterwards gives the cloud another turn before the balance is read.
    await cloud.advanceClock(11 * MINUTE_MS);
    await till.pull();
    await till.push();
    expect((await balance()) - before).toBe(owed);
  },
);

// The payment of 16,000 names the order `sold`, and the shares say how it is really divided.
// Without shares the name decides; once shares come they take its place, so 10,000 and 6000 add up
// to the payment and not to 26,000.
test.each<[string, { of?: string; shares?: [saleId: string, cents: number][] }, paid: Record<string, number>]>([
  ['whose share never comes', {}, { sold: 16_000, other: 0 }],
  ['and then its share', { shares: [['sold', 16_000]] }, { sold: 16_000, other: 0 }],
  [
    'and then its shares of two orders',
    {
      shares: [
        ['other', 6000],
        ['sold', 10_000],
      ],
    },
    { sold: 10_000, other: 6000 },
  ],
  ['and pays another with it', { shares: [['other', 16_000]] }, { sold: 0, other: 16_000 }],
  ["from another customer's account", { of: 'kofi' }, { sold: 0, other: 0 }],
])(
  'money counts once: a till sends a payment that names its order, %s',
  async (_, { of = 'akua', shares = [] }, paid) => {
    const till = await cloud.signIn();
    // In the last case the payment belongs to another customer than the order, and so it pays
    // neither of them.
    const payment = ledgerRow('payment', -16_000, { transaction_id: 'sold', customer_id: demoCustomerId(of) });
    await till.push(saleOnAccount('sold', 5, later), saleOnAccount('other', 5, later), payment);
    const sent = shares.map(([saleId, cents]) => allocation(String(payment.payload.id), saleId, cents));
    expect(outcomes(await till.push(...sent))).toEqual(sent.map(() => 'taken'));
    const received = async (id: string) => (await cloud.row('sales', id)).amount_paid_cents;
    expect({ sold: await received('sold'), other: await received('other') }).toEqual(paid);
  },
);

test('a Sales Rep lowers no order that was paid, but by the edit that moves the money with it', async () => {
  const till = await cloud.signIn('yaw');
  // The second push of the same order would lower it from 16,000 to 3200, but the total has to
  // stay.
  await till.push(sale('sold', 5, later), sale('sold', 1, later));
  expect(await cloud.row('sales', 'sold')).toMatchObject({ total_cents: 16_000 });
});

// One bag of five comes back, so at most 3200 is due whatever the claim says. Where the sale was
// on account and nothing had been paid, not even that is due.
test.each<[string, { sold?: object; claims: object; short?: boolean; paid: object }]>([
  ['what the goods cost', { claims: {}, paid: { cash: 3200 } }],
  ['more than the goods cost', { claims: { total_cents: -500_000 }, paid: { cash: 3200 } }],
  [
    'more by one way than in all',
    { claims: { metadata: { type: 'return', refundedBy: { cash: 500_000 } } }, paid: { cash: 3200 } },
  ],
  [
    'more than the goods cost that were missing',
    { sold: later, claims: { total_cents: -500_000 }, short: true, paid: { cash: 3200 } },
  ],
  [
    'what nobody had paid',
    { sold: { payment_method: 'on_account', payment_status: 'pending' }, claims: {}, paid: { cash: 0 } },
  ],
])('of a return that says it paid back %s, the drawer lacks no more than was due', async (_, made) => {
  const { sold, claims, short, paid } = made;
  const [till, manager] = [await cloud.signIn('yaw'), await cloud.signIn('kwabena')];
  const refund = returnOf('sold', 1);
  // A refund for goods that were missing has an id derived from its sale. In that case the Sales
  // Rep's own till sends it, and in the others the manager does.
  const id = short ? shortRefundIdForSale('sold') : refund.payload.transaction.id;
  // `claims` may replace the whole metadata, so it is laid over a complete return. The id goes in
  // last and has to match the `entity_id` of the push.
  Object.assign(refund.payload.transaction, claims, { id });
  await till.push(sale('sold', 5, { customer_id: demoCustomerId('akua'), ...sold }));
  expect(outcomes(await (short ? till : manager).push({ ...refund, entity_id: id }))).toEqual(['taken']);
  expect(refundsOf(await cloud.row('transactions', id))).toEqual(paid);
});

test('a void hands back what its sale brought, with the change that was left on the account', async () => {
  const manager = await cloud.signIn('kwabena');
  // The void says itself how much cash was handed back, which is the figure under test.
  const voids = (id: string, cash: number) =>
    sale(id, 1, {
      payment_status: 'cancelled',
      outcome: 'voided',
      metadata: { void: { at: toIso(Date.now()), refundedBy: { cash } } },
    });
  const akua = { customer_id: demoCustomerId('akua') };
  // The customer left 1800 of change on the account, so the drawer took in 3200 + 1800 = 5000 for
  // this sale.
  const change = ledgerRow('payment', -1800, { transaction_id: 'with change', cause: 'change_kept' });
  await manager.push(sale('sold', 1), sale('with change', 1, akua), change);
  await manager.push(voids('sold', 500_000), voids('with change', 5000));
  const paidBack = async (id: string) => (await cloud.row('transactions', id)).metadata.void.refundedBy;
  // The claim of 500,000 is cut to the 3200 that the sale brought. The 5000 stands, because the
  // change that was kept counts as money brought in.
  expect([await paidBack('sold'), await paidBack('with change')]).toEqual([{ cash: 3200 }, { cash: 5000 }]);
});

test.each([
  ['as its till says', true],
  ['though nothing takes it back', false],
])(
  'change that was left on the account goes back with a void that comes ahead of its row: %s',
  async (_, isTakenBack) => {
    const manager = await cloud.signIn('kwabena');
    const akua = { customer_id: demoCustomerId('akua') };
    const owed = async () => (await cloud.row('customers', akua.customer_id)).credit_balance_cents;
    const inDrawer = () => cloud.cloud.db.column("SELECT sum(cents) FROM money_movements WHERE place = 'drawer'")[0];
    const before = [await owed(), inDrawer()];
    // Of 5000 received, 3200 paid for the goods and 1800 was to go on the account. The sale alone
    // tells of this until the `change_kept` row arrives.
    const metadata = { amountReceivedCents: 5000, creditDeposit: 1800 };
    const undone = { ...metadata, void: { at: toIso(Date.now()), refundedBy: { cash: 5000 } } };
    await manager.push(sale('sold', 1, { ...akua, metadata }));
    // The void goes up while the row for the 1800 is still missing, so its 5000 has to be judged
    // by the metadata of the sale.
    await manager.push(sale('sold', 1, { ...akua, payment_status: 'cancelled', outcome: 'voided', metadata: undone }));
    const change = ledgerRow('payment', -1800, { transaction_id: 'sold', cause: 'change_kept' });
    // The reversal has an id derived from the sale, the one a till would use. One case sends it
    // and the other leaves it out.
    const id = voidReversalIdForSale('sold', 'debtCleared');
    const rows = [change, ...(isTakenBack ? [ledgerRow('adjustment', 1800, { id, cause: 'sale_voided' })] : [])];
    expect(outcomes(await manager.push(...rows))).toEqual(rows.map(() => 'taken'));
    // Time passes and the till pushes again before the result is read. In both cases the account
    // and the drawer must be back where they began, so the 1800 is taken back exactly once.
    await cloud.advanceClock(HOUR_MS);
    await manager.push();
    expect([await owed(), inDrawer()]).toEqual(before);
  },
);

test('a till that had heard of a deposit for what is still owed has handed back no less cash', async () => {
  const manager = await cloud.signIn('kwabena');
  const partPaid = {
    customer_id: demoCustomerId('akua'),
    metadata: { isPartial: true, debtAmount: 6000, amountReceivedCents: 10_000 },
  };
  // The sale of 16,000 brought 10,000 in cash and left 6000 owed. The void lists both parts, and
  // the cash must not be lowered on account of the 6000 of store credit beside it.
  const refundedBy = { cash: 10_000, store_credit: 6000 };
  await manager.push(sale('sold', 5, partPaid), ledgerRow('debit', 6000, { transaction_id: 'sold' }));
  const metadata = { ...partPaid.metadata, void: { at: toIso(Date.now()), refundedBy } };
  await manager.push(sale('sold', 5, { ...partPaid, payment_status: 'cancelled', outcome: 'voided', metadata }));
  expect((await cloud.row('transactions', 'sold')).metadata.void.refundedBy).toEqual(refundedBy);
});

test('whoever decides about a refund that waits pays out what waited', async () => {
  // With refunds through the provider switched off, the return of a wallet payment is first sent
  // as waiting, under `finance_review`.
  await cloud.configure({ provider_refunds: false });
  const manager = await cloud.signIn('kwabena');
  const payment_ref = await cloud.approveCharge('mobile_money', 3200);
  const refund = returnOf('sold', 1);
  const { transaction } = refund.payload;
  const waiting = { ...transaction, payment_method: 'finance_review' };
  // The decision claims 500,000 for a bag that cost 3200.
  const decidedRefund = { at: toIso(Date.now()), way: 'cash', cents: 500_000 };
  const metadata = { type: 'return', refundedBy: { cash: 500_000 }, decidedRefund };
  await manager.push(sale('sold', 1, { payment_method: 'mobile_money', payment_ref }), {
    ...refund,
    payload: { ...refund.payload, transaction: waiting },
  });
  const decision = { ...waiting, payment_method: 'cash', metadata };
  // The transaction is the same but the operation has a new id, so it comes as a second word on
  // the refund and not as a repeat of the first.
  await manager.push({ ...refund, id: 'decision', payload: { ...refund.payload, transaction: decision } });
  // Both places that name the amount are lowered to 3200, while the time and the way of the
  // decision stay as they were sent.
  expect((await cloud.row('transactions', transaction.id)).metadata).toMatchObject({
    refundedBy: { cash: 3200 },
    decidedRefund: { ...decidedRefund, cents: 3200 },
  });
});

test('a sale and a payment of next year are in the drawer of today, and those of an offline fortnight in their own', async () => {
  const till = await cloud.signIn();
  // One time lies within an offline fortnight and the other a year ahead, as from a till whose
  // clock is wrong.
  const [lastWeek, nextYear] = [-7, 365].map((days) => toIso(Date.now() + days * DAY_MS));
  const payment = (created_at?: string) => ledgerRow('payment', -1000, { created_at });
  const [late, early] = [payment(lastWeek), payment(nextYear)];
  await till.push(sale('late', 1, { created_at: lastWeek }), sale('early', 1, { created_at: nextYear }), late, early);
  // The cloud has kept another time for this payment than the till sent. The same row under a new
  // operation id still has to be taken, or the till could never be rid of it.
  expect(outcomes(await till.push({ ...early, id: 'again' }))).toEqual(['taken']);
  const madeAt = async (table: string, id: unknown) => (await cloud.row(table, String(id))).created_at;
  expect([await madeAt('transactions', 'late'), await madeAt('credit_transactions', late.payload.id)]).toEqual([
    lastWeek,
    lastWeek,
  ]);
  const now = toIso(Date.now());
  // ISO times in UTC sort as text, so a plain comparison is enough to show that the future date
  // was pulled back to now or earlier.
  expect((await madeAt('transactions', 'early')) <= now).toBe(true);
  expect((await madeAt('credit_transactions', early.payload.id)) <= now).toBe(true);
});

test('a Sales Rep takes goods out of their van by selling them, and not by hand', async () => {
  const till = await cloud.signIn('yaw');
  const vans = { store_id: till.storeId, location_type: 'agent_bag', assigned_user_id: till.userId };
  // Finds the van that is assigned to the person who signed in, so that both movements below name
  // a location of their own.
  const [{ id: location_id }] = await cloud.rows('inventory_locations', vans);
  const damaged = movement(-2, { location_id, adjustment_type: 'damage' });
  await till.push(sale('sold', 2));
  // The same two units are named twice: once for a sale, which is taken, and once as damage
  // written off by hand, which is refused.
  expect(outcomes(await till.push(ofSale(-2, { location_id }), damaged))).toEqual(['taken', 'refused']);
});

test('money on an account is expected in the drawer, unless a card paid an order of that customer', async () => {
  const till = await cloud.signIn();
  const byCard = (cents: number, more = {}) => ledgerRow('payment', -cents, { tender: 'card', cause: null, ...more });
  const ofOrder = { transaction_id: 'sold' };
  // Row by row: a card payment that names no order, the order paid in full by card, one more on
  // the order already covered, one from another customer, and one by wallet. Then come a type in
  // the wrong spelling, which is refused, and an order not yet seen, which waits.
  const rows = [
    byCard(1000),
    byCard(16_000, ofOrder),
    byCard(1, ofOrder),
    byCard(1, { ...ofOrder, customer_id: demoCustomerId('kofi') }),
    ledgerRow('payment', -1000, { tender: 'mobile_money', cause: null }),
    ledgerRow('Mobile_Money', -1000),
    byCard(1000, { transaction_id: 'later' }),
  ];
  await till.push(saleOnAccount('sold', 5, later));
  expect(outcomes(await till.push(...rows))).toEqual([...Array(5).fill('taken'), 'refused', 'waits']);
  const tenders = await Promise.all(
    rows.slice(0, 5).map(async ({ payload }) => (await cloud.row('credit_transactions', String(payload.id))).tender),
  );
  // The first may still turn out to be a card's share of an order.
  expect(tenders).toEqual([null, 'card', 'cash', 'cash', 'cash']);
});

test.each([
  [6000, 'card'],
  [6001, null],
])('of a sale that left 60.00 owed, a card terminal is believed to have taken %d', async (card_paid_cents, tender) => {
  const till = await cloud.signIn();
  // 16,000 less 10,000 received leaves 6000. A terminal that claims exactly this is believed; one
  // cent more and the payment is not marked as paid by card.
  const owes = { isPartial: true, debtAmount: 6000, amountReceivedCents: 10_000 };
  const payment = ledgerRow('payment', -6000, { tender: 'card', cause: null, notes: 'Paid by card' });
  const id = String(payment.payload.id);
  await till.push(
    sale('sold', 5, { customer_id: demoCustomerId('akua'), metadata: owes }),
    ledgerRow('debit', 6000, { transaction_id: 'sold' }),
    payment,
    allocation(id, 'sold', 6000),
    operation('sales', { id: 'sold', metadata: { card_paid_cents } }, 'update'),
  );
  expect((await cloud.row('credit_transactions', id)).tender).toBe(tender);
});

/**
 * Several tests above have a local `named` of their own, which hides this one.
 */
const named = { customer_id: demoCustomerId('akua') };

// `since` holds rows pushed together with the claim that the order was paid. On delivery the claim
// alone leaves the order unpaid; with the payment and its share on the account it is paid. With no
// customer to owe it, the order counts as paid in cash, and a wallet stays pending.
test.each<[string, { method: string; more?: object; since?: PushedOperation[]; becomes: object }]>([
  ['on delivery', { method: 'cod', more: named, becomes: { buyer_payment_status: 'unpaid', payment_method: 'cod' } }],
  [
    'on delivery, and the cash is on the account',
    {
      method: 'cod',
      more: named,
      since: [
        ledgerRow('payment', -16_000, { id: 'collected', transaction_id: 'sold' }),
        allocation('collected', 'sold', 16_000),
      ],
      becomes: { buyer_payment_status: 'paid', payment_method: 'cod' },
    },
  ],
  [
    'on delivery, by nobody known',
    { method: 'cod', becomes: { buyer_payment_status: 'paid', payment_method: 'cash' } },
  ],
  ['by a wallet', { method: 'mobile_money', more: named, becomes: { buyer_payment_status: 'pending' } }],
])('an order that a till says was paid since, %s', async (_, { method, more, since = [], becomes }) => {
  const till = await cloud.signIn();
  const order = (payment_status: string) =>
    sale('sold', 5, { ...later, ...more, payment_method: method, payment_status });
  await till.push(order('pending'), ledgerRow('debit', 16_000, { transaction_id: 'sold' }));
  // The same order comes again with only its status changed, behind the rows that may prove the
  // payment.
  await till.push(...since, order('completed'));
  expect(await cloud.row('sales', 'sold')).toMatchObject(becomes);
});

test("a manager's token that came with a decision goes to no till", async () => {
  const till = await cloud.signIn('kwabena');
  const { outbox_author_token: author_token } = await till.snapshot();
  // The token travels inside the decision, next to the reason that tills may read.
  const metadata = { ...later.metadata, cod_delivery_override: { reason: 'Pays tomorrow', author_token } };
  await till.push(saleOnAccount('sold', 5, { metadata }));
  const { transactions } = await till.snapshot();
  const { cod_delivery_override } = transactions.find(({ id }: { id: string }) => id === 'sold').metadata;
  // Read from a new snapshot: the reason remains and the token is gone from what tills receive.
  expect(cod_delivery_override).toEqual({ reason: 'Pays tomorrow' });
});

test('goods that go up after the return and the void of their sale leave nothing missing', async () => {
  const till = await cloud.signIn('akosua');
  const manager = await cloud.signIn('abena');
  const stock = async () =>
    (await cloud.rows('inventory', { product_id: RICE, store_id: manager.storeId }))[0].quantity;
  const before = await stock();
  await till.push(sale('sold', 5));
  const refund = returnOf('sold', 2);
  const reference_id = refund.payload.transaction.id;
  // Two bags come back by the return and five by the void, although the sale had only five and
  // none of them has been recorded as taken out yet.
  await manager.push(refund, movement(2, { adjustment_type: 'return', reference_type: 'return', reference_id }));
  await manager.push(back(5, 'void'), sale('sold', 5, { payment_status: 'cancelled', outcome: 'voided' }));
  expect(outcomes(await till.push(ofSale(-5)))).toEqual(['taken']);
  // The five go out last. The stock is back where it started, so the two bags that both the return
  // and the void name have been counted once: otherwise it would stand two higher.
  expect(await stock()).toBe(before);
});
