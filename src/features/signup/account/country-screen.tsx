/*
 * Asks for the country, found by the device's location or chosen from the list. Both ways end in
 * `pick`, which keeps a code, and each render looks that code up among the supported countries.
 * Continue adopts the country and goes on to the store setup or to the next step of the signup.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { reverseGeocodeCoordinates } from '#platform/capabilities/geocoding.ts';
import { captureCurrentCoordinates, locationDetectLabel } from '#platform/capabilities/location.ts';
import { safeGoBack } from '#services/navigation/safe-back.ts';
import { adoptCountry, findSupportedCountry } from '#services/outlets/signup/answers.ts';
import { countriesQuery } from '#services/settings/queries.ts';
import { replaceOnboardingRoute } from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { LoadState, Row, Spinner, Stack, StatusBadge, Text, useAction } from '#ui/index.ts';
import { advance, FIRST_STORE_SETUP } from '../advance.ts';
import { CountrySelect, locationFailure } from '../country-select.tsx';
import { SignupPrimaryButton, SignupStepContainer } from '../kit/index.ts';
import { OwnerDetour } from '../store/owner-detour.tsx';

function Country() {
  const { firstStore } = useRouteParams();
  const data = useOnboardingStore((state) => state.data);
  const countries = useCloudQuery(countriesQuery, {});
  const [picked, setPicked] = useState<string>();
  // Feeds the badge alone; the choice itself is in `picked`.
  const [detected, setDetected] = useState<string>();
  const [error, setError] = useState<string>();
  // A pick on this page wins over the stored answer. It can be undefined, as before the list has
  // loaded, so `proceed` checks it.
  const country = findSupportedCountry(countries.data, picked ?? data.countryCode);

  // Clears the error as well, or the message of a failed detection would stay beside a valid
  // choice.
  function pick(code: string) {
    setPicked(code);
    setError(undefined);
  }

  // Detection needs coordinates first and then a place for them. Whenever it ends without a
  // supported country it sets a message and leaves an earlier pick as it was.
  const detection = useAction(async () => {
    try {
      const { latitude, longitude } = await captureCurrentCoordinates();
      const place = await reverseGeocodeCoordinates(latitude, longitude);
      if (!place.isoCountryCode) return setError('We could not tell your country. Choose it from the list.');
      const found = findSupportedCountry(countries.data, place.isoCountryCode);
      if (!found) return setError(`${place.country ?? place.isoCountryCode} is not yet supported`);
      // Keeps the code from the list's own entry and not the one the geocoder gave.
      pick(found.code);
      setDetected(found.name);
    } catch (cause) {
      console.warn('[Country] Detection failed', cause);
      setError(locationFailure(cause));
    }
  });

  function proceed() {
    // Continue is enabled as soon as the list is there, so it can be pressed with nothing chosen.
    if (!country) return setError('Select a country to continue.');
    adoptCountry(country, 'USD');
    // Skipping the phone check is not enough by itself. With both store flags unset, the user goes
    // on to the next step as in a plain signup.
    const hasAccount = data.skipPhoneVerification && (data.isAddingStoreForSelf || data.isCreatingFirstStore);
    // Route parameters are text, hence the comparison with '1'.
    if (firstStore === '1' || hasAccount) replaceOnboardingRoute(FIRST_STORE_SETUP);
    else advance('country');
  }

  const loading = (
    <Row justify="center" padding={24}>
      <Spinner /> <Text tone="muted">Loading countries…</Text>
    </Row>
  );

  return (
    <SignupStepContainer
      stepId="country"
      onBack={() => safeGoBack()}
      footer={<SignupPrimaryButton label="Continue" disabled={!countries.data} onPress={proceed} />}
    >
      <LoadState of={countries} skeleton={loading}>
        {(list) => (
          <Stack>
            <SignupPrimaryButton
              variant="secondary"
              icon="locate-outline"
              label={locationDetectLabel()}
              loading={detection.busy}
              onPress={detection.run}
            />
            {detected && (
              <Row justify="center">
                <StatusBadge tone="success" icon="checkmark" label={`Detected: ${detected}`} />
              </Row>
            )}
            <Text variant="sm" tone="muted" align="center">
              or choose it yourself
            </Text>
            <CountrySelect countries={list} chosen={country} error={error} onChange={({ code }) => pick(code)} />
          </Stack>
        )}
      </LoadState>
    </SignupStepContainer>
  );
}

/**
 * Country's state and query live below OwnerDetour, so they start only if it renders its children.
 */
export const CountryScreen = () => (
  <OwnerDetour>
    <Country />
  </OwnerDetour>
);
