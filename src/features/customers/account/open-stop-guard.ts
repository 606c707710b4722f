import { agreesToLoseCart } from '#features/field/gate/agrees-to-lose-cart.ts';
import { attempt } from '#lib/attempt.ts';
import { errorMessage } from '#lib/values.ts';
import type { CustomerProfile } from '#services/customers/account/profile.ts';
import { endVisit, getActiveVisit } from '#services/field/agent-visit-service.ts';
import { dropVisit } from '#services/field/visits/cart-visit.ts';
import { END_VISIT_FAILED_TITLE } from '#services/field/visits/productivity.ts';
import { shouldRequireNamedFieldCustomer } from '#services/till/checkout/field-sell-gate.ts';
import { useCartStore } from '#stores/cart-store.ts';
import { isFieldWorkspace } from '#stores/workspace-mode-store.ts';
import { confirm, showInfo } from '#ui/index.ts';

const OTHER_OPEN_STOP_COPY = {
  title: 'Active visit',
  body: 'This stop is still open, even if the day has ended. End it before starting another.',
  endVisit: 'End visit',
  cancel: 'Cancel',
};

/** Whether a rep may sell to or collect from this customer now: not while their visit to another one is open. */
export async function passOpenStopGuard({ customer, viewerId, jobRole }: CustomerProfile): Promise<boolean> {
  const { activeVisit } = useCartStore.getState();
  if (!shouldRequireNamedFieldCustomer({ isFieldWorkspace: isFieldWorkspace(), memberRole: jobRole })) return true;
  if (!activeVisit || activeVisit.customerId === customer.id) return true;

  const storeId = customer.store_id;
  const open = await attempt('[CustomerDetail] active visit refresh failed', () => getActiveVisit(storeId, viewerId));
  if (open !== null && open?.customer_id !== customer.id) {
    const { title, body, endVisit: confirmText, cancel } = OTHER_OPEN_STOP_COPY;
    if (!(await confirm(title, body, { confirmText, cancelText: cancel }))) return false;
    if (!(await agreesToLoseCart())) return false;
    try {
      await endVisit({
        visitId: open?.id ?? activeVisit.visitId,
        storeId,
        agentUserId: viewerId,
        captureGps: false,
        notes: 'Ended to start another visit.',
        unproductiveReason: 'other',
      });
    } catch (error) {
      showInfo(END_VISIT_FAILED_TITLE, errorMessage(error, 'Could not end visit'));
      return false;
    }
  }
  dropVisit();
  return true;
}
