// What somebody who runs an outlet could do alone, with a client of their own, beside what their till sends.

import { beforeEach, expect, test } from 'vitest';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { HOUR_MS, toIso } from '#lib/time.ts';
import { returnClearedDebtId, returnCreditTakenBackId, voidReversalIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { REFUNDED_TWICE_NOTE } from '#lib/trade/orders/order-notes.ts';
import type { JsonRecord } from '#lib/values.ts';
import { demoCustomerId, demoId, demoMemberId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import {
  allocation,
  ledgerRow,
  movement,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
} from '../../testing/operations.ts';

const cloud = useTestCloud({ holdsRequests: false });
const LATER = { metadata: { fulfillmentMode: 'deliver_later' } };
const AKUA = { customer_id: demoCustomerId('akua') };

let cashier: TestTill;
let manager: TestTill;
let owner: TestTill;
beforeEach(async () => {
  // The sign-ins run one after another and again before each test, so a test may point one of
  // these variables at another session without touching the next test.
  [cashier, manager, owner] = [await cloud.signIn(), await cloud.signIn('kwabena'), await cloud.signIn('abena')];
});

/**
 * SQLite's total() gives 0 where sum() would give null for no rows. There is no filter by outlet,
 * so a movement in another outlet's drawer shows here too. Tests therefore compare with a reading
 * taken before.
 */
const expected = (): number => cloud.cloud.db.number("SELECT total(cents) FROM money_movements WHERE place = 'drawer'");
const owed = async () => (await cloud.row('customers', AKUA.customer_id)).credit_balance_cents;
/**
 * Keeps just the last line of each body, so a message that has gathered four lines still counts as
 * one entry.
 */
const told = async (till = owner) =>
  ((await till.succeed('GET', `/messages/inbox?storeId=${till.storeId}`)).messages as JsonRecord[]).map(({ body }) =>
    String(body).split('\n').at(-1),
  );
/**
 * The clock is read at the call, so build this after any advance of the clock that the void should
 * come after.
 */
const undone = (cash: number) => ({ void: { at: toIso(cloud.cloud.now()), refundedCents: 0, refundedBy: { cash } } });

/** A return of all five bags, by the ways that its till names. */
function back(id: string, saleId: string, how: JsonRecord) {
  const { payload, ...row } = returnOf(saleId, 5);
  // What the caller names comes last and wins. The spread is shallow: a metadata in it replaces
  // the whole one, so callers that pass metadata state the type 'return' in it themselves.
  const transaction = { ...payload.transaction, id, ...AKUA, ...how };
  // The line's id is made from the return's, so two returns in one push don't share a line.
  return { ...row, payload: { transaction, items: [{ ...payload.items[0], id: `line of ${id}` }] } };
}

test.each<[string, JsonRecord]>([
  ['a payment that was taken back', { type: 'payment' }],
  ['a cheque', { type: 'cheque' }],
  ['a row of no type', { type: undefined }],
  ['a refund that only the cloud can know', { type: 'adjustment', cause: 'refunded_twice' }],
  ['the same in the words of an earlier till', { type: 'adjustment', notes: REFUNDED_TWICE_NOTE }],
])('no row of an account takes cash out of the drawer: %s', async (_, row) => {
  const before = expected();
  // The sign matters: a payment of ₵70.00 is -7000 elsewhere in these tests, so a positive 50,000
  // stands for money going back to the customer.
  await manager.push(ledgerRow(String(row.type), 50_000, row));
  // The answer to the push isn't looked at. The rule holds whether the row is refused or is taken
  // without moving cash.
  expect(expected()).toBe(before);
});

test('a debt says nothing of the cash that came with its sale, and is owed once', async () => {
  const metadata = { isPartial: true, amountReceivedCents: 6000 };
  // Five bags cost 16,000 and 6000 was received, which leaves 10,000. The row is built twice for
  // that one debt, and the second must fail or the account would stand at 20,000.
  const debt = () => ledgerRow('debit', 10_000, { transaction_id: 'sold', cause: 'order_changed' });
  const before = expected();
  const results = await cashier.push(sale('sold', 5, { ...AKUA, metadata }), debt(), debt());
  expect(results.map(({ success }) => success)).toEqual([true, true, false]);
  // The balance is compared as it stands, so this relies on the customer's account being at zero
  // before the sale.
  expect([expected() - before, await owed()]).toEqual([6000, 10_000]);
});

test('cash that was paid at the door stays expected, whatever else is said to have paid the order', async () => {
  const before = expected();
  // One id for each status, so these are three states of a single cheque and not three cheques.
  const cheque = (status: string) => ledgerRow('cheque', -16_000, { id: 'cheque', cheque_details: { status } });
  await cashier.push(sale('order', 5, { ...AKUA, payment_method: 'cod' }), cheque('pending'));
  // The cheque is put towards the order before it clears and then bounces. Neither step may
  // replace the 16,000 in cash or make the order unpaid again.
  await manager.push(allocation('cheque', 'order', 16_000), cheque('cleared'), cheque('bounced'));
  expect([expected() - before, (await cloud.row('sales', 'order')).buyer_payment_status]).toEqual([16_000, 'paid']);
});

test('an order that was paid is not sent again for less, nor its goods called samples to delete it', async () => {
  const before = expected();
  await cashier.push(sale('order', 5, LATER), sale('no lines', 5));
  const { payload, ...row } = sale('order', 5, { ...LATER, total_cents: 1 });
  const items = [{ ...payload.items[0], product_id: 'prod_made up' }];
  // Both ways round the refusal are tried before the delete: the order's line names another
  // product, and the rice that was really sold is marked as a demo product.
  await manager.push(
    { ...row, payload: { ...payload, items } },
    operation('products', { id: RICE, is_demo: true }, 'update'),
  );
  const results = await manager.push(...['order', 'no lines'].map((id) => operation('transactions', { id }, 'delete')));
  expect(results.map(({ success }) => success)).toEqual([false, false]);
  // Two sales of 16,000 each. Had the total of 1 been taken, or either sale been deleted, less
  // would be expected.
  expect(expected() - before).toBe(32_000);
});

test('the owner reads of store credit that no return and no void explains', async () => {
  await cashier.push(
    saleOnAccount('owed', 5),
    ledgerRow('debit', 16_000, { transaction_id: 'owed' }),
    ...['paid', 'voided'].map((id) => sale(id, 5, AKUA)),
  );
  // The id is derived from that of the return 'off', which ties this row to the 16,000 by which
  // the return lowers the debt.
  const cleared = { id: returnClearedDebtId('off'), transaction_id: 'owed', cause: 'goods_returned' };
  const credit = { id: 'kept', transaction_id: 'kept' };
  const reversal = { id: voidReversalIdForSale('voided', 'newCredit'), cause: 'sale_voided' };
  // Each return goes ahead of the ledger row that it explains, and the void ahead of its reversal.
  await manager.push(
    back('off', 'owed', { total_cents: 0, metadata: { type: 'return', outstandingReductionCents: 16_000 } }),
    ledgerRow('adjustment', -16_000, cleared),
    back('kept', 'paid', { payment_method: 'store_credit' }),
    ledgerRow('credit', -16_000, credit),
    sale('voided', 5, { payment_status: 'cancelled', metadata: undone(16_000) }),
    ledgerRow('adjustment', -500, reversal),
  );
  // Another till had taken the same goods back, so this one has undone its return.
  const refused = { transaction_id: 'refused' };
  await manager.push(
    ledgerRow('credit', -600, { id: 'refused', ...refused }),
    ledgerRow('debit', 600, { id: returnCreditTakenBackId('refused'), ...refused, cause: 'return_refused' }),
  );
  await owner.push(ledgerRow('credit', -700));
  // The same wait and push come before the second reading below, which does find a message. So the
  // empty inbox here is not merely one that was read too early.
  await cloud.advanceClock(HOUR_MS);
  await owner.push();
  expect(await told()).toEqual([]);
  // The sale was paid, and left no debt.
  const neverOwed = { transaction_id: 'paid', cause: 'goods_returned' };
  // The first names no sale, the second a sale without a debt. The third clears a debt of 16,000
  // that 'off' has cleared already, and the fourth gives credit for goods whose 16,000 was
  // credited under 'kept'.
  await manager.push(
    ledgerRow('credit', -800),
    ledgerRow('adjustment', -850, neverOwed),
    ledgerRow('adjustment', -900, { ...cleared, id: 'once more' }),
    ledgerRow('credit', -1000, { transaction_id: 'kept' }),
  );
  await cloud.advanceClock(HOUR_MS);
  await owner.push();
  const [body] = (await cloud.rows('messages', { type: 'given_credit' })).map(({ body }) => String(body));
  // A dot doesn't match a line break, so each line gives one match, in the order of the push. The
  // explained sums and the owner's own ₵7.00 must be missing.
  expect(body?.match(/₵[\d.]+ to .*/g)).toEqual(
    ['₵8.00', '₵8.50', '₵9.00', '₵10.00'].map((sum) => `${sum} to Akua Donkor`),
  );
  expect([(await told()).length, await told(manager)]).toEqual([1, []]);
});

test('what a void gives too much is taken back, however late its row comes', async () => {
  const before = await owed();
  await cashier.push(sale('sold', 5, AKUA));
  await manager.push(sale('sold', 5, { payment_status: 'cancelled', metadata: undone(16_000) }));
  // The hour and the empty push let the void settle first, so its row arrives as a late one.
  await cloud.advanceClock(HOUR_MS);
  await manager.push();
  const id = voidReversalIdForSale('sold', 'newCredit');
  await manager.push(ledgerRow('adjustment', -500_000, { id, cause: 'sale_voided' }));
  // Were the row counted as sent, the account would end 500,000 lower.
  expect(await owed()).toBe(before);
});

test('what is taken by hand and names no sale stands as a correction', async () => {
  // Without an id both reference fields are left out, rather than sent empty.
  const taken = (reference_id?: string) =>
    movement(-5, { adjustment_type: 'sale', ...(reference_id && { reference_type: 'sale', reference_id }) });
  const damaged = movement(-5, { adjustment_type: 'DAMAGE' });
  await manager.push(taken(), sale('sold', 5), taken('sold'), damaged);
  const moved = await cloud.rows('inventory_adjustments', { product_id: RICE, quantity_change: -5 });
  // Taking the last three keeps older movements of -5 out of the comparison, and relies on rows
  // coming back in the order of the push.
  expect(moved.slice(-3).map((row) => row.adjustment_type)).toEqual(['correction', 'sale', 'damage']);
});

test('a void that says nothing of its money leaves what customers have paid besides in the drawer', async () => {
  const before = expected();
  await cashier.push(sale('sold', 5), ledgerRow('payment', -7000, { transaction_id: 'sold' }));
  // Unlike the voids above, this one carries no metadata about refunds. Of the 23,000 taken in,
  // the sale's 16,000 goes out and the separate payment of 7000 stays.
  await manager.push(sale('sold', 5, { payment_status: 'cancelled', outcome: 'voided' }));
  expect(expected() - before).toBe(7000);
});

test('an order that is still to be paid is asked for, also once its goods were exchanged', async () => {
  await cashier.push(
    ...['asked', 'paid'].map((id) => sale(id, 5, { ...LATER, payment_method: 'cod', payment_status: 'pending' })),
  );
  // Sending the sale again under its id marks it as paid, so the two orders differ in nothing else
  // when their goods are exchanged.
  await cashier.push(sale('paid', 5, { payment_status: 'completed' }));
  const exchanged = {
    total_cents: 0,
    payment_method: 'replacement',
    metadata: { type: 'return', refundMethod: 'replacement' },
  };
  await manager.push(back('first', 'asked', exchanged), back('second', 'paid', exchanged));
  const states = await Promise.all(['asked', 'paid'].map((id) => cloud.row('sales', id)));
  // An exchange has a total of 0 and settles no debt: the unpaid order must still be asked for,
  // while the paid one counts as refunded.
  expect(states.map((row) => row.buyer_payment_status)).toEqual(['unpaid', 'refunded']);
});

test('a payment under the id of a sale has nothing to do with it', async () => {
  const before = expected();
  // The payment has the id 'sold' but no transaction_id, which is what would link it to a sale.
  // The two ids belong to different tables.
  await cashier.push(ledgerRow('payment', -7000, { id: 'sold' }));
  await manager.push(sale('sold', 5, { payment_status: 'cancelled', outcome: 'voided' }));
  expect(expected() - before).toBe(7000);
});

test('the owner reads which sales went with the sample goods', async () => {
  const { payload, ...row } = sale('sold', 5);
  const items = [{ ...payload.items[0], product_id: 'prod_sample' }];
  const remove = operation('transactions', { id: 'sold' }, 'delete');
  await manager.push({ ...row, payload: { ...payload, items } }, remove);
  expect(await told()).toEqual([expect.stringContaining('#SOLD, ₵160.00')]);
});

test('whoever is said to have taken money reads of it', async () => {
  const rep = await cloud.signIn('yaw');
  const visit = { id: 'visit', agent_user_id: rep.userId, started_at: toIso(cloud.cloud.now()), ...AKUA };
  // The rep sends this sale himself, and a sender is not told of sales in his own name.
  await rep.push(operation('agent_visits', visit), sale('own', 5, { visit_id: 'visit' }));
  expect(await told(rep)).toEqual([]);
  // By a clock that is two days ahead.
  const clock_ahead_ms = 48 * HOUR_MS;
  const created_at = toIso(cloud.cloud.now() + clock_ahead_ms);
  // The sale leads to the rep through its visit alone, the payment through recorded_by. Both must
  // reach him.
  await manager.push(
    { ...sale('counter', 5, { visit_id: 'visit', created_at }), clock_ahead_ms },
    ledgerRow('payment', -500, { recorded_by: rep.userId }),
  );
  const [{ body }] = await cloud.rows('messages', { type: 'named_sales' });
  // The expected time comes from the stored row, so the message has to agree with what was saved
  // and not with the till's own clock.
  const soldAt = formatStoreDateTime((await cloud.row('transactions', 'counter')).created_at, 'Africa/Accra');
  expect(body).toContain(`${soldAt}: sale #COUNTER, ₵160.00\n`);
  expect(body).toMatch(/: payment of ₵5.00$/);
});

test('a sale in the name of somebody who has left is read by those who run the outlet', async () => {
  const rep = await cloud.signIn('yaw', 'adum', cashier.deviceId);
  // Both have signed in on one device, and the sale is sent from the later session. That is why
  // the line ends with the sender's name, though the sale counts for the rep.
  cashier = await cloud.signIn('akosua', 'adum', cashier.deviceId);
  await owner.succeed('DELETE', `/stores/${owner.storeId}/staff/${demoMemberId('yaw')}`);
  await cashier.push(sale('cheap', 5, { cashier_id: rep.userId }));
  expect(await told()).toEqual([expect.stringMatching(/sale #CHEAP, ₵160.00, says Akosua/)]);
});

test("the drawer pays out nothing of a marketplace order: its buyer's money is with the marketplace", async () => {
  const [before, id] = [expected(), demoId('transactions', 'marketplace')];
  const elsewhere = await cloud.signIn('kwabena', 'tafo');
  const { total_cents } = await cloud.row('sales', id);
  // The void claims that the full total was handed back in cash, and it is sent from another
  // outlet.
  const more = { store_id: elsewhere.storeId, total_cents, payment_status: 'cancelled', metadata: undone(total_cents) };
  await elsewhere.push(sale(id, 1, more));
  expect((await cloud.row('transactions', id)).metadata.void.refundedBy).toEqual({ mobile_money: total_cents });
  expect(expected()).toBe(before);
});

test('goods that no count asks for any more, as their product was deleted, are read about', async () => {
  // Yam has stock and is deleted by the manager, Plantain has none, and Cassava has stock but is
  // deleted by the owner, who needs no message about it.
  const [bought, empty, ofOwner] = ['Yam', 'Plantain', 'Cassava'].map((name) =>
    operation('products', { name, price_cents: 500 }),
  ) as [ReturnType<typeof operation>, ReturnType<typeof operation>, ReturnType<typeof operation>];
  const stocked = [bought, ofOwner].map(({ payload: { id } }) =>
    movement(12, { product_id: id, adjustment_type: 'received', reference_type: 'opening' }),
  );
  await manager.push(bought, empty, ofOwner, ...stocked);
  const gone = ({ payload: { id } }: typeof bought) => operation('products', { id }, 'delete');
  await manager.push(gone(bought), gone(empty));
  await owner.push(gone(ofOwner));
  // 12 × 500 makes the ₵60.00. A second entry would mean that the empty product or the owner's own
  // deletion was reported too.
  expect(await told()).toEqual([expect.stringMatching(/: 12 × Yam, sold for ₵60.00$/)]);
  expect(await told(manager)).toEqual([]);
});
