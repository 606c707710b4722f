import { type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { useCartStore } from '#state/cart-store.ts';
import { useParkedTillStore } from '#state/parked-till-store.ts';
import { SearchField } from '#ui/index.ts';
import { stepCurrentLine } from '../cart/current-line.ts';
import { useTypingGoesTo } from '../shortcuts/typing.ts';
import { useShortcut, useShortcutLabel } from '../shortcuts/use-shortcut.ts';

interface ProductSearchProps {
  value: string;
  onChange(text: string): void;
  /** An arrow key moves through what was found. */
  onMove(by: number): void;
  /** Enter; with Shift the cashier wants to choose the unit. */
  onPick(chooseUnit: boolean): void;
}

const MOVES: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

/** No name begins with these keys, so in an empty field they change the quantity of the last line added. */
const STEPS: Record<string, -1 | 1> = { '+': 1, '-': -1 };

/** The next customer begins with all the goods in sight. On a phone the sale ends on the cart's own page. */
function useClearedByNextSale(clear: () => void): void {
  const saleId = useCartStore((cart) => cart.saleId);
  const searchedFor = useRef(saleId);
  useLayoutEffect(() => {
    const before = searchedFor.current;
    searchedFor.current = saleId;
    if (!before || before === saleId) return;
    // Whoever pauses a sale may be searching for the next customer already.
    const isPaused = useParkedTillStore.getState().sessions.some(({ cart }) => cart.saleId === before);
    if (!isPaused) clear();
  });
}

export function ProductSearch({ value, onChange, onMove, onPick }: ProductSearchProps) {
  const field = useRef<HTMLInputElement>(null);
  function focus() {
    field.current?.focus();
    field.current?.select();
  }
  useClearedByNextSale(() => onChange(''));
  useShortcut('focusSearch', focus, { waitForScan: false });
  useTypingGoesTo(field, onChange);
  // In an empty field Escape drops the focus, so that the sale's shortcuts work again.
  useShortcut('clearSearchOrBack', () => (value ? onChange('') : field.current?.blur()));

  function onKeyDown(event: KeyboardEvent) {
    const move = MOVES[event.key];
    const step = value || event.ctrlKey || event.metaKey ? undefined : STEPS[event.key];
    if (move || step) event.preventDefault();
    if (move) onMove(move);
    if (step && !event.repeat) stepCurrentLine(step);
    if (event.key === 'Enter' && !event.repeat && !event.nativeEvent.isComposing) onPick(event.shiftKey);
  }

  return (
    <SearchField
      ref={field}
      label="Search products"
      placeholder="Search or scan"
      keyHint={useShortcutLabel('focusSearch')}
      value={value}
      onChange={onChange}
      onKeyDown={onKeyDown}
    />
  );
}
