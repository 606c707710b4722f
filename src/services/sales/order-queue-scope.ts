// Whose orders a member of staff sees. A sales rep sees only their own; other staff also see unassigned ones.
import { PACKS_ALONE } from '#lib/trade/people/rights.ts';
import { firstText, statusWord } from '#lib/values.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';

type Text = string | null | undefined;

export interface OrderQueueScope {
  cashierId?: string | null;
  includeUnassigned?: boolean;
}

/**
 * A rep gets includeUnassigned false on any filter. Other staff lose the unassigned orders only on
 * 'mine'.
 */
export const scopedOrdersListFilter = (jobRole: Text, userId: string, activeFilter: string) => ({
  cashierId: userId,
  includeUnassigned: !isSalesRepJob(jobRole) && activeFilter !== 'mine',
});

export function ordersTabBadgeCashierScope(canViewAllOrders: boolean, userId: Text, jobRole: Text): OrderQueueScope {
  const viewer = firstText(userId);
  if (canViewAllOrders || !viewer) return {};
  const scope = scopedOrdersListFilter(jobRole, viewer, 'all');
  // A rep's scope leaves the includeUnassigned key out instead of carrying it as false.
  return scope.includeUnassigned ? scope : { cashierId: viewer };
}

/**
 * Undefined means the question doesn't arise, since the queue isn't limited to the viewer. False
 * is kept for a limited rep.
 */
export const fulfilmentQueueIncludeUnassigned = (limitedToViewer: boolean, jobRole: Text): boolean | undefined =>
  limitedToViewer ? !isSalesRepJob(jobRole) : undefined;

/**
 * A rep's own id goes before the requested one. For other staff the first argument is false, so
 * the requested cashier is taken.
 */
export const resolveOrderAssigneeOnCreate = (actorUserId: Text, actorRole: Text, requestedCashierId: Text) =>
  firstText(isSalesRepJob(actorRole) && actorUserId, requestedCashierId);

export const canAssignOrdersToOtherStaff = (jobRole: Text): boolean =>
  Boolean(statusWord(jobRole)) && !PACKS_ALONE.includes(jobRole);
