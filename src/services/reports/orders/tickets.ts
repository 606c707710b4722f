// The rows of the order reports, with what each still owes.
import { toStoreFilterInstants } from '#lib/calendar/index.ts';
import { wholeCents } from '#lib/money.ts';
import { asRecords, statusWord, sumBy } from '#lib/values.ts';
import { type LinkedLedgers, loadSaleLinkedLedgerBySale } from '#services/sales/allocations/linked-ledger.ts';
import { paymentFollowUpDueCents } from '#services/sales/allocations/ticket-due.ts';
import { PART_PAID_MONEY_LABEL } from '#services/sales/part-paid.ts';
import { normalizeSaleLine } from '#services/sales/returns/snapshot.ts';
import { loadStoreTimezone } from '../store-timezone.ts';
import { createPresetRange, type OrderDatePreset } from './date-presets.ts';
import { type OrderReportQuery, orderReportsService } from './order-reports-service.ts';
import type { OrderReportRow } from './order-row.ts';
import { listSaleIdsToDeliver, type OrderReportItem } from './stored-rows.ts';
import { loadCustomerDueCentsById, salesCreditCoverByTicket, salesTicketMoneyLabel } from './ticket-money.ts';

export type OrderTicket = OrderReportRow & { dueCents: number };

export type TicketScope = Pick<OrderReportQuery, 'storeId' | 'cashierId'>;

export const ORDER_REPORT_TABLES = [
  ...(['transactions', 'sales', 'orders', 'customers'] as const),
  ...(['credit_transactions', 'payment_allocations', 'use_credit_allocations'] as const),
];

export const isReturnTicket = (row: OrderReportRow): boolean => row.metadata?.type === 'return';

export const isCancelledTicket = (row: OrderReportRow): boolean => row.displayStatusKey === 'cancelled';

/** A return keeps its lines in its metadata. */
const returnedItemsOf = (row: OrderReportRow): OrderReportItem[] =>
  asRecords(row.metadata?.returnedItems).map((stored, index) => {
    const line = normalizeSaleLine(stored);
    return {
      ...line,
      id: `${row.id}:${index}`,
      orderId: row.id,
      productSku: null,
      quantity: -line.quantity,
      selectedQuantity: -line.quantity,
      baseQuantity: -line.quantity * line.conversionFactor,
      subtotalCents: -wholeCents(stored.refundCents ?? line.quantity * line.unitPriceCents),
      fulfilledSelectedQuantity: null,
      unavailableSelectedQuantity: 0,
      shortReason: null,
    };
  });

function toTicket(row: OrderReportRow, ledgers: LinkedLedgers): OrderTicket {
  if (isReturnTicket(row)) {
    const items = row.items.length > 0 ? row.items : returnedItemsOf(row);
    const counts = { itemCount: items.length, quantityTotal: sumBy(items, (item) => item.quantity) };
    const moneyStatusLabel = isCancelledTicket(row) ? 'Cancelled' : 'Refund';
    return { ...row, ...counts, items, moneyStatusLabel, displayStatusLabel: 'Return', dueCents: 0 };
  }
  // Their rows still tell of money that was paid or promised.
  if (isCancelledTicket(row)) return { ...row, dueCents: 0, moneyStatusLabel: 'Cancelled' };
  const dueCents = statusWord(row.paymentStatus) === 'refunded' ? 0 : paymentFollowUpDueCents(row, ledgers);
  const hasPayments = (ledgers.get(row.id)?.collectedCents ?? 0) > 0 || (row.amountPaidCents ?? 0) > 0;
  const isPartPaid =
    ['Unpaid', 'On account'].includes(row.moneyStatusLabel) && hasPayments && dueCents > 0 && dueCents < row.totalCents;
  return { ...row, dueCents, moneyStatusLabel: isPartPaid ? PART_PAID_MONEY_LABEL : row.moneyStatusLabel };
}

export async function readTickets(query: OrderReportQuery) {
  const snapshot = await orderReportsService.getSnapshot(query);
  const ledgers = await loadSaleLinkedLedgerBySale(snapshot.orders.map(({ id }) => id));
  return { ...snapshot, ledgers, orders: snapshot.orders.map((row) => toTicket(row, ledgers)) };
}

interface Wanted extends Pick<OrderReportQuery, 'owingOnly'> {
  focusSaleId?: string;
  /** Over all time, an order that still has to go out must not be pushed off the list by newer sales. */
  allToDeliver?: boolean;
}

export async function loadOrderReport(
  scope: TicketScope,
  preset: OrderDatePreset,
  { focusSaleId, allToDeliver, owingOnly }: Wanted = {},
) {
  const { startDate, endDate } = createPresetRange(preset);
  const range = toStoreFilterInstants(startDate, endDate, await loadStoreTimezone(scope.storeId));
  const toDeliver = allToDeliver && preset === 'all' ? await listSaleIdsToDeliver(scope.storeId) : [];
  const includeSaleIds = [focusSaleId, ...toDeliver];
  const report = await readTickets({ ...scope, ...range, unbounded: preset === 'all', includeSaleIds, owingOnly });
  const owing = report.orders.filter((row) => !row.storeFundsReceived);
  const dueByCustomer = await loadCustomerDueCentsById(owing.map((row) => row.customerId));
  const cover = salesCreditCoverByTicket(report.orders, report.ledgers, dueByCustomer);
  const orders = report.orders.map((row) => ({
    ...row,
    moneyStatusLabel: salesTicketMoneyLabel(row.moneyStatusLabel, cover.get(row.id)),
  }));
  return { ...report, range, cover, orders };
}

export type OrderReport = Awaited<ReturnType<typeof loadOrderReport>>;

/** However old it is. */
export async function loadOrderTicket(scope: TicketScope, saleId: string): Promise<OrderTicket | null> {
  const { orders } = await readTickets({ ...scope, maxRows: 1, includeSaleIds: [saleId] });
  return orders.find(({ id }) => id === saleId) ?? null;
}
