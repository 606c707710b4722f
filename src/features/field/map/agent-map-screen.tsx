/*
 * Shows the visits of a period on a map, with key figures and a list of stops beside or over it.
 * The local query's visits pass through `mapStops`, which gives the map its markers and routes,
 * and the list its stops. Period, focus and selection are held here, so that map, chips and panel
 * agree. Focusing Sales Reps dims the others on the map but takes them out of the figures and the
 * list.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useToday } from '#features/shared/use-today.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatCurrency } from '#lib/money.ts';
import { RETURNS_STAY_IN } from '#lib/trade/field/figure-notes.ts';
import { formatDwellSeconds } from '#lib/trade/field/visit-map.ts';
import { sumBy, toggled } from '#lib/values.ts';
import { loadMapVisits, MAP_VISIT_LIMIT, type MapPeriod } from '#services/field/visits/map-day.ts';
import {
  Button,
  FilterChip,
  HorizontalCarouselScrollView,
  IconButton,
  MetaTitle,
  ScreenWrapper,
  Segmented,
  Text,
  useMinWidth,
  useTabTitle,
} from '#ui/index.ts';
import { useFieldIds } from '../gate/field-actor.ts';
import styles from './agent-map.module.css';
import { AgentMapView } from './agent-map-view.tsx';
import { type ListedStop, mapStops } from './map-stops.ts';
import { StopPanel } from './stop-panel.tsx';

/**
 * `as const` keeps the ids as literals, which the segmented control needs to accept them as
 * `MapPeriod`.
 */
const PERIODS = [
  { id: 'today', label: 'Today' },
  { id: 'yesterday', label: 'Yesterday' },
  { id: 'week', label: '7 days' },
] as const;

/** Also in the style sheet. */
const WIDE = 1024;

function KeyFigures({ stops, currency }: { stops: readonly ListedStop[]; currency: string }) {
  // A stop without a dwell adds no entry, so it does not pull the average down: 600, none and 1200
  // seconds give 1800 / 2 = 900. A dwell of 0 does count.
  const dwells = stops.flatMap((stop) => stop.dwell ?? []);
  const sales = sumBy(stops, (stop) => stop.revenueCents);
  // The keys are the labels, and their order here is the order on the screen.
  const figures = {
    Visits: stops.length,
    Sold: stops.filter((stop) => stop.hasSale).length,
    Sales: formatCurrency(sales, currency),
    'Avg stay': formatDwellSeconds(sumBy(dwells, Number) / dwells.length),
  };
  return (
    <dl className={styles.figures}>
      {Object.entries(figures).map(([label, value]) => (
        <div key={label}>
          <Text as="dt" variant="sm" weight="semiBold" tone="muted">
            {label}
          </Text>
          <Text as="dd" variant="md" weight="bold" numeric>
            {value}
          </Text>
        </div>
      ))}
    </dl>
  );
}

export function AgentMapScreen() {
  const { storeId } = useFieldIds();
  const currency = useTillCurrency();
  const isWide = useMinWidth(WIDE);
  const onBack = useSafeBackHandler('/store/field-plan');
  useTabTitle();
  const [period, setPeriod] = useState<MapPeriod>('today');
  // An empty list means that nobody is singled out, which shows everybody.
  const [focused, setFocused] = useState<string[]>([]);
  const [selectedId, select] = useState<string | null>(null);
  const [isListOpen, setListOpen] = useState(false);
  const today = useToday(useStoreTimezone(storeId));
  // `today` is not passed to the loader, but it belongs to the key: when the store's date changes,
  // 'today' and 'yesterday' mean other visits and have to be read again.
  const day = useLocalQuery((db) => loadMapVisits(storeId, period, db), [storeId, period, today]);

  // Until the first data arrives this works on an empty list, so the code below needs no case for
  // missing stops.
  const { reps, stops, markers, routes } = mapStops(day.data?.visits ?? []);
  // Ids of Sales Reps without a visit in this period are left out. Otherwise a focus carried over
  // from another period would empty the list, with no chip on the screen to undo it.
  const focus = focused.filter((id) => reps.some((rep) => rep.id === id));
  // Feeds the figures and the panel. The map gets all markers plus `focus`, and does its own
  // dimming.
  const inFocus = stops.filter((stop) => focus.length === 0 || focus.includes(stop.agentId));
  // Starts from the narrowed `focus`, so a press also drops for good the ids that have no visit in
  // this period. Without a press they stay in the state and apply again when their period returns.
  const toggle = (id: string) => setFocused(toggled(focus, id));
  // The panel is where a failed load can be told, as the map and the figures are drawn from data
  // alone. So an error opens it on a narrow screen too.
  const showsList = isWide || isListOpen || day.error !== null;

  // Choosing a marker also opens the list, which matters on a narrow screen. Clearing the choice
  // passes null and leaves the list as it was. The panel calls `select` directly, being open
  // already.
  function pickOnMap(id: string | null) {
    select(id);
    if (id) setListOpen(true);
  }

  // The panel receives `day` with its data swapped for the stops in focus. While there is no data
  // that value is passed on as it is, so loading does not look like an empty period.
  return (
    <ScreenWrapper>
      <div className={styles.screen}>
        <div className={styles.stage}>
          {day.data && (
            <AgentMapView
              // Another period with as many stops would leave the map where it is.
              key={day.data.since}
              routes={routes}
              hq={day.data.hq}
              visits={markers}
              focusAgentIds={focus}
              selectedVisitId={selectedId}
              onSelectVisit={pickOnMap}
              covered={isWide ? { top: 100, bottom: 60 } : { top: 130, bottom: 160 }}
            />
          )}
          <div className={styles.top}>
            <header className={styles.bar}>
              <IconButton className={styles.tile} icon="arrow-back" label="Back" onPress={onBack} />
              <div className={styles.titles}>
                <MetaTitle>Field Activities</MetaTitle>
                <Text as="h1" variant="lg" weight="bold">
                  Rep map
                </Text>
              </div>
              <IconButton
                className={styles.tile}
                icon="reader-outline"
                label="Field ledger"
                onPress={() => router.push('/store/field-ledger')}
              />
              <Segmented<MapPeriod>
                className={styles.periods}
                label="Period"
                options={PERIODS}
                value={period}
                onChange={setPeriod}
              />
            </header>
            <HorizontalCarouselScrollView role="group" aria-label="Sales Reps" className={styles.reps}>
              {reps.map(({ id, name, color }) => (
                <FilterChip
                  key={id}
                  label={name}
                  icon={<span className={styles.dot} style={{ background: color }} />}
                  selected={focus.includes(id)}
                  onPress={() => toggle(id)}
                />
              ))}
            </HorizontalCarouselScrollView>
          </div>
          <div className={styles.bottom}>
            {!showsList && (
              <Button className={styles.open} icon="list" title="Stops" onPress={() => setListOpen(true)} />
            )}
            <Text variant="xs" tone="muted" className={styles.caption}>
              {stops.length > 0
                ? `Lines join the stops; they are not the roads taken. ${RETURNS_STAY_IN}`
                : 'No visits in this period'}
            </Text>
            {day.data && <KeyFigures stops={inFocus} currency={currency} />}
          </div>
        </div>
        {showsList && (
          <StopPanel
            eyebrow={PERIODS.find(({ id }) => id === period)?.label ?? ''}
            stops={{ ...day, data: day.data && inFocus }}
            showsDays={period === 'week'}
            limit={day.data?.isCut ? MAP_VISIT_LIMIT : null}
            currency={currency}
            selectedId={selectedId}
            onSelect={select}
            onClose={isWide ? undefined : () => setListOpen(false)}
          />
        )}
      </div>
    </ScreenWrapper>
  );
}
