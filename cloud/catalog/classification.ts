// Guesses a product's category by the words of its name.
import { described } from '../core/call.ts';
import { requireText, textList } from '../core/input.ts';
import { atOutlet } from '../members/entries.ts';
import { classificationCalls } from './calls.ts';
import { LEAVES } from './taxonomy.ts';

/** What people call goods whose category has another name. */
const OTHER_WORDS: Record<string, string> = {
  'Soft drinks': 'cola soda fizzy lemonade',
  'Local drinks': 'sobolo asaana',
  Biscuits: 'crackers cookies wafers',
  Seasoning: 'cubes spice stock',
  Sweets: 'toffee candy chocolate gum',
  'Washing powder': 'detergent',
  Diapers: 'nappies',
};

/**
 * Only runs of three or more plain letters count, and one final s is dropped, so "Biscuits 500g"
 * gives just "biscuit". Names of goods and of categories must both pass through here: "glass"
 * becomes "glas", which does no harm as long as both sides are cut alike.
 */
const stemsOf = (text: string) => (text.toLowerCase().match(/[a-z]{3,}/g) ?? []).map((word) => word.replace(/s$/, ''));

/**
 * The place in the taxonomy is kept to settle ties, so equal guesses come out the same each time.
 */
const STEMMED_LEAVES = LEAVES.map(({ id, name }, place) => ({
  id,
  name,
  place,
  own: stemsOf(name),
  others: stemsOf(OTHER_WORDS[name] ?? ''),
}));

/** Worked out once: a large shop asks for all its products. */
const LEAVES_BY_STEM = Map.groupBy(
  STEMMED_LEAVES.flatMap((leaf) => [...leaf.own, ...leaf.others].map((stem) => ({ stem, leaf }))),
  ({ stem }) => stem,
);

/**
 * CROSS JOIN makes SQLite go through the asked ids first and look up each product, instead of
 * scanning the products. Ids of another business drop out without an error.
 */
const NAMES_SQL = `
  SELECT p.id, p.name FROM json_each(?) asked CROSS JOIN products p ON p.id = asked.value WHERE p.merchant_id = ?`;

function bestLeaf(productName: string) {
  const stems = new Set(stemsOf(productName));
  const isSaid = (stem: string) => stems.has(stem);
  // Two words of a name may lead to the same leaf; the set keeps it from being weighed twice.
  const named = new Set([...stems].flatMap((stem) => LEAVES_BY_STEM.get(stem)?.map(({ leaf }) => leaf) ?? []));
  const [best] = [...named]
    .map(({ own, others, ...leaf }) => {
      const hits = own.filter(isSaid).length;
      // A leaf's own words give up to 0.9, by the share of them that is said; a single other word
      // gives 0.7. With a leaf called "Soft drinks", the name "soft drink" scores 0.9, "orange
      // drink" 0.45 and "cola" 0.7. Equal scores go to the leaf with more of its own words said,
      // then to the earlier one.
      return { ...leaf, hits, confidence: Math.max((0.9 * hits) / own.length, others.some(isSaid) ? 0.7 : 0) };
    })
    .sort((a, b) => b.confidence - a.confidence || b.hits - a.hits || a.place - b.place);
  return best ?? null;
}

export const classificationRoutes = described(classificationCalls, {
  'POST /stores/:storeId/products/classification-suggestions': atOutlet('products:read', (call) => {
    const { cloud, body } = call;
    const { merchant_id } = call.actor.store;
    const products = body.product_ids
      ? cloud.db.all<{ id: string; name: string }>(NAMES_SQL, JSON.stringify(textList(body.product_ids)), merchant_id)
      : [{ id: null, name: requireText(body, 'product_name') }];
    // Products that no leaf fits are left out, so the answer can be shorter than the question and
    // has to be matched by product_id, not by position.
    const suggestions = products.flatMap(({ id: product_id, name }) => {
      const leaf = bestLeaf(name);
      if (!leaf) return [];
      const reason = `The name suggests ${leaf.name}.`;
      return { product_id, suggested_taxonomy_leaf_id: leaf.id, confidence: leaf.confidence, reason };
    });
    return { suggestions };
  }),

  'POST /stores/:storeId/products/taxonomy-match': atOutlet('products:read', (call) => {
    const leaf = bestLeaf(requireText(call.body, 'product_name'));
    const taxonomy_leaf_id = leaf?.id ?? null;
    return { taxonomy_leaf_id, match: leaf && { taxonomy_leaf_id, confidence: leaf.confidence } };
  }),
});
