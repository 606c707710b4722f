import {
  isInBusinessDateSet,
  resolveStoreTimezone,
  storeInstantMillis,
  storeLocalDayBounds,
} from '#lib/calendar/index.ts';
import { nonNegativeCents, wholeCents } from '#lib/money.ts';
import { NEVER_COUNTED } from '#lib/trade/called-off.ts';
import { isPaymentMethod, METHOD_NAMES, normalizePaymentMethod } from '#lib/trade/payment-methods.ts';
import { firstText, statusWord, sumBy } from '#lib/values.ts';
import type { CommercialSale } from '../commercial-sales.ts';
import { ORDER_REPORT_DEFAULT_MAX_ROWS } from '../limits.ts';

export interface TenderTotal {
  method: string;
  cents: number;
  count: number;
}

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
  /** The reader's row cap cut into these dates: show `ROW_CAP_NOTICE`. */
  isCapped: boolean;
}

export const isVoided = (sale: Pick<CommercialSale, 'lifecycleStatus'>): boolean =>
  NEVER_COUNTED.includes(sale.lifecycleStatus);

/** The sales and returns that stand, on these dates. */
export function countedSales(sales: readonly CommercialSale[], timezone: string | null, dates: readonly string[]) {
  const days = new Set(dates);
  return sales.filter((sale) => !isVoided(sale) && isInBusinessDateSet(sale.placedAt, timezone, days));
}

const tenderKey = (method: string | null | undefined): string => statusWord(method, 'unknown');

export function formatTenderMethod(method: string | null | undefined): string {
  const key = normalizePaymentMethod(tenderKey(method));
  if (isPaymentMethod(key)) return METHOD_NAMES[key];
  return key.replace(/[_-]+/g, ' ').replace(/(?<=^|\s)\S/g, (letter) => letter.toUpperCase());
}

const totalOf = (sale: CommercialSale): number => wholeCents(sale.totalCents);

/** Store credit is never money received. */
function receivedCentsOf(sale: CommercialSale): number {
  if (statusWord(sale.storeFundsStatus) !== 'received') return 0;
  const total = nonNegativeCents(sale.totalCents);
  const credit = nonNegativeCents(sale.creditAppliedCents);
  if (credit === 0) return total;
  const [paid, rest] = [nonNegativeCents(sale.amountPaidCents), Math.max(0, total - credit)];
  return paid > 0 && paid <= total ? Math.min(paid, rest) : rest;
}

const isCashSale = (sale: CommercialSale): boolean => tenderKey(sale.paymentMethod) === 'cash';

/** What of a cash sale was paid by card at the counter goes to the cards. The first share carries the ticket. */
export function tenderSharesOf(sale: CommercialSale): [TenderTotal, ...TenderTotal[]] {
  const total = totalOf(sale);
  const card = isCashSale(sale) ? Math.min(total, sale.cardPaidCents) : 0;
  if (card <= 0) return [{ method: tenderKey(sale.paymentMethod), cents: total, count: 1 }];
  if (card === total) return [{ method: 'card', cents: total, count: 1 }];
  return [
    { method: 'cash', cents: total - card, count: 1 },
    { method: 'card', cents: card, count: 0 },
  ];
}

const tenderTotals = (tickets: readonly CommercialSale[]): TenderTotal[] =>
  [...Map.groupBy(tickets.flatMap(tenderSharesOf), (share) => share.method)]
    .map(([method, shares]) => ({
      method,
      cents: sumBy(shares, (share) => share.cents),
      count: sumBy(shares, (share) => share.count),
    }))
    .sort((a, b) => b.cents - a.cents);

const cashierTotals = (tickets: readonly CommercialSale[]): CashierTotal[] =>
  [...Map.groupBy(tickets, (sale) => sale.cashierId || 'unassigned')]
    .map(([cashierId, own]) => ({
      cashierId,
      cashierName: firstText(own[0]?.cashierName) ?? 'Unassigned',
      txCount: own.length,
      netCents: sumBy(own, totalOf),
    }))
    .sort((a, b) => b.netCents - a.netCents);

/** A full list that reaches back before the first date has lost only rows of the padding. */
function isCapped(sales: readonly CommercialSale[], timezone: string, [firstDate]: readonly string[]): boolean {
  if (!firstDate || sales.length < ORDER_REPORT_DEFAULT_MAX_ROWS) return false;
  const opening = storeInstantMillis(storeLocalDayBounds(firstDate, timezone).startIso);
  return !sales.some((sale) => storeInstantMillis(sale.placedAt) < opening);
}

/** Takes the list as `listCommercialSales` gives it. */
export function computeDayClose(
  sales: readonly CommercialSale[],
  timeZone: string | null,
  businessDates: readonly string[],
): DayClose {
  const timezone = resolveStoreTimezone(timeZone);
  const { tickets = [], returns = [] } = Object.groupBy(countedSales(sales, timezone, businessDates), (sale) =>
    sale.isReturn ? 'returns' : 'tickets',
  );
  const returnCents = sumBy(returns, (row) => Math.abs(wholeCents(row.returnCents) || totalOf(row)));
  const taxChargedCents = sumBy(tickets, (sale) => wholeCents(sale.taxCents));
  const returnedTaxCents = sumBy(returns, (row) => Math.abs(wholeCents(row.taxCents)));
  const netCents = sumBy(tickets, totalOf) - returnCents;
  return {
    timezone,
    businessDates: [...businessDates],
    grossCents: sumBy(tickets, (sale) => wholeCents(sale.subtotalCents)),
    discountCents: sumBy(tickets, (sale) => wholeCents(sale.discountCents)),
    returnCents,
    netCents,
    taxCents: taxChargedCents - returnedTaxCents,
    taxChargedCents,
    txCount: tickets.length,
    basketCents: tickets.length > 0 ? wholeCents(netCents / tickets.length) : 0,
    creditExtendedCents: sumBy(tickets, (sale) => (sale.paymentMethod === 'on_account' ? totalOf(sale) : 0)),
    cashExpectedCents: sumBy(tickets.filter(isCashSale), (sale) =>
      Math.max(0, receivedCentsOf(sale) - sale.cardPaidCents),
    ),
    receivedCents: sumBy(tickets, receivedCentsOf),
    tender: tenderTotals(tickets),
    cashiers: cashierTotals(tickets),
    isCapped: isCapped(sales, timezone, businessDates),
  };
}
