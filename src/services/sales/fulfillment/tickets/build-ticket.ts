// An open order as one person takes it from start to finish. A ticket is never stored: it is built from the sale.
import type { Row } from '#db/schema/index.ts';
import { type OpenOrder, openCents } from '#lib/trade/orders/open-orders.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { codOverrideAllowed } from '#lib/trade/orders/unpaid-handover.ts';
import { firstText } from '#lib/values.ts';
import { readDeliveryFieldsFromSource } from '../../delivery-fields.ts';
import type { SalesDetail, SalesRecord } from '../../records/types.ts';
import { isMarketplaceChannel } from '../delivery/handover.ts';
import { evaluateOrderCancelEligibility } from '../orders/cancel-eligibility.ts';
import { stageOfStatus } from '../orders/order-rows.ts';
import { isDeliveryDateLocked } from '../stages/transition.ts';
import { deriveTicketActions } from './steps.ts';
import type {
  FulfilmentTicket,
  TicketAuthority,
  TicketCodDelivery,
  TicketFacts,
  TicketMoney,
  TicketViewer,
} from './types.ts';

/**
 * The record says how the sale was to be paid, while the sums come from the order. paidBy is only
 * passed on to a settled ticket.
 */
interface MoneyInput {
  record: SalesRecord;
  authority: TicketAuthority;
  momoHint?: string;
  order: OpenOrder;
  paidBy?: readonly string[];
}

/**
 * The few order columns that a ticket needs beside the sale record. A sale may have no such row,
 * and buildTicket then does without the shipping fee.
 */
export type TicketOrderRow = Pick<Row<'orders'>, 'id' | 'shipping_cents' | 'expected_delivery_at'>;

/**
 * Settled means that nothing is open at all. Otherwise the ticket owes what can be collected now,
 * which may be less than what is open: with 5000 cents open and none of it pickable, it is owing
 * with 0 outstanding.
 */
export function parseTicketMoney(input: MoneyInput): TicketMoney {
  const { record, authority, momoHint = '', order, paidBy = [] } = input;
  const isMarketplace = authority.kind === 'marketplace';
  if (openCents(order) === 0)
    return {
      kind: 'settled',
      via: isMarketplace ? 'prepaid_marketplace' : 'local',
      method: record.paymentMethod || null,
      paidBy,
    };
  const isCod = record.paymentMethod === 'cod';
  const owing = { kind: 'owing', outstandingCents: order.pickableCents } as const;
  // Marketplace money is confirmed online, and only for cash on delivery. No choice of payment
  // methods is offered for it.
  if (isMarketplace) return { ...owing, origin: 'marketplace', onlineRequired: true, canConfirmPayment: isCod };
  // The rest of a part payment is on the account too, and so is a cheque until it clears.
  const onAccount = order.isOnAccount && !isCod;
  // Cash and mobile money are both offered whatever method the sale names; the hint goes with
  // mobile money alone.
  return { ...owing, origin: 'pos', options: [{ method: 'cash' }, { method: 'mobile_money', momoHint }], onAccount };
}

/**
 * Null unless a cash on delivery order still has money open. The test is on the open sum and not
 * on the pickable one, so an order whose money waits on a cheque is still held as unpaid.
 */
export function codDeliveryFor(input: {
  method: string | null;
  order: OpenOrder;
  viewer: TicketViewer;
}): TicketCodDelivery | null {
  const { order, viewer } = input;
  const owedCents = openCents(order);
  if (input.method !== 'cod' || owedCents === 0) return null;
  // Open money of which nothing can be collected now counts as a pending cheque: 5000 open and 0
  // pickable gives true, 5000 open and 2000 pickable gives false. The viewer's jobRole is handed
  // over under the name role, which the override rule reads.
  return {
    owedCents,
    chequePending: order.pickableCents === 0,
    canOverride: codOverrideAllowed({ ...viewer, role: viewer.jobRole }),
  };
}

/**
 * Gathers the facts first and derives the actions from them, so the steps on offer rest on the
 * same money, stage and goods that the ticket shows. Without a detail the ticket is still built,
 * but has no lines.
 */
export function buildTicket(
  input: Omit<MoneyInput, 'authority'> & {
    detail: SalesDetail | null;
    localOrderRow?: TicketOrderRow | null;
    viewer: TicketViewer;
  },
): FulfilmentTicket {
  const { record, detail, localOrderRow, viewer } = input;
  const { id, storeId, cashierId, visitId, saleChannel, metadata, fulfillmentStatus, customerPhone, customerId } =
    record;
  const { deliveryAddress } = record;
  const authority: TicketAuthority = isMarketplaceChannel(saleChannel)
    ? { kind: 'marketplace', orderId: id, prepaid: record.buyerPaid }
    : { kind: 'local' };
  const { fulfillment_mode, stock_captured_at } = readDeliveryFieldsFromSource(metadata);
  const isDeliverLater = fulfillment_mode === 'deliver_later';
  // The local order row comes before the sale record, and a null there falls back to the record.
  const expectedAt = localOrderRow?.expected_delivery_at ?? record.expectedDeliveryAt;
  // Whether the stock has been taken, told by the stamp alone. It counts only for a deliver-later
  // sale; for others the goods are marked as not required.
  const deferred = stock_captured_at
    ? ({ kind: 'captured', at: stock_captured_at } as const)
    : ({ kind: 'deferred' } as const);
  const money = parseTicketMoney({ ...input, authority });
  // A buyer who fetches an online order gives no address, and pays no fee.
  const isSent = authority.kind === 'marketplace' && Boolean(deliveryAddress || localOrderRow?.shipping_cents);

  // One sign of delivery is enough for the handover: deliver-later mode, a marketplace address or
  // shipping fee, or an expected date. The total leaves out the missing goods, so 10000 cents with
  // 2500 short shows 7500, while subtotal and tax stay as recorded.
  const facts: TicketFacts = {
    id,
    storeId,
    cashierId,
    visitId,
    saleChannel,
    metadata,
    fulfillmentStatus,
    customerPhone,
    deliveryAddress,
    customerId,
    code: orderNumber(id, record.paymentRef),
    placedAt: record.createdAt,
    customerName: firstText(record.customerName) ?? 'Walk-in',
    paymentRef: record.paymentRef,
    note: record.notes,
    authority,
    handover:
      isDeliverLater || isSent || expectedAt
        ? { kind: 'delivery', expectedAt, dateLocked: isDeliveryDateLocked(metadata) }
        : { kind: 'pickup' },
    stage: stageOfStatus(fulfillmentStatus),
    goods: isDeliverLater ? deferred : { kind: 'not_required' },
    money,
    codDelivery: codDeliveryFor({ ...input, method: record.paymentMethod }),
    lines: (detail?.items ?? []).map((item) => ({
      id: item.id,
      productId: item.productId,
      name: item.productName,
      quantity: item.quantity,
      baseQuantity: item.baseQuantity,
      selectedQuantity: item.selectedQuantity,
      unitName: item.selectedUomName ?? item.selectedUomAbbreviation,
      unitPriceCents: item.unitPriceCents,
      lineTotalCents: item.subtotalCents,
      fulfilledSelectedQuantity: item.fulfilledSelectedQuantity,
      unavailableSelectedQuantity: item.unavailableSelectedQuantity,
    })),
    charges: {
      subtotalCents: record.subtotalCents,
      taxCents: record.taxCents,
      shippingCents: localOrderRow?.shipping_cents ?? null,
      // Nobody pays for what was not there.
      totalCents: record.totalCents - (record.shortSupplyGoodsCents ?? 0),
      remainingDueCents: input.order.pickableCents,
    },
  };
  // Cancelling is judged from the sale record and the viewer, apart from the steps derived from
  // the facts.
  return {
    ...facts,
    ...deriveTicketActions(facts, viewer),
    cancelEligible: evaluateOrderCancelEligibility(record, viewer).eligible,
  };
}
