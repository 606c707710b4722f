// An order is paid at the counter, and its customer gets cash back: it is packed without some of its goods, or comes to nothing.

import { expect, test } from 'vitest';
import { createCustomer } from '#services/customers/customer-records.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { voidSaleWithAccount } from '../cancellation/void-with-account.ts';
import { paymentService } from '../payments/payment-service.ts';
import { settleOutstandingSalePayment } from './settlement.ts';
import { writeSaleTransition } from './stages/transition.ts';
import { commitShortPick } from './stock/short-pick.ts';

/**
 * The device is kept whole, because the tests call its `sync` and `db` as well as the cloud.
 */
const device = useSyncedDevice('kwabena');
const { cloud, storeId } = device;

const actorId = DEMO_PEOPLE.kwabena.id;

async function book(method: 'cod' | 'on_account', customer_id?: string): Promise<string> {
  wireAllocations();
  // Ten at 3,200 make the 32,000 that the sums below and the expected amounts rest on.
  const cartItems = [{ product_id: demoProductId('NP-101'), name: 'Rice', quantity: 10, price_cents: 3200 }];
  const sums = { subtotal_cents: 32_000, tax_cents: 0, total_cents: 32_000 };
  const of = { store_id: storeId, cashier_id: actorId, customer_id, fulfillmentMode: 'deliver_later' };
  const booked = loosePayment({ method, amount: 32_000, currency: 'GHS', metadata: { ...of, cartItems, ...sums } });
  return (await paymentService.processPayment(booked)).transactionId ?? '';
}

/**
 * Booked and paid with no sync in between, so the cloud hears of both only later.
 */
async function bookPaid(collectType?: 'card'): Promise<string> {
  const saleId = await book('cod');
  await settleOutstandingSalePayment({ saleId, storeId, recordedBy: actorId, collectType });
  return saleId;
}

/**
 * Gives each line of the sale the same packed quantity, so 0 means that nothing was found.
 */
async function pack(saleId: string, quantity: number) {
  // The numbered parameters let the sale id be passed first, though the quantity stands first in
  // the query.
  const sql = 'SELECT id AS itemId, ?2 AS fulfilledSelectedQuantity FROM transaction_items WHERE transaction_id = ?1';
  const lines = await device.db.all<{ itemId: string; fulfilledSelectedQuantity: number }>(sql, [saleId, quantity]);
  return commitShortPick({ saleId, storeId, actorId, lines, isMarketplace: false, online: true });
}

/**
 * SQLite's `total` gives 0 where `sum` would give null, so a sale without any drawer movement can
 * be compared as well.
 */
const inDrawer = (saleId: string) =>
  cloud.cloud.db.number("SELECT total(cents) FROM money_movements WHERE place = 'drawer' AND sale_id = ?", saleId);

test('cash that went back for missing goods is gone from the drawer, though the cloud hears of it before the payment', async () => {
  const saleId = await bookPaid();
  const { quote } = await pack(saleId, 7);
  // Seven of ten were packed, so three at 3,200 go back: 9,600 in cash.
  expect(quote.refund?.back.cash).toBe(9600);
  // The stage is queued in the outbox, so it goes up with the sale, the payment and the refund on
  // the next sync.
  await writeSaleTransition({ saleId, storeId, actorId, stage: 'packed', push: { kind: 'outbox' } });
  // The refund waits for the payment, which is in the same upload.
  await expect(device.sync()).rejects.toThrow('1 unsent');
  // The second sync delivers what the first had to hold back.
  await device.sync();
  expect(inDrawer(saleId)).toBe(32_000 - 9600);
});

// The amounts are what the drawer should show in the end. Cash came in and went out again, which
// leaves 0. A card payment never entered the drawer, but its 32,000 is handed back from there,
// which leaves -32,000.
test.each([
  ['is voided', 'cash', 0, (saleId: string) => voidSaleWithAccount(saleId)],
  ['is voided', 'card', -32_000, (saleId: string) => voidSaleWithAccount(saleId)],
  ['is not found', 'cash', 0, (saleId: string) => pack(saleId, 0)],
  ['is not found', 'card', -32_000, (saleId: string) => pack(saleId, 0)],
] as const)(
  'all of an order that %s went back, though it was paid by %s before the cloud knew of it',
  async (_, way, cents, undo) => {
    const saleId = await bookPaid(way === 'card' ? way : undefined);
    // The order is undone before the first sync, so the cloud gets the payment and its reversal
    // together.
    await undo(saleId);
    await device.sync();
    expect(inDrawer(saleId)).toBe(cents);
    // Over all places the sale must come to nothing: for a card, the 32,000 recorded elsewhere
    // makes up for what left the drawer.
    expect(cloud.cloud.db.number('SELECT total(cents) FROM money_movements WHERE sale_id = ?', saleId)).toBe(0);
  },
);

test('credit for missing goods of an order on an account is no gift, though the till had no network since it was booked', async () => {
  const { id: customer_id } = await createCustomer({ store_id: storeId, name: 'Ama', created_by: actorId });
  // She owes for another one as well.
  await book('on_account', customer_id);
  const saleId = await book('cod', customer_id);
  await settleOutstandingSalePayment({ saleId, storeId, recordedBy: actorId });
  // Five of ten are missing, so goods worth 16,000 become credit on an order that was already
  // paid.
  await pack(saleId, 5);
  await writeSaleTransition({ saleId, storeId, actorId, stage: 'packed', push: { kind: 'outbox' } });
  // A cycle may fail while some uploads wait for others, so errors are swallowed and three rounds
  // are given for all of it to arrive.
  for (let cycle = 0; cycle < 3; cycle++) await device.sync().catch(() => undefined);
  // An hour passes and someone else pushes before the messages are read, so one that is raised
  // late would still be caught.
  await cloud.advanceClock(3_600_000);
  await (await cloud.signIn('akosua')).push();
  expect(await cloud.rows('messages', { type: 'given_credit' })).toEqual([]);
});
