// Every sale and return of a period, each once: from `sales`, and from `transactions` where that has no row.
import { withLocalDb } from '#db/connection.ts';
import { ifKeptHere, rowsKeptHere } from '#db/kept-here.ts';
import { sqliteOrderableTimestamp } from '#db/timestamps.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import {
  addCalendarDay,
  businessDateInTimezone,
  compareStoreInstantsDesc,
  listBusinessDates,
  paddedUtcWindow,
  parseStoreInstant,
  resolveStoreTimezone,
  storeLocalDayBounds,
} from '#lib/calendar/index.ts';
import { nonNegativeCents, wholeCents } from '#lib/money.ts';
import { BUYER_PAID_SOMETHING } from '#lib/trade/money/payment-status.ts';
import { clearedDebtCents, returnedTaxCents } from '#lib/trade/money/refunds.ts';
import { mostDiscountedBySql } from '#lib/trade/orders/booking-changes.ts';
import { leftBehindSql, leftBehindTaxSql, suppliedAmounts } from '#lib/trade/orders/short-supply.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { rungUpBySql } from '#lib/trade/people/rung-up-by.ts';
import { asRecord, clamp, firstText, type JsonRecord, statusWord, sumBy } from '#lib/values.ts';
import { creditAppliedCentsFromMetadata } from '#services/sales/part-paid.ts';
import { storeFundsStatusToState } from '#services/sales/records/money-status.ts';
import { originFromVisitId } from '#services/sales/sale-origin.ts';
import { RETURN_IS_UNDONE, RETURNED_SALE_ID, SOLD_BY } from '#services/sales/transactions/returns-sql.ts';
import { clockOf, daySql } from './by-the-day.ts';
import { hasPaymentSql } from './commercial-book.ts';
import { ORDER_REPORT_DEFAULT_MAX_ROWS, ORDER_REPORT_MAX_WINDOW_DAYS } from './limits.ts';
import type { PaidTicket } from './orders/ticket-money.ts';
import { readInParts } from './read-in-parts.ts';

interface Split {
  sales: string;
  transactions: string;
  /** What the sale tells that came back, with the return as `t`. Where it is NULL, the return speaks for itself. */
  ofReturn?: string;
  /** Its `ofReturn` asks `sales`. */
  needsSales?: boolean;
}

/**
 * By what sales can be split, as each of the two tables tells it. Most come added up, kept apart by all of these. So a new
 * one needs a line here and one in `splitsOf`, which can read nothing else.
 */
const SPLITS = {
  cashier_id: { sales: 's.cashier_id', transactions: 's.cashier_id' },
  // A sale that nobody had made stays so, whoever takes it back.
  sold_by: { sales: 's.cashier_id', transactions: 's.cashier_id', ofReturn: `COALESCE(${SOLD_BY}, '')` },
  payment_method: { sales: 's.payment_method', transactions: 's.payment_method' },
  store_funds_status: {
    sales: 's.store_funds_status',
    transactions: "iif(lower(trim(s.payment_status)) = 'completed', 'received', 'not_received')",
  },
  lifecycle_status: {
    sales: 's.lifecycle_status',
    transactions: 's.payment_status',
    ofReturn: `iif(${RETURN_IS_UNDONE}, 'cancelled', NULL)`,
  },
  visit_id: {
    sales: 's.visit_id',
    transactions: 's.visit_id',
    ofReturn: `COALESCE(t.visit_id, (SELECT visit_id FROM transactions WHERE id = ${RETURNED_SALE_ID}))`,
  },
  channel: {
    sales: 's.channel',
    transactions: "iif(EXISTS (SELECT 1 FROM orders WHERE id = s.id), 'online_b2c', 'in_store')",
    ofReturn: `(SELECT channel FROM sales WHERE id = ${RETURNED_SALE_ID})`,
    needsSales: true,
  },
} satisfies Record<string, Split>;

type SplitRow = Record<keyof typeof SPLITS, string | null>;

const splitsOf = (row: SplitRow) => ({
  cashierId: row.cashier_id || null,
  /** Of a return: who had sold the goods. */
  soldById: row.sold_by || null,
  paymentMethod: firstText(row.payment_method) ?? 'unknown',
  storeFundsStatus: firstText(row.store_funds_status) ?? 'not_received',
  lifecycleStatus: row.lifecycle_status ?? '',
  /** Of a Sales Rep at a customer's. */
  visitId: row.visit_id || null,
  /** "in_store", or where it was ordered. */
  channel: firstText(row.channel) ?? 'in_store',
});

/** What a sale and a sum of many both know. */
interface SaleFigures extends ReturnType<typeof splitsOf> {
  cashierName: string;
  /** Goods before tax and discount. */
  subtotalCents: number;
  discountCents: number;
  taxCents: number;
  shippingCents: number;
  /** Goods and tax less discount, without delivery. Never negative. */
  totalCents: number;
  amountPaidCents: number;
  creditAppliedCents: number;
  /** Taken on the shop's card terminal after the sale was booked with another tender. */
  cardPaidCents: number;
  isReturn: boolean;
  /** What the goods were sold for, however it was given back. */
  returnCents: number;
  /** The buyer has paid at least a part. Of a return: its sale stands among those. */
  hasPayment: boolean;
  /** How many sales were added up in it. */
  tickets?: number;
  /** Of a return and of a sale with a discount, which never come added up. */
  concession?: Pick<CommercialSale, 'id' | 'placedAt' | 'customerName' | 'cashierName'> & {
    reason: string | null;
    /** How much of a return came off the customer's debt. */
    debtClearedCents: number;
  };
}

export interface CommercialSale extends SaleFigures {
  id: string;
  placedAt: string;
  customerName: string | null;
  /** For what was received, which the sales history reckons. */
  ticket: PaidTicket;
  synced: boolean;
}

export type SaleSplits = ReturnType<typeof splitsOf> & Pick<SalesSum, 'date'>;

/** By the outlet's clock. */
export function dateOf(sale: { date: string } | { placedAt: string }, timezone: string | null): string {
  if ('date' in sale) return sale.date;
  const instant = parseStoreInstant(sale.placedAt);
  return instant ? businessDateInTimezone(instant, timezone) : '';
}

/** One sale or return, or many sales of one day that are alike in all by which they may be split. */
export interface SalesSum extends SaleFigures {
  /** By the outlet's clock. */
  date: string;
  /** For `loadReceived` only. */
  ticket: Pick<PaidTicket, 'id' | 'totalCents'>;
}

/** Of sales that may have been added up. */
export const countTickets = (rows: readonly { tickets?: number }[]): number =>
  sumBy(rows, ({ tickets = 1 }) => tickets);

interface SharedRow extends SplitRow {
  id: string;
  placed_at: string;
  cashier_name: string;
  customer_name: string | null;
  subtotal_cents: number;
  tax_cents: number;
  total_cents: number;
  details: string | null;
  has_payment: number;
  /** Who gave its discount. */
  discounted_by?: string | null;
  synced: number;
  tickets?: number;
}

interface SalesRow extends SharedRow {
  discount_cents: number;
  shipping_cents: number;
  amount_paid_cents: number;
  left_behind_cents: number;
  left_behind_tax_cents: number;
}

/** Binds the outlet, the first time, and the time after the last. */
const within = (time: string) => `s.store_id = ? AND s.deleted_at IS NULL AND s.${time} >= ? AND s.${time} < ?`;

const splitsSql = (table: 'sales' | 'transactions', hasSales = true) =>
  Object.entries<Split>(SPLITS)
    .map(([name, { [table]: own, ofReturn = 'NULL', needsSales }]) => {
      const returned = `(SELECT ${needsSales && !hasSales ? 'NULL' : ofReturn} FROM transactions t WHERE t.id = s.id)`;
      return `COALESCE(iif(s.total_cents <= 0, ${returned}, NULL), ${own}) AS ${name}`;
    })
    .join(', ');

const rowsSql = (table: 'sales' | 'transactions', time: string, columns: string, condition = 'TRUE') => `
  SELECT s.id, s.${time} AS placed_at, c.name AS customer_name, COALESCE(${personNameSql('u')}, '') AS cashier_name,
    s.subtotal_cents, s.tax_cents, s.total_cents, s.synced, ${columns}
  FROM ${table} s LEFT JOIN users u ON u.id = s.cashier_id LEFT JOIN customers c ON c.id = s.customer_id
  WHERE ${within(time)} AND ${condition}`;

const salesSql = (condition?: string) =>
  rowsSql(
    'sales',
    'placed_at',
    `${splitsSql('sales')}, ${hasPaymentSql('sales', 's')} AS has_payment, s.discount_cents, s.shipping_cents, s.amount_paid_cents,
     iif(s.discount_cents > 0, (SELECT ${personNameSql('users')} FROM users
       WHERE id = COALESCE(${mostDiscountedBySql('s.')}, ${rungUpBySql('s')})), NULL) AS discounted_by,
     ${leftBehindSql('s')} AS left_behind_cents, ${leftBehindTaxSql('s')} AS left_behind_tax_cents, s.source AS details`,
    condition,
  );

/** Without a condition `sales` could not be read, so that this must not ask it either. */
const legacySql = (condition?: string) =>
  rowsSql(
    'transactions',
    'created_at',
    `${splitsSql('transactions', Boolean(condition))}, s.metadata AS details,
     ${hasPaymentSql('transactions', 's', Boolean(condition))} AS has_payment`,
    condition,
  );

const newest = (sql: string, time: string) =>
  `${sql} ORDER BY ${sqliteOrderableTimestamp(`s.${time}`)} DESC LIMIT ${ORDER_REPORT_DEFAULT_MAX_ROWS}`;

/**
 * Nothing is known of such a sale but what its columns say, and no rule cuts any of them. So what holds for the sum of
 * several also holds for each: all that a report reckons of them can be reckoned of their sum.
 */
const IS_PLAIN = `((s.total_cents > 0 AND s.discount_cents = 0 AND s.short_supply_goods_cents = 0
  AND s.amount_paid_cents = s.total_cents
  AND instr(COALESCE(s.source, ''), 'redit') = 0 AND instr(COALESCE(s.source, ''), 'card_paid') = 0
  AND NOT EXISTS (SELECT 1 FROM credit_transactions WHERE transaction_id = s.id)
  AND NOT EXISTS (SELECT 1 FROM payment_allocations WHERE sale_id = s.id)
  AND NOT EXISTS (SELECT 1 FROM use_credit_allocations WHERE sale_id = s.id)
  AND (s.store_funds_status = 'received' OR NOT EXISTS (SELECT 1 FROM transactions WHERE payment_ref = s.id))) IS TRUE)`;

const PLAIN_SUMS_SQL = `
  SELECT s.id, min(s.placed_at) AS placed_at, NULL AS customer_name,
    (SELECT COALESCE(${personNameSql('u')}, '') FROM users u WHERE u.id = s.cashier_id) AS cashier_name,
    sum(s.subtotal_cents) AS subtotal_cents, sum(s.tax_cents) AS tax_cents, sum(s.total_cents) AS total_cents,
    ${Object.entries(SPLITS).map(([name, { sales }]) => `${sales} AS ${name}`)},
    min(s.synced) AS synced, 0 AS discount_cents, sum(s.shipping_cents) AS shipping_cents,
    sum(s.amount_paid_cents) AS amount_paid_cents, 0 AS left_behind_cents, 0 AS left_behind_tax_cents, NULL AS details,
    ${BUYER_PAID_SOMETHING.sql('s.buyer_payment_status')} AS has_payment, count(*) AS tickets
  FROM sales s WHERE ${within('placed_at')} AND ${IS_PLAIN}
  GROUP BY ${daySql('s.placed_at')}, has_payment, ${Object.values(SPLITS).map(({ sales }) => sales)}`;

/** A deleted row counts too, or the sale would come back through its transaction. */
const HAS_NO_SALES_ROW = 'NOT EXISTS (SELECT 1 FROM sales WHERE id = s.id)';

function sharedFields(row: SharedRow, details: JsonRecord, discountCents: number, isReturn: boolean) {
  const [subtotalCents, taxCents] = [wholeCents(row.subtotal_cents), wholeCents(row.tax_cents)];
  const totalCents = Math.abs(wholeCents(row.total_cents));
  // The till stores its subtotal after the coupon. Gross less discounts would take the coupon off twice.
  const isAfterDiscount = subtotalCents + taxCents === totalCents;
  const debtClearedCents = isReturn ? clearedDebtCents({ metadata: details }) : 0;
  const { id, placed_at: placedAt, customer_name: customerName } = row;
  const reason = isReturn ? firstText(details.reason) : null;
  const cashierName = row.discounted_by ?? row.cashier_name;
  return {
    ...splitsOf(row),
    id,
    placedAt,
    cashierName: row.cashier_name,
    customerName,
    subtotalCents: subtotalCents + (isAfterDiscount ? discountCents : 0),
    discountCents,
    taxCents: isReturn ? returnedTaxCents({ tax_cents: taxCents, metadata: details }) : taxCents,
    totalCents,
    creditAppliedCents: creditAppliedCentsFromMetadata(details),
    cardPaidCents: nonNegativeCents(details.card_paid_cents),
    isReturn,
    returnCents: isReturn ? totalCents + debtClearedCents : 0,
    hasPayment: row.has_payment === 1,
    synced: row.synced === 1,
    ...(row.tickets && { tickets: row.tickets }),
    ...((isReturn || discountCents > 0) && {
      concession: { id, placedAt, customerName, cashierName, reason, debtClearedCents },
    }),
  };
}

const ticketOf = (row: SharedRow, metadata: JsonRecord): PaidTicket => ({
  id: row.id,
  totalCents: row.total_cents,
  paymentMethod: row.payment_method,
  creditAppliedCents: creditAppliedCentsFromMetadata(metadata),
  metadata,
  origin: originFromVisitId(row.visit_id),
  saleChannel: splitsOf(row).channel === 'in_store' ? 'pos' : 'marketplace_b2c',
});

const fromSalesRow = (row: SalesRow): CommercialSale => ({
  ...sharedFields(suppliedAmounts(row), asRecord(row.details), wholeCents(row.discount_cents), row.total_cents < 0),
  ticket: {
    ...ticketOf(row, asRecord(row.details)),
    valueCents: row.total_cents - row.left_behind_cents,
    amountPaidCents: wholeCents(row.amount_paid_cents),
    storeFundsState: storeFundsStatusToState(row.store_funds_status),
    areFundsReversed: row.store_funds_status === 'reversed',
  },
  // For goods that were missing, this went back first.
  creditAppliedCents: Math.max(0, creditAppliedCentsFromMetadata(row.details) - row.left_behind_cents),
  shippingCents: wholeCents(row.shipping_cents),
  amountPaidCents: wholeCents(row.amount_paid_cents),
});

function fromTransaction(row: SharedRow): CommercialSale {
  const metadata = asRecord(row.details);
  const amountPaidCents = wholeCents(metadata.amountReceivedCents ?? metadata.amount_received_cents);
  const discountCents =
    nonNegativeCents(row.subtotal_cents + row.tax_cents - Math.abs(row.total_cents)) ||
    nonNegativeCents(metadata.discount_cents);
  return {
    ...sharedFields(row, metadata, discountCents, statusWord(metadata.type) === 'return' || row.total_cents < 0),
    ticket: { ...ticketOf(row, metadata), amountPaidCents },
    shippingCents: 0,
    amountPaidCents,
  };
}

/** The padded window of the dates, or of the last 31 of them. With their time zone it ends where the last one does. */
function windowOf(start: string, end: string, timezone?: string): [fromMs: number, untilMs: number] {
  const isTooLong = listBusinessDates(start, end).length > ORDER_REPORT_MAX_WINDOW_DAYS;
  const first = isTooLong ? addCalendarDay(end, 1 - ORDER_REPORT_MAX_WINDOW_DAYS) : start;
  const { startIso, endIso } = paddedUtcWindow(first, end);
  const closing = timezone && storeLocalDayBounds(end, timezone).endExclusiveIso;
  return [Date.parse(startIso), closing ? Date.parse(closing) : Date.parse(endIso) + 1];
}

/** Returns are read from their transactions, which hold their tax and are there at once; `sale_returns` comes later. */
async function readBoth(
  sales: () => Promise<SalesRow[]>,
  others: (condition?: string) => Promise<SharedRow[]>,
): Promise<CommercialSale[]> {
  const found = await ifKeptHere(async () => (await sales()).map(fromSalesRow));
  const legacy = await rowsKeptHere(() => others(found && HAS_NO_SALES_ROW));
  return [...(found ?? []), ...legacy.map(fromTransaction)].sort((a, b) =>
    compareStoreInstantsDesc(a.placedAt, b.placedAt),
  );
}

/**
 * For lists: newest first, of at most the last 31 of the dates. It is wider than the dates and holds voided sales, which
 * `countedSales` leaves out. With a time zone no later sales take the place of the period's own.
 */
export function listCommercialSales(
  storeId: string,
  start: string,
  end: string,
  maxRows = ORDER_REPORT_DEFAULT_MAX_ROWS,
  timezone?: string,
): Promise<CommercialSale[]> {
  const cap = clamp(Math.floor(maxRows), 0, ORDER_REPORT_DEFAULT_MAX_ROWS);
  const read = <T>(sql: string, time: string) =>
    readInParts<T>(newest(sql, time), storeId, ...windowOf(start, end, timezone), { enough: cap });
  return withLocalDb(async () => {
    const sales = await readBoth(
      () => read(salesSql(), 'placed_at'),
      (condition) => read(legacySql(condition), 'created_at'),
    );
    return sales.slice(0, cap);
  });
}

/**
 * All sales and returns between two instants, for the sums of the sales history. Plain sales come added up, day by day,
 * and all others one by one. What is not among `SPLITS` is then that of one of them: reports take `sumCommercialSales`.
 */
export function sumSalesBetween(
  storeId: string,
  fromMs: number,
  untilMs: number,
  timezone: string | null,
  db?: LocalDb,
): Promise<CommercialSale[]> {
  const read = <T>(sql: string, values?: SqlParams) => readInParts<T>(sql, storeId, fromMs, untilMs, { values }, db);
  const clock = clockOf(fromMs, untilMs, resolveStoreTimezone(timezone));
  return withLocalDb(
    () =>
      readBoth(
        async () => [
          ...(await read<SalesRow>(PLAIN_SUMS_SQL, clock)),
          ...(await read<SalesRow>(salesSql(`NOT ${IS_PLAIN}`))),
        ],
        (condition) => read(legacySql(condition)),
      ),
    db,
  );
}

/** For totals: of the dates, as `listCommercialSales` gives them, but all of them, and most added up. */
export async function sumCommercialSales(
  storeId: string,
  start: string,
  end: string,
  timezone: string | null,
  db?: LocalDb,
): Promise<SalesSum[]> {
  const sales = await sumSalesBetween(storeId, ...windowOf(start, end), timezone, db);
  return sales.map((sale) => ({ ...sale, date: dateOf(sale, timezone) }));
}
