// What every view of the order report has around its list: search, dates, filters, export and notices.
import { type ReactNode, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useQueueSplit } from '#features/orders/queue-frame.tsx';
import { OlderSalesNotice } from '#features/shared/older-sales-notice.tsx';
import { businessDateInTimezone, formatBusinessDate } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { errorMessage } from '#lib/values.ts';
import { showErrorToast, showSuccessToast } from '#platform/toast.ts';
import { apiErrorMessage } from '#services/cloud/api-error.ts';
import { ROW_CAP_NOTICE } from '#services/reports/limits.ts';
import {
  createPresetRange,
  isSingleDay,
  ORDER_DATE_PRESETS,
  type OrderPeriod,
} from '#services/reports/orders/date-presets.ts';
import { reportExportService } from '#services/reports/report-export.ts';
import { salesExportService } from '#services/reports/sales-export.ts';
import { withCapNotice } from '#services/reports/till/till-csv.ts';
import {
  Banner,
  Button,
  DetailPane,
  EmptyState,
  FilterChip,
  type FirstRecord,
  type IconName,
  IntervalSelect,
  intervalSelectOptions,
  ListPane,
  LoadState,
  MasterDetailShell,
  PATTERN_B_SPLIT_MIN,
  Page,
  type PageHeaderAction,
  PageHeaderActions,
  Row,
  SearchField,
  useAction,
} from '#ui/index.ts';
import { FilterSheet } from './filter-sheet.tsx';
import type { OrderReportState } from './use-order-report.ts';

const DATE_OPTIONS = intervalSelectOptions(ORDER_DATE_PRESETS);

/**
 * `first` and `openFirst` are inherited from `FirstRecord`, and the page passes them on to the
 * split shell.
 */
interface Detail extends FirstRecord<string> {
  /** Nothing while no row is open. */
  content: ReactNode;
  placeholder: string;
  /** On a phone it then takes the place of the list. Without this the list opens it in place. */
  onClose?(): void;
}

interface OrderReportPageProps {
  report: OrderReportState;
  title?: string;
  /** Of a page that was opened from another. */
  onBack?(): void;
  /** The period picker of a view that has its own. */
  dates?: ReactNode;
  footer?: ReactNode;
  /** Beside the dates and the filters. */
  controls?: ReactNode;
  actions?: PageHeaderAction[];
  stats: ReactNode;
  /**
   * `build` is called on export, and `note` is added to the message shown when the export
   * succeeds.
   */
  file: { name: string; build(): string; note?: string };
  /** Given while the list has no rows. */
  empty: { icon: IconName; title: string; description: string; actionLabel?: string; onAction?(): void } | false;
  /** Offers the server's file of all this outlet's sales. */
  offersAllSales?: boolean;
  /** What is listed does not depend on how many tickets were read. */
  ignoresCap?: boolean;
  detail?: Detail;
  children: ReactNode;
}

/**
 * The view supplies its rows as `children`; the page chooses between them and the empty notice,
 * and places the result in a split pane or straight on the page.
 */
export function OrderReportPage(props: OrderReportPageProps) {
  const { report, file, detail, empty } = props;
  const { query } = report;
  const { can } = usePermission();
  const [isFiltering, setFiltering] = useState(false);
  const isSplit = useQueueSplit();
  // Decides both the banner on the page and the notice in the exported file, so the two agree.
  const isCapped = Boolean(query.data?.isCapped) && !props.ignoresCap;

  // The text is built inside the `try`, so an error thrown by `file.build()` ends in the same
  // toast as a failed export.
  async function exportCsv(): Promise<void> {
    try {
      // The name carries today's business date in the store's time zone, not the period that is
      // shown.
      const name = `${file.name}_${businessDateInTimezone(nowMs(), report.place.timeZone)}`;
      await reportExportService.exportCsv(name, withCapNotice(file.build(), isCapped));
      showSuccessToast(['CSV exported.', file.note].filter(Boolean).join(' '));
    } catch (error) {
      showErrorToast(errorMessage(error, 'Could not export this report'));
    }
  }
  // The download is bound by store and period alone; search and filters are not passed on. Its
  // `busy` state shows on both buttons that start it.
  const all = useAction(async () => {
    // A view without a preset downloads with the range of 'all'. An open end of the range is null,
    // and the call below turns that into a left-out argument.
    const { startDate, endDate } = createPresetRange(report.preset ?? 'all');
    try {
      await salesExportService.downloadSalesCsv(report.scope.storeId, startDate ?? undefined, endDate ?? undefined);
      showSuccessToast('All sales and returns of this period downloaded.');
    } catch (error) {
      showErrorToast(apiErrorMessage(error, 'All sales come from the server. Connect, and try again.'));
    }
  });
  // Copied, because the pushes below would otherwise add to the caller's own array on each render.
  const actions: PageHeaderAction[] = [...(props.actions ?? [])];
  if (can('reports', 'export')) {
    // There is nothing to export before the report has data or while the view says that its list
    // is empty.
    const disabled = !query.data || Boolean(empty);
    actions.push({ key: 'export', label: 'Export CSV', icon: 'download-outline', disabled, onPress: exportCsv });
  }
  // False unless the view asks for it and the user may export. The header and the cap banner use
  // this same object, so label and action cannot differ between them.
  const downloadAll: PageHeaderAction | false = props.offersAllSales === true &&
    can('reports', 'export') && {
      key: 'all',
      label: 'Download all sales',
      icon: 'cloud-download-outline',
      loading: all.busy,
      onPress: all.run,
    };
  if (downloadAll) actions.push(downloadAll);

  // Without content this stays falsy, which tells the shell below that nothing is selected.
  const pane = detail?.content && <DetailPane>{detail.content}</DetailPane>;

  // A receipt that somebody holds may be of any day.
  const mayLookFurther = report.search.trim() && report.preset !== 'all' && report.setPreset;
  // Spread after `empty`, so the offer to search all time replaces the view's own action. A search
  // of blanks is trimmed to nothing and makes no offer, and neither does a view whose preset is
  // already 'all' or cannot be set.
  const further = mayLookFurther && { actionLabel: 'Search all time', onAction: () => report.setPreset?.('all') };
  // Built once and placed below in one of three spots: inside a `ListPane` when split, bare in the
  // shell when not, or directly on the page when the view has no detail.
  const list = (
    <LoadState shape="table" of={query}>
      {() => (empty ? <EmptyState {...empty} {...further} /> : props.children)}
    </LoadState>
  );
  // The chip also shows while a filter is set, so that it can be taken off again even in a view
  // without status keys or institutions.
  const hasFilters = report.rules.statusKeys || report.filterCount > 0 || Boolean(query.data?.institutions.length);
  // With two panes the page itself stops scrolling and the list gets its own pane, which then
  // needs its own `onRefresh`.
  const hasPanes = detail && isSplit;
  return (
    <Page
      title={props.title}
      onBack={props.onBack}
      footer={props.footer}
      scrollable={!hasPanes}
      onRefresh={query.reload}
      toolbar={
        <SearchField
          data-wants-codes
          placeholder="Search customer, product or order"
          value={report.search}
          onChange={report.setSearch}
        />
      }
      actions={actions.length > 0 && <PageHeaderActions actions={actions} />}
    >
      <Row wrap>
        {report.preset && (
          <IntervalSelect<OrderPeriod>
            selectedId={report.preset}
            displayLabel={isSingleDay(report.preset) ? formatBusinessDate(report.preset) : undefined}
            options={DATE_OPTIONS}
            onSelect={(id) => report.setPreset?.(id)}
          />
        )}
        {props.dates}
        {hasFilters && (
          <FilterChip
            label="Filters"
            icon="funnel-outline"
            count={report.filterCount || undefined}
            onPress={() => setFiltering(true)}
          />
        )}
        {props.controls}
      </Row>
      {report.preset && <OlderSalesNotice from={createPresetRange(report.preset).startDate?.toISOString() ?? null} />}
      {isCapped && (
        <Banner
          tone="warning"
          action={
            downloadAll && (
              <Button
                size="sm"
                variant="secondary"
                title={downloadAll.label}
                loading={all.busy}
                onPress={downloadAll.onPress}
              />
            )
          }
        >
          {ROW_CAP_NOTICE}{' '}
          {report.sums ? 'The figures hold all of the period.' : 'The figures hold only what was found there.'}
        </Banner>
      )}
      {props.stats}
      {detail ? (
        <MasterDetailShell
          splitMinWidth={PATTERN_B_SPLIT_MIN}
          master={hasPanes ? <ListPane onRefresh={query.reload}>{list}</ListPane> : list}
          inLine
          onClose={detail.onClose}
          hasSelection={Boolean(pane)}
          detail={pane}
          first={detail.first}
          openFirst={detail.openFirst}
          emptyDetail={<EmptyState icon="receipt-outline" title={detail.placeholder} />}
        />
      ) : (
        list
      )}
      {isFiltering && <FilterSheet report={report} onClose={() => setFiltering(false)} />}
    </Page>
  );
}
