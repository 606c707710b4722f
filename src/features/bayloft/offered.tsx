// Offered to callers to come: an amount in cedis, as Bayloft's papers hold them.
import { centsToDollars, dollarsToCents } from '#lib/money.ts';
import { type FieldProps, MoneyField } from '#ui/index.ts';

interface MoneyInputProps extends FieldProps {
  /** Cedis. */
  value: number;
  onChange(ghs: number): void;
  blankWhenZero?: boolean;
}

export function MoneyInput({ value, onChange, blankWhenZero, ...field }: MoneyInputProps) {
  const cents = Number.isFinite(value) ? dollarsToCents(value) : 0;
  return (
    <MoneyField
      {...field}
      currency="GHS"
      value={blankWhenZero && cents === 0 ? null : cents}
      onChange={(typed) => onChange(centsToDollars(typed ?? 0))}
    />
  );
}
