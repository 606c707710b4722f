/*
 * Adds a customer through a form whose fields depend on the kind of customer and on the viewer's
 * job. The form's state, its checks and the phone matches come from useAddCustomer, and the field
 * groups read and write that one form. There are two ways to finish: saving a new customer, or
 * opening an existing one that matches the phone. Both go through finish, which hands the customer
 * to the caller and then closes the sheet.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { attempt } from '#lib/attempt.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { canViewerOpenCustomer, listSalesReps } from '#services/customers/books/cover-reads.ts';
import { canManageBusinessCredit } from '#services/customers/collecting/credit-limit.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { formatOutletPhoneLabels, SAME_OUTLET_PHONE_MESSAGE } from '#services/customers/duplicates.ts';
import { customerNamePlaceholder, partyTypeOf } from '#services/customers/form/inputs.ts';
import type { Customer, PartyType } from '#services/customers/types.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, FilterChip, PhoneField, Row, Segmented, showErrorToast, TextField } from '#ui/index.ts';
import { BusinessFields } from './business-fields.tsx';
import { CustomerSheet } from './customer-sheet.tsx';
import { CreditFields, OtherTextFields, PlaceFields } from './draft-fields.tsx';
import { OrganisationFields, useInstitutions } from './organisation-fields.tsx';
import { PinField } from './pin-field.tsx';
import { SalesRepPickerField } from './sales-rep-picker-field.tsx';
import { isPinRequired, useAddCustomer } from './use-add-customer.ts';

export interface AddCustomerModalProps {
  visible: boolean;
  storeId: string;
  /** A search that found nobody: it becomes the name or the phone. */
  searchText?: string;
  /** For a sale, which a Sales Rep may not make to a customer of the pool. */
  ownBookOnly?: boolean;
  onClose(): void;
  /**
   * The existing flag is set only when the viewer opened a customer already on record, so a caller
   * can tell that from a new one.
   */
  onSuccess(customer: Customer, options?: { existing: true }): void;
}

/**
 * All the kinds in the order shown; Institution is left out of the choice while the store has no
 * institutions to pick from.
 */
const KINDS: { id: PartyType; label: string }[] = [
  { id: 'person', label: 'Person' },
  { id: 'business', label: 'Business' },
  { id: 'institution', label: 'Institution' },
];

/** Each opening starts afresh. */
export const AddCustomerModal = (props: AddCustomerModalProps) => (props.visible ? <OpenForm {...props} /> : null);

/**
 * Mounted only while the modal is visible, so closing it discards the draft and the next opening
 * reads searchText anew.
 */
function OpenForm({ storeId, searchText = '', ownBookOnly, onClose, onSuccess }: AddCustomerModalProps) {
  const viewerUserId = useAuthStore((auth) => auth.user?.id);
  const { role } = usePermission(storeId);
  const isRep = isSalesRepJob(role);
  // finish is a function declaration and therefore hoisted, which is why it can be passed here
  // above its own lines.
  const { form, formError, setFormError, report, matches, isPhoneTaken } = useAddCustomer(storeId, searchText, finish);
  // Keeps the answer from the first render. If the form opens with a name, the phone gets the
  // focus, otherwise the name does. Reading the live value would change autoFocus as soon as the
  // first letter of a name is typed.
  const [startsNamed] = useState(form.values.name !== '');
  const institutions = useInstitutions(storeId);
  // Empty until the query answers, so the picker appears once there are reps to choose from. A
  // Sales Rep never sees it.
  const { data: reps = [] } = useLocalQuery((db) => listSalesReps(storeId, db), [storeId]);
  // Read back from the draft and not kept as separate state. Choosing Business writes only
  // cardKind, while Person and Institution write cardKind 'person' together with their own
  // partyType, so both values are needed to tell the kind.
  const partyType = partyTypeOf(form.values);

  // onSuccess comes before onClose, so the caller has the customer before it is told to close.
  function finish(customer: Customer, options?: { existing: true }) {
    onSuccess(customer, options);
    onClose();
  }

  // Opens a customer found by phone instead of saving a second one. The viewer's right to open
  // them is checked first, because a phone match alone does not show that they are within the
  // viewer's reach.
  async function openExisting(id: string) {
    const customer = await attempt('[AddCustomerModal] Could not open existing customer:', async () => {
      const known = await getCustomerById(id);
      // ownBookOnly is turned round for this argument: a form opened for a sale passes false, any
      // other passes true. A refusal becomes null and ends in the same toast as a customer who was
      // not found.
      return (await canViewerOpenCustomer(storeId, viewerUserId, known, !ownBookOnly)) ? known : null;
    });
    if (customer) finish(customer, { existing: true });
    else showErrorToast('That customer could not be opened. Try searching for them.');
  }

  return (
    <CustomerSheet title="New customer" saveTitle="Save customer" form={form} onClose={onClose}>
      {formError && <Banner tone="danger">{formError}</Banner>}
      <Segmented
        label="Kind of customer"
        options={KINDS.filter(({ id }) => id !== 'institution' || institutions.length > 0)}
        value={partyType}
        onChange={(kind) =>
          form.set({
            ...(kind === 'business' ? { cardKind: 'business' } : { cardKind: 'person', partyType: kind }),
            // The other kind may have the number for which this one was refused.
            phone: form.values.phone,
          })
        }
      />
      <TextField
        label="Name"
        required
        placeholder={customerNamePlaceholder(partyType)}
        autoCapitalize="words"
        autoComplete="off"
        maxLength={255}
        autoFocus={!startsNamed}
        {...form.field('name')}
      />
      <PhoneField
        label="Phone"
        required
        autoFocus={startsNamed}
        {...form.field('phone')}
        hint={formatOutletPhoneLabels(matches)}
        error={form.errors.phone ?? (isPhoneTaken ? SAME_OUTLET_PHONE_MESSAGE : null)}
      />
      {matches.length > 0 && (
        <Row wrap>
          {matches.map(({ id, name }) => (
            <FilterChip key={id} icon="open-outline" label={`Open ${name}`} onPress={() => openExisting(id)} />
          ))}
        </Row>
      )}
      {partyType === 'business' && (
        <BusinessFields storeId={storeId} scope={{ ownerBook: isRep ? 'book' : 'all', viewerUserId }} form={form} />
      )}
      {canManageBusinessCredit(role, partyType === 'business') && <CreditFields form={form} />}
      <PlaceFields form={form} />
      <PinField
        storeId={storeId}
        town={form.values.town}
        required={isPinRequired(role, form.values)}
        value={form.values.pin}
        onChange={(pin) => {
          // Changing the pin also clears the banner, so an earlier message does not stay beside a
          // new pin.
          form.set({ pin });
          setFormError(null);
        }}
        onProblem={report}
        logTag="[AddCustomerModal]"
      />
      <OrganisationFields form={form} partyType={partyType} institutions={institutions} />
      {!isRep && reps.length > 0 && (
        <SalesRepPickerField label="Sales Rep" allowNone reps={reps} {...form.field('repId')} />
      )}
      <OtherTextFields form={form} />
    </CustomerSheet>
  );
}
