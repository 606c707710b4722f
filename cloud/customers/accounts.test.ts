// What customers owe, and the store credit that they have.

import { expect, test } from 'vitest';
import { HOUR_MS, MINUTE_MS } from '#lib/time.ts';
import { COVERED_CENTS } from '#lib/trade/money/covered-debt-sql.ts';
import {
  codBookingDebitIdForSale,
  returnClearedDebtId,
  returnCreditTakenBackId,
  voidReversalIdForSale,
} from '#lib/trade/money/ledger-ids.ts';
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
  readBy,
  rep,
  visit,
} from '#tests/adum.ts';
import { DEMO_PEOPLE, demoCustomerId, type TestTill } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import {
  AKUA,
  AT_DOOR,
  allocation,
  delivered,
  LATER,
  ledgerRow,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
  voided,
} from '../testing/operations.ts';

test.each(['on_account', 'cheque', 'cash'])(
  'what has paid a sale by %s ahead of its debt is spent then',
  async (payment_method) => {
    // Five bags at 3200 come to 16,000, and with nothing received all of it is open, whatever the
    // sale says of its method. The payment that names the sale covers 9600 and the settlement the
    // other 6400, so the sale is paid before its debt is known.
    const metadata = { isPartial: true, amountReceivedCents: 0 };
    const sold = sale('sold', 5, { ...AKUA, payment_method, metadata });
    await cashier.push(sold, ledgerRow('payment', -9600, { transaction_id: 'sold' }));
    await cashier.succeed('POST', '/payments/sales/sold/settle-cash', {});
    expect([await owed(), (await cloud.row('sales', 'sold')).buyer_payment_status]).toEqual([0, 'paid']);
    // The debt arrives last, for the whole 16,000. It has to meet both payments, 9600 and 6400, or
    // the customer would owe once more what was paid already.
    await cashier.push(ledgerRow('debit', 16_000, { transaction_id: 'sold' }));
    await pass(1);
    // A push without rows still gives the cloud an occasion to do what has fallen due. So the
    // tests here let hours go by with `pass` and then push nothing before they look at the result.
    await cashier.push();
    expect(await owed()).toBe(0);
  },
);

test('money of an account pays an order that is on it, and is spent then', async () => {
  const payment = ledgerRow('payment', -16_000, { id: 'free' });
  // The first payment names its order. The second, further down, lies free on the account and
  // reaches its order by an allocation. Each time 16,000 meets 16,000, so nothing is left over.
  await cashier.push(
    sale('named', 5, { ...AT_DOOR, ...AKUA }),
    ledgerRow('payment', -16_000, { transaction_id: 'named' }),
  );
  await cashier.push(sale('shared', 5, { ...AT_DOOR, ...AKUA }), payment, allocation('free', 'shared', 16_000));
  expect(await owed()).toBe(0);
  // The order of somebody else, or of nobody.
  await cashier.push(sale('nobody', 5, AT_DOOR), ledgerRow('payment', -16_000, { id: 'more' }));
  // The payment is Akua's and the order has no customer, so the share is refused. Its 16,000 stay
  // on her account as credit, which the last check of this test counts on.
  expect(await areTaken(cashier, allocation('more', 'nobody', 16_000))).toEqual([false]);

  // This debt has the id that is derived from its sale, as the one of a booking to be paid at the
  // door. It and the payment cancel out, and the allocation only says where the payment went.
  const debit = ledgerRow('debit', 16_000, { transaction_id: 'honest', id: codBookingDebitIdForSale('honest') });
  const collected = ledgerRow('payment', -16_000, { transaction_id: 'honest', id: 'collected' });
  const rows = [
    sale('honest', 5, { ...AT_DOOR, ...AKUA }),
    debit,
    collected,
    allocation('collected', 'honest', 16_000),
  ];
  expect(await areTaken(cashier, ...rows)).toEqual([true, true, true, true]);
  // The -16,000 are the payment `more`, which was never spent. The order itself leaves nothing in
  // the balance.
  expect([await owed(), (await cloud.row('sales', 'honest')).buyer_payment_status]).toEqual([-16_000, 'paid']);
});

test('a payment that comes ahead of its order is spent by it, and an order that nobody has paid is asked for at the door', async () => {
  // The payment names an order that is not here yet. It has to be kept until the order comes, for
  // the money is all that tells `paid` from `unpaid`.
  await rep.push(ledgerRow('payment', -16_000, { transaction_id: 'paid' }));
  await rep.push(...['paid', 'unpaid'].map((id) => sale(id, 5, { ...AT_DOOR, ...AKUA })));
  await pass(1);
  await rep.push();
  const orders = await Promise.all(['paid', 'unpaid'].map((id) => cloud.row('sales', id)));
  expect([await owed(), ...orders.map((order) => order.buyer_payment_status)]).toEqual([0, 'paid', 'unpaid']);
});

test('a debt is no older than its sale, and as old as it says from a till that had no network', async () => {
  // The till sends nothing in these twenty hours, so a sale of ten hours ago fits into its
  // silence.
  await pass(20);
  const [offline, now] = [ago(10), ago(0)];
  // `owedSince` follows the sale unless it is given. The first pair has the same time on both
  // rows, ten hours ago, and keeps it. In the second the sale is of now and its debt of 900 hours
  // ago, and the debt is moved up to the time of the sale.
  const sold = (id: string, created_at: string, owedSince = created_at) => [
    saleOnAccount(id, 5, { created_at }),
    ledgerRow('debit', 16_000, { id: `debt of ${id}`, transaction_id: id, created_at: owedSince }),
  ];
  await cashier.push(...sold('offline', offline), ...sold('dated back', now, ago(900)));
  const since = async (id: string) => (await cloud.row('credit_transactions', `debt of ${id}`)).created_at;
  expect([await since('offline'), await since('dated back')]).toEqual([offline, now]);
});

test('a debt is spent store credit as far as its sale says so', async () => {
  const spent = (id: string, cents: number, creditApplied: number) => [
    saleOnAccount(id, 5, { metadata: { creditApplied } }),
    ledgerRow('debit', cents, { id: `debt of ${id}`, transaction_id: id, cause: 'credit_spent' }),
  ];
  // The credit of 32,000 is more than 6000 and 16,000 together, so a lack of it can't be why the
  // second debt loses its cause. What differs is `creditApplied`: 6000 bears out the first debt in
  // full, while 1 doesn't bear out 16,000.
  await cashier.push(ledgerRow('payment', -32_000), ...spent('said', 6000, 6000), ...spent('unsaid', 16_000, 1));
  const causeOf = async (id: string) => (await cloud.row('credit_transactions', `debt of ${id}`)).cause;
  expect([await causeOf('said'), await causeOf('unsaid')]).toEqual(['credit_spent', null]);
});

test("nobody gets a customer's store credit unread by way of an order that it has paid, or of a business with one phone", async () => {
  const friend = (id: string, phone: string, party_type = 'person') =>
    operation('customers', { id, name: 'Kofi', phone, party_type });
  const owner = (id: string, phone: string) => operation('customers', { id, name: 'Ama', phone });
  const credit = (customer_id: string) => ledgerRow('payment', -16_000, { customer_id });
  // This credit goes into the order below, so the balance of `first` is 0 by the time their number
  // changes. What somebody else could still get is the 16,000 that the order holds, and the
  // message has to come for that.
  await rep.push(owner('first', '0244777031'), friend('friend', '0244777032'), credit('first'));
  await rep.push(
    sale('order', 5, { customer_id: 'first', metadata: { ...LATER.metadata, creditApplied: 16_000 } }),
    ledgerRow('debit', 16_000, { customer_id: 'first', transaction_id: 'order', cause: 'credit_spent' }),
  );
  // These two have one number from the start and stay apart, since one is a person and the other a
  // business. Only the change of `party_type` below brings them together.
  await rep.push(owner('second', '0244777033'), friend('business', '0244777033', 'business'), credit('second'));
  // Nothing may have been told up to here, so that what is read at the end comes from the two
  // edits alone.
  expect(await messages()).toEqual([]);
  await edit(rep, 'customers', 'first', { phone: '0244777032' });
  await edit(rep, 'customers', 'second', { party_type: 'business' });
  // One message holds both cases, each on a line of its own. The flag `m` lets `^` match at the
  // start of a line within the body.
  expect(await readBy(manager, 'joined_accounts')).toEqual([
    expect.stringMatching(/^Ama \(0244777031\).+\nAma \(0244777033\) had/m),
  ]);
});

test.each(['0209999991', '0244812718'])(
  'what somebody has paid before they were known is spent then: %s',
  async (phone) => {
    const [before, customer_id] = [await owed(), 'new'];
    const paid = ledgerRow('payment', -16_000, { transaction_id: 'order', customer_id });
    // Sale and payment name a customer who is not here yet. The entry follows in a push of its
    // own, and only then can the money find its account.
    await cashier.push(sale('order', 5, { ...AT_DOOR, customer_id }), paid);
    await cashier.push(operation('customers', { id: customer_id, name: 'Ama', phone }));
    // The sale may have gone over to a customer who has this number already, so the payer is read
    // from the sale and not taken to be `new`. A newcomer must end at 0. A known customer must be
    // back at the balance of before, because 16,000 paid meets an order of 16,000.
    const { customer_id: payer, buyer_payment_status } = await cloud.row('sales', 'order');
    expect(buyer_payment_status).toBe('paid');
    expect((await cloud.row('customers', payer)).credit_balance_cents).toBe(payer === customer_id ? 0 : before);
  },
);

test.each([1, 16_000])(
  'money of an order pays all of it, of which its till has put %i on the account',
  async (cents) => {
    // In the first case only 1 of the 16,000 is on the account when the payment comes. The other
    // 15,999 must go to the order as well, and not stay behind as store credit, or the balance at
    // the end would be -15,999.
    const id = codBookingDebitIdForSale('order');
    const paid = ledgerRow('payment', -16_000, { transaction_id: 'order' });
    await rep.push(
      sale('order', 5, { ...AT_DOOR, ...AKUA }),
      ledgerRow('debit', cents, { id, transaction_id: 'order' }),
    );
    expect(await areTaken(rep, paid, delivered('order'))).toEqual([true, true]);
    await cloud.advanceClock(HOUR_MS);
    await cashier.push();
    expect([await owed(), (await cloud.row('sales', 'order')).buyer_payment_status]).toEqual([0, 'paid']);
  },
);

// Each row has the shares that follow a payment of 16,000 which names `sold`, and what both orders
// have received in the end. A share outweighs the name: after 6000 for `other`, 10,000 is left for
// `sold`, and after 16,000 for `other` nothing is. The two sums together never exceed the payment.
test.each<[string, { of?: string; shares?: [saleId: string, cents: number][] }, paid: Record<string, number>]>([
  ['whose share never comes', {}, { sold: 16_000, other: 0 }],
  ['and then its share', { shares: [['sold', 16_000]] }, { sold: 16_000, other: 0 }],
  [
    'and then its shares of two orders',
    {
      shares: [
        ['other', 6000],
        ['sold', 10_000],
      ],
    },
    { sold: 10_000, other: 6000 },
  ],
  ['and pays another with it', { shares: [['other', 16_000]] }, { sold: 0, other: 16_000 }],
  ["from another customer's account", { of: 'kofi' }, { sold: 0, other: 0 }],
])(
  'money counts once: a till sends a payment that names its order, %s',
  async (_, { of = 'akua', shares = [] }, paid) => {
    // Both orders are Akua's. Under Kofi's id the payment names an order that isn't his, and
    // neither of the two receives anything.
    const payment = ledgerRow('payment', -16_000, { transaction_id: 'sold', customer_id: demoCustomerId(of) });
    await cashier.push(saleOnAccount('sold', 5, LATER), saleOnAccount('other', 5, LATER), payment);
    const sent = shares.map(([saleId, cents]) => allocation(String(payment.payload.id), saleId, cents));
    // Each share is taken, also where it moves money away from the order that the payment names.
    // Without shares both lists are empty.
    expect(await areTaken(cashier, ...sent)).toEqual(sent.map(() => true));
    const received = async (id: string) => (await cloud.row('sales', id)).amount_paid_cents;
    expect({ sold: await received('sold'), other: await received('other') }).toEqual(paid);
  },
);

test('a debt says nothing of the cash that came with its sale, and is owed once', async () => {
  // Of 16,000 the till received 6000, and 10,000 is left as the debt.
  const metadata = { isPartial: true, amountReceivedCents: 6000 };
  // The cause speaks of a changed order, yet the 6000 in the drawer must stand. The function makes
  // a row at each call, so one push holds two debts for the same sale, and the second is refused
  // instead of making it 20,000.
  const debt = () => ledgerRow('debit', 10_000, { transaction_id: 'sold', cause: 'order_changed' });
  const before = inDrawers();
  const results = await cashier.push(sale('sold', 5, { ...AKUA, metadata }), debt(), debt());
  expect(results.map(({ success }) => success)).toEqual([true, true, false]);
  expect([inDrawers() - before, await owed()]).toEqual([6000, 10_000]);
});

test.each(['on_account', 'cheque'])(
  'a sale by %s stays owed, whatever a till says of it later',
  async (payment_method) => {
    // Here `owed` is a set of fields, and hides the helper of that name within this test.
    const owed = { ...AKUA, payment_method };
    await cashier.push(sale('sold', 5, { ...owed, payment_status: 'pending' }));
    // The first row calls the sale paid by card, the second keeps the method but leaves out the
    // status. Neither may turn what is owed into money received.
    await cashier.push(sale('sold', 5, { ...owed, payment_method: 'card' }), sale('sold', 5, owed));
    expect(await cloud.row('sales', 'sold')).toMatchObject({ payment_method, buyer_payment_status: 'pending' });
  },
);

test.each([
  ['taken home', {}, 16_000],
  ['to be paid at the door', LATER, 0],
])(
  'goods on delivery terms that were sent without their debt are owed after a while if they were %s',
  async (_, terms, owed) => {
    // The parameter `owed` hides the helper of that name, so the balance is read from the
    // customer's row. Only its change is compared, whatever stood there before the sale.
    const balance = async () => (await cloud.row('customers', demoCustomerId('akua'))).credit_balance_cents;
    const before = await balance();
    await cashier.push(
      sale('sold', 5, {
        ...terms,
        payment_method: 'cod',
        payment_status: 'pending',
        ...AKUA,
      }),
    );
    // No debt came with the sale. Once eleven minutes have gone by, five bags taken home are
    // booked at 16,000. Goods that are to be paid at the door are not, since their money is still
    // to come.
    await cloud.advanceClock(11 * MINUTE_MS);
    await cashier.pull();
    await cashier.push();
    expect((await balance()) - before).toBe(owed);
  },
);

test('an order that was charged to no account is paid at the door, whoever its customer is', async () => {
  const terms = { payment_method: 'cod', ...LATER };
  // Only `charged` gets a debt, under the id that is derived from the sale. The terms of the two
  // orders are the same, so this is what tells them apart below.
  const debt = { id: codBookingDebitIdForSale('charged'), transaction_id: 'charged' };
  await cashier.push(saleOnAccount('free', 5, terms), saleOnAccount('charged', 5, terms));
  await cashier.push(ledgerRow('debit', 16_000, debt));
  const paid = { payment_status: 'completed', payment_method: 'cod' };
  // The same word from the till has two meanings. Without a debt it is cash received at the door.
  // With one the 16,000 stand on the account, so the order stays unpaid although the till calls it
  // completed.
  await cashier.push(sale('free', 5, paid), sale('charged', 5, paid));
  expect(await cloud.row('sales', 'free')).toMatchObject({ payment_method: 'cash', buyer_payment_status: 'paid' });
  expect(await cloud.row('sales', 'charged')).toMatchObject({ payment_method: 'cod', buyer_payment_status: 'unpaid' });
});

// The debt of an order at the door can arrive after the money for it. Both rows of the test use
// the derived id, so a debt that is sent twice is known as the same one.
test('an order that was paid at the door before its debt came is owed by nobody', async () => {
  const debit = (id: string) =>
    ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale(id), transaction_id: id, created_at: ago(0) });
  await cashier.push(...['paid', 'unpaid'].map((id) => sale(id, 5, { ...AT_DOOR, ...AKUA })));
  await rep.push(sale('paid', 5, { ...AT_DOOR, ...AKUA, payment_status: 'completed' }));
  // The debt is taken and not refused, but what the cloud stores is 0 instead of 16,000. The till
  // learns that from the row which comes back.
  expect(await cashier.push(debit('paid'))).toMatchObject([{ success: true, server_row: { amount_cents: 0 } }]);
  expect([await owed(), inDrawer('paid')]).toEqual([0, 16_000]);
  // Sent once more, the debt of the paid order is taken again and adds nothing. So the 16,000
  // below are those of `unpaid` alone.
  expect(await areTaken(cashier, debit('unpaid'), debit('paid'))).toEqual([true, true]);
  expect(await owed()).toBe(16_000);
});

/**
 * Put into the cases whose order has a customer. A case without it has an order of nobody known.
 */
const named = { ...AKUA };

test.each<[string, { method: string; more?: object; since?: PushedOperation[]; becomes: object }]>([
  ['on delivery', { method: 'cod', more: named, becomes: { buyer_payment_status: 'unpaid', payment_method: 'cod' } }],
  [
    'on delivery, and the cash is on the account',
    {
      method: 'cod',
      more: named,
      since: [
        ledgerRow('payment', -16_000, { id: 'collected', transaction_id: 'sold' }),
        allocation('collected', 'sold', 16_000),
      ],
      becomes: { buyer_payment_status: 'paid', payment_method: 'cod' },
    },
  ],
  [
    'on delivery, by nobody known',
    { method: 'cod', becomes: { buyer_payment_status: 'paid', payment_method: 'cash' } },
  ],
  [
    'by a wallet',
    { method: 'mobile_money', more: named, becomes: { buyer_payment_status: 'unpaid', payment_method: 'cod' } },
  ],
])('an order that a till says was paid since, %s', async (_, { method, more, since = [], becomes }) => {
  const order = (payment_status: string) =>
    sale('sold', 5, { ...LATER, ...more, payment_method: method, payment_status });
  await cashier.push(order('pending'), ledgerRow('debit', 16_000, { transaction_id: 'sold' }));
  // `since` goes ahead of the new status. Where it brings 16,000 and their share, the debt is met
  // and the order is paid. Without it the debt of a known customer stands against the word of the
  // till, and even a wallet is put back to `cod`. An order of nobody known has no account to stand
  // on, and counts as cash.
  await cashier.push(...since, order('completed'));
  expect(await cloud.row('sales', 'sold')).toMatchObject(becomes);
});

test('an order that was handed over unpaid is owed, unless its cash comes right behind', async () => {
  const order = (id: string) => sale(id, 5, { ...AT_DOOR, ...AKUA });
  // With this reason and the name of who decided, the goods can be handed over while their money
  // is still missing.
  const letGo = { cod_delivery_override: { reason: 'Knows them', decided_by: manager.userId } };
  await cashier.push(order('unpaid'), order('paid behind'));
  await manager.push(delivered('unpaid', letGo), delivered('paid behind', letGo));
  // The cash for the second order comes after its delivery, and from another till than the one
  // that handed it over.
  await rep.push(sale('paid behind', 5, { ...AKUA, payment_status: 'completed' }));
  const cancelled = { fulfillmentStatus: 'cancelled', ...LATER.metadata };
  await cashier.push(sale('called off by a word', 5, { payment_status: 'pending', metadata: cancelled }));
  expect((await cloud.row('sales', 'called off by a word')).fulfillment_status).toBe('placed');
  // Goods for 32,000 are out unpaid or only just paid, and still nothing is on the account. The
  // cash needs time to follow; after the hour below only the first order has become a debt, of
  // 16,000.
  expect(await owed()).toBe(0);
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect([await owed(), (await cloud.row('sales', 'paid behind')).buyer_payment_status]).toEqual([16_000, 'paid']);
});

test('cash for a debt that store credit has covered is not taken again', async () => {
  const debt = ledgerRow('debit', 3200, { transaction_id: 'covered' });
  // The payment clears whatever Akua owes and puts 3200 on top: at a balance of 500 it would be
  // 3700. The one bag of 3200 then uses up that credit, which leaves 0.
  await cashier.push(ledgerRow('payment', -(await owed()) - 3200), saleOnAccount('covered', 1, AKUA), debt);
  expect(await owed()).toBe(0);
  // `call` gives back the answer also where it is a refusal, which `succeed` would not be fit for.
  // The empty list for the drawer shows that no second 3200 was taken in.
  const { body } = await cashier.call('POST', '/payments/sales/covered/settle-cash');
  expect([body.code, drawer('covered')]).toEqual(['SALE_ALREADY_PAID', []]);
});

/**
 * Gives what Akua owes after an order was booked, changed by the manager to `quantity`, followed
 * by the rows in `since`, and delivered. Those rows come after the change, as from a till that
 * hasn't heard of it. The hour and the empty push at the end let the cloud book what is still
 * missing.
 */
const owedAfterChange = async (order: PushedOperation, quantity: number, ...since: PushedOperation[]) => {
  await cashier.push(order);
  const items = [{ id: 'order-line', quantity }];
  await manager.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
  await cashier.push(...since);
  await rep.push(delivered('order'));
  await pass(1);
  await cashier.push();
  return owed();
};

test.each([
  ['grows, and its debt comes behind that', 15, [ledgerRow('debit', 32_000, { transaction_id: 'order' })]],
  ['grows, and its debt never comes', 15, []],
  ['is cut', 5, []],
])('an order on account that %s is owed as it was delivered', async (_, quantity, since) => {
  // Ten bags were 32,000. Grown to 15 they must be owed at 48,000, whether the late debt of 32,000
  // comes or not, and cut to 5 at 16,000. A debt that was added on top of the new total would give
  // 80,000.
  expect(await owedAfterChange(saleOnAccount('order', 10, LATER), quantity, ...since)).toBe(quantity * 3200);
});

test.each([15, 5])(
  'of ten bags to be paid at the door that became %i, what has not been paid is owed',
  async (quantity) => {
    // One bag is paid, so 15 bags leave 14 times 3200, which is 44,800, and 5 bags leave 12,800.
    // The 32,000 of the first booking may show in neither.
    const paid = ledgerRow('payment', -3200, { transaction_id: 'order' });
    expect(await owedAfterChange(sale('order', 10, { ...AT_DOOR, ...AKUA }), quantity, paid)).toBe(
      (quantity - 1) * 3200,
    );
  },
);

test('an order that grows after it was settled by a call is settled again, and a repeat changes nothing', async () => {
  // The visit is the rep's own, and the order below carries its id and the rep's as `cashier_id`.
  // The rep then settles and changes the order without a manager.
  const visit = { id: 'visit', agent_user_id: rep.userId, ...AKUA, started_at: ago(0), status: 'active' };
  const before = await owed();
  await rep.push(operation('agent_visits', visit));
  await rep.push(
    saleOnAccount('order', 1, { ...LATER, ...AKUA, visit_id: 'visit', cashier_id: rep.userId }),
    ledgerRow('debit', 3200, { transaction_id: 'order' }),
  );
  const settle = () => rep.succeed('POST', '/payments/sales/order/settle-cash');
  // The members of the array are awaited in turn, so this settles twice and then reads the
  // balance, which `at(-1)` picks. The second call has to succeed as well, and take nothing more.
  const settled = async () => [await settle(), await settle(), await owed()].at(-1);
  expect(await settled()).toBe(before);
  const items = [{ id: 'order-line', quantity: 10 }];
  await rep.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
  // Nine more bags at 3200 make 28,800. The settlement of before covers only the first bag, so the
  // next one has to take the difference, and must not pass for a repeat.
  expect(await owed()).toBe(before + 28_800);
  expect(await settled()).toBe(before);
});

test('nobody charges again what a cancelled order has given back', async () => {
  const debt = (transaction_id: string) => ledgerRow('debit', 16_000, { transaction_id });
  const cancelled = (sale_id: string) => operation('order_cancellations', { sale_id, reason: 'Changed their mind' });
  // `owed` is sent without its debt, so that the debt reaches the cloud only after the
  // cancellation. `paid` holds money, which its cancellation turns into 16,000 of store credit.
  await cashier.push(sale('paid', 5, { ...LATER, ...AKUA }), saleOnAccount('owed', 5, LATER));
  await rep.push(cancelled('paid'), cancelled('owed'));
  // The paid order had no debt, so one that comes now is refused. The late debt of `owed` is taken
  // once, and a second row for it is not. The balance shows that the one taken weighs nothing:
  // what is left is the credit of `paid`.
  const results = await cashier.push(debt('paid'), debt('owed'), debt('owed'));
  expect(results.map(({ success }) => success)).toEqual([false, true, false]);
  expect(await owed()).toBe(-16_000);
});

test("nobody takes a customer's payment back as the credit of a return", async () => {
  const payment = ledgerRow('payment', -500, { id: 'paid' });
  // By its id this debt takes back the credit of a return called `paid`. What has that id is a
  // plain payment of 500, so the row is refused and the payment stays.
  const back = ledgerRow('debit', 500, { id: returnCreditTakenBackId('paid'), transaction_id: 'paid' });
  await cashier.push(payment);
  expect(await areTaken(cashier, back)).toEqual([false]);
});

test('money on an account is expected in the drawer, or on the slip of the card terminal, and change is cash', async () => {
  // `more` is spread last, so a row can name an order or another customer while tender and cause
  // stay as they are.
  const byCard = (cents: number, more = {}) => ledgerRow('payment', -cents, { tender: 'card', cause: null, ...more });
  const ofOrder = { transaction_id: 'sold' };
  // The card is kept as the tender for money on the account, for all 16,000 of an order, for 1
  // beyond that, and under another customer's id. A wallet as the tender is stored as cash, while
  // a wallet as the type of the row is refused. The last row names an order that isn't here, and
  // is taken nonetheless.
  const rows = [
    byCard(1000),
    byCard(16_000, ofOrder),
    byCard(1, ofOrder),
    byCard(1, { ...ofOrder, customer_id: demoCustomerId('kofi') }),
    ledgerRow('payment', -1000, { tender: 'mobile_money', cause: null }),
    ledgerRow('Mobile_Money', -1000),
    byCard(1000, { transaction_id: 'later' }),
  ];
  await cashier.push(saleOnAccount('sold', 5, LATER));
  expect(await outcomes(cashier, ...rows)).toEqual([...Array(5).fill('taken'), 'refused', 'taken']);
  // Only the first five are looked up. The sixth was refused, so there is nothing of it to
  // compare.
  const tenders = await Promise.all(
    rows.slice(0, 5).map(async ({ payload }) => (await cloud.row('credit_transactions', String(payload.id))).tender),
  );
  expect(tenders).toEqual(['card', 'card', 'card', 'card', 'cash']);
});

test('a card payment that pays several orders is in no drawer, though only the first of them tells of the card', async () => {
  const before = inDrawers();
  for (const id of ['first', 'second'])
    await cashier.push(saleOnAccount(id, 1, LATER), ledgerRow('debit', 3200, { transaction_id: id }));
  // The card pays 5000, of which 3200 goes to the first order and 1800 to the second. Only the
  // first says in `card_paid_cents` that there was a card, yet the 1800 must not be taken for cash
  // either.
  await cashier.push(
    ledgerRow('payment', -5000, { id: 'paid', tender: 'card', notes: 'Paid by card' }),
    allocation('paid', 'first', 3200),
    allocation('paid', 'second', 1800),
    operation('sales', { id: 'first', metadata: { card_paid_cents: 3200 } }, 'update'),
  );
  expect(inDrawers()).toBe(before);
});

test.each([
  ['onto the account', saleOnAccount('order', 5, LATER), {}],
  ['at the door', sale('order', 5, { ...AT_DOOR, ...AKUA }), { transaction_id: 'order' }],
])('a card that has paid %s for an order which was cut meanwhile is in no drawer', async (_, order, more) => {
  // Drawer and debt are kept as they stand, since the check at the end is on the differences
  // alone.
  const [cash, debt] = [inDrawers(), await owed()];
  await cashier.push(order, ledgerRow('debit', 16_000, { transaction_id: 'order' }));
  // Three of five bags are left, which is 9600. The till still goes by the old total and takes
  // 16,000 by card, so 6400 becomes store credit and none of it is cash. The cut explains the
  // credit, so nobody is sent a message.
  const items = [{ id: 'order-line', quantity: 3 }];
  await manager.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
  await cashier.push(
    ledgerRow('payment', -16_000, { id: 'paid', tender: 'card', cause: null, notes: 'Paid by card', ...more }),
    allocation('paid', 'order', 16_000),
    operation('sales', { id: 'order', metadata: { card_paid_cents: 16_000 } }, 'update'),
  );
  await pass(1);
  await cashier.push();
  expect([inDrawers() - cash, (await owed()) - debt, await readBy(manager)]).toEqual([0, -6400, []]);
});

test.each([
  ['what it has paid of an order', 3200, 3200],
  ['a part of an order, of which a colleague has said a pesewa more', 1600, 1601],
  ['more than that, which is store credit', 50_000, 3200],
])("an earlier till's payment is by card for %s", async (_, cents, card_paid_cents) => {
  await cashier.push(saleOnAccount('order', 1, LATER), ledgerRow('debit', 3200, { transaction_id: 'order' }));
  // This payment has no tender of its own, and speaks of the card only in its notes. What bears
  // that out is `card_paid_cents` on the order, which comes last.
  await cashier.push(ledgerRow('payment', -cents, { id: 'paid', notes: 'Paid by card' }));
  // The share is held to the price of the bag: of 50,000 only 3200 goes to the order, and 46,800
  // stays as credit. The payment is by card as a whole even so.
  await cashier.push(allocation('paid', 'order', Math.min(3200, cents)));
  await cashier.push(operation('sales', { id: 'order', metadata: { card_paid_cents } }, 'update'));
  expect((await cloud.row('credit_transactions', 'paid')).tender).toBe('card');
});

test.each([6000, 6001])(
  'of a sale that left 60.00 owed, an earlier till is believed that a card has paid %d',
  async (card_paid_cents) => {
    // Of 16,000 the till received 10,000, which leaves the debt of 6000. What the order says of
    // the card is tried at exactly that sum and at one pesewa more, and in both cases the payment
    // is one by card.
    const owes = { isPartial: true, debtAmount: 6000, amountReceivedCents: 10_000 };
    const payment = ledgerRow('payment', -6000, { notes: 'Paid by card' });
    const id = String(payment.payload.id);
    await cashier.push(
      sale('sold', 5, { ...AKUA, metadata: owes }),
      ledgerRow('debit', 6000, { transaction_id: 'sold' }),
      payment,
      allocation(id, 'sold', 6000),
      operation('sales', { id: 'sold', metadata: { card_paid_cents } }, 'update'),
    );
    expect((await cloud.row('credit_transactions', id)).tender).toBe('card');
  },
);

test.each([
  ['a part was paid before', 5, -1000],
  ['a part was paid before, and the order was cut', 4, -4200],
])('what an earlier till is paid by card is no cash, though %s that it had not heard of', async (_, quantity, left) => {
  await cashier.push(saleOnAccount('order', 5, LATER), ledgerRow('debit', 16_000, { transaction_id: 'order' }));
  const items = [{ id: 'order-line', quantity }];
  // Four bags are 12,800. The till that is paid by card knows neither of this cut nor of the 1000
  // below, and asks for the old 16,000.
  if (quantity < 5) await manager.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
  // With this part the account ends at 16,000 - 1000 - 16,000 = -1000, or after the cut at 12,800
  // - 17,000 = -4200.
  const part = ledgerRow('payment', -1000, { cause: null });
  await rep.push(part, allocation(part.payload.id, 'order', 1000));
  // Read after the 1000 went in, so that the difference below is that of the card payment alone.
  const before = inDrawers();
  const payment = ledgerRow('payment', -16_000, { id: 'by card', notes: 'Paid by card' });
  const said = operation('sales', { id: 'order', metadata: { card_paid_cents: 16_000 } }, 'update');
  await cashier.push(payment, allocation('by card', 'order', 16_000), said);
  expect([inDrawers() - before, await owed()]).toEqual([0, left]);
});

test('what the card terminal is said to have paid of an order that was paid already is given credit', async () => {
  const told = () => readBy(manager, 'given_credit');
  // Gives the payment and its share as a pair, so that one of them can be sent without the other,
  // as is done for `paid` below.
  const byCard = (id: string, cents: number) => {
    const payment = ledgerRow('payment', -cents, { id: `${id}-card`, transaction_id: id, tender: 'card' });
    return [payment, allocation(`${id}-card`, id, cents)] as const;
  };
  const settled = (id: string) => sale(id, 5, { ...AT_DOOR, ...AKUA, payment_status: 'completed' });
  // The third sale is paid as it is made, and a card payment for it finds nothing left to pay. The
  // other two are still open at 16,000 each.
  await cashier.push(sale('by card', 5, { ...AT_DOOR, ...AKUA }), saleOnAccount('owed', 5), sale('paid', 5, AKUA));
  await cashier.push(...byCard('by card', 16_000), settled('by card'), ...byCard('owed', 16_000));
  await cashier.push(byCard('paid', 16_000)[0]);
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  // The list has one body, and its pattern ends with the one payment. The two that found an open
  // order are not told of.
  expect(await told()).toEqual([
    expect.stringMatching(/Akosua[^₵]+slip shows it[^₵]+₵160\.00 from Akua Donkor, as a card payment[^\n]+$/s),
  ]);
});

test.each([
  ['has paid no more of it, as an earlier till says', 16_000, 16_000, {}],
  ['has paid the last pesewa of it', 15_999, 1, { tender: 'card' }],
])('so is a card payment that names an order and %s', async (_, paid, share, more) => {
  const named = { id: 'card', transaction_id: 'order', notes: 'Paid by card', ...more };
  await cashier.push(saleOnAccount('order', 5, LATER), ledgerRow('debit', 16_000, { transaction_id: 'order' }));
  // The manager's till has been paid first, by 16,000 or 15,999 in cash. The rep's card payment of
  // 16,000 then has nothing or only 1 left to pay, so 16,000 or 15,999 of it turns into store
  // credit, and somebody has to read of that.
  await manager.push(ledgerRow('payment', -paid, { id: 'cash' }), allocation('cash', 'order', paid));
  await rep.push(ledgerRow('payment', -16_000, named), allocation('card', 'order', share));
  await rep.push(operation('sales', { id: 'order', metadata: { card_paid_cents: share } }, 'update'));
  await pass(1);
  await manager.push();
  expect(await readBy(manager, 'given_credit')).toHaveLength(1);
});

test('so is what it is said to have paid beyond an order that somebody else has put onto the account', async () => {
  // After this part 15,900 of the 16,000 is open. The till then reports 1,000,000 from the card,
  // so 984,100 is left as credit, which must be told once.
  const part = ledgerRow('payment', -100, { transaction_id: 'order' });
  await manager.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), part);
  const paid = { id: 'order', payment_status: 'completed', metadata: { card_paid_cents: 1_000_000 } };
  // This update goes by the name `transactions`, with the fields nested under `transaction`, and
  // must do the same as one that is sent for `sales`.
  await cashier.push(operation('transactions', { transaction: paid }, 'update'));
  await pass(1);
  await cashier.push();
  expect([await owed(), (await readBy(manager, 'given_credit')).length]).toEqual([15_900 - 1_000_000, 1]);
});

test('whoever gives store credit as a card payment that paid nothing is read about, and change is cash', async () => {
  const byCard = (id: string, cents: number, more = {}) =>
    ledgerRow('payment', -cents, { id, tender: 'card', ...more });
  const noted = { notes: 'Paid by card' };
  const cardPaid = (id: string, cents: number) =>
    operation('sales', { id, metadata: { card_paid_cents: cents } }, 'update');
  // The two sales are alike, and each says that a card paid 16,000 of it. The share of the second
  // is `reversed`, so its payment has paid nothing. Its debt stays open while the customer has the
  // credit, and that is what has to be told.
  await cashier.push(
    ...['honest', 'made up'].flatMap((id) => [
      saleOnAccount(id, 5),
      ledgerRow('debit', 16_000, { transaction_id: id }),
      byCard(`${id} card`, 16_000, noted),
    ]),
    ...[allocation('honest card', 'honest', 16_000), cardPaid('honest', 16_000)],
    ...[allocation('made up card', 'made up', 16_000, { status: 'reversed' }), cardPaid('made up', 16_000)],
  );
  // The sale brought 16,000, and another 16,000 was left with the till as change. That row says
  // card, but change comes out of a drawer, so 32,000 is expected in it.
  await cashier.push(sale('sold', 5, AKUA), byCard('change', 16_000, { transaction_id: 'sold', cause: 'change_kept' }));
  expect(inDrawer('sold')).toBe(32_000);
  await pass(1);
  await cashier.push();
  const told = (await cloud.rows('messages', { type: 'given_credit' })).map(({ body }) => body);
  // After the blank line the pattern allows no further line break, so the body can hold one
  // payment only. With the honest one in it too, the match would fail.
  expect(told).toEqual([expect.stringMatching(/\n\n[^\n]+₵160.00 from Akua[^\n]+card payment[^\n]+$/)]);
});

test('all who run the outlet read of store credit that no return and no void explains, whosever till it came from', async () => {
  const owner = await cloud.signIn('abena');
  // Gives for each message the amounts that went to Akua, joined into one string. The pattern
  // takes the digits between `₵` and her name, so the layout of the rest doesn't matter. A body
  // without such an amount gives undefined and would show in the comparison.
  const given = async (till: TestTill) =>
    (await readBy(till)).map((body) => body.match(/(?<=₵)[\d.]+(?= to Akua Donkor)/g)?.join(' '));
  const back = (id: string, saleId: string, how: JsonRecord) => returnOf(saleId, 5, { id, ...AKUA, ...how });
  await cashier.push(
    saleOnAccount('owed', 5),
    ledgerRow('debit', 16_000, { transaction_id: 'owed' }),
    ...['paid', 'voided'].map((id) => sale(id, 5, AKUA)),
  );
  // These three rows have their reason in the push below: a return that clears the debt of `owed`,
  // a return of `paid` that is given as store credit, and a void, whose row has the id that is
  // derived from the sale. So none of them is read about.
  const cleared = { id: returnClearedDebtId('off'), transaction_id: 'owed', cause: 'goods_returned' };
  const credit = { id: 'kept', transaction_id: 'kept' };
  const reversal = { id: voidReversalIdForSale('voided', 'newCredit'), cause: 'sale_voided' };
  await manager.push(
    back('off', 'owed', { total_cents: 0, metadata: { type: 'return', outstandingReductionCents: 16_000 } }),
    ledgerRow('adjustment', -16_000, cleared),
    back('kept', 'paid', { payment_method: 'store_credit' }),
    ledgerRow('credit', -16_000, credit),
    sale('voided', 5, voided(ago(0), { cash: 16_000 })),
    ledgerRow('adjustment', -500, reversal),
  );
  // Another till had taken the same goods back, so this one has undone its return.
  const refused = { transaction_id: 'refused' };
  // 600 is given and taken back, so no credit is left to explain. The id of the second row is
  // derived from the first, which ties the two together.
  await manager.push(
    ledgerRow('credit', -600, { id: 'refused', ...refused }),
    ledgerRow('debit', 600, { id: returnCreditTakenBackId('refused'), ...refused, cause: 'return_refused' }),
  );
  // This credit names no sale, return or void. It is the only one to be told at the first reading,
  // although it comes from the owner's own till.
  await owner.push(ledgerRow('credit', -700));
  await cloud.advanceClock(HOUR_MS);
  await owner.push();
  expect(await given(owner)).toEqual(['7.00']);
  // The sale was paid, and left no debt.
  const neverOwed = { transaction_id: 'paid', cause: 'goods_returned' };
  // Each row lacks something different. 800 names nothing, 850 a sale without a debt, 900 a debt
  // that was cleared before, and 1000 is a second credit for one return. 1100 is a debit below
  // zero, which raises the credit like any other. No two amounts are alike, so each can be found
  // in the message.
  await manager.push(
    ledgerRow('credit', -800),
    ledgerRow('adjustment', -850, neverOwed),
    ledgerRow('adjustment', -900, { ...cleared, id: 'once more' }),
    ledgerRow('credit', -1000, { transaction_id: 'kept' }),
    // No row of a void, and one of an earlier till's that has given all back in cash.
    ledgerRow('debit', -1100, { id: voidReversalIdForSale('voided', 'creditApplied') }),
    sale('old void', 5, { ...AKUA, payment_status: 'cancelled', notes: 'Voided: broken' }),
    ledgerRow('adjustment', -1200, { id: voidReversalIdForSale('old void', 'newCredit'), cause: 'sale_voided' }),
  );
  await cloud.advanceClock(HOUR_MS);
  await owner.push();
  // The six are together in one message, which stands before the older one of 7.00. Both leaders
  // read the same, the manager also of what their own till has sent.
  for (const leader of [owner, manager])
    expect(await given(leader)).toEqual(['8.00 8.50 9.00 10.00 11.00 12.00', '7.00']);
});

test('a cheque clears when whoever may say so says it', async () => {
  // `times` can put a date of clearing beside whatever status is given, and `kind` turns the same
  // cheque into an update.
  const cheque = (status: string, times = {}, kind = 'create') => ({
    ...ledgerRow('cheque', -16_000, { id: 'cheque', cheque_details: { status, ...times } }),
    operation: kind,
  });
  // The cashier's cheque is pending and claims all the same to have cleared 900 hours ago. The
  // date that stands in the end must be the manager's.
  await cashier.push(cheque('pending', { cleared_at: ago(900) }));
  const cleared_at = ago(0);
  await manager.push(cheque('cleared', { cleared_at }, 'update'));
  expect((await cloud.row('credit_transactions', 'cheque')).cheque_details).toMatchObject({ cleared_at });
});

test("a customer's credit is given to nobody by way of their phone number", async () => {
  // Hides the imported helper of that name. It reads the version at each call and sends it as the
  // base, so no edit fails for being out of date, and it calls the customer Kofi each time, as if
  // the account were to be his.
  const edit = async (phone: string) => {
    const { version } = await cloud.row('customers', AKUA.customer_id);
    const changed = { id: AKUA.customer_id, name: 'Kofi', phone, base_version: version };
    return areTaken(rep, operation('customers', changed, 'update'));
  };
  // This change comes before anything is paid, and is not among the messages at the end.
  await edit('0244777001');
  await cashier.push(ledgerRow('payment', -5000));
  // The first is the number that the customer has already, written in another way, so it counts as
  // no change. The second is another number. Both edits are taken, but only the second is told of.
  expect([await edit('+233 244 777 001'), await edit('0244777002')]).toEqual([[true], [true]]);
  // Nor by the number of a friend who is in the book already.
  await rep.push(operation('customers', { name: 'Friend', phone: '0244777003' }));
  expect(await edit('0244777003')).toEqual([true]);
  const told = (await messages()).map(({ type, body }) => [type, body]);
  // The newest comes first. Four edits lead to two messages, and each says that there were 50.00
  // to be had.
  expect(told).toEqual([
    ['joined_accounts', expect.stringMatching(/had ₵50.00[^\n]+777003\) owed nothing$/)],
    ['other_phone', expect.stringMatching(/had ₵50.00[^\n]+777002\)$/)],
  ]);
});

test("nobody takes over a customer's store credit unread, who had no phone number or was deleted", async () => {
  const told = async (type: string) => (await cloud.rows('messages', { type })).map(({ body }) => body);
  const add = (id: string, phone?: string) => manager.push(operation('customers', { id, name: id, phone }));
  const pay = (customer_id: string, cents: number) => cashier.push(ledgerRow('payment', -cents, { customer_id }));
  await add('Esi');
  await add('Ama', '0244777020');
  await add('Yaa', '0244777022');
  // Esi and Ama have 50,000 of credit each and Yaa has none. Ama and Yaa are then deleted, which
  // gives one deleted customer with credit and one without.
  for (const id of ['Esi', 'Ama']) await pay(id, 50_000);
  for (const id of ['Ama', 'Yaa']) await edit(manager, 'customers', id, { deleted_at: ago(0) });
  await cloud.advanceClock(HOUR_MS);
  // Who had nothing before comes back with what is paid now.
  await pay('Yaa', 100);
  // Yaa is back with no more than the 100 that were just paid. Nothing stood there from before
  // that somebody else could take over, so there is nothing to tell.
  expect(await told('joined_accounts')).toEqual([]);
  // A friend is entered with the number of the deleted Ama, and then 1 is paid to her old id. That
  // is enough to bring her back. The message has the 500.00 from before, without the pesewa that
  // was only the means.
  await add('friend', '0244777020');
  await pay('Ama', 1);
  expect(await told('joined_accounts')).toEqual([
    expect.stringMatching(/Ama \(0244777020\) was deleted, and is back with ₵500.00 of store credit$/),
  ]);

  // The longer name still holds the old one, so it passes for the same person. A first phone
  // number does not, as whoever has it can be taken for the owner of 50,000.
  await edit(rep, 'customers', 'Esi', { name: 'Auntie Esi' });
  expect(await told('other_phone')).toEqual([]);
  await edit(rep, 'customers', 'Esi', { phone: '0244777021' });
  expect(await told('other_phone')).toEqual([expect.stringMatching(/had ₵500.00[^\n]+0244777021\)$/)]);
});

const MOVED = { address: 'House 7' };
/**
 * Says in whose book the customer is. Akosua is a colleague to the rep, and Yaw is the rep, as the
 * names of the cases below have it.
 */
const HERS = { primary_owner_id: DEMO_PEOPLE.akosua.id };
const HIS = { primary_owner_id: DEMO_PEOPLE.yaw.id };

// The number at the end is how many messages are expected. An address counts wherever it is
// written, also within the name or the notes. It is read about only where a rep writes it for a
// colleague's customer. The map pin of the last case takes the place of nothing, since she had
// none.
test.each<[string, () => TestTill, JsonRecord, JsonRecord, number]>([
  ["a Sales Rep for a colleague's customer", () => rep, HERS, MOVED, 1],
  ["a Sales Rep for a colleague's customer, as a part of her name", () => rep, HERS, { name: 'Ama, House 7' }, 1],
  ["a Sales Rep for a colleague's customer, in the notes on her", () => rep, HERS, { notes: 'Now at House 7' }, 1],
  ['a Sales Rep for one of their own', () => rep, HIS, MOVED, 0],
  ["a Sales Rep for one in nobody's book", () => rep, {}, MOVED, 0],
  ['a manager', () => manager, HERS, MOVED, 0],
  ['the first visit', () => rep, HERS, { latitude: 6.69, longitude: -1.62 }, 0],
])('how often another address is read about that comes from %s', async (_, who, of, change, read) => {
  const ama = { id: 'Ama', name: 'Ama', phone: '0244777030', address: 'Ring Road 5', town: 'Adum', ...of };
  // An order for her is still on the way, so another address would change where the goods go.
  await cashier.push(operation('customers', ama), sale('order', 5, { ...LATER, customer_id: 'Ama' }));
  await edit(who(), 'customers', 'Ama', change);
  const line = expect.stringMatching(/: House 7, Adum, before Ring Road 5, Adum$|House 7/);
  // The owner reads it. Where 0 is expected the list must be empty, so a message too many fails as
  // well as a missing one.
  expect(await readBy(await cloud.signIn('abena'), 'other_phone')).toEqual(Array(read).fill(line));
});

test('nobody who owes becomes somebody else unread, by a first number and then another name', async () => {
  const of = { customer_id: 'Ama' };
  await manager.push(operation('customers', { id: 'Ama', name: 'Ama' }), saleOnAccount('sold', 5, of));
  await manager.push(ledgerRow('debit', 16_000, { ...of, transaction_id: 'sold' }));
  // Neither change makes her somebody else: she had no number to lose, and `Auntie Ama` still has
  // her name in it.
  for (const change of [{ phone: '0244777031' }, { name: 'Auntie Ama' }]) await edit(rep, 'customers', 'Ama', change);
  expect(await readBy(manager, 'other_phone')).toEqual([]);
  await edit(rep, 'customers', 'Ama', { name: 'Kofi' });
  // Nothing of the old name is left now, and the debt of 16,000 would be that of another person.
  // The message gives the sum and the new name.
  expect(await readBy(manager, 'other_phone')).toEqual([expect.stringMatching(/owed ₵160.00, now Kofi/)]);
});

// The numbers are the bags, whether the outlet blocks, and how many messages are expected. The
// limit is 10,000: four bags at 3200 are 12,800 and go beyond it, three are 9600 and don't. With
// 3200 paid at once, four bags leave 9600 too.
test.each([
  ['beyond the credit limit that the outlet blocks, is read about', 4, 1, {}, 1],
  ['beyond it, for a cheque that is nowhere, is read about', 4, 1, { method: 'cheque' }, 1],
  ['beyond it, as if it were to be paid at a door, is read about', 4, 1, { method: 'cod' }, 1],
  ['beyond it, under an entry of its own that comes later, is read about', 4, 1, { isEnteredAnew: true }, 1],
  ['within it, is not', 3, 1, {}, 0],
  ['beyond it, where the outlet only warns, is not', 4, 0, {}, 0],
  ['beyond it, and pays at once, is not', 4, 1, { isPaid: true }, 0],
])(
  'what a business gets on account %s',
  async (_, bags, block, { method = 'on_account', isPaid, isEnteredAnew }: JsonRecord, read) => {
    // In the case of the late entry, sale and debt name an id that nobody has yet. The entry which
    // follows has the friend's name and phone but no limit, so the debt must be held against the
    // limit of the friend.
    const of = { customer_id: isEnteredAnew ? 'anew' : 'friend' };
    const friend = { id: 'friend', name: 'Friend Ltd', phone: '0244777031', party_type: 'business' };
    await manager.push(operation('customers', { ...friend, credit_limit_cents: 10_000 }));
    const owner = await cloud.signIn('abena');
    const policy = { block_business_credit_limit: block };
    await owner.succeed('PUT', `/stores/${owner.storeId}/business-credit-policy`, policy);
    const sold = saleOnAccount('sold', bags, { ...of, payment_method: method });
    await rep.push(sold, ledgerRow('debit', bags * 3200, { ...of, transaction_id: 'sold' }));
    if (isPaid) await rep.push(ledgerRow('payment', -3200, of));
    if (isEnteredAnew) await rep.push(operation('customers', { ...friend, id: 'anew' }));
    await pass(1);
    await rep.push();
    expect(await readBy(manager, 'owed_too_much')).toHaveLength(read);
  },
);

test.each([
  ['handed over unpaid, as a manager says, is read about', 0, 1],
  ['paid there, while another one is still to come, is not', 16_000, 0],
])('what a business has ordered beyond its credit limit, to pay at the door, and that is %s', async (_, paid, read) => {
  const of = { customer_id: 'friend' };
  const friend = { id: 'friend', name: 'Friend Ltd', party_type: 'business', credit_limit_cents: 10_000 };
  const owner = await cloud.signIn('abena');
  await owner.succeed('PUT', `/stores/${owner.storeId}/business-credit-policy`, { block_business_credit_limit: 1 });
  await manager.push(operation('customers', friend));
  // Both orders are booked with a debt of 16,000 each, and each alone is beyond the limit of
  // 10,000. Only goods that were handed over may count, else `next` would be read about even where
  // `order` was paid.
  for (const id of ['order', 'next']) {
    const debit = { ...of, id: codBookingDebitIdForSale(id), transaction_id: id };
    await cashier.push(sale(id, 5, { ...of, ...AT_DOOR }), ledgerRow('debit', 16_000, debit));
  }
  const cod_delivery_override = { reason: 'Pays tomorrow', decided_by: manager.userId };
  const payment = paid > 0 ? [ledgerRow('payment', -paid, { ...of, transaction_id: 'order' })] : [];
  // Spreading `false` adds nothing, so the reason goes along only where no money came. The
  // handover has either the payment ahead of it or the word of the manager.
  const handover = delivered('order', { stockCapturedAt: ago(0), ...(paid === 0 && { cod_delivery_override }) });
  expect(await areTaken(manager, ...payment, handover)).not.toContain(false);
  await pass(1);
  await manager.push();
  expect(await readBy(owner, 'owed_too_much')).toHaveLength(read);
});

test('a business that gets goods beyond its limit is read about, also where wallets have paid a pesewa of each sale', async () => {
  const customer_id = 'friend';
  await cloud.configure({ wallet_outcomes: true });
  const friend = { id: customer_id, name: 'Friend Ltd', party_type: 'business', credit_limit_cents: 10_000 };
  // The business starts with 32,000 of credit. That covers what is left of the first sale, so it
  // is the second that goes beyond the limit.
  await manager.push(operation('customers', friend), ledgerRow('payment', -32_000, { customer_id }));
  const owner = await cloud.signIn('abena');
  const policy = { block_business_credit_limit: 1 };
  await owner.succeed('PUT', `/stores/${owner.storeId}/business-credit-policy`, policy);

  const items = [
    { product_id: RICE, product_name: 'Rice', quantity: 10, unit_price_cents: 3200, subtotal_cents: 32_000 },
  ];
  // The wallet pays 1 of a sale of 32,000, and the other 31,999 goes onto the account. A sale is
  // not paid at once because a pesewa of it is, and must count towards the limit.
  const wallet = { phone: '0244000009', channel: 'mtn', amount_cents: 1, store_id: cashier.storeId, customer_id };
  const prompts: string[] = [];
  for (const _ of [1, 2]) {
    const { registration_proof } = await cashier.succeed('POST', '/payments/direct-receive/verify-number', wallet);
    const asked = { ...wallet, registration_proof, items, subtotal_cents: 32_000, sale_total_cents: 32_000 };
    prompts.push((await cashier.succeed('POST', '/payments/direct-receive', asked)).payment_ref);
  }
  // Each prompt is asked after once two minutes have gone by. Both sales then leave 31,999,
  // together 63,998, and less the 32,000 of credit that is the 31,998 below.
  await cloud.advanceClock(120_000);
  for (const prompt of prompts) await cashier.succeed('GET', `/payments/verify/${prompt}`);
  expect(await owed(customer_id)).toBe(31_998);
  await pass(1);
  await manager.push();
  expect(await readBy(manager, 'owed_too_much')).toHaveLength(1);
});

test('an old row in other words brings back nobody who was deleted', async () => {
  const back = { id: 'back', ...AKUA, payment_method: 'store_credit' };
  // The id is the same at each call, so the last push is the old credit with another amount and no
  // second one.
  const credit = (cents: number) =>
    ledgerRow('credit', cents, { id: 'back', transaction_id: 'back', cause: 'goods_returned' });
  await manager.push(sale('sold', 5, AKUA), returnOf('sold', 5, back), credit(-16_000));
  await pass(24);
  await edit(manager, 'customers', AKUA.customer_id, { deleted_at: ago(0) });
  await pass(24);
  // One pesewa less than before, sent a day after the deletion. A new sale or payment can bring a
  // deleted customer back, as other tests here show. This row tells of nothing new, so the mark of
  // deletion has to stay.
  await cashier.push(credit(-15_999));
  expect((await cloud.row('customers', AKUA.customer_id)).deleted_at).not.toBeNull();
});

/** The cloud books the debt of that sale by itself, with whatever it hears next. */
test.each([
  ['abena', 1],
  ['kwabena', 1],
  ['kwabena', 10],
] as const)('nor is it unread if %s is the first to be in touch since, after a sale of %i bags', async (next, bags) => {
  const customer_id = 'gone';
  await manager.push(
    operation('customers', { id: customer_id, name: 'Dora', phone: '0244777025' }),
    ledgerRow('payment', -32_000, { customer_id }),
    operation('customers', { id: customer_id }, 'delete'),
  );
  await pass(1);
  // No debt is sent with the sale. The next push half an hour later is the occasion on which it is
  // booked, whoever makes it. One bag leaves 28,800 of the 32,000, and ten bags use up all of it.
  // The return of the customer must be told either way, also where the balance ends at 0.
  await cashier.push(saleOnAccount('sold', bags, { customer_id }));
  await pass(0.5);
  await (await cloud.signIn(next)).push();
  expect(await owed(customer_id)).toBe((bags - 10) * 3200);
  expect(await readBy(manager, 'joined_accounts')).toEqual([expect.stringMatching(/Dora[^\n]+is back with/)]);
});

test('whoever was deleted stays so where a till enters them once more, and comes back seen where their credit is spent', async () => {
  const [customer_id, entered] = ['gone', { id: 'gone', name: 'Dora', phone: '0244777025' }];
  await manager.push(operation('customers', entered), ledgerRow('payment', -32_000, { customer_id }));
  await manager.push(operation('customers', { id: customer_id }, 'delete'));
  await pass(1);
  // The same row as at first, from a till that still has the customer. An entry alone brings
  // nobody back, or each till with an old copy could undo a deletion.
  await cashier.push(operation('customers', entered));
  expect((await cloud.row('customers', customer_id)).deleted_at).not.toBeNull();
  // Nine bags are 28,800, which is taken out of the credit. The message names the 320 that were
  // there before the sale, not the 3200 pesewas that are left.
  await cashier.push(saleOnAccount('sold', 9, { customer_id }));
  await pass(1);
  await manager.push();
  expect(await readBy(manager, 'joined_accounts')).toEqual([expect.stringMatching(/Dora[^\n]+is back with ₵320/)]);
});

test('so do they where an order of theirs grows', async () => {
  const customer_id = 'gone';
  await manager.push(
    operation('customers', { id: customer_id, name: 'Dora', phone: '0244777025' }),
    ledgerRow('payment', -32_000, { customer_id }),
  );
  // The first bag is paid out of the credit, so 28,800 of the 32,000 is left when the customer is
  // deleted.
  await rep.push(
    visit('visit', { customer_id }),
    saleOnAccount('order', 1, { customer_id, visit_id: 'visit', ...LATER }),
    ledgerRow('debit', 3200, { customer_id, transaction_id: 'order' }),
  );
  await manager.push(operation('customers', { id: customer_id }, 'delete'));
  const items = [{ id: 'order-line', quantity: 9 }];
  await rep.succeed('PATCH', '/orders/order/booking', { customer_confirmed: true, items });
  // Nine bags are 28,800, which leaves 3200 of the credit. Eight bags were added, yet the message
  // has the 288 from before the order grew.
  expect(await owed(customer_id)).toBe(-3200);
  expect(await readBy(manager, 'joined_accounts')).toEqual([expect.stringMatching(/Dora[^\n]+is back with ₵288/)]);
});

test.each([
  ['has store credit is read about', 1, 0],
  // They were entered at two tills.
  ['has none is not', 0, 16_000],
])('that somebody who came after their debt is one with a customer who %s', async (_, told, left) => {
  const [phone, customer_id] = ['0244777030', 'newcomer'];
  await manager.push(operation('customers', { id: 'known', name: 'Efua', phone }));
  if (told) await manager.push(ledgerRow('payment', -16_000, { customer_id: 'known' }));
  // The debt names somebody who has no entry yet. The entry comes fifty hours later, with the
  // number that `known` has, and the debt has to go to that account.
  await cashier.push(
    saleOnAccount('sold', 5, { customer_id }),
    ledgerRow('debit', 16_000, { customer_id, transaction_id: 'sold' }),
  );
  await pass(50);
  await cashier.push(operation('customers', { id: customer_id, name: 'Efua', phone }));
  // The two are one by now, so the debt is read under `known`. Against 16,000 of credit it leaves
  // 0, and without any it stays at 16,000.
  expect(await owed('known')).toBe(left);
  expect(await readBy(manager, 'joined_accounts')).toHaveLength(told);
});

test.each(['Friend', 'Walk-in'])('who was entered as "%s" has no store credit left of a paid order', async (name) => {
  const customer_id = 'friend';
  await rep.push(
    operation('customers', { id: customer_id, name, phone: '0244000555' }),
    sale('order', 5, { ...AT_DOOR, customer_id }),
    ledgerRow('payment', -16_000, { customer_id, transaction_id: 'order' }),
    delivered('order'),
  );
  // A full name comes after the order was paid and delivered. It must not set the 16,000 free as
  // store credit: they have paid this order and belong to its drawer.
  await edit(rep, 'customers', customer_id, { name: 'Friend Owusu' });
  await pass(96);
  await rep.push();
  expect([await owed(customer_id), inDrawer('order')]).toEqual([0, 16_000]);
  expect((await cloud.row('sales', 'order')).buyer_payment_status).toBe('paid');
});

test('nobody who has an account becomes a walk-in by their name', async () => {
  const customer_id = 'debtor';
  await rep.push(operation('customers', { id: customer_id, name: 'Kofi', phone: '0244777011' }));
  // At these two edits the customer has not bought anything yet. The debt comes only after them.
  await edit(rep, 'customers', customer_id, { name: 'Walk-in' });
  await edit(rep, 'customers', customer_id, { name: 'Kofi Boateng' });
  await rep.push(saleOnAccount('sold', 5, { customer_id }));
  await rep.push(ledgerRow('debit', 16_000, { customer_id, transaction_id: 'sold' }));
  // Now 16,000 is owed, and as a walk-in the customer would have no account for it. The new name
  // is left out, while the town beside it is taken, so one bad field doesn't cost the rest of the
  // edit.
  await edit(rep, 'customers', customer_id, { name: 'Walk-in', town: 'Tafo' });
  expect(await cloud.row('customers', customer_id)).toMatchObject({ name: 'Kofi Boateng', town: 'Tafo' });
});

// The numbers are how many minutes the sale comes after the credit, how many minutes ago it is
// dated, and how much of its debt the credit has paid. A sale dated 15 minutes ago is older than a
// credit of 12 minutes ago, and is covered all the same, because it came later.
test.each([
  ['came after it', 12, 0, 16_000],
  ['is dated before it', 12, 15, 16_000],
  ['was here before it', 0, 60, 0],
])('store credit of twelve minutes ago has paid a sale that %s, or not', async (_, waited, minutes, cents) => {
  const credit = () => manager.push(ledgerRow('payment', -16_000, { created_at: ago(0) }));
  await cashier.pull();
  // Where nothing is waited for, the credit comes only after the debt, further down, and then it
  // is a payment of that debt and no credit which the sale has spent.
  if (waited) await credit();
  await pass(waited / 60);
  const created_at = ago(minutes / 60);
  const debt = ledgerRow('debit', 16_000, { transaction_id: 'sold', created_at });
  await cashier.push(saleOnAccount('sold', 5, { created_at }), debt);
  if (!waited) await credit();
  // As the list of spent store credit has it.
  const covered = `SELECT max(0, ${COVERED_CENTS}) FROM credit_transactions debt WHERE transaction_id = 'sold'`;
  // The balance is 0 in all three cases, so it can't tell them apart. The covered sum does: 16,000
  // where the credit was there first, and 0 where it came later.
  expect([await owed(), cloud.cloud.db.number(covered)]).toEqual([0, cents]);
});

test('store credit has paid no more than it was, though two older debts come after it', async () => {
  await manager.push(ledgerRow('payment', -16_000, { created_at: ago(0) }));
  // Both sales are dated a quarter of an hour before the credit and come after it, so each by
  // itself could lay claim to all 16,000.
  const created_at = ago(0.25);
  for (const transaction_id of ['one', 'another'])
    await cashier.push(
      saleOnAccount(transaction_id, 5, { created_at }),
      ledgerRow('debit', 16_000, { transaction_id, created_at }),
    );
  // Summed over both debts the credit may count only once. Of 32,000 one half is covered and the
  // other half is owed; covering each debt by itself would give 32,000 here.
  const covered = `SELECT sum(max(0, ${COVERED_CENTS})) FROM credit_transactions debt WHERE type = 'debit'`;
  expect([await owed(), cloud.cloud.db.number(covered)]).toEqual([16_000, 16_000]);
});

test('a debt that is dated here by the credit which has paid it is known when it comes again from Review', async () => {
  await manager.push(ledgerRow('payment', -16_000, { created_at: ago(0) }));
  await pass(0.2);
  // Twelve minutes have gone by since the credit, and the debt is dated fifteen minutes ago, so by
  // its own date it is the older of the two.
  const debt = ledgerRow('debit', 16_000, { id: 'debt', transaction_id: 'sold', created_at: ago(0.25) });
  // The same id and fields, with the choice that the till's copy should stand. The row has to be
  // known again although the cloud has dated it by the credit. Booked twice, the balance would be
  // 16,000.
  const again = operation('credit_transactions', { ...debt.payload, conflict_resolution: 'client_wins' });
  await cashier.push(saleOnAccount('sold', 5, { created_at: ago(0.25) }), debt);
  expect(await cashier.push(again)).toMatchObject([{ success: true }]);
  expect(await owed()).toBe(0);
});

test('nobody buries a debt with the walk-in, whose phone number is nobody’s', async () => {
  const [walkIn] = await cloud.rows('customers', { store_id: rep.storeId, is_default: true });
  const customer_id = 'debtor';
  await rep.push(operation('customers', { id: customer_id, name: 'Kofi', phone: '0244777010' }));
  await rep.push(
    saleOnAccount('owed', 5, { customer_id }),
    ledgerRow('debit', 16_000, { transaction_id: 'owed', customer_id }),
  );
  // The walk-in gets the debtor's number, and then the debtor's own number is sent once more in
  // another form. If the walk-in counted as the holder of a number, either edit could join the
  // two, and the 16,000 would be owed by nobody in particular.
  await edit(rep, 'customers', walkIn.id, { phone: '0244777010' });
  await edit(rep, 'customers', customer_id, { phone: '+233 244 777 010' });
  expect([await owed(customer_id), await owed(walkIn.id)]).toEqual([16_000, 0]);
});

test('a cashier folds a second walk-in customer into the first, and no other customer', async () => {
  const [walkIn] = await cloud.rows('customers', { store_id: cashier.storeId, is_default: true });
  // That the customer to be folded is a walk-in is only what the till says. It is sent for Kofi as
  // well, so the refusal has to rest on what the cloud has stored.
  const into = { merge_into_customer_id: walkIn.id, consolidation_reason: 'duplicate_default_customer' };
  const kofi = demoCustomerId('kofi');
  await (await cloud.signIn('kwabena', 'adum', 'O4_WEB')).push(
    operation('customers', { id: 'namesake', name: 'Walk-in Customer' }),
    ledgerRow('payment', -50_000, { customer_id: kofi }),
  );
  const fold = (id: string) => operation('customers', { id, ...into, loser_is_default: true }, 'delete');
  // Kofi has a name and 50,000 of credit that would vanish into the first walk-in, so he stays.
  // The namesake may go. One who was never seen has nothing to lose, and the deletion is taken
  // without a row to delete.
  expect(await areTaken(cashier, fold(kofi), fold('namesake'), fold('never seen'))).toEqual([false, true, true]);
  expect(await cloud.row('customers', kofi)).toMatchObject({ deleted_at: null, is_active: true });
});

test('goods on the account of somebody with the name of the walk-in are paid for, or somebody is asked', async () => {
  const [early, late] = [{ customer_id: 'early' }, { customer_id: 'late' }];
  const named = (id: string) => operation('customers', { id, name: 'Walk-in customer' });
  // The order within this push matters. `early` is entered before their sale, so the goods of
  // `now` count as cash at once. `late` is entered after theirs, and until then the sale has
  // nobody to owe it.
  await cashier.push(named('early'), saleOnAccount('now', 5, early), saleOnAccount('later', 5, late), named('late'));
  expect([inDrawer('now'), inDrawer('later')]).toEqual([16_000, 0]);
  await pass(80);
  await cashier.push();
  // Of the two sales only `later` becomes an issue, since the money of `now` was expected in the
  // drawer from the start.
  const { issues } = await manager.succeed('GET', `/stores/${manager.storeId}/commerce/reconciliation-issues`);
  expect(issues.map(({ sale_id }: JsonRecord) => sale_id)).toEqual(['later']);
});

test('whoever has the name of the walk-in has no account that the money of an order could go to', async () => {
  const walkIn = { customer_id: 'namesake' };
  await cashier.push(operation('customers', { id: 'namesake', name: 'Walk-in customer' }));
  // Both orders are paid and alike but for their customer, so what happens to them below depends
  // on that alone.
  await cashier.push(sale('namesake', 5, { ...LATER, ...walkIn }), sale('honest', 5, { ...LATER, ...AKUA }));
  const edit = (id: string) => ({ items: [{ id: `${id}-line`, quantity: 4 }], customer_confirmed: true });
  const change = (id: string) => manager.call('PATCH', `/orders/${id}/booking`, edit(id));
  const cancel = (id: string) => manager.call('POST', `/orders/${id}/cancel`, { reason: 'Changed their mind' });
  // One bag less sets 3200 free, and a cancellation all 16,000. With no account to put the money
  // on, both calls are refused, each with a code of its own, and the order stays as it was.
  expect(await change('namesake')).toMatchObject({ body: { code: 'BOOKING_NEEDS_CUSTOMER' } });
  expect(await cancel('namesake')).toMatchObject({ body: { code: 'PAID_CANCEL_NEEDS_CUSTOMER' } });
  // The change goes first and gives back 3200, then the cancellation gives back the 12,800 of the
  // four bags left. Together they are the -16,000 below.
  expect([await change('honest'), await cancel('honest')]).toMatchObject([{ status: 200 }, { status: 200 }]);
  expect([await owed('namesake'), await owed()]).toEqual([0, -16_000]);
});

test('goods on the account of nobody are an issue of their own, whatever charge had the id of their sale', async () => {
  const path = `/stores/${manager.storeId}/commerce/reconciliation-issues`;
  const open = async () => (await manager.succeed('GET', path)).issues;
  // The id becomes a part of the path and is encoded for that. It is also the key of the request,
  // so the same issue is resolved under the same key.
  const resolve = ({ id }: JsonRecord) =>
    manager.succeed('POST', `${path}/${encodeURIComponent(String(id))}/resolve`, {
      idempotencyKey: id,
      reason: 'Paid back',
    });
  const id = await cloud.approveCharge('mobile_money', 100);
  // With the charge flagged, the open issues are all resolved. The sale that follows is then given
  // the id of this charge on purpose.
  await cloud.change('charges', 'update', { id, flagged: true });
  for (const issue of await open()) await resolve(issue);
  await cashier.push(saleOnAccount(id, 50, { customer_id: 'nobody' }));
  await pass(80);
  await cashier.push();
  // The answer that was given for the charge must not count for the sale with the same id, or its
  // 50 bags would never be asked about. Nor may the resolved issue come back beside it.
  const [issue, ...others] = await open();
  expect([issue.sale_id, others]).toEqual([id, []]);
  await resolve(issue);
  expect(await open()).toEqual([]);
});

test('goods on the account of nobody count as cash after a while, until the customer comes', async () => {
  const wait = async (hours: number) => {
    await pass(hours);
    await cashier.push();
  };
  const issues = async () =>
    (await manager.succeed('GET', `/stores/${cashier.storeId}/commerce/reconciliation-issues`)).issues;
  const late = { customer_id: 'late' };
  await cashier.push(
    saleOnAccount('owed', 5, { ...late, cashier_id: cashier.userId }),
    ledgerRow('debit', 16_000, { ...late, id: 'debt', transaction_id: 'owed' }),
  );
  // At 71 hours the sale is still on account and there is nothing to look into. At 73 it counts as
  // cash and is listed, so the turn lies between the two.
  await wait(71);
  expect([(await cloud.row('sales', 'owed')).payment_method, await issues()]).toEqual(['on_account', []]);
  await wait(2);
  expect(await cloud.row('sales', 'owed')).toMatchObject({ payment_method: 'cash', buyer_payment_status: 'paid' });
  // The summary has to name who sold the goods, which the sale says in `cashier_id`.
  expect(await issues()).toMatchObject([
    { sale_id: 'owed', amount_cents: 16_000, summary: expect.stringContaining(DEMO_PEOPLE.akosua.name) },
  ]);
  await cashier.push(operation('customers', { id: 'late', name: 'Late', phone: '0209998811' }));
  // The entry of the customer turns it all back. The sale is on account again, its debt of 16,000
  // stands in the balance, the issue is gone, and no message of lost money is left behind.
  expect(await cloud.row('sales', 'owed')).toMatchObject({
    payment_method: 'on_account',
    buyer_payment_status: 'pending',
  });
  expect([(await cloud.row('customers', 'late')).credit_balance_cents, await issues()]).toEqual([16_000, []]);
  expect(await cloud.rows('messages', { type: 'lost_money' })).toEqual([]);
});

test('what somebody has paid who never comes is in the drawer once, for as long as it pays that sale', async () => {
  const customer_id = 'nobody';
  const before = inDrawers();
  const ofNobody = (id: string) => [
    saleOnAccount(id, 5, { customer_id }),
    ledgerRow('debit', 16_000, { customer_id, transaction_id: id }),
  ];
  await cashier.push(
    ...ofNobody('sold'),
    ledgerRow('payment', -16_000, { id: 'paid', customer_id, transaction_id: 'sold' }),
  );
  await pass(80);
  await cashier.push();
  // The sale counts as cash by now, and the payment for it was cash too. Counted both ways it
  // would be 32,000 for goods of 16,000.
  expect(inDrawers() - before).toBe(16_000);
  // The same payment is now to pay another sale. Its share waits, since the customer isn't here.
  // After the next 80 hours both sales are in the drawer with 16,000 each, and the payment still
  // adds nothing of its own.
  const share = allocation('paid', 'other', 16_000, { customer_id });
  expect(await outcomes(cashier, ...ofNobody('other'), share)).toEqual(['taken', 'taken', 'waits']);
  await pass(80);
  await cashier.push();
  expect(inDrawers() - before).toBe(32_000);
});

test.each([
  ['before it counts as cash', 0, 80],
  ['after that', 80, 0],
])('a part that somebody pays who is still on the way is in the drawer once, %s', async (_, before, after) => {
  const late = { customer_id: 'late' };
  const opening = inDrawers();
  const wait = async (hours: number) => {
    await pass(hours);
    await cashier.push();
    return inDrawers() - opening;
  };
  // 6000 of the 16,000 came with the sale and 10,000 is owed. Of that, 2000 is paid later by the
  // payment below.
  const inPart = { isPartial: true, amountReceivedCents: 6000 };
  await cashier.push(
    sale('sold', 5, { ...late, metadata: inPart }),
    ledgerRow('debit', 10_000, { ...late, transaction_id: 'sold' }),
  );
  await wait(before);
  const payment = ledgerRow('payment', -2000, { ...late, id: 'paid', transaction_id: 'sold' });
  expect(await areTaken(cashier, payment, allocation('paid', 'sold', 2000, late))).toEqual([true, true]);
  // As long as the customer is unknown the whole sale counts as cash. The 2000 are a part of those
  // 16,000 and not on top, whether they came before that or after.
  expect(await wait(after)).toBe(16_000);
  await cashier.push(operation('customers', { id: 'late', name: 'Late', phone: '0209998811' }));
  // With the customer here, only what was handed over stays in the drawer, 6000 and 2000. The
  // other 8000 is owed.
  expect([await wait(1), await owed('late')]).toEqual([8000, 8000]);
});

test('an order that was handed over to somebody who never comes counts as cash, also with its debt', async () => {
  const customer_id = 'nobody';
  await rep.push(
    sale('order', 5, { ...AT_DOOR, customer_id }),
    ledgerRow('debit', 16_000, { customer_id, transaction_id: 'order' }),
  );
  // The goods go out unpaid by a call of the manager, and in the 80 hours after it neither cash
  // nor a customer comes.
  const letGo = { fulfillment_status: 'delivered', cod_override_reason: 'Knows them' };
  await manager.succeed('PATCH', '/orders/order/status', letGo);
  await pass(80);
  await cashier.push();
  const { issues } = await manager.succeed('GET', `/stores/${manager.storeId}/commerce/reconciliation-issues`);
  // The debt that was sent for nobody must not keep the order off the list, and the order may
  // stand there only once.
  expect(issues).toMatchObject([{ kind: 'unknown_customer', sale_id: 'order' }]);
});

// The last number is how many messages are expected. A number or a name that another customer has
// is read about. A number of their own is not, nor a longer form of `Kofi` that belongs to nobody
// else.
test.each<[string, JsonRecord, number]>([
  ["by another customer's phone number", { phone: '0244000777' }, 1],
  ["by another customer's name and number", { name: 'Honest Hardware', phone: '0244000777' }, 1],
  ["by another customer's name", { name: 'Honest Hardware' }, 1],
  ['though they get a number of their own', { phone: '0244000778' }, 0],
  ['though their whole name is written down', { name: 'Kofi Boadu' }, 0],
  ['by a whole name that is somebody else’s', { name: 'Kofi Mensah' }, 1],
])('the debt of somebody without a phone number becomes nobody else’s unread: %s', async (_, change, told) => {
  const customer_id = 'kofi';
  await rep.push(
    operation('customers', { id: 'other', name: 'Honest Hardware', phone: '0244000777' }),
    operation('customers', { id: 'namesake', name: 'Kofi Mensah', phone: '0244000779' }),
    operation('customers', { id: customer_id, name: 'Kofi' }),
  );
  const debt = ledgerRow('debit', 16_000, { customer_id, transaction_id: 'sold' });
  await cashier.push(saleOnAccount('sold', 5, { customer_id }), debt);
  await edit(rep, 'customers', customer_id, change);
  // Whether the two records were joined decides under which id the debt stands. The sum shows that
  // it exists once, neither lost nor doubled.
  expect((await owed(customer_id)) + (await owed('other'))).toBe(16_000);
  expect(await readBy(manager)).toHaveLength(told);
});

/** Two labels of one name become one. Their ids are their till's choice. */
test('a customer owes what they have bought, whatever has their id in another business', async () => {
  const kofi = demoCustomerId('kofi');
  const form = { storeName: 'Yaw Spices', countryCode: 'GH' };
  const { id: store_id } = (await rep.succeed('POST', '/stores/add-for-current-user', form)).store;
  // The ids of Akua and Kofi are used for two categories of another business, and both get one
  // name.
  const ids = [AKUA.customer_id, kofi];
  await rep.push(...ids.map((id) => operation('product_categories', { id, store_id, name: 'Snacks' })));
  // `mergeId` keeps its row under the kind and the id, and `survivorId` looks it up by both. So
  // the merged categories must leave the customers with the same ids alone, and Akua's debt must
  // not go to Kofi.
  const [before, others] = [await owed(), await owed(kofi)];
  await cashier.push(saleOnAccount('sold', 5), ledgerRow('debit', 16_000, { transaction_id: 'sold' }));
  expect([await owed(), await owed(kofi)]).toEqual([before + 16_000, others]);
});

test.each([
  ['Honest Hardware', { phone: '0244000777' }, 3, 1],
  ['Honest Hardware', { phone: '0244000777' }, 1, 1],
  ['Honest Hardware', { name: 'Honest Hardware' }, 3, 1],
  ['Honest Hardware', { name: 'Honest Hardware' }, 1, 1],
  ['Kofi Boadu', { phone: '0244000777' }, 3, 0],
])(
  'what a till without a network has sold on account is owed by %s unread only if it was them: %o, sold %i hours ago',
  async (name, change, hours, told) => {
    const kofi = { customer_id: 'kofi' };
    await rep.push(
      operation('customers', { id: 'other', name, phone: '0244000777' }),
      operation('customers', { id: 'kofi', name: 'Kofi Boadu' }),
    );
    await cashier.snapshot();
    // The edit falls two hours after the till's last snapshot, and two more hours go by. A sale of
    // three hours ago was made before the edit and one of an hour ago after it, both by a till
    // that still knows the old record.
    await pass(2);
    await edit(rep, 'customers', 'kofi', change);
    await pass(2);
    const sold = { ...kofi, created_at: ago(hours) };
    await cashier.push(saleOnAccount('sold', 5, sold), ledgerRow('debit', 16_000, { ...sold, transaction_id: 'sold' }));
    // The debt stands under one of the two ids, and the sum proves that it is there once. Only
    // where both records are called Kofi Boadu is there no message, as the buyer is then the
    // person who owes.
    expect((await owed('kofi')) + (await owed('other'))).toBe(16_000);
    expect(await readBy(manager)).toHaveLength(told);
  },
);

test("who has a partner member's phone number for a minute is read about, and keeps their prices", async () => {
  const owner = await cloud.signIn('abena', 'tafo');
  const phone = '0244000111';
  // The customer is entered at the owner's outlet and becomes a member of the partner there, while
  // the rep works at another one.
  await owner.push(operation('customers', { id: 'hotel', store_id: owner.storeId, name: 'Hotel', phone }));
  const [partner] = await cloud.rows('partners');
  await owner.succeed('POST', `/stores/${owner.storeId}/partners/${partner.id}/members`, { customer_id: 'hotel' });
  // A member may well be entered at another outlet.
  await rep.push(operation('customers', { id: 'buyer', name: 'Ama', phone }));
  expect(await readBy(manager)).toEqual([]);
  // The number that made the buyer one with the member goes away again, but the prices stay. The
  // message has to name both the prices and the new number.
  await edit(rep, 'customers', 'buyer', { phone: '0244000222' });
  expect(await readBy(manager, 'other_phone')).toEqual([
    expect.stringMatching(/Ama [^\n]+ prices [^\n]+0244000222\)$/),
  ]);
});

/** What waits on a shared till can be read there, and sent ahead of it in other words. */
test.each<[string, JsonRecord, told: number]>([
  ['as it is', {}, 0],
  ['as that of somebody else', { customer_id: demoCustomerId('kofi') }, 1],
  ['as a cheque', { type: 'cheque', cheque_details: { status: 'pending' } }, 1],
  [
    "as a cheque, in its taker's name",
    { type: 'cheque', cheque_details: { status: 'pending' }, recorded_by: 'taker' },
    1,
  ],
])('whoever runs the outlet reads of a payment that a colleague has sent before %s', async (_, more, told) => {
  const created_at = ago(0);
  // Id and time are the same at each call, so the calls give one payment that differs only in what
  // `said` puts over it.
  const taken = (said: JsonRecord = {}) => ledgerRow('payment', -16_000, { id: 'hers', created_at, ...said });
  const shared = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  // `taker` in the table is only a mark, since the table can't know the id of who signs in here.
  // It is replaced by that id before the row is sent.
  await cashier.push(taken({ ...more, ...('recorded_by' in more && { recorded_by: shared.userId }) }));
  // The colleague's own row comes second, under an id that is in use already. It must be taken all
  // the same, or the till could never get rid of it. The difference between the two rows is what
  // the manager reads.
  expect(await areTaken(shared, taken())).toEqual([true]);
  expect(await readBy(manager, 'taken_orders')).toHaveLength(told);
});

test("a new customer's money goes to no friend unread, with whose number somebody has sent them first", async () => {
  const { phone, party_type } = await cloud.row('customers', demoCustomerId('kofi'));
  const enter = (by: TestTill, id: string, number: string) =>
    by.push(operation('customers', { id, name: 'Ama', phone: number, party_type }));
  // Who is known already is entered anew by a till that has not heard of them.
  for (const _ of [1, 2]) await enter(manager, 'twin', phone);
  expect(await readBy(manager, 'taken_orders')).toEqual([]);
  // One id comes with two numbers, first with Kofi's and then with the customer's own. Money for
  // that id could have gone to Kofi, so the message names both numbers' people and who sent which.
  await enter(rep, 'waits', phone);
  await enter(manager, 'waits', '0244000101');
  expect(await readBy(manager, 'taken_orders')).toEqual([
    expect.stringMatching(
      /customer Ama \(0244000101\), [^\n]+ as Kofi Asante [^\n]+ by Yaw Darko, and otherwise by Kwabena /,
    ),
  ]);
});

// The last member is what the owner reads. A place that a cashier adds is told, with the kind of
// it at the end of the line. The same from a manager, or an entry with nothing new, is not.
test.each<[string, () => TestTill, JsonRecord, unknown[]]>([
  ['a manager, with an address', () => manager, { address: 'Ahinsan' }, []],
  ['a cashier, with nothing new', () => cashier, {}, []],
  [
    'a cashier, with an address',
    () => cashier,
    { address: 'Ahinsan' },
    [expect.stringMatching(/Akua[^\n]+: address$/)],
  ],
  [
    'a cashier, with a map pin',
    () => cashier,
    { latitude: 6.65, longitude: -1.6 },
    [expect.stringMatching(/: map pin$/)],
  ],
])('a customer is entered once more by %s', async (_, person, place, told) => {
  const { name, phone } = await cloud.row('customers', AKUA.customer_id);
  // The entry brings no id, only Akua's name and number, so it has to find her record by those.
  // The new place must then stand on that record, which is checked next.
  await person().push(operation('customers', { name, phone, ...place }));
  expect(await cloud.row('customers', AKUA.customer_id)).toMatchObject(place);
  expect(await readBy(await cloud.signIn('abena'), 'joined_accounts')).toEqual(told);
});

test("who gets a customer's phone number is read about with all that is to be theirs", async () => {
  const cheque = { id: 'cheque', cheque_details: { status: 'pending' } };
  // Three parts make up the 320.01: the pending cheque of 16,000, the order of 16,000 that is paid
  // but still to be delivered, and the 1 paid below. The balance of the account alone would leave
  // out the order.
  await manager.push(ledgerRow('cheque', -16_000, cheque), sale('order', 5, { ...LATER, ...AKUA }));
  await cashier.push(ledgerRow('payment', -1));
  await edit(rep, 'customers', AKUA.customer_id, { phone: '0244777002' });
  expect(await readBy(manager, 'other_phone')).toEqual([expect.stringMatching(/₵320.01/)]);
});

test("a partner's member stays one as their two entries become one, and those who run the outlet read of it", async () => {
  const path = `/stores/${manager.storeId}/partners`;
  const { data: partner } = await manager.succeed('POST', path, { name: 'Asafo Teachers' });
  await manager.succeed('POST', `${path}/${partner.id}/members`, AKUA);
  await rep.push(operation('customers', { id: 'later', name: 'Akua', phone: '0244777041' }));
  // Akua gets the number of `later`, and the two become one. `later` is the record that stays, so
  // the membership has to move there and take on its profile, or her prices would be tied to an
  // entry that is gone.
  await edit(rep, 'customers', AKUA.customer_id, { phone: '0244777041' });
  const { profile_id } = await cloud.row('customers', 'later');
  const members = await cloud.rows('partner_members', { partner_id: partner.id });
  expect(members).toMatchObject([{ customer_id: 'later', profile_id }]);
  // Neither of them owed or had anything, so sums alone would give no reason for a message. The
  // prices that come with the membership do.
  const line = /owed nothing, with prices or credit of their own; Akua \(0244777041\) owed nothing$/;
  expect(await readBy(manager, 'joined_accounts')).toEqual([expect.stringMatching(line)]);
});
