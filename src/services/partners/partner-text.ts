// How partners read on a screen.
import { businessDateInTimezone, formatBusinessMinute } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { holdsSearch } from '#lib/search.ts';
import { nowMs } from '#lib/time.ts';
import { readNumber } from '#lib/typed-number.ts';
import { asRecord, dotted, errorMessage, firstNumber, firstText } from '#lib/values.ts';
import type { Partner } from './partners-api.ts';
import type { PriceBook } from './price-books-api.ts';

/**
 * The keys are the stored kinds, and their order here is the order of PARTNER_KINDS. A kind that
 * is not listed has no label and is left out of the subtitle.
 */
export const PARTNER_KIND_LABELS: Record<string, string> = {
  university: 'University',
  hotel: 'Hotel',
  school: 'School',
  company: 'Company',
  shop: 'Shop',
  other: 'Other',
};

export const PARTNER_KINDS = Object.keys(PARTNER_KIND_LABELS);

export const PARTNERS_PRICE_BOOKS_MENU_PATH = 'Setup → Price books';

/**
 * Null, undefined and NaN give a dash, so an unknown amount does not look like zero.
 */
export const formatPartnerMoney = (cents: number | null | undefined, currency: string): string =>
  Number.isFinite(cents) ? formatCurrency(cents, currency) : '—';

/**
 * Rounds to whole major units, so the text can differ from the amount: 12,000 gives '120', but 150
 * gives '2'. Zero, negative and missing amounts give an empty field, which parseMajorUnitsToCents
 * reads back as 0.
 */
export function formatMajorUnitsFromCents(cents: number | null | undefined): string {
  const whole = Math.trunc(firstNumber(cents) ?? 0);
  return whole > 0 ? String(Math.round(whole / 100)) : '';
}

/** Whole cedis only; null for anything else. */
export function parseMajorUnitsToCents(text: string): number | null {
  // Empty text is not a refusal: it has no value and becomes 0. ' 40 ' gives 4000, and '12.50'
  // gives null.
  const { value, refusal } = readNumber(text);
  return refusal ? null : (value ?? 0) * 100;
}

export const partnerMemberCountLabel = (count: unknown): string => String(Math.max(0, firstNumber(count) ?? 0));

export const partnerSaleHistoryHref = (saleId: string) =>
  ({ pathname: '/(tabs)/order-history-report', params: { saleId } }) as const;

/**
 * Something thrown that is not an Error gets the fallback, whatever text it may carry.
 */
export const partnerErrorMessage = (error: unknown, fallback: string): string =>
  error instanceof Error ? errorMessage(error, fallback) : fallback;

interface MembershipConflict {
  currentPartnerId: string;
  currentPartnerName: string;
}

/**
 * Only the code in the payload decides; the partner's id and name are optional. A caller must
 * expect an empty currentPartnerId.
 */
export function membershipConflictFromError(error: unknown): MembershipConflict | null {
  const { code, current_partner_id, current_partner_name } = asRecord(asRecord(error).payload);
  if (code !== 'PARTNER_MEMBERSHIP_EXISTS') return null;
  return {
    currentPartnerId: firstText(current_partner_id) ?? '',
    currentPartnerName: firstText(current_partner_name) ?? 'another partner',
  };
}

type MemberAddOutcome = { kind: 'confirm-move'; conflict: MembershipConflict } | { kind: 'error'; message: string };

/**
 * Keeps a conflict, which the user can settle by confirming a move, apart from failures that can
 * only be shown.
 */
export function outcomeForFailedMemberAdd(error: unknown, fallback: string): MemberAddOutcome {
  const conflict = membershipConflictFromError(error);
  return conflict
    ? { kind: 'confirm-move', conflict }
    : { kind: 'error', message: partnerErrorMessage(error, fallback) };
}

export const moveConfirmCopy = (customerName: string, from: string, to: string) => ({
  title: 'Move customer?',
  confirmLabel: 'Move',
  message:
    `${customerName.trim() || 'This customer'} is already a member of ${from}. Move them to ${to}? ` +
    `They will leave ${from} and their partner price book will change.`,
});

export type BookNames = ReadonlyMap<string, string>;

type NamedBook = Pick<PriceBook, 'id' | 'name' | 'is_active' | 'valid_from' | 'valid_to'>;

/** A book that does not apply today says so wherever a partner has it. */
export function bookNamesOf(books: readonly NamedBook[] = []): BookNames {
  // Today is the business's date, not the device's. It is compared with the limits as text, which
  // is right for dates written year first.
  const today = businessDateInTimezone(nowMs());
  // Both limits are inclusive: a book with valid_to equal to today still applies and gets no
  // suffix. Being inactive is tested first and hides the dates.
  const standing = ({ is_active, valid_from, valid_to }: NamedBook) => {
    if (!is_active) return ' (inactive)';
    if (valid_from && today < valid_from) return ` (from ${formatBusinessMinute(valid_from)})`;
    return valid_to && today > valid_to ? ' (ended)' : '';
  };
  return new Map(books.map((book) => [book.id, book.name + standing(book)]));
}

/** The members of a partner that lives by an archived one's book pay public prices. */
const hasLostBook = ({ uses_parent_book, parent_is_active }: Partner): boolean =>
  uses_parent_book && parent_is_active === false;

export function partnerBookSummary(partner: Partner, bookNames: BookNames): string {
  const nameOf = (id: string) => bookNames.get(id) ?? 'Price book';
  if (partner.parent_partner_id && partner.uses_parent_book) {
    if (hasLostBook(partner)) return `No price book: ${firstText(partner.parent_name) ?? 'the parent'} is archived`;
    // The book in effect may be unknown even though the parent's is used; the brackets are then
    // left out.
    const book = partner.effective_price_book_id ? ` (${nameOf(partner.effective_price_book_id)})` : '';
    return `Uses ${firstText(partner.parent_name) ?? 'parent'}'s book${book}`;
  }
  return partner.price_book_id ? `Own book: ${nameOf(partner.price_book_id)}` : 'No price book';
}

/**
 * Parts that are undefined or false leave no separator behind: without a known kind or
 * sub-partners, the line is '0 members · No price book'.
 */
export const partnerSubtitle = (partner: Partner, bookNames: BookNames): string =>
  dotted(
    PARTNER_KIND_LABELS[partner.kind ?? ''],
    counted(partner.member_count, 'member'),
    partner.sub_partner_count > 0 && counted(partner.sub_partner_count, 'sub-partner'),
    partnerBookSummary(partner, bookNames),
  );

/**
 * The order of the tests decides. The warning about the parent appears only while the partner is
 * active both in general and at this outlet. Otherwise 'Archived' goes before 'Off here', so an
 * archived partner reads the same at every outlet.
 */
export function partnerStatus(partner: Partner) {
  const { is_active, active_at_outlet } = partner;
  if (is_active && active_at_outlet && hasLostBook(partner))
    return { label: 'Parent archived', tone: 'warning' } as const;
  if (is_active && active_at_outlet) return { label: 'Active', tone: 'neutral' } as const;
  return { label: is_active ? 'Off here' : 'Archived', tone: 'warning' } as const;
}

/**
 * toSorted returns a new array, so the caller's list keeps its order.
 */
export const sortPartnersForList = (partners: readonly Partner[]): Partner[] =>
  partners.toSorted((a, b) => a.name.localeCompare(b.name));

export const filterPartnersByName = (partners: Partner[], query: string): Partner[] =>
  partners.filter(({ name }) => holdsSearch(query, name));

/** Sub-partners count too: a book that reads as unused invites its deletion. */
export function partnerNamesByBook(partners: readonly Partner[]): Map<string | null, string[]> {
  // Groups by the partner's own book, not the one in effect, so users of a parent's book are not
  // listed for it. Sorting before grouping puts the names under each book in order. Partners
  // without a book of their own gather under the null key.
  const byBook = Map.groupBy(sortPartnersForList(partners), (partner) => partner.price_book_id);
  return new Map([...byBook].map(([bookId, users]) => [bookId, users.map(({ name }) => name)]));
}
