// Every report that the device or the cloud reckons, read as its screen reads it. Part of the page's program.
import { listBusinessDates } from '#lib/calendar/index.ts';
import { wallClock } from '#lib/time-zone.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { loadSnapshot } from '#services/bayloft/snapshot.ts';
import { canPayOutPosEscrowRow, payoutItemOf } from '#services/marketplace/payouts/hold-rules.ts';
import { loadPayoutMoneyPicture } from '#services/marketplace/payouts/money-picture.ts';
import { loadEscrowLog, loadSaleHolds } from '#services/marketplace/payouts/sale-holds.ts';
import { sumCommercialSales } from '#services/reports/commercial-sales.ts';
import { readOutletBook } from '#services/reports/dashboard.ts';
import { fetchMerchantReportData } from '#services/reports/library/api.ts';
import { collectPaymentsToRecords } from '#services/reports/orders/account-collects.ts';
import { buildOutstandingCsv } from '#services/reports/orders/order-csv.ts';
import { aggregateLineItemsByProduct } from '#services/reports/orders/product-sales.ts';
import { salesOutstandingHeaderCents, salesReceivedHeaderCents } from '#services/reports/orders/ticket-money.ts';
import { isCancelledTicket, isReturnTicket, loadOrderReport } from '#services/reports/orders/tickets.ts';
import { soldLines } from '#services/reports/orders/view-rows.ts';
import { loadCashDrawer } from '#services/reports/till/cash-drawer.ts';
import { buildCashierPerformance } from '#services/reports/till/cashier-performance.ts';
import { computeDayClose, formatTenderMethod } from '#services/reports/till/day-close.ts';
import { listConcessions } from '#services/reports/till/returns-discounts.ts';
import {
  bucketSalesByHour,
  listCategorySales,
  listHourlySalePoints,
  listTopCustomers,
} from '#services/reports/till/sales-breakdowns.ts';
import { listInventoryValuation, listStockOnHand } from '#services/reports/till/stock-reports.ts';
import { loadTaxReport } from '#services/reports/till/tax-report.ts';
import { listCollectionsDue } from '#services/sales/allocations/collections-due.ts';
import { listCustomerDebtLines } from '#services/sales/allocations/debt-lines.ts';
import { isEarlierBalanceLineId } from '#services/sales/allocations/lines.ts';
import { listCollectEscrow } from '#services/sales/payments/online/escrow.ts';

/**
 * Accra keeps UTC all year, so the bounds with a `Z` used below for tax and payouts cut the same
 * days as the reports that take this zone. With a zone off UTC, those two would no longer line up
 * with the rest.
 */
const ZONE = 'Africa/Accra';

/** What one report says of a figure: by day, name or both, in cents or pieces. */
export interface Reading {
  report: string;
  figure: string;
  /**
   * The key is a date, a name, a date and a name with a space between, or 'in all' for a single
   * sum. `Ledger.figures()` posts under the same figure names and key shapes, so a label changed
   * here must change there too.
   */
  amounts: Record<string, number>;
}

/**
 * Both ends are counted. They must be plain ISO dates, since they are compared as text and have a
 * time of day appended to them.
 */
export interface Period {
  storeId: string;
  from: string;
  to: string;
}

/** Collects readings. A key that comes twice is added up, and nothing is left out. */
function notebook() {
  // Keyed by report and figure together, so 'sales by hour' of Hours and of Home stay two
  // readings. They come out in the order in which each was first noted.
  const readings = new Map<string, Reading>();
  return {
    note(report: string, figure: string, key: string, amount: unknown): void {
      const name = `${report}: ${figure}`;
      const reading = readings.get(name) ?? { report, figure, amounts: {} };
      // `Number` makes a numeric string add up instead of being joined on: 100 and then '250' give
      // 350. Null counts as 0, but undefined gives NaN, which stays in that key whatever is added
      // later.
      reading.amounts[key] = (reading.amounts[key] ?? 0) + Number(amount);
      readings.set(name, reading);
    },
    readings: () => [...readings.values()],
  };
}

type Notebook = ReturnType<typeof notebook>;

/**
 * Tender names from the device and from the cloud both pass through here, so that 'Card' and
 * 'card' make one key. The ledger writes its tenders in small letters as well.
 */
const wordsOf = (tender: string) => tender.toLowerCase();

/**
 * Asks for one day at a time, with the same date at both ends, so that figures which come without
 * a date can be put under theirs. The sales loaded first also feed the day close, the cashiers and
 * the concessions.
 */
async function readDay({ note }: Notebook, storeId: string, date: string): Promise<void> {
  const sales = await sumCommercialSales(storeId, date, date, ZONE);
  const close = computeDayClose(sales, ZONE, [date]);
  note('Day close', 'net sales', date, close.netCents);
  note('Day close', 'returns', date, close.returnCents);
  note('Day close', 'discounts', date, close.discountCents);
  note('Day close', 'tickets', date, close.txCount);
  note('Day close', 'tax after returns', date, close.taxCents);
  note('Day close', 'sold on account', date, close.creditExtendedCents);
  note('Day close', 'paid in full', date, close.receivedCents);
  for (const { method, cents } of close.tender)
    note('Tenders', 'sales by tender', `${date} ${wordsOf(formatTenderMethod(method))}`, cents);

  const drawer = await loadCashDrawer(storeId, date, date, ZONE);
  note('Day close', 'cash to count', date, drawer.totalCents);
  note('Day close', 'cash with reps', date, drawer.withRepsCents);

  const cashiers = buildCashierPerformance({ sales, timezone: ZONE, dates: [date], sparklineDates: [date] });
  for (const { cashierName, netCents } of cashiers)
    note('Cashiers', 'sales by cashier', `${date} ${cashierName}`, netCents);
  // Whatever is not a 'Return' is counted as a discount.
  for (const { kind, cents } of listConcessions(sales, close))
    note('Returns and discounts', kind === 'Return' ? 'returns' : 'discounts', date, cents);
  // Hours that come to zero are not noted, so an hour without a key means nothing was sold, or
  // that its sums cancelled out.
  for (const { hour, netCents } of bucketSalesByHour(await listHourlySalePoints(storeId, date, date), ZONE))
    if (netCents !== 0) note('Hours', 'sales by hour', `${date} ${hour}h`, netCents);
  const { trend } = await readOutletBook({ storeId, timezone: ZONE, range: { start: date, end: date, dates: [date] } });
  // Reshaped to what `bucketSalesByHour` takes. Home and Hours then share one way of cutting
  // hours, and can differ only by the sales they are given.
  const atHome = trend.map((sale) => ({ placedAt: sale.created_at, netCents: sale.total_cents }));
  for (const { hour, netCents } of bucketSalesByHour(atHome, ZONE))
    if (netCents !== 0) note('Home', 'sales by hour', `${date} ${hour}h`, netCents);

  const tax = await loadTaxReport(storeId, { from: `${date}T00:00:00.000Z`, to: `${date}T23:59:59.999Z` });
  for (const { code, netCents } of tax) note('Tax', 'tax due', `${date} ${code}`, netCents);
}

/**
 * Figures of the period as one sum, so their keys carry no date.
 */
async function readPeriod({ note }: Notebook, { storeId, from, to }: Period): Promise<void> {
  for (const { name, netCents } of await listTopCustomers(storeId, from, to))
    note('Customers', 'sales by customer', name, netCents);
  for (const { category, netCents } of await listCategorySales(storeId, from, to))
    note('Categories', 'goods by category', category, netCents);

  // No period is passed here. The two headers are reckoned over all the orders that come back,
  // returns and cancelled ones included, and only the goods by product are cut to the period
  // further down.
  const history = await loadOrderReport({ storeId }, 'all');
  note('Sales history', 'received', 'in all', salesReceivedHeaderCents(history.orders, history.ledgers));
  note('Sales history', 'outstanding', 'in all', salesOutstandingHeaderCents(history.orders));
  const standing = history.orders.filter((order) => !isReturnTicket(order) && !isCancelledTicket(order));
  const inPeriod = standing.filter(({ orderDate }) => {
    // The moment of the order is first turned into its date on the shop's clock. ISO dates sort as
    // text, so plain comparison is enough, and orders on the first and last day both count.
    const { date } = wallClock(new Date(orderDate), ZONE);
    return date >= from && date <= to;
  });
  for (const { productName, salesCents } of aggregateLineItemsByProduct(soldLines(inPeriod)))
    note('Sales by products', 'goods by product', productName, salesCents);

  const dates = listBusinessDates(from, to);
  const book = await readOutletBook({ storeId, timezone: ZONE, range: { start: from, end: to, dates } });
  note('Home', 'paid sales less returns', 'in all', book.totalSales);
}

/**
 * These take no dates: they tell how things stand when asked, not what the period added. A rise
 * over the week needs an earlier reading to subtract.
 */
async function readStandings({ note }: Notebook, storeId: string): Promise<void> {
  // Two customers with the same name fall under one key, and their debts are added.
  for (const { name, dueCents } of await listCollectionsDue(storeId)) note('Debtors', 'owed', name, dueCents);
  for (const { name, onHand } of await listStockOnHand(storeId)) note('Stock on hand', 'floor stock', name, onHand);
  for (const { name, costValueCents } of await listInventoryValuation(storeId))
    note('Stock valuation', 'floor stock at cost', name, costValueCents);
  // `can` says yes to every permission asked of it, and no merchant or actor is named.
  const context = { storeId, merchantId: null, actorUserId: null, actorName: '', can: () => true };
  const { locations, products, balances } = await loadSnapshot(context);
  // Each product gets a key for each type of place, with 0 where it has no balance. Places of one
  // type are added: 3 pieces in one warehouse and 4 in another read as 7.
  for (const { id, name } of products)
    for (const place of locations)
      note('Inventory', `stock: ${place.locationType}`, name, balances[id]?.[place.id] ?? 0);
}

/** What is open on each order that a customer owes, as the list of Outstanding, its file and their accounts have it. */
export async function readOpenByOrder(storeId: string): Promise<Record<string, Record<string, number>>> {
  const { orders } = await loadOrderReport({ storeId }, 'all', { owingOnly: true });
  // The file's rows carry no id that is read here, so they are matched to orders by position. The
  // same sorted list must therefore go into the file and into the lookup below. `filter` has made
  // a new array, so sorting leaves the report's own order alone.
  const owing = orders.filter((order) => order.dueCents > 0).sort((a, b) => a.id.localeCompare(b.id));
  // Drops the closing newline and the header row, which leaves row 0 for the first order. This
  // counts on one line of text per order.
  const dues = buildOutstandingCsv(owing, ZONE).trim().split('\n').slice(1);
  const accounts: [string, number][] = [];
  for (const { customerId } of await listCollectionsDue(storeId)) {
    const { lines } = await listCustomerDebtLines(storeId, customerId);
    // An order may owe on several lines: 300 and 450 remaining make 750 for that sale. Ids of
    // earlier balances are passed over, as the result is by order.
    for (const [saleId, own] of Map.groupBy(lines, (line) => line.saleId))
      if (!isEarlierBalanceLineId(saleId)) accounts.push([saleId, sumBy(own, (line) => line.remainingCents)]);
  }
  // Three views under the same order ids, all in cents. The file's amount is its last column, in
  // whole money: 19.99 times 100 falls just short of 1999 in floating point, hence the rounding.
  // An order without a row in the file reads as NaN, not 0.
  return {
    outstanding: Object.fromEntries(owing.map((order) => [order.id, order.dueCents])),
    file: Object.fromEntries(
      owing.map(({ id }, at) => [id, Math.round(Number(dues[at]?.split(',').at(-1)?.replaceAll('"', '')) * 100)]),
    ),
    accounts: Object.fromEntries(accounts),
  };
}

export async function readDeviceReports(period: Period): Promise<Reading[]> {
  const book = notebook();
  // The days are read one after another into one notebook, then the period, then the standings.
  for (const date of listBusinessDates(period.from, period.to)) await readDay(book, period.storeId, date);
  await readPeriod(book, period);
  await readStandings(book, period.storeId);
  return book.readings();
}

/** What the Payouts screen offers to tick. */
export async function listPayableHolds(storeId: string) {
  const sales = await loadSaleHolds(storeId, {}, await loadEscrowLog(storeId, {}));
  const { payments } = await listCollectEscrow(storeId);
  // Holds from sales and from collected payments are joined first, so one rule decides on both. It
  // needs the full row, so the cut to a payout item comes last.
  return [...sales, ...collectPaymentsToRecords(storeId, payments)].filter(canPayOutPosEscrowRow).map(payoutItemOf);
}

/** Asked at a till of somebody who may see them all. */
export async function readCloudReports(merchantId: string, { storeId, from, to }: Period): Promise<Reading[]> {
  const book = notebook();
  // A given day takes the place of both ends of the period; without one, the whole period is asked
  // for.
  const ask = (id: string, day?: string) =>
    fetchMerchantReportData(merchantId, id, { store_id: storeId, from: day ?? from, to: day ?? to });
  const list = async (
    report: string,
    figure: string,
    keyOf: (row: JsonRecord) => string,
    amount: string,
    day?: string,
  ) => {
    // The day leads the key when there is one and leaves no stray space when there is none. A row
    // that lacks the amount counts as 0. Each call asks the cloud again, even for a report just
    // read.
    for (const row of (await ask(report, day)).rows)
      book.note(`library ${report}`, figure, [day, keyOf(row)].filter(Boolean).join(' '), row[amount] ?? 0);
  };
  const dateOf = (row: JsonRecord) => String(row.date);
  const nameIn = (field: string) => (row: JsonRecord) => String(row[field]);

  await list('daily_summary', 'net sales', dateOf, 'net_merchandise_cents');
  await list('daily_summary', 'returns', dateOf, 'returns_cents');
  await list('daily_summary', 'discounts', dateOf, 'discounts_cents');
  await list('daily_summary', 'tickets', dateOf, 'visit_count');
  await list('returns_discounts', 'returns', dateOf, 'returns_cents');
  await list('returns_discounts', 'discounts', dateOf, 'discounts_cents');
  // These three reports are asked once per day, and the day asked for goes into the key.
  for (const day of listBusinessDates(from, to)) {
    const tenderOf = (row: JsonRecord) => wordsOf(String(row.name));
    await list('payment_mix', 'sales by tender', tenderOf, 'net_merchandise_cents', day);
    await list('sales_by_cashier', 'sales by cashier', nameIn('cashier_name'), 'net_merchandise_cents', day);
    // Takes the first two characters as a number, so '09:00' becomes '9h', the form that the
    // ledger uses.
    const hourOf = (row: JsonRecord) => `${Number(String(row.hour).slice(0, 2))}h`;
    await list('sales_by_hour', 'sales by hour', hourOf, 'net_merchandise_cents', day);
  }
  // The code in small letters names the column: 'NHIL' is read from `tax_nhil_cents`.
  for (const row of (await ask('tax_report')).rows)
    for (const code of ['VAT', 'NHIL', 'GETFUND'])
      book.note('library tax_report', 'tax due', `${row.date} ${code}`, row[`tax_${code.toLowerCase()}_cents`]);
  await list('top_customers', 'sales by customer', nameIn('customer_name'), 'net_merchandise_cents');
  await list('category_sales', 'goods by category', nameIn('category'), 'net_merchandise_cents');
  await list('product_sales', 'goods by product', nameIn('product'), 'net_merchandise_cents');
  await list('debtors', 'owed', nameIn('customer_name'), 'outstanding_cents');
  // The same figure as the debtors report, but kept under its own report name, so the two are not
  // added together.
  await list('credit_aging', 'owed', nameIn('customer_name'), 'outstanding_cents');
  await list('stock_on_hand', 'floor stock', nameIn('product'), 'quantity');
  await list('stock_valuation', 'floor stock at cost', nameIn('product'), 'estimated_cost_value_cents');
  // Only the totals are used here. If they are absent the reading is NaN, which cannot be taken
  // for a true zero.
  const pivot = await ask('pivot_builder');
  book.note('library pivot_builder', 'net sales in all', 'in all', pivot.totals?.net_merchandise_cents);
  const { totals } = await ask('outlet_compare');
  book.note('library outlet_compare', 'net sales in all', 'in all', totals?.net_merchandise_cents);

  // Runs to the last millisecond of the closing day, so that this day is counted whole.
  const range = { start: `${from}T00:00:00.000Z`, end: `${to}T23:59:59.999Z` };
  const payouts = await loadPayoutMoneyPicture(storeId, range);
  for (const [name, cents] of Object.entries(payouts.totals)) book.note('Payouts', 'phone money', name, cents);
  return book.readings();
}
