// What waits on a shared till as somebody signs out is sent by whoever works there next, who could have written it.
import { expect, test } from 'vitest';
import { MINUTE_MS, SECOND_MS, toIso } from '#lib/time.ts';
import { ago, cashier, cloud, manager, messages, pass, readBy, rep, visit } from '#tests/adum.ts';
import { demoMemberId } from '#tests/cloud.ts';
import {
  AKUA,
  AT_DOOR,
  change,
  delivered,
  LATER,
  ledgerRow,
  ofSale,
  operation,
  sale,
  saleOnAccount,
  shortRefundOf,
} from '../../testing/operations.ts';

/** The rep leaves a shared till, on which the cashier works next. */
async function signOutAndIn(has_unsent?: boolean) {
  // Takes the cashier's device id, so both sessions belong to one till. That is what makes it a
  // shared till here.
  const colleague = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  // The token is handed out in the rep's own session. Rows that carry it later are pushed in the
  // cashier's session, yet still speak for the rep.
  const { outbox_author_token } = await colleague.succeed('POST', '/sync/schema-handshake', {});
  // The visit and the order have to be in the cloud before the cases run, since their rows refer
  // to them by the ids 'visit' and 'order'.
  await colleague.push(visit('visit'), sale('order', 1, { ...AT_DOOR, ...AKUA, cashier_id: rep.userId }));
  await colleague.pull();
  // The moment of the waiting work falls 15 seconds after the last pull and 5 seconds before the
  // sign-out, so the rep was still signed in when it is said to have been done.
  await cloud.advanceClock(15 * SECOND_MS);
  const at = ago(0);
  await cloud.advanceClock(5 * SECOND_MS);
  // Left undefined, the till says nothing of what waits there; with false it says that nothing
  // does.
  await colleague.succeed('POST', '/auth/logout', { has_unsent });
  await cloud.advanceClock(60 * SECOND_MS);
  const next = await cloud.signIn('akosua', 'adum', cashier.deviceId);
  await next.succeed('POST', '/sync/schema-handshake', {});
  // Callers take out what they need by name and spread the rest over a row, so the token and both
  // times have to keep the field names that an operation has.
  return { at, next, outbox_author_token, queued_at: at, client_timestamp: at };
}

/** The same without a network: that they have signed out is heard of once somebody else works there. */
async function leaveWithoutNetwork() {
  // No logout follows in this helper. The cashier's handshake on the same device, a day later, is
  // the first sign that somebody else works there.
  const colleague = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  const { outbox_author_token } = await colleague.succeed('POST', '/sync/schema-handshake', {});
  await colleague.pull();
  // At noon of the next day.
  await pass(36 - new Date(ago(0)).getUTCHours());
  await cashier.succeed('POST', '/sync/schema-handshake', {});
  // Counted from the clock after it was moved: the work is dated to the next day, a minute before
  // now, and not to the day on which the rep signed in.
  const at = toIso(cloud.cloud.now() - MINUTE_MS);
  return { at, outbox_author_token, queued_at: at, client_timestamp: at };
}

/**
 * The manager collects this fee of 500 on 'paid' before the cases run, and one case collects it on
 * 'order'. The case that collects more raises 500 to 5000.
 */
const FEE = { shipping_cents: 500, delivery_settlement: 'on_delivery' };

// Each case gives a name, a function that makes the row for a given time, how many messages the
// rep should get and, in some, what the sign-out says of unsent work. The first two push the same
// sale and differ in that flag alone: 0 messages without it, 1 with false.
test.each([
  ['sold at the counter, which is no news to them', (created_at: string) => sale('sold', 50, { created_at }), 0],
  [
    'sold at the counter, though nothing waited there',
    (created_at: string) => sale('sold', 50, { created_at }),
    1,
    false,
  ],
  ['sold on a visit', (created_at: string) => sale('sold', 50, { ...AKUA, created_at, visit_id: 'visit' }), 1],
  [
    'been paid for a debt on a visit',
    (created_at: string) => ledgerRow('payment', -160_000, { created_at, visit_id: 'visit' }),
    1,
  ],
  [
    'sold on a visit that is still to come',
    (created_at: string) => sale('sold', 50, { ...AKUA, created_at, visit_id: 'to come' }),
    1,
  ],
  [
    'been given a cheque',
    (created_at: string) => ledgerRow('cheque', -160_000, { created_at, cheque_details: { status: 'pending' } }),
    1,
  ],
  [
    'been paid by the card terminal',
    (created_at: string) => ledgerRow('payment', -3200, { created_at, tender: 'card', transaction_id: 'paid' }),
    1,
  ],
  [
    'been paid by card, as earlier tills say it',
    (created_at: string) => ledgerRow('payment', -3200, { created_at, notes: 'Paid by card' }),
    1,
  ],
  ['been paid at the door', () => sale('order', 1, { ...AT_DOOR, ...AKUA, payment_status: 'completed' }), 1],
  [
    'been paid at the door, of which no payment tells',
    () => operation('transactions', { transaction: { id: 'order', payment_status: 'completed' } }, 'update'),
    1,
  ],
  [
    'been paid at the door for an order on an account, of which no payment tells',
    () => operation('transactions', { transaction: { id: 'charged', payment_status: 'completed' } }, 'update'),
    1,
  ],
  ['sold on account', (created_at: string) => saleOnAccount('sold', 50, { created_at }), 1],
  ['packed an order, which the sender may not', () => change('order', { fulfillment_status: 'packed' }), 1],
  ['collected a fee', () => change('order', { ...FEE, delivery_payment_status: 'collected' }), 1],
  ['collected more of a fee that somebody else has', () => change('paid', { shipping_cents: 5000 }), 1],
  ["taken goods for a colleague's order, though nothing waited there", () => ofSale('paid', -1), 1, false],
])(
  'whoever has just signed out reads what they would be asked about: %s',
  async (_, rowAt, told, has_unsent?: boolean) => {
    const collected = change('paid', { ...FEE, delivery_payment_status: 'collected' });
    await manager.push(sale('paid', 1, { ...LATER, ...AKUA }), collected);
    // The debit is what puts this order on an account, so that a case can mark it as paid without
    // sending a payment.
    await manager.push(
      sale('charged', 1, { ...AT_DOOR, ...AKUA }),
      ledgerRow('debit', 3200, { transaction_id: 'charged' }),
    );
    const { at, next, ...proof } = await signOutAndIn(has_unsent);
    // The row is accepted in every case, also where the rep is told of it. Being told takes the
    // place of a refusal.
    expect(await next.push({ ...rowAt(at), ...proof })).toMatchObject([{ success: true }]);
    expect((await messages(rep)).filter(({ type }) => type === 'named_sales')).toHaveLength(told);
  },
);

/**
 * One piece of the line was found, so an order of 50 lacks 49 and an order of 20 lacks 19.
 */
const missing = (decidedAt: string) => ({ lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }], decidedAt });

// The patterns end in the s flag, so a dot also matches line breaks. In the second, [^\n]+ keeps
// the goods and the name of who says so on one line.
test.each([
  [
    'left',
    'taken_for_orders',
    (timestamp: string) => ofSale('order', -50, { timestamp }),
    /^Yaw Darko's phone .* order #ORDER, 50 × Perfumed rice 1 kg, says Akosua Mensah$/s,
  ],
  [
    'were missing',
    'packed_short',
    (decidedAt: string) => change('order', { metadata: { shortPick: missing(decidedAt) } }),
    /^Yaw Darko packed .* order #ORDER, 49 × Perfumed rice 1 kg [^\n]+, says Akosua Mensah$/s,
  ],
])(
  'those who ask somebody about goods that %s read which colleague has said so in their name',
  async (_, type, rowAt, told) => {
    // Has to come before the helper, which sends an order of 1 under the same id. The 49 missing
    // in the expected text hold only if the 50 stand.
    await manager.push(sale('order', 50, { ...LATER, ...AKUA }));
    const { at, next, ...proof } = await signOutAndIn();
    await next.push({ ...rowAt(at), ...proof });
    await pass(80);
    await manager.push();
    // Comparing with a list of one also fails if the manager is asked twice about the same goods.
    expect(await readBy(manager, type)).toEqual([expect.stringMatching(told)]);
  },
);

// The times are worked out when the row is made, after the clock has moved to the next noon. So 48
// hours ago is about noon of the day before the rep signed in.
test.each([
  ['a sale of today, which is no news to anybody', (at: string) => sale('sold', 50, { created_at: at }), 0],
  ['a sale of a day before they had ever been there', () => sale('sold', 50, { created_at: ago(48) }), 1],
  [
    'a card payment of an order that was paid',
    (created_at: string) => ledgerRow('payment', -64_000, { created_at, tender: 'card', transaction_id: 'paid' }),
    1,
  ],
])('whoever is read about later reads at once what a colleague sends as theirs: %s', async (_, rowAt, told) => {
  await manager.push(sale('paid', 20, { ...AKUA, ...LATER }));
  const { at, ...proof } = await leaveWithoutNetwork();
  expect(await cashier.push({ ...rowAt(at), ...proof })).toMatchObject([{ success: true }]);
  expect((await messages(rep)).filter(({ type }) => type === 'named_sales')).toHaveLength(told);

  // Nothing is pushed here but an empty batch, so what the manager then reads comes from the row
  // above and the time that has passed.
  await pass(100);
  await manager.push();
  // A case may lead to either kind of message, so both are counted together and have to match what
  // the rep read at once.
  const about = [...(await readBy(manager, 'earlier_day')), ...(await readBy(manager, 'given_credit'))];
  expect(about).toHaveLength(told);
});

const otherPhone = { id: AKUA.customer_id, phone: '0209990001', base_version: 99 };

// These functions return lists, since some cases need two rows: the goods leave first, and the
// delivery then names the same moment.
test.each([
  [
    'booked and paid at the counter, which is no news to them',
    (at: string) => [sale('new', 2, { ...AKUA, ...LATER, created_at: at })],
    0,
  ],
  [
    'handed over whole, so that nobody asks any more where it is',
    (at: string) => [
      ofSale('order', -20, { timestamp: at }),
      delivered('order', { stockCapturedAt: at, deliveredAt: at }),
    ],
    1,
  ],
  [
    'handed over, as its sale says',
    (at: string) => [sale('order', 20, { metadata: { fulfillmentStatus: 'delivered', deliveredAt: at } })],
    1,
  ],
  ['packed short', (at: string) => [change('order', { metadata: { shortPick: missing(at) } })], 1],
  ['whose money they gave back', (at: string) => [shortRefundOf('order', 19, { ...AKUA, created_at: at })], 1],
  ['whose customer has another number', () => [operation('customers', otherPhone, 'update')], 1],
])('a Sales Rep reads of an order that another one sends as theirs the morning after: %s', async (_, rowsAt, told) => {
  // The cashier becomes a rep before anything is sent, so here the sender and the one spoken for
  // hold the same role.
  const owner = await cloud.signIn('abena');
  await owner.succeed('PATCH', `/stores/${owner.storeId}/staff/${demoMemberId('akosua')}/role`, { role: 'agent' });
  await manager.push(sale('order', 20, { ...AKUA, ...LATER }));
  const { at, ...proof } = await leaveWithoutNetwork();
  const results = await cashier.push(...rowsAt(at).map((row) => ({ ...row, ...proof })));
  expect(results.every(({ success }) => success)).toBe(true);
  expect((await messages(rep)).filter(({ type }) => type === 'named_sales')).toHaveLength(told);
});
