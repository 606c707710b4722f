/*
 * Runs edits to a delivery and reports their outcome as a toast. An edit is an async function that
 * resolves to its success text; changing who pays and marking the fee collected are both such
 * edits and share one busy flag.
 */
import { showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { setDeliverySettlement } from '#services/sales/fulfillment/delivery/delivery-edits.ts';
import type { DeliverySettlement } from '#services/sales/fulfillment/delivery/delivery-fee.ts';
import { useAction } from '#ui/index.ts';

/** One edit of a delivery at a time, ending in a toast. `what` completes "Failed to …". */
export const useDeliveryEdit = (what: string) =>
  useAction(async (edit: () => Promise<string>) => {
    try {
      // A rejected edit goes to the catch and is not thrown on, so the action itself resolves
      // either way.
      showSuccessToast(await edit());
    } catch (error) {
      console.error(`[OrderReportScreen] Failed to ${what}`, error);
      showWarningToast(`Failed to ${what}. Please try again.`);
    }
  });

export function useDeliverySettlement(saleId: string) {
  const { run, busy } = useDeliveryEdit('update delivery settlement');
  const set = (settlement: Exclude<DeliverySettlement, 'unset'>, markCollected = false) =>
    run(async () => {
      await setDeliverySettlement(saleId, settlement, { markCollected });
      return markCollected ? 'Delivery fee marked collected' : 'Delivery settlement updated';
    });
  // Marking as collected also passes 'store_collect' as the settlement.
  return { busy, set, markCollected: () => set('store_collect', true) };
}
