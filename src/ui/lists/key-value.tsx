import type { ReactNode } from 'react';
import { Text } from '../controls/text.tsx';
import { cx } from '../cx.ts';
import type { Tone } from '../theme/tones.ts';
import styles from './key-value.module.css';

export interface KeyValue {
  label: string;
  /** An entry without one is left out. */
  value: ReactNode;
  tone?: Tone;
  mono?: boolean;
  /** The line that the others add up to. */
  strong?: boolean;
}

const hasValue = (item: KeyValue | false | null | undefined): item is KeyValue =>
  Boolean(item && (item.value || item.value === 0));

/** The facts of a record, or the lines of a sum. */
export function KeyValueList({ items }: { items: readonly (KeyValue | false | null | undefined)[] }) {
  return (
    <dl>
      {items.filter(hasValue).map(({ label, value, tone, mono, strong }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: labels repeat (two cash payments) and the lines hold no state
        <div key={index} className={cx(styles.line, strong && styles.strong)}>
          <dt>{label}</dt>
          <Text as="dd" tone={tone} mono={mono} numeric>
            {value}
          </Text>
        </div>
      ))}
    </dl>
  );
}
