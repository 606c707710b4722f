/*
 * Plays one trading day through the payment, return, delivery and cheque services and holds the
 * reports against sums worked out by hand. Reports that come as totals also hold the demo outlet's
 * sales, so readSums is taken once in the morning and expectTheDaysFigures compares only the
 * growth since then. Lists are narrowed to the ids in made instead. The same check runs offline,
 * after the sync and on a new device. The test fills customerId, morning and regretted first, and
 * the helpers rely on them.
 */
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { addCalendarDay, businessDateInTimezone, listBusinessDates } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { listCollectionsDue } from '#services/sales/allocations/collections-due.ts';
import { recordCustomerSettlement } from '#services/sales/allocations/customer-payments.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { markOrderDelivered } from '#services/sales/fulfillment/delivery/delivery.ts';
import { saveDeliveryFee, setDeliverySettlement } from '#services/sales/fulfillment/delivery/delivery-edits.ts';
import { settleOutstandingSalePayment } from '#services/sales/fulfillment/settlement.ts';
import { commitShortPick } from '#services/sales/fulfillment/stock/short-pick.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { expectLibraryToAgree, readLibrary, sumOfColumn } from '#tests/library-agreement.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../start/allocations.ts';
import { listCommercialSales, sumCommercialSales } from './commercial-sales.ts';
import { readOutletBook } from './dashboard.ts';
import { buildHistoryCsv, buildLineItemsCsv, buildProductsCsv } from './orders/order-csv.ts';
import { aggregateLineItemsByProduct } from './orders/product-sales.ts';
import { salesOutstandingHeaderCents, salesReceivedHeaderCents, ticketSums } from './orders/ticket-money.ts';
import { isCancelledTicket, readTickets } from './orders/tickets.ts';
import { isStandingSale, soldLines, ticketsValueCents } from './orders/view-rows.ts';
import { countPendingSync } from './pending-sync.ts';
import { getDailySalesSummary, getProductPerformance } from './sales-insights.ts';
import { type CashDrawer, loadCashDrawer } from './till/cash-drawer.ts';
import { computeDayClose, sumsOfClose } from './till/day-close.ts';
import { loadHandIn } from './till/hand-in.ts';
import { fromNetToCash, loadReceived } from './till/received.ts';
import { listCategorySales, listHourlySalePoints, listTopCustomers } from './till/sales-breakdowns.ts';
import { buildTaxCsv, loadTaxReport } from './till/tax-report.ts';
import { buildCashierCsv, buildCollectionsCsv, buildDayCloseCsv, buildTenderCsv } from './till/till-csv.ts';

const { db, cloud, storeId, sync, setOnline, newDevice } = useSyncedDevice();
const cashierId = DEMO_PEOPLE.abena.id;
const chequeDetails = { chequeNumber: '001', bankCode: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-04-05' };

/** Leaves out the demo outlet's own sales. */
const made = new Set<string>();
let customerId: string;
let morning: Record<string, number>;
/** Sold for cash the day before, and voided today. */
let regretted: { id: string; total_cents: number };

/**
 * Returns and the settlement key get their ids here too, not only sales. That does no harm when
 * lists of sales are filtered by made, and it gives the least number of records expected to wait
 * for the sync.
 */
function newId(): string {
  const id = crypto.randomUUID();
  made.add(id);
  return id;
}

/** A tenth of what is charged is tax. */
function taxed(cents: number) {
  // The tax is inside the price. Of 2000 cents, 200 are tax (VAT 120, NHIL 60, GETFUND 20) and
  // 1800 are the subtotal.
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
  // What comes in more is spread last and wins over the totals above it. The coupon sale uses this
  // to charge 9000 while its line stays at 10000, which is why reports built from lines end 1000
  // higher than those built from tickets.
  const metadata = {
    store_id: storeId,
    cashier_id: cashierId,
    customer_id: customerId,
    ...taxed(cents),
    cartItems: [{ ...line, subtotal_cents: cents, tax_cents: cents / 10 }],
    ...more,
  };
  // With handedOver below the price, the sale is only partly paid: 7000 for five bags leaves 3000
  // open.
  const request = loosePayment({ saleId, method, amount: handedOver ?? cents, currency: 'GHS', metadata });
  const pay = method === 'cod' ? paymentService.processCodPayment : paymentService.processPayment;
  // Fails at the sale that was refused, before a missing amount can show up as a wrong total much
  // later.
  expect(await pay(request)).toMatchObject({ success: true });
  return saleId;
}

async function takeBack(saleId: string, returnQuantity: number): Promise<void> {
  // The return needs the id of the stored line. Each sale here has a single line, so the first is
  // the right one.
  const items = [{ itemId: (await loadReturnableSale(storeId, saleId))?.items[0]?.id, returnQuantity }];
  await returnItems({ id: newId(), storeId, saleId, cashierId, items, refundMethod: 'cash', reason: 'Other' });
}

// With tomorrow, in case midnight passes meanwhile.
const today = businessDateInTimezone(nowMs());
const tomorrow = addCalendarDay(today, 1);

/** The reports that come as sums, which hold the demo outlet's own sales too. */
async function readSums(): Promise<Record<string, number>> {
  const range = { start: today, end: tomorrow, dates: [] };
  const home = await readOutletBook({ storeId, timezone: 'Africa/Accra', range });
  const sold = await sumCommercialSales(storeId, today, tomorrow, 'Africa/Accra');
  // The line under both is the same.
  expect(sumsOfClose(computeDayClose(sold, 'Africa/Accra', listBusinessDates(today, tomorrow)))).toEqual(home.sums);
  const net = (rows: { netCents: number }[]) => sumBy(rows, (row) => row.netCents);
  // The bounds are written in UTC, which is also the local time of Africa/Accra, so they cover
  // both days in full.
  const tax = await loadTaxReport(storeId, { from: `${today}T00:00:00.000Z`, to: `${tomorrow}T23:59:59.999Z` });
  const period = { startDate: `${today}T00:00:00.000Z`, endDate: `${tomorrow}T23:59:59.999Z` };
  const insights = { storeId, ...period };
  return {
    ...(await loadCashDrawer(storeId, today, tomorrow, 'Africa/Accra')),
    terminal: sumBy((await loadHandIn(storeId, today, tomorrow, 'Africa/Accra')).byTerminal, ({ cents }) => cents),
    ...Object.fromEntries(tax.map((row) => [row.code, row.netCents])),
    taxCsv: sumOfColumn(buildTaxCsv(tax), 3),
    home: home.totalSales,
    homeTrend: sumBy(home.trend, (sale) => sale.total_cents),
    homeProducts: sumBy(home.topProducts, (product) => product.total_rev),
    ...home.sums,
    byHour: net(await listHourlySalePoints(storeId, today, tomorrow)),
    byCustomer: net(await listTopCustomers(storeId, today, tomorrow)),
    byCategory: net(await listCategorySales(storeId, today, tomorrow)),
    insights: sumBy(await getDailySalesSummary(insights), (day) => day.total_revenue_cents),
    topProducts: sumBy(await getProductPerformance(insights), (product) => product.total_revenue_cents),
    debts: sumOfColumn(buildCollectionsCsv(await listCollectionsDue(storeId)), 1),
  };
}

/**
 * Reads everything afresh on each call and changes nothing, so it can be repeated after the sync
 * and on the new device with the same expectations.
 */
async function expectTheDaysFigures(): Promise<void> {
  // A name may be missing from the morning, for instance a tax code with no row yet, and then
  // counts from zero.
  const added = Object.entries(await readSums()).map(([name, cents]) => [name, cents - (morning[name] ?? 0)]);
  const figures = Object.fromEntries(added);
  // The ten standing sales come to 73000, or 74000 before the coupon. Returns of 4000 and 2000
  // leave a net of 67000, and a tenth of that is the 6700 of tax. Into the drawer go 32000 from
  // sales and 18000 collected later, and out go the refund of 4000 and yesterday's voided sale.
  // The terminal shows the 3000 that settled the deposit, not the 4000 of the card sale.
  expect(figures).toEqual({
    salesCents: 7000 + 10_000 + 6000 + 9000,
    collectedCents: 12_000 + 3000 + 2500 + 500,
    keptCents: 500,
    earlierCents: 2500,
    refundedCents: 4000,
    voidedCents: regretted.total_cents,
    totalCents: 43_000 + 2500 + 500 - regretted.total_cents,
    withRepsCents: 0,
    repSalesCents: 0,
    repOwnCents: 0,
    terminal: 3000,
    VAT: 4020,
    NHIL: 2010,
    GETFUND: 670,
    taxCsv: 6700,
    // None of these takes a return off, and lines are before the coupon.
    byHour: 73_000,
    byCustomer: 73_000,
    insights: 73_000,
    homeTrend: 73_000,
    homeProducts: 74_000,
    byCategory: 74_000,
    topProducts: 74_000,
    // The day close's net, without the order that nothing was paid for.
    home: 67_000 - 2000,
    ticketCount: 10,
    soldCents: 73_000,
    returnedCents: 6000,
    unpaidCents: 2000,
    paidCents: 67_000 - 2000,
    debts: 5000 + 2000 + 2000 - 2500,
  });
  // The delivery fee appears here under the person's name, and the sums above would be off by 1500
  // if one of them took it in.
  const { fees } = await loadHandIn(storeId, today, tomorrow, 'Africa/Accra');
  expect(fees).toEqual([{ name: 'Abena Boateng', cents: 1500 }]);

  // These functions return single sales, so the demo outlet's own can be left out by id, with no
  // morning figure to subtract.
  const sales = (await listCommercialSales(storeId, today, tomorrow)).filter(({ id }) => made.has(id));
  const close = computeDayClose(sales, null, listBusinessDates(today, tomorrow));
  // Gross is before tax and coupon: nine tenths of 73000 is 65700, and the coupon's 1000 makes
  // 66700. Taking off the coupon, adding 7300 of tax and taking off 6000 of returns gives the net
  // of 67000. The deposit is split among the tenders, 7000 under cash and 3000 under card, but is
  // counted once, under cash, so the counts still add up to 10.
  expect(close).toMatchObject({
    txCount: 10,
    grossCents: 64_900 + 1800,
    discountCents: 1000,
    returnCents: 4000 + 2000,
    netCents: 73_000 - 6000,
    taxCents: 7300 - 600,
    basketCents: 6700,
    creditExtendedCents: 8000 + 2000,
    cashExpectedCents: 10_000 + 9000 + 7000,
    receivedCents: 10_000 + 9000 + 10_000 + 6000 + 4000 + 12_000 + 2000,
    tender: [
      { method: 'cash', cents: 10_000 + 10_000 + 9000 + 7000, count: 4 },
      { method: 'cod', cents: 12_000, count: 1 },
      { method: 'on_account', cents: 8000 + 2000, count: 2 },
      { method: 'card', cents: 4000 + 3000, count: 1 },
      { method: 'mobile_money', cents: 6000, count: 1 },
      { method: 'cheque', cents: 2000, count: 1 },
    ],
    cashiers: [{ cashierId, txCount: 10, netCents: 73_000 }],
  });
  expect(sumOfColumn(buildDayCloseCsv('Adum', 'Abena', close, sales).split('\n\n')[3]!, 7)).toBe(73_000);
  expect(sumBy(sales, (sale) => sale.shippingCents)).toBe(1500);
  expect(sumOfColumn(buildTenderCsv(close), 1)).toBe(73_000);
  expect(sumOfColumn(buildCashierCsv(close.cashiers), 2)).toBe(73_000);

  const { ledgers, orders: all } = await readTickets({ storeId });
  const orders = all.filter(({ id }) => made.has(id));
  // Unlike the day close, the history counts what was paid in part.
  expect(salesReceivedHeaderCents(orders, ledgers)).toBe(51_000 + 2000 + 6000 + 3000 - 4000);
  // Starts from the 53000 of the close, adds the 6000 handed over for the part-paid sale and the
  // 3000 paid on account, and takes off the 4000 refunded: 58000.
  const received = await loadReceived(sales, close);
  expect(received.receivedCents).toBe(salesReceivedHeaderCents(orders, ledgers));
  // The figures are the growth since the morning, so used as a drawer they hold this day's cash
  // alone. Each step leads on to the next: 67000 - 9000 = 58000, then less 15000 that is not cash,
  // plus 2500 and 500, gives 46000 before the void.
  expect(fromNetToCash(received, figures as unknown as CashDrawer).map(({ label, cents }) => [label, cents])).toEqual([
    ['Net', 67_000],
    ['Outstanding', -9000],
    ['Received', 58_000],
    // The card, the phone and the cheque.
    ['Not in the drawer', -7000 - 6000 - 2000],
    ['Debts of earlier days', 2500],
    ['Kept as store credit', 500],
    ['Voids of earlier sales', 0 - regretted.total_cents],
    ['Cash to count', 46_000 - regretted.total_cents],
  ]);
  const drawer = figures as unknown as CashDrawer;
  const file = buildDayCloseCsv('Adum', 'Abena', close, sales, { drawer, received });
  // Picks an amount out of the CSV by its name. A name that is not there gives NaN, which spoils
  // the sum it is used in, so a renamed row fails the test.
  const of = (name: string) => Number(new RegExp(`"${name}_cents","(-?\\d+)"`).exec(file)?.[1]);
  // Checks that someone with only the file in hand can get from one row to another by adding and
  // subtracting. Each expression must arrive at the figure in the same place of the list below.
  expect([
    of('gross') - of('discount') + of('tax_charged') - of('return'),
    of('net_merchandise') - of('outstanding') - of('store_credit') + of('not_refunded_yet'),
    of('received_funds') + of('part_paid_and_held_less_refunds'),
    of('received') -
      of('received_not_in_drawer') -
      of('of_it_for_these_sales') +
      of('of_it_for_earlier_days') +
      of('of_it_kept_as_credit') -
      of('drawer_voided'),
    of('cash_expected') + of('cash_beyond_expected') - of('of_it_with_sales'),
    of('drawer_sales') + of('drawer_collected') - of('drawer_refunded') - of('drawer_voided'),
  ]).toEqual([67_000, 58_000, 58_000, drawer.totalCents, drawer.salesCents, drawer.totalCents]);
  // What is left on account, the order picked short and the part-paid sale after its return.
  expect(salesOutstandingHeaderCents(orders)).toBe(5000 + 2000 + 2000);
  expect(ticketSums(orders, ledgers)).toMatchObject({ soldCents: 73_000, returnedCents: 6000, byCreditCents: 0 });
  expect(ticketsValueCents(orders)).toBe(close.netCents);
  // The voided sale still has a ticket, which has to be left out before the history can add up to
  // the net.
  const counted = orders.filter((order) => !isCancelledTicket(order));
  expect(sumOfColumn(buildHistoryCsv(counted, 'Africa/Accra', { keys: ['total'] }), 0) * 100).toBe(close.netCents);
  const lines = soldLines(orders.filter(isStandingSale));
  const products = aggregateLineItemsByProduct(lines);
  // The bags of the ten sales, 5 + 5 + 3 + 2 + 4 + 6 + 1 + 1 + 5 + 5, with the short order counted
  // at what was picked. Returned bags are not taken off here.
  expect(products).toMatchObject([{ quantity: 37, salesCents: 74_000, orderCount: 10 }]);
  // The file writes whole currency units, so 74000 cents read as 740.
  expect(sumOfColumn(buildLineItemsCsv(lines, 'Africa/Accra', ['quantity', 'lineTotal']), 1)).toBe(740);
  expect(sumOfColumn(buildProductsCsv(products), 5)).toBe(740);
}

test('a day reckoned by hand reads the same offline, after a sync, in the library and on a second till', async () => {
  // A business customer, because the institution book is checked for this buyer at the end, and
  // one who starts without a balance.
  const withoutDebt = "SELECT id FROM customers WHERE party_type = 'business' AND credit_balance_cents = 0";
  customerId = (await db.first<{ id: string }>(withoutDebt))!.id;
  wireAllocations();
  // Has to be read before the first sale, since all later figures are measured from it.
  morning = await readSums();
  const costOfGoods = async () =>
    Number((await readLibrary('cogs_estimated', storeId, today, tomorrow)).totals.estimated_cogs_cents ?? 0);
  // Also read before the sales, and while the device is still online. It is compared again only
  // after the sync.
  const morningCost = await costOfGoods();
  const yesterday = addCalendarDay(today, -1);
  // Looks for a plain sale: paid in full, outside any visit and with no other transaction that
  // refers to it, so the void concerns a single payment.
  const soldYesterday = `SELECT id, total_cents FROM transactions t WHERE store_id = ? AND payment_method = 'cash'
    AND payment_status = 'completed' AND total_cents > 0 AND visit_id IS NULL AND date(created_at) = ?
    AND NOT EXISTS (SELECT 1 FROM transactions WHERE payment_ref = t.id) LIMIT 1`;
  regretted = (await db.first<typeof regretted>(soldYesterday, [storeId, yesterday]))!;
  const countedYesterday = () => loadCashDrawer(storeId, yesterday, yesterday, 'Africa/Accra');
  // Kept to show at the end that voiding the sale today leaves yesterday's count as it was. The
  // void belongs to the drawer of the day on which it is made.
  const lastNight = await countedYesterday();
  // Both charges are approved before the device goes offline. The sales further down name them by
  // payment_ref, and the amounts equal three and two bags.
  await cloud.approveCharge('mobile_money', 6000, 'momo-1');
  await cloud.approveCharge('card', 4000, 'card-1');
  setOnline(false);
  // A deposit of 7000 in cash on an order of 10000. The settlement names no amount and takes the
  // 3000 still open, by card.
  const deposit = await sell('cash', 5, { fulfillmentMode: 'deliver_later' }, 7000);
  await settleOutstandingSalePayment({ saleId: deposit, storeId, collectType: 'card' });
  await takeBack(await sell('cash', 5), 2);
  await sell('mobile_money', 3, { recordTenderRemainder: true, payment_ref: 'momo-1' });
  await sell('card', 2, { recordTenderRemainder: true, payment_ref: 'card-1' });
  // Of 8000 on account 3000 are paid the same day, which leaves 5000 among the debts.
  await settleOutstandingSalePayment({ saleId: await sell('on_account', 4), storeId, amountCents: 3000 });
  const delivery = { saleId: await sell('cod', 6), storeId };
  // The fee is in none of the day's other figures.
  await saveDeliveryFee(delivery.saleId, 1500);
  // The shop collects for this delivery, so the order is marked collected and its 12000 settled
  // before it is marked as delivered.
  await setDeliverySettlement(delivery.saleId, 'store_collect', { markCollected: true });
  await settleOutstandingSalePayment(delivery);
  const delivered = await markOrderDelivered({
    ...delivery,
    actorId: cashierId,
    isPos: true,
    canFulfil: true,
    permissionsReady: true,
  });
  expect(delivered.status).toBe('delivered');
  const cheque = await sell('cheque', 1, { chequeDetails });
  // Two bags are ordered and one is picked, so the sale shrinks from 4000 to 2000. Nothing is paid
  // on it, which makes it the 2000 that the home figure leaves out.
  const short = { saleId: await sell('on_account', 2, { fulfillmentMode: 'deliver_later' }), storeId };
  const [line] = (await loadReturnableSale(storeId, short.saleId))!.items;
  await commitShortPick({
    ...short,
    actorId: cashierId,
    isMarketplace: false,
    online: false,
    lines: [{ itemId: line!.id, fulfilledSelectedQuantity: 1 }],
  });
  // No money goes back, since 4000 are still owed. The goods are no longer sold all the same.
  await takeBack(await sell('cash', 5, {}, 6000), 1);
  // The totals are replaced by those for 9000, while the line still says five bags at 2000.
  await sell('cash', 5, { ...taxed(9000), coupon_discount_cents: 1000 }, 9000);
  // A sale with a return that is then voided must leave no mark: the day still has ten tickets and
  // 4000 refunded.
  const voided = await sell('cash', 2);
  await takeBack(voided, 1);
  await voidSaleWithAccount(voided);

  // The cheque has a record of its own, found through the sale, and its status is set on that
  // record, not on the sale.
  const [taken] = await db.all<{ id: string }>(
    "SELECT id FROM credit_transactions WHERE type = 'cheque' AND transaction_id = ?",
    [cheque],
  );
  await updateChequeStatus(taken!.id, 'deposited');
  await updateChequeStatus(taken!.id, 'cleared');
  await voidSaleWithAccount(regretted.id);
  // Two other customers: one pays on an order of last week, one pays ahead.
  const [owed] = await db.all<{ id: string }>(
    "SELECT id FROM transactions WHERE payment_method = 'on_account' AND payment_status = 'pending' AND date(created_at) < ?",
    [today],
  );
  // Counts as collected today and as money for earlier days. It also lowers the debts by 2500 but
  // adds nothing to the day's sales.
  await settleOutstandingSalePayment({ saleId: owed!.id, storeId, amountCents: 2500 });
  const [ahead] = await db.all<{ id: string }>(
    'SELECT id FROM customers WHERE credit_balance_cents < 0 AND id IS NOT ?',
    [customerId],
  );
  // With no lines the payment is set against no sale, so the whole 500 shows up as kept credit.
  const money = { amountCents: 500, type: 'payment', lines: [] } as const;
  await recordCustomerSettlement({ storeId, customerId: ahead!.id, idempotencyKey: newId(), money });

  await expectTheDaysFigures();
  // Makes sure that the figures just checked came from records still waiting on the device. One
  // action may queue several, hence the lower bound.
  expect(await countPendingSync(storeId)).toBeGreaterThanOrEqual(made.size);

  setOnline(true);
  await sync();
  // Nothing happened but the sync, so a difference here means that a record was lost, doubled or
  // changed on the way.
  await expectTheDaysFigures();
  expect(await countPendingSync(storeId)).toBe(0);
  const { cost_cents } = (await getRow('products', demoProductId('NP-101')))!;
  // Cost follows the goods and not the money: 37 bags sold less the 2 and the 1 brought back make
  // 34. The bag returned on the part-paid sale counts, although no cash was refunded for it.
  expect((await costOfGoods()) - morningCost).toBe((37 - 2 - 1) * cost_cents!);
  const { rows: buyers } = await readLibrary('institution_book', storeId, today, tomorrow);
  // Compared as it stands, with no morning figure taken off. The net here is before returns, as in
  // the reports by hour and by customer.
  expect(buyers.find((row) => row.customer_id === customerId)).toMatchObject({
    net_merchandise_cents: 73_000,
    visit_count: 10,
    outstanding_cents: 5000 + 2000 + 2000,
  });
  // The demo outlet's own sales too, and yesterday's return.
  await expectLibraryToAgree(storeId, addCalendarDay(today, -1), tomorrow);
  // The second till has only what comes down from the cloud, so this shows that the day can be
  // rebuilt without the device that made it.
  await newDevice();
  await expectTheDaysFigures();
  expect(await countedYesterday()).toEqual(lastNight);
});
