/*
 * Draws the large card for one shop on the field home, with its place, balance and the actions a
 * rep can take there. An open visit switches the card: the running time replaces the planned one
 * and the main button resumes instead of beginning. The card keeps no state; beginning, resuming
 * and leafing to another shop are handed to the parent through callbacks. Calling and directions
 * are started here, through the browser.
 */
import { formatCurrency } from '#lib/money.ts';
import { phoneText } from '#lib/phone.ts';
import { SECOND_MS, toIso } from '#lib/time.ts';
import { dotted } from '#lib/values.ts';
import type { Coordinates } from '#platform/capabilities/location.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import {
  beginVisitAccessibilityLabel,
  beginVisitButtonLabel,
  clientCarouselBadgeLabel,
} from '#services/field/home/copy.ts';
import { nextStopVisitCustomerId, shopDirectionsUrl, shopHasMapPin } from '#services/field/home/next-stop.ts';
import type { NextStopShop } from '#services/field/home/route.ts';
import { isIOSWebClient } from '#services/printing/capabilities.ts';
import { Button, Icon, IconButton, Row, StatusBadge, Text, useNow } from '#ui/index.ts';
import styles from './field-dashboard.module.css';
import { distanceLabel, formatElapsed } from './labels.ts';

/**
 * The clock hook sits in this small component so that its ticks re-render the elapsed time and not
 * the whole card.
 */
const Elapsed = ({ since }: { since: string }) => formatElapsed(since, toIso(useNow(SECOND_MS)));

export interface OpenVisit {
  customerId: string;
  customerName?: string | null;
  startedAt: string;
}

interface HeroProps {
  shop: NextStopShop;
  stopLabel: string;
  currency: string;
  /**
   * Passed on as the origin of the directions; it may be null, and the navigate button does not
   * depend on it.
   */
  fix: Coordinates | null;
  /** Given while the rep is at this shop. */
  visit?: OpenVisit;
  /**
   * When false the begin button is disabled whatever the shop is.
   */
  canBegin: boolean;
  beginning?: boolean;
  /** Something else comes before it: the day to start, a visit to finish elsewhere. */
  waits?: boolean;
  /**
   * Receives the id that nextStopVisitCustomerId returned for the shop, and is not called when
   * there is none.
   */
  onBeginVisit(customerId: string): void;
  onResumeVisit(): void;
  /** Without it there is no other shop. */
  onLeaf?(step: 1 | -1): void;
}

/**
 * On a desktop host the phone number is plain text; elsewhere it becomes a call button, whose tel
 * address keeps only digits and plus signs. The arrows appear only with onLeaf, which gets -1 for
 * the previous shop and 1 for the next. The waits flag merely makes the begin button secondary; it
 * can still be pressed. The balance paragraph is rendered even when nothing is owed, and is then
 * empty.
 */
export function NextStopHeroCard(props: HeroProps) {
  const { shop, visit, onLeaf } = props;
  const { name, phone, lastVisitLabel } = shop;
  // Null covers both reasons for not beginning, the parent's refusal and a shop without a usable
  // id. It disables the button, changes its spoken label and stops the press handler.
  const customerId = props.canBegin ? nextStopVisitCustomerId(shop) : null;
  const place = dotted(shop.placeHint, distanceLabel(shop.distanceMeters));
  // The elapsed time counts from the start of the visit, so it stays right when the card is
  // mounted again halfway through.
  const time = visit ? <Elapsed since={visit.startedAt} /> : shop.plannedTimeLabel;
  const habits = [
    lastVisitLabel && `Last visit: ${lastVisitLabel}`,
    shop.avgOrderCents && `Usual order ${formatCurrency(shop.avgOrderCents, props.currency)}`,
  ];

  function navigate() {
    // The same test disables the button; repeated here, it keeps directions from being built for a
    // shop without a pin.
    if (!shopHasMapPin(shop)) return;
    const platform = isIOSWebClient() ? 'ios' : 'web';
    // Opens a new tab so the app stays where it is; the two options give that tab neither a handle
    // on this window nor a referrer.
    window.open(shopDirectionsUrl({ ...shop, origin: props.fix, platform }), '_blank', 'noopener,noreferrer');
  }

  return (
    <section aria-label="Next stop" className={styles.hero}>
      <div className={styles.leafing}>
        <StatusBadge label={props.stopLabel} tone={visit ? 'success' : 'primary'} showDot className={styles.pulse} />
        {time && (
          <Text variant="sm" weight="semiBold" tone="muted" numeric className={styles.fact}>
            <Icon name="time-outline" size={16} />
            {time}
          </Text>
        )}
        {onLeaf && (
          <Row gap={0} className={styles.arrows}>
            <IconButton icon="chevron-back" label="Previous shop" onPress={() => onLeaf(-1)} />
            <IconButton icon="chevron-forward" label="Next shop" onPress={() => onLeaf(1)} />
          </Row>
        )}
      </div>
      <h1 className={styles.name}>{name}</h1>
      {place && (
        <Text as="p" tone="muted" numeric className={styles.fact}>
          <Icon name="location-outline" size={17} />
          {place}
          {shop.badge === 'nearest' && <StatusBadge label={clientCarouselBadgeLabel(shop.badge)} />}
        </Text>
      )}
      {phone && isDesktopHost() && (
        // The desktop program opens web addresses only, so there is nothing to press.
        <Text as="p" tone="muted" numeric className={styles.fact}>
          <Icon name="call-outline" size={17} />
          {phoneText(phone)}
        </Text>
      )}
      <Text as="p" weight="bold" tone="warning" numeric className={styles.owing}>
        {shop.balanceCents > 0 && `OWING ${formatCurrency(shop.balanceCents, props.currency)}`}
      </Text>
      <Text as="p" variant="sm" tone="muted" className="wide-only">
        {dotted(...habits)}
      </Text>
      <div className={styles.actions}>
        {visit ? (
          <Button size="next" title="Resume visit" onPress={props.onResumeVisit} />
        ) : (
          <Button
            size="next"
            variant={props.waits ? 'secondary' : 'primary'}
            title={beginVisitButtonLabel()}
            aria-label={customerId ? beginVisitAccessibilityLabel(name) : `Begin visit unavailable for ${name}`}
            disabled={!customerId}
            loading={props.beginning}
            onPress={() => customerId && props.onBeginVisit(customerId)}
          />
        )}
        {phone && !isDesktopHost() && (
          <IconButton
            icon="call-outline"
            iconSize={24}
            label={`Call ${shop.contactName ?? name}`}
            className={styles.aside}
            onPress={() => location.assign(`tel:${phone.replace(/[^+\d]/g, '')}`)}
          />
        )}
        <IconButton
          icon="navigate-outline"
          iconSize={24}
          label={shopHasMapPin(shop) ? `Navigate to ${name}` : `${name} has no map location`}
          className={styles.aside}
          disabled={!shopHasMapPin(shop)}
          onPress={navigate}
        />
      </div>
    </section>
  );
}
