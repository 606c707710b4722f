/*
 * Decides which price book a partner's customer buys from, and turns a book's rows into prices
 * that can be looked up by product and unit. The selection takes a membership and the books
 * already loaded, and gives back either the book or the reason why none applies. Building the
 * price map and looking up a line share one key function, so its format can't change for one side
 * alone. Nothing here reads the database or the clock; the caller supplies both the rows and the
 * day.
 */
import type { PartnerMembership } from '../partners/membership.ts';

export const PARTNER_BOOK_REASONS = {
  OK: 'ok',
  NO_PARTNER: 'no_partner',
  PARTNER_INACTIVE: 'partner_inactive',
  OUTLET_OFF: 'outlet_off',
  NO_BOOK: 'no_book',
  BOOK_MISSING: 'book_missing',
  BOOK_INACTIVE: 'book_inactive',
  BOOK_NOT_STARTED: 'book_not_started',
  BOOK_EXPIRED: 'book_expired',
} as const;

type Reason = (typeof PARTNER_BOOK_REASONS)[keyof typeof PARTNER_BOOK_REASONS];

export interface PriceBook {
  id: string;
  name: string | null;
  is_active: boolean | null;
  deleted_at: string | null;
  valid_from: string | null;
  valid_to: string | null;
}

interface BookSelection {
  ok: boolean;
  reason: Reason;
  partner_id: string | null;
  partner_name: string | null;
  price_book_id: string | null;
  price_book_name: string | null;
  uses_parent_book: boolean;
}

interface BookChoice {
  membership: Partial<PartnerMembership> | null;
  booksById: ReadonlyMap<string, PriceBook>;
  /** YYYY-MM-DD */
  today: string;
}

/**
 * The order of the checks matters, as the first that fails names the reason.
 */
function bookOrReason({ membership, booksById, today }: BookChoice): PriceBook | Reason {
  if (!membership?.partner_id) return 'no_partner';
  // Only an explicit false stops here; a missing flag counts as active, and so it does for the
  // outlet and the book.
  if (membership.partner_active === false) return 'partner_inactive';
  if (membership.outlet_active === false) return 'outlet_off';
  // The parent is stricter: its flag must be truthy, so a missing one rules its book out.
  const parentCounts = membership.parent_partner_id && membership.parent_active;
  const bookId = membership.own_book_id || (parentCounts && membership.parent_book_id);
  if (!bookId) return 'no_book';
  const book = booksById.get(bookId);
  if (!book || book.deleted_at) return 'book_missing';
  if (book.is_active === false) return 'book_inactive';
  // Dates in this form sort correctly as text, and the slice drops any time of day. Both ends are
  // inclusive: a book still applies on its last day.
  if (book.valid_from && today < book.valid_from.slice(0, 10)) return 'book_not_started';
  if (book.valid_to && today > book.valid_to.slice(0, 10)) return 'book_expired';
  return book;
}

/** A group's own book that doesn't apply never passes to its parent's: the customer then pays public prices. */
export function selectEffectivePriceBook(choice: BookChoice): BookSelection {
  const found = bookOrReason(choice);
  const book = typeof found === 'string' ? null : found;
  // `uses_parent_book` is also false when no book applies, so it says nothing without `ok`.
  return {
    ok: book !== null,
    reason: typeof found === 'string' ? found : 'ok',
    partner_id: choice.membership?.partner_id ?? null,
    partner_name: choice.membership?.partner_name ?? null,
    price_book_id: book?.id ?? null,
    price_book_name: book?.name ?? null,
    uses_parent_book: book !== null && !choice.membership?.own_book_id,
  };
}

export interface BookPriceRow {
  product_id: string;
  uom_id: string;
  sell_price_cents: number | null;
  deleted_at?: string | null;
}

export const bookPriceKey = (productId: string, uomId: string): string => `${productId}:${uomId}`;

/**
 * Null and negative prices are left out, while 0 stays as a real price. Fractions of a cent are
 * cut off, and for a repeated key the last valid row wins.
 */
export function buildBookPriceMap(rows: readonly BookPriceRow[]): Map<string, number> {
  const prices = new Map<string, number>();
  for (const { product_id, uom_id, sell_price_cents: cents, deleted_at } of rows) {
    if (!deleted_at && cents !== null && cents >= 0) prices.set(bookPriceKey(product_id, uom_id), Math.trunc(cents));
  }
  return prices;
}

type Id = string | null | undefined;

/**
 * Null means that the book has no price for the line; 0 is a price and is returned as such.
 */
export const bookPriceForLine = (
  pricing: { prices: Record<string, number> } | null | undefined,
  productId: Id,
  uomId: Id,
): number | null => (productId && uomId ? (pricing?.prices[bookPriceKey(productId, uomId)] ?? null) : null);
