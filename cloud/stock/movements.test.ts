// Which goods have left, and which are back.

import { beforeEach, describe, expect, test, vi } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { HOUR_MS, MINUTE_MS, toIso } from '#lib/time.ts';
import { listedStockId, missingLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  lost,
  manager,
  messages,
  type Outcome,
  outcomes,
  pass,
  readBy,
  rep,
  reportOf,
  signInKeeper,
  stock,
} from '#tests/adum.ts';
import { DEMO_BUSINESS, demoProductId, type TestTill } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import {
  AKUA,
  AT_DOOR,
  change,
  LATER,
  movement,
  ofSale,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
  voided,
} from '../testing/operations.ts';
import { floorId, isolationId } from './locations.ts';

/**
 * A second product, which the sale named 'sold' does not contain. Rows that use it show that a
 * sale covers only its own goods, down to 0.0001 of something else.
 */
const OTHER_GOODS = demoProductId('NP-102');

/**
 * Goods that refer straight to the sale 'sold'. The spread comes last, so a caller can replace any
 * field, the reference included.
 */
const back = (change: number, type: 'void' | 'return', more = {}) =>
  movement(change, { adjustment_type: 'correction', reference_type: type, reference_id: 'sold', ...more });
/**
 * Names a return with the id 'refused', which no test here pushes, so the sale can be found only
 * through originalTransactionId. Tests with a real return override reference_id. Passing metadata
 * in `more` would replace the whole object and lose that link.
 */
const returned = (change: number, more = {}) =>
  back(change, 'return', { reference_id: 'refused', metadata: { originalTransactionId: 'sold' }, ...more });
/**
 * A fixed movement id. Two pushes that spread this are one movement said twice, whereas two plain
 * calls of ofSale count as two movements, of which the second can be refused for exceeding the
 * sale.
 */
const packed = { adjustment_id: seededUuid('packed') };

/**
 * Reassigned before each test, and once more inside the test of two people counting one shelf, so
 * it can't be a constant.
 */
let keeper: TestTill;
beforeEach(async () => {
  keeper = await signInKeeper();
});

/**
 * Uses the id that voidRestockId derives from the sale and the product, so repeated calls speak of
 * one and the same movement. A negative quantity, as one test sends, therefore contradicts what
 * was said before instead of adding a new movement.
 */
const restock = (quantity: number, more = {}) =>
  ofSale('voided', quantity, { adjustment_id: voidRestockId('voided', RICE), reference_type: 'void', ...more });

/**
 * A return of 5 that is settled in goods: refundMethod is 'replacement' and the total is 0. The
 * operation is taken apart and rebuilt because the condition belongs in the metadata of each line,
 * not in that of the return.
 */
const exchange = (saleId: string, condition = 'sellable') => {
  const metadata = { type: 'return', refundMethod: 'replacement' };
  const { payload, ...sent } = returnOf(saleId, 5, { id: 'exchange', total_cents: 0, metadata });
  const items = payload.items.map((line) => ({ ...line, metadata: { condition } }));
  return { ...sent, payload: { ...payload, items } };
};

/**
 * The goods of the return that exchange() builds, tied to it by the id 'exchange'. A positive
 * quantity is what the customer brings, a negative one what they take in its place, so a full
 * exchange needs both.
 */
const ofReturn = (quantity: number, more = {}) =>
  movement(quantity, {
    reference_type: 'return',
    reference_id: 'exchange',
    metadata: { originalTransactionId: 'sold' },
    ...more,
  });

/**
 * The change is 0 because the figure that matters is counted_quantity: the cloud works out the
 * difference from what it holds at counted_at. Goods dated before that moment are already in the
 * figure, and goods dated after it still change the stock. Most tests below turn on that boundary.
 */
const count = async (counted_quantity: number) => {
  const metadata = { counted_quantity, counted_at: ago(0) };
  expect(await areTaken(manager, movement(0, { adjustment_type: 'recount', metadata }))).toEqual([true]);
};

/**
 * The id that a void of 'sold' gives to its returning rice. Tests put it on other movements, to
 * see whether the real goods still come back when their id is already in use.
 */
const RESTOCK = { adjustment_id: voidRestockId('sold', RICE), reference_type: 'void' };

/**
 * Pairs the document that undoes a sale with the movement of its goods. They are kept apart so
 * that a test can send them in either order, send one long after the other, or leave the goods
 * out.
 */
const goodsBack = {
  void: (id: string, timestamp: string) => ({
    undo: sale(id, 5, { payment_status: 'cancelled', updated_at: timestamp }),
    goods: ofSale(id, 5, { adjustment_id: voidRestockId(id, RICE), reference_type: 'void', timestamp }),
  }),
  // The line gets an id of its own, while originalItemId points to the sale's line, which is named
  // after the sale: 'sold' has 'sold-line'. `more` goes into that line's metadata, which is how a
  // test marks the goods as damaged.
  return(id: string, timestamp: string, more = {}) {
    const { payload, ...sent } = returnOf(id, 5);
    const { id: reference_id } = payload.transaction;
    const transaction = { ...payload.transaction, created_at: timestamp, updated_at: timestamp };
    const items = [{ ...payload.items[0], id: newSyncUuid(), metadata: { originalItemId: `${id}-line`, ...more } }];
    const reference = { reference_type: 'return', reference_id, metadata: { originalTransactionId: id } };
    return { undo: { ...sent, payload: { transaction, items } }, goods: movement(5, { ...reference, timestamp }) };
  },
};

// Each row lists movements with the outcome expected for each, then the net change in stock.
// 'waits' stands where the sale may still come or still be voided, 'refused' where the sale is
// known and does not cover the goods. 'taken' need not change stock: goods of a return that the
// cloud doesn't have are accepted and move nothing.
test.each<[string, [PushedOperation, Outcome][], moved: number]>([
  [
    'what was sold, in two movements',
    [
      [ofSale('sold', -2), 'taken'],
      [ofSale('sold', -3), 'taken'],
    ],
    -5,
  ],
  [
    'what was sold, twice',
    [
      [ofSale('sold', -5), 'taken'],
      [ofSale('sold', -5), 'refused'],
    ],
    -5,
  ],
  ['more than was sold', [[ofSale('sold', -6), 'refused']], 0],
  ['a crumb more than was sold', [[ofSale('sold', -5.0001), 'refused']], 0],
  [
    'one movement that comes again',
    [
      [ofSale('sold', -5, packed), 'taken'],
      [ofSale('sold', -5, packed), 'taken'],
    ],
    -5,
  ],
  ['other goods than were sold', [[ofSale('sold', -1, { product_id: OTHER_GOODS }), 'refused']], 0],
  ['a crumb of other goods', [[ofSale('sold', -0.0001, { product_id: OTHER_GOODS }), 'refused']], 0],
  ['goods of a sale that is still to come', [[ofSale('sold', -1, { reference_id: 'later' }), 'waits']], 0],
  [
    'goods put back from a sale that stands',
    [
      [ofSale('sold', -5), 'taken'],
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
  ['goods taken out in exchange for nothing', [[returned(-2), 'taken']], 0],
  ['more goods brought back than were sold', [[returned(6), 'taken']], 0],
])('a cashier moves %s', async (_, rows, moved) => {
  // Read before the sale is pushed, which shows that the sale alone moves nothing here: in the
  // rows whose movement is refused, the difference stays 0.
  const before = await stock();
  await cashier.push(sale('sold', 5));
  // Compares the outcomes in the order of sending. That order matters: of two movements of 5
  // against a sale of 5, the first is taken and the second refused.
  expect(await outcomes(cashier, ...rows.map(([row]) => row))).toEqual(rows.map(([, outcome]) => outcome));
  // Only what the sale covers may show. Movements of 2 and 3 give -5, and so does a movement of 5
  // that arrives twice under one id.
  expect((await stock()) - before).toBe(moved);
});

// The tolerance has to cover a till's rounding and no more: 1.0001 passes against 1.00005 here,
// while 5.0001 against a sale of 5 is refused in the table above.
test('goods that are sold in parts leave as their till has rounded them', async () => {
  const { payload, ...sent } = sale('sold', 1);
  // 3 × 0.33335 is 1.00005, which has five decimals. Rounded up to four it is 1.0001, so the
  // movement exceeds its line by 0.00005 and must still be taken.
  const items = [{ ...payload.items[0], quantity: 3, conversion_factor: 0.33335, base_quantity: 1.00005 }];
  await cashier.push({ ...sent, payload: { ...payload, items } });
  expect(await outcomes(cashier, ofSale('sold', -1.0001))).toEqual(['taken']);
});

// Without this rule a cashier could sell something cheap, name the line of a dearer sale, and take
// the dearer goods out under it.
test('a sold line stands for its own goods, whatever line it names', async () => {
  const cheap = demoProductId('NP-102');
  await manager.push(sale('rice', 5));
  const toffees = sale('toffees', 5, { total_cents: 500 });
  const [line] = toffees.payload.items;
  // The line carries the cheap product but claims to stem from 'rice-line', the line of another
  // sale. Only product_id may decide which goods it covers.
  const named = { ...line, product_id: cheap, unit_price_cents: 100, metadata: { originalItemId: 'rice-line' } };
  await cashier.push({ ...toffees, payload: { ...toffees.payload, items: [named] } });
  const taken = { reference_type: 'sale', reference_id: 'toffees' };
  // movement() stands for rice unless told otherwise, so this asks for 5 of the rice that the line
  // merely points to. The next check asks for the product that was really sold.
  expect(await areTaken(cashier, movement(-5, taken))).toEqual([false]);
  expect(await areTaken(cashier, movement(-5, { ...taken, product_id: cheap }))).toEqual([true]);
});

// Three ways to get goods out under a false label: by writing a product's id in the name of a
// line, by taking out goods whose return was paid back in money, and by an exchange, of which only
// the last is allowed.
test('goods move as what they are, and returned ones leave again only in exchange', async () => {
  const { payload, ...named } = sale('named', 1, { total_cents: 1 });
  // There is no product_id, and the product's id stands in product_name instead. The cloud must
  // not resolve the name to rice, or 50 of it could leave for a total of 1.
  const items = [{ ...payload.items[0], product_id: null, product_name: RICE, quantity: 50 }];
  await cashier.push({ ...named, payload: { ...payload, items } });
  expect(await areTaken(cashier, ofSale('named', -50))).toEqual([false]);

  // Hides the outer helper of the same name within this test: it builds the return itself, not a
  // movement.
  const back = (id: string, metadata = {}) => {
    return returnOf('sold', 2, { id, metadata: { type: 'return', ...metadata } });
  };
  // Moves goods in the name of one of the two returns. Both bring back 2 out of the 5 that were
  // sold, so together they stay within the sale.
  const goods = (id: string, quantity: number) =>
    movement(quantity, { reference_type: 'return', reference_id: id, metadata: { originalTransactionId: 'sold' } });
  await cashier.push(sale('sold', 5), ofSale('sold', -5));
  await manager.push(back('paid back'), goods('paid back', 2));
  await manager.push(back('exchanged', { refundMethod: 'replacement' }), goods('exchanged', 2));
  const before = await stock();
  // Both tills' rows look alike; only the refund method of the return differs. The 2 that were
  // paid back must stay on the shelf, and the 2 that were exchanged may go.
  await cashier.push(goods('paid back', -2), goods('exchanged', -2));
  // The hour and the empty push give anything that takes effect late the chance to do so. The
  // stock must even then be only 2 lower, not 4.
  await pass(1);
  await cashier.push();
  expect(await stock()).toBe(before - 2);
});

// The second column is what the cloud stores for goods that leave. A 'received' or 'restock' with
// a negative quantity contradicts itself and becomes a 'correction', while 'damage' already says
// that goods are gone and stays.
test.each([
  ['received', 'correction'],
  ['restock', 'correction'],
  ['damage', 'damage'],
])('goods that leave the shelf by hand as %s are reported as lost', async (adjustment_type, stored) => {
  // The same type is sent once with -5 and once with +5, because only the sign may decide: the
  // goods that came in keep the type they were sent with.
  await manager.push(
    movement(-5, { adjustment_id: 'gone', adjustment_type }),
    movement(5, { adjustment_id: 'came', adjustment_type }),
  );
  const types = await Promise.all(['gone', 'came'].map((id) => cloud.row('inventory_adjustments', id)));
  expect(types.map((row) => row.adjustment_type)).toEqual([stored, adjustment_type]);
});

test('what is taken by hand and names no sale stands as a correction', async () => {
  // Without an id the conditional spread adds nothing, so the movement calls itself a sale but
  // refers to none.
  const taken = (reference_id?: string) =>
    movement(-5, { adjustment_type: 'sale', ...(reference_id && { reference_type: 'sale', reference_id }) });
  // Sent in capitals and expected below in lower case, so the type is normalised before it is
  // stored.
  const damaged = movement(-5, { adjustment_type: 'DAMAGE' });
  await manager.push(taken(), sale('sold', 5), taken('sold'), damaged);
  // Other rows may have the same change of -5, so only the last three are compared. This relies on
  // the rows being returned in the order in which they were pushed.
  const moved = await cloud.rows('inventory_adjustments', { product_id: RICE, quantity_change: -5 });
  expect(moved.slice(-3).map((row) => row.adjustment_type)).toEqual(['correction', 'sale', 'damage']);
});

test('a Sales Rep takes goods out of their van by selling them, and not by hand', async () => {
  const vans = { store_id: rep.storeId, location_type: 'agent_bag', assigned_user_id: rep.userId };
  // Finds the van by its assigned user instead of by a fixed id, since being assigned to it is
  // what ties the rep to this location.
  const [{ id: location_id }] = await cloud.rows('inventory_locations', vans);
  const damaged = movement(-2, { location_id, adjustment_type: 'damage' });
  await rep.push(sale('sold', 2));
  // Both movements take 2 out of the same van. The first is covered by the sale and passes, the
  // second has only the rep's word for it.
  expect(await areTaken(rep, ofSale('sold', -2, { location_id }), damaged)).toEqual([true, false]);
});

// Both tills use the same movement id, and the earliest time that is said for it wins. That time
// decides whether the count of 140, made 20 minutes ago, already lacks the goods.
test('an order that two tills packed left the shelf with the first, which a count in between has seen', async () => {
  const counted = { counted_quantity: 140, counted_at: ago(20 / 60) };
  await cashier.push(saleOnAccount('sold', 5, { ...LATER, created_at: ago(1) }));
  // The change of -3 is the till's own reckoning and plays no part in the result: stock follows
  // from the 140 that were counted.
  await manager.push(movement(-3, { adjustment_type: 'recount', metadata: counted }));
  await manager.push(ofSale('sold', -5, { ...packed, timestamp: ago(10 / 60) }));
  // So far the goods are said to have left 10 minutes ago, after the count, so 140 - 5 leaves 135.
  expect(await stock()).toBe(135);
  // The other till packed 30 minutes ago, before the count. The 140 were counted without these
  // goods, so the 5 must not be taken off again.
  await cashier.push(ofSale('sold', -5, { ...packed, timestamp: ago(30 / 60) }));
  expect(await stock()).toBe(140);
  // Repeating the later time must not move the goods back behind the count, or stock would swing
  // with whichever till spoke last.
  await manager.push(ofSale('sold', -5, { ...packed, timestamp: ago(10 / 60) }));
  expect(await stock()).toBe(140);
});

// The time in the movement must survive a failed push and newer operations from the same till. If
// it were replaced by the time of the second try, the goods would leave after the count and stock
// would be 5 too low.
test('goods left as their till says, though the cloud had failed at them and taken newer ones meanwhile', async () => {
  const before = await stock();
  const { outbox_author_token } = await cashier.snapshot();
  await cashier.push(saleOnAccount('sold', 5, LATER));
  await pass(1);
  // Built by hand with a fixed operation id and the author's token, because the same operation is
  // sent twice, the first time through a bare call.
  const goods = { ...ofSale('sold', -5, { timestamp: ago(0) }), id: 'packed', outbox_author_token };
  await pass(1);
  // Counted an hour after the goods had left, hence 5 fewer, although the cloud hasn't heard of
  // them yet.
  const metadata = { counted_quantity: before - 5, counted_at: ago(0) };
  await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
  await pass(1);
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // With this table out of reach the push ends in a 500. The name has to be restored before the
  // next push, and the console is silenced only for as long as the error is expected.
  cloud.cloud.db.run('ALTER TABLE gathered_news RENAME TO lost_table');
  expect(await cashier.call('POST', '/sync/push', cashier.pushBody([goods]))).toMatchObject({ status: 500 });
  cloud.cloud.db.run('ALTER TABLE lost_table RENAME TO gathered_news');
  log.mockRestore();
  // A newer operation from the same till now gets in ahead of the one that failed. It brings no
  // movement, so it leaves the expected stock alone.
  await cashier.push({ ...sale('later', 1), client_timestamp: ago(0) });
  await cashier.push(goods);
  expect(await stock()).toBe(before - 5);
});

test.each([
  ['taken home', {}],
  ['packed and delivered', LATER],
])(
  'what somebody sold and was %s had left before the next count, though they say so only after that, and as of then',
  async (_, details) => {
    // Read before the sale, as the count below has to find exactly 50 fewer than this.
    const before = await stock();
    await manager.push(sale('sold', 50, details));
    // The comparison is by identity and works because the table passes the LATER object itself. An
    // order has to be marked as delivered to show that its goods are gone, while a plain sale was
    // taken home at once.
    if (details === LATER) await manager.push(change('sold', { fulfillment_status: 'delivered' }));
    await pass(1);
    await count(before - 50);
    await pass(1);
    // The movement is dated an hour after the count. Taken at its word it would bring stock to 50
    // less than was counted, but the sale or its delivery proves that the goods were gone before.
    expect(await areTaken(manager, ofSale('sold', -50, { timestamp: ago(0) }))).toEqual([true]);
    expect(await stock()).toBe(before - 50);
  },
);

// Both movements are accepted, so that a till that hadn't heard of the change isn't left with an
// error, but together they take only the 2 that the order still holds.
test('an order that was changed while a till packed it takes what it is billed for, and nothing besides', async () => {
  const before = await stock();
  await cashier.push(saleOnAccount('sold', 5, LATER));
  const { items } = await manager.succeed('GET', '/orders/sold/booking-edit-context');
  // Keeps the lines as the cloud returned them and lowers only the quantity, from 5 to 2.
  const fewer = items.map((item: object) => ({ ...item, quantity: 2 }));
  await manager.succeed('PATCH', '/orders/sold/booking', { customer_confirmed: true, items: fewer });
  // The first is what the till believed to be right, the second is far more than was ever ordered.
  // Neither gets past the 2.
  expect(await areTaken(cashier, ofSale('sold', -5), ofSale('sold', -20))).toEqual([true, true]);
  expect((await stock()) - before).toBe(-2);
});

// Cutting the order from 10 to 4 brings 6 back into stock at once, although 10 had really left.
// Whoever counts next will find those 6 missing, and that is where they show.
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

// Whether the rep also states when the goods were taken must make no difference to what is found
// missing.
test.each([
  ['nothing more of it', false],
  ['that it was packed', true],
])(
  'goods that left for an order are missing from a count, where its rep says %s and it is cut then',
  async (_, isSaid) => {
    const metadata = isSaid ? { stockCapturedAt: ago(0) } : {};
    // In the first case the change carries empty metadata, so both cases send the same three
    // operations and differ only in stockCapturedAt.
    await rep.push(sale('sold', 10, { ...LATER, ...AKUA }), ofSale('sold', -10), change('sold', { metadata }));
    await cloud.advanceClock(HOUR_MS);
    // Counts just what the cloud holds, 10 fewer than before the order, so the count itself finds
    // nothing missing at this point.
    await count(await stock());
    await cloud.advanceClock(HOUR_MS);
    // The cut comes an hour after the count and leaves 4 of the 10 billed. The count had found 10
    // gone, so 10 - 4 = 6 have no order to explain them and are lost.
    const edit = { items: [{ id: 'sold-line', quantity: 4 }], customer_confirmed: true };
    await manager.succeed('PATCH', '/orders/sold/booking', edit);
    expect(await lost()).toEqual([6]);
  },
);

// The columns are what left for the order of 50, what the rep later says was found, and the loss
// to report: 50 - 2 = 48, 49.5 - 2 = 47.5, and nothing where both are 48.
test.each([
  ['all', 50, 2, [48]],
  ['nearly all', 49.5, 2, [47.5]],
  ['what was found', 48, 48, []],
])(
  'of an order of which %s had left, a count misses what is said later to be missing',
  async (_, taken, found, missed) => {
    await rep.push(sale('order', 50, { ...AT_DOOR, ...AKUA }), ofSale('order', -taken));
    await cloud.advanceClock(HOUR_MS);
    // The count agrees with the cloud. The loss therefore arises only later, when the order turns
    // out to hold less than had been taken for it.
    await count(await stock());
    await cloud.advanceClock(HOUR_MS);
    // Says how many of the line were there after all. Decided after the count, it can't mean that
    // the missing goods were still on the shelf when somebody counted.
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: found }];
    await rep.push(change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } }));
    expect(await lost()).toEqual(missed);
  },
);

/**
 * The two ways in which the order stops needing its rice. Both are functions, because they may run
 * only once the test has pushed the order.
 */
const callOff = () => manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
const cut = () => {
  // Lists only the ginger, so the line with the 5 of rice drops out and the order itself lives on.
  const items = [{ id: 'other', quantity: 1 }];
  return manager.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
};

// `taken` is what the late movement claims, and `packed` is how many lay outside the counted
// shelf. A claim of 100 against an order of 5 must not bring back more than was missing either.
test.each([
  ['as many as it held, which lay packed, for an order that was called off', 5, 5, callOff],
  ['as many as it held, which the count has found, for an order that was called off', 5, 0, callOff],
  ['many more, which the count has found, for an order that was called off', 100, 0, callOff],
  ['as many as it held, which lay packed, for an order that was cut', 5, 5, cut],
  ['many more, which the count has found, for an order that was cut', 100, 0, cut],
])('a till says only after a count that it had taken %s: all are in stock once', async (_, taken, packed, end) => {
  const before = await stock();
  // The total covers both lines: 16,000 for the rice and 500 for the ginger, which is there so
  // that something is left when the order is cut.
  const { payload, ...order } = sale('order', 5, { ...LATER, ...AKUA, total_cents: 16_500 });
  const ginger = { id: 'other', product_name: 'Ginger', quantity: 1, unit_price_cents: 500, subtotal_cents: 500 };
  await cashier.push({ ...order, payload: { ...payload, items: [...payload.items, ginger] } });
  await end();
  await cloud.advanceClock(2 * HOUR_MS);
  // With 5 packed the count finds 5 fewer, and with 0 it finds the goods back on the shelf. Both
  // have to end at the full stock.
  await count(before - packed);
  await cloud.advanceClock(HOUR_MS);
  // Dated an hour before the count, when the order had already ended. The cloud thus learns at the
  // same time that goods had left and that they have to come back.
  await rep.push(ofSale('order', -taken, { timestamp: ago(2) }));
  expect(await stock()).toBe(before);
});

// Ten leave for two orders. Of the order called off 5 come back after the count, and of the packed
// one 4 came back before it. The first must add to the count, the second must not.
test('no count has seen goods that came back after it', async () => {
  const before = await stock();
  const order = (id: string) => sale(id, 5, { ...LATER, ...AKUA });
  await cashier.push(order('cancelled'), ofSale('cancelled', -5), order('packed'), ofSale('packed', -5));
  await manager.push(change('cancelled', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }));
  await cloud.advanceClock(HOUR_MS);
  // Twelve and six minutes before the count. Both are said only after it, so their time and not
  // their arrival has to decide.
  const [earlier, decidedAt] = [ago(0.2), ago(0.1)];
  // A rep without a network has put back what was missing from the order, so whoever counts finds it there.
  await count(before - 10 + 4);
  await manager.push(operation('order_cancellations', { sale_id: 'cancelled', reason: 'Changed their mind' }));
  // One of the 5 was there, so 4 are missing from the order and lie on the shelf. The movement
  // below uses the id derived from that line.
  const shortPick = { lines: [{ itemId: 'packed-line', fulfilledSelectedQuantity: 1 }], decidedAt };
  const metadata = { shortPick, stockCapturedAt: earlier };
  const missing = ofSale('packed', 4, { adjustment_id: missingLineId('packed-line'), timestamp: decidedAt });
  expect(await areTaken(rep, change('packed', { metadata }), missing)).toEqual([true, true]);
  // The count was 6 below the start. The 5 of the cancelled order came back after it, which leaves
  // 1 missing: the one that the packed order really holds.
  expect(await stock()).toBe(before - 1);

  // A till now says the same for the cancelled order, dated before the count. It is accepted, but
  // the 5 are back already and may neither be added again nor moved to before the count.
  const again = ofSale('cancelled', 5, { reference_type: 'void', timestamp: earlier });
  expect(await areTaken(cashier, again)).toEqual([true]);
  expect(await stock()).toBe(before - 1);
});

// A loss must not vanish because somebody later writes a sale of the same size and dates its goods
// back to before the count.
test.each([
  ['a sale', {}],
  ['an order that waited', LATER],
])('what a count has missed was not taken for %s of the next day, whatever that says', async (_, more) => {
  const order = sale('sold', 5, more);
  // The waiting order is known to the cloud before the count, yet its goods are not said to have
  // left, so the count can't be explained by it.
  if (more === LATER) await rep.push(order);
  await count((await stock()) - 5);
  expect(await lost()).toEqual([5]);
  await pass(24);
  await rep.pull();
  const held = await stock();
  // 26 hours ago is two hours before the count. Were that believed, the sale would explain the 5
  // that were missed, and stock would not fall now. Instead the loss stays and another 5 leave.
  await rep.push(order, ofSale('sold', -5, { timestamp: ago(26) }));
  expect([await lost(), await stock()]).toEqual([[5], held - 5]);
});

// The till sends a change reckoned from its own outdated figure. It saw `held` and counted 4
// fewer, while the cloud already stood 3 lower because of the sale.
test('a till of the earliest builds that had not heard of a sale says what it has counted, and not by how much the cloud is off', async () => {
  const held = await stock();
  await cashier.push(sale('sold', 3), ofSale('sold', -3));
  // There is no counted_quantity here, only quantity_after, which has to serve as the count.
  const counted = {
    reference_type: 'count',
    reference_id: 'count',
    adjustment_type: 'manual',
    quantity_after: held - 4,
  };
  expect(await areTaken(manager, movement(-4, counted))).toEqual([true]);
  // Stock becomes the counted figure, and the loss is the step from held - 3 to held - 4, which is
  // 1. Adding the -4 as sent would give held - 7.
  expect([await stock(), await lost()]).toEqual([held - 4, [1]]);
});

// A count line without a figure proves nothing about when goods left, so it must not explain away
// a loss that a real count has found.
test.each([
  ['before it', 0.5],
  ['at its very time', 0],
])('what a count has missed is lost, though a line without a figure says that it was taken %s', async (_, hours) => {
  const held = await stock();
  await pass(1);
  const counted_at = ago(0);
  // With 0 hours the time equals that of the count exactly, which checks the tie as well as the
  // plain earlier case.
  const timestamp = toIso(Date.parse(counted_at) - hours * HOUR_MS);
  await manager.push(movement(0, { metadata: { counted_quantity: held - 50, counted_at } }));
  await pass(0.1);
  // Clears quantity_after, so the line that uses this without metadata holds no counted figure of
  // any kind.
  const hers = { reference_type: 'count', reference_id: 'hers', quantity_after: undefined };
  const found = { counted_quantity: held, counted_at: ago(0) };
  await keeper.push(movement(50, { ...hers, metadata: found }), movement(-50, { ...hers, timestamp }));
  // The later count finds everything there, so stock is back at `held`, but the 50 that the
  // earlier one missed remain reported.
  expect([await stock(), await lost()]).toEqual([held, [50]]);
});

// The return is dated today and its movement 30 hours ago, before yesterday's count. The return's
// own date has to hold it back, or the 10 would be taken as counted already and never added.
test('whoever counted yesterday has not seen what a manager takes back today, whatever its movement says', async () => {
  await cashier.push(sale('sold', 10), ofSale('sold', -10));
  const left = await stock();
  await count(left);
  await pass(24);
  await manager.pull();
  const taken = returnOf('sold', 10);
  const [reference_id, timestamp] = [taken.payload.transaction.id, ago(30)];
  expect(await areTaken(manager, taken, returned(10, { reference_id, timestamp }))).toEqual([true, true]);
  expect(await stock()).toBe(left + 10);
});

// The till's times are wrong by a constant, which the cloud can work out from the moment at which
// the till says it is sending. Uncorrected, the till an hour ahead would have its goods back after
// the count.
test.each([
  ['an hour ahead', 1],
  ['most of a day behind', -20],
])('a till whose clock is %s has its goods back before the count that has seen them', async (_, hours) => {
  const other = await cloud.signIn('kwabena');
  await pass(2);
  const clockAheadMs = hours * HOUR_MS;
  // In true time everything happened 40 minutes ago. The till writes that on its own clock: one
  // hour ahead gives 20 minutes from now, 20 hours behind gives 20 hours and 40 minutes ago.
  const timestamp = ago(40 / 60 - hours);
  const taken = returnOf('sold', 4, { created_at: timestamp });
  // Built before the count and sent after it. The sale takes 4 and the return brings 4, so the
  // shelf was whole again when it was counted.
  const { operations } = other.pushBody([
    sale('sold', 4, { created_at: timestamp }),
    ofSale('sold', -4, { timestamp }),
    taken,
    returned(4, { reference_id: taken.payload.transaction.id, timestamp }),
  ]);
  await count(24);
  // sentAt is the cloud's present time plus the same error that is in the operations. Without it
  // the cloud could not tell a wrong clock from a strange date.
  const device = { id: other.deviceId, sentAt: toIso(cloud.cloud.now() + clockAheadMs) };
  await other.succeed('POST', '/sync/push', { device, operations });
  expect(await stock()).toBe(24);
});

test('what was sold from a van leaves it, though its rep has lost it since and dates the sale some minutes ahead', async () => {
  const vans = `/stores/${manager.storeId}/field-stock`;
  const { id } = (await manager.succeed('POST', vans, { name: 'Borrowed van' })).data;
  await manager.succeed('POST', `${vans}/${id}/assign`, { assigned_user_id: rep.userId, confirm_in_use: true });
  const before = await stock();
  // The phone runs four minutes ahead, and the sale is dated two minutes after the cloud's present
  // time.
  const [clockAheadMs, timestamp] = [4 * MINUTE_MS, ago(-2 / 60)];
  const sold = sale('sold', 5, { created_at: timestamp, cashier_id: rep.userId });
  // The body is made while the rep still has the van and is sent after it was taken from them, so
  // the right to sell from it has to be judged by the time of the sale.
  const { operations } = rep.pushBody([sold, ofSale('sold', -5, { timestamp, location_id: id })]);
  await manager.succeed('POST', `${vans}/${id}/unassign`, { confirm_in_use: true });
  await cloud.advanceClock(10 * MINUTE_MS);
  const device = { id: rep.deviceId, sentAt: toIso(cloud.cloud.now() + clockAheadMs) };
  await rep.succeed('POST', '/sync/push', { device, operations });
  // The van never received any goods, so it goes to -5. That is intended: the floor must not pay
  // for what left the van.
  expect([await stock(), await stock(id)]).toEqual([before, -5]);
});

// The void is dated 2 hours ago and the count 1.5 hours ago. Goods set aside 1 hour ago leave the
// counted shelf, 100 - 3 = 97, while those set aside 3 hours ago were never in the 100.
test.each([
  ['after', 1, -3],
  ['before', 3, 0],
])('goods of a voided sale that are set aside %s a count were there until then', async (_, hours, since) => {
  await cashier.push(sale('sold', 5), ofSale('sold', -5));
  const other = await cloud.signIn('kwabena');
  await pass(4);
  const at = ago(hours);
  const { payload, ...refund } = returnOf('sold', 3, { id: 'back', created_at: at, updated_at: at });
  const items = payload.items.map((line) => ({ ...line, metadata: { condition: 'damaged' } }));
  // Sends the damaged goods to isolation at the same time as their return, so that they don't come
  // back to the shelf.
  const aside = { reference_id: 'back', location_id: isolationId(manager.storeId), timestamp: at };
  await manager.push({ ...refund, payload: { ...payload, items } }, returned(3, aside));
  const { undo, goods } = goodsBack.void('sold', ago(2));
  const metadata = { counted_quantity: 100, counted_at: ago(1.5) };
  // The other till voids the whole sale without knowing of the return. Its 5 include the 3 set
  // aside, which may lie in one place only.
  await other.push(goods, undo, movement(0, { adjustment_type: 'recount', metadata }));
  expect([await stock(), await stock(aside.location_id)]).toEqual([100 + since, 3]);
});

// The void happened half an hour before the count, and it is accepted only after it. Its original
// time has to survive the refusal, or the 5 would be added to a count that already includes them.
test('goods of a void that a manager sends again from Review were back before the count that has seen them', async () => {
  await cashier.push(sale('sold', 5), ofSale('sold', -5));
  const left = await stock();
  await pass(1);
  const { undo, goods } = goodsBack.void('sold', ago(0.5));
  // The token marks the rows as the cashier's, who may not void this sale; both are refused at
  // first.
  const { outbox_author_token } = await cashier.snapshot();
  const refused = [undo, goods].map((row) => ({ ...row, outbox_author_token }));
  expect(await areTaken(cashier, ...refused)).toEqual([false, false]);
  await count(left + 5);
  await cashier.pull();
  // The second person signs in on the cashier's own device and sends the same two operations, now
  // under their own right.
  const sender = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  expect(await areTaken(sender, undo, goods)).toEqual([true, true]);
  expect(await stock()).toBe(left + 5);
});

// The return accounts for 1 of the 3. The void has to supply the other 2 as of 40 minutes ago,
// before the count of 140, although no movement for them ever arrives.
test('goods of a sale that was voided here and returned there were back before the count that follows', async () => {
  const other = await cloud.signIn('kwabena');
  const sold = sale('sold', 3, { created_at: ago(1), updated_at: ago(1) });
  const taken = returnOf('sold', 1, { created_at: ago(50 / 60) });
  const counted = { counted_quantity: 140, counted_at: ago(20 / 60) };
  await other.push(
    sold,
    ofSale('sold', -3, { timestamp: ago(1) }),
    taken,
    returned(1, { reference_id: taken.payload.transaction.id, timestamp: ago(50 / 60) }),
    movement(-3, { adjustment_type: 'recount', metadata: counted }),
  );
  // The line broke between the void and its goods.
  await manager.push(sale('sold', 3, { payment_status: 'cancelled', outcome: 'voided', updated_at: ago(40 / 60) }));
  expect(await stock()).toBe(140);
});

// The void put all 3 back 40 minutes ago, and the count came 20 minutes ago. The return's
// movement, 10 minutes ago, speaks of the same 3; counting it too would make 143.
test('goods that one till put back with a void and another with a return came once, before the count between them', async () => {
  const other = await cloud.signIn('kwabena');
  const sold = sale('sold', 3, { created_at: ago(1), updated_at: ago(1) });
  const taken = returnOf('sold', 3);
  await manager.push(sold, ofSale('sold', -3, { timestamp: ago(1) }));
  await other.push(taken, returned(3, { reference_id: taken.payload.transaction.id, timestamp: ago(10 / 60) }));
  await manager.push(
    ofSale('sold', 3, { reference_type: 'void', timestamp: ago(40 / 60) }),
    sale('sold', 3, { payment_status: 'cancelled', outcome: 'voided', updated_at: ago(40 / 60) }),
    movement(-3, { adjustment_type: 'recount', metadata: { counted_quantity: 140, counted_at: ago(20 / 60) } }),
  );
  expect(await stock()).toBe(140);
});

// Here the goods come back on record before their leaving is heard of at all. Simply added up, 2 +
// 5 - 5 would leave 2 too many.
test('goods that go up after the return and the void of their sale leave nothing missing', async () => {
  // Another sign-in takes the place of the shared manager within this test.
  const manager = await cloud.signIn('abena');
  const before = await stock();
  await cashier.push(sale('sold', 5));
  const refund = returnOf('sold', 2);
  const reference_id = refund.payload.transaction.id;
  await manager.push(refund, movement(2, { adjustment_type: 'return', reference_type: 'return', reference_id }));
  await manager.push(back(5, 'void'), sale('sold', 5, { payment_status: 'cancelled', outcome: 'voided' }));
  expect(await areTaken(cashier, ofSale('sold', -5))).toEqual([true]);
  expect(await stock()).toBe(before);
});

// Each word is a step: 'till' sends the movement of the goods, 'count' counts the shelf, and
// 'wait' lets an hour pass. In 'wait count' the till never speaks, so the cloud has to put the
// goods back by itself.
test.each(['till', 'till wait', 'wait till', 'count till wait', 'count wait till', 'wait count till', 'wait count'])(
  'goods that came back are in stock once: %s',
  async (order) => {
    const before = await stock();
    // The two kinds run one after the other on the same stock. Each has its own sale id, and as
    // each ends at the starting figure the second can use it again.
    for (const kind of ['void', 'return'] as const) {
      const id = `${kind} ${order}`;
      await manager.push(sale(id, 5), ofSale(id, -5));
      const { undo, goods } = goodsBack[kind](id, ago(0));
      expect(await areTaken(manager, undo)).toEqual([true]);
      for (const step of order.split(' ')) {
        if (step === 'till') expect(await areTaken(manager, goods)).toEqual([true]);
        if (step === 'count') await count(before);
        if (step === 'wait') await cloud.advanceClock(HOUR_MS);
        await cashier.push();
      }
      // The kind is compared along with the stock only so that a failure says which of the two it
      // was.
      expect([kind, await stock()]).toEqual([kind, before]);
    }
  },
);

// The void came an hour after the count, so its 5 lie on top of it. A later message under the same
// id turns the sign and dates it before the count; believing either would lower the stock.
test('what a void has put back came no earlier, whatever is said of its movement since', async () => {
  await cashier.push(sale('voided', 5), ofSale('voided', -5));
  await cloud.advanceClock(HOUR_MS);
  const metadata = { counted_quantity: await stock(), counted_at: ago(0) };
  await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
  await cloud.advanceClock(HOUR_MS);
  await manager.push(sale('voided', 5, voided(ago(0), { cash: 16_000 })), restock(5));
  const before = await stock();
  await cashier.push(restock(-5, { timestamp: ago(1.5) }));
  expect(await stock()).toBe(before);
});

// Goods named for a van, a warehouse or a van given up, though they were sold from the floor, come
// back to the floor. Only what left a van returns to that van.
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
  // Created directly in the cloud, with no user assigned, so nobody would look into this van.
  await cloud.change('inventory_locations', 'create', { ...givenUp, merchant_id: DEMO_BUSINESS.id });
  // The location's id also serves as the sale's id, which keeps the three rounds apart.
  for (const location_id of [vanId, warehouseId, givenUp.id]) {
    const refund = returnOf(location_id, 5);
    const reference_id = refund.payload.transaction.id;
    await cashier.push(sale(location_id, 5), ofSale(location_id, -5));
    await manager.push(refund);
    // The sale was returned and not voided, so goods in the name of a void have no ground. The
    // same 5 in the name of the return are accepted next, and stock() shows them on the floor.
    expect(await areTaken(cashier, ofSale(location_id, 5, { location_id, reference_type: 'void' }))).toEqual([false]);
    const metadata = { originalTransactionId: location_id };
    const back = movement(5, { location_id, reference_type: 'return', reference_id, metadata });
    expect(await areTaken(cashier, back)).toEqual([true]);
    expect(await stock()).toBe(before);
  }
  // This sale did leave from the van, so its void brings the van from -5 back to 0 and leaves the
  // floor alone.
  const ofVan = { location_id: vanId };
  await rep.push(sale('on the road', 5), ofSale('on the road', -5, ofVan));
  await manager.push(sale('on the road', 5, { payment_status: 'cancelled' }));
  await cashier.push(ofSale('on the road', 5, { ...ofVan, reference_type: 'void' }));
  const inVan = await cloud.rows('inventory_balances', { ...ofVan, product_id: RICE });
  expect([inVan[0].quantity_base, await stock()]).toEqual([0, before]);
});

// The sale belongs to the neighbouring outlet. The same movement passes or fails by its store_id
// alone, together with the till that sends it.
test('goods come back where they were taken back, and at no other outlet', async () => {
  const neighbour = await cloud.signIn('kwabena', 'tafo');
  const { storeId: store_id } = neighbour;
  const back = returnOf('sold', 5, { id: 'back', store_id });
  await neighbour.push(sale('sold', 5, { store_id }), back);
  const goods = movement(5, { reference_type: 'return', reference_id: 'back' });
  expect(await areTaken(cashier, goods)).toEqual([false]);
  const there = { ...goods, payload: { ...goods.payload, store_id } };
  expect(await areTaken(neighbour, there)).toEqual([true]);
});

// The first 5 are damaged: they go into isolation, and 5 others leave the floor as their
// replacement. A later claim must neither repeat this nor send the goods of the voided sale into
// isolation.
test('goods go into isolation as they are taken back, and no more of them', async () => {
  const [before, location_id] = [await stock(), isolationId(cashier.storeId)];
  await cashier.push(sale('sold', 5), ofSale('sold', -5), sale('voided', 5), ofSale('voided', -5));
  await manager.push(
    exchange('sold', 'damaged'),
    ofReturn(5, { location_id }),
    ofReturn(-5),
    sale('voided', 5, voided(ago(0), { cash: 16_000 })),
  );
  await cloud.advanceClock(HOUR_MS);
  await cashier.push(ofReturn(5, { location_id }), ofReturn(-5));
  await cashier.push(ofSale('voided', 5, { reference_type: 'return', location_id }));
  // The floor gives 5 for each sale and 5 for the replacement and gets 5 back through the void: -5
  // - 5 - 5 + 5 = -10. Isolation holds only the 5 that were declared damaged.
  expect([await stock(), await stock(location_id)]).toEqual([before - 10, 5]);
});

// The return was never accepted, but its 2 had come in. Whether the void adds the missing 3 or
// claims all 5, no more than 5 are back when 200 are counted, so the late -2 must not lower that
// figure.
test.each([
  ['the rest', 3],
  ['all', 5],
])(
  'goods of a refused return leave again as the void puts back %s, whoever has counted in between',
  async (_, quantity_change) => {
    await manager.push(sale('sold', 5), ofSale('sold', -5), returned(2));
    const { undo, goods } = goodsBack.void('sold', ago(0));
    // The goods go ahead of the void that justifies them, within the same push.
    await manager.push({ ...goods, payload: { ...goods.payload, quantity_change } }, undo);
    await count(200);
    await cloud.advanceClock(HOUR_MS / 60);
    expect(await areTaken(manager, returned(-2, { timestamp: ago(0) }))).toEqual([true]);
    expect(await stock()).toBe(200);
  },
);

// The refused exchange came to nothing, +5 and -5. The void follows the count and really brings 5,
// so 205. The two late repeats, one in each direction, must not disturb that.
test('a refused exchange has brought nothing, whoever has counted before its sale was voided', async () => {
  await manager.push(sale('sold', 5), ofSale('sold', -5), returned(5), returned(-5));
  await count(200);
  await pass(1);
  const { undo, goods } = goodsBack.void('sold', ago(0));
  await manager.push(goods, undo);
  await manager.push(returned(-5, { timestamp: ago(0) }), returned(5, { timestamp: ago(0) }));
  expect(await stock()).toBe(205);
});

// The leaving is heard of first and the coming an hour later. Counted singly, they would lower the
// stock and raise it again, each on its own side of a count; as a pair they cancel out.
test('goods of a refused return come and leave together, also where their coming has waited in Review', async () => {
  await cashier.push(sale('sold', 5), ofSale('sold', -5));
  const { undo, goods } = goodsBack.return('sold', ago(0));
  await manager.push(undo, goods);
  await cloud.advanceClock(HOUR_MS);
  await count(200);
  await cloud.advanceClock(HOUR_MS);
  // Built now and sent later, so its time is that of the waiting movement and not that of its
  // arrival.
  const came = returned(2, { timestamp: ago(0) });
  expect(await areTaken(manager, returned(-2, { timestamp: ago(0) }))).toEqual([true]);
  await cloud.advanceClock(HOUR_MS);
  expect(await areTaken(manager, came)).toEqual([true]);
  expect(await stock()).toBe(200);
});

// The cloud hears that the goods came back before it hears that they ever left. What has come back
// must have left earlier, so the late -5 belongs before the count and leaves the 200 alone.
test('goods left before they came back with a void or return, however late their till says so', async () => {
  for (const kind of ['void', 'return'] as const) {
    await cashier.push(sale(kind, 5));
    const { undo, goods } = goodsBack[kind](kind, ago(0));
    await manager.push(undo, goods);
    await cloud.advanceClock(HOUR_MS);
    await count(200);
    await cloud.advanceClock(HOUR_MS);
    expect(await areTaken(cashier, ofSale(kind, -5, { timestamp: ago(0) }))).toEqual([true]);
    await cloud.advanceClock(HOUR_MS);
    await cashier.push();
    expect([kind, await stock()]).toEqual([kind, 200]);
  }
});

// No till sends the goods at first. After an hour the cloud has to place them itself: the van's go
// back into the van, the damaged ones into isolation and not onto the floor.
test('goods that a till keeps to itself are missed, and damaged ones don’t go on sale', async () => {
  const before = await stock();
  // Isolation may have no balance for the product yet, which counts as 0.
  const isolated = async () =>
    (await cloud.rows('inventory_balances', { location_id: isolationId(cashier.storeId), product_id: RICE }))[0]
      ?.quantity_base ?? 0;
  await manager.push(sale('van', 5), ofSale('van', -5, { location_id: DEMO_BUSINESS.vanId }));
  await manager.push(sale('damaged', 5), ofSale('damaged', -5));
  const { undo, goods } = goodsBack.return('damaged', ago(0), { condition: 'damaged' });
  // Only the void and the return are sent. Their movements are left out on purpose, and one of
  // them follows at the end.
  await manager.push(goodsBack.void('van', ago(0)).undo, undo);
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  const inVan = await cloud.rows('inventory_balances', { location_id: DEMO_BUSINESS.vanId, product_id: RICE });
  expect([inVan[0].quantity_base, await isolated(), await stock()]).toEqual([0, 5, before - 5]);
  // Its till comes late, and names no place.
  await manager.push(goods);
  // The late movement doesn't mention isolation. It must be recognised as the 5 that lie there
  // already, and must not add 5 to the floor.
  expect([await isolated(), await stock()]).toEqual([5, before - 5]);
});

// The id of a void's goods can be worked out by others, so it may already be taken or be used
// again. `left` puts it on the goods as they leave, `later` on a stranger's movement. The latter
// is a function because ago() has to be read at the time of sending.
test.each<[string, { left?: JsonRecord; later?: () => PushedOperation }]>([
  ['by the till that has voided it', {}],
  ['though they had left under the id that this has', { left: RESTOCK }],
  [
    'though the same comes again in the name of another return, dated before a count',
    { later: () => ofReturn(5, { ...RESTOCK, reference_type: 'return', reference_id: 'never', timestamp: ago(40) }) },
  ],
  [
    'though somebody restocks by hand under its id, dated before a count',
    { later: () => movement(1, { ...RESTOCK, reference_type: undefined, timestamp: ago(40) }) },
  ],
])('goods of a voided sale are back in stock %s', async (_, { left, later }) => {
  // The count comes a day after the sale and the void a day after the count. The strangers' 40
  // hours ago thus lie before the count, which would make the returned goods vanish if that date
  // were believed.
  const before = await stock();
  await cashier.push(sale('sold', 5), ofSale('sold', -5, left));
  await pass(24);
  await count(before - 5);
  await pass(24);
  const { undo, goods } = goodsBack.void('sold', ago(0));
  await manager.push(undo, goods);
  if (later) await (await cloud.signIn('esi')).push(later());
  await pass(1);
  await manager.push();
  // A lower bound, since the last row restocks one by hand. What matters is that the 5 are not
  // missing.
  expect(await stock()).toBeGreaterThanOrEqual(before);
});

// The ids of delivered goods follow from their line. A movement that holds such an id beforehand
// must not make the delivery look as if it had been booked already.
test('a delivery is in stock once, whatever stands under the id of its movement', async () => {
  const before = await stock();
  const { id } = await keeper.succeed('POST', '/consignments', { items: [{ product_id: RICE, quantity_ordered: 50 }] });
  const [line] = (await cashier.succeed('GET', `/consignments/${id}`)).items;
  // The same id that receiving this line would use, taken here by an unrelated loss of 1.
  const adjustment_id = seededUuid(`shipment:${line.id}:1`);
  await keeper.push(movement(-1, { adjustment_id, reference_type: 'opening', reference_id: id }));
  // Received twice, yet the 50 count once: 50 - 1 = 49.
  for (const _ of [1, 2]) await keeper.succeed('POST', `/consignments/${id}/receive`);
  expect(await stock()).toBe(before + 49);
  // Nor is the first stock of a product that came from a list.
  const first = { adjustment_id: listedStockId(RICE), adjustment_type: 'restock' };
  // The same trial with the id of a first stock: a sale takes 1 under it, then 20 are sent twice
  // and count once. So 49 - 1 + 20 = 68.
  await cashier.push(sale('another', 1), ofSale('another', -1, first));
  for (const _ of [1, 2]) await manager.push(movement(20, first));
  expect(await stock()).toBe(before + 68);
});

// A repeated step has to recognise its movement by what it belongs to and not only by its id.
test('a transfer of an earlier build, whose movements had other ids, moves its goods no second time', async () => {
  const before = await stock();
  const items = [{ product_id: RICE, quantity: before }];
  const transfer = { destination_location_id: DEMO_BUSINESS.vanId, items };
  const { id } = await manager.succeed('POST', '/transfers', transfer);
  const [line] = (await manager.succeed('GET', `/transfers/${id}`)).items;
  // Shipping takes goods out and receiving brings them in, hence the signs, which are also part of
  // the id. The entries run in the order in which they are written, and shipping has to come
  // first.
  for (const [step, direction] of Object.entries({ ship: -1, receive: 1 })) {
    const [moved] = (await manager.succeed('POST', `/transfers/${id}/${step}`)).adjustments;
    const earlier = seededUuid(`shipment:${line.id}:${direction}`);
    // Renames the stored row to the other id, as if it had been written that way, before the step
    // is repeated.
    cloud.cloud.db.run('UPDATE inventory_adjustments SET id = ? WHERE id = ?', earlier, moved.id);
    const again = await manager.succeed('POST', `/transfers/${id}/${step}`);
    // The repeat has to return the existing row under its renamed id and not create another. As
    // the whole stock is moved, a second booking would show at once below.
    expect(again.adjustments).toEqual([{ ...moved, id: earlier }]);
  }
  expect([await stock(), await stock(DEMO_BUSINESS.vanId)]).toEqual([0, before]);
});

// If an order could take such an id, the delivery's movement would pass for goods of that order
// and be undone with it.
test('no order bears the id of a delivery, whose goods would leave again as it is called off, or of what isolation gives back', async () => {
  const { id } = await keeper.succeed('POST', '/consignments', { items: [{ product_id: RICE, quantity_ordered: 50 }] });
  await keeper.succeed('POST', `/consignments/${id}/receive`);
  await keeper.push(movement(5, { location_id: isolationId(keeper.storeId) }));
  const back = { product_id: RICE, quantity_base: 5 };
  const released = await keeper.succeed('POST', `/stores/${keeper.storeId}/isolation/release`, back);
  const before = await stock();
  // An order, its cancellation and a movement for it, sent together. With a free id all three are
  // accepted and stock ends where it began.
  const order = (orderId: string) => [
    sale(orderId, 1, { ...AT_DOOR, ...AKUA }),
    operation('order_cancellations', { sale_id: orderId, reason: 'Changed their mind' }),
    ofSale(orderId, -1),
  ];
  for (const taken of [id, released.isolation_adjustment.id])
    expect(await areTaken(rep, ...order(taken))).toEqual([false, false, false]);
  expect(await areTaken(rep, ...order('honest'))).toEqual([true, true, true]);
  expect(await stock()).toBe(before);
  // Nor does what somebody counts under the id of an order pass for its goods.
  const found = { product_id: RICE, adjustment_type: 'correction', quantity_change: 5 };
  // The count carries the order's id as its count_id. If its +5 passed for goods of that order,
  // the next movement could take one out against it; stock must stay at 5 more.
  await keeper.succeed('POST', '/inventory/adjust', { ...found, metadata: { count_id: 'honest' } });
  await rep.push(ofSale('honest', -1));
  expect(await stock()).toBe(before + 5);
});

// The sale, the void and the exchange are each complete, so nothing is open for the storekeeper to
// take. What they take under those names is therefore a loss.
test('what a storekeeper takes in the name of a sale or a return is lost', async () => {
  await cashier.push(sale('sold', 5), ofSale('sold', -5), sale('voided', 5), ofSale('voided', -5));
  await manager.push(sale('voided', 5, voided(ago(0), { cash: 16_000 })), restock(5));
  await manager.push(exchange('sold'), ofReturn(5), ofReturn(-5));
  // A sale without lines covers no goods, so even a reference to an accepted sale doesn't excuse
  // the 4 taken under it.
  const { payload, ...none } = sale('of nothing', 1, { total_cents: 0 });
  await cashier.push({ ...none, payload: { ...payload, items: [] } });
  expect(await lost()).toEqual([]);
  const unknown = { metadata: { originalTransactionId: 'unknown' } };
  await keeper.push(ofSale('voided', -1, unknown), ofReturn(-2), ofReturn(-3, unknown), ofSale('of nothing', -4));
  // The four amounts differ so that each loss can be told apart. Sorting by text is enough for
  // single digits.
  expect((await lost()).sort()).toEqual([1, 2, 3, 4]);
});

// Hiding a product from sale must not hide its stock: the report shows the earlier goods and the
// 50 together.
test('what was received as a product that the outlet does not sell is in its stock all the same', async () => {
  const before = await stock();
  const hidden = { product_id: RICE, is_active: false };
  expect(await areTaken(manager, operation('store_products', hidden, 'update'))).toEqual([true]);
  const { id } = await keeper.succeed('POST', '/consignments', { items: [{ product_id: RICE, quantity_ordered: 50 }] });
  await keeper.succeed('POST', `/consignments/${id}/receive`);
  const [held] = await reportOf(RICE, `store_ids=${manager.storeId}`, 'stock_on_hand');
  expect(held?.quantity).toBe(before + 50);
});

// The rep's own sale changes the van too, but they know of it, so the message holds only what
// others did.
test('a Sales Rep reads which goods others have put into their van, or taken out of it', async () => {
  const { vanId: location_id } = DEMO_BUSINESS;
  const transfer = { destination_location_id: location_id, items: [{ product_id: RICE, quantity: 5 }] };
  const { id } = await manager.succeed('POST', '/transfers', transfer);
  // 'receive' is sent twice and must still be told as one +5.
  for (const step of ['ship', 'receive', 'receive']) await manager.succeed('POST', `/transfers/${id}/${step}`);
  await manager.push(movement(-2, { location_id }));
  await rep.push(sale('sold', 1, { cashier_id: rep.userId }), ofSale('sold', -1, { location_id }));
  const { messages: read } = await rep.succeed('GET', `/messages/inbox?storeId=${rep.storeId}`);
  const [message, ...others] = read.filter(({ type }: JsonRecord) => type === 'van_stock');
  expect(others).toEqual([]);
  // Just two lines may follow the blank line, the +5 and the −2. A third one for the sale would
  // break the match.
  expect(message.body).toMatch(/\n\n[^\n]+: \+5 × [^\n]+\n[^\n]+: −2 × [^\n]+$/);
});

// adjusted_by names the rep, but the manager sent the movement. The message must name whoever
// really did it.
test('a Sales Rep reads who has put goods of a voided sale back into their van, though tills name its seller', async () => {
  const ofVan = { location_id: DEMO_BUSINESS.vanId };
  await rep.push(sale('sold', 5), ofSale('sold', -5, ofVan));
  const back = { adjustment_id: voidRestockId('sold', RICE), reference_type: 'void', adjusted_by: rep.userId };
  await manager.push(sale('sold', 5, voided(ago(0), { cash: 16_000 })), ofSale('sold', 5, { ...ofVan, ...back }));
  expect(await readBy(rep, 'van_stock')).toEqual([expect.stringContaining('Kwabena Owusu: +5')]);
});

// Whether a sale belongs to the van depends on when it was made. The one from before the van was
// taken away comes out of the van, the one from after it out of the floor.
test('the first goods that a Sales Rep has sold from a van leave it, though nobody drives it any more', async () => {
  const vans = `/stores/${manager.storeId}/field-stock`;
  const driver = { assigned_user_id: rep.userId, confirm_in_use: true };
  const { data: van } = await manager.succeed('POST', vans, { name: 'New van', ...driver });
  const [floor, created_at] = [await stock(), ago(0)];
  await pass(1);
  await manager.succeed('POST', `${vans}/${van.id}/unassign`, { confirm_in_use: true });
  await pass(1);
  const ofVan = { location_id: van.id };
  await rep.push(sale('after', 2), ofSale('after', -2, ofVan));
  await rep.push(sale('before', 5, { created_at }), ofSale('before', -5, { ...ofVan, timestamp: created_at }));
  // The van was never loaded, so it stands at -5, and the floor loses only the 2 of the later
  // sale.
  expect([(await stock()) - floor, await stock(van.id)]).toEqual([-2, -5]);
});

describe('in a van for three months', () => {
  const { vanId } = DEMO_BUSINESS;
  // Moves 50 all the way: shipping alone would leave them on the road, so both steps are run.
  const send = async (source_location_id: string, destination_location_id: string) => {
    const items = [{ product_id: RICE, quantity: 50 }];
    const { id } = await manager.succeed('POST', '/transfers', { source_location_id, destination_location_id, items });
    for (const step of ['ship', 'receive']) await manager.succeed('POST', `/transfers/${id}/${step}`);
  };
  const load = () => send(floorId(manager.storeId), vanId);
  // Hides the outer count(): this one counts the van, takes the till and the product, and doesn't
  // check that it was accepted.
  const count = (till: TestTill, product_id: string, counted_quantity: number) => {
    const metadata = { counted_quantity, counted_at: ago(0) };
    return till.push(movement(0, { product_id, location_id: vanId, adjustment_type: 'recount', metadata }));
  };
  /** The manager leaves his line as it stands, two hours after he has opened it. */
  const leaveLine = () => {
    // A count line without a figure. open_ms says how long it had been open, so the cloud can tell
    // what the manager had in front of him when he began.
    const [reference_id, metadata] = [crypto.randomUUID(), { open_ms: 2 * HOUR_MS }];
    return manager.push(movement(0, { location_id: vanId, reference_type: 'count', reference_id, metadata }));
  };

  // The last column says whether the manager is to be told. Only his own look at this product in
  // this van makes the message needless; a storekeeper, another product or the driver's phone does
  // not.
  test.each<[string, () => unknown, boolean]>([
    ['nobody has counted', () => null, true],
    ['the manager has counted', () => count(manager, RICE, 50), false],
    ['the manager has left at the record', leaveLine, false],
    [
      'came back onto the record while the manager counted',
      async () => {
        // The goods come back one hour before the line is left, but it was opened two hours
        // before. He therefore began while they were off the record and can't have confirmed them.
        await send(vanId, floorId(manager.storeId));
        await pass(2);
        await load();
        await pass(1);
        await leaveLine();
      },
      true,
    ],
    ['a storekeeper has counted', async () => count(await cloud.signIn('esi'), RICE, 50), true],
    [
      "the manager has counted, as their driver's phone says",
      async () => {
        // The manager once signed in on the driver's phone, so his token is there. The driver then
        // sends a count under it, which must not pass for the manager's own check.
        const his = await cloud.signIn('kwabena', 'adum', rep.deviceId);
        const { outbox_author_token } = await his.succeed('POST', '/sync/schema-handshake', {});
        const [line, timestamp] = [{ location_id: vanId, reference_type: 'count' }, ago(1)];
        const counted = movement(0, { ...line, metadata: { counted_quantity: 50, counted_at: ago(0) } });
        const driver = await cloud.signIn('yaw', 'adum', rep.deviceId);
        expect(await areTaken(driver, { ...counted, outbox_author_token })).toEqual([true]);
        const sold = ofSale('sold', -1, { location_id: vanId, timestamp });
        expect(await areTaken(driver, sale('sold', 1, { created_at: timestamp }), sold)).toEqual([true, true]);
      },
      true,
    ],
    ['nobody has counted, but others beside them', () => count(manager, demoProductId('NP-158'), 0), true],
    ['were out of it on the very day', () => send(vanId, floorId(manager.storeId)), true],
  ])('goods that %s are read about, or not', async (_, meanwhile, isTold) => {
    // Ninety days pass before the event and about ten after it, so the goods are past three months
    // at the end unless something has restarted the period.
    await load();
    await pass(90 * 24);
    await meanwhile();
    await pass(48);
    await cashier.push();
    // Only the case that emptied the van gets here with 0. Reloading it shows that a short absence
    // doesn't spare the goods.
    if ((await stock(vanId)) === 0) await load();
    await pass(8 * 24);
    await cashier.push();
    // 50 at 32.00 each make the 1,600.00 in the message.
    const told = [expect.stringMatching(/\(Yaw Darko\): 50 × [^\n]+, worth ₵1,600.00, says Kwabena Owusu$/)];
    expect(await readBy(manager, 'van_uncounted')).toEqual(isTold ? told : []);
  });

  test('goods are read about that are off its record just when the three months end', async () => {
    // Holds Math.random at one value for as long as the test runs, so that nothing that depends on
    // it can shift the result.
    const random = vi.spyOn(Math, 'random').mockReturnValue(0.5);
    await load();
    await pass(91 * 24);
    // The goods are off the record while the push after 91 days is made, so the message can't be
    // written then. It has to follow once they are back, and only once.
    await send(vanId, floorId(manager.storeId));
    await cashier.push();
    await load();
    await pass(5 * 24);
    await cashier.push();
    random.mockRestore();
    expect(await readBy(manager, 'van_uncounted')).toHaveLength(1);
  });
});

// The sign-ins are passed as functions, since they may only run 60 days into the test. A release
// by the manager shows that he has looked into isolation; one by a storekeeper shows nothing of
// the kind.
test.each([
  ['nobody who runs the outlet', signInKeeper, 1],
  ['the manager', () => cloud.signIn('kwabena'), 0],
])(
  'goods that lie in isolation, of which %s has released some, are read about after three months',
  async (_, signIn, times) => {
    const aside = { location_id: isolationId(manager.storeId), reason: 'Isolated from floor (damage)' };
    await (await signInKeeper()).push(movement(50, { ...aside, adjustment_type: 'correction' }));
    await pass(60 * 24);
    const till = await signIn();
    await till.succeed('POST', `/stores/${till.storeId}/isolation/release`, { product_id: RICE, quantity_base: 1 });
    await pass(40 * 24);
    await cashier.push();
    expect(await readBy(manager, 'aside_uncounted')).toHaveLength(times);
  },
);

test('of goods that a van had sold before somebody took them off its record, whoever runs the outlet reads', async () => {
  const { vanId: location_id } = DEMO_BUSINESS;
  // The default time is worked out anew on each call, so every sale is dated when it is made.
  const sell = (id: string, quantity: number, created_at = ago(0)) =>
    rep.push(
      sale(id, quantity, { cashier_id: rep.userId, created_at }),
      ofSale(id, -quantity, { location_id, created_at }),
    );
  await manager.push(movement(5, { location_id }));
  await sell('first', 1);
  await manager.push(movement(-4, { location_id }));
  // 5 - 1 - 4 leaves the van at exactly 0, which is no reason for a message yet.
  expect((await messages()).filter(({ type }) => type === 'van_oversold')).toEqual([]);
  // These 3 bring the van to -3, and that shortfall is the quantity that the message has to give.
  await sell('late', 3);
  const told = (await messages()).filter(({ type }) => type === 'van_oversold').map(({ body }) => body);
  expect(told).toEqual([expect.stringMatching(/\n\n[^\n]+: 3 × [^\n]+$/)]);
});

// The warehouse serves as the counter-example: goods sent there cause no message, while the same
// transfer into a van without a driver does.
test('those who run the outlet read which goods lie in a van that nobody answers for', async () => {
  const van = { id: 'spare', name: 'Spare van', code: 'V9', location_type: 'agent_bag', store_id: cashier.storeId };
  await cloud.change('inventory_locations', 'create', { ...van, merchant_id: DEMO_BUSINESS.id });
  const send = async (destination_location_id: string, quantity: number) => {
    const transfer = { destination_location_id, items: [{ product_id: RICE, quantity }] };
    const { id } = await keeper.succeed('POST', '/transfers', transfer);
    for (const step of ['ship', 'receive']) await keeper.succeed('POST', `/transfers/${id}/${step}`);
  };
  // Keeps the type and the second paragraph of each message, which is where the goods are listed.
  const told = async () =>
    (await cloud.rows('messages')).map(({ type, body }: JsonRecord) => [type, String(body).split('\n\n')[1]]);
  await send(DEMO_BUSINESS.warehouseId, 1);
  expect(await told()).toEqual([]);
  await send(van.id, 3);
  expect(await told()).toEqual([['van_stock', expect.stringMatching(/^[^\n]+ \+3 × [^\n]+, Spare van$/)]]);
});

// A date before the outlet existed can't be placed in its history, where the loss would fall out
// of the report. It has to count as happening now.
test('what is said to have left before there was any outlet has left just now', async () => {
  await keeper.push(movement(-50, { adjustment_type: 'damage', timestamp: '1999-12-31T12:00:00.000Z' }));
  expect(await lost()).toEqual([50]);
});

// In the second case the cloud hears of the sale, the return and their goods before it knows the
// product. Nothing of that may be lost when the product arrives.
test.each([
  ['ahead of its goods', true],
  ['behind them', false],
])('what a return brings back is in stock, also where its product comes %s', async (_, isFirst) => {
  const product_id = seededUuid('gari');
  const [{ id: base_uom_id }] = await cloud.rows('global_units', { name: 'Bag' });
  const product = operation('products', { id: product_id, name: 'Gari', price_cents: 3200, base_uom_id });
  // Puts the new product into the lines of a sale or a return and gives each line a fresh id, so
  // that the two documents don't share one.
  const ofIt = ({ payload, ...row }: ReturnType<typeof sale>) => {
    const items = payload.items.map((line) => ({ ...line, id: newSyncUuid(), product_id }));
    return { ...row, payload: { ...payload, items } };
  };
  if (isFirst) await manager.push(product);
  await manager.push(ofIt(sale('sold', 5)), ofSale('sold', -5, { product_id }));
  const back = { reference_type: 'return', reference_id: 'back', metadata: { originalTransactionId: 'sold' } };
  await manager.push(ofIt(returnOf('sold', 2, { id: 'back' })), movement(2, { ...back, product_id }));
  await cloud.advanceClock(HOUR_MS);
  await manager.push(...(isFirst ? [] : [product]));
  // The product starts from nothing: 5 are sold and 2 come back, which makes -3 in either order.
  expect(await cloud.rows('inventory', { store_id: manager.storeId, product_id })).toMatchObject([{ quantity: -3 }]);
});

// `heard` is the order in which the cloud learns of things, not the order in which they happened.
// `gone` is what the second count lacks, and `missed` is the loss to report.
test.each([
  ['has found as few', 'sale hers his', 50, []],
  ['has found as few', 'his hers sale', 50, []],
  ['has found as few', 'his sale hers', 50, []],
  ['says that none are missing', 'his hers', 0, [50]],
  ['says that none are missing', 'hers his', 0, [50]],
  ['says that none are missing', 'his hers, of one time', 0, [50]],
  ['has found as few', 'his hers, of one time', 50, [50]],
])('two people count a shelf, of whom the other %s: heard as %s', async (_, heard, gone, missed) => {
  const isSold = heard.includes('sale');
  const held = await stock();
  const [soldAt, first] = [ago(0), ago(-0.5)];
  await pass(1);
  // With a sale, hers is the earlier count and his the later; without one it is the other way
  // round. 'of one time' gives both counts the same moment.
  const [later, hersIsFirst] = [heard.endsWith('of one time') ? first : ago(0), isSold];
  await pass(1);
  // Signs another person in on the same device, so that the two counts come from different people.
  keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
  // The change is reckoned from the stock before anything happened, so both tills may claim the
  // same 50. Added up blindly, they would take 100 off.
  const counted = (counted_quantity: number, counted_at: string) =>
    movement(counted_quantity - held, {
      reference_type: 'count',
      reference_id: newSyncUuid(),
      metadata: { counted_quantity, counted_at },
    });
  const send: Record<string, () => Promise<unknown>> = {
    sale: () => cashier.push(sale('sold', 50, { created_at: soldAt }), ofSale('sold', -50, { timestamp: soldAt })),
    his: () => manager.push(counted(held - 50, hersIsFirst ? later : first)),
    hers: () => keeper.push(counted(held - gone, hersIsFirst ? first : later)),
  };
  // Splitting at non-letters also yields 'of', 'one' and 'time', which have no entry and are
  // skipped by the optional call.
  for (const each of heard.split(/\W+/)) await send[each]?.();
  // A sale of 50 dated before both counts explains them fully, whenever it is heard. Without a
  // sale his 50 stay reported, even if the other count finds them there.
  expect([await stock(), await lost()]).toEqual([held - gone, missed]);
});

// The id of a count is chosen by a till, so a sale may bear the same one. That must neither merge
// the two nor break the link between the count and its loss.
test.each([
  ['before it arrives', 'another business', true],
  ['after it', 'another business', false],
  ['before it arrives', 'the outlet itself', true],
  ['after it', 'the outlet itself', false],
] as const)('a count is one change, though somebody has used its id %s for a sale of %s', async (_, where, isFirst) => {
  const { store } = await keeper.succeed('POST', '/stores/add-for-current-user', {
    storeName: 'Sweets',
    countryCode: 'GH',
  });
  // created_at lies an hour before the count, which lets a sale that is sent later explain what
  // the count has missed.
  const [held, reference_id, created_at] = [await stock(), newSyncUuid(), ago(0)];
  await pass(1);
  // A function, because the sale goes up either before the count or at the very end. In the other
  // business it is sent by a fresh sign-in and names that store.
  const sell = async () =>
    where === 'another business'
      ? (await cloud.signIn('esi')).push(sale(reference_id, 1, { store_id: store.id }))
      : cashier.push(sale(reference_id, 1));
  if (isFirst) await sell();
  const metadata = { counted_quantity: held - 50, counted_at: ago(0) };
  const counted = movement(-50, { adjustment_type: 'manual', reference_type: 'count', reference_id, metadata });
  expect(await areTaken(manager, counted)).toEqual([true]);
  expect([await stock(), await lost()]).toEqual([held - 50, [50]]);
  // A sale of 50 from before the count turns up late. It accounts for the missing 50, so the loss
  // has to disappear, whichever document took the shared id first.
  await rep.push(sale('sold', 50, { created_at }), ofSale('sold', -50, { timestamp: created_at }));
  if (!isFirst) await sell();
  expect(await lost()).toEqual([]);
});
