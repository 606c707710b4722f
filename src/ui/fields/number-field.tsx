import { useState } from 'react';
import { dollarsToCents, formatAmount, formatMoneyInput, getCurrencySymbol } from '#lib/money.ts';
import { TextField, type TextFieldProps } from './text-field.tsx';
import { caretAfterGrouping, cleanTypedNumber, typedNumberRefusal, typedNumberValue } from './typed-number.ts';

interface NumericProps extends Omit<TextFieldProps, 'value' | 'onChange'> {
  /** Null while the field is empty. */
  value: number | null;
  onChange(value: number | null): void;
}

/** Keeps what is being typed ("12.") for as long as it means the value; a value set from outside replaces it. */
function useDraft({ value, onChange, onBlur }: NumericProps, read: (text: string) => number | null) {
  const [draft, setDraft] = useState<string | null>(null);
  const handlers: Pick<TextFieldProps, 'onChange' | 'onBlur'> = {
    onChange(text) {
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

/**
 * A quantity, a count or a percentage; never negative. Anything else stays in the field with an error, and counts as
 * empty.
 */
export function NumberField({ decimals = 0, ...props }: NumericProps & { decimals?: number }) {
  const refusalOf = (text: string) => typedNumberRefusal(text, decimals);
  const read = (text: string) => (refusalOf(text) ? null : typedNumberValue(cleanTypedNumber(text, decimals)));
  const [draft, handlers] = useDraft(props, read);
  // `value` is what the owner made of the empty answer, which may be a default. Any other came from outside.
  const [refused, setRefused] = useState<{ text: string; value?: number | null } | null>(null);
  if (refused && refused.value !== props.value)
    setRefused(refused.value === undefined ? { ...refused, value: props.value } : null);
  return (
    <TextField
      inputMode={decimals > 0 ? 'decimal' : 'numeric'}
      selectOnFocus
      {...props}
      {...handlers}
      onChange={(text) => {
        setRefused(refusalOf(text) ? { text } : null);
        handlers.onChange(text);
      }}
      value={refused?.text ?? draft ?? String(props.value ?? '')}
      data-refused={refused ? '' : undefined}
      error={refused ? refusalOf(refused.text) : props.error}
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
  const [draft, handlers] = useDraft(props, readCents);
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
      onChange={(typed) => handlers.onChange(cleanTypedNumber(typed, 2))}
      onInput={({ currentTarget }) =>
        regroupInPlace(currentTarget, (typed) => formatMoneyInput(cleanTypedNumber(typed, 2)))
      }
      value={draft === null ? resting : formatMoneyInput(draft)}
    />
  );
}
