// Who pays for a delivery, and what the outlet asks for one. The fee never adds to the goods total or to Due.
import { nonNegativeCents } from '#lib/money.ts';
import { asRecord } from '#lib/values.ts';

type Cents = number | null | undefined;

export const DELIVERY_SETTLEMENT_OPTIONS = [
  {
    id: 'courier_direct',
    label: 'Customer → courier',
    hint: 'Customer pays the courier directly. Store only tracks the amount.',
  },
  { id: 'store_absorb', label: 'Store absorbs', hint: 'Store comps delivery. Customer is not charged.' },
  { id: 'store_collect', label: 'Customer → store', hint: 'Store collects the fee (may pay courier later).' },
] as const;

const PAYMENT_STATUS_LABELS = {
  not_applicable: 'External / n/a',
  unpaid: 'Fee unpaid',
  collected: 'Fee collected',
  absorbed: 'Absorbed',
};

export type DeliverySettlement = 'unset' | (typeof DELIVERY_SETTLEMENT_OPTIONS)[number]['id'];
export type DeliveryPaymentStatus = keyof typeof PAYMENT_STATUS_LABELS;

export const deliverySettlementOption = (value: unknown) => DELIVERY_SETTLEMENT_OPTIONS.find(({ id }) => id === value);

export const isDeliverySettlement = (value: unknown): value is DeliverySettlement =>
  value === 'unset' || !!deliverySettlementOption(value);

/**
 * Only the table's own keys count, so 'toString' or '__proto__' is refused where a plain `in`
 * check would let it through.
 */
export const isDeliveryPaymentStatus = (value: unknown): value is DeliveryPaymentStatus =>
  typeof value === 'string' && Object.hasOwn(PAYMENT_STATUS_LABELS, value);

export const normalizeDeliverySettlement = (value: unknown): DeliverySettlement =>
  isDeliverySettlement(value) ? value : 'unset';

export const normalizeDeliveryPaymentStatus = (value: unknown): DeliveryPaymentStatus =>
  isDeliveryPaymentStatus(value) ? value : 'not_applicable';

export const deliverySettlementLabel = (value: unknown): string => deliverySettlementOption(value)?.label ?? 'Not set';

export const deliveryPaymentStatusLabel = (value: unknown): string =>
  PAYMENT_STATUS_LABELS[normalizeDeliveryPaymentStatus(value)];

/**
 * A collected fee stays collected only while the store is still the one collecting it. Under
 * store_collect any other current status becomes 'unpaid'. Moving to another settlement drops the
 * collected mark, and 'unset' or an unknown settlement ends as 'not_applicable'.
 */
export function paymentStatusForSettlement(settlement: unknown, current?: unknown): DeliveryPaymentStatus {
  if (settlement === 'store_collect') return current === 'collected' ? current : 'unpaid';
  return settlement === 'store_absorb' ? 'absorbed' : 'not_applicable';
}

/**
 * Null parts count as 0, and a discount larger than subtotal plus tax gives 0 and not a negative
 * total.
 */
export const merchandiseTotalCents = (sale: { subtotalCents: Cents; taxCents: Cents; discountCents?: Cents }): number =>
  Math.max(0, (sale.subtotalCents ?? 0) + (sale.taxCents ?? 0) - (sale.discountCents ?? 0));

/** What a stored total lacks of subtotal and tax is its discount, and what it has beyond them is a fee. */
export function goodsTotalCents(sale: { subtotalCents: Cents; taxCents: Cents; totalCents: Cents }): number {
  // Without a subtotal the stored total stands in for it. With tax 300 and total 5000 this gives
  // 5300, which the cap below brings back to 5000.
  const undiscounted = merchandiseTotalCents({
    subtotalCents: sale.subtotalCents ?? sale.totalCents,
    taxCents: sale.taxCents,
  });
  // With subtotal 10000 and tax 500, a total of 11500 gives 10500, as the other 1000 is a fee,
  // while a total of 9500 gives 9500. Without a total there is nothing to cap.
  return Math.min(undiscounted, sale.totalCents ?? undiscounted);
}

export const storeCollectableDeliveryCents = (fee: {
  settlement: unknown;
  paymentStatus: unknown;
  shippingCents: Cents;
}): number =>
  fee.settlement === 'store_collect' && fee.paymentStatus !== 'collected' ? nonNegativeCents(fee.shippingCents) : 0;

export interface DeliveryPricingPolicy {
  mode: 'flat_rate' | 'free_over_threshold' | 'manual';
  flat_fee_cents: number;
  free_delivery_threshold_cents: number | null;
}

export const DEFAULT_DELIVERY_PRICING_POLICY: DeliveryPricingPolicy = {
  mode: 'manual',
  flat_fee_cents: 0,
  free_delivery_threshold_cents: null,
};

/**
 * Stored settings may be incomplete or of an unknown kind. An unrecognised mode becomes 'manual',
 * under which nothing is suggested whatever the flat fee says.
 */
export function parseDeliveryPricingPolicy(stored: unknown): DeliveryPricingPolicy {
  const { mode, flat_fee_cents, free_delivery_threshold_cents: threshold } = asRecord(stored);
  // A threshold of null, undefined or an empty string means that none was set. A stored 0 is kept
  // as 0. In the other modes the threshold is dropped.
  const hasThreshold = mode === 'free_over_threshold' && (threshold ?? '') !== '';
  return {
    mode: mode === 'flat_rate' || mode === 'free_over_threshold' ? mode : DEFAULT_DELIVERY_PRICING_POLICY.mode,
    flat_fee_cents: nonNegativeCents(flat_fee_cents),
    free_delivery_threshold_cents: hasThreshold ? nonNegativeCents(threshold) : null,
  };
}

export function getSuggestedDeliveryChargeCents(policy: DeliveryPricingPolicy, goodsTotalCents: number): number {
  const threshold = policy.free_delivery_threshold_cents ?? 0;
  // Reaching the threshold exactly is enough: with a fee of 1500 and a threshold of 20000, goods
  // of 19999 suggest 1500 and goods of 20000 suggest 0. A threshold of null or 0 never makes
  // delivery free, so the flat fee applies.
  const isFree = policy.mode === 'free_over_threshold' && threshold > 0 && goodsTotalCents >= threshold;
  return isFree || policy.mode === 'manual' ? 0 : policy.flat_fee_cents;
}
