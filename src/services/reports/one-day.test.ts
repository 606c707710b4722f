import { expect, test, vi } from 'vitest';
import { addCalendarDay, businessDateInTimezone, listBusinessDates } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { loadSaleLinkedLedgerBySale } from '#services/sales/allocations/linked-ledger.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { settleOutstandingSalePayment } from '#services/sales/fulfilment/settlement.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { legacyLocalToSales } from '#services/sales/projection/legacy-local-to-sales.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { listCommercialSales } from './commercial-sales.ts';
import { computeDayClose } from './day-close.ts';
import { orderReportsService } from './orders/order-reports-service.ts';
import { aggregateLineItemsByProduct } from './orders/product-sales.ts';
import {
  loadCustomerDueCentsById,
  salesCreditCoverByTicket,
  salesOutstandingHeaderCents,
  salesReceivedHeaderCents,
} from './orders/ticket-money.ts';
import { countPendingSync } from './pending-sync.ts';
import { buildDayCloseCsv } from './till-csv.ts';

vi.setConfig({ testTimeout: 120_000 });

const { db, storeId, sync, setOnline, newDevice } = useSyncedDevice();
const cashierId = DEMO_PEOPLE.abena.id;
const chequeDetails = { chequeNumber: '001', bankCode: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-04-05' };

/** Leaves out the demo outlet's own sales. */
const made = new Set<string>();
let customerId: string;

function newId(): string {
  const id = crypto.randomUUID();
  made.add(id);
  return id;
}

/** Bags at 2000, a tenth of which is tax. */
async function sell(method: string, quantity: number, more: JsonRecord = {}, handedOver?: number): Promise<string> {
  const [saleId, cents] = [newId(), quantity * 2000];
  const line = { product_id: demoProductId('NP-101'), product_name: 'Rice', quantity, unit_price_cents: 2000 };
  const metadata = {
    ...{ store_id: storeId, cashier_id: cashierId, customer_id: customerId },
    ...{ subtotal_cents: cents * 0.9, tax_cents: cents / 10, total_cents: cents },
    cartItems: [{ ...line, subtotal_cents: cents, tax_cents: cents / 10 }],
    ...more,
  };
  const request = loosePayment({ saleId, method, amount: handedOver ?? cents, currency: 'GHS', metadata });
  expect(await paymentService.processPayment(request)).toMatchObject({ success: true });
  return saleId;
}

async function takeBack(saleId: string, returnQuantity: number): Promise<void> {
  const items = [{ itemId: (await loadReturnableSale(storeId, saleId))?.items[0]?.id, returnQuantity }];
  await returnItems({ id: newId(), storeId, saleId, cashierId, items, refundMethod: 'cash', reason: 'Other' });
}

async function expectTheDaysFigures(): Promise<void> {
  // With yesterday, in case midnight passes meanwhile.
  const today = businessDateInTimezone(nowMs());
  const yesterday = addCalendarDay(today, -1);
  const sales = (await listCommercialSales(storeId, yesterday, today)).filter(({ id }) => made.has(id));
  const close = computeDayClose(sales, null, listBusinessDates(yesterday, today));
  expect(close).toMatchObject({
    txCount: 8,
    grossCents: 54_100,
    discountCents: 1000,
    returnCents: 4000,
    netCents: 59_000 - 4000,
    taxCents: 5900 - 400,
    basketCents: 6875,
    creditExtendedCents: 8000,
    cashExpectedCents: 10_000 + 9000 + 7000,
    receivedCents: 10_000 + 9000 + 10_000 + 6000 + 4000,
    tender: [
      { method: 'cash', cents: 10_000 + 10_000 + 9000 + 7000, count: 4 },
      { method: 'on_account', cents: 8000, count: 1 },
      { method: 'card', cents: 4000 + 3000, count: 1 },
      { method: 'mobile_money', cents: 6000, count: 1 },
      { method: 'cheque', cents: 2000, count: 1 },
    ],
    cashiers: [{ cashierId, txCount: 8, netCents: 59_000 }],
  });
  const lines = buildDayCloseCsv('Adum', 'Abena', close, sales).split('\n\n')[3]!.split('\n').slice(1);
  expect(sumBy(lines, (line) => Number(JSON.parse(`[${line}]`)[7]))).toBe(59_000);

  const orders = (await orderReportsService.getSnapshot({ storeId })).orders.filter(({ id }) => made.has(id));
  const ledgers = await loadSaleLinkedLedgerBySale(made);
  const cover = salesCreditCoverByTicket(orders, ledgers, await loadCustomerDueCentsById([customerId]));
  // Unlike the day close, the history counts the 6000 of the part payment.
  expect(salesReceivedHeaderCents(orders, ledgers)).toBe(39_000 + 6000);
  expect(salesOutstandingHeaderCents(orders, ledgers, cover)).toBe(8000 + 4000 + 2000);
  const standing = orders.filter((order) => order.totalCents > 0 && order.displayStatusKey !== 'cancelled');
  expect(aggregateLineItemsByProduct(standing.flatMap((order) => order.items))).toMatchObject([
    { quantity: 30, salesCents: 60_000, orderCount: 8 },
  ]);
}

test('a day reckoned by hand reads the same offline, after a sync and on a second till', async () => {
  const withoutDebt = 'SELECT id FROM customers WHERE NOT is_default AND credit_balance_cents = 0';
  customerId = (await db.first<{ id: string }>(withoutDebt))!.id;
  setOnline(false);
  const deposit = await sell('cash', 5, { fulfillmentMode: 'deliver_later' }, 7000);
  await settleOutstandingSalePayment({ saleId: deposit, storeId, collectType: 'card' });
  await takeBack(await sell('cash', 5), 2);
  await sell('mobile_money', 3, { recordTenderRemainder: true, payment_ref: 'momo-1' });
  await sell('card', 2, { recordTenderRemainder: true, payment_ref: 'card-1' });
  await sell('on_account', 4);
  await sell('cheque', 1, { chequeDetails });
  await sell('cash', 5, {}, 6000);
  await sell('cash', 5, { subtotal_cents: 8100, tax_cents: 900, total_cents: 9000, coupon_discount_cents: 1000 }, 9000);
  const voided = await sell('cash', 2);
  await takeBack(voided, 1);
  await voidSaleWithAccount(voided);

  await expectTheDaysFigures();
  expect(await countPendingSync(storeId)).toBeGreaterThanOrEqual(made.size);
  await legacyLocalToSales(db, storeId);
  await expectTheDaysFigures();

  setOnline(true);
  await sync();
  await expectTheDaysFigures();
  expect(await countPendingSync(storeId)).toBe(0);
  await newDevice();
  await expectTheDaysFigures();
});
