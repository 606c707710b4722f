// Products and their stock.
import { getRow, updateRow } from '#db/rows.ts';
import { enteredColumns, type TableName } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso, parseTimeMs } from '#lib/time.ts';
import { asRecord, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { isCatalogListingMode } from '#services/catalog/listing-mode.ts';
import { writeRetiredCatalogProductLocal } from '#services/catalog/products/retire-product.ts';
import { isFloorLocation } from '#services/inventory/floor-stock.ts';
import { isBalancesCanonical } from '#services/inventory/stock-authority.ts';
import { writeBalances } from '#services/inventory/stock-rows.ts';
import { hasOwnVersion } from '#services/outbox/kept-here.ts';
import { hasOpenOutbox, hasPending } from '#services/outbox/queries.ts';
import { resolveInventorySocketWrite, shouldApplyInventorySocketUpdate } from '../apply/stock-staleness.ts';
import { applierOf } from '../apply/tables/index.ts';
import { socketService } from '../socket/socket-service.ts';
import {
  carriedColumns,
  currentStoreId,
  isOvertaken,
  leaveToPull,
  makesRowWhole,
  note,
  TAG,
  writeEvent,
} from './handling.ts';

/**
 * Applies product, stock and removal events from the socket to the local rows. A handler reads the
 * ids, then decides inside writeEvent whether the event is newer than the stored row and whether
 * unsent local work stands in its way, and returns the tables it touched. Stock is written either
 * to the older inventory row or to a balance per location, and a change on the floor location is
 * copied from the balance to the inventory row and the product. A removal either ends a listing or
 * retires the product.
 */
const PRODUCT_COLUMNS = [
  ...enteredColumns('products'),
  'stock_quantity',
  'metadata',
  'spec_schema_version',
  'classification_status',
  'classification_source',
  'classification_confidence',
  'classified_at',
  'classification_manual_override',
  'classification_error',
];

/**
 * Unsent movements are queued under store and product joined by a colon, so the key is built for
 * each store given. One open entry among them is enough.
 */
const hasUnsentMovement = (db: LocalDb, productId: string, ...storeIds: (string | null)[]) =>
  hasOpenOutbox(
    ['inventory'],
    storeIds.map((storeId) => `${storeId}:${productId}`),
    db,
  );

/**
 * The version test comes before the outbox test, so a stale event is turned away without asking
 * for unsent changes. A missing version counts as 0 against a stored row.
 */
export async function onProductUpdate(event: JsonRecord): Promise<void> {
  note('product:update', `id=${event.id} v=${event.version}`);
  const [id, changes] = [firstText(event.id), asRecord(event.changes)];
  const columns = carriedColumns('products', PRODUCT_COLUMNS, changes);
  if (!id || Object.keys(columns).length === 0) return;
  await writeEvent('product:update', async (db) => {
    const stored = await getRow('products', id, db);
    const version = firstNumber(event.version ?? changes.version);
    if (stored && (version ?? 0) <= (stored.version ?? 0)) return leaveToPull('Ignored stale product update', { id });
    if (await hasOwnVersion('products', id, db))
      return leaveToPull('Skipping socket product update; local outbox still open');
    if (stored && !makesRowWhole('products', PRODUCT_COLUMNS, changes, stored, version))
      return leaveToPull('Skipping socket product update; it is not the whole change', { id });
    // The cloud's figure does not know of a movement that is still unsent here. The other columns
    // are taken all the same.
    if (await hasUnsentMovement(db, id, await currentStoreId())) delete columns.stock_quantity;
    const updated_at = firstText(event.timestamp, changes.updated_at) ?? nowIso();
    await updateRow('products', id, { ...columns, version: version ?? 1, updated_at }, db);
    console.info(`${TAG} Updated product`, id);
    return ['products'];
  });
}

/**
 * The plan names the row to write: legacy means the inventory row of product and store, otherwise
 * the balance at one location. The stored row is then read by that same key, so that age is judged
 * on the row that would be overwritten.
 */
export async function onInventoryUpdate(event: JsonRecord): Promise<void> {
  note('inventory:update', `id=${event.id} v=${event.version}`);
  const [productId, changes] = [firstText(event.id), asRecord(event.changes)];
  if (!productId) return;
  await writeEvent('inventory:update', async (db) => {
    const openStoreId = await currentStoreId();
    const storeId = firstText(event.store_id, event.storeId, openStoreId);
    if (!storeId) return void console.warn(`${TAG} inventory:update missing store_id, skipping local write`, productId);
    const plan = resolveInventorySocketWrite({
      isBalancesCanonical: await isBalancesCanonical(storeId, db),
      locationId: event.location_id,
      locationQuantity: changes.location_quantity,
      stockQuantity: changes.stock_quantity,
    });
    if (plan.kind === 'skip') return [];

    const key = { product_id: productId, store_id: storeId };
    const stored: { version?: number; updated_at: string } | null =
      plan.kind === 'legacy'
        ? await getRow('inventory', key, db)
        : await db.first('SELECT updated_at FROM inventory_balances WHERE product_id = ? AND location_id = ?', [
            productId,
            plan.locationId,
          ]);
    // The balance row was read without a version, so there the times have to decide.
    const incomingVersion = plan.kind === 'legacy' ? firstNumber(event.version) : null;
    // An event that began on this device comes back as an echo of a change already made here; the
    // two device ids let it be told apart.
    const decision = shouldApplyInventorySocketUpdate({
      localVersion: stored?.version,
      localUpdatedAt: stored?.updated_at,
      incomingVersion,
      incomingTimestamp: event.timestamp,
      originDeviceId: firstText(event.origin_device_id, event.device_id, event.deviceId),
      // Asked now: the handlers are installed before the socket knows its device.
      localDeviceId: socketService.getDeviceId(),
      hasPendingLocal: await hasUnsentMovement(db, productId, storeId, openStoreId),
    });
    if (!decision.apply)
      return leaveToPull('Ignored inventory:update', { productId, reason: decision.reason, ...plan });
    // Of several movements in one moment each has its event, and a pull may have brought the last of them already.
    if (stored && parseTimeMs(stored.updated_at) === parseTimeMs(event.timestamp))
      return leaveToPull('Ignored inventory:update of the same moment', { productId, ...plan });

    const { quantity } = plan;
    const updated_at = firstText(event.timestamp) ?? nowIso();
    // Keeps the two copies of the floor stock equal, with one quantity and one time for both.
    const writeFloor = async (version?: number) => {
      await updateRow('inventory', key, { quantity, version, updated_at }, db);
      await updateRow('products', productId, { stock_quantity: quantity, updated_at }, db);
    };
    if (plan.kind === 'legacy') {
      // Without a version in the event the stored one is counted up: 4 becomes 5, and a row that
      // is not there yet starts at 1.
      await writeFloor(incomingVersion ?? (stored?.version ?? 0) + 1);
      console.info(`${TAG} Updated inventory`, productId);
      return ['inventory'];
    }
    // Without a timestamp in the event the time was taken from this device's clock, and the
    // balance is told so.
    const by = firstText(event.timestamp) ? 'cloud' : 'device';
    await writeBalances(db, [{ storeId, productId, locationId: plan.locationId, quantity, timestamp: updated_at }], by);
    // Stock at another location changes its balance alone; the inventory row and the product carry
    // the floor quantity.
    if (await isFloorLocation(db, storeId, plan.locationId)) await writeFloor();
    return ['inventory', 'inventory_balances', 'products'];
  });
}

/** The feed brings only the listing back, so a product that was marked deleted for it could never be sold again. */
async function unlist(db: LocalDb, productId: string, event: JsonRecord): Promise<TableName[] | undefined> {
  const storeId = socketService.getStoreId() ?? (await currentStoreId());
  // With catalog listings, removal ends the store's own listing and leaves the product row
  // untouched.
  if (storeId && (await isCatalogListingMode(db, storeId))) {
    const key = { store_id: storeId, product_id: productId };
    if (await hasPending('store_products', `${storeId}:${productId}`, db)) return [];
    // With listing version 3 stored, a removal of version 2 is late and changes nothing.
    if (isOvertaken(await getRow('store_products', key, db), event.version))
      return leaveToPull('Ignored product:delete; the product was listed again', key);
    await updateRow('store_products', key, { is_active: 0 }, db);
    return ['store_products'];
  }
  // The product and its inventory rows get one and the same time of deletion.
  const at = firstText(event.deleted_at) ?? nowIso();
  await updateRow('products', productId, { deleted_at: at, is_active: 0, updated_at: at }, db);
  await db.run('UPDATE inventory SET deleted_at = ?1, updated_at = ?1 WHERE product_id = ?2', [at, productId]);
  return [];
}

/**
 * Retiring writes to more than the product table, so the names to announce come from the applier
 * that handles product rows.
 */
async function retire(db: LocalDb, productId: string): Promise<readonly TableName[]> {
  await writeRetiredCatalogProductLocal(db, productId);
  const { table, touches } = applierOf('products');
  return [table, ...touches];
}

/**
 * Retired wins where both flags are set, and an event with neither flag retires too. Ending a
 * listing needs the flag to be exactly true.
 */
export async function onProductDelete(event: JsonRecord): Promise<void> {
  const id = firstText(event.id);
  if (!id) return;
  const isUnlisted = event.unlisted === true && event.retired !== true;
  await writeEvent('product:delete', (db) => (isUnlisted ? unlist(db, id, event) : retire(db, id)));
}
