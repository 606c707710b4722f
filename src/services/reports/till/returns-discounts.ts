// What the outlet gave away: each return, each sale with a discount, and each at agreed prices. Also what was paid out of a
// customer's store credit, for which no money comes in either.
import { compareStoreInstantsDesc } from '#lib/calendar/index.ts';
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { WALK_IN_CUSTOMER_NAME } from '#lib/trade/people/walk-in.ts';
import { firstText } from '#lib/values.ts';
import { type AnySale, countedSales, type DayClose } from './day-close.ts';
import type { AgreedSale } from './sales-breakdowns.ts';
import { withCapNotice } from './till-csv.ts';

export interface Concession extends NonNullable<AnySale['concession']> {
  kind: 'Return' | 'Discount' | 'Agreed price' | 'Store credit';
  customerName: string;
  cents: number;
}

const namesOf = (sale: { cashierName: string }, customerName: string | null) => ({
  cashierName: firstText(sale.cashierName) ?? 'Unassigned',
  customerName: firstText(customerName) ?? WALK_IN_CUSTOMER_NAME,
});

const concessionOf = (sale: AnySale, concession: NonNullable<AnySale['concession']>): Concession => ({
  ...concession,
  ...namesOf(concession, concession.customerName),
  kind: sale.isReturn ? 'Return' : 'Discount',
  cents: sale.isReturn ? sale.returnCents : sale.discountCents,
});

/** Their amounts come to the returns and the discounts of `close`. */
export const listConcessions = (sales: readonly AnySale[], close: DayClose): Concession[] =>
  countedSales(sales, close.timezone, close.businessDates).flatMap((sale) =>
    sale.concession ? concessionOf(sale, sale.concession) : [],
  );

/**
 * The prices of `agreed` were lower from the start, and store credit pays a sale in full, so that neither is part of the
 * discounts of a day close.
 */
export function withOtherSales(
  concessions: readonly Concession[],
  others: Partial<Record<'Agreed price' | 'Store credit', readonly AgreedSale[]>>,
): Concession[] {
  const listed = (['Agreed price', 'Store credit'] as const).flatMap((kind) =>
    (others[kind] ?? []).map((sale) => ({
      ...sale,
      ...namesOf(sale, sale.customerName),
      kind,
      reason: null,
      debtClearedCents: 0,
    })),
  );
  return [...concessions, ...listed].sort((a, b) => compareStoreInstantsDesc(a.placedAt, b.placedAt));
}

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
