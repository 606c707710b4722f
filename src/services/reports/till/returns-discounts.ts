// What the outlet gave away: each return, and each sale with a discount.
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { firstText } from '#lib/values.ts';
import { type AnySale, countedSales, type DayClose } from './day-close.ts';
import { withCapNotice } from './till-csv.ts';

export type Concession = ReturnType<typeof concessionOf>;

const concessionOf = (sale: AnySale, concession: NonNullable<AnySale['concession']>) => ({
  ...concession,
  kind: sale.isReturn ? ('Return' as const) : ('Discount' as const),
  cashierName: firstText(sale.cashierName) ?? 'Unassigned',
  customerName: firstText(concession.customerName) ?? 'Walk-in',
  cents: sale.isReturn ? sale.returnCents : sale.discountCents,
});

/** Their amounts come to the returns and the discounts of `close`. */
export const listConcessions = (sales: readonly AnySale[], close: DayClose): Concession[] =>
  countedSales(sales, close.timezone, close.businessDates).flatMap((sale) =>
    sale.concession ? concessionOf(sale, sale.concession) : [],
  );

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
