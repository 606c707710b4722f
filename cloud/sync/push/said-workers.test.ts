// Colleagues who signed in on one till without a network have no proof of what they did there. Whoever is there once it has one
// sends it all, and the till says whose each row is.

import { describe, expect, test } from 'vitest';
import { HOUR_MS } from '#lib/time.ts';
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
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, demoProductId } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { floorId } from '../../stock/locations.ts';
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
  RICE,
  returnOf,
  sale,
  saleOnAccount,
  voided,
} from '../../testing/operations.ts';

type Person = keyof typeof DEMO_PEOPLE;

/** Made by one of them now, and sent by another an hour later. `isThere`: whether that one has ever signed in there. */
async function send(
  sender: Person,
  worker: Person,
  rows: PushedOperation[],
  isThere = true,
  at?: string,
): Promise<boolean[]> {
  // Signing in is what puts somebody on the device. With `isThere` false the sender signs in here
  // instead, so the device has not seen the worker whom the rows name. With `at`, an existing till
  // is used, such as the cashier's own.
  const { deviceId } = await cloud.signIn(isThere ? worker : sender, 'adum', at);
  // The stamps are taken before the clock moves on, so the rows are an hour old when they are
  // sent. The worker is named here by user id alone, and no proof of theirs is added.
  const made = { queued_at: ago(0), client_timestamp: ago(0), queued_by_user_id: DEMO_PEOPLE[worker].id };
  await cloud.advanceClock(HOUR_MS);
  const till = await cloud.signIn(sender, 'adum', deviceId);
  // `made` is spread last, so it wins over whatever a row says of its author or its times. The
  // answers come back as one boolean for each row, which is why callers compare with `[true]` or
  // `[false]`.
  return areTaken(till, ...rows.map((row) => ({ ...row, ...made })));
}

/**
 * The sums are picked out of the joined messages. Without a sum `match` gives null, so the
 * fallback makes "told nothing" an empty list that can be compared like the others.
 */
const toldOf = async (person: 'akosua' | 'yaw') =>
  (await readBy({ akosua: cashier, yaw: rep }[person], 'named_sales')).join().match(/₵[\d.,]+/g) ?? [];

/**
 * Who did the work, then who sends it. The pairs with the same person twice are the control: their
 * rows are booked alike, but nobody is told of what they sent themselves.
 */
const WHO_HAS_IT = [
  ['akosua', 'akosua'],
  ['akosua', 'yaw'],
  ['yaw', 'yaw'],
  ['yaw', 'akosua'],
] as const;

test.each(WHO_HAS_IT)('what %s was paid at the door is with them, though %s sends it', async (taker, sender) => {
  // The order belongs to the rep's visit in all four cases, so the visit on the sale can not be
  // what decides where the money is. Only the taker differs between drawer and rep.
  const booked = { ...AT_DOOR, visit_id: 'visit' };
  await rep.push(visit('visit'), sale('order', 5, booked));
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  await manager.push(packed, ofSale('order', -5));
  const metadata = { ...AT_DOOR.metadata, cash_paid_cents: 16_000 };
  // This is the same order again, sent as an update with its payment. `metadata` replaces the
  // whole object from AT_DOOR, so it was built from that one with the cash added, or the rest
  // would be lost.
  const paid = { ...sale('order', 5, { ...booked, payment_status: 'completed', metadata }), operation: 'update' };
  expect(await send(sender, taker, [paid])).toEqual([true]);
  await pass(24);
  await manager.push();
  // The list must equal one entry, so this also proves that the payment was not booked twice, once
  // for the taker and once for the sender.
  const moved = cloud.cloud.db.all("SELECT place, cents FROM money_movements WHERE sale_id = 'order'");
  expect(moved).toEqual([expect.objectContaining({ place: taker === 'yaw' ? 'rep' : 'drawer', cents: 16_000 })]);
  expect(await toldOf(taker)).toEqual(taker === sender ? [] : ['₵160.00']);
  const line = `: payment of ₵160.00 for order #ORDER${taker === 'yaw' ? ', taken on a visit' : ''}`;
  // The `$` matters: the message has to end with the order or with the visit, so further words
  // behind it would fail the test. When the taker sent it themselves there must be no message at
  // all.
  const words = taker === sender ? [] : [expect.stringMatching(`${line}$`)];
  expect(await readBy({ akosua: cashier, yaw: rep }[taker], 'named_sales')).toEqual(words);
});

// The steps are functions because the table is built while the file loads, and both need the order
// that the test body pushes first.
test.each([
  ['has come onto an account', () => manager.push(ledgerRow('payment', -1, { transaction_id: 'order' }))],
  ['was called off', () => manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' })],
])('whoever is said to have been paid for an order that %s reads of the money', async (_, meanwhile) => {
  await rep.push(visit('visit'), sale('order', 5, { ...AT_DOOR, ...AKUA }));
  await meanwhile();
  // The cash is 15,000 though five of these goods come to 16,000 elsewhere in these tests. So
  // ₵150.00 in the message can have come only from what this row says was paid, not from the
  // order's total.
  const metadata = { ...AT_DOOR.metadata, cash_paid_cents: 15_000 };
  const paid = { ...sale('order', 5, { ...AT_DOOR, payment_status: 'completed', metadata }), operation: 'update' };
  await cashier.push(sale('sold'));
  // The fifth argument makes the rep sign in on the cashier's own till before she sends for him,
  // so `isThere` has to be written out to reach it.
  expect(await send('akosua', 'yaw', [paid], true, cashier.deviceId)).toEqual([true]);
  expect(await readBy(rep, 'named_sales')).toEqual([expect.stringMatching(/: payment of ₵150.00 from Akua Donkor$/)]);
});

// The cashier sends at adum in both cases, while the manager's earlier sign-in was at adum or at
// tafo. That he was on this device is enough, whichever outlet he was there for.
test.each(['adum', 'tafo'] as const)(
  'what the manager has sold on a till is his, though he had signed in there for %s',
  async (outlet) => {
    const { deviceId } = await cloud.signIn('kwabena', outlet);
    // The manager is named twice: as seller in the sale itself and as author of the row. The
    // cashier's session sends it, and the seller must stay as it was said.
    const sold = { ...sale('sold', 5, { cashier_id: manager.userId }), queued_by_user_id: manager.userId };
    await (await cloud.signIn('akosua', 'adum', deviceId)).push(sold);
    expect(await cloud.row('transactions', 'sold')).toMatchObject({ cashier_id: manager.userId });
  },
);

const OF_ORDER = { transaction_id: 'order' };

// In the ledger a payment is negative and a debit positive. The customer is 16,000 ahead, so a
// charge of 16,000 uses up the credit and leaves no debt. A part payment of 1 still lets the
// credit cover the order, hence ₵0.01 "beside ₵160.00 of store credit".
test.each([
  [
    'a part payment',
    () => ledgerRow('payment', -1, OF_ORDER),
    'payment of ₵0.01 from Akua Donkor, beside ₵160.00 of store credit',
  ],
  ['its charge', () => ledgerRow('debit', 16_000, OF_ORDER), "₵160.00 of Akua Donkor's store credit spent"],
  [
    'a share of an earlier payment',
    () => allocation('ahead', 'order', 16_000),
    "₵160.00 of Akua Donkor's store credit spent",
  ],
])('who is said to have let store credit pay for an order at the door, by %s, reads of that', async (_, row, line) => {
  // The payment ahead is exactly the price of the order, and its id `ahead` is what the allocation
  // in the third case points to.
  await rep.push(ledgerRow('payment', -16_000, { id: 'ahead' }), sale('order', 5, { ...AT_DOOR, ...AKUA }));
  await pass(1);
  expect(await send('yaw', 'akosua', [row()])).toEqual([true]);
  expect(await readBy(cashier, 'named_sales')).toEqual([expect.stringContaining(`: ${line}`)]);
});

test('whoever is said to have charged an order of another day reads of it', async () => {
  await rep.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  await pass(20);
  // This is the same debit as in the test before, but nobody has paid ahead here. The sum
  // therefore becomes a debt, and the message speaks of the account instead of store credit spent.
  expect(await send('yaw', 'akosua', [ledgerRow('debit', 16_000, OF_ORDER)])).toEqual([true]);
  const line = "₵160.00 put on Akua Donkor's account";
  expect(await readBy(cashier, 'named_sales')).toEqual([expect.stringContaining(line)]);
});

test('an order at the door that store credit has paid is charged by whoever has begun to pay for it', async () => {
  await cashier.push(ledgerRow('payment', -16_000), sale('order', 5, { ...AT_DOOR, ...AKUA }));
  await rep.push(ledgerRow('payment', -1, OF_ORDER));
  // Nobody has pushed a debit, so the one found here was made in answer to the rep's payment of 1.
  // It carries his id, not that of the cashier who entered both the credit and the order, and the
  // list proves that there is just one.
  const debts = await cloud.rows('credit_transactions', { ...OF_ORDER, type: 'debit' });
  expect(debts.map(({ recorded_by }) => recorded_by)).toEqual([rep.userId]);
});

test.each(WHO_HAS_IT)(
  'what a customer has paid %s off their debt is with them, though %s sends it',
  async (taker, sender) => {
    await rep.push(visit('visit'));
    // For the cashier the spread is of `false`, which adds no key, so her payment has no visit and
    // the column is expected to be null. The rep's names the visit pushed just before.
    const paid = ledgerRow('payment', -5000, { id: 'paid', ...(taker === 'yaw' && { visit_id: 'visit' }) });
    expect(await send(sender, taker, [paid])).toEqual([true]);
    const { recorded_by, visit_id } = await cloud.row('credit_transactions', 'paid');
    expect([recorded_by, visit_id]).toEqual([DEMO_PEOPLE[taker].id, taker === 'yaw' ? 'visit' : null]);
    expect(await toldOf(taker)).toEqual(taker === sender ? [] : ['₵50.00']);
  },
);

// The last column is whose name the write-off ends up under, or null where it is refused. The
// named colleague counts if they were on the till and may write off goods themselves. Otherwise it
// falls back to the sender, and a sender without that right can not borrow it by naming a manager.
test.each([
  ['of the colleague who wrote them off', 'abena', 'kwabena', true, 'kwabena'],
  ['of their sender, as the colleague may write off nothing', 'abena', 'akosua', true, 'abena'],
  ['of their sender, as the colleague was never on that till', 'abena', 'kwabena', false, 'abena'],
  ['not taken from somebody who may write off nothing, whoever they name', 'akosua', 'kwabena', true, null],
] as const)('torn goods are %s', async (_, sender, worker, isThere, by) => {
  const torn = movement(-2, { adjustment_id: 'torn', adjustment_type: 'damage' });
  expect(await send(sender, worker, [torn], isThere)).toEqual([by !== null]);
  const adjusted = await cloud.rows('inventory_adjustments', { id: 'torn' });
  // A refusal has to leave no adjustment behind, so null is checked as an empty list and not just
  // as a `false` answer.
  expect(adjusted.map(({ adjusted_by }) => adjusted_by)).toEqual(by ? [DEMO_PEOPLE[by].id] : []);
});

test('goods that a colleague has sold wait for that sale, where who sends them may not sell', async () => {
  const { deviceId } = await signInKeeper();
  // The cashier signs in on the storekeeper's device first, so that she counts as having been
  // there when the rows name her.
  await cloud.signIn('akosua', 'adum', deviceId);
  const before = await stock();
  const rows = [sale('sold', 2), ofSale('sold', -2)].map((row) => ({ ...row, queued_by_user_id: cashier.userId }));
  // The storekeeper might move goods herself, but these belong to a sale that she may not send. If
  // they were taken alone, stock would fall by 2 for a sale that the cloud does not have, so both
  // rows wait and the stock is compared.
  expect(await outcomes(await cloud.signIn('esi', 'adum', deviceId), ...rows)).toEqual(['waits', 'waits']);
  expect(await stock()).toBe(before);
  expect(await outcomes(await cloud.signIn('akosua', 'adum', deviceId), ...rows)).toEqual(['taken', 'taken']);
  // The same two rows were sent twice, yet there is one adjustment, under the cashier's name. The
  // try that waited has left nothing behind.
  expect(await cloud.rows('inventory_adjustments', { reference_id: 'sold' })).toMatchObject([
    { adjustment_type: 'sale', adjusted_by: cashier.userId },
  ]);
});

test.each([
  ['akosua', 'waits until that colleague signs in there', true],
  ['yaw', 'is refused for good if that colleague may not do it either', undefined],
] as const)('what %s cannot send for a colleague %s', async (sender, _, retriable) => {
  // The worker follows from the expected answer: the manager, who may write off goods, where the
  // row can be sent again, and the cashier, who may not, where it is refused for good.
  const worker = retriable ? manager : cashier;
  const till = await cloud.signIn(sender);
  await cloud.signIn(retriable ? 'kwabena' : 'akosua', 'adum', till.deviceId);
  const torn = { ...movement(-2, { adjustment_type: 'damage' }), queued_by_user_id: worker.userId };
  const [refused] = await (await cloud.signIn(sender, 'adum', till.deviceId)).push(torn);
  // Both refusals have the same code, so `retriable` alone tells a till whether to keep the row or
  // to give it up.
  expect([refused.success, refused.code, refused.retriable]).toEqual([false, 'PERMISSION_DENIED', retriable]);
  if (retriable) expect(await areTaken(await cloud.signIn('kwabena', 'adum', till.deviceId), torn)).toEqual([true]);
});

test.each([
  ['an id of its own', {}],
  ["the id of a sale's goods", { adjustment_id: 'goods' }],
])('whoever has changed the stock reads what a colleague sends under %s', async (_, id) => {
  // The cashier's goods are stored under the id `goods`. In the second case the colleague's
  // write-off carries that id too, and the manager must still read of his own −2, not of the −1
  // that left with the sale.
  await cashier.push(sale('sold', 1), ofSale('sold', -1, { adjustment_id: 'goods' }));
  expect(await send('abena', 'kwabena', [movement(-2, { adjustment_type: 'damage', ...id })])).toEqual([true]);
  expect(await readBy(manager, 'named_sales')).toEqual([expect.stringMatching(/stock: −2 × Perfumed rice 1 kg$/)]);
});

test.each([
  ['yaw', 'kwabena', /^Yaw Darko's phone .* order #ORDER, 5 × Perfumed rice 1 kg, says Kwabena Owusu$/s],
  ['abena', 'yaw', /^Abena Boateng's phone .* order #ORDER, 5 × Perfumed rice 1 kg, says Yaw Darko$/s],
] as const)(
  '%s is asked for the goods of an order, and it is told that %s has sent that',
  async (packer, sender, asked) => {
    await (await cloud.signIn('abena')).push(sale('order', 5, { ...LATER, ...AKUA }));
    await send(sender, packer, [ofSale('order', -5)]);
    await pass(80);
    await manager.push();
    // Both leaders must get the same text, also the one who is the packer in the second case. The
    // `s` flag in the patterns lets the dot run over line breaks between the phone's owner and the
    // order.
    for (const leader of [manager, await cloud.signIn('abena')])
      expect(await readBy(leader, 'taken_for_orders')).toEqual([expect.stringMatching(asked)]);
  },
);

test.each(['without a proof', 'with a copy of their proof'])(
  'goods that a colleague takes for a sale in the name of its seller, %s, are asked for, and those of the seller count',
  async (how) => {
    const before = await stock();
    await rep.push(sale('sold', 5));
    const { deviceId, succeed } = await cloud.signIn('yaw');
    const { outbox_author_token } = await succeed('POST', '/sync/schema-handshake', {});
    // The row either names the seller by id or bears the token that his own session was given. The
    // outcome must be the same, since it is the cashier's session that sends it.
    const named = how === 'without a proof' ? { queued_by_user_id: rep.userId } : { outbox_author_token };
    const shared = await cloud.signIn('akosua', 'adum', deviceId);
    expect(await areTaken(shared, { ...ofSale('sold', -5), ...named })).toEqual([true]);
    expect(await areTaken(rep, ofSale('sold', -5))).toEqual([true]);
    // Five that the cashier sent and five that the seller sent make 10. The first are not taken to
    // be the seller's, so his own are not dropped as a repeat.
    expect(await stock()).toBe(before - 10);
    await pass(80);
    await manager.push();
    expect(await readBy(manager, 'taken_for_orders')).toEqual([
      expect.stringMatching(/^Akosua Mensah's phone .*#SOLD/s),
    ]);
  },
);

const CALL_OFF = operation('order_cancellations', { sale_id: 'order', reason: 'Not needed' });
/**
 * The order goes to the rep in both uses. With him as the worker that is taking over, and with the
 * manager as the worker it is handing on, which nobody is told of.
 */
const TAKE_OVER = change('order', { metadata: { assignedTo: DEMO_PEOPLE.yaw.id } });

test.each([
  ['a rep has called off', CALL_OFF, 'yaw', 'kwabena', [/^Yaw Darko has .*called off, says Kwabena Owusu$/s]],
  ['a rep has taken over', TAKE_OVER, 'yaw', 'kwabena', [/^Yaw Darko has .*taken over, says Kwabena Owusu$/s]],
  ['a manager has called off', CALL_OFF, 'kwabena', 'yaw', []],
  ['a manager has handed on', TAKE_OVER, 'kwabena', 'yaw', []],
] as const)("an order of Akosua's that %s is told of who did it", async (_, deed, worker, sender, told) => {
  await cashier.push(sale('order', 5, AT_DOOR));
  // In the last two cases the rep is the sender, yet no message may come of it: the deed is judged
  // by who is said to have done it, here a manager.
  expect(await send(sender, worker, [deed])).toEqual([true]);
  const read = await readBy(await cloud.signIn('abena'), 'taken_orders');
  expect(read).toEqual(told.map((line) => expect.stringMatching(line)));
});

// The name is the same in all three entries. A different phone makes it somebody new, while the
// same phone means the customer whom the manager entered, and then a message comes only if the
// entry brings a change.
test.each<[string, JsonRecord, string[]]>([
  ['of somebody who is new', { phone: '0244000102', address: 'Market Road' }, []],
  ['of a customer whom the shop has, with nothing new', {}, []],
  ['of a customer whom the shop has, with another address', { address: 'Market Road' }, ['Market Road']],
])('who is said to have entered a customer reads of it where that changes one: %s', async (_, entry, told) => {
  const ama = { name: 'Ama', phone: '0244000101' };
  await manager.push(operation('customers', ama));
  expect(await send('yaw', 'akosua', [operation('customers', { ...ama, ...entry })])).toEqual([true]);
  expect(await readBy(cashier, 'named_sales')).toEqual(told.map((line) => expect.stringContaining(line)));
});

const OTHER_PHONE = { id: AKUA.customer_id, phone: '0244777002' };

// `ago` counts back from when it is called, so these are functions that run after the test has let
// a fortnight pass. The visit starts 960 hours back and ends 959 hours back, so it lasted one
// hour.
describe.each<[string, () => PushedOperation]>([
  [
    'another number of a customer with store credit',
    () => operation('customers', { ...OTHER_PHONE, base_version: 9 }, 'update'),
  ],
  ['a visit of last month', () => visit('late', { started_at: ago(24 * 40), ended_at: ago(24 * 40 - 1) })],
  ['a payment of an earlier day', () => ledgerRow('payment', -500, { created_at: ago(50) })],
])('those in charge read of %s', (_, deed) => {
  test.each([
    ['yaw', 'kwabena', 'Yaw Darko', ', says Kwabena Owusu'],
    ['yaw', 'abena', 'Yaw Darko', ', says Abena Boateng'],
    ['abena', 'yaw', 'Abena Boateng', ', says Yaw Darko'],
  ] as const)('as that of %s, though %s sends it', async (worker, sender, name, says) => {
    // This gives the customer ₵500.00 of store credit, without which the first deed would not be
    // about a customer who has some.
    await cashier.push(ledgerRow('payment', -50_000));
    await pass(24 * 14);
    await cashier.pull();
    expect(await send(sender, worker, [deed()])).toEqual([true]);
    await pass(26);
    await cashier.push();
    // Messages of the kind `named_sales` go to the person who was named, and the owner who reads
    // here is the worker in one case. Without this filter her own copy could satisfy the check in
    // place of the one for those in charge.
    const read = (await messages(await cloud.signIn('abena'))).filter(({ type }) => type !== 'named_sales');
    const told = read.map(({ subject, body }) => `${subject} ${body}`).join('\n');
    expect([told.includes(name), told.includes(says)]).toEqual([true, true]);
  });
});

test.each([
  ['kwabena', 100_000],
  ['akosua', null],
] as const)(
  'a credit limit that %s has given counts as far as they may, though the owner sends it',
  async (worker, limit) => {
    const customer = { id: 'new', name: 'Ama', party_type: 'business', credit_limit_cents: 100_000 };
    // The customer is taken in both cases. Only the limit depends on the worker: the manager's
    // 100,000 stands, while the cashier's is left out, even though the sender is the owner.
    expect(await send('abena', worker, [operation('customers', customer)])).toEqual([true]);
    const { profile_id } = await cloud.row('customers', 'new');
    const [profile] = await cloud.rows('customer_profiles', { id: profile_id });
    // A missing profile and a profile without a limit both come out as null, so the test does not
    // depend on which of them is there.
    expect(profile?.credit_limit_cents ?? null).toBe(limit);
  },
);

test('cash that can not be saved is asked of whoever took it, and it is told who has sent that', async () => {
  await manager.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  const paid = (cents: number) => ledgerRow('payment', -cents, { id: 'paid', transaction_id: 'order' });
  // A payment of 1 uses up the id `paid`. The rep's 16,000 under the same id then has to be
  // refused, as it is another sum and not a repeat.
  await manager.push(paid(1));
  expect(await send('akosua', 'yaw', [paid(16_000)])).toEqual([false]);
  await pass(24);
  await manager.push();
  const asked = /Ask Yaw Darko .* payment of ₵160.00 from Akua Donkor, says Akosua Mensah$/s;
  expect(await readBy(manager, 'kept_out')).toEqual([expect.stringMatching(asked)]);
});

test.each([
  ['a pesewa that calls itself a return’s', () => [ledgerRow('payment', -1, { id: 'paid', cause: 'goods_returned' })]],
  [
    'a debt that calls itself a void’s',
    () => [
      saleOnAccount('tiny', 1),
      ledgerRow('debit', 3200, { id: 'paid', transaction_id: 'tiny', cause: 'sale_voided' }),
    ],
  ],
])('cash can not be saved, and is read about, where a colleague has used its id for %s', async (_, taken) => {
  await cashier.push(saleOnAccount('sold', 5), ledgerRow('debit', 16_000, { transaction_id: 'sold' }));
  // The number of answers differs between the cases, so this asks that none is `false`. The id
  // must really be in use before the cashier's payment meets it.
  expect(await areTaken(rep, ...taken())).not.toContain(false);
  expect(await areTaken(cashier, ledgerRow('payment', -16_000, { id: 'paid' }))).toEqual([false]);
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'kept_out')).toEqual([expect.stringMatching(/payment of ₵160.00 from Akua Donkor/)]);
});

test.each([
  ['reads no more that it waits once he is back there', true, {}],
  ['reads no more that it waits once he has sent it again from Review', true, { conflict_resolution: 'client_wins' }],
  ['reads that it waits, whatever else a colleague sends under its id', false, {}],
])("a manager whose return on a cashier's till is of a sale that was voided since %s", async (_, isBack, again) => {
  await cashier.push(sale('sold', 2));
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  const made = { queued_at: ago(0), client_timestamp: ago(0), queued_by_user_id: manager.userId };
  const back = { ...returnOf('sold', 1), ...made };
  await pass(1);
  // The manager voids the sale from his own device after he has made the return, so the return
  // finds nothing left to give back.
  await manager.push(sale('sold', 2, voided(ago(0), {})));
  expect(await outcomes(cashier, back)).toEqual(['waits']);
  const sender = await cloud.signIn(isBack ? 'kwabena' : 'akosua', 'adum', cashier.deviceId);
  // Back on the till, the manager sends his own row again, with the choice from Review merged in
  // where there is one. The cashier sends a new return under the same operation id and names
  // nobody, so it counts as hers and can not settle his.
  const sent = isBack ? { ...back, payload: { ...back.payload, ...again } } : { ...returnOf('sold', 1), id: back.id };
  expect(await outcomes(sender, sent)).not.toEqual(['taken']);
  await pass(25);
  await cashier.push();
  expect(await readBy(manager, 'refused_work')).toHaveLength(isBack ? 0 : 1);
});

test.each([
  ['its worker had sent', 'kwabena', []],
  ['a colleague had sent as theirs', 'abena', []],
  [
    'somebody had sent as their own',
    'esi',
    [
      'change of Perfumed rice 1 kg, sent as their own by Esi Quaye, and otherwise by Kwabena Owusu, says Abena Boateng',
    ],
  ],
] as const)(
  'what %s, and comes again as its answer was lost, is read about if it was taken',
  async (_, first, told) => {
    const { deviceId } = await signInKeeper();
    for (const person of ['abena', 'kwabena'] as const) await cloud.signIn(person, 'adum', deviceId);
    const made = { queued_at: ago(0), client_timestamp: ago(0) };
    const rows = [movement(-2, { adjustment_type: 'damage' }), sale('sold'), ledgerRow('payment', -500)];
    // The storekeeper sends just the write-off, since she may not sell. The others send all three
    // rows, with the same ids and stamps in both rounds.
    const sent = rows.slice(0, first === 'esi' ? 1 : 3).map((row) => ({ ...row, ...made }));
    const queued_by_user_id = manager.userId;
    const till = await cloud.signIn(first, 'adum', deviceId);
    const { outbox_author_token } = await till.succeed('POST', '/sync/schema-handshake', {});
    // Three ways to say whose a row is: the manager's session token is a proof, the owner names
    // him by id, and the storekeeper says nothing, which makes it her own.
    const by = { kwabena: { outbox_author_token }, abena: { queued_by_user_id }, esi: {} }[first];
    // The second round is the owner naming the manager for rows that are already stored. It must
    // be answered as taken, or the till would go on sending, and only a different author in the
    // first round is worth a message.
    for (const [who, said] of [
      [first, by],
      ['abena', { queued_by_user_id }],
    ] as const) {
      const taken = await areTaken(
        await cloud.signIn(who, 'adum', deviceId),
        ...sent.map((row) => ({ ...row, ...said })),
      );
      expect(taken).not.toContain(false);
    }
    const read = await readBy(await cloud.signIn('abena'), 'taken_orders');
    expect(read.map((body) => body.split(': ').at(-1))).toEqual(told);
  },
);

// Only in the first case is the manager's own count settled. The others put something similar in
// its way, such as the same operation id with other contents, and must not make the till's waiting
// count look done.
test.each<[string, boolean, ((id: string, proof: string) => Promise<unknown>)?]>([
  ['he signs in there the next morning', true],
  ['he works on a phone of his own', false],
  [
    'somebody has moved something else under its id',
    false,
    async (id) => {
      const hers = await signInKeeper();
      await hers.push({ ...movement(1, { product_id: demoProductId('NP-136') }), id });
    },
  ],
  [
    'he has sent something else under its id from his phone',
    false,
    async (id) => {
      await manager.push({ ...movement(1, { product_id: demoProductId('NP-136') }), id });
    },
  ],
  [
    'so does another of that id at the next outlet',
    false,
    async (id) => {
      const owner = await cloud.signIn('abena', 'tafo');
      const path = `/stores/${owner.storeId}/staff/${demoMemberId('kwabena', 'tafo')}/role`;
      // He is made a cashier at the other outlet so that he may not send the write-off there
      // himself. It then waits for the owner whom it names, under the same id as the count at
      // adum.
      await owner.succeed('PATCH', path, { role: 'cashier' });
      const there = await cloud.signIn('kwabena', 'tafo', owner.deviceId);
      const made = { queued_at: ago(0), client_timestamp: ago(0), queued_by_user_id: owner.userId };
      expect(await outcomes(there, { ...movement(-1, { store_id: owner.storeId }), ...made, id })).toEqual(['waits']);
    },
  ],
  [
    'goods of a sale have left under that of its row',
    false,
    () => cashier.push(sale('sold', 1), ofSale('sold', -1, { adjustment_id: 'counted' })),
  ],
  [
    'the cashier has said another figure under its id the day before',
    false,
    async (id) => {
      const made = { queued_at: ago(0), client_timestamp: ago(0), queued_by_user_id: manager.userId };
      // This earlier count gives the stock as it is, while the later one is 50 below it. The
      // figure in the final message therefore shows which of the two is being told.
      const other = {
        ...movement(0, { reference_type: 'count', metadata: { counted_quantity: await stock() } }),
        ...made,
      };
      expect(await outcomes(cashier, { ...other, id })).toEqual(['waits']);
      await pass(25);
      await cashier.push();
      for (const reader of [manager, await cloud.signIn('abena')]) await reader.push();
    },
  ],
  [
    'goods of his own sale have come again under its id, with a copy of his proof',
    false,
    async (id, outbox_author_token) => {
      const goods = ofSale('his', -1);
      await manager.push(sale('his'), goods);
      await cashier.push({ ...goods, id, outbox_author_token });
    },
  ],
])("a count that the manager made on a cashier's till waits there, and %s", async (_, isBack, meanwhile) => {
  const his = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  const { outbox_author_token } = await his.succeed('POST', '/sync/schema-handshake', {});
  await pass(1);
  const counted_quantity = (await stock()) - 50;
  const metadata = { counted_quantity, counted_at: ago(0) };
  const made = { queued_at: ago(0), client_timestamp: ago(0), queued_by_user_id: manager.userId };
  const count = { ...movement(0, { adjustment_id: 'counted', reference_type: 'count', metadata }), ...made };
  await meanwhile?.(count.id, outbox_author_token);
  // If he is back, the till gets "waits" after 1 hour and he sends nothing. At 19 hours it still
  // waits, and then he sends the count. From 43 hours on the cashier's copy is answered as taken.
  // If he is not, it waits all five times, up to 91 hours.
  for (const hours of [1, 18, 24, 24, 24]) {
    await pass(hours);
    expect(await outcomes(cashier, count)).toEqual([isBack && hours === 24 ? 'taken' : 'waits']);
    if (isBack) await (await cloud.signIn('kwabena', 'adum', cashier.deviceId)).push(...(hours === 1 ? [] : [count]));
  }
  const told = isBack
    ? []
    : [expect.stringMatching(`: count of the stock: ${counted_quantity} × [^\\n]+, on [^\\n]+, says Akosua[^\\n]+$`)];
  for (const reader of [manager, await cloud.signIn('abena')])
    expect(await readBy(reader, 'refused_work')).toEqual(told);
});

test("a manager's count that a storekeeper has sent from the cashier's till waits there no more", async () => {
  await signInKeeper();
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  await pass(1);
  const metadata = { counted_quantity: (await stock()) - 50, counted_at: ago(0) };
  const made = { queued_at: ago(0), client_timestamp: ago(0), queued_by_user_id: manager.userId };
  const count = { ...movement(0, { reference_type: 'count', metadata }), ...made };
  expect(await outcomes(cashier, count)).toEqual(['waits']);
  // The storekeeper may count stock, so the manager's count goes through in her session without
  // him. After that no reminder may come, even two days later.
  expect(await outcomes(await cloud.signIn('esi', 'adum', cashier.deviceId), count)).toEqual(['taken']);
  await pass(48);
  await manager.push();
  expect(await readBy(manager, 'refused_work')).toEqual([]);
});

test("a manager's count that waits on a till is read about though he has typed nothing", async () => {
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  await pass(1);
  const made = { queued_at: ago(0), client_timestamp: ago(0), queued_by_user_id: manager.userId };
  // The sheet was opened but holds no `counted_quantity`. Both products share one `reference_id`,
  // so they are told together in a single line, "as on record: 2".
  const left = { reference_type: 'count', reference_id: 'his', metadata: { open_ms: 1000 } };
  const sheet = [RICE, demoProductId('NP-136')].map((product_id) => ({
    ...movement(0, { ...left, product_id }),
    ...made,
  }));
  expect(await outcomes(cashier, ...sheet)).toEqual(['waits', 'waits']);
  await pass(25);
  await cashier.push();
  expect(await readBy(manager, 'refused_work')).toEqual([
    expect.stringMatching(/: count [^\n]+ as on record: 2, on [^\n]+$/),
  ]);
});

test('what waits on a till that has gone to another outlet is read about at its own', async () => {
  const store_id = DEMO_OUTLETS.tafo.id;
  await cloud.signIn('kwabena', 'tafo', cashier.deviceId);
  // The row belongs to tafo though the cashier's session at adum goes on sending it. It is built
  // once outside the loop, so the same operation comes back on three days, and the manager has to
  // find it when he reads at tafo.
  const made = { queued_at: ago(0), client_timestamp: ago(0), queued_by_user_id: manager.userId };
  const count = movement(0, { store_id, reference_type: 'count', metadata: { counted_quantity: 5 } });
  for (const _ of [1, 2, 3]) {
    await pass(24);
    await cashier.push({ ...count, ...made });
  }
  expect((await readBy(await cloud.signIn('kwabena', 'tafo'))).join()).toContain('Perfumed rice 1 kg');
});

test('what somebody has written off on a till is told as waiting there, though something else was refused under its id', async () => {
  const phone = await signInKeeper();
  await cloud.signIn('esi', 'adum', cashier.deviceId);
  await pass(1);
  const made = { queued_at: ago(0), client_timestamp: ago(0), queued_by_user_id: phone.userId };
  const torn = { ...movement(-50, { adjustment_type: 'loss', reason: 'theft' }), ...made };
  expect(await outcomes(cashier, torn)).toEqual(['waits']);
  await pass(1);
  // Both rows reuse the id of the write-off that waits: one is a price change, the other the same
  // loss at another outlet's floor. They are refused on the storekeeper's own phone, and that must
  // not pass for an answer to the −50 still on the cashier's till.
  const price = { ...operation('products', { id: RICE, price_cents: 1 }, 'update'), id: torn.id, retry_count: 1 };
  const elsewhere = {
    ...torn,
    payload: { ...torn.payload, location_id: floorId(DEMO_OUTLETS.tafo.id) },
    retry_count: 1,
  };
  const keeper = await cloud.signIn('esi', 'adum', phone.deviceId);
  for (const other of [price, elsewhere]) expect(await outcomes(keeper, other)).toEqual(['refused']);
  await pass(25);
  await manager.push();
  expect(await readBy(manager, 'refused_work')).toEqual([expect.stringContaining('−50 × Perfumed')]);
});
