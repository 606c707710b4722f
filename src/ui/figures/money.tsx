import type { ReactNode } from 'react';
import { Text, type TextProps } from '../controls/text.tsx';
import { cx } from '../cx.ts';
import { FittingMoney, moneyFigure } from './fitting-money.tsx';
import styles from './money.module.css';

interface Amount {
  cents: number | null | undefined;
  currency: string;
}

interface MoneyProps extends Amount, Omit<TextProps, 'children'> {
  /** The amount that leads a screen: large, its sign stepping back. */
  lead?: boolean;
  /** Shrinks but is never shortened: for what somebody pays or gets back. */
  exact?: boolean;
}

export function Money({ cents, currency, lead, exact, className, ...text }: MoneyProps) {
  return (
    <Text {...text} className={cx(styles.amount, lead && styles.money, className)}>
      <FittingMoney {...moneyFigure(cents, currency)} smallSign={lead} minScale={exact ? 0 : lead ? 0.6 : 0.85} />
    </Text>
  );
}

/** What it all comes to, a dash while that isn't known (`null`). It stands above the next step, or beside it in a footer where height is short. */
export function Total({
  label,
  note,
  ...amount
}: Amount & { label: string; note?: ReactNode; tone?: TextProps['tone'] }) {
  return (
    <p className={styles.total}>
      <span className={styles.label}>
        <b>{label}</b>
        {note && <span>{note}</span>}
      </span>
      {amount.cents === null ? (
        <Text as="output" aria-label={label} tone={amount.tone} className={cx(styles.amount, styles.money)}>
          —
        </Text>
      ) : (
        <Money {...amount} as="output" aria-label={label} lead exact />
      )}
    </p>
  );
}
