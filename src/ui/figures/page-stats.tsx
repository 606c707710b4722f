import type { CSSProperties, ReactNode } from 'react';
import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { Skeleton } from '../controls/progress.tsx';
import { Text } from '../controls/text.tsx';
import { cx } from '../cx.ts';
import type { Tone } from '../theme/tones.ts';
import { type Figure, FittingMoney } from './fitting-money.tsx';
import styles from './page-stats.module.css';

export interface PageStat extends Figure {
  label: string;
  /** A small line under the figure. */
  hint?: ReactNode;
  tone?: Tone;
  /** Makes the label a button that tells more; with `selected`, the whole figure. */
  onPress?(): void;
  /** Of a figure that is chosen to see below what it counts. */
  selected?: boolean;
  accessibilityLabel?: string;
}

/** As many in a line as fill all lines alike. */
const perLine = (count: number, most: number) => Math.ceil(count / Math.ceil(count / most));

function gridOf(companions: number, mostOnPhone = 3): CSSProperties {
  const count = Math.max(1, companions);
  const [few, many] = [perLine(count, mostOnPhone), perLine(count, 5)];
  return {
    '--few': few,
    '--few-lines': Math.ceil(count / few),
    '--many': many,
    '--many-lines': Math.ceil(count / many),
  } as CSSProperties;
}

/** A phone number, say, can't be read in a third of a phone. */
const isLong = ({ value }: Figure) => value.length > 12;

/** It takes more lines: shrunk to one as a figure is, it could not be read. */
const isLongName = ({ value }: Figure) => value.length > 18 && !/\d/.test(value);

function Label({ label, selected, onPress, accessibilityLabel }: PageStat) {
  if (!onPress || selected !== undefined) return label;
  return (
    <Pressable className={styles.more} aria-label={accessibilityLabel} onPress={onPress}>
      {label}
      <Icon name="information-circle-outline" size={15} />
    </Pressable>
  );
}

/** Lies over the figure, so that all of it takes the press. */
function Choice({ label, value, fullValue = value, selected, onPress, accessibilityLabel = label }: PageStat) {
  if (!onPress) return selected && <span className={styles.choice} />;
  if (selected === undefined) return null;
  const name = accessibilityLabel.includes(fullValue) ? accessibilityLabel : `${accessibilityLabel} ${fullValue}`;
  return <Pressable className={styles.choice} aria-pressed={selected} aria-label={name} onPress={onPress} />;
}

interface PageStatsProps {
  items: readonly PageStat[];
  /** For the facts of one record, of which none is the answer. */
  even?: boolean;
}

/** On top of a page: first the answer, then what stands beside it. */
export function PageStats({ items, even }: PageStatsProps) {
  const hasHints = items.some(({ hint }) => hint);
  return (
    <div className={styles.room}>
      <dl
        className={cx(styles.stats, even ? styles.even : styles.answered, !hasHints && styles.level)}
        style={gridOf(items.length - (even ? 0 : 1), items.some(isLong) ? 2 : 3)}
      >
        {items.map((item, index) => (
          <div key={item.label} className={cx(item.selected !== undefined && item.onPress && styles.offers)}>
            <dt>
              <Label {...item} />
            </dt>
            <Text as="dd" tone={item.tone}>
              {isLongName(item) ? (
                <span className={styles.name}>{item.value}</span>
              ) : (
                <FittingMoney
                  value={item.value}
                  fullValue={item.fullValue}
                  smallSign={!even && index === 0}
                  minScale={0.7}
                />
              )}
              <Choice {...item} />
              {item.hint && <small>{item.hint}</small>}
            </Text>
          </div>
        ))}
      </dl>
    </div>
  );
}

/** The room of figures that are loading. */
export const StatsSkeleton = () => (
  <div className={styles.room}>
    <dl className={cx(styles.stats, styles.answered)} style={gridOf(3)}>
      {[180, 64, 88, 56].map((width) => (
        <div key={width}>
          <dt>
            <Skeleton width={56} height="0.7em" className={styles.bar} />
          </dt>
          <dd>
            <Skeleton width={width} height="0.7em" className={styles.bar} />
          </dd>
        </div>
      ))}
    </dl>
  </div>
);
