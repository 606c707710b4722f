// What people are paid by for a month that is over.

import { expect, test } from 'vitest';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import { ago, cashier, cloud, manager, pass, readBy, rep, signInKeeper, stock, visit } from '#tests/adum.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { save } from '../core/rows.ts';
import { isolationId } from '../stock/locations.ts';
import { AKUA, LATER, ledgerRow, movement, ofSale, RICE, sale } from '../testing/operations.ts';

/**
 * Changes only the given fields of the sale. They come from a function because the rep's user id
 * is known only once the test runs, not when the table of cases is built.
 */
const changeSale = (change: () => object) => () => save(cloud.cloud, 'sales', { id: 'sold', ...change() });

test.each<[string, () => unknown, RegExp | null]>([
  [
    'gone from one person to another',
    changeSale(() => ({ cashier_id: rep.userId })),
    /, Yaw Darko: ₵160.00 more in sales by cashier\n.*, Akosua Mensah: ₵160.00 less in sales by cashier$/,
  ],
  ['fallen, as by a void', changeSale(() => ({ lifecycle_status: 'voided' })), null],
  [
    'fallen, and counts for another month then',
    () => save(cloud.cloud, 'credit_transactions', { id: 'paid', visit_id: null }),
    /, Yaw Darko: ₵5.00 less in "Van \+ collected"$/,
  ],
  [
    'risen, as by an order that is said to have been delivered then',
    () => {
      // The delivery is dated to the moment when the order was placed, so it counts for the month
      // that is already over.
      const deliveredAt = cloud.cloud.db.get('sales', 'order')?.placed_at;
      save(cloud.cloud, 'sales', { id: 'order', fulfillment_status: 'delivered', source: { deliveredAt } });
    },
    /, Akosua Mensah: ₵64.00 more in orders delivered$/,
  ],
])('a figure that has %s after the month was read, by whatever row', async (_, change, told) => {
  // Five units come to ₵160.00 and the order of two to ₵64.00, which are the figures that the
  // cases expect. The payment of -500 cents is the ₵5.00.
  await cashier.push(sale('sold', 5), sale('order', 2, { ...AKUA, ...LATER }));
  await rep.push(visit('visit'), ledgerRow('payment', -500, { id: 'paid', visit_id: 'visit' }));
  const today = new Date(ago(0));
  // Days until 13:00 UTC on the second of the next month: from noon on 10 March to 2 April that is
  // 23 days and one hour. In December the month number runs over into January of the next year.
  const daysLeft = (Date.UTC(today.getUTCFullYear(), today.getUTCMonth() + 1, 2, 13) - today.getTime()) / DAY_MS;
  await pass(daysLeft * 24);
  // An upload without any operation is enough for the figures of the past month to be kept as
  // read.
  await manager.push();
  // Written straight to the rows, so no upload announces the change. The next one, a day later,
  // has to find it by comparing figures.
  cloud.cloud.write(change);
  await pass(24);
  await manager.push();
  expect(await readBy(manager)).toEqual(told ? [expect.stringMatching(told)] : []);
});

test('what a till without a network brings of a month that was read, by one request after the other, stands on one line', async () => {
  // Taken before the clock moves, so that the late sales carry a time in the old month.
  const created_at = ago(0);
  await cashier.push(sale('sold', 5));
  const today = new Date(created_at);
  const daysLeft = (Date.UTC(today.getUTCFullYear(), today.getUTCMonth() + 1, 2, 13) - today.getTime()) / DAY_MS;
  await pass(daysLeft * 24);
  await manager.push();
  await pass(24);
  // Each sale is awaited by itself and so arrives in its own request. Both are worth ₵160.00, and
  // the message has to give ₵320.00 once instead of two lines.
  for (const id of ['first', 'second']) await cashier.push(sale(id, 5, { created_at }));
  await pass(24);
  await manager.push();
  const lines = (await readBy(manager)).join().match(/Reports of .*/g);
  expect(lines).toEqual([expect.stringMatching(/, Akosua Mensah: ₵320.00 more in sales by cashier$/)]);
});

test('what the first till to be in touch since the month was over brings of it was not read either', async () => {
  const created_at = ago(0);
  await cashier.push(sale('sold', 5));
  const today = new Date(created_at);
  const daysLeft = (Date.UTC(today.getUTCFullYear(), today.getUTCMonth() + 1, 2, 13) - today.getTime()) / DAY_MS;
  await pass(daysLeft * 24);
  // No upload comes before this one in the new month. The old figures have to be kept before its
  // sale is counted, or the ₵160.00 would pass as already read.
  await cashier.push(sale('late', 5, { created_at }));
  await pass(24);
  await manager.push();
  const lines = (await readBy(manager)).join().match(/Reports of .*/g);
  expect(lines).toEqual([expect.stringMatching(/, Akosua Mensah: ₵160.00 more in sales by cashier$/)]);
});

test.each([
  ['for no old sales of another business', true, [true]],
  ['for old sales that a till is sending, and no longer than some hours', false, [false, true]],
])('what has changed in a month that was read waits %s', async (_, isElsewhere, isTold) => {
  const then = ago(0);
  await cashier.push(sale('sold', 5));
  const form = { storeName: 'Akosua Provisions', countryCode: 'GH' };
  const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', form);
  const today = new Date(then);
  const daysLeft = (Date.UTC(today.getUTCFullYear(), today.getUTCMonth() + 1, 2, 13) - today.getTime()) / DAY_MS;
  await pass(daysLeft * 24);
  await manager.push();
  // This visit is the change to be told. It is dated to the old month but arrives after that month
  // was read.
  await rep.push(visit('late', { status: 'ended', started_at: then, ended_at: then }));
  await pass(24);
  for (const [index, expected] of isTold.entries()) {
    // A time in the old month makes the sale an old one. With the other store's id it belongs to
    // another business and must not hold the message back.
    const more = { created_at: then, ...(isElsewhere && { store_id: store.id }) };
    await cashier.push(sale(`old ${index}`, 0, more));
    expect(/Reports of [^\n]+, Yaw Darko: 1 visit more/.test((await readBy(manager)).join())).toBe(expected);
    // Ten hours later the second upload brings an old sale again, and the message has to come all
    // the same.
    await pass(10);
  }
});

/**
 * The messages are joined with line breaks, so the `m` flag lets `$` stand for the end of each
 * line.
 */
const LOST = /Reports of \w+ \d{4}: lost goods that had cost ₵[\d,.]+ \(Esi Quaye\)$/m;
const LOST_BY_EITHER = /: lost goods that had cost ₵[\d,.]+ \(Kwabena Owusu or Esi Quaye\)$/m;
/**
 * Goods that are accounted for are told without a name, so the line ends with the amount.
 */
const ACCOUNTED_FOR = /Reports of \w+ \d{4}: missing goods accounted for that had cost ₵[\d,.]+$/m;

type Rows = (then: string) => PushedOperation[];

/**
 * The sale and its stock movement carry the same old time, so together they explain five units
 * that the later count found missing.
 */
const soldThen: Rows = (at) => [sale('late', 5, { created_at: at }), ofSale('late', -5, { timestamp: at })];

test.each<[string, { byKeeper?: Rows; byCashier?: Rows }, RegExp[]]>([
  [
    'grown, as by goods that a phone says to have isolated then',
    {
      // Isolating goods takes two movements, one off the floor and one into isolation, and the
      // stock as a whole stays the same.
      byKeeper: (timestamp) => [
        movement(-50, { adjustment_type: 'damage', reason: 'Floor removal (damage)', timestamp }),
        movement(50, { reason: 'Isolated from floor (damage)', location_id: isolationId(manager.storeId), timestamp }),
      ],
    },
    [LOST],
  ],
  [
    'grown, as by goods that somebody enters as if they had been there at a count',
    { byKeeper: (timestamp) => [movement(50, { timestamp })] },
    [LOST_BY_EITHER],
  ],
  ['shrunk, as by a sale that explains what a count has missed', { byCashier: soldThen }, [ACCOUNTED_FOR]],
  [
    'grown by as many as are accounted for on the same day',
    {
      // The count takes place one hour after `then` and this damage two hours after it, so the
      // sale explains the count but not the damage. Five lost and five found would cancel out in a
      // plain sum, yet both lines are expected.
      byKeeper: (then) => [
        movement(-5, { adjustment_type: 'damage', timestamp: toIso(Date.parse(then) + 2 * HOUR_MS) }),
      ],
      byCashier: soldThen,
    },
    [LOST, ACCOUNTED_FOR],
  ],
])('losses of a month that was read have %s, while nothing else moved', async (_, { byKeeper, byCashier }, told) => {
  const { deviceId } = await signInKeeper();
  const then = ago(0);
  await pass(1);
  // The count finds five fewer than the stock says, which makes a loss of five before anything
  // arrives late.
  const metadata = { counted_quantity: (await stock()) - 5, counted_at: ago(0) };
  await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
  // Eighty days are longer than any two months, so the month of `then` is over on whatever day the
  // test runs.
  await pass(80 * 24);
  await manager.push();
  const keeper = await cloud.signIn('esi', 'adum', deviceId);
  // A case without rows for the keeper still makes an empty upload.
  await keeper.push(...(byKeeper?.(then) ?? []));
  await cashier.push(...(byCashier?.(then) ?? []));
  await pass(24);
  await manager.push();
  const read = (await readBy(manager)).join('\n');
  // Each expected line has to appear somewhere, and other lines may stand beside it.
  for (const line of told) expect(read).toMatch(line);
});

test.each([
  ['written off', 'write-off', { reason_type: 'damage' }, false],
  ['released to the floor', 'release', {}, true],
])(
  'goods that lay in isolation for weeks, and are %s once the month was read',
  async (_, how, reason, isAccountedFor) => {
    const keeper = await signInKeeper();
    const [timestamp, location_id] = [ago(0), isolationId(manager.storeId)];
    await keeper.push(
      movement(-5, { adjustment_type: 'damage', reason: 'Floor removal (damage)', timestamp }),
      movement(5, { reason: 'Isolated from floor (damage)', location_id, timestamp }),
    );
    // After weeks in isolation the goods already count as lost in the month that the manager reads
    // next.
    await pass(80 * 24);
    await manager.push();
    const goods = { product_id: RICE, quantity_base: 5, ...reason };
    await manager.succeed('POST', `/stores/${manager.storeId}/isolation/${how}`, goods);
    await pass(24);
    await manager.push();
    // A write-off of five only confirms the five that were lost before, so nothing may be told as
    // found. A release brings them back to the floor, and the earlier loss is taken back.
    expect(ACCOUNTED_FOR.test((await readBy(manager)).join('\n'))).toBe(isAccountedFor);
  },
);
