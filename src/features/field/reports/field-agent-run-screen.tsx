/*
 * Shows the stops of one Sales Rep on a map and in a table, and can replay them in order. The
 * report's rows are narrowed to one rep and turned into numbered stops, from which the markers,
 * the table and the replay are all derived. Map, table and replay share one selected stop id, so a
 * choice in one shows in the others. The replay is a chain of timers: each selects the next stop,
 * and that selection starts the next timer.
 */
import { useEffect, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { ReportFrame } from '#features/reports/frame/report-frame.tsx';
import { libraryFrame } from '#features/reports/library/library-frame.tsx';
import { useMerchantCcReport } from '#features/reports/library/use-library-report.ts';
import { Chips } from '#features/shared/chips.tsx';
import { router } from '#features/shell/navigation.tsx';
import { formatBusinessDate } from '#lib/calendar/index.ts';
import { wholeCents } from '#lib/money.ts';
import { holdsSearch } from '#lib/search.ts';
import { RETURNS_STAY_IN } from '#lib/trade/field/figure-notes.ts';
import { fieldAgentColor, formatClockRange, formatDwellSeconds, mapPoint } from '#lib/trade/field/visit-map.ts';
import { dotted, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { canDrillToFieldLedger } from '#services/auth/permissions/field-grants.ts';
import { runLedgerHref } from '#services/field/ledger/ledger-drill.ts';
import {
  Button,
  Card,
  IconButton,
  LinkButton,
  ListRow,
  MetaTitle,
  Money,
  moneyFigure,
  Row,
  reveal,
  SearchField,
  Stack,
  Text,
} from '#ui/index.ts';
import { useFieldIds } from '../gate/field-actor.ts';
import { AgentMapView } from '../map/agent-map-view.tsx';
import { StopBadge } from '../map/stop-badge.tsx';
import styles from './run-map.module.css';

const REPORT_ID = 'field_agent_run';
/**
 * How long each stop stays selected during the replay.
 */
const REPLAY_STEP_MS = 1500;
/** An order that was booked at the stop counts once, also after it was delivered. */
const VAN_AND_BOOKED = 'Van + booked';

/**
 * `number` is the place in the list given, counted from 1, so the rows must be narrowed to one rep
 * first. `sold_cents` wins whenever it is present, even as 0. Only when it is null or absent are
 * the two parts added: 2000 from the van and 1500 booked make 3500.
 */
const toStop = (row: JsonRecord, index: number) => ({
  row,
  id: String(row.id),
  number: index + 1,
  customer: firstText(row.customer_name) ?? 'Customer',
  clock: formatClockRange(firstText(row.arrived_at), firstText(row.departed_at)),
  position: mapPoint(row.latitude, row.longitude),
  dwell: formatDwellSeconds(firstNumber(row.dwell_seconds)),
  revenueCents: wholeCents(row.sold_cents ?? wholeCents(row.van_sale_cents) + wholeCents(row.booked_cents)),
});

type Stop = ReturnType<typeof toStop>;

const repName = (row: JsonRecord) => firstText(row.agent_name) ?? 'Sales Rep';

/**
 * Details of the selected stop. Van, collected and booked amounts are shown apart here, whereas
 * the table has a single figure for the stop.
 */
function VisitCard(props: { visit: Stop; money(cents: number): string; onClear(): void }) {
  const { row, customer, clock, dwell } = props.visit;
  const amount = (key: string) => props.money(wholeCents(row[key]));
  const { storeId } = useFieldIds();
  // The link needs both the permission and an address for this row; if either is missing, `ledger`
  // is falsy and no link is drawn. The permission hook stands on the left of `&&`, so it runs at
  // every render, as hooks must.
  const ledger = canDrillToFieldLedger(usePermission().can) && runLedgerHref(row, storeId);
  return (
    <Card selected style={{ borderColor: fieldAgentColor(0) }}>
      <Stack gap="xs" align="start">
        <Row justify="space-between" style={{ width: '100%' }}>
          <div>
            <MetaTitle>{repName(row)}</MetaTitle>
            <Text as="h2" variant="lg" weight="bold">
              {customer}
            </Text>
          </div>
          <IconButton icon="close" label="Close" onPress={props.onClear} />
        </Row>
        <Text numeric>{dotted(clock, dwell)}</Text>
        <Text numeric>
          Van {amount('van_sale_cents')} · Collected {amount('collected_cents')} · Booked {amount('booked_cents')}
        </Text>
        {ledger && (
          <LinkButton aria-label="Open Field ledger for this visit" onPress={() => router.push(ledger)}>
            Field ledger
          </LinkButton>
        )}
      </Stack>
    </Card>
  );
}

/** One rep's stops in their order, and a replay that steps through them. */
export function FieldAgentRunScreen({ onBack }: { onBack?(): void }) {
  const report = useMerchantCcReport(REPORT_ID);
  const { currency } = report;
  // Only what was picked by hand. The rep actually shown is `rep` below, which also covers a pick
  // that the current rows no longer contain.
  const [chosenRep, setRep] = useState('');
  const [selectedId, select] = useState<string | null>(null);
  const [playing, setPlaying] = useState(false);
  const [search, setSearch] = useState('');

  // Rows count only if the answer carries this report's id, so the data of another report is not
  // read as stops.
  const rows = report.data?.report_id === REPORT_ID ? report.data.rows : [];
  // One entry for each rep, in the order in which they first appear in the rows. That order also
  // decides who is shown first and which colour each one gets.
  const reps = new Map(rows.map((row) => [String(row.agent_id), repName(row)]));
  // When another period has no rows for the chosen rep, the first rep is shown. The choice itself
  // stays in the state, and applies again once that rep is back.
  const rep = reps.has(chosenRep) ? chosenRep : ([...reps.keys()][0] ?? '');
  // Filtered before it is numbered, so each rep's stops start at 1.
  const stops = rows.filter((row) => String(row.agent_id) === rep).map(toStop);
  const selected = stops.find(({ id }) => id === selectedId);
  // `number` counts from 1 and the array from 0, so the number of the selected stop is the index
  // of the next one: stop 2 leads to `stops[2]`, the third. With nothing selected it is the first
  // stop, and after the last it is undefined.
  const nextId = stops[selected?.number ?? 0]?.id;

  // One timer for each step. Selecting a stop changes `nextId`, which runs the effect again. With
  // three stops, the second follows after 1.5 seconds, the third after 3, and the replay switches
  // itself off after 4.5 with the last stop still selected. The cleanup cancels a waiting step
  // when somebody pauses, picks another stop or leaves the screen.
  useEffect(() => {
    if (!playing) return;
    const timer = setTimeout(() => (nextId ? select(nextId) : setPlaying(false)), REPLAY_STEP_MS);
    return () => clearTimeout(timer);
  }, [playing, nextId]);

  // Selecting a stop ends the replay unless `play` is set, so a stop picked by hand is not
  // replaced a moment later. The play button passes the first stop with `play`, so starting again
  // after a pause begins at the first stop, not where it halted.
  function pick(id: string | null, play = false) {
    setPlaying(play);
    select(id);
  }

  const color = fieldAgentColor([...reps.keys()].indexOf(rep));
  // A stop without a position has no marker, but the others keep their numbers: if stop 2 of three
  // has none, the map shows 1 and 3, which still match the table.
  const markers = stops.flatMap(({ id, number, customer, revenueCents, position, row }) => {
    const times = { arrivedAt: firstText(row.arrived_at) ?? '', departedAt: firstText(row.departed_at) ?? '' };
    return position
      ? { ...position, ...times, id, agentId: rep, sequence: number, color, revenueCents, customerName: customer }
      : [];
  });
  // The date is added to a stop's details only when the rep's stops fall on more than one day;
  // within a single day the clock times are enough.
  const spansDays = new Set(stops.map(({ row }) => row.date)).size > 1;
  const metaOf = (stop: Stop) => dotted(spansDays && formatBusinessDate(String(stop.row.date)), stop.clock, stop.dwell);
  // Without a position the badge gets no colour, which tells apart the stops that can't be found
  // on the map.
  const badge = (stop: Stop) => <StopBadge number={stop.number} color={stop.position && color} />;
  // The same markers serve as the points of the route and as the visits that can be picked. The
  // card below is keyed by stop, so it mounts anew for each selection and `reveal` is called
  // again, also during the replay.
  const map = (
    <Stack gap="md">
      <div className={styles.map}>
        <AgentMapView
          routes={[{ agentId: rep, color, points: markers }]}
          visits={markers}
          hq={null}
          selectedVisitId={selectedId}
          onSelectVisit={pick}
          focusAgentIds={[]}
        />
        <div className={styles.bar}>
          <Text weight="bold" lines={1}>
            {reps.get(rep)}
          </Text>
          <Button
            size="sm"
            className={styles.play}
            aria-pressed={playing}
            icon={playing ? 'pause' : 'play'}
            title="Replay the day"
            onPress={() => (playing ? setPlaying(false) : pick(stops[0]?.id ?? null, true))}
          />
        </div>
      </div>
      {selected && (
        <div key={selected.id} ref={reveal}>
          <VisitCard visit={selected} money={report.money} onClear={() => pick(null)} />
        </div>
      )}
    </Stack>
  );

  const frame = libraryFrame(report);
  // The search narrows only the table. Map, replay and numbering keep all of the rep's stops, so a
  // found stop still shows its true place in the run. The frame's own lead is kept and the rep
  // choice is added after it, since `lead` here replaces the one spread from `frame`.
  return (
    <ReportFrame<Stop>
      {...frame}
      title="Sales Rep run"
      onBack={onBack}
      lead={
        <>
          {frame.lead}
          {stops.length > 0 && (
            <>
              <Chips
                label="Sales Rep"
                options={[...reps].map(([id, label]) => ({ id, label }))}
                value={rep}
                onChange={setRep}
              />
              <SearchField placeholder="Search stops" value={search} onChange={setSearch} />
            </>
          )}
        </>
      }
      kpis={[]}
      chart={stops.length > 0 ? map : undefined}
      chartTitle="Map"
      tableTitle="Stops"
      tableHint={`Pick a stop for what was sold, collected and booked there. ${RETURNS_STAY_IN}`}
      rows={stops.filter((stop) => holdsSearch(search, stop.customer))}
      keyExtractor={(stop) => stop.id}
      onRowPress={(stop) => pick(stop.id)}
      columns={[
        { key: 'number', label: '#', width: 60, render: badge },
        // Few and narrow, so that the stops stand beside the map.
        {
          key: 'customer',
          label: 'Stop',
          width: 250,
          namesRow: true,
          render: (stop) => (
            <div>
              <Text as="div" lines={1}>
                {stop.customer}
              </Text>
              <Text as="div" variant="sm" tone="muted" numeric>
                {metaOf(stop)}
              </Text>
            </div>
          ),
        },
        {
          key: 'revenue',
          label: VAN_AND_BOOKED,
          width: 110,
          align: 'right',
          render: (stop) => <Money cents={stop.revenueCents} currency={currency} />,
        },
      ]}
      renderMobileRow={(stop) => (
        <ListRow
          leading={badge(stop)}
          title={stop.customer}
          subtitle={metaOf(stop)}
          {...moneyFigure(stop.revenueCents, currency)}
          note={VAN_AND_BOOKED}
          selected={stop === selected}
          onPress={() => pick(stop.id)}
        />
      )}
      emptyTitle="No stops"
      emptyHint="No visit fits this period and this search."
    />
  );
}
