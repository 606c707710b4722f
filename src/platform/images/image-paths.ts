import { firstText } from '#lib/values.ts';

type Path = string | null | undefined;

/** Begins the reference of a photo whose bytes wait in the database. */
export const KEPT_PHOTO_PREFIX = 'asset:kept-photo:';

export const isHttpUrl = (value: string): boolean => /^https?:\/\//i.test(value);

/** The reference of a photo that has not reached the CDN and can be shown from the device; else null. */
export function pendingLocalImagePath(value: Path): string | null {
  const text = firstText(value);
  return text && /^(file|content|ph|asset|blob|data):/i.test(text) ? text : null;
}
