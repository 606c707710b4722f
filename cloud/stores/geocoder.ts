// Plays the public geocoder with a few known places, so that setting up an outlet needs no internet.
import { described, open } from '../core/call.ts';
import { geocoderCalls } from './calls.ts';

const GHANA = { country_code: 'gh', country: 'Ghana' };
/**
 * Carries the country along, so that a search for "Kumasi, Ghana" knows both of its parts.
 */
const KUMASI = { ...GHANA, city: 'Kumasi', state: 'Ashanti Region' };
const ACCRA = { ...GHANA, city: 'Accra', state: 'Greater Accra Region' };

/**
 * The order counts: a search takes the first match, so "Kumasi" gives the place in Adum. Each
 * value in an address is also a name that the search knows.
 */
const PLACES: { lat: number; lon: number; address: Record<string, string> }[] = [
  { lat: 6.6916, lon: -1.6244, address: { ...KUMASI, road: 'Prempeh II Street', suburb: 'Adum' } },
  { lat: 6.7004, lon: -1.6372, address: { ...KUMASI, road: 'Bantama High Street', suburb: 'Bantama' } },
  { lat: 6.7361, lon: -1.6115, address: { ...KUMASI, road: 'Mampong Road', suburb: 'Tafo' } },
  { lat: 5.556, lon: -0.1823, address: { ...ACCRA, road: 'Oxford Street', suburb: 'Osu' } },
  { lat: 5.6685, lon: -0.1657, address: { ...ACCRA, road: 'Market Road', suburb: 'Madina' } },
  { lat: 9.4008, lon: -0.8393, address: { ...GHANA, city: 'Tamale', state: 'Northern Region' } },
  { lat: 4.8982, lon: -1.7603, address: { ...GHANA, city: 'Takoradi', state: 'Western Region' } },
  { lat: 6.4541, lon: 3.3947, address: { country_code: 'ng', country: 'Nigeria', city: 'Lagos' } },
  { lat: 5.32, lon: -4.0161, address: { country_code: 'ci', country: "Côte d'Ivoire", city: 'Abidjan' } },
  { lat: 6.1304, lon: 1.2158, address: { country_code: 'tg', country: 'Togo', city: 'Lomé' } },
  { lat: -1.2864, lon: 36.8172, address: { country_code: 'ke', country: 'Kenya', city: 'Nairobi' } },
];

export const geocoderRoutes = described(geocoderCalls, {
  'GET /geocoder/reverse': open(({ query }) => {
    // Distance is in plain degrees, which is enough for ranking. From 6.70, -1.63 Adum is about
    // 0.0101 away and Bantama 0.0072, so Bantama answers.
    const away = ({ lat, lon }: { lat: number; lon: number }) =>
      Math.hypot(lat - Number(query.lat), lon - Number(query.lon));
    // Sorting a copy keeps PLACES in the order that the search relies on. There is no limit on
    // distance, so a point far from them all still gets the nearest address.
    return { address: PLACES.toSorted((a, b) => away(a) - away(b))[0]?.address };
  }),

  'GET /geocoder/search': open(({ query }) => {
    // As a real one does, it finds nothing where it does not know each part.
    const parts = (query.q?.toLowerCase() ?? '').split(',').map((part) => part.trim());
    // The part must contain a whole name, not the reverse: "12 Oxford Street" is known, but
    // "Ashanti" alone is not, as the name is "Ashanti Region". An empty query contains no name and
    // finds nothing.
    const knows = (address: Record<string, string>) =>
      parts.every((part) => Object.values(address).some((name) => part.includes(name.toLowerCase())));
    const place = PLACES.find(({ address }) => knows(address));
    return place ? [{ lat: String(place.lat), lon: String(place.lon) }] : [];
  }),
});
