/*
 * Warns about a delivery fee still to be collected for one sale, and lets a user who may update
 * orders mark it as collected. The amount is worked out from the order's ticket, and the button
 * runs the shared settlement edit.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { loadOrderTicket } from '#services/reports/orders/tickets.ts';
import { feeToCollectCents } from '#services/reports/orders/view-rows.ts';
import { Banner, Button } from '#ui/index.ts';
import { useDeliverySettlement } from './use-delivery-edit.ts';

interface FeeToCollectProps {
  storeId: string;
  saleId: string;
  currency: string;
}

/** The fee is no part of what an order owes, so whoever takes the payment would forget it. */
export function FeeToCollect({ storeId, saleId, currency }: FeeToCollectProps) {
  const { can } = usePermission();
  const fee = useDeliverySettlement(saleId);
  const ticket = useLocalQuery((db) => loadOrderTicket({ storeId }, saleId, db), [storeId, saleId]).data;
  // Without a ticket, as while it loads, the fee counts as 0, so no banner shows before the amount
  // is known.
  const cents = ticket ? feeToCollectCents(ticket) : 0;
  // Has to stay below the hooks, which React needs called in the same order on each render.
  if (cents === 0) return null;
  return (
    <Banner
      tone="warning"
      action={
        can('orders', 'update') && (
          <Button
            size="sm"
            variant="secondary"
            title="Collect delivery fee"
            loading={fee.busy}
            onPress={fee.markCollected}
          />
        )
      }
    >
      {`Delivery fee unpaid · ${formatCurrency(cents, currency)}`}
    </Banner>
  );
}
