// Which cash the drawers and the Sales Reps are expected to hold, and on which day.

import { expect, test } from 'vitest';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import { ON_TERMINAL_SLIP } from '#lib/trade/money/movements.ts';
import { REFUNDED_TWICE_NOTE } from '#lib/trade/orders/order-notes.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  drawer,
  edit,
  inDrawer,
  inDrawers,
  manager,
  messages,
  outcomes,
  owed,
  pass,
  payByWallet,
  rep,
  visit,
} from '#tests/adum.ts';
import { demoCustomerId, type TestTill } from '#tests/cloud.ts';
import {
  AKUA,
  AT_DOOR,
  allocation,
  change,
  delivered,
  LATER,
  ledgerRow,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
} from '../testing/operations.ts';

// Five units at 3200 make 16,000 for each order. What the drawer should hold is that amount less
// what came by wallet or card, or less what was missing.
test('the drawer is expected to hold what an order has brought in cash, whatever else has paid it', async () => {
  const ids = ['wallet, by call', 'wallet', 'card', 'missing', 'cash'];
  await cashier.push(...ids.map((id) => sale(id, 5, AT_DOOR)));
  for (const id of ids.slice(0, 2)) await payByWallet(cashier, 6000, { sale_id: id });
  const shortPick = { lines: [{ itemId: 'missing-line', fulfilledSelectedQuantity: 4 }] };
  // Four of five were found, so the order comes to 4 × 3200 = 12,800.
  await rep.push(change('missing', { metadata: { shortPick } }));
  await cashier.push(change('card', { metadata: { card_paid_cents: 16_000 } }));
  // The first order is settled by the call and the others by sending their rows again as
  // completed. Both ways have to reach the same sums, which is why two of the orders have the same
  // wallet payment.
  await cashier.succeed('POST', `/payments/sales/${ids[0]}/settle-cash`, {});
  await cashier.push(...ids.slice(1).map((id) => sale(id, 5, { ...AT_DOOR, payment_status: 'completed' })));
  // 16,000 − 6000 = 10,000 for both wallet orders. The order that the card paid in full has no row
  // in the drawer at all, not one of zero.
  expect(ids.map((id) => drawer(id).map(([, cents]) => cents))).toEqual([[10_000], [10_000], [], [12_800], [16_000]]);
});

// The drawer keeps what was really taken, whatever becomes of the order afterwards. The difference
// belongs on the customer's account.
test.each([
  ['cash', [16_000]],
  ['a wallet', []],
])(
  'an order that %s has paid at the door, grows and is cut again leaves its customer what is beyond',
  async (way, cash) => {
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    if (way === 'cash') await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
    else await payByWallet(cashier, 16_000, { sale_id: 'order' });
    // Ten units come to 32,000, more than was paid, and three come to 9600, less than was paid.
    // Growing first shows that what was added on the way up is taken off again on the way down.
    for (const quantity of [10, 3]) {
      const edit = { items: [{ id: 'order-line', quantity }], customer_confirmed: true };
      await manager.succeed('PATCH', '/orders/order/booking', edit);
    }
    // 9600 − 16,000 = −6400, which stands in the customer's favour. The cash row still says
    // 16,000, and the wallet order has none.
    expect([await owed(), drawer('order').map(([, cents]) => cents)]).toEqual([-6400, cash]);
  },
);

// The debt is sent last on purpose. Had the cash not been set against it, the customer would still
// owe 16,000 for an order that they have paid.
test('cash that is taken for an order ahead of its debt pays that debt', async () => {
  await cashier.push(saleOnAccount('order', 5, LATER));
  await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
  await cashier.push(ledgerRow('debit', 16_000, { transaction_id: 'order' }));
  expect([await owed(), inDrawer('order')]).toEqual([0, 16_000]);
});

// 6000 is received with the order and the other 10,000 at the door, so settling must ask for the
// rest only and must not move the first sum to the later day.
test('what was paid in part is all paid at the door, and each day has the cash that came in then', async () => {
  const metadata = { ...LATER.metadata, isPartial: true, amountReceivedCents: 6000 };
  await cashier.push(sale('order', 5, { metadata }));
  // Read before the clock moves, because `ago` counts from the present. The 26 hours that follow
  // are more than a day, so the date is sure to be another.
  const friday = ago(0).slice(0, 10);
  await pass(26);
  await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
  // Sorted, so that the test doesn't depend on the order in which the rows are read. As text, the
  // date decides first.
  expect(drawer('order').sort()).toEqual([
    [friday, 6000],
    [ago(0).slice(0, 10), 10_000],
  ]);
});

// A sale without a customer or a later delivery cannot stay pending. A blank beside the word must
// not turn it into some other state that escapes this.
test('goods that were taken home are paid for, whatever blanks stand around a word', async () => {
  const words = ['pending', 'pending ', ' pending', 'pending\n'];
  // `JSON.stringify` puts the word in quotes and writes the line break as a visible escape, so the
  // four ids stay distinct and readable.
  await cashier.push(
    ...words.map((payment_status) => sale(`by ${JSON.stringify(payment_status)}`, 1, { payment_status })),
  );
  expect(words.map((word) => drawer(`by ${JSON.stringify(word)}`).map(([, cents]) => cents))).toEqual(
    words.map(() => [3200]),
  );
});

// "In part" is only a word here: 16,000 received for five units is the whole price. The change due
// is not taken off, or the drawer would be expected to hold 11,000.
test('a sale that is said to be paid in part by its whole amount is expected in the drawer', async () => {
  const metadata = { isPartial: true, amountReceivedCents: 16_000, changeDueCents: 5000 };
  // With a customer and 6000 received, only that is cash, whether the row calls itself completed
  // or pending. The other 10,000 must not be expected.
  await cashier.push(
    sale('sold', 5, { metadata }),
    ...['completed', 'pending'].map((payment_status) =>
      sale(payment_status, 5, { ...AKUA, payment_status, metadata: { isPartial: true, amountReceivedCents: 6000 } }),
    ),
  );
  const cash = ['sold', 'completed', 'pending'].map((id) => drawer(id).map(([, cents]) => cents));
  expect(cash).toEqual([[16_000], [6000], [6000]]);
});

// Each claim, if believed, would leave the money out of the drawer, lower it or place it
// elsewhere. Nothing in the cloud bears it out and the goods are gone, so the sale counts as paid
// in cash. The last case spreads the metadata of a later order and then overrides its stage with
// delivered.
test.each([
  ['no wallet paid for', { payment_method: 'mobile_money', payment_ref: 'MM-1' }],
  ['was paid in a way that no till knows', { payment_method: 'store_credit' }],
  ['brought less than it came to, and leaves nothing owed', { metadata: { amountReceivedCents: 1 } }],
  ["names a Sales Rep's visit", { visit_id: 'visit' }],
  ['is put off', { payment_status: 'pending', ...AKUA }],
  ['stands on no account', { payment_method: 'on_account', payment_status: 'pending' }],
  ["was paid by nobody's cheque", { payment_method: 'cheque', payment_status: 'pending' }],
  ["is to be paid at nobody's door", { payment_method: 'cod', payment_status: 'pending' }],
  ['spent the store credit of nobody', { metadata: { creditApplied: 16_000 } }],
  ['spent it beside a wallet', { payment_method: 'mobile_money', metadata: { creditApplied: 5000 } }],
  ['waits for a wallet that nobody has asked', { payment_method: 'mobile_money', payment_status: 'pending' }],
  ["stands on nobody's account, in another word", { payment_method: 'credit' }],
  ['does not say how it was paid', { payment_method: undefined, payment_status: 'pending' }],
  [
    'was delivered as it was ordered, and never paid',
    {
      payment_method: 'cod',
      payment_status: 'pending',
      metadata: { ...LATER.metadata, fulfillmentStatus: 'delivered' },
    },
  ],
])('a sale that %s is expected in the drawer', async (_, claim) => {
  await cashier.push(sale('sold', 5, claim));
  // It is not enough that the claim is ignored in the sums: the sale itself has to say cash and
  // paid, as reports and later returns build on it.
  expect(await cloud.row('sales', 'sold')).toMatchObject({ payment_method: 'cash', buyer_payment_status: 'paid' });
  // The parts of a claim that was not believed must not linger either. This matters for the case
  // with a visit and for the one that received 1 cent.
  const { visit_id, metadata } = await cloud.row('transactions', 'sold');
  expect([visit_id, metadata.amountReceivedCents]).toEqual([null, undefined]);
});

// The wallet payment names a customer and no sale, so its 16,000 already lowers what the account
// owes. Taking it as the price of this sale too would count the same money twice.
test('a wallet payment that went onto the account pays no sale besides', async () => {
  const { payment_ref } = await payByWallet(cashier, 16_000, { customer_id: demoCustomerId('akua') });
  await cashier.push(sale('named', 5, { payment_method: 'mobile_money', payment_ref }));
  expect(await cloud.row('sales', 'named')).toMatchObject({ payment_method: 'cash', buyer_payment_status: 'paid' });
});

// The first sale is sent again with another reference. If that let go of the payment, the second
// sale could take it and 3200 would be missing from the drawer.
test('a card payment pays for one sale, whatever reference that one names later', async () => {
  const payment_ref = await cloud.approveCharge('card', 3200);
  const byCard = (id: string, ref: string) => sale(id, 1, { payment_method: 'card', payment_ref: ref });
  await cashier.push(byCard('first', payment_ref), byCard('first', 'another'), byCard('second', payment_ref));
  expect([inDrawer('first'), inDrawer('second')]).toEqual([0, 3200]);
});

// The sale of the other outlet has the reference of the payment as its own id. That must not hide
// that the first sale has used the payment already.
test('a card payment pays for one sale, also where a sale of another outlet has taken its reference', async () => {
  const payment_ref = await cloud.approveCharge('card', 3200);
  const byCard = (id: string) => sale(id, 1, { payment_method: 'card', payment_ref });
  await cashier.push(byCard('first'));
  const elsewhere = await cloud.signIn('kwabena', 'tafo');
  // Checked by itself, because the rest of the test proves nothing if this sale is not stored.
  expect(await outcomes(elsewhere, sale(payment_ref, 1, { store_id: elsewhere.storeId }))).toEqual(['taken']);
  await cashier.push(byCard('second'));
  expect([inDrawer('first'), inDrawer('second')]).toEqual([0, 3200]);
});

// A card payment that was asked for with a cart belongs to the sale with that cart. Neither an
// earlier sale that names it nor a later copy may have it.
test('a card payment pays once for the sale that it was asked for, whoever names it first, and whoever sends that sale', async () => {
  // This 6000 is the store credit that, with 10,000 by card, makes up the 16,000 of the cart.
  await manager.push(ledgerRow('payment', -6000));
  const line = { product_id: RICE, quantity: 5, unit_price_cents: 3200, subtotal_cents: 16_000 };
  const metadata = { store_id: cashier.storeId, total_cents: 16_000, cartItems: [line], ...AKUA };
  const asked = { method: 'card', amount_cents: 10_000, email: 'akua@example.com', metadata };
  const payment_ref = (await cashier.succeed('POST', '/payments/initiate', asked)).payment.reference;
  await cloud.call('POST', `/payments/checkout/${payment_ref}/pay`);
  // Taken while the cashier's session is at hand, since the sale is later pushed from the same
  // device by somebody else, with this token beside it.
  const { outbox_author_token } = await cashier.snapshot();
  // It comes first and names the reference, but its three units are not what the payment was asked
  // for.
  await rep.push(sale('his', 3, { payment_method: 'card', payment_ref }));
  const paid = { ...AKUA, payment_method: 'card', payment_ref, metadata: { ...LATER.metadata, creditApplied: 6000 } };
  const next = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  await next.push({ ...sale('hers', 5, paid), outbox_author_token });
  // What it comes to since makes no other sale of it.
  const change = { items: [{ id: 'hers-line', quantity: 6 }], customer_confirmed: true };
  await manager.succeed('PATCH', '/orders/hers/booking', change);
  await cashier.push(sale('again', 5, paid));
  // Hers brings no cash, although it has six units by now. His is paid in cash in full, 3 × 3200 =
  // 9600. The copy has 6000 as credit applied, and the 10,000 that the card does not pay a second
  // time is cash.
  expect(['hers', 'his', 'again'].map((id) => inDrawer(id))).toEqual([0, 9600, 10_000]);
});

// 1e13 cents is the largest total that is accepted. The same customer buys again afterwards, so
// whatever is summed up for them has to bear that amount without refusing the next sale.
test('after the largest sale that there is, its customer can go on buying', async () => {
  const walkIn = { customer_id: demoCustomerId('walkin') };
  await cashier.push(sale('barcode', 1, { ...walkIn, total_cents: 1e13 }));
  expect(await areTaken(manager, sale('next', 1, walkIn))).toEqual([true]);
  expect(inDrawer('next')).toBe(3200);
});

// The first sale has a blank before the reference and the third one after it. All three mean one
// payment, so it is used up by the first, and the other two have a row in the drawer.
test('a card payment pays for one sale, however its reference is written', async () => {
  const payment_ref = await cloud.approveCharge('card', 3200);
  const by = (id: string, ref: string) => sale(id, 1, { payment_method: 'card', payment_ref: ref });
  await cashier.push(by('first', ` ${payment_ref}`), by('second', payment_ref), by('third', `${payment_ref} `));
  expect(['first', 'second', 'third'].map((id) => drawer(id).length)).toEqual([0, 1, 1]);
});

// A proof covers several values. An id with commas in it must not make the values of one payment
// read like those of another, so that a wallet payment of 1 cent passes for a card payment of
// 3200.
test('the id of a sale is no part of the proof that another one was paid by card', async () => {
  // An id made up like a list of outlet, method, amount and sale.
  const forged = `x,${cashier.storeId},card,3200,other`;
  await cashier.push(sale(forged, 1, { ...AT_DOOR, ...AKUA }));
  const paid = await payByWallet(cashier, 1, { sale_id: forged });
  const { charge_proof } = await cashier.succeed('GET', `/payments/verify/${paid.payment_ref}`);
  // The proof begins with its amount, so replacing the leading 1 makes it speak of 3200. The
  // reference is filled up to match.
  const other = sale('other', 1, {
    payment_method: 'card',
    payment_ref: `${paid.payment_ref},${cashier.storeId},mobile_money,1,x`,
    metadata: { charge_proof: charge_proof.replace(/^1/, '3200') },
  });
  await cashier.push(other);
  // The claim is not believed, and the whole 3200 is expected in cash.
  expect(drawer('other')).toEqual([[ago(0).slice(0, 10), 3200]]);
});

// Both sales say the same of the terminal. The one without the metadata of a later order was taken
// home at once and counts as cash; only for an order that is still to be delivered does the word
// about the terminal hold.
test('the card terminal is said to have paid for no goods that were taken home', async () => {
  const byCard = (mode = {}) => ({ ...AKUA, payment_method: 'cod', metadata: { card_paid_cents: 16_000, ...mode } });
  await rep.push(sale('home', 5, byCard()), sale('order', 5, byCard(LATER.metadata)));
  expect(['home', 'order'].map((id) => drawer(id).map(([, cents]) => cents))).toEqual([[16_000], []]);
  // Whoever compares the terminal's slip with the reports finds the order there.
  expect((await cloud.row('sales', 'order')).source.card_paid_cents).toBe(16_000);
});

// Half of the 16,000 is said to have come by card a day before the order is settled. Both halves
// have to land on the day of settling, or the slip would be compared with the wrong day.
test('what the card terminal is said to have paid of an order is expected on the slip of the day on which the rest comes in', async () => {
  await cashier.push(sale('order', 5, AT_DOOR));
  await cashier.push(change('order', { metadata: { card_paid_cents: 8000 } }));
  await pass(26);
  await cashier.succeed('POST', '/payments/sales/order/settle-cash');
  const today = ago(0).slice(0, 10);
  expect(drawer('order')).toEqual([[today, 8000]]);
  // The condition is a piece of SQL shared with the program, so the test asks for the slip just as
  // the program defines it.
  const slip = `SELECT substr(at, 1, 10) AS day, cents FROM money_movements WHERE ${ON_TERMINAL_SLIP}`;
  expect(cloud.cloud.db.all(slip)).toEqual([{ day: today, cents: 8000 }]);
});

// The cashier says of all three orders that the terminal paid them. That holds only for the order
// that the cashier completes too. The manager settles the other two, one by call and one by row,
// and what the manager took is cash.
test('cash that a colleague takes for an order stays cash, and a card payment pays for it alone', async () => {
  const cardPaid = (id: string) => operation('sales', { id, metadata: { card_paid_cents: 16_000 } }, 'update');
  const paid = { ...AT_DOOR, payment_status: 'completed' };
  await cashier.push(...['by card', 'by call', 'by row'].map((id) => sale(id, 5, AT_DOOR)));
  await cashier.push(...['by card', 'by call', 'by row'].map(cardPaid), sale('by card', 5, paid));
  await manager.succeed('POST', '/payments/sales/by call/settle-cash');
  await manager.push(sale('by row', 5, paid));
  expect(['by card', 'by call', 'by row'].map((id) => inDrawer(id))).toEqual([0, 16_000, 16_000]);
  // Reports must agree with the drawer: the card amount is left on the one order that the card did
  // pay.
  const inReports = (await cloud.rows('sales')).filter(({ source }) => source.card_paid_cents > 0);
  expect(inReports.map(({ id }) => id)).toEqual(['by card']);

  // The second half has a real card payment of 3200 for part of an order. Settling the rest names
  // another reference, which must not free the first one.
  const payment_ref = await cloud.approveCharge('card', 3200);
  const metadata = { ...LATER.metadata, isPartial: true, amountReceivedCents: 3200 };
  await cashier.push(sale('in part', 5, { payment_method: 'card', payment_ref, metadata }));
  await cashier.succeed('POST', '/payments/sales/in part/settle-cash', { payment_ref: 'another' });
  await cashier.push(sale('again', 1, { payment_method: 'card', payment_ref }));
  // 16,000 − 3200 = 12,800 comes in at the door. The later sale finds the payment used and owes
  // its own 3200 in cash.
  expect([inDrawer('in part'), inDrawer('again')]).toEqual([12_800, 3200]);
});

// The clock of the till may be a month slow or fast, or off by less than a day, where only the
// date may differ. A negative number means that it is behind.
test.each([-720, -23, 20, 720])('cash counts today, though the clock is %i hours ahead', async (ahead) => {
  await cashier.push(sale('sold', 5), sale('voided', 5));
  await pass(26);
  // `ago` takes hours into the past, so the sign is turned: 20 hours ahead is `ago(-20)`.
  const [today, at] = [ago(0).slice(0, 10), ago(-ahead)];
  // Pushes by hand instead of with `push`, because the times of the rows and the time of sending
  // must all come from the same wrong clock. It also checks that no row was refused, which the
  // sums alone might not show.
  const taken = async (till: TestTill, ...rows: Parameters<TestTill['push']>) => {
    const { device, operations } = till.pushBody(rows.map((row) => ({ ...row, client_timestamp: at, queued_at: at })));
    const sent = { device: { ...device, sentAt: at }, operations };
    const { results } = await till.succeed('POST', '/sync/push', sent);
    expect(results.map(({ success }: JsonRecord) => success)).toEqual(rows.map(() => true));
  };
  await taken(cashier, sale('new', 5, { created_at: at }));
  const refund = returnOf('sold', 2, { created_at: at });
  // The void says itself what it paid out, and how: all 16,000 in cash.
  const undone = { at, refundedCents: 16_000, refundedBy: { cash: 16_000 } };
  const void_ = sale('voided', 5, { payment_status: 'cancelled', updated_at: at, metadata: { void: undone } });
  await taken(manager, refund, void_);
  // The same void, told again by another operation, has paid out nothing more.
  await taken(manager, void_);
  expect(drawer('new')).toEqual([[today, 16_000]]);
  const yesterday = [ago(26).slice(0, 10), 16_000];
  // The sale stays on its own day, and two units at 3200 go out today as −6400. The void below
  // gives back 16,000 once, though it was sent twice.
  expect(drawer('sold').sort()).toEqual([yesterday, [today, -6400]]);
  expect(drawer('voided').sort()).toEqual([yesterday, [today, -16_000]]);
  // Nobody is to be told that an earlier day has changed, since all the new cash fell on today.
  expect((await messages()).filter(({ type }) => type === 'earlier_day')).toEqual([]);
});

// All three orders are placed more than two days before they are paid, and are then completed by
// row or by call. The third was booked as cash that is still pending, which must not count as cash
// received on the day of booking.
test('cash for an order counts on the day on which it is paid, and not when the order was placed', async () => {
  const inCash = { ...LATER, payment_status: 'pending' };
  await cashier.push(sale('by row', 5, AT_DOOR), sale('by call', 5, AT_DOOR), sale('in cash', 5, inCash));
  await pass(50);
  await cashier.push(...['by row', 'in cash'].map((id) => sale(id, 5, { ...AT_DOOR, payment_status: 'completed' })));
  await cashier.succeed('POST', '/payments/sales/by call/settle-cash', {});
  const today = ago(0).slice(0, 10);
  for (const id of ['by row', 'by call', 'in cash']) expect(drawer(id)).toEqual([[today, 16_000]]);
});

// Four orders that await the same kind of payment end in four ways: cancelled, paid by wallet,
// reported as delivered while unpaid, and paid in cash. Only the last may change the drawer.
test.each(['cash', 'card', 'mobile_money'])(
  'an order that is to be paid by %s, and is not yet, brings nothing before it is paid, and then once',
  async (payment_method) => {
    // Compared with the state before rather than with zero, so that whatever the outlet holds
    // already plays no part.
    const before = [await owed(), inDrawers()];
    const order = (id: string, more = {}) =>
      sale(id, 5, { ...LATER, ...AKUA, payment_method, payment_status: 'pending', ...more });
    await cashier.push(order('cancelled'), order('by wallet'), order('delivered'), order('in cash'));
    await manager.succeed('POST', '/orders/cancelled/cancel', { reason: 'Changed their mind' });
    await payByWallet(cashier, 16_000, { sale_id: 'by wallet' });
    // An unpaid order cannot simply be handed over: the row is held back, neither taken nor
    // refused, and so brings no money.
    expect(await outcomes(rep, delivered('delivered'))).toEqual(['waits']);
    await pass(1);
    await cashier.push(order('in cash', { payment_status: 'completed' }));
    // The account stands where it stood, and the drawers have gained one order of 16,000. The
    // check below it shows that the cash came as one row.
    expect([await owed(), inDrawers()]).toEqual([before[0], Number(before[1]) + 16_000]);
    expect(drawer('in cash').map(([, cents]) => cents)).toEqual([16_000]);
  },
);

// Neither a return nor another request to settle may move a sale that was paid already to a later
// day, or turn a card payment into cash.
test('cash that was counted stays on its day, and a card payment one by card, though some goods came back', async () => {
  const payment_ref = await cloud.approveCharge('card', 16_000);
  const paid = { ...AT_DOOR, payment_status: 'completed' };
  await cashier.push(
    sale('at door', 5, AT_DOOR),
    sale('at door', 5, paid),
    sale('by card', 5, { payment_method: 'card', payment_ref }),
  );
  await manager.push(returnOf('at door', 1), returnOf('by card', 1));
  const today = ago(0).slice(0, 10);
  await pass(20);
  // Settling an order that is paid already succeeds without doing anything, while the sale that
  // was paid by card refuses it with 409.
  await cashier.succeed('POST', '/payments/sales/at door/settle-cash');
  expect(await cashier.call('POST', '/payments/sales/by card/settle-cash')).toMatchObject({ status: 409 });
  // `part = 'sale'` leaves out what the returns have moved, so just the two original payments are
  // compared.
  const sold = cloud.cloud.db.all(
    "SELECT place, substr(at, 1, 10) AS day FROM money_movements WHERE part = 'sale' AND sale_id IN ('at door', 'by card')",
  );
  expect(sold).toEqual([
    { place: 'drawer', day: today },
    { place: 'provider', day: today },
  ]);
});

// A till may have been offline for days, so a time in the past is believed. A time in the future
// cannot be true and is drawn back to the present.
test('a sale and a payment of next year are in the drawer of today, and those of an offline fortnight in their own', async () => {
  const [lastWeek, nextYear] = [-7, 365].map((days) => toIso(cloud.cloud.now() + days * DAY_MS));
  const payment = (created_at?: string) => ledgerRow('payment', -1000, { created_at });
  const [late, early] = [payment(lastWeek), payment(nextYear)];
  await cashier.push(
    sale('late', 1, { created_at: lastWeek }),
    sale('early', 1, { created_at: nextYear }),
    late,
    early,
  );
  // The same payment under another id, still dated next year, has to be taken as well: the earlier
  // one must not stand in its way.
  expect(await areTaken(cashier, { ...early, id: 'again' })).toEqual([true]);
  const madeAt = async (table: string, id: unknown) => (await cloud.row(table, String(id))).created_at;
  expect([await madeAt('transactions', 'late'), await madeAt('credit_transactions', late.payload.id)]).toEqual([
    lastWeek,
    lastWeek,
  ]);
  const now = ago(0);
  // Not an exact time, because the cloud sets it itself while the rows arrive. ISO times compare
  // correctly as text.
  expect((await madeAt('transactions', 'early')) <= now).toBe(true);
  expect((await madeAt('credit_transactions', early.payload.id)) <= now).toBe(true);
});

// Ids of sales and of payments can meet across outlets. A payment counts where it was taken,
// whether its id is that of a neighbour's sale or it names a sale that the neighbour sends later.
test('cash is in the drawer of the outlet that took it, whatever sale its row names or is called by', async () => {
  const here = () =>
    cloud.cloud.db.number(
      "SELECT total(cents) FROM money_movements WHERE store_id = ? AND place = 'drawer'",
      cashier.storeId,
    );
  const before = here();
  const neighbour = await cloud.signIn('kwabena', 'tafo');
  const { storeId: store_id } = neighbour;
  await neighbour.push(sale('there', 5, { store_id }), returnOf('there', 1, { id: 'back', store_id }));
  // The first row names a return of the other outlet and is refused. The second has the id of a
  // sale there, and the third names a sale that nobody has sent yet; both are taken.
  const paid = await cashier.push(
    ledgerRow('payment', -100, { transaction_id: 'back' }),
    ledgerRow('payment', -100, { id: 'there' }),
    ledgerRow('payment', -100, { id: 'early', transaction_id: 'to come' }),
  );
  expect(paid.map(({ success }) => success)).toEqual([false, true, true]);
  await neighbour.push(sale('to come', 1, { store_id }));
  // Two payments of 100 are here. At the neighbour's, five units less one returned leave 12,800,
  // and the late sale brings its own 3200 without drawing the payment over.
  expect([here() - before, inDrawer('early')]).toEqual([200, 100]);
  expect([inDrawer('there', neighbour), inDrawer('to come', neighbour)]).toEqual([12_800, 3200]);
});

// A positive amount raises what the customer owes, so each of these rows could be read as 50,000
// paid out. Even when a manager sends them, none may lower the cash that is expected.
test.each<[string, JsonRecord]>([
  ['a payment that was taken back', { type: 'payment' }],
  ['a cheque', { type: 'cheque' }],
  ['a row of no type', { type: undefined }],
  ['a refund that only the cloud can know', { type: 'adjustment', cause: 'refunded_twice' }],
  ['the same in the words of an earlier till', { type: 'adjustment', notes: REFUNDED_TWICE_NOTE }],
])('no row of an account takes cash out of the drawer: %s', async (_, row) => {
  const before = inDrawers();
  await manager.push(ledgerRow(String(row.type), 50_000, row));
  expect(inDrawers()).toBe(before);
});

// The first cheque has a positive amount and is refused, although it names a cause that might
// explain it. The second is an ordinary payment by cheque, which is taken but is no cash.
test('a cheque that takes money out is no payment, and leaves the drawer alone', async () => {
  const before = inDrawers();
  const rows = [ledgerRow('cheque', 500, { cause: 'refunded_twice' }), ledgerRow('cheque', -500)];
  expect(await areTaken(cashier, ...rows)).toEqual([false, true]);
  expect(inDrawers()).toBe(before);
});

// The goods were paid in cash when they were handed over. A cheque is then set against the same
// order, clears and bounces, and neither step may undo the 16,000 or make the order unpaid.
test('cash that was paid at the door stays expected, whatever else is said to have paid the order', async () => {
  const before = inDrawers();
  // The same id each time, so that the later rows change the state of one cheque instead of adding
  // new ones.
  const cheque = (status: string) => ledgerRow('cheque', -16_000, { id: 'cheque', cheque_details: { status } });
  await cashier.push(sale('order', 5, { ...AKUA, payment_method: 'cod' }), cheque('pending'));
  await manager.push(allocation('cheque', 'order', 16_000), cheque('cleared'), cheque('bounced'));
  expect([inDrawers() - before, (await cloud.row('sales', 'order')).buyer_payment_status]).toEqual([16_000, 'paid']);
});

// The deposit and the return share an id but lie in different tables. The return must add its own
// movement and not replace that of the deposit.
test('a deposit stays in the drawer, whatever return comes under its id', async () => {
  await cashier.push(sale('sold', 5), ledgerRow('payment', -16_000, { id: 'deposit' }));
  // Read after the deposit, so the difference is the return alone: 2 × 3200 = 6400.
  const before = inDrawers();
  await manager.push(returnOf('sold', 2, { id: 'deposit' }));
  expect(inDrawers()).toBe(before - 6400);
});

// Who takes the money decides where it is, not who booked the order. The cashier takes two of the
// rep's orders into the drawer, and the rep takes one of their own and one from the counter.
test('cash for an order that a rep has booked is where it was paid, and the order stays theirs', async () => {
  const booked = { ...AT_DOOR, ...AKUA, visit_id: 'visit' };
  await rep.push(visit('visit'));
  await rep.push(...['called', 'sent', 'own'].map((id) => sale(id, 5, booked)));
  await cashier.succeed('POST', '/payments/sales/called/settle-cash', {});
  // Sent as an update, since the order exists already and the cashier only reports that it is
  // paid.
  await cashier.push({ ...sale('sent', 5, { ...booked, payment_status: 'completed' }), operation: 'update' });
  await cashier.push(sale('counter', 5, { ...AT_DOOR, ...AKUA }));
  for (const id of ['own', 'counter']) await rep.succeed('POST', `/payments/sales/${id}/settle-cash`, {});
  const placeOf = (id: string) => cloud.cloud.db.column('SELECT place FROM money_movements WHERE sale_id = ?', id);
  expect(['called', 'sent', 'own', 'counter'].flatMap(placeOf)).toEqual(['drawer', 'drawer', 'rep', 'rep']);
  // The three orders that were booked on the visit still belong to it, though two of them were
  // paid at the counter.
  expect(await cloud.rows('sales', { visit_id: 'visit' })).toHaveLength(3);
});

// What counts is whether the visit was going on when the cash was taken, not when the row arrived.
test("cash that a rep has taken for a colleague's order is with the rep, also where the visit ends before it is sent", async () => {
  const paid = (id: string, hours: number) => {
    const row = sale(id, 5, { ...AT_DOOR, ...AKUA, payment_status: 'completed' });
    return { ...row, operation: 'update', queued_at: ago(hours), client_timestamp: ago(hours) };
  };
  await cashier.push(...['visited', 'at the counter'].map((id) => sale(id, 5, { ...AT_DOOR, ...AKUA })));
  await cloud.advanceClock(3 * HOUR_MS);
  // The visit ran from 2.5 to 1.5 hours ago. Cash taken 2 hours ago falls within it and is with
  // the rep; cash taken 1 hour ago comes after it and is in the drawer. All three rows are sent
  // together after the visit is over.
  await rep.push(
    visit('visit', { started_at: ago(2.5), ended_at: ago(1.5), status: 'ended' }),
    paid('visited', 2),
    paid('at the counter', 1),
  );
  const placeOf = (id: string) => cloud.cloud.db.column('SELECT place FROM money_movements WHERE sale_id = ?', id);
  expect(['visited', 'at the counter'].flatMap(placeOf)).toEqual(['rep', 'drawer']);
});

// What was collected on the road before the change of role stays with the person. Whatever they
// take afterwards goes to the drawer, even for a sale or an order that names the old visit.
test('whoever was a Sales Rep before takes money at the counter', async () => {
  const booked = { ...AT_DOOR, ...AKUA, visit_id: 'visit' };
  await rep.push(visit('visit', { status: 'active' }), ...['order', 'on the road'].map((id) => sale(id, 5, booked)));
  await rep.succeed('POST', '/payments/sales/on the road/settle-cash', {});
  // The call that changes a role needs the id of the membership, which is not that of the user.
  const [{ id: member }] = await cloud.rows('store_members', { store_id: rep.storeId, user_id: rep.userId });
  const job = { role: 'cashier', field_stock: { confirm_in_use: true } };
  await manager.succeed('PATCH', `/stores/${rep.storeId}/staff/${member}/role`, job);
  await rep.push(sale('counter', 5, { visit_id: 'visit' }));
  await rep.succeed('POST', '/payments/sales/order/settle-cash', {});
  // Counts rows of the drawer: none for the order settled before the change, one each for the two
  // after it.
  expect(['on the road', 'counter', 'order'].map((id) => drawer(id).length)).toEqual([0, 1, 1]);
});

// One unit of five came back from both orders. A return must not make the unpaid one look
// refunded, as its customer still has four units to pay for.
test('an order is still asked for of which some came back unpaid', async () => {
  const ids = ['unpaid', 'paid'];
  await cashier.push(...ids.map((id) => sale(id, 5, AT_DOOR)));
  await cashier.push(sale('paid', 5, { ...AT_DOOR, payment_status: 'completed' }));
  await manager.push(...ids.map((id) => returnOf(id, 1)));
  const orders = await Promise.all(ids.map((id) => cloud.row('sales', id)));
  expect(orders.map((order) => order.buyer_payment_status)).toEqual(['unpaid', 'partially_refunded']);
});

// The order comes to 16,000. A wallet paid 2000 and goods worth 6400 came back, so 7600 is left to
// pay, whichever way it comes.
test.each([
  ['call', 7600],
  ['row', 7600],
  ['wallet', 0],
])('what came back of an order that was let go is not paid for at the door: by %s', async (way, cents) => {
  // The goods leave before they are paid because a manager says so, which is what makes a return
  // possible while money is still owed.
  const letGo = { cod_delivery_override: { reason: 'Pays tomorrow', decided_by: manager.userId } };
  // The return pays nobody anything, hence its total of 0. It only lowers what is outstanding, by
  // 2 × 3200 = 6400.
  const cleared = { type: 'return', outstandingReductionCents: 6400 };
  await cashier.push(sale('order', 5, AT_DOOR));
  await payByWallet(cashier, 2000, { sale_id: 'order' });
  await manager.push(delivered('order', letGo), returnOf('order', 2, { total_cents: 0, metadata: cleared }));
  if (way === 'call') await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
  else if (way === 'row') await cashier.push(sale('order', 5, { ...AT_DOOR, payment_status: 'completed' }));
  else await payByWallet(cashier, 7600, { sale_id: 'order' });
  expect(inDrawer('order')).toBe(cents);
  // The state has to be the same after all three ways, even where no cash came in.
  expect((await cloud.row('sales', 'order')).buyer_payment_status).toBe('partially_refunded');
});

// The cashier sold the order and the rep reported the card and completed it. The slip has to name
// the rep, or the wrong person would be asked about it.
test('a payment by the card terminal names whoever has said so, not who sold the order', async () => {
  await cashier.push(sale('order', 5, AT_DOOR));
  await rep.push(change('order', { metadata: { card_paid_cents: 16_000 } }));
  await rep.push(sale('order', 5, { ...AT_DOOR, payment_status: 'completed' }));
  const onSlip = "SELECT made_by, cents FROM money_movements WHERE sale_id = 'order' AND tender = 'card'";
  expect(cloud.cloud.db.all(onSlip)).toEqual([{ made_by: rep.userId, cents: 16_000 }]);
});

// The fee is kept apart from the price of the goods, under the place `fees`, with the name of
// whoever holds it. Each change books only the difference, so the rows add up to what is held now.
test('whoever takes a delivery fee has it, also where it is raised, lowered or dropped since', async () => {
  const fee = (payload: JsonRecord) => change('order', { delivery_settlement: 'store_collect', ...payload });
  const held = () =>
    cloud.cloud.db
      .all<{ made_by: string; cents: number }>("SELECT made_by, cents FROM money_movements WHERE place = 'fees'")
      .map(({ made_by, cents }) => [made_by, cents]);
  await cashier.push(sale('order', 5, AT_DOOR));
  await rep.push(fee({ shipping_cents: 1500, delivery_payment_status: 'unpaid' }));
  expect(held()).toEqual([]);
  const collected = { delivery_payment_status: 'collected' };
  // The row brings its own list of who took fees, naming the manager and an earlier time. It is
  // not believed: the fee is booked to the rep who sends it.
  await rep.push(fee({ ...collected, metadata: { feesTaken: [{ cents: 1, at: ago(50), by: manager.userId }] } }));
  // Saying again that the fee was collected takes nothing more, and does not pass it on to the
  // manager.
  await manager.push(fee(collected));
  expect(held()).toEqual([[rep.userId, 1500]]);
  // Raised from 1500 to 2000 and collected again, so the manager has taken only the 500 on top.
  await edit(manager, 'sales', 'order', { shipping_cents: 2000, delivery_payment_status: 'unpaid' });
  await edit(manager, 'sales', 'order', collected);
  expect(held()).toEqual([
    [rep.userId, 1500],
    [manager.userId, 500],
  ]);
  // A Sales Rep sees none of a colleague's orders, and hands back only what they took there.
  expect(await areTaken(rep, fee({ shipping_cents: 0, delivery_payment_status: 'collected' }))).toEqual([false]);
  // Lowering the fee from 2000 to 500 gives back 1500, exactly what the rep holds. Lowering it to
  // 0 was refused above, because it would also have given back the manager's 500.
  expect(await areTaken(rep, fee({ shipping_cents: 500, delivery_payment_status: 'collected' }))).toEqual([true]);
  // With a courier paid directly no fee is left for the outlet, so the remaining 500 goes back
  // from the manager, who holds it.
  await edit(manager, 'sales', 'order', {
    delivery_settlement: 'courier_direct',
    delivery_payment_status: 'not_applicable',
  });
  expect(held()).toEqual([
    [rep.userId, 1500],
    [manager.userId, 500],
    [rep.userId, -1500],
    [manager.userId, -500],
  ]);
  // Nothing is left of it to go back.
  await edit(rep, 'sales', 'order', { ...collected, shipping_cents: -100_000 });
  // Still four rows: a negative fee cannot give back more than was taken.
  expect(held()).toHaveLength(4);
  // No fee has ever passed through the drawer, nor was the order itself paid.
  expect(inDrawer('order')).toBe(0);
});

// A rep may change the fee of a colleague's order only by saying that they took it. A change that
// drops it or hands it to a courier is refused, without keeping back the delivery that is sent
// with it.
test.each([
  [
    'collects',
    { delivery_payment_status: 'collected', metadata: { fee_taken_cents: 1500, fee_paid_cents: 1500 } },
    true,
  ],
  ['drops', { shipping_cents: 0 }, false],
  ['leaves to a courier', { delivery_settlement: 'courier_direct', delivery_payment_status: 'not_applicable' }, false],
])(
  "of a colleague's order that a Sales Rep brings, they take the delivery fee if they say so: who %s it",
  async (...of) => {
    const [, said, isTaken] = of;
    // What the manager set, and what has to stand unchanged in the two cases that are refused.
    const asked = { shipping_cents: 1500, delivery_settlement: 'store_collect', delivery_payment_status: 'unpaid' };
    await manager.push(sale('order', 5, LATER), change('order', asked));
    expect(await areTaken(rep, change('order', said), delivered('order'))).toEqual([isTaken, true]);
    // When the change is taken, only the collection is checked; otherwise all three fields have to
    // be as the manager left them.
    expect(await cloud.row('sales', 'order')).toMatchObject(isTaken ? { delivery_payment_status: 'collected' } : asked);
  },
);

// A null is something that the row leaves open, not a fee of zero or a payment undone. Reading it
// as zero would book the 1500 back out.
test.each([{ shipping_cents: null }, { delivery_payment_status: null }])(
  'what a row does not say of a delivery fee takes none of it back: %o',
  async (unsaid) => {
    const collected = { delivery_settlement: 'store_collect', delivery_payment_status: 'collected' };
    await manager.push(sale('order', 5, AT_DOOR), change('order', { ...collected, shipping_cents: 1500 }));
    await rep.push(change('order', unsaid));
    const fees = "SELECT cents FROM money_movements WHERE place = 'fees'";
    expect(cloud.cloud.db.column(fees)).toEqual([1500]);
  },
);

/**
 * An order that is not handed over yet and awaits a cheque. The tests below differ in whether a
 * customer is named and whether a cheque ever comes.
 */
const BY_CHEQUE = { ...LATER, payment_method: 'cheque', payment_status: 'pending' };
/**
 * With this the till says outright that the whole 16,000 came in cash.
 */
const IN_CASH = { cash_paid_cents: 16_000 };

// The order waits for something that will not come, and then somebody reports it as paid. With no
// cheque to account for it, the money has to be cash.
test.each<[string, JsonRecord, JsonRecord | undefined]>([
  ['the cheque of nobody', BY_CHEQUE, IN_CASH],
  ['a cheque that never came', { ...BY_CHEQUE, ...AKUA }, IN_CASH],
  [
    'a payment that is said to have failed, as an earlier till is paid,',
    { ...AT_DOOR, payment_status: 'failed' },
    undefined,
  ],
])('cash for an order that waits for %s is expected in the drawer', async (_, booked, metadata) => {
  const before = inDrawers();
  await rep.push(sale('order', 5, booked));
  await pass(0.1);
  const transaction = { id: 'order', payment_status: 'completed', metadata };
  expect(await areTaken(cashier, operation('transactions', { transaction }, 'update'))).toEqual([true]);
  // An hour and an empty push later the sum must still be there once, with no debt left beside it.
  await pass(1);
  await manager.push();
  expect([inDrawers() - before, await owed()]).toEqual([16_000, 0]);
});

// Here the till does not say that it was cash. With a customer who can have an account, a cheque
// might still be on its way, so the first case waits five hours. Without one there is nobody whose
// cheque it could be, and three minutes are enough.
test.each([
  ['five hours later, when nobody has sent anything since', 5, AKUA],
  ['at once, of nobody who could have an account', 0.05, {}],
])(
  'cash that an earlier till is paid for an order by a cheque that never came, %s, is in the drawer',
  async (_, hours, who) => {
    const before = inDrawers();
    await rep.push(sale('order', 5, { ...BY_CHEQUE, ...who }));
    await pass(hours);
    const transaction = { id: 'order', payment_status: 'completed' };
    await cashier.push(operation('transactions', { transaction }, 'update'));
    expect(inDrawers() - before).toBe(16_000);
  },
);

// The opposite of the tests above: the cheque does exist. The word of another till that the order
// is paid must not count as cash beside it, whether the cheque is known already or arrives
// afterwards.
test.each([
  ['it has cleared', true],
  ['its till has sent it', false],
])('a cheque has paid its order once, also where a till says so before %s', async (_, isSent) => {
  const before = inDrawers();
  const cheque = (status: string) =>
    ledgerRow('cheque', -16_000, { id: 'cheque', transaction_id: 'order', cheque_details: { status } });
  // The debt and the cheque travel together, either with the order or after the manager's word.
  // The cheque is pending in both cases and clears only at the end.
  const rows = [ledgerRow('debit', 16_000, { transaction_id: 'order' }), cheque('pending')];
  const paid = operation('transactions', { transaction: { id: 'order', payment_status: 'completed' } }, 'update');
  await cashier.push(sale('order', 5, { ...BY_CHEQUE, ...AKUA }), ...(isSent ? rows : []));
  await manager.push(paid);
  await cashier.push(...(isSent ? [] : rows));
  await manager.push(cheque('cleared'));
  // The debt of 16,000 and the cheque of −16,000 cancel out, and no cash was ever expected.
  expect([inDrawers() - before, await owed()]).toEqual([0, 0]);
});
