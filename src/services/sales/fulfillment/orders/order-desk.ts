// What the order desk lists, and the figures it shows of an order.
import { sharedDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { plainAmount } from '#lib/money.ts';
import { refundCents } from '#lib/trade/money/money-back.ts';
import { UNDONE } from '#lib/trade/orders/called-off.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { readOpenOrder } from '../../allocations/open-orders.ts';
import { readPaidBy } from '../../money-back/paid-by.ts';
import { legacyLocalToSales } from '../../projection/legacy-local-to-sales.ts';
import {
  reconcileOnlineSaleFulfillment,
  reconcilePosFulfillmentFromMetadata,
  reconcileSalesSyncedFlag,
} from '../../projection/reconcile-sales.ts';
import {
  orderMoneyFigures,
  suppliedCents,
  type WithLinkedDue,
  withLinkedPaymentMoney,
  withOpenMoney,
} from '../../records/linked-money.ts';
import { salesService } from '../../records/sales-service.ts';
import type { SalesRecord, SalesRecordQuery } from '../../records/types.ts';
import { readShortRefund } from '../../returns/short-refund.ts';
import { shouldRunSalesHealers } from '../../sync-capabilities.ts';
import { fulfillmentStatusLabel, standingOf } from '../stages/status-words.ts';

/**
 * Takes the payment status as well as the stage, so the stage column alone does not tell how an
 * order stands.
 */
export const orderStatusOf = (order: SalesRecord): string | null =>
  standingOf(order.fulfillmentStatus, order.paymentStatus);

export const isOrderCalledOff = (order: SalesRecord): boolean => orderStatusOf(order) === 'cancelled';

/** Nothing is left to be done for it, at whatever stage it was. */
export const isOrderUndone = (order: SalesRecord): boolean => UNDONE.includes(orderStatusOf(order));

/** Also of an order whose goods came back in part: what is left of its debt stands on the account. */
export const orderOwing = (order: WithLinkedDue) => orderMoneyFigures(order, { settled: isOrderCalledOff(order) });

/** Every order that still needs something, however old, and the newest `limit` of all. */
export async function loadOrderDesk(
  query: SalesRecordQuery,
  db?: LocalDb,
): Promise<{ orders: WithLinkedDue[]; hasOlder: boolean }> {
  const queue = { ...query, fulfilmentQueueOnly: true };
  const newest = await salesService.getSalesRecords(queue, db);
  // A full page is taken to mean that there are older orders. With a limit of 50, exactly 50
  // orders give true even if there is no 51st; with no limit it is false.
  const hasOlder = newest.length === query.limit;
  // The second read has no limit, so it runs only when the first page was cut off. It leaves out
  // settled and cancelled orders, which would otherwise bring in the whole history.
  const open = hasOlder
    ? await salesService.getSalesRecords(
        {
          ...queue,
          limit: undefined,
          excludeSettledClean: true,
          excludeCancelled: true,
        },
        db,
      )
    : [];
  // An open order can be in both reads; keyed by id it is listed once, at its place among the
  // newest. Older open ones follow after.
  const all = new Map([...newest, ...open].map((order) => [order.id, order]));
  return { orders: await withLinkedPaymentMoney([...all.values()], db), hasOlder };
}

export async function loadDeskOrder(storeId: string, saleId: string, db?: LocalDb) {
  const detail = await salesService.getSaleDetail(storeId, saleId, db);
  if (!detail) return null;
  const open = await readOpenOrder(saleId, db);
  const order = withOpenMoney(detail, open);
  // A called-off order is not treated as short, so the three short figures below are zero for it
  // and no refund is looked up.
  const isShort = (order.shortSupplyGoodsCents ?? 0) > 0 && !isOrderCalledOff(order);
  const short = isShort ? await readShortRefund(saleId, db) : null;
  // What can be collected now is the debt less what is already awaited: 1000 owed with 300 awaited
  // leaves 700. If more is awaited than owed, it stops at 0.
  return {
    ...order,
    paidBy: await readPaidBy(order, open, db),
    collectableCents: Math.max(0, orderOwing(order).owedCents - (order.awaitingCents ?? 0)),
    shortRefundedCents: short?.refundedCents ?? 0,
    shortCreditedCents: short?.creditedCents ?? 0,
    /** Paid for missing goods, with no word of a refund on this device. */
    shortUnrefundedCents: short ? refundCents(short.back) : 0,
  };
}

export type DeskOrder = NonNullable<Awaited<ReturnType<typeof loadDeskOrder>>>;

/** The desk shows its list first. Tells whether it has to be read again. */
export async function repairOrderDesk(storeId: string): Promise<boolean> {
  // The awaits sit inside the array, so the repairs run one after another in this order, not side
  // by side. Where the healers should not run, the last entry is a plain false.
  const counts = [
    await attempt('[OrdersScreen] online sale fulfillment reconcile failed', () => reconcileOnlineSaleFulfillment()),
    await attempt('[OrdersScreen] missing-sale materialize failed', () =>
      legacyLocalToSales(sharedDb, storeId, null, { reach: 'sample' }),
    ),
    await attempt('[OrdersScreen] POS fulfillment reconcile failed', () =>
      reconcilePosFulfillmentFromMetadata(undefined, 'sample'),
    ),
    shouldRunSalesHealers() &&
      (await attempt('[OrdersScreen] sales.synced reconcile failed', () => reconcileSalesSyncedFlag())),
  ];
  // One repair that changed something is enough to ask for a new read; zero and false count as no
  // change.
  return counts.some(Boolean);
}

/**
 * The cells must stay in the order of the headings. Text goes through `spreadsheetText` and times
 * are given in the zone passed in, while `Owes` uses the same `orderOwing` as the desk, so the two
 * agree.
 */
export const ordersCsv = (orders: readonly WithLinkedDue[], timeZone: string): string =>
  buildCsv(
    ['Order', 'Placed', 'Customer', 'Stage', 'Batch', 'Tender', 'Total', 'Owes'],
    orders.map((order) => [
      spreadsheetText(orderNumber(order.id, order.paymentRef)),
      formatStoreDateTime(order.createdAt, timeZone),
      spreadsheetText(order.customerName),
      fulfillmentStatusLabel(orderStatusOf(order)),
      spreadsheetText(order.fulfillmentBatchCode),
      spreadsheetText(order.paymentMethod),
      plainAmount(suppliedCents(order)),
      plainAmount(orderOwing(order).owedCents),
    ]),
  );
