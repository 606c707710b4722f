/*
 * Reads and shows an outlet's sales by product, by category or by day. readInsights fetches the
 * rows of one tab and marks them with that tab and the period; shownInsights decides whether a
 * result may stay on screen after the tab has changed, and InsightRows draws it by its mark. The
 * screen adds the gate, the choice of period and a CSV of the same data that is on view. Reading
 * and drawing take store, period and currency from outside, so they also serve a screen with
 * another source for these.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { OlderSalesNotice } from '#features/shared/older-sales-notice.tsx';
import { formatStoreDate } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { inventoryReportPeriod } from '#services/reports/inventory-analytics.ts';
import {
  type CategoryPerformance,
  getCategoryPerformance,
  getDailySalesSummary,
  getProductPerformance,
  type ProductPerformance,
  soldIn,
} from '#services/reports/sales-insights.ts';
import { UNCATEGORIZED } from '#services/reports/till/sales-breakdowns.ts';
import { whenUnlocked } from '#state/session-lock-store.ts';
import {
  EmptyState,
  ListRow,
  LoadState,
  moneyFigure,
  Section,
  showWarningToast,
  Tabs,
  Text,
  VirtualList,
} from '#ui/index.ts';
import { DatePresets } from '../frame/report-controls.tsx';
import { ReportScreenLayout } from '../frame/report-screen-layout.tsx';
import { useTillReport } from '../use-till-report.ts';
import styles from './insights.module.css';
import { type Insights, type InsightsTab, insightsCsv } from './insights-export.ts';

/**
 * The order here is the order of the tabs, and the literal ids are what lets them pass as
 * InsightsTab.
 */
export const INSIGHT_TABS = [
  { id: 'products', label: 'Top products' },
  { id: 'categories', label: 'Categories' },
  { id: 'daily', label: 'Daily sales' },
] as const;

/**
 * Looked up by preset id, so a new preset needs its label here as well.
 */
export const PERIOD_LABELS = {
  today: 'Today',
  thisWeek: 'This week',
  thisMonth: 'This month',
  lastMonth: 'Last month',
};

/**
 * Says what the amounts include, which differs by tab: days are not described as before coupons,
 * and their item count takes a carton as one.
 */
export const insightsBasis = (tab: InsightsTab): string =>
  tab === 'daily'
    ? 'Returns are not taken off. A carton counts as one item.'
    : 'Before coupons. Returns are not taken off.';

/** Only what the tab shows: each goes through all sales of the period. */
export async function readInsights(
  storeId: string,
  tab: InsightsTab,
  period: Insights['period'],
  db?: LocalDb,
): Promise<Insights> {
  // Comes before every query, so no sales are read until this wait is over.
  await whenUnlocked();
  const query = { storeId, ...period };
  // Each branch pairs the tab with its own kind of rows, which the Insights type demands. The last
  // return below stands for 'daily'.
  if (tab === 'products') return { period, tab, rows: await getProductPerformance(query, db) };
  if (tab === 'categories') return { period, tab, rows: await getCategoryPerformance(query, db) };
  return { period, tab, rows: await getDailySalesSummary(query, db) };
}

/** The last tab stays until the next one is read, but not when that fails. */
export const shownInsights = (insights: Insights | undefined, tab: InsightsTab, loading: boolean) =>
  loading || insights?.tab === tab ? insights : undefined;

export function InsightsScreen() {
  const [tab, setTab] = useState<InsightsTab>('products');
  // The load function uses the tab, so the tab must be in deps; without it a switch would go on
  // showing the rows of the first one. The period is worked out inside load, afresh at each read.
  const report = useTillReport({
    permission: 'reports:view_sales',
    preset: 'thisMonth',
    // The period is by the device's own clock, unlike that of the other reports.
    load: ({ storeId, preset }, db) => readInsights(storeId, tab, inventoryReportPeriod(preset), db),
    deps: [tab],
  });
  const { frame, gate } = report;
  // On a switch from products to days the product rows stay while the days are read. If that read
  // fails, loading ends with the tabs still unequal, data becomes undefined and the error has room
  // to show.
  const data = shownInsights(report.data, tab, frame.loading);
  // Empty when there is no data, and also when exportMenu yields no menu. The layout then falls
  // back on the refused item below.
  const download =
    data &&
    report.exportMenu({
      // Built when the function is called and not on every render, from the data on view, which
      // during a switch is still that of the former tab.
      csv: () => insightsCsv(data),
      done: 'Insights CSV downloaded',
      failed: 'Could not export insights.',
    });
  // Stands in wherever there is no download. Without data it is greyed out; with data it can be
  // pressed, and then names the missing permission.
  const refused = {
    key: 'csv',
    label: 'Download CSV',
    disabled: !data,
    onPress: () => showWarningToast('You need the export permission to download this report.'),
  };

  // The full loading state appears only when there is nothing to keep on screen. The hint goes by
  // insights.tab and not by the chosen tab, so it describes the rows that are shown even while the
  // next ones are read.
  return (
    <ReportScreenLayout
      subtitle="This outlet · best sellers, categories and days"
      onBack={frame.onBack}
      exportMenu={download ?? { items: [refused] }}
      toolbar={
        frame.onDateRangeSelect && (
          <DatePresets selectedId={frame.dateRangeId ?? report.preset} onSelect={frame.onDateRangeSelect} />
        )
      }
      headerExtension={<Tabs<InsightsTab> label="Insights" options={INSIGHT_TABS} value={tab} onChange={setTab} />}
      loading={frame.loading && !data}
      loadingLabel="Loading insights..."
    >
      {frame.salesFrom !== undefined && <OlderSalesNotice from={frame.salesFrom} />}
      <LoadState
        of={{ data, loading: frame.loading, error: report.error, reload: frame.onRetry }}
        isEmpty={({ rows }) => rows.length === 0}
        empty={<EmptyState icon="analytics-outline" title="No sales in this period" />}
      >
        {(insights) => (
          <Section title={PERIOD_LABELS[report.preset]} hint={insightsBasis(insights.tab)}>
            <InsightRows insights={insights} currency={gate.currency} money={report.money} />
          </Section>
        )}
      </LoadState>
    </ReportScreenLayout>
  );
}

interface InsightRowsProps {
  insights: Insights;
  currency: string;
  /**
   * Passed in, as the currency alone does not settle how a caller wants its amounts written; used
   * for the average in the daily rows.
   */
  money(cents: number): string;
}

/**
 * Each list has the tab as its key, so a change of tab mounts a new list and carries over no state
 * from the former one. The caller deals with empty rows before it gets here.
 */
export function InsightRows({ insights, currency, money }: InsightRowsProps) {
  // Asks for nothing but the revenue field, which all three kinds of row have.
  const revenueOf = (row: { total_revenue_cents: number }) => moneyFigure(row.total_revenue_cents, currency);
  const soldOf = (row: ProductPerformance | CategoryPerformance) =>
    `${soldIn(row)} sold · ${counted(row.total_transactions, 'order')}`;

  // The place is the row's index plus one and rests on the order of the query, as nothing is
  // sorted here.
  if (insights.tab === 'products') {
    return (
      <VirtualList
        key={insights.tab}
        surface
        rows={insights.rows}
        renderRow={(row, index) => (
          <ListRow
            leading={<Rank place={index + 1} />}
            title={row.product_name}
            subtitle={`${soldOf(row)} · ${row.shelf_label_name ?? UNCATEGORIZED}`}
            {...revenueOf(row)}
          />
        )}
      />
    );
  }
  // The row without a label gathers what has no category and gets the shared name for it.
  if (insights.tab === 'categories') {
    return (
      <VirtualList
        key={insights.tab}
        surface
        rows={insights.rows}
        renderRow={(row) => (
          <ListRow
            title={row.shelf_label_name ?? UNCATEGORIZED}
            subtitle={soldOf(row)}
            note={counted(row.product_count, 'product')}
            {...revenueOf(row)}
          />
        )}
      />
    );
  }
  // The date is already a calendar day such as 2026-02-05. Formatting it in UTC keeps it on that
  // day, where a zone behind UTC could show the one before.
  return (
    <VirtualList
      key={insights.tab}
      surface
      rows={insights.rows}
      keyExtractor={({ date }) => date}
      renderRow={(row) => (
        <ListRow
          title={formatStoreDate(row.date, 'UTC')}
          subtitle={`${counted(row.transaction_count, 'order')} · ${counted(row.items_sold, 'item')}`}
          note={`Avg: ${money(Math.round(row.average_transaction_cents))}`}
          valueTone="success"
          {...revenueOf(row)}
        />
      )}
    />
  );
}

/**
 * The first three places carry the data-leading attribute. For the others undefined leaves it out
 * altogether, since React would write false as the text "false" and the attribute would still be
 * there.
 */
const Rank = ({ place }: { place: number }) => (
  <Text variant="sm" weight="bold" numeric className={styles.rank} data-leading={place <= 3 || undefined}>
    {place}
  </Text>
);
