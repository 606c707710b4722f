import { nowMs } from '#lib/time.ts';
import { pickImageFromGallery } from '#platform/capabilities/pickers.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { cropImageToAspect } from '#platform/images/crop-image.ts';
import { optimiseImageAsset } from '#platform/images/prepare-image.ts';
import { uploadProductImage } from '#services/catalog/images/cdn-upload.ts';

export const STORE_BRANDING_CONFIG = {
  logo: {
    aspect: [1, 1],
    aspectLabel: '1:1 square',
    maxDimension: 512,
    targetSizeKB: 200,
    hint: 'Square crop — shown as your store avatar on marketplace and receipts.',
    column: 'logo_url',
  },
  banner: {
    aspect: [16, 9],
    aspectLabel: '16:9 wide',
    maxDimension: 1600,
    targetSizeKB: 500,
    hint: 'Wide crop — hero image on your marketplace storefront.',
    column: 'banner_image_url',
  },
  placeholder: {
    aspect: [1, 1],
    aspectLabel: '1:1 square',
    maxDimension: 800,
    targetSizeKB: 300,
    hint: 'Square crop — fallback image when a product has no photo.',
    column: 'placeholder_image_url',
  },
} as const;

export type BrandingKind = keyof typeof STORE_BRANDING_CONFIG;

/** Null when nothing was picked. */
export async function pickStoreBrandingImage(kind: BrandingKind): Promise<string | null> {
  const picked = await pickImageFromGallery();
  if (!picked) return null;
  const { aspect, maxDimension, targetSizeKB } = STORE_BRANDING_CONFIG[kind];
  const cropped = await cropImageToAspect(picked, aspect);
  return (await optimiseImageAsset(cropped, { source: 'gallery', maxDimension, targetSizeKB })).uri;
}

export async function uploadStoreBrandingAsset(storeId: string, kind: BrandingKind, uri: string): Promise<string> {
  const { column, targetSizeKB } = STORE_BRANDING_CONFIG[kind];
  const { url } = await uploadProductImage(uri, {
    fileName: `${kind}-${storeId}-${nowMs()}.jpg`,
    folder: `${BUILD_SETTINGS.imageRootFolder}/stores/${storeId}`,
    tags: [`store:${storeId}`, `asset:${column}`],
    maxSizeKB: targetSizeKB,
  });
  return url;
}
