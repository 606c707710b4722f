/*
 * Gives a group of radio buttons its look, as a list or a strip, and fills each item with icon,
 * label, meta and amount. The choosing itself is left to `RadioButtons`, which gets the other
 * props as they are.
 */
import type { ReactNode } from 'react';
import { cx } from '../cx.ts';
import { pointerScrollRef } from '../layout/pointer-scroll.ts';
import styles from './choices.module.css';
import { Icon } from './icon.tsx';
import type { OneOfProps, Option } from './option.ts';
import { RadioButtons } from './radio-buttons.tsx';

export interface Choice<Id extends string = string> extends Option<Id> {
  /** A figure at the end of the line. */
  amount?: ReactNode;
}

/** One of a few amounts or answers, all in view. */
export function Choices<Id extends string>(props: OneOfProps<Id, Choice<Id>> & { layout?: 'list' | 'strip' }) {
  // `layout` and `className` are taken out because they shape the wrapper's classes; only a strip
  // gets the scroll ref. An `amount` of 0 still shows, as only `undefined` leaves it out.
  const { layout = 'list', className, ...group } = props;
  return (
    <RadioButtons
      {...group}
      ref={layout === 'strip' ? pointerScrollRef : undefined}
      className={cx(styles[layout], className)}
      itemClassName={styles.choice}
    >
      {({ icon, label, meta, amount }) => (
        <>
          {icon && <Icon name={icon} />}
          <span>
            {label}
            {meta && <small>{meta}</small>}
          </span>
          {amount !== undefined && <span className={styles.choiceAmount}>{amount}</span>}
        </>
      )}
    </RadioButtons>
  );
}
