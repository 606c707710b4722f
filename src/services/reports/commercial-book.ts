// The home's figures: paid sales less returns, each sale once, whichever of its two tables it stands in.
import type { LocalDb } from '#db/types.ts';
import { reportOf } from '#lib/attempt.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { toIso } from '#lib/time.ts';
import { UNIT_SQL, unitsText } from '#lib/trade/goods/unit-counts.ts';
import { hasComeInSql } from '#lib/trade/money/ledger-rows.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { BUYER_PAID_SOMETHING, WAS_PAID } from '#lib/trade/money/payment-status.ts';
import { NEVER_COUNTED } from '#lib/trade/orders/called-off.ts';
import { soldCentsSql, soldQuantitySql, soldTotalSql } from '#lib/trade/orders/short-supply.ts';
import { firstNumber, sumBy } from '#lib/values.ts';
import { CLEARED_DEBT_CENTS, IS_RETURN, RETURN_IS_UNDONE, SOLD_BY } from '#services/sales/transactions/returns-sql.ts';
import { inParts } from './read-in-parts.ts';

export interface BookScope {
  storeId?: string | null;
  /** Only this person's sales. */
  cashierId?: string | null;
  /** Both ends count, and neither without the other. */
  startIso?: string;
  endIso?: string;
  matchNone?: boolean;
}

/** How the figures of one day hang together: sold, less returned, less what nothing is paid on yet, is `paidCents`. */
export interface DaySums {
  /** All sales that stand, paid or not. */
  ticketCount: number;
  soldCents: number;
  returnedCents: number;
  unpaidCents: number;
  paidCents: number;
}

export interface CommercialBook {
  /** Of the sales with a payment, less returns. */
  totalSales: number;
  visitCount: number;
  trend: { created_at: string; total_cents: number }[];
  /** Sums of lines, so before any coupon. */
  topProducts: { id: string; name: string; total_qty: number; total_rev: number; sold: string }[];
  totalItemsSold: number;
}

/** Trend, products and items are of all that was sold, paid or not, before returns: as the reports have them. */
export type OutletBook = CommercialBook & { sums: DaySums };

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
  isTicket: 't.total_cents >= 0',
  cashier: 't.cashier_id',
  cents: soldTotalSql('t'),
  lines: 'sale_items line ON line.sale_id = t.id AND line.deleted_at IS NULL',
  lineQuantity: soldQuantitySql('t'),
  lineCents: soldCentsSql('t'),
  stands: `t.deleted_at IS NULL AND NOT ${NEVER_COUNTED.sql('t.lifecycle_status')}`,
  hasPayment: `(${BUYER_PAID_SOMETHING.sql('t.buyer_payment_status')} OR ${HAS_BEEN_COLLECTED_ON})`,
};

const TRANSACTIONS = {
  table: 'transactions',
  time: 't.created_at',
  isTicket: `NOT (${IS_RETURN} OR t.total_cents < 0)`,
  cashier: SOLD_BY,
  cents: `t.total_cents - ${CLEARED_DEBT_CENTS}`,
  lines: 'transaction_items line ON line.transaction_id = t.id AND line.deleted_at IS NULL',
  lineQuantity: 'line.quantity',
  lineCents: 'line.subtotal_cents',
  stands: `t.deleted_at IS NULL AND NOT iif(${IS_RETURN}, ${RETURN_IS_UNDONE}, ${NEVER_COUNTED.sql('t.payment_status')})`,
  hasPayment: `t.payment_status IN ${WAS_PAID.list}`,
};

const countsOf = ({ stands, hasPayment }: Pick<typeof SALES, 'stands' | 'hasPayment'>) => `${stands} AND ${hasPayment}`;

const wasSold = ({ stands, isTicket }: Pick<typeof SALES, 'stands' | 'isTicket'>) => `${stands} AND ${isTicket}`;

/**
 * A return is not taken off where its sale was never added: one voided since, or still unpaid. Goods for 20 that come
 * back of an unpaid 100 make 0, not -20.
 */
const ITS_SALE_IS_LEFT_OUT = `COALESCE(
  (SELECT NOT (${countsOf(SALES).replaceAll('t.', 'sold.')}) FROM sales sold WHERE sold.id = t.payment_ref),
  (SELECT NOT (sold.deleted_at IS NULL AND ${TRANSACTIONS.hasPayment.replaceAll('t.', 'sold.')}) FROM transactions sold WHERE sold.id = t.payment_ref), 0)`;

/** Any `sales` row counts here, so a cancelled sale does not come back through its copy. Replaced goods stay sold. */
const WITHOUT_SALE = {
  ...TRANSACTIONS,
  stands: `${TRANSACTIONS.stands} AND NOT EXISTS (SELECT 1 FROM sales WHERE id = t.id)
    AND t.payment_method IS NOT 'replacement'`,
  hasPayment: `${TRANSACTIONS.hasPayment} AND NOT (t.total_cents <= 0 AND ${ITS_SALE_IS_LEFT_OUT})`,
};

type Side = typeof SALES;

/**
 * SQL over a row of the table: somebody has paid on it, so that it is among the "sales with a payment". With `sales` kept
 * here, `transactions` stands for those that are only there, and for returns.
 */
export const hasPaymentSql = (table: 'sales' | 'transactions', alias: string, hasSales = true): string =>
  `(${(table === 'sales' ? SALES : hasSales ? WITHOUT_SALE : TRANSACTIONS).hasPayment.replaceAll('t.', `${alias}.`)})`;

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

/** A month comes in parts, or a sale at the till would wait for all of it. */
async function readPeriod<Row>(db: Reader, sides: Side[], scope: BookScope, sql: string): Promise<Row[]> {
  const read = (part: BookScope) =>
    db.all<Row>(
      sql,
      sides.flatMap((side) => filterOf(part, side).flatMap(([, ...own]) => own)),
    );
  const { startIso, endIso } = scope;
  if (!startIso || !endIso || scope.matchNone) return read(scope);
  return inParts(Date.parse(startIso), Date.parse(endIso) + 1, (since, until) =>
    read({ ...scope, startIso: toIso(since), endIso: toIso(until - 1) }),
  );
}

type WhichOf = (side: Side) => string;

async function readSides(
  db: Reader,
  sides: Side[],
  scope: BookScope,
  listed: WhichOf,
  totalsOnly = false,
): Promise<OutletBook> {
  const union = (select: (side: Side) => string, whichOf = listed) =>
    sides
      .map(
        (side) =>
          `${select(side)} WHERE ${[whichOf(side), ...filterOf(scope, side).map(([sql]) => sql)].join(' AND ')}`,
      )
      .join(' UNION ALL ');
  const standing = union(
    ({ table, cents, hasPayment, isTicket }) =>
      `SELECT ${cents} AS cents, ${hasPayment} AS has_payment, ${isTicket} AS is_ticket FROM ${table} t`,
    ({ stands }) => stands,
  );
  const tickets = union(
    ({ time, table, cents }) => `SELECT ${time} AS created_at, ${cents} AS total_cents FROM ${table} t`,
  );
  const lines = union(
    ({ table, lines, lineQuantity, lineCents }) =>
      `SELECT line.product_id, line.product_name, ${UNIT_SQL} AS unit, ${lineQuantity} AS quantity, ${lineCents} AS subtotal_cents
       FROM ${table} t CROSS JOIN ${lines}`,
  );
  const read = <Row>(sql: string) => readPeriod<Row>(db, sides, scope, sql);

  const totals = await read<Record<'paid' | 'visits' | 'tickets' | 'sold' | 'returned', unknown>>(
    `SELECT sum(iif(has_payment, cents, 0)) AS paid, sum(has_payment AND cents > 0) AS visits, sum(is_ticket) AS tickets,
       sum(max(cents, 0)) AS sold, -sum(min(cents, 0)) AS returned FROM (${standing})`,
  );
  const trend = totalsOnly
    ? []
    : await read<CommercialBook['trend'][number]>(
        `SELECT created_at, total_cents FROM (${tickets}) ORDER BY created_at`,
      );
  const sold = totalsOnly
    ? []
    : await read<SoldOfUnit>(
        `SELECT sold.product_id AS id, max(COALESCE(p.name, sold.product_name, 'Unknown Product')) AS name, sold.unit,
           total(sold.quantity) AS quantity, total(sold.subtotal_cents) AS cents
         FROM (${lines}) sold LEFT JOIN products p ON p.id = sold.product_id GROUP BY sold.product_id, sold.unit`,
      );
  const sumOf = (key: keyof (typeof totals)[number]) => sumBy(totals, (part) => firstNumber(part[key]) ?? 0);
  const [paidCents, soldCents, returnedCents] = [sumOf('paid'), sumOf('sold'), sumOf('returned')];
  return {
    totalSales: paidCents,
    sums: {
      ticketCount: sumOf('tickets'),
      soldCents,
      returnedCents,
      unpaidCents: soldCents - returnedCents - paidCents,
      paidCents,
    },
    visitCount: sumOf('visits'),
    trend,
    topProducts: topProductsOf(sold),
    totalItemsSold: roundQuantity(sumBy(sold, ({ quantity }) => quantity)),
  };
}

async function readAny(db: Reader, scope: BookScope, listed: WhichOf, totalsOnly?: boolean): Promise<OutletBook> {
  try {
    return await readSides(db, [SALES, WITHOUT_SALE], scope, listed, totalsOnly);
  } catch (error) {
    if (!/no such table:\s*(sales|sale_items)\b/i.test(reportOf(error))) throw error;
    return readSides(db, [TRANSACTIONS], scope, listed, totalsOnly);
  }
}

export async function readDashboardCommercialBook(
  db: Reader,
  scope: BookScope,
  options?: { totalsOnly?: boolean },
): Promise<CommercialBook> {
  const { sums, ...book } = await readAny(db, scope, countsOf, options?.totalsOnly);
  return book;
}

export const readBook = (db: Reader, scope: BookScope, options?: { totalsOnly?: boolean }): Promise<OutletBook> =>
  readAny(db, scope, wasSold, options?.totalsOnly);
