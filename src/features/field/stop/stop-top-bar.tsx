/*
 * Draws the bar over a stop: who is visited, for how long, how the check-in distance was judged,
 * and the button that ends the visit. It holds no visit state of its own and only passes the end
 * request up. The ticking time sits in a small component of its own, so the rest of the bar is not
 * rendered again each second.
 */
import { useId } from 'react';
import { buildCustomerDetailHref } from '#features/customers/account/detail-href.ts';
import { router } from '#features/shell/navigation.tsx';
import { SECOND_MS } from '#lib/time.ts';
import type { AgentVisit } from '#services/field/agent-visit-service.ts';
import { GEOFENCE_PIN_HINT, type GeofenceBadge, geofenceBadge } from '#services/field/location/geofence.ts';
import { formatVisitDuration } from '#services/field/visits/visit.ts';
import { Avatar, Button, cx, Pressable, Text, Tooltip, useNow } from '#ui/index.ts';
import styles from './stop.module.css';

/**
 * Used twice on the same 24 by 24 grid, as the mask's base and as the visible shape, so the two
 * outlines have to stay equal.
 */
const PIN = 'M12 23.2C9.4 20 3.8 14.3 3.8 9.2a8.2 8.2 0 0 1 16.4 0c0 5.1-5.6 10.8-8.2 14Z';

/** Told apart by shape too: colours wash out in sunlight. */
const MARKS = {
  on_site: <circle cx="12" cy="9.2" r="3.65" strokeWidth="2.4" />,
  away: <path d="M8.3 9.2h7.4" strokeWidth="2.2" strokeLinecap="round" />,
  inaccurate: <path d="M7.85 9.2h8.3M12 5.05v8.3" strokeWidth="2.35" transform="rotate(45 12 9.2)" />,
};

/**
 * The mark is a hole, not a drawing: white in the mask keeps the pin's fill and the black strokes
 * cut it away, so the background shows through.
 */
function VisitGeofencePin({ badge }: { badge: GeofenceBadge }) {
  // A mask is found by id across the whole page, so a fixed id could clash with a second pin.
  const mask = useId();
  return (
    <Tooltip text={GEOFENCE_PIN_HINT[badge]} showOnPress="briefly">
      <Pressable aria-label={GEOFENCE_PIN_HINT[badge]} className={styles.pin}>
        <svg viewBox="0 0 24 24" width="22" height="22" aria-hidden="true">
          <mask id={mask}>
            <path d={PIN} fill="white" />
            <g fill="none" stroke="black">
              {MARKS[badge]}
            </g>
          </mask>
          <path d={PIN} mask={`url(#${mask})`} fill={badge === 'on_site' ? 'var(--success)' : 'var(--warning)'} />
        </svg>
      </Pressable>
    </Tooltip>
  );
}

function Elapsed({ since }: { since: string }) {
  // Called for the render it causes; the duration is worked out anew from the start time, so a
  // missed tick adds no drift.
  useNow(SECOND_MS);
  return (
    <Text variant="sm" tone="muted" numeric>
      {formatVisitDuration(since)}
    </Text>
  );
}

export function StopTopBar({ visit, online, onEnd }: { visit: AgentVisit; online: boolean; onEnd(): void }) {
  const name = visit.customer_name ?? 'Customer';
  // The distance is the one stored at check-in, so the pin does not follow the rep around. Without
  // a badge no pin is drawn.
  const badge = geofenceBadge(visit.checkin_distance_meters);
  const account = buildCustomerDetailHref(visit.customer_id, { visitId: visit.id, returnToHub: true });
  return (
    <header className={styles.bar}>
      <Pressable className={styles.who} aria-label={`Open ${name}`} onPress={() => router.push(account)}>
        <span className={cx(styles.avatar, online && styles.online)}>
          <Avatar name={name} seed={visit.customer_id} size={36} />
        </span>
        <span className={styles.name}>
          <Text weight="bold" lines={1}>
            {name}
          </Text>
          <Elapsed since={visit.started_at} />
        </span>
      </Pressable>
      {badge && <VisitGeofencePin badge={badge} />}
      {visit.status === 'active' && <Button variant="dangerSoft" title="End visit" onPress={onEnd} />}
    </header>
  );
}
