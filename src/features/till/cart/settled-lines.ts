// The cart's lines as of the last frame, for all that can wait for the next one: the cashier looks for the new line's name
// and price and for the total first. The marks on the goods and lines follow, their number, and the new line's buttons.
import { create } from 'zustand';
import { afterFrame } from '#lib/async.ts';
import { useCartStore } from '#state/cart-store.ts';
import type { CartItem } from '#state/cart-types.ts';
import { currentLineOf, useCurrentLineId } from './current-line.ts';

export const useSettledLines = create<readonly CartItem[]>(() => useCartStore.getState().items);

const currentLine = () => currentLineOf(useCartStore.getState().items) ?? null;

/** The current line, as it is marked. */
export const useMarkedLine = create<CartItem | null>(currentLine);

function catchUp(): void {
  useSettledLines.setState(useCartStore.getState().items, true);
  useMarkedLine.setState(currentLine(), true);
}

useCurrentLineId.subscribe(() => afterFrame(catchUp));
useCartStore.subscribe(({ items }, before) => {
  if (items !== before.items) afterFrame(catchUp);
});
