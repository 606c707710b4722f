/*
 * Keeps the state of a small form that creates a customer from a name and a phone, started from
 * what was typed in the search. Submitting checks the draft against the schema, works out who owns
 * the new record, saves it, closes the form and hands the customer to the caller. Cancelling only
 * closes the form, so the draft outlives it until another search or `forget`.
 */
import { useState } from 'react';
import * as v from 'valibot';
import { type PhoneValue, toE164 } from '#lib/phone.ts';
import { isRecord } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { getStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';
import { assignCreateOwnership } from '#services/customers/books/scope.ts';
import { createCustomer } from '#services/customers/customer-records.ts';
import { phoneLengthProblem } from '#services/customers/form/inputs.ts';
import type { Customer } from '#services/customers/types.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useForm } from '#ui/index.ts';
import { draftFromSearch } from './add/draft-from-search.ts';

const FAILED = 'Could not create customer';

interface Draft {
  name: string;
  phone: PhoneValue;
}

/**
 * The name is trimmed before the empty check, so blanks alone are refused. The phone's message
 * comes from the same function that finds the problem.
 */
const DraftSchema = v.object({
  name: v.pipe(v.string(), v.trim(), v.nonEmpty('Enter a name')),
  phone: v.pipe(
    v.custom<PhoneValue>(isRecord),
    v.check(
      (phone) => !phoneLengthProblem(phone),
      ({ input }) => phoneLengthProblem(input) ?? '',
    ),
  ),
});

async function saveDraft(storeId: string, { name, phone }: Draft): Promise<Customer> {
  const actorUserId = useAuthStore.getState().user?.id;
  // The role is read at the moment of saving, for the store that gets the customer.
  const ownership = assignCreateOwnership({
    actorUserId,
    actorRole: await getStoreMembershipRole(storeId, actorUserId),
  });
  return createCustomer({ store_id: storeId, name, phone: toE164(phone), party_type: 'person', ...ownership });
}

/** A new customer from a name and a phone. */
export function useQuickCreate(storeId: string, onCreated: (customer: Customer) => void) {
  const [isOpen, setOpen] = useState(false);
  const [startedFrom, setStartedFrom] = useState<string>();
  const form = useForm({
    initial: draftFromSearch(''),
    schema: DraftSchema,
    failure: FAILED,
    keepsText: true,
    onError: (message) => showInfo(FAILED, message),
    async onSubmit(draft) {
      const customer = await saveDraft(storeId, draft);
      // Reached only after the save succeeds; a failed one leaves the form open with its draft.
      setOpen(false);
      onCreated(customer);
    },
  });
  // Looser than the schema: a phone with one digit counts as filled, and its length is judged on
  // submit.
  const isFilled = Boolean(form.values.name.trim() && form.values.phone.nationalNumber);

  return {
    ...form,
    isOpen,
    isFilled,
    // A closed form still holds its draft, so a submit must do nothing then.
    submit: () => isOpen && form.submit(),
    /** Starts from the search text, so that it need not be typed again. The same search takes its draft up again. */
    open(searchText: string) {
      // Opening with "Ana", cancelling and opening with "Ana" again keeps the edits; "Ben"
      // replaces them.
      if (searchText !== startedFrom) form.reset(draftFromSearch(searchText));
      setStartedFrom(searchText);
      setOpen(true);
    },
    cancel: () => setOpen(false),
    // With no remembered search, the next `open` differs from it whatever the text, even an empty
    // one, and so starts a fresh draft.
    forget: () => setStartedFrom(undefined),
  };
}
