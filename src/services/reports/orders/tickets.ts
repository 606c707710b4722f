/*
 * Reads the order rows of a period and makes each a ticket that says what is still owed. Both
 * loaders go through readTickets, which takes a snapshot, looks up ledgers and open orders for the
 * ids in it, and passes each row to toTicket. A whole report first turns its preset into instants
 * of the store's time zone, while a single ticket is asked for by id. When the list is capped, the
 * totals come from a separate read of the same period.
 */
import type { LocalDb } from '#db/types.ts';
// The rows of the order reports, with what each still owes.
import { toStoreFilterInstants } from '#lib/calendar/index.ts';
import { wholeCents } from '#lib/money.ts';
import { type OpenOrder, openCents } from '#lib/trade/orders/open-orders.ts';
import { asRecords, sumBy } from '#lib/values.ts';
import { listOutsideBook } from '#services/customers/books/outside-book.ts';
import { loadSaleLinkedLedgerBySale } from '#services/sales/allocations/linked-ledger.ts';
import { readOpenOrders } from '#services/sales/allocations/open-orders.ts';
import { moneyLabelOf } from '#services/sales/records/linked-money.ts';
import { normalizeSaleLine } from '#services/sales/returns/snapshot.ts';
import { loadStoreTimezone } from '../store-timezone.ts';
import { createPresetRange, type OrderPeriod } from './date-presets.ts';
import { type OrderReportQuery, orderReportsService } from './order-reports-service.ts';
import type { OrderReportRow } from './order-row.ts';
import { listSaleIdsToDeliver, type OrderReportItem } from './stored-rows.ts';
import { sumTickets } from './ticket-sums.ts';

export type OrderTicket = OrderReportRow & {
  /** All that is still open on it. */
  dueCents: number;
  /** Of that, what a cheque is to pay once it clears. */
  awaitingCents: number;
  /** Its customer is in another Sales Rep's book, or in nobody's, and so is what they owe. */
  isOutsideBook?: boolean;
};

export interface TicketScope extends Pick<OrderReportQuery, 'storeId' | 'cashierId'> {
  /** The Sales Rep who is looking. */
  repId?: string | null;
}

export const isReturnTicket = (row: Partial<Pick<OrderReportRow, 'metadata'>>): boolean =>
  row.metadata?.type === 'return';

export const isCancelledTicket = (row: Partial<Pick<OrderReportRow, 'displayStatusKey'>>): boolean =>
  row.displayStatusKey === 'cancelled';

/** A return keeps its lines in its metadata. */
const returnedItemsOf = (row: OrderReportRow): OrderReportItem[] =>
  asRecords(row.metadata?.returnedItems).map((stored, index) => {
    const line = normalizeSaleLine(stored);
    // A refund stored on the line wins, even one of 0; otherwise it is quantity times unit price.
    // Two pieces at 300 without a stored refund give -600.
    const subtotalCents = -wholeCents(stored.refundCents ?? line.quantity * line.unitPriceCents);
    // Quantities are negative so that returns lower any sum they are part of: 2 packs with a
    // conversion factor of 12 give a baseQuantity of -24. The sold fields repeat the same figures,
    // as reports of sold lines read those.
    return {
      ...line,
      id: `${row.id}:${index}`,
      orderId: row.id,
      productSku: null,
      priceSource: null,
      publicUnitPriceCents: null,
      quantity: -line.quantity,
      selectedQuantity: -line.quantity,
      baseQuantity: -line.quantity * line.conversionFactor,
      subtotalCents,
      soldQuantity: -line.quantity,
      soldCents: subtotalCents,
      fulfilledSelectedQuantity: null,
      unavailableSelectedQuantity: 0,
      shortReason: null,
    };
  });

/**
 * Returns are tested before cancellations, so a cancelled return still reads "Return" and only its
 * money label says "Cancelled".
 */
function toTicket(row: OrderReportRow, order: OpenOrder): OrderTicket {
  const nothing = { dueCents: 0, awaitingCents: 0 };
  if (isReturnTicket(row)) {
    // Lines of the row itself come first; the metadata serves only when there are none. Both
    // counts are then taken anew from the lines chosen.
    const items = row.items.length > 0 ? row.items : returnedItemsOf(row);
    const counts = { itemCount: items.length, quantityTotal: sumBy(items, (item) => item.quantity) };
    const standing = row.totalCents === 0 ? 'Return' : 'Refund';
    const moneyStatusLabel = isCancelledTicket(row) ? 'Cancelled' : standing;
    return { ...row, ...counts, items, moneyStatusLabel, displayStatusLabel: 'Return', ...nothing };
  }
  if (isCancelledTicket(row)) return { ...row, ...nothing, moneyStatusLabel: 'Cancelled' };
  // Goods that could not be supplied come off the total first: 1000 with 300 short is judged as
  // 700.
  const moneyStatusLabel = moneyLabelOf(row, order, row.totalCents - (row.shortSupplyGoodsCents ?? 0));
  return { ...row, dueCents: openCents(order), awaitingCents: order.awaitingCents, moneyStatusLabel };
}

export async function readTickets({ repId, ...query }: OrderReportQuery & Pick<TicketScope, 'repId'>, db?: LocalDb) {
  const snapshot = await orderReportsService.getSnapshot(query, db);
  const ids = snapshot.orders.map(({ id }) => id);
  // The second read starts only after the first has ended, since each is awaited inside the array.
  const [ledgers, openOf] = [await loadSaleLinkedLedgerBySale(ids, db), await readOpenOrders(ids, db)];
  // Without a repId nobody's book is looked up, and no ticket gets the mark.
  const outside = repId
    ? await listOutsideBook(
        snapshot.orders.map((row) => row.customerId),
        repId,
        db,
      )
    : new Set();
  const orders = snapshot.orders.map((row) => ({
    ...toTicket(row, openOf(row.id)),
    ...(outside.has(row.customerId) && { isOutsideBook: true }),
  }));
  return { ...snapshot, ledgers, orders };
}

interface Wanted extends Pick<OrderReportQuery, 'owingOnly'> {
  focusSaleId?: string;
  /** Over all time, an order that still has to go out must not be pushed off the list by newer sales. */
  allToDeliver?: boolean;
}

export async function loadOrderReport(
  scope: TicketScope,
  preset: OrderPeriod,
  { focusSaleId, allToDeliver, owingOnly }: Wanted = {},
  db?: LocalDb,
) {
  const { startDate, endDate } = createPresetRange(preset);
  const range = toStoreFilterInstants(startDate, endDate, await loadStoreTimezone(scope.storeId, db));
  // The ids are read only for all time; in a shorter period allToDeliver still limits the report
  // to orders through ordersOnly.
  const toDeliver = allToDeliver && preset === 'all' ? await listSaleIdsToDeliver(scope.storeId, db) : [];
  const includeSaleIds = [focusSaleId, ...toDeliver];
  const wanted = { includeSaleIds, owingOnly, ordersOnly: allToDeliver };
  const report = await readTickets({ ...scope, ...range, unbounded: preset === 'all', ...wanted }, db);
  // Null sums mean that the list is complete or is one of orders to deliver. The sums follow scope
  // and range alone, so owingOnly does not narrow them.
  return { ...report, range, sums: report.isCapped && !allToDeliver ? await sumTickets(scope, range, db) : null };
}

export type OrderReport = Awaited<ReturnType<typeof loadOrderReport>>;

/** However old it is. */
export async function loadOrderTicket(scope: TicketScope, saleId: string, db?: LocalDb): Promise<OrderTicket | null> {
  // The ticket is picked by id, so another row that comes along is never returned, and an id that
  // is not found gives null.
  const { orders } = await readTickets({ ...scope, maxRows: 1, includeSaleIds: [saleId] }, db);
  return orders.find(({ id }) => id === saleId) ?? null;
}
