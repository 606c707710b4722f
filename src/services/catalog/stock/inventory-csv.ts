// The inventory tab's file. All that an import takes in is there, so that another outlet can import the list without a loss.
import { type CsvValue, csvCell } from '#lib/csv.ts';
import { plainAmount } from '#lib/money.ts';
import { withEach } from '#lib/values.ts';
import { formatStockStatusLabel } from '#services/inventory/stock-status.ts';
import type { BulkField } from '../bulk/layout.ts';
import { LISTED_TEXTS, type ListedText, productText } from '../products/product-columns.ts';
import type { InventoryFileRow } from './inventory-grid.ts';

type FileRow = InventoryFileRow & { unitName: string | null };

interface FileColumn {
  header: string;
  cell(row: FileRow): CsvValue;
  tellsCost?: true;
}

const major = (cents: number) => plainAmount(Math.round(cents));

const textColumn = (column: ListedText): FileColumn => ({
  header: productText(column).label,
  cell: (row) => row[column],
});

/** Spreadsheets may read them by position. */
const COLUMNS: Record<BulkField | 'status' | 'stockValue', FileColumn> = withEach(
  {
    name: { header: 'Product', cell: (row) => row.name },
    sku: textColumn('sku'),
    status: { header: 'Status', cell: (row) => formatStockStatusLabel(row.stockStatus) },
    qty: { header: 'Quantity', cell: (row) => row.displayedQtyBase },
    price: { header: 'Unit Price', cell: (row) => major(row.priceCents) },
    stockValue: { header: 'Stock Value', cell: (row) => major(row.stockValueCents), tellsCost: true },
    shelf: { header: 'Shelf', cell: (row) => row.shelfLabelName },
    barcode: textColumn('barcode'),
    cost: { header: 'Cost', cell: ({ costCents }) => (costCents === null ? null : major(costCents)), tellsCost: true },
    low: { header: 'Threshold', cell: (row) => row.lowStockThreshold },
    uom: { header: 'Unit', cell: (row) => row.unitName },
  },
  LISTED_TEXTS,
  textColumn,
);

/** An import reads a line at a time. */
const onOneLine = (value: CsvValue): CsvValue =>
  typeof value === 'string' ? value.replaceAll(/\s*[\r\n]+\s*/g, ' ') : value;

/** The same columns, whichever are on screen. */
export function buildInventoryCsv(rows: readonly FileRow[], seesCost: boolean): string {
  const columns = Object.values(COLUMNS).filter(({ tellsCost }) => seesCost || !tellsCost);
  return [columns.map(({ header }) => header), ...rows.map((row) => columns.map(({ cell }) => onOneLine(cell(row))))]
    .map((line) => line.map(csvCell).join(','))
    .join('\n');
}
