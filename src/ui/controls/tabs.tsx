import { Tabs as Base } from '@base-ui/react/tabs';
import { type FocusEvent, useEffect, useRef } from 'react';
import { cx } from '../cx.ts';
import { pointerScrollRef } from '../layout/pointer-scroll.ts';
import { CountBadge } from './badge.tsx';
import { Icon } from './icon.tsx';
import type { OneOfProps } from './option.ts';
import styles from './tabs.module.css';

/**
 * The arrow keys choose by moving the focus. It also comes back from a question that the choice raised, which would
 * then be asked again.
 */
function chooseByArrow({ currentTarget: tab, relatedTarget: from }: FocusEvent<HTMLElement>): void {
  if (from && tab.parentElement?.contains(from) && tab.matches(':focus-visible')) tab.click();
}

/** Another side of the same record. The screen draws the chosen side below it. */
export function Tabs<Id extends string>({ label, options, value, onChange, disabled, className }: OneOfProps<Id>) {
  const chosen = useRef<HTMLButtonElement>(null);
  // A tab that the address chose may lie beyond a phone's edge. Only the strip moves, never the page.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `chosen` follows `value`
  useEffect(() => {
    const strip = chosen.current?.parentElement;
    if (!chosen.current || !strip) return;
    const [tab, room] = [chosen.current.getBoundingClientRect(), strip.getBoundingClientRect()];
    strip.scrollLeft += Math.max(0, tab.right - room.right) + Math.min(0, tab.left - room.left);
  }, [value]);
  return (
    <Base.Root
      ref={pointerScrollRef}
      value={value}
      onValueChange={(id) => onChange(id as Id)}
      render={(root) => <Base.List {...root} aria-label={label} className={cx(styles.tabs, className)} />}
    >
      {options.map((option) => (
        <Base.Tab
          key={option.id}
          ref={option.id === value ? chosen : undefined}
          value={option.id}
          disabled={disabled || option.disabled}
          onFocus={chooseByArrow}
        >
          {option.icon && <Icon name={option.icon} size={18} />}
          {option.label}
          {option.count !== undefined && <CountBadge count={option.count} />}
        </Base.Tab>
      ))}
    </Base.Root>
  );
}
