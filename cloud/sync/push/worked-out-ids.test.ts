// Tills and cloud derive the ids of some rows from their sale. Whoever knows the sale can use such an id before them.

import { beforeEach, expect, test } from 'vitest';
import { seededUuid } from '#lib/seeded-ids.ts';
import { packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import {
  codCollectCreditIdForSale,
  codShortSupplyCreditIdForSale,
  keptFromVoidIdForSale,
  returnCreditTakenBackId,
  voidReversalIdForSale,
} from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  inDrawer,
  manager,
  outcomes,
  owed,
  pass,
  readBy,
  rep,
  stock,
} from '#tests/adum.ts';
import { demoCustomerId } from '#tests/cloud.ts';
import {
  AKUA,
  AT_DOOR,
  allocation,
  change,
  delivered,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
  shortRefundOf,
  voided,
} from '../../testing/operations.ts';

/**
 * Rows on Kofi's account stay out of what `owed()` adds up here: 50,000 of store credit to Kofi
 * further down leaves that figure at 0.
 */
const KOFI = { customer_id: demoCustomerId('kofi') };

/** A business that the Sales Rep owns. */
let elsewhere: JsonRecord;
// The outlet is added anew before each test. Spread into a row, its `store_id` moves that row out
// of the outlet that the other rows are for.
beforeEach(async () => {
  const form = { storeName: 'Yaw Spices', countryCode: 'GH' };
  elsewhere = { store_id: (await rep.succeed('POST', '/stores/add-for-current-user', form)).store.id };
});

/**
 * `bags` is what was packed, not what is missing: `packed(3)` for an order of 5 leaves 2 short. It
 * fits no other sale, since both the order and its line are named by fixed ids.
 */
const packed = (bags: number) => {
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: bags }];
  return change('order', { metadata: { shortPick: { decidedAt: ago(0), lines } } });
};

// A sale may not take the id of the refund once the order is known, not even from another
// business. A movement that merely refers to that id does no harm and is taken.
test('money that a packer hands back for missing goods is out of the drawer, whoever had wanted its id', async () => {
  const id = shortRefundIdForSale('order');
  const pepper = operation('products', { ...elsewhere, name: 'Pepper', sku: 'P-1', price_cents: 100 });
  // The id stands in `reference_id` here, so the movement points at the refund without being
  // stored under its id.
  const counted = { ...elsewhere, product_id: pepper.payload.id, adjustment_type: 'manual', reference_id: id };
  await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
  expect(await outcomes(cashier, sale(id, 1))).toEqual(['refused']);
  const rows = [sale(id, 1, elsewhere), pepper, movement(1, { ...counted, reference_type: 'manual' })];
  expect(await outcomes(rep, ...rows)).toEqual(['refused', 'taken', 'taken']);
  expect(await outcomes(manager, packed(3), shortRefundOf('order', 2, AKUA))).toEqual(['taken', 'taken']);
  // Five bags come to 16,000; the refund for the 2 missing ones takes out 2 × 3200 = 6400, which
  // leaves 9600.
  expect(inDrawer('order')).toBe(9600);

  // The credit for missing goods has an id of its own, kept from a payment whether or not that
  // names the order, and from a debit that does.
  const credit = { id: codShortSupplyCreditIdForSale('order') };
  expect(await outcomes(cashier, ledgerRow('payment', -100, credit))).toEqual(['refused']);
  // It is the order's only for what was missing, or no till could credit that.
  const ofOrder = { ...credit, transaction_id: 'order' };
  const others = [ledgerRow('payment', -100, ofOrder), ledgerRow('debit', 16_000, ofOrder)];
  expect(await outcomes(cashier, ...others)).toEqual(['refused', 'refused']);
  // Whoever was first keeps no order out, nor is a sale ever the refund of one.
  const sold = (more = {}) => sale(shortRefundIdForSale('next'), 1, more);
  // The order of these matters. The first sale is rung up before "next" exists, so nothing speaks
  // against its id yet. The update then tries to turn it into the refund of "next" through
  // `payment_ref`, and the order itself comes last.
  const rung = [sold(), { ...sold({ payment_ref: 'next' }), operation: 'update' }, sale('next', 5, LATER)];
  expect(await outcomes(cashier, ...rung)).toEqual(['taken', 'refused', 'taken']);
});

// In both cases the id is used before the money is collected. The colleague's payment has settled
// the sale "other", and must go on doing so once the collection comes under the same id.
test.each(['a colleague', 'another business'])(
  'what is collected at the door counts, though %s has used its id, and so does what that was',
  async (whose) => {
    const id = codCollectCreditIdForSale('order');
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), saleOnAccount('other', 1));
    await cashier.push(ledgerRow('debit', 3200, { transaction_id: 'other' }));
    const isColleague = whose === 'a colleague';
    const rows = isColleague
      ? [ledgerRow('payment', -3200, { id }), allocation(id, 'other', 3200)]
      : [ledgerRow('payment', -3200, { id, ...elsewhere, customer_id: 'unknown' })];
    expect(await areTaken(isColleague ? cashier : rep, ...rows)).not.toContain(false);

    const collected = ledgerRow('payment', -16_000, { id, transaction_id: 'order', created_at: ago(0) });
    // The same money under a second id is answered as taken too, but must not lower the debt by
    // another 16,000.
    const again = { ...collected, id: 'again' };
    expect(await areTaken(rep, collected, delivered('order'), again)).toEqual([true, true, true]);
    const paid = await Promise.all(['order', 'other'].map((sold) => cloud.row('sales', sold)));
    // In the other business the payment of 3200 has nothing to do with "other", so that sale stays
    // pending and its 3200 stay owed.
    expect(paid.map((sold) => sold.buyer_payment_status)).toEqual(['paid', isColleague ? 'paid' : 'pending']);
    expect(await owed()).toBe(isColleague ? 0 : 3200);
  },
);

test('what a void keeps from its cash is paid, though somebody has used its id', async () => {
  const id = keptFromVoidIdForSale('sold');
  await cashier.push(sale('sold', 5, AKUA), ledgerRow('payment', -100, { id }));
  const undone = sale('sold', 5, { ...AKUA, outcome: 'voided', ...voided(ago(0), { cash: 16_000 }) });
  expect(await areTaken(manager, undone, ledgerRow('payment', -300, { id, cause: 'sale_voided' }))).toEqual([
    true,
    true,
  ]);
  // Both payments count beside each other: -100 from before and -300 kept from the void.
  expect(await owed()).toBe(-400);
});

// The payment that holds the id either names no sale or names the refused return itself, which
// makes it look more like the row that is to come.
test.each([null, 'second'])(
  'the store credit of a refused return is taken back, though a payment has the id of that row (for %s)',
  async (transaction_id) => {
    const id = returnCreditTakenBackId('second');
    await cashier.push(sale('sold', 5, AKUA), ledgerRow('payment', -1, { id, transaction_id }));
    const back = (of: string, more = {}) => [
      returnOf('sold', 5, { id: of, payment_method: 'store_credit', ...AKUA, ...more }),
      ledgerRow('credit', -16_000, { id: of, transaction_id: of }),
    ];
    await manager.push(...back('first'));
    // The first return has brought back all 5 bags, so nothing is left for this one, though its
    // credit of 16,000 has been sent along.
    await manager.push(...back('second'));
    const takenBack = ledgerRow('debit', 16_000, { id, transaction_id: 'second' });
    expect(await areTaken(manager, takenBack)).toEqual([true]);
    // -1 from the payment, -16,000 for each of the two credits, and 16,000 taken back.
    expect(await owed()).toBe(-16_001);
  },
);

test('no row of somebody else passes for what a void leaves out, which only the cloud writes', async () => {
  await cashier.push(saleOnAccount('sold', 1), ledgerRow('debit', 3200, { transaction_id: 'sold' }));
  // If this row passed for the missing reversal, the 3200 of the sale would stay owed, as it is on
  // the account of another customer.
  await manager.push(ledgerRow('adjustment', -3200, { id: seededUuid('missing-void:sold'), ...KOFI }));
  await manager.push(saleOnAccount('sold', 1, { outcome: 'voided', ...voided(ago(0), {}) }));
  await pass(1);
  await cashier.push();
  expect(await owed()).toBe(0);
});

test('store credit under the id of another fact is read about, and that fact counts', async () => {
  const id = voidReversalIdForSale('sold', 'creditApplied');
  // Credit and cash together make up the price: 2200 + 13,800 = 16,000. The void hands back the
  // cash, and its ledger row the credit.
  const spent = { ...AKUA, metadata: { creditApplied: 2200, amountReceivedCents: 13_800 } };
  await cashier.push(
    sale('sold', 5, spent),
    ledgerRow('debit', 2200, { transaction_id: 'sold', cause: 'credit_spent' }),
  );
  await manager.push(ledgerRow('adjustment', -50_000, { id, ...KOFI }));
  const undone = sale('sold', 5, { ...spent, outcome: 'voided', ...voided(ago(0), { cash: 13_800 }) });
  await manager.push(undone, ledgerRow('adjustment', -2200, { id, cause: 'sale_voided' }));
  // The debit of 2200 and its reversal of -2200 cancel out, so the reversal was not lost to the
  // row that had its id first.
  expect(await owed()).toBe(0);
  await pass(1);
  await cashier.push();
  expect((await readBy(await cloud.signIn('abena'), 'given_credit')).join()).toMatch(/₵500.00 to Kofi/);
});

test('goods of an order leave and come back as it says, whatever had their id', async () => {
  const [before, taken, back] = [await stock(), packedLineId('order', 'order-line'), voidRestockId('order', RICE)];
  await cashier.push(sale('order', 5, { ...LATER, ...AKUA }), sale('own', 2));
  // One bag of "own" is sent under each of the two ids that belong to the order. The one for its
  // packed line is refused, the one for its restock is taken.
  const own = [taken, back].map((adjustment_id) => ofSale('own', -1, { adjustment_id }));
  const more = [
    ofSale('order', -50, { adjustment_id: taken }),
    ofSale('order', 40, { adjustment_id: back, reference_type: 'void' }),
  ];
  expect(await outcomes(cashier, ...own, ...more)).toEqual(['refused', 'taken', 'taken', 'taken']);
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  expect(await outcomes(manager, ofSale('order', -5, { adjustment_id: taken }), packed)).toEqual(['taken', 'taken']);
  // One bag of "own" and five of the order. The -50 and the 40 were answered as taken, but had
  // they counted as well, this would be -16.
  expect((await stock()) - before).toBe(-6);
});

test('the goods of a sale keep its name, though a movement gives way under the same id', async () => {
  const before = await stock();
  const [{ id: known }] = await cloud.rows('inventory_adjustments', { product_id: RICE });
  // What the cloud calls the goods of "third", whose own id is taken.
  const id = seededUuid(`movement:${known}:${RICE}:sale:third:-1`);
  // This sale holds the very id that the movement of "third" would be moved to, and the next line
  // gives it to a movement of "second" too.
  await cashier.push(sale(id, 50), ofSale(id, -50));
  await cashier.push(sale('second', 1), ofSale('second', -1, { adjustment_id: id }));
  await cashier.push(sale('third', 1), ofSale('third', -1, { adjustment_id: known }));
  expect(await areTaken(cashier, ofSale(id, -50))).toEqual([false]);
  // 50 + 1 + 1 bags have left; the repeated -50 has moved nothing.
  expect(await stock()).toBe(before - 52);
});

test('a sale is taken, packed and returned as its till says, though somebody had used the ids of its line', async () => {
  const { payload, ...own } = sale('own', 1, AT_DOOR);
  // Its own, and the one that follows from it.
  const ids = ['order-line', seededUuid('line:order:order-line')];
  const items = ids.map((id) => ({ id, quantity: 1, subtotal_cents: 3200, product_name: 'Something else' }));
  await rep.push({ ...own, payload: { ...payload, items } });
  const before = await stock();
  const stage = change('order', { fulfillment_status: 'packed' });
  expect(await areTaken(manager, sale('order', 5, LATER), packed(3), ofSale('order', -3), stage)).not.toContain(false);
  const back = returnOf('order', 1);
  // The return names the line as the till knows it, whatever id it is stored under.
  Object.assign(back.payload.items[0]!, { metadata: { originalItemId: 'order-line' } });
  expect(await areTaken(manager, back)).toEqual([true]);
  // The drawer loses the returned bag, 16,000 - 3200 = 12,800. The 2 bags never packed are 6400 of
  // short supply, for which no refund is sent here.
  expect([inDrawer('order'), (await cloud.row('sales', 'order')).short_supply_goods_cents]).toEqual([12_800, 6400]);
  expect(await stock()).toBe(before - 3);
  expect(await cloud.rows('transaction_items', { transaction_id: 'own', deleted_at: null })).toHaveLength(2);
});

test('what waits on a till for a record that had to give its id away changes that record', async () => {
  const refundId = shortRefundIdForSale('order');
  const cheque = (status: string) => ledgerRow('cheque', -5000, { id: 'cheque', cheque_details: { status } });
  // The first sale and the cheque come before those with a better claim to their ids, "order" for
  // its refund and the sale "cheque", and so have to give way.
  await cashier.push(sale(refundId, 5), cheque('pending'), sale('order', 5, LATER), sale('cheque', 1));
  // Tills hear of its next id, which is taken as well.
  const [{ id }] = await cloud.rows('credit_transactions', { type: 'cheque', deleted_at: null });
  await cashier.push(sale(id, 1));
  const undone = sale(refundId, 5, { outcome: 'voided', ...voided(ago(0), { cash: 16_000 }) });
  const later = [cheque('cleared'), packed(3), shortRefundOf('order', 2), undone];
  // All are sent as updates under the ids that the till first gave, so each has to find its record
  // under whatever id that has by now.
  expect(await areTaken(manager, ...later.map((row) => ({ ...row, operation: 'update' })))).not.toContain(false);
  expect(await cloud.rows('transactions', { outcome: 'voided' })).toMatchObject([{ total_cents: 16_000 }]);
  // The cheque counts once, at -5000, and the refund for 2 bags has left 9600 of the order, though
  // the void was sent under that refund's id.
  expect([await owed(), inDrawer('order')]).toEqual([-5000, 9600]);
});
