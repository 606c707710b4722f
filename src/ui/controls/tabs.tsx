import { Tabs as Base } from '@base-ui/react/tabs';
import { cx } from '../cx.ts';
import { pointerScrollRef } from '../layout/pointer-scroll.ts';
import { CountBadge } from './badge.tsx';
import { Icon } from './icon.tsx';
import type { OneOfProps } from './option.ts';
import styles from './tabs.module.css';

/** Another side of the same record. The screen draws the chosen side below it. */
export function Tabs<Id extends string>({ label, options, value, onChange, disabled, className }: OneOfProps<Id>) {
  return (
    <Base.Root
      ref={pointerScrollRef}
      value={value}
      onValueChange={(id) => onChange(id as Id)}
      render={(root) => (
        <Base.List {...root} activateOnFocus aria-label={label} className={cx(styles.tabs, className)} />
      )}
    >
      {options.map((option) => (
        <Base.Tab key={option.id} value={option.id} disabled={disabled || option.disabled}>
          {option.icon && <Icon name={option.icon} size={18} />}
          {option.label}
          {option.count !== undefined && <CountBadge count={option.count} />}
        </Base.Tab>
      ))}
    </Base.Root>
  );
}
