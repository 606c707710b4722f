// Goods to try an outlet with, and the way to be rid of them.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { sleep } from '#lib/async.ts';
import { SECOND_MS } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { isCatalogListingMode } from '#services/catalog/listing-mode.ts';
import { seedSampleProducts } from '#services/catalog/products/sample-products.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { getOrCreateDefaultCustomer } from '#services/customers/walk-in.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { deleteSamples } from './clear.ts';
import { insertSamples } from './seed.ts';

const TAG = '[DemoDataService]';

/**
 * Runs the work in one labelled transaction. A failure is logged under the operation's name and
 * thrown on, so callers still have to handle it.
 */
async function change<T>(operation: string, label: string, work: (db: LocalDb) => Promise<T>): Promise<T> {
  try {
    return await withDbTransaction(work, { label });
  } catch (error) {
    console.error(`${TAG} ${operation}() FAILED ✗`, error);
    throw error;
  }
}

/**
 * The text after FROM comes from the caller and must use the store id as its one bound value. A
 * connection passed in is handed on, so the count can be part of the caller's work.
 */
async function count(sql: string, storeId: string, db?: LocalDb): Promise<number> {
  return (
    (await withLocalDb((db) => db.first<{ n: number }>(`SELECT COUNT(*) AS n FROM ${sql}`, [storeId]), db))?.n ?? 0
  );
}

/**
 * Combines the flags in store_settings with a count of the sample rows that are present now.
 * Without a settings row the store counts as neither seeded nor cleared.
 */
async function getDemoDataStatus(storeId: string, db?: LocalDb) {
  const settings = await getRow('store_settings', storeId, db);
  // Rows marked as deleted do not count, so samples removed by a sync are gone for the status as
  // well.
  const samplesIn = (table: string) =>
    count(`${table} WHERE store_id = ? AND is_demo = 1 AND deleted_at IS NULL`, storeId, db);
  return {
    hasBeenSeeded: Boolean(settings?.demo_data_seeded_at),
    seededAt: settings?.demo_data_seeded_at || null,
    hasBeenCleared: settings?.demo_data_cleared === 1,
    demoProductCount: await samplesIn('products'),
    demoCustomerCount: await samplesIn('customers'),
    demoCategoryCount: await samplesIn('product_categories'),
  };
}

async function ensureDefaultCustomer(storeId: string): Promise<void> {
  console.log(`${TAG} Ensuring default customer exists...`);
  await getOrCreateDefaultCustomer(storeId);
  console.log(`${TAG} Default customer check complete`);
}

/**
 * The result says who has to tell the cloud: true if the server has wiped its samples, false if
 * the local deletes must be queued. Being offline is one of the failures that end in false.
 */
async function wipeOnServer(storeId: string): Promise<boolean> {
  try {
    await apiClient.delete(apiPath`/stores/${storeId}/sample-data`);
    return true;
  } catch (error) {
    // The queued deletes would be refused as well, after the rows had gone from here.
    if (hasApiStatus(error, 403)) throw error;
    console.warn(`${TAG} Server-side wipe failed, falling back to local wipe + sync`, error);
    return false;
  }
}

const seedDemoData = (storeId: string): Promise<void> =>
  change('seedDemoData', `demo:seed:${storeId}`, (db) => insertSamples(storeId, db));

export const demoDataService = {
  seedDemoData,
  getDemoDataStatus,
  ensureDefaultCustomer,

  async clearDemoData(storeId: string) {
    // The server is asked before the local transaction opens, so a refusal with 403 ends the
    // method while the local rows are still untouched.
    const tellCloud = !(await wipeOnServer(storeId));
    const result = await change('clearDemoData', `demo:clear:${storeId}`, (db) =>
      deleteSamples(storeId, { tellCloud }, db),
    );
    // The seeded customer is a default one and may just have been deleted, so the store is given a
    // default customer again once the transaction is done.
    await ensureDefaultCustomer(storeId);
    return result;
  },

  async shouldShowClearDemoButton(storeId: string, db?: LocalDb): Promise<boolean> {
    const status = await getDemoDataStatus(storeId, db);
    // After seeding this is 7 + 1 + 3 = 11 and the button shows. Once the store is marked as
    // cleared, the count no longer matters.
    const remaining = status.demoProductCount + status.demoCustomerCount + status.demoCategoryCount;
    return status.hasBeenSeeded && !status.hasBeenCleared && remaining > 0;
  },

  /** Samples are for an outlet that sells nothing yet; among real goods they would be rung up by mistake. */
  async sellsNothing(storeId: string, db?: LocalDb): Promise<boolean> {
    // Either condition makes a product count as sold: it belongs to the store, or the store has an
    // active listing for it. The numbered parameter lets one bound store id serve both places.
    const sold = `products p WHERE deleted_at IS NULL AND (store_id = ?1
      OR EXISTS (SELECT 1 FROM store_products sp WHERE sp.store_id = ?1 AND sp.product_id = p.id AND sp.is_active = 1))`;
    return (await count(sold, storeId, db)) === 0;
  },

  /** An outlet that sells from listings shows only what the cloud lists, so there the cloud makes the samples. */
  async addSamples(storeId: string): Promise<void> {
    // Outside listing mode the samples are written straight into the local database, and no sync
    // is waited for.
    if (!(await withLocalDb((db) => isCatalogListingMode(db, storeId)))) return seedDemoData(storeId);
    await seedSampleProducts(storeId);
    // A sync that was already running may have asked before the samples were made.
    for (let triesLeft = 5; triesLeft > 0; triesLeft--) {
      // Each try syncs, looks for sample products and then waits a second. Five failed tries
      // therefore take at least five seconds before the error below.
      await triggerForegroundSync();
      if ((await getDemoDataStatus(storeId)).demoProductCount > 0) return;
      await sleep(SECOND_MS);
    }
    // By now the cloud has accepted the request for samples, so the message asks the user to sync
    // and look instead of adding them again.
    throw new UserError('No samples have reached this device yet. Sync, then look at Products.');
  },
};
