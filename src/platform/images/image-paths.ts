import { firstText } from '#lib/values.ts';
import { API_BASE_URL } from '../api-base-url.ts';
import { BUILD_SETTINGS } from '../deployment.ts';

type Path = string | null | undefined;

/** Begins the reference of a photo whose bytes wait in the database. */
export const KEPT_PHOTO_PREFIX = 'asset:kept-photo:';

export const isHttpUrl = (value: string): boolean => /^https?:\/\//i.test(value);

/** A picture's place on the CDN, with a leading slash. */
export function normalizeImagePath(value: Path): string | null {
  const text = firstText(value);
  if (!text) return null;
  const url = isHttpUrl(text) ? URL.parse(text) : null;
  const path = url ? url.pathname + url.search : text;
  return path.startsWith('/') ? path : `/${path}`;
}

/** @public */
export const normalisePath = normalizeImagePath;

export function buildImageUrl(value: Path, baseUrl?: string | null): string | null {
  if (value && isHttpUrl(value)) return value;
  const path = normalizeImagePath(value);
  return path && (baseUrl ?? '').replace(/\/$/, '') + path;
}

/** @public */
export const buildCdnUrl = (path: Path): string | null =>
  buildImageUrl(path, BUILD_SETTINGS.imageCdnUrl || `${API_BASE_URL}/media/files`);

/** The reference of a photo that has not reached the CDN and can be shown from the device; else null. */
export function pendingLocalImagePath(value: Path): string | null {
  const text = firstText(value);
  return text && /^(file|content|ph|asset|blob|data):/i.test(text) ? text : null;
}
