// Suggests a category from nothing but a product's name. The cloud is asked only when the device is unsure.
import * as v from 'valibot';
import { debounce } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, listOf, numeric, textOrNull } from '#services/cloud/reply.ts';
import { type ProductNameHints, parseProductNameHints, wordsOf } from './name-hints.ts';
import { getGlobalTaxonomyIndex } from './platform-catalog.ts';
import { type ChannelTaxonomyIndex, parseBreadcrumbPath, type TaxonomyLeaf } from './taxonomy-index.ts';

/**
 * Scores run from 0 to 1. Search lists a leaf only above 0.15, a local suggestion needs at least
 * 0.2, and from 0.5 on the cloud is not asked.
 */
const WORTH_LISTING = 0.15;
const WORTH_SUGGESTING = 0.2;
const SURE_ENOUGH = 0.5;
const TYPING_PAUSE_MS = 600;

export interface TaxonomyMatch {
  leafId: string;
  leaf: TaxonomyLeaf;
  /** 0 to 1. */
  confidence: number;
  source: 'local' | 'api' | 'ai';
  breadcrumbSegments: string[];
}

/**
 * A missing or null confidence becomes 0, which `classifyProductName` treats as no suggestion at
 * all.
 */
const Suggestions = v.object({
  suggestions: listOf(
    v.looseObject({
      ...v.entriesFromList(['product_id', 'suggested_taxonomy_leaf_id', 'suggested_subcategory_id'], textOrNull),
      confidence: v.nullish(numeric, 0),
      reason: textOrNull,
    }),
  ),
});

/**
 * The id may stand beside `match` or inside it; `askMatcher` prefers the inner one.
 */
const Matched = v.object({
  taxonomy_leaf_id: textOrNull,
  match: v.nullish(v.object({ taxonomy_leaf_id: textOrNull, confidence: v.nullish(numeric, 0) })),
});

const matchOf = (leaf: TaxonomyLeaf, confidence: number, source: TaxonomyMatch['source']): TaxonomyMatch => ({
  leafId: leaf.id,
  leaf,
  confidence,
  source,
  breadcrumbSegments: parseBreadcrumbPath(leaf.breadcrumb_path),
});

/**
 * Adds the share of the name's words found in the leaf's text to fixed bonuses, capped at 1.
 * `name` must already be in lower case, as `bonus` lowers only the part it looks for. For "spring
 * water 500ml" and the leaf "Water" under "Groceries / Drinks / Water", one word of three gives
 * 0.33, the leaf's name 0.35 and the last step of its path 0.2, so about 0.88.
 */
function scoreLeaf(leaf: TaxonomyLeaf, name: string, hints: ProductNameHints): number {
  const text = [leaf.name, leaf.breadcrumb_path, leaf.slug].join(' ').toLowerCase();
  // A word that the name repeats counts once, in the share and in the total.
  const tokens = [...new Set(hints.tokens)];
  if (tokens.length === 0 || wordsOf(text).length === 0) return 0;
  // An empty part must earn nothing: every string contains the empty one, so a leaf without a name
  // would otherwise gain points on any product.
  const bonus = (points: number, whole: string, part?: string | null) =>
    part && whole.includes(part.toLowerCase()) ? points : 0;
  const score =
    tokens.filter((token) => text.includes(token)).length / tokens.length +
    bonus(0.35, name, leaf.name) +
    bonus(0.2, name, parseBreadcrumbPath(leaf.breadcrumb_path).at(-1)) +
    bonus(0.15, text, hints.sizeText) +
    bonus(0.1, text, hints.packagingHint);
  return Math.min(1, score);
}

/** Best first; equal scores keep the index's order. */
function rankLeaves(index: ChannelTaxonomyIndex, name: string) {
  const [lowered, hints] = [name.trim().toLowerCase(), parseProductNameHints(name)];
  return index.leaves
    .map((leaf) => ({ leaf, score: scoreLeaf(leaf, lowered, hints) }))
    .sort((a, b) => b.score - a.score);
}

/**
 * Null when the index has no leaves or when even the best one scores below 0.2.
 */
export function classifyProductNameLocally(index: ChannelTaxonomyIndex, name: string): TaxonomyMatch | null {
  const [best] = rankLeaves(index, name);
  return best && best.score >= WORTH_SUGGESTING ? matchOf(best.leaf, best.score, 'local') : null;
}

/**
 * A blank query has no words, so each leaf scores 0 and the list is empty.
 */
export const searchChannelLeaves = (index: ChannelTaxonomyIndex, query: string, limit = 8): TaxonomyLeaf[] =>
  rankLeaves(index, query)
    .filter(({ score }) => score > WORTH_LISTING)
    .slice(0, limit)
    .map(({ leaf }) => leaf);

/**
 * Takes either one typed name or a batch of saved products. Failures reach the caller:
 * `classifyProductName` absorbs them, `suggestCategories` lets them through.
 */
export async function fetchClassificationSuggestions(
  storeId: string,
  about: { product_name: string } | { product_ids: string[] },
) {
  const reply = apiClient.post(apiPath`/stores/${storeId}/products/classification-suggestions`, about);
  return (await checked(Suggestions, reply)).suggestions;
}

/** Every channel is searched, whatever the scope. */
export async function classifyProductName(
  _scope: string | null | undefined,
  name: string,
  { allowApi = true, storeId }: { allowApi?: boolean; storeId?: string | null } = {},
): Promise<TaxonomyMatch | null> {
  // Not wrapped in `attempt`: if no leaves are saved and the fetch fails, the whole call rejects.
  // Null means that the fetched list was empty.
  const index = await getGlobalTaxonomyIndex();
  if (!index) return null;
  const local = classifyProductNameLocally(index, name);
  const product_name = name.trim();
  // A local match of 0.4 still goes to the cloud, one of 0.5 does not. Without a store, or with
  // fewer than three characters, the weak match or null is the answer.
  if ((local?.confidence ?? 0) >= SURE_ENOUGH || !allowApi || !storeId || product_name.length < 3) return local;

  const ask = () => fetchClassificationSuggestions(storeId, { product_name });
  const [first] = (await attempt('[platform-catalog] No suggestion from the cloud:', ask)) ?? [];
  // The subcategory id counts only when the leaf id is null. An id that the device's index lacks
  // finds nothing, and the local match stands.
  const leaf = index.leaves.find(
    ({ id }) => id === (first?.suggested_taxonomy_leaf_id ?? first?.suggested_subcategory_id),
  );
  // A usable answer from the cloud replaces the local match even when its confidence is lower.
  return first && leaf && first.confidence > 0 ? matchOf(leaf, first.confidence, 'api') : local;
}

/**
 * Without a `match` the result is null, even if the reply has an id beside it. A leaf that is not
 * in the index gives null too, because callers need the whole leaf and not just its id.
 */
async function askMatcher(storeId: string, name: string): Promise<TaxonomyMatch | null> {
  const reply = apiClient.post(apiPath`/stores/${storeId}/products/taxonomy-match`, { product_name: name.trim() });
  const { match, taxonomy_leaf_id } = await checked(Matched, reply);
  if (!match) return null;
  const leafId = match.taxonomy_leaf_id ?? taxonomy_leaf_id;
  const leaf = (await getGlobalTaxonomyIndex())?.leaves.find(({ id }) => id === leafId);
  return leaf ? matchOf(leaf, match.confidence, 'ai') : null;
}

/** Asks the cloud's slower matcher once typing pauses. A request that is already out still calls back. */
export const scheduleAiTaxonomyFallback = debounce(
  async (_scope: string | null, storeId: string, name: string, onMatch: (match: TaxonomyMatch | null) => void) =>
    onMatch((await attempt('[platform-catalog] No match from the cloud:', () => askMatcher(storeId, name))) ?? null),
  TYPING_PAUSE_MS,
);

export const cancelAiTaxonomyFallback = scheduleAiTaxonomyFallback.cancel;
