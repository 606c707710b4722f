import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { isOnline } from '#platform/network.ts';
import { readPartnerGroup } from '#services/customers/account/profile.ts';
import {
  COUPON_NOT_USABLE,
  PARTNER_DEALS_NEED_INTERNET,
  previewPosCouponTotals,
} from '#services/partners/pos-terms.ts';
import type { PaymentMetadata, SaleLinePayload } from '#services/sales/payments/tenders/checkout-metadata.ts';
import type { AppliedCoupon } from '#services/till/checkout/sale-metadata.ts';

/** A coupon is valid for the sale that the cloud checked: a change of customer or total drops it. */
export function usePartnerCoupon(metadata: PaymentMetadata, items: SaleLinePayload[]) {
  const { store_id, customer_id, partner_id, subtotal_cents, total_cents } = metadata;
  // A partner may have coupons and no price book, which is all that the sale itself knows of them.
  const group = useLocalQuery(
    async (db) => (customer_id ? readPartnerGroup(store_id, customer_id, db) : null),
    [store_id, customer_id],
  );
  const partnerId = partner_id ?? group.data?.partnerId;
  const saleKey = `${customer_id}:${total_cents}`;
  const [granted, setGranted] = useState<AppliedCoupon & { saleKey: string }>();

  /** Returns the reason for a refusal, or null. */
  async function apply(code: string): Promise<string | null> {
    if (!(await isOnline())) return PARTNER_DEALS_NEED_INTERNET;
    const sale = { coupon_code: code, customer_id, partner_id: partnerId, items, subtotal_cents, total_cents };
    const { discountCents, validation, message } = await previewPosCouponTotals(store_id, sale);
    if (discountCents <= 0) return message ?? COUPON_NOT_USABLE;
    setGranted({ code, discountCents, validation, saleKey });
    return null;
  }

  return {
    offered: Boolean(partnerId),
    applied: granted?.saleKey === saleKey ? granted : null,
    apply,
    remove: () => setGranted(undefined),
  };
}
