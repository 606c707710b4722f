/*
 * Lists the stops in a side panel that can be searched, and reports which one is pressed. The
 * parent owns the selection and the stops; the panel holds nothing but the search text. Rows pass
 * from `LoadState` through the list model's search into a virtual list, which draws each one with
 * `renderStop`.
 */
import { useState } from 'react';
import { businessDateInTimezone } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { isoWeekdayOf, weekdayLabel } from '#lib/trade/field/calendar.ts';
import {
  EmptyState,
  HelperText,
  IconButton,
  ListRow,
  type Loadable,
  LoadState,
  MetaTitle,
  NoResults,
  ScrollArea,
  SearchField,
  StatusBadge,
  Text,
  VirtualList,
} from '#ui/index.ts';
import { filterBySearch, type ListModel } from '../list-page/list-model.ts';
import styles from './agent-map.module.css';
import type { ListedStop } from './map-stops.ts';
import { StopBadge } from './stop-badge.tsx';

/**
 * No chips here, so `filterBySearch` is all that the panel takes from the list model. A stop's
 * number and times are not searched.
 */
const MODEL: ListModel<ListedStop> = { searchTexts: (stop) => [stop.customerName, stop.agentName, stop.status] };

interface StopPanelProps {
  eyebrow: string;
  /**
   * Already narrowed to the Sales Reps in focus.
   */
  stops: Loadable<readonly ListedStop[]>;
  currency: string;
  /** Where the stops are of several days. */
  showsDays: boolean;
  /** Where there were more visits than are shown. */
  limit: number | null;
  selectedId: string | null;
  onSelect(id: string | null): void;
  /**
   * Left out where the panel cannot be closed; the button then goes too.
   */
  onClose?(): void;
}

/**
 * The weekday comes from the business date of the instant, not from the date part of the
 * timestamp, which may be a different day.
 */
const dayOf = (time: string) => weekdayLabel(isoWeekdayOf(businessDateInTimezone(Date.parse(time))));

export function StopPanel(props: StopPanelProps) {
  const { stops, selectedId, onSelect, onClose } = props;
  const [search, setSearch] = useState('');

  // Without a position the badge gets null for its colour, which tells the reader not to look for
  // a marker. Pressing the selected row again reports null and so clears the selection.
  function renderStop(stop: ListedStop) {
    const isSelected = stop.id === selectedId;
    return (
      <div className={styles.row} style={isSelected ? { borderColor: stop.color } : undefined}>
        <ListRow
          leading={<StopBadge number={stop.sequence} color={stop.position && stop.color} />}
          title={<Text lines={1}>{stop.customerName}</Text>}
          subtitle={stop.meta}
          detail={props.showsDays ? `${dayOf(stop.startedAt)} · ${stop.agentName}` : stop.agentName}
          value={stop.revenueCents > 0 ? formatCurrency(stop.revenueCents, props.currency) : '—'}
          note={<StatusBadge label={stop.status} tone={stop.hasSale ? 'success' : 'warning'} />}
          selected={isSelected}
          onPress={() => onSelect(isSelected ? null : stop.id)}
        />
      </div>
    );
  }

  // The heading counts the stops handed in, not the matches: with 12 stops and a search that finds
  // 2, it still says 12. When a limit is given, its notice takes the place of the usual hint.
  return (
    <aside className={styles.panel} aria-label="Stops">
      <header className={styles.panelHead}>
        <div className={styles.titles}>
          <MetaTitle>{props.eyebrow}</MetaTitle>
          <Text as="h2" variant="lg" weight="bold">
            {stops.data ? counted(stops.data.length, 'stop') : 'Stops'}
          </Text>
        </div>
        {onClose && <IconButton icon="chevron-down" label="Hide stops" onPress={onClose} />}
        <SearchField washed placeholder="Search customer or Sales Rep…" value={search} onChange={setSearch} />
      </header>
      <ScrollArea>
        <LoadState of={stops} empty={<EmptyState icon="location-outline" title="No visits in this period" />}>
          {(all) => (
            <>
              <VirtualList
                label="Stops"
                rows={filterBySearch(MODEL, all, search)}
                renderRow={renderStop}
                empty={<NoResults onClear={() => setSearch('')} />}
              />
              <div className={styles.hint}>
                {props.limit ? (
                  <Text variant="sm" tone="muted">{`Only the latest ${props.limit} visits are shown.`}</Text>
                ) : (
                  <HelperText>Tap a stop to mark it on the map.</HelperText>
                )}
              </div>
            </>
          )}
        </LoadState>
      </ScrollArea>
    </aside>
  );
}
