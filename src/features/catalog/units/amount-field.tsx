import type { InputEvent, KeyboardEvent } from 'react';
import { formatMoneyInput } from '#lib/money.ts';
import { isMisgrouped, type StepOptions, stepNumericInputValue } from '#services/catalog/units/typed-amounts.ts';
import { cx, regroupInPlace, TextField, type TextFieldProps } from '#ui/index.ts';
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

/** A number held as its text, which the arrow keys step. Money is grouped while it is typed, so that it shows as read. */
export function AmountField({ steps, onChange, className, ...field }: TextFieldProps & { steps?: StepOptions }) {
  const isMoney = steps === MONEY_STEPS;
  return (
    <TextField
      labelAt="inside"
      inputMode="decimal"
      align="end"
      selectOnFocus
      error={!isMoney && isMisgrouped(field.value) ? 'Write decimals with a point' : undefined}
      {...field}
      {...numericArrowKeyProps(field.value, onChange, { ...steps, disabled: field.disabled })}
      {...(isMoney && {
        onInput: ({ currentTarget }: InputEvent<HTMLInputElement>) => regroupInPlace(currentTarget, formatMoneyInput),
      })}
      className={cx(styles.amount, className)}
      onChange={(text) => onChange(isMoney ? formatMoneyInput(text) : text.replace(/[^\d.,]/g, ''))}
    />
  );
}
