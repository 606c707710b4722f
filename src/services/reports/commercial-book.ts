// The home's figures: paid sales less returns, each sale once, whichever of its two tables it stands in.
import type { LocalDb } from '#db/types.ts';
import { reportOf } from '#lib/attempt.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { UNIT_SQL, unitsText } from '#lib/trade/goods/unit-counts.ts';
import { hasComeInSql } from '#lib/trade/money/ledger-rows.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { BUYER_PAID_SOMETHING, WAS_PAID } from '#lib/trade/money/payment-status.ts';
import { NEVER_COUNTED } from '#lib/trade/orders/called-off.ts';
import { soldCentsSql, soldQuantitySql, soldTotalSql } from '#lib/trade/orders/short-supply.ts';
import { firstNumber, sumBy } from '#lib/values.ts';
import { CLEARED_DEBT_CENTS, SOLD_BY } from '#services/sales/transactions/returns-sql.ts';

export interface BookScope {
  storeId?: string | null;
  /** Only this person's sales. */
  cashierId?: string | null;
  /** Both ends count, and neither without the other. */
  startIso?: string;
  endIso?: string;
  matchNone?: boolean;
}

export interface CommercialBook {
  totalSales: number;
  visitCount: number;
  trend: { created_at: string; total_cents: number }[];
  /** Sums of lines, so before any coupon. */
  topProducts: { id: string; name: string; total_qty: number; total_rev: number; sold: string }[];
  totalItemsSold: number;
}

/** Only the cloud marks a sale as paid in part, or by its own cheque, so until the next sync the account must tell. */
const HAS_BEEN_COLLECTED_ON = [
  ...['payment_allocations', 'use_credit_allocations'].map(
    (table) => `${table} WHERE sale_id = t.id AND +status = 'applied'`,
  ),
  `credit_transactions own WHERE transaction_id = t.id AND +type IN ${CLEARS_LATER.list} AND ${hasComeInSql('own')}`,
]
  .map((rows) => `EXISTS (SELECT 1 FROM ${rows} AND +deleted_at IS NULL)`)
  .join(' OR ');

const SALES = {
  table: 'sales',
  time: 't.placed_at',
  cashier: 't.cashier_id',
  cents: soldTotalSql('t'),
  lines: 'sale_items line ON line.sale_id = t.id AND line.deleted_at IS NULL',
  lineQuantity: soldQuantitySql('t'),
  lineCents: soldCentsSql('t'),
  counts: `t.deleted_at IS NULL AND NOT ${NEVER_COUNTED.sql('t.lifecycle_status')}
    AND (${BUYER_PAID_SOMETHING.sql('t.buyer_payment_status')}
      OR ${HAS_BEEN_COLLECTED_ON})`,
};

const TRANSACTIONS = {
  table: 'transactions',
  time: 't.created_at',
  cashier: SOLD_BY,
  cents: `t.total_cents - ${CLEARED_DEBT_CENTS}`,
  lines: 'transaction_items line ON line.transaction_id = t.id AND line.deleted_at IS NULL',
  lineQuantity: 'line.quantity',
  lineCents: 'line.subtotal_cents',
  counts: `t.deleted_at IS NULL AND t.payment_status IN ${WAS_PAID.list}`,
};

/**
 * A return is not taken off where its sale was never added: one voided since, or still unpaid. Goods for 20 that come
 * back of an unpaid 100 make 0, not -20.
 */
const ITS_SALE_IS_LEFT_OUT = `COALESCE(
  (SELECT NOT (${SALES.counts.replaceAll('t.', 'sold.')}) FROM sales sold WHERE sold.id = t.payment_ref),
  (SELECT NOT (${TRANSACTIONS.counts.replaceAll('t.', 'sold.')}) FROM transactions sold WHERE sold.id = t.payment_ref), 0)`;

/** Any `sales` row counts here, so a cancelled sale does not come back through its copy. Replaced goods stay sold. */
const WITHOUT_SALE = {
  ...TRANSACTIONS,
  counts: `${TRANSACTIONS.counts} AND NOT EXISTS (SELECT 1 FROM sales WHERE id = t.id)
    AND t.payment_method IS NOT 'replacement'
    AND NOT (t.total_cents <= 0 AND ${ITS_SALE_IS_LEFT_OUT})`,
};

type Side = typeof SALES;
type Reader = Pick<LocalDb, 'all'>;

function filterOf(
  { storeId, cashierId, startIso, endIso, matchNone }: BookScope,
  { time, cashier }: Side,
): [sql: string, ...values: string[]][] {
  if (matchNone) return [['0']];
  const filters: [string, ...string[]][] = [];
  if (storeId) filters.push(['t.store_id = ?', storeId]);
  if (cashierId) filters.push([`${cashier} = ?`, cashierId]);
  if (startIso && endIso) filters.push([`${time} BETWEEN ? AND ?`, startIso, endIso]);
  return filters;
}

interface SoldOfUnit {
  id: string;
  name: string;
  unit: string;
  quantity: number;
  cents: number;
}

const topProductsOf = (sold: readonly SoldOfUnit[]): CommercialBook['topProducts'] =>
  [...Map.groupBy(sold, ({ id }) => id)]
    .map(([id, own]) => ({
      id,
      name: own[0]?.name ?? '',
      total_qty: roundQuantity(sumBy(own, ({ quantity }) => quantity)),
      total_rev: sumBy(own, ({ cents }) => cents),
      sold: unitsText(own),
    }))
    .filter(({ total_qty }) => total_qty > 0)
    .sort((a, b) => b.total_qty - a.total_qty);

async function readSides(db: Reader, sides: Side[], scope: BookScope, totalsOnly: boolean): Promise<CommercialBook> {
  const values = sides.flatMap((side) => filterOf(scope, side).flatMap(([, ...own]) => own));
  const union = (select: (side: Side) => string) =>
    sides
      .map(
        (side) => `${select(side)} WHERE ${[side.counts, ...filterOf(scope, side).map(([sql]) => sql)].join(' AND ')}`,
      )
      .join(' UNION ALL ');
  const tickets = union(
    ({ time, table, cents }) => `SELECT ${time} AS created_at, ${cents} AS total_cents FROM ${table} t`,
  );
  const lines = union(
    ({ table, lines, lineQuantity, lineCents }) =>
      `SELECT line.product_id, line.product_name, ${UNIT_SQL} AS unit, ${lineQuantity} AS quantity, ${lineCents} AS subtotal_cents
       FROM ${table} t CROSS JOIN ${lines}`,
  );
  const detail = <Row>(sql: string) => (totalsOnly ? [] : db.all<Row>(sql, values));

  const [[totals], trend, sold] = await Promise.all([
    db.all<{ cents: unknown; visits: unknown }>(
      `SELECT sum(total_cents) AS cents, sum(total_cents > 0) AS visits FROM (${tickets})`,
      values,
    ),
    detail<CommercialBook['trend'][number]>(`SELECT created_at, total_cents FROM (${tickets}) ORDER BY created_at`),
    detail<SoldOfUnit>(
      `SELECT sold.product_id AS id, max(COALESCE(p.name, sold.product_name, 'Unknown Product')) AS name, sold.unit,
         total(sold.quantity) AS quantity, total(sold.subtotal_cents) AS cents
       FROM (${lines}) sold LEFT JOIN products p ON p.id = sold.product_id GROUP BY sold.product_id, sold.unit`,
    ),
  ]);
  return {
    totalSales: firstNumber(totals?.cents) ?? 0,
    visitCount: firstNumber(totals?.visits) ?? 0,
    trend,
    topProducts: topProductsOf(sold),
    totalItemsSold: roundQuantity(sumBy(sold, ({ quantity }) => quantity)),
  };
}

export async function readDashboardCommercialBook(
  db: Reader,
  scope: BookScope,
  { totalsOnly = false } = {},
): Promise<CommercialBook> {
  try {
    return await readSides(db, [SALES, WITHOUT_SALE], scope, totalsOnly);
  } catch (error) {
    if (!/no such table:\s*(sales|sale_items)\b/i.test(reportOf(error))) throw error;
    return readSides(db, [TRANSACTIONS], scope, totalsOnly);
  }
}
