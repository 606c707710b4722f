// What a partner's terms mean for a sale at the till.
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';

export const PARTNER_DEALS_NEED_INTERNET = 'Partner deals need an internet connection';

export const COUPON_NOT_USABLE = 'This coupon cannot be used on this sale.';

/**
 * Reads cents from an unknown value: no number counts as 0, a fraction is cut off and a negative
 * becomes 0, so 1250.9 gives 1250 and -5 gives 0.
 */
const wholeAmount = (value: unknown): number => Math.max(0, Math.trunc(firstNumber(value) ?? 0));

/**
 * Reaching the minimum exactly is enough: 1500 against a minimum of 2000 leaves 500 and is not ok,
 * 2000 leaves 0 and is. Without a minimum, every total passes.
 */
export function evaluatePartnerMinimumOrder(order: { minimumOrderCents?: unknown; orderTotalCents?: unknown }) {
  const [minimum, total] = [wholeAmount(order.minimumOrderCents), wholeAmount(order.orderTotalCents)];
  const remaining = Math.max(0, minimum - total);
  return { ok: remaining === 0, minimum_order_cents: minimum, order_total_cents: total, remaining_cents: remaining };
}

interface CouponPreview {
  discountCents: number;
  validation?: unknown;
  message?: string;
}

/** Only the cloud can judge a coupon. A failure is a discount of nothing, with its reason. */
export async function previewPosCouponTotals(storeId: string, body: object): Promise<CouponPreview> {
  try {
    const reply = await apiClient.post(apiPath`/stores/${storeId}/partners/pos/preview-totals`, body);
    const data = asRecord(asRecord(reply).data);
    // A reply that names no amount is also a discount of 0, but then without a message.
    const discountCents = firstNumber(asRecord(data.coupon).discount_cents) ?? 0;
    return { discountCents, validation: data.pos_partner_benefit_validation ?? null };
  } catch (error) {
    // Only an ApiError carries a payload to take the reason from; other failures get the general
    // text.
    const reason = error instanceof ApiError ? firstText(asRecord(error.payload).error) : null;
    return { discountCents: 0, message: reason ?? COUPON_NOT_USABLE };
  }
}
