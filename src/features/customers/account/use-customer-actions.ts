/*
 * Works out which actions the viewer is offered on a customer's page, and runs them. The hook
 * combines the viewer's job and permissions with the customer's state into one ordered list, and
 * returns claiming apart from it. Work that can fail runs through one wrapper that turns an error
 * into a toast. After a change the host is told through onChanged, and through onGone when the
 * customer is deleted or already claimed. Starting an order takes one of two paths, depending on
 * whether the workspace is a field one.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { counted } from '#lib/quantity.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { canManageFieldActivities, canRunOwnVisits } from '#services/auth/permissions/field-grants.ts';
import { canHardDeleteCustomer, isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import type { CustomerProfile } from '#services/customers/account/profile.ts';
import { claimCustomer, isCustomerClaimError } from '#services/customers/books/claims.ts';
import { endCover } from '#services/customers/books/covers.ts';
import { canManageBusinessCredit } from '#services/customers/collecting/credit-limit.ts';
import {
  assertCustomerDeleteAllowedByBalance,
  countUnfinishedBusiness,
  deleteCustomer,
  updateCustomer,
} from '#services/customers/customer-records.ts';
import { fieldActionBeginHref, resolveFieldCustomerRowHref } from '#services/field/field-links.ts';
import { REGISTER_HREF } from '#services/navigation/paths.ts';
import { customerChangeBlockReason, setCheckout } from '#services/till/cart/prices.ts';
import { isPaymentUnderWay } from '#services/till/cart/standing.ts';
import { effectiveCartCustomerId, liveTillHasSale, useCartStore } from '#state/cart-store.ts';
import { isFieldWorkspace } from '#state/workspace-mode-store.ts';
import {
  confirm,
  type IconName,
  type MenuAction,
  showErrorToast,
  showSuccessToast,
  showWarningToast,
  useAction,
} from '#ui/index.ts';
import { isPersonParty } from '../party-display.ts';
import { exportCreditHistory } from './account-paper.ts';
import { passOpenStopGuard } from './open-stop-guard.ts';
import { CUSTOMER_DETAIL_CREDIT_HISTORY_LABEL } from './owed-panel.tsx';

/**
 * The icon is required here, and spokenLabel gives a longer wording where the visible label is
 * short, as with "Cover" and "Cover while away".
 */
export type CustomerAction = MenuAction & { icon: IconName; spokenLabel?: string };

interface Host {
  hideNewOrder?: boolean;
  /**
   * Called after a write succeeds, and also after a claim finds the customer already taken, since
   * what is on screen is then out of date as well.
   */
  onChanged(): void;
  /** The customer is gone, or no longer the viewer's. */
  onGone(): void;
  onRecommendDelete(): void;
}

/**
 * Catches the rejection before useAction receives the promise, so each action ends normally. The
 * error's own message is given to errorMessage along with the failure text, which is how the
 * UserError thrown in startOrder reaches the viewer.
 */
const useToastedAction = (failure: string, work: () => Promise<unknown>) =>
  useAction(() => work().catch((error) => showErrorToast(errorMessage(error, failure))));

/**
 * Leads to the register or to a field route. Outside the field, the steps run from the guard
 * through the refusal to the question, and the checkout changes only when all have passed.
 */
async function startOrder(profile: CustomerProfile): Promise<void> {
  const { id, name } = profile.customer;
  if (isFieldWorkspace()) {
    // With no active visit both values are undefined, and the route is resolved from the pressed
    // customer alone.
    const { visitId, customerId } = useCartStore.getState().activeVisit ?? {};
    const tap = { pressedCustomerId: id, visitId, visitCustomerId: customerId, action: 'take_order' } as const;
    // Returns before the guard and the till checks: in the field this function does not touch the
    // checkout. The register is the fallback when no field route is found.
    return router.push(resolveFieldCustomerRowHref(tap) ?? REGISTER_HREF);
  }
  // Comes first because it may wait on a dialog and end a visit. The cart is read only afterwards,
  // so the checks below see its state as it is by then.
  if (!(await passOpenStopGuard(profile))) return;
  const refusal = customerChangeBlockReason(isPaymentUnderWay(), useCartStore.getState().checkout.customerId, id);
  if (refusal) throw new UserError(refusal);
  // Asks only when the open sale would change hands; a sale that is already for this customer goes
  // straight to the register.
  if (liveTillHasSale() && effectiveCartCustomerId() !== id) {
    const question = `The sale that is open on the till will be for ${name}.`;
    if (!(await confirm('A sale is open', question, { confirmText: 'Change customer' }))) return;
  }
  // The first write to the checkout. Cancelling the question above leaves the open sale with the
  // customer it had.
  setCheckout({ customerId: id });
  router.push(REGISTER_HREF);
}

/** What the viewer may do with this customer, in the order of the header. */
export function useCustomerActions(profile: CustomerProfile, host: Host) {
  const { customer, jobRole, mode, cover } = profile;
  const { id, store_id, name } = customer;
  const { can } = usePermission();

  const order = useToastedAction('Could not start an order', () => startOrder(profile));
  const uncover = useToastedAction('Failed to end cover.', async () => {
    // The action exists even when there is no cover, since hooks cannot be called conditionally;
    // the button that runs it is offered only with one.
    if (!cover) return;
    await endCover(store_id, id, cover.id);
    showSuccessToast('Cover ended');
    host.onChanged();
  });
  const makeBusiness = useToastedAction('Failed to update customer', async () => {
    const question = `${name} keeps their account, and can then be given a credit limit and payment terms. They cannot be made a person again.`;
    if (!(await confirm('Make this customer a business?', question, { confirmText: 'Make business' }))) return;
    await updateCustomer(id, { party_type: 'business' });
    showSuccessToast('Customer updated');
    host.onChanged();
  });
  const remove = useToastedAction('Failed to delete customer', async () => {
    // Runs before the counting and the question, so that when it throws, the viewer sees the
    // reason in a toast and is not asked to confirm a deletion that cannot happen.
    assertCustomerDeleteAllowedByBalance(customer.credit_balance_cents);
    const { orders, toClear } = await countUnfinishedBusiness(id);
    // Warnings that do not apply come out as false and are filtered away. With a balance of 0, 2
    // open orders and no payments to clear, the question has two sentences: the first one and the
    // one about orders.
    const question = [
      `${name} leaves the customer list. Their past sales stay.`,
      customer.credit_balance_cents < 0 && 'They still have store credit.',
      orders > 0 && `They have ${counted(orders, 'open order')}.`,
      toClear > 0 && `${counted(toClear, 'payment')} of theirs may still clear.`,
    ]
      .filter(Boolean)
      .join(' ');
    if (!(await confirm('Delete customer', question, { confirmText: 'Delete', destructive: true }))) return;
    await deleteCustomer(id);
    showSuccessToast('Customer deleted');
    // Both are called, in this order: the data has changed, and this customer's page has nothing
    // left to show.
    host.onChanged();
    host.onGone();
  });
  const claim = useToastedAction('Could not assign this customer', async () => {
    try {
      await claimCustomer(store_id, id);
      showSuccessToast('Assigned to you — now in Mine');
    } catch (error) {
      // Losing the customer to somebody else is an expected outcome, so it gets a warning and
      // onGone. Any other error is thrown on to the failure toast and skips onChanged below.
      if (!isCustomerClaimError(error) || error.kind !== 'already_claimed') throw error;
      showWarningToast(error.message);
      host.onGone();
    }
    host.onChanged();
  });

  const isVisited = useCartStore((cart) => cart.activeVisit?.customerId === id);
  // The default customer and deleted ones are not named, which withholds visits, orders,
  // assignment and hard deletion from them.
  const isNamed = !customer.is_default && !customer.deleted_at;
  const mayAssign = isNamed && canManageFieldActivities(can);
  const mayOrder = isNamed && Boolean(customer.is_active) && !host.hideNewOrder && can('sales', 'create');
  // The cloud refuses a removal without the right, and the customer would come back.
  const showHardDelete = isNamed && canHardDeleteCustomer(jobRole) && can('customers', 'delete');
  // Returns a handler, not a result, so it can be given to onPress directly. Cover passes 'temp'
  // and transfer 'perm' to the same screen.
  const assign = (how: 'temp' | 'perm') => () =>
    router.push({ pathname: '/store/cover-customers', params: { mode: how, customerId: id } });
  // The order here is the order shown. An entry whose condition fails leaves false or undefined in
  // its place; only the credit history has no condition.
  const offered: (CustomerAction | false | undefined)[] = [
    isNamed &&
      Boolean(customer.is_active) &&
      isFieldWorkspace() &&
      canRunOwnVisits(can) && {
        key: 'visit',
        label: isVisited ? 'Resume visit' : 'Begin visit',
        icon: 'navigate-outline',
        onPress: () => router.push(fieldActionBeginHref({ customerId: id })),
      },
    mayOrder && {
      key: 'order',
      label: isFieldWorkspace() ? 'Take order' : 'Order',
      icon: 'bag-add-outline',
      onPress: order.run,
    },
    mayAssign && {
      key: 'cover',
      label: 'Cover',
      spokenLabel: 'Cover while away',
      icon: 'umbrella-outline',
      onPress: assign('temp'),
    },
    mayAssign && {
      key: 'transfer',
      label: 'Transfer',
      spokenLabel: 'Transfer ownership',
      icon: 'swap-horizontal-outline',
      onPress: assign('perm'),
    },
    mayAssign &&
      cover && {
        key: 'end-cover',
        label: uncover.busy ? 'Ending…' : 'End cover',
        icon: 'umbrella',
        disabled: uncover.busy,
        onPress: uncover.run,
      },
    canManageBusinessCredit(jobRole, isNamed && isPersonParty(customer)) && {
      key: 'make-business',
      label: 'Make business',
      icon: 'business-outline',
      onPress: makeBusiness.run,
    },
    {
      key: 'credit-history',
      label: CUSTOMER_DETAIL_CREDIT_HISTORY_LABEL,
      icon: 'download-outline',
      onPress: () => exportCreditHistory(customer),
    },
    showHardDelete && { key: 'delete', label: 'Delete', icon: 'trash-outline', destructive: true, onPress: remove.run },
    isSalesRepJob(jobRole) && {
      key: 'delete',
      label: 'Recommend delete',
      icon: 'person-remove-outline',
      destructive: true,
      onPress: host.onRecommendDelete,
    },
  ];
  // flatMap drops the empty places, as an empty array adds nothing. In a mode other than 'normal'
  // the list is empty, but claim and showHardDelete are still returned.
  return { actions: mode === 'normal' ? offered.flatMap((action) => action || []) : [], claim, showHardDelete };
}
