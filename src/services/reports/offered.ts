// Offered to callers to come: headline figures as a stamped snapshot and as CSV, and each part of the insights.
import {
  businessDateInTimezone,
  parseStoreInstant,
  resolveStoreTimezone,
  type StoreTimestamp,
} from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { getReportMetricDefinition, REPORT_METRIC_DEFINITIONS, type ReportMetricId } from './metrics.ts';

/**
 * Is copied into each snapshot, and from there into the first provenance line as
 * metric_dictionary_v2, so a file tells which definitions its figures follow.
 */
export const REPORT_METRIC_DICTIONARY_VERSION = 2;

export const listReportMetricIds = (): ReportMetricId[] => Object.values(REPORT_METRIC_DEFINITIONS).map(({ id }) => id);

export const isMerchandiseMetric = (id: ReportMetricId): boolean =>
  getReportMetricDefinition(id).moneyAxis === 'merchandise';

/**
 * Headings match the cells of metricCsvRow only when both are given the same ids in the same
 * order. Both default to the whole dictionary.
 */
export const metricCsvHeaders = (ids: readonly ReportMetricId[] = listReportMetricIds()): string[] =>
  ids.map((id) => getReportMetricDefinition(id).csvHeader);

export interface MetricSnapshot {
  dictionaryVersion: number;
  asOf: string;
  timezone: string;
  businessDate: string;
  /**
   * A null or an absent id means the figure is not known. Zero is a known figure, and the CSV
   * functions keep it.
   */
  values: Partial<Record<ReportMetricId, number | null>>;
  includedOutletIds?: readonly string[];
  lastSyncByOutlet?: Readonly<Record<string, string | null>>;
}

type SnapshotInput = Partial<Pick<MetricSnapshot, 'values' | 'includedOutletIds' | 'lastSyncByOutlet'>> & {
  asOf?: StoreTimestamp;
  timezone?: string | null;
};

export function buildMetricSnapshot(input: SnapshotInput): MetricSnapshot {
  const { values = {}, includedOutletIds, lastSyncByOutlet } = input;
  // Both the timestamp and the business date are taken from this one instant, so they cannot fall
  // on different sides of midnight.
  const instant = parseStoreInstant(input.asOf) ?? new Date(nowMs());
  const timezone = resolveStoreTimezone(input.timezone);
  return {
    dictionaryVersion: REPORT_METRIC_DICTIONARY_VERSION,
    asOf: instant.toISOString(),
    timezone,
    businessDate: businessDateInTimezone(instant, timezone),
    values,
    ...(includedOutletIds && { includedOutletIds }),
    ...(lastSyncByOutlet && { lastSyncByOutlet }),
  };
}

/**
 * Only null and undefined turn into an empty cell, so a zero is still written as 0.
 */
export const metricCsvRow = (snapshot: MetricSnapshot, ids: readonly ReportMetricId[] = listReportMetricIds()) =>
  ids.map((id) => snapshot.values[id] ?? '');

/**
 * Figures that are not known get no line at all. The rest follow the order of the dictionary,
 * whatever order the values were given in.
 */
export const metricCsvProvenance = (snapshot: MetricSnapshot): string[] => [
  `metric_dictionary_v${snapshot.dictionaryVersion}`,
  `as_of=${snapshot.asOf}`,
  `timezone=${snapshot.timezone}`,
  `business_date=${snapshot.businessDate}`,
  ...Object.values(REPORT_METRIC_DEFINITIONS).flatMap(({ id, csvHeader }) =>
    snapshot.values[id] == null ? [] : `${csvHeader}=${snapshot.values[id]}`,
  ),
];

export const isProductSalesView = (view: string): boolean => view === 'by_product' || view === 'line_items';

/**
 * Sorts a copy, so the caller's rows keep their order. With fewer rows than count, all of them
 * come back.
 */
export const topStockHoldings = <T extends { costValueCents: number }>(rows: readonly T[], count = 8): T[] =>
  rows.toSorted((a, b) => b.costValueCents - a.costValueCents).slice(0, count);
