// What an order was packed without comes off its customer's debt, once and no more than that.

import { describe, expect, test } from 'vitest';
import { codBookingDebitIdForSale, codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { ago, areTaken, cashier, cloud, manager, messages, outcomes, owed, pass, readBy, rep } from '#tests/adum.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import {
  AKUA,
  AT_DOOR,
  change,
  delivered,
  LATER,
  ledgerRow,
  ofSale,
  sale,
  saleOnAccount,
  shortRefundOf,
  voided,
} from '../testing/operations.ts';

// These orders hold 5 bags at 3200 cents, 16,000 in all, and 4 of them get packed. What differs is
// whether the price ever stood on the account, and that decides whether the missing bag may lower
// the balance.
describe('money that never stood on the account', () => {
  // The pick names 4 bags and the second operation carries the same 4, so the two agree that one
  // bag is missing.
  const packedShort = [
    change('order', {
      fulfillment_status: 'packed',
      metadata: { shortPick: { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 4 }] } },
    }),
    ofSale('order', -4),
  ];

  // One bag of five is missing: 5 - 4 = 1, at 3200 cents. The id is derived from the order, so
  // whoever sends this credit for the same order names the same row.
  const creditForMissing = () =>
    ledgerRow('adjustment', -3200, { id: codShortSupplyCreditIdForSale('order'), transaction_id: 'order' });

  test('what was missing of an order that was paid and refunded is not given again as store credit', async () => {
    await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
    // The refund for the one bag has to be taken before the credit arrives, or the balance below
    // would prove nothing about giving it twice.
    expect(await outcomes(rep, ...packedShort, shortRefundOf('order', 1, AKUA))).toEqual(['taken', 'taken', 'taken']);
    // Whether this push is taken is left open here; the test holds the balance to 0, where a
    // credit that counted would leave -3200.
    await cashier.push(creditForMissing());
    expect(await owed()).toBe(0);
  });

  test('what was missing of an order that was paid at the door, and never stood on the account, is no store credit', async () => {
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    await rep.push(...packedShort);
    // The cash is settled before the credit comes, and no debit was ever pushed, so there is no
    // debt that the credit could lower.
    await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
    await cashier.push(creditForMissing());
    expect(await owed()).toBe(0);
  });

  test('what was missing of an order on account comes off its debt', async () => {
    await cashier.push(saleOnAccount('order', 5, LATER), ledgerRow('debit', 16_000, { transaction_id: 'order' }));
    await rep.push(...packedShort);
    expect(await outcomes(cashier, creditForMissing())).toEqual(['taken']);
    // 16,000 - 3200 = 12,800, the price of the 4 bags that were packed.
    expect(await owed()).toBe(12_800);
  });

  const cancel = () => manager.succeed('POST', '/orders/order/cancel', { reason: 'Not needed' });
  // Names all 5 bags as found, so nothing is missing any more when the order is cancelled after
  // it. The late pick of 4 then contradicts a newer one.
  const findAll = () => {
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 5 }];
    return manager.push(change('order', { metadata: { shortPick: { lines } } }));
  };

  // Each way of calling the order off runs after its debit is on the account and before the short
  // pick arrives.
  test.each([
    ['cancelled', cancel],
    ['cancelled once all of it was found', () => findAll().then(cancel)],
    ['voided', () => manager.push(sale('order', 5, { ...AKUA, ...voided(ago(0), {}) }))],
  ])(
    'whoever misses a bag of an order that was %s meanwhile gives no credit by that, and may say so',
    async (_, callOff) => {
      // Read before the order exists. Calling it off must undo the whole 16,000, and a credit that
      // still counted would leave the balance 3200 below this.
      const before = await owed();
      await cashier.push(saleOnAccount('order', 5, LATER), ledgerRow('debit', 16_000, { transaction_id: 'order' }));
      await callOff();
      await rep.push(packedShort[0] as PushedOperation);
      // The credit is taken without an error although it must not change what is owed.
      expect(await outcomes(rep, creditForMissing())).toEqual(['taken']);
      // Work that has fallen due is done after an upload, so time passes first and an empty push
      // follows.
      await pass(24);
      await manager.push();
      expect([await owed(), await readBy(manager, 'given_credit')]).toEqual([before, []]);
    },
  );
});

test('an order that somebody has packed whole and was paid for gives no credit for what a phone without a network had missed', async () => {
  const order = { ...AKUA, transaction_id: 'order' };
  const before = await owed();
  const debit = ledgerRow('debit', 16_000, { ...order, id: codBookingDebitIdForSale('order') });
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), debit);
  // Clears the debit of 16,000 in full, so the balance is back at its start before the phone
  // reports its missing bag.
  const paid = ledgerRow('payment', -16_000, { ...order, tender: 'cash' });
  await manager.push(ofSale('order', -5), paid, delivered('order', { stockCapturedAt: ago(0) }));
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 4 }];
  const credit = ledgerRow('adjustment', -3200, { ...order, id: codShortSupplyCreditIdForSale('order') });
  // This arrives last but was decided before the order was packed whole, as decidedAt shows. The
  // older pick of 4 must not win over the 5 that left, nor its credit of 3200 count.
  await (await cloud.signIn('kwabena')).push(
    change('order', { metadata: { shortPick: { lines, decidedAt: ago(0.5) } } }),
    credit,
  );
  expect(await owed()).toBe(before);
  await pass(100);
  await cashier.push();
  expect(await readBy(await cloud.signIn('abena'))).toEqual([]);
});

describe('beside a refund', () => {
  /** Half of it is all that there is in stock, so nobody wonders that the rest is missing. */
  const BAGS = 480;
  // 240 bags at 3200 cents come to 768,000, so the debit for the whole order, twice this, is
  // 1,536,000.
  const HALF_CENTS = (BAGS / 2) * 3200;

  test.each([
    ['its till', false],
    ['its till, behind a refund that names the same', true],
  ])('by %s', async (_, withRefund) => {
    await pass(50);
    const before = await owed();
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: BAGS / 2 }];
    // The refund pays out nothing, with a total of 0, but names the same reduction of the debt as
    // the credit that follows. Both stand for the same 240 bags.
    const metadata = { type: 'return', outstandingReductionCents: HALF_CENTS };
    const packed = await areTaken(
      rep,
      saleOnAccount('order', BAGS, LATER),
      ledgerRow('debit', 2 * HALF_CENTS, { transaction_id: 'order' }),
      change('order', { metadata: { shortPick: { lines } } }),
      ofSale('order', -BAGS / 2),
      ...(withRefund ? [shortRefundOf('order', BAGS / 2, { ...AKUA, total_cents: 0, metadata })] : []),
      delivered('order'),
    );
    expect(packed).not.toContain(false);
    await pass(1);
    // Another upload falls between the packing and the credit, so the credit comes to an order
    // that the cloud has already had the chance to even out.
    await cashier.push(sale('meanwhile', 1));
    const credit = { id: codShortSupplyCreditIdForSale('order'), transaction_id: 'order' };
    expect(await areTaken(rep, ledgerRow('adjustment', -HALF_CENTS, credit))).toEqual([true]);
    await pass(96);
    await cashier.push(sale('next', 1));
    // 1,536,000 - 768,000 leaves 768,000. Were refund and credit both counted, nothing of the
    // order would still be owed.
    expect([await owed(), await messages()]).toEqual([before + HALF_CENTS, []]);
  });
});

describe('without a debt', () => {
  /** Half of it is all that there is in stock, so nobody wonders that the rest is missing. */
  const BAGS = 480;
  const HALF_CENTS = (BAGS / 2) * 3200;

  // The last value is the expected change of the balance. With the debit it is 1,536,000 - 768,000
  // = 768,000; without one it stays 0, where a credit that counted would give -768,000.
  test.each([
    ['is on its customer’s account owes for what was found', true, HALF_CENTS],
    ['is to be paid at the door gives no store credit', false, 0],
  ])('an order that %s', async (_, isOnAccount, cents) => {
    await pass(50);
    const before = await owed();
    const order = { transaction_id: 'order' };
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: BAGS / 2 }];
    const debit = ledgerRow('debit', 2 * HALF_CENTS, { ...order, id: codBookingDebitIdForSale('order') });
    const credit = ledgerRow('adjustment', -HALF_CENTS, { ...order, id: codShortSupplyCreditIdForSale('order') });
    await areTaken(
      rep,
      sale('order', BAGS, { ...AT_DOOR, ...AKUA }),
      ...(isOnAccount ? [debit] : []),
      change('order', { metadata: { shortPick: { lines } } }),
      credit,
    );
    await pass(96);
    await cashier.push(sale('next', 1));
    expect([(await owed()) - before, await messages()]).toEqual([cents, []]);
  });
});

describe('under two words', () => {
  /** Half of it is all that there is in stock, so nobody wonders that the rest is missing. */
  const BAGS = 480;
  const HALF_CENTS = (BAGS / 2) * 3200;

  test.each([[['credit', 'credit']], [['adjustment', 'credit']]])('sent as %s', async (types) => {
    await pass(50);
    const before = await owed();
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: BAGS / 2 }];
    // Both rows below share this id and also name the refund as their transaction, so they are one
    // credit told twice, whatever type each carries.
    const id = shortRefundIdForSale('order');
    await areTaken(
      rep,
      sale('order', BAGS, { ...LATER, ...AKUA }),
      change('order', { metadata: { shortPick: { lines } } }),
      shortRefundOf('order', BAGS / 2, { ...AKUA, payment_method: 'store_credit' }),
      ...types.map((type) => ledgerRow(type, -HALF_CENTS, { id, transaction_id: id })),
    );
    await pass(96);
    await cashier.push(sale('next', 1));
    // The customer is 768,000 in credit, once. Counting both rows would give -1,536,000.
    expect([(await owed()) - before, await messages()]).toEqual([-HALF_CENTS, []]);
  });

  // Here the rows name the order itself and carry the id of its short supply credit, so they lower
  // a debt instead of giving store credit.
  test.each([[['adjustment', 'adjustment']], [['credit', 'adjustment']]])(
    'what an order on account lacked comes off its debt once, sent as %s',
    async (types) => {
      await pass(50);
      const before = await owed();
      const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: BAGS / 2 }];
      const order = { transaction_id: 'order' };
      await areTaken(
        rep,
        saleOnAccount('order', BAGS, LATER),
        ledgerRow('debit', 2 * HALF_CENTS, order),
        change('order', { metadata: { shortPick: { lines } } }),
        ...types.map((type) => ledgerRow(type, -HALF_CENTS, { ...order, id: codShortSupplyCreditIdForSale('order') })),
      );
      await pass(96);
      await cashier.push(sale('next', 1));
      // Half of the debit remains. If the second row counted as well, the change would be 0.
      expect([(await owed()) - before, await messages()]).toEqual([HALF_CENTS, []]);
    },
  );
});
