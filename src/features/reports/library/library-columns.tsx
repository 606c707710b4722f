/*
 * Builds the table columns of a library report from the fields that its layout picks for the rows
 * at hand. One `render` draws both the cells and the total of a field, so the two look alike.
 * Whether a field is a figure is asked once, and the answer settles its alignment, width, sort
 * value and whether it has a total.
 */
import { withUnbrokenFigures } from '#lib/quantity.ts';
import type { JsonRecord } from '#lib/values.ts';
import { type Column, Money, Text } from '#ui/index.ts';
import { cellCents, cellText, isCountOfGoods, isFigureField, isMoneyField, numberOf } from './library-cells.ts';
import { hasFigure, labelOf, libraryLayout } from './library-layout.ts';
import type { LibraryReportState } from './use-library-report.ts';

const WIDTHS: Record<string, number> = {
  store_name: 180,
  staff_name: 112,
  sku: 90,
  hour: 80,
  amount_cents: 140,
  reorder_quantity: 110,
  in_depot: 110,
  threshold: 110,
};

/**
 * The first check that fits decides. A width listed by name beats the general one of its kind:
 * `staff_name` gets 112, though the pattern for names would give 180.
 */
function widthOf(field: string, isFigure: boolean, rows: readonly JsonRecord[]): number {
  if (field === 'quantity' && rows.some((row) => row.sold)) return 170;
  if (isCountOfGoods(field)) return WIDTHS[field] ?? 130;
  if (isFigure) return WIDTHS[field] ?? (isMoneyField(field) ? 120 : 90);
  return WIDTHS[field] ?? (/name|product|category|source|destination/.test(field) ? 180 : 125);
}

/** A user's choice of columns is stored by these. */
const keyOf = (field: string) => (field === 'total_cost_cents' ? 'ordered_cost' : field.replace(/_cents$/, ''));

interface Answered extends Pick<LibraryReportState, 'currency' | 'money'> {
  data?: Parameters<typeof libraryLayout>[1];
}

export function libraryColumns(reportId: string, { data, currency, money }: Answered): Column<JsonRecord>[] {
  // Before an answer there are no rows, yet a report that names its columns still gets them all.
  const { rows, totals } = data ?? { rows: [], totals: {} };
  return libraryLayout(reportId, { rows, totals }).fields.map((field, index) => {
    const isFigure = isFigureField(field, rows);
    // What was sold may be said in many units.
    const wraps = isCountOfGoods(field);
    // In a narrow column "1,500 sachets" parts before its word, not within.
    const isOneCount = (text: string) => wraps && !text.includes('·');
    function render(row: JsonRecord) {
      const cents = cellCents(field, row);
      // Null cents mean that the cell is not drawn as money and goes on as text.
      if (cents !== null) return <Money cents={cents} currency={currency} weight="semiBold" />;
      const text = cellText(field, row, money);
      return (
        <Text
          lines={wraps ? undefined : isFigure ? 1 : 3}
          numeric={isFigure}
          weight={index === 0 ? 'semiBold' : undefined}
        >
          {isOneCount(text) ? text : withUnbrokenFigures(text)}
        </Text>
      );
    }
    return {
      key: keyOf(field),
      label: labelOf(field, reportId),
      width: widthOf(field, isFigure, rows),
      wraps,
      align: isFigure ? 'right' : 'left',
      render,
      // Figures sort by their number, not by the text shown, which would put 1,000 before 900. A
      // missing text sorts as an empty one.
      sortable: (row) => (isFigure ? (cellCents(field, row) ?? numberOf(row[field])) : String(row[field] ?? '')),
      total: isFigure && hasFigure(field, totals) ? render(totals) : undefined,
    };
  });
}
