/*
 * Edits a customer in a sheet and saves the difference between the draft and what the sheet opened
 * with. The profile is turned into a draft once, the form works on that draft, and submitting
 * checks name and pin, then phones, before updateCustomer is called. After a save the sheet closes
 * and the host is told; a failed save leaves it open with the draft intact.
 */
import { useState } from 'react';
import { parseE164 } from '#lib/phone.ts';
import { errorMessage } from '#lib/values.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import type { CustomerProfile } from '#services/customers/account/profile.ts';
import { canManageBusinessCredit } from '#services/customers/collecting/credit-limit.ts';
import { updateCustomer } from '#services/customers/customer-records.ts';
import {
  buildUpdateCustomerInput,
  type CustomerDraft,
  draftTexts,
  otherPhoneProblems,
  phoneLengthProblem,
} from '#services/customers/form/inputs.ts';
import { missingRequiredCustomerPin, optionalCustomerCoordinates } from '#services/customers/form/pin.ts';
import { isFieldWorkspace, useWorkspaceModeStore } from '#state/workspace-mode-store.ts';
import {
  FormError,
  PhoneField,
  Switch,
  showErrorToast,
  showSuccessToast,
  showWarningToast,
  TextField,
  useForm,
} from '#ui/index.ts';
import { CustomerSheet } from '../add/customer-sheet.tsx';
import { CreditFields, OtherTextFields, PlaceFields } from '../add/draft-fields.tsx';
import { OrganisationFields, useInstitutions } from '../add/organisation-fields.tsx';
import { PinField } from '../add/pin-field.tsx';

/**
 * Maps the stored customer to form values. The institution falls back to the employer's when none
 * is set directly, so one field serves both links, and customers who are not businesses get null
 * credit terms.
 */
const draftOf = ({ customer, business }: CustomerProfile): CustomerDraft & { isActive: boolean } => ({
  name: customer.name,
  phone: parseE164(customer.phone),
  ...draftTexts(customer),
  institutionId: customer.institution_id ?? customer.employer_institution_id,
  departmentId: customer.department_id,
  pin: optionalCustomerCoordinates(customer.latitude, customer.longitude),
  creditLimitCents: business?.limitCents ?? null,
  termsDays: business?.termsDays ?? null,
  isActive: Boolean(customer.is_active),
});

/**
 * The column values as the sheet showed them, passed to updateCustomer next to the changes. The
 * credit columns are added only for a business, whose limit and terms are kept outside the
 * customer record in the profile.
 */
const columnsShown = ({ customer, business }: CustomerProfile) => ({
  ...customer,
  ...(business && { credit_limit_cents: business.limitCents, payment_terms_days: business.termsDays }),
});

interface EditCustomerSheetProps {
  profile: CustomerProfile;
  /** Switching a customer off counts as removing them. */
  canSwitchOff: boolean;
  onChanged(): void;
  onClose(): void;
}

export function EditCustomerSheet({ profile, canSwitchOff, onChanged, onClose }: EditCustomerSheetProps) {
  const { customer, jobRole, mode } = profile;
  // Both are frozen at mount. The profile prop can be refreshed while the sheet is open, and
  // comparing against a moving baseline would mistake someone else's change for an edit made here,
  // or hide a real one.
  const [shown] = useState(profile);
  const [opened] = useState(() => draftOf(profile));
  const inField = useWorkspaceModeStore(isFieldWorkspace);
  // A pin is demanded from sales reps and from anyone in the field workspace, but only in the
  // normal mode, so an unclaimed customer can be edited without one.
  const pinRequired = mode === 'normal' && (isSalesRepJob(jobRole) || inField);
  const institutions = useInstitutions(customer.store_id);
  const form = useForm({
    initial: opened,
    async onSubmit(draft) {
      // The name is checked first, so with both name and pin missing only "Name is required" is
      // shown.
      const lacking = draft.name.trim() ? missingRequiredCustomerPin(pinRequired, draft.pin) : 'Name is required';
      if (lacking) return showWarningToast(lacking);
      const changes = buildUpdateCustomerInput(draft, opened, customer.party_type);
      // The length is checked only if the changes carry a phone, so an old number of odd length
      // does not block an edit to another field.
      const badPhone = changes.phone && phoneLengthProblem(draft.phone);
      // Problems are keyed by field name and thrown together, so all bad numbers are reported at
      // once. Nothing has been saved at this point.
      const badPhones = { ...(badPhone && { phone: badPhone }), ...otherPhoneProblems(draft) };
      if (Object.keys(badPhones).length > 0) throw new FormError(badPhones);
      try {
        // Undefined stands for an untouched switch. Without it every save would send an active
        // state, even from a viewer who was never offered the switch.
        const is_active = draft.isActive === opened.isActive ? undefined : draft.isActive;
        await updateCustomer(customer.id, { ...changes, is_active }, columnsShown(shown));
      } catch (error) {
        console.error('[CustomerDetailScreen] Error updating customer:', error);
        // Returning here skips the success toast, onClose and onChanged below.
        return showErrorToast(errorMessage(error, 'Failed to update customer'));
      }
      showSuccessToast('Customer updated');
      onClose();
      onChanged();
    },
  });
  return (
    <CustomerSheet title="Edit customer" saveTitle="Save" form={form} onClose={onClose}>
      <TextField label="Name" required autoCapitalize="words" {...form.field('name')} />
      <PhoneField label="Phone" {...form.field('phone')} />
      {canManageBusinessCredit(jobRole, profile.business !== null) && <CreditFields form={form} />}
      <PlaceFields form={form} />
      <PinField
        storeId={customer.store_id}
        town={form.values.town}
        required={pinRequired}
        value={form.values.pin}
        onChange={(pin) => form.set({ pin })}
        onProblem={showErrorToast}
        logTag="[CustomerDetailScreen]"
      />
      <OrganisationFields form={form} partyType={customer.party_type} institutions={institutions} />
      <OtherTextFields form={form} />
      {canSwitchOff && (
        <Switch
          label="Active"
          hint="Switched off, they are not offered at the till. What they owe stays."
          checked={form.values.isActive}
          onChange={(isActive) => form.set({ isActive })}
        />
      )}
    </CustomerSheet>
  );
}
