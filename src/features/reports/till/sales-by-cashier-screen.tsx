/*
 * Shows how much each cashier of one outlet sold in a chosen range. The loader reads sales once,
 * from the first trend date to the end of the range, and derives both the day close and the ranked
 * cashier rows from that one set. It then loads the preceding period's totals to express the
 * change in net. The component turns the result into headline figures, treemap tiles, a table and
 * a CSV, with the rows' order carried through all of them.
 */
import type { LocalDb } from '#db/types.ts';
import { previousTillBusinessRange } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { sumCommercialSales } from '#services/reports/commercial-sales.ts';
import {
  buildCashierPerformance,
  CASHIER_TREEMAP_FILLS,
  type CashierPerformance,
  formatNetDelta,
  namedCashierCount,
  sparklineDatesForRange,
} from '#services/reports/till/cashier-performance.ts';
import { computeDayClose, sumsOfClose } from '#services/reports/till/day-close.ts';
import { buildCashierCsv } from '#services/reports/till/till-csv.ts';
import { buildPieCells, Sparkline, TreemapChart } from '#ui/charts/index.ts';
import { Avatar, ListRow } from '#ui/index.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import { loadDayTotals, NO_TOTALS, type Period } from './day-totals.ts';
import { countColumn, formatCount, kpi, moneyColumn } from './report-parts.tsx';

/**
 * Keyed by the tone that comes with the net change. A flat change passes no colour at all.
 */
const DELTA_COLORS = { up: 'var(--success-ink)', down: 'var(--danger-ink)', flat: undefined };

async function loadCashiers({ storeId, range, timezone, preset }: Period & { preset: string }, db?: LocalDb) {
  const sparklineDates = sparklineDatesForRange(range.dates);
  // The read starts at the first trend date, not at the start of the range, because the same sales
  // feed the sparklines. With no trend dates it falls back to the range start.
  const sales = await sumCommercialSales(storeId, sparklineDates[0] ?? range.start, range.end, timezone, db);
  // The sales in hand can reach back before the range, so the range's own dates go along to tell
  // the close which days it is about.
  const close = computeDayClose(sales, timezone, range.dates);
  // The earlier period is worked out from the preset, not from the range, which is why this loader
  // needs the preset besides the usual period fields.
  const before = (
    await loadDayTotals({ storeId, timezone, range: previousTillBusinessRange(preset, timezone) }, undefined, db)
  ).close;
  return {
    close,
    rows: buildCashierPerformance({ sales, timezone, dates: range.dates, sparklineDates }),
    delta: formatNetDelta(close.netCents, before.netCents, preset),
  };
}

const trendOf = (row: CashierPerformance) => (
  <Sparkline values={row.series} color="var(--primary)" accessibilityLabel={`Daily sales of ${row.cashierName}`} />
);

export function SalesByCashierScreen() {
  const report = useTillReport({
    preset: 'today',
    loadFailed: 'Could not load cashier sales from this device.',
    load: loadCashiers,
    joinsSums: ({ close }) => sumsOfClose(close),
  });
  const { money, mode } = report;
  // Before data arrives, empty totals, no rows and a null delta stand in, so nothing below needs a
  // loading branch. A null delta spreads to nothing in the Net tile, which then has no meta text.
  const { close, rows, delta } = report.data ?? { ...NO_TOTALS, rows: [], delta: null };
  // This relies on the rows coming ranked. Sales without a cashier can stand first and are passed
  // over: with those at 90000 cents and the next row at 60000, the tile shows 60000. If no row
  // qualifies it shows 0.
  const top = rows.find((row) => !row.unassigned);
  const shares = rows.map((row) => ({ id: row.cashierId, label: row.cashierName, value: row.netCents }));
  // A tile takes its look from the row at the same index, so the shares must keep the order of the
  // rows. The palette repeats by row position: with 5 fills, the row at index 7 would take the
  // fill at index 2. The cell's own fill remains only when the palette lookup finds nothing.
  const tiles = buildPieCells(shares, money, mode).map((cell, index) =>
    rows[index]?.unassigned
      ? { ...cell, muted: true, fill: 'var(--chart-rest)' }
      : { ...cell, fill: CASHIER_TREEMAP_FILLS[index % CASHIER_TREEMAP_FILLS.length] ?? cell.fill },
  );
  return (
    <ReportFrame<CashierPerformance>
      {...report.frame}
      subtitle="This outlet · who sold how much"
      kpis={[
        kpi('Net', money(close.netCents), {
          metricId: 'net_merchandise',
          ...(delta && { meta: delta.text, metaColor: DELTA_COLORS[delta.tone] }),
        }),
        kpi('Tickets', formatCount(close.txCount)),
        kpi('Cashiers', formatCount(namedCashierCount(rows))),
        kpi('Top cashier', money(top?.netCents ?? 0), { meta: top?.cashierName }),
      ]}
      chartTitle="Share of sales"
      chart={<TreemapChart people cells={tiles} />}
      tableTitle="Cashiers"
      rows={rows}
      columns={[
        { key: 'cashierName', label: 'Cashier', width: 190, render: (row) => `${row.rank}. ${row.cashierName}` },
        moneyColumn('net', 'Sales', 130, (row) => row.netCents, rows),
        countColumn('tickets', 'Tickets', 80, (row) => row.txCount, rows),
        moneyColumn('atv', 'Avg ticket', 110, (row) => row.atvCents),
        { key: 'trend', label: 'Trend', width: 100, render: trendOf },
      ]}
      keyExtractor={(row) => row.cashierId}
      renderMobileRow={(row) => (
        <ListRow
          leading={<Avatar name={row.cashierName} />}
          title={row.cashierName}
          subtitle={`${counted(row.txCount, 'ticket')} · ${money(row.atvCents)} each`}
          value={money(row.netCents)}
        />
      )}
      footerText={close.returnCents > 0 ? `Net is this less ${money(close.returnCents)} of returns.` : undefined}
      emptyTitle="No sales in this range"
      emptyHint="Cashiers rank here once they ring up sales."
      exportMenu={report.exportMenu({
        csv: () => ({ fileName: `sales_by_cashier_${report.range.start}.csv`, content: buildCashierCsv(rows) }),
        done: 'Cashier sales CSV downloaded',
        failed: 'Could not export cashier sales.',
      })}
    />
  );
}
