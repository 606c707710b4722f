/*
 * Shows the rep's day as figures: sales with a small trend, the plan and customer book, and four
 * key numbers. Everything is derived from the props on each render, apart from one piece of state
 * inside each money figure that remembers whether it was pressed. Amounts are shown in compact
 * form, and a press swaps in the full amount for a short time.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { formatCurrency, formatCurrencyCompact } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { SECOND_MS } from '#lib/time.ts';
import { OF_EARLIER_DAYS, RETURNS_STAY_IN, VAN_AND_COLLECTED } from '#lib/trade/field/figure-notes.ts';
import { recruitingSummaryLabel } from '#services/customers/books/labels.ts';
import type { VisitMetrics } from '#services/field/agent-visit-service.ts';
import type { RouteStop } from '#services/field/home/route.ts';
import type { FieldSparkline } from '#services/field/home/windows.ts';
import { cx, FitText, MetaTitle, Pressable, Row, StatusBadge, Text, withSmallSign } from '#ui/index.ts';
import { dropSizeCents, planHint } from './labels.ts';
import styles from './today-stats.module.css';

const FULL_AMOUNT_MS = 5 * SECOND_MS;
/**
 * Pixel heights: the largest bar gets the most, and no bar falls below the least, so a day without
 * sales remains visible.
 */
const BAR_PX = { most: 16, least: 4 };

interface CompactMoneyProps {
  label: string;
  cents: number;
  currency: string;
  /**
   * Passes the text through withSmallSign; set for the main sales figure only.
   */
  lead?: boolean;
}

/**
 * The accessible label holds the full amount at all times, so a screen reader does not depend on
 * the press.
 */
function CompactMoneyFigure({ label, cents, currency, lead }: CompactMoneyProps) {
  // A count and not a flag, because a repeated press must change the state to run the effect
  // again. Pressing at 0 and at 3 seconds shows the full amount until second 8.
  const [presses, setPresses] = useState(0);
  useEffect(() => {
    if (presses === 0) return;
    const timer = setTimeout(() => setPresses(0), FULL_AMOUNT_MS);
    // Runs before the next effect and on unmount, so an older timer cannot cut a newer press short
    // or fire after the figure is gone.
    return () => clearTimeout(timer);
  }, [presses]);
  const full = formatCurrency(cents, currency);
  const shown = presses > 0 ? full : formatCurrencyCompact(cents, currency);
  return (
    <Pressable
      className={cx(styles.money, 'num')}
      aria-label={`${label} ${full}`}
      aria-description="Shows the full amount for five seconds"
      onPress={() => setPresses(presses + 1)}
    >
      <FitText minScale={0.75}>{lead ? withSmallSign(shown) : shown}</FitText>
    </Pressable>
  );
}

function SalesTrend({ bars, todayIndex }: FieldSparkline) {
  // The floor of 1 prevents dividing by zero when there are no bars or no sales. With a largest
  // value of 80,000 cents, 40,000 gives 16 * 40,000 / 80,000 = 8 pixels, while 10,000 would give 2
  // and is raised to 4. Negative days end at 4 as well.
  const largest = Math.max(1, ...bars.map((bar) => bar.valueCents));
  return (
    <span role="img" aria-label="Sales trend" className={styles.trend}>
      {bars.map(({ label, valueCents }, index) => (
        <i
          key={label}
          data-today={index === todayIndex || undefined}
          style={{ height: Math.max(BAR_PX.least, Math.round((BAR_PX.most * valueCents) / largest)) }}
        />
      ))}
    </span>
  );
}

const Stat = ({ label, hint, children }: { label: string; hint?: string; children: ReactNode }) => (
  <div>
    <dt>{label}</dt>
    <dd className="num">
      {children} {hint && <small>{hint}</small>}
    </dd>
  </div>
);

interface TodayStatsProps {
  today: VisitMetrics;
  sparkline: FieldSparkline;
  routeStops: RouteStop[];
  currencyCode: string;
  wide?: boolean;
  /**
   * When missing, the two book figures and the label of their section are left out.
   */
  customerBook?: { recruited: number; book: number };
}

export function FieldHomeTodayStats(props: TodayStatsProps) {
  const { today, sparkline, currencyCode, customerBook } = props;
  const { visitsToday, avgDurationMinutes, moneyCents, bookedCents } = today;
  // True when either amount is below zero, or when there is money without a single visit today. No
  // visits with 5,000 cents qualifies, and so do two visits with sales of -300; two visits with
  // 5,000 and nothing booked do not.
  const isOfEarlierDays = Math.min(moneyCents, bookedCents) < 0 || (visitsToday === 0 && moneyCents + bookedCents > 0);
  // Rounded before the sign and tone are chosen: 0.4 becomes "0%" without a plus, and zero takes
  // the success tone. Null hides the comparison altogether.
  const delta = sparkline.deltaPercent === null ? null : Math.round(sparkline.deltaPercent);
  // Null means there is no figure, as for the drop size on a day without a productive visit, and
  // reads as a dash; zero is still written as money.
  const money = (label: string, cents: number | null) =>
    cents === null ? '—' : <CompactMoneyFigure label={label} cents={cents} currency={currencyCode} />;

  return (
    <section aria-label="Today's field stats" className={cx(styles.card, props.wide && styles.wide)}>
      <div>
        <MetaTitle>Today's Sales</MetaTitle>
        <Row gap="md" wrap>
          <span className={styles.lead}>
            <CompactMoneyFigure lead label="Today's Sales" cents={today.moneyCents} currency={currencyCode} />
          </span>
          {sparkline.bars.length > 0 && <SalesTrend {...sparkline} />}
          {delta !== null && (
            <Text variant="sm" tone="muted">
              This week{' '}
              <StatusBadge label={`${delta > 0 ? '+' : ''}${delta}%`} tone={delta < 0 ? 'danger' : 'success'} /> on last
            </Text>
          )}
        </Row>
        <Text as="p" variant="sm" tone="muted">
          {counted(visitsToday, 'visit')} logged today. {VAN_AND_COLLECTED}. {RETURNS_STAY_IN}{' '}
          {isOfEarlierDays && OF_EARLIER_DAYS}
        </Text>
      </div>
      <section aria-label={customerBook && recruitingSummaryLabel(customerBook.recruited, customerBook.book)}>
        <MetaTitle>Book & plan</MetaTitle>
        <dl className={styles.plan}>
          <Stat label="Today's plan" hint={`${visitsToday === 1 ? 'Visit' : 'Visits'} · ${planHint(props.routeStops)}`}>
            {visitsToday}
          </Stat>
          {customerBook && <Stat label="Recruited">{customerBook.recruited}</Stat>}
          {customerBook && <Stat label="Book">{customerBook.book}</Stat>}
        </dl>
      </section>
      <dl className={styles.keyFigures}>
        <Stat label="Strike Rate">{today.strikeRate}%</Stat>
        <Stat label="Avg Dwell">{avgDurationMinutes === null ? '—' : `${avgDurationMinutes}m`}</Stat>
        <Stat label="Booked">{money('Booked', today.bookedCents)}</Stat>
        <Stat label="Drop Size">{money('Drop Size', dropSizeCents(today))}</Stat>
      </dl>
    </section>
  );
}
