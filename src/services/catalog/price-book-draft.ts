// A price book's grid while it is edited.
import type { PriceBookChange, PriceBookGridRow } from '../partners/price-books-api.ts';
import { classifyMoneyCell, draftCents, formatCents } from './money-cells.ts';
import { bookPriceKey } from './price-book.ts';
import { PRICE_UPDATE_MAX_PRODUCTS, PRICE_UPDATE_MAX_ROWS } from './price-review.ts';

export const PRICE_BOOK_MAX_PRODUCTS = PRICE_UPDATE_MAX_PRODUCTS;
export const PRICE_BOOK_MAX_ROWS = PRICE_UPDATE_MAX_ROWS;

/**
 * The grid's book price is split in two: `saved_book_cents` stays as loaded while `draft` is
 * edited. A cell's state is derived by comparing them, so it isn't stored and can't go stale.
 */
export interface PriceBookDraftRow extends Omit<PriceBookGridRow, 'book_price_cents'> {
  key: string;
  saved_book_cents: number | null;
  /** The cell as typed. */
  draft: string;
}

/**
 * `WarningCode` is derived from this list, so a new code needs an entry here before a preview can
 * return it.
 */
const WARNINGS = [
  {
    code: 'above_public',
    label: 'Above public',
    hint: 'Book price is higher than the public price. It still saves.',
    tone: 'amber',
  },
  { code: 'below_cost', label: 'Below cost', hint: 'Book price is under the unit cost. It still saves.', tone: 'red' },
] as const;

type WarningCode = (typeof WARNINGS)[number]['code'];

/**
 * Cuts by rows, not by products, so the last product kept may lack some of its units.
 */
export function buildPriceBookDraftRows(grid: readonly PriceBookGridRow[], maximum = PRICE_BOOK_MAX_ROWS) {
  const rows = grid.slice(0, maximum).map(
    ({ book_price_cents, ...row }): PriceBookDraftRow => ({
      ...row,
      key: bookPriceKey(row.product_id, row.uom_id),
      saved_book_cents: book_price_cents,
      draft: formatCents(book_price_cents),
    }),
  );
  return { rows, truncated: grid.length > maximum };
}

/** Unlike in the catalog's grid, blanking a saved price is a change. */
export function classifyPriceBookCell(draft: string, savedCents: number | null) {
  // Without a saved price a blank cell has nothing to clear and goes on to the common check.
  if (draft.trim() === '' && savedCents !== null) return 'clear';
  const state = classifyMoneyCell(draft, savedCents);
  // Just 'dirty' is renamed; other states, such as 'invalid', pass through unchanged.
  return state === 'dirty' ? 'set' : state;
}

export const cellStateOf = (row: PriceBookDraftRow) => classifyPriceBookCell(row.draft, row.saved_book_cents);

type Prices = Record<'bookCents' | 'publicCents' | 'costCents', number | null>;

export function previewPriceBookWarnings({ bookCents, publicCents, costCents }: Prices): WarningCode[] {
  const codes: WarningCode[] = [];
  if (bookCents === null) return codes;
  // Both comparisons are strict, so a price equal to the public price or the cost doesn't warn. An
  // unknown price on either side skips its check.
  if (publicCents !== null && bookCents > publicCents) codes.push('above_public');
  if (costCents !== null && bookCents < costCents) codes.push('below_cost');
  return codes;
}

/**
 * Only a newly set price is judged. A saved price below cost stays quiet until its cell is edited,
 * and a cleared cell passes null, which gives no codes.
 */
export const draftWarnings = (row: PriceBookDraftRow): WarningCode[] =>
  previewPriceBookWarnings({
    bookCents: cellStateOf(row) === 'set' ? (draftCents(row.draft) ?? null) : null,
    publicCents: row.public_price_cents,
    costCents: row.cost_cents,
  });

export const isChanged = (row: PriceBookDraftRow): boolean => ['set', 'clear'].includes(cellStateOf(row));

/**
 * A cleared cell is sent as null, a free one as 0. `loaded` carries the price that the edit
 * started from: blanking a saved 1250 gives null with 1250 loaded.
 */
export const buildPriceBookChanges = (rows: readonly PriceBookDraftRow[]): PriceBookChange[] =>
  rows.filter(isChanged).map(({ product_id, uom_id, draft, saved_book_cents }) => ({
    product_id,
    uom_id,
    sell_price_cents: draftCents(draft) ?? null,
    loaded: { sell_price_cents: saved_book_cents },
  }));

export function summarizePriceBookDrafts(rows: readonly PriceBookDraftRow[]) {
  // `Object.groupBy` leaves out states that no row has, hence the empty defaults.
  const { set = [], clear = [], invalid = [] } = Object.groupBy(rows, cellStateOf);
  return {
    setCount: set.length,
    clearCount: clear.length,
    invalidCount: invalid.length,
    warningRowCount: set.filter((row) => draftWarnings(row).length > 0).length,
    dirty: set.length + clear.length,
  };
}

/**
 * The result follows the order of `WARNINGS`, not of the codes given. Unknown codes are dropped,
 * and missing codes give an empty list.
 */
export const warningDisplaysFor = (codes?: readonly string[] | null) =>
  WARNINGS.filter(({ code }) => codes?.includes(code));

export const describeSaveWarnings = (warnings: readonly { code: string; book_price_cents: number | null }[]) =>
  warnings.map(
    ({ code, book_price_cents }) =>
      `${warningDisplaysFor([code])[0]?.label.toLowerCase() ?? code}: ${formatCents(book_price_cents)}`,
  );

/**
 * Several units of one product count once.
 */
export const countDistinctProducts = (rows: readonly { product_id: string }[]): number =>
  new Set(rows.map((row) => row.product_id)).size;
