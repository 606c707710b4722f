/*
 * Reads marketplace campaigns and their products for one store, and sets or removes a product's
 * discount in a campaign. Each call names the store, and replies that carry data are checked
 * against the schemas here before callers see them. The exported types are inferred from those
 * schemas, so a schema change reaches the callers too.
 */
import * as v from 'valibot';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { checked, flag, listOf, numeric, textOrNull } from '#services/cloud/reply.ts';

/**
 * Loose, so fields not named here are kept. A missing or null date becomes an empty string, which
 * callers have to expect.
 */
const Campaign = v.looseObject({
  id: v.string(),
  title: v.string(),
  type: v.string(),
  start_date: v.nullish(v.string(), ''),
  end_date: v.nullish(v.string(), ''),
  min_discount_percentage: numeric,
  max_discount_percentage: numeric,
  is_active: flag,
});

const PromoSubscription = v.looseObject({ discount_percentage: numeric, status: textOrNull });

/**
 * A null or absent `subscription` is accepted, so callers have to handle a product without one.
 */
const PromotionProductRow = v.looseObject({
  id: v.string(),
  name: v.string(),
  sku: textOrNull,
  price_cents: numeric,
  image_url: textOrNull,
  image_thumbnail_url: textOrNull,
  subscription: v.nullish(PromoSubscription),
});

export type Campaign = v.InferOutput<typeof Campaign>;
export type PromoSubscription = v.InferOutput<typeof PromoSubscription>;
export type PromotionProductRow = v.InferOutput<typeof PromotionProductRow>;

export interface CampaignScope {
  storeId: string;
  campaignId: string;
}

const productsPath = (campaignId: string) => apiPath`/marketplace-promotions/campaigns/${campaignId}/products`;

export async function listCampaigns({ storeId }: { storeId: string }, signal?: AbortSignal) {
  // Not awaited here: `checked` gets the pending call and deals with its result.
  const sent = apiClient.get(withQuery('/marketplace-promotions/campaigns', { store_id: storeId }), {}, { signal });
  return (await checked(v.looseObject({ campaigns: listOf(Campaign) }), sent)).campaigns;
}

export async function listCampaignProducts({ storeId, campaignId }: CampaignScope, signal?: AbortSignal) {
  const sent = apiClient.get(withQuery(productsPath(campaignId), { store_id: storeId }), {}, { signal });
  return (await checked(v.looseObject({ products: listOf(PromotionProductRow) }), sent)).products;
}

/** Opts the product in, or changes its discount. `shown` is the one that stood there before. */
export async function saveOptIn(
  { storeId, campaignId }: CampaignScope,
  productId: string,
  discount: number,
  shown?: number | null,
) {
  // Leaving `shown` out sends no `loaded` value, while null states that no discount stood there.
  // The two must not be mixed up.
  const sent = apiClient.put(productsPath(campaignId) + apiPath`/${productId}`, {
    store_id: storeId,
    discount_percentage: discount,
    loaded: shown === undefined ? undefined : { discount_percentage: shown },
  });
  return (await checked(v.looseObject({ subscription: PromoSubscription }), sent)).subscription;
}

/**
 * The store goes in the query, and the reply is not read; a failed call rejects.
 */
export async function removeOptIn({ storeId, campaignId }: CampaignScope, productId: string): Promise<void> {
  await apiClient.delete(withQuery(productsPath(campaignId) + apiPath`/${productId}`, { store_id: storeId }));
}
