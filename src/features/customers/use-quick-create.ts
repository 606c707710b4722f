import { useState } from 'react';
import { findCountryByCode, GHANA } from '#lib/dial-codes.ts';
import { normalizePhoneDigits, type PhoneValue, phoneValueFromTypedText, toE164 } from '#lib/phone.ts';
import { errorMessage } from '#lib/values.ts';
import { showError } from '#platform/alerts.ts';
import { getStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';
import { assignCreateOwnership } from '#services/customers/book-scope.ts';
import { looksLikePhone } from '#services/customers/customer-list.ts';
import { createCustomer } from '#services/customers/customer-records.ts';
import type { Customer } from '#services/customers/types.ts';
import { useAuthStore } from '#stores/auth-store.ts';

const FAILED = 'Could not create customer';

interface Draft {
  name: string;
  phone: PhoneValue;
  phoneError?: string;
}

function draftFromSearch(text: string): Draft {
  const country = findCountryByCode(useAuthStore.getState().selectedStore?.country_code) ?? GHANA;
  const phone = { ...country, nationalNumber: '' };
  return looksLikePhone(text)
    ? { name: '', phone: phoneValueFromTypedText(phone, text) }
    : { name: text.trim(), phone };
}

function phoneProblem({ nationalNumber }: PhoneValue): string | undefined {
  const { length } = normalizePhoneDigits(nationalNumber);
  if (length < 7) return 'Phone number is required (min 7 digits)';
  return length > 15 ? 'Phone number is too long (max 15 digits)' : undefined;
}

async function saveDraft(storeId: string, { name, phone }: Draft): Promise<Customer> {
  const actorUserId = useAuthStore.getState().user?.id;
  const ownership = assignCreateOwnership({
    actorUserId,
    actorRole: await getStoreMembershipRole(storeId, actorUserId),
  });
  return createCustomer({ store_id: storeId, name, phone: toE164(phone), party_type: 'person', ...ownership });
}

/** A new customer from a name and a phone. `draft` is null while the form is closed. */
export function useQuickCreate(storeId: string, onCreated: (customer: Customer) => void) {
  const [draft, setDraft] = useState<Draft | null>(null);
  const [saving, setSaving] = useState(false);
  const isFilled = Boolean(draft?.name.trim() && draft.phone.nationalNumber);

  async function save() {
    if (!draft || !isFilled) return;
    const phoneError = phoneProblem(draft.phone);
    if (phoneError) return setDraft({ ...draft, phoneError });
    setSaving(true);
    const customer = await saveDraft(storeId, draft).catch(
      (error) => void showError(FAILED, errorMessage(error, FAILED)),
    );
    setSaving(false);
    if (!customer) return;
    setDraft(null);
    onCreated(customer);
  }

  return {
    draft,
    saving,
    isFilled,
    save,
    /** What was searched for in vain need not be typed again. */
    open: (searchText: string) => setDraft(draftFromSearch(searchText)),
    change: (changes: Partial<Draft>) => setDraft((draft) => draft && { ...draft, phoneError: undefined, ...changes }),
    cancel: () => setDraft(null),
  };
}
