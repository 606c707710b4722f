// The cloud owns the state of a marketplace order, so its steps are asked for there first.
import * as v from 'valibot';
import type { Row } from '#db/schema/index.ts';
import { HELD_IN_ESCROW } from '#lib/trade/money/payment-methods.ts';
import { firstText, statusWord } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { API_ERROR_REASON, ApiError } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, flag, textOrNull } from '#services/cloud/reply.ts';

/**
 * Loose, so other fields in the reply do no harm; the transform keeps just the ones named here.
 */
const Echo = v.pipe(
  v.looseObject({
    status: textOrNull,
    fulfillment_status: textOrNull,
    expected_delivery_at: textOrNull,
    escrow_status: textOrNull,
    payout_status: textOrNull,
    buyer_confirmation_required: v.nullish(flag, null),
    buyer_confirmed_at: textOrNull,
    buyer_confirmed_by: textOrNull,
    delivery_confirmation_status: textOrNull,
    delivery_confirmation_expires_at: textOrNull,
  }),
  v.transform((order) => ({
    status: order.status,
    fulfillmentStatus: order.fulfillment_status,
    expectedDeliveryAt: order.expected_delivery_at,
    escrowStatus: order.escrow_status,
    payoutStatus: order.payout_status,
    buyerConfirmationRequired: order.buyer_confirmation_required,
    buyerConfirmedAt: order.buyer_confirmed_at,
    buyerConfirmedBy: order.buyer_confirmed_by,
    deliveryConfirmationStatus: order.delivery_confirmation_status,
    deliveryConfirmationExpiresAt: order.delivery_confirmation_expires_at,
  })),
);

/**
 * Partial, so that a reply without an order can stand as an empty echo.
 */
export type RemoteEcho = Partial<v.InferOutput<typeof Echo>>;

const EchoReply = v.looseObject({ order: v.nullish(Echo) });

export interface StatusUpdate {
  store_id: string;
  status: string;
  fulfillment_status: string;
  expected_delivery_at?: string;
  delivered_at?: string;
  notify_pickup_ready?: boolean;
  cod_override_reason?: string;
}

/**
 * Nothing is caught here, so a failed dispatch reaches the caller instead of being queued.
 */
export async function requestDispatch(
  saleId: string,
  store_id: string,
  expected_delivery_at: string,
): Promise<RemoteEcho> {
  const reply = apiClient.patch(apiPath`/orders/${saleId}/dispatch`, { store_id, expected_delivery_at });
  return (await checked(EchoReply, reply)).order ?? {};
}

/**
 * True where the cloud may have done the step without our knowing. An error with a status code is
 * an answer, and so is an unexpected reply: something came back, though it could not be read.
 */
export const isUnanswered = (error: unknown): boolean =>
  !(error instanceof ApiError) || (!error.statusCode && error.reason !== API_ERROR_REASON.UNEXPECTED_REPLY);

/** False when the cloud could not take it now, so that it must be queued. A refusal is thrown. */
export async function sendOrderStatus(saleId: string, update: StatusUpdate): Promise<boolean> {
  try {
    await apiClient.patch(apiPath`/orders/${saleId}/status`, update);
    return true;
  } catch (error) {
    const status = error instanceof ApiError ? (error.statusCode ?? 0) : 0;
    // A 4xx is a refusal that sending again would not change, apart from 429, which means too many
    // requests. So 409 is thrown, while 429, 503 and an error with no status give false.
    if (status >= 400 && status < 500 && status !== 429) throw error;
    return false;
  }
}

/**
 * Once the stored status is one of these, it is kept when the echo brings nothing usable, rather
 * than worked out anew from the payment method.
 */
const ESCROW_UNDER_WAY = [
  'held_in_escrow',
  'held_manual',
  'funds_captured',
  'awaiting_buyer_confirmation',
  'release_queued',
  'released',
  'release_failed',
  'disputed',
  'refunded',
];

/** Mobile money passes through escrow, whatever an echo says. */
function escrowStatusOf(echo: RemoteEcho, order: Row<'orders'>): string {
  const isHeld = HELD_IN_ESCROW.includes(order.payment_method);
  const echoed = firstText(echo.escrowStatus);
  // An echoed status wins over the stored one, except `not_applicable` for a payment method that
  // goes through escrow.
  if (echoed && !(isHeld && statusWord(echoed) === 'not_applicable')) return echoed;
  const stored = statusWord(order.escrow_status);
  if (ESCROW_UNDER_WAY.includes(stored)) return stored;
  // With no usable echo and a stored `awaiting_payment`, a confirmed payment gives
  // `held_in_escrow`; without the confirmation it stays `awaiting_payment`.
  if (isHeld) return order.payment_confirmed_at ? 'held_in_escrow' : 'awaiting_payment';
  return stored || 'not_applicable';
}

/** The order keeps its own value where the echo has none. */
export function echoColumns(echo: RemoteEcho, order: Row<'orders'>): Partial<Row<'orders'>> {
  // `??` passes over null only, so an echoed false for the buyer's confirmation still replaces a
  // stored 1, and `Number` turns it into 0 for the column. The echo's stage and expected delivery
  // time are not among these columns.
  return {
    escrow_status: escrowStatusOf(echo, order),
    payout_status: echo.payoutStatus ?? order.payout_status,
    buyer_confirmation_required: Number(echo.buyerConfirmationRequired ?? order.buyer_confirmation_required),
    buyer_confirmed_at: echo.buyerConfirmedAt ?? order.buyer_confirmed_at,
    buyer_confirmed_by: echo.buyerConfirmedBy ?? order.buyer_confirmed_by,
    delivery_confirmation_status: echo.deliveryConfirmationStatus ?? order.delivery_confirmation_status,
    delivery_confirmation_expires_at: echo.deliveryConfirmationExpiresAt ?? order.delivery_confirmation_expires_at,
  };
}
