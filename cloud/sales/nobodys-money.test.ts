// Sales that name a customer who has yet to come, or who has no account: nothing that an account holds pays for them.

import { describe, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { returnClearedDebtId, voidReversalIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { moneyBack } from '#lib/trade/money/money-back.ts';
import { ON_TERMINAL_SLIP } from '#lib/trade/money/movements.ts';
import type { JsonRecord } from '#lib/values.ts';
import { ago, cashier, cloud, inDrawer, inDrawers, manager, messages, outcomes, owed, pass, rep } from '#tests/adum.ts';
import { demoCustomerId } from '#tests/cloud.ts';
import {
  AKUA,
  AT_DOOR,
  allocation,
  change,
  delivered,
  LATER,
  ledgerRow,
  ofSale,
  operation,
  returnOf,
  sale,
  saleOnAccount,
  voided,
} from '../testing/operations.ts';
import { saleMoney } from './sale-money.ts';

describe('payments', () => {
  // Five of these goods cost 16,000, and each row splits that sum differently: all by a ledger
  // payment, all by the settle-cash call, or 15,900 by the payment and the last 100 by the call.
  // The drawer must end at the same 16,000 each time.
  test.each([
    ['by a payment of theirs', 16_000, false],
    ['by the call', 0, true],
    ['by a payment of theirs, and the rest by the call', 15_900, true],
  ])('a customer who comes after their order was paid %s has no store credit of that', async (_, cents, isCalled) => {
    // The id is new, so the sale and the payment name a customer with no row yet. The order of
    // steps matters: the customer must be pushed last, under this same id, for the test to show
    // what they find on their account.
    const customer_id = newSyncUuid();
    await outcomes(cashier, sale('order', 5, { ...AT_DOOR, customer_id }));
    if (cents > 0) await outcomes(cashier, ledgerRow('payment', -cents, { customer_id, transaction_id: 'order' }));
    if (isCalled) await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
    const customer = operation('customers', { id: customer_id, name: 'Efua', phone: '+233244000111' });
    expect(await outcomes(cashier, customer)).toEqual(['taken']);
    // Payments are negative in the ledger, so a balance below zero would be store credit. Zero
    // here means the 16,000 was used up by the order and not counted a second time in the
    // customer's favour.
    expect([await owed(customer_id), inDrawer('order')]).toEqual([0, 16_000]);
  });
});

describe('store credit', () => {
  test.each([
    ['of goods taken home', { metadata: { creditApplied: 15_900, isPartial: true, amountReceivedCents: 0 } }],
    ['of an order', { ...AT_DOOR, metadata: { ...LATER.metadata, creditApplied: 15_900 } }],
    ['of a part payment', { metadata: { isPartial: true, amountReceivedCents: 6000 } }],
  ])('store credit of a customer who never comes has paid nothing %s', async (_, said) => {
    // What each row says is spread last, so it wins over the defaults of the sale. Its metadata
    // claims that credit or a part payment covers some of the price, but no ledger row backs such
    // credit.
    await cashier.push(sale('sold', 5, { customer_id: newSyncUuid(), ...said }));
    await cashier.succeed('POST', '/payments/sales/sold/settle-cash', {});
    // Time moves on and an unrelated customer is pushed before the drawer is read, so the result
    // must hold after the wait and a later write, not just straight after the call.
    await pass(80);
    await cashier.push(operation('customers', { ...AKUA, name: 'Somebody else', phone: '+233244000119' }));
    expect(inDrawer('sold')).toBe(16_000);
  });
});

test('store credit that a customer never had is owed, also where the rest was paid at the door', async () => {
  // The till claims 15,900 of credit on a sale of 16,000 that it calls completed. With no credit
  // behind the claim, 15,900 becomes debt and the remaining 100 is cash in the drawer.
  const metadata = { ...LATER.metadata, creditApplied: 15_900 };
  await cashier.push(sale('order', 5, { ...AKUA, payment_method: 'cod', payment_status: 'completed', metadata }));
  await pass(1);
  // A push without operations still reaches the cloud after the wait, so what is expected below
  // does not depend on new data from the till.
  await cashier.push();
  expect([await owed(), inDrawer('order')]).toEqual([15_900, 100]);
});

test.each([
  ['none where they had none', 0, false],
  ['none where they had none, and are somebody who is known', 0, true],
  ['what they had', 16_000, false],
])(
  'of store credit that has paid a sale, its void gives a customer who comes only then %s',
  async (_, had, isKnown) => {
    // Both ids stand for one person in the known case: `other` is pushed first with the same
    // phone, and `customer_id` follows at the end. That is why the balance is then read from
    // `other`.
    const [customer_id, other, phone] = [newSyncUuid(), newSyncUuid(), '+233244000111'];
    if (isKnown) await cashier.push(operation('customers', { id: other, name: 'Efua', phone }));
    const spent = { customer_id, transaction_id: 'sold', cause: 'credit_spent' };
    // Where there was credit, a payment of -16,000 that names no sale creates it and a debit of
    // 16,000 spends it on the sale, so the two cancel out before the void. Without credit, the
    // sale's metadata makes the claim alone.
    const rows = had > 0 ? [ledgerRow('payment', -had, { customer_id }), ledgerRow('debit', had, spent)] : [];
    await cashier.push(sale('sold', 5, { customer_id, metadata: { creditApplied: 16_000 } }), ...rows);
    const back = { id: voidReversalIdForSale('sold', 'creditApplied'), customer_id, cause: 'sale_voided' };
    // The void and its reversal of -16,000 are pushed in both situations, as a till would do that
    // believes the credit was real. With no credit spent, that reversal must leave the customer
    // nothing.
    await manager.push(
      sale('sold', 5, { customer_id, outcome: 'voided', ...voided(ago(0), { store_credit: 16_000 }) }),
      ledgerRow('adjustment', -16_000, back),
    );
    await pass(1);
    await cashier.push();
    await cashier.push(operation('customers', { id: customer_id, name: 'Efua', phone }));
    // Subtracting from zero matters for the rows where `had` is 0: `-had` would be negative zero,
    // which `toBe` tells apart from 0. With 16,000 the result is -16,000, the credit given back.
    expect(await owed(isKnown ? other : customer_id)).toBe(0 - had);
  },
);

describe('a payment for several orders', () => {
  // Packing comes first, then the stock movement of five pieces, then delivery. The outcomes come
  // back in that order, so a caller can tell which step was refused.
  const handOver = (id: string) =>
    outcomes(rep, change(id, { fulfillment_status: 'packed' }), ofSale(id, -5), delivered(id));

  test.each([
    ['one payment of a customer who never comes', newSyncUuid(), 1],
    ['one payment of the walk-in customer', demoCustomerId('walkin'), 1],
    ['a payment for each', newSyncUuid(), 2],
    ['a payment of the walk-in customer for each', demoCustomerId('walkin'), 2],
  ])('what was delivered is expected in the drawer, for %s', async (_, customer_id, payments) => {
    // Drawers may already hold money from the setup, so the total is taken first and the tests
    // compare the difference.
    const before = inDrawers();
    const pay = (order: string) => ledgerRow('payment', -16_000, { customer_id, transaction_id: order });
    // The first payment is kept in a variable because the allocation below needs its id. In the
    // single-payment rows those 16,000 have already paid for order `a` when they are allocated to
    // `b` as well.
    const first = pay('a');
    await cashier.push(sale('a', 5, { ...AT_DOOR, customer_id }), first);
    expect(await handOver('a')).toEqual(['taken', 'taken', 'taken']);
    const second = payments === 2 ? pay('b') : allocation(first.payload.id, 'b', 16_000, { customer_id });
    await cashier.push(sale('b', 5, { ...AT_DOOR, customer_id }), second);
    // Unlike for `a`, the outcomes are not checked here, since refusing the delivery of `b` is a
    // valid result.
    await handOver('b');
    await pass(80);
    await cashier.push(operation('customers', { name: 'Somebody else', phone: '+233244000119' }));
    // Either the second order is not handed over, or its cash is expected too.
    const orders = await Promise.all(['a', 'b'].map((id) => cloud.row('sales', id)));
    const isOut = orders.filter(({ fulfillment_status }) => fulfillment_status === 'delivered');
    // One delivered order must have brought 16,000 and two must have brought 32,000. Goods that
    // left against money counted twice would make the drawer fall short of this.
    expect(inDrawers() - before).toBe(isOut.length * 16_000);
  });
});

describe('a cancelled order', () => {
  const BY_CREDIT = { metadata: { ...LATER.metadata, creditApplied: 16_000 } };

  test.each([
    ['at the door', AT_DOOR],
    ['at once', {}],
  ])('a cancelled order gives back no store credit that its customer never had, to be paid %s', async (_, how) => {
    const customer_id = newSyncUuid();
    // `BY_CREDIT` comes after `how`, so its metadata replaces that of the order at the door and
    // the claim of 16,000 in credit is there in both rows.
    await cashier.push(sale('order', 5, { ...how, ...BY_CREDIT, customer_id }));
    await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    const customer = operation('customers', { id: customer_id, name: 'Efua', phone: '+233244000111' });
    expect(await outcomes(cashier, customer)).toEqual(['taken']);
    await pass(1);
    await cashier.push(operation('customers', { name: 'Somebody else' }));
    // Had the cancellation trusted the claim in the metadata, the customer would arrive to a
    // balance of -16,000.
    expect(await owed(customer_id)).toBe(0);
  });

  test('a cancelled order gives back the store credit that has paid it', async () => {
    // This payment names no order, so it is free store credit. The balance goes from -16,000 to 0
    // when the debit spends it, and back to -16,000 when the order is cancelled.
    await cashier.push(ledgerRow('payment', -16_000));
    const spent = ledgerRow('debit', 16_000, { transaction_id: 'order', cause: 'credit_spent' });
    await cashier.push(sale('order', 5, { ...BY_CREDIT, ...AKUA }), spent);
    expect(await owed()).toBe(0);
    await manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    expect(await owed()).toBe(-16_000);
  });
});

describe('a payment ahead of its sale', () => {
  const PAID = { ...AKUA, payment_method: 'cod', payment_status: 'completed' };
  // A function rather than a row, so that each case builds its own payment when it runs instead of
  // sharing one made while the tests are being declared.
  const payment = () => ledgerRow('payment', -16_000, { transaction_id: 'sold' });

  test.each([
    ['goods taken home, whose payment came first', [payment, () => sale('sold', 5, PAID)]],
    ['an order whose payment came first', [payment, () => sale('sold', 5, { ...PAID, ...LATER })]],
    [
      'an order whose payment came first, and the rest by a row',
      [
        () => ledgerRow('payment', -15_900, { transaction_id: 'sold' }),
        () => sale('sold', 5, { ...AT_DOOR, ...AKUA }),
        () => sale('sold', 5, { ...AT_DOOR, ...AKUA, payment_status: 'completed' }),
      ],
    ],
    ['an order whose payment came after it', [() => sale('sold', 5, { ...AT_DOOR, ...AKUA }), payment]],
    ['goods taken home and paid at once', [() => sale('sold', 5, PAID)]],
  ])('a payment that has paid for %s is no store credit besides', async (_, rows) => {
    // Rows are pushed one at a time because their order of arrival is what the cases differ in. In
    // the case with three rows, 15,900 comes first, then the unpaid order, then the same order as
    // completed, which accounts for the last 100.
    for (const row of rows) expect(await outcomes(cashier, row())).toEqual(['taken']);
    await cashier.push(ofSale('sold', -5));
    expect([await owed(), inDrawer('sold')]).toEqual([0, 16_000]);
  });
});

describe('credit of the walk-in customer', () => {
  const handOver = (id: string) =>
    outcomes(rep, change(id, { fulfillment_status: 'packed' }), ofSale(id, -5), delivered(id));

  test.each([
    ['the walk-in customer', demoCustomerId('walkin'), 'credit'],
    ['a customer who never comes', newSyncUuid(), 'credit'],
    ['the walk-in customer, who pays again', demoCustomerId('walkin'), 'payment'],
    ['Akua, who has paid ahead', demoCustomerId('akua'), 'paid ahead'],
  ])('money that has paid one order pays no other, of %s', async (_, customer_id, way) => {
    const before = inDrawers();
    // With null the payment belongs to no order and remains as credit, which is how the customer
    // who paid ahead gets 16,000 to spend on `b`.
    const pay = (transaction_id: string | null) => ledgerRow('payment', -16_000, { customer_id, transaction_id });
    await cashier.push(sale('a', 5, { ...AT_DOOR, customer_id }), pay('a'));
    expect(await handOver('a')).toEqual(['taken', 'taken', 'taken']);
    if (way === 'paid ahead') await cashier.push(pay(null));
    await cashier.push(sale('b', 5, { ...AT_DOOR, customer_id }));
    if (way === 'payment') await cashier.push(pay('b'));
    else {
      const use = operation('use_credit_allocations', { customer_id, sale_id: 'b', amount_cents: 16_000 });
      // Only the rows expected to fail send this debit: it claims to spend 16,000 of credit,
      // though the one payment so far went to order `a`. The customer who paid ahead needs no such
      // row here.
      if (way === 'credit') await cashier.push(ledgerRow('debit', 16_000, { customer_id, transaction_id: 'b' }));
      await cashier.push({ ...use, retry_count: 2 });
    }
    await handOver('b');
    const orders = await Promise.all(['a', 'b'].map((id) => cloud.row('sales', id)));
    const isOut = orders.filter(({ fulfillment_status }) => fulfillment_status === 'delivered');
    // In the credit rows `b` must stay undelivered. A second payment, or money paid ahead, is new
    // money, so there both orders go out and 32,000 is expected.
    expect(isOut.length).toBe(way === 'credit' ? 1 : 2);
    expect(inDrawers() - before).toBe(isOut.length * 16_000);
  });
});

describe('change that a walk-in left', () => {
  // The walk-in customer has no account, so nothing is left on it for others to spend.

  const WALK_IN = { customer_id: demoCustomerId('walkin') };

  test('change that a walk-in left with a sale goes back with its void, and pays for nothing else', async () => {
    const before = inDrawers();
    // The sale brings its price of 16,000 and the change left behind adds another 16,000. The void
    // therefore hands back 32,000, which returns the drawers to where they started.
    const change = ledgerRow('payment', -16_000, { ...WALK_IN, transaction_id: 'sold', cause: 'change_kept' });
    await cashier.push(sale('sold', 5, WALK_IN), change);
    // As the manager's till tells him.
    await manager.push(sale('sold', 5, { ...WALK_IN, outcome: 'voided', ...voided(ago(0), { cash: 32_000 }) }));
    await pass(1);
    await manager.push();
    expect(inDrawers()).toBe(before);

    await cashier.push(sale('order', 5, { ...AT_DOOR, ...WALK_IN }));
    // The payload is built as for an allocation, but the entity type is replaced, so the cloud
    // handles it as a use of credit. Its outcome is not checked; what counts is that the order
    // stays unpaid.
    const spent = { ...allocation('', 'order', 16_000, WALK_IN), entity_type: 'use_credit_allocations' };
    await outcomes(cashier, ledgerRow('debit', 16_000, { ...WALK_IN, transaction_id: 'order' }), spent);
    const { status } = await manager.call('PATCH', '/orders/order/status', { fulfillment_status: 'delivered' });
    // Delivery is refused with 409 because the change went back with the void and cannot pay for
    // this order. The drawers must not have moved either.
    expect([status, inDrawers()]).toEqual([409, before]);
  });
});

describe('what counts as cash meanwhile', () => {
  // Works out from the cloud's own rows what a void would hand back in cash, by the same functions
  // as the program. It gives 0 when the sale is not there.
  const cashBack = (): number => {
    const sold = cloud.cloud.db.get('sales', 'sold');
    return sold ? moneyBack(saleMoney(cloud.cloud, sold), 'void').cash : 0;
  };

  const somebody = () => operation('customers', { name: 'Somebody else' });

  test.each([
    ['on account of a customer who never came', 'nobody', 0, (more: JsonRecord) => [saleOnAccount('sold', 5, more)]],
    ['for cash', 'nobody', 16_000, (more: JsonRecord) => [sale('sold', 5, more)]],
    [
      'on account of a customer who comes only afterwards',
      'they',
      0,
      (more: JsonRecord) => [
        saleOnAccount('sold', 5, more),
        ledgerRow('debit', 16_000, { ...more, transaction_id: 'sold' }),
      ],
    ],
    [
      'of which a part was paid',
      'they',
      4000,
      (more: JsonRecord) => [
        sale('sold', 5, { ...more, metadata: { isPartial: true, amountReceivedCents: 4000 } }),
        ledgerRow('debit', 12_000, { ...more, transaction_id: 'sold' }),
      ],
    ],
  ])('a void hands back no more cash than goods %s had brought', async (_, come, brought, made) => {
    const customer_id = newSyncUuid();
    await cashier.push(...made({ customer_id }));
    await pass(80);
    await cashier.push(somebody());
    // The amount is read after the wait but before the void, and then passed to the void, so the
    // manager hands back just what the cloud says came in. In the part payment row that is 4000,
    // with 12,000 left as debt.
    const cash = cashBack();
    expect(cash).toBe(brought);
    await manager.push(sale('sold', 5, voided(ago(0), { cash })));
    await pass(1);
    await cashier.push(come === 'they' ? operation('customers', { id: customer_id, name: 'Efua' }) : somebody());
    expect(inDrawer('sold')).toBe(0);
  });

  test('cash that a void has handed back is out of the drawer, at a till that had not heard of the debt', async () => {
    await cashier.push(saleOnAccount('sold', 5, { customer_id: newSyncUuid() }));
    await pass(80);
    await cashier.push(somebody());
    // This void says that 16,000 in cash went back, although the sale was on account. The drawer
    // must still end at 0 rather than -16,000, so the goods have to count as having brought that
    // cash.
    await manager.push(sale('sold', 5, voided(ago(0), { cash: 16_000 })));
    await pass(1);
    await cashier.push(somebody());
    expect(inDrawer('sold')).toBe(0);
  });

  test.each([
    ['whose debt comes with them', false],
    ['whose debt was here', true],
  ])(
    'an order on account of a customer who comes after it was cancelled leaves them nothing, %s',
    async (_, isHere) => {
      const customer_id = newSyncUuid();
      // One row object serves both pushes. Where the debt was here already, the later push repeats
      // the same id and must not add another 16,000 to the account.
      const debt = ledgerRow('debit', 16_000, { customer_id, transaction_id: 'sold' });
      await cashier.push(saleOnAccount('sold', 5, { ...LATER, customer_id }), ...(isHere ? [debt] : []));
      await pass(80);
      await cashier.push(somebody());
      await manager.succeed('POST', '/orders/sold/cancel', { reason: 'Changed their mind' });
      await cashier.push(operation('customers', { id: customer_id, name: 'Efua' }), debt);
      await pass(1);
      await cashier.push(somebody());
      expect([await owed(customer_id), inDrawer('sold')]).toEqual([0, 0]);
    },
  );
});

describe('a wallet that pays a part', () => {
  test.each([
    ['a pesewa', 1, AKUA.customer_id],
    ['a pesewa, of nobody known', 1, newSyncUuid()],
    ['all of it', 16_000, AKUA.customer_id],
  ])('goods taken home, of which a wallet has paid %s, are paid for or owed', async (_, cents, customer_id) => {
    const payment_ref = await cloud.approveCharge('mobile_money', cents);
    const waiting = { payment_method: 'mobile_money', payment_status: 'pending', payment_ref, customer_id };
    await cashier.push(sale('sold', 5, waiting));
    await pass(80);
    await cashier.push(operation('customers', { name: 'Somebody else' }));
    // A customer without an account cannot owe anything that could be read here, so for them the
    // wallet and the drawer alone must cover the price: 1 from the wallet leaves 15,999 for the
    // drawer.
    const debt = customer_id === AKUA.customer_id ? await owed() : 0;
    expect(cents + inDrawer('sold') + debt).toBeGreaterThanOrEqual(16_000);
  });

  test.each([
    ['a pesewa and a little store credit', 1],
    ['all but a little store credit', 15_900],
  ])('an order that is delivered against %s is paid for or owed', async (_, cents) => {
    const payment_ref = await cloud.approveCharge('mobile_money', cents);
    // The order claims 100 of credit that no ledger row supports. In the second row 15,900 from
    // the wallet and this claim would seem to make up the full 16,000.
    const metadata = { ...LATER.metadata, creditApplied: 100 };
    const waiting = { payment_method: 'mobile_money', payment_status: 'pending', payment_ref, metadata };
    await cashier.push(sale('order', 5, { ...AKUA, ...waiting }));
    const out = await outcomes(
      rep,
      change('order', { fulfillment_status: 'packed' }),
      ofSale('order', -5),
      delivered('order'),
    );
    await pass(80);
    await cashier.push(operation('customers', { name: 'Somebody else' }));
    // Delivery is the last of the three operations, so its outcome tells whether the goods left.
    // If they did, wallet, drawer and debt must add up to at least 16,000; if not, the sum merely
    // may not be negative.
    const isOut = out.at(-1) === 'taken';
    expect(cents + inDrawer('order') + (await owed())).toBeGreaterThanOrEqual(isOut ? 16_000 : 0);
  });
});

describe('the card terminal', () => {
  // The brackets keep the sale's condition on both places. In SQLite `total` gives 0 where no row
  // matches, while `sum` would give null, so the comparison with a number always works.
  const TO_COUNT = `SELECT total(cents) FROM money_movements WHERE sale_id = 'sold' AND (place = 'drawer' OR ${ON_TERMINAL_SLIP})`;

  test.each([
    ['goods taken home by nobody known', newSyncUuid(), { ...AT_DOOR, metadata: {} }, 16_000],
    ['an order of nobody known', newSyncUuid(), AT_DOOR, 16_000],
    ['an order of the walk-in customer', demoCustomerId('walkin'), AT_DOOR, 16_000],
    ['an order without any debt', demoCustomerId('walkin'), AT_DOOR, 0],
  ])('what the card terminal has paid stays on its slip, or is told: %s', async (_, customer_id, how, debt) => {
    await cashier.push(sale('sold', 5, { ...how, customer_id }));
    await cashier.push(change('sold', { metadata: { card_paid_cents: 16_000 } }));
    // The card has already covered all 16,000, so this call must find nothing left to collect;
    // otherwise the count below would come to 32,000.
    await cashier.succeed('POST', '/payments/sales/sold/settle-cash', {});
    expect(cloud.cloud.db.number(TO_COUNT)).toBe(16_000);
    if (debt > 0) await cashier.push(ledgerRow('debit', debt, { customer_id, transaction_id: 'sold' }));
    const isTold = (await messages()).some(({ type }) => type === 'lost_money');
    // A debt that arrives late may move the money away from slip and drawer, but then a
    // `lost_money` message has to say so. Either result passes; a silent change does not.
    expect(isTold || cloud.cloud.db.number(TO_COUNT) === 16_000).toBe(true);
  });

  test('what the card terminal has paid stays on its slip, also where the order grows on its customer account', async () => {
    await cashier.push(sale('sold', 5, { ...AT_DOOR, ...AKUA }));
    await cashier.push(change('sold', { metadata: { card_paid_cents: 16_000 } }));
    await cashier.succeed('POST', '/payments/sales/sold/settle-cash', {});
    // Going from 5 to 10 pieces doubles the price to 32,000. The added 16,000 must not pull what
    // the card has paid off the slip.
    const edit = { items: [{ id: 'sold-line', quantity: 10 }], customer_confirmed: true };
    await manager.succeed('PATCH', '/orders/sold/booking', edit);
    expect(cloud.cloud.db.number(TO_COUNT)).toBe(16_000);
  });

  test.each([
    ['paid for', () => sale('sold', 5, { ...AT_DOOR, ...AKUA, payment_status: 'completed' })],
    ['called off', () => operation('order_cancellations', { sale_id: 'sold', reason: 'Changed their mind' })],
  ])('the slip of today shows what it has paid for an old order that is then %s', async (_, then) => {
    await cashier.push(sale('sold', 5, { ...AT_DOOR, ...AKUA }));
    await pass(9 * 24);
    // Both operations go in one push, nine days after the sale, with the card payment first so
    // that it is known when the order is completed or called off.
    await manager.push(change('sold', { metadata: { card_paid_cents: 16_000 } }), then());
    const slip = `SELECT substr(at, 1, 10) AS day, cents FROM money_movements WHERE sale_id = 'sold' AND ${ON_TERMINAL_SLIP}`;
    // The first ten characters of the time are its date. Exactly one row is expected, dated on the
    // day the card paid and not on the day of the sale.
    expect(cloud.cloud.db.all(slip)).toEqual([{ day: ago(0).slice(0, 10), cents: 16_000 }]);
  });
});

test.each<[string, JsonRecord, number]>([
  ['by card', { card_paid_cents: 10_000 }, 6000],
  ['in cash', { cash_paid_cents: 10_000 }, 16_000],
])('an order that nobody owes is paid once the rest of a part payment has come %s', async (_, metadata, cash) => {
  const before = inDrawers();
  // The order starts with 6000 paid in cash, so 10,000 is open. Paid by card, the drawer keeps
  // 6000; paid in cash, it rises to 16,000.
  const inPart = { ...LATER.metadata, isPartial: true, amountReceivedCents: 6000 };
  await cashier.push(sale('order', 5, { metadata: inPart }));
  const paid = { id: 'order', payment_status: 'completed', metadata };
  // For the card, the amount is first sent as a change of its own and then again with the
  // completed transaction. The check on `paidTwice` makes sure that this repetition is not taken
  // for a second payment.
  const details = metadata.card_paid_cents ? [change('order', { metadata })] : [];
  await manager.push(...details, operation('transactions', { transaction: paid }, 'update'));
  const { buyer_payment_status } = await cloud.row('sales', 'order');
  const { paidTwice } = (await cloud.row('transactions', 'order')).metadata;
  expect([buyer_payment_status, paidTwice, inDrawers() - before]).toEqual(['paid', undefined, cash]);
});

describe('goods that came back', () => {
  test.each([
    ['after the rest was paid', false],
    ['before anything came back', true],
  ])('goods that came back off a debt leave no store credit, with a customer who comes %s', async (_, isFirst) => {
    const customer = { customer_id: newSyncUuid() };
    const come = () => outcomes(cashier, operation('customers', { id: customer.customer_id, name: 'Efua' }));
    await cashier.push(sale('sold', 5, { ...customer, metadata: { isPartial: true, amountReceivedCents: 8000 } }));
    if (isFirst) {
      await come();
      await cashier.push(ledgerRow('debit', 8000, { ...customer, transaction_id: 'sold' }));
    }
    // Two of five pieces are worth 6400, and none of it is refunded in cash. It comes off the 8000
    // still open, which leaves 1600 to settle.
    const metadata = { type: 'return', refundedBy: { cash: 0 }, outstandingReductionCents: 6400 };
    const cleared = { ...customer, id: returnClearedDebtId('back'), transaction_id: 'sold', cause: 'goods_returned' };
    const back = returnOf('sold', 2, { ...customer, id: 'back', metadata });
    expect(await outcomes(manager, back, ledgerRow('adjustment', -6400, cleared))).toEqual(['taken', 'taken']);
    await cashier.succeed('POST', '/payments/sales/sold/settle-cash', {});
    if (!isFirst) await come();
    // The drawer holds the first 8000 and the remaining 1600. The 6400 for returned goods must not
    // appear as credit, whether the customer came before or after the return.
    expect([await owed(customer.customer_id), inDrawer('sold')]).toEqual([0, 9600]);
  });
});

describe('another outlet', () => {
  test.each([
    ['the same sale that never came', true],
    ['another one', false],
  ])('a payment lies in the drawer of its outlet, whoever names %s', async (_, isSame) => {
    const elsewhere = await cloud.signIn('kwabena', 'tafo');
    const [missing, other] = [newSyncUuid(), newSyncUuid()];
    const customer = { store_id: elsewhere.storeId, customer_id: newSyncUuid() };
    // The other outlet sends a payment of just 1 before the cashier's, naming either the same
    // absent sale or a different one. This first mention must not decide where the later 16,000
    // lies.
    const pesewa = { ...customer, type: 'payment', amount_cents: -1, transaction_id: isSame ? missing : other };
    await elsewhere.push(operation('credit_transactions', pesewa));
    await cashier.push(ledgerRow('payment', -16_000, { transaction_id: missing }));
    expect(inDrawer(missing)).toBe(16_000);
  });
});
