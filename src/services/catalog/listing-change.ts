/*
 * Brings a cloud listing into the local store_products table, one row per outlet and product. The
 * sync queue is consulted first, so that a switch made on this device is not undone by an older
 * state from the cloud. The write then marks the outlet as one that sells by listings, which
 * changes where the product list reads from.
 */
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { setCatalogListingMode } from './listing-mode.ts';

/**
 * A missing or null flag is not off, so a cloud row without one is written as active.
 */
const isOff = (flag: unknown): boolean => flag === false || flag === 0;

/** Whether the newest unsent change lists or unlists the product; null when there is none, or it doesn't say. */
export async function pendingLocalListingActive(
  db: LocalDb,
  storeId: string,
  productId: string,
): Promise<boolean | null> {
  // A failed entry still counts as unsent, and with several entries the latest by client time
  // decides.
  const entry = await db.first<{ payload: string }>(
    `SELECT payload FROM sync_queue
     WHERE entity_type = 'store_products' AND entity_id = ? AND sync_status IN ('pending', 'failed')
     ORDER BY client_timestamp DESC LIMIT 1`,
    [`${storeId}:${productId}`],
  );
  const wanted = asRecord(entry?.payload).is_active;
  if (isOff(wanted)) return false;
  return wanted === true || wanted === 1 ? true : null;
}

/** Writes one listing row of the cloud. A delete only switches it off, and an unsent local change wins. */
export async function applyStoreProductListingChange(
  db: LocalDb,
  row: JsonRecord,
  operation = 'update',
  { serverTimestamp }: { serverTimestamp?: string | null } = {},
): Promise<boolean> {
  const storeId = firstText(row.store_id);
  const productId = firstText(row.product_id);
  // Without both ids there is no key to write to, so nothing is stored and the caller gets false.
  if (!storeId || !productId) return false;

  const activeInCloud = operation.toLowerCase() !== 'delete' && !isOff(row.is_active);
  // The local change overrides just is_active; price, marketplace flag and version come from the
  // cloud row. The ?? matters, as a pending false must beat an active cloud row.
  await db.run(
    `INSERT INTO store_products (store_id, product_id, is_active, marketplace_enabled, price_cents, version, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (store_id, product_id) DO UPDATE SET
       is_active = excluded.is_active, marketplace_enabled = excluded.marketplace_enabled,
       price_cents = excluded.price_cents, version = excluded.version, updated_at = excluded.updated_at`,
    [
      storeId,
      productId,
      (await pendingLocalListingActive(db, storeId, productId)) ?? activeInCloud,
      row.marketplace_enabled == null ? null : Boolean(row.marketplace_enabled),
      firstNumber(row.price_cents),
      firstNumber(row.version) ?? 1,
      firstText(row.updated_at, serverTimestamp) ?? nowIso(),
    ],
  );
  // Done for a listing that is off as well, so the outlet does not fall back to the products that
  // carry its id.
  await setCatalogListingMode(db, storeId);
  return true;
}
