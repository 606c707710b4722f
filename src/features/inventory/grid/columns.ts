// The columns of the inventory tab, on screen and in its file.

import { csvCell } from '#lib/csv.ts';
import { plainAmount } from '#lib/money.ts';
import type { InventoryFileRow } from '#services/catalog/stock/inventory-grid.ts';
import { formatStockStatusLabel } from '#services/inventory/stock-status.ts';

type Display = 'text' | 'status' | 'packaging-short' | 'money' | 'boolean';

const column = <Key extends string>(key: Key, label: string, width: number, display: Display, csvHeader = label) =>
  ({ key, label, width, display, csvHeader }) as const;

const SHOWN_AT_FIRST = [
  column('name', 'Name', 280, 'text', 'Product'),
  column('sku', 'SKU', 120, 'text'),
  column('status', 'Status', 110, 'status'),
  column('onHand', 'On hand', 148, 'packaging-short', 'Quantity'),
  column('price', 'Price', 110, 'money', 'Unit Price'),
  column('stockValue', 'Stock value', 130, 'money', 'Stock Value'),
  column('shelf', 'Shelf', 140, 'text'),
];

export const INVENTORY_GRID_COLUMNS = [
  ...SHOWN_AT_FIRST,
  column('barcode', 'Barcode', 140, 'text'),
  column('cost', 'Cost', 110, 'money'),
  column('threshold', 'Threshold', 120, 'packaging-short'),
  column('active', 'Active', 88, 'boolean'),
  column('pendingSync', 'Sync', 88, 'boolean', 'Pending Sync'),
];

export type InventoryGridColumn = (typeof INVENTORY_GRID_COLUMNS)[number];
export type InventoryColumnKey = InventoryGridColumn['key'];

const TELLS_COST: readonly string[] = ['cost', 'stockValue'];

/** Those that somebody may choose from. */
export const columnsFor = (seesCost: boolean): InventoryGridColumn[] =>
  INVENTORY_GRID_COLUMNS.filter(({ key }) => seesCost || !TELLS_COST.includes(key));

export const DEFAULT_VISIBLE_COLUMN_KEYS: InventoryColumnKey[] = SHOWN_AT_FIRST.map(({ key }) => key);

export const isInventoryColumnKey = (value: unknown): value is InventoryColumnKey =>
  INVENTORY_GRID_COLUMNS.some(({ key }) => key === value);

export const sanitizeColumnKeys = (list: readonly unknown[]): InventoryColumnKey[] => [
  ...new Set(list.filter(isInventoryColumnKey)),
];

const major = (cents: number) => plainAmount(Math.round(cents));

type FileRow = InventoryFileRow & { unitName: string | null };

/** After what the tab shows at first: with these, another outlet can import the list without a loss. */
const FILE_ONLY = [
  { key: 'barcode', csvHeader: 'Barcode' },
  { key: 'cost', csvHeader: 'Cost' },
  { key: 'threshold', csvHeader: 'Threshold' },
  { key: 'unit', csvHeader: 'Unit' },
] as const;

const FILE_COLUMNS = [...SHOWN_AT_FIRST, ...FILE_ONLY];

function csvValues(row: FileRow): Record<(typeof FILE_COLUMNS)[number]['key'], string | number | null> {
  return {
    name: row.name,
    sku: row.sku,
    status: formatStockStatusLabel(row.stockStatus),
    onHand: row.displayedQtyBase,
    price: major(row.priceCents),
    stockValue: major(row.stockValueCents),
    shelf: row.shelfLabelName,
    barcode: row.barcode,
    cost: row.costCents === null ? null : major(row.costCents),
    threshold: row.lowStockThreshold,
    unit: row.unitName,
  };
}

/** The same columns, whichever are on screen. */
export function buildInventoryCsv(rows: readonly FileRow[], seesCost: boolean): string {
  const columns = FILE_COLUMNS.filter(({ key }) => seesCost || !TELLS_COST.includes(key));
  return [
    columns.map(({ csvHeader }) => csvHeader),
    ...rows.map(csvValues).map((values) => columns.map(({ key }) => values[key])),
  ]
    .map((line) => line.map(csvCell).join(','))
    .join('\n');
}
