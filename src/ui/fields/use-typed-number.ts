import { type FocusEvent, useState } from 'react';
import { plainAmount } from '#lib/money.ts';
import { readMoney, type TypedNumber, UNREADABLE } from '#lib/typed-number.ts';
import { firstNumber } from '#lib/values.ts';

interface Owner {
  /** Null while the field is empty. NaN for a text that was refused, which is shown anew as "?". */
  value: number | null;
  onChange(value: number | null, refusal?: string): void;
  onBlur?(event: FocusEvent<HTMLInputElement>): void;
}

/** For an owner that refuses the whole paper for a text that is no number: its value is NaN meanwhile. */
export const nanWhenRefused = (value: number | null, onChange: (value: number | null) => void): Owner => ({
  value,
  onChange: (typed, refusal) => onChange(refusal ? Number.NaN : typed),
});

/** For a form that keeps an amount as its text, "12.50". */
export const moneyAsText = (text: string, onChange: (text: string) => void): Owner => ({
  value: text === UNREADABLE ? Number.NaN : readMoney(text).value,
  onChange: (cents, refusal) => onChange(refusal ? UNREADABLE : cents === null ? '' : plainAmount(cents)),
});

/** Likewise for a number. */
export const numberAsText = (text: string, onChange: (text: string) => void): Owner => ({
  value: text === UNREADABLE ? Number.NaN : firstNumber(text),
  onChange: (number, refusal) => onChange(refusal ? UNREADABLE : String(number ?? '')),
});

interface Draft {
  text: string;
  /** What the owner made of the empty answer to a refused text, which may be a default. */
  owned?: number | null;
}

/**
 * Keeps what is being typed ("12.") for as long as it means the value; a value set from outside replaces it. A refused
 * text stays in the field with its reason, and counts as empty.
 */
export function useTypedNumber({ value, onChange, onBlur }: Owner, read: (text: string) => TypedNumber) {
  const [draft, setDraft] = useState<Draft | null>(null);
  const { value: typed = null, refusal } = draft ? read(draft.text) : {};
  if (draft && refusal && !Object.is(draft.owned, value))
    setDraft(draft.owned === undefined ? { ...draft, owned: value } : null);
  const stands = draft && (refusal || (typed ?? 0) === (value ?? 0));
  const text = stands ? draft.text : Number.isNaN(value) ? UNREADABLE : null;
  return {
    /** Null while the field shows its value. */
    text,
    refusal: text === null ? undefined : read(text).refusal,
    type(text: string): void {
      setDraft({ text });
      const { value, refusal } = read(text);
      onChange(value, refusal);
    },
    onBlur(event: FocusEvent<HTMLInputElement>): void {
      if (!refusal) setDraft(null);
      onBlur?.(event);
    },
  };
}
