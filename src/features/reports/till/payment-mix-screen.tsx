/*
 * Shows how the sales of a period were paid, as a tender chart, a table and a CSV. All three, and
 * the figures above them, come from the one close that loadDayTotals returns.
 */
import { sumsOfClose } from '#services/reports/till/day-close.ts';
import { buildTenderCsv } from '#services/reports/till/till-csv.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import { loadDayTotals, NO_TOTALS } from './day-totals.ts';
import { formatCount, kpi } from './report-parts.tsx';
import { tenderChart, tenderTable } from './tender-view.tsx';

export function PaymentMixScreen() {
  const report = useTillReport({
    preset: 'today',
    loadFailed: 'Could not load payment mix from this device.',
    // The undefined fills the place of partOf: no split is wanted here, so parts comes back empty
    // and only close is used.
    load: (scope, db) => loadDayTotals(scope, undefined, db),
    joinsSums: ({ close }) => sumsOfClose(close),
  });
  // Before the first load the empty totals take over, so the figures have a close to read from.
  const { close } = report.data ?? NO_TOTALS;
  return (
    <ReportFrame
      {...report.frame}
      subtitle="Merchandise tender split · shipping excluded"
      kpis={[
        kpi('Net', report.money(close.netCents), { metricId: 'net_merchandise' }),
        kpi('Tickets', formatCount(close.txCount)),
        kpi('Tenders', formatCount(close.tender.length)),
      ]}
      chartTitle="Tender"
      chart={tenderChart(close, report)}
      {...tenderTable(close, report)}
      emptyTitle="No payments in this range"
      exportMenu={report.exportMenu({
        csv: () => ({ fileName: `payment_mix_${report.range.start}.csv`, content: buildTenderCsv(close) }),
        done: 'Payment mix CSV downloaded',
        failed: 'Could not export payment mix.',
      })}
    />
  );
}
