import { type ComponentProps, type KeyboardEvent, use } from 'react';
import { LineKeysContext } from '#features/bayloft/kit/qty-input.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { QUANTITY_DECIMALS } from '#lib/typed-number.ts';
import { MoneyField, NumberField, nanWhenRefused } from '#ui/index.ts';

function useLineKeys() {
  const keys = use(LineKeysContext);
  return {
    labelAt: 'hidden',
    align: 'end',
    onKeyDown(event: KeyboardEvent): void {
      if (!keys || event.repeat || event.key !== 'Enter') return;
      event.preventDefault();
      keys.onEnter();
    },
  } as const;
}

/** Its value is NaN for a text that is no number. */
export function LineQuantity({ value, onChange, ...field }: ComponentProps<typeof NumberField>) {
  return (
    <NumberField
      placeholder="0"
      decimals={QUANTITY_DECIMALS}
      {...useLineKeys()}
      {...field}
      {...nanWhenRefused(value, onChange)}
    />
  );
}

/** Likewise. */
export function LineCost({ value, onChange, ...field }: ComponentProps<typeof MoneyField>) {
  return <MoneyField currency={useTillCurrency()} {...useLineKeys()} {...field} {...nanWhenRefused(value, onChange)} />;
}
