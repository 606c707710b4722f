// The four things without which an outlet does not open.
import { useState } from 'react';
import { SignupFormField, SignupPrimaryButton } from '#features/signup/kit/index.ts';
import { findCountryByCode } from '#lib/dial-codes.ts';
import { getDefaultPhoneValue, parseE164 } from '#lib/phone.ts';
import { errorMessage } from '#lib/values.ts';
import { needsStoreAudienceMigration, resolvePlatformChannelId } from '#services/outlets/setup/migration-status.ts';
import {
  OwnerProfile,
  StoreContact,
  saveOwnerProfile,
  saveStoreContact,
} from '#services/outlets/setup/owner-details.ts';
import { accountPhone } from '#services/outlets/signup/answers.ts';
import { saveShopperAudience } from '#services/outlets/store-profile.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, Button, Choices, Grid, PhoneField, Stack, useAction, useForm } from '#ui/index.ts';
import { StoreCategoryPicker } from '../setup/store-category-picker.tsx';
import { leaveStep, StepPage, type StepProps } from './step-page.tsx';

/**
 * The names and email start from the signed-in user, with empty text for whatever is not known, so
 * that the fields hold strings from the start.
 */
export function ProfileStep({ store }: StepProps) {
  const user = useAuthStore((state) => state.user);
  const [error, setError] = useState<string>();
  const form = useForm({
    initial: { first_name: user?.first_name ?? '', last_name: user?.last_name ?? '', email: user?.email ?? '' },
    schema: OwnerProfile,
    failure: 'Failed to save profile',
    onError: setError,
    // The order matters: the old error is cleared, the profile saved, and only then is the step
    // left. If the save throws, the wizard stays here and useForm reports through onError.
    async onSubmit(profile) {
      setError(undefined);
      await saveOwnerProfile(profile);
      await leaveStep('profile', store.id);
    },
  });
  return (
    <StepPage
      step="profile"
      error={error}
      onSubmit={form.submit}
      footer={<SignupPrimaryButton type="submit" label="Continue" loading={form.busy} />}
    >
      <Stack gap="lg">
        <Grid gap="lg">
          <SignupFormField label="First name" autoComplete="given-name" {...form.field('first_name')} />
          <SignupFormField label="Last name" autoComplete="family-name" autoFocus {...form.field('last_name')} />
        </Grid>
        <SignupFormField label="Email (optional)" type="email" autoComplete="email" {...form.field('email')} />
      </Stack>
    </StepPage>
  );
}

/**
 * The picker saves the category itself and reports back. Only a successful save leaves the step.
 */
export function StoreDetailsStep({ store }: StepProps) {
  // A flag is enough, because the picker states its own failure; StepPage then adds just the
  // general notice with its "Sell now" button.
  const [hasFailed, setHasFailed] = useState(false);
  return (
    <StepPage step="store-details" hasFailed={hasFailed}>
      <StoreCategoryPicker
        storeId={store.id}
        initialCategoryId={resolvePlatformChannelId(store)}
        onSaved={() => leaveStep('store-details', store.id)}
        onFailed={() => setHasFailed(true)}
      />
    </StepPage>
  );
}

/**
 * Shows the audience more than it asks for it: the choice that does not apply is disabled. A store
 * whose target includes 'b2b' and needs no migration stays with companies; any other is saved as
 * selling to shoppers.
 */
export function AudienceStep({ store }: StepProps) {
  const [error, setError] = useState<string>();
  // Paging back through the steps must not turn a wholesaler into a shop.
  const isWholesaler = !needsStoreAudienceMigration(store.target) && Boolean(store.target?.includes('b2b'));
  const save = useAction(async () => {
    setError(undefined);
    try {
      // A wholesaler's target is left untouched and the step merely moves on. For everyone else
      // the save must succeed before the step is left, since a failure jumps to the catch below.
      if (!isWholesaler) await saveShopperAudience(store.id);
      await leaveStep('audience', store.id);
    } catch (failure) {
      setError(errorMessage(failure, 'Failed to save store audience'));
    }
  });
  // The selected value comes from isWholesaler and not from state, so onChange has no choice to
  // store and only clears an old error.
  return (
    <StepPage
      step="audience"
      error={error}
      footer={<SignupPrimaryButton label="Continue" loading={save.busy} onPress={save.run} />}
    >
      <Choices
        label="Audience"
        value={isWholesaler ? 'b2b' : 'b2c'}
        onChange={() => setError(undefined)}
        options={[
          {
            id: 'b2c',
            label: 'Shoppers',
            meta: 'People buying for themselves',
            icon: 'people-outline',
            disabled: isWholesaler,
          },
          {
            id: 'b2b',
            label: 'Companies',
            meta: 'Shops and firms buying in bulk',
            icon: 'business-outline',
            disabled: !isWholesaler,
          },
        ]}
      />
      {!isWholesaler && <Banner>To sell to companies, add an outlet for them in the Control Centre afterwards.</Banner>}
    </StepPage>
  );
}

/**
 * The number belongs to the store and is saved there. The account's own number is offered as a
 * shortcut, and only if there is one; pressing the button fills the field, and nothing is saved
 * until the form is submitted.
 */
export function StoreContactStep({ store }: StepProps) {
  const ownPhone = useAuthStore((state) => accountPhone(state.user));
  const [error, setError] = useState<string>();
  // The later spread wins: the store's country replaces the default one where both have the same
  // field. If no country is found for the code, spreading undefined adds nothing and the default
  // stays.
  const empty = { ...getDefaultPhoneValue(), ...findCountryByCode(store.country_code ?? '') };
  // A saved number is split into its parts for the field; only a store without one starts from the
  // empty value.
  const form = useForm({
    initial: { phone: store.phone ? parseE164(store.phone) : empty },
    schema: StoreContact,
    failure: 'Failed to save store contact',
    onError: setError,
    // As in the profile step, the number is saved before the step is left, so a failed save keeps
    // the owner on this page with the typed number.
    async onSubmit({ phone }) {
      setError(undefined);
      await saveStoreContact(store.id, phone);
      await leaveStep('store', store.id);
    },
  });
  return (
    <StepPage
      step="store"
      error={error}
      onSubmit={form.submit}
      footer={<SignupPrimaryButton type="submit" label="Continue" loading={form.busy} />}
    >
      <Stack>
        <PhoneField label="Store contact number" autoFocus {...form.field('phone')} />
        {ownPhone && (
          <Button
            variant="ghost"
            icon="call-outline"
            title="Use my own number"
            onPress={() => form.set({ phone: parseE164(ownPhone) })}
          />
        )}
      </Stack>
    </StepPage>
  );
}
