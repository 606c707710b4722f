/*
 * Shows what each shelf category sold in a period, as figures, a pie and a table, with a CSV of
 * the same rows. One load yields the rows, and the totals, slices and columns are derived from
 * them on each render. The category name is the key throughout: it identifies the slice, the table
 * row and the selection, so pressing a row marks its slice.
 */
import { useState } from 'react';
import { counted } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import { buildCategoryCsv, netOfRows } from '#services/reports/till/breakdown-csv.ts';
import { type CategorySales, listCategorySales } from '#services/reports/till/sales-breakdowns.ts';
import { buildPieCells } from '#ui/charts/index.ts';
import { ListRow } from '#ui/index.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import { beforeReturns, countColumn, formatCount, kpi, moneyColumn, shareColumn } from './report-parts.tsx';

export function CategorySalesScreen() {
  // The frame's sums, asked for by joinsSums, are needed further down to tell the coupons apart
  // from the net.
  const report = useTillReport({
    preset: 'thisMonth',
    joinsSums: true,
    loadFailed: 'Could not load category sales from this device.',
    load: ({ storeId, range }, db) => listCategorySales(storeId, range.start, range.end, db),
  });
  const [selected, setSelected] = useState<string>();
  const { data: rows = [], money, mode } = report;
  // One total feeds the first figure, the middle of the pie and the base of the share column, so
  // these agree.
  const total = netOfRows(rows);
  // The rows are summed before coupons, so the gap to soldCents is what coupons took off. Rows of
  // 10000 against 9500 sold give 500. Without sums the total is subtracted from itself, which
  // gives 0 and no mention of coupons.
  const couponCents = total - (report.frame.sums?.soldCents ?? total);
  const slices = rows.map(({ category, netCents }) => ({ id: category, label: category, value: netCents }));
  return (
    <ReportFrame<CategorySales>
      {...report.frame}
      subtitle="This outlet · shelf categories by qty and value"
      kpis={[
        kpi('Net sales', money(total), beforeReturns(report.frame.sums, money, couponCents)),
        kpi('Items sold', formatCount(sumBy(rows, (row) => row.qty))),
        kpi('Categories', formatCount(rows.length)),
        kpi('Top category', money(rows[0]?.netCents ?? 0), { meta: rows[0]?.category }),
      ]}
      chartTitle="Category mix"
      chart={{
        kind: 'pie',
        cells: buildPieCells(slices, money, mode),
        selectedId: selected,
        onSlicePress: setSelected,
        centerTitle: 'Net sales',
        centerValue: money(total),
        emptyLabel: 'No category sales for this period',
      }}
      tableTitle="Categories"
      rows={rows}
      columns={[
        { key: 'category', label: 'Category', width: 220 },
        {
          key: 'qty',
          label: 'Qty sold',
          width: 180,
          align: 'right',
          wraps: true,
          // The cell shows the ready text in sold, while sorting goes by the number in qty; sorted
          // as text, 10 would come before 9.
          render: (row) => row.sold,
          sortable: (row) => row.qty,
        },
        moneyColumn('net', 'Net sales', 140, (row) => row.netCents, rows),
        countColumn('tickets', 'Tickets', 100, (row) => row.tickets),
        shareColumn(total),
      ]}
      keyExtractor={(row) => row.category}
      onRowPress={(row) => setSelected(row.category)}
      renderMobileRow={(row) => (
        <ListRow
          title={row.category}
          subtitle={`${row.sold} sold · ${counted(row.tickets, 'ticket')}`}
          value={money(row.netCents)}
          onPress={() => setSelected(row.category)}
        />
      )}
      footerText={
        rows.length > 0
          ? 'Sums of sale lines, before coupons and returns. “Items sold” counts a carton as one.'
          : undefined
      }
      emptyTitle="No category sales in this range"
      emptyHint="Sold items with a shelf category will show here."
      exportMenu={report.exportMenu({
        csv: () => ({ fileName: `category_sales_${report.range.start}.csv`, content: buildCategoryCsv(rows) }),
        done: 'Category sales CSV downloaded',
        failed: 'Could not export category sales.',
      })}
    />
  );
}
