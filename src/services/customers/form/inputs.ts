// From what stands in the customer form to what is saved.
import { normalizePhoneDigits, type PhoneValue, toE164 } from '#lib/phone.ts';
import { firstText } from '#lib/values.ts';
import type { Coordinates } from '#platform/capabilities/location.ts';
import type { CustomerChanges, NewCustomer } from '../customer-records.ts';
import { CUSTOMER_TEXTS, type CustomerText, OTHER_PHONES } from '../customer-texts.ts';
import type { BusinessTerms, CustomerKind, PartyType } from '../types.ts';

export const DEFAULT_CUSTOMER_PARTY_TYPE = 'person';

/** What adding and editing have in common. */
export interface CustomerDraft extends Record<CustomerText, string> {
  name: string;
  phone: PhoneValue;
  institutionId: string | null;
  departmentId: string | null;
  pin: Coordinates | null;
  creditLimitCents: number | null;
  termsDays: number | null;
}

export interface NewCustomerDraft extends CustomerDraft {
  cardKind: CustomerKind;
  partyType: 'person' | 'institution';
  businessType: string;
  /**
   * The owner who was picked. The typed ownerText stands in when no name comes from here.
   */
  owner: { profileId: string | null; name: string } | null;
  ownerText: string;
  repId: string | null;
}

/** The plain texts of a form: a new one's are empty. */
export const draftTexts = (customer: Partial<Record<CustomerText, string | null>> = {}) =>
  Object.fromEntries(CUSTOMER_TEXTS.map((column) => [column, customer[column] ?? ''])) as Record<CustomerText, string>;

/**
 * Empty when no digits were typed; otherwise toE164 could give a bare calling code as if it were a
 * number.
 */
export const phoneOf = ({ phone }: CustomerDraft): string =>
  normalizePhoneDigits(phone.nationalNumber) ? toE164(phone) : '';

/**
 * Counts digits alone, so spaces and dashes don't matter: "024 481 2717" has 10 and passes. Both
 * limits, 7 and 15, are themselves allowed.
 */
export function phoneLengthProblem({ nationalNumber }: Pick<PhoneValue, 'nationalNumber'>): string | null {
  const { length } = normalizePhoneDigits(nationalNumber);
  if (length < 7) return 'Phone number is required (min 7 digits)';
  return length > 15 ? 'Phone number is too long (max 15 digits)' : null;
}

/** By field, what is wrong with the further numbers. Each may be left out. */
export const otherPhoneProblems = (draft: CustomerDraft): Record<string, string> =>
  Object.fromEntries(
    OTHER_PHONES.flatMap((field) => {
      // A blank further number is no problem, unlike a blank main one, so it is left out before
      // the length is looked at.
      const nationalNumber = firstText(draft[field]);
      return nationalNumber && phoneLengthProblem({ nationalNumber }) ? [[field, 'Enter 7 to 15 digits']] : [];
    }),
  );

/**
 * The card comes first: on a business card whatever partyType still holds is ignored.
 */
export const partyTypeOf = (draft: NewCustomerDraft): PartyType =>
  draft.cardKind === 'business' ? 'business' : draft.partyType;

export const customerOrgFieldCopy = (partyType: string) =>
  partyType === 'institution'
    ? { label: 'Business client', placeholder: 'Select business client', required: true }
    : { label: 'Employer (optional)', placeholder: 'None', required: false };

export const customerNamePlaceholder = (partyType: string): string =>
  partyType === 'institution' ? 'Business client display name' : 'Customer name';

export const institutionRequiredForCreate = (partyType: string, institutionId: string | null): boolean =>
  partyType === 'institution' && !institutionId;

const creditTermsOf = (draft: CustomerDraft): BusinessTerms => ({
  credit_limit_cents: draft.creditLimitCents,
  payment_terms_days: draft.termsDays,
});

/**
 * Each type gets its own fields and nothing of the others, so choices left in the form after a
 * switch of type are not saved. A person's profile link, for instance, never reaches a business.
 */
function partyFields(draft: NewCustomerDraft, profileId?: string): Partial<NewCustomer> {
  // Undefined leaves the field without a value, where null would state that there is none.
  const institutionId = draft.institutionId ?? undefined;
  switch (partyTypeOf(draft)) {
    case 'business':
      return {
        kind: 'business',
        business_type: firstText(draft.businessType),
        owner_profile_id: draft.owner?.profileId ?? null,
        owner_name: firstText(draft.owner?.name, draft.ownerText),
        ...creditTermsOf(draft),
      };
    case 'institution':
      // For this type the institution is the client itself; for a person, below, the same choice
      // is the employer.
      return { institution_id: institutionId };
    case 'person':
      return {
        employer_institution_id: institutionId,
        department_id: draft.departmentId ?? undefined,
        profile_id: profileId,
      };
  }
}

export function buildCreateCustomerInput(
  draft: NewCustomerDraft,
  { profileId, ...place }: Pick<NewCustomer, 'store_id' | 'created_by' | 'primary_owner_id'> & { profileId?: string },
): NewCustomer {
  // Order matters: partyFields comes after the texts and would win over a text of the same name. A
  // null pin spreads to nothing, so no coordinates are added.
  return {
    ...place,
    name: draft.name.trim(),
    phone: phoneOf(draft) || undefined,
    ...Object.fromEntries(CUSTOMER_TEXTS.map((field) => [field, firstText(draft[field]) ?? undefined])),
    party_type: partyTypeOf(draft),
    ...partyFields(draft, profileId),
    ...draft.pin,
  };
}

/**
 * Only what was changed since the form opened, so that another till's edit of another field survives. A text that
 * was emptied is null.
 */
export function buildUpdateCustomerInput(draft: CustomerDraft, opened: CustomerDraft, partyType: string) {
  // Runs over both drafts, so the two sides are trimmed and formatted alike and a stray space is
  // not taken for a change.
  const columnsOf = (values: CustomerDraft) => ({
    name: values.name.trim(),
    phone: phoneOf(values) || null,
    ...Object.fromEntries(CUSTOMER_TEXTS.map((field) => [field, firstText(values[field])])),
    [partyType === 'institution' ? 'institution_id' : 'employer_institution_id']: values.institutionId,
    department_id: values.departmentId,
    ...creditTermsOf(values),
  });
  const before = new Map(Object.entries(columnsOf(opened)));
  // Strict comparison is enough because the columns hold texts, numbers or null, not objects. A
  // town that went from "Tafo" to " " becomes null, differs from "Tafo" and is sent.
  const changed = Object.entries(columnsOf(draft)).filter(([column, value]) => value !== before.get(column));
  // Pins are compared as objects, so one captured anew counts as changed even at the same spot. A
  // cleared pin sends null for both coordinates, and an untouched one gives false, which spreads
  // to nothing.
  const pin = draft.pin !== opened.pin && (draft.pin ?? { latitude: null, longitude: null });
  return { ...Object.fromEntries(changed), ...pin } as CustomerChanges;
}
