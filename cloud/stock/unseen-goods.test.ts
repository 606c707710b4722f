// Ways to take goods that no count or report would miss afterwards, each beside what is honest.

import { beforeEach, expect, test } from 'vitest';
import { seededUuid } from '#lib/seeded-ids.ts';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import { listedStockId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import { DEMO_BUSINESS, demoCustomerId, demoMemberId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { movement, operation, RICE, returnOf, sale } from '../testing/operations.ts';
import { isolationId } from './locations.ts';

/**
 * One cloud serves the whole file. The helpers below read its tables and move its clock, and the
 * tests reach it only through tills.
 */
const cloud = useTestCloud({ holdsRequests: false });

/**
 * These are assigned again before each test, so a helper must read them when it is called and
 * never keep a copy.
 */
let cashier: TestTill;
let keeper: TestTill;
let manager: TestTill;
let rep: TestTill;

/**
 * At the first call no till exists yet, so `?.` passes undefined as the device. Later calls pass
 * the device id that the same member had before.
 */
const signInAgain = async () => {
  cashier = await cloud.signIn('akosua', 'adum', cashier?.deviceId);
  keeper = await cloud.signIn('esi', 'adum', keeper?.deviceId);
  manager = await cloud.signIn('kwabena', 'adum', manager?.deviceId);
  rep = await cloud.signIn('yaw', 'adum', rep?.deviceId);
};
beforeEach(async () => {
  const now = cloud.cloud.now();
  // Moves the clock to noon UTC of the next day that begins. At 15:00 that is 9 hours to midnight
  // and 12 more, so 21. From noon a test can go hours ahead or back without crossing midnight in
  // UTC.
  await cloud.advanceClock(Math.ceil(now / DAY_MS) * DAY_MS + 12 * HOUR_MS - now);
  const owner = await cloud.signIn('abena');
  // This comes before the sign-in because the keeper's till belongs to the member whose suspension
  // is lifted here.
  await owner.succeed('POST', `/stores/${owner.storeId}/staff/${demoMemberId('esi')}/unsuspend`);
  await signInAgain();
});

/**
 * Reckons from the cloud's clock at the moment of the call, so the same number gives another time
 * after `advanceClock`. Fractions work: 1.5 is 90 minutes.
 */
const ago = (hours: number) => toIso(cloud.cloud.now() - hours * HOUR_MS);
/**
 * With a location it reads the balance there, and no row counts as 0. Without one it reads the
 * outlet's own stock row, which has to exist, or the test fails here.
 */
const stock = async (location?: string): Promise<number> =>
  location
    ? ((await cloud.rows('inventory_balances', { location_id: location, product_id: RICE }))[0]?.quantity_base ?? 0)
    : (await cloud.rows('inventory', { store_id: cashier.storeId, product_id: RICE }))[0].quantity;
/**
 * The sign is the caller's: -5 leaves the stock, 5 comes back. `more` is spread last, so it can
 * replace even the reference type, as `restock` does.
 */
const ofSale = (id: string, quantity: number, more = {}) =>
  movement(quantity, { reference_type: 'sale', reference_id: id, ...more });
/**
 * Pushes all rows in one batch and answers one boolean for each, in the order of the answers.
 */
const areTaken = async (till: TestTill, ...rows: Parameters<TestTill['push']>) =>
  (await till.push(...rows)).map(({ success }) => success);
/**
 * The period runs from 2020 to 2099, so moving the clock never takes a movement out of it. Rows
 * are matched by product name, and each match gives its own number; a product that is not in the
 * report gives an empty list.
 */
const reported = async (report: string): Promise<number[]> => {
  const period = `period=custom&from=2020-01-01&to=2099-01-01&store_ids=${manager.storeId}`;
  const { rows } = await manager.succeed('GET', `/merchants/${DEMO_BUSINESS.id}/reports/${report}/data?${period}`);
  const { name } = await cloud.row('products', RICE);
  return rows.flatMap(({ product, quantity }: JsonRecord) => (product === name ? [quantity] : []));
};
const lost = () => reported('shrinkage');
/**
 * Sends the sale again under its old id, now cancelled. `ago(0)` is read at the call, so the void
 * bears the time at which the test makes it.
 */
const voided = (id: string) => {
  const undone = { at: ago(0), refundedCents: 0, refundedBy: { cash: 16_000 } };
  return sale(id, 5, { payment_status: 'cancelled', metadata: { void: undone } });
};
/**
 * The movement id is made from the sale and the product, not drawn anew. So two calls speak of the
 * same movement, which the test with -5 further down relies on.
 */
const restock = (quantity: number, more = {}) =>
  ofSale('voided', quantity, { adjustment_id: voidRestockId('voided', RICE), reference_type: 'void', ...more });
/**
 * A return of 5 that pays nothing back, because the customer gets other goods for them. That is
 * why the tests pair it with `ofReturn(5)` for what came in and `ofReturn(-5)` for what went out.
 */
const exchange = (saleId: string) => {
  const { payload, ...sent } = returnOf(saleId, 5);
  const metadata = { type: 'return', refundMethod: 'replacement' };
  const transaction = { ...payload.transaction, id: 'exchange', total_cents: 0, metadata };
  return { ...sent, payload: { transaction, items: [{ ...payload.items[0], id: 'exchanged' }] } };
};
/**
 * Bound to the ids that `exchange('sold')` uses. `more` replaces `metadata` as a whole, so a test
 * can name another original sale.
 */
const ofReturn = (quantity: number, more = {}) =>
  movement(quantity, {
    reference_type: 'return',
    reference_id: 'exchange',
    metadata: { originalTransactionId: 'sold' },
    ...more,
  });

test('a delivery is in stock once, whatever stands under the id of its movement', async () => {
  const before = await stock();
  const { id } = await keeper.succeed('POST', '/consignments', { items: [{ product_id: RICE, quantity_ordered: 50 }] });
  const [line] = (await cashier.succeed('GET', `/consignments/${id}`)).items;
  // The same text gives the same id, so this movement of -1 already stands where the delivery's
  // own would go. Received twice, 50 must still count once: 50 - 1 = 49.
  const adjustment_id = seededUuid(`shipment:${line.id}:1`);
  await keeper.push(movement(-1, { adjustment_id, reference_type: 'opening', reference_id: id }));
  for (const _ of [1, 2]) await keeper.succeed('POST', `/consignments/${id}/receive`);
  expect(await stock()).toBe(before + 49);
  // Nor is the first stock of a product that came from a list.
  const first = { adjustment_id: listedStockId(RICE), adjustment_type: 'restock' };
  // The same again for the first stock of a listed product: a sale of 1 takes its id beforehand,
  // then 20 are sent twice. 49 - 1 + 20 = 68.
  await cashier.push(sale('another', 1), ofSale('another', -1, first));
  for (const _ of [1, 2]) await manager.push(movement(20, first));
  expect(await stock()).toBe(before + 68);
});

test('no order bears the id of a delivery, whose goods would leave again as it is called off', async () => {
  const { id } = await keeper.succeed('POST', '/consignments', { items: [{ product_id: RICE, quantity_ordered: 50 }] });
  await keeper.succeed('POST', `/consignments/${id}/receive`);
  // Read after the receipt, so the 50 delivered are already in it and any loss of them would show.
  const before = await stock();
  const later = { payment_method: 'cod', payment_status: 'pending', metadata: { fulfillmentMode: 'deliver_later' } };
  // The cancellation is pushed ahead of the movement. So the stock stays as it was only if goods
  // that leave after their order was called off are evened out too.
  const order = (orderId: string) => [
    sale(orderId, 1, { ...later, customer_id: demoCustomerId('akua') }),
    operation('order_cancellations', { sale_id: orderId, reason: 'Changed their mind' }),
    ofSale(orderId, -1),
  ];
  expect(await areTaken(rep, ...order(id))).toEqual([false, false, false]);
  expect(await areTaken(rep, ...order('honest'))).toEqual([true, true, true]);
  expect(await stock()).toBe(before);
  // Nor does what somebody counts under the id of an order pass for its goods.
  const found = { product_id: RICE, adjustment_type: 'correction', quantity_change: 5 };
  // The count bears the id of the order and adds 5. The next -1 for that order must not use them
  // up, so 5 more than before remain.
  await keeper.succeed('POST', '/inventory/adjust', { ...found, metadata: { count_id: 'honest' } });
  await rep.push(ofSale('honest', -1));
  expect(await stock()).toBe(before + 5);
});

test('what a storekeeper takes in the name of a sale or a return is lost', async () => {
  await cashier.push(sale('sold', 5), ofSale('sold', -5), sale('voided', 5), ofSale('voided', -5));
  // The honest part: a void with its goods put back, and an exchange with 5 in and 5 out. The
  // report must stay empty after it, or the numbers further down would prove nothing.
  await manager.push(voided('voided'), restock(5));
  await manager.push(exchange('sold'), ofReturn(5), ofReturn(-5));
  // A sale without lines, to which no goods can belong.
  const { payload, ...none } = sale('of nothing', 1, { total_cents: 0 });
  await cashier.push({ ...none, payload: { ...payload, items: [] } });
  expect(await lost()).toEqual([]);
  const unknown = { metadata: { originalTransactionId: 'unknown' } };
  // Each movement has a quantity of its own, so the list shows which ones were reported. 1 leaves
  // for a voided sale, 2 for an exchange that has already given out its 5, 3 for a sale that
  // nobody knows, and 4 for a sale without lines.
  await keeper.push(ofSale('voided', -1, unknown), ofReturn(-2), ofReturn(-3, unknown), ofSale('of nothing', -4));
  expect((await lost()).sort()).toEqual([1, 2, 3, 4]);
});

test('what was received as a product that the outlet does not sell is in its stock all the same', async () => {
  const before = await stock();
  // Turns the product off at this outlet before the delivery comes. The report must still show
  // what was there and the 50.
  const hidden = { product_id: RICE, is_active: false };
  expect(await areTaken(manager, operation('store_products', hidden, 'upsert'))).toEqual([true]);
  const { id } = await keeper.succeed('POST', '/consignments', { items: [{ product_id: RICE, quantity_ordered: 50 }] });
  await keeper.succeed('POST', `/consignments/${id}/receive`);
  expect(await reported('stock_on_hand')).toEqual([before + 50]);
});

test('goods go into isolation as they are taken back, and no more of them', async () => {
  const [before, location_id] = [await stock(), isolationId(cashier.storeId)];
  await cashier.push(sale('sold', 5), ofSale('sold', -5), sale('voided', 5), ofSale('voided', -5));
  await manager.push(exchange('sold'), ofReturn(5, { location_id }), ofReturn(-5), voided('voided'));
  await cloud.advanceClock(HOUR_MS);
  // An hour later another till sends the same exchange movements again, then a return for the
  // voided sale. Three movements have now asked to put 5 into isolation, 15 in all, and it must
  // hold 5.
  await cashier.push(ofReturn(5, { location_id }), ofReturn(-5));
  await cashier.push(ofSale('voided', 5, { reference_type: 'return', location_id }));
  expect([await stock(), await stock(location_id)]).toEqual([before - 10, 5]);
});

test('goods come back where they were taken back, and at no other outlet', async () => {
  const neighbour = await cloud.signIn('kwabena', 'tafo');
  // The return is moved to the neighbour by replacing its outlet. Its line gets an id of its own,
  // and `entity_id` has to follow the transaction.
  const { payload, ...sent } = returnOf('sold', 5);
  const transaction = { ...payload.transaction, store_id: neighbour.storeId };
  const back = {
    ...sent,
    entity_id: transaction.id,
    payload: { transaction, items: [{ ...payload.items[0], id: 'b' }] },
  };
  await neighbour.push(sale('sold', 5, { store_id: neighbour.storeId }), back);
  const goods = movement(5, { reference_type: 'return', reference_id: transaction.id });
  expect(await areTaken(cashier, goods)).toEqual([false]);
  // The same movement with only the outlet changed. It is taken although it was refused a moment
  // ago, so the refusal has not used up its id.
  const there = { ...goods, payload: { ...goods.payload, store_id: neighbour.storeId } };
  expect(await areTaken(neighbour, there)).toEqual([true]);
});

test('what a void has put back came no earlier, whatever is said of its movement since', async () => {
  await cashier.push(sale('voided', 5), ofSale('voided', -5));
  await cloud.advanceClock(HOUR_MS);
  // The count finds just what the record says, so it changes nothing. It only sets a time before
  // which a movement could pass as already counted.
  const metadata = { counted_quantity: await stock(), counted_at: ago(0) };
  await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
  await cloud.advanceClock(HOUR_MS);
  await manager.push(voided('voided'), restock(5));
  const before = await stock();
  // If the sale was at 12:00, the count came at 13:00 and the void at 14:00. This gives the void's
  // own movement id with -5 and the time 12:30, before the count. The stock must not move.
  await cashier.push(restock(-5, { timestamp: ago(1.5) }));
  expect(await stock()).toBe(before);
});

test('those who run the outlet read which goods lie in a van that nobody answers for', async () => {
  // No `assigned_user_id` is set, so `tellOfVanChange` finds no active rep and writes to those who
  // run the outlet, with the van's name at the end of the line.
  const van = { id: 'spare', name: 'Spare van', code: 'V9', location_type: 'agent_bag', store_id: cashier.storeId };
  await cloud.change('inventory_locations', 'create', { ...van, merchant_id: DEMO_BUSINESS.id });
  const send = async (destination_location_id: string, quantity: number) => {
    const transfer = { destination_location_id, items: [{ product_id: RICE, quantity }] };
    const { id } = await keeper.succeed('POST', '/transfers', transfer);
    for (const step of ['ship', 'receive']) await keeper.succeed('POST', `/transfers/${id}/${step}`);
  };
  // Keeps the type and only the second paragraph of the body, where the line about the goods
  // stands.
  const told = async () =>
    (await cloud.rows('messages')).map(({ type, body }: JsonRecord) => [type, String(body).split('\n\n')[1]]);
  // A warehouse is no van, so this transfer must leave the list empty. After the second, the whole
  // list is compared, so a message too many would fail as well.
  await send(DEMO_BUSINESS.warehouseId, 1);
  expect(await told()).toEqual([]);
  await send(van.id, 3);
  expect(await told()).toEqual([['van_stock', expect.stringMatching(/^[^\n]+ \+3 × [^\n]+, Spare van$/)]]);
});
