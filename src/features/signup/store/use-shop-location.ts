/*
 * Finds the shop's coordinates and writes them into the store form. Positions from the device,
 * from the find button and from typing go through apply, which also looks up the place to adopt
 * its country and fill blank address fields. A town from the list and the lookup before sending
 * only write to the form. Where lookUp finds no point, it offers towns and says why. After a wait
 * the code reads the form through a ref, as the one it began with may be out of date.
 */
import { useRef, useState } from 'react';
import { locateShop, reverseGeocodeCoordinates } from '#platform/capabilities/geocoding.ts';
import { type Coordinates, captureCurrentCoordinates, parseCoordinateInput } from '#platform/capabilities/location.ts';
import { type Town, townsOf } from '#platform/capabilities/towns.ts';
import { addressOfPlace, adoptCountry, findSupportedCountry } from '#services/outlets/signup/answers.ts';
import type { Country } from '#services/settings/settings-service.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { type Form, showErrorToast, useAction } from '#ui/index.ts';
import { locationFailure } from '../country-select.tsx';
import type { StoreValues } from './store-form.ts';

const CHOOSE_TOWN = 'Choose the town nearest to you.';
const NOT_FOUND = `The map does not know this place. ${CHOOSE_TOWN}`;
const NO_MAP = `The map could not be reached. ${CHOOSE_TOWN}`;

/**
 * Positions are compared as this text, in the town list and in ensure, so each source has to write
 * the same six decimals.
 */
const textOf = ({ latitude, longitude }: Coordinates) => ({
  latitude: latitude.toFixed(6),
  longitude: longitude.toFixed(6),
});

/** The shop's position: from the device, from the address, from the nearest town, or typed. */
export function useShopLocation(form: Form<StoreValues>, countries: Country[] | undefined) {
  const [problem, setProblem] = useState<string>();
  // A toast would cover the button that comes next on a phone.
  const [success, setSuccess] = useState<string>();
  /** Offered once neither the address nor its town was found. */
  const [towns, setTowns] = useState<Town[]>();
  // The geocoder takes its time, and the user types on meanwhile.
  const latest = useRef({ form, countries });
  latest.current = { form, countries };
  // The last point given to apply, as 'latitude,longitude'. Typed 5.6 and -0.2 turn into
  // '5.600000' and '-0.200000', which read back as the same numbers, so leaving the field again
  // starts no second lookup.
  const applied = useRef('');
  /** The latitude that an address gave. Once that is corrected, it has to be looked up again. */
  const guess = useRef({ latitude: '', address: '' });

  // Sets both, so a new message of one kind clears the other, and an empty object clears both.
  function say(news: { problem?: string; success?: string }) {
    setProblem(news.problem);
    setSuccess(news.success);
  }

  async function apply(point: Coordinates, source: 'device' | 'address' | 'town' | 'manual') {
    say({});
    const { latitude, longitude } = point;
    applied.current = `${latitude},${longitude}`;
    form.set(textOf(point));
    const place = await reverseGeocodeCoordinates(latitude, longitude);
    const { countries, form: now } = latest.current;
    const { data, updateData } = useOnboardingStore.getState();
    const code = place.isoCountryCode;
    const country = findSupportedCountry(countries, code);
    // With the list loaded only a supported country is adopted. Without it the bare code is kept,
    // and only if none was chosen; the form's effect fills in the rest once the list is there.
    if (country) adoptCountry(country, 'GHS');
    else if (code && !countries && !data.countryCode) updateData({ countryCode: code });
    // Typed coordinates leave the address alone. The other sources fill only fields that are blank
    // by now, so what was typed during the lookup stays.
    if (source !== 'manual') {
      const { address, town } = addressOfPlace(place);
      if (address && !now.values.address.trim()) form.set({ address });
      if (town && !now.values.town.trim()) form.set({ town });
    }
    const where = country?.name ?? place.country;
    // A country can be called unsupported only once the list is known. The coordinates stay in the
    // form even then.
    if (code && countries && !country) showErrorToast(`${where ?? code} is not yet supported`);
    else if (source === 'address') say({ success: code ? 'Coordinates found from address' : 'Coordinates saved' });
    else say({ success: where ? `Location captured · ${where}` : 'Location captured!' });
  }

  // Both handlers go to one then, so the second hears only of a failed capture and not of an error
  // inside apply.
  const capture = useAction(() =>
    captureCurrentCoordinates().then(
      (point) => apply(point, 'device'),
      (error) => say({ problem: locationFailure(error) }),
    ),
  );

  /** Undefined where the user has to choose a town, and has been told so. */
  async function lookUp() {
    const { address, town } = latest.current.form.values;
    const { countryCode: code, countryName: name } = useOnboardingStore.getState().data;
    let reason = NOT_FOUND;
    try {
      const point = await locateShop(address, town, { code, name });
      if (point) return point;
    } catch (error) {
      console.warn('[StoreSetup] The address could not be looked up', error);
      reason = NO_MAP;
    }
    // Reached both when the map finds nothing and when it fails; only the reason differs. The
    // towns are loaded before the message that tells the user to choose one.
    setTowns(await townsOf(code));
    say({ problem: reason });
  }

  const find = useAction(async () => {
    const { address, town } = form.values;
    if (!address.trim()) return say({ problem: 'Type the address first.' });
    const point = await lookUp();
    if (!point) return;
    // The town-only warning has to come after apply, which ends with a success message that would
    // otherwise replace it.
    await apply(point, point.isTownOnly ? 'town' : 'address');
    if (point.isTownOnly)
      say({ problem: `The map does not know that address, so your store is placed in ${town.trim()}.` });
  });

  return {
    problem,
    success,
    towns,
    capture,
    find,
    chooseTown(name: string) {
      const town = towns?.find((candidate) => candidate.name === name);
      if (!town) return;
      // The list's coordinates are taken as they are, without asking the map. The town's name is
      // filled in only where that field is blank; otherwise the spread of false adds nothing.
      form.set({ ...textOf(town), ...(!form.values.town.trim() && { town: name }) });
      say({ success: `Your store is placed in ${name}.` });
    },
    applyTyped() {
      const latitude = parseCoordinateInput(form.values.latitude, 'latitude');
      const longitude = parseCoordinateInput(form.values.longitude, 'longitude');
      // Half-typed or unreadable coordinates are left for the form's own rules to report.
      if (latitude === null || longitude === null || applied.current === `${latitude},${longitude}`) return;
      void apply({ latitude, longitude }, 'manual');
    },
    /** Before the form is sent: an address is enough. False where a town has to be chosen first. */
    async ensure(): Promise<boolean> {
      const { latitude, longitude, ...typed } = latest.current.form.values;
      const address = `${typed.address}, ${typed.town}`;
      // If '4 Market Road, Ho' gave the latitude and the address is then corrected while that
      // latitude still stands, the point is looked up again. A latitude changed since then counts
      // as the user's own and is kept.
      const isOutdated = latitude === guess.current.latitude && address !== guess.current.address;
      // A missing address or town also returns true, so that the form is submitted and its rules
      // name the field.
      if (!typed.address.trim() || !typed.town.trim() || ((latitude.trim() || longitude.trim()) && !isOutdated))
        return true;
      const point = await lookUp();
      if (!point) return false;
      form.set(textOf(point));
      // Recorded only here, so a position from the device, the list or typing is not replaced just
      // because the address changes later.
      guess.current = { latitude: textOf(point).latitude, address };
      return true;
    },
  };
}

export type ShopLocation = ReturnType<typeof useShopLocation>;
