// An outlet may name a business that the device has no row for; receipts would then carry no business name.
import { withLocalDb } from '#db/connection.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { asRecords, type JsonRecord } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { listMyMerchants } from '#services/cloud/business/profile.ts';
import { applyMappedRows } from '../apply/mapped-row.ts';
import { getBootstrapData } from './receiving/snapshot-request.ts';

/**
 * Held in memory only, so a reload of the page allows another try.
 */
const placeholderMerchantRepairAttempted = new Set<string>();

/**
 * A store whose merchant_id is NULL gives no row either, as a comparison with NULL is never true.
 */
const MISSING_MERCHANT = `SELECT merchant_id AS id FROM stores
  WHERE id = ? AND merchant_id <> '' AND merchant_id NOT IN (SELECT id FROM merchants)`;

/**
 * Asks for the user's own merchants first and requests the outlet's snapshot only if the wanted
 * one is not among them. A failed first request counts as an empty list. From either source, a
 * merchant without an owner_user_id is passed over.
 */
async function fetchMerchant(storeId: string, merchantId: string): Promise<JsonRecord | undefined> {
  const isWanted = (merchant: JsonRecord) => merchant.id === merchantId && Boolean(merchant.owner_user_id);
  const mine = await listMyMerchants({ suppressPermissionDenied: true }).catch((error) => {
    console.warn('[StoreService] /merchants/mine refresh failed; trying store download', error);
    return [];
  });
  return asRecords(mine).find(isWanted) ?? asRecords([(await getBootstrapData(storeId, []))?.merchant]).find(isWanted);
}

/** Tried once for an outlet while the page lives. True when the row was written; never throws. */
export async function repairPlaceholderMerchantIfNeeded(storeId: string): Promise<boolean> {
  if (!storeId || placeholderMerchantRepairAttempted.has(storeId)) return false;
  try {
    const missing = await withLocalDb((db) => db.first<{ id: string }>(MISSING_MERCHANT, [storeId]));
    if (!missing || !(await isOnline())) return false;
    // Marked after the network check and before the request: being offline leaves a later try
    // open, while a failed request is not repeated.
    placeholderMerchantRepairAttempted.add(storeId);
    const merchant = await fetchMerchant(storeId, missing.id);
    if (!merchant) return false;
    // The transaction opens once the merchant is at hand, so it is not held open during the
    // requests.
    await withDbTransaction((db) => applyMappedRows(db, 'merchants', [merchant]), {
      changed: ['merchants'],
      reason: 'merchant-identity',
    });
    return true;
  } catch (error) {
    console.warn('[StoreService] placeholder merchant repair failed', error);
    return false;
  }
}
