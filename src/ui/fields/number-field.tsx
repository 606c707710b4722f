import { formatAmount, getCurrencySymbol } from '#lib/money.ts';
import { readMoney, readNumber } from '#lib/typed-number.ts';
import { groupTyped, typedMoney } from './money-typing.ts';
import { TextField, type TextFieldProps } from './text-field.tsx';
import { useTypedNumber } from './use-typed-number.ts';

interface NumericProps extends Omit<TextFieldProps, 'value' | 'onChange'> {
  /** Null while the field is empty. */
  value: number | null;
  /** Null with the reason while the text is refused. */
  onChange(value: number | null, refusal?: string): void;
}

const refusedProps = (refusal: string | undefined, error: TextFieldProps['error']) => ({
  'data-refused': refusal ? '' : undefined,
  error: refusal ?? error,
});

interface NumberFieldProps extends NumericProps {
  /** How many may be typed; none by default. */
  decimals?: number;
  /** A change, which may be negative. */
  signed?: boolean;
  /** What is counted comes whole, also where decimals may be typed. */
  whole?: boolean;
}

/** A quantity, a count or a percentage. Anything else stays in the field, and counts as empty. */
export function NumberField({ decimals = 0, signed, whole, ...props }: NumberFieldProps) {
  const { text, refusal, type, onBlur } = useTypedNumber(props, (text) =>
    readNumber(text, { decimals, signed, whole }),
  );
  return (
    <TextField
      // The number pad of a phone has no minus.
      inputMode={signed ? 'text' : decimals > 0 ? 'decimal' : 'numeric'}
      selectOnFocus
      {...props}
      {...refusedProps(refusal, props.error)}
      value={text ?? String(props.value ?? '')}
      onChange={(text) => type(text)}
      onBlur={onBlur}
    />
  );
}

/** With its sign before it, or with whatever stands in that place. */
type MoneyFieldProps = NumericProps &
  ({ currency: string } | { currency?: undefined; prefix: TextFieldProps['prefix'] });

/** An amount in cents; never negative. */
export function MoneyField({ currency, ...props }: MoneyFieldProps) {
  const { text, refusal, type, onBlur } = useTypedNumber(props, readMoney);
  const resting = props.value === null ? '' : formatAmount(props.value);
  return (
    <TextField
      data-money
      inputMode="decimal"
      placeholder="0.00"
      prefix={currency === undefined ? undefined : getCurrencySymbol(currency)}
      align="end"
      selectOnFocus
      {...props}
      {...refusedProps(refusal, props.error)}
      value={text === null ? resting : groupTyped(text)}
      onChange={(typed, event) => type(event ? typedMoney(event, text ?? '') : typed)}
      onBlur={onBlur}
    />
  );
}
