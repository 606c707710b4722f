// The pictures of a business, which its products share. They live in the cloud only.
import * as v from 'valibot';
import { getRow } from '#db/rows.ts';
import { attempt } from '#lib/attempt.ts';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath, withQuery } from '../cloud/api-request.ts';
import { checked, listOf, textOrNull } from '../cloud/reply.ts';

const MediaAsset = v.looseObject({
  id: v.string(),
  name: v.string(),
  image_url: textOrNull,
  thumbnail_url: textOrNull,
});

export type MediaAsset = v.InferOutput<typeof MediaAsset>;

type NewMediaAsset = Record<'name' | 'slug' | 'image_path' | 'imagekit_file_id' | 'image_url', string> & {
  thumbnail_url: string | null;
};

const atOutlet = (storeId?: string | null): Record<string, string> =>
  storeId ? { 'X-Store-Id': storeId, 'X-Tenant-Id': storeId } : {};

const libraryPath = (merchantId: string) => apiPath`/merchants/${merchantId}/media`;

export const slugifyMediaName = (text: string, fallback = 'image'): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 120) || fallback;

export async function resolveMerchantId(storeId: string | null | undefined): Promise<string | null> {
  const store = storeId
    ? await attempt('[product-media] resolveMerchantId failed', () => getRow('stores', storeId))
    : null;
  return store?.merchant_id ?? null;
}

export const listBusinessMedia = (
  merchantId: string,
  filter: { q?: string; limit?: number; storeId?: string | null },
  signal?: AbortSignal,
) =>
  checked(
    v.looseObject({ items: listOf(MediaAsset), next_cursor: textOrNull }),
    apiClient.get(
      withQuery(libraryPath(merchantId), { q: filter.q?.trim(), limit: filter.limit }),
      atOutlet(filter.storeId),
      { signal },
    ),
  );

export const createBusinessMedia = (merchantId: string, asset: NewMediaAsset, storeId?: string | null) =>
  checked(MediaAsset, apiClient.post(libraryPath(merchantId), asset, atOutlet(storeId)));

export const attachMediaToProduct = (
  productId: string,
  assetId: string,
  { confirmReuse = false, makePrimary = false } = {},
) =>
  apiClient.post(apiPath`/products/${productId}/images/from-media`, {
    media_asset_id: assetId,
    confirm_reuse: confirmReuse,
    make_primary: makePrimary,
  });
