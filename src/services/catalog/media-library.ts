// The pictures of a business, which its products share. They live in the cloud only.
import * as v from 'valibot';
import type { WordOf } from '#db/schema/index.ts';
import { asRecord, asRecords } from '#lib/values.ts';
import { optimiseImageAsset } from '#platform/images/prepare-image.ts';
import { apiClient } from '../cloud/api-client.ts';
import { ApiError } from '../cloud/api-error.ts';
import { apiPath, withQuery } from '../cloud/api-request.ts';
import { checked, listOf, textOrNull } from '../cloud/reply.ts';
import { uploadProductImage } from './images/cdn-upload.ts';

/**
 * Only `id` and `name` must be there as strings. Fields that are not named here are let through,
 * so a reply with more in it still passes.
 */
const MediaAsset = v.looseObject({
  id: v.string(),
  name: v.string(),
  slug: textOrNull,
  status: textOrNull,
  image_path: textOrNull,
  image_url: textOrNull,
  thumbnail_url: textOrNull,
});

export type MediaAsset = v.InferOutput<typeof MediaAsset>;

/**
 * What the library stores of an uploaded file. Only the thumbnail may be null; the path, the file
 * id and the address must be known, so the upload has to come first.
 */
type NewMediaAsset = Record<'name' | 'slug' | 'image_path' | 'imagekit_file_id' | 'image_url', string> & {
  thumbnail_url: string | null;
  /** That of the form: what is corrected after a lost answer is then the same picture. */
  id?: string;
};

export const MEDIA_PAGE_SIZE = 60;

/** "all" sends no filter. */
type MediaStatus = 'all' | WordOf<'business_media_assets', 'status'>;

export interface MediaFilter {
  q?: string;
  status?: MediaStatus;
  limit?: number;
  /**
   * The `next_cursor` of the page before; left out for the first page.
   */
  cursor?: string;
  storeId?: string | null;
}

/**
 * Both headers carry the same outlet id. Without an outlet neither is sent, and the request speaks
 * for the business as a whole.
 */
const atOutlet = (storeId?: string | null): Record<string, string> =>
  storeId ? { 'X-Store-Id': storeId, 'X-Tenant-Id': storeId } : {};

const libraryPath = (merchantId: string) => apiPath`/merchants/${merchantId}/media`;

/**
 * Each run of other characters becomes one dash, and dashes at the ends go: "Red Soap 1.5L!" gives
 * "red-soap-1-5l". Letters outside a to z count as other characters, so a name without any Latin
 * letter or digit ends as the fallback.
 */
export const slugifyMediaName = (text: string, fallback = 'image'): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 120) || fallback;

/**
 * Fetches one page, and the reply is checked before it is returned. `signal` lets the caller drop
 * a search that is no longer wanted.
 */
export const listBusinessMedia = (merchantId: string, filter: MediaFilter, signal?: AbortSignal) =>
  checked(
    v.looseObject({ items: listOf(MediaAsset), next_cursor: textOrNull }),
    apiClient.get(
      withQuery(libraryPath(merchantId), {
        q: filter.q?.trim(),
        status: filter.status === 'all' ? null : filter.status,
        limit: filter.limit,
        cursor: filter.cursor,
      }),
      atOutlet(filter.storeId),
      { signal },
    ),
  );

export const createBusinessMedia = (merchantId: string, asset: NewMediaAsset, storeId?: string | null) =>
  checked(MediaAsset, apiClient.post(libraryPath(merchantId), asset, atOutlet(storeId)));

/**
 * Shrinks the picture, uploads the file, then enters it in the library. The order is fixed, as the
 * entry needs the path and id that the upload returns; when a step fails, the later ones do not
 * run and no entry is made.
 */
export async function addPictureToLibrary(
  merchantId: string,
  picture: { id: string; uri: string; name: string; slug: string },
  storeId?: string | null,
) {
  // The id comes from the caller, so trying again with the same one names the same picture.
  const { id, name, slug } = picture;
  const { uri } = await optimiseImageAsset(picture.uri, { source: 'gallery' });
  // The file name is made from `name` and not from `slug`, which goes to the library as given.
  const file = await uploadProductImage(uri, {
    fileName: `${slugifyMediaName(name)}.jpg`,
    tags: ['product-media', 'gallery'],
  });
  const stored = {
    image_path: file.path,
    imagekit_file_id: file.fileId,
    image_url: file.url,
    thumbnail_url: file.thumbnailUrl,
  };
  return createBusinessMedia(merchantId, { id, name, slug, ...stored }, storeId);
}

/**
 * Only the name and slug can change; the file behind the entry stays. Unlike creating, the reply
 * is passed on unchecked.
 */
export const updateBusinessMedia = (
  merchantId: string,
  mediaId: string,
  changes: { name?: string; slug?: string },
  storeId?: string | null,
) => apiClient.patch(libraryPath(merchantId) + apiPath`/${mediaId}`, changes, atOutlet(storeId));

export async function deleteBusinessMedia(merchantId: string, mediaId: string, storeId?: string | null): Promise<void> {
  // The undefined stands in the place of the request body, so that the headers land in the third
  // argument.
  await apiClient.delete(libraryPath(merchantId) + apiPath`/${mediaId}`, undefined, atOutlet(storeId));
}

/**
 * Status and code must both match. A 409 for another reason is thrown on as it came.
 */
const isReuseConflict = (error: unknown): error is ApiError =>
  error instanceof ApiError && error.statusCode === 409 && error.code === 'MEDIA_REUSE_CONFIRM_REQUIRED';

/**
 * Rebuilds the refusal so that a screen can list the products that use the picture. It is called
 * for reuse conflicts alone, hence the fixed 409.
 */
function withLinkedProducts({ message, errors, payload, reason }: ApiError): ApiError {
  const refusal = asRecord(payload);
  // The spread comes first, so the list in the form of records replaces the raw one while the
  // other fields of the payload stay.
  const linked = { ...refusal, linked_products: asRecords(refusal.linked_products) };
  return new ApiError(message || 'This image is already linked to another product', 409, errors, linked, reason);
}

/** Fails with the code MEDIA_REUSE_CONFIRM_REQUIRED and `linked_products` where others use the picture. */
export const attachMediaToProduct = (
  productId: string,
  assetId: string,
  { confirmReuse = false, makePrimary = false } = {},
) =>
  apiClient
    .post(apiPath`/products/${productId}/images/from-media`, {
      media_asset_id: assetId,
      confirm_reuse: confirmReuse,
      make_primary: makePrimary,
    })
    .catch((error) => {
      throw isReuseConflict(error) ? withLinkedProducts(error) : error;
    });
