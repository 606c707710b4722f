/*
 * Values the floor stock of one outlet, product by product and by category. A single permission
 * flag picks the measure, cost or selling price, and that measure then drives the sort order, the
 * slices and centre of the pie, and the value on mobile rows. The selling price is shown to all
 * who can open the report, while cost figures are added only for those who may see them.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { nowIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { buildValuationCsv } from '#services/reports/till/breakdown-csv.ts';
import { listInventoryValuation, type StockValuation } from '#services/reports/till/stock-reports.ts';
import { buildPieCells } from '#ui/charts/index.ts';
import { ListRow } from '#ui/index.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import { formatCount, kpi, moneyColumn, OutletMoney, onHandColumn, onHandText, openProduct } from './report-parts.tsx';

const atCost = (row: StockValuation): number => row.costValueCents;
const atRetail = (row: StockValuation): number => row.retailValueCents;

export function StockValuationScreen() {
  const report = useTillReport({
    permission: 'reports:view_inventory',
    loadFailed: 'Could not load the stock value from this device.',
    load: ({ storeId }, db) => listInventoryValuation(storeId, db),
  });
  const { data = [], money, mode } = report;
  const seesCost = useSeesCost();
  // The choice affects order as well as display. Take product A at 8000 cents cost and 9000
  // retail, and B at 5000 and 12000: a viewer with cost access sees A first, one without sees B
  // first. Ranking by cost for the latter would give away something about the hidden figures.
  const worthOf = seesCost ? atCost : atRetail;
  // Sorting a copy matters because `data` belongs to the report hook and should not be reordered
  // during a render.
  const rows = data.toSorted((a, b) => worthOf(b) - worthOf(a));
  // Title and amount are picked together so that the centre of the pie names the same measure it
  // adds up.
  const [valueTitle, value] = [seesCost ? 'At cost' : 'At selling price', money(sumBy(rows, worthOf))];
  // Counted for the note on the Products tile, which appears only to viewers who see cost and only
  // when the count is above 0.
  const withoutCost = rows.filter((row) => row.costCents === null).length;
  // Grouping keeps the order in which categories first appear, which follows the largest single
  // product and not the category's sum, hence the second sort. One holding of 9000 comes before
  // two of 6000 in the rows, but their category leads with 12000. Sorting in place is fine here,
  // as the array was just built.
  const slices = [...Map.groupBy(rows, (row) => row.category)]
    .map(([category, own]) => ({ id: category, label: category, value: sumBy(own, worthOf) }))
    .sort((a, b) => b.value - a.value);
  return (
    <ReportFrame
      {...report.frame}
      columnPrefsId="stock-valuation"
      keepSubtitle
      subtitle={`This outlet · floor stock ${seesCost ? 'at cost and ' : ''}at selling price`}
      kpis={[
        ...(seesCost ? [kpi('At cost', value)] : []),
        kpi('At selling price', money(sumBy(rows, atRetail))),
        kpi('Products', formatCount(rows.length), {
          meta: seesCost && withoutCost > 0 ? `${withoutCost} without a cost price` : undefined,
        }),
      ]}
      chartTitle="Value by category"
      chart={{
        kind: 'pie',
        cells: buildPieCells(slices, money, mode),
        centerTitle: valueTitle,
        centerValue: value,
        emptyLabel: 'No stock with a price',
      }}
      tableTitle="Largest holdings first"
      rows={rows}
      columns={[
        { key: 'name', label: 'Product', width: 200 },
        onHandColumn(),
        ...(seesCost
          ? [
              {
                ...moneyColumn('cost', 'At cost', 130, atCost),
                // Placed after the spread to override its `render`: a product without a cost price
                // shows a dash, so it cannot be mistaken for one that is worth nothing.
                render: (row: StockValuation) => (row.costCents === null ? '—' : <OutletMoney cents={atCost(row)} />),
              },
            ]
          : []),
        moneyColumn('retail', 'At selling price', 140, atRetail),
      ]}
      keyExtractor={(row) => row.productId}
      onRowPress={openProduct}
      renderMobileRow={(row) => (
        <ListRow
          title={row.name}
          subtitle={`${onHandText(row)} on hand · ${row.category}`}
          value={seesCost && row.costCents === null ? '—' : money(worthOf(row))}
          onPress={() => openProduct(row)}
        />
      )}
      emptyTitle="No stock on hand"
      emptyHint="Products with stock on the floor will show here."
      exportMenu={report.exportMenu({
        csv: () => ({
          fileName: `stock_value_${nowIso().slice(0, 10)}.csv`,
          content: buildValuationCsv(rows, seesCost),
        }),
        done: 'Stock value CSV downloaded',
        failed: 'Could not export the stock value.',
      })}
    />
  );
}
