import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { Text } from '../controls/text.tsx';
import { cx } from '../cx.ts';
import type { Tone } from '../theme/tones.ts';
import { type Figure, FittingMoney } from './fitting-money.tsx';
import styles from './page-stats.module.css';

export interface PageStat extends Figure {
  label: string;
  hint?: string;
  hintColor?: string;
  tone?: Tone;
  /** Makes the label a button that tells more. */
  onPress?(): void;
  accessibilityLabel?: string;
}

/** On top of a page: first the answer, then what stands beside it. */
export function PageStats({ items }: { items: readonly PageStat[] }) {
  return (
    <dl className={styles.stats}>
      {items.map(({ label, hint, hintColor, tone, onPress, accessibilityLabel, ...figure }, index) => (
        <div key={label} className={cx(index === 0 && styles.lead)}>
          <dt>
            {onPress ? (
              <Pressable className={styles.more} aria-label={accessibilityLabel} onPress={onPress}>
                {label}
                <Icon name="information-circle-outline" size={15} />
              </Pressable>
            ) : (
              label
            )}
          </dt>
          <Text as="dd" tone={tone}>
            <FittingMoney {...figure} smallSign={index === 0} minScale={0.7} />{' '}
            {hint && <small style={{ color: hintColor }}>{hint}</small>}
          </Text>
        </div>
      ))}
    </dl>
  );
}
