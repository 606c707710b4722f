/*
 * Runs the cancelling of one unpaid order, from the check that it may be cancelled to the success
 * toast. `start` puts the chosen order in state, which opens the sheet; confirming there runs the
 * cancellation with the reason and money plan the sheet hands back. Success clears the order and
 * so closes the sheet, while a failure keeps it open with the error in words.
 */
import { useState } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { isOnline } from '#platform/network.ts';
import { showSuccessToast } from '#platform/toast.ts';
import { cancelUnpaidOrder } from '#services/sales/cancellation/cancel-order.ts';
import {
  type CancelMoney,
  describeOrderCancelFailure,
  orderCancelledToastMessage,
} from '#services/sales/cancellation/cancel-words.ts';
import { mayCancelOrder } from '#services/sales/payments/online/under-way.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import { useAction } from '#ui/index.ts';
import { CancelOrderSheet } from './cancel-order-sheet.tsx';

type Order = Pick<SalesRecord, 'id' | 'storeId' | 'saleChannel' | 'customerName' | 'paymentRef'>;

/** From "Cancel order" to the toast. Draw `dialog` somewhere. */
export function useCancelOrder(currency: string) {
  // Doubles as the open flag: the sheet is drawn only while an order is held.
  const [order, setOrder] = useState<Order | null>(null);
  const [error, setError] = useState<string | null>(null);
  const formatMoney = (cents: number) => formatCurrency(cents, currency);

  const cancel = useAction(async ({ id, storeId, saleChannel }: Order, reason: string, plan: CancelMoney | null) => {
    try {
      // Every channel other than 'pos' is cancelled as a marketplace order.
      const marketplace = saleChannel !== 'pos';
      const result = await cancelUnpaidOrder({ saleId: id, storeId, reason, marketplace, online: await isOnline() });
      setOrder(null);
      showSuccessToast(orderCancelledToastMessage(result, plan, formatMoney));
    } catch (failure) {
      setError(describeOrderCancelFailure(failure));
    }
  });

  return {
    async start(chosen: Order): Promise<void> {
      // When cancelling isn't allowed the sheet never opens, and nothing is reported from here.
      if (!(await mayCancelOrder({ storeId: chosen.storeId, saleId: chosen.id }))) return;
      // Closing the sheet resets only the order, so an error from an earlier attempt must be
      // cleared here.
      setError(null);
      setOrder(chosen);
    },
    dialog: order && (
      <CancelOrderSheet
        orderLabel={`order #${orderNumber(order.id, order.paymentRef)}`}
        storeId={order.storeId}
        saleId={order.id}
        customerName={order.customerName}
        formatMoney={formatMoney}
        busy={cancel.busy}
        error={error}
        onClose={() => setOrder(null)}
        onConfirm={(reason, plan) => cancel.run(order, reason, plan)}
      />
    ),
  };
}
