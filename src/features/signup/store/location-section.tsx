import { useRef, useState } from 'react';
import { locateShop, reverseGeocodeCoordinates } from '#platform/capabilities/geocoding.ts';
import {
  type Coordinates,
  captureCurrentCoordinates,
  locationCaptureLabel,
  parseCoordinateInput,
} from '#platform/capabilities/location.ts';
import { addressOfPlace, adoptCountry, findSupportedCountry } from '#services/outlets/signup/answers.ts';
import type { Country } from '#services/settings/settings-service.ts';
import { useOnboardingStore } from '#stores/onboarding-store.ts';
import { Banner, Button, type Form, showErrorToast, useAction } from '#ui/index.ts';
import { locationFailure } from '../country-select.tsx';
import {
  SignupFormField,
  SignupPrimaryButton,
  SignupSection,
  SignupTwoColumnRow,
  useSignupLayout,
} from '../kit/index.ts';
import type { StoreValues } from './store-form.ts';

const TOWN_NEEDED = 'That address was not found. Type the town as well.';
const NOT_FOUND = 'Neither that address nor its town was found. Try the nearest larger town, or type the coordinates.';

interface LocationSectionProps {
  form: Form<StoreValues>;
  countries: Country[] | undefined;
}

/** Address, town and coordinates. The coordinates come from the device, from the address, or by hand. */
export function LocationSection(props: LocationSectionProps) {
  const { form } = props;
  const { canShowTwoColumns } = useSignupLayout();
  const [problem, setProblem] = useState<string>();
  // A toast would cover the button that comes next on a phone.
  const [success, setSuccess] = useState<string>();
  // The geocoder takes its time, and the user types on meanwhile.
  const latest = useRef(props);
  latest.current = props;
  const applied = useRef('');

  async function apply({ latitude, longitude }: Coordinates, source: 'device' | 'address' | 'town' | 'manual') {
    setProblem(undefined);
    setSuccess(undefined);
    applied.current = `${latitude},${longitude}`;
    form.set({ latitude: latitude.toFixed(6), longitude: longitude.toFixed(6) });
    const place = await reverseGeocodeCoordinates(latitude, longitude);
    const {
      countries,
      form: { values },
    } = latest.current;
    const { data, updateData } = useOnboardingStore.getState();
    const code = place.isoCountryCode;
    const country = findSupportedCountry(countries, code);
    if (country) adoptCountry(country, 'GHS');
    else if (code && !countries && !data.countryCode) updateData({ countryCode: code });
    if (source !== 'manual') {
      const { address, town } = addressOfPlace(place);
      if (address && !values.address.trim()) form.set({ address });
      if (town && !values.town.trim()) form.set({ town });
    }
    const where = country?.name ?? place.country;
    if (code && countries && !country) showErrorToast(`${where ?? code} is not yet supported`);
    else if (source === 'address') setSuccess(code ? 'Coordinates found from address' : 'Coordinates saved');
    else setSuccess(where ? `Location captured · ${where}` : 'Location captured!');
  }

  const capture = useAction(() =>
    captureCurrentCoordinates().then(
      (point) => apply(point, 'device'),
      (error) => setProblem(locationFailure(error)),
    ),
  );

  const find = useAction(async () => {
    const { address, town } = form.values;
    if (!address.trim()) return setProblem('Type the address first.');
    const { countryName } = useOnboardingStore.getState().data;
    try {
      const point = await locateShop(address, town, countryName);
      if (!point) return setProblem(town.trim() ? NOT_FOUND : TOWN_NEEDED);
      await apply(point, point.isTownOnly ? 'town' : 'address');
      if (point.isTownOnly)
        setProblem(`The map does not know that address, so your store is placed in ${town.trim()}.`);
    } catch (error) {
      console.warn('[StoreSetup] The address could not be looked up', error);
      setProblem('The map could not be reached. Check your connection and try again.');
    }
  });

  function applyTyped() {
    const latitude = parseCoordinateInput(form.values.latitude, 'latitude');
    const longitude = parseCoordinateInput(form.values.longitude, 'longitude');
    if (latitude === null || longitude === null || applied.current === `${latitude},${longitude}`) return;
    void apply({ latitude, longitude }, 'manual');
  }

  return (
    <SignupSection title="Location" helper="Where customers and deliveries find you.">
      <SignupPrimaryButton
        variant="secondary"
        icon="locate-outline"
        label={locationCaptureLabel()}
        loading={capture.busy}
        onPress={capture.run}
      />
      <SignupTwoColumnRow enabled={canShowTwoColumns}>
        <SignupFormField label="Address" placeholder="Street and number" {...form.field('address')} />
        <SignupFormField label="Town/Area" placeholder="e.g. Adum, Kumasi" {...form.field('town')} />
      </SignupTwoColumnRow>
      <Button
        variant="secondary"
        icon="search-outline"
        title="Find coordinates from address"
        loading={find.busy}
        onPress={find.run}
      />
      {problem ? <Banner tone="warning">{problem}</Banner> : success && <Banner tone="success">{success}</Banner>}
      <SignupTwoColumnRow enabled>
        <SignupFormField label="Latitude" onBlur={applyTyped} {...form.field('latitude')} />
        <SignupFormField label="Longitude" onBlur={applyTyped} {...form.field('longitude')} />
      </SignupTwoColumnRow>
    </SignupSection>
  );
}
