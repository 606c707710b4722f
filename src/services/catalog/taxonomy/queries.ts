import { cloudQuery } from '#services/cloud/query.ts';
import { fetchSubcategorySchema, getGlobalTaxonomyIndex } from './platform-catalog.ts';

export const taxonomyIndexQuery = cloudQuery({
  name: 'catalog/taxonomy-index',
  fetch: () => getGlobalTaxonomyIndex(),
});

export const specSchemaQuery = cloudQuery({
  name: 'catalog/spec-schema',
  fetch: ({ leafId }: { leafId: string }) => fetchSubcategorySchema(leafId),
});
