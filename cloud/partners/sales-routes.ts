/*
 * Answers two read-only calls on an outlet's sales on partner terms: totals for each partner, and
 * the single lines sold. Both get their sales from the same query and day filter, so they cover
 * the same sales for the same query parameters. The figures go through the short-supply SQL
 * helpers.
 */
import { businessDateInTimezone } from '#lib/calendar/index.ts';
import { soldCentsSql, soldQuantitySql, soldTotalSql } from '#lib/trade/orders/short-supply.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { described } from '../core/call.ts';
import type { Row } from '../core/tables.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { SALE_STANDS } from '../reports/tickets.ts';
import { partnerSalesCalls } from './calls.ts';

type Sale = Row<'sales'> & { partner_name: string | null; customer_name: string | null; sold_cents: number };

/** The outlet's sales on partner terms, newest first. A partner's include those of its sub-partners. */
function partnerSales(call: WorkCall): Sale[] {
  const { store } = call.actor;
  const { from, to, partner_id } = call.query;
  const sales = call.cloud.db.all<Sale>(
    `SELECT s.*, ${soldTotalSql('s')} AS sold_cents, p.name AS partner_name, c.name AS customer_name
     FROM sales s JOIN partners p ON p.id = s.partner_id LEFT JOIN customers c ON c.id = s.customer_id
     WHERE ${SALE_STANDS} AND (@partner IS NULL OR @partner IN (p.id, p.parent_partner_id))
     ORDER BY s.placed_at DESC`,
    { store: store.id, channel: null, partner: partner_id || null },
  );
  // Days are compared in the outlet's own time zone, so this happens here and not in the SQL. An
  // empty bound is replaced by the sale's own day, which always passes; both bounds are inclusive.
  return sales.filter(({ placed_at }) => {
    const day = businessDateInTimezone(new Date(placed_at), store.timezone);
    return (from || day) <= day && day <= (to || day);
  });
}

/**
 * The quantity can come out as zero, so the caller filters such lines out. Lines keep the order of
 * their rowid.
 */
const LINES_SQL = `
  SELECT line.product_name, ${soldQuantitySql('s')} AS quantity, line.selected_uom_name AS unit,
    line.unit_price_cents, ${soldCentsSql('s')} AS subtotal_cents
  FROM sale_items line JOIN sales s ON s.id = line.sale_id
  WHERE line.sale_id = ? AND line.deleted_at IS NULL ORDER BY line.rowid`;

const totalsOf = (sales: Sale[]) => ({
  sale_count: sales.length,
  total_cents: sumBy(sales, (sale) => sale.sold_cents),
  discount_cents: sumBy(sales, (sale) => sale.discount_cents),
});

export const partnerSalesRoutes = described(partnerSalesCalls, {
  'GET /stores/:storeId/partners/sales/report': atOutlet('partners:read', (call) => {
    const sales = partnerSales(call);
    // Grouped by the partner on the sale itself, so a sub-partner gets its own row even when its
    // parent was asked for. Highest total first.
    const rows = [...Map.groupBy(sales, (sale) => sale.partner_id)]
      .map(([partner_id, own]) => ({ partner_id, partner_name: own[0]?.partner_name, ...totalsOf(own) }))
      .sort((a, b) => b.total_cents - a.total_cents);
    return { data: { rows, totals: totalsOf(sales) } };
  }),

  'GET /stores/:storeId/partners/sales/lines': atOutlet('partners:read', (call) => {
    // Runs one query for each sale, so a wide range of days costs many.
    const lines = partnerSales(call).flatMap(({ id: sale_id, placed_at: sold_at, partner_name, customer_name }) =>
      call.cloud.db
        .all<JsonRecord & { quantity: number }>(LINES_SQL, sale_id)
        .filter(({ quantity }) => quantity > 0)
        .map((line) => ({ sale_id, sold_at, partner_name, customer_name, ...line })),
    );
    return { data: { lines } };
  }),
});
