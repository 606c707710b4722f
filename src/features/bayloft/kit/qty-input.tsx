import { createContext, type KeyboardEvent, use } from 'react';
import { readNumber, typingOf } from '#lib/typed-number.ts';
import { recordMeaningfulActivity } from '#services/auth/session/activity.ts';
import { nanWhenRefused, useTypedNumber } from '#ui/index.ts';
import styles from './packs.module.css';

/** Where one goes from a quantity: with Enter to the next product, and with a scan to that product's line. */
export const LineKeysContext = createContext<{ onEnter(): void; onScan(code: string): void } | null>(null);

/** The next pack of the same goods: 9 crates, and 22 bottles. */
function nextPack({ currentTarget }: KeyboardEvent): HTMLElement | undefined {
  const packs = currentTarget.closest('li[data-line], ul')?.querySelectorAll<HTMLElement>('[data-qty]');
  return [...(packs ?? [])].find((_, place, all) => all[place - 1] === currentTarget);
}

/** Enter in a quantity goes there, once all packs of the goods are through. */
export function useLineEnter() {
  const keys = use(LineKeysContext);
  return (event: KeyboardEvent): void => {
    if (!keys || event.repeat || event.key !== 'Enter') return;
    event.preventDefault();
    const next = nextPack(event);
    if (next) next.focus();
    else keys.onEnter();
  };
}

interface QtyInputProps {
  /** NaN for a text that is no number. */
  value: number;
  onChange(count: number): void;
  accessibilityLabel: string;
  /** Sold in parts. */
  fractional?: boolean;
  blankWhenZero?: boolean;
  invalid?: boolean;
}

/** The count of one pack. A part of a pack that is not sold in parts is for the paper to refuse. */
export function QtyInput({ value, onChange, accessibilityLabel, fractional, blankWhenZero, invalid }: QtyInputProps) {
  const onKeyDown = useLineEnter();
  const typing = useTypedNumber(
    nanWhenRefused(value, (count) => onChange(count ?? 0)),
    (text) => readNumber(text, typingOf(fractional === true)),
  );
  const resting = blankWhenZero && value === 0 ? '' : String(value);

  return (
    <>
      <input
        data-qty
        className={styles.count}
        aria-label={accessibilityLabel}
        aria-invalid={invalid || undefined}
        inputMode={fractional ? 'decimal' : 'numeric'}
        autoComplete="off"
        placeholder="0"
        value={typing.text ?? resting}
        // Not `onChange`, which is silent where the same number is typed again: 4 cartons on record, 4 counted.
        onInput={(event) => {
          typing.type(event.currentTarget.value);
          recordMeaningfulActivity();
        }}
        onKeyDown={onKeyDown}
        onFocus={(event) => event.target.select()}
        onBlur={typing.onBlur}
      />
      {typing.refusal && (
        <small role="alert" className={styles.refusal}>
          {typing.refusal}
        </small>
      )}
    </>
  );
}
