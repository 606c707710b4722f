import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { sumBy } from '#lib/values.ts';
import { ORDER_REPORT_DEFAULT_MAX_ROWS, ROW_CAP_NOTICE } from '#services/reports/limits.ts';
import { computeDayClose } from '#services/reports/till/day-close.ts';
import { buildConcessionsCsv, type Concession, listConcessions } from '#services/reports/till/returns-discounts.ts';
import { DATE_TIME_PX, ListRow } from '#ui/index.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import { NO_TOTALS, sumSales } from './day-totals.ts';
import { formatCount, kpi, moneyColumn } from './report-parts.tsx';

const whatOf = ({ kind, reason }: Concession): string => (reason ? `${kind} · ${reason}` : kind);

export function ReturnsDiscountsScreen() {
  const report = useTillReport({
    preset: 'thisMonth',
    loadFailed: 'Could not load returns and discounts from this device.',
    async load(period) {
      const sales = await sumSales(period);
      const close = computeDayClose(sales, period.timezone, period.range.dates);
      return { close, rows: listConcessions(sales, close) };
    },
  });
  const { money, timezone } = report;
  const { close, rows } = report.data ?? { ...NO_TOTALS, rows: [] };
  const returns = rows.filter((row) => row.kind === 'Return').length;
  const clearedCents = sumBy(rows, (row) => row.debtClearedCents);
  const listed = rows.slice(0, ORDER_REPORT_DEFAULT_MAX_ROWS);
  const isCapped = listed.length < rows.length;
  const whenOf = (row: Concession) => formatStoreDateTime(row.placedAt, timezone);
  return (
    <ReportFrame
      {...report.frame}
      subtitle="This outlet · what was given back or taken off, and by whom"
      notice={isCapped ? `${ROW_CAP_NOTICE} The figures hold all of the period.` : undefined}
      kpis={[
        kpi('Returns', money(close.returnCents), { meta: `${formatCount(returns)} recorded` }),
        kpi('Discounts', money(close.discountCents), {
          meta: `${formatCount(rows.length - returns)} of ${formatCount(close.txCount)} tickets`,
        }),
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
      keyExtractor={(row) => row.id}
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
      emptyHint="Returns and sales with a coupon will show here."
      exportMenu={report.exportMenu({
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
