import type { CSSProperties } from 'react';
import { Pressable } from '../controls/button.tsx';
import { Icon, type IconName } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import styles from './steps.module.css';

/** How far a thing has come, small enough for a row: `at` of `of` parts are done. */
export function Stage({ label, at, of }: { label: string; at: number; of: number }) {
  return (
    <span className={styles.stage} style={{ '--at': at, '--of': of } as CSSProperties}>
      {label}
      <span className="sr">{`, step ${at} of ${of}`}</span>
    </span>
  );
}

export interface Step<Key extends string = string> {
  key: Key;
  label: string;
  /** Its number by default. */
  icon?: IconName;
  disabled?: boolean;
}

interface StepsProps<Key extends string> {
  label: string;
  steps: readonly Step<Key>[];
  current: Key;
  /** A step ahead that was pressed and is not taken yet. */
  chosen?: Key | null;
  /** Without it the steps only show. */
  onSelect?: (key: Key) => void;
}

/** The steps of a wizard, or the stages that one moves a thing through. Where room is short only the current is named. */
export function Steps<Key extends string>({ label, steps, current, chosen, onSelect }: StepsProps<Key>) {
  const at = steps.findIndex((step) => step.key === current);
  return (
    <ol
      className={cx(styles.steps, steps.length > 4 && styles.many)}
      style={{ '--others': steps.length - 1 } as CSSProperties}
      aria-label={label}
      data-steps
    >
      {steps.map((step, index) => {
        const icon = index < at ? 'checkmark' : step.icon;
        const content = (
          <>
            {icon ? <Icon name={icon} /> : <span aria-hidden>{index + 1}</span>}
            <span className={styles.name}>{step.label}</span>
          </>
        );
        const shared = {
          className: cx(styles.step, index < at && styles.done, step.key === chosen && styles.chosen),
          'aria-current': index === at ? ('step' as const) : undefined,
          title: step.label,
        };
        return (
          <li key={step.key}>
            {onSelect ? (
              <Pressable {...shared} disabled={step.disabled} onPress={() => onSelect(step.key)}>
                {content}
              </Pressable>
            ) : (
              <span {...shared}>{content}</span>
            )}
          </li>
        );
      })}
    </ol>
  );
}
