/*
 * Takes the details of a new store and has it created. The screen at the end chooses between a
 * redirect for whoever is not ready, the created store once the wizard holds its id, and the form.
 * Sending the form first settles the coordinates, then validates, then checks tax rate, place and
 * products before the store is created. A success does not advance from here: the stored id
 * switches the screen to CreatedStore, which does. On the current user's road the form shows no
 * store code and no passcode is provisioned afterwards.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { StoreTypeScopeFields } from '#features/outlets/setup/store-type-scope-fields.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { type Path, Redirect, useRouteParams } from '#features/shell/navigation.tsx';
import { parseE164 } from '#lib/phone.ts';
import { outletProductsProblem } from '#lib/trade/goods/outlet-products.ts';
import { errorMessage } from '#lib/values.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { addOutletQuery } from '#services/merchant/outlet-config/queries.ts';
import { safeGoBack } from '#services/navigation/safe-back.ts';
import { accountPhone, adoptCountry, findSupportedCountry } from '#services/outlets/signup/answers.ts';
import {
  ensureSignedIn,
  isCurrentUserRoad,
  noteStoreDetails,
  OwnsStoreError,
  SignInRefusedError,
  type StoreDetails,
  storeCreation,
} from '#services/outlets/signup/new-store.ts';
import { isStoreTypeScopeComplete } from '#services/outlets/store-type-scope.ts';
import { countriesQuery } from '#services/settings/queries.ts';
import { settingsService } from '#services/settings/settings-service.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { replaceOnboardingRoute } from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import {
  FormError,
  IconButton,
  LoadState,
  PhoneField,
  Skeleton,
  Stack,
  showErrorToast,
  showInfo,
  useAction,
  useForm,
} from '#ui/index.ts';
import { advance } from '../advance.ts';
import { CountrySelect } from '../country-select.tsx';
import {
  SignupFormField,
  SignupPrimaryButton,
  SignupStepContainer,
  SignupTwoColumnRow,
  useSignupLayout,
} from '../kit/index.ts';
import { CreatedStore } from './created-store.tsx';
import { LocationSection } from './location-section.tsx';
import { OutletProductsFields } from './outlet-products-fields.tsx';
import { OwnerDetour } from './owner-detour.tsx';
import { StoreSchema, type StoreValues } from './store-form.ts';
import { useShopLocation } from './use-shop-location.ts';

/** Stands in the form where the cloud makes the code itself. It is never sent. */
const CODE_FROM_CLOUD = 'pending';

/**
 * Reads the wizard's state at the moment of the call. The phone is the first one present of the
 * store's, the sign-up's and the account's. Coordinates get six decimals, as the location hook
 * writes them: 5.6 becomes '5.600000', and a 0 is kept as '0.000000' because only a missing value
 * turns blank.
 */
function savedValues(currentUserRoad: boolean): StoreValues {
  const { data } = useOnboardingStore.getState();
  return {
    name: data.storeName ?? '',
    phone: parseE164(data.storePhone ?? data.phoneNumber ?? accountPhone(useAuthStore.getState().user)),
    code: currentUserRoad ? CODE_FROM_CLOUD : (data.storeCode ?? ''),
    address: data.storeAddress ?? '',
    town: data.storeTownArea ?? '',
    latitude: data.storeLatitude?.toFixed(6) ?? '',
    longitude: data.storeLongitude?.toFixed(6) ?? '',
  };
}

const warnOfSharedPhone = (stores: string[]) =>
  showInfo(
    'Phone Number Already in Use',
    `This number is used by: ${stores.join(', ')}\n\nThis is fine if you have a call center or want customers to call one central number.`,
  );

function StoreSetup({ currentUserRoad }: { currentUserRoad: boolean }) {
  const { canShowTwoColumns } = useSignupLayout();
  const { data, isDemoMode, updateData } = useOnboardingStore();
  const ownCountry = useAuthStore(({ user }) => user?.country_code);
  const countries = useCloudQuery(countriesQuery, {});
  // The country picked in the wizard comes before the one on the account.
  const country = findSupportedCountry(countries.data, data.countryCode ?? ownCountry);
  // Passed uncalled, so React calls it once when the form mounts and keeps what it returns. Each
  // further try from this form therefore goes through the same create function.
  const [create] = useState(storeCreation);
  const { storeTypeScope = null, openMarketId = null, isAddingStoreForSelf } = data;
  const [placeError, setPlaceError] = useState<string>();
  // Null unless an outlet is being added to a known business. Null also leaves out the products
  // section and keeps the submit button from waiting for that business.
  const ownBusiness = isAddingStoreForSelf && data.merchantId ? { merchantId: data.merchantId } : null;
  const business = useCloudQuery(addOutletQuery, ownBusiness);

  // After a reload, or without the country step, only the country's code is known.
  useEffect(() => {
    // The guard skips a country whose name and currency the wizard already has, so that it is not
    // adopted again on each change.
    if (country && (data.currency === undefined || data.countryName !== country.name)) adoptCountry(country, 'GHS');
  }, [country, data.currency, data.countryName]);

  // The sign-in is awaited first, and its failure ends in the same toast as a failed code. The
  // form used here is declared further down, which works because this runs only after a render has
  // finished.
  const newCode = useAction(async () => {
    try {
      await ensureSignedIn();
      const code = await settingsService.generateStoreCode(country?.code);
      // Given, not typed: Back has nothing to ask about.
      form.follow({ ...savedValues(currentUserRoad), code });
    } catch (error) {
      showErrorToast(errorMessage(error, 'Failed to generate store code'));
    }
  });

  // The code ends in the country's letters.
  const askForCode = useEffectEvent((code: string) => {
    // A code that already fits the country is kept: one ending in GH stays for GH, and a change to
    // NG asks for a new one. An empty code ends in neither, so a fresh form gets its first code
    // here.
    if (!currentUserRoad && !isDemoMode && !form.values.code.endsWith(code)) void newCode.run();
  });
  // Depends on the code alone, so a reloaded list with a new object for the same country does not
  // ask again.
  useEffect(() => {
    if (country?.code) askForCode(country.code);
  }, [country?.code]);

  // Turns a failed creation into what the user sees. The order counts: an owner is redirected
  // before anything is logged, and a bad phone is told apart before the general messages. Apart
  // from the phone case it returns normally, which leaves submit without a store.
  function explain(error: unknown): void {
    if (error instanceof OwnsStoreError) {
      replaceOnboardingRoute('/(auth)/store-confirmation');
      return;
    }
    console.error('[StoreSetup] Store creation error:', error);
    const message = errorMessage(error, 'Failed to create store');
    // Thrown and not shown, so that it passes out through submit to the form under the name of its
    // phone field.
    if (hasApiStatus(error, 400) && /contact number|phone/.test(message)) throw new FormError({ phone: message });
    // Either sign is enough, the status 409 or the wording. The new code's action is handed to
    // showInfo with the message, and the user then has to send the form again.
    if (hasApiStatus(error, 409) || message.includes('Store code already exists')) {
      showInfo('Store Code Conflict', 'This store code is already in use. Generating a new one...', newCode.run);
    } else {
      showInfo(error instanceof SignInRefusedError ? 'Authentication Failed' : 'Store Creation Failed', message);
    }
  }

  async function submit(details: StoreDetails): Promise<void> {
    // Tests the type and not the truth, so that a tax rate of 0 passes.
    if (typeof data.taxPercentage !== 'number') {
      return showInfo(
        'Missing Tax Rate',
        'Please capture your location to auto-detect country and tax rate, or go back to Country step.',
      );
    }
    // Somebody's first store is asked for it with what it sells.
    if (isAddingStoreForSelf && !isStoreTypeScopeComplete(storeTypeScope, openMarketId))
      return setPlaceError(storeTypeScope ? 'Pick the open market of this outlet.' : 'Pick where this store operates.');
    // Products are checked only where the wizard has some, so a first store passes without them.
    const problem = data.products && outletProductsProblem(data.products);
    if (problem) return showErrorToast(problem);
    // Noted before the demo's exit and before the creation, so a failed try has its details noted
    // as well. The placeholder code satisfies the schema but is noted as blank.
    noteStoreDetails(currentUserRoad ? { ...details, code: '' } : details);
    // A demo goes on from here without creating a store.
    if (isDemoMode) return advance('store-setup');
    // After explain has dealt with a failure the result is undefined, and the warning below is
    // skipped. A FormError that it throws rejects submit instead.
    const store = await create(details, currentUserRoad).catch(explain);
    if (store?.phoneSharedWith.length) warnOfSharedPhone(store.phoneSharedWith);
  }

  const form = useForm({ initial: savedValues(currentUserRoad), schema: StoreSchema, onSubmit: submit });
  const location = useShopLocation(form, countries.data);
  // An empty position would fail the schema, so the coordinates are settled before the form is
  // submitted. Where a town has to be chosen first nothing is sent, and the user presses the
  // button again after choosing.
  const send = useAction(async () => {
    if (await location.ensure()) form.submit();
  });

  // The button stays disabled while the countries load and, for an added outlet, until its
  // business is there. Its spinner covers both the address lookup and the creation.
  return (
    <SignupStepContainer
      stepId="store-setup"
      onBack={() => safeGoBack()}
      onSubmit={send.run}
      footer={
        <SignupPrimaryButton
          type="submit"
          label="Create store"
          loading={send.busy || form.busy}
          disabled={countries.loading || (ownBusiness !== null && !business.data)}
        />
      }
    >
      <Stack gap={16}>
        <SignupFormField
          autoFocus
          label="Store name"
          placeholder="As your customers know it"
          autoCapitalize="words"
          {...form.field('name')}
        />
        <SignupTwoColumnRow enabled={canShowTwoColumns}>
          <PhoneField label="Store phone" hint="Printed on receipts." {...form.field('phone')} />
          <LoadState of={countries} skeleton={<Skeleton height={72} />}>
            {(list) => (
              <CountrySelect countries={list} chosen={country} onChange={(next) => adoptCountry(next, 'GHS')} />
            )}
          </LoadState>
        </SignupTwoColumnRow>
        {!currentUserRoad && (
          <SignupFormField
            readOnly
            label="Store code"
            helper="Your staff sign in with it on a shared till."
            suffix={
              <IconButton
                icon="refresh-outline"
                label="Generate a new code"
                disabled={newCode.busy || isDemoMode}
                onPress={newCode.run}
              />
            }
            {...form.field('code')}
          />
        )}
      </Stack>
      <LocationSection form={form} location={location} />
      {ownBusiness && <OutletProductsFields business={business} />}
      {isAddingStoreForSelf && (
        <StoreTypeScopeFields
          storeTypeScope={storeTypeScope}
          openMarketId={openMarketId}
          countryCode={country?.code ?? ''}
          error={placeError}
          onChange={(place) => {
            // Any new choice takes the old complaint away, and the next submit checks again. Nulls
            // from the fields are stored as undefined, which the defaults above turn back into
            // null.
            setPlaceError(undefined);
            updateData({
              storeTypeScope: place.storeTypeScope ?? undefined,
              openMarketId: place.openMarketId ?? undefined,
            });
          }}
        />
      )}
    </SignupStepContainer>
  );
}

/**
 * A demo or a sign-up with a temporary store id goes straight to the form, and this is tested
 * first because neither needs a user here. Otherwise no user leads to the country step and an
 * unfinished profile to the passcode.
 */
function detourFromForm(): Path | undefined {
  const { isDemoMode, data } = useOnboardingStore.getState();
  const { user } = useAuthStore.getState();
  if (isDemoMode || data.tempAuthStoreId) return undefined;
  if (!user) return '/(auth)/country';
  return user.must_complete_profile ? '/(auth)/passcode' : undefined;
}

export function StoreSetupScreen() {
  // Read once: a sign-in that fails on the way must not take the typed form away.
  const [detour] = useState(detourFromForm);
  // Held by the wizard, since selecting the new store mounts this screen anew.
  const { data, isDemoMode } = useOnboardingStore();
  const currentUserRoad = isCurrentUserRoad(useRouteParams().firstStore === '1');
  if (detour) return <Redirect href={detour} />;
  // Comes before OwnerDetour, which could otherwise send the owner of the store just made to the
  // confirmation screen. A demo shows the form whatever id is held.
  if (data.createdStoreId && !isDemoMode)
    return <CreatedStore storeId={data.createdStoreId} needsPasscode={!currentUserRoad} />;
  return (
    <OwnerDetour>
      <StoreSetup currentUserRoad={currentUserRoad} />
    </OwnerDetour>
  );
}
