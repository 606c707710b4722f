// Offered to callers to come: pictures and their cache, picked files, this device and its version.
import { firstText } from '#lib/values.ts';
import { API_BASE_URL } from './api-base-url.ts';
import { BUILD_SETTINGS } from './deployment.ts';
import { DeviceLabelRequiredError, getDeviceIdentity } from './device-identity.ts';
import { CDN_CACHE_MAX_ENTRIES } from './images/cdn-cache.ts';
import { isHttpUrl } from './images/image-paths.ts';
import { showErrorToast, showInfoToast, showSuccessToast, showWarningToast } from './toast.ts';
import { APP_VERSION, BUILD_NUMBER, FULL_VERSION_STRING, isDevEnvironment } from './version.ts';

export const isImageKitHost = (hostname: string): boolean => /imagekit/i.test(hostname);

export const isImageKitUrl = (url: string): boolean => isImageKitHost(URL.parse(url)?.hostname ?? url);

/** Not a part of a file, not an opaque answer, and not the sign-in page of a hotspot. */
export const shouldCacheCdnResponse = ({ status, type, headers }: Response): boolean =>
  status === 200 && (type === 'cors' || type === 'basic') && !/text\/html/i.test(headers.get('content-type') ?? '');

/** The oldest go first. */
export const cdnKeysToEvict = <Key>(keys: readonly Key[], limit = CDN_CACHE_MAX_ENTRIES): Key[] =>
  keys.slice(0, Math.max(0, keys.length - limit));

/** A picture's place on the CDN, with a leading slash. */
export function normalizeImagePath(value: string | null | undefined): string | null {
  const text = firstText(value);
  if (!text) return null;
  const url = isHttpUrl(text) ? URL.parse(text) : null;
  const path = url ? url.pathname + url.search : text;
  return path.startsWith('/') ? path : `/${path}`;
}

export const normalisePath = normalizeImagePath;

export function buildImageUrl(value: string | null | undefined, baseUrl?: string | null): string | null {
  if (value && isHttpUrl(value)) return value;
  const path = normalizeImagePath(value);
  return path && (baseUrl ?? '').replace(/\/$/, '') + path;
}

export const buildCdnUrl = (path: string | null | undefined): string | null =>
  buildImageUrl(path, BUILD_SETTINGS.imageCdnUrl || `${API_BASE_URL}/media/files`);

/** 1.31.6 gives 13106. Release comparisons use a wider scale of their own; never mix the two. */
export function getNumericVersion(version: string = APP_VERSION): number {
  const [major = 0, minor = 0, patch = 0] = version.split('.').map((piece) => Number(piece) || 0);
  return major * 10_000 + minor * 100 + patch;
}

export const NUMERIC_VERSION = getNumericVersion();

export const getVersionComponents = () => ({
  isDev: isDevEnvironment(),
  version: APP_VERSION,
  buildNumber: BUILD_NUMBER,
  fullLabel: FULL_VERSION_STRING,
});

export async function requireLabeledDeviceId(): Promise<string> {
  const { deviceId } = await getDeviceIdentity();
  if (!deviceId) throw new DeviceLabelRequiredError();
  return deviceId;
}

const TYPED_TOASTS = new Map([
  ['✓', showSuccessToast],
  ['✗', showErrorToast],
  ['ℹ', showInfoToast],
  ['⚠', showWarningToast],
]);

/** A leading ✓, ✗, ℹ or ⚠ names the type and is not shown. */
export function showToast(message: string, options?: Parameters<typeof showInfoToast>[1]): void {
  const show = TYPED_TOASTS.get(message.charAt(0));
  if (show) show(message.replace(/^.\uFE0F?\s*/, ''), options);
  else showInfoToast(message, options);
}

export { forwardGeocodeAddress } from './capabilities/geocoding.ts';
export { readDocumentPickerBytes } from './capabilities/pickers.ts';

export { getCachedStoragePersistence } from './storage-persistence.ts';
