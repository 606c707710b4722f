// One product of an import. Every value is the text that the person sees and edits.
import { randomBase36 } from '#lib/ids.ts';
import { nowMs } from '#lib/time.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { readMoney } from '#lib/typed-number.ts';
import { withEach } from '#lib/values.ts';
import { LISTED_TEXTS, type ListedText } from '../products/product-columns.ts';

export const DEFAULT_BULK_UOM = 'piece';
export const BULK_TABLE_BREAK = 900;
export const BULK_PHONE_STACK_BREAK = 720;

export interface BulkRow extends Record<ListedText, string> {
  id: string;
  /** What its line in the file said. That line gives the same product again, also once other lines were corrected. */
  origin?: string;
  name: string;
  shelfLabelId: string | null;
  shelfLabelName: string;
  cost: string;
  price: string;
  stockQty: string;
  uom: string;
  lowStockThreshold: string;
  mediaAssetId: string | null;
  mediaThumbUrl: string | null;
  mediaName: string | null;
}

export const createEmptyBulkRow = (
  options: Partial<Pick<BulkRow, 'shelfLabelId' | 'shelfLabelName' | 'lowStockThreshold'>> = {},
): BulkRow => ({
  id: `row-${nowMs()}-${randomBase36(7)}`,
  ...withEach({ name: '' }, LISTED_TEXTS, () => ''),
  shelfLabelId: options.shelfLabelId ?? null,
  shelfLabelName: options.shelfLabelName ?? '',
  cost: '',
  price: '',
  stockQty: '0',
  uom: DEFAULT_BULK_UOM,
  lowStockThreshold: options.lowStockThreshold ?? String(DEFAULT_LOW_STOCK_THRESHOLD),
  mediaAssetId: null,
  mediaThumbUrl: null,
  mediaName: null,
});

/** What the product's id comes from. */
export const bulkRowSeed = ({ origin, id }: BulkRow, catalogId: string): string => `bulk:${catalogId}:${origin ?? id}`;

export const normalizeBulkUom = (text?: string | null): string => text?.trim() || DEFAULT_BULK_UOM;

export const isBulkRowValid = (row: BulkRow): boolean => row.name.trim() !== '' && Boolean(readMoney(row.price).value);

export const isBulkRowBlank = (row: BulkRow): boolean =>
  [row.name, row.cost, row.price, ...LISTED_TEXTS.map((column) => row[column])].every((text) => text.trim() === '') &&
  ['', '0'].includes(row.stockQty.trim()) &&
  !row.mediaAssetId;

export const selectBulkRowsToPublish = (rows: readonly BulkRow[]): BulkRow[] =>
  rows.filter((row) => !isBulkRowBlank(row));

/** It would sell below its cost. */
export const bulkRowHasWarning = (row: BulkRow): boolean =>
  (readMoney(row.cost).value ?? 0) > (readMoney(row.price).value || Infinity);
