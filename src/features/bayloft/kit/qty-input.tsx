import { createContext, type KeyboardEvent, use, useState } from 'react';
import { recordMeaningfulActivity } from '#services/auth/session/activity.ts';
import { sanitizeQuantityInput } from '#services/till/typed-quantity.ts';
import styles from './packs.module.css';

/** Where one goes from a quantity: with Enter to the next product, and with a scan to that product's line. */
export const LineKeysContext = createContext<{ onEnter(): void; onScan(code: string): void } | null>(null);

interface QtyInputProps {
  value: number;
  onChange(count: number): void;
  accessibilityLabel: string;
  /** Takes one decimal point. */
  fractional?: boolean;
  blankWhenZero?: boolean;
  invalid?: boolean;
}

/** The count of one pack. */
export function QtyInput({ value, onChange, accessibilityLabel, fractional, blankWhenZero, invalid }: QtyInputProps) {
  const keys = use(LineKeysContext);
  const [draft, setDraft] = useState<string | null>(null);
  const resting = blankWhenZero && value === 0 ? '' : String(value);
  const text = draft !== null && (Number(draft) || 0) === value ? draft : resting;

  function type(typed: string): void {
    // A point that stands there already is kept: correcting 2.5 to 2.7 must not make 27.
    const kept = sanitizeQuantityInput(fractional || text.includes('.') ? typed : typed.replaceAll('.', ''), true);
    const next = kept.replace(/^0+(?=\d)/, '').slice(0, 15);
    setDraft(next);
    onChange(Number(next) || 0);
    recordMeaningfulActivity();
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (!keys || event.repeat || event.key !== 'Enter') return;
    event.preventDefault();
    keys.onEnter();
  }

  return (
    <input
      data-qty
      className={styles.count}
      aria-label={accessibilityLabel}
      aria-invalid={invalid || undefined}
      inputMode={fractional ? 'decimal' : 'numeric'}
      autoComplete="off"
      placeholder="0"
      value={text}
      onChange={(event) => type(event.target.value)}
      onKeyDown={onKeyDown}
      onFocus={(event) => event.target.select()}
      onBlur={() => setDraft(null)}
    />
  );
}
