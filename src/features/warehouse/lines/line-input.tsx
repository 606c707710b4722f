import type { ComponentProps } from 'react';
import { useLineEnter } from '#features/bayloft/kit/qty-input.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { QUANTITY_DECIMALS } from '#lib/typed-number.ts';
import { MoneyField, NumberField, nanWhenRefused } from '#ui/index.ts';

const useLineField = () => ({ labelAt: 'hidden', align: 'end', onKeyDown: useLineEnter() }) as const;

/** Its value is NaN for a text that is no number. */
export function LineQuantity({ value, onChange, ...field }: ComponentProps<typeof NumberField>) {
  return (
    <NumberField
      placeholder="0"
      decimals={QUANTITY_DECIMALS}
      {...useLineField()}
      {...field}
      {...nanWhenRefused(value, onChange)}
    />
  );
}

/** Likewise. */
export function LineCost({ value, onChange, ...field }: ComponentProps<typeof MoneyField>) {
  return (
    <MoneyField currency={useTillCurrency()} {...useLineField()} {...field} {...nanWhenRefused(value, onChange)} />
  );
}
