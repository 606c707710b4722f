// What a typed phone number means for a new customer: taken, known at another outlet, or new.
import { normalizePhoneDigits } from '#lib/phone.ts';
import { firstText } from '#lib/values.ts';
import { checkDuplicatePhone, storeCountryCode } from '../duplicates.ts';
import { findOutletPhoneLabels, findPersonProfileForOutlet, type ProfileLookup } from '../lookups.ts';
import type { PartyType } from '../types.ts';
import { type NewCustomerDraft, partyTypeOf, phoneOf } from './inputs.ts';

/**
 * Only a prompt carries a profile; the form must not look for one on the other two.
 */
export type PhoneDecision =
  | { action: 'skip' | 'duplicate' }
  | { action: 'prompt'; profileId: string; displayName: string; phoneKey: string; message: string };

const SKIP: PhoneDecision = { action: 'skip' };
const DUPLICATE: PhoneDecision = { action: 'duplicate' };

/**
 * Ghana's numbers have 9 digits after the calling code, as in 244812717, and elsewhere 8 are
 * enough. An empty country counts as Ghana.
 */
const isNationalNumberReadyForProfileLookup = (national: string, countryCode: string): boolean =>
  normalizePhoneDigits(national).length >= ((countryCode || 'GH') === 'GH' ? 9 : 8);

const addCustomerProfilePromptMessage = (displayName: string, merchantName: string | null): string =>
  `${displayName || 'This person'} is already a ${merchantName ? `${merchantName} ` : ''}customer. Add them here?`;

/**
 * The order decides: a number taken at this outlet beats a known profile, and a prompt is left for
 * a person whose profile is not at this outlet yet.
 */
function decideAddCustomerProfilePrompt(partyType: PartyType, found: ProfileLookup): PhoneDecision {
  const { phoneKey, profiles } = found;
  if (!phoneKey) return SKIP;
  if (found.sameOutletPhoneDuplicate) return DUPLICATE;
  // Only the first profile is offered, however many were found.
  const [profile] = profiles;
  if (partyType !== 'person' || !profile) return SKIP;
  // The profile may be a customer here under another number, so this can be a duplicate although
  // the phone check found none.
  if (found.outletProfileIds.includes(profile.id)) return DUPLICATE;
  const displayName = firstText(profile.display_name) ?? '';
  const message = addCustomerProfilePromptMessage(displayName, found.merchantName);
  return { action: 'prompt', profileId: profile.id, displayName, phoneKey, message };
}

export async function lookUpNewCustomerPhone(storeId: string, draft: NewCustomerDraft) {
  const [partyType, phone] = [partyTypeOf(draft), phoneOf(draft)];
  const isReady = isNationalNumberReadyForProfileLookup(draft.phone.nationalNumber, await storeCountryCode(storeId));
  // Half-typed numbers stop here, before the customers are searched.
  if (partyType === 'institution' || !isReady) return { matches: [], decision: SKIP };

  const matches = await findOutletPhoneLabels(storeId, phone);
  const found = await findPersonProfileForOutlet(storeId, phone);
  // A business may have its owner's number, but not another business's.
  if (partyType === 'business') {
    // Overwrites the flag from the person lookup, because a person with this number is no obstacle
    // to a business.
    found.sameOutletPhoneDuplicate = await checkDuplicatePhone(storeId, phone, null, 'business');
  }
  // The matches are returned whatever the decision, so the form can name who has the number even
  // when it doesn't stop the save.
  return { matches, decision: decideAddCustomerProfilePrompt(partyType, found) };
}
