/*
 * Runs the add-customer form: it holds the draft, looks up the phone after a pause in typing, and
 * saves. The look-up supplies matches and may lead to a question about linking an existing
 * profile. Saving repeats it, so that the decision belongs to the draft being saved. Both paths
 * share two refs: `asked` lets a late answer be dropped, and `answers` remembers the user's last
 * reply, so that an accepted profile is not asked about again.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { getStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';
import { OfflineReadOnlyError } from '#services/auth/session/offline-read-only.ts';
import { assignCreateOwnership } from '#services/customers/books/scope.ts';
import { createCustomer } from '#services/customers/customer-records.ts';
import { duplicateError, SAME_OUTLET_PHONE_MESSAGE, takenFieldOf } from '#services/customers/duplicates.ts';
import {
  buildCreateCustomerInput,
  DEFAULT_CUSTOMER_PARTY_TYPE,
  draftTexts,
  institutionRequiredForCreate,
  type NewCustomerDraft,
  otherPhoneProblems,
  partyTypeOf,
  phoneLengthProblem,
  phoneOf,
} from '#services/customers/form/inputs.ts';
import {
  canSaveCustomerWithoutPin,
  customerPinRequiredForCreate,
  missingRequiredCustomerPin,
} from '#services/customers/form/pin.ts';
import { lookUpNewCustomerPhone, type PhoneDecision } from '#services/customers/form/profile-prompt.ts';
import type { OutletPhoneLabel } from '#services/customers/lookups.ts';
import type { Customer } from '#services/customers/types.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { isFieldWorkspace } from '#state/workspace-mode-store.ts';
import { confirm, FormError, showErrorToast, showSuccessToast, useForm } from '#ui/index.ts';
import { draftFromSearch } from './draft-from-search.ts';

const TYPING_PAUSE_MS = 300;

type Prompt = Extract<PhoneDecision, { action: 'prompt' }>;

const blankDraft = (searchText: string): NewCustomerDraft => ({
  ...draftFromSearch(searchText),
  ...draftTexts(),
  creditLimitCents: null,
  termsDays: null,
  businessType: '',
  ownerText: '',
  institutionId: null,
  departmentId: null,
  pin: null,
  owner: null,
  repId: null,
  cardKind: isFieldWorkspace() ? 'business' : 'person',
  partyType: DEFAULT_CUSTOMER_PARTY_TYPE,
});

/** What a look-up's answer depends on. */
const questionOf = (draft: NewCustomerDraft): string => `${partyTypeOf(draft)} ${phoneOf(draft)}`;

/**
 * Both halves must hold: the role and workspace call for a pin, and the address and town are not
 * enough to do without one.
 */
export const isPinRequired = (role: string | null, { address, town }: NewCustomerDraft): boolean =>
  customerPinRequiredForCreate(role, isFieldWorkspace()) && !canSaveCustomerWithoutPin(address, town);

const NAME_MISSING = { name: 'Customer name is required' };

/**
 * Shows the toast at once but returns the error, so the caller has to throw it. `others` marks
 * further fields in the same go.
 */
function refusal(field: keyof NewCustomerDraft, message: string, others = {}): FormError {
  showErrorToast(message);
  return new FormError({ [field]: message, ...others });
}

export function useAddCustomer(storeId: string, searchText: string, onSaved: (customer: Customer) => void) {
  const [formError, setFormError] = useState<string | null>(null);
  // The question is stored with its answer, so that matches for an earlier phone are not shown
  // against the current one.
  const [found, setFound] = useState<{ question: string; matches: OutletPhoneLabel[]; isTaken: boolean }>();
  // A ref, so that code resuming after an await reads the newest reply. Each reply replaces the
  // whole object: a yes forgets the declined phone, and a no forgets the accepted profile.
  const answers = useRef<{ accepted?: string; declinedKey?: string }>({});
  const form = useForm({ initial: blankDraft(searchText), onSubmit: save, onError: report });
  const question = questionOf(form.values);
  // Updated after each render. If a look-up starts for one phone and the user types another before
  // it returns, the two questions differ and lookUp discards the result.
  const asked = useRef(question);
  useEffect(() => {
    asked.current = question;
  });

  function report(message: string): void {
    setFormError(message);
    showErrorToast(message);
  }

  /** Nothing when the phone or the kind of customer has changed meanwhile. */
  async function lookUp(draft: NewCustomerDraft) {
    const result = await lookUpNewCustomerPhone(storeId, draft);
    if (asked.current !== questionOf(draft)) return undefined;
    setFound({ question: asked.current, matches: result.matches, isTaken: result.decision.action === 'duplicate' });
    return result;
  }

  async function askToLink({ message, profileId, displayName, phoneKey }: Prompt): Promise<boolean> {
    const isYes = await confirm('Already a customer', message, { confirmText: 'Add them here', cancelText: 'No' });
    answers.current = isYes ? { accepted: profileId } : { declinedKey: phoneKey };
    // This changes the form, not the draft that a running save was given, which is why create
    // compares the names afterwards.
    if (isYes && displayName) form.set({ name: displayName });
    return isYes;
  }

  // Reads the busy flag as it is when called; the form captured before the look-up's await could
  // be out of date.
  const isSaving = useEffectEvent(() => form.busy);
  const onPhoneTyped = useEffectEvent(async () => {
    const draft = form.values;
    const result = await lookUp(draft);
    // A save under way does its own look-up and asks its own question, so a second dialog must not
    // open beside it.
    if (!result || isSaving()) return;
    const { matches, decision } = result;
    const person = matches.find(({ kind }) => kind === 'person');
    // Without owner text, the owner of a business card follows the phone: a matching person with a
    // profile is filled in, and no such match clears it. Once there is owner text, the owner is
    // left alone.
    if (draft.cardKind === 'business' && !draft.ownerText) {
      form.set({ owner: person?.profile_id ? { profileId: person.profile_id, name: person.name } : null });
    }
    const { accepted, declinedKey } = answers.current;
    // While typing, both a yes and a no are respected. Saving respects only the yes, so a declined
    // profile is asked about once more there.
    if (decision.action === 'prompt' && decision.profileId !== accepted && decision.phoneKey !== declinedKey) {
      await askToLink(decision);
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new phone or kind is looked up
  useEffect(() => {
    // Each change of phone or kind restarts the wait, so three changes 100 ms apart cause one
    // look-up, 300 ms after the last. Clearing the timer cannot stop a look-up already begun; the
    // check in lookUp deals with that.
    const timer = setTimeout(() => attempt('[AddCustomerModal] Phone look-up failed:', onPhoneTyped), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [question]);

  async function create(draft: NewCustomerDraft): Promise<Customer | undefined> {
    const actorUserId = useAuthStore.getState().user?.id;
    const actorRole = await getStoreMembershipRole(storeId, actorUserId);
    // Checked before the look-up, so that nobody answers a question about linking only to be told
    // that the pin is missing.
    const noPin = missingRequiredCustomerPin(isPinRequired(actorRole, draft), draft.pin);
    if (noPin) throw new FormError({ pin: noPin });

    const decision = (await lookUp(draft))?.decision;
    // The phone or kind changed during the look-up, so this save ends quietly and the user can
    // save again.
    if (!decision) return undefined;
    if (decision.action === 'duplicate') throw duplicateError(SAME_OUTLET_PHONE_MESSAGE);
    const prompt = decision.action === 'prompt' ? decision : undefined;
    // A no ends the save. After a yes, it goes on only if the profile's name equals the trimmed
    // draft name. With 'Shop' typed and 'Shop A' on the profile, the form is updated and this save
    // stops; the next one finds the profile accepted and skips the question.
    if (prompt && answers.current.accepted !== prompt.profileId) {
      // A name that the answer has replaced is seen before it is saved.
      if (!(await askToLink(prompt)) || prompt.displayName !== draft.name.trim()) return undefined;
    }
    // Comes after the question, because a yes there can fill in a blank name.
    if (!draft.name.trim()) throw refusal('name', NAME_MISSING.name);
    const ownership = assignCreateOwnership({ actorUserId, actorRole, pickedOwnerId: draft.repId });
    return createCustomer(
      buildCreateCustomerInput(draft, { store_id: storeId, ...ownership, profileId: prompt?.profileId }),
    );
  }

  async function save(draft: NewCustomerDraft): Promise<void> {
    setFormError(null);
    const badPhone = phoneLengthProblem(draft.phone);
    // All that is missing is named at once.
    if (badPhone) throw refusal('phone', badPhone, draft.name.trim() ? {} : NAME_MISSING);
    const badPhones = otherPhoneProblems(draft);
    if (Object.keys(badPhones).length > 0) throw new FormError(badPhones);
    if (institutionRequiredForCreate(partyTypeOf(draft), draft.institutionId)) {
      throw refusal('institutionId', 'Select a business client for institution customers');
    }
    // The order matters: field errors pass through untouched, an error about a taken value is
    // pinned to its field, and only what remains is logged and replaced by a general message.
    const customer = await create(draft).catch((error) => {
      if (error instanceof FormError) throw error;
      const taken = takenFieldOf(error);
      if (taken) throw refusal(taken, errorMessage(error));
      console.error('[AddCustomerModal] Error creating customer:', error);
      // Trying again does not help a device that must sync first.
      throw error instanceof OfflineReadOnlyError
        ? error
        : new UserError('Failed to create customer. Please try again.');
    });
    // No customer and no error means that create stopped on purpose, so neither the success toast
    // nor onSaved may follow.
    if (!customer) return;
    showSuccessToast('Customer saved');
    onSaved(customer);
  }

  // Between a change of phone and its answer, `found` belongs to the old question. Matches are
  // then empty and isPhoneTaken is undefined, which means not known yet rather than free.
  const current = found?.question === question ? found : undefined;
  return { form, formError, setFormError, report, matches: current?.matches ?? [], isPhoneTaken: current?.isTaken };
}
