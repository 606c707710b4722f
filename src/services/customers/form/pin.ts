// A customer's pin on the map: when it is needed, and when it looks wrong.

import { haversineMeters } from '#lib/geo.ts';
import { numberText } from '#lib/quantity.ts';
import { firstNumber, firstText, statusWord } from '#lib/values.ts';
import { type Coordinates, LocationPermissionDeniedError } from '#platform/capabilities/location.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';

const SALES_REP_PIN_REQUIRED_MESSAGE = 'Pin this customer location before saving.';
/**
 * Measured from the town's centre, so it has to leave room for outskirts and nearby villages.
 */
const PIN_TOWN_WARN_METERS = 50_000;
const CUSTOMER_MAPS_URL_PREFIX = 'https://www.google.com/maps/search/?api=1&query=';

/**
 * Keys are lower case with single spaces, the form to which customerPinTownWarning brings the
 * typed town. A key written otherwise would never be found.
 */
const TOWN_CENTRES = new Map<string, [latitude: number, longitude: number]>([
  ['accra', [5.6037, -0.187]],
  ['tema', [5.6698, -0.0166]],
  ['madina', [5.6833, -0.1667]],
  ['kasoa', [5.5345, -0.4168]],
  ['kumasi', [6.6885, -1.6244]],
  ['obuasi', [6.2023, -1.6641]],
  ['tamale', [9.4008, -0.8393]],
  ['takoradi', [4.8986, -1.7554]],
  ['sekondi-takoradi', [4.9344, -1.7133]],
  ['sekondi', [4.9344, -1.7133]],
  ['cape coast', [5.1053, -1.2466]],
  ['koforidua', [6.0941, -0.2591]],
  ['ho', [6.6008, 0.4713]],
  ['sunyani', [7.3349, -2.3123]],
  ['techiman', [7.5833, -1.9333]],
  ['bolgatanga', [10.7856, -0.8514]],
  ['wa', [10.0607, -2.5019]],
  ['winneba', [5.3511, -0.6231]],
  ['nkawkaw', [6.5511, -0.7667]],
  ['tarkwa', [5.3018, -1.9931]],
  ['hohoe', [7.1519, 0.4736]],
  ['yendi', [9.4428, -0.0099]],
  ['dambai', [8.0667, 0.1833]],
  ['sefwi wiawso', [6.2, -2.4833]],
  ['nalerigu', [10.5273, -0.3698]],
  ['damongo', [9.0833, -1.8167]],
  ['goaso', [6.8036, -2.5172]],
]);

/**
 * Both values must be there and within the range of the globe, or there is no pin at all. The test
 * is against null, so 0 stays a valid latitude or longitude.
 */
export function optionalCustomerCoordinates(north: unknown, east: unknown): Coordinates | null {
  const [latitude, longitude] = [firstNumber(north), firstNumber(east)];
  if (latitude === null || longitude === null) return null;
  return Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180 ? { latitude, longitude } : null;
}

export const formatCustomerPinLabel = ({ latitude, longitude }: Coordinates): string =>
  `${latitude.toFixed(6)}, ${longitude.toFixed(6)}`;

export const customerGoogleMapsUrl = ({ latitude, longitude }: Coordinates): string =>
  `${CUSTOMER_MAPS_URL_PREFIX}${latitude},${longitude}`;

export const customerMapsAccessibilityLabel = (text: string): string => `Open in Google Maps, ${text}`;

/**
 * Both must hold: a sales rep outside field mode may save without a pin, and so may any other role
 * in field mode.
 */
export const customerPinRequiredForCreate = (role: string | null, fieldMode: boolean): boolean =>
  fieldMode && isSalesRepJob(role);

/**
 * Either text will do, as it still says where the customer is to be found.
 */
export const canSaveCustomerWithoutPin = (address: string, town: string): boolean => firstText(address, town) !== null;

export const missingRequiredCustomerPin = (required: boolean, pin: Coordinates | null): string | null =>
  required && !pin ? SALES_REP_PIN_REQUIRED_MESSAGE : null;

export const customerLocationHint = (required: boolean): string =>
  required
    ? 'Required. Pin this shop so visits can show On site / Away.'
    : 'Optional. Town and address still save if you skip or decline.';

/** Null for an optional pin, which is skipped without a word. */
export function customerPinCaptureErrorMessage(required: boolean, error: unknown): string | null {
  // The pin may be left out, so failing to get one needs no message.
  if (!required) return null;
  return error instanceof LocationPermissionDeniedError
    ? 'Allow location access so you can pin this customer.'
    : 'Could not get GPS. Try again before saving.';
}

/**
 * A plain rectangle with its edges included, not the real border, so a spot just across a land
 * border can still pass.
 */
const isInsideGhana = ({ latitude, longitude }: Coordinates): boolean =>
  latitude >= 4.5 && latitude <= 11.3 && longitude >= -3.4 && longitude <= 1.4;

/**
 * Looks at the country first and the town second, and gives one warning at most. It returns a text
 * and blocks nothing itself.
 */
export function customerPinTownWarning(town: string, pin: Coordinates | null, { checkGhanaBounds = true } = {}) {
  if (!pin) return null;
  if (checkGhanaBounds && !isInsideGhana(pin)) {
    return 'This pin is outside Ghana. Check you are at the customer before saving, or clear the pin.';
  }
  // Takes what stands before the first comma and squeezes its spaces: "Cape  Coast, Central
  // Region" is looked up as "cape coast".
  const centre = TOWN_CENTRES.get(statusWord(town.split(',')[0]).replace(/\s+/g, ' '));
  // A town that isn't in the list counts as 0 metres away, so it gives no warning.
  const meters = centre ? haversineMeters(pin, { latitude: centre[0], longitude: centre[1] }) : 0;
  // Exactly 50 km still passes. A pin in Kumasi for a customer of Cape Coast is about 181 km off
  // and is reported.
  if (meters <= PIN_TOWN_WARN_METERS) return null;
  const km = numberText(Math.round(meters / 1000));
  // Shows the town as it was typed, region included, not the key it was looked up by.
  return `This pin is about ${km} km from ${town.trim()}. Check the town or the pin before saving.`;
}
