/*
 * Gives pages their category data as cloud queries over the platform catalog. The index and schema
 * queries accept saved data, while the classify query forces everything anew and has its own
 * reading for offline.
 */
import { cloudQuery } from '#services/cloud/query.ts';
import {
  fetchPlatformCategories,
  fetchSubcategorySchema,
  getChannelTaxonomyIndex,
  getGlobalTaxonomyIndex,
} from './platform-catalog.ts';

export const taxonomyIndexQuery = cloudQuery({
  name: 'catalog/taxonomy-index',
  fetch: () => getGlobalTaxonomyIndex(),
});

export const specSchemaQuery = cloudQuery({
  name: 'catalog/spec-schema',
  fetch: ({ leafId }: { leafId: string }) => fetchSubcategorySchema(leafId),
});

/**
 * The channels must come first, as their ids decide which leaves to ask for; those requests then
 * run side by side, and one failure fails the whole read. Unforced, lists that were never saved
 * are still requested.
 */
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
