// How many pictures stand side by side in the gallery. One stored number serves wide and narrow windows.
import { attemptSync } from '#lib/attempt.ts';
import { clamp, firstNumber } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';

const GALLERY_COLUMNS_STORAGE_KEY = 'product-media-gallery-columns';

export const galleryColumnRange = (wide: boolean) =>
  wide ? { min: 2, max: 12, default: 10 } : { min: 1, max: 3, default: 2 };

/**
 * Takes whatever the storage gave. With no number in it the default of that width applies, and
 * rounding comes before the limits: 7.6 is 8 in a wide window and 3 in a narrow one.
 */
export function clampGalleryColumns(value: unknown, wide: boolean): number {
  const range = galleryColumnRange(wide);
  return clamp(Math.round(firstNumber(value) ?? range.default), range.min, range.max);
}

export const loadGalleryColumns = (wide: boolean): number =>
  clampGalleryColumns(
    attemptSync('[product-media] Could not read the columns:', () =>
      keyValueStorage.getItem(GALLERY_COLUMNS_STORAGE_KEY),
    ),
    wide,
  );

/**
 * Kept as given, without a range check. The limits are applied on loading, so 10 chosen in a wide
 * window shows as 3 in a narrow one.
 */
export const saveGalleryColumns = (count: number): void =>
  void attemptSync('[product-media] Could not keep the columns:', () =>
    keyValueStorage.setItem(GALLERY_COLUMNS_STORAGE_KEY, String(count)),
  );
