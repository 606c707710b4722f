// What is looked at before an import: rows that cannot go, and rows that look wrong.
import { withLocalDb } from '#db/connection.ts';
import { withoutLeadingZeros } from '#lib/barcode.ts';
import { isShortenedNumber } from '#lib/csv-reader.ts';
import { isWholeQuantity } from '#lib/quantity.ts';
import { readMoney, readNumber, type TypedNumber, typingOf } from '#lib/typed-number.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { CANONICAL_FLOOR_STOCK_EXPR, floorStockJoinsSql } from '#services/inventory/floor-stock.ts';
import { isMeasure } from '../units/unit-catalog.ts';
import { type BulkRow, isBulkRowValid, normalizeBulkUom, selectBulkRowsToPublish } from './bulk-row.ts';

const PLACEHOLDER_PRICE_CENTS = 100;

/**
 * Either permission is enough.
 */
export const canBulkImportWrite = (can: PermissionCheck): boolean =>
  can('products', 'import') || can('products', 'create');

export const missingBulkCatalogMessage = (catalogId: string | null | undefined): string | null =>
  catalogId?.trim() ? null : 'Choose a catalog before importing these products.';

/**
 * The fallback stands in for a text that gives no number, not for a typed 0. draftOf passes the
 * default threshold here, so a threshold of 0 is kept.
 */
export function parseBulkStockQty(text: string, fallback = 0): number {
  return readNumber(text, typingOf(false)).value ?? fallback;
}

/**
 * Goods sold by measure may have parts, others not: 2.5 stands for a measured unit, but for a
 * counted one the value becomes null with a refusal that names the unit. A text that could not be
 * read keeps the refusal that readNumber gave.
 */
export function readBulkStock({ stockQty, uom }: Pick<BulkRow, 'stockQty' | 'uom'>): TypedNumber {
  const isSoldInParts = isMeasure(uom);
  const typed = readNumber(stockQty, typingOf(isSoldInParts));
  const isTaken = typed.value === null || isSoldInParts || isWholeQuantity(typed.value);
  return isTaken ? typed : { value: null, refusal: `It is sold by the ${normalizeBulkUom(uom)}: enter a whole number` };
}

/** 0 where it is refused. */
export const bulkStockOf = (row: BulkRow): number => readBulkStock(row).value ?? 0;

export const resolveBulkCostCents = (text: string): number | null => readMoney(text).value;

/**
 * Only a warning: reviewBulkImport lists such rows but still leaves them in `ready`.
 */
export const isPlaceholderCediPrice = (text: string): boolean => readMoney(text).value === PLACEHOLDER_PRICE_CENTS;

/** How names and codes are compared. */
export const codeKey = (code: string | null) => code?.trim().replace(/\s+/g, ' ').toLowerCase() ?? '';

/** Shortened, the codes of many goods read alike: it is the code of none. */
export const wholeCode = (code: string): string => (isShortenedNumber(code) ? '' : code);

/** Also for a code that has lost its zeros. */
export const bareCodeKey = (code: string | null) => withoutLeadingZeros(codeKey(code));

/**
 * Gives one problem at a time, the name first. Once there is a name, a row that is not valid is
 * put down to its price.
 */
function problemOf(row: BulkRow): string | null {
  if (row.name.trim() === '') return 'Missing product name.';
  return isBulkRowValid(row) ? null : 'Selling price must be greater than 0.';
}

/**
 * The first holder is part of the type, so `holders[0]` can be read without a check. sharedBy
 * keeps to this by passing on only groups of two or more.
 */
type Holders = [BulkRow, ...BulkRow[]];

/** The groups of two and more that have the same key. */
const sharedBy = (rows: readonly BulkRow[], keyOf: (row: BulkRow) => string): Holders[] =>
  [...Map.groupBy(rows, keyOf)].flatMap(([key, holders]) => (key && holders.length > 1 ? [holders as Holders] : []));

/**
 * Bad rows and rows that share a code are held back from `ready`; repeated names and placeholder
 * prices are only pointed out. If A and B have the same SKU and C has its own, `ready` is just C,
 * given that C is otherwise in order.
 */
export function reviewBulkImport(all: readonly BulkRow[], parseErrors: readonly string[] = []) {
  const rows = selectBulkRowsToPublish(all);
  const duplicateSkus = sharedBy(rows, ({ sku }) => codeKey(wholeCode(sku))).map((holders) => ({
    sku: holders[0].sku.trim(),
    rows: holders,
  }));
  // Barcodes are compared without leading zeros and SKUs with them: "00123" and "123" clash as
  // barcodes but not as SKUs. A shortened code becomes an empty key, which sharedBy skips.
  const duplicateBarcodes = sharedBy(rows, ({ barcode }) => bareCodeKey(wholeCode(barcode))).map((holders) => ({
    barcode: holders[0].barcode.trim(),
    rows: holders,
  }));
  const rowErrors = rows.flatMap((row) => {
    const message = problemOf(row);
    return message ? { row, message } : [];
  });
  const sharingCodes = [...duplicateSkus, ...duplicateBarcodes].flatMap((group) => group.rows);
  // Holds the row objects themselves, so a row found in several groups counts once. All holders of
  // a shared code are in it, the first as well, since nothing tells which of them is right.
  const heldBack = new Set([...rowErrors.map(({ row }) => row), ...sharingCodes]);
  // The parser's own messages about repeated SKUs are dropped, because `duplicateSkus` reports
  // them along with their rows.
  return {
    parseErrors: parseErrors.filter((message) => !/^SKU .+ appears on \d+ rows\.$/.test(message)),
    rowErrors,
    duplicateSkus,
    duplicateBarcodes,
    /** Each after the first would be a second product of that name. */
    repeatedNames: sharedBy(rows, ({ name }) => codeKey(name)).flatMap(([, ...others]) => others),
    placeholderPrices: rows.filter(({ price }) => isPlaceholderCediPrice(price)),
    ready: rows.filter((row) => !heldBack.has(row)),
  };
}

export type BulkImportReview = ReturnType<typeof reviewBulkImport>;

interface SavedProduct {
  sku: string | null;
  barcode: string | null;
  stock_quantity: number | string | null;
}

/** Rows whose stock equals that of a saved product with their code: most likely a list that was imported before. */
export function findBulkStockDuplicateRows<Saved extends SavedProduct>(
  rows: readonly BulkRow[],
  saved: readonly Saved[],
) {
  // Maps a code to its place in `saved`. A later entry overwrites an earlier one in a Map, so the
  // list is reversed to let the first product with a code win.
  const firstBy = (code: 'sku' | 'barcode') => {
    const places = new Map(saved.map((product, at) => [bareCodeKey(product[code]), at] as const).reverse());
    return (row: BulkRow) => (bareCodeKey(row[code]) ? places.get(bareCodeKey(row[code])) : undefined) ?? Infinity;
  };
  const [bySku, byBarcode] = [firstBy('sku'), firstBy('barcode')];
  return rows.flatMap((row) => {
    const quantity = bulkStockOf(row);
    // The earlier match wins: SKU at place 4 and barcode at place 2 give `saved[2]`. With no match
    // both are Infinity, and `existing` is undefined.
    const existing = saved[Math.min(bySku(row), byBarcode(row))];
    // Rows without stock are not reported, as an equal 0 would say nothing. The saved quantity may
    // be a number or a text, so it is read the same way as typed text.
    const isSame = quantity > 0 && existing && parseBulkStockQty(String(existing.stock_quantity ?? '')) === quantity;
    return isSame ? { row, existing, quantity } : [];
  });
}

/**
 * Gives the saved side for findBulkStockDuplicateRows. The quantity comes from the floor stock
 * expression, not straight from the product's own column.
 */
export const readOutletStockByCode = (storeId: string): Promise<SavedProduct[]> =>
  withLocalDb((db) =>
    db.all<SavedProduct>(
      `SELECT p.sku, p.barcode, ${CANONICAL_FLOOR_STOCK_EXPR} AS stock_quantity FROM products p ${floorStockJoinsSql()}
       WHERE p.store_id = ? AND p.deleted_at IS NULL`,
      [storeId],
    ),
  );
