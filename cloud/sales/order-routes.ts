// The steps of one order that are asked for online.

import { DAY_MS, toIso } from '#lib/time.ts';
import { CALLED_OFF_MESSAGE } from '#lib/trade/orders/called-off.ts';
import { DELIVERED, STAGE_ORDER } from '#lib/trade/orders/fulfillment-stage.ts';
import { RETURN_REASONS } from '#lib/trade/orders/return-reasons.ts';
import {
  COD_DELIVERY_OVERRIDE_METADATA_KEY,
  COD_REFUSAL_CODES,
  decideCodDelivery,
} from '#lib/trade/orders/unpaid-handover.ts';
import { OWNER_OR_MANAGER } from '#lib/trade/people/rights.ts';
import type { JsonRecord } from '#lib/values.ts';
import { firstText } from '#lib/values.ts';
import { described, withAccount } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, requireOneOf, requireText } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { wire } from '../core/wire.ts';
import { can } from '../members/access.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { tellOfChangedOrder } from '../messages/taken-orders.ts';
import { owedAtHandover } from './account-debts.ts';
import { orderCalls } from './calls.ts';
import { cancelOrder } from './cancellation.ts';
import { FULFIL, updateFulfillment } from './fulfillment.ts';
import { isCalledOff, isTakenHome, type Sale } from './sale-state.ts';
import { isPickDecided } from './short-pick.ts';
import { laterStage } from './stages.ts';

/**
 * Counted from the moment of dispatch on the cloud's clock, not from the expected delivery date:
 * what is dispatched on the 1st can be confirmed until the 8th.
 */
const CONFIRMATION_LIFE_MS = 7 * DAY_MS;

/**
 * Taken from the order as `wire` gives it out. The id, version and stage are left out here, since
 * `moveTo` adds those from the sale row itself.
 */
const ECHOED = [
  'status',
  'expected_delivery_at',
  'escrow_status',
  'payout_status',
  'buyer_confirmation_required',
  'buyer_confirmed_at',
  'buyer_confirmed_by',
  'delivery_confirmation_status',
  'delivery_confirmation_expires_at',
];

/**
 * The store is part of the lookup, so an order of another store is answered like one that does not
 * exist. An order that was called off is refused here, before a handler changes anything.
 */
function openSaleOf(call: WorkCall): Sale {
  const sale = found(call.cloud.db.find('sales', { id: call.params.saleId, store_id: call.actor.store.id }), 'Order');
  if (isCalledOff(sale)) throw conflict(CALLED_OFF_MESSAGE, 'ORDER_CANCELLED');
  return sale;
}

function assertNotTakenHome(cloud: Cloud, saleId: string): void {
  if (isTakenHome(cloud, saleId))
    throw conflict('These goods were handed over. Record a return instead.', 'DELIVERED_USE_RETURNS');
}

/**
 * Shared end of dispatch and status change. The asked stage is not stored as it came: `laterStage`
 * weighs it against the stage that the sale has already.
 */
function moveTo(cloud: Cloud, sale: Sale, stage: string, details: JsonRecord) {
  const { id } = sale;
  // Delivered is let through, so a till may report the same handover again. Any other stage would
  // reopen goods that the customer has, and those come back by a return.
  if (stage !== 'delivered') assertNotTakenHome(cloud, id);
  updateFulfillment(cloud, sale, { ...details, fulfillment_status: laterStage(sale.fulfillment_status, stage) });
  // Read again after the update, because the caller needs the version and stage that are stored
  // now, not those that `sale` was loaded with.
  const moved = found(cloud.db.get('sales', id), 'Order');
  return {
    order: {
      ...pick(wire(cloud.db, 'orders', { id }), ECHOED),
      ...pick(moved, ['id', 'version', 'fulfillment_status']),
    },
  };
}

/** Refuses while it is owed at the door, or by nobody; answers the metadata of an override that lets it through. */
function passDeliveryGate(call: WorkCall, sale: Sale): JsonRecord | undefined {
  const { actor, body, cloud } = call;
  // The gate was passed the first time. A repeated report of the handover needs no new reason and
  // writes no second override.
  if (sale.fulfillment_status === 'delivered') return undefined;
  // A reason alone is not enough: the right to override comes from the signed-in member, never
  // from the request body.
  const decision = decideCodDelivery({
    owedCents: owedAtHandover(cloud, sale),
    overrideReason: body.cod_override_reason === undefined ? null : String(body.cod_override_reason),
    canOverride: can(actor, OWNER_OR_MANAGER),
  });
  // The message is also the key of its code, so whoever rewords a refusal must change both
  // together.
  if (!decision.ok) throw conflict(decision.message, COD_REFUSAL_CODES[decision.message]);
  if (!decision.override) return undefined;
  // Who decided, in what role and when is spread last below, so it wins over fields of the same
  // name in the override.
  const decided = { decided_by: actor.userId, decided_role: actor.member.role, decided_at: cloud.nowIso() };
  return {
    [COD_DELIVERY_OVERRIDE_METADATA_KEY]: { ...decision.override, owed_cents: decision.owedCents, ...decided },
  };
}

export const orderRoutes = described(orderCalls, {
  'PATCH /orders/:saleId/dispatch': atOutlet(FULFIL, (call) => {
    const { cloud, body } = call;
    const sale = openSaleOf(call);
    const expected_delivery_at = firstText(body.expected_delivery_at);
    if (!expected_delivery_at) throw invalid('expected_delivery_at', 'Choose a delivery date.');
    // Guards the deadline: once the status has become pending, a second dispatch with a new date
    // does not start the seven days anew. Saved before `moveTo`, whose answer echoes these fields.
    if (cloud.db.get('orders', sale.id)?.delivery_confirmation_status === 'not_generated') {
      save(cloud, 'orders', {
        id: sale.id,
        buyer_confirmation_required: true,
        delivery_confirmation_status: 'pending',
        delivery_confirmation_expires_at: toIso(cloud.now() + CONFIRMATION_LIFE_MS),
      });
    }
    return moveTo(cloud, sale, 'shipped', { expected_delivery_at });
  }),

  'PATCH /orders/:saleId/status': atOutlet(FULFIL, (call) => {
    const sale = openSaleOf(call);
    const stage = requireOneOf(call.body, 'fulfillment_status', STAGE_ORDER);
    // Runs before the move, so a refusal is thrown while the order still has its old stage.
    const metadata = stage === 'delivered' ? passDeliveryGate(call, sale) : undefined;
    const moved = moveTo(call.cloud, sale, stage, {
      ...pick(call.body, ['expected_delivery_at', 'delivered_at']),
      metadata,
    });
    // Compares with the sale as loaded before the move. An order that was already in a delivered
    // stage and is reported delivered again counts as second.
    const isSecond = stage === 'delivered' && DELIVERED.includes(sale.fulfillment_status);
    tellOfChangedOrder(call.cloud, call.actor, sale, { isSecond });
    return moved;
  }),

  'POST /orders/:saleId/cancel': atOutlet('orders:cancel', (call) => {
    const { actor } = call;
    // Does not go through `openSaleOf`, so an order that is called off already still reaches
    // `cancelOrder`, which has the say on it.
    const sale = found(call.cloud.db.find('sales', { id: call.params.saleId, store_id: actor.store.id }), 'Order');
    const cancelled = cancelOrder(call.cloud, actor, sale, { reason: requireText(call.body, 'reason', 3, 200) });
    tellOfChangedOrder(call.cloud, actor, sale);
    return { success: true, ...cancelled };
  }),

  'GET /returns/reasons/list': withAccount(() => RETURN_REASONS),

  'POST /orders/:saleId/short-pick': atOutlet(FULFIL, (call) => {
    const sale = openSaleOf(call);
    assertNotTakenHome(call.cloud, sale.id);
    // One decision for each order: without this check a second call would put other lines in place
    // of those that were decided on.
    if (isPickDecided(call.cloud, sale))
      throw conflict('This order already has a short-pick decision.', 'SHORT_PICK_DECIDED');
    // Passes metadata without a stage: the decision says what was found, not that the order is
    // packed.
    updateFulfillment(call.cloud, sale, {
      metadata: {
        shortPick: { lines: call.body.lines, decidedBy: call.caller.userId, decidedAt: call.cloud.nowIso() },
      },
    });
    tellOfChangedOrder(call.cloud, call.actor, sale);
    return { success: true };
  }),
});
