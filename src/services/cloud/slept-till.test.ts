/*
 * Sells twice on an offline till, with twelve hours of sleep after each sale, then syncs and
 * compares the cloud's rows with the times noted at the till. The sleep is simulated by a clock
 * that the test moves on by hand.
 */
import { afterEach, expect, test } from 'vitest';
import { HOUR_MS, MINUTE_MS, nowIso, setClock } from '#lib/time.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';

const { cloud, storeId, setOnline, sync } = useSyncedDevice('akosua');
// The clock is set for the whole module, so it is put back even when a test fails.
afterEach(() => setClock());

async function sell() {
  const sums = { subtotal_cents: 1400, tax_cents: 0, total_cents: 1400 };
  const line = { product_id: demoProductId('NP-117'), product_name: 'Paste', quantity: 4, unit_price_cents: 350 };
  const who = { store_id: storeId, cashier_id: DEMO_PEOPLE.akosua.id };
  const metadata = { ...sums, ...who, cartItems: [{ ...sums, ...line }] };
  const request = { method: 'cash', amount: 1400, currency: 'GHS', metadata };
  const { transactionId } = await paymentService.processPayment(loosePayment(request));
  return { id: String(transactionId), at: nowIso() };
}

test('what a till sells without a network, between nights asleep with its page in sight, counts on its own day', async () => {
  await sync();
  setOnline(false);
  // `performance.now()` stands still while the device sleeps, as on a Mac or under Linux.
  let asleepMs = 0;
  // The function reads `asleepMs` at each call, so raising it later moves the clock on.
  setClock(() => Date.now() + asleepMs);
  const sold: Awaited<ReturnType<typeof sell>>[] = [];
  for (let night = 0; night < 2; night++) {
    sold.push(await sell());
    asleepMs += 12 * HOUR_MS;
  }
  setOnline(true);
  await sync();
  // By now the first sale is 24 hours old and the second 12, so a row stamped at sync time would
  // miss the one-minute tolerance by far.
  for (const { id, at } of sold) {
    const { created_at } = await cloud.row('transactions', id);
    expect(Math.abs(Date.parse(created_at) - Date.parse(at))).toBeLessThan(MINUTE_MS);
  }
});
