/*
 * Runs the sales reader against a stocked outlet's database, first on the `sales` table and then
 * on `transactions` alone, and expects the same answers from both. Before each of these tests four
 * sales are recorded, one of them is voided, and a deleted row with unreadable metadata is added.
 * A last set of cases changes the columns of a single `sales` row and checks the money label and
 * paid flag that follow.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { insertRow, updateRow } from '#db/rows.ts';
import { milkSale, useStockedOutlet } from '#tests/stocked-outlet.ts';
import { recordLocalSale } from '../transactions/record-sale.ts';
import type { LocalSaleInput } from '../transactions/types.ts';
import { voidTransaction } from '../transactions/void-sale.ts';
import { salesService } from './sales-service.ts';
import type { SalesRecordQuery } from './types.ts';

const { db } = useStockedOutlet();

const storeId = 'adum';
const at = (hour: number) => `2026-03-05T${hour}:00:00.000Z`;
const order = { skipInventoryDeduction: true, metadata: { fulfillmentMode: 'deliver_later' } };
/**
 * The keys become transaction ids, and each place in the list an hour from 10: cash at 10, voided
 * at 11, cod at 12 and delivered at 13. The lists expected below rest on this order.
 */
const DAY: Record<string, Partial<LocalSaleInput>> = {
  cash: { fulfillmentStatus: 'delivered', changeDueCents: 500 },
  voided: {},
  cod: { ...order, paymentMethod: 'cod', paymentStatus: 'pending', fulfillmentStatus: 'placed', cashierId: null },
  delivered: { ...order, paymentMethod: 'card', totalCents: 20000, fulfillmentStatus: 'delivered', cashierId: 'ama' },
};

describe.each(['sales', 'transactions'])('read from %s', (table) => {
  beforeEach(async () => {
    // The stray space must not show: the cashier is expected as 'Kofi Boateng'.
    await insertRow('users', { id: 'kofi', first_name: 'Kofi ', last_name: 'Boateng' });
    for (const [position, [transactionId, sale]] of Object.entries(DAY).entries()) {
      await recordLocalSale(milkSale({ ...sale, transactionId, createdAt: at(10 + position) }));
    }
    await voidTransaction('voided');
    await insertRow('transactions', { id: 'broken', store_id: 'adum', metadata: '{', deleted_at: at(10) });
    // With no `sales` row for the outlet the reader falls back to `transactions`, so the same
    // cases run over the other source.
    if (table === 'transactions') await db.exec('DELETE FROM sales; DELETE FROM sale_items');
  });

  // Both ends of a window count: 11 to 12 takes in the sales placed at exactly those hours.
  test.each<[Partial<SalesRecordQuery>, string[]]>([
    [{}, ['delivered', 'cod', 'voided', 'cash']],
    [{ startDate: new Date(at(11)), endDate: at(12) }, ['cod', 'voided']],
    [{ cashierId: 'kofi', excludeCancelled: true }, ['cash']],
    [{ cashierId: 'ama', includeUnassigned: true }, ['delivered', 'cod']],
    [{ fulfilmentQueueOnly: true }, ['delivered', 'cod']],
    [{ fulfilmentQueueOnly: true, excludeSettledClean: true }, ['cod']],
    [{ limit: 1 }, ['delivered']],
  ])('%j lists %j', async (query, ids) => {
    expect((await salesService.getSalesRecords({ storeId, ...query })).map(({ id }) => id)).toEqual(ids);
  });

  test('a sale is told with its cashier, money and lines, at its own outlet only', async () => {
    expect(await salesService.getSaleDetail(storeId, 'cash')).toMatchObject({
      cashierName: 'Kofi Boateng',
      paymentStatus: 'completed',
      moneyStatusLabel: 'Paid out',
      saleChannel: 'pos',
      changeDueCents: 500,
      itemCount: 2,
      items: [{ productName: 'Milk', baseQuantity: 24 }],
    });
    expect(await salesService.getSaleDetail(storeId, 'voided')).toMatchObject({ paymentStatus: 'cancelled' });
    expect(await salesService.getSaleDetail('tafo', 'cash')).toBeNull();
  });

  test('totals leave out voids, keep unpaid orders apart, and are net of the returns that stand', async () => {
    // Only r1 takes anything off: r2 was refused, r3 cancelled, and r4 points at the voided sale.
    const refund = { store_id: storeId, total_cents: -5000, tax_cents: -833, metadata: '{"type":"return"}' };
    await insertRow('transactions', { ...refund, id: 'r1' });
    await insertRow('transaction_items', { id: 'l1', transaction_id: 'r1', quantity: -1 });
    await insertRow('transactions', { ...refund, id: 'r2', outcome: 'refused' });
    await insertRow('transactions', { ...refund, id: 'r3', payment_status: 'cancelled' });
    await insertRow('transactions', { ...refund, id: 'r4', payment_ref: 'voided' });

    // Revenue is 10000 + 20000 - 5000, and the order value adds the unpaid 10000 of cod. Items are
    // 2 + 2 - 1, and the average is 25000 over 2 sales.
    expect(await salesService.getSalesSummary({ storeId })).toEqual({
      totalRevenueCents: 25000,
      totalOrderValueCents: 35000,
      totalTaxCents: 2501,
      transactionCount: 2,
      itemsSold: 3,
      averageTransactionCents: 12500,
    });
    expect(await salesService.getSalesSummary({ storeId, startDate: at(20) })).toMatchObject({
      totalRevenueCents: 0,
      itemsSold: 0,
    });
    expect(await salesService.getPaymentBreakdown({ storeId })).toEqual([
      { method: 'card', transactionCount: 1, totalCents: 20000 },
      { method: 'cash', transactionCount: 1, totalCents: 10000 },
    ]);
    // The return is not counted here, so the quantity is 4; the 20000 comes from the line
    // subtotals, which the higher total of `delivered` leaves as they were.
    expect(await salesService.getAggregatedItemsSold({ storeId })).toEqual([
      { productName: 'Milk', quantity: 4, totalRevenueCents: 20000 },
    ]);
  });

  test('a new order counts for those who may take it', async () => {
    const count = salesService.countNewFulfilmentQueueOrders;
    // The one new order has no cashier, so 'ama' sees it only when unassigned orders are included.
    expect([await count(storeId), await count(storeId, 'ama'), await count(storeId, 'ama', true)]).toEqual([1, 0, 1]);
  });
});

test.each([
  [{ buyer_payment_status: 'partially_paid', amount_paid_cents: 3000 }, 'Partial', false],
  [
    { buyer_payment_status: 'partially_paid', amount_paid_cents: 3000, source: '{"creditApplied":7000}' },
    'Buyer paid',
    true,
  ],
  [{ source: '{"creditApplied":10000}' }, 'Paid', false],
  [{ store_funds_status: 'in_escrow' }, 'In escrow · CoD due', false],
  [{ store_funds_status: 'in_escrow', buyer_payment_status: 'paid' }, 'In escrow', true],
  [{ buyer_payment_status: 'partially_refunded' }, 'Partly returned', true],
  [{}, 'Unpaid', false],
])('an order with %j reads "%s"', async (columns, moneyStatusLabel, buyerPaid) => {
  // Without a `transactionId` of its own the sale is stored as 'sale-1', the id that the order row
  // must share to be joined.
  await recordLocalSale(milkSale(DAY.cod));
  await updateRow('sales', 'sale-1', columns);
  await insertRow('orders', { id: 'sale-1', store_id: storeId, order_date: at(10), fulfillment_status: 'shipped' });
  expect(await salesService.getSalesRecords({ storeId })).toMatchObject([
    { moneyStatusLabel, buyerPaid, fulfillmentStatus: 'shipped' },
  ]);
});
