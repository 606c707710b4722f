/*
 * Draws a report that is a list of rows. `useMerchantCcReport` reads it and holds its filters,
 * `aboutReport` tells what is particular to it, and `libraryLayout` picks its fields and figures.
 * From these come the figures on top, the chart, the columns and the rows of a phone, all handed
 * to `ReportFrame`. Until data arrives empty rows stand in, so the filters can be used from the
 * start. A pressed row opens its photo, its field ledger or the report of its outlet alone.
 */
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
import { ListRow, moneyFigure, Text, useResponsive } from '#ui/index.ts';
import type { KpiItem } from '../frame/kpi-row.tsx';
import { ReportFrame } from '../frame/report-frame.tsx';
import { cellCents, cellText, isMoneyField, isPlainNumber, libraryRowKeys, phoneLines } from './library-cells.ts';
import { libraryColumns } from './library-columns.tsx';
import { libraryFrame } from './library-frame.tsx';
import { hasFigure, labelOf, libraryLayout } from './library-layout.ts';
import { aboutReport } from './library-reports.ts';
import { type LibraryReportState, useMerchantCcReport } from './use-library-report.ts';

export interface LibraryReportProps {
  reportId: string;
  onBack?(): void;
}

/**
 * One object for all renders, so the memos below are not worked out anew while there is no data.
 */
const NOTHING_YET: Pick<ReportData, 'rows' | 'totals'> = { rows: [], totals: {} };

const DRILL_HINT =
  'Tap a Sales Rep day to open the Field ledger. KPI cents stay here. Duty uses Start day / End day. Visits stay Begin/End.';

/**
 * In a row this field is the hours of that row, but its total is an average and has to say so.
 */
const TOTAL_LABELS: Record<string, string> = { cycle_hours: 'Average hours' };

/**
 * Gives props to spread into a figure or a phone's row: an amount in the currency, or else the
 * same text as in the table.
 */
function figureOf(field: string, row: JsonRecord, { currency, money }: LibraryReportState) {
  const cents = cellCents(field, row);
  return cents === null ? { value: cellText(field, row, money) } : moneyFigure(cents, currency);
}

function againstGoal(field: string, row: JsonRecord, { reportId, money }: LibraryReportState): string {
  // For `visits_pct` the goal is looked up as `visits_goal_pct` in the same row. Where the row has
  // none, only what was reached is told.
  const goal = field.replace(/_pct$/, '_goal_pct');
  const reached = `${labelOf(field, reportId)} ${cellText(field, row, money)}`;
  return row[goal] == null ? reached : `${reached} (goal ${cellText(goal, row, money)})`;
}

function kpisOf(report: LibraryReportState, data: ReportData): KpiItem[] {
  const { rows, totals, kpis, comparison } = data;
  const prior = comparison?.kpis;
  const { figures } = libraryLayout(report.reportId, data);
  // Of no rows there may be no sum. What else came is no answer then.
  if (rows.length === 0 && !hasFigure(figures[0] ?? '', totals)) return [];
  // If the rows add up to 1,000 and the kpis say 900, the total was taken before returns, and the
  // basket gets a note of it. Where neither is sent the two are equal and there is no note.
  const isBeforeReturns = totals.net_merchandise_cents !== kpis.net_merchandise_cents;
  const noteOf = (field: string) => (field === 'basket' && isBeforeReturns ? 'Before returns' : undefined);
  // A layout may name a figure that these totals lack, and it is left out rather than shown empty.
  // Where there is a prior value to compare with, it takes the place of the note.
  return figures
    .filter((field) => hasFigure(field, totals))
    .map((field) => ({
      label: TOTAL_LABELS[field] ?? labelOf(field, report.reportId),
      ...figureOf(field, totals, report),
      meta: prior && hasFigure(field, prior) ? `Prior ${cellText(field, prior, report.money)}` : noteOf(field),
    }));
}

/** Draws any report that is a list of rows. */
export function P1ArtifactScreen({ reportId, onBack }: LibraryReportProps) {
  const report = useMerchantCcReport(reportId);
  const { isMobile } = useResponsive();
  const { data, money } = report;
  const { rows } = data ?? NOTHING_YET;
  // Keys are looked up by the row object itself, so the table has to get these very rows and not
  // copies of them.
  const keys = useMemo(() => libraryRowKeys(reportId, rows), [reportId, rows]);
  const { title = report.title, description, chart, opens, phoneFigures } = aboutReport(reportId);
  const { fields, figures } = useMemo(() => libraryLayout(reportId, data ?? NOTHING_YET), [reportId, data]);
  // The first figure is the one that a phone's row shows, unless the report names `phoneFigures`.
  // It is undefined for a report without figures.
  const [answer] = figures;
  // One amount of several would say too little without its name, and so would a bare number.
  const needsName = answer && (isPlainNumber(answer) || figures.filter(isMoneyField).length > 1);
  const answerName = needsName ? labelOf(answer, reportId) : undefined;

  const { can } = usePermission();
  const { storeId: openStoreId } = useFieldIds();
  // It takes both a report that leads to the ledger and a person who may see it; the hint above
  // the table follows the same answer.
  const mayDrill = opens === 'field ledger' && canDrillToFieldLedger(can);
  const isGallery = opens === 'photo';
  // Only the address is kept. The name and time that go with the photo are found in the rows at
  // each render.
  const [photoUrl, setPhotoUrl] = useState<string | null>(null);
  // A photo whose tile is not found among the rows still opens, with a plain "Stop" as its name.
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
    // There may be no ledger for this row even where the person may open one, and the press then
    // falls through to the outlet.
    const ledger = mayDrill && scoreboardLedgerHref(row, openStoreId);
    // The order is the rank: photo, then ledger, then narrowing to the row's outlet. A row that
    // has none of them does nothing.
    if (isGallery && url) setPhotoUrl(url);
    else if (ledger) router.push(ledger);
    else if (storeId) report.setOutletIds([storeId]);
  }
  // With one outlet there is nothing to narrow, and rows without a `store_id` do not say to which.
  const narrows = report.outlets.length > 1 && rows.some((row) => row.store_id);
  // Left undefined when a press could lead nowhere, so a phone's row gets no `onPress` either.
  const onRowPress = isGallery || mayDrill || narrows ? openRow : undefined;

  // The shared props are spread first, so a prop written after them would win over one of the same
  // name.
  return (
    <ReportFrame<JsonRecord>
      {...libraryFrame(report)}
      title={title}
      subtitle={description}
      onBack={onBack}
      kpis={data ? kpisOf(report, data) : []}
      chart={chart?.(rows)}
      chartTitle={title}
      tableTitle={title}
      tableHint={dotted(data?.coverage?.label, mayDrill && DRILL_HINT)}
      columns={libraryColumns(reportId, report)}
      rows={rows}
      keyExtractor={(row) => keys.get(row) ?? ''}
      onRowPress={onRowPress}
      renderMobileRow={(row) => {
        // The title falls back to the first field of the layout, so a row without a name of its
        // own still begins with something.
        const lines = phoneLines(row);
        return (
          <ListRow
            title={lines.title || cellText(fields[0] ?? '', row, money)}
            subtitle={lines.meta}
            {...(phoneFigures
              ? {
                  detail: phoneFigures.split(' ').map((field) => (
                    <Text key={field} variant="sm" lines={1} style={{ display: 'block' }}>
                      {againstGoal(field, row, report)}
                    </Text>
                  )),
                }
              : answer && { ...figureOf(answer, row, report), note: answerName })}
            onPress={onRowPress && (() => onRowPress(row))}
          />
        );
      }}
      emptyTitle="No rows"
      emptyHint="Nothing fits this period and these filters."
      // A phone's table has no hint.
      footerText={dotted(data?.comparison?.note, isMobile && data?.coverage?.label) || undefined}
    >
      <MerchandisingPhotoLightbox photo={photo || null} onClose={() => setPhotoUrl(null)} />
    </ReportFrame>
  );
}
