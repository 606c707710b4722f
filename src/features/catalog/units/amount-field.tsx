/*
 * Lets a number that is held as text be stepped with the arrow keys. The key handler is built
 * apart from the field, so other inputs can use it too, and the field picks a money or a plain
 * number input from its steps.
 */
import type { KeyboardEvent } from 'react';
import { QUANTITY_DECIMALS } from '#lib/typed-number.ts';
import { type StepOptions, stepNumericInputValue } from '#services/catalog/units/typed-amounts.ts';
import { cx, MoneyField, moneyAsText, NumberField, numberAsText, type TextFieldProps } from '#ui/index.ts';
import styles from './units.module.css';

/**
 * Also works as a marker: AmountField compares its steps with this very object, so a copy with
 * equal values gives a number field.
 */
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
      // Keeps handlers further out from acting on the same arrow key.
      event.stopPropagation();
      onChange(stepNumericInputValue(value, event.key === 'ArrowUp' ? 1 : -1, options));
    },
  };
}

interface AmountFieldProps extends TextFieldProps {
  steps?: StepOptions;
  /** What is counted comes whole, also where decimals may be typed. */
  whole?: boolean;
}

/** A number held as its text, which the arrow keys step. */
export function AmountField({ steps, whole, onChange, className, ...field }: AmountFieldProps) {
  // Order matters here. The caller's props override the defaults before them, while the key
  // handler and the joined class name come last and win.
  const look = {
    labelAt: 'inside',
    align: 'end',
    prefix: undefined,
    placeholder: undefined,
    ...field,
    ...numericArrowKeyProps(field.value, onChange, { ...steps, disabled: field.disabled }),
    className: cx(styles.amount, className),
  } as const;
  if (steps === MONEY_STEPS) return <MoneyField {...look} {...moneyAsText(field.value, onChange)} />;
  return (
    <NumberField
      {...look}
      decimals={steps?.integer === false ? QUANTITY_DECIMALS : 0}
      whole={whole}
      {...numberAsText(field.value, onChange)}
    />
  );
}
