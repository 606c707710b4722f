// Stand-in positions for a developer's machine, which often has none.
import { clamp } from '#lib/values.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { isDevEnvironment } from '#platform/version.ts';
/**
 * The position in this list is the number used in the address and in storage, counted from 0: 2 is
 * Kejetia. Reordering changes what a stored choice means.
 */
export const DEV_GPS_PRESETS = [
  { id: 'accra-independence', label: 'Accra — Independence Square', latitude: 5.550186, longitude: -0.217758 },
  { id: 'accra-airport-city', label: 'Accra — Airport City', latitude: 5.603717, longitude: -0.186964 },
  { id: 'kumasi-kejetia', label: 'Kumasi — Kejetia', latitude: 6.690881, longitude: -1.624429 },
  { id: 'tema-harbour', label: 'Tema — Harbour', latitude: 5.669818, longitude: -0.016573 },
] as const;

/**
 * Compared with the number of retries, so counts 0 and 1 return what the device gave, even if that
 * is null.
 */
export const DEV_GPS_FALLBACK_RETRY_COUNT = 2;

const STORAGE_KEY = 'vuno.pos.devGpsPreset';

/**
 * Brings any number into the list: 2.9 becomes 2, 9 becomes 3, −1 and NaN become 0.
 */
const clampIndex = (index: number): number =>
  Number.isFinite(index) ? clamp(Math.trunc(index), 0, DEV_GPS_PRESETS.length - 1) : 0;

/**
 * Null means that no number was given, which has to stay distinct from preset 0 for the fallbacks
 * to work.
 */
function parseIndex(text: string | null): number | null {
  const index = Number.parseInt(text ?? '', 10);
  return Number.isNaN(index) ? null : clampIndex(index);
}

/** `?devGps=2` in the address chooses a preset, and the choice is kept. */
export function getDevGpsPresetIndex(): number {
  const query = new URLSearchParams(globalThis.location?.search);
  const asked = parseIndex(query.get('devGps') ?? query.get('devGpsPreset'));
  try {
    // Stored after clamping, so `?devGps=9` is kept as "3".
    if (asked !== null) keyValueStorage.setItem(STORAGE_KEY, String(asked));
    // The address wins over the stored choice, and without either the first preset is used.
    return asked ?? parseIndex(keyValueStorage.getItem(STORAGE_KEY)) ?? 0;
  } catch {
    // A full or blocked storage only costs the memory of the choice.
    return asked ?? 0;
  }
}

export const getDevGpsPresetCoords = (index = getDevGpsPresetIndex()) =>
  DEV_GPS_PRESETS[clampIndex(index)] ?? DEV_GPS_PRESETS[0];

export function shouldUseDevGpsFallback(): boolean {
  // The dot in front lets one test cover a host and its subdomains: for `shop.test`, both
  // `shop.test` and `a.shop.test` match, but `myshop.test` does not.
  const host = `.${globalThis.location?.hostname ?? ''}`.toLowerCase();
  return !BUILD_SETTINGS.productionHosts.some((name) => host.endsWith(`.${name.toLowerCase()}`)) && isDevEnvironment();
}
