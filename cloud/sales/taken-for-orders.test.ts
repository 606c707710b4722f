// Goods that somebody took for an order which somebody else packs, or nobody.

import { describe, expect, test } from 'vitest';
import { HOUR_MS, MINUTE_MS, toIso } from '#lib/time.ts';
import { packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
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
import { DEMO_BUSINESS, demoMemberId, type TestTill } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { roleDefinitionId } from '../members/members.ts';
import { floorId, isolationId } from '../stock/locations.ts';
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
  sale,
  saleOnAccount,
  voided,
} from '../testing/operations.ts';

/** By the manager, who finds so many bags fewer than are on record. */
async function countWithout(missing: number): Promise<void> {
  // The row sent changes the record by 0, so the shortfall is stated by counted_quantity alone.
  // With 100 bags on record, countWithout(5) says that 95 were counted, and countWithout(0) is a
  // count that finds all of them.
  const metadata = { counted_quantity: (await stock()) - missing, counted_at: ago(0) };
  await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
}

// Each id names its case. The rep takes and packs two orders, one of them with a late word, and is
// not asked. The other three end up as lines in one message: goods that wait for a packer, goods
// that a colleague packs again, and goods of a cancelled order.
test('goods that left for an order which somebody else packs, or nobody, are asked for', async () => {
  const told = () => readBy(manager, 'taken_for_orders');
  const order = (id: string) => sale(id, 5, { ...LATER, ...AKUA });
  const packed = (id: string) => change(id, { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  // The movement's id is made from the order and its line, so two people who take the same line
  // send one and the same id. The case of the colleague depends on that.
  const goods = (id: string) => ofSale(id, -5, { adjustment_id: packedLineId(id, `${id}-line`) });
  await cashier.push(order('packed'), order('offline'), order('waits'), order('colleague'), order('cancelled'));
  await rep.push(goods('packed'), packed('packed'), goods('offline'));
  // The cashier sends a row that names the manager. The last assertion of this test shows that the
  // ledger keeps the sender's id and not the one in the payload.
  const named = { ...goods('waits').payload, adjusted_by: manager.userId };
  await cashier.push({ ...goods('waits'), payload: named }, goods('colleague'), goods('cancelled'));
  // The packer's own goods are the same movement, so nothing else would tell that they left twice.
  await rep.push(goods('colleague'), packed('colleague'));
  await rep.push(operation('order_cancellations', { sale_id: 'cancelled', reason: 'Changed their mind' }));
  // The two waits frame the moment: nothing is told after 70 hours, and the message is there after
  // 73. Whoever changes how long goods may wait has to move both figures.
  await pass(70);
  await rep.push(packed('offline'));
  // The same goods sent again do not start the wait anew, nor do they count twice: three hours
  // later they are told once, with the rest.
  await cashier.push(goods('waits'));
  expect(await told()).toEqual([]);
  await pass(3);
  await cashier.push();
  const { name } = await cloud.row('products', RICE);
  expect(await told()).toEqual([expect.stringMatching(/Akosua.*\n\n[^\n]+\n[^\n]+\n[^\n]+$/s)]);
  // Splitting gives one piece more than there are matches, so four pieces mean three lines of five
  // bags.
  expect(String(await told()).split(`5 × ${name}`)).toHaveLength(4);
  const [moved] = await cloud.rows('inventory_adjustments', { reference_id: 'waits' });
  expect(moved?.adjusted_by).toBe(cashier.userId);
});

// The manager's rows sit on a till at which the cashier is signed in. They are refused in the
// cashier's session, and the very same rows are taken 80 hours later once the manager signs in on
// that device. Nobody is asked in the meantime or afterwards.
test('nobody is asked for what a manager has packed at their till without a network: it waits for the manager', async () => {
  const { deviceId } = cashier;
  // This sign-in is there so that the manager has used the cashier's device before. The test then
  // goes on with the cashier's own session on it.
  await cloud.signIn('kwabena', 'adum', deviceId);
  const { payload, ...goods } = ofSale('order', -5, { adjustment_id: packedLineId('order', 'order-line') });
  const rows = [
    { ...goods, payload: { ...payload, adjusted_by: manager.userId } },
    change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
  ];
  // The order itself is the cashier's and is taken. Both rows of the manager, the goods and the
  // word that they are packed, are turned down together, so the order does not count as packed
  // without its goods.
  expect(await areTaken(cashier, sale('order', 5, { ...LATER, ...AKUA }), ...rows)).toEqual([true, false, false]);
  await pass(80);
  expect(await areTaken(await cloud.signIn('kwabena', 'adum', deviceId), ...rows)).toEqual([true, true]);
  await pass(80);
  await cashier.push();
  expect(await readBy(manager, 'taken_for_orders')).toEqual([]);
});

// Four ids, four outcomes: the sale of "late" arrives and settles it, "never" gets no sale and the
// manager is asked about, "sold" has goods from both the rep and its own till, and of "backup" the
// selling till says nothing, so nobody is asked.
test('goods that somebody else has taken for a sale, or for one that never comes, are asked for', async () => {
  const told = () => readBy(manager, 'taken_for_orders');
  const before = await stock();
  // A manager's goods may arrive ahead of their sale, and a colleague's till may send the rows of an old backup.
  await manager.push(ofSale('late', -5), ofSale('never', -5));
  await cashier.push(sale('sold', 5), sale('backup', 5));
  await rep.push(ofSale('sold', -5), ofSale('backup', -5));
  // Five bags of the rep are on record for this sale already, yet the selling till's own five are
  // still accepted. A further five from that till are not, as its sale holds no more.
  expect(await areTaken(cashier, ofSale('sold', -5), ofSale('sold', -5))).toEqual([true, false]);
  await manager.push(sale('late', 5));
  // Five movements of five bags have been accepted by now: late, never, two for sold, and backup.
  // That makes 25.
  expect(await stock()).toBe(before - 25);
  await pass(73);
  await cashier.push();
  // The manager reads about the rep alone. The message about the manager is looked up by its
  // subject instead, as it is not among those that he reads himself.
  expect(await told()).toEqual([expect.stringMatching(/Yaw.*\n\n[^\n]+sale #SOLD of Akosua[^\n]+, 5 × [^\n]+$/s)]);
  const [ofManager] = await cloud.rows('messages', {
    subject: 'Goods to ask Kwabena Owusu about',
  });
  expect(ofManager?.body).toMatch(/\n\n[^\n]+sale #NEVER, which has never come, 5 × [^\n]+$/s);
});

test.each([
  ['days later', 4 * 24, /Yaw [^\n]+\n\n[^\n]+sale #SOLD of Akosua[^\n]+, 5 × [^\n]+$/s],
  ['never', 0, null],
])(
  'who takes the goods of a counter sale is asked, though its till says that it was its own %s',
  async (_, hours, told) => {
    await cashier.push(sale('sold', 5));
    await rep.push(ofSale('sold', -5));
    // With 96 hours this runs four times, with a request on each day, and with 0 it does not run
    // at all.
    for (let day = 0; day < hours / 24; day++) {
      await pass(24);
      await manager.push();
    }
    // The selling till's own word is accepted even after four days, and it is this word that shows
    // the rep's five bags to be others. In the second case it is left out, and fifteen days later
    // nobody has been asked.
    if (hours > 0) expect(await areTaken(cashier, ofSale('sold', -5))).toEqual([true]);
    await pass(15 * 24);
    await manager.push();
    expect(await readBy(manager, 'taken_for_orders')).toEqual(told ? [expect.stringMatching(told)] : []);
  },
);

// Five orders are handled by a rep and a manager in different ways, and exactly two of them may be
// asked about, both in one message about the rep. A change that asks about a third, or about the
// manager, breaks the last assertion.
test('whoever takes the goods of an order that a colleague packs is asked for them', async () => {
  const order = (id: string) => sale(id, 5, { ...LATER, ...AKUA });
  const stamp = (id: string) => change(id, { metadata: { stockCapturedAt: ago(0) } });
  const packed = (id: string) => change(id, { fulfillment_status: 'packed' });
  const goods = (id: string) => ofSale(id, -5, { adjustment_id: packedLineId(id, `${id}-line`) });
  // The batch is assigned to the rep in either case. What differs is who makes it: the rep for
  // himself, or the manager for him.
  const batchOf = (till: TestTill, id: string) =>
    till.succeed('POST', `/stores/${till.storeId}/fulfillment-batches`, { sale_ids: [id], assigned_to: rep.userId });
  await cashier.push(order('taken'), order('packed by two'), order('honest'), order('in batch'), order('given'));
  await rep.push(goods('taken'), stamp('taken'), goods('packed by two'), goods('honest'), packed('honest'));
  await manager.push(packed('taken'), goods('packed by two'), packed('packed by two'));
  // Taking the order on from there is no word of having packed it.
  const { cashier_id, ...metadata } = (await cloud.row('transactions', 'taken')).metadata;
  // What goes back is the metadata that the cloud holds, less cashier_id. Its note on the stock is
  // therefore a copy of what is known and no news from the rep.
  await rep.push(change('taken', { fulfillment_status: 'shipped', metadata }));
  // A Sales Rep makes a batch for nobody else, but a manager may.
  await batchOf(rep, 'in batch');
  await rep.push(goods('in batch'));
  await manager.push(packed('in batch'));
  await batchOf(manager, 'given');
  await manager.push(goods('given'));
  await rep.push(packed('given'));
  await manager.push(change('honest', { fulfillment_status: 'shipped' }));
  await pass(73);
  await cashier.push();
  const told = (await messages()).filter(({ type }) => type === 'taken_for_orders').map(({ body }) => body);
  const lines = /Yaw.*\n\n[^\n]+order #TAKEN, 5 × [^\n]+\n[^\n]+order #[^\n]+, 5 × [^\n]+$/s;
  // The second order is matched by any number, but the pattern ends after it, so two lines are
  // required and a third would fail.
  expect(told).toEqual([expect.stringMatching(lines)]);
});

const ofLine = { adjustment_id: packedLineId('order', 'order-line') };
/**
 * This is a function because ago(0) is read at the moment of the call. Tests that need an older
 * word call it early, keep the result and push it later.
 */
const packedNow = () => change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
const ASKED = [/order #ORDER, 5 × [^\n]+$/];

// The numbers are turns of the loop below, five hours apart, and the manager packs on turn 1. So
// takes: 0 is before the manager and takes: 2 after. Without packs the rep says nothing of
// packing, since no turn equals undefined.
test.each<[string, { takes: number; packs?: number; more?: JsonRecord }, RegExp[]]>([
  ['has packed it without a network', { takes: 2, packs: 2 }, []],
  ['has taken the same, and leaves it to the manager', { takes: 0, more: ofLine }, []],
  ['has taken others, and leaves it to the manager', { takes: 0 }, ASKED],
  ['has taken others, and says only afterwards that it is packed', { takes: 0, packs: 2 }, ASKED],
])('a manager packs an order of which a Sales Rep %s', async (_, { takes, packs, more = {} }, told) => {
  await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
  // The word is made before the first turn, so when it is sent on turn 2 it bears a time before
  // the manager packed. That excuses a rep whose goods come with it, but not one whose other goods
  // were on record from turn 0.
  const late = packedNow();
  // Within a turn the order matters as well: the manager goes first, then the rep's goods, then
  // his word that they are packed.
  for (const turn of [0, 1, 2]) {
    if (turn === 1) await manager.push(ofSale('order', -5, ofLine), packedNow());
    if (turn === takes) await rep.push(ofSale('order', -5, more));
    if (turn === packs) await rep.push(late);
    await pass(5);
  }
  await manager.push(delivered('order'));
  await pass(75);
  await cashier.push();
  // An empty list expects that there is no message at all, not merely none that matches.
  expect(await readBy(manager, 'taken_for_orders')).toEqual(told.map((line) => expect.stringMatching(line)));
});

// Each flag stands for a round of half an hour and says whether the shelf is counted before the
// rep says "packed" in it. With [false, true] the first word comes before any count and clears
// him. With [true, false] the count comes first, and he is asked in spite of both words.
test.each<[string, boolean[], RegExp[], namesFloor?: boolean]>([
  // Their phone may have lost its network in between.
  ['though they say so only hours later', [false, false], []],
  ['and they are counted after that', [false, true], []],
  ['where somebody has counted them after they had left', [true, false], ASKED],
  ['where they alone name the floor, and somebody has counted it', [true, false], ASKED, true],
])('a Sales Rep packs an order whose goods they have taken, %s', async (_, counts, told, namesFloor) => {
  // Tills of such an outlet name no place for its floor.
  if (namesFloor)
    cloud.cloud.db.run("UPDATE store_settings SET stock_authority = 'legacy' WHERE store_id = ?", rep.storeId);
  await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
  // Spreading undefined adds nothing, so the place is named in the last case alone. There the
  // rep's row names the floor while the others leave it out, and the count still has to be
  // recognised as one of the same shelf.
  await rep.push(ofSale('order', -5, { ...ofLine, ...(namesFloor && { location_id: floorId(rep.storeId) }) }));
  for (const isCounted of counts) {
    await pass(0.4);
    // This count finds all that is on record after the goods have left, so nothing is missing. It
    // matters solely because somebody has looked at the shelf since.
    if (isCounted) await countWithout(0);
    await pass(0.1);
    await rep.push(packedNow());
  }
  await rep.push(delivered('order'));
  await pass(75);
  await cashier.push();
  expect(await readBy(manager, 'taken_for_orders')).toEqual(told.map((line) => expect.stringMatching(line)));
});

// Both cases have the same true order: the goods leave, six minutes later the sheet is typed, and
// the word "packed" is sent last. What changes is whether the count is posted before or after the
// goods are reported.
test.each<[string, missing: number, RegExp[]]>([
  ['before a count is posted that was typed since', 0, ASKED],
  ['after a count that had missed them', 5, []],
])(
  'a Sales Rep says of the goods of an order, %s, that they left before it, and later that it is packed',
  async (_, missing, told) => {
    await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
    // Both times are fixed before the sheet is typed, though the rows are pushed after it. Calling
    // ago(0) at the push instead would date the goods after the count.
    const [timestamp, word] = [ago(0), packedNow()];
    await pass(0.1);
    const metadata = { counted_quantity: (await stock()) - 5, counted_at: ago(0) };
    // The sheet says five fewer than were on record when it was typed. If the goods have been
    // reported by the time it is posted, the record agrees already and the row changes 0. If not,
    // the row has to take the five off itself.
    const count = () => manager.push(movement(0 - missing, { adjustment_type: 'recount', metadata }));
    await pass(0.1);
    if (missing) await count();
    await rep.push(ofSale('order', -5, { ...ofLine, timestamp }));
    await pass(0.1);
    if (!missing) await count();
    await rep.push(word, delivered('order'));
    await pass(75);
    await cashier.push();
    expect(await readBy(manager, 'taken_for_orders')).toEqual(told.map((line) => expect.stringMatching(line)));
  },
);

// The rep takes goods at half an hour and the manager at one hour. With "the same" they share an
// id and the cloud hears of the rep last. With "others" the rep's goods are on record first, under
// an id of their own, and so they are asked for whatever stage the manager names.
test.each<[string, string, RegExp[]]>([
  ['the same', 'shipped', []],
  ['the same', 'delivered', []],
  ['others', 'packed', ASKED],
  ['others', 'shipped', ASKED],
])(
  'whoever has packed an order has taken %s as a colleague, who had not heard and says that it is %s',
  async (which, stage, told) => {
    await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
    await pass(0.5);
    // Where the goods are others, the spread is of false and adds nothing, so the movement keeps
    // the id that ofSale gives it.
    const goods = ofSale('order', -5, { ...(which === 'the same' && ofLine), timestamp: ago(0) });
    const word = packedNow();
    if (which === 'others') await rep.push(goods);
    await pass(0.5);
    const sentOut = change('order', { fulfillment_status: stage, metadata: { stockCapturedAt: ago(0) } });
    await manager.push(ofSale('order', -5, { ...ofLine, timestamp: ago(0) }), sentOut);
    // For others this repeats goods that were sent before, now with the word. For the same it is
    // the first that the cloud hears of them, after the manager's claim to that very id.
    await rep.push(goods, word);
    await manager.push(delivered('order'));
    await pass(75);
    await cashier.push();
    expect(await readBy(manager, 'taken_for_orders')).toEqual(told.map((line) => expect.stringMatching(line)));
  },
);

// The rep's five bags are reported first, and then another till says of the same movement that it
// happened more than an hour earlier. Whoever says so takes over the question, unless he has
// packed the order as well.
test.each<[string, () => TestTill, hasPacked: boolean, RegExp[]]>([
  ['a cashier says who may not pack', () => cashier, false, [/Akosua/]],
  ['a manager says who has not packed it', () => manager, false, [/Kwabena/]],
  ['a manager says who has packed it, too', () => manager, true, []],
])('goods that a Sales Rep has packed left earlier, as %s', async (_, till, hasPacked, told) => {
  await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
  await pass(2);
  // The clock stands at two hours here, so the goods are dated at one hour and the word at two.
  // Both are older than what the rep sends six minutes later.
  const [timestamp, word] = [ago(1), packedNow()];
  await pass(0.1);
  await rep.push(ofSale('order', -5, { ...ofLine, timestamp: ago(0) }), packedNow());
  await till().push(ofSale('order', -5, { ...ofLine, timestamp }), ...(hasPacked ? [word] : []));
  await rep.push(delivered('order'));
  await pass(75);
  await cashier.push();
  // The owner reads here, because the manager is the one asked about in the second case.
  const asked = await readBy(await cloud.signIn('abena'), 'taken_for_orders');
  expect(asked).toEqual(told.map((line) => expect.stringMatching(line)));
});

// Of what a rep may say before an order is called off, "packed" alone settles his goods. Having
// begun on it, or having left it to a manager who packs or voids it, does not. The rows come from
// functions so that their times are those of the push, a day apart.
test.each<[string, () => PushedOperation[], () => PushedOperation[], RegExp[]]>([
  ['packed', () => [packedNow()], () => [], []],
  ['begun to work on', () => [change('order', { fulfillment_status: 'processing' })], () => [], ASKED],
  ['left to a manager, who packs it', () => [], () => [packedNow()], ASKED],
  [
    'begun to pack, as he says with them',
    () => [change('order', { fulfillment_status: 'packing', metadata: { stockCapturedAt: ago(0) } })],
    () => [],
    ASKED,
  ],
  [
    'left to a manager, who voids it',
    () => [],
    () => [sale('order', 5, { ...LATER, ...AKUA, outcome: 'voided', ...voided(ago(0), {}) })],
    ASKED,
  ],
])('an order is called off, whose goods a Sales Rep has taken and which he has %s', async (_, his, then, told) => {
  await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
  await rep.push(ofSale('order', -5, ofLine), ...his());
  await pass(24);
  await manager.push(...then());
  // Unlike other tests this one does not demand success of the request, since in the last case the
  // order is voided before it is cancelled.
  await manager.call('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
  await pass(75);
  await cashier.push();
  expect(await readBy(manager, 'taken_for_orders')).toEqual(told.map((line) => expect.stringMatching(line)));
});

// The order holds fifty. Fifty or 49 from elsewhere beside the manager's fifty mean that it left
// twice, while 20 and 30 add up to the order and nothing is told. From the floor under the line's
// own id the rep's goods are the manager's movement, so that is not twice either.
test.each<[string, { bags?: number; place?: string; more?: object; stage?: string; others?: number }, RegExp[]]>([
  ['takes it from the warehouse', {}, [/: 50 × [^,]+ from Oforikrom Store, 50 ×/]],
  ['takes all but one from the warehouse', { bags: 49 }, [/: 49 × [^,]+ from Oforikrom Store, 50 ×/]],
  ['packs it from the warehouse', { more: ofLine, stage: 'packed' }, [/: 50 × [^,]+ from Oforikrom Store, 50 ×/]],
  [
    'hands it over from a van',
    { place: 'van', more: ofLine, stage: 'delivered' },
    [/: 50 × [^,]+ from Yaw's stock, 50 ×/],
  ],
  ['packs it from the floor as well', { place: 'floor', more: ofLine, stage: 'packed' }, []],
  ['packs a part from the warehouse', { bags: 20, others: 30 }, []],
])(
  'a manager packs an order from the floor, and a Sales Rep, who has not heard of that, %s',
  async (_, { bags = 50, place = 'warehouse', more, stage, others = 50 }, told) => {
    const { warehouseId, vanId } = DEMO_BUSINESS;
    // "floor" is no key of this object, so the location is undefined and the row names no place.
    const location_id = { warehouse: warehouseId, van: vanId }[place];
    const moved = (fulfillment_status: string) =>
      change('order', { fulfillment_status, metadata: { stockCapturedAt: ago(0) } });
    await cashier.push(sale('order', 50, { ...LATER, ...AKUA }));
    await rep.push(visit('visit'), ofSale('order', -bags, { location_id, ...more }), ...(stage ? [moved(stage)] : []));
    await pass(1);
    await manager.push(ofSale('order', -others, ofLine), moved('packed'), delivered('order'));
    await pass(75);
    await cashier.push();
    expect(await readBy(manager, 'taken_twice')).toEqual(told.map((line) => expect.stringMatching(line)));
    // An order taken twice is told under its own type. This makes sure that the same bags are not
    // asked for a second time under the other.
    expect(await readBy(manager, 'taken_for_orders')).toEqual([]);
  },
);

// The rep's single bag from the floor bears the same id as the manager's fifty. The message
// therefore says 50 from the floor and 49 from the warehouse, not 51 and 49, and 49 more than the
// order needs is still enough to be told.
test('whoever takes most of an order from the warehouse is read about, also where one that he took from the floor stands for what its packer took', async () => {
  await cashier.push(sale('order', 50, { ...LATER, ...AKUA }));
  await rep.push(ofSale('order', -1, ofLine), ofSale('order', -49, { location_id: DEMO_BUSINESS.warehouseId }));
  await pass(1);
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  await manager.push(ofSale('order', -50, ofLine), packed, delivered('order'));
  await pass(75);
  await cashier.push();
  const line = /: 50 × [^,]+ from Shop floor, 49 × [^,]+ from Oforikrom Store/;
  expect(await readBy(manager, 'taken_twice')).toEqual([expect.stringMatching(line)]);
});

test.each<[string, PushedOperation[], number]>([
  ['is on its way for two weeks', [], 1],
  ['has arrived', [delivered('order')], 0],
])('goods of a packed order that %s', async (_, rows, told) => {
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  const sentOut = change('order', { fulfillment_status: 'shipped' });
  await rep.push(saleOnAccount('order', 5, LATER), ofSale('order', -5), packed, sentOut);
  // Each round reads before it waits, so the reads fall on days 0, 5 and 13 and find nothing. The
  // last one, after the loop, falls on day 16. The message is thus due between day 13 and day 16
  // for goods that are still on their way.
  for (const days of [5, 8, 3]) {
    expect(await readBy(manager, 'taken_for_orders')).toEqual([]);
    await pass(days * 24);
    // Where the order has arrived, this is said on day 5 and repeated in later rounds, which must
    // change nothing.
    await rep.push(...rows);
  }
  expect(await readBy(manager, 'taken_for_orders')).toHaveLength(told);
});

test.each([
  ['before it is unloaded', 0],
  ['after somebody else has taken out what was there', 1],
])('goods of an order that is called off come back to a van %s', async (_, told) => {
  const { vanId } = DEMO_BUSINESS;
  const floor = floorId(manager.storeId);
  const move = async (quantity: number, source_location_id: string, destination_location_id: string) => {
    const items = [{ product_id: RICE, quantity }];
    const { id } = await manager.succeed('POST', '/transfers', { source_location_id, destination_location_id, items });
    // A transfer has to be shipped before it can be received, so the steps run one after the
    // other.
    for (const step of ['ship', 'receive']) await manager.succeed('POST', `/transfers/${id}/${step}`);
  };
  const cancel = () => rep.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
  await move(100, floor, vanId);
  await rep.push(sale('order', 10, { ...AKUA, ...LATER }), ofSale('order', -10, { location_id: vanId }));
  if (!told) await cancel();
  // The van's stock is read at this moment. If the order is called off already, its ten bags are
  // back and are unloaded with the others. If not, 90 of the hundred are taken out, and the ten
  // come back to a van that nobody unloads afterwards.
  await move(await stock(vanId), vanId, floor);
  if (told) await cancel();
  await pass(4 * 24);
  await cashier.push();
  expect(await readBy(manager, 'taken_for_orders')).toHaveLength(told);
});

// The goods are said to have left an hour before the count. Where the count missed fifty, they
// explain the loss and are asked for. Where it found all, they cannot have been gone, and nobody
// is asked.
test.each([
  ['has missed them', 50, 1],
  ['has found all', 0, 0],
])('goods that are said late to have left for a called off order, before a count that %s', async (_, missing, told) => {
  const held = await stock();
  await rep.push(sale('order', 50, { ...AKUA, ...LATER }));
  const timestamp = ago(0);
  await pass(1);
  const metadata = { counted_quantity: held - missing, counted_at: ago(0) };
  await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
  await pass(1);
  await rep.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
  // The minute keeps the first word after the call-off: 0.01 hours are 36 seconds. The second
  // word, under the same id, then moves the goods back to before the count.
  await cloud.advanceClock(MINUTE_MS);
  // Whoever is asked about the first word may say another. Goods that came back in the same instant had never left.
  for (const at of [ago(0.01), timestamp])
    await rep.push(ofSale('order', -50, { adjustment_id: 'taken', timestamp: at }));
  await pass(4 * 24);
  await cashier.push();
  expect(await readBy(manager, 'taken_for_orders')).toHaveLength(told);
});

test('whoever reads of an order that two have packed, and nobody has handed over, reads which goods those are', async () => {
  const packed = () => [
    ofSale('order', -5, { adjustment_id: packedLineId('order', 'order-line') }),
    change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
  ];
  await (await cloud.signIn('abena')).push(sale('order', 5, LATER), ...packed());
  await pass(0.1);
  await rep.push(...packed());
  // The reads would come too early after four days alone. With twelve more, sixteen days have
  // passed in which nobody handed the order over.
  for (const days of [4, 12]) {
    await pass(days * 24);
    await manager.push();
  }
  expect(await readBy(manager, 'taken_for_orders')).toEqual([expect.stringMatching(/nobody has handed over, 5 × /)]);
});

// The count misses one bag, and the order holds five. The rep's word is dated after that count, so
// the missing bag has nothing to do with his goods, and he must not be asked for it.
test('whoever had packed an order as well is not asked for other goods that a count has missed, once it is called off', async () => {
  const goods = (timestamp: string) =>
    ofSale('order', -5, { adjustment_id: packedLineId('order', 'order-line'), timestamp });
  await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
  await manager.push(goods(ago(0)));
  await pass(1);
  await countWithout(1);
  // The row is made while the order still stands and is pushed after it is called off, as from a
  // phone that has not heard.
  const late = goods(ago(0));
  await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
  await rep.push(late);
  await pass(4 * 24);
  await cashier.push();
  expect(await readBy(manager, 'taken_for_orders')).toEqual([]);
});

// The order shrinks from 1000 bags to one, and that one is delivered. A later word that fifty left
// for it cannot be true of the order, but it puts fifty that a count had missed back on record, so
// they are asked for.
test('goods that a count has missed are asked for where a late word for an order puts them back on record', async () => {
  await rep.push(visit('visit'), sale('order', 1000, { ...LATER, ...AKUA, visit_id: 'visit' }));
  const items = [{ id: 'order-line', quantity: 1 }];
  await rep.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  await rep.push(ofSale('order', -1), packed, delivered('order'));
  await pass(1);
  await countWithout(50);
  await pass(1);
  // The count was an hour ago and the delivery two, so 1.5 hours place these goods between them:
  // before the count, as they must be to explain what it missed.
  await (await cloud.signIn('yaw')).push(ofSale('order', -50, { timestamp: ago(1.5) }));
  expect(await readBy(manager)).toEqual([expect.stringMatching(/: 50 × [^\n]+, which a count had missed,[^\n]+$/)]);
});

test.each([
  ['after a count has missed them', true, false, 1],
  ['by calls after a count has missed them', true, true, 1],
  ['after a count has missed them, with others that leave now', true, false, 1, -50],
  ['before they are counted', false, false, 0],
])('goods that somebody isolates, and says so %s, are asked for', async (_, isLate, isCalled, told, others = 0) => {
  const keeper = await signInKeeper();
  // The time is taken at the start, so in the late cases the goods are dated an hour before the
  // count that is posted ahead of them.
  const timestamp = ago(0);
  const isolate = async () => {
    const gone = { adjustment_type: 'damage', reason: 'Floor removal (damage)' };
    const there = { reason: 'Isolated from floor (damage)', location_id: isolationId(manager.storeId) };
    const call = { product_id: RICE, adjustment_type: 'correction', changed_at: timestamp };
    if (isCalled) {
      // By calls, what leaves the floor and what arrives in isolation are two requests. In the
      // pushed case both rows go in one.
      await keeper.succeed('POST', '/inventory/adjust', { ...call, ...gone, quantity_change: -50 });
      await keeper.succeed('POST', '/inventory/adjust', { ...call, ...there, quantity_change: 50 });
      return;
    }
    const leaves = others === 0 ? [] : [movement(others, { ...gone, timestamp: ago(0) })];
    await keeper.push(movement(-50, { ...gone, timestamp }), movement(50, { ...there, timestamp }), ...leaves);
  };
  if (!isLate) await isolate();
  await pass(1);
  // If the isolation is reported late, the count misses its fifty bags. If it was reported in
  // time, they are off the record and the count finds all.
  await countWithout(isLate ? 50 : 0);
  if (isLate) await isolate();
  expect(await readBy(manager, 'taken_for_orders')).toHaveLength(told);
});

// The count seems to find more than was on record: 5000 less 50 plus 60 is 5010, or ten too many.
// Once the sixty are reported late, fifty turn out to be gone. That is no reason to ask whoever
// put goods there.
test.each([
  [5000, 50, 60],
  [240, 3, 5],
])(
  'of %i on a shelf %i are gone since the last count, and nobody is asked who has put %i there',
  async (held, gone, put) => {
    const keeper = await signInKeeper();
    const product_id = 'water';
    await manager.push(
      operation('products', { id: product_id, name: 'Water', sku: 'WATER', price_cents: 50 }),
      movement(held, { product_id, adjustment_type: 'restock' }),
    );
    await pass(24 * 20);
    const late = movement(put, { product_id, adjustment_type: 'restock', reason: 'restock', timestamp: ago(0) });
    await pass(1);
    const metadata = { counted_quantity: held - gone + put, counted_at: ago(0) };
    // The row says the net difference, +10 in the first case and +2 in the second, as the goods
    // put there are not on record yet.
    await manager.push(movement(put - gone, { product_id, adjustment_type: 'recount', metadata }));
    await pass(1);
    expect(await areTaken(await cloud.signIn('esi', 'adum', keeper.deviceId), late)).toEqual([true]);
    for (const _ of [1, 2, 3, 4]) {
      await pass(24);
      await manager.push();
    }
    expect(await readBy(manager, 'taken_for_orders')).toEqual([]);
  },
);

const onThisTill = () => cloud.signIn('akosua', 'adum', manager.deviceId);

/** A sheet may be posted hours after its first shelf was counted. */
test.each<[string, { hours?: number; heardAfter?: number; isInTouch?: boolean }, () => Promise<TestTill>, number]>([
  ['hours later, of before he typed it', {}, async () => cashier, 1],
  ['two minutes later, of before he typed it', { heardAfter: 0.03 }, async () => cashier, 1],
  ['as it is made', { hours: -0.5 }, async () => cashier, 0],
  ['as he typed it', { hours: 0, heardAfter: 0.003 }, async () => cashier, 0],
  ['hours later, but on the till on which he counts', {}, onThisTill, 0],
  ['hours later, on the till on which he counts, which had sent all by then', { isInTouch: true }, onThisTill, 1],
])(
  'a manager counts fifty bags fewer, and a cashier says of as many that they were sold: %s',
  async (_, { hours = 0.1, heardAfter = 1, isInTouch }, signIn, told) => {
    // The sheet is typed first, and posted at the end of the test. Whether a sale explains the
    // loss depends on its place between these two moments.
    const typed = { counted_quantity: (await stock()) - 50, counted_at: ago(0) };
    // Positive hours lie before the typing and negative ones after it: -0.5 is half an hour later,
    // which is past by the time of the push, as the clock moves on an hour first.
    const created_at = toIso(cloud.cloud.now() - hours * HOUR_MS);
    // 0.03 hours are 108 seconds and 0.003 about eleven. The first is late enough to explain a
    // loss, and the second counts as said while he typed.
    await cloud.advanceClock(heardAfter * HOUR_MS);
    // This request comes from the counting device after the sale was made and before it is
    // reported. It shows that the device had a connection, so a sale it still held back is treated
    // as late.
    if (isInTouch) await manager.pull();
    await (await signIn()).push(sale('sold', 50, { created_at }), ofSale('sold', -50, { timestamp: created_at }));
    await cloud.advanceClock(HOUR_MS);
    // By now the late sale has taken the fifty bags off the record, so the row changes 0, and the
    // cloud has to see from the sheet that they were missing when it was typed.
    await manager.push(movement(0, { adjustment_type: 'recount', metadata: typed }));
    await pass(25);
    await cashier.push();
    expect(await readBy(await cloud.signIn('abena'), 'explained_losses')).toHaveLength(told);
  },
);

// The 51 missing bags are made up of 25, 25 and 1. The cashier's two sales are added up to one
// line of 50, and the rep's single bag is too little to be told.
test('whoever counted reads at noon whose late sales have explained what was missing, unless it was a trifle', async () => {
  await pass(1);
  const before = ago(0);
  await pass(1);
  await countWithout(51);
  await pass(1);
  const leave = { timestamp: before };
  const sold = (id: string) => sale(id, 25, { created_at: before });
  await cashier.push(sold('one'), ofSale('one', -25, leave), sold('two'), ofSale('two', -25, leave));
  await rep.push(sale('small', 1, { created_at: before }), ofSale('small', -1, leave));
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'explained_losses')).toEqual([expect.stringMatching(/Akosua[\s\S]+: 50 × [^,\n]+$/)]);
});

// However the goods are split, one message has to come. With 49.9 and 0.1 the parts must be added
// to 50. Two bags on each of two days may be listed apart or as four.
test.each([
  ['in parts', 0, [49.9, 0.1], '50 ×'],
  ['bit by bit, on one day after the other', 24, [2, 2], '2 × [^,]+, 2 ×|4 ×'],
])('whoever counted reads of late sales, also where their goods come %s', async (_, hours, parts, told) => {
  await pass(1);
  const created_at = ago(0);
  await pass(1);
  await countWithout(50);
  await pass(1);
  const sold = parts.reduce((sum, bags) => sum + bags);
  await cashier.push(sale('sold', sold, { created_at }));
  for (const bags of parts) {
    await cashier.push(ofSale('sold', -bags, { timestamp: created_at }));
    await pass(hours);
  }
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'explained_losses')).toEqual([expect.stringMatching(told)]);
});

// The fifty are first said to have left after the count, which explains nothing, so no message
// comes. Then another session dates the same movement before the count. This changes no quantity
// but shows what the count had missed, and now they are asked for.
test('goods that a count has missed are asked for where an order that was packed later is said to have taken them', async () => {
  const taken = (timestamp: string) =>
    ofSale('order', -50, { adjustment_id: packedLineId('order', 'order-line'), timestamp });
  await rep.push(sale('order', 50, { ...AKUA, ...LATER }));
  await pass(1);
  const before = ago(0);
  await pass(1);
  await countWithout(50);
  await pass(1);
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  await rep.push(taken(ago(0)), packed, delivered('order'));
  expect(await readBy(manager)).toEqual([]);
  await (await cloud.signIn('akosua')).push(taken(before));
  expect(await readBy(manager)).toEqual([expect.stringMatching(/: 50 × [^\n]+, which a count had missed,[^\n]+$/)]);
});

test.each([
  ['and nothing else', { missing: 50, sells: 0 }, true],
  ['ahead of a sale of as many', { missing: 50, sells: 50 }, true],
  ['behind a sale of one', { missing: 50, sells: 1 }, true],
  ['ahead of a sale of as many, where a count has found all', { missing: 0, sells: 50 }, false],
])(
  'a phone says that goods of a called off order had left before a count, %s',
  async (_, { missing, sells }, isRead) => {
    expect(await areTaken(cashier, sale('order', 50, { ...AKUA, ...AT_DOOR }))).toEqual([true]);
    await pass(0.1);
    const before = ago(0);
    await pass(1);
    await countWithout(missing);
    await pass(0.1);
    await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    await pass(0.1);
    const left = (timestamp: string) => ofSale('order', -50, { adjustment_id: 'taken', timestamp });
    // The order was called off six minutes ago, and this word is dated three minutes ago, so at
    // first the goods are said to have left after the call-off.
    await (await cloud.signIn('akosua')).push(left(ago(0.05)));
    await pass(0.1);
    const sold = sells > 0 ? [sale('sold', sells), ofSale('sold', -sells, { timestamp: ago(0) })] : [];
    // The same id is now given an earlier time. Where the count missed the goods, that is before
    // the count. Where it found all, it is still after the count, so there is no loss to explain.
    const late = left(missing > 0 ? before : ago(0.1));
    // A sale of one goes ahead of the late word, and a sale of fifty behind it. Neither may hide
    // the fifty bags of the called off order.
    await (await cloud.signIn('akosua')).push(...(sells === 1 ? [...sold, late] : [late, ...sold]));
    await pass(4 * 24);
    await cashier.push();
    expect((await readBy(manager)).some((body) => /50 ×/.test(body))).toBe(isRead);
  },
);

// The order holds two. Of fifty taken, 48 are too many and are asked for while the order is open.
// Once it is handed over, the stock is just two lower than before, so there is nothing left to ask
// for.
test.each([
  ['as many as the order holds', 2, true, []],
  ['more than the order holds, and hands it over', 50, true, []],
  [
    'more than the order holds',
    50,
    false,
    [expect.stringMatching(/order #ORDER, which does not hold so many, 48 × [^\n]+$/)],
  ],
])('a manager takes %s, ahead of it', async (_, quantity, isDelivered, expected) => {
  const before = await stock();
  await manager.push(ofSale('order', -quantity));
  const out = isDelivered ? [delivered('order', { stockCapturedAt: ago(0) })] : [];
  await manager.push(sale('order', 2, LATER), ...out);
  await pass(4 * 24);
  await manager.push();
  expect(await readBy(await cloud.signIn('abena'), 'taken_for_orders')).toEqual(expected);
  expect(await stock()).toBe(before - (isDelivered ? 2 : quantity));
});

// The two bags that leave are accepted before their sale is known. The fifty that come back are
// held until it arrives, since they would add stock for a sale of which nothing is known.
test("a manager's goods may leave ahead of their sale, but none comes back of one that nobody has", async () => {
  const ahead = [ofSale('sold', -2), ofSale('sold', 50, { location_id: DEMO_BUSINESS.warehouseId })];
  expect(await outcomes(manager, ...ahead)).toEqual(['taken', 'waits']);
});

/** Else they would be gone before a count, for what customers buy only after it. */
test('goods that a cashier sells wait for their sale, also where she may count stock', async () => {
  const owner = await cloud.signIn('abena');
  const role_ids = [roleDefinitionId(DEMO_BUSINESS.id, 'stock_counter')];
  const job = { role: 'cashier', role_ids };
  await owner.succeed('PATCH', `/stores/${owner.storeId}/staff/${demoMemberId('akosua')}/role`, job);
  await pass(0);
  const goods = ofSale('sold', -5);
  // The same row is sent twice. It waits while the sale is unknown, and it is taken as soon as the
  // sale stands ahead of it in one push.
  expect(await outcomes(cashier, goods)).toEqual(['waits']);
  expect(await outcomes(cashier, sale('sold', 5), goods)).toEqual(['taken', 'taken']);
});

test.each([
  ['only that it was packed', []],
  ['that it was packed, and that one has left', [ofSale('order', -1)]],
])('of a changed order of fifty bags a phone says %s: whoever has the others is looked for', async (_, taken) => {
  // This is the stock to be expected once all fifty bags of the changed order have gone.
  const left = (await stock()) - 50;
  await rep.push(visit('visit'), sale('order', 51, { ...AT_DOOR, ...AKUA, visit_id: 'visit' }));
  const items = [{ id: 'order-line', quantity: 50 }];
  await rep.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
  await rep.push(...taken, change('order', { metadata: { stockCapturedAt: ago(0) } }));
  await pass(2);
  const isMissed = (await stock()) > left;
  await pass(15 * 24);
  await cashier.push();
  // Either outcome is right. If the stock is still above that figure, the bags are on record and a
  // count can miss them. If they were written off without a word of who took them, a message has
  // to name all fifty.
  expect(isMissed || (await readBy(manager, 'taken_for_orders')).some((body) => body.includes('50 ×'))).toBe(true);
});

// The steps run in the order given, six minutes apart. The sale, the count and the void each move
// forty bags or find them gone. A message is due where the count missed them, whether the goods
// are reported before the void or after it.
test.each([
  ['was here before a count', ['sold', 'count', 'void'], 0],
  ['explains what a count had missed', ['count', 'sold', 'void'], 1],
  ['explains that only once it is voided', ['count', 'void', 'sold'], 1],
  [
    'explains what a long count had missed',
    ['count', 'sold', 'void'],
    1,
    { reference_type: 'count', reference_id: 'a' },
  ],
])(
  'goods of a voided sale that %s are asked for as often as they are on record again',
  async (_, steps, told, name?: object) => {
    const phone = await cloud.signIn('yaw');
    await phone.pull();
    await pass(1);
    const [created_at, held] = [ago(0), await stock()];
    const back = { adjustment_id: voidRestockId('sale', RICE), reference_type: 'void', reference_id: 'sale' };
    // Forty bags at 3200 cents each make 128,000, the whole of the sale.
    const refund = voided(ago(0), { cash: 128_000 }, 128_000);
    const isFirst = steps[0] === 'sold';
    const counted = () => ({ counted_quantity: held - 40, counted_at: ago(0) });
    const rows: Record<string, () => Promise<unknown>> = {
      sold: () => phone.push(ofSale('sale', -40, { timestamp: created_at })),
      count: () =>
        manager.push(movement(isFirst ? 0 : -40, { adjustment_type: 'recount', metadata: counted(), ...name })),
      void: () => manager.push(sale('sale', 40, { ...AKUA, ...refund }), movement(40, { ...back, timestamp: ago(0) })),
    };
    if (isFirst) await phone.push(sale('sale', 40, { ...AKUA, created_at }));
    for (const step of steps) {
      await pass(0.1);
      await rows[step]?.();
      // Where the count comes first, the sale itself arrives directly behind it, so that the goods
      // and the void find it in either order.
      if (step === 'count' && !isFirst) await phone.push(sale('sale', 40, { ...AKUA, created_at }));
    }
    expect((await readBy(manager)).filter((text) => /40 ×/.test(text))).toHaveLength(told);
  },
);

// Each sale of one bag is a trifle, but the four are judged together and come to a message of 4 ×.
test.each([
  ['one bag', 1, []],
  ['four bags, one by one', 4, [expect.stringMatching(/: 4 × [^\n]+$/)]],
])('who has sold %s without a network while somebody counted, and had it back since', async (_, bags, told) => {
  const [created_at, held] = [ago(0), await stock()];
  const ids = Array.from({ length: bags }, (_, index) => `sale ${index}`);
  await pass(0.5);
  const metadata = { counted_quantity: held - bags, counted_at: ago(0) };
  await manager.push(movement(-bags, { adjustment_type: 'recount', metadata }));
  await pass(0.5);
  for (const id of ids) await cashier.push(sale(id, 1, { created_at }), ofSale(id, -1, { timestamp: created_at }));
  await pass(24);
  for (const id of ids) {
    const back = { adjustment_id: voidRestockId(id, RICE), reference_type: 'void', timestamp: ago(0) };
    await manager.push(sale(id, 1, voided(ago(0), { cash: 3200 }, 3200)), ofSale(id, 1, back));
  }
  await pass(72);
  await manager.push();
  // The count takes four off, the sales four more, and the returns bring back four, which would
  // leave four too few. The stock is as it was at the start, so the late sales are not taken off a
  // second time.
  expect([await stock(), await readBy(manager)]).toEqual([held, told]);
});

// The count misses 45 bags, and forty of them belong to this sale. Its return is dated an hour
// after the count, but it is pushed in a second request, so for a moment the cloud knows of the
// goods leaving and not of their coming back.
test('nobody is asked for goods that a till without a network has sold and had back, though it tells of that in two requests', async () => {
  const sold = { created_at: ago(0), ...AKUA };
  const out = ofSale('sale', -40, { timestamp: ago(0) });
  const held = await stock();
  await pass(1);
  const counted = { counted_quantity: held - 45, counted_at: ago(0) };
  await manager.push(movement(-45, { adjustment_type: 'recount', metadata: counted }));
  await pass(24);
  const back = { adjustment_id: voidRestockId('sale', RICE), reference_type: 'void', timestamp: ago(23) };
  await cashier.push(sale('sale', 40, sold), out);
  await manager.push(sale('sale', 40, { ...sold, ...voided(ago(23), { cash: 128_000 }) }), ofSale('sale', 40, back));
  expect(await readBy(manager, 'taken_for_orders')).toEqual([]);
});

describe('a colleague says of more than its packer took that it left for an order, or came back', () => {
  const order = (more = {}) => [
    saleOnAccount('order', 5, { ...LATER, ...more }),
    ledgerRow('debit', 16_000, { transaction_id: 'order' }),
  ];

  // The sign of said chooses the moment. Bags that came back, 45, are reported before the order is
  // packed, and bags that left, -45, after it.
  const pack = async (quantity: number, said = -45) => {
    if (said > 0) await rep.push(ofSale('order', said));
    const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
    const adjustment_id = packedLineId('order', 'order-line');
    await manager.push(ofSale('order', -quantity, { adjustment_id }), packed);
    if (said < 0) await rep.push(ofSale('order', said));
  };

  test.each([-45, 45])(
    'of one that nobody hands over, its packer is asked for no more than that (%i)',
    async (said) => {
      await rep.push(...order());
      await pack(5, said);
      for (const hours of [80, 24 * 13]) {
        await pass(hours);
        await manager.push();
      }
      const told = await readBy(await cloud.signIn('abena'), 'taken_for_orders');
      // The pattern collects each quantity in all the messages, so any line beside that of the
      // five packed bags would fail, also one for the colleague's 45.
      expect(told.join().match(/\S+ × /g)).toEqual(['5 × ']);
    },
  );

  // The order went from five bags to four before it was packed, and the manager packs four. The
  // colleague's 45 on top must not make it look as if the old order had been packed.
  test('of one that was changed, its packer is not said to have packed it as it was', async () => {
    await rep.push(visit('visit'), ...order({ visit_id: 'visit' }));
    const items = [{ id: 'order-line', quantity: 4 }];
    await rep.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
    await pass(1);
    await pack(4);
    await pass(1);
    await manager.push();
    expect(await readBy(manager, 'delivered_in_vain')).toEqual([]);
  });
});
