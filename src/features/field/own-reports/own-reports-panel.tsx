/*
 * Lets a rep look at their own work over a chosen period. The preset becomes a date range in the
 * store's timezone, three loaders read that range from the local database, and the chosen tab
 * decides which result is drawn. Merchandising and photos are two views of the same rows.
 */
import { useState } from 'react';
import type { QuickDateId } from '#features/reports/frame/date-presets.ts';
import { DatePresets } from '#features/reports/frame/report-controls.tsx';
import { OlderSalesNotice } from '#features/shared/older-sales-notice.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useToday } from '#features/shared/use-today.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { tillBusinessRange } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { loadOwnMerchandisingReport, loadOwnStockCountReport } from '#services/field/reports/activity-loaders.ts';
import { loadFieldOwnReport } from '#services/field/reports/own-report.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { LoadState, Page, Stack, Tabs } from '#ui/index.ts';
import { FieldworkView, MerchandisingView, PhotosView, StockCountView } from './own-report-views.tsx';

/**
 * The ids are compared by hand in the JSX below, so a new tab needs an entry here and a branch
 * there.
 */
const VIEWS = [
  { id: 'fieldwork', label: 'Fieldwork' },
  { id: 'merchandising', label: 'Merchandising' },
  { id: 'photos', label: 'Photos' },
  { id: 'stock', label: 'Stock count' },
] as const;

export function FieldOwnReportsPanel() {
  // Falls back to an empty id when no store is selected, which keeps the hooks below running with
  // a string.
  const storeId = useAuthStore((state) => state.selectedStore?.id ?? '');
  const userId = useAuthStore((state) => state.user?.id);
  const timezone = useStoreTimezone(storeId);
  // On the first of a month, "This Month" must not go on showing the last one.
  const today = useToday(timezone);
  const currency = useTillCurrency();
  const [preset, setPreset] = useState<QuickDateId>('thisWeek');
  // Typed from VIEWS, so an id that has no tab does not compile.
  const [view, setView] = useState<(typeof VIEWS)[number]['id']>('fieldwork');

  // The view is not a dependency: all the reports are loaded together and switching tabs reads
  // nothing again. If one loader rejects, none of the results is delivered.
  const reports = useLocalQuery(
    async (db) => {
      // Worked out inside the query, so a rerun caused by a new `today` also moves the range.
      const { start: fromDate, end: toDate } = tillBusinessRange(preset, timezone);
      const range = { storeId, userId, fromDate, toDate };
      return {
        fieldwork: await loadFieldOwnReport(range, db),
        merchandising: await loadOwnMerchandisingReport(range, db),
        counts: await loadOwnStockCountReport(range, db),
      };
    },
    [storeId, userId, preset, timezone, today],
  );

  // The notice about older sales is given the start of the same range and is limited to the
  // fieldwork tab. It stands outside LoadState, so it does not wait for the reports.
  return (
    <Page
      subtitle="Your visits, attendance, and visit-stamped money. No other Sales Reps."
      toolbar={<DatePresets selectedId={preset} onSelect={setPreset} />}
      onRefresh={reports.reload}
    >
      {view === 'fieldwork' && <OlderSalesNotice from={tillBusinessRange(preset, timezone).start} />}
      <Tabs label="Report" options={VIEWS} value={view} onChange={(id) => setView(id)} />
      <LoadState shape="figures table" of={reports}>
        {({ fieldwork, merchandising, counts }) => (
          <Stack gap="group">
            {view === 'fieldwork' && (
              <FieldworkView report={fieldwork} money={(cents) => formatCurrency(cents, currency)} />
            )}
            {view === 'merchandising' && <MerchandisingView rows={merchandising} />}
            {view === 'photos' && <PhotosView rows={merchandising} />}
            {view === 'stock' && <StockCountView rows={counts} />}
          </Stack>
        )}
      </LoadState>
    </Page>
  );
}
