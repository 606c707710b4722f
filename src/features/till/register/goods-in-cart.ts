// What the goods show of the cart. They follow it by a frame, as the cashier looks for the new line and the total first.
import { create } from 'zustand';
import { afterFrame } from '#lib/async.ts';
import { useCartStore } from '#state/cart-store.ts';
import type { CartItem } from '#state/cart-types.ts';

export const useGoodsInCart = create<readonly CartItem[]>(() => useCartStore.getState().items);

const catchUp = (): void => useGoodsInCart.setState(useCartStore.getState().items, true);

useCartStore.subscribe(({ items }, before) => {
  if (items !== before.items) afterFrame(catchUp);
});
