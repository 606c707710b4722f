/*
 * Decides whether the cashier goes straight to the prices or first needs somebody's approval, and
 * shows the sheet for that step. An approval from the approval sheet is kept in state here, which
 * swaps in the pricing sheet; when it lapses, the approval sheet comes back. Both steps close
 * through the same `onClose`.
 */
import { useEffect, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import {
  APPROVAL_LIFE_MS,
  approvalBy,
  DYNAMIC_PRICING_PERMISSION,
  listApprovers,
  shouldSkipDynamicPriceApproval,
} from '#services/till/agreed-prices.ts';
import type { Bargain } from '#services/till/price-arithmetic.ts';
import { useCartStore } from '#state/cart-store.ts';
import type { AgreedPriceApproval } from '#state/cart-types.ts';
import { ApprovalSheet } from './approval-sheet.tsx';
import { PricingSheet } from './pricing-sheet.tsx';

/** Agreed prices for this customer and sale. A cashier without the right needs an approver's passcode. */
export function AgreedPriceFlow({ lineId, onClose }: { lineId?: string; onClose(): void }) {
  const { can, loading, grantCache } = usePermission();
  const cashierId = useCartStore((cart) => cart.userId);
  const storeId = useCartStore((cart) => cart.storeId);
  const approvers = useLocalQuery(async (db) => (storeId ? listApprovers(storeId, db) : []), [storeId]);
  const [given, setGiven] = useState<AgreedPriceApproval>();
  // Held here, so that what was typed is still there after a second approval.
  const [bargain, setBargain] = useState<Bargain>({ drafts: {}, targetCents: null });

  // The timer starts anew with each approval given, and unmounting clears it.
  useEffect(() => {
    if (!given) return;
    const lapse = setTimeout(() => setGiven(undefined), APPROVAL_LIFE_MS);
    return () => clearTimeout(lapse);
  }, [given]);

  // Until the permissions and the approvers are loaded nothing is drawn, as a cashier who needs
  // nobody could otherwise see the approval sheet flash by.
  if (loading || approvers.loading || !cashierId || !storeId) return null;
  const managers = approvers.data ?? [];
  // The grants may still be unknown here, so the decision also hears whether the cashier is on the
  // approver list.
  const needsNobody = shouldSkipDynamicPriceApproval({
    hasPermission: can(...DYNAMIC_PRICING_PERMISSION),
    grantsKnown: grantCache !== null,
    selfIsListedApprover: managers.some(({ userId }) => userId === cashierId),
  });
  // The cashier's own approval is made at each render and never put in `given`, so the timer above
  // does not end it.
  const approval = given ?? (needsNobody ? approvalBy(cashierId) : null);
  return approval ? (
    <PricingSheet lineId={lineId} approval={approval} bargain={bargain} onChange={setBargain} onClose={onClose} />
  ) : (
    <ApprovalSheet storeId={storeId} managers={managers} onApproved={setGiven} onClose={onClose} />
  );
}
