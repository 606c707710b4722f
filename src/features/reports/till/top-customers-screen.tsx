/*
 * Ranks the customers of one outlet by what they spent in a range. The load brings every customer
 * row the query returns along with whether the viewer is a sales rep, and the walk-in choice is
 * then applied on the device without a new query. The visible rows feed the tiles, chart, table
 * and CSV, while the complete list is kept to tell whether something is hidden and to link the
 * visible total to all that was sold.
 */
import { useState } from 'react';
import { buildCustomerDetailHref } from '#features/customers/account/detail-href.ts';
import { router } from '#features/shell/navigation.tsx';
import { calendarDaysAgo } from '#lib/calendar/index.ts';
import { averageCents } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { isViewerSalesRep } from '#services/reports/sales-rep-viewer.ts';
import { sumText } from '#services/reports/sum-lines.ts';
import { buildTopCustomersCsv, netOfRows, sharePercent } from '#services/reports/till/breakdown-csv.ts';
import {
  effectiveIncludeWalkIn,
  isWalkInCustomerRow,
  listTopCustomers,
  type TopCustomer,
  visibleTopCustomerRows,
} from '#services/reports/till/sales-breakdowns.ts';
import { ListRow, Row, Segmented } from '#ui/index.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import { countColumn, formatCount, kpi, moneyColumn, rankingBars } from './report-parts.tsx';

const WALK_IN_OPTIONS = [
  { id: 'named', label: 'Named only' },
  { id: 'all', label: 'Include walk-in' },
];

/**
 * The day count doubles as an index into the two words: 0 gives Today, 1 gives Yesterday, and 5
 * finds nothing and becomes "5d ago". Null has to be handled first, as it stands for no usable
 * visit date.
 */
function lastVisitLabel({ lastAt }: TopCustomer): string {
  const days = calendarDaysAgo(lastAt);
  return days === null ? 'Never' : (['Today', 'Yesterday'][days] ?? `${days}d ago`);
}

/**
 * Both checks are needed: a row may lack an id, and the walk-in row may have one because those
 * tickets share a default customer. Neither leads to a detail page.
 */
function openCustomer(row: TopCustomer): void {
  if (row.customerId && !isWalkInCustomerRow(row)) router.push(buildCustomerDetailHref(row.customerId));
}

export function TopCustomersScreen() {
  const report = useTillReport({
    preset: 'thisMonth',
    loadFailed: 'Could not load top customers from this device.',
    load: async ({ storeId, userId, range }, db) => ({
      isSalesRep: await isViewerSalesRep(storeId, userId, db),
      customers: await listTopCustomers(storeId, range.start, range.end, db),
    }),
  });
  const [wantsWalkIn, setWantsWalkIn] = useState(false);
  const { data, money } = report;
  const customers = data?.customers ?? [];
  // Compared with false on purpose. Before the data arrives the value is undefined, so the choice
  // stays hidden until the viewer is known not to be a sales rep.
  const offersWalkIn = data?.isSalesRep === false;
  // What the user asked for is passed through this rule instead of being used directly, and the
  // code below reads only the result.
  const withWalkIn = effectiveIncludeWalkIn(wantsWalkIn, !offersWalkIn);
  // Ranks are given after filtering, so they run from 1 without a gap even when a walk-in row
  // above them has been removed.
  const rows = visibleTopCustomerRows(customers, withWalkIn).map((row, index) => ({ ...row, rank: index + 1 }));
  // Lets the empty texts distinguish a range with no sales from one where only hidden walk-in
  // sales exist.
  const hidesSome = rows.length < customers.length;
  // Two visits within the range make a customer a returning one. With 3 of 12 rows at two or more,
  // the tile reads 25%.
  const returning = rows.filter((row) => row.visits >= 2).length;
  const total = netOfRows(rows);
  // For a viewer without the walk-in choice this equals the visible total, so the walk-in line
  // below is 0 and nothing hints at hidden sales.
  const soldCents = offersWalkIn ? netOfRows(customers) : total;
  // Walk-in is found by subtraction: 70000 cents from named customers out of 100000 sold leaves
  // 30000. Once walk-in rows are shown, both totals are the same and the line is 0.
  const toSold = [
    { label: 'Total net', cents: total },
    { label: 'Walk-in', cents: soldCents - total },
    { label: 'Sold', cents: soldCents, isTotal: true },
  ];
  // Uses `||` so that an empty text also falls back to the plain total.
  const totalText = sumText(toSold, money) || `Total net ${money(total)}`;

  // Walk-in tickets share one default customer, who would stand above everybody with a name.
  const choice = offersWalkIn && (
    <Row>
      <Segmented
        label="Customers"
        options={WALK_IN_OPTIONS}
        value={withWalkIn ? 'all' : 'named'}
        onChange={(id) => setWantsWalkIn(id === 'all')}
      />
    </Row>
  );

  return (
    <ReportFrame<TopCustomer & { rank: number }>
      {...report.frame}
      lead={choice}
      subtitle="This outlet · ranked by net spend"
      kpis={[
        kpi('Customers', formatCount(rows.length)),
        kpi('Repeat rate', `${sharePercent(returning, rows.length) ?? 0}%`, {
          meta: `${returning} of ${rows.length} returned`,
        }),
        kpi('Top customer', money(rows[0]?.netCents ?? 0), { meta: rows[0]?.name }),
        kpi('Avg per customer', money(averageCents(total, rows.length))),
      ]}
      chartTitle="Sales by customer"
      chart={{
        kind: 'bar',
        unit: 'cents',
        points: rankingBars(rows, (row) => row.netCents),
        emptyLabel: hidesSome ? 'No named customer sales for this period' : 'No customer sales for this period',
      }}
      tableTitle="Customers"
      tableHint={
        withWalkIn ? 'Walk-in sales without a named customer are grouped as one row.' : 'Walk-in tickets are hidden.'
      }
      rows={rows}
      columns={[
        { key: 'rank', label: '#', width: 50 },
        { key: 'name', label: 'Customer', width: 220, namesRow: true },
        countColumn('visits', 'Visits', 90, (row) => row.visits),
        moneyColumn('net', 'Net spend', 140, (row) => row.netCents),
        moneyColumn('basket', 'Avg basket', 120, (row) => averageCents(row.netCents, row.visits)),
        { key: 'lastVisit', label: 'Last visit', width: 120, render: lastVisitLabel },
      ]}
      keyExtractor={(row) => row.customerId ?? 'walk-in'}
      onRowPress={openCustomer}
      renderMobileRow={(row) => (
        <ListRow
          title={`${row.rank}. ${row.name}`}
          subtitle={`${counted(row.visits, 'visit')} · ${lastVisitLabel(row)}`}
          value={money(row.netCents)}
          onPress={isWalkInCustomerRow(row) ? undefined : () => openCustomer(row)}
        />
      )}
      footerText={rows.length > 0 ? `${totalText}. Returns are not taken off.` : undefined}
      emptyTitle={hidesSome ? 'No named customer sales in this range' : 'No customer sales in this range'}
      emptyHint={
        hidesSome && offersWalkIn
          ? 'Walk-in tickets are hidden. Switch to Include walk-in to see them.'
          : 'Sales with a named customer will rank here.'
      }
      exportMenu={report.exportMenu({
        // Exports the visible rows, so the file follows the current walk-in choice and carries the
        // same ranks as the table.
        csv: () => ({ fileName: `top_customers_${report.range.start}.csv`, content: buildTopCustomersCsv(rows) }),
        done: 'Sales by Customers CSV downloaded',
        failed: 'Could not export top customers.',
      })}
    />
  );
}
