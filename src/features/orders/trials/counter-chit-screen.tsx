/*
 * Shows a queue of demo chits to serve one at a time: open a chit, tick its lines, tear it off.
 * The screen owns the waiting chits and the opened ref, and derives the chit on show from the two.
 * The chit keeps its own ticks and calls back when torn; the screen then drops it and the first
 * one left takes its place. Everything lives in component state, so a fresh mount starts with the
 * full queue.
 */
import { useState } from 'react';
import { router } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import {
  Button,
  Card,
  cx,
  DetailPane,
  EmptyState,
  ListPane,
  ListRow,
  MetaTitle,
  Row,
  Stack,
  StatusBadge,
  Text,
  Total,
} from '#ui/index.ts';
import { DetailHeading, QueueFrame, useQueueSplit } from '../queue-frame.tsx';
import { TickLine } from './trial-parts.tsx';
import styles from './trials.module.css';

const line = (name: string, quantity: number, unitPriceCents: number, note?: string) => ({
  name,
  quantity,
  unitPriceCents,
  note,
});

/**
 * Refs must be unique, since they are list keys and the way an opened chit is found. Within one
 * chit the line names must differ too: a name is both the React key and the entry in the tick set.
 */
const CHITS = [
  {
    ref: 'KAS 214',
    customer: 'Adjoa · counter pickup',
    time: '9:40',
    payment: 'Cash on pickup',
    lines: [
      line('Rice', 1, 9500, '5 kg bag'),
      line('Tomato paste', 4, 650),
      line('Cooking oil', 1, 4200, '1 L bottle'),
    ],
  },
  {
    ref: 'KAS 215',
    customer: 'Kwame · Bantama delivery',
    time: '9:52',
    payment: 'Paid',
    lines: [line('Drinking water', 3, 1200, 'Bag of 30'), line('Biscuits', 6, 400)],
  },
  {
    ref: 'KAS 216',
    customer: 'Esi · counter pickup',
    time: '10:05',
    payment: 'Paid',
    lines: [line('Washing powder', 2, 2800, '1 kg'), line('Bar soap', 5, 700)],
  },
];

/**
 * The one button has two jobs: while lines are left it ticks them all, and only a further press
 * tears the chit. Pressing a line takes the symmetric difference with a one-name set, so a ticked
 * line is unticked and React gets a new set to compare.
 */
function Chit({ chit, onTear }: { chit: (typeof CHITS)[number]; onTear(): void }) {
  const currency = useTillCurrency();
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set());
  // KAS 214 has 3 lines; with Rice ticked this is 2, and the button offers tearing only at 0.
  const left = chit.lines.length - ticked.size;
  return (
    <Stack className={styles.chit}>
      <Card>
        <Stack gap="sm">
          <MetaTitle>Now serving</MetaTitle>
          <Text variant="xl" weight="bold" mono>
            {chit.ref}
          </Text>
          <Text>{chit.customer}</Text>
          <Row>
            <Text tone="muted">{chit.time}</Text>
            <StatusBadge label={chit.payment} tone={chit.payment === 'Paid' ? 'success' : 'warning'} />
          </Row>
          <hr className={styles.tear} />
          {chit.lines.map(({ name, note, quantity, unitPriceCents }) => (
            <TickLine
              key={name}
              title={`${quantity} × ${name}`}
              subtitle={note}
              amount={formatCurrency(quantity * unitPriceCents, currency)}
              ticked={ticked.has(name)}
              onPress={() => setTicked(ticked.symmetricDifference(new Set([name])))}
            />
          ))}
          <Total
            label="Total"
            cents={sumBy(chit.lines, (each) => each.quantity * each.unitPriceCents)}
            currency={currency}
          />
        </Stack>
      </Card>
      <Stack className={cx(left > 0 && styles.unready)}>
        <Button
          size="next"
          title={left > 0 ? 'Tick all lines' : 'Tear off'}
          onPress={left > 0 ? () => setTicked(new Set(chit.lines.map(({ name }) => name))) : onTear}
        />
      </Stack>
      <Text variant="sm" tone="muted" align="center">
        {left > 0 ? `${counted(left, 'line')} to go.` : 'Ready to hand over.'} Demo chits: nothing is saved.
      </Text>
    </Stack>
  );
}

export function CounterChitScreen() {
  const [chits, setChits] = useState(CHITS);
  const [openedRef, setOpenedRef] = useState<string | null>(null);
  const isSplit = useQueueSplit();
  // With nothing opened, or an opened ref that is no longer queued, the first chit is served; an
  // empty queue gives undefined.
  const current = chits.find(({ ref }) => ref === openedRef) ?? chits[0];
  // The first chit not being served, so opening KAS 215 makes KAS 214 next. Comparing objects
  // works because filtering keeps the same chit objects.
  const upNext = chits.find((chit) => chit !== current);
  const close = () => setOpenedRef(null);
  const nothing = (
    <EmptyState
      icon="receipt-outline"
      title="No chits waiting"
      actionLabel="Start again"
      onAction={() => setChits(CHITS)}
    />
  );
  // Clearing the opened ref lets the first remaining chit become current; as the detail is keyed
  // by ref, it mounts with no ticks.
  function tear() {
    setChits(chits.filter((chit) => chit !== current));
    close();
  }
  return (
    <QueueFrame
      actions={
        <Row>
          <StatusBadge label="Demo" tone="warning" />
          <Button size="sm" variant="outline" title="Serve" onPress={() => router.push('/(tabs)/serve')} />
        </Row>
      }
      list={
        <ListPane>
          {chits.map((chit) => (
            <ListRow
              key={chit.ref}
              title={`${chit.ref} · ${chit.time}`}
              subtitle={`${chit.customer} · ${counted(chit.lines.length, 'line')}`}
              note={chit === upNext ? 'Up next' : undefined}
              selected={chit === current}
              onPress={() => setOpenedRef(chit.ref)}
            />
          ))}
          {!current && !isSplit && nothing}
        </ListPane>
      }
      detail={
        current && (
          <DetailPane
            header={!isSplit && <DetailHeading title="Counter chit" backLabel="Back to the chits" onBack={close} />}
          >
            <Chit key={current.ref} chit={current} onTear={tear} />
          </DetailPane>
        )
      }
      emptyDetail={nothing}
      detailOpen={openedRef !== null}
      onCloseDetail={close}
    />
  );
}
