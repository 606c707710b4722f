/*
 * Fits the shared number and money fields to table cells, with hidden labels and arrow-key props.
 * The key helper works on text, so values are turned to text for it and parsed again on the way
 * back.
 */
import { typedCents } from '#services/catalog/units/typed-amounts.ts';
import { formatCents } from '#services/catalog/units/unit-economics.ts';
import { MoneyField, NumberField } from '#ui/index.ts';
import { MONEY_STEPS, numericArrowKeyProps } from './amount-field.tsx';

interface CellProps<Value> {
  label: string;
  value: Value;
  disabled?: boolean;
  onChange(value: Value): void;
}

export function TierQuantityField(props: CellProps<number | null> & { placeholder?: string; onBlur?(): void }) {
  const keys = numericArrowKeyProps(props.value ?? '', (text) => props.onChange(Number(text)), props);
  return <NumberField labelAt="hidden" size="sm" align="end" {...props} {...keys} />;
}

/** An empty field is no price, never a price of 0. */
export function TierPriceField({ value, onChange, ...field }: CellProps<number> & { prefix: string | undefined }) {
  // Null from the field or from `typedCents` becomes NaN, which fits the numeric `value` and stays
  // distinct from a real price of 0. On the way in, NaN is turned back into null.
  const change = (cents: number | null) => onChange(cents ?? Number.NaN);
  const keys = numericArrowKeyProps(formatCents(value), (text) => change(typedCents(text)), {
    ...MONEY_STEPS,
    disabled: field.disabled,
  });
  return (
    <MoneyField
      labelAt="hidden"
      size="sm"
      {...field}
      {...keys}
      value={Number.isNaN(value) ? null : value}
      onChange={change}
    />
  );
}
