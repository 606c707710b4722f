// What waits to be paid out: the sales, and the payments on account that have no sale.
import { nowIso } from '#lib/time.ts';
import { listCollectEscrow, reconcileEscrowPayoutBatches } from '#services/sales/payments/escrow.ts';
import { originFromVisitId } from '#services/sales/sale-origin.ts';
import type { OrderReport, OrderTicket } from './tickets.ts';

/**
 * Taken from what `listCollectEscrow` answers, so a change in its shape shows up here when types
 * are checked.
 */
type Collected = Awaited<ReturnType<typeof listCollectEscrow>>['payments'][number];

const LABEL = 'Account collect';

/**
 * The payment reference becomes the row's `id`, which `withAccountCollects` relies on to tell what
 * a report already holds. Escrow and payout status are passed on as the payment has them, with no
 * default.
 */
function toAccountCollectRow(storeId: string, payment: Collected): OrderTicket {
  const { payment_ref, amount_cents: cents } = payment;
  // Only null or undefined falls through to the next time. The current time is the last resort, as
  // a ticket needs a date to stand under.
  const orderDate = payment.created_at ?? payment.updated_at ?? nowIso();
  return {
    id: payment_ref,
    storeId,
    ...{ cashierId: null, cashierName: null, institutionName: null, departmentName: null },
    customerId: payment.customer_id,
    customerName: payment.customer_name ?? LABEL,
    customerPhone: payment.customer_phone,
    ...{ orderStatus: 'completed', fulfillmentStatus: 'not_required' },
    ...({ statusKey: 'others', displayStatusKey: 'others', displayStatusLabel: LABEL } as const),
    ...({ saleChannel: 'pos', sourceLabel: LABEL } as const),
    visitId: payment.visit_id,
    origin: originFromVisitId(payment.visit_id),
    ...{ paymentMethod: 'mobile_money', paymentStatus: 'completed', buyerPaid: true, storeFundsReceived: false },
    ...({ storeFundsState: 'held_in_escrow', moneyStatusLabel: 'In escrow' } as const),
    escrowStatus: payment.escrow_status,
    payoutStatus: payment.payout_status,
    ...{ escrowHoldReason: null, escrowDisputeReason: null },
    ...{ couponDiscountCents: 0, marketplaceCommissionCents: 0, creditAppliedCents: 0, taxCents: 0, shippingCents: 0 },
    ...{ marketplaceNetPayoutCents: cents, totalCents: cents, amountPaidCents: cents, subtotalCents: cents },
    ...({ deliverySettlement: 'unset', deliveryPaymentStatus: 'not_applicable', deliveryDateLocked: false } as const),
    ...{ expectedDeliveryAt: null, proposedDeliveryAt: null, deliveredAt: null },
    ...{ fulfillmentBatchId: null, fulfillmentBatchCode: null },
    ...{ orderDate, createdAt: orderDate, updatedAt: payment.updated_at ?? orderDate },
    ...{ itemCount: 0, quantityTotal: 0, items: [], dueCents: 0, synced: true },
    metadata: {
      account_collect: true,
      payment_only: true,
      collect_escrow: true,
      payment_ref,
      hubtel_flow: 'direct_receive',
    },
  };
}

/** Without the cloud, only the report's own orders. */
export async function withAccountCollects(storeId: string, report: OrderReport): Promise<OrderReport> {
  // Awaited before the list is read, so that the list is asked for only once the batches have been
  // dealt with. Neither call is caught here: if one rejects, the whole report does.
  await reconcileEscrowPayoutBatches(storeId);
  const { payments } = await listCollectEscrow(storeId, report.range);
  // Compares order ids with payment references, because a collect's row has its reference as `id`.
  // A report that already went through here does not get the same rows twice.
  const listed = new Set(report.orders.map(({ id }) => id));
  const collects = payments.filter(({ payment_ref }) => !listed.has(payment_ref));
  // The collects go ahead of the orders, and nothing is sorted again by date. The report that was
  // passed in stays unchanged: a new one is returned with the same range and other fields.
  return { ...report, orders: [...collects.map((each) => toAccountCollectRow(storeId, each)), ...report.orders] };
}
