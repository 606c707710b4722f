// Reports of one outlet that look for what is out of the ordinary.

import { formatBusinessDate } from '#lib/calendar/index.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { rungUpBySql } from '#lib/trade/people/rung-up-by.ts';
import { sumBy } from '#lib/values.ts';
import { described } from '../core/call.ts';
import { can } from '../members/access.ts';
import { costsFor } from '../members/costs.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { senderSql } from '../members/members.ts';
import { outletReportCalls } from './calls.ts';
import { askedDays, groupsOf, type ReportScope, readOutlets } from './scope.ts';
import { SALE_STANDS, SOLD_IN_PERIOD } from './tickets.ts';

/**
 * Sets two windows: listing exceptions look back 30 days, and the agreed-price report 60 days for
 * lines sold under half their worth.
 */
const RECENT_DAYS = 30;
const RECENT_TICKETS = 100;

/**
 * Narrows a period report to one outlet, taken from the actor and not from the query. Rights are
 * looked up when a reader calls holds.
 */
function scopeAt(call: WorkCall): ReportScope {
  const { cloud, query, actor } = call;
  return { cloud, query, outlets: [askedDays(call, actor.store)], holds: (right) => can(actor, right) };
}

type Side = { amount_cents?: number; status?: string; quantity?: number } | null;

/**
 * Gives one detail per book for each differing field: 500 in the till against 450 in the sales
 * book yields amount twice, once for till and once for sales. With one side null, it names just
 * the book that lacks the record.
 */
function disagreements(till: Side, sales: Side) {
  if (!till || !sales) return [{ field: 'missing_side', book: till ? 'sales' : 'till' }];
  // A field that neither side carries is undefined on both and counts as equal, so sales never
  // report stock here and stock never reports amount or status.
  const differing = [
    till.amount_cents !== sales.amount_cents && 'amount',
    till.status !== sales.status && 'status',
    till.quantity !== sales.quantity && 'stock',
  ];
  return differing.flatMap((field) => (field ? ['till', 'sales'].map((book) => ({ field, book })) : []));
}

const compared = (title: string, sku: string | null, till: Side, sales: Side) => ({
  title,
  sku,
  details: disagreements(till, sales),
  sides: { till, sales },
});

/** The two books word their states differently. */
const STANDING = (lifecycle: string, status: string) =>
  `CASE WHEN ${CALLED_OFF.sql(lifecycle)} THEN 'Voided' WHEN ${status} = 'refunded' THEN 'Returned'
     WHEN ${status} = 'partially_refunded' THEN 'Partly returned' ELSE 'Sold' END`;

/**
 * What the goods of a line cost today, piece by piece: somebody should look at a far lower price, by whatever pack, book or
 * offer it came, and however long it stood.
 */
const WORTH = '(coalesce(listing.price_cents, p.price_cents) * coalesce(l.base_quantity, l.quantity))';

export const outletReportRoutes = described(outletReportCalls, {
  'GET /stores/:storeId/listing-exceptions': atOutlet('reports:view_staff', (call) => {
    const { store } = call.actor;
    // IS NOT also compares nulls, so a product without a catalog is off_catalog only in a store
    // that has one. That reason wins over product_inactive when both hold. A line with neither
    // timing nor reason was sold while its listing was already inactive and has not been changed
    // since.
    const lines = call.cloud.db.all<Record<'id' | 'kind' | 'created_at' | 'timing' | 'reason', string>>(
      `SELECT s.id, s.placed_at AS created_at,
         iif(s.source ->> 'fulfillment_mode' = 'deliver_later' OR s.channel <> 'in_store', 'order', 'sale') AS kind,
         CASE WHEN listing.product_id IS NULL THEN 'never_listed'
           WHEN NOT listing.is_active AND listing.updated_at > s.placed_at THEN 'sold_before_delist' END AS timing,
         CASE WHEN p.catalog_id IS NOT @catalog THEN 'off_catalog' WHEN p.is_active = 0 THEN 'product_inactive' END AS reason
       FROM sales s CROSS JOIN sale_items l ON l.sale_id = s.id JOIN products p ON p.id = l.product_id
       LEFT JOIN store_products listing ON listing.store_id = s.store_id AND listing.product_id = p.id
       WHERE ${SALE_STANDS} AND s.placed_at >= @from AND l.deleted_at IS NULL
         AND (NOT coalesce(listing.is_active, 0) OR reason IS NOT NULL) ORDER BY s.placed_at DESC`,
      {
        store: store.id,
        catalog: store.catalog_id,
        channel: null,
        from: toIso(call.cloud.now() - RECENT_DAYS * DAY_MS),
      },
    );
    const rows = groupsOf(lines, ({ id }) => id).map((own) => {
      const { id, kind, created_at } = own[0];
      return { id, kind, created_at, exceptions: own.map(({ timing, reason }) => ({ timing, reason })) };
    });
    // The limit counts tickets. A LIMIT in the query would count lines and could drop some
    // exceptions of the last ticket.
    return { rows: rows.slice(0, RECENT_TICKETS) };
  }),

  'GET /stores/:storeId/agreed-prices/report': atOutlet('reports:view_financial', (call) => {
    // Written into the SQL as a literal, because readOutlets is given only the scope and the
    // query.
    const lately = toIso(call.cloud.now() - 2 * RECENT_DAYS * DAY_MS);
    // A line gets in if its price was agreed, if unapproved_prices holds it without is_of_its_day,
    // or if it sold lately for under half its worth today. Two pieces worth 1000 each and sold for
    // 900 together show a public price of 1000 and 1100 given away. The max keeps a line sold
    // above its public price at 0, so that it cannot shrink the total.
    const lines = readOutlets<{ given_away_cents: number; is_old_price: number }>(
      scopeAt(call),
      `SELECT sale_id, line_id, sold_at, product_name, quantity, unit, round(public_unit_price_cents) AS public_unit_price_cents,
         round(unit_price_cents) AS unit_price_cents, unit_cost_cents, approver_name, is_old_price, cashier_name,
         max(0, round(quantity * coalesce(public_unit_price_cents, 0) - paid_cents)) AS given_away_cents
       FROM (SELECT s.id AS sale_id, l.id AS line_id, s.placed_at AS sold_at, l.product_name, l.quantity,
           l.selected_uom_name AS unit,
           coalesce(low.charged_cents, iif(l.price_source = 'agreed', l.public_unit_price_cents, round(${WORTH} / l.quantity)))
             AS public_unit_price_cents,
           coalesce(low.paid_cents, l.unit_price_cents) AS unit_price_cents, l.unit_cost_cents,
           coalesce(low.paid_cents * l.quantity, l.subtotal_cents) AS paid_cents,
           iif(low.id IS NULL, ${personNameSql('approver')}, NULL) AS approver_name,
           coalesce(low.is_old, l.price_source IS NOT 'agreed') AS is_old_price, ${personNameSql('cashier')} || ${senderSql('transactions', 's.id', 'cashier.id')} AS cashier_name
         FROM sales s CROSS JOIN transaction_items l ON l.transaction_id = s.id
         LEFT JOIN unapproved_prices low ON low.id = l.id AND NOT low.is_of_its_day
         LEFT JOIN products p ON p.id = l.product_id
         LEFT JOIN store_products listing ON listing.store_id = s.store_id AND listing.product_id = p.id
         LEFT JOIN users approver ON approver.id = l.agreed_approver_user_id
         LEFT JOIN users cashier ON cashier.id = ${rungUpBySql('s')}
         WHERE ${SOLD_IN_PERIOD} AND l.deleted_at IS NULL
           AND (l.price_source = 'agreed' OR low.id IS NOT NULL OR s.placed_at > '${lately}' AND l.subtotal_cents < ${WORTH} / 2))
       ORDER BY sold_at DESC`,
    );
    const rows = lines.map((line) => ({ ...line, is_old_price: line.is_old_price === 1 }));
    const totals = { given_away_cents: sumBy(rows, (row) => row.given_away_cents) };
    return costsFor(call.actor, { data: { rows, totals } });
  }),

  'GET /stores/:storeId/sales-comparison': atOutlet('settings:read', (call) => {
    const scope = scopeAt(call);
    // Both books use the same id for a sale, which lets the union be grouped into pairs. Column
    // names come from the first SELECT, so the second must keep its order: placed_at lands in at,
    // 'sales' in book. STANDING gives both statuses the same words, or equal states would count as
    // different.
    const tickets = readOutlets<{
      id: string;
      payment_ref: string | null;
      at: string;
      book: string;
      amount_cents: number;
      status: string;
    }>(
      scope,
      `SELECT id, payment_ref, created_at AS at, 'till' AS book, total_cents AS amount_cents,
         ${STANDING('payment_status', 'payment_status')} AS status
       FROM transactions WHERE store_id = @store AND created_at >= @from AND created_at < @to AND deleted_at IS NULL
         AND id NOT IN (SELECT id FROM sale_returns)
       UNION ALL
       SELECT id, (SELECT payment_ref FROM transactions WHERE id = sales.id), placed_at, 'sales', total_cents, ${STANDING('lifecycle_status', 'buyer_payment_status')}
       FROM sales WHERE store_id = @store AND placed_at >= @from AND placed_at < @to AND deleted_at IS NULL ORDER BY at DESC`,
    );
    const sales = groupsOf(tickets, ({ id }) => id).map((own) => {
      const side = (name: string) => {
        const row = own.find(({ book }) => book === name);
        // Null tells disagreements that the record is missing; an empty object would be reported
        // as a different amount and status.
        return row ? { amount_cents: row.amount_cents, status: row.status } : null;
      };
      return compared(
        `Sale ${orderNumber(own[0].id, own[0].payment_ref)} · ${formatBusinessDate(own[0].date)}`,
        null,
        side('till'),
        side('sales'),
      );
    });
    // total gives 0 where a product has no floor balance. With sum the comparison would be null
    // and the product would drop out, whereas now a count of 5 is listed against 0. Unlike sales,
    // which stay in the list when they agree, stock arrives here with differences only.
    const stock = readOutlets<{ name: string; sku: string | null; counted: number; balance: number }>(
      scope,
      `SELECT p.name, p.sku, i.quantity AS counted, (SELECT total(b.quantity_base) FROM inventory_balances b
         JOIN inventory_locations l ON l.id = b.location_id
         WHERE b.product_id = p.id AND b.store_id = @store AND l.location_type = 'floor') AS balance
       FROM inventory i JOIN products p ON p.id = i.product_id
       WHERE i.store_id = @store AND i.deleted_at IS NULL AND p.deleted_at IS NULL AND abs(counted - balance) > 1e-6`,
    ).map((row) => compared(row.name, row.sku, { quantity: row.counted }, { quantity: row.balance }));
    const books = [
      { id: 'till', title: 'Till records' },
      { id: 'sales', title: 'Sales book' },
    ];
    return { books, records: [...sales, ...stock] };
  }),
});
