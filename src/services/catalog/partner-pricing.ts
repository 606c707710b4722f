/*
 * Works out the price list that applies to a partner's customer at an outlet, together with the
 * terms that go with it. The membership is read first, then its own and its parent's book, from
 * which one is selected for the business date; only then are the terms and the prices put
 * together. Having no usable book gives null, and so does a thrown error, so a caller can't tell
 * the two apart by the result.
 */
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { businessDateInTimezone } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import type { PartnerPricing } from '#state/cart-types.ts';
import { resolveEffectivePartnerCommercialTerms } from '../partners/commercial-terms.ts';
import { type CustomerAtOutlet, findPartnerMembership } from '../partners/membership.ts';
import { type BookPriceRow, buildBookPriceMap, selectEffectivePriceBook } from './price-book.ts';

// A unit that was taken off the product loses its price; one that never had a stack row keeps it.
const BOOK_PRICES_SQL = `
  SELECT o.product_id, o.uom_id, o.sell_price_cents
  FROM price_book_sell_options o JOIN products p ON p.id = o.product_id AND p.deleted_at IS NULL
  WHERE o.price_book_id = ? AND o.deleted_at IS NULL
    AND (SELECT MAX(s.deleted_at IS NULL) FROM product_uom_stacks s
         WHERE s.product_id = o.product_id AND s.uom_id = o.uom_id) IS NOT 0`;

async function loadPricing(db: LocalDb, who: CustomerAtOutlet, now: Date): Promise<PartnerPricing | null> {
  const membership = await findPartnerMembership(db, who);
  if (!membership || !who.customerId) return null;

  // Deleted, inactive and expired books are read too, because the selection judges them. A null id
  // matches no row.
  const books = await db.all<Row<'price_books'>>('SELECT * FROM price_books WHERE id IN (?, ?)', [
    membership.own_book_id,
    membership.parent_book_id,
  ]);
  // The column holds a number, but the selection tests `is_active === false`, so 0 has to become
  // false here. A null becomes true and counts as active.
  const booksById = new Map(books.map((book) => [book.id, { ...book, is_active: book.is_active !== 0 }]));
  // The validity of a book is judged by the calendar day in the store's timezone, not the
  // device's.
  const timezone = (await getRow('store_settings', who.storeId ?? '', db))?.timezone;
  const selection = selectEffectivePriceBook({ membership, booksById, today: businessDateInTimezone(now, timezone) });
  if (!selection.price_book_id) return null;

  const terms = resolveEffectivePartnerCommercialTerms({
    ownMinimumOrderCents: membership.own_minimum_order_cents,
    parentMinimumOrderCents: membership.parent_minimum_order_cents,
    ownNotices: membership.own_notices,
    parentNotices: membership.parent_notices,
  });
  return {
    customerId: who.customerId,
    partnerId: membership.partner_id,
    partnerName: membership.partner_name,
    priceBookId: selection.price_book_id,
    priceBookName: selection.price_book_name,
    usesParentBook: selection.uses_parent_book,
    effectiveMinimumOrderCents: terms.minimum_order_cents,
    effectiveNotices: terms.notices,
    usesParentMinimumOrder: terms.uses_parent_minimum_order,
    usesParentNotices: terms.uses_parent_notices,
    prices: Object.fromEntries(
      buildBookPriceMap(await db.all<BookPriceRow>(BOOK_PRICES_SQL, [selection.price_book_id])),
    ),
  };
}

/** The book that applies to the customer at the outlet today. Null means public prices. */
export async function loadPartnerPriceBookForCustomer(
  db: LocalDb,
  { now = new Date(nowMs()), ...who }: CustomerAtOutlet & { now?: Date },
): Promise<PartnerPricing | null> {
  // The `await` has to stay: a promise returned without it would reject outside this `try`, and
  // the caller would get the error in place of null.
  try {
    return await loadPricing(db, who, now);
  } catch (error) {
    console.warn('[partner-book-loader] public pricing applies:', error);
    return null;
  }
}
