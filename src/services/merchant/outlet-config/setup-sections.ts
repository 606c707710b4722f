// The set-up screen saves one section at a time.
import type { JsonRecord } from '#lib/values.ts';
import { isStoreTypeScopeComplete } from '#services/outlets/store-type-scope.ts';
import type { OutletForm } from './form.ts';
import {
  brandingColumns,
  checkoutWrite,
  type Edited,
  generalColumns,
  OutletEntryError,
  payoutWrite,
  profileChanges,
  putSetting,
  sendWrites,
  shopWrites,
  type Write,
} from './writes.ts';

/**
 * Gives an empty list when none of the section's columns differ, so pressing save on an unchanged
 * section sends no profile request.
 */
function profileWrites(edited: Edited, columnsOf: (form: OutletForm) => JsonRecord): Write[] {
  const changes = profileChanges(edited, columnsOf);
  return changes ? [{ send: () => putSetting(edited.storeId, 'profile', changes) }] : [];
}

function generalWrites(edited: Edited): Write[] {
  const { storeTypeScope, openMarketId } = edited.form;
  // This check belongs to the general section alone. The other sections can be saved while the
  // operating environment is still open, which the full save would refuse.
  if (isStoreTypeScopeComplete(storeTypeScope, openMarketId)) return profileWrites(edited, generalColumns);
  throw new OutletEntryError(
    storeTypeScope
      ? 'Pick an open market before saving this outlet.'
      : 'Pick an operating environment before saving this outlet.',
    'Operating environment required',
  );
}

/**
 * The screen uses `fields` to tell whether a section has something to save, while `plan` decides
 * what is written. A field written by `plan` but absent from `fields` would not prompt a save, so
 * the two must be kept in step.
 */
interface Section {
  /** Its part of the form. */
  fields: (keyof OutletForm)[];
  plan(edited: Edited): (Write | false)[];
  saved: string;
}

/**
 * `satisfies` checks each entry but keeps the exact keys, from which `SetupSection` is derived.
 */
export const SETUP_SECTIONS = {
  general: {
    fields: ['phone', 'email', 'address', 'audience', 'storeTypeScope', 'openMarketId', 'fulfillFromWarehouse'],
    plan: generalWrites,
    saved: 'Outlet general settings updated.',
  },
  payments: {
    fields: ['payoutNetwork', 'payoutAccountName', 'payoutAccountNumber'],
    // Both writes are built before either is sent, so a payout problem thrown while building also
    // holds back the checkout methods.
    plan: (edited) => [checkoutWrite(edited), payoutWrite(edited)],
    saved: 'Payment settings updated.',
  },
  delivery: {
    fields: [
      'deliveryMode',
      'deliveryFlatFee',
      'freeDeliveryThreshold',
      'maxDiscountPercent',
      'blockPartnerMinimumOrder',
      'blockBusinessCreditLimit',
    ],
    plan: shopWrites,
    saved: 'Delivery pricing updated. Tax / EVAT: use Outlets → Tax.',
  },
  branding: {
    fields: ['logoUrl', 'bannerUrl', 'placeholderUrl'],
    plan: (edited) => profileWrites(edited, brandingColumns),
    saved: 'Storefront branding updated.',
  },
} satisfies Record<string, Section>;

export type SetupSection = keyof typeof SETUP_SECTIONS;

/**
 * The plan gets the whole edited form but compares only its own part, so unsaved edits in other
 * sections are not sent. A problem thrown by the plan rejects the promise before any request.
 */
export const saveSetupSection = async (section: SetupSection, edited: Edited): Promise<void> =>
  sendWrites(SETUP_SECTIONS[section].plan(edited), edited.loaded.failed);
