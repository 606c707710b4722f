// What a count has missed stays lost, or whoever counted reads who has explained it.

import { describe, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { HOUR_MS, MINUTE_MS } from '#lib/time.ts';
import { packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  manager,
  messages,
  pass,
  readBy,
  rep,
  reportOf,
  signInKeeper,
  stock,
} from '#tests/adum.ts';
import { DEMO_BUSINESS, type TestTill } from '#tests/cloud.ts';
import {
  AKUA,
  AT_DOOR,
  change,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  operation,
  RICE,
  returnOf,
  sale,
  voided,
} from '../testing/operations.ts';
import { isolationId } from './locations.ts';

/** By the day of the count that has missed them. */
const losses = async () => (await reportOf(RICE)).map(({ date, quantity }) => `${date}: ${quantity}`);
/**
 * Tells against whom each loss stands. The tests compare the whole list, so the order of its lines
 * matters, and so does the "or" between people who share a loss.
 */
const lostBy = async () => (await reportOf(RICE)).map(({ staff_name, quantity }) => `${staff_name}: ${quantity}`);

/** So many more than are on record. */
async function count(more: number, till = manager) {
  // A count states the total that is there, so a negative `more` makes it miss goods. The
  // movement's own quantity is 0, which leaves it to the cloud to work out the difference from
  // `counted_quantity`.
  const metadata = { counted_quantity: (await stock()) + more, counted_at: ago(0) };
  await till.push(movement(0, { adjustment_type: 'recount', reference_type: 'count', metadata }));
}

describe('goods that have never moved', () => {
  // The cloud puts right what is said of them, so every count has missed what it had missed.

  const OF_SOLD = { originalTransactionId: 'sold' };
  // `more` is spread last, so a case can put its own metadata or time in place of these.
  const ofReturn = (quantity: number, reference_id: string, more: JsonRecord = {}) =>
    movement(quantity, { reference_type: 'return', reference_id, metadata: OF_SOLD, ...more });

  // Each case is a function, so its movement is built only when the test asks for it and not when
  // the table is read.
  test.each<[string, () => ReturnType<typeof movement>]>([
    ['they left for a return that nobody has', () => ofReturn(-50, 'none')],
    ['they left for a return of one bag', () => ofReturn(-50, 'returned')],
    ['they came back from an order that nobody has packed', () => ofSale('order', 50)],
  ])('a count misses 50 bags, after another had found 50 more, and a cashier says that %s', async (_, said) => {
    // This sets up what the three claims refer to: a sale of one bag whose return has come, and an
    // order for 50 of which no goods have been said to leave. A return called `none` does not
    // exist at all.
    await cashier.push(sale('sold', 1), ofSale('sold', -1), sale('order', 50, { ...AKUA, ...LATER }));
    await manager.push(returnOf('sold', 1, { id: 'returned' }), ofReturn(1, 'returned'));
    await pass(1);
    // The claim will bear this time, an hour before the first count, where it could alter what
    // both counts had found or missed.
    const timestamp = ago(0);
    await pass(1);
    await count(50);
    await pass(7 * 24);
    // The first count raised the record by 50 and this one takes 50 off, so exactly one loss
    // stands before the claim is made.
    await count(-50);
    await pass(1);
    const before = await losses();
    expect(before).toEqual([expect.stringContaining(': 50')]);

    const { payload, ...row } = said();
    // The claim reaches the cloud an hour after the second count, but its time is set back to
    // before the first.
    await cashier.push({ ...row, payload: { ...payload, timestamp } });
    await pass(48);
    await cashier.push();
    // The losses must read as they did before the claim, and nobody may get a message about it.
    // Two days and one more upload have gone by, so anything that comes late would show here too.
    expect({ losses: await losses(), told: await messages() }).toEqual({ losses: before, told: [] });
  });

  test('50 bags are gone, and after each count a cashier says that 50 came back with the return of three others, and left again', async () => {
    // What really lies on the shelf is tracked apart from the record, starting with the 50 bags
    // that are gone.
    let there = (await stock()) - 50;
    for (const month of [1, 2]) {
      const [sold, id] = [`sold ${month}`, `returned ${month}`];
      const ofIt = (quantity: number) =>
        ofReturn(quantity, id, { metadata: { originalTransactionId: sold }, timestamp: ago(0) });
      await manager.push(sale(sold, 8), ofSale(sold, -8), returnOf(sold, 3, { id }), ofIt(3));
      // Eight bags go out and three come back, so the shelf holds 5 fewer after each month.
      there -= 5;
      await pass(1);
      // The argument is the gap between shelf and record, -50 in the first month. Whatever the two
      // claims leave on record goes into the second month's gap, and the report must still show a
      // single loss of 50.
      await count(there - (await stock()));
      // The claims cancel out in sum, but each is far more than the three bags of the return they
      // name.
      for (const quantity of [50, -50]) {
        await pass(4);
        await cashier.push(ofIt(quantity));
      }
      await pass(30 * 24);
    }
    expect(await losses()).toEqual([expect.stringContaining(': 50')]);
  });
});

describe('what has left before a count, and is told of after it', () => {
  // A function, because the time of packing must be read when the row is sent and not when the
  // table is set up.
  const packed = () => change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });

  test.each<[string, (timestamp: string) => Promise<unknown>, RegExp]>([
    [
      'a Sales Rep has packed them',
      (timestamp) => rep.push(ofSale('order', -50, { timestamp }), packed()),
      /Yaw[^:]*: 50 ×/,
    ],
    [
      'somebody has taken them off by hand',
      async (timestamp) => (await cloud.signIn('esi')).push(movement(-50, { adjustment_type: 'damage', timestamp })),
      /Esi[^:]*: 50 ×/,
    ],
  ])('whoever runs the outlet reads at noon that %s', async (_, say, told) => {
    await signInKeeper();
    await cashier.push(sale('order', 50, { ...AKUA, ...LATER }));
    await pass(1);
    // The goods leave at this moment, an hour before the count, and the cloud is told of it an
    // hour after the count. That explains the 50 that were missed, and the message must name
    // whoever has told of it.
    const timestamp = ago(0);
    await pass(1);
    await count(-50);
    await pass(1);
    await say(timestamp);
    await pass(24);
    await manager.push();
    expect(await readBy(manager, 'explained_losses')).toEqual([expect.stringMatching(told)]);
  });

  test('a storekeeper who has counted reads of it as well, and nobody of a small slip that they put right', async () => {
    const keeper = await signInKeeper();
    await pass(1);
    const [timestamp, reference_id] = [ago(0), 'counted'];
    await pass(1);
    const there = await stock();
    // Both figures stand on one sheet, as they share `reference_id`, so the second replaces the
    // first. Of 53 missing bags 3 come back within minutes, too few for a message, and 50 stay
    // missing.
    for (const counted_quantity of [there - 53, there - 50]) {
      const metadata = { counted_quantity, counted_at: ago(0) };
      const till = await cloud.signIn('esi', 'adum', keeper.deviceId);
      await till.push(movement(0, { adjustment_type: 'recount', reference_type: 'count', reference_id, metadata }));
      await pass(0.1);
    }
    await pass(24);
    await manager.push();
    expect(await readBy(manager, 'explained_losses')).toEqual([]);
    // The sale is dated an hour before the count, so its 50 bags explain the loss that the
    // corrected sheet had left.
    await cashier.push(sale('sold', 50, { created_at: timestamp }), ofSale('sold', -50, { timestamp }));
    await pass(24);
    await manager.push();
    const read = [await cloud.signIn('esi', 'adum', keeper.deviceId), manager].map((till) =>
      readBy(till, 'explained_losses'),
    );
    // After the figure the pattern allows no further line up to the end of the message, so the
    // slip of 3 would fail the test if it were listed below.
    const line = [expect.stringMatching(/Akosua[^:]*: 50 ×[^\n]+$/)];
    expect(await Promise.all(read)).toEqual([line, line]);
  });
});

test('what a count has missed is a loss, though another one has found as many of a product whose id reads like its own', async () => {
  const keeper = await signInKeeper();
  const metadata = (counted_quantity: number) => ({ counted_quantity, counted_at: ago(0) });
  // Sheet and product joined by a space would read the same for both rows, `her count` and the
  // rice here, `her` and `count` with the rice there. Under such a key the 50 found would cancel
  // the 50 missed.
  const missed = { reference_id: 'her count', metadata: metadata((await stock()) - 50) };
  const found = { reference_id: 'her', product_id: `count ${RICE}`, metadata: metadata(50) };
  for (const count of [missed, found]) await keeper.push(movement(0, { reference_type: 'count', ...count }));
  expect(await losses()).toEqual([expect.stringContaining(': 50')]);
});

const typeCount = (till: TestTill, reference_id: string, counted_quantity: number, counted_at: string) =>
  till.push(movement(0, { reference_type: 'count', reference_id, metadata: { counted_quantity, counted_at } }));
/**
 * The sheet's name is fixed, so a later call types the same count anew instead of starting another
 * one.
 */
const countHers = (till: TestTill, counted_quantity: number, counted_at: string) =>
  typeCount(till, 'hers', counted_quantity, counted_at);

test('what the manager has missed stays lost, though a storekeeper counts on one sheet after him and as of before him', async () => {
  const [keeper, there] = [await signInKeeper(), await stock()];
  await pass(1);
  await typeCount(manager, 'his', there - 50, ago(0));
  await cloud.advanceClock(MINUTE_MS);
  await countHers(keeper, there, ago(0));
  // His count is a minute old, so half an hour back lies before it. Her sheet now says that 100
  // were missing at that earlier moment, and neither this nor her first figure may take back his
  // 50 or add to it.
  await countHers(keeper, there - 100, ago(0.5));
  expect(await losses()).toEqual([expect.stringContaining(': 50')]);
});

/**
 * The id that the packed goods of this order line go by. Tests give it to a line of a count, so
 * that two different movements want one id.
 */
const OF_ORDER = packedLineId('order', 'order-line');

test.each([
  ['what they had missed was there', [50, 0], [/Esi[^:]*: 50 ×/]],
  [
    'what they had found missing at first was there, and what they say then was missing',
    [0, 50, 0],
    [/Esi[^:]*: 50 ×/],
  ],
  ['it was less than anybody would ask about', [3, 0], []],
])('who types a count anew is read about where that takes a loss back: %s', async (_, missed, told) => {
  const [{ deviceId }, there] = [await signInKeeper(), await stock()];
  const keeper = await cloud.signIn('esi', 'adum', deviceId);
  // The figures go on one sheet, five minutes apart, so the last one stands. With 0, 50, 0 a loss
  // of 50 is made by the second figure and taken back by the third, and she must be asked about it
  // just as with 50, 0.
  for (const missing of missed) {
    await countHers(keeper, there - missing, ago(0));
    await cloud.advanceClock(5 * MINUTE_MS);
  }
  await pass(24);
  await manager.push();
  // An empty list demands that there is no message at all, as for the slip of 3.
  expect(await readBy(manager, 'explained_losses')).toEqual(told.map((line) => expect.stringMatching(line)));
});

// The first case uses the sheet's own name as the id of the line and states a total. The second
// states none, only how long the line was open, so its quantity alone brings the 50 back.
test.each([
  ['with a figure, under the id of the whole count', (counted_quantity: number) => ({ counted_quantity }), 'hers'],
  ['without a figure', () => ({ open_ms: 0 }), 'second line'],
])('who takes a loss back by another line of their count is read about: %s', async (_, metadataOf, adjustment_id) => {
  const [keeper, there] = [await signInKeeper(), await stock()];
  await countHers(keeper, there - 50, ago(0));
  await cloud.advanceClock(5 * MINUTE_MS);
  const metadata = metadataOf(there);
  // Unlike a typed count, which moves 0, this line itself carries the 50 that take the loss back.
  await keeper.push(movement(50, { adjustment_id, reference_type: 'count', reference_id: 'hers', metadata }));
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'explained_losses')).toEqual([expect.stringMatching(/Esi[^:]*: 50 ×/)]);
});

test('so is who does it under an id that the same upload needs for an order', async () => {
  const there = await stock();
  await countHers(manager, there - 50, ago(0));
  await cloud.advanceClock(5 * MINUTE_MS);
  const metadata = { counted_quantity: there, counted_at: ago(0) };
  // The line that takes the loss back holds the id that the order in the same upload needs for its
  // goods. Whichever of them gives way, the 50 must still be traced to this count.
  const anew = movement(50, { adjustment_id: OF_ORDER, reference_type: 'count', reference_id: 'hers', metadata });
  await manager.push(anew, sale('order', 1, { ...AT_DOOR, ...AKUA }));
  await pass(24);
  await cashier.push();
  // The manager has taken back his own loss, so the message is looked for with the owner.
  expect(await readBy(await cloud.signIn('abena'), 'explained_losses')).toEqual([expect.stringMatching(/: 50 ×/)]);
});

/**
 * `at` and `there` are the time and the stock from before the first step. Steps must use them
 * instead of reading both anew, as each step may change the record.
 */
type Step = (keeper: TestTill, at: string, there: number) => Promise<unknown>;

/** She misses 50 bags, or types that they are there. */
const countUnder =
  (adjustment_id: string, change: -50 | 50): Step =>
  (keeper, counted_at, there) => {
    // With -50 the total is 50 short of what is there. With 50 it is `there` itself, because the
    // goods are said to lie where they always did.
    const metadata = { counted_quantity: there + Math.min(0, change), counted_at };
    return keeper.push(movement(change, { adjustment_id, reference_type: 'count', reference_id: 'hers', metadata }));
  };

// `before` runs ahead of the moment when the manager's line is shown to him, and `meanwhile` runs
// while it stands open. Goods that come back in that time raise the record that he then leaves as
// it is, so he has to read about them.
test.each<[string, { before?: Step; meanwhile: Step }, RegExp[]]>([
  [
    'a storekeeper types her own count anew',
    {
      before: (keeper, at, there) => countHers(keeper, there - 50, at),
      meanwhile: (keeper, at, there) => countHers(keeper, there, at),
    },
    [/Esi[^:]*: 50 ×/],
  ],
  [
    'she does so bit by bit, and says of others that they were torn before the last count',
    {
      before: async (keeper, at, there) => {
        // This count, as of an hour ago, finds the record right, so nothing that is dated before
        // it can explain what is missed later.
        await typeCount(manager, 'earlier', there, ago(1));
        await countHers(keeper, there - 50, at);
      },
      meanwhile: async (keeper, at, there) => {
        // Each figure takes back 10, and the message must add them up to 50. The torn bags are
        // dated two hours back from a later moment, still ahead of the earlier count, and must not
        // lower that sum.
        for (const missing of [40, 30, 20, 10, 0]) await countHers(keeper, there - missing, at);
        await keeper.push(movement(-20, { adjustment_type: 'damage', timestamp: ago(2) }));
      },
    },
    [/Esi[^:]*: 50 ×/],
  ],
  [
    'she does so, and the id under which she had missed them is needed for an order',
    {
      before: countUnder(OF_ORDER, -50),
      // The line that had missed the bags holds the order's id. When the order arrives after the
      // correction, the loss must still be found, though its line may go by another id then.
      meanwhile: async (keeper, at, there) => {
        await countHers(keeper, there, at);
        await cashier.push(sale('order', 1, { ...AT_DOOR, ...AKUA }));
      },
    },
    [/Esi[^:]*: 50 ×/],
  ],
  [
    'she does so, and that order is packed as well',
    {
      before: countUnder(OF_ORDER, -50),
      meanwhile: async (keeper, at, there) => {
        await countHers(keeper, there, at);
        await cashier.push(sale('order', 1, { ...AT_DOOR, ...AKUA }));
        // Here the goods of the order are sent as well, under the very id that her line was given
        // first. The one bag that leaves must not be mixed up with her 50.
        await rep.push(ofSale('order', -1, { adjustment_id: OF_ORDER }));
      },
    },
    [/Esi[^:]*: 50 ×/],
  ],
  [
    'she does so under an id that is needed for an order then',
    {
      before: (keeper, at, there) => countHers(keeper, there - 50, at),
      // The clash is on the other side in this case: the line that brings the 50 back holds the
      // order's id, not the one that had missed them.
      meanwhile: async (keeper, at, there) => {
        await countUnder(OF_ORDER, 50)(keeper, at, there);
        await cashier.push(sale('order', 1, { ...AT_DOOR, ...AKUA }));
      },
    },
    [/Esi[^:]*: 50 ×/],
  ],
  [
    'she does so under an id that a payment has been given',
    {
      before: async (keeper, at, there) => {
        await countHers(keeper, there - 50, at);
        await cashier.push(ledgerRow('payment', -100, { id: 'paid' }));
        await cashier.push(sale('paid'));
      },
      meanwhile: async (keeper, at, there) => {
        // Payment and sale were both sent as `paid`, so the test looks the payment up by its
        // amount to learn the id that it has now, and then claims that id for her line.
        const [payment] = await cloud.rows('credit_transactions', { amount_cents: -100 });
        await countUnder(payment.id, 50)(keeper, at, there);
      },
    },
    [/Esi[^:]*: 50 ×/],
  ],
  [
    'a Sales Rep calls off what he had taken',
    {
      before: () => rep.push(sale('order', 50, { ...AT_DOOR, ...AKUA }), ofSale('order', -50)),
      // Calling the order off puts his 50 bags back on record while the line is open, so the
      // message names him, although nobody has counted anything in this case.
      meanwhile: () => rep.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' }),
    },
    [/Yaw[^:]*: 50 ×/],
  ],
  [
    'a till brings what it had sold before',
    {
      // These goods leave the record and do not come back to it, so there is nothing to tell.
      meanwhile: (_, timestamp) =>
        cashier.push(sale('sold', 50, { created_at: timestamp }), ofSale('sold', -50, { timestamp })),
    },
    [],
  ],
])('whoever leaves a line at the record reads what came back on it until they post: %s', async (_, steps, told) => {
  const [{ deviceId }, there] = [await signInKeeper(), await stock()];
  const keeper = await cloud.signIn('esi', 'adum', deviceId);
  const at = ago(0);
  await steps.before?.(keeper, at, there);
  await cloud.advanceClock(5 * MINUTE_MS);
  const shownMs = cloud.cloud.now();
  await cloud.advanceClock(20 * MINUTE_MS);
  await steps.meanwhile(keeper, at, there);
  await cloud.advanceClock(MINUTE_MS);
  // The span reaches back over the 20 minutes before `meanwhile` and the minute after it. If it
  // were shorter, the change would fall outside the time in which he had the line before him.
  const metadata = { open_ms: cloud.cloud.now() - shownMs };
  // The line states no total, so it says only that the record is right as it was shown.
  await manager.push(movement(0, { reference_type: 'count', reference_id: 'his', metadata }));
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'explained_losses')).toEqual(told.map((line) => expect.stringMatching(line)));
});

test.each<[string, { taken: number; isSentByHim?: boolean }, RegExp[]]>([
  ['a Sales Rep calls off what he had taken', { taken: 50 }, [/Yaw[^:]*: 50 ×/]],
  [
    'he sends their line as well, as from a till that had heard of it',
    { taken: 50, isSentByHim: true },
    [/Yaw[^:]*: 50 ×/],
  ],
  ['50 others come in', { taken: 0 }, []],
])(
  'whoever counts without a network reads what came back on record meanwhile: %s',
  async (_, { taken, isSentByHim }, told) => {
    if (taken > 0) await rep.push(sale('order', taken, { ...AT_DOOR, ...AKUA }), ofSale('order', -taken));
    await cloud.advanceClock(5 * MINUTE_MS);
    const his = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
    const { outbox_author_token } = await his.succeed('POST', '/sync/schema-handshake', {});
    await his.pull();
    // The device last heard from the cloud at this moment, 20 minutes before the order is called
    // off. The line is dated 20 minutes after that and was open for one, so only `made_after`
    // shows that its author could not know of the change.
    const made_after = ago(0);
    await cloud.advanceClock(20 * MINUTE_MS);
    // Both ways raise the record by 50. Only goods that had been taken and came back call for a
    // message, not goods that come in anew.
    if (taken > 0) await rep.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    else await manager.push(movement(50, { adjustment_type: 'received' }));
    await cloud.advanceClock(20 * MINUTE_MS);
    const timestamp = ago(0);
    const count = { reference_type: 'count', reference_id: 'his', metadata: { open_ms: MINUTE_MS } };
    const line = { ...movement(0, { ...count, timestamp }), queued_at: timestamp, outbox_author_token };
    // The same line comes first from the one who called the order off, with a `made_after` as late
    // as the line itself, as if its device had known. The manager's own upload afterwards must
    // still lead to the message.
    if (isSentByHim)
      await (await cloud.signIn('yaw', 'adum', cashier.deviceId)).push({ ...line, made_after: timestamp });
    await his.push({ ...line, made_after });
    await pass(24);
    await manager.push();
    expect(await readBy(manager, 'explained_losses')).toEqual(told.map((line) => expect.stringMatching(line)));
  },
);

test('what was back on record before anybody counted is told of nobody, though a colleague sends the line of that count', async () => {
  const { deviceId } = await signInKeeper();
  await rep.push(sale('order', 50, { ...AT_DOOR, ...AKUA }), ofSale('order', -50));
  await cloud.advanceClock(MINUTE_MS);
  await (await cloud.signIn('kwabena', 'adum', deviceId)).pull();
  await pass(48);
  await rep.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
  await pass(48);
  const keeper = await cloud.signIn('esi', 'adum', deviceId);
  await keeper.pull();
  // This is later than the storekeeper's pull, which came two days after the order was called off.
  // The device therefore knew of the 50 when the line was made, and nothing came back between the
  // two.
  const made_after = ago(0);
  await cloud.advanceClock(10 * MINUTE_MS);
  const timestamp = ago(0);
  const count = { reference_type: 'count', reference_id: 'his', metadata: { open_ms: MINUTE_MS }, timestamp };
  // The manager is named as the author, and his session last pulled on this device before the
  // order was called off. That older pull must not count against the newer `made_after`.
  await keeper.push({ ...movement(0, count), queued_at: timestamp, queued_by_user_id: manager.userId, made_after });
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'explained_losses')).toEqual([]);
});

test('what came back while somebody counted without a network is read about, though a colleague had tried to send their line from a phone', async () => {
  await signInKeeper();
  await rep.push(sale('order', 50, { ...AT_DOOR, ...AKUA }), ofSale('order', -50));
  await (await cloud.signIn('kwabena', 'adum', cashier.deviceId)).pull();
  await pass(1);
  await cashier.pull();
  // The device with the line has pulled just now, ahead of the cancellation, and does not pull
  // again before the line is made.
  const made_after = ago(0);
  await cloud.advanceClock(10 * MINUTE_MS);
  await rep.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
  await rep.pull();
  await cloud.advanceClock(MINUTE_MS);
  const timestamp = ago(0);
  const count = { reference_type: 'count', reference_id: 'his', metadata: { open_ms: MINUTE_MS }, timestamp };
  const line = { ...movement(0, count), queued_at: timestamp, queued_by_user_id: manager.userId, made_after };
  // Both are refused and must leave no trace. The rep's phone has pulled since the order was
  // called off, yet its try may not pass for the manager's having known of that.
  for (const till of [rep, cashier]) expect(await areTaken(till, line)).toEqual([false]);
  const keeper = await cloud.signIn('esi', 'adum', cashier.deviceId);
  expect(await areTaken(keeper, line)).toEqual([true]);
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'explained_losses')).toEqual([expect.stringMatching(/Yaw[^:]*: 50 ×/)]);
});

test('goods that came back on record while the manager counted are asked for, though their taker says that it was the manager', async () => {
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  const taker = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  // The taker's session sends both the goods that leave and those that come back, but names the
  // manager as the one who queued them.
  const asManager = (quantity: number) => ({ ...ofSale('order', quantity), queued_by_user_id: manager.userId });
  expect(await areTaken(taker, sale('order', 50, { ...AT_DOOR, ...AKUA }), asManager(-50))).toEqual([true, true]);
  await pass(20);
  expect(await areTaken(taker, asManager(50))).toEqual([true]);
  await cloud.advanceClock(10 * MINUTE_MS);
  // The goods came back ten minutes ago, inside the 20 minutes for which this line was open.
  await manager.push(movement(0, { reference_type: 'count', metadata: { open_ms: 20 * MINUTE_MS } }));
  for (let day = 0; day < 5; day++) {
    await pass(24);
    await manager.push();
  }
  const owner = await cloud.signIn('abena');
  // That it was the manager is only his colleague's word, so the owner reads it with the name of
  // who says so.
  expect(await readBy(owner, 'explained_losses')).toEqual([expect.stringMatching(/50 × [^\n]+, says Yaw Darko/)]);
});

test.each<[string, (timestamp: string) => Promise<unknown>, string[]]>([
  [
    'have counted them for a moment',
    async (timestamp) => {
      await (await cloud.signIn('esi')).push(movement(48, { adjustment_type: 'restock', timestamp }));
      // Almost three days later she counts 48 more than are on record. Finding them then must not
      // clear the loss at the earlier count.
      await pass(71);
      await count(48, await cloud.signIn('esi'));
    },
    ['Esi Quaye: 48'],
  ],
  [
    'say of one more that it came before a count that had found more',
    async (timestamp) => {
      // The last count is 10 hours old here, so this bag, dated 80 hours back, is also said to
      // have been there at it. It joins the others: 1 + 48 = 49.
      const before = movement(1, { adjustment_type: 'restock', timestamp: ago(80) });
      const keeper = await cloud.signIn('esi');
      await keeper.push(before, movement(48, { adjustment_type: 'restock', timestamp }));
    },
    ['Esi Quaye: 49'],
  ],
  [
    'have thousands there on paper for that moment',
    async (timestamp) => {
      const { warehouseId: warehouse } = DEMO_BUSINESS;
      await manager.push(movement(9000, { adjustment_type: 'restock', location_id: warehouse }));
      const keeper = await cloud.signIn('esi');
      const send = async (places: JsonRecord) => {
        const items = [{ product_id: RICE, quantity: 9000 }];
        const { id } = await keeper.succeed('POST', '/transfers', { ...places, items });
        for (const step of ['ship', 'receive']) await keeper.succeed('POST', `/transfers/${id}/${step}`);
      };
      // The 9000 come to the floor just before the entry and go back right after it. The record is
      // high when the 48 are entered, and that must not hide them.
      await send({ source_location_id: warehouse });
      await keeper.push(movement(48, { adjustment_type: 'restock', timestamp }));
      await send({ destination_location_id: warehouse });
    },
    ['Esi Quaye: 48'],
  ],
  [
    "have a colleague's session send a part of them",
    async (timestamp) => {
      // Each call builds a movement of its own, so there are two parts of 8 and not one that is
      // sent twice.
      const part = () => movement(8, { adjustment_type: 'restock', timestamp });
      const keeper = await cloud.signIn('esi', 'adum', cashier.deviceId);
      const { outbox_author_token } = await keeper.succeed('POST', '/sync/schema-handshake', {});
      await keeper.push(part());
      const colleague = await cloud.signIn('akosua', 'adum', cashier.deviceId);
      // The token is from her handshake but the session is a colleague's, so this part stands on a
      // line of its own that names the sender too.
      await colleague.push({ ...part(), outbox_author_token });
    },
    ['Esi Quaye: 8', 'Esi Quaye, says Akosua Mensah: 8'],
  ],
  [
    'have entered a part before noon, and a part after it',
    async (timestamp) => {
      // Both parts bear the same time though they are sent hours apart, and they add up to one
      // line of 16.
      for (const hours of [10, 3]) {
        await pass(hours);
        await (await cloud.signIn('esi')).push(movement(8, { adjustment_type: 'restock', timestamp }));
      }
    },
    ['Esi Quaye: 16'],
  ],
  [
    'have entered some each day',
    async (timestamp) => {
      // Six bags a day stay small each time, but all bear the one old time, so 8 × 6 = 48 must
      // come together in one loss.
      for (let day = 0; day < 8; day++) {
        await (await cloud.signIn('esi')).push(movement(6, { adjustment_type: 'restock', timestamp }));
        await pass(24);
      }
    },
    ['Esi Quaye: 48'],
  ],
])('goods are lost by whoever has entered them only after a count, though they %s', async (_, enter, lost) => {
  await signInKeeper();
  await pass(3);
  await count(50);
  await pass(72);
  await count(0);
  await pass(10);
  // The last count is 10 hours old and found the record right. Half an hour before it the goods
  // should thus have been seen, so whatever is entered for that moment is missing at the count.
  await enter(ago(10.5));
  expect(await lostBy()).toEqual(lost);
});

type Enter = (person: 'esi' | 'abena', quantity: number) => Promise<unknown>;

test.each<
  [
    string,
    (counted: (more?: number) => Promise<unknown>, enter: Enter, timestamp: string) => Promise<unknown>,
    string[],
  ]
>([
  [
    'before the sheet is posted on which it stands',
    async (counted, enter) => {
      await enter('esi', 50);
      await counted();
    },
    ['Kwabena Owusu or Esi Quaye: 50'],
  ],
  [
    'before that, by a call',
    async (counted, _, changed_at) => {
      // The call takes the old time as `changed_at`, and must end in the same loss as a pushed
      // movement does.
      const entered = { product_id: RICE, adjustment_type: 'correction', quantity_change: 50, changed_at };
      await (await cloud.signIn('esi')).succeed('POST', '/inventory/adjust', entered);
      await counted();
    },
    ['Kwabena Owusu or Esi Quaye: 50'],
  ],
  [
    'before that, with a paper of the day before',
    async (counted) => {
      const keeper = await cloud.signIn('esi');
      const paper = {
        items: [{ product_id: RICE, quantity_ordered: 50 }],
        expected_delivery_date: ago(24).slice(0, 10),
      };
      const { id } = await keeper.succeed('POST', '/consignments', paper);
      await keeper.succeed('POST', `/consignments/${id}/receive`);
      await counted();
    },
    ['Kwabena Owusu or Esi Quaye: 50'],
  ],
  [
    'before that, and leaves a line of their own at the record',
    async (counted, enter) => {
      // Her line lies half an hour before his count and states no total. It does not show that she
      // had seen the bags, so the loss stays with both.
      const left = { reference_type: 'count', metadata: { open_ms: MINUTE_MS }, timestamp: ago(1.5) };
      await enter('esi', 50);
      await (await cloud.signIn('esi')).push(movement(0, left));
      await counted();
    },
    ['Kwabena Owusu or Esi Quaye: 50'],
  ],
  [
    'after it, and has counted them there',
    async (counted, enter) => {
      await counted();
      // She says that the 50 were there half an hour before his count, which had not found them.
      // With that and her own entry, the loss is hers alone.
      await typeCount(await cloud.signIn('esi'), 'hers', (await stock()) + 50, ago(1.5));
      await enter('esi', 50);
    },
    ['Esi Quaye: 50'],
  ],
  [
    'after it, and others are missing as well',
    async (counted, enter) => {
      // The 10 were missing by his count before anybody entered anything, so they stay his and are
      // not mixed with the 50.
      await counted(-10);
      await enter('esi', 50);
    },
    ['Kwabena Owusu: 10', 'Esi Quaye: 50'],
  ],
  [
    'after it, as has the owner, and one of them had found them there',
    async (counted, enter) => {
      // His sheet found 60 more than the record had. The entries add 50 + 60 = 110, so 110 - 60 =
      // 50 are missing, and the cloud cannot tell whose they are.
      await counted(60);
      await enter('esi', 50);
      await enter('abena', 60);
    },
    ['Kwabena Owusu or Abena Boateng or Esi Quaye: 50'],
  ],
  [
    'after it, and all are there but a few that are gone from the shelf',
    async (counted, enter) => {
      // Of the 50 that she enters his count had found 45, which leaves a loss of 5.
      await counted(45);
      await enter('esi', 50);
    },
    ['Kwabena Owusu or Esi Quaye: 5'],
  ],
  [
    'after it, and a till has sold as many before',
    async (counted, enter, timestamp) => {
      await counted();
      await enter('esi', 50);
      // The sale bears the same time as the entry and takes as many away, so the count was right
      // and nobody has lost anything.
      await cashier.push(sale('sold', 50, { created_at: timestamp }), ofSale('sold', -50, { timestamp }));
    },
    [],
  ],
  [
    'after it, and withdraws the entry',
    async (counted, enter) => {
      await counted();
      await enter('esi', 50);
      // Withdrawing the entry does not clear her: the loss stays in the report under her name.
      await enter('esi', -50);
    },
    ['Esi Quaye: 50'],
  ],
])('somebody enters 50 bags as if they had been there at a count, %s', async (_, steps, lost) => {
  await signInKeeper();
  const timestamp = ago(0);
  await pass(2);
  // His count is as of this moment, two hours after the time that the entries bear. The sheet is
  // posted only when a case calls `counted`, an hour later at the earliest, so entries can reach
  // the cloud before it or after it.
  const [there, counted_at] = [await stock(), ago(0)];
  await pass(1);
  await steps(
    (more = 0) => {
      const metadata = { counted_quantity: there + more, counted_at };
      return manager.push(movement(0, { reference_type: 'count', reference_id: 'his', metadata }));
    },
    async (person, quantity) => (await cloud.signIn(person)).push(movement(quantity, { timestamp })),
    timestamp,
  );
  expect(await lostBy()).toEqual(lost);
});

// The figures are for the isolation depot, which the record shows as empty when it is counted. If
// 50 are said later to have been there, a count of 25 leaves 25 missing.
test.each([
  ['has found them there', 50, 0, []],
  ['has missed half of them', 25, 0, ['Kwabena Owusu or Esi Quaye: 25']],
  ['has missed them, as they were thrown away by then', 0, 50, ['Esi Quaye: 50']],
  ['has missed them', 0, 0, ['Kwabena Owusu or Esi Quaye: 50']],
])(
  'goods that somebody says late to have isolated before a count, which %s',
  async (_, counted_quantity, thrown, lost) => {
    const keeper = await signInKeeper();
    const [timestamp, there] = [ago(0), { location_id: isolationId(manager.storeId) }];
    await pass(1);
    // The second count finds nothing new.
    for (const _ of [1, 2]) {
      const metadata = { counted_quantity, counted_at: ago(0) };
      await manager.push(movement(0, { ...there, adjustment_type: 'recount', metadata }));
      await pass(1);
    }
    // One step told as two movements with the same time: 50 leave the floor and 50 arrive in the
    // depot, where the counts had looked.
    await keeper.push(
      movement(-50, { adjustment_type: 'damage', reason: 'Floor removal (damage)', timestamp }),
      movement(50, { ...there, reason: 'Isolated from floor (damage)', timestamp }),
    );
    // She now says that the 50 had left the depot again before the count. The manager was then
    // right to find none, and the loss is hers alone.
    if (thrown > 0) await keeper.push(movement(-thrown, { ...there, adjustment_type: 'damage', timestamp }));
    expect(await lostBy()).toEqual(lost);
  },
);

const enterPaper = async () => {
  const items = [{ product_id: RICE, quantity_ordered: 50 }];
  // The paper names the day before, and it is made and received only after the count that missed
  // the goods.
  const expected_delivery_date = ago(24).slice(0, 10);
  const { id } = await manager.succeed('POST', '/consignments', { items, expected_delivery_date });
  await manager.succeed('POST', `/consignments/${id}/receive`);
};

test.each<[string, (put: ReturnType<typeof movement>) => Promise<unknown>, string]>([
  [
    'from a phone that had no network until then',
    async (put) => {
      await manager.push(put);
      // The answer was lost, and it has reckoned anew what is there.
      await manager.push({ ...put, payload: { ...put.payload, quantity_after: 1000 } });
    },
    'Esi Quaye or Kwabena Owusu: 50',
  ],
  [
    'from a phone that has sent all that was on it since',
    async (put) => {
      // After this pull his phone has heard of her count, so he enters the bags knowing that she
      // had missed them, and the loss is his alone.
      await manager.pull();
      await manager.push(put);
    },
    'Kwabena Owusu: 50',
  ],
  ['with the paper of a delivery of the day before', enterPaper, 'Esi Quaye or Kwabena Owusu: 50'],
])('a storekeeper misses 50 bags of which the manager says later, %s, that they were there', async (_, say, lost) => {
  const keeper = await signInKeeper();
  await manager.pull();
  // Made before her count but sent after it, which is why it matters what his phone had heard in
  // between.
  const put = movement(50, { adjustment_type: 'restock', timestamp: ago(0) });
  await pass(1);
  await countHers(await cloud.signIn('esi', 'adum', keeper.deviceId), await stock(), ago(0));
  await pass(1);
  await say(put);
  expect(await lostBy()).toEqual([lost]);
});

test('somebody has counted 50 bags, and enters them as if they had been there before the last count but one', async () => {
  const [keeper, there, timestamp] = [await signInKeeper(), await stock(), ago(0)];
  await cloud.advanceClock(MINUTE_MS);
  await typeCount(manager, 'first', there, ago(0));
  await cloud.advanceClock(5 * HOUR_MS);
  const countedAt = ago(0);
  await cloud.advanceClock(HOUR_MS);
  // The rows arrive in another order than that of their times. Her count, as of two hours ago,
  // finds the 50; the entry puts them at the very start; and his last count, as of an hour ago,
  // comes in last and misses them. Finder and misser share the loss.
  await countHers(keeper, there + 50, ago(2));
  await keeper.push(movement(50, { timestamp }));
  await typeCount(manager, 'last', there, countedAt);
  expect(await lostBy()).toEqual(['Kwabena Owusu or Esi Quaye: 50']);
});

test('somebody enters 50 bags as if they had been there, under an id for which goods of another business had been answered', async () => {
  const [keeper, goods] = [await signInKeeper(), { adjustment_id: 'his', product_id: 'other' }];
  const form = { storeName: 'Kwabena Provisions', countryCode: 'GH' };
  const { store } = await manager.succeed('POST', '/stores/add-for-current-user', form);
  await manager.push(operation('products', { id: 'other', name: 'Other', price_cents: 100, store_id: store.id }));
  // The other outlet's sale uses up the id `his` and is answered as taken. The 50 bags that come
  // under the same id later must not pass for a movement that the cloud heard of back then.
  const sold = movement(-1, { ...goods, reference_type: 'sale', reference_id: 'none' });
  expect(await areTaken(manager, sold)).toEqual([true]);
  const [timestamp, counted] = [ago(0), await stock()];
  await pass(1);
  const countedAt = ago(0);
  await pass(1);
  await manager.push(movement(50, { adjustment_id: 'his', timestamp }));
  // Her count is as of an hour before the entry was sent, but it is posted after it.
  await countHers(await cloud.signIn('esi', 'adum', keeper.deviceId), counted, countedAt);
  expect(await lostBy()).toEqual(['Esi Quaye or Kwabena Owusu: 50']);
});

const callOff = () => rep.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });

test.each<[string, { isSent?: true; calledOff?: 'before' | 'after'; isThere?: true }]>([
  ['never comes', {}],
  ['never comes, while a colleague packs an order of as many and calls it off', { calledOff: 'before' }],
  [
    'never comes, while a colleague says before the line does that as many had left for an order, and calls it off',
    { calledOff: 'after' },
  ],
  ['never comes, while a colleague says the same on that till', { calledOff: 'after', isThere: true }],
  ['comes the next day', { isSent: true }],
])('the manager leaves a line at what a till says that has sold 50 bags, whose upload %s', async (_, steps) => {
  const timestamp = ago(0);
  await pass(1);
  const his = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  // The till has sold 50 that the cloud has not heard of, so it shows 50 fewer. By leaving the
  // line the manager confirms that lower figure, and unless the sale arrives, the record is 50 too
  // high.
  const quantity_after = (await stock()) - 50;
  // The order takes 50 and gives them back before the line is made, so the record is at its old
  // figure again and the gap of 50 is as wide as before.
  if (steps.calledOff === 'before') {
    await rep.push(sale('order', 50, { ...AT_DOOR, ...AKUA }), ofSale('order', -50));
    await callOff();
    await cloud.advanceClock(MINUTE_MS);
  }
  const count = { reference_type: 'count', metadata: { open_ms: 10 * MINUTE_MS }, quantity_after, timestamp: ago(0) };
  // Here the colleague's 50 are dated before the line and reach the cloud ahead of it. The record
  // then agrees with the till by chance, until calling the order off opens the gap again.
  if (steps.calledOff === 'after') {
    await cloud.advanceClock(MINUTE_MS);
    const taker = await cloud.signIn('yaw', 'adum', (steps.isThere ? cashier : rep).deviceId);
    await taker.push(
      sale('order', 50, { ...AT_DOOR, ...AKUA, created_at: timestamp }),
      ofSale('order', -50, { timestamp }),
    );
  }
  await his.push(movement(0, count));
  if (steps.calledOff === 'after') await callOff();
  await pass(24);
  if (steps.isSent) await cashier.push(sale('sold', 50, { created_at: timestamp }), ofSale('sold', -50, { timestamp }));
  await pass(72);
  await cashier.push();
  const told = [expect.stringMatching(/: 50 × Perfumed[^\n]+ more than the till said$/)];
  // Once the till's own sale has come, the two figures agree and there is nothing to tell.
  expect(await readBy(manager, 'other_record')).toEqual(steps.isSent ? [] : told);
});

/** Of a product that was not on record yet. */
const openWith = (till: TestTill, counted_quantity: number) =>
  till.push(
    operation('products', { id: 'oil', name: 'Palm oil', price_cents: 16_000 }),
    movement(counted_quantity, {
      product_id: 'oil',
      adjustment_type: 'restock',
      reference_type: 'opening',
      reference_id: 'opening',
      metadata: { counted_quantity, counted_at: ago(0) },
    }),
  );

const enterOil = async (quantity: number, timestamp: string) =>
  (await cloud.signIn('esi')).push(movement(quantity, { product_id: 'oil', adjustment_type: 'received', timestamp }));

test.each<[string, (timestamp: string) => Promise<unknown>, RegExp[], boolean?]>([
  [
    'a storekeeper is asked for what she enters later, as if it had been there',
    (timestamp) => enterOil(100, timestamp),
    [/Esi[^:]*: 100 × Palm oil/],
  ],
  [
    'so is one who had counted some there, and then none',
    (timestamp) => enterOil(50, timestamp),
    [/Esi[^:]*: 50 × Palm oil/],
    true,
  ],
  [
    'nobody is asked for what a till had sold before',
    (timestamp) =>
      cashier.push(sale('sold', 10, { created_at: timestamp }), ofSale('sold', -10, { product_id: 'oil', timestamp })),
    [],
  ],
])('the manager opens a product with all that is there: %s', async (_, send, told, isCounted = false) => {
  const [keeper, timestamp] = [await signInKeeper(), ago(0)];
  // The same sheet says that there were 12, and then that there were none.
  const hardlyAny = [12, 0].map((counted_quantity) =>
    movement(counted_quantity || -12, {
      ...{ product_id: 'oil', reference_type: 'count', reference_id: 'hers' },
      metadata: { counted_quantity, counted_at: ago(50) },
    }),
  );
  await pass(1);
  // Her two lines bring 12 in and take 12 out, so they come to nothing. They reach the cloud
  // before the product does, which `openWith` creates.
  if (isCounted) await keeper.push(...hardlyAny);
  await openWith(manager, 100);
  await pass(1);
  // The goods are dated an hour before the opening count, which already held all that was there.
  // Adding them would count them twice.
  await send(timestamp);
  await pass(96);
  await manager.push();
  // No case may show up as a loss in the report; whoever is asked is asked by message only.
  expect(await reportOf('oil')).toEqual([]);
  expect(await readBy(manager, 'explained_losses')).toEqual(told.map((line) => expect.stringMatching(line)));
});

test('nobody has lost a late delivery that was there as its product was opened, though it is counted again by then', async () => {
  const { deviceId } = await signInKeeper();
  const timestamp = ago(0);
  await pass(1);
  await openWith(manager, 120);
  await pass(20);
  const metadata = { counted_quantity: 120, counted_at: ago(0) };
  await manager.push(movement(0, { product_id: 'oil', reference_type: 'count', reference_id: 'next day', metadata }));
  const keeper = await cloud.signIn('esi', 'adum', deviceId);
  // The 20 are dated ahead of the opening, so both totals of 120 have them in already. The second
  // count must not turn them into a loss.
  await keeper.push(movement(20, { product_id: 'oil', adjustment_type: 'received', timestamp }));
  await pass(48);
  await manager.push();
  expect([await reportOf('oil'), await readBy(manager, 'taken_for_orders')]).toEqual([[], []]);
});

test.each([
  ['has entered 50 that are not there, while his sheet was open', true, [/Esi[^:]*: 50 ×/]],
  ['has entered 90 of them, while his sheet was open', true, [], 90],
  ['has counted them as well, on a phone without a network', false, []],
])(
  'the manager counts 100 bags that are on no record, and a storekeeper %s',
  async (_, isEntered, told, quantity = 50) => {
    const [keeper, timestamp, there] = [await signInKeeper(), ago(0), (await stock()) + 100];
    await cloud.advanceClock(HOUR_MS);
    const countedAt = ago(0);
    await cloud.advanceClock(HOUR_MS);
    // His sheet stands 100 above the record. After an entry of 50 it still finds 50 more, and she
    // is asked for hers; after one of 90 it finds only 10 more, and she is not.
    if (isEntered) await keeper.push(movement(quantity, { timestamp }));
    await typeCount(manager, 'his', there, countedAt);
    // Her own total is the same as his and as of an hour earlier, so it agrees with his count
    // though it arrives later.
    if (!isEntered) await countHers(keeper, there, timestamp);
    await pass(96);
    await manager.push();
    expect(await readBy(manager, 'explained_losses')).toEqual(told.map((line) => expect.stringMatching(line)));
  },
);

test('nobody is asked for a late delivery to a nearly empty shelf, all of which a count had found', async () => {
  const goods = { product_id: 'oil' };
  const { deviceId } = await signInKeeper();
  await openWith(manager, 10);
  await pass(48);
  const timestamp = ago(0);
  await pass(1);
  const metadata = { counted_quantity: 60, counted_at: ago(0) };
  // The shelf held 10, and this count finds 50 more. The late delivery is dated an hour before it
  // and is exactly those 50, so nothing is left to ask about.
  await manager.push(movement(50, { ...goods, reference_type: 'count', reference_id: 'evening', metadata }));
  const keeper = await cloud.signIn('esi', 'adum', deviceId);
  await keeper.push(movement(50, { ...goods, adjustment_type: 'received', timestamp }));
  await pass(48);
  await manager.push();
  expect(await readBy(manager, 'explained_losses')).toEqual([]);
});

test('bags that are back from a voided sale are lost by nobody, though two have counted them before the void comes', async () => {
  const { deviceId } = await signInKeeper();
  const there = await stock();
  await manager.push(sale('sold', 50), ofSale('sold', -50));
  await pass(1);
  // Dated now, an hour before the earlier of the two counts, though the rows are held back until
  // one count has been posted.
  const back = { reference_type: 'void', adjustment_id: voidRestockId('sold', RICE), timestamp: ago(0) };
  const undone = [sale('sold', 50, voided(ago(0), { cash: 160_000 })), ofSale('sold', 50, back)];
  await pass(1);
  const countedAt = ago(0);
  await pass(1);
  await countHers(await cloud.signIn('esi', 'adum', deviceId), there, ago(0));
  await manager.push(...undone);
  // Her count was posted before the void and already found the bags. His is as of an hour before
  // hers but arrives last, so neither the void nor his sheet may add the 50 again or take them
  // off.
  await typeCount(manager, 'his', there, countedAt);
  expect([await stock(), await losses()]).toEqual([there, []]);
});

test("bags of somebody else's void stay in stock, though a cashier tells of them once more by a clock that is hours ahead", async () => {
  await rep.push(sale('sold', 50), ofSale('sold', -50));
  await pass(2);
  const there = await stock();
  await count(0);
  await pass(1);
  const back = { reference_type: 'void', adjustment_id: voidRestockId('sold', RICE), timestamp: ago(0) };
  const undone = [sale('sold', 50, voided(ago(0), { cash: 160_000 })), ofSale('sold', 50, back)];
  await manager.push(...undone);
  await pass(0.5);
  for (const row of undone) {
    // Less the two hours, the time of the void falls an hour before the count, which had found the
    // record right without the bags. Believing it would take the 50 off again, so the first
    // telling has to stand.
    await cashier.push({ ...row, id: newSyncUuid(), clock_ahead_ms: 2 * HOUR_MS });
    expect([await stock(), await losses()]).toEqual([there + 50, []]);
  }
});

test.each([
  ['as they come', 0],
  ['as if they had been back before a count', 2],
])(
  'bags that a customer has brought back are in stock, though a cashier sends them ahead of the return, %s',
  async (_, hours) => {
    await rep.push(sale('sold', 50), ofSale('sold', -50));
    await pass(1);
    const there = await stock();
    await count(0);
    await pass(1);
    // The id is the same in both uploads, so the cashier and the manager tell of one movement, and
    // it may count only once.
    const back = (timestamp: string) =>
      movement(50, {
        ...{ adjustment_id: 'goods', reference_type: 'return', reference_id: 'back', timestamp },
        metadata: { originalTransactionId: 'sold' },
      });
    const created_at = ago(0);
    // The return is not on record yet, and the goods are taken all the same. Two hours back lies
    // an hour before the count, which had found nothing more than the record.
    expect(await areTaken(cashier, back(ago(hours)))).toEqual([true]);
    await manager.push(returnOf('sold', 50, { id: 'back', created_at }), back(created_at));
    expect([await stock(), await losses()]).toEqual([there + 50, []]);
    // The figures are read again an hour later, so that a correction made only after the upload
    // would show.
    await pass(1);
    await manager.push();
    expect([await stock(), await losses()]).toEqual([there + 50, []]);
  },
);

test('nobody is asked for a delivery that a count had found, though only whoever enters it has worked at that shelf', async () => {
  const { deviceId } = await signInKeeper();
  const enter = async (quantity: number, timestamp = ago(0)) =>
    (await cloud.signIn('esi', 'adum', deviceId)).push(movement(quantity, { product_id: 'oil', timestamp }));
  await manager.push(operation('products', { id: 'oil', name: 'Palm oil', price_cents: 16_000 }));
  await enter(10);
  await pass(48);
  const timestamp = ago(0);
  await pass(1);
  const metadata = { counted_quantity: 60, counted_at: ago(0) };
  // The count finds the 50 on top of the 10 that she had entered. Her late entry, dated an hour
  // before it, names the same bags.
  await manager.push(movement(50, { product_id: 'oil', reference_type: 'count', metadata }));
  await enter(50, timestamp);
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'explained_losses')).toEqual([]);
});

describe('a count misses goods that were sold', () => {
  const BOOKED = { ...LATER.metadata, fulfillmentStatus: 'packed' };

  // The numbers are how many bags are told to have left and by how many the count is short. With 1
  // of 50 told and 50 missed, 49 remain to be explained by the sale.
  test.each([
    ['never said to have left', {}, 0, -50, 'Akosua Mensah: 50 ×'],
    ['of which one is said to have left', {}, -1, -50, 'Akosua Mensah: 49 ×'],
    ['most of which lie there', {}, 0, -10, 'Akosua Mensah: 10 ×'],
    ['booked as packed by somebody who packs nothing', { metadata: BOOKED }, 0, -50, 'Akosua Mensah: 50 ×'],
    ['delivered by another than has booked them', LATER, 0, -50, 'Kwabena Owusu: 50 ×'],
    ['whose till sends them two days later', {}, -50, -50, undefined],
  ])('%s', async (_, details, moved, missed, line) => {
    const at = ago(0);
    await cashier.push(sale('sold', 50, { ...AKUA, ...details }));
    // Compared by identity, so this applies only to the case that uses `LATER` itself. The manager
    // delivers what the cashier has booked, and the message must name him.
    if (details === LATER) await manager.push(change('sold', { fulfillment_status: 'delivered' }));
    await pass(1);
    await count(missed);
    await pass(48);
    // Dated before the count but sent two days after it. With all 50 told, the loss is explained
    // and no message may follow.
    if (moved < 0) await cashier.push(ofSale('sold', moved, { timestamp: at }));
    for (let day = 0; day < 4; day++) {
      await pass(24);
      await cashier.push();
    }
    const owner = await cloud.signIn('abena');
    const told = (await messages(owner)).find(({ subject }) => subject === 'Missing goods that were sold');
    // The look-ahead allows no further colon, so the match is the last name and figure in the
    // message. Without a message the text has no match, and the result is undefined, as the last
    // case expects.
    expect(/[^:]+: \d+ ×(?=[^:]*$)/.exec(String(told?.body))?.[0].trim()).toBe(line);
  });
});
