// An outlet's products that have no category yet.
import { withLocalDb } from '#db/connection.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { chunk } from '#lib/values.ts';
import { updateProduct } from '../products/update-product.ts';
import type { TaxonomyLeaf } from './taxonomy-index.ts';

/** Short enough that a sale on the same device does not wait. */
const SAVED_AT_ONCE = 50;

/**
 * Takes the store id as its one parameter. Both queries build on it, so they agree on which
 * products belong to the outlet.
 */
const OF_OUTLET = 'FROM products p WHERE p.store_id = ? AND p.is_active = 1 AND p.deleted_at IS NULL';
const UNCLASSIFIED = `${OF_OUTLET} AND p.taxonomy_leaf_id IS NULL`;

/**
 * `total` counts all active products of the outlet, not just those without a category, so the two
 * together show how far the work has come.
 */
export const readUnclassifiedProducts = (storeId: string, db?: LocalDb) =>
  withLocalDb(async (db) => {
    const sql = `SELECT p.id, p.name ${UNCLASSIFIED} ORDER BY p.name ASC`;
    const [products, all] = await Promise.all([
      db.all<{ id: string; name: string }>(sql, [storeId]),
      db.first<{ total: number }>(`SELECT COUNT(*) AS total ${OF_OUTLET}`, [storeId]),
    ]);
    return { products, total: all?.total ?? 0 };
  }, db);

/**
 * Each group has its own transaction: 120 choices are saved as 50, 50 and 20. If the second group
 * fails, the first stays saved and the third is not tried.
 */
export async function classifyProducts(choices: readonly { id: string; subcategoryId: string }[]): Promise<void> {
  for (const some of chunk(choices, SAVED_AT_ONCE)) {
    await withDbTransaction(
      async (db) => {
        // One after another, as all updates share the transaction's connection.
        for (const choice of some) await updateProduct(choice, db);
      },
      { reason: 'product:classify' },
    );
  }
}

/** The last two steps of its path. */
export function shortLeafLabel(leaf: TaxonomyLeaf | undefined): string {
  // "Groceries / Drinks / Water" becomes "Drinks / Water". A leaf without a path shows its name,
  // and no leaf gives empty text.
  const steps = (leaf?.breadcrumb_path ?? '').split('/').flatMap((step) => step.trim() || []);
  return steps.slice(-2).join(' / ') || (leaf?.name ?? '');
}
