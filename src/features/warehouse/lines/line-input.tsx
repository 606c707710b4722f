/*
 * The number boxes of a line in a delivery or a transfer. They share their look and their Enter
 * key, and pass a refused text on as NaN, so that the form can tell it from an empty box.
 */
import type { ComponentProps, ReactNode } from 'react';
import { useLineEnter } from '#features/bayloft/kit/qty-input.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { typingOf } from '#lib/typed-number.ts';
import { type FormLine, lineTakesParts } from '#services/warehouse/form-lines.ts';
import { MoneyField, NumberField, nanWhenRefused } from '#ui/index.ts';
import styles from './lines.module.css';

/** On a phone, where no captions head the columns, each box says its own name. */
export const Named = ({ name, children }: { name: string; children: ReactNode }) => (
  <div className={styles.named}>
    <span aria-hidden className={styles.name}>
      {name}
    </span>
    {children}
  </div>
);

/**
 * Calls a hook, so it has to run on every render of the box.
 */
const useLineField = () => ({ labelAt: 'hidden', align: 'end', onKeyDown: useLineEnter() }) as const;

interface LineQuantityProps extends Omit<ComponentProps<typeof NumberField>, 'value'> {
  line: FormLine;
}

/** Its value is NaN for a text that is no number. */
export function LineQuantity({ line, onChange, ...field }: LineQuantityProps) {
  // The order of the spreads counts: the caller's `field` may override the shared look, but
  // `value` and `onChange` come last and stay with nanWhenRefused. Whether parts such as 1.5 may
  // be typed depends on the line.
  return (
    <NumberField
      placeholder="0"
      {...typingOf(lineTakesParts(line))}
      {...useLineField()}
      {...field}
      {...nanWhenRefused(line.qty, onChange)}
    />
  );
}

/** Likewise. */
export function LineCost({ value, onChange, ...field }: Omit<ComponentProps<typeof NumberField>, 'decimals'>) {
  return (
    <MoneyField currency={useTillCurrency()} {...useLineField()} {...field} {...nanWhenRefused(value, onChange)} />
  );
}
