/*
 * Serves price books and the grid of prices in them. A book is shared by the business, while the
 * grid is worked out for the asking outlet. `bookOf` resolves the book in the path, `readBook`
 * checks its fields, and `gridOf` supplies the rows that the grid is shown from and that changes
 * are checked against. Deleting notes the prices that the user had not seen before anything is
 * removed.
 */
import { parseTimeMs } from '#lib/time.ts';
import { asRecord, asRecords, isFlagOn, type JsonRecord } from '#lib/values.ts';
import { described, oncePerForm } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { changesSince, withLoaded } from '../core/field-changes.ts';
import { pick, requireText } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import { enteredColumns, type Row } from '../core/tables.ts';
import { costsFor } from '../members/costs.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { priceBookCalls } from './calls.ts';
import { noteTerms } from './cheap-terms.ts';
import { gridOf, pricesOf } from './grid.ts';
import { ofBusiness, readValidity, requireWhole } from './partners.ts';

const MOST_PRODUCTS = 200;

function bookRecord(cloud: Cloud, book: Row<'price_books'>) {
  const prices = pricesOf(cloud, book.id);
  // The latest change among the book's live prices, or null if it has none. The times are sorted
  // as text. A client sends this back as `loaded.priced_at` when it deletes the book.
  const priced_at =
    prices
      .map(({ updated_at }) => updated_at)
      .sort()
      .at(-1) ?? null;
  return { ...book, is_active: Boolean(book.is_active), row_count: prices.length, priced_at };
}

/** Whoever deletes a book has seen how many prices it has, and none of those that were set since. */
function notePricesLost(cloud: Cloud, book: Row<'price_books'>, loaded: JsonRecord): void {
  // A client that does not say what it had loaded gets no notes.
  if (!('priced_at' in loaded)) return;
  // Null means that the book was shown without prices, so the count starts from 0 and each
  // recorded change is newer than what was seen.
  const shownMs = parseTimeMs(loaded.priced_at) ?? 0;
  const won = { ...book, deleted_at: cloud.nowIso() };
  const lost = { table: 'price_books', field: 'prices', lost: { ...book }, won, winner: cloud.userId } as const;
  for (const { id } of pricesOf(cloud, book.id))
    for (const [, { user_id }] of changesSince(cloud, 'price_book_sell_options', id, shownMs))
      cloud.replaced.push({ ...lost, loser: user_id });
}

const bookOf = ({ cloud, params, actor: { store } }: WorkCall) => ({
  store,
  book: ofBusiness(cloud, store, 'price_books', params.bookId),
});

/**
 * The checked name and dates stand after the picked columns and replace them. The name is required
 * here, so a partial change must be merged with the stored book first.
 */
const readBook = (source: JsonRecord) => ({
  ...pick(source, enteredColumns('price_books')),
  name: requireText(source, 'name', 1, 120),
  ...readValidity(source),
});

export const priceBookRoutes = described(priceBookCalls, {
  'GET /stores/:storeId/price-books': atOutlet('price_books:read', (call) => {
    const { merchant_id } = call.actor.store;
    const filter = { merchant_id, deleted_at: null, ...(isFlagOn(call.query.active_only) && { is_active: 1 }) };
    const books = call.cloud.db.where('price_books', filter);
    return { data: { price_books: books.map((book) => bookRecord(call.cloud, book)) } };
  }),

  'POST /stores/:storeId/price-books': atOutlet('price_books:update', (call) => {
    const { cloud, body } = call;
    const { merchant_id } = call.actor.store;
    return oncePerForm(call, 'price_books', { merchant_id }, (id) => ({
      data: bookRecord(cloud, create(cloud, 'price_books', { ...readBook(body), id, merchant_id })),
    }));
  }),

  'GET /stores/:storeId/price-books/:bookId': atOutlet('price_books:read', (call) => ({
    data: bookRecord(call.cloud, bookOf(call).book),
  })),

  'PATCH /stores/:storeId/price-books/:bookId': atOutlet('price_books:update', (call) => {
    const { book } = bookOf(call);
    // The body is laid over the stored book before checking, so the dates are judged as a pair.
    // With a stored start of 2026-01-01, sending just an end of 2025-12-31 is refused.
    const saved = save(call.cloud, 'price_books', { id: book.id, ...readBook({ ...book, ...call.body }) });
    return { data: bookRecord(call.cloud, saved) };
  }),

  'DELETE /stores/:storeId/price-books/:bookId': atOutlet('price_books:update', (call) => {
    const { book } = bookOf(call);
    const { id } = book;
    // Archived partners count too, as the search does not ask whether they are active.
    const user = call.cloud.db.find('partners', { price_book_id: id, deleted_at: null });
    if (user) throw conflict(`${user.name} uses this price book. Give it another book first.`);
    // This reads the live prices, so it must run before they are removed.
    notePricesLost(call.cloud, book, asRecord(call.body.loaded));
    remove(call.cloud, 'price_book_sell_options', { price_book_id: id });
    remove(call.cloud, 'price_books', { id });
    return { data: { id } };
  }),

  /** Without `product_ids`: the products that have a price in the book. */
  'GET /stores/:storeId/price-books/:bookId/grid': atOutlet('price_books:read', (call) => {
    const { cloud, query } = call;
    const { book } = bookOf(call);
    // Empty pieces are skipped, so "a,,b" asks for two products. A text with no id in it gives
    // null, and the priced products are shown instead.
    const asked = query.product_ids?.match(/[^,]+/g);
    if (asked && asked.length > MOST_PRODUCTS) throw invalid('product_ids', `Pick ${MOST_PRODUCTS} products at most.`);
    // An id asked for twice gives its rows once. Ids that are unknown, deleted or of another
    // business drop out without an error.
    const products = [...new Set(asked ?? pricesOf(cloud, book.id).map((row) => row.product_id))]
      .flatMap((id) => cloud.db.where('products', { id, merchant_id: book.merchant_id, deleted_at: null }))
      .sort((a, b) => a.name.localeCompare(b.name));
    return costsFor(call.actor, { data: { rows: products.flatMap(gridOf(cloud, book.id, call.actor.store.id)) } });
  }),

  'PATCH /stores/:storeId/price-books/:bookId/grid': atOutlet('price_books:update', (call) => {
    const { cloud, body } = call;
    const { store, book } = bookOf(call);
    // The index of saved prices is built before the first change is written, so the comparisons
    // below see the prices as they were when the request began.
    const rowsOf = gridOf(cloud, book.id, store.id);
    // If a unit is sent twice, the later change wins and `saved_count` counts it once.
    const changes = new Map(asRecords(body.changes).map((each) => [`${each.product_id}:${each.uom_id}`, each]));
    const warnings = [...changes.values()].flatMap((change) => {
      const units = rowsOf(ofBusiness(cloud, store, 'products', change.product_id));
      const unit = units.find(({ uom_id }) => uom_id === change.uom_id);
      const { product_id, uom_id, public_price_cents, cost_cents } = found(unit, 'Unit');
      const place = { price_book_id: book.id, product_id, uom_id };
      // Only an explicit null removes a price, and it raises no warning. A missing price goes on
      // to the number check and is refused, while 0 is a valid price.
      if (change.sell_price_cents === null) {
        withLoaded(cloud, change.loaded, () => remove(cloud, 'price_book_sell_options', place));
        return [];
      }
      const cents = requireWhole(change, 'sell_price_cents', 0);
      // Also the one that a colleague has removed, so that it is known whose word that was.
      const id = unit?.book_row_id ?? cloud.db.where('price_book_sell_options', place).at(-1)?.id;
      const price = { id, ...place, sell_price_cents: cents, deleted_at: null };
      const saved = withLoaded(cloud, change.loaded, () => create(cloud, 'price_book_sell_options', price));
      // Saving the same price again notes nothing. A first price differs from null and is noted,
      // even at 0.
      if (cents !== unit?.book_price_cents) noteTerms(cloud, call.actor, saved);
      // Warnings do not stop the saving. With a public price of 1000 and a cost of 700, a book
      // price of 1200 is above_public, 650 is below_cost, and 1000 or 700 is neither. An unknown
      // public price is replaced by the new price itself and an unknown cost by 0, so neither can
      // warn.
      return [cents > (public_price_cents ?? cents) && 'above_public', cents < (cost_cents ?? 0) && 'below_cost']
        .filter(Boolean)
        .map((code) => ({ code, product_id, uom_id, book_price_cents: cents }));
    });
    return { data: { saved_count: changes.size, warnings } };
  }),
});
