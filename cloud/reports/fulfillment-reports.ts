/*
 * Measures how long orders take from being placed to being delivered, and whether they kept their
 * promise. ordersOf reads the orders of the period and gives each its hours and an on-time mark;
 * speedOf condenses a list of them into a count, an average and a share. One report lists the
 * orders singly, the other groups them by batch, and both take their totals from the orders
 * themselves. Orders still open are timed up to now, so their figures change from one reading to
 * the next.
 */
import { HOUR_MS, parseTimeMs } from '#lib/time.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { DELIVERED, NOT_REQUIRED } from '#lib/trade/orders/fulfillment-stage.ts';
import { soldTotalSql } from '#lib/trade/orders/short-supply.ts';
import { sumBy } from '#lib/values.ts';
import { groupsOf, percent, type ReportReader, type ReportScope, readOutlets } from './scope.ts';
import { labelOf, SOLD_IN_PERIOD } from './tickets.ts';

/** For an order without a promised date. */
const DEFAULT_PROMISE_HOURS = 48;

/**
 * The row as the SQL returns it. Times are still text here, and either of the last two may be
 * null.
 */
interface Order {
  at: string;
  sale_id: string;
  customer_name: string;
  amount_cents: number;
  status: string;
  batch_id: string | null;
  batch_code: string | null;
  batch_status: string | null;
  delivered_at: string | null;
  promised_at: string | null;
}

function ordersOf(scope: ReportScope) {
  // The same detail may be stored in several places and under two spellings. The first that is not
  // null wins: the order's column, then the sale's source, then the transaction's metadata.
  const detail = (key: string, other: string) =>
    `coalesce(o.${other}, s.source ->> '${key}', s.source ->> '${other}', t.metadata ->> '${key}')`;
  // Called-off orders are excluded, so they neither lengthen the average nor keep a batch open.
  // Goods taken along at once count only if they were put in a batch; IS NOT also keeps sales that
  // have no mode at all, which <> would drop.
  const orders = readOutlets<Order>(
    scope,
    `SELECT s.id AS sale_id, s.placed_at AS at, coalesce(c.name, o.customer_name, 'Walk-in Customer') AS customer_name,
       ${soldTotalSql('s')} AS amount_cents, s.fulfillment_status AS status, b.id AS batch_id, b.code AS batch_code, b.status AS batch_status,
       ${detail('deliveredAt', 'delivered_at')} AS delivered_at, ${detail('expectedDeliveryAt', 'expected_delivery_at')} AS promised_at
     FROM sales s LEFT JOIN orders o ON o.id = s.id LEFT JOIN transactions t ON t.id = s.id
     LEFT JOIN customers c ON c.id = s.customer_id LEFT JOIN fulfillment_batches b ON b.id = s.fulfillment_batch_id
     WHERE ${SOLD_IN_PERIOD} AND s.fulfillment_status <> '${NOT_REQUIRED}' AND NOT ${CALLED_OFF.sql('s.fulfillment_status')}
       AND (s.source ->> 'fulfillment_mode' IS NOT 'take_now' OR b.id IS NOT NULL) ORDER BY s.placed_at DESC`,
  );
  return orders.map(({ delivered_at, promised_at, ...order }) => {
    const placed = parseTimeMs(order.at) ?? 0;
    const isOver = DELIVERED.includes(order.status);
    // A delivered order without a usable delivery time has no end, and so no hours, instead of
    // being timed until now.
    const end = isOver ? parseTimeMs(delivered_at) : scope.cloud.now();
    const dayOf = scope.outlets.find(({ store }) => store.id === order.store_id)?.dayOf ?? String;
    // Rounded to a tenth: 100 minutes are 1.666 hours, times ten rounds to 17, which gives 1.7. A
    // delivery time before the order's own counts as 0.
    const hours = end === null ? null : Math.max(0, Math.round(((end - placed) / HOUR_MS) * 10) / 10);
    // A promise is a day, whatever time was stored with it.
    const isLate =
      end !== null &&
      (promised_at ? dayOf(new Date(end).toISOString()) > dayOf(promised_at) : Number(hours) > DEFAULT_PROMISE_HOURS);
    // An order without an end is marked on time too, since nothing shows it to be late. speedOf
    // leaves it out of the share.
    return { ...order, cycle_hours: hours, on_time: !isLate, isOver };
  });
}

function speedOf(orders: ReturnType<typeof ordersOf>) {
  // order_count covers all orders, the average and the share only those with hours. Of 5 orders
  // with 1 untimed and 3 on time, the share is 3 of 4.
  const timed = orders.filter((order) => order.cycle_hours !== null);
  const hours = sumBy(timed, (order) => order.cycle_hours ?? 0);
  return {
    order_count: orders.length,
    cycle_hours: timed.length > 0 ? Math.round((hours / timed.length) * 10) / 10 : null,
    sla_pct: percent(timed.filter((order) => order.on_time).length, timed.length),
  };
}

const basis = `Hours from order to delivery, or until now. On time is by the promised day, else within ${DEFAULT_PROMISE_HOURS} hours`;

export const FULFILMENT_REPORTS = {
  fulfilment_cycle_time(scope) {
    const orders = ordersOf(scope);
    const rows = orders.map(({ batch_status, status, isOver, ...order }) => ({ ...order, status: labelOf(status) }));
    return { rows, totals: speedOf(orders), basis };
  },

  batch_sla(scope) {
    // Orders without a batch are dropped first, or they would form a group of their own.
    const orders = ordersOf(scope).filter((order) => order.batch_id);
    const rows = groupsOf(orders, (order) => order.batch_id).map((own) => {
      const { batch_id, batch_code, batch_status, store_id, store_name } = own[0];
      // A batch whose orders are all delivered reads as closed, whatever its stored status says.
      // While one is open, the stored status is shown.
      const status = labelOf(own.every((order) => order.isOver) ? 'closed' : batch_status);
      return { batch_id, batch_code, reference: batch_code, store_id, store_name, status, ...speedOf(own) };
    });
    return { rows, totals: speedOf(orders), basis };
  },
} satisfies Record<string, ReportReader>;
