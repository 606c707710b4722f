/*
 * Turns a device fix and a customer's stored pin into a rounded distance, and that distance into
 * one of three badges with their texts. Null stands for an unknown distance throughout: a pin
 * without two numbers gives no distance, and no distance gives no badge rather than "away".
 */
import { haversineMeters } from '#lib/geo.ts';
import type { Coordinates } from '#platform/capabilities/location.ts';

export const GEOFENCE_ON_SITE_METERS = 80;
/** Further than this, the fix or the customer's pin is more likely wrong than the rep away. */
export const IMPLAUSIBLE_DISTANCE_METERS = 5000;

export type GeofenceBadge = 'on_site' | 'away' | 'inaccurate';

type Meters = number | null | undefined;

const INACCURATE = 'Location inaccurate';

export const GEOFENCE_PIN_HINT: Record<GeofenceBadge, string> = {
  on_site: 'On site',
  away: 'Not at shop',
  inaccurate: INACCURATE,
};

/** Both coordinates are numbers; text does not count. */
export const isFix = (point?: { latitude?: unknown; longitude?: unknown } | null): point is Coordinates =>
  Number.isFinite(point?.latitude) && Number.isFinite(point?.longitude);

/**
 * Zero is a number, so a pin at latitude 0 needs no seed, while a latitude kept as text does.
 */
export const customerNeedsGpsSeed = (latitude: unknown, longitude: unknown): boolean => !isFix({ latitude, longitude });

export function checkinDistanceMeters(fix: Coordinates, latitude: unknown, longitude: unknown): number | null {
  const pin = { latitude, longitude };
  return isFix(pin) ? Math.round(haversineMeters(fix, pin)) : null;
}

export function geofenceBadge(meters: Meters): GeofenceBadge | null {
  if (meters == null || !Number.isFinite(meters)) return null;
  if (meters > IMPLAUSIBLE_DISTANCE_METERS) return 'inaccurate';
  // Both limits belong to the nearer badge: 80 is on_site, 81 and 5000 are away, 5001 is
  // inaccurate.
  return meters <= GEOFENCE_ON_SITE_METERS ? 'on_site' : 'away';
}

export const geofenceSpokenLabel = (badge: GeofenceBadge): string =>
  badge === 'away' ? 'Away' : GEOFENCE_PIN_HINT[badge];
