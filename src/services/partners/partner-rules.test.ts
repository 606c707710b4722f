/*
 * Checks the partner rules that need neither a device nor a server, by calling them with small
 * records built in memory. Most tests are tables of input and expected result, so a new case is
 * usually a new row. The partner and price book builders fill in just enough fields for the
 * function under test, and casts cover the rest.
 */
import { expect, test } from 'vitest';
import { ApiError } from '../cloud/api-error.ts';
import { inviteSummary, type PartnerInvite, parseOptionalWholeNumber } from './invitations.ts';
import { pickPartnerMembership } from './membership.ts';
import { customerCardMatchesQuery, isPartnerScopedPromoRow, profileMatchesQuery } from './offered.ts';
import { partnerFormFrom, partnerFormToInput } from './partner-form.ts';
import {
  bookNamesOf,
  outcomeForFailedMemberAdd,
  parseMajorUnitsToCents,
  partnerNamesByBook,
  partnerSubtitle,
} from './partner-text.ts';
import type { Partner } from './partners-api.ts';
import { validatePriceBookForm } from './price-book-form.ts';

/**
 * The defaults are the fields that the subtitle and the sorting read from each partner; a case
 * adds only what it is about.
 */
const partner = (fields: Partial<Partner>) => ({ name: 'Hotels', member_count: 0, ...fields }) as Partner;

/**
 * The order matters. 'stranger' comes first and has no profile, so a missing key that matched null
 * would return it; 'elsewhere' stands before 'card', so taking the first row of 'ama' without
 * looking at its profile would show.
 */
const ROWS = [
  { id: 'stranger', customer_id: 'esi', profile_id: null },
  { id: 'gone', customer_id: 'ama', profile_id: 'old', deleted_at: '2026-01-01' },
  { id: 'elsewhere', customer_id: 'ama', profile_id: 'other' },
  { id: 'card', customer_id: 'ama', profile_id: null },
  { id: 'profile', customer_id: 'ama-at-tafo', profile_id: 'p' },
];

// A lookup profile goes before the card's profile. 'old' exists only on a deleted row, so the
// third case falls through to 'p'. 'kofi' has no rows and no keys and gets nothing, although
// 'stranger' has a null profile too.
test.each([
  [{ customerId: 'ama', cardProfileId: 'p' }, 'profile'],
  [{ customerId: 'ama', cardProfileId: 'p', lookupProfileId: 'other' }, 'elsewhere'],
  [{ customerId: 'ama', cardProfileId: 'p', lookupProfileId: 'old' }, 'profile'],
  [{ customerId: 'ama', cardProfileId: null }, 'card'],
  [{ customerId: 'kofi', cardProfileId: null, lookupProfileId: null }, undefined],
  [{ customerId: 'ama', cardProfileId: 'p', profileColumnReady: false }, 'elsewhere'],
])('the membership of %o is %s', (keys, id) => {
  // The leading null stands for an empty entry, which must be skipped. The keys are spread last so
  // that the final case can switch profileColumnReady off.
  expect(pickPartnerMembership([null, ...ROWS], { profileColumnReady: true, ...keys })?.id).toBe(id);
});

test('an edit of the notes leaves a minimum with pesewas, and a book that the editor cannot see, alone', () => {
  // 150 is shown as '2', because 1.5 is rounded. Sending that back untouched would store 200, so
  // only fields that differ from `loaded` may be sent.
  const loaded = partnerFormFrom(partner({ minimum_order_cents: 150, price_book_id: 'book' }));
  const send = (changes: object) => partnerFormToInput({ ...loaded, ...changes }, { loaded, canReadBooks: false });
  expect(Object.keys(send({ notes: 'Pays late' }))).toEqual(['notes']);
  // Even an editor who can read books sends none when the form has not changed.
  expect(partnerFormToInput(loaded, { loaded, canReadBooks: true })).not.toHaveProperty('price_book_id');
  // A cleared field is a minimum of 0, while '12.50' is refused, not rounded.
  expect(send({ minimumOrder: '' }).minimum_order_cents).toBe(0);
  expect(() => send({ minimumOrder: '12.50' })).toThrow('Minimum order must be a non-negative whole number.');
  // Commas are accepted only as separators of thousands: '1,250,000' becomes 125,000,000, but
  // '1,5' is null.
  expect([' 40 ', '1,250,000', '1,5', '-1', 'abc'].map(parseMajorUnitsToCents)).toEqual([
    4000,
    125e6,
    null,
    null,
    null,
  ]);
});

// The years 2999 and 2001 lie far enough from today that the outcome does not depend on when the
// test runs.
test('a price book that does not apply today says so beside its name', () => {
  const book = { id: 'a', name: 'Hotels', is_active: true, valid_from: null, valid_to: null };
  const nameOf = (change: object) => bookNamesOf([{ ...book, ...change }]).get('a');
  expect(nameOf({})).toBe('Hotels');
  expect(nameOf({ is_active: false })).toBe('Hotels (inactive)');
  expect(nameOf({ valid_from: '2999-01-31' })).toBe('Hotels (from 31 Jan 2999)');
  expect(nameOf({ valid_to: '2001-01-31' })).toBe('Hotels (ended)');
});

// 'club' has no label and drops out of the line, and book 'x' is not in the map and reads 'Price
// book'. The two cases with a parent's book differ in whether the parent's name and the book in
// effect are known. An archived parent replaces the book's name with the reason there is none.
test.each([
  [{ kind: 'club', member_count: 1 }, '1 member · No price book'],
  [
    { kind: 'hotel', sub_partner_count: 2, price_book_id: 'x' },
    'Hotel · 0 members · 2 sub-partners · Own book: Price book',
  ],
  [{ parent_partner_id: 'p', uses_parent_book: true }, "0 members · Uses parent's book"],
  [
    { parent_partner_id: 'p', parent_name: 'KNUST', uses_parent_book: true, effective_price_book_id: 'b' },
    "0 members · Uses KNUST's book (Staff)",
  ],
  [
    { parent_partner_id: 'p', parent_name: 'KNUST', uses_parent_book: true, parent_is_active: false },
    '0 members · No price book: KNUST is archived',
  ],
])('%o reads "%s"', (fields, line) => {
  expect(partnerSubtitle(partner(fields), new Map([['b', 'Staff']]))).toBe(line);
});

// 'Annex' has a parent but holds book 'b' itself, so it must be listed under that book.
test('a book that only a sub-partner has is in use', () => {
  const partners = [
    partner({ name: 'Annex', parent_partner_id: 'p', price_book_id: 'b' }),
    partner({ price_book_id: null }),
  ];
  expect(partnerNamesByBook(partners).get('b')).toEqual(['Annex']);
});

// With no partner named in the payload, the id becomes an empty string and the name 'another
// partner', so the question can still be put.
test('only a membership conflict leads to the question of a move', () => {
  const refusal = (payload: object) => Object.assign(new ApiError('No.'), { payload });
  expect(outcomeForFailedMemberAdd(refusal({ code: 'PARTNER_MEMBERSHIP_EXISTS' }), '')).toEqual({
    kind: 'confirm-move',
    conflict: { currentPartnerId: '', currentPartnerName: 'another partner' },
  });
  expect(outcomeForFailedMemberAdd(refusal({ code: 'OTHER' }), '')).toEqual({ kind: 'error', message: 'No.' });
});

// Blanks around a date are dropped and 29 February passes in 2024 but not in 2023. Month and day
// need two digits. When both dates are valid but in the wrong order, the end date gets the blame.
test.each([
  [' 2024-02-29 ', '2024-02-29', []],
  ['2024-02-01', '2024-01-31', ['validTo']],
  ['2024-1-5', '2024-01-31', ['validFrom']],
  ['', '2023-02-29', ['validTo']],
])('a book from "%s" to "%s" is wrong in %j', (validFrom, validTo, fields) => {
  expect(Object.keys(validatePriceBookForm({ name: 'Staff', validFrom, validTo, isActive: true }))).toEqual(fields);
});

test('an invitation’s limits, as typed and as shown', () => {
  // Null means that nothing was typed and undefined that the text is refused; 365 is the highest
  // number accepted.
  const read = ['', '365', '366', '0', '1.5', '-2'].map((text) => parseOptionalWholeNumber(text, 365));
  expect(read).toEqual([null, 365, undefined, undefined, undefined, undefined]);
  const summary = (fields: object) => inviteSummary({ use_count: 3, max_uses: null, ...fields } as PartnerInvite);
  expect(summary({ max_uses: 10, requires_approval: true })).toBe('3 of 10 used · no expiry · needs approval');
  expect(summary({ status: 'expired', expires_at: '2026-03-05T12:00:00' })).toBe('3 used · expired 5 Mar 2026');
  // 'soon' cannot be read as a date, so the line leaves the expiry out and does not claim 'no
  // expiry'.
  expect(summary({ expires_at: 'soon', pending_requests: 2 })).toBe('3 used · 2 waiting');
});

test('records in memory match by name or phone, unless they are nobody who can join', () => {
  const card = { name: 'Kofi Asante', phone: '+233244812717' };
  // Each copy differs from the first card in one field, so each false has a single cause.
  const cards = [card, { ...card, is_active: 0 }, { ...card, is_default: true }, { ...card, deleted_at: '2026' }];
  expect(cards.map((each) => customerCardMatchesQuery(each, ' KOFI '))).toEqual([true, false, false, false]);
  const profile = { merchant_id: 'm', display_name: 'Kofi' };
  const profiles = [profile, { ...profile, kind: 'business' }, { ...profile, merchant_id: 'other' }];
  expect(profiles.map((each) => profileMatchesQuery(each, 'ko', 'm'))).toEqual([true, false, false]);
  expect([null, { promo_partner_id: '' }, { promo_partner_id: 'p' }].map(isPartnerScopedPromoRow)).toEqual([
    false,
    false,
    true,
  ]);
});
