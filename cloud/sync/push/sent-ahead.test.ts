// Whoever works on a shared till can read what waits there, with the proof of whose it is, and send it first.
import { expect, test } from 'vitest';
import { HOUR_MS, MINUTE_MS } from '#lib/time.ts';
import { codBookingDebitIdForSale, codCollectCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import { ago, cashier, cloud, manager, pass, readBy, rep, signInKeeper, visit } from '#tests/adum.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import {
  AKUA,
  AT_DOOR,
  allocation,
  change,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  operation,
  sale,
  saleOnAccount,
  voided,
} from '../../testing/operations.ts';

/**
 * A sale keeps its fields under `payload.transaction`, other rows directly in the payload, so the
 * new words go wherever the fields are. The merge is shallow: a `metadata` in `said` replaces the
 * whole `metadata` of the row. The row's own id stays, so both versions speak of the same work.
 */
function reworded({ payload, ...row }: PushedOperation, said: JsonRecord): PushedOperation {
  const { transaction } = payload;
  return { ...row, payload: { ...payload, ...(transaction ? { transaction: { ...transaction, ...said } } : said) } };
}

/** Tries it with what `person` has left on a phone that the cashier works on next: she sends it as `said`, and `next` as it is. */
async function waitingOf(person: 'yaw' | 'kwabena', next: 'yaw' | 'kwabena' | 'akosua' = person) {
  // The handshake has to come before the logout, because the token it gives to the author is what
  // marks the waiting rows as his.
  const author = await cloud.signIn(person, 'adum', rep.deviceId);
  const { outbox_author_token } = await author.succeed('POST', '/sync/schema-handshake', {});
  // Taken before the clock moves, so the work is an hour old by the time a colleague finds it.
  const made = { outbox_author_token, queued_at: ago(0), client_timestamp: ago(0) };
  await cloud.advanceClock(HOUR_MS);
  await author.succeed('POST', '/auth/logout', { has_unsent: true });
  return async (row: PushedOperation, ...said: JsonRecord[]) => {
    const own = { ...row, ...made };
    const colleague = await cloud.signIn('akosua', 'adum', rep.deviceId);
    // Each wording is a push of its own, in the order given; `{}` sends the row unchanged.
    for (const each of said) await colleague.push(reworded(own, each));
    // `next` signs in on the same device after the colleague and sends the row as it was made.
    // `retry_count` stands last so that it overrides one in the row, which then counts for the
    // colleague's push alone.
    await (await cloud.signIn(next, 'adum', rep.deviceId)).push({ ...own, retry_count: 0 });
    return readBy(manager, 'taken_orders');
  };
}

/**
 * The orders below are of five, so `packed(5)` is packed whole and `packed(1)` is four short.
 */
const packed = (fulfilledSelectedQuantity: number) => ({
  metadata: { shortPick: { lines: [{ itemId: 'order taken-line', fulfilledSelectedQuantity }] } },
});

// Each case gives whose work waits, how to build its row from an id, what the colleague changes in
// it, and what the manager then reads. The row is built twice, once to be sent unchanged and once
// to be changed, so whatever it refers to must exist for both ids.
test.each<[string, 'yaw' | 'kwabena', (id: string) => PushedOperation, said: JsonRecord, told: RegExp]>([
  [
    'an order to be paid at the door, as paid',
    'yaw',
    (id) => sale(id, 5, { ...AT_DOOR, ...AKUA, cashier_id: rep.userId }),
    { payment_status: 'completed' },
    /order #TAKEN, ₵160.00, [^\n]+ by Akosua Mensah, and otherwise by Yaw Darko$/,
  ],
  [
    'a sale that was taken home, as packed',
    'yaw',
    (id) => sale(id, 5, { ...AKUA, cashier_id: rep.userId }),
    { metadata: { fulfillmentStatus: 'packed' } },
    /order #TAKEN, ₵160.00, [^\n]+ by Yaw/,
  ],
  [
    'a collection on a visit, without it',
    'yaw',
    (id) => ledgerRow('payment', -16_000, { id, visit_id: 'his', created_at: ago(1) }),
    { visit_id: null },
    /payment of ₵160.00 from Akua [^\n]+ by Yaw/,
  ],
  ['a visit, as deleted', 'yaw', (id) => visit(id), { deleted_at: '2026-01-01T00:00:00.000Z' }, /visit to Akua/],
  ['a visit, as begun later', 'yaw', (id) => visit(id), { started_at: '2026-01-01T00:00:00.000Z' }, /visit to Akua/],
  [
    'what a payment has paid, as of another sale',
    'yaw',
    (id) => allocation('paid', 'sold', 100, { id }),
    { sale_id: 'other' },
    /by Yaw/,
  ],
  [
    'a write-off, for another reason',
    'kwabena',
    (adjustment_id) => movement(-5, { adjustment_id, adjustment_type: 'damage', reason: 'Damaged' }),
    { adjustment_type: 'sample', reason: 'Sample' },
    /−5 × Perfumed rice 1 kg, [^\n]+ by Kwabena/,
  ],
  [
    'an order that was packed whole, as packed short',
    'yaw',
    (id) => change(`order ${id}`, packed(5)),
    packed(1),
    /₵160.00, sent before as packed short by Akosua Mensah, and otherwise by Yaw/,
  ],
  [
    'the end of a visit, earlier',
    'yaw',
    (id) =>
      operation('agent_visits', { id: `${id} visit`, status: 'ended', ended_at: ago(0), base_version: 1 }, 'update'),
    { ended_at: '2026-01-01T00:00:00.000Z' },
    /visit to Akua Donkor, sent before in other words by Akosua Mensah, and otherwise by Yaw/,
  ],
  [
    'a new product, with another price',
    'kwabena',
    (id) => operation('products', { id, name: `Gari ${id}`, price_cents: 3000 }),
    { price_cents: 100 },
    /Gari taken, [^\n]+ by Kwabena/,
  ],
])('who sends %s, is read about, and nobody who sends it as it is', async (_, person, rowOf, said, told) => {
  // What the waiting rows refer to has to be there first: `his` for the collection, the two others
  // for the visits that are ended, and two sales so that an allocation can be moved from one to
  // the other.
  await rep.push(
    ...['his', 'same visit', 'taken visit'].map((id) => visit(id)),
    saleOnAccount('sold', 1),
    saleOnAccount('other', 1),
  );
  // One bag costs 3200 cents, as five come to ₵160.00. The allocation of 100 is taken from this
  // payment.
  await rep.push(ledgerRow('payment', -3200, { id: 'paid' }));
  await manager.push(saleOnAccount('order same', 5, LATER), saleOnAccount('order taken', 5, LATER));
  const read = await waitingOf(person);
  // The unchanged row goes first, while the list is still empty. The manager's list is read as a
  // whole, so after the changed one it could no longer be expected to be empty.
  expect(await read(rowOf('same'), {})).toEqual([]);
  expect(await read(rowOf('taken'), said)).toEqual([expect.stringMatching(told)]);
});

test.each([
  ['as a later try', 1, 0],
  ['in later words', 0, 2],
])('who sends it first %s, and then as it is in her own session, is read about', async (_, retry_count, hours) => {
  // Yaw made the work, but Akosua follows herself here: she sends his row changed, and then
  // unchanged from a new session of her own.
  const read = await waitingOf('yaw', 'akosua');
  const paid = ledgerRow('payment', -16_000, { ...AKUA, updated_at: ago(0) });
  // A negative number of hours lies ahead: with 2, her version bears an `updated_at` two hours
  // later than the row, and with 0 the same. The customer is changed in both cases, and that is
  // what the manager must read.
  const said = { updated_at: ago(-hours), customer_id: demoCustomerId('kofi') };
  expect(await read({ ...paid, retry_count }, said)).toEqual([expect.stringContaining('another customer')]);
});

// The second column is laid over the operation itself, not over its payload. A negative
// `clock_ahead_ms` says that the till's clock was behind, so the work counts as done later than it
// is stamped. The count is stamped at minute 0 and goods leave at minute 10: a shift of 14 minutes
// puts it after them and is read about, one of 4 minutes leaves it before them and is not.
test.each<[string, JsonRecord, RegExp[], PushedOperation?, ('adum' | 'tafo')?]>([
  [
    'as her own',
    { outbox_author_token: undefined },
    [/count of Perfumed rice 1 kg, sent as their own by Esi Quaye, and otherwise by Kwabena Owusu$/],
  ],
  [
    'as done three hours later',
    { clock_ahead_ms: -3 * HOUR_MS },
    [/rice 1 kg, sent before as done at another time by Esi Quaye, and otherwise by Kwabena/],
  ],
  [
    'as done three hours later, and under another id',
    { clock_ahead_ms: -3 * HOUR_MS, id: 'beside' },
    [/rice 1 kg, sent before as done at another time by Esi Quaye, and otherwise by Kwabena/],
  ],
  [
    'as done three hours later, and under another id, with her work for another outlet',
    { clock_ahead_ms: -3 * HOUR_MS, id: 'beside' },
    [/rice 1 kg, sent before as done at another time by Esi Quaye, and otherwise by Kwabena/],
    undefined,
    'tafo',
  ],
  [
    'as done some minutes later, when others had taken goods',
    { clock_ahead_ms: -14 * MINUTE_MS },
    [/rice 1 kg, sent before as done at another time by Esi Quaye, and otherwise by Kwabena/],
  ],
  [
    'as done three hours later, and then something else under its id',
    { clock_ahead_ms: -3 * HOUR_MS },
    [/rice 1 kg, sent before as done at another time by Esi Quaye, and otherwise by Kwabena/],
    movement(-1, { adjustment_type: 'damage' }),
  ],
  ['as over a slow line, and nobody had taken any', { clock_ahead_ms: -4 * MINUTE_MS }, []],
  ['as it is', {}, []],
])("who sends a manager's waiting count first %s", async (_, said, told, other, outlet = 'adum') => {
  await signInKeeper();
  const { firstName, lastName, phone } = DEMO_PEOPLE.esi;
  const hired = { firstName, lastName, phone, role: 'storekeeper' };
  const owner = await cloud.signIn('abena');
  // One case signs Esi in at the other outlet, so she needs a job there too.
  await owner.succeed('POST', `/stores/${DEMO_OUTLETS.tafo.id}/staff/create-member`, hired);
  const { outbox_author_token } = await manager.succeed('POST', '/sync/schema-handshake', {});
  // Count and stamps are fixed before the clock moves; the damage pushed ten minutes later is what
  // makes the time of the count matter.
  const metadata = { counted_quantity: 190, counted_at: ago(0) };
  const made = { queued_at: ago(0), client_timestamp: ago(0), outbox_author_token };
  const count = { ...movement(-50, { reference_type: 'count', reference_id: 'count', metadata }), ...made };
  await cloud.advanceClock(10 * MINUTE_MS);
  await manager.push(movement(-5, { adjustment_type: 'damage' }));
  // Four hours more, so that a count said to be three hours later still lies in the past.
  await pass(4);
  const keeper = await cloud.signIn('esi', outlet, manager.deviceId);
  await keeper.push({ ...count, ...said });
  // Under the id of the count, so that the manager's own push meets an id that has been used for
  // two different things.
  if (other) await keeper.push({ ...other, id: count.id });
  await manager.push(count);
  // Sent twice, as a till does that got no answer. The list must match `told` line for line, so
  // the repeat may not add another.
  await manager.push(count);
  expect(await readBy(manager, 'taken_orders')).toEqual(told.map((line) => expect.stringMatching(line)));
});

test('who sends it as it is afterwards, so that its author only repeats it, is read about all the same', async () => {
  const read = await waitingOf('yaw');
  const sold = sale('sold', 5, { ...AKUA, cashier_id: rep.userId });
  // She sends it changed and then unchanged, so Yaw's own push finds his very words already there.
  // The one line has to come from her first version.
  expect(await read(sold, { metadata: { fulfillmentStatus: 'packed' } }, {})).toHaveLength(1);
});

// What the colleague says is a function here, because its times must be read after `waitingOf` has
// moved the clock, and not when the table is built. In the case of the visit her version is two
// hours older than the row, so it is an earlier state of the same visit and no contradiction.
test.each<[string, 'yaw' | 'kwabena', (id: string) => PushedOperation, () => JsonRecord]>([
  [
    'a void before its sale',
    'kwabena',
    (id) => sale(id, 5, { cashier_id: manager.userId }),
    () => voided(ago(0), { cash: 16_000 }),
  ],
  [
    'a visit before it was ended on a phone that had lost its last writes',
    'yaw',
    (id) => visit(id, { status: 'ended', ended_at: ago(-2), updated_at: ago(-2) }),
    () => ({ status: 'active', ended_at: null, updated_at: ago(0) }),
  ],
])('nobody is read about who has sent %s for a colleague', async (_, person, rowOf, said) => {
  const read = await waitingOf(person);
  expect(await read(rowOf('his'), said())).toEqual([]);
});

test.each<[string, string | undefined, unknown[]]>([
  ['the floor, as the manager did', undefined, []],
  [
    'his van',
    DEMO_BUSINESS.vanId,
    [expect.stringMatching(/−5 × [^\n]+#SOLD, [^\n]+ by Yaw Darko, and otherwise by Kwabena/)],
  ],
])('a Sales Rep says of a sale that still waits on a till that its goods left %s', async (_, location_id, told) => {
  // The fixed `adjustment_id` makes both pushes speak of the same movement of goods.
  const goods = ofSale('sold', -5, { adjustment_id: 'goods' });
  // The van is loaded with 20 first, so that five can have left it.
  const loaded = movement(20, { location_id: DEMO_BUSINESS.vanId, adjustment_type: 'restock' });
  await manager.push(loaded, sale('sold', 5, { cashier_id: manager.userId }));
  await rep.push({ ...goods, payload: { ...goods.payload, location_id } });
  // The manager's push has another operation id, so it is not a mere repeat of the rep's but a
  // second account of the same goods.
  await manager.push({ ...goods, id: 'of the manager' });
  expect(await readBy(await cloud.signIn('abena'), 'taken_orders')).toEqual(told);
});

// The last column is what the order is short of: ₵160.00 less ₵0.32 is ₵159.68, and less one bag
// at ₵32.00 it is ₵128.00.
test.each([
  ['₵0.32', 5, { total_cents: 32 }, {}, '₵159.68'],
  ['₵0.32, in their name', 5, { total_cents: 32 }, { queued_by_user_id: DEMO_PEOPLE.kwabena.id }, '₵159.68'],
  ['one bag of five', 1, {}, {}, '₵128.00'],
])(
  'who sends an order that a colleague was paid for ahead, as one of %s, is read about with what is lost',
  async (_, bags, as, by, lost) => {
    // Both have worked on this device, the manager before Yaw, who then sends the order under the
    // id that the manager's own till will use.
    await cloud.signIn('kwabena', 'adum', rep.deviceId);
    const yaw = await cloud.signIn('yaw', 'adum', rep.deviceId);
    await yaw.push({ ...sale('sold', bags, { ...as, ...LATER }), ...by });
    await pass(0.1);
    const metadata = { cashier_id: manager.userId, ...LATER.metadata };
    await manager.push(sale('sold', 5, { cashier_id: manager.userId, metadata }));
    // More than a day goes by, and the manager's till calls in with nothing to send, before the
    // messages are read.
    await pass(25);
    await manager.push();
    expect((await readBy(manager)).join()).toContain(lost);
  },
);

/**
 * A function, so that `created_at` is the time of the case that calls it. A case that passes its
 * own `metadata` replaces this one, which is how the sale at the counter loses the marks of an
 * order for later.
 */
const hers = () => ({ ...AKUA, cashier_id: cashier.userId, created_at: ago(0), metadata: { ...LATER.metadata } });

// One pesewa is a hundredth of a cedi, hence ₵0.01 beside the five bags at ₵160.00. The text must
// name both versions, or say in what they differ.
test.each<[string, (id: string) => PushedOperation, said: JsonRecord, told: string]>([
  [
    'an order that was paid, as one of a pesewa',
    (id) => sale(id, 5, hers()),
    { total_cents: 1 },
    '₵0.01 in place of ₵160.00',
  ],
  [
    'an order to be paid at the door, as one of a pesewa',
    (id) => sale(id, 5, { ...hers(), ...AT_DOOR }),
    { total_cents: 1 },
    '₵0.01 in place of ₵160.00',
  ],
  [
    'a sale at the counter, as one on account',
    (id) => sale(id, 5, { ...hers(), metadata: {} }),
    { payment_method: 'on_account', payment_status: 'pending' },
    '₵160.00, sent before with another way of payment',
  ],
  [
    'a payment, as one of a pesewa',
    (id) => ledgerRow('payment', -16_000, { id, created_at: ago(0) }),
    { amount_cents: -1 },
    '₵0.01 in place of ₵160.00',
  ],
  [
    "a payment, as a friend's",
    (id) => ledgerRow('payment', -16_000, { id, created_at: ago(0) }),
    { customer_id: demoCustomerId('kofi') },
    '(Kofi Asante in place of Akua Donkor)',
  ],
])('who sends first what waits on her own till, %s, is read about with both versions', async (_, rowOf, said, told) => {
  const phone = await cloud.signIn('akosua');
  // `same` goes ahead unchanged and `taken` changed, so one run shows both that a faithful copy is
  // passed over and that a changed one is not.
  for (const [id, as] of Object.entries({ same: {}, taken: said })) {
    const waits = rowOf(id);
    // Only the operation's id is new; the payload keeps the id of the sale or payment, by which
    // the two versions can be told to be of one thing.
    await phone.push({ ...reworded(waits, as), id: `${id} ahead` });
    await pass(0.1);
    await cashier.push(waits);
  }
  const read = (await readBy(manager, 'made_up')).join();
  expect(read).toContain(told);
  // Exactly one, so the pair that was sent unchanged has added nothing.
  expect(read.match(/sent before/g)).toHaveLength(1);
});

test('who tries again what got no answer has said nothing else, though the clock was put right meanwhile', async () => {
  const at = ago(3);
  // All three rows bear the same stamps, and these do not change between the two tries.
  const work = [
    sale('sold', 5, { ...AKUA, created_at: at }),
    ledgerRow('payment', -5000, { id: 'paid', created_at: at }),
    operation('order_cancellations', { sale_id: 'order', reason: 'Not needed' }),
  ].map((row) => ({ ...row, queued_at: at, client_timestamp: at }));
  // The order has to exist before its cancellation is sent.
  await manager.push(sale('order', 1, { ...LATER, ...AKUA }));
  // The first try comes from a clock three hours behind, by which work stamped three hours ago was
  // done just now. An hour later the clock is right, and the same stamps lie four hours back. The
  // rows are identical, so this shift alone may not count as another version.
  for (const hoursBehind of [3, 0]) {
    const { device, operations } = manager.pushBody(work);
    // Sent by hand rather than with `push`, since `sentAt` has to be set to what the till's clock
    // shows.
    await manager.succeed('POST', '/sync/push', { device: { ...device, sentAt: ago(hoursBehind) }, operations });
    await pass(1);
  }
  expect(await readBy(await cloud.signIn('abena'), 'made_up')).toEqual([]);
});

test.each<[string, number, boolean, unknown[]]>([
  ['a part', 4000, false, []],
  ['all', 10_000, false, []],
  ['all, at a till on which the first works too,', 10_000, true, [expect.stringMatching(/visit of their own by Yaw/)]],
])(
  'who is paid %s of an order that a Sales Rep was paid for says the same, or not',
  async (_, cents, isShared, told) => {
    // The id is derived from the sale, so the rep's payment and the cashier's come under the same
    // one, whatever their amounts.
    const id = codCollectCreditIdForSale('order');
    const paid = (cents: number, more = {}) =>
      ledgerRow('payment', -cents, { id, transaction_id: 'order', tender: 'cash', created_at: ago(0), ...more });
    await cashier.push(
      sale('order', 5, { ...AT_DOOR, ...AKUA }),
      ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale('order'), transaction_id: 'order' }),
    );
    // Yaw's having worked on the cashier's till is all that sets the last case apart from the one
    // before it: the amounts are the same, but now the manager reads of it.
    if (isShared) await cloud.signIn('yaw', 'adum', cashier.deviceId);
    await rep.push(visit('visit'));
    // Made before the clock moves, and the cashier's payment after, so the two differ in time as
    // well as in the visit.
    const onVisit = paid(10_000, { visit_id: 'visit' });
    await pass(0.1);
    const atCounter = paid(cents);
    await rep.push(onVisit, allocation(id, 'order', 10_000));
    await cashier.push(atCounter, allocation(id, 'order', cents));
    expect(await readBy(manager, 'taken_orders')).toEqual(told);
  },
);

test('who is paid a part of an order at one till, and the rest at another, has used no other program', async () => {
  // Both payments take this one id, though 6000 and 10,000 are two parts that together settle the
  // 16,000 of the order.
  const id = codCollectCreditIdForSale('order');
  const debit = ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale('order'), transaction_id: 'order' });
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), debit);
  // Signing in without a device gives Akosua a second till, and its id is kept so that the rest
  // can be sent from there.
  const { deviceId } = await cloud.signIn('akosua');
  const paid = (cents: number) => ledgerRow('payment', -cents, { id, transaction_id: 'order', created_at: ago(0) });
  const part = paid(6000);
  // Lets the second payment be made six minutes after the first, as two real payments would be,
  // before either is sent.
  await pass(0.1);
  const rest = paid(10_000);
  await cashier.push(part);
  await (await cloud.signIn('akosua', 'adum', deviceId)).push(rest);
  expect(await readBy(manager, 'made_up')).toEqual([]);
});
