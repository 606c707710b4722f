/*
 * Reads the device's position from the browser, asks leave for it and parses coordinates typed by
 * hand. The browser's callbacks become a promise that yields rounded degrees or rejects with one
 * of two error classes, and `requestLocationPermission` relies on that split to tell a refusal
 * from other failures. `captureWithBrowserGeolocation` does not check for the desktop host itself;
 * the two functions that call on the device's own geolocation do.
 */
import { UserError } from '#lib/user-error.ts';
import { isDesktopHost } from '../runtime.ts';

export interface Coordinates {
  latitude: number;
  longitude: number;
}

export interface CapturedCoordinates extends Coordinates {
  /** In metres. */
  accuracy: number | null;
}

export class LocationPermissionDeniedError extends UserError {
  override name = 'LocationPermissionDeniedError';
  constructor() {
    super('Location permission denied');
  }
}

export class LocationCaptureError extends UserError {
  override name = 'LocationCaptureError';
  constructor(message?: string) {
    // An empty message, which browsers may send, also gets the default text; `??` would keep it
    // empty.
    super(message || 'Unable to capture location');
  }
}

const PERMISSION_DENIED = 1;
const DESKTOP_HELP = 'The desktop app cannot detect its location.';
const ALLOW = 'Allow location in your browser when prompted.';
const ON_COMPUTER = 'On Windows or macOS, also enable Location in system settings if detection fails.';
const ON_PHONE = "If it was refused before, allow it for this site in your phone's browser settings.";

const browserHelp = (): string =>
  `${ALLOW} ${/Android|iPhone|iPad|Mobile/.test(globalThis.navigator?.userAgent ?? '') ? ON_PHONE : ON_COMPUTER}`;

export const locationCaptureLabel = (): string => 'Use my location';
export const locationDetectLabel = (): string => 'Detect from my location';

/** The desktop host refuses geolocation. */
const canCaptureLocation = (): boolean => !isDesktopHost() && Boolean(globalThis.navigator?.geolocation);

export const locationPermissionHelpText = (): string => (isDesktopHost() ? DESKTOP_HELP : browserHelp());

/**
 * Six decimals are about 11 centimetres of latitude: 5.6037168 becomes 5.603717.
 */
export const roundCoordinate = (degrees: number): number => Number(degrees.toFixed(6));

export function captureWithBrowserGeolocation(
  geolocation: Pick<Geolocation, 'getCurrentPosition'>,
  options: PositionOptions = {},
): Promise<CapturedCoordinates> {
  return new Promise((resolve, reject) =>
    geolocation.getCurrentPosition(
      ({ coords }) =>
        resolve({
          latitude: roundCoordinate(coords.latitude),
          longitude: roundCoordinate(coords.longitude),
          accuracy: coords.accuracy ?? null,
        }),
      ({ code, message }) =>
        reject(code === PERMISSION_DENIED ? new LocationPermissionDeniedError() : new LocationCaptureError(message)),
      { enableHighAccuracy: false, timeout: 20_000, maximumAge: 60_000, ...options },
    ),
  );
}

export async function captureCurrentCoordinates(options?: PositionOptions): Promise<CapturedCoordinates> {
  if (!canCaptureLocation()) throw new LocationCaptureError(isDesktopHost() ? DESKTOP_HELP : undefined);
  return captureWithBrowserGeolocation(navigator.geolocation, options);
}

/** A browser asks only when a position is wanted. This wants any that it has at hand, so it waits for the person alone. */
export async function requestLocationPermission(): Promise<boolean> {
  if (!canCaptureLocation()) return false;
  // With no stored position the timeout of 0 fails at once with a capture error, and that still
  // counts as permitted. Only a refusal gives false.
  return captureCurrentCoordinates({ maximumAge: Number.POSITIVE_INFINITY, timeout: 0 }).then(
    () => true,
    (error) => !(error instanceof LocationPermissionDeniedError),
  );
}

/** The number at the start of the text, or null when there is none or it lies off the globe. Some write 5,6037. */
export function parseCoordinateInput(text: string, axis: keyof Coordinates): number | null {
  // A comma becomes a point only between digits and only after the first run of them, so "5,6037"
  // gives 5.6037 while the comma in "5.6037,-0.187" stays and ends the number.
  const degrees = Number.parseFloat(text.replace(/^(\D*\d+),(?=\d)/, '$1.'));
  // Text without a number gives NaN, which fails the comparison and so ends as null too.
  return Math.abs(degrees) <= (axis === 'latitude' ? 90 : 180) ? degrees : null;
}
