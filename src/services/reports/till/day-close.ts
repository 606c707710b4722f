import { resolveStoreTimezone } from '#lib/calendar/index.ts';
import { averageCents, nonNegativeCents, wholeCents } from '#lib/money.ts';
import { isPaymentMethod, METHOD_NAMES, normalizePaymentMethod } from '#lib/trade/money/payment-methods.ts';
import { BY_STORE_CREDIT, type TenderShare, tenderShares } from '#lib/trade/money/tender-shares.ts';
import { NEVER_COUNTED } from '#lib/trade/orders/called-off.ts';
import { firstText, statusWord, sumBy } from '#lib/values.ts';
import type { DaySums } from '../commercial-book.ts';
import { type CommercialSale, countTickets, dateOf, type SaleSplits, type SalesSum } from '../commercial-sales.ts';

export type TenderTotal = TenderShare;

export interface CashierTotal {
  cashierId: string;
  cashierName: string;
  txCount: number;
  netCents: number;
}

export interface DayClose {
  timezone: string;
  businessDates: string[];
  grossCents: number;
  discountCents: number;
  returnCents: number;
  netCents: number;
  /** Of that, the sales with a payment. */
  withPaymentCents: number;
  /** After returns. */
  taxCents: number;
  taxChargedCents: number;
  txCount: number;
  basketCents: number;
  creditExtendedCents: number;
  /** Of cash sales that are paid in full. Refunds are not taken off, here or from `receivedCents`. */
  cashExpectedCents: number;
  /** Of sales that are paid in full, and whose money no provider holds any more. */
  receivedCents: number;
  tender: TenderTotal[];
  cashiers: CashierTotal[];
}

export const isVoided = (sale: Pick<CommercialSale, 'lifecycleStatus'>): boolean =>
  NEVER_COUNTED.includes(sale.lifecycleStatus);

/** Of a list, or from `sumCommercialSales`. */
export type AnySale = CommercialSale | SalesSum;

/** The sales and returns that stand, on these dates. */
export function countedSales<Sale extends AnySale>(
  sales: readonly Sale[],
  timezone: string | null,
  dates: readonly string[],
): Sale[] {
  const days = new Set(dates);
  return sales.filter((sale) => !isVoided(sale) && days.has(dateOf(sale, timezone)));
}

const tenderKey = (method: string | null | undefined): string => statusWord(method, 'unknown');

export function formatTenderMethod(method: string | null | undefined): string {
  const key = normalizePaymentMethod(tenderKey(method));
  if (isPaymentMethod(key)) return METHOD_NAMES[key];
  if (key === BY_STORE_CREDIT) return 'Store credit';
  return key.replace(/[_-]+/g, ' ').replace(/(?<=^|\s)\S/g, (letter) => letter.toUpperCase());
}

const totalOf = (sale: AnySale): number => wholeCents(sale.totalCents);

const returnedOf = (row: AnySale): number => Math.abs(wholeCents(row.returnCents) || totalOf(row));

const hasPayment = (sale: AnySale): boolean => sale.hasPayment;

/** Store credit is never money received. */
function receivedCentsOf(sale: AnySale): number {
  if (statusWord(sale.storeFundsStatus) !== 'received') return 0;
  const total = nonNegativeCents(sale.totalCents);
  const credit = nonNegativeCents(sale.creditAppliedCents);
  if (credit === 0) return total;
  const [paid, rest] = [nonNegativeCents(sale.amountPaidCents), Math.max(0, total - credit)];
  return paid > 0 && paid <= total ? Math.min(paid, rest) : rest;
}

const isCashSale = (sale: AnySale): boolean => tenderKey(sale.paymentMethod) === 'cash';

export const tenderSharesOf = (sale: AnySale) =>
  tenderShares({
    method: tenderKey(sale.paymentMethod),
    cents: totalOf(sale),
    cardCents: sale.cardPaidCents,
    creditCents: sale.creditAppliedCents,
    count: sale.tickets,
  });

const tenderTotals = (tickets: readonly AnySale[]): TenderTotal[] =>
  [...Map.groupBy(tickets.flatMap(tenderSharesOf), (share) => share.method)]
    .map(([method, shares]) => ({
      method,
      cents: sumBy(shares, (share) => share.cents),
      count: sumBy(shares, (share) => share.count),
    }))
    .sort((a, b) => b.cents - a.cents);

const cashierTotals = (tickets: readonly AnySale[]): CashierTotal[] =>
  [...Map.groupBy(tickets, (sale) => sale.cashierId || 'unassigned')]
    .map(([cashierId, own]) => ({
      cashierId,
      cashierName: firstText(own[0]?.cashierName) ?? 'Unassigned',
      txCount: countTickets(own),
      netCents: sumBy(own, totalOf),
    }))
    .sort((a, b) => b.netCents - a.netCents);

export function computeDayClose(
  sales: readonly AnySale[],
  timeZone: string | null,
  businessDates: readonly string[],
): DayClose {
  const timezone = resolveStoreTimezone(timeZone);
  const { tickets = [], returns = [] } = Object.groupBy(countedSales(sales, timezone, businessDates), (sale) =>
    sale.isReturn ? 'returns' : 'tickets',
  );
  const returnCents = sumBy(returns, returnedOf);
  const taxChargedCents = sumBy(tickets, (sale) => wholeCents(sale.taxCents));
  const returnedTaxCents = sumBy(returns, (row) => Math.abs(wholeCents(row.taxCents)));
  const netCents = sumBy(tickets, totalOf) - returnCents;
  const txCount = countTickets(tickets);
  return {
    timezone,
    businessDates: [...businessDates],
    grossCents: sumBy(tickets, (sale) => wholeCents(sale.subtotalCents)),
    discountCents: sumBy(tickets, (sale) => wholeCents(sale.discountCents)),
    returnCents,
    netCents,
    withPaymentCents: sumBy(tickets.filter(hasPayment), totalOf) - sumBy(returns.filter(hasPayment), returnedOf),
    taxCents: taxChargedCents - returnedTaxCents,
    taxChargedCents,
    txCount,
    basketCents: averageCents(netCents, txCount),
    creditExtendedCents: sumBy(tickets, (sale) => (sale.paymentMethod === 'on_account' ? totalOf(sale) : 0)),
    cashExpectedCents: sumBy(tickets.filter(isCashSale), (sale) =>
      Math.max(0, receivedCentsOf(sale) - sale.cardPaidCents),
    ),
    receivedCents: sumBy(tickets, receivedCentsOf),
    tender: tenderTotals(tickets),
    cashiers: cashierTotals(tickets),
  };
}

/** For the line that joins it to what other pages lead with. */
export const sumsOfClose = ({ txCount, netCents, returnCents, withPaymentCents }: DayClose): DaySums => ({
  ticketCount: txCount,
  soldCents: netCents + returnCents,
  returnedCents: returnCents,
  unpaidCents: netCents - withPaymentCents,
  paidCents: withPaymentCents,
});

export type DayClosePart = DayClose & { part: string };

/**
 * By what a report may split its sales: what a return shares with the sale that came back. One sale can be paid in several
 * ways, so there is no split by tender: each part has its own `tender`.
 */
export type PartOf = (
  sale: Omit<SaleSplits, 'cashierId' | 'paymentMethod' | 'storeFundsStatus' | 'lifecycleStatus'>,
) => string;

/** The same figures for each part of the sales, the largest first. They come to those of all. */
export function splitDayClose(
  sales: readonly AnySale[],
  timezone: string | null,
  dates: readonly string[],
  partOf: PartOf,
): DayClosePart[] {
  const parts = Map.groupBy(countedSales(sales, timezone, dates), (sale) =>
    partOf({ ...sale, date: dateOf(sale, timezone) }),
  );
  return [...parts]
    .map(([part, own]) => ({ part, ...computeDayClose(own, timezone, dates) }))
    .sort((a, b) => b.netCents - a.netCents);
}
