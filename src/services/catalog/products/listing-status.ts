// Whether a product is on sale.
import { withLocalDb } from '#db/connection.ts';
import { getRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { LOCAL_BEFORE } from '#services/outbox/edit-payload.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { hasPending } from '#services/outbox/queries.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { activeStoreId } from '#state/auth-store.ts';
import { isCatalogListingMode } from '../listing-mode.ts';
import { queueProductEdit } from '../sync-payloads.ts';

/** A listing that is there keeps its price and its marketplace switch. */
export async function writeListing(db: LocalDb, storeId: string, productId: string, isActive: boolean): Promise<void> {
  await db.run(
    `INSERT INTO store_products (store_id, product_id, is_active, updated_at) VALUES (?, ?, ?, ?)
     ON CONFLICT (store_id, product_id) DO UPDATE
       SET is_active = excluded.is_active, version = version + 1, updated_at = excluded.updated_at`,
    [storeId, productId, isActive, nowIso()],
  );
}

function queueListing(db: LocalDb, store_id: string, product_id: string, is_active: boolean) {
  const payload = { store_id, product_id, is_active, updated_at: nowIso(), [LOCAL_BEFORE]: { is_active: !is_active } };
  return enqueue(
    { entityType: 'store_products', entityId: `${store_id}:${product_id}`, operation: 'update', payload },
    db,
  );
}

/** Lists or hides the product at one outlet, by default the open one. The other outlets go on as they were. */
export async function toggleActiveStatus(productId: string, isActive: boolean, storeId?: string | null): Promise<void> {
  await assertCanMutateOffline();
  await withDbTransaction(
    async (db) => {
      const product = await getRow('products', productId, db);
      const outlet = storeId || activeStoreId() || product?.store_id;
      if (!product || product.deleted_at || !outlet) throw new UserError('Product not found');
      const byListing = await isCatalogListingMode(db, outlet);
      // A listing sells nothing while the product itself is switched off.
      if (!byListing || (isActive && product.is_active !== 1)) {
        const changes = { is_active: Number(isActive), updated_at: nowIso() };
        await updateRow('products', productId, changes, db);
        await queueProductEdit(product, changes, db);
      }
      if (byListing) {
        await writeListing(db, outlet, productId, isActive);
        await queueListing(db, outlet, productId, isActive);
      }
      requestSync(db);
    },
    { reason: 'product:status' },
  );
}

/** Whether the outlet's catalog has goods: an outlet that lists none of them has nothing to sell. */
export const hasCatalogProducts = async (storeId: string, db?: LocalDb): Promise<boolean> =>
  Boolean(
    await withLocalDb(
      (db) =>
        db.first(
          `SELECT 1 FROM products p JOIN stores s ON s.catalog_id = p.catalog_id
       WHERE s.id = ? AND p.deleted_at IS NULL AND p.is_active = 1 AND p.is_demo = 0 LIMIT 1`,
          [storeId],
        ),
      db,
    ),
  );

async function unlistOnCloud(storeId: string, productId: string): Promise<boolean> {
  // An older change of the listing that still waits would undo this one.
  if (await hasPending('store_products', `${storeId}:${productId}`)) return false;
  try {
    await apiClient.delete(withQuery(apiPath`/products/${productId}`, { store_id: storeId }));
    return true;
  } catch (error) {
    console.warn('[productService] Unlist queued for sync:', error);
    return false;
  }
}

/** Takes the product off an outlet, by default its own. False when the device doesn't know the product. */
export async function unlistProduct(productId: string, storeId?: string | null): Promise<boolean> {
  const product = await getRow('products', productId);
  const outlet = storeId || product?.store_id;
  if (!product || !outlet) return false;
  // Asked first, so that the row and its outbox entry can be written together.
  const isKnownToCloud = await unlistOnCloud(outlet, productId);
  await withDbTransaction(
    async (db) => {
      if (await isCatalogListingMode(db, outlet)) await writeListing(db, outlet, productId, false);
      else await updateRow('products', productId, { is_active: 0, updated_at: nowIso() }, db);
      if (!isKnownToCloud) await queueListing(db, outlet, productId, false);
      requestSync(db);
    },
    { reason: 'product:unlist' },
  );
  return true;
}

// The cloud has made these changes already, so nothing is queued.

const writeActive = (is_active: number) => async (db: LocalDb, productId?: string | null) => {
  if (productId) await updateRow('products', productId, { is_active }, db);
};

export const writeListActivatedProductLocal = writeActive(1);
export const writeListDeactivatedProductLocal = writeActive(0);

const announced = (write: ReturnType<typeof writeActive>, reason: string) => async (productId?: string | null) => {
  if (productId) await withDbTransaction((db) => write(db, productId), { reason });
};

export const applyListActivatedProductLocally = announced(writeListActivatedProductLocal, 'product:list-activate');
export const applyListDeactivatedProductLocally = announced(
  writeListDeactivatedProductLocal,
  'product:list-deactivate',
);
