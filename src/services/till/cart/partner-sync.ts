import { createFollower } from '#db/following.ts';
import { attempt } from '#lib/attempt.ts';
import { HOUR_MS, MINUTE_MS, nowMs } from '#lib/time.ts';
import { effectiveCartCustomerId, useCartStore } from '#state/cart-store.ts';
import type { PartnerPricing } from '#state/cart-types.ts';
import { setPartnerPricing } from './prices.ts';
import { isPaymentUnderWay } from './standing.ts';

// Every sale changes `products`, and one that is gone is not sold at any price.
const books = createFollower(['products']);

/** A book that can't be read counts as none. */
export async function loadCustomerBook(storeId: string, customerId: string): Promise<PartnerPricing | null> {
  const book = await attempt('[PartnerPricing] Public prices apply:', async () => {
    const { loadPartnerPriceBookForCustomer } = await import('#services/catalog/partner-pricing.ts');
    return books.read((db) => loadPartnerPriceBookForCustomer(db, { storeId, customerId }));
  });
  return book ?? null;
}

const hourNow = () => Math.floor(nowMs() / HOUR_MS);

let loading: Promise<void> = Promise.resolve();

/** Resolves once the cart has its customer's prices. Whoever charges or re-prices waits for it. */
export const partnerPricingSettled = (): Promise<void> => loading;

/** Keeps the cart on its customer's price book. Returns the function that stops it. */
export function startPartnerPricingSync(): () => void {
  let lastKey: string | undefined;
  let latest = 0;
  let isOutdated = false;
  // Books begin and end at the outlet's midnight, which is on the hour everywhere that tills stand.
  let readInHour = hourNow();
  function follow(): void {
    isOutdated ||= hourNow() !== readInHour;
    const { storeId } = useCartStore.getState();
    const customerId = effectiveCartCustomerId();
    const key = `${storeId ?? ''}|${customerId ?? ''}`;
    // A book that a sync or the day has changed waits for a payment to end.
    if (key === lastKey && (!isOutdated || isPaymentUnderWay())) return;
    isOutdated = false;
    readInHour = hourNow();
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
  const stopListening = books.changed.subscribe(() => {
    isOutdated = true;
    follow();
  });
  follow();
  const timer = setInterval(follow, MINUTE_MS);
  return () => {
    clearInterval(timer);
    stopListening();
    unsubscribe();
    latest++;
  };
}
