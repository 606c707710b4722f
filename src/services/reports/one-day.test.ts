import { expect, test, vi } from 'vitest';
import { addCalendarDay, businessDateInTimezone, listBusinessDates } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { listCollectionsDue } from '#services/sales/allocations/collections-due.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { markOrderDelivered } from '#services/sales/fulfillment/delivery.ts';
import { saveDeliveryFee } from '#services/sales/fulfillment/delivery-edits.ts';
import { settleOutstandingSalePayment } from '#services/sales/fulfillment/settlement.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { expectLibraryToAgree, sumOfColumn } from '#tests/library-agreement.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { listCommercialSales } from './commercial-sales.ts';
import { readOutletBook } from './dashboard.ts';
import { aggregateLineItemsByProduct } from './orders/product-sales.ts';
import { salesOutstandingHeaderCents, salesReceivedHeaderCents } from './orders/ticket-money.ts';
import { readTickets } from './orders/tickets.ts';
import { countPendingSync } from './pending-sync.ts';
import { loadCashDrawer } from './till/cash-drawer.ts';
import { computeDayClose } from './till/day-close.ts';
import { listCategorySales, listHourlySalePoints, listTopCustomers } from './till/sales-breakdowns.ts';
import { buildTaxCsv, loadTaxReport } from './till/tax-report.ts';
import { buildCashierCsv, buildCollectionsCsv, buildDayCloseCsv, buildTenderCsv } from './till/till-csv.ts';

vi.setConfig({ testTimeout: 120_000 });

const { db, storeId, sync, setOnline, newDevice } = useSyncedDevice();
const cashierId = DEMO_PEOPLE.abena.id;
const chequeDetails = { chequeNumber: '001', bankCode: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-04-05' };

/** Leaves out the demo outlet's own sales. */
const made = new Set<string>();
let customerId: string;
let morning: Record<string, number>;

function newId(): string {
  const id = crypto.randomUUID();
  made.add(id);
  return id;
}

/** A tenth of what is charged is tax. */
function taxed(cents: number) {
  const components = Object.entries({ VAT: 6, NHIL: 3, GETFUND: 1 }).map(([code, part]) => ({
    code,
    cents: (cents * part) / 100,
  }));
  return { subtotal_cents: cents * 0.9, tax_cents: cents / 10, total_cents: cents, tax_breakdown: { components } };
}

/** Bags at 2000. */
async function sell(method: string, quantity: number, more: JsonRecord = {}, handedOver?: number): Promise<string> {
  const [saleId, cents] = [newId(), quantity * 2000];
  const line = { product_id: demoProductId('NP-101'), product_name: 'Rice', quantity, unit_price_cents: 2000 };
  const metadata = {
    ...{ store_id: storeId, cashier_id: cashierId, customer_id: customerId },
    ...taxed(cents),
    cartItems: [{ ...line, subtotal_cents: cents, tax_cents: cents / 10 }],
    ...more,
  };
  const request = loosePayment({ saleId, method, amount: handedOver ?? cents, currency: 'GHS', metadata });
  const pay = method === 'cod' ? paymentService.processCodPayment : paymentService.processPayment;
  expect(await pay(request)).toMatchObject({ success: true });
  return saleId;
}

async function takeBack(saleId: string, returnQuantity: number): Promise<void> {
  const items = [{ itemId: (await loadReturnableSale(storeId, saleId))?.items[0]?.id, returnQuantity }];
  await returnItems({ id: newId(), storeId, saleId, cashierId, items, refundMethod: 'cash', reason: 'Other' });
}

// With tomorrow, in case midnight passes meanwhile.
const today = businessDateInTimezone(nowMs());
const tomorrow = addCalendarDay(today, 1);

/** The reports that come as sums, which hold the demo outlet's own sales too. */
async function readSums(): Promise<Record<string, number>> {
  const net = (rows: { netCents: number }[]) => sumBy(rows, (row) => row.netCents);
  const tax = await loadTaxReport(storeId, { from: `${today}T00:00:00.000Z`, to: `${tomorrow}T23:59:59.999Z` });
  return {
    ...(await loadCashDrawer(storeId, today, tomorrow, 'Africa/Accra')),
    ...Object.fromEntries(tax.map((row) => [row.code, row.netCents])),
    taxCsv: sumOfColumn(buildTaxCsv(tax), 3),
    home: (
      await readOutletBook({ storeId, timezone: 'Africa/Accra', range: { start: today, end: tomorrow, dates: [] } })
    ).totalSales,
    byHour: net(await listHourlySalePoints(storeId, today, tomorrow)),
    byCustomer: net(await listTopCustomers(storeId, today, tomorrow)),
    byCategory: net(await listCategorySales(storeId, today, tomorrow)),
    debts: sumOfColumn(buildCollectionsCsv(await listCollectionsDue(storeId)), 1),
  };
}

async function expectTheDaysFigures(): Promise<void> {
  const added = Object.entries(await readSums()).map(([name, cents]) => [name, cents - (morning[name] ?? 0)]);
  expect(Object.fromEntries(added)).toEqual({
    ...{ salesCents: 7000 + 10_000 + 6000 + 9000, collectedCents: 12_000 + 3000, refundedCents: 4000 },
    ...{ totalCents: 43_000, withRepsCents: 0 },
    ...{ VAT: 3900, NHIL: 1950, GETFUND: 650, taxCsv: 6500 },
    // None of these takes a return off, and lines are before the coupon.
    ...{ byHour: 71_000, byCustomer: 71_000, byCategory: 72_000 },
    // The day close's net, without the cheque that has not cleared.
    home: 65_000 - 2000,
    debts: 5000 + 2000 + 2000,
  });

  const sales = (await listCommercialSales(storeId, today, tomorrow)).filter(({ id }) => made.has(id));
  const close = computeDayClose(sales, null, listBusinessDates(today, tomorrow));
  expect(close).toMatchObject({
    txCount: 9,
    grossCents: 64_900,
    discountCents: 1000,
    returnCents: 4000 + 2000,
    netCents: 71_000 - 6000,
    taxCents: 7100 - 600,
    basketCents: 7222,
    creditExtendedCents: 8000,
    cashExpectedCents: 10_000 + 9000 + 7000,
    receivedCents: 10_000 + 9000 + 10_000 + 6000 + 4000 + 12_000,
    tender: [
      { method: 'cash', cents: 10_000 + 10_000 + 9000 + 7000, count: 4 },
      { method: 'cod', cents: 12_000, count: 1 },
      { method: 'on_account', cents: 8000, count: 1 },
      { method: 'card', cents: 4000 + 3000, count: 1 },
      { method: 'mobile_money', cents: 6000, count: 1 },
      { method: 'cheque', cents: 2000, count: 1 },
    ],
    cashiers: [{ cashierId, txCount: 9, netCents: 71_000 }],
  });
  expect(sumOfColumn(buildDayCloseCsv('Adum', 'Abena', close, sales).split('\n\n')[3]!, 7)).toBe(71_000);
  expect(sumBy(sales, (sale) => sale.shippingCents)).toBe(1500);
  expect(sumOfColumn(buildTenderCsv(close), 1)).toBe(71_000);
  expect(sumOfColumn(buildCashierCsv(close.cashiers), 2)).toBe(71_000);

  const { ledgers, orders: all } = await readTickets({ storeId });
  const orders = all.filter(({ id }) => made.has(id));
  // Unlike the day close, the history counts what was paid in part.
  expect(salesReceivedHeaderCents(orders, ledgers)).toBe(51_000 + 6000 + 3000 - 4000);
  expect(salesOutstandingHeaderCents(orders)).toBe(5000 + 2000 + 2000);
  const standing = orders.filter((order) => order.totalCents > 0 && order.displayStatusKey !== 'cancelled');
  expect(aggregateLineItemsByProduct(standing.flatMap((order) => order.items))).toMatchObject([
    { quantity: 36, salesCents: 72_000, orderCount: 9 },
  ]);
}

test('a day reckoned by hand reads the same offline, after a sync, in the library and on a second till', async () => {
  const withoutDebt = 'SELECT id FROM customers WHERE NOT is_default AND credit_balance_cents = 0';
  customerId = (await db.first<{ id: string }>(withoutDebt))!.id;
  morning = await readSums();
  setOnline(false);
  const deposit = await sell('cash', 5, { fulfillmentMode: 'deliver_later' }, 7000);
  await settleOutstandingSalePayment({ saleId: deposit, storeId, collectType: 'card' });
  await takeBack(await sell('cash', 5), 2);
  await sell('mobile_money', 3, { recordTenderRemainder: true, payment_ref: 'momo-1' });
  await sell('card', 2, { recordTenderRemainder: true, payment_ref: 'card-1' });
  await settleOutstandingSalePayment({ saleId: await sell('on_account', 4), storeId, amountCents: 3000 });
  const delivery = { saleId: await sell('cod', 6), storeId };
  // The fee is in none of the day's figures.
  await saveDeliveryFee(delivery.saleId, 1500);
  await settleOutstandingSalePayment(delivery);
  const delivered = await markOrderDelivered({
    ...delivery,
    actorId: cashierId,
    isPos: true,
    canFulfil: true,
    permissionsReady: true,
  });
  expect(delivered.status).toBe('delivered');
  await sell('cheque', 1, { chequeDetails });
  // No money goes back, since 4000 are still owed. The goods are no longer sold all the same.
  await takeBack(await sell('cash', 5, {}, 6000), 1);
  await sell('cash', 5, { ...taxed(9000), coupon_discount_cents: 1000 }, 9000);
  const voided = await sell('cash', 2);
  await takeBack(voided, 1);
  await voidSaleWithAccount(voided);

  await expectTheDaysFigures();
  expect(await countPendingSync(storeId)).toBeGreaterThanOrEqual(made.size);

  setOnline(true);
  await sync();
  await expectTheDaysFigures();
  expect(await countPendingSync(storeId)).toBe(0);
  // The demo outlet's own sales too, and yesterday's return.
  await expectLibraryToAgree(storeId, addCalendarDay(today, -1), tomorrow);
  await newDevice();
  await expectTheDaysFigures();
});
