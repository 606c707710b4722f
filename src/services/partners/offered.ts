// Offered to callers to come: which members and offers a search or a partner's terms take in.
import { holdsSearch } from '#lib/search.ts';
import { customerPhoneKey } from '#lib/trade/people/phone-keys.ts';
import { asRecord, isFlagOn } from '#lib/values.ts';
import { MEMBER_SEARCH_MIN_LENGTH, WALK_IN } from './member-search.ts';

type Text = string | null;

type Searchable = { phone_key?: Text; deleted_at?: Text };

/**
 * Deleted records and short queries are refused before any comparison. The null check on the key
 * matters: a query that yields no phone key would otherwise equal a record whose phone_key is
 * null.
 */
function matches(record: Searchable, texts: (Text | undefined)[], query: string, country?: Text): boolean {
  const text = query.trim().toLowerCase();
  if (record.deleted_at || text.length < MEMBER_SEARCH_MIN_LENGTH) return false;
  const key = customerPhoneKey(text, country);
  return holdsSearch(text, ...texts) || (key !== null && key === record.phone_key);
}

/**
 * A profile with a null or empty kind counts as a person; one of another merchant fails before its
 * text is looked at.
 */
export const profileMatchesQuery = (
  profile: Searchable & { merchant_id: string; kind?: Text; display_name?: Text },
  query: string,
  merchantId: string,
  country?: Text,
): boolean =>
  profile.merchant_id === merchantId &&
  (profile.kind || 'person') === 'person' &&
  matches(profile, [profile.display_name], query, country);

/**
 * A card without is_active counts as active. The walk-in and default cards are left out even when
 * the query matches their name.
 */
export const customerCardMatchesQuery = (
  card: Searchable & { name?: Text; phone?: Text; is_active?: unknown; is_default?: unknown },
  query: string,
  country?: Text,
): boolean =>
  isFlagOn(card.is_active ?? true) &&
  !isFlagOn(card.is_default) &&
  card.name?.trim().toLowerCase() !== WALK_IN &&
  matches(card, [card.name, card.phone], query, country);

/**
 * An empty id counts as no partner, just as a missing one does.
 */
export const isPartnerScopedPromoRow = (row: unknown): boolean => {
  const { promo_partner_id: id } = asRecord(row);
  return typeof id === 'string' && id !== '';
};
