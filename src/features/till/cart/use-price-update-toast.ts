/*
 * Listens to the cart store while mounted and turns each new price notice into one toast. The
 * state before and after the update are compared line by line to find what changed. One changed
 * line is named with its new price; otherwise the toast gives a number.
 */
import { useEffect } from 'react';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { showInfoToast } from '#platform/toast.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';

/** Tells the cashier when prices in the cart change by themselves. */
export function usePriceUpdateToast(): void {
  useEffect(
    () =>
      useCartStore.subscribe(({ priceUpdateNotice: notice, items }, before) => {
        // The notice stays in the store while other things change, so its `seq` tells a new one
        // from one already told.
        if (!notice || notice.seq === before.priceUpdateNotice?.seq) return;
        const oldPrices = new Map(before.items.map((line) => [line.id, line.price_cents]));
        // The old prices come from the same store update as the notice, so both must be set
        // together. A line without an old price counts as changed.
        const changed = items.filter(({ id, price_cents }) => oldPrices.get(id) !== price_cents);
        // A partner's price holds also where an offer would cost its member less.
        const dearer = changed.filter(
          ({ id, price_cents, price_source }) =>
            price_source === 'price_book' && price_cents > (oldPrices.get(id) ?? price_cents),
        );
        const [line, another] = changed;
        const currency = knownCurrency(useAuthStore.getState().selectedStore?.currency_code);
        const money = (cents = 0) => formatCurrency(cents, currency);
        if (line && !another) {
          // `dearer` is drawn from `changed`, so here it can only hold this very line.
          const rise = dearer.length > 0 ? `, up from ${money(oldPrices.get(line.id))}: the partner's price holds` : '';
          return showInfoToast(`${line.name} is now ${money(line.price_cents)}${rise}`);
        }
        const rises = dearer.length > 0 ? `, ${dearer.length} of them up to the partner's price` : '';
        showInfoToast(`${counted(notice.count, 'price')} in the cart changed${rises}`);
      }),
    [],
  );
}
