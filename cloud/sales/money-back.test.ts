// What goes back to a customer for a return or a void.

import { describe, expect, test } from 'vitest';
import { formatCurrency } from '#lib/money.ts';
import { HOUR_MS } from '#lib/time.ts';
import {
  decidedRefundCreditId,
  keptFromVoidIdForSale,
  returnCreditTakenBackId,
  voidReversalIdForSale,
} from '#lib/trade/money/ledger-ids.ts';
import { moneyBack } from '#lib/trade/money/money-back.ts';
import { refundsOf } from '#lib/trade/money/refunds.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  drawer,
  inDrawer,
  inDrawers,
  manager,
  messages,
  outcomes,
  owed,
  pass,
  payByWallet,
  readBy,
  rep,
  stock,
} from '#tests/adum.ts';
import { demoCustomerId, demoId } from '#tests/cloud.ts';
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
  returnOf,
  sale,
  saleOnAccount,
  shortRefundOf,
  voided,
} from '../testing/operations.ts';
import { saleMoney } from './sale-money.ts';

// Each row pairs what a refund claims with what the cloud may store as paid back. One bag of a
// plain sale costs 3200, as five come to 16,000. With the coupon five bags cost 8000, so one
// brings back 1600. Where nobody had paid, the goods still come back but the cash is 0.
test.each<[string, { sold?: object; claims: JsonRecord; short?: boolean; paid: object }]>([
  ['what the goods cost', { claims: {}, paid: { cash: 3200 } }],
  ['more than the goods cost', { claims: { total_cents: -500_000 }, paid: { cash: 3200 } }],
  ['more than the goods cost with a coupon', { sold: { total_cents: 8000 }, claims: {}, paid: { cash: 1600 } }],
  [
    'more by one way than in all',
    { claims: { metadata: { type: 'return', refundedBy: { cash: 500_000 } } }, paid: { cash: 3200 } },
  ],
  [
    'more than the goods cost that were missing',
    { sold: LATER, claims: { total_cents: -500_000 }, short: true, paid: { cash: 3200 } },
  ],
  [
    'what nobody had paid',
    { sold: { payment_method: 'on_account', payment_status: 'pending' }, claims: {}, paid: { cash: 0 } },
  ],
])('of a return that says it paid back %s, the drawer lacks no more than was due', async (_, made) => {
  const { sold, claims, short, paid } = made;
  // Missing goods are refunded through their own kind of transaction, which the rep pushes further
  // down. An ordinary return goes through the manager.
  const refund = short ? shortRefundOf('sold', 1, claims) : returnOf('sold', 1, claims);
  await rep.push(sale('sold', 5, { ...AKUA, ...sold }));
  // An excessive claim is no reason to refuse the refund. It is taken, and its amounts are cut
  // down, which the next expectation reads from the stored row.
  expect(await areTaken(short ? rep : manager, refund)).toEqual([true]);
  expect(refundsOf(await cloud.row('transactions', refund.payload.transaction.id))).toEqual(paid);
});

test('a return gives the store credit that it says it gave, and its goods come back once', async () => {
  const before = await stock();
  // Sells five bags and takes two back, worth 6400, with a credit row of whatever size the caller
  // asks for. It returns the running balance of the account, so the expectations below build on
  // each other and their order matters.
  const back = async (id: string, payment_method: string, credit: number) => {
    await cashier.push(sale(`sold ${id}`, 5, AKUA), ofSale(`sold ${id}`, -5));
    await manager.push(
      returnOf(`sold ${id}`, 2, { ...AKUA, id, payment_method }),
      ledgerRow('credit', credit, { id, transaction_id: id }),
      movement(2, { reference_type: 'return', reference_id: id, metadata: { originalTransactionId: `sold ${id}` } }),
    );
    return owed();
  };
  // A return in cash has already paid the customer, so the credit row that comes with it must not
  // count as well.
  expect(await back('in cash', 'cash', -6400)).toBe(0);
  // The row asks for 64,000, ten times what two bags cost, and is cut to 6400. Negative figures
  // are store credit, positive ones are debt.
  expect(await back('too much', 'store_credit', -64_000)).toBe(-6400);
  // The second honest 6400 is added to the 6400 of the call before, which makes 12,800.
  expect(await back('honest', 'store_credit', -6400)).toBe(-12_800);
  // A further stock movement for a return whose goods are already back. Counting it would put two
  // bags on the shelf that nobody brought.
  const again = movement(2, { reference_type: 'return', reference_id: 'honest' });
  await cashier.push(again);
  await pass(1);
  await cashier.push();
  // Three sales take 15 bags and three returns of two bring back 6, which leaves 9 fewer. Had the
  // repeated movement counted, it would be 7.
  expect(await stock()).toBe(before - 9);
});

// In both cases the first bag goes back as 3200 of store credit. Of 16,000 paid, the second bag
// can still bring 3200. Of 3200 paid in part, the first return has used up everything, so 0 is
// left.
test.each([
  ['all was paid', {}, 3200],
  ['no more was paid', { metadata: { isPartial: true, amountReceivedCents: 3200 } }, 0],
])(
  'after a return as store credit, the next leaves no more to be sent back than is left: %s',
  async (_, paid, cents) => {
    await cashier.push(sale('sold', 5, { ...AKUA, ...paid }));
    // The payment method also serves as the id, so the two returns are separate transactions and
    // the second can be looked up by its method below.
    const back = (payment_method: string) => returnOf('sold', 1, { ...AKUA, id: payment_method, payment_method });
    // Both are taken, even where the second has no money left to give. Its goods still came back,
    // and only its amount falls to 0.
    expect(await areTaken(manager, back('store_credit'), back('finance_review'))).toEqual([true, true]);
    expect(refundsOf(await cloud.row('transactions', 'finance_review'))).toEqual({ finance_review: cents });
  },
);

test('a return that was taken is undone by nobody', async () => {
  await cashier.push(sale('sold', 5));
  await manager.push(returnOf('sold', 2, { id: 'back' }));
  // The same id comes again, now as cancelled and refused. If this replaced the taken return, the
  // 6400 that left the drawer would vanish from the books.
  await manager.push(returnOf('sold', 2, { id: 'back', payment_status: 'cancelled', outcome: 'refused' }));
  // The sets compare which amounts occur and not how often, so this does not catch an amount that
  // is booked twice.
  expect(new Set(drawer('sold').map(([, cents]) => cents))).toEqual(new Set([16_000, -6400]));
});

test('cash that went out with a refused return is a case, also where its till does not say when', async () => {
  // The second return has no time of its own. Its id becomes the text "at undefined", and the
  // lookup below builds the same text.
  const at = [ago(0), undefined];
  await cashier.push(sale('sold', 5));
  const refused = { payment_status: 'cancelled', outcome: 'refused' };
  await manager.push(
    ...at.map((created_at) => returnOf('sold', 2, { ...refused, id: `at ${created_at}`, created_at })),
  );
  const cases = await Promise.all(at.map((time) => cloud.row('transactions', `at ${time}`)));
  // The open cases are stored under keys in paidTwice, so only the values are read. Each refused
  // return of two bags leaves one case of 6400.
  const cents = cases.flatMap(({ metadata }) =>
    Object.values<JsonRecord>(metadata.paidTwice).map((open) => open.cents),
  );
  expect(cents).toEqual([6400, 6400]);
});

test('money of the card terminal that an earlier till leaves to a provider waits until somebody decides', async () => {
  // The debit and the payment share this link to the order. The cause is null, so neither row is
  // marked as change or as a cleared debt.
  const entry = { transaction_id: 'order', cause: null };
  const paid = ledgerRow('payment', -16_000, { ...entry, id: 'paid', tender: 'card' });
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), ledgerRow('debit', 16_000, entry), paid);
  // The payment has to be there before it can be allocated, so this goes in a push of its own.
  await cashier.push(allocation('paid', 'order', 16_000));
  await manager.push(sale('order', 5, { ...AT_DOOR, ...AKUA, ...voided(ago(0), { card: 16_000 }) }));
  // The void claims that the card gave back 16,000. The stored split moves the whole amount to
  // finance_review, where it waits for a person.
  expect((await cloud.row('transactions', 'order')).metadata.void.refundedBy).toEqual({ finance_review: 16_000 });
});

// The order was paid for five bags, 16,000, and then changed. Where it was cut to two bags, worth
// 6400, only a till that names exactly 6400 shows that it knew of the cut. With 6401 it is treated
// like a till that had not heard, and all 16,000 counts as handed out.
test.each<[string, { quantity: number; back: number; isPacked?: boolean; worth?: number }]>([
  ['had grown', { quantity: 7, back: 16_000 }],
  ['had grown, and was packed before', { quantity: 7, isPacked: true, back: 16_000 }],
  ['had been cut unheard too', { quantity: 2, worth: 16_000, back: 16_000 }],
  ['had been cut unheard, whatever its till says of it', { quantity: 2, worth: 6401, back: 16_000 }],
  ['had been cut, as its till knew', { quantity: 2, worth: 6400, back: 6400 }],
])(
  'what a till hands back of an order that was called off unheard has come in, and left once: it %s',
  async (_, { quantity, isPacked = false, worth, back }) => {
    await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
    const items = [{ id: 'order-line', quantity }];
    // The change of quantity is made on the server, and the rep's till, which reports last, is not
    // told of it here.
    await manager.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
    const pick = (fulfilledSelectedQuantity: number) => ({
      shortPick: { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity }], decidedAt: ago(0) },
    });
    // An earlier pick of all seven bags must not change what the later pick of none pays back.
    if (isPacked) await manager.push(change('order', { metadata: pick(7) }));
    // This puts the payout on another day than the sale, which the last expectation relies on.
    await pass(24);
    await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    // The rep finds none of the goods after the order was cancelled and says what it handed back
    // for them. In the first three rows but one, worth may be missing, and then the till gives no
    // amount at all.
    await rep.push(change('order', { short_supply_goods_cents: worth, metadata: pick(0) }));
    // The drawer shows the sale coming in once and the payout leaving once. What was not handed
    // out stays as store credit: with 6400 back, the balance is 6400 - 16,000 = -9600. With 16,000
    // back it is 0.
    expect([drawer('order').map(([, cents]) => cents), await owed()]).toEqual([[16_000, -back], back - 16_000]);
    // The message about lost money names the amount that was handed out and not the value of the
    // order.
    expect(await readBy(manager, 'lost_money')).toEqual([expect.stringContaining(formatCurrency(back, 'GHS'))]);
    // The two entries carry different days, so the payout is not booked back onto the day of the
    // sale.
    expect(new Set(drawer('order').map(([day]) => day)).size).toBe(2);
  },
);

test.each([
  ['paid on the account', 16_000, -3200],
  ['never paid', 0, 0],
])(
  'of cash that went back of a voided sale on account, which was %s, the drawer lacks what was paid',
  async (...of) => {
    const [, cents, refunded] = of;
    // The sale on account brings no cash by itself. The debit is what makes the customer owe
    // 16,000.
    await cashier.push(saleOnAccount('sold', 5), ledgerRow('debit', 16_000, { transaction_id: 'sold' }));
    await manager.push(sale('sold', 5, { ...AKUA, ...voided(ago(0), {}) }));
    await pass(1);
    // This till has heard of the void only now.
    if (cents > 0)
      await rep.push(
        ledgerRow('payment', -cents, { id: 'paid' }),
        allocation('paid', 'sold', cents, { status: 'reversed' }),
      );
    // The return is refused, yet the till says that cash went out for one bag. That cash has to be
    // counted even though the return itself does not stand.
    const refused = { ...AKUA, id: 'back', payment_status: 'cancelled', outcome: 'refused', created_at: ago(0) };
    expect(await areTaken(manager, returnOf('sold', 1, refused))).toEqual([true]);
    // The reversed payment is not counted for this sale, so the figure is -3200 alone and not
    // 16,000 - 3200. Where nobody had paid, nothing can have gone back and the figure stays 0.
    expect(inDrawer('sold')).toBe(refunded);
  },
);

// The void claims the full 16,000 in each case, because its till knows of no return. Two bags
// returned in cash took 6400, so 9600 is left. Five took everything, so the void sends 0.
test.each([
  ['nothing', 0, 16_000],
  ['a return in cash', 2, 9600],
  ['all of it in cash', 5, 0],
])('a void that has not heard of %s sends back through the provider what is left', async (_, bags, cents) => {
  // The charge is approved first because the sale carries its reference, which ties the money to
  // the provider.
  const payment_ref = await cloud.approveCharge('mobile_money', 16_000);
  await cashier.push(sale('sold', 5, { payment_method: 'mobile_money', payment_ref }));
  if (bags > 0) await manager.push(returnOf('sold', bags));
  await manager.push(sale('sold', 5, voided(ago(0), { mobile_money: 16_000 })));
  const { refundedBy } = (await cloud.row('transactions', 'sold')).metadata.void;
  // Only the total is checked, so the split between ways of paying back may differ without failing
  // this test.
  expect(sumBy(Object.values<number>(refundedBy), (part) => part)).toBe(cents);
});

test.each(['cash', 'store_credit'])(
  'money of a return that waits is given once in %s, after a void of the rest',
  async (way) => {
    await cashier.push(
      saleOnAccount('sold', 5),
      ledgerRow('debit', 16_000, { transaction_id: 'sold' }),
      ledgerRow('payment', -16_000, { transaction_id: 'sold' }),
    );
    // The refund of two bags, 6400, is on hold. Neither the drawer nor the account may move for it
    // until the decision comes.
    const waits = { ...AKUA, id: 'back', payment_method: 'finance_review' };
    // The void pays out 9600 and states that 6400 belongs to returns, which together make up the
    // 16,000 that was paid.
    await manager.push(returnOf('sold', 2, waits), sale('sold', 5, voided(ago(0), { cash: 9600 }, 6400)));
    await pass(1);
    const decidedRefund = { at: ago(0), way, cents: 6400 };
    // The decision is the same return under the same id, still with finance_review as its method.
    // Only decidedRefund in the metadata says how the money goes out. For store credit the till
    // also sends a row, under an id derived from the return.
    await manager.push(
      returnOf('sold', 2, { ...waits, metadata: { type: 'return', decidedRefund } }),
      ...(way === 'cash'
        ? []
        : [ledgerRow('credit', -6400, { id: decidedRefundCreditId('back'), transaction_id: 'back' })]),
    );
    await pass(1);
    await manager.push();
    // In cash, 16,000 - 9600 - 6400 leaves nothing in the drawer. As store credit, the 6400 stays
    // in the drawer and the customer holds as much on the account.
    expect([await owed(), inDrawer('sold')]).toEqual(way === 'cash' ? [0, 0] : [-6400, 6400]);
  },
);

test('whoever pays out all of a cancelled order takes back the store credit that it had given for missing goods', async () => {
  const id = shortRefundIdForSale('order');
  await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
  // Two of the five bags are missing, and 6400 goes onto the account for them before the order is
  // cancelled.
  await rep.push(
    shortRefundOf('order', 2, { ...AKUA, payment_method: 'store_credit' }),
    ledgerRow('credit', -6400, { id, transaction_id: id }),
  );
  await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
  // Cancelling adds only the remaining 9600, since 6400 was credited before. Together that is the
  // whole 16,000.
  expect(await owed()).toBe(-16_000);
  await manager.push(sale('order', 5, { ...AKUA, ...voided(ago(0), { cash: 16_000 }) }));
  await pass(1);
  await manager.push();
  // The void pays all 16,000 in cash, so both credits must go, the one from the cancellation and
  // the one for the missing goods. If only the first were taken back, the balance would stay at
  // -6400.
  expect(await owed()).toBe(0);
});

test('what was voided stays so, and no sale becomes a return', async () => {
  await cashier.push(sale('voided', 5), sale('sold', 5));
  const undone = { at: ago(0), refundedCents: 16_000, refundedBy: { cash: 16_000 } };
  // Both pushes carry the same void details and differ only in their outcome, so the outcome alone
  // is put to the test.
  const called = (outcome: string) =>
    sale('voided', 5, { payment_status: 'cancelled', outcome, metadata: { void: undone } });
  await manager.push(called('voided'));
  // A later message that calls the sale refused must not overwrite the void that was taken first.
  await cashier.push(called('refused'));
  expect((await cloud.row('transactions', 'voided')).outcome).toBe('voided');
  // A negative quantity would turn a stored sale into a return under the same id. It is refused,
  // and the sale keeps its total of 16,000.
  expect(await areTaken(manager, sale('sold', -5))).toEqual([false]);
  expect((await cloud.row('sales', 'sold')).total_cents).toBe(16_000);
});

test('only who may void says what a void gave back, and no more than the sale brought', async () => {
  // The two times must differ, because a further void is recorded under its own time.
  const [at, again] = [ago(3), ago(1)];
  const details = async () => (await cloud.row('transactions', 'sold')).metadata;
  await cashier.push(sale('sold', 5));
  expect(await areTaken(cashier, sale('sold', 5, voided(at, { cash: 16_000 })))).toEqual([false]);
  // The manager's claim of 99,000 is taken but cut to the 16,000 that the sale brought.
  await manager.push(sale('sold', 5, voided(at, { cash: 99_000 })));
  // The sale is void by now, and a cashier's word on it adds nothing: the time and the split stay
  // as they were, and no second payout is noted.
  await cashier.push(sale('sold', 5, voided(ago(2), { cash: 99_000 })));
  expect(await details()).toMatchObject({ void: { at, refundedBy: { cash: 16_000 } } });
  expect(await details()).not.toHaveProperty('paidTwice');

  // A second void from somebody who may void means that cash went out twice. The first time stays
  // in place, the second payout is kept under its own time, and it is capped at 16,000 as well.
  await manager.push(sale('sold', 5, voided(again, { cash: 99_000 })));
  expect(await details()).toMatchObject({
    void: { at, paidAgain: { [again]: 16_000 } },
    paidTwice: { [again]: { cents: 16_000 } },
  });
});

test('a void hands back what its sale brought, with the change that was left on the account', async () => {
  const voids = (id: string, cash: number) => sale(id, 1, { outcome: 'voided', ...voided(ago(0), { cash }) });
  // The customer gave 5000 for goods of 3200 and left 1800 on the account. That money lies in the
  // drawer too, so the void may hand it back.
  const change = ledgerRow('payment', -1800, { transaction_id: 'with change', cause: 'change_kept' });
  await manager.push(sale('sold', 1), sale('with change', 1, AKUA), change);
  await manager.push(voids('sold', 500_000), voids('with change', 5000));
  const paidBack = async (id: string) => (await cloud.row('transactions', id)).metadata.void.refundedBy;
  // The first claim of 500,000 is cut to the price of one bag. The second may reach 3200 + 1800 =
  // 5000, because the change belongs to its sale.
  expect([await paidBack('sold'), await paidBack('with change')]).toEqual([{ cash: 3200 }, { cash: 5000 }]);
});

test.each([
  ['as its till says', true],
  ['though nothing takes it back', false],
])(
  'change that was left on the account goes back with a void that comes ahead of its row: %s',
  async (_, isTakenBack) => {
    const before = [await owed(), inDrawers()];
    // Of 5000 received, 3200 pays for the bag and 1800 is meant for the account. The sale says so
    // before the row for the change exists.
    const metadata = { amountReceivedCents: 5000, creditDeposit: 1800 };
    const undone = { ...metadata, void: { at: ago(0), refundedBy: { cash: 5000 } } };
    await manager.push(sale('sold', 1, { ...AKUA, metadata }));
    // The void has handed back all 5000 by the time the cloud first sees the change. That late row
    // must not leave the customer 1800 of credit on top.
    await manager.push(sale('sold', 1, { ...AKUA, payment_status: 'cancelled', outcome: 'voided', metadata: undone }));
    const change = ledgerRow('payment', -1800, { transaction_id: 'sold', cause: 'change_kept' });
    const id = voidReversalIdForSale('sold', 'debtCleared');
    // With the adjustment the till reverses the change itself. Without it, the balance has to come
    // right by the end all the same.
    const rows = [change, ...(isTakenBack ? [ledgerRow('adjustment', 1800, { id, cause: 'sale_voided' })] : [])];
    expect(await areTaken(manager, ...rows)).toEqual(rows.map(() => true));
    await cloud.advanceClock(HOUR_MS);
    await manager.push();
    // Both cases end where they began. A change taken back twice would show as a debt of 1800, and
    // one not taken back as 1800 of credit.
    expect([await owed(), inDrawers()]).toEqual(before);
  },
);

test.each([
  ['', true],
  [', though it is told of only then', false],
])('an older debt that a voided sale had paid is owed again%s', async (_, isToldBefore) => {
  // The customer paid 3200 for the new bag and 3200 towards an older debt, so the drawer took 6400
  // and the void returns all of it.
  const more = ledgerRow('payment', -3200, { transaction_id: 'sold', cause: 'debts_cleared' });
  const share = allocation(more.payload.id, 'older', 3200);
  const voids = sale('sold', 1, { ...AKUA, outcome: 'voided', ...voided(ago(0), { cash: 6400 }) });
  await cashier.push(saleOnAccount('older', 1), ledgerRow('debit', 3200, { transaction_id: 'older' }));
  await cashier.push(sale('sold', 1, AKUA), more);
  await cashier.push(...(isToldBefore ? [share] : []));
  await manager.push(voids);
  // The share is pushed after the void in both cases, the first time or once more. It is taken so
  // that the till is done with it, but it must not settle the older sale again.
  expect(await areTaken(cashier, share)).toEqual([true]);
  // The money that had settled the older sale was handed back, so that sale is pending again with
  // 0 paid.
  expect(await cloud.row('sales', 'older')).toMatchObject({ buyer_payment_status: 'pending', amount_paid_cents: 0 });
});

test('whoever may not void keeps nothing back from a void, and reopens no debt', async () => {
  const before = [await owed(), inDrawers()];
  const more = ledgerRow('payment', -3200, { transaction_id: 'sold', cause: 'debts_cleared' });
  const share = allocation(more.payload.id, 'older', 3200);
  // This row would keep 1800 back from the void. Its id is derived from the sale and its cause
  // belongs to a void, so it needs the same right as the void itself.
  const kept = ledgerRow('payment', -1800, { id: keptFromVoidIdForSale('sold'), cause: 'sale_voided' });
  await cashier.push(saleOnAccount('older', 1), ledgerRow('debit', 3200, { transaction_id: 'older' }));
  await cashier.push(sale('sold', 1, AKUA), more, share);
  // Reversing the share would reopen the older debt, which is a consequence of the void and
  // refused to the cashier for that reason.
  const reopened = { ...share, id: 'again', operation: 'update', payload: { ...share.payload, status: 'reversed' } };
  const voids = sale('sold', 1, { ...AKUA, ...voided(ago(0), { cash: 6400 }) });
  expect(await outcomes(cashier, voids, kept, reopened)).toEqual(['refused', 'refused', 'refused']);
  // After the refusals the balance is unchanged, as the older debit of 3200 was paid by the 3200.
  // The drawer keeps both amounts, 6400.
  expect([await owed(), inDrawers()]).toEqual([before[0], Number(before[1]) + 6400]);
  // The very same operations are taken from the manager, so the refusals above come from who sent
  // them and not from what they say.
  expect(await outcomes(manager, voids, kept, reopened)).toEqual(['taken', 'taken', 'taken']);
});

test('a till that had heard of a deposit for what is still owed has handed back no less cash', async () => {
  const partPaid = {
    ...AKUA,
    metadata: { isPartial: true, debtAmount: 6000, amountReceivedCents: 10_000 },
  };
  // The store credit only offsets the 6000 that is owed. The two parts add up to 16,000, more than
  // was received, but the cash must not be reduced to make room for the credit.
  const refundedBy = { cash: 10_000, store_credit: 6000 };
  await manager.push(sale('sold', 5, partPaid), ledgerRow('debit', 6000, { transaction_id: 'sold' }));
  const metadata = { ...partPaid.metadata, void: { at: ago(0), refundedBy } };
  await manager.push(sale('sold', 5, { ...partPaid, payment_status: 'cancelled', outcome: 'voided', metadata }));
  expect((await cloud.row('transactions', 'sold')).metadata.void.refundedBy).toEqual(refundedBy);
});

test('store credit of a return goes back with a void, also where the order was called off in between', async () => {
  const before = [await owed(), inDrawers()];
  // Only 10,000 was paid for goods of 16,000, so that is the most that can go back, whether as
  // credit or in cash.
  const partPaid = { ...AKUA, metadata: { ...LATER.metadata, isPartial: true, amountReceivedCents: 10_000 } };
  const refund = shortRefundOf('sold', 5, { ...AKUA, payment_method: 'store_credit' });
  const { id } = refund.payload.transaction;
  await manager.push(sale('sold', 5, partPaid), refund, ledgerRow('credit', -10_000, { id, transaction_id: id }));
  // The cancellation comes between the refund and the void. It must not hide the earlier credit
  // from the void, which has to take it back.
  await manager.push(operation('order_cancellations', { sale_id: 'sold', reason: 'Changed their mind' }));
  await manager.push(sale('sold', 5, { ...AKUA, outcome: 'voided', ...voided(ago(0), { cash: 10_000 }) }));
  await cloud.advanceClock(HOUR_MS);
  await manager.push();
  // The sale brought 10,000 and the void paid 10,000. With the store credit of the refund gone as
  // well, both figures are back at the start.
  expect([await owed(), inDrawers()]).toEqual(before);
});

// The void asks for 21,000 each time. After a return of 6400 it may pay 16,000 - 6400 = 9600. The
// 5000 in the second case sits on an account that the sale does not name, so it is left out and
// 16,000 goes back.
test.each([
  ['what returns had paid back before', 6400, -9600, () => [returnOf('sold', 2)]],
  [
    "what somebody else's account has paid",
    0,
    -16_000,
    () => [ledgerRow('payment', -5000, { transaction_id: 'sold' })],
  ],
])('a void does not pay out %s', async (_, refundedCents, paidCents, before) => {
  await cashier.push(sale('sold', 5));
  await manager.push(...before());
  await manager.push(sale('sold', 5, voided(ago(0), { cash: 21_000 }, refundedCents)));
  // Reads only what the void itself took from the drawer. The return has paid out as well, and its
  // movement would blur the result.
  const paidOut = "SELECT cents FROM money_movements WHERE sale_id = 'sold' AND place = 'drawer' AND kind = 'void'";
  expect(cloud.cloud.db.all(paidOut)).toEqual([{ cents: paidCents }]);
});

test('whoever voids after a return that is yet to come leaves nothing on the account', async () => {
  const before = await owed();
  await cashier.push(sale('sold', 5, AKUA));
  // The till counts 6400 as already returned, though the cloud has not seen that return yet. The
  // missing part must not be credited for good, because the return accounts for it once it
  // arrives.
  await manager.push(sale('sold', 5, voided(ago(0), { cash: 9600 }, 6400)));
  await manager.push(returnOf('sold', 2));
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect(await owed()).toBe(before);
});

// The words give the order of events: "till" sends the till's own reversals, "wait" lets an hour
// go by without them. Whichever comes first, and whether one or both happen, the account must be
// corrected exactly once.
test.each(['till', 'till wait', 'wait till', 'wait'])(
  'a void takes off the account what it has paid back of it, once: %s',
  async (order) => {
    const before = await owed();
    // Of 200.00 for goods of 160.00, 20.00 of it by store credit, 60.00 stays on the account.
    const metadata = { creditApplied: 2000, amountReceivedCents: 20_000, creditDeposit: 6000 };
    // On the account, 2000 spent and 6000 deposited leave -4000. The reversals of +6000 and -2000
    // add 4000 and bring it back to where it was.
    await cashier.push(
      sale('sold', 5, { ...AKUA, metadata }),
      ledgerRow('debit', 2000, { transaction_id: 'sold', cause: 'credit_spent' }),
      ledgerRow('payment', -6000, { transaction_id: 'sold', cause: 'change_kept' }),
    );
    await manager.push(sale('sold', 5, voided(ago(0), { cash: 20_000 })));
    const rows = [
      ledgerRow('adjustment', 6000, { id: voidReversalIdForSale('sold', 'debtCleared'), cause: 'sale_voided' }),
      // As earlier tills say it.
      ledgerRow('adjustment', -2000, {
        id: voidReversalIdForSale('sold', 'creditApplied'),
        notes: 'Void: Restore store credit',
      }),
    ];
    for (const step of order.split(' ')) {
      // The rows are taken even after the wait. By then they may repeat a correction that already
      // stands, and must not move the balance again.
      if (step === 'till') expect(await areTaken(manager, ...rows)).toEqual([true, true]);
      if (step === 'wait') await cloud.advanceClock(HOUR_MS);
      await cashier.push();
    }
    expect(await owed()).toBe(before);
  },
);

test.each([
  ['no cash that a sale never brought', { ...AKUA, payment_method: 'cheque' }, []],
  ['twice what was paid at the door', AT_DOOR, [16_000]],
])('two voids by two tills pay out %s', async (_, how, again) => {
  // For an order at the door the second push, marked as completed, is what brings in the money.
  // The cheque sale goes through the same steps but never puts cash into the drawer.
  await cashier.push(sale('sold', 5, how), sale('sold', 5, { ...how, payment_status: 'completed' }));
  // The two voids have different times, so they count as two payouts and not as one that is sent
  // again.
  for (const hours of [0.2, 0.1]) {
    await manager.push(sale('sold', 5, voided(ago(hours), { cash: 16_000 })));
  }
  const { metadata } = await cloud.row('transactions', 'sold');
  expect(Object.values(metadata.paidTwice ?? {})).toMatchObject(again.map((cents) => ({ cents })));
  // At the door the drawer took 16,000 and gave it out twice, which is 16,000, -16,000, -16,000.
  // For the cheque the list is empty, since cash that never came in cannot be paid out.
  expect(drawer('sold').map(([, cents]) => cents)).toEqual(again.flatMap((cents) => [cents, -cents, -cents]));
});

// The sale brought 16,000 and the customer left a further 10,000. As cash it can go back at once,
// 26,000 in all. As a cheque it is not money yet, so only 16,000 can.
test.each([
  ['a cheque that has yet to clear', 'cheque', 16_000],
  ['cash', 'payment', 26_000],
])('a void hands back what was paid beyond the sale once it has come in: %s', async (_, type, cents) => {
  const customer_id = demoCustomerId('walkin');
  const beyond = ledgerRow(type, -10_000, { customer_id, transaction_id: 'sold', cause: 'change_kept' });
  await cashier.push(sale('sold', 5, { customer_id }), beyond);
  const sold = cloud.cloud.db.get('sales', 'sold');
  // No void is pushed here: the amount is worked out straight from the stored sale. If the sale
  // were not found, the value would be undefined and the test would fail.
  expect(sold && moneyBack(saleMoney(cloud.cloud, sold), 'void').cash).toBe(cents);
});

test('a void that says nothing of its money leaves what customers have paid besides in the drawer', async () => {
  const before = inDrawers();
  await cashier.push(sale('sold', 5), ledgerRow('payment', -7000, { transaction_id: 'sold' }));
  await manager.push(sale('sold', 5, { payment_status: 'cancelled', outcome: 'voided' }));
  // With no split given, the void takes out the 16,000 of the sale and no more. The separate
  // payment of 7000 stays, although its row names the sale.
  expect(inDrawers() - before).toBe(7000);
});

test('no payment takes the place of what a void has taken off the account, which would go off it twice', async () => {
  const before = [await owed(), inDrawers()];
  await cashier.push(saleOnAccount('sold', 5), ledgerRow('debit', 16_000, { transaction_id: 'sold' }));
  // The adjustment and the later payment use the same id and the same cause, so only the type of
  // the row tells them apart.
  const off = { id: voidReversalIdForSale('sold', 'newCredit'), cause: 'sale_voided' };
  await manager.push(
    sale('sold', 5, { ...voided(ago(0), { cash: 0 }), payment_method: 'on_account' }),
    ledgerRow('adjustment', -16_000, off),
  );
  // If this replaced the adjustment, the drawer would count 16,000 that nobody paid. If it counted
  // beside it, the customer would get 16,000 of credit.
  await cashier.push(ledgerRow('payment', -16_000, off));
  await pass(1);
  await cashier.push();
  expect([await owed(), inDrawers()]).toEqual(before);
});

test('a payment under the id of a sale has nothing to do with it', async () => {
  const before = inDrawers();
  // The payment has the same id as the sale but names no link to it. The void must not take it for
  // money of that sale, so its 7000 stays in the drawer.
  await cashier.push(ledgerRow('payment', -7000, { id: 'sold' }));
  await manager.push(sale('sold', 5, { payment_status: 'cancelled', outcome: 'voided' }));
  expect(inDrawers() - before).toBe(7000);
});

// The till sends the same row of -16,000 in both cases. It counts only as far as the void says
// that it gave store credit: nothing in the first case, all of it in the second.
test.each([
  ['nothing', {}, 0],
  ['store credit', { store_credit: 16_000 }, -16_000],
])('a void that gave back %s leaves that on the account', async (_, refundedBy, left) => {
  const id = voidReversalIdForSale('sold', 'newCredit');
  const metadata = { void: { at: ago(0), refundedCents: -left, refundedBy } };
  await cashier.push(sale('sold', 5, AKUA));
  await manager.push(
    sale('sold', 5, { ...AKUA, payment_status: 'cancelled', outcome: 'voided', metadata }),
    ledgerRow('adjustment', -16_000, { id, cause: 'sale_voided' }),
  );
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect(await owed()).toBe(left);
});

test('a void takes its sale off the account once, also where its row names the sale', async () => {
  await cashier.push(saleOnAccount('sold', 5), ledgerRow('debit', 16_000, { transaction_id: 'sold' }));
  await manager.push(
    saleOnAccount('sold', 5, { outcome: 'voided', ...voided(ago(0), {}) }),
    ledgerRow('adjustment', -16_000, {
      id: voidReversalIdForSale('sold', 'newCredit'),
      transaction_id: 'sold',
      cause: 'sale_voided',
    }),
  );
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  // The debit of 16,000 and the adjustment cancel out. The hour leaves time for a second
  // correction, which would show here as -16,000.
  expect(await owed()).toBe(0);
});

test.each(['nothing', 'a payment', 'a row of another business'])(
  'what a void takes off the account is taken off where %s stands under its id',
  async (what) => {
    const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', {
      storeName: 'Suame',
      countryCode: 'GH',
    });
    // Occupies an id that the void will need later, before the void is pushed. With "nothing" it
    // leaves the id free, so that case shows the plain result.
    const plant = async (id: string, amount_cents: number) => {
      // A payment of 1 is enough to hold the id, and it stays visible in the final balance.
      if (what === 'a payment') await cashier.push(ledgerRow('payment', -1, { id }));
      if (what !== 'a row of another business') return;
      const planted = { id, store_id: store.id, customer_id: 'friend', amount_cents };
      await cashier.push(
        operation('customers', { id: 'friend', name: 'Friend', store_id: store.id }),
        ledgerRow('adjustment', amount_cents, planted),
      );
      // Makes sure that the row really stands under the other store. Otherwise the case would pass
      // without testing a clash of ids.
      expect((await cloud.row('credit_transactions', id)).store_id).toBe(store.id);
    };
    const before = await owed();
    // Of 20,000 received, 16,000 pays for the goods and 4000 is left on the account.
    const kept = { amountReceivedCents: 20_000, creditDeposit: 4000 };
    await cashier.push(
      sale('sold', 5, { ...AKUA, metadata: kept }),
      ledgerRow('payment', -4000, { transaction_id: 'sold', cause: 'change_kept' }),
    );
    await manager.push(
      returnOf('sold', 2, { ...AKUA, id: 'refund', payment_method: 'store_credit' }),
      ledgerRow('credit', -6400, { id: 'refund', transaction_id: 'refund' }),
    );
    const id = voidReversalIdForSale('sold', 'debtCleared');
    await plant(id, 4000);
    // The second id is the one for taking back the store credit of the return, so both corrections
    // of the void meet an occupied id.
    await plant(returnCreditTakenBackId('refund'), 6400);
    const rows = [
      sale('sold', 5, voided(ago(0), { cash: 20_000 })),
      ledgerRow('adjustment', 4000, { id, cause: 'sale_voided' }),
    ];
    expect(await areTaken(manager, ...rows)).toEqual([true, true]);
    await cloud.advanceClock(HOUR_MS);
    await cashier.push();
    // The void must undo the 4000 of change and the 6400 of the return. What remains is only what
    // was planted: two payments of 1 each, or nothing at all.
    expect(await owed()).toBe(before - (what === 'a payment' ? 2 : 0));
  },
);

// A void that paid all 16,000 in cash leaves no credit. Where it paid nothing and a return had
// given 6400, the customer may keep 16,000 - 6400 = 9600.
test.each([
  ['all in cash', { cash: 16_000 }, [], 0],
  ['nothing, but a return has', { cash: 0 }, [returnOf('sold', 2)], 9600],
])('what a void gives too much is taken back, however late its row comes: it paid out %s', async (...row) => {
  const [, paid, returned, left] = row;
  const before = await owed();
  await cashier.push(sale('sold', 5, AKUA));
  await manager.push(...returned, sale('sold', 5, voided(ago(0), paid)));
  await cloud.advanceClock(HOUR_MS);
  await manager.push();
  const id = voidReversalIdForSale('sold', 'newCredit');
  // The row comes an hour after the void and asks for 500,000. Neither the delay nor the size may
  // lift the credit above what is still due.
  await manager.push(ledgerRow('adjustment', -500_000, { id, cause: 'sale_voided' }));
  expect(await owed()).toBe(before - left);
});

test('a void gives nobody credit for a debt that another outlet has written on its sale', async () => {
  const neighbour = await cloud.signIn('kwabena', 'tafo');
  const elsewhere = { store_id: neighbour.storeId, customer_id: demoCustomerId('tafo-walkin') };
  // The neighbour's debit names a sale that does not exist yet and belongs to another store and
  // customer. If the void treated it as debt of this sale, it would credit 16,000 to the wrong
  // account.
  await neighbour.push(ledgerRow('debit', 16_000, { ...elsewhere, transaction_id: 'sold' }));
  await cashier.push(sale('sold', 5, AKUA));
  await manager.push(sale('sold', 5, voided(ago(0), { cash: 16_000 })));
  await pass(1);
  await cashier.push();
  expect(await owed()).toBe(0);
});

test('an order that is still to be paid is asked for, also once its goods were exchanged', async () => {
  await cashier.push(...['asked', 'paid'].map((id) => sale(id, 5, AT_DOOR)));
  // Only this order is paid, so the two differ in nothing else when their goods are exchanged.
  await cashier.push(sale('paid', 5, { payment_status: 'completed' }));
  const exchanged = {
    total_cents: 0,
    payment_method: 'replacement',
    metadata: { type: 'return', refundMethod: 'replacement' },
  };
  await manager.push(returnOf('asked', 5, exchanged), returnOf('paid', 5, exchanged));
  const states = await Promise.all(['asked', 'paid'].map((id) => cloud.row('sales', id)));
  // An exchange pays nothing out, so it does not settle the first order, which stays unpaid even
  // with all its goods back. The paid one counts as refunded.
  expect(states.map((row) => row.buyer_payment_status)).toEqual(['unpaid', 'refunded']);
});

test('an order is paid for before a part of it is taken back, or its customer would be asked for all', async () => {
  const back = returnOf('order', 2);
  await cashier.push(sale('order', 5, AT_DOOR));
  // The return is neither refused nor taken while the order is unpaid. It can be sent again
  // unchanged, as happens below once the money is in.
  expect(await outcomes(manager, back)).toEqual(['waits']);
  await cashier.push(sale('order', 5, { ...AT_DOOR, payment_status: 'completed' }));
  expect(await outcomes(manager, back)).toEqual(['taken']);
  // 16,000 came in and two bags took out 6400, which leaves 9600.
  expect(inDrawer('order')).toBe(9600);
});

test("the drawer pays out nothing of a marketplace order: its buyer's money is with the marketplace", async () => {
  const [before, id] = [inDrawers(), demoId('transactions', 'marketplace')];
  const elsewhere = await cloud.signIn('kwabena', 'tafo');
  const { total_cents } = await cloud.row('sales', id);
  // The till claims that it paid the whole price in cash. The stored split moves it to
  // mobile_money, and the drawers stay as they were.
  const more = { store_id: elsewhere.storeId, total_cents, ...voided(ago(0), { cash: total_cents }) };
  await elsewhere.push(sale(id, 1, more));
  expect((await cloud.row('transactions', id)).metadata.void.refundedBy).toEqual({ mobile_money: total_cents });
  expect(inDrawers()).toBe(before);
});

test('whoever decides about a refund that waits pays out what waited', async () => {
  // With refunds through the provider switched off, the money of this mobile sale has to wait for
  // a decision.
  await cloud.configure({ provider_refunds: false });
  const payment_ref = await cloud.approveCharge('mobile_money', 3200);
  const refund = returnOf('sold', 1);
  const { transaction } = refund.payload;
  const waiting = { ...transaction, payment_method: 'finance_review' };
  // The decision claims 500,000, here and in the split below, though only the 3200 for one bag is
  // waiting. Both are cut to 3200.
  const decidedRefund = { at: ago(0), way: 'cash', cents: 500_000 };
  const metadata = { type: 'return', refundedBy: { cash: 500_000 }, decidedRefund };
  await manager.push(sale('sold', 1, { payment_method: 'mobile_money', payment_ref }), {
    ...refund,
    payload: { ...refund.payload, transaction: waiting },
  });
  const decision = { ...waiting, payment_method: 'cash', metadata };
  // The operation gets an id of its own, so it is not taken for a repeat of the first push, while
  // the transaction inside it is the same.
  await manager.push({ ...refund, id: 'decision', payload: { ...refund.payload, transaction: decision } });
  expect((await cloud.row('transactions', transaction.id)).metadata).toMatchObject({
    refundedBy: { cash: 3200 },
    decidedRefund: { ...decidedRefund, cents: 3200 },
  });
});

// The order names no customer, so the 6000 from the wallet cannot go onto an account. If the void
// says that it gave the money back, nothing is open. Otherwise one issue remains for somebody to
// settle.
test.each([
  ['had heard of it', { cash: 6000 }, 0],
  ['had not', {}, 1],
])('what a wallet has paid for nobody known waits for somebody where the till of a void %s', async (_, back, open) => {
  await cashier.push(sale('order', 5, AT_DOOR));
  await payByWallet(cashier, 6000, { sale_id: 'order' });
  await manager.push(sale('order', 5, { ...AT_DOOR, ...voided(ago(0), back) }));
  await pass(1);
  await cashier.push();
  const { issues } = await manager.succeed('GET', `/stores/${manager.storeId}/commerce/reconciliation-issues`);
  expect(issues).toHaveLength(open);
});

// A third of 9600 is exactly 3200, so 3201 is cut by one. A third of 100 is 33.33, which may be
// rounded up to 34, but 35 is cut to 34.
test.each([
  ['as much as it cost', 9600, 3200, 3200],
  ['no pesewa more', 9600, 3201, 3200],
  ['a third that was rounded up', 100, 34, 34],
  ['no more than that', 100, 35, 34],
])('one of three bags brings back %s', async (_, total_cents, asked, cents) => {
  await cashier.push(sale('sold', 3, { total_cents }));
  expect(await areTaken(manager, returnOf('sold', 1, { total_cents: -asked }))).toEqual([true]);
  // The drawer keeps the price less what the bag may bring back, for instance 100 - 34 = 66.
  expect(inDrawer('sold')).toBe(total_cents - cents);
});

test.each([
  ['what is still owed', [], false],
  ['nothing any more, as all goods came back meanwhile: somebody must give it back', [returnOf('order', 5)], true],
])('a wallet that the customer approves late has paid %s', async (_, meanwhile, flagged) => {
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  const wallet = { phone: '0244000000', channel: 'mtn', amount_cents: 16_000, sale_id: 'order' };
  // The number is verified first, because the request for payment carries the proof that this
  // returns.
  const proof = await cashier.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  const asked = { ...wallet, registration_proof: proof.registration_proof };
  const { payment_ref } = await cashier.succeed('POST', '/payments/direct-receive', asked);
  // The goods come back after the wallet was asked and before the customer approves, so the
  // payment arrives for an order that no longer needs it.
  expect(await areTaken(manager, ...meanwhile)).toEqual(meanwhile.map(() => true));
  await cloud.advanceClock(HOUR_MS);
  await cashier.succeed('GET', `/payments/verify/${payment_ref}`);
  // The charge succeeds in both cases, since the money did arrive. Only the flag shows that it has
  // no debt left to pay.
  expect(await cloud.row('charges', payment_ref)).toMatchObject({ status: 'success', flagged });
  // The late money is not turned into store credit on its own, so the account stays at 0 even
  // where the charge is flagged.
  expect(await owed()).toBe(0);
});

describe('a void of a cancelled order', () => {
  const CENTS = 5 * 3200;

  test.each([
    ['a manager, who had not heard of that', 'manager', 0, 0],
    ['a cashier, who may not do that', 'cashier', CENTS, -CENTS],
  ])('an order that was paid and cancelled is voided by %s', async (_, who, cash, credit) => {
    const before = await owed();
    await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
    // The time of the void is taken before the cancellation, although the void is pushed after it.
    // That makes it the act of a till that had not heard.
    const voidedAt = ago(0);
    await pass(1);
    await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    // Cancelling leaves the cash in the drawer and gives the customer the same 16,000 as store
    // credit.
    expect([inDrawer('order'), (await owed()) - before]).toEqual([CENTS, -CENTS]);

    const till = who === 'manager' ? manager : cashier;
    await till.push(sale('order', 5, { ...AKUA, outcome: 'voided', ...voided(voidedAt, { cash: CENTS }) }));
    // Several days go by, so that a late correction or message would have shown up before the
    // final check.
    await pass(4 * 24);
    await manager.push();
    // The manager's void moves 16,000 out of the drawer and takes the credit back. The cashier's
    // changes neither, so the state after the cancellation stands. In both cases no message is
    // left.
    expect([inDrawer('order'), (await owed()) - before, await messages()]).toEqual([cash, credit, []]);
  });
});

test.each(['the void', 'the other'])(
  'of an order that was cut, one till has found nothing, and another voids it unheard: both payouts count, %s first',
  async (first) => {
    await cashier.push(sale('order', 5, { ...AKUA, ...LATER }));
    // Measured after the sale, so that the final difference holds the payouts alone.
    const paid = inDrawers();
    await pass(1);
    const items = [{ id: 'order-line', quantity: 3 }];
    await manager.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
    // The manager's till learns of the cut to three bags, and so it hands back 9600 rather than
    // 16,000.
    await manager.pull();
    // 64.00 are store credit, so 96.00 go back.
    const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 0 }], decidedAt: ago(0) };
    const findNothing = () =>
      manager.push(change('order', { short_supply_goods_cents: 9600, metadata: { shortPick } }));
    const owner = await cloud.signIn('abena');
    // The owner's till still has the order with five bags and pays out the full 16,000.
    const voidAll = () => owner.push(sale('order', 5, { ...AKUA, ...LATER, ...voided(ago(0), { cash: 16_000 }) }));
    for (const deed of first === 'the void' ? [voidAll, findNothing] : [findNothing, voidAll]) {
      await deed();
      // A minute between the two keeps them in a clear order, so that each case really tests its
      // own sequence.
      await cloud.advanceClock(60_000);
    }
    // Both tills did hand out cash, so the drawer lacks 16,000 + 9600 = 25,600, more than the sale
    // ever brought. Whichever came second must not be dropped or cut.
    expect(inDrawers() - paid).toBe(-16_000 - 9600);
  },
);

test('whoever finds nothing of an order hands back no cash that a wallet has paid, though it had gone back before', async () => {
  await cashier.push(sale('order', 5, AT_DOOR));
  await payByWallet(cashier, 16_000, { sale_id: 'order' });
  // Two tills report the same finding one after the other. The second comes when the money has
  // already gone back, and it must not be read as cash from the drawer.
  for (const till of [manager, rep]) {
    const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 0 }], decidedAt: ago(0) };
    expect(await areTaken(till, change('order', { metadata: { shortPick } }))).toEqual([true]);
    await cloud.advanceClock(60_000);
  }
  // The wallet's 16,000 never was in the drawer, so neither report may make it negative.
  expect(inDrawer('order')).toBe(0);
});

describe('no more goes back than the goods that are in stock again have cost', () => {
  const EXCHANGE = { payment_method: 'replacement', metadata: { type: 'return' } };
  const WAITS = {
    payment_method: 'finance_review',
    metadata: { type: 'return', refundedBy: { finance_review: 16_000 } },
  };
  // Builds a refund that says it was paid one way and then decided another way, each time for the
  // full 16,000. Counting both would give back 32,000.
  const giving = (way: string, decided: string) => ({
    refundedBy: { [way]: 16_000 },
    decidedRefund: { at: ago(0), way: decided, cents: 16_000 },
  });
  const back = (more: JsonRecord = {}) => returnOf('sold', 5, { id: 'back', ...AKUA, ...more });
  const credit = (id = 'back') => ledgerRow('credit', -16_000, { id, transaction_id: 'back' });
  // Updates the return that is already stored, and carries only the transaction without its goods.
  const decide = (transaction: JsonRecord) =>
    operation('transactions', { transaction: { id: 'back', ...transaction } }, 'update');

  // The number is how many bags count as returned, for the money and for the shelf alike. An
  // exchange gives 0 for both, even if its row claims cash or credit, until somebody decides to
  // pay for it. Then it counts as a return of five.
  test.each<[string, number, () => Parameters<typeof areTaken>[1][]]>([
    ['a return', 5, () => [back()]],
    ['an exchange', 0, () => [back({ ...EXCHANGE, total_cents: 0 })]],
    ['an exchange that gives cash', 0, () => [back({ metadata: { type: 'return', refundMethod: 'replacement' } })]],
    [
      'an exchange that gives store credit',
      0,
      () => [back({ ...EXCHANGE, metadata: { type: 'return', refundedBy: { store_credit: 16_000 } } }), credit()],
    ],
    [
      'an exchange that somebody decides to pay for',
      5,
      () => [
        back(WAITS),
        decide({ ...EXCHANGE, metadata: { ...giving('cash', 'cash'), refundMethod: 'replacement' } }),
      ],
    ],
    [
      'a refund for missing goods, of a sale that was taken home',
      0,
      () => [back({ id: shortRefundIdForSale('sold') })],
    ],
    [
      'store credit, and cash by a decision',
      5,
      () => [back({ metadata: { type: 'return', ...giving('store_credit', 'cash') } }), credit()],
    ],
    [
      'store credit by a return, and once more by its decision',
      5,
      () => [
        back(WAITS),
        decide({ payment_method: 'store_credit', metadata: giving('store_credit', 'store_credit') }),
        credit(decidedRefundCreditId('back')),
        credit(),
      ],
    ],
  ])('%s', async (_, bags, rows) => {
    await cashier.push(sale('sold', 5, AKUA), ofSale('sold', -5));
    await pass(1);
    // Taken after the sale, so only what the rows of the case do is measured.
    const [cash, account, shelf] = [inDrawers(), await owed(), await stock()];
    await manager.push(...rows());
    await pass(1);
    await manager.push();
    // Adds the cash that left the drawer to the credit that the account gained. Money given twice
    // by different ways shows up here, as 32,000 instead of 16,000.
    const gone = cash - inDrawers() + account - (await owed());
    expect([gone, (await stock()) - shelf]).toEqual([bags * 3200, bags]);
  });
});

test.each([
  ['nothing', 0],
  ['a pesewa', 1],
  ['a part', 6000],
  ['a cheque', 16_000, 'cheque'],
  ['all of it in store credit', 16_000, 'credit'],
  ['a part in store credit', 6000, 'credit'],
])(
  'cash that goes back for goods has left the drawer, though a colleague was paid %s for them unheard',
  async (_, first, type = 'payment') => {
    await cashier.push(saleOnAccount('order', 5), ledgerRow('debit', 16_000, { transaction_id: 'order' }));
    const before = inDrawers();
    // Each kind of payment settles the order in its own way: store credit through its own
    // operation, a cheque with a share that is still pending, and cash with a plain one.
    const shareOf = (id: string, cents: number) =>
      id === 'credit'
        ? operation('use_credit_allocations', { ...AKUA, sale_id: 'order', amount_cents: cents })
        : allocation(id, 'order', cents, id === 'cheque' ? { status: 'pending' } : {});
    const paid = (id: string, cents: number) => [
      ledgerRow(id === 'cheque' ? id : 'payment', -cents, { id }),
      shareOf(id, cents),
    ];
    // The rep's payment goes in first, and the manager's till then records the full 16,000 without
    // knowing of it. With 0 there is nothing to push.
    if (first > 0) expect(await areTaken(rep, ...paid(type, first))).toEqual([true, true]);
    const back = returnOf('order', 5, { payment_method: 'cash' });
    expect(await areTaken(manager, ...paid('rest', 16_000), back)).toEqual([true, true, true]);
    // A cheque that has not cleared puts nothing into the drawer, so it does not raise the
    // expected cash.
    const inCash = type === 'cheque' ? 0 : first;
    // With 6000 paid before, the drawer gains 6000 + 16,000 - 16,000 = 6000, and the customer has
    // as much to their credit. Subtracting from 0 avoids -0, which toEqual does not accept as
    // equal to 0.
    expect([inDrawers() - before, await owed()]).toEqual([inCash, 0 - inCash]);
  },
);
