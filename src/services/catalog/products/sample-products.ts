/*
 * Asks the cloud to seed an outlet with sample goods and hands back its reply, read through
 * `Samples`. If the reply counts zero products, a built-in list of the same shape is returned
 * instead. A missing token or a failed request is logged and rethrown, so the built-in list does
 * not cover up an error.
 */
import * as v from 'valibot';
import { nowMs, toIso } from '#lib/time.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, listOf, numeric, textOrNull } from '#services/cloud/reply.ts';

/**
 * `looseObject` keeps the keys it does not name, so a product may carry more than these three
 * fields.
 */
const Samples = v.object({
  message: textOrNull,
  count: numeric,
  products: listOf(v.looseObject({ id: v.string(), name: v.string(), price_cents: numeric })),
});

type Samples = v.InferOutput<typeof Samples>;

/**
 * Prices are in cents: 350 is 3.50.
 */
const BUILT_IN: [name: string, description: string, category: string, priceCents: number, stock: number][] = [
  ['Sunfizz Cola 500ml', 'Refreshing soft drink', 'Beverages', 350, 50],
  ['Bread (Medium)', 'Fresh white bread', 'Bakery', 450, 30],
  ['Rice (1kg)', 'Premium jasmine rice', 'Grains', 1200, 25],
  ['Cooking Oil (1L)', 'Vegetable cooking oil', 'Cooking Essentials', 1800, 20],
  ['Tomatoes (1kg)', 'Fresh red tomatoes', 'Vegetables', 600, 40],
];

function builtInSamples(store_id: string): Samples {
  // One reading of the clock serves the ids and both timestamps. The index alone keeps the ids
  // apart, from `prod-<now>-1` to `prod-<now>-5`.
  const now = nowMs();
  const products = BUILT_IN.map(([name, description, category, price_cents, stock_quantity], index) => ({
    id: `prod-${now}-${index + 1}`,
    store_id,
    name,
    description,
    category,
    price_cents,
    stock_quantity,
    ...(index === 0 && { barcode: '2000000000015' }),
    created_at: toIso(now),
    updated_at: toIso(now),
  }));
  return { message: 'Using fallback sample products', count: products.length, products };
}

/** Goods to try a new outlet with. Nothing is written to the device here. */
export async function seedSampleProducts(storeId: string): Promise<Samples> {
  try {
    // Thrown inside the `try`, so this refusal is logged below like a failed request.
    if (!(await secureStorage.getAuthToken())) {
      console.warn('[productService] No auth token available');
      throw new ApiError('Not authenticated');
    }
    const samples = await checked(Samples, apiClient.post(apiPath`/stores/${storeId}/seed-products`, {}));
    if (samples.count !== 0) return samples;
    console.log('[productService] Using fallback hardcoded sample products...');
    return builtInSamples(storeId);
  } catch (error) {
    console.error('[productService] seedSampleProducts() FAILED ✗', error);
    throw error;
  }
}
