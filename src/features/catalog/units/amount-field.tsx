import type { KeyboardEvent } from 'react';
import { type StepOptions, stepNumericInputValue } from '#services/catalog/units/typed-amounts.ts';
import { cx, TextField, type TextFieldProps } from '#ui/index.ts';
import styles from './units.module.css';

export const MONEY_STEPS: StepOptions = { min: 0, step: 1, integer: false };

export function numericArrowKeyProps(
  value: string | number,
  onChange: (text: string) => void,
  options: StepOptions & { disabled?: boolean } = {},
) {
  if (options.disabled) return {};
  return {
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return;
      event.preventDefault();
      event.stopPropagation();
      onChange(stepNumericInputValue(value, event.key === 'ArrowUp' ? 1 : -1, options));
    },
  };
}

/** A number held as its text, which the arrow keys step. */
export function AmountField({ steps, onChange, className, ...field }: TextFieldProps & { steps?: StepOptions }) {
  return (
    <TextField
      labelAt="inside"
      inputMode="decimal"
      align="end"
      selectOnFocus
      {...field}
      {...numericArrowKeyProps(field.value, onChange, { ...steps, disabled: field.disabled })}
      className={cx(styles.amount, className)}
      onChange={(text) => onChange(text.replace(/[^\d.,]/g, ''))}
    />
  );
}
