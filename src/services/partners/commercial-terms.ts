/*
 * Works out the minimum order and the notices that hold for a partner from its own values and its
 * parent's, and flags which of them came from the parent.
 */
import { partnerMinimumCents } from '#lib/trade/money/partner-minimum.ts';
import { firstText } from '#lib/values.ts';

interface PartnerTermsInput {
  ownMinimumOrderCents?: number | null;
  parentMinimumOrderCents?: number | null;
  ownNotices?: string | null;
  parentNotices?: string | null;
}

/** A group's own terms where it has any, else its parent's. */
export function resolveEffectivePartnerCommercialTerms(terms: PartnerTermsInput = {}) {
  // A missing or negative minimum counts as 0, so uses_parent_minimum_order is true as soon as the
  // resulting minimum is above that.
  const ownMinimum = Math.max(0, terms.ownMinimumOrderCents ?? 0);
  const minimum = partnerMinimumCents(ownMinimum, terms.parentMinimumOrderCents);
  const notices = firstText(terms.ownNotices, terms.parentNotices);
  return {
    minimum_order_cents: minimum,
    notices,
    uses_parent_minimum_order: minimum > ownMinimum,
    uses_parent_notices: notices !== firstText(terms.ownNotices),
  };
}
