import { asRecord, asRecords, firstNumber, firstText } from '#lib/values.ts';
import { BUILD_SETTINGS, getRuntimeConfig } from '../deployment.ts';
import { type Coordinates, roundCoordinate } from './location.ts';

const TIMEOUT_MS = 15_000;
const SHORTEST_QUERY = 5;

export type GeocodedPlace = Record<
  'isoCountryCode' | 'street' | 'name' | 'district' | 'subregion' | 'city' | 'region' | 'country',
  string | null
>;

/** An address is a convenience: any failure reads as no answer. */
async function ask(direction: 'reverse' | 'forward', query: Record<string, string>): Promise<unknown> {
  const path = direction === 'reverse' ? 'reverse' : 'search';
  const geocoder = getRuntimeConfig().GEOCODER_URL || BUILD_SETTINGS.geocoderUrl;
  try {
    const response = await fetch(`${geocoder}/${path}?${new URLSearchParams(query)}`, {
      headers: { 'Accept-Language': 'en', 'User-Agent': 'vUno-POS-App/1.0' },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    return response.ok ? await response.json() : null;
  } catch (error) {
    console.warn(`[store-location] Nominatim ${direction} geocode failed:`, error);
    return null;
  }
}

export async function reverseGeocodeCoordinates(latitude: number, longitude: number): Promise<GeocodedPlace> {
  const reply = await ask('reverse', { lat: String(latitude), lon: String(longitude), format: 'json' });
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

export async function forwardGeocodeAddress(address: string, extra?: string | null): Promise<Coordinates | null> {
  const q = [address.trim(), extra?.trim()].filter(Boolean).join(', ');
  if (q.length < SHORTEST_QUERY) return null;
  const [first] = asRecords(await ask('forward', { q, format: 'json', limit: '1' }));
  const latitude = firstNumber(first?.lat);
  const longitude = firstNumber(first?.lon);
  if (latitude === null || longitude === null) return null;
  return { latitude: roundCoordinate(latitude), longitude: roundCoordinate(longitude) };
}
