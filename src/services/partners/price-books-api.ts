// Books belong to the business; the outlet in the path only gives access.
import * as v from 'valibot';
import type { EnteredColumn } from '#db/schema/index.ts';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath, withQuery } from '../cloud/api-request.ts';
import { createOfForm } from '../cloud/once-per-form.ts';
import { dataOf, flag, listOf, numeric, numericOrNull, textOrNull, WithId } from '../cloud/reply.ts';

/**
 * A looseObject keeps the keys that are not listed here. A null or missing row_count becomes 0.
 */
const PriceBook = v.looseObject({
  id: v.string(),
  name: v.string(),
  valid_from: textOrNull,
  valid_to: textOrNull,
  is_active: flag,
  row_count: v.nullish(numeric, 0),
});
export type PriceBook = v.InferOutput<typeof PriceBook>;

/**
 * Taken from the table's entered columns, so the input type follows the schema.
 */
export type PriceBookInput = Pick<PriceBook, EnteredColumn<'price_books'>>;

/**
 * Unlike the book itself, a row loses the keys that are not listed here.
 */
const PriceBookGridRow = v.object({
  product_id: v.string(),
  name: v.string(),
  sku: textOrNull,
  barcode: textOrNull,
  uom_id: v.string(),
  unit_label: v.string(),
  is_default_sell: flag,
  public_price_cents: numericOrNull,
  /** What a walk-in pays at the outlet today. An older cloud doesn't say. */
  outlet_price_cents: numericOrNull,
  cost_cents: numericOrNull,
  book_price_cents: numericOrNull,
  book_row_id: textOrNull,
});
export type PriceBookGridRow = v.InferOutput<typeof PriceBookGridRow>;

/**
 * A price belongs to a product in one unit, so both ids are needed to name the row.
 */
export interface PriceBookChange {
  product_id: string;
  uom_id: string;
  /** Null removes the unit's book price. */
  sell_price_cents: number | null;
  /** What the sheet showed. */
  loaded?: { sell_price_cents: number | null };
}

const base = (storeId: string) => apiPath`/stores/${storeId}/price-books`;
/**
 * The base has no slash at its end; the second part brings its own.
 */
const one = (storeId: string, bookId: string) => base(storeId) + apiPath`/${bookId}`;

/**
 * The request is not awaited here: dataOf takes the pending reply along with the schema that its
 * data must fit.
 */
export async function listPriceBooks(storeId: string, { activeOnly = false } = {}) {
  const reply = apiClient.get(withQuery(base(storeId), { active_only: activeOnly ? 1 : null }));
  return (await dataOf(v.looseObject({ price_books: listOf(PriceBook) }), reply)).price_books;
}

export const getPriceBook = (storeId: string, bookId: string) => dataOf(PriceBook, apiClient.get(one(storeId, bookId)));

/**
 * The id is split off and handed to createOfForm by itself, so it is not among the fields of
 * input.
 */
export const createPriceBook = (storeId: string, { id, ...input }: PriceBookInput & { id: string }) =>
  dataOf(PriceBook, createOfForm(base(storeId), id, input));

/**
 * Fields that are left out of the changes are not sent. What was loaded travels in the same body,
 * under its own key, so it cannot be mistaken for a change.
 */
export const updatePriceBook = (
  storeId: string,
  bookId: string,
  changes: Partial<PriceBookInput> & { loaded?: Partial<PriceBookInput> },
) => dataOf(PriceBook, apiClient.patch(one(storeId, bookId), changes));

/**
 * The reply to a delete is checked against WithId, not against the whole book.
 */
export const deletePriceBook = (storeId: string, bookId: string, loaded?: PriceBook) =>
  dataOf(WithId, apiClient.delete(one(storeId, bookId), { loaded }));

/** Without products: those that the book has prices for. */
export const getPriceBookGrid = (storeId: string, bookId: string, productIds: readonly string[] = []) =>
  dataOf(
    v.looseObject({ rows: listOf(PriceBookGridRow) }),
    apiClient.get(withQuery(`${one(storeId, bookId)}/grid`, { product_ids: productIds.join() })),
  );

/**
 * All changes go in one request. Warnings are returned, not thrown, so a save that succeeds may
 * still have something to tell.
 */
export const savePriceBookGrid = (storeId: string, bookId: string, changes: PriceBookChange[]) =>
  dataOf(
    v.looseObject({ warnings: listOf(v.looseObject({ code: v.string(), book_price_cents: numericOrNull })) }),
    apiClient.patch(`${one(storeId, bookId)}/grid`, { changes }),
  );
