import { Text } from '../controls/text.tsx';
import { cx } from '../cx.ts';
import type { Tone } from '../theme/tones.ts';
import { type Figure, FittingMoney } from './fitting-money.tsx';
import styles from './page-stats.module.css';

export interface PageStat extends Figure {
  label: string;
  hint?: string;
  tone?: Tone;
}

/** On top of a page: first the answer, then what stands beside it. */
export function PageStats({ items }: { items: readonly PageStat[] }) {
  return (
    <dl className={styles.stats}>
      {items.map(({ label, hint, tone, ...figure }, index) => (
        <div key={label} className={cx(index === 0 && styles.lead)}>
          <dt>{label}</dt>
          <Text as="dd" tone={tone}>
            <FittingMoney {...figure} smallSign={index === 0} minScale={0.7} /> {hint && <small>{hint}</small>}
          </Text>
        </div>
      ))}
    </dl>
  );
}
