import type { ComponentProps, ReactNode } from 'react';
import { cx } from '../cx.ts';
import styles from './toggles.module.css';

export interface ToggleProps extends Omit<ComponentProps<'input'>, 'onChange' | 'type' | 'ref'> {
  checked: boolean;
  onChange(checked: boolean): void;
  /** Words beside it, which can be pressed too. Without them, give an `aria-label`. */
  label?: ReactNode;
  hint?: ReactNode;
}

interface KindProps extends ToggleProps {
  kind: 'switch' | 'checkbox' | 'radio';
  indeterminate?: boolean;
}

function Toggle({ kind, indeterminate = false, label, hint, onChange, className, ...rest }: KindProps) {
  const isSwitch = kind === 'switch';
  const input = (
    <input
      {...rest}
      ref={(element) => {
        if (element) element.indeterminate = indeterminate;
      }}
      type={isSwitch ? 'checkbox' : kind}
      role={isSwitch ? 'switch' : undefined}
      className={cx(isSwitch ? styles.switch : styles.tick, !label && className)}
      onChange={(event) => onChange(event.target.checked)}
    />
  );
  if (!label) return input;
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the input is inside
    <label className={cx(styles.labelled, className)}>
      {!isSwitch && input}
      <span className={styles.words}>
        {label}
        {hint && <small>{hint}</small>}
      </span>
      {isSwitch && input}
    </label>
  );
}

export const Switch = (props: ToggleProps) => <Toggle {...props} kind="switch" />;

export const Checkbox = (props: ToggleProps & { indeterminate?: boolean }) => <Toggle {...props} kind="checkbox" />;

/** A single mark for a row or a card; give those of one group the same `name`. For a plain list see `Choices`. */
export const Radio = (props: ToggleProps) => <Toggle {...props} kind="radio" />;
