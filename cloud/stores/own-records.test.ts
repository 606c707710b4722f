// Anybody may have a business of their own beside the one where they work, and choose the ids of what they sell there.

import { beforeEach, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { HOUR_MS } from '#lib/time.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoCustomerId, demoUnitId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import {
  AKUA,
  AT_DOOR,
  change,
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
 * The tests put two businesses side by side: the outlet where the rep and the manager work, and a
 * shop that the rep opens anew before each test. Rows go up through the sync push, and a
 * `store_id` among their fields moves them from the outlet where the till is signed in to the
 * rep's own shop. In most cases one side uses an id first and the other then sends its own record
 * under it or naming it. The tests then look at what was accepted and at what the balances, stock,
 * drawer or messages have become.
 */
const cloud = useTestCloud({ holdsRequests: false });
type Pushed = Parameters<TestTill['push']>[number];
const KOFI = { name: 'Kofi', phone: '0209999991' };

let rep: TestTill;
let manager: TestTill;
/** Of the business that the rep owns. */
let store_id: string;

// The clients and the shop are made afresh, since some tests sign in again and replace `rep` or
// `manager`. Afterwards `rep.storeId` is still the outlet where the rep works, while `store_id` is
// the shop just opened.
beforeEach(async () => {
  [rep, manager] = [await cloud.signIn('yaw'), await cloud.signIn('kwabena')];
  const form = { storeName: 'Yaw Spices', countryCode: 'GH' };
  store_id = (await rep.succeed('POST', '/stores/add-for-current-user', form)).store.id;
});

/**
 * Gives one boolean for each row, in the order in which they were pushed, so an expected list
 * reads against the arguments by position.
 */
const areTaken = async (till: TestTill, ...rows: Parameters<TestTill['push']>) =>
  (await till.push(...rows)).map(({ success }) => success);
/**
 * Counts rice at the workplace, so goods of the rep's own shop do not show in it.
 */
const stock = async () => (await cloud.rows('inventory', { store_id: rep.storeId, product_id: RICE }))[0].quantity;

/**
 * Ties a ledger row to the sale `sold`; a test that needs another customer spreads this and
 * overrides `customer_id`.
 */
const debt = { customer_id: 'kofi', transaction_id: 'sold' };

test.each([
  ['a new customer', [], 'new', -3200],
  [
    'one who owes',
    [
      operation('customers', { id: 'kofi', ...KOFI }),
      saleOnAccount('sold', 5, { customer_id: 'kofi' }),
      ledgerRow('debit', 16_000, debt),
    ],
    'kofi',
    12_800,
  ],
])('what somebody has paid elsewhere is no store credit here: %s', async (_, before, customer, balance) => {
  // Without `more` the payment belongs to the workplace. Both payments name the customer `new`,
  // who has not been sent yet.
  const payment = (more = {}) => ledgerRow('payment', -3200, { customer_id: 'new', ...more });
  // Both are accepted, yet one may count. A new customer stands at -3200 and not at -6400.
  expect(await areTaken(rep, payment({ store_id }), payment())).toEqual([true, true]);
  // The second case already has `kofi` with the same phone, so the balance is read from that
  // record: 16,000 owed less the 3200 paid here leaves 12,800.
  await rep.push(...before, operation('customers', { id: 'new', ...KOFI }));
  expect((await cloud.row('customers', customer)).credit_balance_cents).toBe(balance);
});

// The sale and its debt arrive before their customer. Until the customer comes, the id is held by
// the outlet whose sale has named it, and the other business can neither create nor merge it away.
test('a customer who comes after their sale still owes it, whoever has wanted their id', async () => {
  const customer = { id: 'new', ...KOFI };
  await rep.push(
    saleOnAccount('sold', 5, { customer_id: 'new' }),
    ledgerRow('debit', 16_000, { ...debt, customer_id: 'new' }),
  );
  const taken = operation('customers', { ...customer, store_id });
  // Built from the refused row, so that it aims at the same id: a deletion that would fold `new`
  // into the other shop's walk-in customer and take the debt along.
  const folded = { ...taken, operation: 'delete', payload: { ...taken.payload, merge_into_customer_id: 'theirs' } };
  const walkIn = operation('customers', { id: 'theirs', store_id, name: 'Walk-in Customer', is_default: true });
  // The walk-in customer is accepted between the two refusals, so the merge does not fail for want
  // of a target.
  expect(await areTaken(rep, taken, walkIn, folded)).toEqual([false, true, false]);
  expect(await areTaken(rep, operation('customers', customer))).toEqual([true]);
  // The whole debt of 5 at 3200, which is 16,000, has waited for the customer.
  expect((await cloud.row('customers', 'new')).credit_balance_cents).toBe(16_000);
});

test('goods of an order that is cut come back to where they were taken, whatever has moved elsewhere', async () => {
  // The stock is read first, before anything moves, as the last line compares with it.
  const [before, spice] = [
    await stock(),
    operation('products', { store_id, name: 'Pepper', sku: 'P-1', price_cents: 100 }),
  ];
  // A movement of pepper in the other shop names `order` before that order exists. Cutting the
  // order must not take it for one of the order's own movements.
  await rep.push(spice, ofSale('order', -1, { store_id, product_id: spice.payload.id }));
  const order = sale('order', 10, {
    ...LATER,
    customer_id: demoCustomerId('akua'),
  });
  expect(await areTaken(manager, order, ofSale('order', -10))).toEqual([true, true]);
  await manager.succeed('PATCH', '/orders/order/booking', {
    items: [{ id: 'order-line', quantity: 4 }],
    customer_confirmed: true,
  });
  // Ten were taken and the order now asks for four, so six come back: `before - 10 + 6`.
  expect(await stock()).toBe(before - 4);
});

// The friend is a member of the rep's shop, and a movement sent there under the friend's name
// refers to `sold` before the sale comes. It must not use up what the seller may hand over for
// that sale.
test('a seller hands over what was sold, whatever somebody elsewhere says to have taken for it', async () => {
  const friend = { firstName: 'Kofi', phone: KOFI.phone, passcode: '135791', role: 'manager' };
  await rep.succeed('POST', `/stores/${store_id}/staff/create-member`, friend);
  const spice = operation('products', { store_id, name: 'Pepper', sku: 'P-1', price_cents: 100 });
  await rep.push(spice);
  const { token } = await cloud.succeed('POST', '/auth/login-passcode', { ...friend, storeId: store_id });
  // The rep's till only builds the body; the request below carries the friend's token and the
  // shop's id, so it counts as the friend's.
  const taken = rep.pushBody([ofSale('sold', -1, { store_id, product_id: spice.payload.id })]);
  await cloud.succeed('POST', '/sync/push', taken, { Authorization: `Bearer ${token}`, 'X-Store-Id': store_id });
  // Five were sold, so taking ten is refused and taking five is accepted. The pepper counts
  // towards neither.
  expect(await areTaken(rep, sale('sold', 5), ofSale('sold', -10), ofSale('sold', -5))).toEqual([true, false, true]);
});

// Runs both orders of arrival. A return that comes ahead of its sale is accepted, as nothing yet
// shows whose sale it names; one that comes after is refused.
test.each([true, false])(
  'no drawer pays for a return that another business has refused, first: %s',
  async (isFirst) => {
    const { payload, ...refund } = returnOf('sold', 5);
    // The return is moved to the rep's shop and marked as cancelled there, while its line still
    // points to `sold-line` of the workplace's sale.
    const transaction = { ...payload.transaction, store_id, payment_status: 'cancelled' };
    const items = [{ ...payload.items[0], id: newSyncUuid(), metadata: { originalItemId: 'sold-line' } }];
    const refused = { ...refund, entity_id: `${store_id}:${transaction.id}`, payload: { transaction, items } };
    const rows = isFirst ? [refused, sale('sold', 5)] : [sale('sold', 5), refused];
    // The first row is accepted either way. With the return first the sale follows and passes too;
    // with the sale first the second row is the return, which fails.
    expect(await areTaken(rep, ...rows)).toEqual([true, isFirst]);
    const drawer = "SELECT cents FROM money_movements WHERE store_id = ? AND sale_id = 'sold'";
    // The list must match in full, so a second movement for the return would fail the test even if
    // it were of zero cents.
    expect(cloud.cloud.db.all(drawer, rep.storeId)).toEqual([{ cents: 16_000 }]);
  },
);

test('a card payment makes the sale that it was asked for, and pays no order that was given its id, at whichever business', async () => {
  const items = [{ product_name: 'Rice', quantity: 5, unit_price_cents: 3200, subtotal_cents: 16_000 }];
  // The parameter hides the outer `store_id`, as the same steps run for the rep's shop and then
  // for the workplace.
  const payByCard = async (store_id: string) => {
    const metadata = { store_id, total_cents: 16_000, cartItems: items };
    const card = { method: 'card', amount_cents: 16_000, email: 'a@b.gh', metadata };
    const { reference } = (await rep.succeed('POST', '/payments/initiate', card)).payment;
    // The order takes the payment's reference as its id. It has to be pushed between asking for
    // the payment and paying, since the reference is not known sooner and the payment must find
    // the id in use.
    await rep.push(sale(reference, 5, AT_DOOR));
    await cloud.call('POST', `/payments/checkout/${reference}/pay`);
    const { sale_id } = await rep.succeed('GET', `/payments/verify/${reference}`);
    // Looks at two sales: the order under the reference, which must stay unpaid, and the one that
    // the payment names as its own, which must stand at the business that was asked for.
    return [(await cloud.row('sales', reference)).buyer_payment_status, (await cloud.row('sales', sale_id)).store_id];
  };
  expect(await payByCard(store_id)).toEqual(['unpaid', store_id]);
  expect(await payByCard(rep.storeId)).toEqual(['unpaid', rep.storeId]);
});

// The rep hears of 1600, and the price then rises to 3200. The first later sale at 1600 is
// excused, as the device had not been in touch; that push is itself a contact, so the second sale
// is not excused.
test('a till that sends its sales from the pages of another business has heard of the prices here', async () => {
  const owner = await cloud.signIn('abena');
  const charge = (price_cents: number) =>
    owner.succeed('PUT', `/products/${RICE}?store_id=${owner.storeId}`, { price_cents });
  await charge(1600);
  await rep.pull();
  await cloud.advanceClock(HOUR_MS);
  await charge(3200);
  for (const id of ['offline until then', 'in touch since']) {
    await cloud.advanceClock(25 * HOUR_MS);
    // The same device id is passed on, so that what this device has heard carries over to the new
    // session.
    rep = await cloud.signIn('yaw', 'adum', rep.deviceId);
    // The sale is the workplace's, but the header below names the rep's shop. The contact has to
    // count for the outlet of the sale.
    const cheap = rep.pushBody([sale(id, 1, { total_cents: 1600 })]);
    expect((await rep.call('POST', '/sync/push', cheap, { 'X-Store-Id': store_id })).body.results[0].success).toBe(
      true,
    );
  }
  manager = await cloud.signIn('kwabena');
  const report = `/stores/${manager.storeId}/agreed-prices/report?from=2020-01-01&to=2099-01-01`;
  const { rows } = (await manager.succeed('GET', report)).data;
  // Keeps the ids of sales that the report does not excuse by an old price.
  const tooCheap = rows.flatMap((row: { sale_id: string; is_old_price: boolean }) =>
    row.is_old_price ? [] : row.sale_id,
  );
  expect(tooCheap).toContain('in touch since');
  expect(tooCheap).not.toContain('offline until then');
});

test('a blocked device brings nothing, also from the pages of another business', async () => {
  // Answers with the reason of a refusal or, where there is none, with the success flag, so one
  // value tells both outcomes apart.
  const send = async (id: string) => {
    const { body } = await rep.call('POST', '/sync/push', rep.pushBody([sale(id, 1)]), { 'X-Store-Id': store_id });
    return body.results[0].reason ?? body.results[0].success;
  };
  expect(await send('before')).toBe(true);
  await rep.pull();
  const devices = `/stores/${manager.storeId}/devices`;
  // The path below takes the id of the row in `store_devices`, which is found by the device's own
  // id.
  const { id } = (await cloud.rows('store_devices', { store_id: manager.storeId, device_id: rep.deviceId }))[0];
  await manager.succeed('PATCH', `${devices}/${id}`, { status: 'blocked' });
  expect(await send('after')).toBe('store_session_mismatch');
});

test('a product or a visit that somebody else has removed before it came is there', async () => {
  const other = await cloud.signIn('akosua');
  const product = operation('products', { name: 'Kenkey' });
  const visit = operation('agent_visits', {
    agent_user_id: rep.userId,
    customer_id: demoCustomerId('kofi'),
    started_at: cloud.cloud.nowIso(),
  });
  // A deletion that carries the id and little else. With `store_id` it comes from the other shop,
  // without it from a colleague's till.
  const gone = ({ entity_type, payload: { id } }: typeof product, more = {}) =>
    operation(entity_type, { id, ...more }, 'delete');
  expect(await areTaken(rep, gone(product, { store_id }))).toEqual([true]);
  expect(await areTaken(other, gone(visit))).toEqual([true]);
  // The deletions were accepted before the records existed, and must not keep the records out or
  // leave them marked as deleted when their makers send them.
  expect([...(await areTaken(manager, product)), ...(await areTaken(rep, visit))]).toEqual([true, true]);
  const rows = [await cloud.row('products', product.payload.id), await cloud.row('agent_visits', visit.payload.id)];
  expect(rows).toMatchObject([{ deleted_at: null }, { deleted_at: null }]);
});

test.each([true, false])(
  'what comes before a new product is sold with it only from its own business: %s',
  async (isOwn) => {
    const id = newSyncUuid();
    // Leaves `store_id` out altogether for the own business, and names the rep's shop otherwise.
    const ahead = { product_id: id, uom_id: demoUnitId('Carton'), ...(!isOwn && { store_id }) };
    const rows = [
      operation('product_uom_stacks', { ...ahead, conversion_factor: 12, sell_price_cents: 20_000 }),
      operation('product_price_tiers', { ...ahead, store_id: undefined, min_quantity: 5, unit_price_cents: 100 }),
      operation('product_images', { ...ahead, image_url: 'https://pictures.example/gari.jpg' }),
    ].map((row) => ({ ...row, entity_id: `${isOwn ? manager.storeId : store_id}:${row.payload.id}` }));
    // Rows for a product that has not come yet are accepted from both sides; which of them count
    // is settled once the product arrives.
    expect(await areTaken(isOwn ? manager : rep, ...rows)).toEqual([true, true, true]);
    const gari = operation('products', { id, name: 'Gari', price_cents: 3200, base_uom_id: ahead.uom_id });
    expect(await areTaken(manager, gari)).toEqual([true]);
    // One row of each table is found for the own business, and none for the other. The table's
    // name is passed along so that a failure tells which one it was.
    for (const { entity_type } of rows)
      expect(await cloud.rows(entity_type, { product_id: id }), entity_type).toHaveLength(Number(isOwn));
  },
);

// The rep's shop takes four ids, and a customer whom the fifth row names. All five rows of the
// manager are refused at first, but `late` gets through on a second try with another customer, so
// the message must list four things.
test('what another business keeps out by sending something under its id is read about once, unless it came after all', async () => {
  const agent_user_id = manager.userId;
  const rows = (more = {}) => [
    sale('sold', 5, more),
    operation('customers', { id: 'kofi', ...KOFI, ...more }),
    operation('agent_duty_sessions', { id: 'day', agent_user_id, checkin_at: cloud.cloud.nowIso(), ...more }),
    operation('products', { id: 'phone', name: 'Phone', price_cents: 150_000, ...more }),
  ];
  const late = saleOnAccount('late', 1, { customer_id: 'of theirs' });
  await rep.push(...rows({ store_id }), operation('customers', { id: 'of theirs', store_id, ...KOFI, name: 'Ama' }));
  expect(await areTaken(manager, ...rows(), late)).toEqual([false, false, false, false, false]);
  expect(await areTaken(manager, saleOnAccount('late', 1, AKUA))).toEqual([true]);
  // Two rounds, each more than a day later and with an empty push, show that the second adds no
  // further message.
  for (const _ of ['the next day', 'and after that']) {
    await cloud.advanceClock(25 * HOUR_MS);
    manager = await cloud.signIn('kwabena');
    await manager.push();
  }
  // Takes the second paragraph of each message, which holds the list. The sale in it is 5 at 3200,
  // shown as ₵160.00.
  const told = (await cloud.rows('messages', { type: 'kept_out' })).map(({ body }) => String(body).split('\n\n')[1]);
  expect(told).toEqual([
    expect.stringMatching(
      /^[^\n]+: sale #SOLD, ₵160.00\n[^\n]+: entry or change of Kofi\n[^\n]+: working day\n[^\n]+: change of Phone$/,
    ),
  ]);
});

// The other business sends `crate` under the name of a unit that exists already. If that tied the
// id to the existing unit, the pack below would be sold in bags.
test('a new unit is itself, though another business has used its id for one that there is', async () => {
  const unit = (name: string) => operation('global_units', { id: 'crate', name });
  const { body } = await rep.call('POST', '/sync/push', rep.pushBody([unit('Bag')]), { 'X-Store-Id': store_id });
  expect(body.results).toMatchObject([{ success: true }]);
  const pack = { id: 'pack', product_id: RICE, uom_id: 'crate', conversion_factor: 10, sell_price_cents: 30_000 };
  expect(await areTaken(manager, unit('Crate of ten'), operation('product_uom_stacks', pack))).toEqual([true, true]);
  // The pack must still name `crate` itself, with its factor of 10.
  expect(await cloud.row('product_uom_stacks', 'pack')).toMatchObject(pack);
});

// Each case gives a row that the rep's shop sends under the id, or naming it as its customer, and
// the row that the manager then sends under it.
test.each<[string, (id: string) => Pushed, (id: string) => Pushed]>([
  ['a sale', (id) => sale(id, 1, { store_id }), (id) => sale(id, 5)],
  ['a return', (id) => sale(id, 1, { store_id }), (id) => returnOf('sold', 1, { id })],
  [
    'a customer',
    (id) => saleOnAccount('theirs', 1, { store_id, customer_id: id }),
    (id) => operation('customers', { id, ...KOFI }),
  ],
  [
    'a product',
    (id) => operation('products', { id, store_id, name: 'Gum', price_cents: 100 }),
    (id) => operation('products', { id, name: 'Phone', price_cents: 150_000 }),
  ],
])(
  '%s comes, whatever another business has sent before it under an id that says whose it is',
  async (_, first, own) => {
    // The id is made for the manager's outlet and can be traced to it, so coming first gives the
    // other shop no claim to it.
    const id = newOutletId(manager.storeId);
    // The outcome is not checked: whether this row is refused or not, the manager's must come
    // through.
    await rep.push(first(id));
    // `sold` goes first because the return in the second case needs a sale to refer to.
    expect(await areTaken(manager, sale('sold', 5), own(id))).toEqual([true, true]);
    expect(await areTaken(rep, sale(newOutletId(store_id), 1, { store_id }))).toEqual([true]);
  },
);

test.each([
  ['another business', false],
  ['a colleague', true],
])('an order and its refund count, though %s has used the ids that follow from its own', async (_, isColleague) => {
  const outlet = { store_id: isColleague ? rep.storeId : store_id };
  // Both ids are worked out from the order's id, so anyone who knows that can use them before the
  // refund is made.
  const [refundId, creditId] = [shortRefundIdForSale('order'), codShortSupplyCreditIdForSale('order')];
  const holder = isColleague ? AKUA : { customer_id: 'theirs' };
  // The comparison in brackets yields 1 for the order's money and 0 for other money, which is what
  // `isOrder` selects.
  const inDrawer = "SELECT sum(cents) FROM money_movements WHERE store_id = ? AND (sale_id = 'order') = ?";
  const centsOf = (storeId: string, isOrder: 0 | 1) => cloud.cloud.db.number(inDrawer, storeId, isOrder);
  const before = centsOf(outlet.store_id, 0);
  const payment = ledgerRow('payment', -100, { id: creditId, ...outlet, ...holder });
  expect(await areTaken(rep, sale(refundId, 1, outlet), payment)).toEqual([true, true]);
  // Three of the five are packed, so two are refunded.
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }];
  const packed = change('order', { metadata: { shortPick: { decidedAt: cloud.cloud.nowIso(), lines } } });
  const rows = [sale('order', 5, { ...LATER, ...AKUA }), packed, shortRefundOf('order', 2, AKUA)];
  expect(await areTaken(manager, ...rows)).toEqual([true, true, true]);
  // The order keeps 16,000 less 2 at 3200, which is 9600. The holder's own sale of 3200 and
  // payment of 100 stay in their drawer as 3300.
  expect([centsOf(rep.storeId, 1), centsOf(outlet.store_id, 0) - before]).toEqual([9600, 3300]);
  // Sending the holder's sale once more works for the colleague and is refused for the other
  // business.
  expect(await areTaken(rep, sale(refundId, 1, outlet))).toEqual([isColleague]);
});

// Runs for two outlets, because a movement at the shared warehouse may stand under a different
// outlet than the one that sells. It is judged by its business there.
test.each(['adum', 'tafo'] as const)(
  "what left the business's warehouse ahead of an order of %s is that order's",
  async (name) => {
    const outlet = { store_id: DEMO_OUTLETS[name].id };
    const till = await cloud.signIn('kwabena', name);
    const { id: location_id } = await rep.succeed('POST', '/warehouses', { store_id, name: 'Theirs' });
    const theirs = { store_id, product_id: 'theirs' };
    const goods = operation('products', { id: 'theirs', name: 'Gari', price_cents: 100, ...theirs });
    expect(await areTaken(rep, goods, ofSale('order', -5, { ...theirs, location_id }))).toEqual([true, true]);
    // Sent before the sale, like the rep's movement above, so both name `order` while nobody owns
    // it.
    await till.push(ofSale('order', -5, { ...outlet, location_id: DEMO_BUSINESS.warehouseId }));
    await till.push(sale('order', 5, { ...LATER, ...outlet }));
    const moved = await cloud.rows('inventory_adjustments', { reference_id: 'order' });
    // Once the sale has come, the movement at the rep's warehouse no longer refers to it, and the
    // one at the shared warehouse still does.
    expect(moved.map(({ location_id }) => location_id)).toEqual([DEMO_BUSINESS.warehouseId]);
  },
);
