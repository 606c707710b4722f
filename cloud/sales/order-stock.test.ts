// Whoever counts has seen what had left for an order by then, and what was back. Nothing that is said of it later changes that.

import { describe, expect, test } from 'vitest';
import { packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import { readDeliveryFieldsFromSource } from '#services/sales/delivery-fields.ts';
import { ago, areTaken, cashier, cloud, lost, manager, messages, pass, rep, stock, visit } from '#tests/adum.ts';
import { DEMO_BUSINESS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { IS_LOSS } from '../reports/stock-reports.ts';
import {
  AKUA,
  change,
  delivered,
  LATER,
  movement,
  ofSale,
  RICE,
  returnOf,
  sale,
  voided,
} from '../testing/operations.ts';

/**
 * `pass` counts in hours, so `4 * DAYS` is 96 of them and `pass(0.1)` is six minutes.
 */
const DAYS = 24;

/** Answers a time before it. */
async function count(found: number): Promise<string> {
  // An hour on either side keeps the answered time strictly after what the test did earlier and
  // strictly before the count. A movement with that time is thus one that the count has seen.
  await pass(1);
  const before = ago(0);
  await pass(1);
  const metadata = { counted_quantity: found, counted_at: ago(0) };
  // The movement itself is zero. What was found stands in the metadata, and the cloud works out
  // the difference from its own record.
  await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
  return before;
}

/** What lies there is what the record says, so the manager types nothing. */
async function leaveLine(): Promise<void> {
  await pass(1);
  const [reference_id, metadata] = [crypto.randomUUID(), { open_ms: 60_000 }];
  // Unlike `count`, this sends neither a counted quantity nor a time of counting, and takes out
  // the resulting quantity too.
  await manager.push(movement(0, { reference_type: 'count', reference_id, metadata, quantity_after: undefined }));
}

/** A cashier's, each from another phone. */
async function say(...rows: [quantity: number, more: JsonRecord][]) {
  // One after the other, so the rows arrive in the order given. A negative quantity left the
  // shelf, a positive one came back. As each phone has just signed in, none of them has sent an
  // earlier row.
  for (const [quantity, more] of rows) {
    const phone = await cloud.signIn('akosua');
    await phone.push(ofSale('order', quantity, more));
  }
}

/**
 * The id is made from order and product, so two tills that restock the same void send one and the
 * same movement.
 */
const restock = (quantity: number) =>
  movement(quantity, {
    adjustment_id: voidRestockId('order', RICE),
    reference_type: 'void',
    reference_id: 'order',
  });

/**
 * The push carries no rows. It gives the cloud a call after four days, so stock and messages are
 * read after whatever such a call settles. No messages means that nobody was told of a difference.
 */
async function expectAllInStock(held: number) {
  await pass(4 * DAYS);
  await manager.push();
  expect([await stock(), await messages()]).toEqual([held, []]);
}

// Each function gets a time before the count and the time of the restock, and answers what the
// cashier then says. None of it may change the stock.
test.each<[string, (before: string, restockedAt: string) => [number, JsonRecord][]]>([
  ['nothing', () => []],
  ['that 50 more had come back', (timestamp) => [[50, { timestamp }]]],
  ['that they had come back with a return', (timestamp) => [[59, { timestamp, reference_type: 'return' }]]],
  [
    'that a crumb had come back with them, and then that it was earlier',
    (before, restockedAt) => [restockedAt, before].map((timestamp) => [0.001, { adjustment_id: 'crumb', timestamp }]),
  ],
])('goods of a changed order are in stock after its void, though a cashier says %s', async (_, rows) => {
  // Sixty are booked, 59 are left after the change, 59 leave, the count finds `held - 59`, and the
  // void brings 59 back: `held` again, before the cashier says anything.
  const held = await stock();
  await cashier.push(sale('order', 60, { ...LATER, ...AKUA }));
  const items = [{ id: 'order-line', quantity: 59 }];
  await manager.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
  // Kept in a variable because the void below has to carry the same time as the packing did.
  const stockCapturedAt = ago(0);
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt } });
  await rep.push(ofSale('order', -59), packed, change('order', { fulfillment_status: 'delivered' }));
  const before = await count(held - 59);
  // The losses of that month have been read. Then the customer brings all of it back.
  await pass(35 * DAYS);
  // Cash for 59 bags at 3200 cents each, which is 188,800 cents.
  const undone = { at: ago(0), refundedCents: 0, refundedBy: { cash: 59 * 3200 } };
  const called = { payment_status: 'cancelled', outcome: 'voided', metadata: { stockCapturedAt, void: undone } };
  expect(await areTaken(manager, sale('order', 59, { ...AKUA, ...called }), restock(59))).toEqual([true, true]);
  await pass(1);
  // Looked up in the cloud for its `created_at`. The crumb is first sent with that time and then,
  // under the same id, with one before the count.
  const [back] = await cloud.rows('inventory_adjustments', { reference_id: 'order', quantity_change: 59 });
  await say(...rows(before, back.created_at));
  await expectAllInStock(held);
});

test('each of two shelves has its goods back with the void, though a cashier says that some had come back before', async () => {
  const { warehouseId: location_id } = DEMO_BUSINESS;
  // Floor first, then warehouse. Both are checked, since a right total could hide goods that came
  // back to the wrong shelf.
  const held = [await stock(), await stock(location_id)];
  await cashier.push(sale('order', 60, { ...LATER, ...AKUA }));
  const items = [{ id: 'order-line', quantity: 59 }];
  await manager.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  // The 59 bags come from two shelves, 30 from the floor and 29 from the warehouse, so the void
  // has to split them the same way.
  await rep.push(ofSale('order', -30), ofSale('order', -29, { location_id }), packed);
  await pass(1);
  const timestamp = ago(0);
  await pass(1);
  // Counts what the record says, so this count finds no difference. It matters for its time alone:
  // the 20 bags said below are dated before it.
  const metadata = { counted_quantity: await stock(location_id), counted_at: ago(0) };
  await manager.push(movement(0, { location_id, adjustment_type: 'recount', metadata }));
  await pass(1);
  // Its till had not heard that it was packed.
  const undone = sale('order', 59, { ...AKUA, outcome: 'voided', ...voided(ago(0), { cash: 59 * 3200 }) });
  // Only the voided sale is sent, without any restock. The cloud itself has to bring back 30 and
  // 29.
  expect(await areTaken(manager, undone)).toEqual([true]);
  await pass(1);
  await say([20, { timestamp, location_id }]);
  expect([await stock(), await stock(location_id)]).toEqual(held);
});

test('whoever has not packed an order knows of none of its goods that they were back before a count', async () => {
  const held = await stock();
  await cashier.push(sale('order', 50, { ...LATER, ...AKUA }));
  // Signs in while the order still has 50 bags, before the manager cuts it to 10.
  const other = await cloud.signIn('kwabena');
  const items = [{ id: 'order-line', quantity: 10 }];
  await manager.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
  // The count finds 50 fewer, which is what the other till took for the order as it was before the
  // cut.
  const timestamp = await count(held - 50);
  // That till had no network, and packed the order as it was.
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: timestamp } });
  expect(await areTaken(other, ofSale('order', -50, { timestamp }), packed)).toEqual([true, true]);
  // Of the 50 that left, the order now needs 10. The other 40 are back on top of the counted `held
  // - 50`, which makes `held - 10`.
  expect(await stock()).toBe(held - 10);
  // Nor if they say so once more, by the same movement or another one.
  for (const adjustment_id of ['back', 'back', 'again']) {
    await say([40, { timestamp, adjustment_id }]);
    expect(await stock()).toBe(held - 10);
  }
});

/** The manager types what lies there, and goes on with the other shelves. Only then somebody says what had left before. */
test.each<[string, { held?: number; cutTo?: number; isCalledOff?: boolean; back?: number }, missed: number[]]>([
  ['that holds them', { held: 50 }, []],
  ['that holds them, and is called off', { held: 50, isCalledOff: true }, []],
  ['that was cut to one', { held: 50, cutTo: 1 }, []],
  ['of one', {}, [49]],
  ['of one, after 49 that had come back', { back: 49 }, [49]],
  ['of one that is called off', { isCalledOff: true }, [49]],
])(
  "a count that finds fifty bags fewer misses those that can't have left for an order %s",
  async (_, { held = 1, cutTo, isCalledOff, back }, missed) => {
    // `held` is the number of bags in the order here, not what is in stock as in the tests above.
    await manager.push(sale('order', held, { ...LATER, ...AKUA }));
    const items = [{ id: 'order-line', quantity: cutTo }];
    if (cutTo) await manager.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
    // Two short waits put the time at which the goods left before the time of the count, although
    // the count is typed in first and the goods are heard of later.
    await pass(0.1);
    const timestamp = ago(0);
    await pass(0.1);
    // Worked out here but pushed last. Whatever is moved in between must not change the number
    // that the manager has typed.
    const metadata = { counted_quantity: (await stock()) - 50, counted_at: ago(0) };
    if (isCalledOff) await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    // Said before the cloud has heard of any goods that left, so these 49 have nothing yet to be
    // set against.
    if (back) await rep.push(ofSale('order', back));
    const goods = ofSale('order', -50, { adjustment_id: packedLineId('order', 'order-line'), timestamp });
    await rep.push(goods, change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: timestamp } }));
    await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
    // An order of fifty explains the whole gap, also when it was later cut or called off. An order
    // of one explains one bag, so 49 of the 50 are missed, whatever came back.
    expect(await lost()).toEqual(missed);
  },
);

test('nor does a sale say of itself when its goods were missing', async () => {
  const held = await stock();
  // Only an order is packed. This one is taken home.
  const details = { shortPick: { lines: [], decidedAt: ago(0) } };
  await cashier.push(sale('order', 50, { ...AKUA, metadata: details }), ofSale('order', -50));
  const timestamp = await count(held - 50);
  await pass(35 * DAYS);
  // Tied to the sale by `originalTransactionId`, as its own reference is the return and not the
  // sale.
  const back = movement(1, {
    reference_type: 'return',
    reference_id: 'back',
    metadata: { originalTransactionId: 'order' },
  });
  expect(await areTaken(manager, returnOf('order', 1, { id: 'back', ...AKUA }), back)).toEqual([true, true]);
  await pass(1);
  // One bag was refunded with the return, 3200 cents, so cash for the other 49 remains. Likewise 1
  // and 49 bags make up the 50 that left.
  const undone = sale('order', 50, { ...AKUA, outcome: 'voided', ...voided(ago(0), { cash: 49 * 3200 }, 3200) });
  expect(await areTaken(manager, undone, restock(49))).toEqual([true, true]);
  await pass(1);
  // Says once more that all 50 were back, dated before the count. Added to the 1 and the 49 they
  // would make `held + 50`.
  await say([50, { timestamp }]);
  await expectAllInStock(held);
});

// In the second case 40 more come back than are said to have left. The stock has to stay the same
// in both.
test.each([
  ['as much came back', 10],
  ['50 came back', 50],
])(
  'a cancelled order takes nothing off the shelf, though 10 bags are said to have left for it, and %s',
  async (_, quantity) => {
    const held = await stock();
    await cashier.push(sale('order', 10, { ...LATER, ...AKUA }));
    await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    // The count agrees with the record, since nothing has left for the order by then. What is said
    // afterwards is dated before it.
    const timestamp = await count(held);
    await pass(35 * DAYS);
    await say([-10, { timestamp }], [quantity, { timestamp }]);
    await expectAllInStock(held);
  },
);

test('what evens goods out stays with them, whoever repeats it with another time', async () => {
  const held = await stock();
  await cashier.push(sale('order', 10, { ...LATER, ...AKUA }));
  await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
  const timestamp = await count(held);
  await pass(35 * DAYS);
  // Nothing had left for this order, so 50 bags coming back are too many. The cloud sets a
  // movement of -50 against them, which is looked up next.
  await say([50, {}]);
  const [evening] = await cloud.rows('inventory_adjustments', { reference_id: 'order', quantity_change: -50 });
  // Sends the cloud's own movement back under its id, but dated before the count. Were that time
  // taken over, the count would cover the -50 and leave the 50 standing on top.
  await say([-50, { adjustment_id: evening.id, reference_type: 'void', timestamp }]);
  await expectAllInStock(held);
});

test('goods that two people took back came once, also where somebody counted in between', async () => {
  const held = await stock();
  await cashier.push(sale('sold', 3), ofSale('sold', -3));
  const other = await cloud.signIn('kwabena');
  const ofReturn = (reference_id: string, quantity: number, timestamp: string) =>
    movement(quantity, {
      reference_type: 'return',
      reference_id,
      timestamp,
      metadata: { originalTransactionId: 'sold' },
    });
  await pass(1);
  // The moment at which the offline till took the goods back. It lies before the count, though its
  // rows arrive after those of the manager.
  const first = ago(0);
  await count(held);
  await pass(1);
  // The second return is heard of first, so it is accepted along with its goods.
  expect(await areTaken(manager, returnOf('sold', 3, { id: 'second' }), ofReturn('second', 3, ago(0)))).toEqual([
    true,
    true,
  ]);
  // That till had no network. It is told that the goods had come back already, and takes them out again.
  expect(await areTaken(other, returnOf('sold', 3, { id: 'first' }), ofReturn('first', 3, first))).toEqual([
    false,
    true,
  ]);
  await pass(1);
  await other.push(ofReturn('first', -3, ago(0)));
  // Three bags left and the count found them back. Of the 3 that the manager adds later and the 3
  // in and 3 out of the other till, nothing may remain on top.
  expect(await stock()).toBe(held);
});

test('an order that two tills have voided was back with the first of them, which a count in between has seen', async () => {
  const held = await stock();
  const other = await cloud.signIn('kwabena');
  // Both voids carry the time at which the packer captured the stock, just as the order itself
  // does.
  const metadata = { ...LATER.metadata, stockCapturedAt: ago(0) };
  await rep.push(sale('order', 5, LATER), ofSale('order', -5), change('order', { metadata }));
  // Builds the same void for any time. The id of its restock does not depend on the time, so both
  // tills send one movement with two different times.
  const undone = (timestamp: string) => [
    ofSale('order', 5, { adjustment_id: voidRestockId('order', RICE), reference_type: 'void', timestamp }),
    sale('order', 5, { payment_status: 'cancelled', metadata, updated_at: timestamp }),
  ];
  await pass(1);
  // Made now but sent last. The order of events is this void, then the count, then the manager's
  // void, while the manager's arrives first.
  const first = undone(ago(0));
  await pass(1);
  const counted = { counted_quantity: held, counted_at: ago(0) };
  await pass(1);
  await manager.push(...undone(ago(0)));
  await other.push(...first, movement(0, { adjustment_type: 'recount', metadata: counted }));
  // The earlier time has to win. With the later one, the five bags would come on top of a count
  // that had them already: `held + 5`.
  expect(await stock()).toBe(held);
});

// Two ways of saying that the bags are gone: a number typed in, or a line left as the record has
// it.
describe.each([
  ['has missed them', (there: number) => count(there)],
  ['was left at a record without them', () => leaveLine()],
])('goods that left for an order that nobody has packed are missing where a count %s', (_, countWithout) => {
  // Three ways in which an order comes to need fewer goods than have left for it. The form is sent
  // to the call named beside it.
  test.each<[string, 'POST' | 'PATCH', string, JsonRecord]>([
    ['its customer calls it off', 'POST', 'cancel', { reason: 'Changed their mind' }],
    ['none are found', 'POST', 'short-pick', { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 0 }] }],
    ['one is left of it', 'PATCH', 'booking', { customer_confirmed: true, items: [{ id: 'order-line', quantity: 1 }] }],
  ])('and %s', async (_, method, call, form) => {
    // The stock after 50 have left, and the number that has to stand in the end as well.
    const there = (await stock()) - 50;
    await rep.push(visit('visit'), sale('order', 60, { ...LATER, ...AKUA, visit_id: 'visit' }), ofSale('order', -50));
    // From here on the 50 are known not to lie on the shelf, so calling the order off or cutting
    // it must not put them back.
    await countWithout(there);
    // However little leaves after that.
    await rep.push(ofSale('order', -1));
    await rep.succeed(method, `/orders/order/${call}`, form);
    await pass(1);
    // An empty push from somebody else an hour later, so the stock is read after the cloud has had
    // one more call.
    await cashier.push();
    expect(await stock()).toBe(there);
  });

  test('and whoever took them puts them back', async () => {
    const there = (await stock()) - 50;
    await rep.push(visit('visit'), sale('order', 51, { ...LATER, ...AKUA, visit_id: 'visit' }));
    // Cutting 51 to 50 makes this an order that was changed, with just as many bags as leave for
    // it.
    const items = [{ id: 'order-line', quantity: 50 }];
    await rep.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
    await rep.push(ofSale('order', -50));
    await countWithout(there);
    await rep.push(ofSale('order', 50));
    await rep.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    // Even the 50 that are said to come back after the count, followed by the cancellation, leave
    // the stock at the counted number.
    expect(await stock()).toBe(there);
  });
});

test('goods of a return that never comes leave again as they came in, so a count stays right', async () => {
  const held = await stock();
  await cashier.push(sale('sold', 50), ofSale('sold', -50));
  // Fifty were sold and another 50 are missed, so the count has settled on `held - 100`.
  const before = await count(held - 100);
  const ofReturn = { reference_type: 'return', reference_id: 'never', metadata: { originalTransactionId: 'sold' } };
  // In now, and out again with a time before the count. If each kept its own time, the count would
  // cover the -50 alone, and the stock would end at `held - 50`.
  await cashier.push(movement(50, ofReturn), movement(-50, { ...ofReturn, timestamp: before }));
  await pass(1);
  // The id that both movements name as a return now belongs to a sale, so no return is going to
  // come under it.
  await cashier.push(sale('never', 1));
  await pass(4 * DAYS);
  await cashier.push();
  expect(await stock()).toBe(held - 100);
});

/** What the report of losses names of what was moved for a sale. */
const lostFor = (saleId: string): number =>
  cloud.cloud.db.number(
    `SELECT 0 - total(m.quantity_change) FROM inventory_adjustments m
     WHERE m.reference_id = ? AND m.quantity_change < 0 AND ${IS_LOSS}`,
    saleId,
  );

/**
 * Adds a line that has no `product_id`, so nothing in stock can answer for it. Callers raise the
 * total by its 500 cents: 10 bags at 3200 and the ginger make 32,500.
 */
function withGinger({ payload, ...order }: ReturnType<typeof sale>) {
  const ginger = { id: 'missing', product_name: 'Ginger', quantity: 1, unit_price_cents: 500, subtotal_cents: 500 };
  return { ...order, payload: { ...payload, items: [...payload.items, ginger] } };
}

/** Each movement: how many bags, and where. */
type Moves = [quantity: number, location_id?: string][];

/**
 * A move without a place is one from or to the floor.
 */
const { warehouseId: warehouse } = DEMO_BUSINESS;

// The last pair is the change on floor and warehouse. In the second case the bare sums are -30 and
// 20, but ten bags were ordered and ten left the floor, so -10 and 0 are right. In the fourth, 500
// are said to have left for an order of ten, and what was carried from the warehouse counts
// instead.
test.each<[string, Moves, boolean, [floor: number, warehouse: number]]>([
  ['puts some back and takes them from the warehouse', [[-10], [4], [-4, warehouse]], false, [-6, -4]],
  ['carries others from the floor', [[-10], [10, warehouse], [-10], [10, warehouse], [-10]], false, [-10, 0]],
  ['carries others to the floor', [[-10, warehouse], [10], [-10, warehouse], [10], [-10, warehouse]], false, [0, -10]],
  [
    'says that 500 had left the floor, and carries others there',
    [[-500], [-9, warehouse], [9], [-9, warehouse], [9], [-9, warehouse]],
    false,
    [0, -10],
  ],
  [
    'puts all back once it is called off',
    [
      [-10, warehouse],
      [10, warehouse],
    ],
    true,
    [0, 0],
  ],
])('a Sales Rep who packs an order that lacks something %s', async (_, moves, isCalledOff, expected) => {
  const before = [await stock(), await stock(warehouse)];
  await rep.push(withGinger(sale('order', 10, { ...LATER, ...AKUA, total_cents: 32_500 })));
  const lines = [
    { itemId: 'order-line', fulfilledSelectedQuantity: 10 },
    { itemId: 'missing', fulfilledSelectedQuantity: 0 },
  ];
  // The pick is decided before anything moves: ten bags found, no ginger. The movements then
  // belong to an order that is known to go out short.
  await rep.push(change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } }));
  for (const [quantity, location_id] of moves) {
    await rep.push(ofSale('order', quantity, { location_id }));
    // Cancels right after the goods have left, so putting them back reaches the cloud when the
    // order is called off already.
    if (isCalledOff && quantity < 0)
      await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
  }
  if (!isCalledOff)
    await rep.push(change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }));
  // Changes are compared instead of totals, so the test does not depend on what the demo shop has
  // in stock.
  expect([(await stock()) - Number(before[0]), (await stock(warehouse)) - Number(before[1])]).toEqual(expected);
});

test('nothing is lost where a packer puts back what an order was cut by', async () => {
  await rep.push(visit('visit'), sale('order', 10, { ...LATER, ...AKUA, visit_id: 'visit' }));
  const items = [{ id: 'order-line', quantity: 1 }];
  await rep.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  // The packer's till still takes ten, though the order is down to one.
  await manager.push(ofSale('order', -10), packed);
  await manager.push(ofSale('order', 9));
  // Ten left and nine came back, and the one bag in between is what the order still asks for.
  // Neither movement may show up as a loss.
  expect(lostFor('order')).toBe(0);
});

test('goods of a voided sale come back to the shelf that they were on, whatever is said of them', async () => {
  const { vanId } = DEMO_BUSINESS;
  const before = [await stock(), await stock(vanId)];
  const by = { cashier_id: rep.userId };
  await rep.push(sale('sold', 10, by), ofSale('sold', -10));
  await manager.push(sale('sold', 10, { ...by, outcome: 'voided', ...voided(ago(0), { cash: 32_000 }, 32_000) }));
  // The restock names the van, though the ten bags had left the floor. Taken at its word, the van
  // would have ten too many.
  await rep.push(ofSale('sold', 10, { location_id: vanId, reference_type: 'void' }));
  expect([await stock(), await stock(vanId), lostFor('sold')]).toEqual([...before, 0]);
});

// Thirty and twenty fill the order of 50, so both count. In the second case the floor has filled
// it already, so the 40 from the warehouse must change nothing.
test.each<[string, Moves, [floor: number, warehouse: number]]>([
  ['from two shelves', [[-30], [-20, warehouse]], [-30, -20]],
  ['from the floor, and once more from the warehouse', [[-50], [-40, warehouse]], [-50, 0]],
])('the goods of a changed order that are taken %s come from where they were', async (_, moves, expected) => {
  const before = [await stock(), await stock(warehouse)];
  await rep.push(visit('visit'), sale('order', 51, { ...LATER, ...AKUA, visit_id: 'visit' }));
  const items = [{ id: 'order-line', quantity: 50 }];
  await rep.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
  for (const [quantity, location_id] of moves) await rep.push(ofSale('order', quantity, { location_id }));
  expect([(await stock()) - Number(before[0]), (await stock(warehouse)) - Number(before[1])]).toEqual(expected);
});

// The number is what had been taken before the return and the void: five bags, or none where the
// Sales Rep was late to say so.
test.each<[string, number, Moves]>([
  ['that fifty had left the warehouse, and are back on the floor', -5, [[-50, warehouse], [50]]],
  ['that two had left the warehouse', -5, [[-2, warehouse]]],
  ['only now what they had packed', 0, [[-5]]],
])('of an order that was taken back and voided a Sales Rep says %s: all is where it was', async (_, packed, moves) => {
  const before = [await stock(), await stock(warehouse)];
  await rep.push(sale('order', 5, { ...LATER, ...AKUA }));
  if (packed) await rep.push(ofSale('order', packed));
  await manager.push(returnOf('order', 2));
  // Two bags were refunded with the return, 6400 cents, which leaves 9600 in cash for the other
  // three.
  await manager.push(sale('order', 5, { ...LATER, ...AKUA, ...voided(ago(0), { cash: 9600 }, 6400) }));
  for (const [quantity, location_id] of moves) await rep.push(ofSale('order', quantity, { location_id }));
  await pass(1);
  await manager.push();
  // Each shelf is compared by itself. In the first case the 50 out and 50 in cancel out in sum,
  // yet would shift 50 bags from the warehouse to the floor.
  expect([await stock(), await stock(warehouse)]).toEqual(before);
});

test.each<[string, Moves]>([
  ['one comes back', [[1]]],
  ['fifty come into the warehouse, and as many leave the floor', [[50, warehouse], [-50]]],
])('ahead of a return of one bag %s: one is back in the end', async (_, moves) => {
  const before = [await stock(), await stock(warehouse)];
  await rep.push(sale('order', 50, { ...LATER, ...AKUA }), ofSale('order', -50), delivered('order'));
  const cause = { reference_type: 'return', reference_id: 'back', metadata: { originalTransactionId: 'order' } };
  // These movements name a return that the cloud has not heard of yet. It arrives after them.
  for (const [quantity, location_id] of moves) await rep.push(movement(quantity, { ...cause, location_id }));
  await manager.push(returnOf('order', 1, { id: 'back' }));
  await pass(1);
  await manager.push();
  // Fifty left and one came back, so the floor is 49 down. The warehouse is unchanged, also where
  // the goods were said to have come in there.
  expect([await stock(), await stock(warehouse)]).toEqual([Number(before[0]) - 49, before[1]]);
});

/**
 * Answers a function, so that both times are taken when the order is packed and not when the table
 * of cases is built.
 */
const packedWith = (found: number) => () => {
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: found }];
  const metadata = { shortPick: { lines, decidedAt: ago(0) }, stockCapturedAt: ago(0) };
  return rep.push(change('order', { fulfillment_status: 'packed', metadata }));
};

const cut = () => {
  // Names the ginger alone. The line of bags is left out, so the order no longer asks for any of
  // the fifty.
  const items = [{ id: 'missing', quantity: 1 }];
  return manager.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
};

// The 24 and the 26 stand where the packer confirms all fifty. Where none were found or none are
// wanted any more, both shelves get theirs back.
test.each<[string, () => Promise<unknown>, number[]]>([
  ['its packer has found all of them', packedWith(50), [-24, -26]],
  ['its packer has found none of them', packedWith(0), [0, 0]],
  ['it is cut by them', cut, [0, 0]],
])('fifty bags are said to have left floor and warehouse for an order, and %s', async (_, then, expected) => {
  const before = [await stock(), await stock(warehouse)];
  await rep.push(withGinger(sale('order', 50, { ...LATER, ...AKUA, total_cents: 160_500 })));
  await rep.push(ofSale('order', -24), ofSale('order', -26, { location_id: warehouse }));
  await then();
  expect([(await stock()) - Number(before[0]), (await stock(warehouse)) - Number(before[1])]).toEqual(expected);
});

test.each([
  ['fifty had left the floor, and are back there', -50, undefined],
  ['twenty-five had left the floor, and fifty are back in the warehouse', -25, warehouse],
])('of a sale that a manager voids, %s: all is where it was', async (_, left, location_id) => {
  const before = [await stock(), await stock(warehouse)];
  await rep.push(sale('order', 50, AKUA), ofSale('order', left));
  // Takes the payload apart to add the place. Without one, the restock goes to the floor.
  const { payload, ...back } = restock(50);
  const undone = sale('order', 50, { ...AKUA, ...voided(ago(0), { cash: 160_000 }) });
  await manager.push(undone, { ...back, payload: { ...payload, location_id } });
  await pass(1);
  await manager.push();
  // In the second case 25 left the floor and 50 came into the warehouse. Bare sums would give -25
  // and 50, but a void has to leave both shelves as they were.
  expect([await stock(), await stock(warehouse)]).toEqual(before);
});

test.each([
  ['as one had been rung up by mistake', -40, 0],
  ['though both were with customers', -80, 0],
  ['and a hundred others that the count has found', -80, 100],
])(
  'after two sales were voided the floor holds what it did before, where a count came between, %s',
  async (_, gone, others) => {
    const before = await stock();
    for (const id of ['one', 'other']) await cashier.push(sale(id, 40, AKUA), ofSale(id, -40));
    await pass(2);
    // The record stands at `before - 80` by now. The three cases count 40 more than that, exactly
    // that, and 100 more.
    const metadata = { counted_quantity: before + gone + others, counted_at: ago(0) };
    await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
    await pass(2);
    for (const id of ['one', 'other']) {
      const back = {
        adjustment_id: voidRestockId(id, RICE),
        reference_type: 'void',
        reference_id: id,
        timestamp: ago(0),
      };
      await manager.push(sale(id, 40, { ...AKUA, ...voided(ago(0), { cash: 128_000 }, 128_000) }), movement(40, back));
    }
    // Two voids bring back 80. In the first case 40 of them were on the floor when it was counted,
    // so adding 80 to `before - 40` would be 40 too many. The hundred others belong to no sale and
    // stay.
    expect(await stock()).toBe(before + others);
  },
);

test.each([
  ['lie elsewhere', -10],
  ['still stand on the floor', 0],
])(
  'ten packed bags %s as the floor is counted: once their order is cancelled, they are there once',
  async (_, gone) => {
    const before = await stock();
    const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
    await rep.push(sale('order', 10, { ...LATER, ...AKUA }), ofSale('order', -10), packed);
    // With -10 the count agrees with the record. With 0 it finds the packed bags on the floor, ten
    // more than recorded.
    await count(before + gone);
    await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    // In the first case the cancellation adds ten to the count. In the second they are counted
    // already, and adding them would make `before + 10`.
    expect(await stock()).toBe(before);
  },
);

// The pair is the change in van and floor. The van is believed for the rep's own order, or while
// they visit the customer. Otherwise the same five bags leave the floor.
test.each([
  ['their own order', 'yaw', false, [-5, 0]],
  ["a colleague's order", 'akosua', false, [0, -5]],
  ["a colleague's order, at its customer", 'akosua', true, [-5, 0]],
] as const)(
  'goods that a Sales Rep takes from their van for %s leave that van, or else the floor',
  async (_, seller, isThere, left) => {
    const { vanId } = DEMO_BUSINESS;
    const before = [await stock(vanId), await stock()];
    if (isThere) await rep.push(visit('visit'));
    const order = sale('order', 5, { ...LATER, ...AKUA, cashier_id: DEMO_PEOPLE[seller].id });
    // The seller's own till books the order, but the goods are taken by the Sales Rep in each
    // case.
    await (seller === 'yaw' ? rep : cashier).push(order);
    await rep.push(ofSale('order', -5, { location_id: vanId }));
    expect([(await stock(vanId)) - Number(before[0]), (await stock()) - Number(before[1])]).toEqual(left);
  },
);

// The field has two spellings, and each of them alone has to be enough to keep the goods on the
// shelf.
test.each(['fulfillmentMode', 'fulfillment_mode'])(
  'what is paid by card and ordered for later waits on the shelf, though its till says only %s',
  async (name) => {
    const before = await stock();
    const line = { product_id: RICE, quantity: 5, unit_price_cents: 3200, subtotal_cents: 16_000 };
    const metadata = { store_id: cashier.storeId, total_cents: 16_000, cartItems: [line], [name]: 'deliver_later' };
    const asked = { method: 'card', amount_cents: 16_000, email: 'akua@example.com', metadata };
    const { reference } = (await cashier.succeed('POST', '/payments/initiate', asked)).payment;
    // Pays at the checkout. The sale that came of it is then found through the verify call, not
    // through a push from the till.
    await cloud.call('POST', `/payments/checkout/${reference}/pay`);
    const { sale_id } = await cashier.succeed('GET', `/payments/verify/${reference}`);
    expect([await stock(), (await cloud.row('sales', sale_id)).fulfillment_status]).toEqual([before, 'placed']);
  },
);

test('what the packer of an order says only after a count had left with the first of it', async () => {
  const there = await stock();
  await rep.push(sale('order', 50, { ...AKUA, ...LATER }));
  // One bag of the line, under the id that packing gives to that line. The same movement is sent
  // again after the count.
  const first = ofSale('order', -1, { adjustment_id: packedLineId('order', 'order-line') });
  await rep.push(first, change('order', { fulfillment_status: 'packed' }));
  await count(there - 50);
  await rep.push(change('order', { metadata: { stockCapturedAt: ago(0) } }), first);
  // The count found 50 fewer where the record had one fewer. The packer's later word makes the
  // other 49 part of the order, so they are neither put back nor taken twice.
  expect((await stock()) - there).toBe(-50);
});

// What a till says of delivery can contradict itself or be incomplete. Each of these has to be
// read as an order for later.
test.each<[string, JsonRecord]>([
  ['in two ways', { fulfillmentMode: 'deliver_later', fulfillment_mode: 'take_now', source: { type: 'pos' } }],
  ['by its stage alone', { fulfillmentStatus: 'placed' }],
  ['as taken home and by a stage', { fulfillmentMode: 'take_now', fulfillmentStatus: 'packed' }],
])('tills take the goods of an order as somebody packs it, though it was booked %s', async (_, metadata) => {
  await cashier.push(sale('order', 50, { ...AKUA, metadata }));
  // Read from the stored transaction with the function of the sales service, so the test sees what
  // that reader makes of the metadata.
  const { fulfillment_mode } = readDeliveryFieldsFromSource((await cloud.row('transactions', 'order')).metadata);
  expect(fulfillment_mode).toBe('deliver_later');
});

test.each([
  ['once more', -50, 'again'],
  ['of a line of their own, which was cut meanwhile', -100, packedLineId('order', 'other')],
])(
  'after a count that has missed two others, what somebody says %s had left before it',
  async (_, gone, adjustment_id) => {
    const there = await stock();
    // Two lines of 50 bags at 3200 cents each make the total of 320,000.
    const { payload, ...order } = sale('order', 50, { ...LATER, ...AKUA, total_cents: 320_000 });
    await rep.push({
      ...order,
      payload: { ...payload, items: [...payload.items, { ...payload.items[0], id: 'other' }] },
    });
    // Leaves out the second line, which cuts the order from 100 bags to 50.
    const items = [{ id: 'order-line', quantity: 50 }];
    await manager.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
    await rep.push(ofSale('order', -50, { adjustment_id: packedLineId('order', 'order-line') }));
    // Two bags beyond the order are gone in both cases: the count finds 52 fewer in the first and
    // 102 fewer in the second.
    const timestamp = await count(there + gone - 2);
    await rep.push(ofSale('order', -50, { adjustment_id, timestamp }));
    // In the first case the repeated 50 add nothing to the 52. In the second they explain 50 of
    // the 102, and as their line was cut they are back in stock, which leaves 52 as well.
    expect((await stock()) - there).toBe(-52);
  },
);
