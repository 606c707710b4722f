import { withLocalDb } from '#db/connection.ts';
import { localDataEvents } from '#db/events.ts';
import { attempt } from '#lib/attempt.ts';
import { effectiveCartCustomerId, useCartStore } from '#stores/cart-store.ts';
import type { PartnerPricing } from '#stores/cart-types.ts';
import { setPartnerPricing } from './prices.ts';

/** A book that can't be read counts as none. */
export async function loadCustomerBook(storeId: string, customerId: string): Promise<PartnerPricing | null> {
  const book = await attempt('[PartnerPricing] Public prices apply:', async () => {
    const { loadPartnerPriceBookForCustomer } = await import('#services/catalog/partner-pricing.ts');
    return withLocalDb((db) => loadPartnerPriceBookForCustomer(db, { storeId, customerId }));
  });
  return book ?? null;
}

const BOOK_TABLES = ['partners', 'partner_members', 'partner_outlets', 'price_books', 'price_book_sell_options'];

let loading: Promise<void> = Promise.resolve();

/** Resolves once the cart has its customer's prices. Whoever charges or re-prices waits for it. */
export const partnerPricingSettled = (): Promise<void> => loading;

/** Keeps the cart on its customer's price book. Returns the function that stops it. */
export function startPartnerPricingSync(): () => void {
  let lastKey: string | undefined;
  let latest = 0;
  let isOutdated = false;
  function follow(): void {
    const { storeId, paymentProcessing } = useCartStore.getState();
    const customerId = effectiveCartCustomerId();
    const key = `${storeId ?? ''}|${customerId ?? ''}`;
    // A book that a sync has changed waits for a payment to end.
    if (key === lastKey && (!isOutdated || paymentProcessing)) return;
    isOutdated = false;
    lastKey = key;
    const request = ++latest;
    if (!storeId || !customerId) {
      setPartnerPricing(null);
      return;
    }
    loading = loadCustomerBook(storeId, customerId).then((book) => {
      if (request === latest) setPartnerPricing(book);
    });
  }
  const unsubscribe = useCartStore.subscribe(follow);
  const stopListening = localDataEvents.subscribe(({ tables }) => {
    isOutdated ||= tables.some((table) => BOOK_TABLES.includes(table));
    follow();
  });
  follow();
  return () => {
    stopListening();
    unsubscribe();
    latest++;
  };
}
