/*
 * Works out which price book and which commercial terms apply to a partner, from records that the
 * caller already holds. It reads neither the database nor the clock: `today` and all lists are
 * passed in. The partner's own values and its parent's go side by side to the shared rules, which
 * do the choosing.
 */
import { resolveEffectivePartnerCommercialTerms } from '../partners/commercial-terms.ts';
import type { Partner } from '../partners/partners-api.ts';
import type { PriceBook } from '../partners/price-books-api.ts';
import { selectEffectivePriceBook } from './price-book.ts';

/** By the reason for which no price book applies. */
export const WHY_PUBLIC_PRICES: Record<string, string> = {
  partner_inactive: 'The partner is archived.',
  outlet_off: 'The partner is switched off at this outlet.',
  no_book: 'The partner has no price book.',
  book_missing: 'Its price book no longer exists.',
  book_inactive: 'Its price book is inactive.',
  book_not_started: 'Its price book has not started yet.',
  book_expired: 'Its price book has ended.',
};

/** What a till that is in step does for a member today: its own rules, run on the cloud's records. */
export function previewTill(
  partner: Partner,
  partners: readonly Partner[],
  books: readonly PriceBook[],
  today: string,
) {
  // A parent that is not in `partners` counts as none: its id below is taken from the record
  // found, not from the partner's reference.
  const parent = partners.find(({ id }) => id === partner.parent_partner_id);
  // `deleted_at` is set to null on each book, so a deleted book can only show by its absence from
  // `books`.
  const book = selectEffectivePriceBook({
    today,
    booksById: new Map(books.map((each) => [each.id, { ...each, deleted_at: null }])),
    membership: {
      partner_id: partner.id,
      partner_active: partner.is_active,
      outlet_active: partner.active_at_outlet,
      own_book_id: partner.price_book_id,
      parent_partner_id: parent?.id,
      parent_active: parent?.is_active,
      parent_book_id: parent?.price_book_id,
    },
  });
  const terms = resolveEffectivePartnerCommercialTerms({
    ownMinimumOrderCents: partner.minimum_order_cents,
    parentMinimumOrderCents: parent?.minimum_order_cents,
    ownNotices: partner.notices,
    parentNotices: parent?.notices,
  });
  return { book, terms };
}
