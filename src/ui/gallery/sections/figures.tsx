import { useState } from 'react';
import {
  Card,
  FitText,
  Grid,
  KpiCard,
  type MetricsRibbonItem,
  Money,
  moneyFigure,
  PageStats,
  SalesHistoryStatStrip,
  SalesStockStatStrip,
  SlimMetricsRibbon,
  Stack,
  Total,
} from '../../index.ts';
import { say } from '../samples.tsx';
import { Line, Specimen } from '../specimen.tsx';

const cedis = (cents: number) => moneyFigure(cents, 'GHS');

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
  const [cell, setCell] = useState('sold');
  const choice = (key: string) => ({ key, selected: key === cell, onPress: () => setCell(key) });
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
      <Card padded={false}>
        <SalesStockStatStrip
          items={[
            { key: 'orders', label: 'Orders', value: '38' },
            { key: 'value', label: 'Value', emphasize: true, ...cedis(2491500) },
            { key: 'store', label: 'In-store', value: '38' },
            { key: 'online', label: 'Online', value: '0' },
          ]}
        />
      </Card>
      <Card padded={false}>
        <SalesHistoryStatStrip
          items={[
            { ...choice('sold'), label: 'Sold', stripGroup: 'past', heroValue: true, flex: 1.5, ...cedis(129192100) },
            { ...choice('paid'), label: 'Collected', stripGroup: 'past', valueSuccess: true, ...cedis(500000) },
            {
              ...choice('owed'),
              label: 'Owed',
              stripGroup: 'now',
              ...cedis(369700),
              caption: { leading: '5 accounts ·', actionLabel: '2 late', onAction: say('Late accounts') },
            },
          ]}
        />
      </Card>
      <Grid align="start">
        <KpiCard label="Dead-stock value" icon="hourglass-outline" hint="Estimated at cost" {...cedis(8640000)} />
        <Total label="To collect" note="CoD · 17 Dec" cents={129192100} currency="GHS" />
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
