/*
 * Tests the customer form from end to end: typed phone, saved input, map pin and delivery days.
 * The phone test seeds a local database with an outlet, profiles and customers, then asks the same
 * lookup about different drafts. The other tests need no rows and call plain functions. A shared
 * draft builder supplies a complete person, so each test names just the fields it is about.
 */
import { beforeEach, expect, test } from 'vitest';
import { upsertRows } from '#db/rows.ts';
import { parseE164 } from '#lib/phone.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { formatAssignedDates } from '../institutions.ts';
import { searchOutletPersonOwners } from '../lookups.ts';
import { buildCreateCustomerInput, buildUpdateCustomerInput, draftTexts, type NewCustomerDraft } from './inputs.ts';
import { customerPinTownWarning } from './pin.ts';
import { lookUpNewCustomerPhone } from './profile-prompt.ts';

useTestDatabase();
beforeEach(() => void resetDevice());

/**
 * The defaults carry an institution, a department and a phone on purpose: tests can then show that
 * these are dropped or left unsent where they don't belong.
 */
const draft = (fields: Partial<NewCustomerDraft> = {}): NewCustomerDraft => ({
  ...draftTexts({ town: 'Tafo' }),
  name: 'Ama',
  creditLimitCents: null,
  termsDays: null,
  institutionId: 'clinic',
  departmentId: 'kitchen',
  pin: null,
  owner: null,
  repId: null,
  phone: parseE164('+233244812717'),
  businessType: '',
  ownerText: '',
  cardKind: 'person',
  partyType: 'person',
  ...fields,
});

test('a phone is taken here, known at another outlet, or an owner’s', async () => {
  await upsertRows('merchants', [{ id: 'm', name: 'Nsuo Ltd', owner_user_id: 'u', entity_type: 'company' }]);
  await upsertRows('stores', [{ id: 's', name: 'Adum', merchant_id: 'm' }]);
  await upsertRows('customer_profiles', [
    { id: 'ama', merchant_id: 'm', phone_key: 'GH:200111222', display_name: 'Ama Owusu', kind: 'person' },
    { id: 'shop', merchant_id: 'm', phone_key: null, display_name: 'Shop', kind: 'business' },
  ]);
  // Makes Ama the owner of the business Shop, which has no phone of its own. Her number can
  // therefore lead to the shop's customer row.
  const link = { id: 'c', person_profile_id: 'ama', business_profile_id: 'shop', role: 'owner' };
  await upsertRows('customer_profile_contacts', [link]);
  // Stored in local style, while the draft has +233244812717, so a match depends on both being
  // brought to one key.
  await upsertRows('customers', [{ id: 'kofi', store_id: 's', name: 'Kofi', phone: '024 481 2717' }]);
  await upsertRows('customers', [{ id: 'b', store_id: 's', name: 'Shop', party_type: 'business', profile_id: 'shop' }]);

  const lookUp = (fields?: Partial<NewCustomerDraft>) => lookUpNewCustomerPhone('s', draft(fields));
  expect(await lookUp()).toMatchObject({ matches: [{ id: 'kofi' }], decision: { action: 'duplicate' } });
  // Kofi is a person, so a business may be saved with his number.
  expect((await lookUp({ cardKind: 'business' })).decision).toEqual({ action: 'skip' });
  // Ama's number finds the shop through its owner link. She is not yet a customer herself, so the
  // form offers to add her instead of refusing.
  expect(await lookUp({ phone: parseE164('+233200111222') })).toMatchObject({
    matches: [{ id: 'b', kind: 'business' }],
    decision: { profileId: 'ama', message: 'Ama Owusu is already a Nsuo Ltd customer. Add them here?' },
  });
  expect(await searchOutletPersonOwners('s', '481')).toMatchObject([{ customer_id: 'kofi' }]);
  // Kofi's name fits "kof", but his row names no owner, so a search limited to yaw's own book
  // comes back empty.
  expect(await searchOutletPersonOwners('s', 'kof', 6, { ownerBook: 'book', viewerUserId: 'yaw' })).toEqual([]);
});

test('a business takes no link of a person with it', () => {
  const input = buildCreateCustomerInput(draft({ cardKind: 'business', creditLimitCents: 120_050 }), {
    store_id: 's',
    profileId: 'ama',
  });
  expect(input).toMatchObject({ party_type: 'business', credit_limit_cents: 120050 });
  // Searching the whole JSON catches a leaked id under whatever field it might sit. "ama" is
  // matched with its quotes and in lower case, so the name Ama doesn't trip it.
  expect(JSON.stringify(input)).not.toMatch(/clinic|kitchen|"ama"/);
});

test('an edit sends what changed: an emptied text as null, a person’s institution as the employer', () => {
  // The two drafts differ in town and institution alone. Name, phone and terms are equal and must
  // not appear in the result.
  const changes = buildUpdateCustomerInput(draft({ town: ' ', institutionId: 'school' }), draft(), 'person');
  expect(changes).toEqual({ town: null, employer_institution_id: 'school' });
});

test.each([
  ['Cape  Coast, Central Region', 6.6885, -1.6244, 'about 181 km from Cape  Coast, Central Region'],
  ['Kumasi', 4.4, -1.6, 'outside Ghana'],
  ['Kumasi', 6.7, -1.6, null],
])('the pin of %s at %d, %d', (town, latitude, longitude, warning) => {
  // For the null row the "&&" yields null itself, so the test then expects no warning at all.
  expect(customerPinTownWarning(town, { latitude, longitude })).toEqual(warning && expect.stringContaining(warning));
});

// The text "1" and the number 1 count once, the days are sorted, and 40 is dropped because no
// month has it.
test('delivery days read as ordinals', () => {
  expect(formatAssignedDates('[22,"1",12,1,40]')).toBe('1st, 12th, and 22nd of every month');
});
