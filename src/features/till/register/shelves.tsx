/*
 * Shows the shelf names as a scrolling row of radio buttons, with "All" in front, and passes the
 * chosen id to the parent, which keeps the selection.
 */
import { memo } from 'react';
import { isEqual } from '#lib/values.ts';
import { RadioButtons } from '#ui/controls/radio-buttons.tsx';
import { cx, HorizontalCarouselScrollView } from '#ui/index.ts';
import styles from './register.module.css';

export const ALL_SHELVES = '';

/**
 * Props are compared with isEqual in place of React's own shallow check.
 */
export const Shelves = memo(function Shelves(props: { names: string[]; value: string; onChange(name: string): void }) {
  const options = [{ id: ALL_SHELVES, label: 'All' }, ...props.names.map((name) => ({ id: name, label: name }))];
  return (
    <HorizontalCarouselScrollView className={cx(styles.strip, props.names.length === 0 && styles.bare)}>
      <RadioButtons
        label="Shelves"
        className={styles.shelves}
        options={options}
        value={props.value}
        onChange={props.onChange}
      >
        {({ label }) => label}
      </RadioButtons>
    </HorizontalCarouselScrollView>
  );
}, isEqual);
