// The CSV files of the till reports. Money is in cents.

import { businessDateInTimezone, storeInstantMillis } from '#lib/calendar/index.ts';
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { firstText, sumBy } from '#lib/values.ts';
import type { CommercialSale } from '../commercial-sales.ts';
import { ROW_CAP_NOTICE } from '../limits.ts';
import { otherCashCents } from './cash-drawer.ts';
import { type CashierTotal, countedSales, type DayClose, tenderSharesOf } from './day-close.ts';
import { type DayMoney, notInDrawerCents } from './received.ts';

/**
 * The notice is a table of its own after a blank line, so the columns of the one above stay as
 * they are.
 */
export const withCapNotice = (csv: string, isCapped: boolean): string =>
  isCapped ? `${csv}\n\n${buildCsv(['notice'], [[ROW_CAP_NOTICE]])}` : csv;

export const buildTenderCsv = ({ tender }: DayClose): string =>
  buildCsv(
    ['tender', 'cents', 'count'],
    tender.map(({ method, cents, count }) => [spreadsheetText(method), cents, count]),
  );

export function buildCashierCsv(
  cashiers: readonly (Omit<CashierTotal, 'cashierId'> & { atvCents?: number | null })[],
): string {
  const rows = cashiers.map((row) => [spreadsheetText(row.cashierName), row.txCount, row.netCents, row.atvCents]);
  return buildCsv(['cashier', 'tickets', 'net_merchandise_cents', 'atv_cents'], rows);
}

export const buildCollectionsCsv = (
  rows: readonly { name: string; dueCents: number; openSince: string | null; ageLabel: string }[],
): string =>
  buildCsv(
    ['customer', 'due_cents', 'open_since', 'age'],
    rows.map((row) => [spreadsheetText(row.name), row.dueCents, row.openSince, row.ageLabel]),
  );

/**
 * `saleLine` fills these by position and nothing compares the two, so a column has to be added or
 * moved in both.
 */
const SALE_HEADERS = [
  'sale_id',
  'placed_at',
  'business_date',
  'cashier',
  'customer',
  'tender',
  'store_funds',
  'merchandise_cents',
  'tax_cents',
  'discount_cents',
  'shipping_cents',
];

/**
 * The business date follows the outlet's timezone and may differ from the date in `placed_at`:
 * 23:30 UTC on 9 March is already 10 March in Lagos. A sale paid in several ways shows just its
 * first share here, so its tender column cannot be added up to the tender table. There has to be
 * at least one share.
 */
const saleLine = (sale: CommercialSale, timezone: string) => [
  sale.id,
  sale.placedAt,
  businessDateInTimezone(storeInstantMillis(sale.placedAt), timezone),
  spreadsheetText(firstText(sale.cashierName) ?? 'Unassigned'),
  spreadsheetText(firstText(sale.customerName) ?? 'Walk-in'),
  spreadsheetText(tenderSharesOf(sale)[0].method),
  sale.storeFundsStatus,
  sale.totalCents,
  sale.taxCents,
  sale.discountCents,
  sale.shippingCents,
];

/**
 * Lists only the sales that `close` counted, so that all of them less the returns come to its net. Each figure of the
 * money has a row that leads from it to the next one.
 */
export function buildDayCloseCsv(
  storeName: string,
  generatedBy: string,
  close: DayClose,
  sales: readonly CommercialSale[],
  { drawer, handIn, received }: Partial<DayMoney> = {},
): string {
  // Returns are dropped after the count and appear as `return_cents` instead. The number of lines
  // is compared with `txCount` below, so a return among them could hide that sales are missing.
  const lines = countedSales(sales, close.timezone, close.businessDates)
    .filter((sale) => !sale.isReturn)
    .map((sale) => saleLine(sale, close.timezone));
  // Fewer lines than counted tickets mean that the list was cut short: 1000 lines for 1200 tickets
  // add the notice. Otherwise `false` is spread, which adds no row.
  const about = {
    report_id: 'till_day_close',
    store: spreadsheetText(storeName),
    timezone: close.timezone,
    business_dates: close.businessDates.join('..'),
    generated_by: spreadsheetText(generatedBy),
    ...(lines.length < close.txCount && { notice: ROW_CAP_NOTICE }),
  };
  // The order of the keys is the order of the rows. What was not passed in leaves its rows out
  // instead of showing 0, so an unknown drawer cannot be read as an empty one. The first row under
  // `received` is a difference that bridges two totals: 1000 in `received_funds_cents` and 1200 in
  // `received_cents` make it 200.
  const metrics = {
    gross_cents: close.grossCents,
    discount_cents: close.discountCents,
    return_cents: close.returnCents,
    net_merchandise_cents: close.netCents,
    tax_cents: close.taxCents,
    tx_count: close.txCount,
    avg_basket_cents: close.basketCents,
    credit_extended_cents: close.creditExtendedCents,
    cash_expected_cents: close.cashExpectedCents,
    received_funds_cents: close.receivedCents,
    tax_charged_cents: close.taxChargedCents,
    ...(received && {
      part_paid_and_held_less_refunds_cents: received.receivedCents - close.receivedCents,
      received_cents: received.receivedCents,
      of_it_held_cents: received.heldCents,
      outstanding_cents: received.outstandingCents,
      store_credit_cents: received.byCreditCents,
      not_refunded_yet_cents: received.undecidedCents,
    }),
    ...(received && drawer && { received_not_in_drawer_cents: notInDrawerCents(received, drawer) }),
    ...(drawer && {
      cash_beyond_expected_cents: otherCashCents(close, drawer),
      drawer_sales_cents: drawer.salesCents,
      drawer_collected_cents: drawer.collectedCents,
      of_it_kept_as_credit_cents: drawer.keptCents,
      of_it_for_earlier_days_cents: drawer.earlierCents,
      drawer_refunded_cents: drawer.refundedCents,
      drawer_voided_cents: drawer.voidedCents,
      drawer_cash_cents: drawer.totalCents,
      sales_reps_cash_cents: drawer.withRepsCents,
      of_it_with_sales_cents: drawer.repSalesCents,
      of_it_for_these_sales_cents: drawer.repOwnCents,
    }),
    ...(handIn && {
      delivery_fees_cents: sumBy(handIn.fees, ({ cents }) => cents),
      card_terminal_cents: sumBy(handIn.byTerminal, ({ cents }) => cents),
    }),
  };
  // Four tables with headers and widths of their own, kept apart by blank lines. Whoever reads the
  // file has to split it there first.
  return [
    buildCsv(['key', 'value'], Object.entries(about)),
    buildCsv(['metric', 'cents_or_count'], Object.entries(metrics)),
    buildTenderCsv(close),
    buildCsv(SALE_HEADERS, lines),
  ].join('\n\n');
}
