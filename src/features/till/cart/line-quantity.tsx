import { useState } from 'react';
import {
  formatSellQuantityValue,
  getMinSellQuantity,
  isPosFractionalQuantitySupported,
} from '#lib/trade/goods/sell-quantity.ts';
import { showWarningToast } from '#platform/toast.ts';
import { updateQuantity } from '#services/till/cart/quantities.ts';
import { readSellQuantity } from '#services/till/typed-quantity.ts';
import type { CartItem } from '#state/cart-types.ts';
import { TextField } from '#ui/index.ts';
import styles from './cart-lines.module.css';

interface LineQuantityFieldProps {
  line: CartItem;
  ceiling: number | null;
  /** For a field that was opened in place of the stepper. */
  onDone?(): void;
}

/** The cart follows the typing, except below the minimum: the "0" on the way to "0.5" must remove nothing. */
export function LineQuantityField({ line, ceiling, onDone }: LineQuantityFieldProps) {
  /** Both hold only while the line has the quantity that they were made at. */
  const [draft, setDraft] = useState<{ at: number; text?: string; error?: string } | null>(null);
  if (draft && draft.at !== line.quantity) setDraft(null);
  const text = draft?.text ?? formatSellQuantityValue(line.quantity);

  function read(typed: string) {
    const { value: quantity, refusal } = readSellQuantity(typed, line);
    const isOver = quantity !== null && ceiling !== null && quantity > ceiling;
    const isUnder = quantity !== null && quantity < getMinSellQuantity(line);
    return { quantity, isUnder, error: isOver ? `Max ${formatSellQuantityValue(ceiling)}` : refusal };
  }

  function type(typed: string): void {
    const { quantity, isUnder, error } = read(typed);
    const counts = quantity !== null && !isUnder;
    setDraft({ at: line.quantity, text: typed, error: error ?? (counts ? undefined : draft?.error) });
    if (counts && !error) updateQuantity(line.id, quantity);
  }

  function commit(): void {
    if (draft?.text !== undefined) {
      const { quantity, isUnder, error } = read(draft.text);
      setDraft(error ? { at: line.quantity, error } : null);
      if (quantity !== null && !error) updateQuantity(line.id, isUnder ? 0 : quantity);
      // Its error goes with the field, and the cart may hold what was typed on the way: the 2 of a 25.
      if (error && onDone)
        showWarningToast(`${error}. ${line.name} stays at ${formatSellQuantityValue(line.quantity)}.`);
    }
    onDone?.();
  }

  return (
    <div className={styles.field}>
      <TextField
        label="Qty"
        labelAt="hidden"
        aria-label={`Qty ${line.name}`}
        inputMode={isPosFractionalQuantitySupported(line) ? 'decimal' : 'numeric'}
        enterKeyHint="done"
        autoComplete="off"
        autoFocus={onDone !== undefined}
        selectOnFocus
        value={text}
        error={draft?.error}
        onChange={type}
        onBlur={commit}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          event.stopPropagation();
          event.currentTarget.blur();
        }}
      />
    </div>
  );
}
