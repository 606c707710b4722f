/*
 * Lets a user build a pivot table from report data. The layout, the filters and the collapsed row
 * groups live on the report object, and the field pane, the view tabs and the table all change
 * them through it. The pane and the table stand side by side when the frame is wide enough, and
 * otherwise the table comes first. Loaded data goes to the cube, which turns it into a view for
 * the table and keeps the sort, the chosen cell and the collapsed columns to itself.
 */
import { useCallback, useMemo, useRef, useState } from 'react';
import { ShortNote } from '#features/shared/short-note.tsx';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatCurrency } from '#lib/money.ts';
import { toggled } from '#lib/values.ts';
import type { ReportData } from '#services/reports/library/api.ts';
import { buildPivotCubeView, type PivotCellSelection, type PivotSort } from '#services/reports/library/pivot-cube.ts';
import {
  clampPivotPaneWidth,
  PIVOT_NAMED_VIEWS,
  PIVOT_PANE_DEFAULT_WIDTH,
  type PivotLayout,
  pivotLayoutKey,
} from '#services/reports/library/pivot-layout.ts';
import { daysSoFar } from '#services/reports/library/report-view.ts';
import {
  Banner,
  FilterChip,
  HorizontalCarouselScrollView,
  LoadState,
  Row,
  Stack,
  useBoxSize,
  useThemeStore,
} from '#ui/index.ts';
import { DatePresets, ReportChoiceDropdown } from '../frame/report-controls.tsx';
import { useFiltersPanel } from '../frame/report-frame.tsx';
import { ReportScreenLayout } from '../frame/report-screen-layout.tsx';
import { audienceOf, audienceOptions, CHANNEL_OPTIONS } from '../library/library-filters.tsx';
import { libraryFrame } from '../library/library-frame.tsx';
import { type LibraryReportState, useMerchantCcReport } from '../library/use-library-report.ts';
import styles from './pivot.module.css';
import { PivotCubeTable } from './pivot-cube-table.tsx';
import { PivotFieldPane } from './pivot-field-pane.tsx';
import { PivotPaneResizeHandle } from './pivot-pane-resize-handle.tsx';

/**
 * From this frame width on, in pixels, the pane, its handle and the table share one row.
 */
const SIDE_BY_SIDE_PX = 760;
/** More cannot be read, and would freeze the page. */
const MAX_COLUMNS = 400;

export function PivotBuilderScreen() {
  const report = useMerchantCcReport('pivot_builder');
  const { rowDims, colDims, measures, fieldsHidden, change } = report;
  // Only these three lists make up the layout. Their key decides which named view is active and
  // when the cube starts afresh.
  const layout = { rowDims, colDims, measures };
  const frame = libraryFrame(report);
  const filters = useFiltersPanel(frame);
  const [frameRef, { width: frameWidth }] = useBoxSize();
  const [wantedWidth, setPaneWidth] = useState(PIVOT_PANE_DEFAULT_WIDTH);
  // The wanted width is kept apart from the width in use, so a narrow frame limits the pane
  // without overwriting what the user dragged it to.
  const paneWidth = clampPivotPaneWidth({ width: wantedWidth, frameWidth });
  const isSplit = !fieldsHidden && frameWidth >= SIDE_BY_SIDE_PX;
  // Collapsed groups are forgotten when the first row field changes, as their keys belong to the
  // groups of the old one. Going from category to cashier clears them; adding product below
  // category, or changing only the measures, keeps them.
  const setLayout = (next: Partial<PivotLayout>) =>
    change({ ...next, ...(next.rowDims && next.rowDims[0] !== rowDims[0] && { collapsedGroups: [] }) });

  const dropdowns = (
    <Row wrap>
      <ReportChoiceDropdown
        label="Sales channel"
        options={CHANNEL_OPTIONS}
        value={report.channel}
        onChange={(id) => report.setChannel(id === 'all' ? null : id)}
      />
      {report.audiences.length > 1 && (
        <ReportChoiceDropdown
          label="Audience"
          options={audienceOptions(report.audiences)}
          value={report.audience}
          onChange={(id) => report.setAudience(audienceOf(id))}
        />
      )}
    </Row>
  );

  // The column limit counts per measure: 900 columns of three measures make 300 and are drawn,
  // while 900 of two make 450 and give the warning. Math.max keeps the division valid when no
  // measure is chosen. Without the split, order -1 lifts the table above the pane.
  return (
    <ReportScreenLayout
      title="Pivot builder"
      onBack={useSafeBackHandler('/merchant/reports')}
      maxWidth={1800}
      exportMenu={frame.exportMenu}
      syncMessage={frame.syncMessage}
      actions={filters.actions}
      toolbar={<DatePresets selectedId={frame.dateRangeId} onSelect={report.setPreset} />}
    >
      <Stack>
        <Row wrap>
          <FilterChip
            icon="options-outline"
            label={fieldsHidden ? 'Show fields' : 'Hide fields'}
            onPress={() => change({ fieldsHidden: !fieldsHidden })}
          />
          {frame.lead}
        </Row>
        <PivotViewTabs
          activeId={PIVOT_NAMED_VIEWS.find((view) => pivotLayoutKey(view.layout) === pivotLayoutKey(layout))?.id}
          disabled={report.read.needsNetwork}
          onSelect={(id) => setLayout(PIVOT_NAMED_VIEWS.find((view) => view.id === id)?.layout ?? layout)}
        />
        <div
          ref={frameRef}
          className={styles.builder}
          style={isSplit ? { gridTemplateColumns: `${paneWidth}px 10px minmax(0, 1fr)`, gap: 2 } : undefined}
        >
          {!fieldsHidden && <PivotFieldPane layout={layout} onLayout={setLayout} filters={dropdowns} />}
          {isSplit && (
            <PivotPaneResizeHandle paneWidth={paneWidth} frameWidth={frameWidth} onPaneWidth={setPaneWidth} />
          )}
          <Stack gap="sm" style={{ order: isSplit ? 0 : -1 }}>
            <LoadState shape="table" of={report.read}>
              {(data) =>
                data.columns.length / Math.max(1, measures.length) > MAX_COLUMNS ? (
                  <Banner tone="warning">
                    This layout has too many columns to show. Move a field to Rows, or download the CSV.
                  </Banner>
                ) : (
                  <Cube key={pivotLayoutKey(layout)} report={report} data={data} />
                )
              }
            </LoadState>
          </Stack>
        </div>
      </Stack>
      {filters.panel}
    </ReportScreenLayout>
  );
}

function PivotViewTabs({
  activeId,
  onSelect,
  disabled,
}: {
  /**
   * Undefined when the layout equals none of the named views; then no tab is selected.
   */
  activeId?: string;
  onSelect(id: string): void;
  disabled: boolean;
}) {
  return (
    <HorizontalCarouselScrollView role="tablist" aria-label="Pivot views">
      {PIVOT_NAMED_VIEWS.map(({ id, label }) => (
        <FilterChip
          key={id}
          role="tab"
          label={label}
          selected={id === activeId}
          aria-selected={id === activeId}
          disabled={disabled}
          onPress={() => onSelect(id)}
        />
      ))}
    </HorizontalCarouselScrollView>
  );
}

function Cube({ report, data }: { report: LibraryReportState; data: ReportData }) {
  const { rowDims, colDims, measures, collapsedGroups, currency } = report;
  const dark = useThemeStore((state) => state.mode === 'dark');
  // This state and the two below last as long as one layout. The parent keys the component by the
  // layout, so another layout mounts it anew, with no sort or selection that points at fields that
  // are gone.
  const [selected, setSelected] = useState<PivotCellSelection | null>(null);
  // The first press on a measure sorts it descending, and further presses switch between ascending
  // and descending. Null, the cube's own order, stands only until the first press.
  const [sort, setSort] = useState<PivotSort | null>(null);
  // Unlike the row groups, which are kept on the report, collapsed columns are lost when the cube
  // unmounts.
  const [collapsedColumns, setCollapsedColumns] = useState<string[]>([]);
  const rangeDays = daysSoFar(report, data.timezone);

  // Choosing a cell or changing the theme does not rebuild the cube, as neither is a dependency.
  // The two sets are made inside, because a new set at every render would defeat the memo.
  const cube = useMemo(() => {
    // It does not matter on which axis the cashier stands. The hint takes the place of the footer
    // text in the table's status line until a cell is chosen.
    const isStockByCashier = [...rowDims, ...colDims].includes('cashier') && measures.includes('stock_value');
    return buildPivotCubeView({
      rowDims,
      colDims,
      measures,
      sort,
      rangeDays,
      columns: data.columns,
      rows: data.rows,
      collapsedGroups: new Set(collapsedGroups),
      collapsedColumns: new Set(collapsedColumns),
      // Amounts arrive in cents.
      formatMoney: (cents) => formatCurrency(cents, currency),
      stockHint: isStockByCashier ? 'Stock is not split by cashier.' : undefined,
    });
  }, [rowDims, colDims, measures, sort, rangeDays, data, collapsedGroups, collapsedColumns, currency]);

  // The same function at every render, so that choosing a cell redraws two rows and not the table.
  const latest = useRef(report);
  // Written at every render, so that the callback below, made only once, toggles against the
  // groups collapsed now and not those of the first render.
  latest.current = report;
  const toggleGroup = useCallback(
    (key: string) => latest.current.change({ collapsedGroups: toggled(latest.current.collapsedGroups, key) }),
    [],
  );

  // One sale can hold several products or categories. With two products in it, it adds one to each
  // of their two cells but only one to the total, so the cells need not add up. The footer
  // explains this only when a measure that counts sales is shown as well.
  const splitsTickets = [...rowDims, ...colDims].some((dim) => dim === 'product' || dim === 'category');
  const countsTickets = measures.includes('tx_count') || measures.includes('basket');
  return (
    <>
      <PivotCubeTable
        cube={cube}
        selected={selected}
        sort={sort}
        dark={dark}
        onSelect={setSelected}
        onSort={(measure) =>
          setSort({ measure, direction: sort?.measure === measure && sort.direction === 'desc' ? 'asc' : 'desc' })
        }
        onToggleGroup={toggleGroup}
        onToggleColumn={(key) => setCollapsedColumns(toggled(collapsedColumns, key))}
        emptyTitle="No sales in this period"
        emptyHint="Try a longer period or fewer filters."
        footerText={
          splitsTickets && countsTickets
            ? 'A sale of several products counts in each of their cells, and once in the total.'
            : undefined
        }
      />
      {data.coverage?.label && <ShortNote title="Pivot builder" text={data.coverage.label} />}
    </>
  );
}
