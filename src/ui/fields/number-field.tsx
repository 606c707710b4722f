import { useState } from 'react';
import { dollarsToCents, formatAmount, formatMoneyInput, getCurrencySymbol } from '#lib/money.ts';
import { TextField, type TextFieldProps } from './text-field.tsx';
import { caretAfterGrouping, cleanTypedNumber, typedNumberValue } from './typed-number.ts';

interface NumericProps extends Omit<TextFieldProps, 'value' | 'onChange'> {
  /** Null while the field is empty. */
  value: number | null;
  onChange(value: number | null): void;
}

/** Keeps what is being typed ("12.") for as long as it means the value; a value set from outside replaces it. */
function useDraft({ value, onChange, onBlur }: NumericProps, decimals: number, read: (text: string) => number | null) {
  const [draft, setDraft] = useState<string | null>(null);
  const handlers: Pick<TextFieldProps, 'onChange' | 'onBlur'> = {
    onChange(typed) {
      // The point stays even where whole numbers are asked for: without it "2.5" would read 25.
      const text = decimals > 0 ? cleanTypedNumber(typed, decimals) : cleanTypedNumber(typed, 1).replace(/\.\d/, '.');
      setDraft(text);
      onChange(read(text));
    },
    onBlur(event) {
      setDraft(null);
      onBlur?.(event);
    },
  };
  return [draft !== null && (read(draft) ?? 0) === (value ?? 0) ? draft : null, handlers] as const;
}

/** A quantity, a count or a percentage; never negative. */
export function NumberField({ decimals = 0, ...props }: NumericProps & { decimals?: number }) {
  const [draft, handlers] = useDraft(props, decimals, typedNumberValue);
  return (
    <TextField
      inputMode={decimals > 0 ? 'decimal' : 'numeric'}
      selectOnFocus
      {...props}
      {...handlers}
      value={draft ?? String(props.value ?? '')}
    />
  );
}

function readCents(text: string): number | null {
  const major = typedNumberValue(text);
  return major === null ? null : dollarsToCents(major);
}

/** Regroups the text before React does, which would throw the caret to the end. */
export function regroupInPlace(input: HTMLInputElement, group: (typed: string) => string): void {
  const formatted = group(input.value);
  const caret = caretAfterGrouping(input.value, input.selectionStart ?? input.value.length, formatted);
  input.value = formatted;
  input.setSelectionRange(caret, caret);
}

/** An amount in cents; never negative. */
export function MoneyField({ currency, ...props }: NumericProps & { currency?: string | null }) {
  const [draft, handlers] = useDraft(props, 2, readCents);
  const resting = props.value === null ? '' : formatAmount(props.value);
  return (
    <TextField
      inputMode="decimal"
      placeholder="0.00"
      prefix={getCurrencySymbol(currency)}
      align="end"
      selectOnFocus
      {...props}
      {...handlers}
      onInput={({ currentTarget }) =>
        regroupInPlace(currentTarget, (typed) => formatMoneyInput(cleanTypedNumber(typed, 2)))
      }
      value={draft === null ? resting : formatMoneyInput(draft)}
    />
  );
}
