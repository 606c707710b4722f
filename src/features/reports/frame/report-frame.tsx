import { createContext, type ReactElement, type ReactNode, type Ref, useRef, useState } from 'react';
import { OlderSalesNotice } from '#features/shared/older-sales-notice.tsx';
import type { DaySums } from '#services/reports/commercial-book.ts';
import { formatFreshnessStamp } from '#services/reports/metrics.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  Button,
  ColumnPicker,
  cx,
  LoadState,
  Row,
  Section,
  Sheet,
  Stack,
  Text,
  useBoxSize,
  useResponsive,
} from '#ui/index.ts';
import { useReportFrameColumnPrefs } from './column-prefs.ts';
import { dateFilterBadgeCount, isReportFrameQuickDateId, type QuickDateId } from './date-presets.ts';
import { DaySumsLine } from './day-sums-line.tsx';
import { type KpiItem, KpiRow } from './kpi-row.tsx';
import { isReportFrameWide, reportTableLayout } from './layout-rules.ts';
import type { OutletScope } from './outlet-scope.ts';
import { ReportChart, type ReportChartSpec } from './report-chart.tsx';
import { DatePresets, OutletScopeChip, PendingSyncBanner, QuickDateRangeChips } from './report-controls.tsx';
import { leastTableWidth, ReportDataTable, type ReportDataTableProps } from './report-data-table.tsx';
import styles from './report-frame.module.css';
import { type ReportHeaderProps, ReportScreenLayout } from './report-screen-layout.tsx';

interface FilterProps {
  dateRangeId?: string;
  /** The period that counts as no filter. */
  defaultDateRangeId?: string;
  onDateRangeSelect?(id: QuickDateId): void;
  filtersSlot?: ReactNode;
  filtersHint?: string;
  extraFilterBadgeCount?: number;
  /** Resets what `filtersSlot` holds. */
  onClearFilters?(): void;
}

type TableProps<Item> = Omit<ReportDataTableProps<Item>, 'title' | 'hint' | 'action' | 'layout' | 'fill'>;

export interface ReportFrameProps<Item> extends ReportHeaderProps, FilterProps, TableProps<Item> {
  loading: boolean;
  /** While nothing has been read, no figure shows: a zero would be believed. With `true`, the last ones stay during a load. */
  hasData?: boolean;
  error?: Error | null;
  needsNetwork?: boolean;
  onRetry?(): void;
  outletScope?: OutletScope;
  timezone?: string;
  asOf?: string;
  pendingSyncCount?: number;
  /** The first day of a report that reads this device's sales. */
  salesFrom?: string | null;
  /** Why the figures cannot be taken as they stand. */
  notice?: string | false | null;
  lead?: ReactNode;
  kpis: readonly KpiItem[];
  sums?: DaySums;
  /** In its place, where the report has other sums to join. */
  sumsLine?: ReactNode;
  /** Writes a chart's amounts with their currency. */
  money?(cents: number): string;
  chartTitle?: string;
  chart?: ReportChartSpec | ReactElement;
  /** It has the figures themselves, so that nobody looks for them below. */
  chartIsList?: boolean;
  tableTitle: string;
  tableHint?: string;
  columnPrefsId: string;
  /** The open outlet and the signed-in user by default. */
  columnPrefsScopeId?: string | null;
  columnPrefsUserId?: string | null;
  /** Under the table. */
  children?: ReactNode;
}

const LEAST_CHART_PX = 460;
const SPLIT_CHART_HEIGHT = 380;

/** Every report's page: the answer, then the chart, then the table. */
export function ReportFrame<Item>(props: ReportFrameProps<Item>) {
  const { loading, hasData = !loading, error = null, needsNetwork, dateRangeId, onDateRangeSelect } = props;
  const filters = useFiltersPanel(props);
  // Known before the figures come, so that they are laid out once.
  const [bodyRef, { width }] = useBoxSize();

  return (
    <ReportScreenLayout
      {...props}
      loading={false}
      actions={[...(props.actions ?? []), ...filters.actions]}
      toolbar={
        dateRangeId && onDateRangeSelect && <DatePresets selectedId={dateRangeId} onSelect={onDateRangeSelect} />
      }
    >
      {props.notice && <Banner tone="warning">{props.notice}</Banner>}
      <PendingSyncBanner count={props.pendingSyncCount} />
      {props.salesFrom !== undefined && <OlderSalesNotice from={props.salesFrom} />}
      {props.outletScope && <OutletScopeChip {...props.outletScope} />}
      {props.lead}
      <Stack ref={bodyRef} gap="group">
        <LoadState
          shape="figures chart table"
          of={{ data: hasData || undefined, loading, error, needsNetwork, reload: () => props.onRetry?.() }}
        >
          {() => <ReportBody {...props} width={width} />}
        </LoadState>
      </Stack>
      {filters.panel}
    </ReportScreenLayout>
  );
}

function ReportBody<Item>(props: ReportFrameProps<Item> & { width: number }) {
  const { chart, chartTitle, columns, kpis, rows, width } = props;
  const table = useRef<HTMLDivElement>(null);
  const { isMobile } = useResponsive();
  const storeId = useAuthStore((state) => props.columnPrefsScopeId ?? state.selectedStore?.id);
  const userId = useAuthStore((state) => props.columnPrefsUserId ?? state.user?.id);
  const availableKeys = columns.map(({ key }) => key);
  const { visibleKeys, choose } = useReportFrameColumnPrefs({
    reportId: props.columnPrefsId,
    storeId,
    userId,
    availableKeys,
  });

  const layout = reportTableLayout(!isMobile);
  // By all columns, so that hiding one does not move the chart.
  const tableWidth = leastTableWidth(columns);
  const isWide = isReportFrameWide(width);
  const isSplit = chart && isWide && width - tableWidth >= LEAST_CHART_PX;

  function viewData() {
    table.current?.scrollIntoView({ block: 'start' });
    table.current?.focus({ preventScroll: true });
  }

  return (
    <div className={styles.body} aria-busy={props.loading}>
      {kpis.length > 0 && (
        <Stack gap="xs">
          <KpiRow items={kpis} isWide={!isMobile} />
          {props.sums && props.money && <DaySumsLine sums={props.sums} money={props.money} />}
          {props.sumsLine}
        </Stack>
      )}
      <div
        className={cx(styles.blocks, isSplit && styles.split)}
        style={isSplit ? { gridTemplateColumns: `minmax(0, 1fr) minmax(${tableWidth}px, 1fr)` } : undefined}
      >
        {chart && (
          <Stack role="group" aria-label={chartTitle} gap="sm" className={styles.chart}>
            <Row justify="space-between" className={styles.chartHead}>
              <Text as="h2" variant="md" weight="bold">
                {chartTitle}
              </Text>
              {!isSplit && !props.chartIsList && rows.length > 0 && (
                <Button size="sm" variant="ghost" title="View data" onPress={viewData} />
              )}
            </Row>
            {'kind' in chart ? (
              <ReportChart spec={chart} money={props.money} height={isSplit ? SPLIT_CHART_HEIGHT : undefined} />
            ) : (
              chart
            )}
          </Stack>
        )}
        <div ref={table} tabIndex={-1} className={styles.table}>
          <ReportDataTable
            {...props}
            title={props.tableTitle}
            hint={props.tableHint}
            layout={layout}
            columns={columns.filter(({ key }) => visibleKeys.includes(key))}
            action={
              layout === 'table' &&
              rows.length > 0 &&
              columns.length > 2 && <ColumnPicker columns={columns} value={visibleKeys} onChange={choose} />
            }
          />
        </div>
      </div>
      {props.children}
      {props.asOf && (
        <Text as="p" variant="sm" tone="muted">
          {formatFreshnessStamp(props.asOf, props.timezone ?? null)}
        </Text>
      )}
    </div>
  );
}

const activeFilterCount = ({ dateRangeId, defaultDateRangeId, extraFilterBadgeCount = 0 }: FilterProps): number =>
  dateFilterBadgeCount(dateRangeId, defaultDateRangeId) + extraFilterBadgeCount;

/** The header's button, where there is something to filter, and the panel that it opens. */
export function useFiltersPanel(filters: FilterProps) {
  const [isOpen, setOpen] = useState(false);
  const action = {
    key: 'filters',
    label: 'Filters',
    icon: 'funnel-outline',
    badgeCount: activeFilterCount(filters),
    onPress: () => setOpen(true),
  } as const;
  return {
    actions: filters.filtersSlot || filters.filtersHint ? [action] : [],
    panel: isOpen && <FiltersPanel {...filters} onClose={() => setOpen(false)} />,
  };
}

/** Takes over what is typed but not yet set, and tells whether it could. */
type TakeTyped = () => boolean;

export const TypedFilter = createContext<Ref<TakeTyped>>(null);

/** A filter holds from the moment it is set. "Apply" takes along what is only typed, and puts the panel away. */
function FiltersPanel({ onClose, ...filters }: FilterProps & { onClose(): void }) {
  const { dateRangeId, defaultDateRangeId, onDateRangeSelect } = filters;
  const takeTyped = useRef<TakeTyped>(null);

  function clear() {
    if (isReportFrameQuickDateId(defaultDateRangeId)) onDateRangeSelect?.(defaultDateRangeId);
    filters.onClearFilters?.();
  }

  return (
    <Sheet
      visible
      title="Filters"
      placement="side"
      width={360}
      onClose={onClose}
      footer={
        <>
          <Button variant="secondary" title="Clear" disabled={activeFilterCount(filters) === 0} onPress={clear} />
          <Button title="Apply" onPress={() => takeTyped.current?.() !== false && onClose()} />
        </>
      }
    >
      <Stack gap="group">
        {dateRangeId && onDateRangeSelect && (
          <Section
            title="Period"
            action={<QuickDateRangeChips selectedId={dateRangeId} onSelect={onDateRangeSelect} />}
          >
            {null}
          </Section>
        )}
        <TypedFilter value={takeTyped}>{filters.filtersSlot}</TypedFilter>
        {filters.filtersHint && (
          <Text as="p" variant="sm" tone="muted">
            {filters.filtersHint}
          </Text>
        )}
      </Stack>
    </Sheet>
  );
}
