// From a tap on a shop to its open visit: a named customer, a van, no other visit, an open day, a position.
import { withTimeoutOr } from '#lib/async.ts';
import { SECOND_MS } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import { router } from '#platform/navigation.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import {
  type AgentVisit,
  beginVisit,
  endThenBeginVisit,
  getActiveVisit,
  isActiveVisitConflict,
  isGpsRequired,
  isNoOpenDuty,
} from '#services/field/agent-visit-service.ts';
import { type FieldHubAction, fieldActionHubHref } from '#services/field/field-links.ts';
import { askForMyVan, type RemoteVan, readMyVan } from '#services/field/van/my-van.ts';
import { carryVisit } from '#services/field/visits/cart-visit.ts';
import { askToLeaveVisit } from './ask-to-leave-visit.ts';
import { ensureFieldActionReady, GPS_REQUIRED_COPY, showBeginFailure } from './ensure-ready.ts';
import { currentFieldActor, type FieldActor } from './field-actor.ts';

const VAN_PATIENCE_MS = 5 * SECOND_MS;

interface BeginOptions {
  /** Opened at the stop, once the visit has begun. */
  action?: FieldHubAction | null;
  /** What the cloud has just said of the van; "ask" where what the caller knows may be old. */
  remoteVan?: RemoteVan | 'ask';
}

interface Shop {
  id: string;
  name: string;
}

const askToReplace = (open: AgentVisit, at: string | null, shop: Shop) =>
  askToLeaveVisit(open.id, {
    title: 'End current visit?',
    message: `You already have an active visit${at ? ` at ${at}` : ''}. End it and start ${shop.name}?`,
    confirmText: 'End & start this visit',
  });

/** Without an answer the device's copy decides, and a slow network counts as none. */
async function loadSellGate({ storeId, agentUserId }: FieldActor, remoteVan: BeginOptions['remoteVan']) {
  if (remoteVan !== 'ask') {
    const { gate } = await readMyVan(storeId, agentUserId, remoteVan);
    if (gate.assigned) return gate;
  }
  const ask = askForMyVan(storeId, { suppressPermissionDenied: true });
  return (await readMyVan(storeId, agentUserId, await withTimeoutOr(ask, VAN_PATIENCE_MS, undefined))).gate;
}

/** Null when the rep gives up. */
async function resumeOrBegin(actor: FieldActor, shop: Shop): Promise<AgentVisit | null> {
  const open = await getActiveVisit(actor.storeId, actor.agentUserId);
  if (open?.customer_id === shop.id) return open;
  let leaving = open && (await askToReplace(open, open.customer_name ?? 'another shop', shop));
  if (open && !leaving) return null;

  let devGpsRetryCount = 0;
  let missedTheDay = false;
  while (await ensureFieldActionReady({ visitIntent: 'will_begin' })) {
    try {
      const visit = { ...actor, customerId: shop.id, captureGps: true, devGpsRetryCount };
      return await (leaving ? endThenBeginVisit({ ...visit, leaveReason: leaving.reason }) : beginVisit(visit));
    } catch (error) {
      if (isNoOpenDuty(error) && !missedTheDay) {
        missedTheDay = true;
      } else if (isGpsRequired(error)) {
        if (!(await confirm(...GPS_REQUIRED_COPY, { confirmText: 'Retry' }))) return null;
        devGpsRetryCount += 1;
      } else if (isActiveVisitConflict(error) && !leaving) {
        if (error.visit.customer_id === shop.id) return error.visit;
        leaving = await askToReplace(error.visit, error.visit.customer_name, shop);
        if (!leaving) return null;
      } else {
        throw error;
      }
    }
  }
  return null;
}

/** Ends at the stop hub, or with a word on why not. The caller checks `visits:create`. */
export async function beginCustomerVisit(customerId: string, options: BeginOptions = {}): Promise<void> {
  const actor = currentFieldActor();
  if (!actor) return;
  try {
    const customer = await getCustomerById(customerId);
    if (customer?.store_id !== actor.storeId) throw new UserError('This customer is not at this outlet.');
    if (customer.is_default) return showInfo('Named customer required', 'Pick a customer for the field visit.');
    const gate = await loadSellGate(actor, options.remoteVan);
    if (!gate.canBegin) return showInfo('No Van Inventory', gate.message ?? undefined);

    const visit = await resumeOrBegin(actor, customer);
    if (!visit) return;
    await carryVisit(visit, gate.locationId, customer.name);
    router.replace(fieldActionHubHref(options.action));
  } catch (error) {
    showBeginFailure(error);
  }
}
