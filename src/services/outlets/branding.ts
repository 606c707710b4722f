/*
 * Prepares and uploads an outlet's pictures and records their addresses. One table gives each kind
 * its crop, size limits and column name; picking works by it and yields a local uri, and uploading
 * turns such a uri into a hosted url. Saving the urls to the store profile is a step of its own.
 * The caller carries the result from one step to the next, so an upload alone changes no profile.
 */
import { nowMs } from '#lib/time.ts';
import { showInfo } from '#platform/alerts.ts';
import { pickImageFromGallery } from '#platform/capabilities/pickers.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { cropImageToAspect } from '#platform/images/crop-image.ts';
import { optimiseImageAsset } from '#platform/images/prepare-image.ts';
import { uploadProductImage } from '#services/catalog/images/cdn-upload.ts';
import type { SelectedStore } from '#state/auth-store.ts';
import { saveStoreProfile } from './store-profile.ts';

/**
 * The const assertion keeps each aspect a fixed pair and each column a literal, not number[] and
 * string.
 */
export const STORE_BRANDING_CONFIG = {
  logo: {
    aspect: [1, 1],
    aspectLabel: '1:1 square',
    maxDimension: 512,
    targetSizeKB: 200,
    title: 'Store icon',
    hint: 'Square crop — shown as your store avatar on marketplace and receipts.',
    column: 'logo_url',
  },
  banner: {
    aspect: [16, 9],
    aspectLabel: '16:9 wide',
    maxDimension: 1600,
    targetSizeKB: 500,
    title: 'Storefront banner',
    hint: 'Wide crop — hero image on your marketplace storefront.',
    column: 'banner_image_url',
  },
  placeholder: {
    aspect: [1, 1],
    aspectLabel: '1:1 square',
    maxDimension: 800,
    targetSizeKB: 300,
    title: 'Product placeholder',
    hint: 'Square crop — fallback image when a product has no photo.',
    column: 'placeholder_image_url',
  },
} as const;

export type BrandingKind = keyof typeof STORE_BRANDING_CONFIG;

/** Null when nothing was picked. */
export async function pickStoreBrandingImage(
  kind: BrandingKind,
  source: 'library' | 'camera' = 'library',
): Promise<string | null> {
  // Ends with null like a cancelled pick, so callers need no extra case.
  if (source === 'camera') {
    showInfo('Camera unavailable', 'Use gallery upload on web, or open the mobile app to take a photo.');
    return null;
  }
  const picked = await pickImageFromGallery();
  if (!picked) return null;
  const { aspect, maxDimension, targetSizeKB } = STORE_BRANDING_CONFIG[kind];
  // Crop first, so that the size limits apply to the part that is kept.
  const cropped = await cropImageToAspect(picked, aspect);
  return (await optimiseImageAsset(cropped, { source: 'gallery', maxDimension, targetSizeKB })).uri;
}

export async function uploadStoreBrandingAsset(storeId: string, kind: BrandingKind, uri: string): Promise<string> {
  const { column, targetSizeKB } = STORE_BRANDING_CONFIG[kind];
  // The time in the name keeps a later picture of the same kind from reusing the earlier name.
  const { url } = await uploadProductImage(uri, {
    fileName: `${kind}-${storeId}-${nowMs()}.jpg`,
    folder: `${BUILD_SETTINGS.imageRootFolder}/stores/${storeId}`,
    tags: [`store:${storeId}`, `asset:${column}`],
    maxSizeKB: targetSizeKB,
  });
  return url;
}

/**
 * Both fields are sent each time, null included, so a caller that changes one picture passes the
 * present url of the other too.
 */
export const saveStoreBranding = (storeId: string, logo_url: string | null, banner_image_url: string | null) =>
  saveStoreProfile(storeId, { logo_url, banner_image_url });

/**
 * True without a store, and when either url is missing or empty.
 */
export const storeNeedsBranding = (store?: Pick<SelectedStore, 'logo_url' | 'banner_image_url'> | null): boolean =>
  !store?.logo_url || !store.banner_image_url;
