/*
 * Draws the location part of the store form: a button for the device's position, address and town,
 * the latest news, a list of towns once one is offered, and the coordinates behind a link. The
 * only state here is whether the coordinates are open. Values live in the form and the lookups in
 * the location object, which writes its results back into that form.
 */
import { useState } from 'react';
import { locationCaptureLabel } from '#platform/capabilities/location.ts';
import { Banner, Button, type Form, reveal, SearchableSelect } from '#ui/index.ts';
import {
  SignupFormField,
  SignupLinkButton,
  SignupPrimaryButton,
  SignupSection,
  SignupTwoColumnRow,
  useSignupLayout,
} from '../kit/index.ts';
import type { StoreValues } from './store-form.ts';
import type { ShopLocation } from './use-shop-location.ts';

interface LocationSectionProps {
  /**
   * Has to be the form that the location object was made with: captures and lookups write to that
   * one, while the fields here show this one.
   */
  form: Form<StoreValues>;
  location: ShopLocation;
}

/** Address and town are enough. Whoever knows their coordinates can type them. */
export function LocationSection({ form, location }: LocationSectionProps) {
  // The town list marks as chosen the town whose latitude, written with six decimals, equals the
  // form's text: 6.7 matches '6.700000'. A latitude from elsewhere therefore leaves the list
  // without a choice.
  const { problem, success, towns, capture, find } = location;
  const { canShowTwoColumns } = useSignupLayout();
  // Goes from false to true and never back. While the fields are closed a capture still fills
  // their values in the form.
  const [isExact, setExact] = useState(false);
  // A problem comes before a success and decides the banner's tone. The text is also the key of
  // its wrapper, so a different message mounts a new element and reveal runs again for it.
  const news = problem ?? success;
  return (
    <SignupSection title="Location" helper="Where customers and deliveries find you. Address and town are enough.">
      <SignupPrimaryButton
        variant="secondary"
        icon="locate-outline"
        label={locationCaptureLabel()}
        loading={capture.busy}
        onPress={capture.run}
      />
      <SignupTwoColumnRow enabled={canShowTwoColumns}>
        <SignupFormField label="Address" placeholder="Street, or a landmark near you" {...form.field('address')} />
        <SignupFormField label="Town/Area" placeholder="e.g. Adum, Kumasi" {...form.field('town')} />
      </SignupTwoColumnRow>
      {news && (
        <div key={news} ref={reveal}>
          <Banner tone={problem ? 'warning' : 'success'}>{news}</Banner>
        </div>
      )}
      {towns && (
        <div ref={reveal}>
          <SearchableSelect
            label="Nearest town"
            placeholder="Select a town"
            searchPlaceholder="Search towns"
            options={towns.map(({ name }) => ({ id: name, label: name }))}
            value={towns.find(({ latitude }) => latitude.toFixed(6) === form.values.latitude)?.name ?? null}
            onChange={location.chooseTown}
          />
        </div>
      )}
      {isExact ? (
        <>
          <Button
            variant="secondary"
            icon="search-outline"
            title="Find coordinates from address"
            loading={find.busy}
            onPress={find.run}
          />
          <SignupTwoColumnRow enabled>
            <SignupFormField label="Latitude" onBlur={location.applyTyped} {...form.field('latitude')} />
            <SignupFormField label="Longitude" onBlur={location.applyTyped} {...form.field('longitude')} />
          </SignupTwoColumnRow>
        </>
      ) : (
        <SignupLinkButton label="Set the exact coordinates" onPress={() => setExact(true)} />
      )}
    </SignupSection>
  );
}
