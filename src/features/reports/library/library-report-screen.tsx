import { useMemo, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useFieldIds } from '#features/field/gate/field-actor.ts';
import { MerchandisingPhotoLightbox } from '#features/field/photos/lightbox.tsx';
import { router } from '#features/shell/navigation.tsx';
import { dotted, firstText, type JsonRecord } from '#lib/values.ts';
import { canDrillToFieldLedger } from '#services/auth/permissions/field-grants.ts';
import { scoreboardLedgerHref } from '#services/field/ledger/ledger-drill.ts';
import { galleryTilesFromApiRows } from '#services/field/reports/activity-rows.ts';
import type { ReportData } from '#services/reports/library/api.ts';
import { chartColorAt } from '#ui/charts/index.ts';
import { ListRow, moneyFigure, useResponsive, useThemeStore } from '#ui/index.ts';
import type { KpiItem } from '../frame/kpi-row.tsx';
import { ReportFrame } from '../frame/report-frame.tsx';
import { creditAgingDocument } from './credit-aging-document.ts';
import { cellCents, cellText, libraryRowKeys, phoneLines, textOf } from './library-cells.ts';
import { libraryChart } from './library-chart.ts';
import { COLUMN_LABELS, hasFigure, libraryColumns, libraryLayout } from './library-columns.tsx';
import { libraryFrame } from './library-frame.tsx';
import { CC_ARTIFACT_META } from './library-reports.ts';
import { type LibraryReportState, useMerchantCcReport } from './use-library-report.ts';

export interface LibraryReportProps {
  reportId: string;
  onBack?(): void;
}

const NO_ROWS: JsonRecord[] = [];

const DRILL_HINT =
  'Tap a Sales Rep day to open the Field ledger. KPI cents stay here. Duty uses Start day / End day. Visits stay Begin/End.';

const TOTAL_LABELS: Record<string, string> = { cycle_hours: 'Average hours' };

function figureOf(key: string, row: JsonRecord, { currency, money }: LibraryReportState) {
  const cents = cellCents(key, row);
  return cents === null ? { value: cellText(key, row, money) } : moneyFigure(cents, currency);
}

function kpisOf(report: LibraryReportState, { rows, totals, comparison }: ReportData): KpiItem[] {
  const prior = comparison?.kpis;
  const figures = libraryLayout(report.reportId)
    .figureKeys.filter((key) => hasFigure(key, totals))
    .map((key) => ({
      key,
      label: TOTAL_LABELS[key] ?? COLUMN_LABELS[key] ?? key,
      ...figureOf(key, totals, report),
      meta: prior && hasFigure(key, prior) ? `Prior ${cellText(key, prior, report.money)}` : undefined,
    }));
  return figures.length < 4 && rows.length > 0
    ? [...figures, { key: 'rows', label: 'Rows', value: textOf(rows.length) }]
    : figures;
}

/** Draws any report that is a list of rows. */
export function P1ArtifactScreen({ reportId, onBack }: LibraryReportProps) {
  const report = useMerchantCcReport(reportId);
  const mode = useThemeStore((state) => state.mode);
  const { isMobile } = useResponsive();
  const { data, money } = report;
  const rows = data?.rows ?? NO_ROWS;
  const keys = useMemo(() => libraryRowKeys(reportId, rows), [reportId, rows]);
  const meta = CC_ARTIFACT_META[reportId];
  const [answerKey] = libraryLayout(reportId).figureKeys;
  const note = data?.comparison?.note ?? undefined;

  const { can } = usePermission();
  const { storeId: openStoreId } = useFieldIds();
  const mayDrill = reportId === 'agent_visits' && canDrillToFieldLedger(can);
  const isGallery = reportId === 'field_merchandising_gallery';
  const [photoUrl, setPhotoUrl] = useState<string | null>(null);
  const photo =
    photoUrl &&
    (galleryTilesFromApiRows(rows).find((tile) => tile.photoUrl === photoUrl) ?? {
      photoUrl,
      customerName: 'Stop',
      agentName: '',
      recordedAt: '',
    });

  function openRow(row: JsonRecord) {
    const [storeId, url] = [firstText(row.store_id), firstText(row.photo_url)];
    const ledger = mayDrill && scoreboardLedgerHref(row, openStoreId);
    if (isGallery && url) setPhotoUrl(url);
    else if (ledger) router.push(ledger);
    else if (storeId) report.setOutletIds([storeId]);
  }
  const narrows = report.outlets.length > 1 && rows.some((row) => row.store_id);
  const onRowPress = isGallery || mayDrill || narrows ? openRow : undefined;

  return (
    <ReportFrame<JsonRecord>
      {...libraryFrame(report, reportId === 'credit_aging' ? () => creditAgingDocument(data, money) : undefined)}
      title={meta?.title ?? report.title}
      subtitle={meta?.description}
      onBack={onBack}
      tintedKpis
      kpis={(data ? kpisOf(report, data) : []).map((kpi, index) => ({ ...kpi, iconColor: chartColorAt(index, mode) }))}
      chart={libraryChart(reportId, rows)}
      chartTitle={meta?.title}
      tableTitle={meta?.title ?? 'Report'}
      tableHint={dotted(note ?? data?.coverage?.label, mayDrill && DRILL_HINT)}
      columns={libraryColumns(reportId, data?.totals ?? {}, report.currency, money)}
      rows={rows}
      keyExtractor={(row) => keys.get(row) ?? ''}
      onRowPress={onRowPress}
      renderMobileRow={(row) => {
        const { title, meta } = phoneLines(row);
        return (
          <ListRow
            title={title}
            subtitle={meta}
            {...(answerKey && figureOf(answerKey, row, report))}
            onPress={onRowPress && (() => onRowPress(row))}
          />
        );
      }}
      emptyTitle="No rows"
      emptyHint="Nothing fits this period and these filters."
      // A phone's table has no hint.
      footerText={note ?? ((isMobile && data?.coverage?.label) || undefined)}
    >
      <MerchandisingPhotoLightbox photo={photo || null} onClose={() => setPhotoUrl(null)} />
    </ReportFrame>
  );
}
