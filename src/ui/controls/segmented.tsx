/*
 * Draws a row of joined settings on top of the shared radio group, which supplies the keyboard
 * handling and reports the choice; only the content and styling are decided here.
 */
import { cx } from '../cx.ts';
import { CountBadge } from './badge.tsx';
import { Icon } from './icon.tsx';
import type { OneOfProps } from './option.ts';
import { RadioButtons } from './radio-buttons.tsx';
import styles from './segmented.module.css';

/** One of two to four settings. */
export function Segmented<Id extends string>({
  fullWidth,
  className,
  ...group
}: OneOfProps<Id> & { fullWidth?: boolean }) {
  // A count of 0 or null still gets its badge; only an undefined one leaves it out.
  return (
    <RadioButtons {...group} className={cx(styles.segmented, fullWidth && styles.wide, className)}>
      {({ icon, label, count }) => (
        <>
          {icon && <Icon name={icon} size={16} />}
          {label}
          {count !== undefined && <CountBadge count={count} />}
        </>
      )}
    </RadioButtons>
  );
}
