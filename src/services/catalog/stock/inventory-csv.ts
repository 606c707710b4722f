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
  tellsCost: boolean;
}

const major = (cents: number) => plainAmount(Math.round(cents));

const column = (header: string, cell: FileColumn['cell'], tellsCost = false): FileColumn => ({
  header,
  cell,
  tellsCost,
});

const textColumn = (id: ListedText): FileColumn => column(productText(id).label, (row) => row[id]);

/** Spreadsheets may read them by position. */
const COLUMNS: Record<BulkField | 'status' | 'stockValue', FileColumn> = withEach(
  {
    name: column('Product', (row) => row.name),
    sku: textColumn('sku'),
    status: column('Status', (row) => formatStockStatusLabel(row.stockStatus)),
    qty: column('Quantity', (row) => row.displayedQtyBase),
    price: column('Unit Price', (row) => major(row.priceCents)),
    stockValue: column('Stock Value', (row) => major(row.stockValueCents), true),
    shelf: column('Shelf', (row) => row.shelfLabelName),
    barcode: textColumn('barcode'),
    cost: column('Cost', ({ costCents }) => (costCents === null ? null : major(costCents)), true),
    low: column('Threshold', (row) => row.lowStockThreshold),
    uom: column('Unit', (row) => row.unitName),
  },
  LISTED_TEXTS,
  textColumn,
);

/** Not every program that takes the list reads on to the closing quote. */
const onOneLine = (value: CsvValue): CsvValue =>
  typeof value === 'string' ? value.replaceAll(/\s*[\r\n]+\s*/g, ' ') : value;

/** The same columns, whichever are on screen. */
export function buildInventoryCsv(rows: readonly FileRow[], seesCost: boolean): string {
  const columns = Object.values(COLUMNS).filter(({ tellsCost }) => seesCost || !tellsCost);
  return [columns.map(({ header }) => header), ...rows.map((row) => columns.map(({ cell }) => onOneLine(cell(row))))]
    .map((line) => line.map(csvCell).join(','))
    .join('\n');
}
