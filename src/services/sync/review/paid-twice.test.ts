/*
 * Plays out one cash-on-delivery order that two devices settle, and checks both answers to the
 * card that follows. The first device books the order and syncs it, the second settles it offline,
 * and the first then settles it too and syncs before the second comes back. The order of these
 * steps decides whose payment is saved online and on which device the card appears. Each answer
 * has to leave the same balance here and in the cloud.
 */
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { codCollectCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { listCreditTransactionAllocations } from '#services/sales/allocations/trail.ts';
import { settleOutstandingSalePayment } from '#services/sales/fulfillment/settlement.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { DEMO_PEOPLE, demoCustomerId, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { triggerForegroundSync } from '../../outbox/triggers.ts';
import { resolveReviewKeepDevice, resolveReviewKeepServer } from './decisions.ts';
import { listReviewCards } from './review-cards.ts';

const { storeId, cloud, sync, newDevice, layAside, setOnline } = useSyncedDevice();
const saleId = 'a1b2c3d4-0000-4000-8000-000000000001';
const akua = demoCustomerId('akua');

async function bookOrder(): Promise<void> {
  const line = { product_id: demoProductId('NP-101'), quantity: 2, unit_price_cents: 3200, subtotal_cents: 6400 };
  const metadata = {
    store_id: storeId,
    cashier_id: DEMO_PEOPLE.abena.id,
    customer_id: akua,
    fulfillmentMode: 'deliver_later',
    subtotal_cents: 6400,
    tax_cents: 0,
    total_cents: 6400,
    cartItems: [line],
  };
  await paymentService.processPayment(loosePayment({ saleId, method: 'cod', amount: 6400, currency: 'GHS', metadata }));
}

// The order costs 6400. Paid twice, 12800 came in, so 6400 too much stands to the customer's
// credit and the balance is -6400. If it is the same money, the balance ends at 0.
test.each([
  ['The customer paid twice', resolveReviewKeepDevice, -6400],
  ['It is the same money', resolveReviewKeepServer, 0],
])('an order was paid at two tills without a network: “%s”', async (label, choose, balance) => {
  wireAllocations();
  await bookOrder();
  await sync();
  // Laid aside after the sync, so both devices start from the same unpaid order.
  const takeUpFirst = layAside();
  await newDevice('kwabena');
  setOnline(false);
  await settleOutstandingSalePayment({ saleId, storeId });
  const takeUpSecond = layAside();
  await takeUpFirst();
  // This payment reaches the cloud first, which is why the card names Abena as the one saved
  // online.
  await settleOutstandingSalePayment({ saleId, storeId });
  await sync();

  // Back on the second device, whose own payment is still waiting and now meets the other one.
  await takeUpSecond();
  await triggerForegroundSync();
  const [card, ...others] = await listReviewCards();
  expect(others).toEqual([]);
  expect(card?.explanation.details).toMatch(/Saved online: ₵64.00 · [\d:]+ · Abena Boateng\.$/);
  expect(card?.explanation.choices).toContainEqual(expect.objectContaining({ label }));
  await choose(card!.item.id);
  await sync();
  expect(await getRow('customers', akua)).toMatchObject({ credit_balance_cents: balance });
  expect(await cloud.row('customers', akua)).toMatchObject({ credit_balance_cents: balance });
  expect(await cloud.row('sales', saleId)).toMatchObject({ buyer_payment_status: 'paid' });
  // Whichever answer is given, the order's own entry stays applied once, for 6400: a second
  // payment that counts must not pay the order again.
  expect(await listCreditTransactionAllocations(codCollectCreditIdForSale(saleId))).toMatchObject([
    { amountCents: 6400, status: 'applied' },
  ]);
});
