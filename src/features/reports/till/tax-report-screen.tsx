/*
 * Estimates the tax due for a period from recorded sales and returns, and ties that figure to the
 * tax on the day close. The load waits for the fiscal banner to report back, then reads the tax
 * components and the day totals one after the other. Components and day close count returns on
 * different days, so a line of sums explains the gap. If the load fails, the figures are swapped
 * for an empty set and the table's empty state carries the message.
 */
import { useState } from 'react';
import { TillFiscalOutletBanner } from '#features/sales/fiscal/till-fiscal-outlet-banner.tsx';
import { errorMessage, sumBy } from '#lib/values.ts';
import { buildTaxCsv, loadTaxReport, type TaxComponentRow, taxWindowOf } from '#services/reports/till/tax-report.ts';
import { ListRow } from '#ui/index.ts';
import { SumsLine } from '../frame/day-sums-line.tsx';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import { loadDayTotals } from './day-totals.ts';
import { answerBars, kpi, moneyColumn } from './report-parts.tsx';

/** The empty table tells of the failure, under no figure that could be taken for the tax. */
const FAILED = { error: null, hasData: true, kpis: [] };

export function TaxReportScreen() {
  // Starts false and is only ever set to true, by the banner's `onKnown` in the frame's lead. The
  // banner must therefore be rendered before any data exists, or the report would not become
  // ready.
  const [isNoticeKnown, setNoticeKnown] = useState(false);
  const report = useTillReport({
    alsoAllowedBy: ['sales:read', 'sales:read_all'],
    denyQuietly: true,
    preset: 'thisMonth',
    ready: isNoticeKnown,
    async load(scope, db) {
      // The tax rows use a window derived from the preset, whereas the day totals below get the
      // scope itself.
      const window = taxWindowOf(scope.preset);
      const rows = await loadTaxReport(scope.storeId, window, db);
      // Only the date part of the window's start is kept, for use in the name of the exported
      // file.
      return { from: window.from.slice(0, 10), rows, close: (await loadDayTotals(scope, undefined, db)).close };
    },
  });
  const { error, money } = report;
  // On an error any data still held by the hook is ignored, so old amounts cannot appear beside
  // the failure message.
  const data = error ? undefined : report.data;
  const rows = data?.rows ?? [];
  const netDueCents = sumBy(rows, (row) => row.netCents);
  const netDue = money(netDueCents);
  // Without a day close the net due takes its place, which makes the line for returns on other
  // days come to 0.
  const dayCloseCents = data?.close.taxCents ?? netDueCents;
  // The middle line is the difference, so the first two always add up to the third. With 50000
  // cents net due and 48500 on the day close it is -1500: returns that the tax rows count on the
  // day of the sale, outside this period.
  const toDayClose = [
    { label: 'Net due', cents: netDueCents },
    { label: 'Returns counted on other days', cents: dayCloseCents - netDueCents },
    { label: 'Tax after returns on Day close', cents: dayCloseCents, isTotal: true },
  ];
  // Kept as one object so that tiles and chart can be exchanged together for `FAILED`. That spread
  // has to follow `report.frame`, since it overrides the frame's own error and data state.
  const figures = {
    kpis: [
      kpi('Net due', netDue),
      kpi('Collected', money(sumBy(rows, (row) => row.collectedCents))),
      kpi('Returns', money(sumBy(rows, (row) => row.creditedCents))),
    ],
    chartTitle: 'Net due by component',
    chart: {
      kind: 'bar',
      unit: 'cents',
      points: answerBars(
        rows,
        (row) => row.name,
        (row) => row.netCents,
      ),
      emptyLabel: 'No tax recorded in this period',
    } as const,
  };
  return (
    <ReportFrame<TaxComponentRow>
      {...report.frame}
      subtitle="Ghana VAT, NHIL, and GETFund from sales"
      columnPrefsId="tax-calculator"
      lead={<TillFiscalOutletBanner onKnown={() => setNoticeKnown(true)} />}
      {...(error ? FAILED : figures)}
      sumsLine={<SumsLine lines={toDayClose} money={money} />}
      tableTitle="Tax components"
      tableHint="Estimate of tax to remit for this period (based on recorded sales and returns). A return counts on the day of its sale. Each line sold is rounded to whole pesewas and GETFund takes what is left over, so it may differ a little from NHIL."
      rows={rows}
      columns={[
        { key: 'name', label: 'Tax', width: 160 },
        moneyColumn('collected', 'Collected', 140, (row) => row.collectedCents),
        moneyColumn('returns', 'Returns', 140, (row) => row.creditedCents),
        moneyColumn('net', 'Net due', 140, (row) => row.netCents),
      ]}
      keyExtractor={(row) => row.code}
      renderMobileRow={(row) => (
        <ListRow title={row.name} subtitle={`${money(row.collectedCents)} collected`} value={money(row.netCents)} />
      )}
      footerText={rows.length > 0 ? `Total net due ${netDue}` : undefined}
      emptyTitle={error ? 'Could not load tax' : 'No tax recorded in this period'}
      emptyHint={
        error
          ? errorMessage(error, 'Failed to load tax report')
          : 'Sales with VAT, NHIL, or GETFund in the selected dates will show here.'
      }
      exportMenu={report.exportMenu({
        csv: () => ({ fileName: `tax_${data?.from}.csv`, content: buildTaxCsv(rows) }),
        done: 'Tax CSV downloaded',
        failed: 'Could not export tax report.',
      })}
    />
  );
}
