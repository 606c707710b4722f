/*
 * Decides whether selling to or collecting from a customer may go ahead, and clears a visit to
 * somebody else out of the way first. It passes at once where no named field customer is required,
 * or where the cart holds no visit to another customer. Otherwise it reads the visit again, asks
 * the rep to end it, and only a successful end lets the caller continue. A refusal or a failed end
 * returns false and leaves the cart's visit as it was.
 */
import { askToLeaveVisit } from '#features/field/gate/ask-to-leave-visit.ts';
import { attempt } from '#lib/attempt.ts';
import { errorMessage } from '#lib/values.ts';
import type { CustomerProfile } from '#services/customers/account/profile.ts';
import { getActiveVisit } from '#services/field/agent-visit-service.ts';
import { dropVisit } from '#services/field/visits/cart-visit.ts';
import { leaveVisit } from '#services/field/visits/end-visit.ts';
import { END_VISIT_FAILED_TITLE } from '#services/field/visits/productivity.ts';
import { shouldRequireNamedFieldCustomer } from '#services/till/checkout/field-sell-gate.ts';
import { useCartStore } from '#state/cart-store.ts';
import { isFieldWorkspace } from '#state/workspace-mode-store.ts';
import { showInfo } from '#ui/index.ts';

const OTHER_OPEN_STOP_COPY = {
  title: 'Active visit',
  message: 'This stop is still open, even if the day has ended. End it before starting another.',
  confirmText: 'End visit',
};

/** Whether a rep may sell to or collect from this customer now: not while their visit to another one is open. */
export async function passOpenStopGuard({ customer, viewerId, jobRole }: CustomerProfile): Promise<boolean> {
  const { activeVisit } = useCartStore.getState();
  if (!shouldRequireNamedFieldCustomer({ isFieldWorkspace: isFieldWorkspace(), memberRole: jobRole })) return true;
  if (!activeVisit || activeVisit.customerId === customer.id) return true;

  const storeId = customer.store_id;
  const open = await attempt('[CustomerDetail] active visit refresh failed', () => getActiveVisit(storeId, viewerId));
  // Null means that no visit is open, so nothing is asked. Undefined still enters the branch,
  // because it differs from the customer's id, and the cart's own visitId is then the one to end.
  if (open !== null && open?.customer_id !== customer.id) {
    const visitId = open?.id ?? activeVisit.visitId;
    const leaving = await askToLeaveVisit(visitId, OTHER_OPEN_STOP_COPY);
    if (!leaving) return false;
    try {
      await leaveVisit({ visitId, storeId, agentUserId: viewerId, reason: leaving.reason });
    } catch (error) {
      showInfo(END_VISIT_FAILED_TITLE, errorMessage(error, 'Could not end visit'));
      return false;
    }
  }
  // Reached when no visit is open, when the open one is already for this customer, or after
  // leaveVisit succeeds; in each case the cart's visit to the other customer is out of date.
  dropVisit();
  return true;
}
