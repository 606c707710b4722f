// The cart's lines as of the last frame, for all that can wait for the next one: the cashier looks for the new line's name
// and price and for the total first. The marks on the goods follow, and the new line's buttons.
import { create } from 'zustand';
import { afterFrame } from '#lib/async.ts';
import { useCartStore } from '#state/cart-store.ts';
import type { CartItem } from '#state/cart-types.ts';

export const useSettledLines = create<readonly CartItem[]>(() => useCartStore.getState().items);

const catchUp = (): void => useSettledLines.setState(useCartStore.getState().items, true);

useCartStore.subscribe(({ items }, before) => {
  if (items !== before.items) afterFrame(catchUp);
});
