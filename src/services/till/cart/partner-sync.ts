import { withLocalDb } from '#db/connection.ts';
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

let loading: Promise<void> = Promise.resolve();

/** Resolves once the cart has its customer's prices. Whoever charges or re-prices waits for it. */
export const partnerPricingSettled = (): Promise<void> => loading;

/** Keeps the cart on its customer's price book. Returns the function that stops it. */
export function startPartnerPricingSync(): () => void {
  let lastKey: string | undefined;
  let latest = 0;
  function follow(): void {
    const { storeId } = useCartStore.getState();
    const customerId = effectiveCartCustomerId();
    const key = `${storeId ?? ''}|${customerId ?? ''}`;
    if (key === lastKey) return;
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
  follow();
  return () => {
    unsubscribe();
    latest++;
  };
}
