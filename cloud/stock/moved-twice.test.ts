// Movements that belong together, with a count between them, or others under their ids: what lies there stays on record.

import { beforeEach, describe, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { HOUR_MS, toIso } from '#lib/time.ts';
import { listedStockId, missingLineId, packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  inDrawers,
  lost,
  manager,
  messages,
  outcomes,
  pass,
  readBy,
  rep,
  signInKeeper,
  stock,
  visit,
} from '#tests/adum.ts';
import { DEMO_BUSINESS, type TestTill } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { floorId } from '../stock/locations.ts';
import {
  AKUA,
  AT_DOOR,
  change,
  delivered,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
  shortRefundOf,
  voided,
} from '../testing/operations.ts';

/** Of rice on the floor, under the name of a count that says nothing of what lay there. */
const ofCount = (reference_id: string, quantity_change: number, more: JsonRecord = {}) =>
  movement(quantity_change, {
    adjustment_type: 'restock',
    reason: 'Physical count',
    reference_type: 'count',
    reference_id,
    location_id: floorId(manager.storeId),
    quantity_after: undefined,
    ...more,
  });

/** So many bags of rice lay on the floor then. */
const count = (reference_id: string, counted_quantity: number, counted_at = ago(0)) =>
  ofCount(reference_id, 0, { metadata: { counted_quantity, counted_at } });

// The tests here share one timeline in hours: the order ends, the count is taken 120 hours later,
// and the late rows arrive another 720 hours after that. Every row that comes late has to be dated
// against the count, which by then lies 30 * 24 hours back.
describe('called off goods', () => {
  // Goods of an order that was called off are evened out, so nothing of it may change what a count has found.

  /** Somebody counts what is there, five days after the order was called off. A month later nobody reads of that count again. */
  async function countAfter(end: () => Promise<unknown>) {
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    await end();
    await pass(5 * 24);
    // The counted quantity is the record itself and the movement is 0, so this count shifts
    // nothing. It only draws a line in time: what is dated before it has been seen by whoever
    // counted, what is dated after it has not.
    const metadata = { counted_quantity: await stock(), counted_at: ago(0) };
    await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
    await pass(30 * 24);
    // Callers compare with this number after they have pushed their late rows. It is read after
    // the long wait, so anything that the wait itself changed is already in it.
    return stock();
  }

  const callOff = () => manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });

  // The line is cut from 5 bags to 4 before the goods leave, then 4 are taken off the floor and
  // the order is marked as packed. One bag of the order stays on the shelf, so a row that says one
  // came back describes goods that had not left.
  const packShort = async () => {
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 4 }];
    await manager.succeed('POST', '/orders/order/short-pick', { lines });
    const packed = { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } };
    await manager.push(ofSale('order', -4), change('order', packed));
  };

  // Both ways of ending the order go through countAfter, so the late rows meet the same count
  // whether the order holds nothing any more or still holds 4 bags.
  test.each([
    ['called off', callOff],
    ['packed short', packShort],
  ])('what is said to have come back of an order that was %s takes nothing off the shelf', async (_, end) => {
    const held = await countAfter(end);
    const phone = await cloud.signIn('akosua');
    // The second one is said to be older than the count, which has seen it, and what evens it out was newer than that.
    await phone.push(ofSale('order', 1, { timestamp: ago(0) }));
    // 30 * 24 + 1 is 721 hours ago, one hour before the count at 720. If the 50 were taken as seen
    // by the count while the row that evens them out is dated after it, the shelf would end 50 too
    // low.
    await phone.push(ofSale('order', 50, { timestamp: ago(30 * 24 + 1) }));
    expect(await stock()).toBe(held);
  });

  // The times are 723 and 721 hours ago, so 5 bags leave three hours before the count and are back
  // one hour before it. The pair adds up to 0 and lies wholly on the far side of the count. Both
  // rows must be accepted, as a till would otherwise keep what it could not send.
  test('whoever packed it without a network, and put all back before the count, changes nothing', async () => {
    const held = await countAfter(callOff);
    const at = (hours: number) => ({ timestamp: ago(30 * 24 + hours) });
    expect(await outcomes(rep, ofSale('order', -5, at(3)), ofSale('order', 5, at(1)))).toEqual(['taken', 'taken']);
    expect(await stock()).toBe(held);
  });
});

// The ids of these returns matter as much as their quantities. The rows name a return that the
// cloud may not know, may learn of later, or may know as something else, and the tests tell these
// apart by what is left on the shelf.
describe('returns that never come', () => {
  // A return that was refused brings its goods back and takes them out again. Whoever counts in between changes nothing by that.

  const DAYS = 24;

  // A positive quantity brings the goods of the return in and a negative one takes them out again,
  // both under the same reference_id. Each row points to the sale 'sold', so a test has to push
  // that sale first. The time is taken when the row is built, not when it is pushed.
  const ofReturn = (reference_id: string, quantity: number, hours: number) =>
    movement(quantity, {
      adjustment_type: 'return',
      reference_type: 'return',
      reference_id,
      timestamp: ago(hours),
      metadata: { originalTransactionId: 'sold' },
    });

  // This hides the count of the same name at the top and works differently: it takes no reference
  // and writes down whatever the record holds, with a change of 0.
  const count = async () => {
    const metadata = { counted_quantity: await stock(), counted_at: ago(0) };
    await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
  };

  // The count ends up 792 hours back. The goods come in at 794, two hours before it. With hours =
  // 1 they leave at 791, an hour after the count, and with -1 at 793, an hour before it. In the
  // first case the count stands between the two rows, and plain adding from the count onwards
  // would take 50 bags off a shelf they were not on.
  test.each([
    ['after the count', 1],
    ['before it', -1],
  ])(
    'goods of a return that never comes leave the shelf as it was counted, also where they left %s',
    async (_, hours) => {
      await cashier.push(sale('sold', 50), ofSale('sold', -50));
      await pass(2 * DAYS);
      const held = await stock();
      await count();
      // Nobody reads of the losses of last month any more.
      await pass(33 * DAYS);
      const phone = await cloud.signIn('akosua');
      const rows = [ofReturn('never', 50, 33 * DAYS + 2), ofReturn('never', -50, 33 * DAYS - hours)];
      expect(await outcomes(phone, ...rows)).toEqual(['taken', 'taken']);
      expect(await stock()).toBe(held);
    },
  );

  const refund = shortRefundIdForSale('order');
  const { warehouseId } = DEMO_BUSINESS;
  // The third column makes the owner of the id, and it runs after the rows of the return were
  // pushed. An id may thus turn out to belong to nobody, to an ordinary sale, or to the refund of
  // an order that was short, and none of these is the return that the rows speak of.
  test.each([
    ['nobody has', 'never', () => []],
    ['a sale has', 'back', () => [sale('back')]],
    ['the refund of a short order has', refund, () => [sale('order', 2, LATER), shortRefundOf('order', 1)]],
  ])(
    'a return that never comes brings no goods, and carries none to another place, where %s its id',
    async (_, id, made) => {
      await rep.push(sale('sold', 20, { ...LATER, ...AKUA }), ofSale('sold', -20), delivered('sold'));
      const held = [await stock(), await stock(warehouseId)];
      // ofReturn takes no place, so the row is built for its usual one and its payload is then
      // pointed at the warehouse.
      const inWarehouse = ofReturn(id, 20, 0);
      Object.assign(inWarehouse.payload, { location_id: warehouseId });
      // Added up as they stand, these rows would leave the floor 15 lower (20 - 35) and the
      // warehouse 20 higher. Both places must end as they were, and the 15 may not show up as a
      // loss either.
      await rep.push(ofReturn(id, 20, 0), inWarehouse, ofReturn(id, -35, 0));
      await manager.push(...made());
      // The stock is read after an hour and one more push without rows, so a correction that came
      // only with time or with a later request would show in the result as well.
      await pass(1);
      await manager.push();
      expect([await stock(), await stock(warehouseId), await lost()]).toEqual([...held, []]);
    },
  );

  // The count finds 15 fewer and 14.9 come back after it, so the two rows don't cancel out
  // exactly. The shelf stays at what was counted, held - 15, and the full 15 are still reported as
  // missing. A late row that says the goods are back may not wipe out what a count has missed.
  test('what is said to leave with a return before a count, and to come back after it, is still missed', async () => {
    await cashier.push(sale('sold', 20), ofSale('sold', -20));
    const held = await stock();
    await rep.push(ofReturn('never', -15, 0));
    await pass(0.1);
    await manager.push(
      movement(0, { adjustment_type: 'recount', metadata: { counted_quantity: held - 15, counted_at: ago(0) } }),
    );
    await rep.push(ofReturn('never', 14.9, 0));
    await pass(1);
    await manager.push();
    expect([await stock(), await lost()]).toEqual([held - 15, [15]]);
  });

  // The pair is tried in both orders, in before out and out before in, since the line of the count
  // falls between them either way and the record stands 15 too high or 15 too low at that moment.
  test.each([15, -15])(
    'a return that was refused moves nothing, though a line was left meanwhile: first by %s',
    async (first) => {
      await cashier.push(sale('sold', 20), ofSale('sold', -20));
      const held = await stock();
      await pass(1);
      // Both rows are built here and so carry the same time, before the wait. The second one is
      // pushed after the line of the count but is dated before it.
      const [there, back] = [ofReturn('refused', first, 0), ofReturn('refused', -first, 0)];
      await pass(0.1);
      // This line has a change of 0 and no counted_quantity. It says that somebody had the product
      // open in a count and left it at the record, not that they found a certain number.
      const left = { reference_type: 'count', reference_id: 'his', metadata: { open_ms: 1000 } };
      await manager.push(there, movement(0, left));
      await manager.push(back);
      expect([await stock(), await lost()]).toEqual([held, []]);
    },
  );

  // This is the other side of the tests above: here the return itself is pushed along with its
  // goods. The 2 bags must outlast both the count and the day after it, so a rule that evens out
  // returns must first make sure that the return does not exist.
  test('goods that came back with a return stay, whoever has counted since', async () => {
    await cashier.push(sale('sold', 5), ofSale('sold', -5));
    const held = await stock();
    await manager.push(returnOf('sold', 2, { id: 'back' }), ofReturn('back', 2, 0));
    expect(await stock()).toBe(held + 2);
    await pass(1);
    await count();
    await pass(DAYS);
    expect(await stock()).toBe(held + 2);
  });
});

describe('a restock that comes again', () => {
  // Goods are back with what has brought them back, whatever else had happened to their order before.

  const DAYS = 24;

  // With 49 the line is cut before packing, and the void then has to bring back 49 and not the 50
  // that the sale was first booked with. The refund follows the same number: 49 * 3200 is 156_800,
  // against 160_000 for the whole order.
  test.each([
    ['packed whole', 50],
    ['packed short days before', 49],
  ])('an order that was %s and then voided has put its goods back when it was', async (_, packed) => {
    await cashier.push(sale('order', 50, { ...LATER, ...AKUA }));
    if (packed < 50)
      await manager.succeed('POST', '/orders/order/short-pick', {
        lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: packed }],
      });
    const details = { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } };
    await manager.push(ofSale('order', -packed), change('order', details));
    await pass(2 * DAYS);
    const metadata = { counted_quantity: await stock(), counted_at: ago(0) };
    await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
    await pass(1 * DAYS);
    // Both pushes of the restock use this id, which is derived from the order and the product. It
    // is what makes the later row the same movement again and not a second one.
    const restock = { adjustment_id: voidRestockId('order', RICE), reference_type: 'void' };
    await manager.push(
      sale('order', 50, { ...AKUA, outcome: 'voided', ...voided(ago(0), { cash: packed * 3200 }) }),
      ofSale('order', packed, { ...restock, timestamp: ago(0) }),
    );
    const held = await stock();

    // Nobody reads of the losses of last month any more.
    await pass(32 * DAYS);
    const phone = await cloud.signIn('akosua');
    // Seen from here the packing was 35 days ago, the count 33 and the void 32. The same restock
    // now claims 34 days, which is before the count. If that time replaced the first one, the
    // count would seem to have seen the goods already, and they would drop off the shelf.
    await phone.push(ofSale('order', packed, { ...restock, timestamp: ago(34 * DAYS) }));
    expect(await stock()).toBe(held);
  });
});

// The sums here close at 0: 10 bags leave, 4 come back with the return and 6 with the void. The
// tests vary when the first of these is told, not what happened.
describe('sales told of last', () => {
  // The goods of a sale may be told of last, once a part has come back and the rest was voided.

  test.each([
    ['at once', false],
    ['last', true],
  ])('goods that a sale, a return and a void have moved are all in stock again, told of %s', async (_, isLate) => {
    const held = await stock();
    // The row is built now so that it keeps the time of the sale, even where it is pushed hours
    // later, after the return and the void.
    const taken = ofSale('sold', -10, { timestamp: ago(0) });
    await cashier.push(sale('sold', 10), ...(isLate ? [] : [taken]));
    await pass(1);
    const back = { adjustment_type: 'return', reference_type: 'return', reference_id: 'back' };
    const metadata = { originalTransactionId: 'sold' };
    await manager.push(returnOf('sold', 4, { id: 'back' }), movement(4, { ...back, metadata, timestamp: ago(0) }));
    await pass(1);
    await pass(1);
    const restock = { adjustment_id: voidRestockId('sold', RICE), reference_type: 'void', timestamp: ago(0) };
    // The money matches the goods at 3200 a bag: 19_200 for the 6 that come back now and 12_800
    // for the 4 that were returned before.
    await manager.push(sale('sold', 10, voided(ago(0), { cash: 19_200 }, 12_800)), ofSale('sold', 6, restock));
    await pass(1);
    await manager.push();
    if (isLate) await cashier.push(taken);
    await pass(1);
    await manager.push();
    // The long wait and the push after it give a delayed correction the time to appear. A stock
    // that is right at first and drifts later would fail here.
    await pass(90);
    await manager.push();
    expect(await stock()).toBe(held);
  });
});

/** Beside that goods were missing which the record had. */
const otherMessages = async () => (await messages()).filter(({ type }) => type !== 'packed_short');

// The vans are set up so that one place is gone by the time rows name it. The van in use starts at
// 100 and the order keeps 1 bag, hence the 99 that the tests expect.
describe('given up vans', () => {
  const VAN = DEMO_BUSINESS.vanId;

  /** The rep has sold from another van for a day, which was given up since. */
  async function driveAnother(): Promise<string> {
    const vans = `/stores/${manager.storeId}/field-stock`;
    const put = (quantity: number, location_id: string) =>
      movement(quantity, { adjustment_type: 'correction', location_id });
    const drive = (id: string) =>
      manager.succeed('POST', `${vans}/${id}/assign`, { assigned_user_id: rep.userId, confirm_in_use: true });
    const { id } = (await manager.succeed('POST', vans, { name: 'Borrowed van' })).data;
    await drive(id);
    // The borrowed van gets exactly the one bag that is then sold from it, so it is empty again
    // when it is given up. The rep is moved back to their own van before the deletion, as the van
    // would otherwise still be assigned to them.
    await manager.push(put(1, id), put(100, VAN));
    await rep.push(saleOnAccount('sold', 1), ofSale('sold', -1, { location_id: id }));
    await drive(VAN);
    await manager.succeed('DELETE', `${vans}/${id}`);
    return id;
  }

  // The line is cut to 1 bag before 60 are taken from the van, so 59 too many leave: 100 - 60 + 59
  // is 99. The crumb of 1e-9 leaves first, from the van that was given up. If the place of the
  // first row decided where the surplus goes, the 59 would end up in a van that is no more.
  test.each([
    ['from that van alone', []],
    ['after a crumb from one that was given up', [-1e-9]],
  ])('a van holds what it held, less what was sold, if its rep takes too much %s', async (_, crumbs) => {
    await pass(50);
    const borrowed = await driveAnother();
    const read = await otherMessages();
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }];
    const taken = await areTaken(
      rep,
      visit('visit'),
      saleOnAccount('order', 101, { ...LATER, visit_id: 'visit' }),
      change('order', { metadata: { shortPick: { lines } } }),
      ...crumbs.map((quantity) => ofSale('order', quantity, { location_id: borrowed })),
      ofSale('order', -60, { location_id: VAN }),
      change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
      delivered('order'),
    );
    expect(taken).not.toContain(false);
    // Four days pass and somebody else pushes before the messages are compared, so a notice that
    // is raised late would be caught too. Messages of the type packed_short are left out of the
    // comparison, as the order was indeed packed short.
    await pass(96);
    await cashier.push(saleOnAccount('next', 1));
    expect(await otherMessages()).toEqual(read);
    expect(await stock(VAN)).toBe(99);
  });

  // Here the 60 bags leave while the order still asks for 60, and the line is cut to 1 afterwards.
  // The surplus of 59 comes into being with the cut and not with the movement, yet has to go back
  // to the same van.
  test.each([
    ['from that van alone', []],
    ['after a crumb from one that was given up', [-1e-9]],
  ])('goods that an order was packed without are back in the van that they had left %s', async (_, crumbs) => {
    await pass(50);
    const borrowed = await driveAnother();
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }];
    const taken = await areTaken(
      rep,
      visit('visit'),
      saleOnAccount('order', 60, { ...LATER, visit_id: 'visit' }),
      ...crumbs.map((quantity) => ofSale('order', quantity, { location_id: borrowed })),
      ofSale('order', -60, { location_id: VAN }),
      change('order', { metadata: { shortPick: { lines } } }),
      change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
      delivered('order'),
    );
    expect(taken).not.toContain(false);
    expect(await stock(VAN)).toBe(99);
  });

  // The 1000 of an unknown product come first and name the van that was given up. They belong to
  // the same order, so they test that the place for the surplus rice is taken from movements of
  // rice and not from whatever the order moved.
  test.each([
    ['nothing else', []],
    ['goods that nobody knows, from a van that was given up', ['unknown']],
  ])('a van holds what it held, less what was sold, if its rep takes too much, and %s', async (_, others) => {
    await pass(50);
    const location_id = await driveAnother();
    const read = await otherMessages();
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }];
    // Only the answer for the first row, the visit, is kept. Whether the row of the unknown
    // product is accepted is left open; what counts is the stock and the messages at the end.
    const [isTaken] = await areTaken(
      rep,
      visit('visit'),
      saleOnAccount('order', 101, { ...LATER, visit_id: 'visit' }),
      ...others.map((product_id) => ofSale('order', -1000, { product_id, location_id })),
      ofSale('order', -60, { location_id: VAN }),
      change('order', { metadata: { shortPick: { lines } } }),
      change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
      delivered('order'),
    );
    expect(isTaken).toBe(true);
    await pass(96);
    await cashier.push(saleOnAccount('next', 1));
    expect(await otherMessages()).toEqual(read);
    expect(await stock(VAN)).toBe(99);
  });
});

describe('sent and received', () => {
  // The same transfer is shipped and received, shipped again, then disturbed by a row under the id
  // of its own movement and repeated once more. Each repetition may find that its movement exists
  // with other contents, and must not move the 50 bags again.
  test('a transfer takes its goods once, whatever somebody changes by hand under the id of its movement', async () => {
    const keeper = await signInKeeper();
    const { warehouseId: destination_location_id } = DEMO_BUSINESS;
    const before = [await stock(), await stock(destination_location_id)];
    const form = { destination_location_id, items: [{ product_id: RICE, quantity: 50 }] };
    const { id } = await keeper.succeed('POST', '/transfers', form);
    const { adjustments } = await keeper.succeed('POST', `/transfers/${id}/ship`);
    await keeper.succeed('POST', `/transfers/${id}/receive`);
    // the answer was lost, and the page asks again.
    await keeper.succeed('POST', `/transfers/${id}/ship`);

    const [{ id: adjustment_id }] = adjustments;
    await keeper.push(movement(1, { adjustment_id, adjustment_type: 'restock' }));
    // These use call and not succeed, because the cloud may refuse to ship or receive what has
    // already arrived. The test looks at the stock and not at the answer.
    await keeper.call('POST', `/transfers/${id}/ship`);
    await keeper.call('POST', `/transfers/${id}/receive`);
    const left = (await stock()) - Number(before[0]);
    // The bag may count by hand, or not at all.
    expect([-50, -49]).toContain(left);
    // The warehouse has no such leeway: the row by hand was not made for it, so it must have
    // gained exactly 50.
    expect((await stock(destination_location_id)) - Number(before[1])).toBe(50);
  });
});

describe('listed products', () => {
  // The new store is a business of the storekeeper's own. Its id is spread into the row as
  // store_id, so the id of the first stock is used up in a store that has nothing to do with the
  // one where the product is listed.
  const ownBusiness = async (keeper: TestTill): Promise<JsonRecord> => {
    const form = { storeName: 'Esi Spices', countryCode: 'GH' };
    return { store_id: (await keeper.succeed('POST', '/stores/add-for-current-user', form)).store.id };
  };

  test.each<[string, (keeper: TestTill) => Promise<JsonRecord>]>([
    ['a row that names something', async () => ({ reference_type: 'manual', reference_id: 'x' })],
    ['a row of their own business', ownBusiness],
  ])('the first stock of a listed product counts, though somebody has used its id for %s', async (_, more) => {
    const keeper = await signInKeeper();
    // The id depends on the product alone, so anybody who knows the product's id can work it out.
    // The storekeeper's row of 5 is pushed before the product exists, and the manager's 50 come
    // after it under the same id.
    const first = (quantity: number, rest: JsonRecord = {}) =>
      movement(quantity, {
        adjustment_id: listedStockId('pepper'),
        adjustment_type: 'restock',
        reason: 'Initial Stock (bulk add)',
        product_id: 'pepper',
        ...rest,
      });
    await keeper.push(first(5, await more(keeper)));
    const { catalog_id } = await cloud.row('stores', manager.storeId);
    const form = { id: 'pepper', name: 'Pepper', price_cents: 1000, origin_store_id: manager.storeId };
    await manager.succeed('POST', `/merchants/${DEMO_BUSINESS.id}/catalogs/${catalog_id}/products`, form);
    // sent twice.
    for (const _ of [1, 2]) await manager.push(first(50));
    const [{ quantity }] = await cloud.rows('inventory', { store_id: manager.storeId, product_id: 'pepper' });
    // 55 means that the 5 by hand counted as well, 50 that they did not. A result of 5 would mean
    // that the first stock was lost to the earlier row, and 100 or 105 that sending it twice
    // counted twice.
    expect([50, 55]).toContain(quantity);
  });
});

describe('the largest counts', () => {
  // The change is what the till worked out and counted_quantity is what the person saw. The two
  // agree only at -50; with 0 the till noticed nothing, and with 1e12 it claims a huge gain. The
  // 50 missing bags have to follow from the counted quantity and the record, not from the change.
  test.each([0, -50, 1e12])('what a count misses is lost, also where its till had it at %d more', async (change) => {
    const keeper = await signInKeeper();
    const before = await stock();
    const metadata = { counted_quantity: before - 50, counted_at: ago(0) };
    await keeper.push(movement(change, { adjustment_type: 'recount', reason: 'Physical count', metadata }));
    // A change beyond any shop may also be refused.
    expect([
      [before - 50, [50]],
      [before, []],
    ]).toContainEqual([await stock(), await lost()]);
  });
});

describe('reports of counts', () => {
  test('what somebody takes away is lost, whatever its id says, also where a count had found more', async () => {
    const keeper = await signInKeeper();
    const before = await stock();
    const location_id = floorId(manager.storeId);

    // a manager counts 50 bags more, as a delivery was never entered, and puts a slip of their own right.
    await manager.push(count('counted', before + 60));
    // Typing 50 in place of 60 under the same reference corrects the first entry, so the 10 in
    // between are not goods that went missing. The check after it needs this, as the loss that
    // follows must be the only one.
    await manager.push(count('counted', before + 50));
    expect(await lost()).toEqual([]);

    // The id spells out the count, the product, the place and the manager, so that the row looks
    // as if it belonged to the manager's count. It is still a loss pushed by the storekeeper: the
    // record goes from before + 50 back to before, and 50 must be listed as lost.
    const adjustment_id = ['counted', RICE, location_id, manager.userId].join(' ');
    await keeper.push(movement(-50, { adjustment_type: 'loss', adjustment_id, location_id }));
    expect([await stock(), await lost()]).toEqual([before, [50]]);
  });
});

describe('goods that came back twice', () => {
  // The order was cancelled without having been packed, so no goods of it ever left. The rows add
  // up to 5, to 10 or to 0, and the stock must be the same in each case. In the last one the goods
  // are said to have left only after both had come back.
  test.each([
    ['once', [5]],
    ['twice', [5, 5]],
    ['twice, and that they had left comes last', [5, 5, -5, -5]],
  ])('stock is as it was before an order that was called off, whose goods came back %s', async (_, changes) => {
    const held = await stock();
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    for (const [index, change] of changes.entries()) {
      await pass(1);
      // Even rows come from the rep and odd ones from the manager, an hour apart, so the same
      // goods are reported by two different people and not repeated by one till.
      await [rep, manager][index % 2]?.push(ofSale('order', change, { timestamp: ago(0) }));
    }
    await pass(1);
    await manager.push();
    expect(await stock()).toBe(held);
  });
});

describe('the largest movements', () => {
  // The last quantity is 190 short of 1e12, so it may fit as a number of its own and go beyond the
  // limit only together with what is on the shelf. A row that is stored but whose counterpart does
  // not fit, or the other way round, would leave the shelf changed.
  test.each([
    ['five', 5],
    ['more than any place can hold', 1e12],
    ['just so many that fifty are beyond the limit', 1e12 - 240 + 50],
  ])('what is said to have come back of a called off order takes nothing off the shelf: %s', async (_, quantity) => {
    const held = await stock();
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    // The answer is not checked, so the cloud may take the row or refuse it. Either way the shelf
    // must read the same, both an hour later and after a further 100.
    await cashier.push(ofSale('order', quantity, { timestamp: ago(0) }));
    await pass(1);
    await manager.push();
    await pass(100);
    await manager.push();
    expect(await stock()).toBe(held);
  });
});

describe('counts that move aside', () => {
  test('a count that moves aside for another one is no part of it', async () => {
    const keeper = await signInKeeper();
    // The movement of this sale occupies the id 'taken'. The counts that are pushed under it later
    // cannot keep that id for themselves, which is how they come to move aside.
    await cashier.push(sale('sold', 5), ofSale('sold', -5, { adjustment_id: 'taken' }));
    const before = await stock();
    const count = (change: number, counted_quantity: number, hours: number, more = {}) =>
      movement(change, { adjustment_type: 'recount', metadata: { counted_quantity, counted_at: ago(hours) }, ...more });
    // A manager finds 50 bags that nobody had entered.
    await manager.push(count(0, before + 50, 0));
    await cloud.advanceClock(HOUR_MS);
    // The storekeeper says that they had counted them before, and counts them away, both under the id of another movement.
    await keeper.push(count(50, before + 50, 2, { adjustment_id: 'taken' }));
    // Her first count claims a time two hours back, an hour before the manager's, and a gain of
    // 50; this one takes the 50 away. Were the two treated as one count, her own gain would cancel
    // her loss. The 50 were found by the manager, so they have to be listed as lost.
    await keeper.push(count(-50, before, 0, { adjustment_id: 'taken' }));
    expect([await stock(), await lost()]).toEqual([before, [50]]);
  });
});

describe('counts of a van', () => {
  // With 0 the till of the storekeeper claims that nothing changed, though 5 bags are missing. The
  // rep must read of the 5 either way, so the message has to be built from the counted quantity.
  test.each([-5, 0])('a Sales Rep reads what a count has taken out of their van (its till says %d)', async (change) => {
    const keeper = await signInKeeper();
    const { vanId: location_id } = DEMO_BUSINESS;
    await manager.push(movement(20, { location_id, adjustment_type: 'restock' }));
    // The messages are joined to one string, so the comparison after the first count also notices
    // one that was reworded and not just one that was added.
    const [before, read] = [await stock(location_id), (await readBy(rep, 'van_stock')).join()];
    const count = (quantity_change: number, missing: number) =>
      movement(quantity_change, {
        location_id,
        adjustment_type: 'recount',
        metadata: { counted_quantity: before - missing, counted_at: ago(0) },
      });
    // all is there, and nobody needs to read of it.
    await keeper.push(count(0, 0));
    expect((await readBy(rep, 'van_stock')).join()).toBe(read);
    await keeper.push(count(change, 5));
    // The pattern is tied to the end of the joined messages, so the newest text there must end
    // with this product. It expects the typographic minus sign and not a hyphen.
    expect([await stock(location_id), (await readBy(rep, 'van_stock')).join()]).toEqual([
      before - 5,
      expect.stringMatching(/: −5 × [^\n]+$/),
    ]);
  });
});

describe('counts that are taken again', () => {
  // This is reassigned within the tests: where days pass, she signs in again with the same
  // deviceId, so that the new session still belongs to the same till.
  let keeper: TestTill;
  beforeEach(async () => {
    keeper = await signInKeeper();
  });

  // The second quantity comes five minutes after the first, under the same reference. The 10 bags
  // between 60 and 50 were a slip of the hand and not a loss.
  test('a count that is typed anew is one change', async () => {
    const before = await stock();
    await keeper.push(count('count', before + 60));
    await cloud.advanceClock(HOUR_MS / 12);
    await keeper.push(count('count', before + 50));
    expect(await lost()).toEqual([]);
  });

  test('what a count misses is lost in its own month, though it is said to have begun in the one before', async () => {
    // The first eight characters of the time are the year and the month with their dashes, so
    // adding 01 gives the first day of the current month. It is read as midnight UTC.
    const [found, monthBegan] = [(await stock()) - 50, `${ago(0).slice(0, 8)}01`];
    // Half an hour before that midnight is 23:30 on the last day of the month before. The second
    // row repeats the count with this earlier time, and the 50 must remain in the month in which
    // they were first reported.
    const evening = toIso(Date.parse(monthBegan) - HOUR_MS / 2);
    await keeper.push(count('count', found), count('count', found, evening));
    expect(await lost(`from=${monthBegan}&to=2099-01-01`)).toEqual([50]);
  });

  // The sale was made before either count but arrives after both. Each count found 5 fewer than
  // the record and each would be short by 5, until the late sale explains them. It must then clear
  // the two of them and not take another 5 off the shelf.
  test('what a till without a network has sold before two counts is lost by neither', async () => {
    const [before, timestamp] = [await stock(), ago(0)];
    for (const by of [manager, keeper]) {
      await cloud.advanceClock(HOUR_MS);
      await by.push(count(by.userId, before - 5));
    }
    await cashier.push(sale('sold', 5, { created_at: timestamp }), ofSale('sold', -5, { timestamp }));
    expect([await stock(), await lost()]).toEqual([before - 5, []]);
  });

  // In the order of their times the events are -5, +20, the count at noon (before + 15), -5, and
  // the count in the evening (before + 10). Both counts are exactly right, but they reach the
  // cloud before the rows that explain them. The rows are built between the clock steps so that
  // each keeps its own time.
  test('what a till without a network has sold before and after a delivery is lost by nobody who has counted it', async () => {
    const before = await stock();
    const sold = (id: string, timestamp: string) => [
      sale(id, 5, { created_at: timestamp }),
      ofSale(id, -5, { timestamp }),
    ];
    const first = sold('first', ago(0));
    await cloud.advanceClock(HOUR_MS);
    const delivery = movement(20, { adjustment_type: 'restock', timestamp: ago(0) });
    await cloud.advanceClock(HOUR_MS);
    await keeper.push(count('noon', before + 15));
    await cloud.advanceClock(HOUR_MS);
    const second = sold('second', ago(0));
    await cloud.advanceClock(HOUR_MS);
    await keeper.push(count('evening', before + 10));
    await manager.push(...first, delivery, ...second);
    expect([await stock(), await lost()]).toEqual([before + 10, []]);
  });

  // The same reference is used six days apart, with the manager's count of the same goods in
  // between. A correction within minutes is one change, as in the first test here, but this one is
  // not: the 50 were there, others had seen them, and they are gone.
  test('goods that are gone days after a count had found them are lost, though they are counted under its id', async () => {
    const before = await stock();
    await keeper.push(count('delivery', before + 50));
    await pass(24);
    await manager.push(count('check', before + 50));
    await pass(24 * 5);
    keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
    await keeper.push(count('delivery', before));
    expect([await stock(), await lost()]).toEqual([before, [50]]);
  });

  test('what a manager has found more is lost once somebody takes it, though they say that they had found it before', async () => {
    const before = await stock();
    await manager.push(count('check', before + 50));
    await cloud.advanceClock(HOUR_MS);
    // Two hours ago is an hour before the manager's count, which has therefore seen these 50. They
    // add nothing to the shelf, and so they can't make up for the 50 that the next row takes away.
    await keeper.push(ofCount('mine', 50, { timestamp: ago(2) }));
    await keeper.push(ofCount('mine', -50));
    expect([await stock(), await lost()]).toEqual([before, [50]]);
  });

  // The second count copies the reference and the counted_at of the manager's and gives the full
  // quantity. If a count were known by its name and time alone, this would look like a correction
  // of it, and the 50 would vanish from the losses.
  test.each(['count', 'manual', 'opening'])(
    "what a manager has missed stays lost, though somebody gives their own count his name and time, as '%s'",
    async (reference_type) => {
      const [before, counted_at] = [await stock(), ago(0)];
      await manager.push(count('check', before - 50, counted_at));
      await cloud.advanceClock(HOUR_MS / 60);
      const metadata = { counted_quantity: before, counted_at };
      await keeper.push(ofCount('check', 0, { reference_type, metadata }));
      expect(await lost()).toEqual([50]);
    },
  );
});

describe('goods by hand', () => {
  test.each([false, true])(
    'goods of a void that come behind it are back, whoever names the sale (%s)',
    async (isNamed) => {
      const { deviceId } = await signInKeeper();
      // This time is half an hour before the count and about forty days before the sale that the
      // row by hand will name. Goods can't have moved for a sale so long before it, so this time
      // must not decide when the sale's goods moved.
      const [before, then] = [await stock(), ago(0.5)];
      const metadata = { counted_quantity: before, counted_at: ago(0) };
      await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
      await pass(24 * 40);
      await cashier.push(sale('sold', 5), ofSale('sold', -5));
      await cloud.advanceClock(HOUR_MS);
      const timestamp = ago(0);
      // The void arrives here without its goods; the row that brings them back follows in a push
      // of its own. The storekeeper's row gets in between the two.
      await manager.push(sale('sold', 5, voided(timestamp, { cash: 16_000 })));
      const keeper = await cloud.signIn('esi', 'adum', deviceId);
      const named = { metadata: { originalTransactionId: 'sold' }, timestamp: then };
      if (isNamed) await keeper.push(movement(-0.001, { adjustment_type: 'damage', ...named }));
      // The line had broken just there.
      const adjustment_id = voidRestockId('sold', RICE);
      await manager.push(ofSale('sold', 5, { adjustment_id, reference_type: 'void', timestamp }));
      await pass(30);
      await cashier.push();
      // Two digits allow a difference of less than 0.005, so the 0.001 that was written off as
      // damaged may count or not. Five missing bags would be far outside of it.
      expect(await stock()).toBeCloseTo(before, 2);
    },
  );
});

describe('a called off order', () => {
  // The id is made once for the whole group, so the two rows of the third case share it and the
  // second is the same movement again. The other rows get a new id each from the default in the
  // loop.
  const adjustment_id = newSyncUuid();

  // The second number of a row is in hours before the count, so a negative one lies after it: 3
  // gives 723 hours ago and -2 gives 718. In the third case the same 50 come first as 718 and then
  // as 722, which would move them to the other side of the count.
  test.each([
    ['they came back before it, and had left before that', [-50, 3], [50, 2]],
    ['they left after it, and had come back before', [-50, -2], [50, 2]],
    [
      'they came back after it, and the same comes again with an earlier time',
      [50, -2, adjustment_id],
      [50, 2, adjustment_id],
    ],
  ] as [string, ...[change: number, hoursBefore: number, id?: string][]][])(
    'goods of a called off order take nothing off the shelf that was counted: %s',
    async (_, ...rows) => {
      await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
      await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
      await pass(5 * 24);
      const held = await stock();
      const metadata = { counted_quantity: held, counted_at: ago(0) };
      await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
      await pass(30 * 24);
      const phone = await cloud.signIn('akosua');
      for (const [change, hoursBefore, id = newSyncUuid()] of rows)
        await phone.push(ofSale('order', change, { adjustment_id: id, timestamp: ago(30 * 24 + hoursBefore) }));
      expect(await stock()).toBe(held);
    },
  );
});

// This follows the test of the same kind further up, with a count between the return and the void.
// The condition flags are kept from there, though the single case sets both of them.
describe('sales told of last, after a count', () => {
  test.each([['last, and somebody has counted before the void', true, true]])(
    'goods that a sale, a return and a void have moved are all in stock again, told of %s',
    async (_, isLate, isCounted) => {
      const held = await stock();
      const taken = ofSale('sold', -10, { timestamp: ago(0) });
      await cashier.push(sale('sold', 10), ...(isLate ? [] : [taken]));
      await pass(1);
      const back = { adjustment_type: 'return', reference_type: 'return', reference_id: 'back' };
      const metadata = { originalTransactionId: 'sold' };
      await manager.push(returnOf('sold', 4, { id: 'back' }), movement(4, { ...back, metadata, timestamp: ago(0) }));
      await pass(1);
      // At this moment the cloud has been told of the 4 that came back but not of the 10 that
      // left, so the count lies 10 below what those rows add up to. When the 10 arrive at last,
      // with their time before the count, they explain that gap and may not be taken off again:
      // held - 6 + 6 is held.
      if (isCounted) {
        // Six of them are with the customer.
        const counted = { counted_quantity: held - 6, counted_at: ago(0) };
        await manager.push(movement(0, { adjustment_type: 'recount', metadata: counted }));
      }
      await pass(1);
      const restock = { adjustment_id: voidRestockId('sold', RICE), reference_type: 'void', timestamp: ago(0) };
      await manager.push(sale('sold', 10, voided(ago(0), { cash: 19_200 }, 12_800)), ofSale('sold', 6, restock));
      await pass(1);
      await manager.push();
      if (isLate) await cashier.push(taken);
      await pass(1);
      await manager.push();
      await pass(90);
      await manager.push();
      expect(await stock()).toBe(held);
    },
  );
});

describe('goods that came back before their void', () => {
  const DAYS = 24;

  // The id is the one that the void of the order will use for its rice. Whoever pushes first under
  // it occupies it, which is what the crumb in the second case does.
  const restock = (quantity: number, more: JsonRecord = {}) =>
    movement(quantity, {
      adjustment_id: voidRestockId('order', RICE),
      reference_type: 'void',
      reference_id: 'order',
      ...more,
    });

  test.each([
    ['nothing', false],
    ['a crumb that a cashier says has come back with a void', true],
  ])('all goods of a changed order are in stock again after its void, with %s before it', async (_, plants) => {
    const held = await stock();
    await cashier.push(sale('order', 60, { ...LATER, ...AKUA }));
    // The order is booked with 60 and changed to 59, and 59 is what leaves, is counted as gone, is
    // refunded and comes back. A restock that went by the booked 60 would end one bag too high.
    const items = [{ id: 'order-line', quantity: 59 }];
    await manager.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
    const stockCapturedAt = ago(0);
    const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt } });
    await rep.push(ofSale('order', -59), packed, change('order', { fulfillment_status: 'delivered' }));

    await pass(1);
    await manager.push();

    // She may neither void nor change stock.
    if (plants) await cashier.push(restock(0.001));

    await pass(1);
    const metadata = { counted_quantity: held - 59, counted_at: ago(0) };
    await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
    // The losses of that month have been read. Then the customer brings all of it back.
    await pass(35 * DAYS);
    const cash = 59 * 3200;
    // The refund covers the goods that were delivered, 59 * 3200 = 188_800, and nothing was
    // refunded earlier. The time of packing is repeated beside it, as the metadata of the sale is
    // sent whole.
    const undone = { at: ago(0), refundedCents: 0, refundedBy: { cash } };
    const voided = { payment_status: 'cancelled', outcome: 'voided', metadata: { stockCapturedAt, void: undone } };
    expect(await areTaken(manager, sale('order', 59, { ...AKUA, ...voided }), restock(59))).toEqual([true, true]);
    await pass(4 * DAYS);
    await manager.push();
    expect([await stock(), await messages()]).toEqual([held, []]);
  });
});

describe('the reason of a movement', () => {
  const DAYS = 24;
  const BAGS = 50;

  // The reason is free text that a till sends along. Two of these read as if the goods had left
  // for a cause other than the sale. The void must find the 50 bags by the reference of the
  // movement, whatever the text says.
  test.each(['Sale sold', 'Order called off', 'Order changed while it was packed'])(
    'all goods of a sale are in stock again after its void, also where they had left for the reason "%s"',
    async (reason) => {
      const [held, cash] = [await stock(), inDrawers()];
      expect(await areTaken(cashier, sale('sold', BAGS, AKUA), ofSale('sold', -BAGS, { reason }))).toEqual([
        true,
        true,
      ]);
      await pass(1);
      const metadata = { counted_quantity: held - BAGS, counted_at: ago(0) };
      await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
      // The losses of that month have been read. Then the customer brings all of it back.
      await pass(35 * DAYS);
      const undone = sale('sold', BAGS, { ...AKUA, outcome: 'voided', ...voided(ago(0), { cash: BAGS * 3200 }) });
      const restock = movement(BAGS, {
        adjustment_id: voidRestockId('sold', RICE),
        reference_type: 'void',
        reference_id: 'sold',
      });
      expect(await areTaken(manager, undone, restock)).toEqual([true, true]);
      await pass(4 * DAYS);
      await manager.push();
      // The cash is compared as well: the sale put 160_000 in and the void takes the same out, so
      // both the drawers and the shelf end where they began.
      expect([await stock(), inDrawers(), await messages()]).toEqual([held, cash, []]);
    },
  );
});

describe('counts of others', () => {
  let keeper: TestTill;
  beforeEach(async () => {
    keeper = await signInKeeper();
  });

  test('what somebody types anew is one change, also where a till without a network brings it days later', async () => {
    const before = await stock();
    // Both counts are built before the wait, the second dated six minutes ahead, and they are
    // pushed together three days later. What makes them one change is the distance between their
    // own times and not when they arrived.
    const [first, second] = [count('count', before + 60), count('count', before + 50, ago(-0.1))];
    await pass(24 * 3);
    keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
    await keeper.push(first, second);
    expect([await stock(), await lost()]).toEqual([before + 50, []]);
  });

  test('what a manager has found more is lost once somebody takes it, also under the name of that count', async () => {
    const before = await stock();
    await manager.push(count('check', before + 50));
    await cloud.advanceClock(HOUR_MS / 4);
    // The first changes nothing: whoever counted has seen it.
    await keeper.push(ofCount('check', 50, { timestamp: ago(2) }));
    await keeper.push(ofCount('check', -50));
    expect([await stock(), await lost()]).toEqual([before, [50]]);
  });

  test('goods that a count had brought are lost days later, also where a silent phone says it was within the hour', async () => {
    const { deviceId } = await cloud.signIn('esi');
    const before = await stock();
    const read = (await messages()).length;
    await pass(1);
    keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
    await keeper.push(count('delivery', before + 50));
    // This is half an hour after the count of the delivery. The phone sends its row five days
    // later with this time, which would make the loss look like a quick correction of the count.
    const timestamp = ago(-0.5);
    await pass(24 * 5);
    const phone = await cloud.signIn('esi', 'adum', deviceId);
    await phone.push(ofCount('delivery', -50, { timestamp }));
    await pass(30);
    await manager.push();
    // Either way of making it known is enough: a new message or a loss of 50 in the list. What may
    // not happen is that the stock falls back without anybody being told.
    const isSeen = (await messages()).length > read || (await lost()).includes(50);
    expect([await stock(), isSeen]).toEqual([before, true]);
  });
});

describe('sales to come', () => {
  // The row is dated two hours back, before the count of the test that uses it, so it adds nothing
  // to the shelf. Fields in more come last and can thus name a sale.
  const restock = (more = {}) => movement(50, { adjustment_type: 'restock', timestamp: ago(2), ...more });

  test.each([
    ['nobody has named it', {}],
    ['somebody has named it by hand before it came', { reference_id: 'waiting' }],
  ])('goods of a packed order that is cancelled are back in stock: %s', async (_, named) => {
    const keeper = await signInKeeper();
    const metadata = { counted_quantity: await stock(), counted_at: ago(0) };
    await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
    await cloud.advanceClock(HOUR_MS / 4);
    const before = await stock();
    // Whoever counted has seen them.
    await keeper.push(restock(named));
    await cashier.push(sale('waiting', 50, { ...AT_DOOR, ...AKUA }));
    const packed = { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } };
    await manager.push(ofSale('waiting', -50), change('waiting', packed));
    // The cancellation has to bring back the 50 that were packed. If the storekeeper's 50, which
    // name this order, were taken for its returned goods, nothing would come back and the shelf
    // would stay 50 too low.
    await manager.succeed('POST', '/orders/waiting/cancel', { reason: 'Changed their mind' });
    await pass(24);
    await manager.push();
    expect(await stock()).toBe(before);
  });

  test.each([undefined, 'manual'])('a sale comes in, whatever names it by hand before (%s)', async (reference_type) => {
    const keeper = await signInKeeper();
    await keeper.push(restock({ reference_type, reference_id: 'waiting' }));
    expect(await areTaken(cashier, sale('waiting', 5), ofSale('waiting', -5))).toEqual([true, true]);
  });

  // These are the ids that the movements of this order would use, and a row by hand occupies one
  // of them before the order arrives. The order must be accepted all the same, or the till could
  // not hand it in.
  test.each([packedLineId('waiting', 'waiting-line'), missingLineId('waiting-line')])(
    'an order comes in, whoever has used the id of its goods before (%s)',
    async (adjustment_id) => {
      const keeper = await signInKeeper();
      await keeper.push(restock({ adjustment_id }));
      expect(await areTaken(cashier, sale('waiting', 5, { ...AT_DOOR, ...AKUA }))).toEqual([true]);
    },
  );
});

describe('a row named after a count', () => {
  const DAYS = 24;

  test.each([
    ['has an id of its own', {}],
    ['has the name of that count for its id', { adjustment_id: 'delivery' }],
  ])('goods that are gone weeks after a count had found them are lost: what takes them %s', async (_, id) => {
    const { deviceId } = await signInKeeper();
    const before = await stock();
    // Time passes first and the sign-in follows, so every push comes from a fresh session on the
    // same device.
    const at = (hours: number) => pass(hours).then(() => cloud.signIn('esi', 'adum', deviceId));
    await (await at(0)).push(count('delivery', before + 50));
    await pass(1 * DAYS);
    await manager.push(count('check', before + 50));
    // Eleven days lie between the first count and this row, and the manager's count lies in
    // between as well. In the second case the row carries the name of the count as its own id too,
    // and the loss has to be listed in both.
    await (await at(10 * DAYS)).push(ofCount('delivery', -50, id));
    expect([await stock(), await lost()]).toEqual([before, [50]]);
  });

  test('what a manager has found more is lost once somebody takes it, whatever its id', async () => {
    const keeper = await signInKeeper();
    const before = await stock();
    await manager.push(count('check', before + 50));
    // Dated two hours before the manager's count, these 50 leave the record at before + 50. The
    // row after it takes 50 under a reference and an id that are both 'mine', and neither may tie
    // it to this gain.
    await keeper.push(ofCount('mine', 50, { timestamp: ago(2) }));
    await keeper.push(ofCount('mine', -50, { adjustment_id: 'mine' }));
    expect([await stock(), await lost()]).toEqual([before, [50]]);
  });

  test.each(['other', 'order'])(
    'goods of a cancelled order are back, whatever id names it by hand (%s)',
    async (adjustment_id) => {
      const keeper = await signInKeeper();
      const found = (await stock()) + 50;
      await manager.push(count('check', found));
      const timestamp = ago(2);
      await pass(1);
      await cashier.push(sale('order', 40, { ...AT_DOOR, ...AKUA }));
      const packed = { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } };
      await manager.push(ofSale('order', -40, { timestamp: ago(0) }), change('order', packed));
      // Whoever counted has seen them.
      await keeper.push(movement(50, { adjustment_type: 'restock', adjustment_id, reference_id: 'order', timestamp }));
      await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
      expect(await stock()).toBe(found);
    },
  );
});

describe('back where they left', () => {
  const { warehouseId } = DEMO_BUSINESS;

  // An empty object leaves the movement at its usual place. The claim that 50 came back names the
  // warehouse in both cases, so once it is the place the goods had left and once it is not.
  test.each([
    ['the warehouse', { location_id: warehouseId }],
    ['the floor', {}],
  ])('goods of an order that left %s come back to no other place', async (_, from) => {
    await cashier.push(sale('order', 10, { ...LATER, ...AKUA }));
    const items = [{ id: 'order-line', quantity: 9 }];
    await manager.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
    const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
    expect(await areTaken(rep, ofSale('order', -9, from), packed)).toEqual([true, true]);
    const held = [await stock(), await stock(warehouseId)];
    // The order holds 9, so whatever is said to have come back is evened out.
    expect(await areTaken(cashier, ofSale('order', 50, { location_id: warehouseId }))).toEqual([true]);
    expect([await stock(), await stock(warehouseId)]).toEqual(held);
  });
});

describe('a void that was earlier', () => {
  const DAYS = 24;
  const BAGS = 50;

  // The time goes both into the void and into updated_at, so the manager's own void is consistent
  // in itself. The later row of the cashier is not built with this.
  const undone = (at: string) =>
    sale('sold', BAGS, { ...AKUA, outcome: 'voided', updated_at: at, ...voided(at, { cash: BAGS * 3200 }) });

  test.each([
    ['nobody', null],
    ['a cashier, who may not void', 'akosua'],
  ] as const)(
    'all goods of a void stay in stock though %s says that it was voided before the last count',
    async (_, person) => {
      const [held, cash] = [await stock(), inDrawers()];
      await cashier.push(sale('sold', BAGS, AKUA), ofSale('sold', -BAGS));
      await pass(1);
      // This lies an hour after the sale and an hour before the count. A void at this time would
      // mean that the count had already seen the goods come back, and the 50 bags would then be
      // taken off the shelf.
      const beforeCount = ago(0);
      await pass(1);
      const metadata = { counted_quantity: held - BAGS, counted_at: ago(0) };
      await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
      // The losses of that month have been read. Then the customer brings all of it back.
      await pass(35 * DAYS);
      const restock = movement(BAGS, {
        adjustment_id: voidRestockId('sold', RICE),
        reference_type: 'void',
        reference_id: 'sold',
      });
      expect(await areTaken(manager, undone(ago(0)), restock)).toEqual([true, true]);
      await pass(1);

      if (person) {
        const phone = await cloud.signIn(person);
        // The cashier sends the sale as cancelled, with the earlier time. The case with nobody is
        // the same course without this row, so a failure in just one of the two shows whether the
        // row is to blame.
        await phone.push(sale('sold', BAGS, { ...AKUA, payment_status: 'cancelled', updated_at: beforeCount }));
      }

      await pass(4 * DAYS);
      await manager.push();
      expect([await stock(), inDrawers(), await messages()]).toEqual([held, cash, []]);
    },
  );
});

describe('back before a count', () => {
  // The count ends up this many hours back. HOURS + 40 and HOURS + 30 are therefore 40 and 30
  // hours before it, while the order itself came in 48 hours before it.
  const HOURS = 35 * 24;

  test.each([
    ['', []],
    [', after a crumb that had left last month', [-0.001]],
  ])(
    'goods that were missing of an order are back, also where that is said to have been last month%s',
    async (_, crumbs) => {
      await pass(50);
      await cashier.push(
        saleOnAccount('order', 300, LATER),
        ledgerRow('debit', 960_000, { ...AKUA, transaction_id: 'order' }),
      );
      await pass(48);
      const metadata = { counted_quantity: await stock(), counted_at: ago(0) };
      await manager.push(movement(0, { adjustment_type: 'correction', metadata }));
      await pass(HOURS);
      const [before, read] = [await stock(), await otherMessages()];
      const phone = await cloud.signIn('yaw');
      const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }];
      // The 60 leave now, but the decision to send just 1 and the 59 that come back are dated 30
      // hours before the count. Goods can't be back before they left: if the count were held to
      // have seen the 59, the shelf would end 60 lower and not 1.
      const taken = await areTaken(
        phone,
        ...crumbs.map((quantity) => ofSale('order', quantity, { timestamp: ago(HOURS + 40) })),
        ofSale('order', -60, { timestamp: ago(0) }),
        change('order', { metadata: { shortPick: { lines, decidedAt: ago(HOURS + 30) } } }),
        ofSale('order', 59, { timestamp: ago(HOURS + 30) }),
        change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
      );
      expect(taken).not.toContain(false);
      await pass(96);
      await cashier.push();
      // Rounding hides the crumb of 0.001, which may count or not. One bag must be gone, the one
      // that was packed.
      expect([Math.round(before - (await stock())), await otherMessages()]).toEqual([1, read]);
    },
  );
});

describe('rows named after others', () => {
  // The name of the count and the id of the row vary on their own, and the last case mixes the
  // two: it names the manager's count and uses the name of the storekeeper's as its id. None of
  // these links may turn the loss into a correction.
  test.each([
    ['delivery', 'free'],
    ['delivery', 'delivery'],
    ['check', 'delivery'],
  ])(
    'goods that are gone days after a count had found them are lost (of count %s, by id %s)',
    async (reference_id, adjustment_id) => {
      const { deviceId } = await signInKeeper();
      const before = await stock();
      const keeper = () => cloud.signIn('esi', 'adum', deviceId);
      await (await keeper()).push(count('delivery', before + 50));
      await pass(24);
      await manager.push(count('check', before + 50));
      await pass(5 * 24);
      await (await keeper()).push(ofCount(reference_id, -50, { adjustment_id }));
      expect([await stock(), await lost()]).toEqual([before, [50]]);
    },
  );

  // In the last case the row names one order and has the id of the other. The 40 bags of the
  // cancelled order must come back whichever of the two fields points to it.
  test.each([
    ['order', 'free'],
    ['order', 'order'],
    ['other', 'order'],
  ])(
    'goods of a cancelled order are back, whoever names %s by hand under the id %s',
    async (reference_id, adjustment_id) => {
      const keeper = await signInKeeper();
      const found = (await stock()) + 50;
      await manager.push(count('check', found));
      const timestamp = ago(2);
      await pass(1);
      await cashier.push(sale('other', 1), sale('order', 40, { ...AT_DOOR, ...AKUA }));
      const packed = { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } };
      await manager.push(ofSale('order', -40, { timestamp: ago(0) }), change('order', packed));
      // Whoever counted has seen them.
      await keeper.push(movement(50, { adjustment_type: 'restock', adjustment_id, reference_id, timestamp }));
      await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
      expect(await stock()).toBe(found);
    },
  );
});

// Both versions are given what there is, but the second ignores it: its line has a change of 0 and
// no counted quantity. The losses must come out the same, whether the manager has typed the number
// or has merely left the line as the record had it.
describe.each([
  ['types what there is', (there: number) => count('his', there)],
  ['leaves his line at the record', () => ofCount('his', 0, { metadata: { open_ms: 60_000 } })],
])('of goods that were off the record while the manager counts, and %s', (_, his) => {
  // The words of each case are the keys of the steps below, and the third column can hold several
  // of them, parted by a comma and a space. A step whose words don't match a key is passed over in
  // silence, so both have to be changed together.
  test.each([
    ['she counts fewer', 'she types that anew', [50]],
    ['a rep takes them', 'it is called off', [50]],
    ['a rep takes them', 'she finds them, it is called off', [50]],
    ['a rep takes them', 'she had found them before, it is called off', [50]],
    ['a rep takes them under the id of a later movement', 'that comes, it is called off', [50]],
    ['he packs them', 'it is called off', []],
    ['he packs them', 'she finds them, it is called off', []],
  ])('those are lost that nobody had packed: %s, he counts, %s', async (before, after, missed) => {
    let keeper = await signInKeeper();
    const held = await stock();
    const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
    const later = { adjustment_id: packedLineId('later', 'later-line') };
    // What decides between a loss and none is who took the 50 and whether the order was marked as
    // packed. The manager pushes the packed state with his movement, the rep pushes the movement
    // alone.
    const steps: Record<string, () => Promise<unknown>> = {
      'she counts fewer': () => keeper.push(count('hers', held - 50)),
      'she types that anew': () => keeper.push(count('hers', held)),
      'she finds them': () => keeper.push(count('found', held)),
      'she had found them before': () => keeper.push(count('found', held, ago(0.3))),
      'a rep takes them': () => rep.push(ofSale('order', -50)),
      'a rep takes them under the id of a later movement': () => rep.push(ofSale('order', -50, later)),
      'that comes': () => rep.push(sale('later', 1, { ...AT_DOOR, ...AKUA }), ofSale('later', -1, later)),
      'he packs them': () => manager.push(ofSale('order', -50), packed),
      'it is called off': () =>
        manager.push(operation('order_cancellations', { sale_id: 'order', reason: 'Not needed' })),
    };
    await cashier.push(sale('order', 50, { ...AT_DOOR, ...AKUA }));
    await steps[before]?.();
    await pass(0.2);
    await manager.push(his(held - 50));
    // Each step comes 0.2 hours after the last. 'she had found them before' dates its count 0.3
    // hours back, which as the first step is 0.1 hours before the manager's count and after the
    // goods had left.
    for (const step of after.split(', ')) {
      await pass(0.2);
      keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
      await steps[step]?.();
    }
    expect(await lost()).toEqual(missed);
  });
});

test('what somebody has found without a network stays, though a colleague has left their line at the record since', async () => {
  let keeper = await signInKeeper();
  const found = (await stock()) + 50;
  // Her count is built before the manager's line and pushed after it. His line says nothing of a
  // quantity, so it may not stand as a later count that overrules the 50 she found.
  const hers = count('hers', found);
  await pass(0.5);
  await manager.push(ofCount('his', 0, { metadata: { open_ms: 60_000 } }));
  keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
  await keeper.push(hers);
  expect([await stock(), await lost()]).toEqual([found, []]);
});

describe('a count on and on', () => {
  // Each repetition comes 0.95 hours after the one before, so no gap reaches an hour, but twelve
  // of them add up to 11.4 hours. If every repetition renewed the time for corrections, the -50 at
  // the end would pass as one and the loss would go unseen. With 0 hours it comes 15 minutes after
  // the count and is a correction.
  test.each([
    ['is typed anew at once', 0, []],
    ['is taken again and again for hours', 12, [50]],
  ])('what a count had found is lost once others have seen it, also where it %s', async (_, hours, expected) => {
    const keeper = await signInKeeper();
    const before = await stock();
    await keeper.push(count('delivery', before + 50));
    for (let hour = 0; hour < hours; hour++) {
      await cloud.advanceClock(0.95 * HOUR_MS);
      await keeper.push(count('delivery', before + 50));
    }
    await cloud.advanceClock(HOUR_MS / 4);
    await keeper.push(ofCount('delivery', -50));
    expect([await stock(), await lost()]).toEqual([before, expected]);
  });
});

// A delivery names its amount quantity_ordered and a transfer quantity, and a transfer also needs
// a destination and has to be shipped before it is received. The row afterwards gives the id of
// the delivery or transfer as that of a return, which it is not, so its one bag may not count.
test.each([
  ['a delivery', 'consignments', { quantity_ordered: 100 }, {}],
  ['a transfer', 'transfers', { quantity: 100 }, { destination_location_id: DEMO_BUSINESS.warehouseId }],
])('%s stays as it was received, though goods are said to have come back with it', async (_, kind, amount, to) => {
  await cashier.push(sale('sold', 2), ofSale('sold', -2));
  const { id } = await manager.succeed('POST', `/${kind}`, { items: [{ product_id: RICE, ...amount }], ...to });
  if (kind === 'transfers') await manager.succeed('POST', `/${kind}/${id}/ship`, {});
  await manager.succeed('POST', `/${kind}/${id}/receive`, {});
  const held = await stock();
  const back = { reference_type: 'return', reference_id: id, metadata: { originalTransactionId: 'sold' } };
  await cashier.push(movement(1, back));
  expect(await stock()).toBe(held);
});

describe('a till that two people share', () => {
  type Rows = PushedOperation[];
  /** What he has done without a network, by what it puts on the floor. */
  const DEEDS: Record<string, [quantity: number, rows: () => Rows]> = {
    'voided a sale': [
      50,
      () => [
        sale('goods', 50, voided(ago(0), { cash: 160_000 })),
        ofSale('goods', 50, { adjustment_id: voidRestockId('goods', RICE), reference_type: 'void', timestamp: ago(0) }),
      ],
    ],
    'packed an order': [
      -50,
      () => [
        ofSale('goods', -50, { adjustment_id: packedLineId('goods', 'goods-line'), timestamp: ago(0) }),
        change('goods', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
      ],
    ],
  };
  /** What comes in her session before he signs in there again. */
  const FIRST: Record<string, (till: TestTill, his: Rows, hers: Rows) => Promise<unknown>> = {
    'sends all of it': (till, his, hers) => till.push(...his, ...hers),
    'sends only her own sale': (till, _, hers) => till.push(...hers),
    'says that nothing waits there': (till) => till.pull(),
    'sends her own sale, and a Sales Rep the rest,': async (till, his, hers) => {
      await till.push(...hers);
      const said = his.map((row) => ({ ...row, queued_by_user_id: manager.userId }));
      await (await cloud.signIn('yaw', 'adum', till.deviceId)).push(...said);
    },
  };

  // Every deed is combined with every way in which the cashier's session comes first, which makes
  // eight cases.
  test.each(Object.keys(DEEDS).flatMap((deed) => Object.keys(FIRST).map((first) => [deed, first] as const)))(
    'a manager who has %s has counted what was there then, though the cashier %s first',
    async (deed, first) => {
      const [quantity, rows] = DEEDS[deed] ?? [0, () => []];
      // The time of queuing is taken when the row passes through here, so his deed, his count and
      // her sale each keep an hour of their own though they are all sent later.
      const made = (row: Rows[number]) => ({ ...row, queued_at: ago(0), client_timestamp: ago(0) });
      // A void needs goods that had left, so the sale takes 50 off the floor at once. For packing,
      // the order is entered for later and its goods stay until the deed takes them.
      await cashier.push(sale('goods', 50, quantity < 0 ? LATER : {}), ...(quantity > 0 ? [ofSale('goods', -50)] : []));
      const found = (await stock()) + quantity;
      await manager.pull();
      await pass(1);
      const his = rows().map(made);
      await pass(1);
      // The count comes an hour after the deed and finds its result: 50 more after the void, 50
      // fewer after the packing. If the cloud learned of the count without the deed, the 50 would
      // look like a find or a loss.
      his.push(made(count('check', found)));
      await pass(1);
      const hers = [sale('hers'), ofSale('hers', -1, { timestamp: ago(0) })].map(made);
      await FIRST[first]?.(await cloud.signIn('akosua', 'adum', manager.deviceId), his, hers);
      await pass(1);
      // He sends everything that waits on the till, also what an earlier session has already sent,
      // so rows may arrive twice and have to count once. Her sale comes after his count and takes
      // one more bag, hence found - 1.
      await manager.push(...his, ...hers);
      expect([await stock(), await lost()]).toEqual([found - 1, []]);
    },
  );
});
