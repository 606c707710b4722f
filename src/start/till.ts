import { authHooks } from '#services/auth/hooks.ts';
import { desktopHooks } from '#services/desktop/hooks.ts';
import { guardOpenSales } from '#services/desktop/pending-sale.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { engineHooks } from '#services/sync/engine/hooks.ts';
import { startPartnerPricingSync } from '#services/till/cart/partner-sync.ts';
import { repointLiveCartAndParked } from '#services/till/session/customer-merge.ts';
import { bindTillToStore, followTillOwner, releaseTill } from '#services/till/session/ownership.ts';
import { flushTillPersist, watchTillStorage } from '#services/till/session/persistence.ts';
import { useCartStore } from '#stores/cart-store.ts';

export function wireTill(): void {
  const cart = useCartStore.getState;
  authHooks.hang({
    releaseTill: async (end) => releaseTill(end),
    tillStoreId: async () => cart().storeId,
    bindTillToStore: async (storeId) => bindTillToStore(storeId),
  });
  desktopHooks.hang({ flushTillPersist: async () => flushTillPersist() });
  outboxHooks.hang({ repointLiveCartAndParked });
  engineHooks.hang({ cartHasItems: () => cart().items.length > 0 });
  followTillOwner();
  watchTillStorage();
  guardOpenSales();
  startPartnerPricingSync();
}
