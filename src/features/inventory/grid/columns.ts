// The columns of the inventory tab.
import { withEach } from '#lib/values.ts';
import {
  LISTED_TEXTS,
  type ListedAs,
  type ListedText,
  productText,
} from '#services/catalog/products/product-columns.ts';

/**
 * Joins the columns shared with the product list to those that only this tab has.
 */
export type InventoryColumnKey = ListedAs | 'status' | 'onHand' | 'stockValue' | 'pendingSync';

interface Look {
  label: string;
  width: number;
  display: 'text' | 'status' | 'packaging-short' | 'money' | 'boolean';
}

const look = (label: string, width: number, display: Look['display']): Look => ({ label, width, display });

function textLook(column: ListedText): Look {
  const { label, width = 140 } = productText(column);
  return look(label, width, 'text');
}

/**
 * The Record type demands a look for each key, so a new column can't be left out unnoticed.
 */
const LOOKS: Record<InventoryColumnKey, Look> = withEach(
  {
    name: look('Name', 280, 'text'),
    sku: textLook('sku'),
    status: look('Status', 134, 'status'),
    onHand: look('On hand', 148, 'packaging-short'),
    price: look('Price', 110, 'money'),
    stockValue: look('Stock value', 130, 'money'),
    shelf: look('Shelf', 140, 'text'),
    barcode: textLook('barcode'),
    cost: look('Cost', 110, 'money'),
    threshold: look('Threshold', 120, 'packaging-short'),
    active: look('Active', 88, 'boolean'),
    pendingSync: look('Sync', 88, 'boolean'),
  },
  LISTED_TEXTS,
  textLook,
);

/**
 * Follows the key order of the looks, so moving an entry there moves it here too.
 */
export const INVENTORY_GRID_COLUMNS = (Object.keys(LOOKS) as InventoryColumnKey[]).map((key) => ({
  key,
  ...LOOKS[key],
}));

export type InventoryGridColumn = (typeof INVENTORY_GRID_COLUMNS)[number];

/**
 * The stock value is reckoned at cost, so together with the quantity it would give the cost away.
 */
const TELLS_COST: readonly string[] = ['cost', 'stockValue'];

/** Those that somebody may choose from. */
export const columnsFor = (seesCost: boolean): InventoryGridColumn[] =>
  INVENTORY_GRID_COLUMNS.filter(({ key }) => seesCost || !TELLS_COST.includes(key));

export const DEFAULT_VISIBLE_COLUMN_KEYS: InventoryColumnKey[] = [
  'name',
  'sku',
  'status',
  'onHand',
  'price',
  'stockValue',
  'shelf',
];

/**
 * Accepts a value of whatever type, because stored choices may hold anything.
 */
export const isInventoryColumnKey = (value: unknown): value is InventoryColumnKey =>
  INVENTORY_GRID_COLUMNS.some(({ key }) => key === value);

/**
 * Drops unknown entries and repeats but keeps the order of first appearance: "sku", "sku", 3,
 * "name", "colour" leaves "sku" and "name".
 */
export const sanitizeColumnKeys = (list: readonly unknown[]): InventoryColumnKey[] => [
  ...new Set(list.filter(isInventoryColumnKey)),
];
