// How the manager's changes to a van go out.

import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { errorMessage } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { apiErrorMessage } from '#services/cloud/api-error.ts';
import { fieldStockTransferHref } from '#services/field/van/field-stock-api.ts';
import { fieldStockQuestion, isFieldStockConfirmError } from '#services/inventory/field-stock-api.ts';
import { getFloorLocationId } from '#services/inventory/locations.ts';
import { vanInventoriesQuery } from '#services/merchant/queries.ts';
import { enterOutlet } from '#services/outlets/entry/enter-outlet.ts';
import { deviceWallHref } from '#services/outlets/entry/post-entry.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import { confirm, showInfo } from '#ui/index.ts';

/** Tells of a failure, and reads the list again in any case. True when the change was made. */
export async function changeVan(write: () => Promise<unknown>): Promise<boolean> {
  try {
    // Only a result of exactly `false` counts as not made, which is how a declined question
    // arrives here. A write that resolves to nothing is a success.
    return (await write()) !== false;
  } catch (error) {
    showInfo('Van Inventory', apiErrorMessage(error, 'Request failed.'));
    return false;
  } finally {
    // Awaited before the result reaches the caller, so a sheet closes only after the list has been
    // read again.
    await refreshQueries(vanInventoriesQuery);
  }
}

/** The same for a change that the cloud may want confirmed. */
export const changeVanAsking = (write: (agreed: { confirm_in_use?: boolean }) => Promise<unknown>): Promise<boolean> =>
  changeVan(async () => {
    try {
      // The first attempt goes out without consent; only the cloud's answer decides whether there
      // is a question to ask.
      return await write({});
    } catch (error) {
      // Any other error goes on to `changeVan`, which shows it.
      if (!isFieldStockConfirmError(error)) throw error;
      const agrees = await confirm('Van Inventory', fieldStockQuestion(error), { confirmText: 'Continue' });
      // Declining gives `false` and no error notice. The second write is outside the inner `try`,
      // so if it fails too, the user is told and not asked again.
      return agrees && write({ confirm_in_use: true });
    }
  });

/**
 * With an empty cart there is nothing to lose, so the switch goes ahead without a question.
 */
const agreesToSwitch = async (): Promise<boolean> =>
  useCartStore.getState().items.length === 0 ||
  confirm('A sale is open', 'This Van Inventory is at another outlet. Switching to it empties the cart.', {
    confirmText: 'Switch outlet',
    destructive: true,
  });

export type VanMove = 'stock-up' | 'return';

/** Stock is moved in the open outlet, so the van's is opened first. */
export async function openVanTransfer(storeId: string, fieldStockLocationId: string, kind: VanMove): Promise<void> {
  const { selectedStore, user } = useAuthStore.getState();
  try {
    if (selectedStore?.id !== storeId) {
      // Declining leaves the outlet and the cart as they are, and no page opens.
      if (!(await agreesToSwitch())) return;
      const { deviceRequiresAuth } = await enterOutlet({ storeId, userId: user?.id });
      // The device has to pass its wall first, so the transfer is not opened in this call.
      if (deviceRequiresAuth) return router.push(deviceWallHref(storeId));
    }
    // Asked for only when the right outlet is open. If this or the entry throws, the notice below
    // appears and nothing is pushed.
    const floorLocationId = await getFloorLocationId(storeId);
    router.push(fieldStockTransferHref({ kind, fieldStockLocationId, floorLocationId }));
  } catch (error) {
    const fallback = 'Could not open Transfer. Sync the outlet if floor stock is missing.';
    showInfo('Transfer', errorMessage(error, fallback));
  }
}
