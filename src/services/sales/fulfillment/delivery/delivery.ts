// Sending an order out, and marking it delivered.

import { nowIso } from '#lib/time.ts';
import { CALLED_OFF_MESSAGE } from '#lib/trade/orders/called-off.ts';
import { parseStage } from '#lib/trade/orders/fulfillment-stage.ts';
import {
  COD_UNPAID_DELIVERY_CODE,
  COD_UNPAID_DELIVERY_MESSAGE,
  codOverrideAllowed,
  normalizeCodOverrideReason,
} from '#lib/trade/orders/unpaid-handover.ts';
import { UserError } from '#lib/user-error.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { withinCreditLimit } from '#services/customers/collecting/credit-limit.ts';
import { readOpenOrder } from '../../allocations/open-orders.ts';
import { readOrderNumber } from '../../transactions/stored-sale.ts';
import { isUnanswered, requestDispatch } from '../orders/order-api.ts';
import { assertStands, isCalledOff, type OrderRows, readOrderRows } from '../orders/order-rows.ts';
import { moveOrder } from '../stages/move-order.ts';
import { type TransitionOutcome, type TransitionRequest, writeSaleTransition } from '../stages/transition.ts';
import { CodDeliveryBlockedError, type CodRefusal, checkCodDelivery, codRefusalFromServer } from './cod-gate.ts';

export const NO_FULFIL_PERMISSION_MESSAGE = 'You do not have permission to fulfil orders.';

interface OrderStep
  extends Pick<TransitionRequest, 'saleId' | 'storeId' | 'actorId' | 'stockSource' | 'fulfillmentVisitId'> {
  /** A till order; any other belongs to the cloud. */
  isPos: boolean;
}

/**
 * A till order is written on the device and queued for the cloud. Any other order is dispatched by
 * the cloud first, and the device then records what the cloud answered.
 */
export async function dispatchOrder(step: OrderStep & { expectedDeliveryAt: string }): Promise<TransitionOutcome> {
  const { saleId, storeId, expectedDeliveryAt } = step;
  // The rows are read while the offline guard runs. If either rejects, the function ends before
  // anything is sent or written.
  const [rows] = await Promise.all([readOrderRows(saleId), assertCanMutateOffline()]);
  assertStands(rows);
  const request = { ...step, stage: 'shipped', deliveryDate: { kind: 'proposed' } } as const;
  if (step.isPos) return writeSaleTransition({ ...request, push: { kind: 'outbox' } });

  // Only a request that got no answer is reported as a missing connection. A refusal by the cloud
  // is thrown on as it came, and in both cases the local order stays as it was.
  const echo = await requestDispatch(saleId, storeId, expectedDeliveryAt).catch((error) => {
    if (!isUnanswered(error)) throw error;
    throw new UserError(
      'Dispatch requires an internet connection so the buyer confirmation code can be generated securely.',
    );
  });
  // The cloud's answer wins over what was asked for, and the requested values fill in only what it
  // left out. Nothing is pushed, because the cloud already holds this step.
  return writeSaleTransition({
    ...request,
    stage: parseStage(echo.fulfillmentStatus ?? 'shipped'),
    orderStatus: echo.status ?? 'shipped',
    expectedDeliveryAt: echo.expectedDeliveryAt ?? expectedDeliveryAt,
    remoteEcho: echo,
    push: { kind: 'none' },
  });
}

interface Deliverer {
  role?: string | null;
  canFulfil: boolean;
  permissionsReady?: boolean;
}

type DeliveryRequest = OrderStep & Deliverer & { codOverrideReason?: string | null; deliveredAt?: string };

export type DeliveryResult =
  | { status: 'delivered'; queued: boolean; overridden: boolean; transition: TransitionOutcome }
  | { status: 'blocked'; message: string; canOverride: boolean; owedCents: number | null };

/**
 * Used where no amount is known, so owedCents is null. The refusal from the payment check below
 * carries its amount instead.
 */
const refused = (message: string, canOverride = false) =>
  ({ status: 'blocked', message, canOverride, owedCents: null }) as const;

const unpaid = ({ message, canOverride, owedCents }: CodRefusal) =>
  ({ status: 'blocked', message, canOverride, owedCents }) as const;

/** Handed over unpaid, what was to be paid at the door is owed like any sale on account. */
async function mayBecomeCredit({ id, sale }: OrderRows, storeId: string, owedCents: number): Promise<boolean> {
  // The credit limit is asked about only if the sale has a customer and the open order is on
  // account. Otherwise there is no account to measure, and the delivery may go on.
  if (!sale?.customer_id || !(await readOpenOrder(id)).isOnAccount) return true;
  const account = { customerId: sale.customer_id, storeId, currency: sale.currency };
  return withinCreditLimit(account, owedCents, { bookedCents: owedCents, confirmText: 'Deliver anyway' });
}

/**
 * Expected refusals come back as a 'blocked' result with a message to show, while unexpected
 * errors are thrown. The checks run from permission through the order's state and its payment to
 * the credit limit, and only then does the order move.
 */
export async function markOrderDelivered(request: DeliveryRequest): Promise<DeliveryResult> {
  const {
    saleId,
    storeId,
    role = null,
    canFulfil,
    permissionsReady,
    codOverrideReason,
    deliveredAt = nowIso(),
  } = request;
  // Asked before any read, so someone without the permission gets this answer whatever state the
  // order is in.
  if (!canFulfil) return refused(NO_FULFIL_PERMISSION_MESSAGE);
  const [rows] = await Promise.all([readOrderRows(saleId), assertCanMutateOffline()]);
  if (isCalledOff(rows)) return refused(CALLED_OFF_MESSAGE);
  if (rows.sale?.lifecycle_status === 'returned') return refused('This order was returned.');
  const cod = { role, canFulfil, permissionsReady, overrideReason: codOverrideReason };
  const decision = await checkCodDelivery(saleId, cod);
  if (!decision.ok) return unpaid(decision);
  // The limit matters only when an override lets unpaid goods go. A refusal here still reports
  // that an override is possible.
  if (decision.override && !(await mayBecomeCredit(rows, storeId, decision.owedCents)))
    return refused(COD_UNPAID_DELIVERY_MESSAGE, true);

  try {
    // The cod details go along with the move, since the payment can be refused at that point too.
    // The catch below turns such a refusal into the same kind of result as the first check.
    const moved = await moveOrder(
      { ...request, stage: 'delivered', deliveredAt, cod },
      {
        delivered_at: deliveredAt,
        cod_override_reason: normalizeCodOverrideReason(codOverrideReason ?? '') || undefined,
      },
    );
    return { status: 'delivered', ...moved, overridden: decision.override !== null };
  } catch (error) {
    if (error instanceof CodDeliveryBlockedError) return unpaid(error.decision);
    if (!(error instanceof ApiError)) throw error;
    // A refusal that is recognised as a cash-on-delivery one takes its code and message from
    // there, and any other API error keeps its own. An override is offered only for the unpaid
    // code, and only to someone who may use it.
    const { code, message } = codRefusalFromServer(error) ?? error;
    return refused(message, code === COD_UNPAID_DELIVERY_CODE && codOverrideAllowed(cod));
  }
}

interface BulkDelivery {
  /**
   * An order in queued is in delivered as well, so the two lists must not be added up.
   */
  delivered: string[];
  queued: string[];
  skipped: { saleId: string; code: string; message: string }[];
}

/**
 * Orders are handled one after another and share one delivery time. A blocked order is noted and
 * the rest go on, but a thrown error ends the run, and the orders before it stay delivered. The
 * request type has no override reason.
 */
export async function markOrdersDelivered({
  saleIds,
  isPos,
  ...request
}: Deliverer & {
  saleIds: readonly string[];
  storeId: string;
  actorId: string | null;
  isPos(saleId: string): boolean;
}): Promise<BulkDelivery> {
  const deliveredAt = nowIso();
  const bulk: BulkDelivery = { delivered: [], queued: [], skipped: [] };
  for (const saleId of saleIds) {
    const result = await markOrderDelivered({ ...request, saleId, isPos: isPos(saleId), deliveredAt });
    if (result.status === 'blocked') {
      // The code listed here is the order number that people see, and not an error code.
      bulk.skipped.push({ saleId, code: await readOrderNumber(saleId), message: result.message });
      continue;
    }
    bulk.delivered.push(saleId);
    if (result.queued) bulk.queued.push(saleId);
  }
  return bulk;
}

/**
 * Gives null when nothing was skipped. With two delivered and one skipped the message starts "2
 * marked delivered. 1 skipped", and the title says that some orders were not delivered.
 */
export function bulkDeliveredSummary({ delivered, skipped }: BulkDelivery): { title: string; message: string } | null {
  const [first] = skipped;
  if (!first) return null;
  const reason = skipped.every(({ message }) => message === first.message)
    ? first.message
    : COD_UNPAID_DELIVERY_MESSAGE;
  const codes = skipped.map(({ code }) => code).join(', ');
  return {
    title: delivered.length > 0 ? 'Some orders were not delivered' : 'Not delivered',
    message: `${delivered.length} marked delivered. ${skipped.length} skipped (${codes}): ${reason}`,
  };
}
