import type { ReactElement } from 'react';
import { cx } from '../cx.ts';
import { Pressable, type PressableProps } from './button.tsx';
import styles from './chip.module.css';
import { Icon, type IconName } from './icon.tsx';

export interface FilterChipProps extends PressableProps {
  label: string;
  /** Left out for a chip that is a plain button. */
  selected?: boolean;
  /** Null keeps its room while it is being counted. */
  count?: number | null;
  icon?: IconName | ReactElement;
}

export function FilterChip({ label, selected, count, icon, className, children, ...rest }: FilterChipProps) {
  return (
    <Pressable aria-pressed={selected} {...rest} className={cx(styles.chip, className)}>
      {typeof icon === 'string' ? <Icon name={icon} /> : icon}
      {count === undefined ? (
        label
      ) : (
        <span className={styles.counted} data-room={`${label} · 00`}>
          {count === null ? label : `${label} · ${count}`}
        </span>
      )}
      {children}
    </Pressable>
  );
}
