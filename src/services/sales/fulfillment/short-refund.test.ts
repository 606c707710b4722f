// An order is paid at the counter and packed without some of its goods, for which its customer gets cash back.

import { expect, test } from 'vitest';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { paymentService } from '../payments/payment-service.ts';
import { settleOutstandingSalePayment } from './settlement.ts';
import { writeSaleTransition } from './stages/transition.ts';
import { commitShortPick } from './stock/short-pick.ts';

const device = useSyncedDevice('kwabena');
const { cloud, storeId } = device;

test('cash that went back for missing goods is gone from the drawer, though the cloud hears of it before the payment', async () => {
  wireAllocations();
  const actorId = DEMO_PEOPLE.kwabena.id;
  const cartItems = [{ product_id: demoProductId('NP-101'), name: 'Rice', quantity: 10, price_cents: 3200 }];
  const sums = { subtotal_cents: 32_000, tax_cents: 0, total_cents: 32_000 };
  const metadata = { store_id: storeId, cashier_id: actorId, fulfillmentMode: 'deliver_later', cartItems, ...sums };
  const booked = loosePayment({ method: 'cod', amount: 32_000, currency: 'GHS', metadata });
  const { transactionId: saleId = '' } = await paymentService.processPayment(booked);
  await settleOutstandingSalePayment({ saleId, storeId, recordedBy: actorId });

  const sql = 'SELECT id AS itemId, 7 AS fulfilledSelectedQuantity FROM transaction_items WHERE transaction_id = ?';
  const lines = await device.db.all<{ itemId: string; fulfilledSelectedQuantity: number }>(sql, [saleId]);
  const { quote } = await commitShortPick({ saleId, storeId, actorId, lines, isMarketplace: false, online: true });
  expect(quote.refund?.back.cash).toBe(9600);
  await writeSaleTransition({ saleId, storeId, actorId, stage: 'packed', push: { kind: 'outbox' } });
  // The refund waits for the payment, which is in the same upload.
  await expect(device.sync()).rejects.toThrow('1 unsent');
  await device.sync();
  const inDrawer = "SELECT total(cents) FROM money_movements WHERE place = 'drawer' AND sale_id = ?";
  expect(cloud.cloud.db.number(inDrawer, saleId)).toBe(32_000 - 9600);
});
