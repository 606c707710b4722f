/*
 * Takes sales through returns, a coupon, a lowered order, a shortage and a void, and after the
 * steps reads the tax twice: from the day close and from the tax report. Both must move by the
 * same cents each time. The steps share one device and one running sum, so their order matters and
 * each figure builds on those before it.
 */
import { expect, test } from 'vitest';
import { addCalendarDay, businessDateInTimezone, listBusinessDates } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { GHANA_TAXES } from '#lib/trade/money/ghana-taxes.ts';
import { amountsOfLines, decomposeInclusiveFlat } from '#lib/trade/money/tax.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { loadRepBookingEditContext, saveRepBookingEdit } from '#services/sales/booking-edit/booking-service.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { commitShortPick } from '#services/sales/fulfillment/stock/short-pick.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { expectLibraryToAgree } from '#tests/library-agreement.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../start/allocations.ts';
import { listCommercialSales } from './commercial-sales.ts';
import { computeDayClose } from './till/day-close.ts';
import { loadTaxReport } from './till/tax-report.ts';

const { db, storeId, sync } = useSyncedDevice();
const actorId = DEMO_PEOPLE.abena.id;
const [RICE, MILK] = [demoProductId('NP-101'), demoProductId('NP-102')];

const today = businessDateInTimezone(nowMs());
const tomorrow = addCalendarDay(today, 1);

/**
 * The price includes the tax, so the tax is taken out of the subtotal and not added to it. An
 * exempt line goes the same way with `taxExempt` set.
 */
function lineOf(product_id: string, quantity: number, price: number, tax_exempt: boolean) {
  const subtotal_cents = quantity * price;
  const { taxAmount, components } = decomposeInclusiveFlat(subtotal_cents, GHANA_TAXES, { taxExempt: tax_exempt });
  return {
    product_id,
    product_name: product_id,
    quantity,
    unit_price_cents: price,
    subtotal_cents,
    tax_cents: taxAmount,
    metadata: { tax_components: components, tax_exempt },
  };
}

async function sell(customer_id: string, method: string, more: JsonRecord = {}, couponCents = 0): Promise<string> {
  // 9.99 with 1.66 of tax, and 5.00 without any.
  const lines = [lineOf(RICE, 3, 333, false), lineOf(MILK, 2, 250, true)];
  // 1499 is 999 for the rice and 500 for the milk. A coupon lowers what is paid, while the lines
  // keep their full prices.
  const { amounts, tax_breakdown } = amountsOfLines(lines, 1499 - couponCents);
  // Without a coupon this is 0, and spreading a number adds no field.
  const coupon = couponCents && { coupon_discount_cents: couponCents };
  const metadata = {
    store_id: storeId,
    cashier_id: actorId,
    customer_id,
    cartItems: lines,
    ...amounts,
    tax_breakdown,
    ...coupon,
    ...more,
  };
  const request = loosePayment({ method, amount: amounts.total_cents, currency: 'GHS', metadata });
  const result = await paymentService.processPayment(request);
  expect(result).toMatchObject({ success: true });
  return result.transactionId!;
}

/**
 * Rice first and milk second, whatever order the sale gives them in, so that `takeBack` can go by
 * position.
 */
async function linesOf(saleId: string) {
  const { items } = (await loadReturnableSale(storeId, saleId))!;
  return [RICE, MILK].map((product) => items.find((item) => item.productId === product)!);
}

/**
 * Quantities are for rice, then milk. One that is left out counts as 0 and its line isn't sent.
 */
async function takeBack(saleId: string, ...quantities: number[]): Promise<void> {
  const items = (await linesOf(saleId))
    .map(({ id }, index) => ({ itemId: id, returnQuantity: quantities[index] ?? 0 }))
    .filter((item) => item.returnQuantity > 0);
  await returnItems({ storeId, saleId, cashierId: actorId, items, refundMethod: 'cash', reason: 'Other' });
}

/**
 * Covers tomorrow too, so that a run that passes midnight still finds what it has written.
 */
async function readTax() {
  const sales = await listCommercialSales(storeId, today, tomorrow);
  const rows = await loadTaxReport(storeId, { from: `${today}T00:00:00.000Z`, to: `${tomorrow}T23:59:59.999Z` });
  return {
    close: computeDayClose(sales, null, listBusinessDates(today, tomorrow)).taxCents,
    report: sumBy(rows, (row) => row.netCents),
  };
}

test('a day of odd amounts, a lowered order, a shortage, returns and a void has one tax', async () => {
  wireAllocations();
  const withoutDebt = "SELECT id FROM customers WHERE party_type = 'business' AND credit_balance_cents = 0";
  const customerId = (await db.first<{ id: string }>(withoutDebt))!.id;
  // The day may already hold sales, so only the change since this reading is checked.
  const morning = await readTax();
  let expected = 0;
  // Takes the change since the last call, not the tax of the day so far.
  const expectTax = async (cents: number) => {
    expected += cents;
    expect(await readTax()).toEqual({ close: morning.close + expected, report: morning.report + expected });
  };

  // The returns of this sale must take back exactly its 166. The milk has no tax, one rice takes
  // 55 and the last two take 111. Twice 55 would leave 1 behind.
  const sold = await sell(customerId, 'cash');
  await expectTax(166);
  await takeBack(sold, 0, 1);
  await expectTax(0);
  await takeBack(sold, 1);
  await expectTax(-55);
  await takeBack(sold, 2, 1);
  await expectTax(-111);

  // A coupon takes its share off the tax.
  const cheaper = await sell(customerId, 'cash', {}, 500);
  // 999 of 1499 is paid, about two thirds, and so is the tax: 111 of 166.
  await expectTax(111);
  await takeBack(cheaper, 3, 2);
  await expectTax(-111);

  // Nothing is paid yet, but the tax of the booking counts at once.
  const booked = await sell(customerId, 'on_account', { fulfillmentMode: 'deliver_later' });
  await expectTax(166);
  await sync();
  const order = await loadRepBookingEditContext(storeId, booked);
  // Only the rice goes down, from 3 to 2. The milk keeps its quantity and has no tax to change.
  const items = order.items.map(({ id, product_id, quantity }) => ({
    id,
    quantity: product_id === RICE ? 2 : quantity,
  }));
  await saveRepBookingEdit({ storeId, orderId: booked, booked: order.items, items, customerConfirmed: true });
  await sync();
  // As a till takes 1.11 out of 6.66.
  await expectTax(111 - 166);
  const [rice, milk] = await linesOf(booked);
  // One of two is found of each. The tax falls from 111 to 55, all of it by the rice.
  const lines = [
    { itemId: rice!.id, fulfilledSelectedQuantity: 1 },
    { itemId: milk!.id, fulfilledSelectedQuantity: 1 },
  ];
  await commitShortPick({ saleId: booked, storeId, actorId, lines, isMarketplace: false, online: true });
  await expectTax(-56);
  // Sold and voided between two readings, so its 166 must leave no trace in either figure.
  await voidSaleWithAccount(await sell(customerId, 'cash'));
  await expectTax(0);

  // A sync must not move the tax that the device has already worked out.
  await sync();
  await expectTax(0);
  await expectLibraryToAgree(storeId, today, tomorrow);
});
