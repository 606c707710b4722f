import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { approvalBy, DYNAMIC_PRICING_PERMISSION } from '#services/till/agreed-prices.ts';
import { useCartStore } from '#stores/cart-store.ts';
import type { AgreedPriceApproval } from '#stores/cart-types.ts';
import { ApprovalSheet } from './approval-sheet.tsx';
import { PricingSheet } from './pricing-sheet.tsx';

/** Prices for this customer and this sale. Whoever may not set them fetches somebody who may. */
export function AgreedPriceFlow({ onClose }: { onClose(): void }) {
  const { can, loading } = usePermission();
  const cashierId = useCartStore((cart) => cart.userId);
  const storeId = useCartStore((cart) => cart.storeId);
  const [given, setGiven] = useState<AgreedPriceApproval>();
  if (loading || !cashierId || !storeId) return null;
  const approval = given ?? (can(...DYNAMIC_PRICING_PERMISSION) ? approvalBy(cashierId) : null);
  return approval ? (
    <PricingSheet approval={approval} onClose={onClose} />
  ) : (
    <ApprovalSheet storeId={storeId} onApproved={setGiven} onClose={onClose} />
  );
}
