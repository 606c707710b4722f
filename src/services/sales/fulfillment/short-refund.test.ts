// An order is paid at the counter, and its customer gets cash back: it is packed without some of its goods, or comes to nothing.

import { expect, test } from 'vitest';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { voidSaleWithAccount } from '../cancellation/void-with-account.ts';
import { paymentService } from '../payments/payment-service.ts';
import { settleOutstandingSalePayment } from './settlement.ts';
import { writeSaleTransition } from './stages/transition.ts';
import { commitShortPick } from './stock/short-pick.ts';

const device = useSyncedDevice('kwabena');
const { cloud, storeId } = device;

const actorId = DEMO_PEOPLE.kwabena.id;

async function bookPaid(collectType?: 'card'): Promise<string> {
  wireAllocations();
  const cartItems = [{ product_id: demoProductId('NP-101'), name: 'Rice', quantity: 10, price_cents: 3200 }];
  const sums = { subtotal_cents: 32_000, tax_cents: 0, total_cents: 32_000 };
  const metadata = { store_id: storeId, cashier_id: actorId, fulfillmentMode: 'deliver_later', cartItems, ...sums };
  const booked = loosePayment({ method: 'cod', amount: 32_000, currency: 'GHS', metadata });
  const { transactionId: saleId = '' } = await paymentService.processPayment(booked);
  await settleOutstandingSalePayment({ saleId, storeId, recordedBy: actorId, collectType });
  return saleId;
}

async function pack(saleId: string, quantity: number) {
  const sql = 'SELECT id AS itemId, ?2 AS fulfilledSelectedQuantity FROM transaction_items WHERE transaction_id = ?1';
  const lines = await device.db.all<{ itemId: string; fulfilledSelectedQuantity: number }>(sql, [saleId, quantity]);
  return commitShortPick({ saleId, storeId, actorId, lines, isMarketplace: false, online: true });
}

const inDrawer = (saleId: string) =>
  cloud.cloud.db.number("SELECT total(cents) FROM money_movements WHERE place = 'drawer' AND sale_id = ?", saleId);

test('cash that went back for missing goods is gone from the drawer, though the cloud hears of it before the payment', async () => {
  const saleId = await bookPaid();
  const { quote } = await pack(saleId, 7);
  expect(quote.refund?.back.cash).toBe(9600);
  await writeSaleTransition({ saleId, storeId, actorId, stage: 'packed', push: { kind: 'outbox' } });
  // The refund waits for the payment, which is in the same upload.
  await expect(device.sync()).rejects.toThrow('1 unsent');
  await device.sync();
  expect(inDrawer(saleId)).toBe(32_000 - 9600);
});

test.each([
  ['is voided', 'cash', 0, (saleId: string) => voidSaleWithAccount(saleId)],
  ['is voided', 'card', -32_000, (saleId: string) => voidSaleWithAccount(saleId)],
  ['is not found', 'cash', 0, (saleId: string) => pack(saleId, 0)],
  ['is not found', 'card', -32_000, (saleId: string) => pack(saleId, 0)],
] as const)(
  'all of an order that %s went back, though it was paid by %s before the cloud knew of it',
  async (_, way, cents, undo) => {
    const saleId = await bookPaid(way === 'card' ? way : undefined);
    await undo(saleId);
    await device.sync();
    expect(inDrawer(saleId)).toBe(cents);
    expect(cloud.cloud.db.number('SELECT total(cents) FROM money_movements WHERE sale_id = ?', saleId)).toBe(0);
  },
);
