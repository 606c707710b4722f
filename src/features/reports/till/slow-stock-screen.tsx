/*
 * Lists items that are on hand in one outlet but have not sold for a set number of days, with the
 * money tied up in them. The rows come from a single query and are used in the order it returns
 * them, by the headline figures, chart, table and CSV alike. What the viewer sees of cost hangs on
 * one permission flag: without it the value tile, the chart, the value column and the cost hints
 * are left out.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { router } from '#features/shell/navigation.tsx';
import { counted } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { buildSlowStockCsv } from '#services/reports/till/breakdown-csv.ts';
import { listSlowStock, type SlowStock } from '#services/reports/till/stock-reports.ts';
import { ListRow, StatusBadge } from '#ui/index.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import {
  formatCount,
  kpi,
  moneyColumn,
  OutletMoney,
  onHandColumn,
  onHandText,
  openProduct,
  rankingBars,
} from './report-parts.tsx';

/**
 * The query and the texts on screen all read this one number, so changing it keeps the wording in
 * step with the rows.
 */
const SLOW_DAYS = 14;

/**
 * Null means the item has no sale on record, which is different from 0, a sale today. Zero
 * therefore needs its own answer and must not be caught by a falsy check.
 */
function ageLabel({ daysSinceSale: days }: SlowStock): string {
  if (days === null) return 'Never sold';
  return days === 0 ? 'Today' : counted(days, 'day');
}

function agePill(row: SlowStock) {
  // An item that never sold counts as infinitely old, so it lands in the danger tone without a
  // separate case. The limits differ in kind: 29 days is neutral, 30 and 60 are warnings, and 61
  // is the first danger.
  const days = row.daysSinceSale ?? Number.POSITIVE_INFINITY;
  return <StatusBadge label={ageLabel(row)} tone={days > 60 ? 'danger' : days >= 30 ? 'warning' : 'neutral'} />;
}

const deadValueOf = (row: SlowStock): number => row.deadValueCents;

export function SlowStockScreen() {
  // No preset is given, since the question is how long ago the last sale was and not what happened
  // within a period.
  const report = useTillReport({
    loadFailed: 'Could not load slow stock from this device.',
    ofAllSales: true,
    load: ({ storeId }, db) => listSlowStock(storeId, SLOW_DAYS, db),
  });
  const { data: rows = [], money } = report;
  // The first row is taken as the oldest without sorting, so this tile depends on the query
  // returning the longest unsold items first. An empty list leaves it undefined, and the tile
  // shows a dash.
  const [oldest] = rows;
  const seesCost = useSeesCost();
  // A null cost means that no cost price is set. Such items still count as slow, so the table hint
  // tells how many of them add nothing real to the dead value.
  const withoutCost = rows.filter((row) => row.costCents === null).length;
  return (
    <ReportFrame<SlowStock>
      {...report.frame}
      subtitle={`This outlet · on-hand items with no sale in ${SLOW_DAYS}+ days`}
      actions={[
        {
          key: 'value',
          label: 'Stock value',
          icon: 'cash-outline',
          onPress: () => router.push('/inventory-valuation'),
        },
      ]}
      kpis={[
        kpi('Slow items', formatCount(rows.length), { meta: `No sale in ${SLOW_DAYS}+ days` }),
        ...(seesCost ? [kpi('Dead-stock value', money(sumBy(rows, deadValueOf)), { meta: 'Estimated at cost' })] : []),
        kpi('Never sold', formatCount(rows.filter((row) => row.daysSinceSale === null).length)),
        kpi('Oldest', oldest ? ageLabel(oldest) : '—', { meta: oldest?.name }),
      ]}
      chartTitle={seesCost ? 'Dead-stock value (estimated at cost)' : undefined}
      chart={
        seesCost
          ? {
              kind: 'bar',
              unit: 'cents',
              points: rankingBars(rows, deadValueOf),
              emptyLabel: 'No slow stock right now',
            }
          : undefined
      }
      tableTitle="Slow items, worst first"
      tableHint={
        seesCost
          ? withoutCost > 0
            ? `${withoutCost} item(s) have no cost price — their dead value shows as 0.`
            : 'Dead value = on-hand qty × cost price.'
          : undefined
      }
      rows={rows}
      columns={[
        { key: 'name', label: 'Product', width: 220 },
        { key: 'category', label: 'Category', width: 150 },
        onHandColumn(),
        { key: 'age', label: 'Last sale', width: 130, render: agePill },
        ...(seesCost
          ? [
              {
                ...moneyColumn('value', 'Dead value', 130, deadValueOf),
                // This must come after the spread of moneyColumn, because the later `render`
                // replaces the one from the spread. A row without a cost price then reads as a
                // dash, not as an amount.
                render: (row: SlowStock) => (row.costCents === null ? '—' : <OutletMoney cents={row.deadValueCents} />),
              },
            ]
          : []),
      ]}
      keyExtractor={(row) => row.productId}
      onRowPress={openProduct}
      renderMobileRow={(row) => (
        <ListRow
          title={row.name}
          subtitle={
            <>
              {agePill(row)} {onHandText(row)} on hand{seesCost && row.costCents === null && ' · no cost set'}
            </>
          }
          value={!seesCost ? undefined : row.costCents === null ? '—' : money(row.deadValueCents)}
          onPress={() => openProduct(row)}
        />
      )}
      emptyTitle="Nothing is slow right now"
      emptyHint={`Items with stock on hand and no sale in ${SLOW_DAYS}+ days will show here.`}
      exportMenu={report.exportMenu({
        // There is no range start to name the file by, so it carries the date part of the current
        // timestamp, read when the CSV is built. The cost flag goes along with the rows so that
        // the builder knows what this viewer may see.
        csv: () => ({
          fileName: `slow_stock_${nowIso().slice(0, 10)}.csv`,
          content: buildSlowStockCsv(rows, seesCost),
        }),
        done: 'Slow stock CSV downloaded',
        failed: 'Could not export slow stock.',
      })}
    />
  );
}
