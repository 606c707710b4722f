import { useEffect } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { showInfoToast } from '#platform/toast.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { useCartStore } from '#stores/cart-store.ts';

/** Tells the cashier when prices in the cart change by themselves. */
export function usePriceUpdateToast(): void {
  useEffect(
    () =>
      useCartStore.subscribe(({ priceUpdateNotice: notice, items }, before) => {
        if (!notice || notice.seq === before.priceUpdateNotice?.seq) return;
        const oldPrices = new Map(before.items.map((line) => [line.id, line.price_cents]));
        const [line, another] = items.filter(({ id, price_cents }) => oldPrices.get(id) !== price_cents);
        const currency = useAuthStore.getState().selectedStore?.currency_code;
        showInfoToast(
          line && !another
            ? `${line.name} is now ${formatCurrency(line.price_cents, currency)}`
            : `${counted(notice.count, 'price')} in the cart changed`,
        );
      }),
    [],
  );
}
