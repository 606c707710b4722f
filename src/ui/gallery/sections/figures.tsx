/*
 * Shows amounts and counts in ribbons, stat strips, totals and single figures. Amounts enter as
 * whole cents and are turned into display props by one helper, while counts are ready-made
 * strings. Two separate selections make the ribbon and one of the strips respond to presses.
 */
import { useState } from 'react';
import {
  FitText,
  Grid,
  type MetricsRibbonItem,
  Money,
  moneyFigure,
  PageStats,
  SlimMetricsRibbon,
  Stack,
  Total,
} from '../../index.ts';
import { Line, Specimen } from '../specimen.tsx';

/**
 * Returns props to be spread into an item, not a string: cedis(1248050) supplies the figure for
 * ₵12,480.50.
 */
const cedis = (cents: number) => moneyFigure(cents, 'GHS');

/**
 * Keys must be unique, since selection is by key. Low stock opts out of pressing, so it can't
 * become the selected metric.
 */
const METRICS: MetricsRibbonItem[] = [
  { key: 'sales', label: 'Sales today', icon: 'cash-outline', ...cedis(1248050) },
  { key: 'orders', label: 'Orders to pack', icon: 'cube-outline', value: '7' },
  { key: 'owed', label: 'Owed by customers', icon: 'wallet-outline', tone: 'warning', ...cedis(129192100) },
  { key: 'cheques', label: 'Cheques this week', icon: 'document-text-outline', tone: 'success', ...cedis(228000) },
  {
    key: 'low',
    label: 'Low stock',
    icon: 'alert-circle-outline',
    tone: 'danger',
    valueTone: 'danger',
    value: '2',
    pressable: false,
  },
];

export default function Figures() {
  const [metric, setMetric] = useState('sales');
  const [cell, setCell] = useState('in');
  // Adds selection to a stat: with cell at in, choice('in') is selected and choice('low') is not,
  // and pressing the latter swaps them. Stock value is given none of this and so stays a plain
  // figure.
  const choice = (key: string) => ({ selected: key === cell, onPress: () => setCell(key) });
  // The narrow stacks force the issue of fit: ₵9,876,543.21 gets 80px and the shop name 170px, so
  // both show what happens when room runs out.
  return (
    <Specimen
      title="Figures"
      about="One answer leads, its companions follow. An amount is shortened only where it doesn't fit."
    >
      <PageStats
        items={[
          { label: 'Net sales', ...cedis(15790200) },
          { label: 'Tickets', value: '1,091' },
          { label: 'Peak hour', value: '17:00', hint: '₵24,163.50' },
        ]}
      />
      <SlimMetricsRibbon items={METRICS} selectedKey={metric} onItemPress={({ key }) => setMetric(key)} />
      <PageStats
        items={[
          { label: 'Stock value', ...cedis(129192100) },
          { ...choice('in'), label: 'In stock', value: '2,318' },
          { ...choice('low'), label: 'Low stock', value: '41' },
        ]}
      />
      <PageStats
        even
        items={[
          { label: 'SKU', value: 'MLO-400' },
          { label: 'On hand', value: '12 ctn' },
          { label: 'Value', ...cedis(369700) },
        ]}
      />
      <Grid align="start">
        <Total label="Owes" note="CoD · 17 Dec" cents={129192100} currency="GHS" />
      </Grid>
      <Line>
        <Money cents={121100} currency="GHS" lead />
        <Stack style={{ width: 80 }}>
          <Money cents={987654321} currency="GHS" weight="semiBold" />
        </Stack>
        <Stack style={{ width: 170 }}>
          <FitText>Nyamekye Wholesale, Adum</FitText>
        </Stack>
      </Line>
    </Specimen>
  );
}
