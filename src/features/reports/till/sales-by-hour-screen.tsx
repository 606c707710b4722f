/*
 * Shows at which hours of the day one outlet sells. Sale points of the range are read from the
 * device and grouped into hours by the store's timezone. The complete list of hours supplies the
 * chart and the totals, while a filtered and sorted copy supplies the table, the peak figures and
 * the CSV.
 */
import { counted } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import { buildHourCsv, netOfRows } from '#services/reports/till/breakdown-csv.ts';
import { bucketSalesByHour, listHourlySalePoints } from '#services/reports/till/sales-breakdowns.ts';
import { ListRow } from '#ui/index.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import { answerBars, beforeReturns, countColumn, formatCount, kpi, moneyColumn, shareColumn } from './report-parts.tsx';

export function SalesByHourScreen() {
  const report = useTillReport({
    preset: 'today',
    joinsSums: true,
    loadFailed: 'Could not load hourly sales from this device.',
    // The timezone goes to the grouping step because the hour a sale belongs to depends on the
    // store's clock: one instant can be 23:00 in one zone and 00:00 in the next.
    load: async ({ storeId, range, timezone }, db) =>
      bucketSalesByHour(await listHourlySalePoints(storeId, range.start, range.end, db), timezone),
  });
  const { data: hours = [], money } = report;
  // Hours without a ticket leave the table here but stay in `hours`, which is what the chart is
  // given.
  const withSales = hours.filter((hour) => hour.tickets > 0);
  // toSorted leaves `withSales` as it was, so a tie in the ticket sort below is settled by the
  // order of the grouped hours and not by net sales.
  const rows = withSales.toSorted((a, b) => b.netCents - a.netCents);
  const [peak] = rows;
  // The two leaders can differ: 5 tickets worth 45000 cents at 14:00 make that the peak, while 12
  // tickets worth 30000 at 09:00 make that the busiest. Both are undefined when no hour has
  // tickets, and their tiles then show a dash.
  const [busiest] = withSales.toSorted((a, b) => b.tickets - a.tickets);
  // The share column is measured against this same figure, so the shares are parts of the net
  // sales shown in the tile.
  const total = netOfRows(hours);
  return (
    <ReportFrame
      {...report.frame}
      subtitle="This outlet · when sales happen (store timezone)"
      kpis={[
        kpi('Net sales', money(total), beforeReturns(report.frame.sums, money)),
        kpi('Tickets', formatCount(sumBy(hours, (hour) => hour.tickets))),
        kpi('Peak hour', peak?.label ?? '—', { meta: peak && money(peak.netCents) }),
        kpi('Most tickets', busiest?.label ?? '—', {
          meta: busiest && counted(busiest.tickets, 'ticket'),
        }),
      ]}
      chartTitle="Net sales by hour"
      chart={{
        kind: 'bar',
        unit: 'cents',
        points: answerBars(
          hours,
          (hour) => hour.label,
          (hour) => hour.netCents,
        ),
        emptyLabel: 'No sales in this period',
      }}
      tableTitle="Hours with sales"
      tableHint={peak && `Peak selling starts around ${peak.label} — plan staffing around it.`}
      rows={rows}
      columns={[
        { key: 'label', label: 'Hour', width: 110 },
        moneyColumn('net', 'Net sales', 140, (row) => row.netCents, rows),
        countColumn('tickets', 'Tickets', 100, (row) => row.tickets, rows),
        shareColumn(total),
      ]}
      keyExtractor={(row) => String(row.hour)}
      renderMobileRow={(row) => (
        <ListRow title={row.label} subtitle={counted(row.tickets, 'ticket')} value={money(row.netCents)} />
      )}
      footerText={peak && 'Returns are not taken off.'}
      emptyTitle="No sales in this range"
      emptyHint="Hourly patterns appear once the outlet rings up sales."
      exportMenu={report.exportMenu({
        csv: () => ({ fileName: `sales_by_hour_${report.range.start}.csv`, content: buildHourCsv(rows) }),
        done: 'Hourly sales CSV downloaded',
        failed: 'Could not export hourly sales.',
      })}
    />
  );
}
