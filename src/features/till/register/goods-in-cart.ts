// What the goods show of the cart. They follow it by a frame, as the cashier looks for the new line and the total first.
import { create } from 'zustand';
import { useCartStore } from '#stores/cart-store.ts';
import type { CartItem } from '#stores/cart-types.ts';

/** A page that is covered or busy may draw no frame for long. */
const LONGEST_WAIT_MS = 100;

export const useGoodsInCart = create<readonly CartItem[]>(() => useCartStore.getState().items);

const catchUp = (): void => useGoodsInCart.setState(useCartStore.getState().items, true);

useCartStore.subscribe(({ items }, before) => {
  if (items === before.items) return;
  requestAnimationFrame(() => setTimeout(catchUp));
  setTimeout(catchUp, LONGEST_WAIT_MS);
});
