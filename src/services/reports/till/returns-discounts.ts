// What the outlet gave away: each return, each sale with a discount, and each at agreed prices.
import { compareStoreInstantsDesc } from '#lib/calendar/index.ts';
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { firstText } from '#lib/values.ts';
import { type AnySale, countedSales, type DayClose } from './day-close.ts';
import type { AgreedSale } from './sales-breakdowns.ts';
import { withCapNotice } from './till-csv.ts';

export interface Concession extends NonNullable<AnySale['concession']> {
  kind: 'Return' | 'Discount' | 'Agreed price';
  cashierName: string;
  customerName: string;
  cents: number;
}

const namesOf = (sale: { cashierName: string }, customerName: string | null) => ({
  cashierName: firstText(sale.cashierName) ?? 'Unassigned',
  customerName: firstText(customerName) ?? 'Walk-in',
});

const concessionOf = (sale: AnySale, concession: NonNullable<AnySale['concession']>): Concession => ({
  ...concession,
  ...namesOf(sale, concession.customerName),
  kind: sale.isReturn ? 'Return' : 'Discount',
  cents: sale.isReturn ? sale.returnCents : sale.discountCents,
});

/** Their amounts come to the returns and the discounts of `close`. */
export const listConcessions = (sales: readonly AnySale[], close: DayClose): Concession[] =>
  countedSales(sales, close.timezone, close.businessDates).flatMap((sale) =>
    sale.concession ? concessionOf(sale, sale.concession) : [],
  );

/** Their prices were lower from the start, so that they are no part of the discounts of a day close. */
export const withAgreedSales = (concessions: readonly Concession[], agreed: readonly AgreedSale[]): Concession[] =>
  [
    ...concessions,
    ...agreed.map((sale) => ({
      ...sale,
      ...namesOf(sale, sale.customerName),
      kind: 'Agreed price' as const,
      reason: null,
      debtClearedCents: 0,
    })),
  ].sort((a, b) => compareStoreInstantsDesc(a.placedAt, b.placedAt));

export const buildConcessionsCsv = (rows: readonly Concession[], isCapped: boolean): string =>
  withCapNotice(
    buildCsv(
      ['id', 'placed_at', 'kind', 'cashier', 'customer', 'reason', 'amount_cents', 'debt_cleared_cents'],
      rows.map((row) => [
        row.id,
        row.placedAt,
        row.kind.toLowerCase(),
        ...[row.cashierName, row.customerName, row.reason].map(spreadsheetText),
        row.cents,
        row.debtClearedCents,
      ]),
    ),
    isCapped,
  );
