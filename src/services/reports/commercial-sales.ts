// Every sale and return of a period, each once: from `sales`, and from `transactions` where that has no row.
import { withLocalDb } from '#db/connection.ts';
import { sqliteOrderableTimestamp } from '#db/timestamps.ts';
import { attempt } from '#lib/attempt.ts';
import { addCalendarDay, compareStoreInstantsDesc, listBusinessDates, paddedUtcWindow } from '#lib/calendar/index.ts';
import { nonNegativeCents, wholeCents } from '#lib/money.ts';
import { personNameSql } from '#lib/trade/person-name.ts';
import { clearedDebtCents, returnedTaxCents } from '#lib/trade/refunds.ts';
import { leftBehindSql, leftBehindTaxSql, suppliedAmounts } from '#lib/trade/short-supply.ts';
import { asRecord, clamp, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import { creditAppliedCentsFromMetadata } from '#services/sales/part-paid.ts';
import { storeFundsStatusToState } from '#services/sales/records/money-status.ts';
import { RETURN_IS_UNDONE } from '#services/sales/transactions/returns-sql.ts';
import { ORDER_REPORT_DEFAULT_MAX_ROWS, ORDER_REPORT_MAX_WINDOW_DAYS } from './limits.ts';
import type { PaidTicket } from './orders/ticket-money.ts';
import { readInParts } from './read-in-parts.ts';

export interface CommercialSale {
  id: string;
  placedAt: string;
  cashierId: string | null;
  cashierName: string;
  customerName: string | null;
  /** Goods before tax and discount. */
  subtotalCents: number;
  discountCents: number;
  taxCents: number;
  shippingCents: number;
  /** Goods and tax less discount, without delivery. Never negative. */
  totalCents: number;
  paymentMethod: string;
  storeFundsStatus: string;
  lifecycleStatus: string;
  amountPaidCents: number;
  creditAppliedCents: number;
  /** Taken on the shop's card terminal after the sale was booked with another tender. */
  cardPaidCents: number;
  /** For what was received, which the sales history reckons. */
  ticket: PaidTicket;
  isReturn: boolean;
  /** What the goods were sold for, however it was given back. */
  returnCents: number;
  synced: boolean;
  /** Of a return: why, and how much of it came off the customer's debt. */
  returnDetails?: { reason: string | null; debtClearedCents: number };
}

interface SharedRow {
  id: string;
  placed_at: string;
  cashier_id: string | null;
  cashier_name: string;
  customer_name: string | null;
  subtotal_cents: number;
  tax_cents: number;
  total_cents: number;
  payment_method: string | null;
  lifecycle_status: string | null;
  details: string | null;
  synced: number;
  /** Read for returns only. */
  is_undone: number | null;
}

interface SalesRow extends SharedRow {
  discount_cents: number;
  shipping_cents: number;
  store_funds_status: string | null;
  amount_paid_cents: number;
  left_behind_cents: number;
  left_behind_tax_cents: number;
}

const newestSql = (table: string, time: string, columns: string, condition = 'TRUE') => `
  SELECT s.id, s.${time} AS placed_at, s.cashier_id, c.name AS customer_name,
    COALESCE(${personNameSql('u')}, '') AS cashier_name,
    s.subtotal_cents, s.tax_cents, s.total_cents, s.payment_method, s.synced, ${columns},
    iif(s.total_cents <= 0, (SELECT ${RETURN_IS_UNDONE} FROM transactions t WHERE t.id = s.id), 0) AS is_undone
  FROM ${table} s LEFT JOIN users u ON u.id = s.cashier_id LEFT JOIN customers c ON c.id = s.customer_id
  WHERE s.store_id = ? AND s.deleted_at IS NULL AND s.${time} >= ? AND s.${time} < ? AND ${condition}
  ORDER BY ${sqliteOrderableTimestamp(`s.${time}`)} DESC LIMIT ${ORDER_REPORT_DEFAULT_MAX_ROWS}`;

const SALES_SQL = newestSql(
  'sales',
  'placed_at',
  `s.discount_cents, s.shipping_cents, s.store_funds_status, s.lifecycle_status, s.amount_paid_cents,
   ${leftBehindSql('s')} AS left_behind_cents, ${leftBehindTaxSql('s')} AS left_behind_tax_cents, s.source AS details`,
);

const legacySql = (condition?: string) =>
  newestSql('transactions', 'created_at', 's.payment_status AS lifecycle_status, s.metadata AS details', condition);

/** A deleted row counts too, or the sale would come back through its transaction. */
const HAS_NO_SALES_ROW = 'NOT EXISTS (SELECT 1 FROM sales WHERE id = s.id)';

function sharedFields(row: SharedRow, details: JsonRecord, discountCents: number, isReturn: boolean) {
  const [subtotalCents, taxCents] = [wholeCents(row.subtotal_cents), wholeCents(row.tax_cents)];
  const totalCents = Math.abs(wholeCents(row.total_cents));
  // The till stores its subtotal after the coupon. Gross less discounts would take the coupon off twice.
  const isAfterDiscount = subtotalCents + taxCents === totalCents;
  const debtClearedCents = isReturn ? clearedDebtCents({ metadata: details }) : 0;
  return {
    id: row.id,
    placedAt: row.placed_at,
    cashierId: row.cashier_id || null,
    cashierName: row.cashier_name,
    customerName: row.customer_name,
    subtotalCents: subtotalCents + (isAfterDiscount ? discountCents : 0),
    discountCents,
    taxCents: isReturn ? returnedTaxCents({ tax_cents: taxCents, metadata: details }) : taxCents,
    totalCents,
    paymentMethod: firstText(row.payment_method) ?? 'unknown',
    lifecycleStatus: row.is_undone ? 'cancelled' : (row.lifecycle_status ?? ''),
    creditAppliedCents: creditAppliedCentsFromMetadata(details),
    cardPaidCents: nonNegativeCents(details.card_paid_cents),
    isReturn,
    returnCents: isReturn ? totalCents + debtClearedCents : 0,
    synced: row.synced === 1,
    ...(isReturn && { returnDetails: { reason: firstText(details.reason), debtClearedCents } }),
  };
}

const ticketOf = (row: SharedRow, metadata: JsonRecord): PaidTicket => ({
  id: row.id,
  totalCents: row.total_cents,
  paymentMethod: row.payment_method,
  creditAppliedCents: creditAppliedCentsFromMetadata(metadata),
  metadata,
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
  shippingCents: wholeCents(row.shipping_cents),
  storeFundsStatus: firstText(row.store_funds_status) ?? 'not_received',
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
    storeFundsStatus: statusWord(row.lifecycle_status) === 'completed' ? 'received' : 'not_received',
    amountPaidCents,
  };
}

/**
 * Newest first, of at most the last 31 of the dates. The list is wider than the dates and holds voided sales:
 * `countedSales` narrows it. Returns are read from their transactions, which hold their tax and are there at once;
 * `sale_returns` is only made from these later.
 */
export function listCommercialSales(
  storeId: string,
  start: string,
  end: string,
  maxRows = ORDER_REPORT_DEFAULT_MAX_ROWS,
): Promise<CommercialSale[]> {
  const cap = clamp(Math.floor(maxRows), 0, ORDER_REPORT_DEFAULT_MAX_ROWS);
  const isTooLong = listBusinessDates(start, end).length > ORDER_REPORT_MAX_WINDOW_DAYS;
  const first = isTooLong ? addCalendarDay(end, 1 - ORDER_REPORT_MAX_WINDOW_DAYS) : start;
  const { startIso, endIso } = paddedUtcWindow(first, end);
  const read = <T>(sql: string) =>
    readInParts<T>(sql, storeId, Date.parse(startIso), Date.parse(endIso) + 1, { enough: cap });
  return withLocalDb(async () => {
    const sales = await attempt('[commercial-source] sales read skipped', async () =>
      (await read<SalesRow>(SALES_SQL)).map(fromSalesRow),
    );
    const legacy = await attempt('[commercial-source] legacy transactions read skipped', () =>
      read<SharedRow>(legacySql(sales && HAS_NO_SALES_ROW)),
    );
    return [...(sales ?? []), ...(legacy ?? []).map(fromTransaction)]
      .sort((a, b) => compareStoreInstantsDesc(a.placedAt, b.placedAt))
      .slice(0, cap);
  });
}
