// Whoever has goods of the shop has paid for them, or owes them, or somebody reads of it.

import { describe, expect, test } from 'vitest';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  giveAway,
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
import { DEMO_PEOPLE, demoCustomerId } from '#tests/cloud.ts';
import {
  AKUA,
  AT_DOOR,
  change,
  delivered,
  LATER,
  ledgerRow,
  ofSale,
  operation,
  RICE,
  sale,
  saleOnAccount,
  shortRefundOf,
} from '../testing/operations.ts';

test.each([
  ['after', false],
  ['before', true],
])(
  'whoever has bought on account owes that, though somebody puts it on another account %s it came',
  async (_, isFirst) => {
    const kofi = { customer_id: demoCustomerId('kofi') };
    const before = [await owed(), await owed(kofi.customer_id)];
    const rows = [saleOnAccount('sold', 5, kofi), ofSale('sold', -5)];
    // It names no customer, so it lands on the account that `ledgerRow` takes by default, which is
    // not the buyer's.
    const debt = ledgerRow('debit', 16_000, { transaction_id: 'sold' });
    await manager.push(...(isFirst ? [debt, ...rows] : [...rows, debt]));
    await pass(1);
    await manager.push();
    // Both accounts end 16,000 higher: the stray debit stays where it was put, and the buyer owes
    // 5 × 3200 all the same.
    expect([await owed(), await owed(kofi.customer_id)]).toEqual(before.map((cents) => cents + 16_000));
  },
);

describe('an order of nobody', () => {
  const ON_ACCOUNT = { ...LATER, payment_method: 'on_account', payment_status: 'pending' };

  const IN_PART = { metadata: { ...LATER.metadata, isPartial: true, amountReceivedCents: 100 } };

  test.each([
    ['at the door', AT_DOOR, ['delivered', 16_000]],
    ['on account', ON_ACCOUNT, ['placed', 0]],
    ['by cheque', { ...ON_ACCOUNT, payment_method: 'cheque' }, ['delivered', 16_000]],
    ['in part', IN_PART, ['placed', 100]],
  ])(
    'an order of nobody, to be paid %s, goes out only with its money, whatever its till says',
    async (_, how, then) => {
      await pass(50);
      // Taken before the order comes, so that the 100 paid in part shows up in the difference.
      const before = inDrawers();
      // With its payment a till sends the whole order, as it stands by then.
      const metadata = { fulfillmentStatus: 'delivered', stockCapturedAt: ago(0), deliveredAt: ago(0) };
      await areTaken(rep, sale('order', 5, how), ofSale('order', -5));
      // By itself the delivery waits, for no full payment has come. The order sent again is taken
      // in each case, but that alone does not hand it over: on account it stays placed with
      // nothing in the drawer, and in part it stays placed with its 100.
      expect(await outcomes(rep, delivered('order'), sale('order', 5, { metadata }))).toEqual(['waits', 'taken']);
      const { fulfillment_status } = await cloud.row('sales', 'order');
      expect([fulfillment_status, inDrawers() - before]).toEqual(then);
    },
  );
});

describe('a cheque that came ahead of its order', () => {
  // The id is fixed, so the later updates to cleared and bounced change this same row and add no
  // second payment.
  const cheque = (status: string) =>
    ledgerRow('cheque', -16_000, { id: 'cheque', transaction_id: 'order', cheque_details: { status } });

  test.each([
    ['behind its order', false],
    ['ahead of its order', true],
  ])('a cheque that comes %s pays that once, and leaves it owed if it bounces', async (_, isAhead) => {
    const rows = [sale('order', 5, { ...AT_DOOR, ...AKUA }), cheque('pending')];
    await cashier.push(...(isAhead ? rows.reverse() : rows));
    await manager.push({ ...cheque('cleared'), operation: 'update' });
    const handedOver = [change('order', { fulfillment_status: 'packed' }), ofSale('order', -5), delivered('order')];
    // None of these waits, unlike the delivery of an order of nobody above: the cheque stands for
    // the money, whichever of the two came first.
    expect(await outcomes(rep, ...handedOver)).toEqual(['taken', 'taken', 'taken']);
    await pass(80);
    // This row has nothing to do with the order. It brings a request after the wait, in which the
    // cloud can do what has fallen due.
    await manager.push(operation('customers', { name: 'Somebody' }));
    // The order's 16,000 and the cheque's -16,000 even out. Were the cheque counted twice, this
    // would be -16,000.
    expect(await owed()).toBe(0);
    await manager.push({ ...cheque('bounced'), operation: 'update' });
    await pass(1);
    await manager.push(operation('customers', { name: 'Somebody else' }));
    expect(await owed()).toBe(16_000);
  });
});

describe('store credit of the walk-in customer', () => {
  test.each([
    ['a customer with an account', AKUA.customer_id, true],
    ['the walk-in customer', demoCustomerId('walkin'), false],
  ])('who pays the rest of what a wallet buys with store credit: %s', async (_, customer_id, isTheirs) => {
    // What they had left here, or of the walk-in customer the payment of somebody's order.
    const order = sale('order', 5, { ...AT_DOOR, customer_id });
    await cashier.push(...(isTheirs ? [] : [order]));
    // The same sum means two things. Without a sale it is credit that the customer may spend; with
    // one it has paid for that order, and must not buy a second lot of goods.
    await cashier.push(ledgerRow('payment', -16_000, { customer_id, transaction_id: isTheirs ? null : 'order' }));
    const before = await stock();

    await cloud.configure({ wallet_outcomes: true });
    const wallet = { phone: '0244000001', channel: 'mtn', amount_cents: 1 };
    // The number has to be verified first, as the payment below sends along the proof that this
    // returns.
    const { registration_proof } = await cashier.succeed('POST', '/payments/direct-receive/verify-number', wallet);
    const items = [{ id: 'line', product_id: RICE, quantity: 5, unit_price_cents: 3200, subtotal_cents: 16_000 }];
    const cart = { customer_id, items, sale_total_cents: 16_000 };
    const { status } = await cashier.call('POST', '/payments/direct-receive', {
      ...wallet,
      registration_proof,
      ...cart,
    });
    expect([status, before - (await stock())]).toEqual(isTheirs ? [200, 5] : [409, 0]);

    await pass(80);
    await manager.push(operation('customers', { name: 'Somebody' }));
    // The wallet pays 1 and store credit the other 15,999 of 16,000, so -1 is left of the -16,000
    // on the account.
    if (isTheirs) expect([await owed(), await messages()]).toEqual([-1, []]);
  });
});

describe('goods that were never missing', () => {
  // It moves no money, hence the total of 0, and only takes the price of the missing bags off the
  // debt: 5 bags are 16,000.
  const cleared = (bags: number) => ({
    ...AKUA,
    total_cents: 0,
    metadata: { type: 'return', outstandingReductionCents: bags * 3200 },
  });

  // In the second case the refund calls all 10 bags missing, yet the stock row takes all 10 off
  // the shelf. What left the shelf decides, so 32,000 is still owed, not 0.
  test.each([
    [
      'half of it was missing',
      5,
      { shortPick: { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 5 }] } },
      5,
    ],
    ['nothing was', 10, undefined, 10],
  ])('an order on account is owed as it was handed over, where %s', async (_, missing, metadata, packed) => {
    await pass(50);
    const [before, onShelf] = [await owed(), await stock()];
    const taken = await areTaken(
      rep,
      saleOnAccount('order', 10, LATER),
      ...(metadata ? [change('order', { metadata })] : []),
      shortRefundOf('order', missing, cleared(missing)),
      ofSale('order', -packed),
      change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
      delivered('order'),
    );
    // No row is refused, so the debt has to come right from what was stored, not by keeping the
    // refund out.
    expect(taken).not.toContain(false);
    await pass(96);
    await cashier.push();
    expect(onShelf - (await stock())).toBe(packed);
    // 96 hours are more than the 84 of `SETTLED_WITHIN_MS`, so a sale that did not come out even
    // would have been told of by now. Word of the short packing itself may come.
    expect((await messages()).filter(({ type }) => type !== 'packed_short')).toEqual([]);
    expect((await owed()) - before).toBe(packed * 3200);
  });
});

describe('orders that were handed on', () => {
  test.each([
    ['its seller', DEMO_PEOPLE.yaw.id],
    ['the owner', DEMO_PEOPLE.abena.id],
    ['nobody who works here', 'nobody'],
  ])('goods that nobody has paid for are read about, where the order was given to %s', async (_, cashier_id) => {
    await pass(50);
    await giveAway('order', change('order', { cashier_id }));
    // What only the first upload notes still has its 84 hours to wait, and comes out with the
    // second.
    for (const _ of [1, 2]) {
      await pass(96);
      await cashier.push();
    }
    expect((await messages()).map(({ type }) => type)).toContain('unpaid_goods');
  });
});

test('an order of nobody that a wallet has paid has not brought too little', async () => {
  await cashier.push(sale('order', 5, AT_DOOR));
  await payByWallet(cashier, 16_000, { sale_id: 'order' });
  const times = { stockCapturedAt: ago(0), deliveredAt: ago(0) };
  expect(await areTaken(manager, ofSale('order', -5), delivered('order', times))).toEqual([true, true]);
  await pass(90);
  await cashier.push();
  // The wallet's 16,000 covers the goods in full. `BY_PROVIDER` adds whatever part of it the money
  // book lacks, so nothing is left over to tell of once the 84 hours are up.
  expect(await readBy(manager, 'unpaid_goods')).toEqual([]);
});
