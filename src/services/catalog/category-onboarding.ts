// Whether an outlet has been through sorting its goods. Only this device keeps it.
import { withLocalDb } from '#db/connection.ts';
import { getRow, updateRow, upsertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { isCatalogListingMode, LEGACY_SELLABLE_SQL, SELLABLE_LISTING_SQL } from './listing-mode.ts';

export const FIRST_PRODUCT_NEEDED = 'Add at least one product before your first sale.';

type Settings = Row<'store_settings'>;

/**
 * COUNT over a column skips nulls, so `classified` is the number of products that have a taxonomy
 * leaf.
 */
const COUNTS_SQL = 'SELECT COUNT(*) AS total, COUNT(p.taxonomy_leaf_id) AS classified FROM';

/**
 * Reads and writes in one transaction, so `changes` decides on the row as it stands. Null from it
 * means that nothing is written, not even `updated_at`. The first `created_at` is kept, and an
 * outlet without settings gets its row here.
 */
function record(store_id: string, changes: (now: string, before: Settings | null) => Partial<Settings> | null) {
  return withDbTransaction(async (db) => {
    const [now, before] = [nowIso(), await getRow('store_settings', store_id, db)];
    const columns = changes(now, before);
    if (!columns) return;
    const times = { created_at: before?.created_at ?? now, updated_at: now };
    await upsertRow('store_settings', { store_id, ...columns, ...times }, db);
  });
}

/**
 * In listing mode the outlet's listings are counted, otherwise the products themselves. Both
 * conditions are given the outlet's id as their one parameter, so a change to either must keep
 * that.
 */
async function countProducts(db: LocalDb, storeId: string) {
  const sql = (await isCatalogListingMode(db, storeId))
    ? `${COUNTS_SQL} store_products sp JOIN products p ON p.id = sp.product_id WHERE ${SELLABLE_LISTING_SQL}`
    : `${COUNTS_SQL} products p WHERE ${LEGACY_SELLABLE_SQL}`;
  const { total = 0, classified = 0 } = (await db.first<{ total: number; classified: number }>(sql, [storeId])) ?? {};
  return { total, classified, unclassified: total - classified };
}

const getProductCounts = (storeId: string, db?: LocalDb) => withLocalDb((db) => countProducts(db, storeId), db);

/**
 * An outlet without a settings row reads as not visited, not completed and not skipped. It can
 * then sell only if it has a product; a setup that was completed or skipped allows it even with
 * none.
 */
async function getStatus(storeId: string, db?: LocalDb) {
  const settings = await getRow('store_settings', storeId, db);
  const { total, classified, unclassified } = await getProductCounts(storeId, db);
  const labels = await withLocalDb(
    (db) =>
      db.first<{ count: number }>(
        'SELECT COUNT(*) AS count FROM product_categories WHERE store_id = ? AND is_active = 1',
        [storeId],
      ),
    db,
  );
  const firstInventoryVisitAt = settings?.first_inventory_visit_at || null;
  const categorySetupCompletedAt = settings?.category_setup_completed_at || null;
  const categorySetupSkipped = settings?.category_setup_skipped === 1;
  return {
    hasVisitedInventory: firstInventoryVisitAt !== null,
    firstInventoryVisitAt,
    categorySetupCompleted: categorySetupCompletedAt !== null,
    categorySetupCompletedAt,
    categorySetupSkipped,
    totalProductCount: total,
    classifiedProductCount: classified,
    unclassifiedProductCount: unclassified,
    shelfLabelCount: labels?.count ?? 0,
    canSell: categorySetupSkipped || categorySetupCompletedAt !== null || total > 0,
    canAddProducts: true,
    shouldShowSetupPrompt: false,
  };
}

/**
 * Also clears the skipped mark, so that the two do not stand together.
 */
const markSetupCompleted = (storeId: string) =>
  record(storeId, (now) => ({ category_setup_completed_at: now, category_setup_skipped: 0 }));

const canStoreSell = async (storeId: string) => (await getStatus(storeId)).canSell;

export const categoryOnboardingService = {
  getProductCounts,
  getStatus,
  markSetupCompleted,
  canStoreSell,

  // Only the first visit is noted; later ones return null, and the row stays untouched.
  recordInventoryVisit: (storeId: string) =>
    record(storeId, (now, before) => (before?.first_inventory_visit_at ? null : { first_inventory_visit_at: now })),

  markSetupSkipped: (storeId: string) => record(storeId, () => ({ category_setup_skipped: 1 })),

  // Clears the completed time as well, so `canSell` depends on the product count again. It updates
  // the row directly, without going through `record`.
  async resetSkippedStatus(storeId: string): Promise<void> {
    const cleared = { category_setup_skipped: 0, category_setup_completed_at: null, updated_at: nowIso() };
    await updateRow('store_settings', storeId, cleared);
  },

  shouldPromptSetup: async (storeId: string) => (await getStatus(storeId)).shouldShowSetupPrompt,

  // Null means that the outlet can sell and there is nothing to tell.
  getSetupRequiredMessage: async (storeId: string) => ((await canStoreSell(storeId)) ? null : FIRST_PRODUCT_NEEDED),

  // One classified product is enough: 1 of 40 marks the setup completed. A setup that is already
  // completed keeps its date. After the write the status is read again, so the caller gets the new
  // one.
  async autoDetectAndUpdateStatus(storeId: string) {
    const status = await getStatus(storeId);
    if (status.classifiedProductCount === 0 || status.categorySetupCompleted) return status;
    await markSetupCompleted(storeId);
    return getStatus(storeId);
  },
};
