// What the outlet gave away: each return, and each sale with a discount.
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { firstText } from '#lib/values.ts';
import type { CommercialSale } from '../commercial-sales.ts';
import { countedSales, type DayClose } from './day-close.ts';
import { withCapNotice } from './till-csv.ts';

export type Concession = ReturnType<typeof concessionOf>;

const concessionOf = (sale: CommercialSale) => ({
  id: sale.id,
  placedAt: sale.placedAt,
  kind: sale.isReturn ? ('Return' as const) : ('Discount' as const),
  cashierName: firstText(sale.cashierName) ?? 'Unassigned',
  customerName: firstText(sale.customerName) ?? 'Walk-in',
  reason: sale.returnDetails?.reason ?? null,
  cents: sale.isReturn ? sale.returnCents : sale.discountCents,
  debtClearedCents: sale.returnDetails?.debtClearedCents ?? 0,
});

/** Their amounts come to the returns and the discounts of `close`. */
export const listConcessions = (sales: readonly CommercialSale[], close: DayClose): Concession[] =>
  countedSales(sales, close.timezone, close.businessDates)
    .filter((sale) => sale.isReturn || sale.discountCents > 0)
    .map(concessionOf);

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
