import { useState } from 'react';
import { explainMetric, type ReportMetricId } from '#services/reports/metrics.ts';
import { Button, type PageStat, PageStats, Stack, showInfo } from '#ui/index.ts';
import { partitionReportKpis } from './layout-rules.ts';

export interface KpiItem extends Pick<PageStat, 'label' | 'value' | 'fullValue'> {
  meta?: string;
  /** A press on the label explains how the figure is reckoned. */
  metricId?: ReportMetricId;
}

function statOf({ meta, metricId, ...figure }: KpiItem): PageStat {
  const explained = metricId && explainMetric(metricId);
  return {
    ...figure,
    hint: meta,
    onPress: explained && (() => showInfo(explained.title, explained.body)),
    accessibilityLabel: explained && `${figure.label}. Open metric definition and source`,
  };
}

/** The figures of a report, the answer first. */
export function KpiRow({ items, isWide }: { items: readonly KpiItem[]; isWide: boolean }) {
  const [expanded, setExpanded] = useState(false);
  const { visible, overflow } = partitionReportKpis({ items, isWide, expanded });
  // The button would take as much room as the one figure behind it.
  const isFolded = overflow.length > 1;
  return (
    <Stack gap="sm">
      <PageStats items={(isFolded ? visible : items).map(statOf)} />
      {(expanded || isFolded) && (
        <Button
          size="sm"
          variant="ghost"
          style={{ alignSelf: 'start' }}
          title={expanded ? 'Less' : `More (${overflow.length})`}
          aria-label={expanded ? 'Show fewer metrics' : `Show ${overflow.length} more metrics`}
          onPress={() => setExpanded(!expanded)}
        />
      )}
    </Stack>
  );
}
