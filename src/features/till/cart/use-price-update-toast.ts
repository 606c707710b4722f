import { useEffect } from 'react';
import { counted } from '#lib/quantity.ts';
import { showInfoToast } from '#platform/toast.ts';
import { useCartStore } from '#stores/cart-store.ts';

/** Tells the cashier when prices in the cart change by themselves. */
export function usePriceUpdateToast(): void {
  useEffect(
    () =>
      useCartStore.subscribe(({ priceUpdateNotice: notice }, before) => {
        if (!notice || notice.seq === before.priceUpdateNotice?.seq) return;
        showInfoToast(`${counted(notice.count, 'price')} in the cart changed`);
      }),
    [],
  );
}
