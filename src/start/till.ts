/*
 * Hangs what auth, the outbox and the platform need of the till, then starts the watchers of its
 * owner, its storage, the outlet of other tabs and open sales. The hooks come first, so that the
 * watchers find them.
 */
import { platformHooks } from '#platform/hooks.ts';
import { authHooks } from '#services/auth/hooks.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { goodsWithCode } from '#services/till/register/goods-codes.ts';
import { repointLiveCartAndParked } from '#services/till/session/customer-merge.ts';
import { followOutletOfOtherTabs } from '#services/till/session/outlet-of-tabs.ts';
import { bindTillToStore, followTillOwner, releaseTill } from '#services/till/session/ownership.ts';
import { guardOpenSales } from '#services/till/session/pending-sale.ts';
import { watchTillStorage } from '#services/till/session/persistence.ts';

export function wireTill(): void {
  authHooks.hang({
    releaseTill: async (end) => releaseTill(end),
    bindTillToStore: async (storeId) => bindTillToStore(storeId),
    // When the wait is given up, the rejection becomes a warning and the hook still resolves, so
    // its caller goes on.
    async untilServed() {
      const { untilNobodyIsServed } = await import('#features/till/until-nobody-is-served.ts');
      await untilNobodyIsServed(() => true).catch(() => console.warn('[Till] Somebody was served all the time'));
    },
  });
  outboxHooks.hang({ repointLiveCartAndParked });
  platformHooks.hang({ goodsWithCode });
  followTillOwner();
  watchTillStorage();
  followOutletOfOtherTabs();
  guardOpenSales();
}
