// Whether an order may be handed over unpaid. Till and cloud ask alike.
import { nonNegativeCents } from '../../money.ts';
import { OWNER_OR_MANAGER } from '../people/rights.ts';
import { wordGroup } from '../word-group.ts';
import type { OrderFacts } from './open-orders.ts';
import { shortSupplyCents } from './short-supply.ts';

export const COD_UNPAID_DELIVERY_MESSAGE =
  "This cash-on-delivery order isn't fully paid yet. Collect the payment first.";
export const COD_CHEQUE_NOT_CLEARED_MESSAGE =
  "A cheque on this cash-on-delivery order hasn't cleared yet. It can be marked delivered once the cheque clears, or a manager can override.";
export const COD_CHEQUE_WAITING_PAYMENT_MESSAGE =
  "The cheque hasn't cleared yet. This order can be delivered once it clears.";
export const COD_ON_ACCOUNT_NOT_AVAILABLE_MESSAGE =
  'On account is not available on this order. Collect the payment, or ask a manager to override.';
export const COD_OVERRIDE_REASON_REQUIRED_MESSAGE = 'Enter a reason for the override.';
export const COD_OVERRIDE_NOT_ALLOWED_MESSAGE =
  'Only a manager or owner can mark an unpaid cash-on-delivery order as delivered.';
export const COD_OVERRIDE_MIN_REASON_LENGTH = 3;
export const COD_OVERRIDE_MAX_REASON_LENGTH = 500;
export const COD_DELIVERY_OVERRIDE_METADATA_KEY = 'cod_delivery_override';

export const COD_UNPAID_DELIVERY_CODE = 'COD_UNPAID_DELIVERY';

/** What the cloud calls each refusal. */
export const COD_REFUSAL_CODES = {
  [COD_UNPAID_DELIVERY_MESSAGE]: COD_UNPAID_DELIVERY_CODE,
  [COD_OVERRIDE_NOT_ALLOWED_MESSAGE]: 'COD_OVERRIDE_NOT_ALLOWED',
  [COD_OVERRIDE_REASON_REQUIRED_MESSAGE]: 'COD_OVERRIDE_REASON_REQUIRED',
};

export const canOverrideCodDelivery = OWNER_OR_MANAGER.includes;

export function codOverrideAllowed(user: {
  role?: string | null;
  canFulfil?: boolean;
  permissionsReady?: boolean;
}): boolean {
  return user.permissionsReady !== false && user.canFulfil !== false && canOverrideCodDelivery(user.role);
}

export const normalizeCodOverrideReason = (text: string): string =>
  text.replace(/\s+/g, ' ').trim().slice(0, COD_OVERRIDE_MAX_REASON_LENGTH);

const UNPAID = wordGroup('pending', 'unpaid', 'partially_paid');

export interface Handover {
  sale: OrderFacts;
  /** Somebody's account would hold the debt. */
  hasAccount: boolean;
  /** Of cash on delivery: what is still to come, also where a cheque has yet to clear. */
  atDoorCents: number | null;
  /**
   * A till tells of it afterwards, and something had been paid. It reckoned with what it knew: a colleague may have
   * changed the price, or a cheque has bounced since. The account holds the rest.
   */
  wasPaidThen?: boolean;
}

/** What has to be paid, or let go by a manager, before an order is handed over. */
export function owedAtHandoverCents({ sale, hasAccount, atDoorCents, wasPaidThen }: Handover): number {
  const isByNobody = !hasAccount && UNPAID.includes(sale.buyer_payment_status);
  const byNobodyCents = isByNobody ? sale.total_cents - shortSupplyCents(sale) - sale.amount_paid_cents : 0;
  return Math.max(0, byNobodyCents, wasPaidThen ? 0 : nonNegativeCents(atDoorCents));
}

export type CodDeliveryDecision =
  | { ok: true; owedCents: number; override: { reason: string } | null }
  | {
      ok: false;
      owedCents: number;
      reason: 'cod_unpaid' | 'needs_permission';
      message: keyof typeof COD_REFUSAL_CODES;
      canOverride: boolean;
    };

export function decideCodDelivery(input: {
  owedCents?: number | null;
  overrideReason?: string | null;
  canOverride: boolean;
}): CodDeliveryDecision {
  const { overrideReason, canOverride } = input;
  const owedCents = nonNegativeCents(input.owedCents);
  if (owedCents === 0) return { ok: true, owedCents, override: null };

  const refusal = { ok: false, owedCents, canOverride, reason: 'cod_unpaid' } as const;
  if (typeof overrideReason !== 'string') return { ...refusal, message: COD_UNPAID_DELIVERY_MESSAGE };
  if (!canOverride) return { ...refusal, reason: 'needs_permission', message: COD_OVERRIDE_NOT_ALLOWED_MESSAGE };
  const reason = normalizeCodOverrideReason(overrideReason);
  return reason.length < COD_OVERRIDE_MIN_REASON_LENGTH
    ? { ...refusal, message: COD_OVERRIDE_REASON_REQUIRED_MESSAGE }
    : { ok: true, owedCents, override: { reason } };
}
