/*
 * Warns that a delivery fee has already been collected on an order and offers to give it back
 * before the cancellation. The amount comes from the order ticket in the local database, and
 * pressing the button saves the fee as 0 through the shared delivery edit hook. Users who may not
 * update orders see the warning without the button.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { loadOrderTicket } from '#services/reports/orders/tickets.ts';
import { saveDeliveryFee } from '#services/sales/fulfillment/delivery/delivery-edits.ts';
import { Banner, Button } from '#ui/index.ts';
import { useDeliveryEdit } from '../delivery/use-delivery-edit.ts';

interface FeeTakenProps {
  storeId: string;
  saleId: string;
  formatMoney(cents: number): string;
}

/** What was paid for the delivery is no part of the order's money, so a cancellation leaves it with whoever took it. */
export function FeeTaken({ storeId, saleId, formatMoney }: FeeTakenProps) {
  const { can } = usePermission();
  const giveBack = useDeliveryEdit('save delivery fee');
  const ticket = useLocalQuery((db) => loadOrderTicket({ storeId }, saleId, db), [storeId, saleId]).data;
  // A ticket that is still loading, or that has no fee, counts as 0, so nothing is drawn.
  const cents = ticket?.feeTakenCents ?? 0;
  if (cents <= 0) return null;
  const amount = formatMoney(cents);
  const onPress = () =>
    giveBack.run(async () => {
      // `amount` was worked out at render, so the message still names the old sum after the fee is
      // saved as 0.
      await saveDeliveryFee(saleId, 0);
      return `Hand back ${amount} for the delivery.`;
    });
  return (
    <Banner
      tone="warning"
      action={
        can('orders', 'update') && (
          <Button size="sm" variant="secondary" title="Give it back" loading={giveBack.busy} onPress={onPress} />
        )
      }
    >
      {`${amount} was collected for the delivery. The shop keeps it unless you give it back first.`}
    </Banner>
  );
}
