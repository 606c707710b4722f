/*
 * Draws the merchant's dashboard from a single report read. The day rows give the line chart and
 * the table, while `kpis` gives the tiles and the named rankings behind the outlet, product,
 * category, payment and channel charts. The rows are first turned into a list of days and a map
 * from date to net amount, and the charts by day look their values up in these. The cards at the
 * end lead to other reports and take the current period along.
 */
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatDayOfMonth, listBusinessDates } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { asRecord, asRecords, type JsonRecord } from '#lib/values.ts';
import type { ReportData } from '#services/reports/library/api.ts';
import { buildPieCells, chartColorAt, MixTrack, RankedBars, StackedMixChart, TreemapChart } from '#ui/charts/index.ts';
import { Card, Grid, Icon, ListRow, moneyFigure, Section, useThemeStore } from '#ui/index.ts';
import type { KpiItem } from '../frame/kpi-row.tsx';
import { periodParams } from '../frame/linked-period.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import styles from './library.module.css';
import { numberOf, textOf } from './library-cells.ts';
import { libraryColumns } from './library-columns.tsx';
import { libraryFrame } from './library-frame.tsx';
import { aboutReport } from './library-reports.ts';
import { type LibraryReportState, useMerchantCcReport } from './use-library-report.ts';

/**
 * Each id is used twice, to look up the title and icon and as the `[id]` of the route, so it must
 * be known to both. The cards keep this order.
 */
const NEXT_REPORTS = ['product_sales', 'low_stock', 'credit_aging', 'pivot_builder'];

/**
 * Key, label and the field of `kpis` to read. The order matters: `tilesOf` gives a prior figure to
 * the first three by their index, and the label of the first entry also names a column of the
 * table.
 */
const TILES = [
  ['net_merchandise', 'Net merchandise', 'net_merchandise_cents'],
  ['visits', 'Visits', 'visit_count'],
  ['basket', 'Basket', 'basket_cents'],
  ['returns', 'Returns', 'returns_cents'],
  ['outstanding', 'Outstanding', 'outstanding'],
] as const;

function tilesOf({ kpis, comparison }: ReportData, report: LibraryReportState): KpiItem[] {
  return TILES.map(([key, label, field], index) => {
    // Picks the format once for the tile, so that the current and the prior figure read alike:
    // visits as a plain number, the rest as money. A missing field counts as 0.
    const write = (from: JsonRecord) => (key === 'visits' ? textOf : report.money)(numberOf(from[field]));
    // "Outstanding" is a balance of the moment and says so instead of naming a prior figure.
    // "Returns" has index 3 and gets no note at all, and the first three get one only if the data
    // holds a comparison.
    return {
      label,
      metricId: key === 'visits' || key === 'returns' ? undefined : key,
      ...(key === 'visits' ? { value: write(kpis) } : moneyFigure(numberOf(kpis[field]), report.currency)),
      meta:
        key === 'outstanding'
          ? 'As of now'
          : comparison?.kpis && index < 3
            ? `Prior ${write(comparison.kpis)}`
            : undefined,
    };
  });
}

/**
 * In cents, and 0 for a missing row or field.
 */
const netOf = (row?: JsonRecord) => numberOf(row?.net_merchandise_cents);

/** With the days between that had no sale, or a line would run straight over them. */
function daysOf(rows: readonly JsonRecord[]): string[] {
  // Sorted as text, which is calendar order only as long as dates are written year first with
  // padded months and days.
  const dates = rows.map(({ date }) => String(date)).sort();
  // The earliest and latest dates are the bounds, so days without a sale before the first row or
  // after the last are not added. A single row is its own start and end, and no rows give no days.
  return dates[0] ? listBusinessDates(dates[0], dates.at(-1) ?? dates[0]) : [];
}

export function MerchantCommandScreen() {
  const report = useMerchantCcReport('command_dashboard');
  const mode = useThemeStore((state) => state.mode);
  const onBack = useSafeBackHandler('/merchant/reports');
  const { data, money, currency } = report;
  // A color depends only on the place in a list. The outlet bars and the stacked chart both walk
  // the same ranking, so an outlet has one color in both.
  const colorAt = (index: number) => chartColorAt(index, mode);

  const rows = data?.rows ?? [];
  const days = daysOf(rows);
  // Lets the chart tell a day without a row from a day with a net of 0. Should a date come twice,
  // the later row wins.
  const byDay = new Map(rows.map((row) => [row.date, netOf(row)]));
  // With no rows this is -Infinity, which does no harm: the chart is drawn only for more than one
  // day. Filled-in days are not in the map, so they are never emphasized, even when the best net
  // is 0. Days that tie for the best all are.
  const best = Math.max(...byDay.values());
  const ranking = (name: string) => asRecords(asRecord(data?.kpis.rankings)[name]);
  // Ready for the charts: `field` names the label, the value is the net amount in every ranking,
  // and the place serves as both id and color index.
  const items = (name: string, field: string) =>
    ranking(name).map((row, index) => ({
      id: String(index),
      label: textOf(row[field]),
      value: netOf(row),
      color: colorAt(index),
    }));
  // Worked out ahead because its length also decides the title of a section. Without payment
  // methods only their track goes, whereas without channels the products and categories are left
  // out too.
  const tenders = items('tenders', 'name');
  // Of a day on which goods only came back there are none.
  const channels = items('channels', 'channel');
  // The raw rows are kept beside `items` because the stacked chart joins its series and segments
  // by `store_id`, which `items` drops.
  const outlets = ranking('outlets');
  // One list of outlet rows for each date. A day without one gets an empty stack below and so
  // keeps its place on the axis.
  const outletDays = Map.groupBy(ranking('outlet_days'), ({ date }) => date);

  // `libraryFrame` is spread first so that the props after it win. The table borrows the first
  // four columns of the daily summary and drops their `sortable` setting, so a change of column
  // order there also changes what is shown here.
  return (
    <ReportFrame<JsonRecord>
      {...libraryFrame(report)}
      title="Command dashboard"
      subtitle={aboutReport('command_dashboard').description}
      onBack={onBack}
      kpis={data ? tilesOf(data, report) : []}
      chartTitle="Net merchandise by day"
      // Of one day it would be a single dot, as that of the outlets.
      chart={
        days.length > 1
          ? {
              kind: 'line',
              emptyLabel: 'No sales in this period',
              points: days.map((date) => ({
                label: formatDayOfMonth(date),
                value: byDay.get(date) ?? 0,
                emphasis: byDay.get(date) === best,
              })),
            }
          : undefined
      }
      tableTitle="Days"
      tableHint={data?.coverage?.label ?? undefined}
      columns={libraryColumns('daily_summary', report)
        .slice(0, 4)
        .map(({ sortable, ...column }) =>
          // By the name of the figure above.
          column.key === 'net_merchandise' ? { ...column, label: TILES[0][1] } : column,
        )}
      rows={rows}
      keyExtractor={({ date }) => String(date)}
      renderMobileRow={(row) => (
        <ListRow
          title={textOf(row.date)}
          subtitle={counted(numberOf(row.visit_count), 'visit')}
          {...moneyFigure(netOf(row), currency)}
        />
      )}
      paginate
      emptyTitle="No sales in this period"
      footerText={data?.comparison?.note ?? undefined}
    >
      {rows.length > 0 && (
        <div className={styles.charts}>
          <Section title="Outlets" hint="After returns">
            <RankedBars points={items('outlets', 'store_name')} formatValue={money} />
            {outlets.length > 1 && days.length > 1 && (
              <StackedMixChart
                formatValue={money}
                series={outlets.map((row, index) => ({
                  id: String(row.store_id),
                  label: textOf(row.store_name),
                  color: colorAt(index),
                }))}
                points={days.map((date) => ({
                  label: formatDayOfMonth(date),
                  segments: (outletDays.get(date) ?? []).map((row) => ({
                    id: String(row.store_id),
                    value: netOf(row),
                  })),
                }))}
              />
            )}
          </Section>
          {channels.length > 0 && (
            <>
              <Section title="Top products" hint="Before coupons and returns">
                <RankedBars points={items('products', 'product')} formatValue={money} />
              </Section>
              <Section title="Categories" hint="Before coupons and returns">
                <TreemapChart cells={buildPieCells(items('categories', 'category'), money, mode)} />
              </Section>
              <Section title={tenders.length > 0 ? 'Payment methods and channels' : 'Channels'} hint="Before returns">
                {tenders.length > 0 && <MixTrack cells={buildPieCells(tenders, money, mode)} />}
                <MixTrack cells={buildPieCells(channels, money, mode)} />
              </Section>
            </>
          )}
        </div>
      )}
      <Section title="Look closer">
        <Grid min={240} gap="sm">
          {NEXT_REPORTS.map((id) => {
            const { icon, title } = aboutReport(id);
            // The period goes along in the route's params, so that the opened report can start
            // from the same dates.
            return (
              <Card key={id} padded={false}>
                <ListRow
                  leading={icon && <Icon name={icon} />}
                  title={title}
                  showChevron
                  onPress={() =>
                    router.push({ pathname: '/merchant/reports/[id]', params: { id, ...periodParams(report) } })
                  }
                />
              </Card>
            );
          })}
        </Grid>
      </Section>
    </ReportFrame>
  );
}
