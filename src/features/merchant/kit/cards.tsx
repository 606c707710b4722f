/*
 * Draws the cards of a merchant overview: a featured card with a call to action, and a wrapping
 * row of small metric cards. Both kinds share the `SOFT_CARD` look and get their content through
 * props. The only state read here is the theme mode, which picks the background of a metric's
 * icon.
 */
import type { CSSProperties } from 'react';
import { Card, getAvatarPalette, Icon, type IconName, Row, Section, Text, useThemeStore } from '#ui/index.ts';
import styles from './cards.module.css';
import { MerchantGradientButton } from './pieces.tsx';
import { MERCHANT_RADIUS, merchantSoftShadow } from './theme.ts';

/**
 * Spread first in both cards, so a style or width given later is added to it, and a caller's own
 * radius or shadow replaces the shared one.
 */
const SOFT_CARD = { borderRadius: MERCHANT_RADIUS.card, boxShadow: merchantSoftShadow };

interface FeaturedCardProps {
  title: string;
  hint: string;
  icon: IconName;
  /** Cards with the same seed share their colours; by default the title. */
  paletteSeed?: string;
  ctaLabel: string;
  ctaIcon?: IconName;
  onPress(): void;
  style?: CSSProperties;
}

/**
 * `paletteSeed` falls back to the title, so renaming a card can change its colours unless a seed
 * is given.
 */
export function MerchantFeaturedCard(props: FeaturedCardProps) {
  const { title, hint, icon, paletteSeed = title, ctaLabel, ctaIcon = 'open-outline', onPress, style } = props;
  const { background, foreground } = getAvatarPalette(paletteSeed);
  return (
    <Card style={{ ...SOFT_CARD, ...style }}>
      <div className={styles.featured}>
        <Row gap="md" grow>
          <span
            className={styles.well}
            style={{ background, color: foreground, borderRadius: MERCHANT_RADIUS.iconWell }}
          >
            <Icon name={icon} size={24} />
          </span>
          <div>
            <Text as="h2" variant="lg" weight="bold">
              {title}
            </Text>
            <Text as="p" variant="sm" tone="muted">
              {hint}
            </Text>
          </div>
        </Row>
        <MerchantGradientButton compact label={ctaLabel} icon={ctaIcon} onPress={onPress} />
      </div>
    </Card>
  );
}

export interface MerchantQuickMetric {
  key: string;
  label: string;
  value: string;
  sublabel: string;
  icon: IconName;
  iconColor: string;
  /**
   * Both backgrounds are required because the theme can switch while the card is shown;
   * `iconColor` is used on either.
   */
  iconBgLight: string;
  iconBgDark: string;
  /**
   * Without it the card is plain content and is announced as a heading.
   */
  onPress?(): void;
}

function QuickMetric({ metric, width }: { metric: MerchantQuickMetric; width?: number }) {
  const { label, value, sublabel, icon, iconColor, iconBgLight, iconBgDark, onPress } = metric;
  const dark = useThemeStore((theme) => theme.mode === 'dark');
  // Joins the figure to its label for screen readers, for example "Orders: 12". A pressable card
  // gets it from `accessibilityLabel`; otherwise the inner span also carries it, as a level 3
  // heading.
  const name = `${label}: ${value}`;
  return (
    <Card className={styles.metric} style={{ ...SOFT_CARD, width }} onPress={onPress} accessibilityLabel={name}>
      <span className={styles.content} {...(!onPress && { role: 'heading', 'aria-level': 3, 'aria-label': name })}>
        <span className={styles.disc} style={{ background: dark ? iconBgDark : iconBgLight, color: iconColor }}>
          <Icon name={icon} size={22} />
        </span>
        <span className={styles.figures}>
          <b className="num clip">{value}</b>
          <span className="clip">{label}</span>
          <small className="muted clip">{sublabel}</small>
        </span>
      </span>
    </Card>
  );
}

export function MerchantQuickOverview({
  metrics,
  cardWidth,
}: {
  metrics: readonly MerchantQuickMetric[];
  /**
   * Applies to each card alike; left out, no width is set.
   */
  cardWidth?: number;
}) {
  return (
    <Section title="Quick overview">
      <Row gap="md" align="stretch" wrap>
        {metrics.map((metric) => (
          <QuickMetric key={metric.key} metric={metric} width={cardWidth} />
        ))}
      </Row>
    </Section>
  );
}
