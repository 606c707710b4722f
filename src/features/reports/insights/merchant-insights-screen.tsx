/*
 * Shows the insights of one outlet to a merchant, with the reading and the rows borrowed from the
 * till's insights screen. The outer component holds the period and the tab, and the page around it
 * supplies the outlet. The inner one turns the period into exact bounds in that outlet's time
 * zone, reads the sales and draws them in the currency of the business.
 */
import { useState } from 'react';
import { MerchantOutletPage } from '#features/merchant/kit/merchant-page.tsx';
import { useBusinessCurrency } from '#features/merchant/use-outlet-picker.ts';
import { OlderSalesNotice } from '#features/shared/older-sales-notice.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { businessDaysBounds } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { toIso } from '#lib/time.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, EmptyState, LoadState, Section, Tabs } from '#ui/index.ts';
import type { QuickDateId } from '../frame/date-presets.ts';
import { DatePresets } from '../frame/report-controls.tsx';
import { useTillDatePreset } from '../use-till-report-gate.ts';
import type { InsightsTab } from './insights-export.ts';
import {
  INSIGHT_TABS,
  InsightRows,
  insightsBasis,
  PERIOD_LABELS,
  readInsights,
  shownInsights,
} from './insights-screen.tsx';

export function MerchantInsightsScreen() {
  // Period and tab are kept above the outlet's part, so they survive when that part is mounted
  // anew.
  const [preset, setPreset] = useState<QuickDateId>('thisMonth');
  const [tab, setTab] = useState<InsightsTab>('daily');
  // The preset is the key of OutletInsights, so a new period starts from nothing and never shows
  // the former period's rows under its own title. The tab is no part of the key, which lets the
  // last tab stay until the next is read.
  return (
    <MerchantOutletPage
      subtitle="One outlet's days, best sellers and categories"
      toolbar={<DatePresets selectedId={preset} onSelect={setPreset} />}
    >
      {(storeId) => (
        <>
          <Tabs<InsightsTab> label="Insights" options={INSIGHT_TABS} value={tab} onChange={setTab} />
          {storeId ? (
            <OutletInsights key={preset} storeId={storeId} preset={preset} tab={tab} />
          ) : (
            <EmptyState title="No outlets yet" />
          )}
        </>
      )}
    </MerchantOutletPage>
  );
}

function OutletInsights({ storeId, preset, tab }: { storeId: string; preset: QuickDateId; tab: InsightsTab }) {
  // The store open on this device, which need not be the outlet picked on the page.
  const open = useAuthStore((state) => state.selectedStore);
  const currency = useBusinessCurrency();
  const timezone = useStoreTimezone(storeId);
  const { start, end } = useTillDatePreset(timezone, preset);
  const { startIso: startDate, endExclusiveIso } = businessDaysBounds(start, end, timezone);
  // The bound is the first moment after the period, while the end handed to the query still lies
  // within it, so one millisecond comes off: 2026-03-01T00:00:00.000Z becomes
  // 2026-02-28T23:59:59.999Z.
  const endDate = toIso(Date.parse(endExclusiveIso) - 1);
  // The bounds are compared as strings, so a render that works out the same period does not read
  // again.
  const read = useLocalQuery(
    (db) => readInsights(storeId, tab, { startDate, endDate }, db),
    [tab, storeId, startDate, endDate],
  );
  // Which notice stands on top depends on whether the outlet is the open one. The data passes
  // through shownInsights on its way to LoadState, so a failed read does not leave the rows of
  // another tab standing.
  return (
    <>
      {open?.id === storeId ? (
        <OlderSalesNotice from={start} />
      ) : (
        <Banner tone="warning">
          This outlet is not the open one, so this device may hold only some of its sales. Reports & Analytics has them
          all.
        </Banner>
      )}
      <LoadState
        of={{ ...read, data: shownInsights(read.data, tab, read.loading) }}
        isEmpty={({ rows }) => rows.length === 0}
        empty={<EmptyState icon="analytics-outline" title="No sales in this period" />}
      >
        {(insights) => (
          <Section title={PERIOD_LABELS[preset]} hint={insightsBasis(insights.tab)}>
            <InsightRows insights={insights} currency={currency} money={(cents) => formatCurrency(cents, currency)} />
          </Section>
        )}
      </LoadState>
    </>
  );
}
