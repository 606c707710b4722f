// Where the rep stands, as fast as it can be had: a fix of the last minute, then the device's last, then a fresh one.
import { singleFlight, withTimeoutOr } from '#lib/async.ts';
import { MINUTE_MS, msSince, nowMs, SECOND_MS } from '#lib/time.ts';
import {
  type Coordinates,
  captureCurrentCoordinates,
  requestLocationPermission,
} from '#platform/capabilities/location.ts';
import { FieldError, hasFieldCode } from '../field-error.ts';
import { DEV_GPS_FALLBACK_RETRY_COUNT, getDevGpsPresetCoords, shouldUseDevGpsFallback } from './dev-gps.ts';
import { isFix } from './geofence.ts';

const MAX_AGE_MS = MINUTE_MS;
const ROUGH_FROM_METERS = 100;
const LAST_KNOWN_TIMEOUT_MS = 1.5 * SECOND_MS;
const FRESH_TIMEOUT_MS = 12 * SECOND_MS;
/** A browser's question that nobody answers stays open for ever. */
const PERMISSION_TIMEOUT_MS = 30 * SECOND_MS;

export const GPS_REQUIRED_CODE = 'GPS_REQUIRED';

const NO_FIX = 'Could not get a GPS fix. Turn on location, allow it for this site, and try again under open sky.';

export interface Fix extends Coordinates {
  /** In metres, where the device tells it. */
  accuracy?: number;
}

type Position = (Partial<Coordinates> & { accuracy?: number | null }) | null;

/** Good enough to say that a rep was out, but not where a shop stands. */
export const isRough = (position?: Position): boolean => (position?.accuracy ?? 0) > ROUGH_FROM_METERS;

interface LocationSource {
  requestPermission(): Promise<boolean>;
  lastKnownPosition(): Promise<Position>;
  currentPosition(timeoutMs: number): Promise<Position>;
}

const DEVICE: LocationSource = {
  requestPermission: requestLocationPermission,
  lastKnownPosition: () => captureCurrentCoordinates({ maximumAge: MAX_AGE_MS, timeout: 0 }),
  currentPosition: (timeout) => captureCurrentCoordinates({ maximumAge: 0, timeout }),
};

let last: { fix: Fix; at: number } | null = null;

function toFix(position?: Position): Fix | null {
  if (!isFix(position)) return null;
  const { latitude, longitude, accuracy } = position as Fix;
  return accuracy ? { latitude, longitude, accuracy } : { latitude, longitude };
}

function remember(fix: Fix | null): Fix | null {
  if (fix) last = { fix, at: nowMs() };
  return fix;
}

/** Null for a failure as for a time-out: the caller decides what a missing fix means. */
const within = <T>(ms: number, ask: () => Promise<T>): Promise<T | null> =>
  withTimeoutOr(Promise.resolve().then(ask), ms, null).catch(() => null);

const captureFreshFix = async (source: LocationSource, timeoutMs = FRESH_TIMEOUT_MS) =>
  remember(toFix(await within(timeoutMs, () => source.currentPosition(timeoutMs))));

const sharedFreshFix = singleFlight(() => captureFreshFix(DEVICE));

/** Never throws. With options it stands apart: it uses no remembered fix and shares no request. */
export async function captureCoords(options?: Partial<LocationSource> & { timeoutMs?: number }) {
  const source = { ...DEVICE, ...options };
  if (!(await within(PERMISSION_TIMEOUT_MS, source.requestPermission))) return null;
  if (!options && last && msSince(last.at) <= MAX_AGE_MS) return last.fix;

  const known = await within(LAST_KNOWN_TIMEOUT_MS, source.lastKnownPosition);
  const fix = isRough(known) ? null : toFix(known);
  if (fix) return options ? fix : remember(fix);
  return options ? captureFreshFix(source, options.timeoutMs) : sharedFreshFix();
}

/** In a development build, a preset stands in from the third try on. */
export async function captureVisitCoords(
  _storeId: string,
  capture: () => Promise<Fix | null>,
  retryCount = 0,
): Promise<Fix | null> {
  const fix = await capture();
  if (fix || retryCount < DEV_GPS_FALLBACK_RETRY_COUNT || !shouldUseDevGpsFallback()) return fix;
  return toFix(getDevGpsPresetCoords());
}

export interface FixChoice {
  /** Given, even as null, nothing is captured. */
  coords?: Fix | null;
  captureGps?: boolean;
  /** How often the user has tapped Retry. */
  devGpsRetryCount?: number;
}

export async function chooseFix(storeId: string, choice: FixChoice): Promise<Fix | null> {
  if (choice.coords !== undefined) return toFix(choice.coords);
  return choice.captureGps === false ? null : captureVisitCoords(storeId, captureCoords, choice.devGpsRetryCount);
}

export function requireBeginCoords(fix: Fix | null | undefined, message = NO_FIX): Fix {
  if (!isFix(fix)) throw new FieldError(GPS_REQUIRED_CODE, message);
  return fix;
}

export const isGpsRequired = (error: unknown): boolean => hasFieldCode(error, GPS_REQUIRED_CODE);
