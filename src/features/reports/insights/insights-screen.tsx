import { useState } from 'react';
import { formatStoreDate } from '#lib/calendar/index.ts';
import { numberText, unitNameFor } from '#lib/quantity.ts';
import { getSalesInsights, inventoryReportPeriod, soldIn } from '#services/reports/inventory-analytics.ts';
import { UNCATEGORIZED } from '#services/reports/till/sales-breakdowns.ts';
import { whenUnlocked } from '#stores/session-lock-store.ts';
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

export const INSIGHT_TABS = [
  { id: 'products', label: 'Top products' },
  { id: 'categories', label: 'Categories' },
  { id: 'daily', label: 'Daily sales' },
] as const;

export const PERIOD_LABELS = {
  today: 'Today',
  thisWeek: 'This week',
  thisMonth: 'This month',
  lastMonth: 'Last month',
};

export const insightsBasis = (tab: InsightsTab): string =>
  tab === 'daily'
    ? 'Returns are not taken off. A carton counts as one item.'
    : 'Before coupons. Returns are not taken off.';

export async function readInsights(storeId: string, period: Insights['period']): Promise<Insights> {
  await whenUnlocked();
  return { period, ...(await getSalesInsights({ storeId, ...period })) };
}

export function InsightsScreen() {
  const [tab, setTab] = useState<InsightsTab>('products');
  const report = useTillReport({
    permission: 'reports:view_sales',
    preset: 'thisMonth',
    logTag: 'insights',
    // The period is by the device's own clock, unlike that of the other reports.
    load: ({ storeId, preset }) => readInsights(storeId, inventoryReportPeriod(preset)),
  });
  const { data, frame, gate } = report;
  const download =
    data &&
    report.exportMenu({
      csv: () => insightsCsv(tab, data),
      done: 'Insights CSV downloaded',
      failed: 'Could not export insights.',
    });
  const refused = {
    key: 'csv',
    label: 'Download CSV',
    disabled: !data,
    onPress: () => showWarningToast('You need the export permission to download this report.'),
  };

  return (
    <ReportScreenLayout
      title="Insights"
      subtitle="This outlet · best sellers, categories and days"
      onBack={frame.onBack}
      exportMenu={download ?? { items: [refused] }}
      toolbar={
        frame.onDateRangeSelect && (
          <DatePresets selectedId={frame.dateRangeId ?? report.preset} onSelect={frame.onDateRangeSelect} />
        )
      }
      headerExtension={<Tabs<InsightsTab> label="Insights" options={INSIGHT_TABS} value={tab} onChange={setTab} />}
      loading={frame.loading}
      loadingLabel="Loading insights..."
    >
      <LoadState
        of={{ data, loading: frame.loading, error: report.error, reload: frame.onRetry }}
        isEmpty={(insights) => insights[tab].length === 0}
        empty={<EmptyState icon="analytics-outline" title="No sales in this period" />}
      >
        {(insights) => (
          <Section title={PERIOD_LABELS[report.preset]} hint={insightsBasis(tab)}>
            <InsightRows tab={tab} insights={insights} currency={gate.currency} money={report.money} />
          </Section>
        )}
      </LoadState>
    </ReportScreenLayout>
  );
}

const counted = (count: number, noun: string) => `${numberText(count)} ${unitNameFor(count, noun)}`;

interface InsightRowsProps {
  tab: InsightsTab;
  insights: Insights;
  currency: string;
  money(cents: number): string;
}

export function InsightRows({ tab, insights, currency, money }: InsightRowsProps) {
  const revenueOf = (row: { total_revenue_cents: number }) => moneyFigure(row.total_revenue_cents, currency);
  const soldOf = (row: Insights['products' | 'categories'][number]) =>
    `${soldIn(row)} sold · ${counted(row.total_transactions, 'order')}`;

  if (tab === 'products') {
    return (
      <VirtualList
        key={tab}
        surface
        rows={insights.products}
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
  if (tab === 'categories') {
    return (
      <VirtualList
        key={tab}
        surface
        rows={insights.categories}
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
  return (
    <VirtualList
      key={tab}
      surface
      rows={insights.daily}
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

const Rank = ({ place }: { place: number }) => (
  <Text variant="sm" weight="bold" numeric className={styles.rank} data-leading={place <= 3 || undefined}>
    {place}
  </Text>
);
