import { attempt } from '#lib/attempt.ts';
import { chunk } from '#lib/values.ts';
import { cloudQuery } from '#services/cloud/query.ts';
import { fetchClassificationSuggestions } from './classifier.ts';
import {
  fetchPlatformCategories,
  fetchSubcategorySchema,
  getChannelTaxonomyIndex,
  getGlobalTaxonomyIndex,
} from './platform-catalog.ts';
import { readUnclassifiedIds } from './unclassified.ts';

export const taxonomyIndexQuery = cloudQuery({
  name: 'catalog/taxonomy-index',
  fetch: () => getGlobalTaxonomyIndex(),
});

export const specSchemaQuery = cloudQuery({
  name: 'catalog/spec-schema',
  fetch: ({ leafId }: { leafId: string }) => fetchSubcategorySchema(leafId),
});

async function readLeaves(force: boolean) {
  const [channels, all] = await Promise.all([fetchPlatformCategories(force), getGlobalTaxonomyIndex(force)]);
  const indexes = channels.map(async ({ id }) => [id, await getChannelTaxonomyIndex(id, force)] as const);
  return { channels, all, byChannel: Object.fromEntries(await Promise.all(indexes)) };
}

export const classifyLeavesQuery = cloudQuery({
  name: 'catalog/classify-leaves',
  fetch: () => readLeaves(true),
  offline: () => readLeaves(false),
  failure: 'Could not load products for classification.',
});

/** A slow line that drops then loses a few parts of the answer, not megabytes. */
const PRODUCTS_A_REQUEST = 500;
const REQUESTS_AT_ONCE = 4;

/** By product id. Without suggestions the products can still be classified by hand. */
export const classificationSuggestionsQuery = cloudQuery({
  name: 'catalog/classify-suggestions',
  async fetch({ storeId }: { storeId: string }, signal) {
    const ids = await readUnclassifiedIds(storeId);
    const suggestions: Awaited<ReturnType<typeof fetchClassificationSuggestions>> = [];
    const parts = chunk(ids, PRODUCTS_A_REQUEST).values();
    const askForParts = () =>
      attempt('[ClassifyProducts] suggestions failed', async () => {
        for (const product_ids of parts) {
          if (signal.aborted) return;
          suggestions.push(...(await fetchClassificationSuggestions(storeId, { product_ids })));
        }
      });
    await Promise.all(Array.from({ length: REQUESTS_AT_ONCE }, askForParts));
    return Object.fromEntries(
      suggestions.flatMap(({ product_id, confidence, reason, ...named }) => {
        const leafId = named.suggested_taxonomy_leaf_id ?? named.suggested_subcategory_id;
        return product_id && leafId ? [[product_id, { leafId, confidence, reason }] as const] : [];
      }),
    );
  },
});
