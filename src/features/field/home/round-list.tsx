/*
 * Offers the shops a rep can choose from, as a planned route in stop order or, on a day without
 * one, as a plain list of shops. Both lists report a press through the same callback with the
 * customer's id, and leave it to the parent to act on it.
 */
import { dotted } from '#lib/values.ts';
import { clientCarouselBadgeLabel } from '#services/field/home/copy.ts';
import type { NextStopShop, RouteStop } from '#services/field/home/route.ts';
import { Avatar, Card, Icon, ListRow, moneyFigure, Section, Text } from '#ui/index.ts';
import styles from './field-dashboard.module.css';
import { distanceLabel, routeStopOutcome } from './labels.ts';

/**
 * Spread straight into the list row, so the keys must be prop names of that row. Upcoming sets no
 * tone and leaves the row its default.
 */
const STANDING = {
  done: { note: 'Done', noteTone: 'success' },
  current: { note: 'Current', noteTone: 'primary' },
  upcoming: { note: 'Upcoming' },
} as const;

/**
 * Has an entry for each stop status, like the table above; a new status needs one in both.
 */
const TITLE_TONES = { done: 'muted', current: 'primary', upcoming: undefined } as const;

interface Choosing {
  currency: string;
  onChoose(customerId: string): void;
}

interface OnRound extends Choosing {
  /** Where the rep is now. */
  visiting?: string;
}

/**
 * A finished stop shows a checkmark in place of its number. One without a customer id cannot be
 * pressed and never counts as the place the rep is at, so it keeps its due or sold text.
 */
function RouteStopRow({ stop, visiting, currency, onChoose }: OnRound & { stop: RouteStop }) {
  const { status, customerId } = stop;
  return (
    <ListRow
      leading={
        <span className={styles.sequence} data-status={status}>
          {status === 'done' ? <Icon name="checkmark" /> : stop.sequence}
        </span>
      }
      title={<Text tone={TITLE_TONES[status]}>{stop.name}</Text>}
      subtitle={dotted(
        stop.placeHint,
        routeStopOutcome(stop, currency, customerId !== null && customerId === visiting),
      )}
      value={stop.timeLabel ?? '—'}
      {...STANDING[status]}
      onPress={customerId ? () => onChoose(customerId) : undefined}
    />
  );
}

/**
 * The rest object carries currency, onChoose and visiting on to each row unchanged. Stops are
 * drawn in the order given; nothing is sorted here.
 */
export function RouteList({ stops, zoneName, ...choosing }: OnRound & { stops: RouteStop[]; zoneName: string | null }) {
  return (
    <Section title={dotted("Today's route", zoneName)}>
      <Card padded={false}>
        {stops.map((stop) => (
          <RouteStopRow key={stop.id} stop={stop} {...choosing} />
        ))}
      </Card>
    </Section>
  );
}

/** On a day without a route. */
export function BookList({ shops, currency, onChoose }: Choosing & { shops: NextStopShop[] }) {
  // A balance above zero adds the amount and the word "Owes". The owing badge is therefore left
  // out of the note, which would otherwise say the same thing twice; other badges are still
  // written. At zero or below the spread adds nothing.
  return (
    <Section title="Shops to visit" hint="No route today">
      <Card padded={false}>
        {shops.map(({ customerId, name, balanceCents, badge, ...shop }) => (
          <ListRow
            key={customerId}
            leading={<Avatar name={name} seed={customerId} />}
            title={name}
            subtitle={dotted(distanceLabel(shop.distanceMeters), shop.placeHint)}
            {...(balanceCents > 0 && moneyFigure(balanceCents, currency))}
            valueTone="warning"
            note={dotted(balanceCents > 0 && 'Owes', badge && badge !== 'owing' && clientCarouselBadgeLabel(badge))}
            onPress={() => onChoose(customerId)}
          />
        ))}
      </Card>
    </Section>
  );
}
