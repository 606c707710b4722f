// The four sides of a rep's own report.

import { ReportDataTable } from '#features/reports/frame/report-data-table.tsx';
import { ShortNote } from '#features/shared/short-note.tsx';
import { formatBusinessDate, formatBusinessMinute } from '#lib/calendar/index.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { isoDateOf } from '#lib/trade/field/calendar.ts';
import {
  COUNTED_ONCE,
  COUNTED_WHEN,
  RETURNED_WHEN,
  RETURNS_STAY_IN,
  VAN_AND_COLLECTED,
} from '#lib/trade/field/figure-notes.ts';
import { sumBy } from '#lib/values.ts';
import {
  FIELD_ACTIVITY_REPORT_COPY as COPY,
  type MerchandisingReportRow,
  type StockCountReportRow,
  tilesFromMerchandisingRows,
} from '#services/field/reports/activity-rows.ts';
import type { FieldOwnReport } from '#services/field/reports/own-report.ts';
import { CollapsibleSection, type Column, ListRow, PageStats, Section, Stack, Text } from '#ui/index.ts';
import { MerchandisingPhotoGrid } from '../photos/photo-grid.tsx';
import styles from './own-reports.module.css';
import { OwnFieldworkSummaryCard } from './summary-card.tsx';
import { ownFieldworkScoreCells } from './summary-cells.ts';

/**
 * Shows the score tiles in all cases, even for a period without work; the notes and the
 * explanations appear only when there is something to explain.
 */
export function FieldworkView({ report, money }: { report: FieldOwnReport; money(cents: number): string }) {
  const takings = report.takingsCents;
  // Goes into the note about the visits goal: a range that ends today says 'today', an earlier one
  // gives its last date.
  const lastDay = report.toDate === isoDateOf() ? 'today' : formatBusinessDate(report.toDate);
  // Money may go as well as come, so that the sum of some is nothing.
  const { stops, startDayCount, vanSaleCents, collectedCents, bookedCents, returnedCents } = report;
  // Each figure is tested by itself. With vanSaleCents 500 and collectedCents -500 the sum is 0,
  // yet there was work and this is true; it is false only if all six are zero or empty. Then the
  // summary card gets null.
  const hasWork = [stops, startDayCount, vanSaleCents, collectedCents, bookedCents, returnedCents].some(Boolean);
  // Passes on just the label and value, so whatever else a summary cell holds does not reach the
  // tiles.
  const scores = ownFieldworkScoreCells(report).map(({ label, value }) => ({ label, value }));
  // Conditions that fail leave false in the list, which is filtered out before joining. The
  // returns note also shows for a negative amount, as the test is for unequal to zero. The goal
  // note needs a percentage and a rep without a route.
  const notes = [
    COUNTED_ONCE,
    RETURNS_STAY_IN,
    returnedCents !== 0 && RETURNED_WHEN,
    COUNTED_WHEN,
    report.visitsPct !== null && !report.hasRoute && `Visits % is of the goal up to ${lastDay}.`,
  ];
  return (
    <>
      <PageStats items={[...scores, { label: VAN_AND_COLLECTED, value: money(takings) }]} />
      <OwnFieldworkSummaryCard report={hasWork ? report : null} money={money} />
      {hasWork && <ShortNote title={VAN_AND_COLLECTED} text={notes.filter(Boolean).join(' ')} />}
      {hasWork && (
        <CollapsibleSection title="How it is counted">
          <Stack>
            {report.metrics.map(({ id, label, hint }) => (
              <Text key={id} as="p" variant="sm" tone="muted">
                <Text as="span" weight="semiBold" tone="strong">
                  {label}.
                </Text>{' '}
                {hint}
              </Text>
            ))}
          </Stack>
        </CollapsibleSection>
      )}
    </>
  );
}

type Merchandising = { rows: MerchandisingReportRow[] };

/**
 * Shared by the table and the photo view, so both give the same totals for the same rows. An
 * activity with three photos counts once under Activities and three times under Photos.
 */
const MerchandisingStats = ({ rows }: Merchandising) => (
  <PageStats
    items={[
      { label: 'Activities', value: String(rows.length) },
      { label: 'Products', value: String(sumBy(rows, (row) => row.productCount)) },
      { label: 'Photos', value: String(sumBy(rows, (row) => row.photoCount)) },
    ]}
  />
);

/**
 * The leading columns of both tables. The render function asks for no more than `recordedAt`,
 * which lets it fit merchandising and stock rows alike.
 */
const WHEN_AND_WHERE = [
  {
    key: 'recordedAt',
    label: 'Visit time',
    width: 172,
    render: (row: { recordedAt: string }) => formatBusinessMinute(row.recordedAt),
  },
  { key: 'customerName', label: 'Stop', width: 200 },
];

/**
 * The tile helper takes a list, so the single row is wrapped. Indexes count from zero: photoIndex
 * 0 reads 'Photo 1'. The links open in a new tab and leave the report in place.
 */
const PhotoLinks = ({ row }: { row: MerchandisingReportRow }) =>
  tilesFromMerchandisingRows([row]).map(({ photoId, photoUrl, photoIndex }) => (
    <a key={photoId} href={photoUrl} target="_blank" rel="noreferrer" className={styles.link}>
      Photo {photoIndex + 1}
    </a>
  ));

/**
 * The photo links are drawn from the whole row, as one cell may hold several.
 */
const MERCHANDISING_COLUMNS: Column<MerchandisingReportRow>[] = [
  ...WHEN_AND_WHERE,
  { key: 'products', label: 'Products', width: 260 },
  { key: 'photoCount', label: 'Photos', width: 80, align: 'right' },
  { key: 'photoLinks', label: 'Links', width: 160, render: (row) => <PhotoLinks row={row} /> },
];

/**
 * On a phone the links move to the end of the row, one below the other, and the product text
 * becomes the subtitle.
 */
export const MerchandisingView = ({ rows }: Merchandising) => (
  <>
    <MerchandisingStats rows={rows} />
    <ReportDataTable
      title={COPY.merchandisingTitle}
      hint={COPY.ownMerchandisingSubtitle}
      columns={MERCHANDISING_COLUMNS}
      rows={rows}
      keyExtractor={(row) => row.activityId}
      emptyTitle="No merchandising in this range"
      renderMobileRow={(row) => (
        <ListRow
          title={row.customerName}
          subtitle={row.products}
          detail={formatBusinessMinute(row.recordedAt)}
          trailing={
            <Stack gap={0}>
              <PhotoLinks row={row} />
            </Stack>
          }
        />
      )}
    />
  </>
);

export function PhotosView({ rows }: Merchandising) {
  // Flattens the photos of all the rows into one gallery, where the table keeps them per activity.
  const tiles = tilesFromMerchandisingRows(rows);
  return (
    <>
      <MerchandisingStats rows={rows} />
      <Section title={COPY.galleryTitle} hint={COPY.ownGallerySubtitle}>
        <MerchandisingPhotoGrid tiles={tiles} />
      </Section>
    </>
  );
}

/**
 * Widths are set per column, and Qty is aligned right so that figures line up.
 */
const STOCK_COLUMNS: Column<StockCountReportRow>[] = [
  ...WHEN_AND_WHERE,
  { key: 'product', label: 'Product', width: 260 },
  { key: 'qty', label: 'Qty', width: 80, align: 'right' },
  { key: 'uom', label: 'UoM', width: 100 },
];

/**
 * The row key is its position, found by object identity, so two counts with equal product and
 * quantity still get different keys. That works only while the table is given the same row objects
 * as `rows`. The total is rounded after adding, because binary fractions leave tails: 0.1 + 0.2
 * gives 0.30000000000000004.
 */
export const StockCountView = ({ rows }: { rows: StockCountReportRow[] }) => (
  <>
    <PageStats
      items={[
        { label: 'Lines', value: String(rows.length) },
        { label: 'Qty counted', value: String(roundQuantity(sumBy(rows, (row) => row.qty))) },
      ]}
    />
    <ReportDataTable
      title={COPY.stockTitle}
      hint={COPY.ownStockSubtitle}
      columns={STOCK_COLUMNS}
      rows={rows}
      keyExtractor={(row) => String(rows.indexOf(row))}
      emptyTitle="No stock counts in this range"
      renderMobileRow={(row) => (
        <ListRow
          title={row.product}
          subtitle={row.customerName}
          detail={formatBusinessMinute(row.recordedAt)}
          value={String(row.qty)}
          note={row.uom}
        />
      )}
    />
  </>
);
