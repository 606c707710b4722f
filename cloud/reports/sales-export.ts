// Every sale of an outlet and every return, as a file.
import { businessDateInTimezone, storeLocalDayBounds } from '#lib/calendar/index.ts';
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { parseTimeMs } from '#lib/time.ts';
import { returnedTaxCents } from '#lib/trade/money/refunds.ts';
import { NEVER_COUNTED } from '#lib/trade/orders/called-off.ts';
import { leftBehindSql, leftBehindTaxSql, suppliedAmounts } from '#lib/trade/orders/short-supply.ts';
import { described } from '../core/call.ts';
import type { Row } from '../core/tables.ts';
import { atOutlet } from '../members/entries.ts';
import { salesExportCalls } from './calls.ts';

/**
 * Gives the order of the header and of the cells alike, after the day. A new name has to be
 * selected in both halves of the SQL, at the same place, since a UNION matches columns by
 * position.
 */
const COLUMNS = [
  'id',
  'placed_at',
  'channel',
  'lifecycle_status',
  'payment_method',
  'buyer_payment_status',
  'currency',
  'subtotal_cents',
  'discount_cents',
  'tax_cents',
  'total_cents',
  'amount_paid_cents',
  'return_of',
] as const;

type Listed = Pick<Row<'sales'>, Exclude<(typeof COLUMNS)[number], 'return_of'>> & {
  /** Of a return: its sale. */
  return_of: string | null;
  /**
   * Not among the columns of the file. The two amounts are read for suppliedAmounts, and are 0 on
   * a return.
   */
  left_behind_cents: number;
  left_behind_tax_cents: number;
  metadata: string | null;
};

/** A return counts below zero, and not at all where its sale doesn't: it then has that sale's word for it. */
const SQL = `
  SELECT s.id, s.placed_at, s.channel, s.lifecycle_status, s.payment_method, s.buyer_payment_status, s.currency,
    s.subtotal_cents, s.discount_cents, s.tax_cents, s.total_cents, s.amount_paid_cents, NULL AS return_of,
    ${leftBehindSql('s')} AS left_behind_cents, ${leftBehindTaxSql('s')} AS left_behind_tax_cents, NULL AS metadata
  FROM sales s WHERE s.store_id = @store AND s.deleted_at IS NULL AND s.placed_at >= @from AND s.placed_at < @to
  UNION ALL
  SELECT t.id, t.created_at, s.channel, iif(${NEVER_COUNTED.sql('s.lifecycle_status')}, s.lifecycle_status, 'return'),
    iif(t.total_cents < 0, t.payment_method, NULL), 'refunded', s.currency, 0, 0, t.tax_cents, -r.total_refund_cents, t.total_cents, s.id, 0, 0, t.metadata
  FROM sale_returns r CROSS JOIN transactions t ON t.id = r.id CROSS JOIN sales s ON s.id = r.sale_id
  WHERE s.store_id = @store AND t.created_at >= @from AND t.created_at < @to AND r.status = 'completed'
    AND t.deleted_at IS NULL AND t.payment_method IS NOT 'replacement'
  ORDER BY placed_at`;

/**
 * A return's total is its refund below zero, and the subtotal is what the tax leaves of it: a
 * total of -1150 with a tax of -150 gives -1000. Its discount is 0, so the amounts still add up.
 */
function amountsOf(row: Listed): Listed {
  if (!row.return_of) return suppliedAmounts(row);
  const tax_cents = returnedTaxCents(row);
  return { ...row, tax_cents, subtotal_cents: row.total_cents - tax_cents };
}

export const salesExportRoutes = described(salesExportCalls, {
  'GET /analytics/export/sales': atOutlet('reports:export', (call) => {
    const { store } = call.actor;
    const { start_date: first, end_date: last } = call.query;
    // Times compare as text, so an end that is left out becomes '9999', which sorts after the
    // stored times. A given end is exclusive and lies where the last day is over, which keeps the
    // whole of that day in.
    const rows = call.cloud.db.all<Listed>(SQL, {
      store: store.id,
      from: first ? storeLocalDayBounds(first, store.timezone).startIso : '',
      to: last ? storeLocalDayBounds(last, store.timezone).endExclusiveIso : '9999',
    });
    // The day is taken in the outlet's time zone, like the bounds, so that a file asked for one
    // day shows that day on each line. The other cells go through spreadsheetText, which keeps a
    // text such as =1+1 from running as a formula.
    const lines = rows.map((row) => {
      const amounts = amountsOf(row);
      return [
        businessDateInTimezone(parseTimeMs(row.placed_at) ?? 0, store.timezone),
        ...COLUMNS.map((name) => spreadsheetText(amounts[name])),
      ];
    });
    return new Response(buildCsv(['day', ...COLUMNS], lines), {
      headers: { 'Content-Type': 'text/csv; charset=utf-8', 'Cache-Control': 'no-store' },
    });
  }),
});
