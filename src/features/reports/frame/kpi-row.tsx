import { useState } from 'react';
import { explainMetric, type ReportMetricId } from '#services/reports/metrics.ts';
import { Button, type Figure, type IconName, KpiCard, PageStats, Stack, showInfo } from '#ui/index.ts';
import { partitionReportKpis } from './layout-rules.ts';

export interface KpiItem extends Figure {
  key: string;
  label: string;
  icon?: IconName;
  iconColor?: string;
  meta?: string;
  metaColor?: string;
  selected?: boolean;
  onPress?(): void;
  accessibilityLabel?: string;
  /** Without `onPress`, a press explains how the figure is reckoned. */
  metricId?: ReportMetricId;
}

interface KpiRowProps {
  items: readonly KpiItem[];
  isWide: boolean;
  selectedKey?: string | null;
  tinted?: boolean;
}

const VAN_KEYS = ['field-stock', 'field-stocks', 'field_stock', 'van'];

function statOf({ label, value, fullValue, meta, metaColor, metricId, onPress, accessibilityLabel }: KpiItem) {
  const explained = metricId && explainMetric(metricId);
  return {
    label,
    value,
    fullValue,
    hint: meta,
    hintColor: metaColor,
    onPress: onPress ?? (explained && (() => showInfo(explained.title, explained.body))),
    accessibilityLabel: accessibilityLabel ?? (explained && `${label}. Open metric definition and source`),
  };
}

/** Plain figures with the answer first; cards where they are tinted or can be chosen. */
export function KpiRow({ items, isWide, selectedKey, tinted }: KpiRowProps) {
  const [expanded, setExpanded] = useState(false);
  const { visible, overflow, columns } = partitionReportKpis({ items, isWide, expanded });
  const asCards = tinted || selectedKey != null || items.some(({ onPress, selected }) => onPress || selected);

  return (
    <Stack gap="sm">
      {asCards ? (
        <div style={{ display: 'grid', gap: 10, gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}>
          {visible.map((item) => (
            <KpiCard
              key={item.key}
              {...statOf(item)}
              icon={VAN_KEYS.includes(item.key) ? 'truck-outline' : item.icon}
              color={item.iconColor}
              tinted={tinted}
              selected={item.key === selectedKey || item.selected}
            />
          ))}
        </div>
      ) : (
        <PageStats items={visible.map(statOf)} />
      )}
      {(expanded || overflow.length > 0) && (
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
