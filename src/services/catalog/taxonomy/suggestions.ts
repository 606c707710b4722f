// The categories that the cloud suggests for an outlet's products.
import { chunk } from '#lib/values.ts';
import { fetchClassificationSuggestions } from './classifier.ts';

export interface Suggestion {
  leafId: string;
  confidence: number;
  reason: string | null;
}

/** By product id; null where the cloud has none. */
export type Suggestions = Record<string, Suggestion | null>;

/** A slow line that drops then loses a few parts of the answer, not megabytes. */
const PRODUCTS_A_REQUEST = 500;
const REQUESTS_AT_ONCE = 4;

export async function suggestCategories(storeId: string, productIds: readonly string[]): Promise<Suggestions> {
  const suggestions: Suggestions = Object.fromEntries(productIds.map((id) => [id, null]));
  const parts = chunk(productIds, PRODUCTS_A_REQUEST).values();
  async function askForParts(): Promise<void> {
    for (const product_ids of parts) {
      for (const suggestion of await fetchClassificationSuggestions(storeId, { product_ids })) {
        const { product_id, confidence, reason } = suggestion;
        const leafId = suggestion.suggested_taxonomy_leaf_id ?? suggestion.suggested_subcategory_id;
        if (product_id && leafId) suggestions[product_id] = { leafId, confidence, reason };
      }
    }
  }
  await Promise.all(Array.from({ length: REQUESTS_AT_ONCE }, askForParts));
  return suggestions;
}
