/*
 * Turns coordinates into an address, and addresses into coordinates, by asking a geocoding server.
 * Queries go through `request`, which waits for the runtime configuration and throws on failure;
 * its callers decide what a failure means. The two plain lookups log it and answer with nulls,
 * while `locateShop` falls back to a town it knows and passes the failure on when it knows none.
 */
import { withTimeoutOr } from '#lib/async.ts';
import { asRecord, asRecords, firstNumber, firstText } from '#lib/values.ts';
import { findCloud } from '../api-base-url.ts';
import { BUILD_SETTINGS, getRuntimeConfig } from '../deployment.ts';
import { type Coordinates, roundCoordinate } from './location.ts';
import { findTown, townsOf } from './towns.ts';

const TIMEOUT_MS = 15_000;
/** Where there is an answer without the map. */
const PATIENCE_MS = 5000;
/**
 * Counted after trimming and joining: "Osu" has 3 characters and is not sent, while "Osu, GH" has
 * 7 and is.
 */
const SHORTEST_QUERY = 5;

export type GeocodedPlace = Record<
  'isoCountryCode' | 'street' | 'name' | 'district' | 'subregion' | 'city' | 'region' | 'country',
  string | null
>;

async function request(path: 'reverse' | 'search', query: Record<string, string>): Promise<unknown> {
  // This has to come first, as the configuration it loads may name the geocoder. Read earlier, the
  // setting could be missing and the built-in server would be asked.
  await findCloud();
  const geocoder = getRuntimeConfig().GEOCODER_URL || BUILD_SETTINGS.geocoderUrl;
  const response = await fetch(`${geocoder}/${path}?${new URLSearchParams(query)}`, {
    headers: { 'Accept-Language': 'en', 'User-Agent': 'vUno-POS-App/1.0' },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(`The geocoder answered ${response.status}`);
  return response.json();
}

/** An address is a convenience: any failure reads as no answer. */
const orNothing =
  (direction: 'reverse' | 'forward') =>
  (error: unknown): null => {
    console.warn(`[store-location] Nominatim ${direction} geocode failed:`, error);
    return null;
  };

export async function reverseGeocodeCoordinates(latitude: number, longitude: number): Promise<GeocodedPlace> {
  const place = { lat: String(latitude), lon: String(longitude), format: 'json' };
  const reply = await request('reverse', place).catch(orNothing('reverse'));
  const address = asRecord(asRecord(reply).address);
  return {
    isoCountryCode: firstText(address.country_code)?.toUpperCase() ?? null,
    street: firstText(address.road, address.pedestrian),
    name: firstText(address.building, address.house_number),
    district: firstText(address.city_district, address.district),
    subregion: firstText(address.suburb, address.neighbourhood),
    city: firstText(address.city, address.town, address.village),
    region: firstText(address.state, address.region),
    country: firstText(address.country),
  };
}

async function search(...parts: (string | null | undefined)[]): Promise<Coordinates | null> {
  // Blank parts become empty arrays, which `flatMap` drops, so no stray commas reach the query.
  const q = parts.flatMap((part) => part?.trim() || []).join(', ');
  if (q.length < SHORTEST_QUERY) return null;
  const [first] = asRecords(await request('search', { q, format: 'json', limit: '1' }));
  const latitude = firstNumber(first?.lat);
  const longitude = firstNumber(first?.lon);
  // Compared with null because 0 is a valid coordinate, on the equator or the Greenwich meridian.
  if (latitude === null || longitude === null) return null;
  return { latitude: roundCoordinate(latitude), longitude: roundCoordinate(longitude) };
}

export const forwardGeocodeAddress = (address: string, extra?: string | null): Promise<Coordinates | null> =>
  search(address, extra).catch(orNothing('forward'));

async function askMap(address: string, town: string, country?: string) {
  const exact = await search(address, town, country);
  // The second search runs only when the full address finds nothing and a town was given. A blank
  // town makes `point` an empty string, which ends as null.
  const point = exact ?? (town.trim() && (await search(town, country)));
  return point ? { ...point, isTownOnly: !exact } : null;
}

/**
 * Most shops stand at no address that a map knows, but in a town that it does. The larger towns are known without a map.
 * Null when the town is not known either; fails when, moreover, the map can't be asked.
 */
export async function locateShop(address: string, town: string, country: { code?: string; name?: string }) {
  const known = findTown(await townsOf(country.code), town);
  // Up to two requests of 15 seconds each may follow, so with a known town the wait is cut to 5
  // seconds below.
  const asked = askMap(address, town, country.name);
  if (!known) return asked;
  // The failure is caught before the timeout applies, so an error and a slow answer both lead to
  // the known town.
  const found = await withTimeoutOr(asked.catch(orNothing('forward')), PATIENCE_MS, null);
  return found ?? { latitude: known.latitude, longitude: known.longitude, isTownOnly: true };
}
