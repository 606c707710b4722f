/*
 * Lists what was given back, taken off or paid with store credit in a period, with the customer
 * and cashier of each case. Three reads are merged into one list of rows that differ by kind, and
 * the figures above the table are made by grouping that list again. Returns and discounts take
 * their amounts from the close, while agreed prices and store credit are summed from their rows.
 * The table and the CSV are cut at a row limit; the figures and column totals are not.
 */
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { dotted, sumBy } from '#lib/values.ts';
import { ORDER_REPORT_DEFAULT_MAX_ROWS, ROW_CAP_NOTICE } from '#services/reports/limits.ts';
import { computeDayClose } from '#services/reports/till/day-close.ts';
import {
  buildConcessionsCsv,
  type Concession,
  listConcessions,
  withOtherSales,
} from '#services/reports/till/returns-discounts.ts';
import { listAgreedSales } from '#services/reports/till/sales-breakdowns.ts';
import { listSpentCredit } from '#services/reports/till/spent-credit.ts';
import { DATE_TIME_PX, ListRow } from '#ui/index.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import { NO_TOTALS, sumSales } from './day-totals.ts';
import { formatCount, kpi, moneyColumn, PickedDates } from './report-parts.tsx';

/** What is agreed under the till's “Discount” is looked for by that word. */
const whatOf = ({ kind, reason }: Concession): string =>
  kind === 'Agreed price' ? 'Discount · Agreed price' : dotted(kind, reason);

export function ReturnsDiscountsScreen() {
  const report = useTillReport({
    preset: 'thisMonth',
    loadFailed: 'Could not load returns and discounts from this device.',
    // The rows are made in two steps: those found in the sales themselves, then the agreed prices
    // and spent credit, which are read separately and joined under their kind.
    async load(period, db) {
      const { storeId, range, timezone } = period;
      // The three reads do not depend on each other, so they are started together. If one of them
      // rejects, the whole load does, and no list is shown with a kind left out.
      const [sales, agreed, spent] = await Promise.all([
        sumSales(period, db),
        listAgreedSales(storeId, range.start, range.end, db),
        listSpentCredit(storeId, range.start, range.end, timezone, db),
      ]);
      // Has to wait for the sales, and comes before the rows because listConcessions takes both.
      const close = computeDayClose(sales, timezone, range.dates);
      return {
        close,
        rows: withOtherSales(listConcessions(sales, close), { 'Agreed price': agreed, 'Store credit': spent }),
      };
    },
  });
  const { money, timezone } = report;
  const { close, rows } = report.data ?? { ...NO_TOTALS, rows: [] };
  // A kind without rows has no key in the grouped object, so each one defaults to an empty list.
  // That is what lets the lengths and sums below run without checks, and what hides the figures
  // for agreed prices and store credit when there are none.
  const {
    Return: returns = [],
    Discount: discounts = [],
    'Agreed price': agreed = [],
    'Store credit': spent = [],
  } = Object.groupBy(rows, (row) => row.kind);
  // Summed over all rows. At 0 both the figure and the debt column are left out, so the table has
  // no column of zeros.
  const clearedCents = sumBy(rows, (row) => row.debtClearedCents);
  // Only the display and the CSV use this cut. The amount and debt columns get the full rows for
  // their totals, so a total can exceed the sum of the lines above it.
  const listed = rows.slice(0, ORDER_REPORT_DEFAULT_MAX_ROWS);
  // Exactly as many rows as the limit is not capped, since nothing was cut. When capped, the
  // notice about it takes the place of the frame's own.
  const isCapped = listed.length < rows.length;
  // Times are told in the report's time zone, not in that of the device, and the table and the
  // mobile rows share this text.
  const whenOf = (row: Concession) => formatStoreDateTime(row.placedAt, timezone);
  return (
    <ReportFrame
      {...report.frame}
      lead={<PickedDates {...report} />}
      subtitle="This outlet · what was given back, taken off or paid with store credit, and by whom"
      notice={isCapped ? `${ROW_CAP_NOTICE} The figures hold all of the period.` : report.frame.notice}
      kpis={[
        kpi('Returns', money(close.returnCents), { meta: `${formatCount(returns.length)} recorded` }),
        kpi('Discounts', money(close.discountCents), {
          meta: `Coupons, on ${formatCount(discounts.length)} of ${formatCount(close.txCount)} tickets`,
        }),
        ...(agreed.length > 0
          ? [
              kpi('Agreed prices', money(sumBy(agreed, (row) => row.cents)), {
                meta: `Below the public price on ${counted(agreed.length, 'sale')}`,
              }),
            ]
          : []),
        ...(spent.length > 0
          ? [
              kpi('Store credit', money(sumBy(spent, (row) => row.cents)), {
                meta: `Spent on ${counted(spent.length, 'sale')}`,
              }),
            ]
          : []),
        ...(clearedCents > 0 ? [kpi('Taken off debts', money(clearedCents), { meta: 'Part of the returns' })] : []),
      ]}
      tableTitle="Newest first"
      rows={listed}
      columns={[
        { key: 'when', label: 'When', width: DATE_TIME_PX, render: whenOf },
        { key: 'what', label: 'What', width: 200, render: whatOf },
        { key: 'customerName', label: 'Customer', width: 200 },
        { key: 'cashierName', label: 'Cashier', width: 160 },
        moneyColumn('amount', 'Amount', 130, (row) => row.cents, rows),
        ...(clearedCents > 0 ? [moneyColumn('debt', 'Part off debt', 130, (row) => row.debtClearedCents, rows)] : []),
      ]}
      keyExtractor={(row) => `${row.kind} ${row.id}`}
      renderMobileRow={(row) => (
        <ListRow
          title={whatOf(row)}
          subtitle={`${row.customerName} · by ${row.cashierName}`}
          detail={whenOf(row)}
          value={money(row.cents)}
          note={row.debtClearedCents > 0 ? `${money(row.debtClearedCents)} of it off debt` : undefined}
        />
      )}
      emptyTitle="No returns or discounts in this range"
      emptyHint="Returns, coupons, agreed prices and store credit that was spent will show here."
      exportMenu={report.exportMenu({
        // The CSV holds the same cut list as the table, and isCapped goes along so that the
        // builder knows the rows are not complete.
        csv: () => ({
          fileName: `returns_discounts_${report.range.start}.csv`,
          content: buildConcessionsCsv(listed, isCapped),
        }),
        done: 'Returns and discounts CSV downloaded',
        failed: 'Could not export returns and discounts.',
      })}
    />
  );
}
