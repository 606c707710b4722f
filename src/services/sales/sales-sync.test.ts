/*
 * Rings up sales on a synced test device and checks that device and cloud agree on stock, customer
 * balance and sale rows. Each test takes a snapshot of what the device shows, syncs, and expects
 * the same snapshot again, so a sync may change bookkeeping but not what staff read. `sell` makes
 * the sales, `asShown` takes the snapshot and `expectBothToHold` compares the totals. The expected
 * totals count from the stock and balance that are there before the first sale.
 */
import { beforeEach, expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { buildTaxBreakdownSnapshot, decomposeInclusiveFlat } from '#lib/trade/money/tax.ts';
import { GHANA_DEFAULT_TAX_COMPONENTS } from '#lib/trade/money/tax-config.ts';
import type { JsonRecord } from '#lib/values.ts';
import { getLocalFloorStockByProductIds } from '#services/catalog/product-list.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { paymentService } from './payments/payment-service.ts';
import { salesService } from './records/sales-service.ts';
import { assignTransaction } from './transactions/assign-sale.ts';
import { sweepOrphanedLocalWrites } from './transactions/outbox-sweep.ts';
import { voidTransaction } from './transactions/void-sale.ts';

const device = useSyncedDevice();
const { db, cloud, storeId, sync } = device;

const GARI = demoProductId('NP-105');
const GARI_IN_STOCK = 180.5;
/**
 * 10000 with tax included splits into 8333 before tax and 1667 of tax, which is the `tax_cents`
 * expected in the cloud below.
 */
const tax = decomposeInclusiveFlat(10000, GHANA_DEFAULT_TAX_COMPONENTS);
const chequeDetails = { chequeNumber: '001', bankCode: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-04-05' };

let customer: { id: string; credit_balance_cents: number };

// The customer is read again after the sync, because its balance is the starting point for the
// sums in each test.
beforeEach(async () => {
  await sync();
  customer = (await db.first('SELECT * FROM customers WHERE is_default = 0 ORDER BY name'))!;
});

/** Three olonkas of 2.5 kg, for 10000 after a coupon. */
async function sell(method: PaymentMethodId, amount: number, metadata: JsonRecord = {}): Promise<string> {
  // Three units of 2.5 take 7.5 from stock. Their price is 3 × 3400 = 10200, and the coupon of 200
  // brings it to the total of 10000.
  const line = { product_id: GARI, name: 'Gari', quantity: 3, conversion_factor: 2.5, price_cents: 3400 };
  const result = await paymentService.processPayment(
    loosePayment({
      method,
      amount,
      currency: 'GHS',
      metadata: {
        store_id: storeId,
        cashier_id: DEMO_PEOPLE.akosua.id,
        customer_id: customer.id,
        subtotal_cents: tax.preTaxAmount,
        tax_cents: tax.taxAmount,
        total_cents: 10000,
        coupon_discount_cents: 200,
        tax_breakdown: buildTaxBreakdownSnapshot(tax.components),
        cartItems: [line],
        ...metadata,
      },
    }),
  );
  expect(result).toMatchObject({ success: true });
  return result.transactionId!;
}

/**
 * All four figures are compared in one object, so a failure shows at once whether the device, the
 * cloud or both are off.
 */
async function expectBothToHold(stock: number, balance: number): Promise<void> {
  expect({
    stock: (await getLocalFloorStockByProductIds(storeId, [GARI])).get(GARI),
    balance: (await getRow('customers', customer.id))?.credit_balance_cents,
    cloudStock: (await cloud.rows('inventory', { store_id: storeId, product_id: GARI }))[0].quantity,
    cloudBalance: (await cloud.row('customers', customer.id)).credit_balance_cents,
  }).toEqual({ stock, balance, cloudStock: stock, cloudBalance: balance });
}

const asShown = (ids: string[]) =>
  Promise.all(
    ids.map(async (id) => {
      // `updatedAt` and `synced` are left out because a sync may change them without changing the
      // sale. Lines are cut down to id, quantities and subtotal.
      const { metadata, itemRows, items, updatedAt, synced, ...shown } = (await salesService.getSaleDetail(
        storeId,
        id,
      ))!;
      return { ...shown, lines: items.map((line) => [line.id, line.quantity, line.baseQuantity, line.subtotalCents]) };
    }),
  );

test('a morning without a network reaches the cloud once, and reads the same afterwards', async () => {
  // The first sale is made before the network goes, the other six without it, so the later sync
  // has to deal with both kinds.
  const ids = [await sell('cod', 10000)];
  device.setOnline(false);
  ids.push(
    await sell('cash', 12000, { customer_id: null, isWalkIn: true, change: 2000 }),
    await sell('cash', 9000, { isPartial: true, newCredit: 1000 }),
    await sell('cash', 10500, { changeToCredit: true, newCredit: 500 }),
    await sell('on_account', 10000),
    await sell('cheque', 10000, { chequeDetails }),
    await sell('cheque', 4000, { chequeDetails, splitCashReceivedCents: 6000, isPartial: true }),
  );
  const before = [await asShown(ids), await salesService.getSalesSummary({ storeId })];

  device.setOnline(true);
  await sync();
  // The second sync would show anything that is sent or applied twice, as stock and balance would
  // then move again.
  await sync();

  // Seven sales were made but stock falls by six times 7.5, from 180.5 to 135.5, so one of them
  // leaves the floor stock alone. The balance rise of 34500 equals 10000 each for cod, on account
  // and the full cheque, 4000 for the split cheque and 1000 left unpaid, less 500 of change kept
  // as credit.
  await expectBothToHold(GARI_IN_STOCK - 6 * 7.5, customer.credit_balance_cents + 34500);
  expect([await asShown(ids), await salesService.getSalesSummary({ storeId })]).toEqual(before);
  for (const id of ids) {
    const tax_breakdown = buildTaxBreakdownSnapshot(tax.components);
    expect(await cloud.row('sales', id)).toMatchObject({
      total_cents: 10000,
      tax_cents: 1667,
      discount_cents: 200,
      tax_breakdown,
    });
    expect(await getRow('sales', id)).toMatchObject({ synced: 1, version: expect.toSatisfy((version) => version > 1) });
  }
});

test('a lost entry, a void and an assignment all arrive', async () => {
  const [lost, voided] = [await sell('cash', 10000), await sell('cash', 10000)];
  const order = await sell('cash', 10000, { fulfillmentMode: 'deliver_later' });
  // Without its outbox row the sale is an orphan: unsent, with nothing queued to send it. The row
  // is found under the store id and sale id joined by a colon.
  await db.run("DELETE FROM sync_queue WHERE entity_type = 'transactions' AND entity_id = ?", [`${storeId}:${lost}`]);
  // Forced, because the sweep otherwise runs once per page load and an earlier run would turn this
  // call into an empty result.
  await sweepOrphanedLocalWrites({ force: true });
  await sync();
  // The void and the assignment come after a sync, so they must travel as changes of their own to
  // sales made earlier.
  await voidTransaction(voided);
  await assignTransaction(order, DEMO_PEOPLE.kwabena.id);
  const before = await asShown([lost, voided, order]);
  await sync();

  // Only one portion of 7.5 is gone in the end: the void gives its goods back and the order for
  // later delivery takes none from the floor. All three were paid in full by cash, so the balance
  // stays.
  await expectBothToHold(GARI_IN_STOCK - 7.5, customer.credit_balance_cents);
  expect(await asShown([lost, voided, order])).toEqual(before);
  expect(await Promise.all([lost, voided, order].map((id) => cloud.row('sales', id)))).toMatchObject([
    { lifecycle_status: 'completed' },
    { lifecycle_status: 'voided' },
    { cashier_id: DEMO_PEOPLE.kwabena.id, fulfillment_status: 'processing' },
  ]);
});
