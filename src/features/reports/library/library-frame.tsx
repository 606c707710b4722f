// What every report of the library hands to its frame alike.
import { useEffect, useState } from 'react';
import { formatBusinessDates, formatStoreDateTime } from '#lib/calendar/index.ts';
import { SECOND_MS } from '#lib/time.ts';
import { soldLines } from '#services/reports/sum-lines.ts';
import { Banner, type PageHeaderExportMenu, Row } from '#ui/index.ts';
import { SumsLine } from '../frame/day-sums-line.tsx';
import { OutletScopeChip, SetFilterChip } from '../frame/report-controls.tsx';
import { numberOf } from './library-cells.ts';
import { AUDIENCE_LABELS, CcReportFilters, CHANNEL_OPTIONS } from './library-filters.tsx';
import { aboutReport, isFieldReport } from './library-reports.ts';
import type { LibraryReportState } from './use-library-report.ts';

/**
 * A report that answers sooner than this shows no notice.
 */
const SLOW_MS = 3 * SECOND_MS;

/**
 * Null when the time of saving is not known; the text then speaks of an earlier session.
 */
export const staleCatalogMessage = (cachedAt: string | null): string =>
  `Using the report library saved ${cachedAt ? formatStoreDateTime(cachedAt) : 'during an earlier session'}. Live report data still requires a connection.`;

/**
 * `Lead` mounts this only while the report loads. Each new load therefore starts the wait from
 * zero, and the notice goes away once loading ends.
 */
function SlowNotice() {
  const [isSlow, setSlow] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setSlow(true), SLOW_MS);
    // A load may end before the time is up, and its timer must not outlive it.
    return () => clearTimeout(timer);
  }, []);
  return (
    isSlow && (
      <Banner icon="hourglass-outline">
        This report is taking a while. A shorter period or fewer outlets is quicker.
      </Banner>
    )
  );
}

/**
 * Such a report has no period: it shows no chip for dates, offers no custom range, and its presets
 * cannot be chosen.
 */
const isOfNow = ({ reportId }: LibraryReportState) => aboutReport(reportId).isOfNow === true;

function Lead({ report }: { report: LibraryReportState }) {
  // Even where `from` and `to` are set, a report of now gets no chip for them.
  const { from, to, channel, audience, agentId, outletScope } = report;
  const hasDates = from && to && !isOfNow(report);
  // Each filter in force becomes a chip that clears that one alone. A filter that is unset, or
  // whose id is not among the options, has no label and drops out at the end of the chain.
  const filters = [
    {
      label: hasDates && formatBusinessDates(from, to),
      // Custom dates are cleared by setting the preset that the report still holds.
      clear: () => report.setPreset(report.preset),
    },
    { label: CHANNEL_OPTIONS.find(({ id }) => id === channel)?.label, clear: () => report.setChannel(null) },
    { label: report.reps.find(({ id }) => id === agentId)?.label, clear: () => report.setAgentId(null) },
    { label: audience && AUDIENCE_LABELS[audience], clear: () => report.setAudience(null) },
  ].flatMap(({ label, clear }) => (label ? { label, clear } : []));
  return (
    <>
      {(outletScope || filters.length > 0) && (
        <Row wrap>
          {outletScope && <OutletScopeChip {...outletScope} />}
          {filters.map(({ label, clear }) => (
            <SetFilterChip key={label} label={label} onClear={clear} />
          ))}
        </Row>
      )}
      {report.loading && <SlowNotice />}
    </>
  );
}

/** From the report's own sum to those of the others, which count before or after coupons and returns. */
function LibrarySumsLine({ data, money }: Pick<LibraryReportState, 'data' | 'money'>) {
  // Without a figure for returns there is nothing to lead from one sum to the other. A figure of
  // zero still draws the line.
  if (!data || data.kpis.returns_cents == null) return null;
  const [netCents, returnedCents] = [numberOf(data.kpis.net_merchandise_cents), numberOf(data.kpis.returns_cents)];
  const soldCents = netCents + returnedCents;
  // A report without this total falls back to the net of the kpis, and then no discounts are told
  // as long as returns are not negative.
  const ownCents = numberOf(data.totals.net_merchandise_cents ?? netCents);
  // The first line is what was sold. It is taken apart from the rest because it may have to follow
  // the discounts as their result.
  const [sold, ...toNet] = soldLines({ soldCents, returnedCents });
  // With a net of 900 and returns of 100, 1,000 was sold. If the report's own total is 1,050, it
  // counts before discounts: the line reads 1,050, then -50, then 1,000 as a subtotal. If the own
  // total is 1,000 or less, the line starts at what was sold.
  const toSold =
    ownCents > soldCents
      ? [
          { label: 'Sales value', cents: ownCents },
          { label: 'Discounts', cents: soldCents - ownCents },
          { ...sold, isTotal: true },
        ]
      : [sold];
  return <SumsLine lines={[...toSold, ...toNet]} money={money} />;
}

/**
 * Without the right to export there is no menu at all. With it, the items are there from the start
 * but stay disabled until data has come.
 */
function exportMenuOf(report: LibraryReportState): PageHeaderExportMenu | undefined {
  if (!report.canExport) return undefined;
  const { data, money } = report;
  const { pdf } = aboutReport(report.reportId);
  const disabled = !data;
  const items = [{ key: 'csv', label: 'Download CSV', disabled, onPress: () => void report.exportCsv() }];
  // Only a report whose description says how to make a PDF offers one. The document is made when
  // the item is pressed, not with each render.
  if (pdf)
    items.push({ key: 'pdf', label: 'Download PDF', disabled, onPress: () => void report.exportPdf(pdf(data, money)) });
  return { isLoading: report.exporting, items };
}

/** To spread into `ReportFrame`. */
export const libraryFrame = (report: LibraryReportState) => ({
  loading: report.loading,
  hasData: report.data !== undefined,
  error: report.read.error,
  needsNetwork: report.read.needsNetwork,
  onRetry: report.read.reload,
  money: report.money,
  columnPrefsId: `cc-${report.reportId}`,
  columnPrefsScopeId: report.merchantId,
  dateRangeId: isOfNow(report) ? report.defaultPreset : report.from && report.to ? 'custom' : report.preset,
  defaultDateRangeId: report.defaultPreset,
  onDateRangeSelect: isOfNow(report) ? undefined : report.setPreset,
  extraFilterBadgeCount: report.extraFilterCount,
  onClearFilters: report.clearFilters,
  asOf: report.data?.as_of ?? undefined,
  timezone: report.data?.timezone ?? undefined,
  exportMenu: exportMenuOf(report),
  // Why the report itself could not be read says more.
  syncMessage:
    report.catalogIsStale && !report.read.needsNetwork && !report.read.error
      ? staleCatalogMessage(report.catalogCachedAt)
      : null,
  lead: <Lead report={report} />,
  sumsLine: <LibrarySumsLine {...report} />,
  filtersSlot: (
    <CcReportFilters
      {...report}
      onAudience={report.setAudience}
      onChannel={isFieldReport(report.reportId) ? undefined : report.setChannel}
      onAgent={report.setAgentId}
      onOutlets={report.setOutletIds}
      onCustomRange={isOfNow(report) ? undefined : report.setCustomRange}
      onCompare={aboutReport(report.reportId).compares ? report.setCompare : undefined}
      onSaveView={report.saveCurrentView}
    />
  ),
});
