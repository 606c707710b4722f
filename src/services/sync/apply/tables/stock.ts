// The shelf holds the cloud's figure plus the movements that this device has not sent.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { withoutDust } from '#lib/quantity.ts';
import { firstNumber, type JsonRecord, sumBy } from '#lib/values.ts';
import { floorLocationMatchSql, readStockAuthority } from '#services/inventory/floor-stock.ts';
import type { UnsentMovement } from '#services/inventory/unsent-stock.ts';
import { type Applier, type ApplyContext, deleteRows, keyFrom, markDeleted, mirror, nothingHeld } from '../applier.ts';
import { confirmStock } from '../confirmed-stock.ts';
import { applyMappedRows } from '../mapped-row.ts';
import { stockRecord } from '../own-saves.ts';
import { shouldApplyInventoryPullUpdate } from '../stock-staleness.ts';
import { runForEach, textOf, valuesOf } from '../stored-rows.ts';

/**
 * Maps an outlet's id to the id of its floor location.
 */
type Floors = ReadonlyMap<string, string>;

/** Each outlet's floor location. */
export async function readFloors(db: LocalDb): Promise<Floors> {
  const rows = await db.all<{ id: string; store_id: string }>(
    `SELECT l.id, l.store_id FROM inventory_locations l WHERE ${floorLocationMatchSql('l')}`,
  );
  // An outlet without a floor location is absent from the map, so callers must cope with
  // undefined.
  return new Map(rows.map((floor) => [floor.store_id, floor.id]));
}

/**
 * Changes of -2 and +5 under one key give 3. A key without movements is absent, not 0.
 */
function sumByKey(movements: readonly UnsentMovement[], keyOf: (movement: UnsentMovement) => string) {
  const sums = new Map<string, number>();
  for (const movement of movements) sums.set(keyOf(movement), (sums.get(keyOf(movement)) ?? 0) + movement.change);
  return sums;
}

/**
 * A movement without a location counts as one on the floor; one at any other location of the
 * outlet is left out.
 */
export const onFloorOf = (movements: readonly UnsentMovement[], storeId: string, floors: Floors) =>
  movements.filter((moved) => moved.storeId === storeId && [null, floors.get(storeId)].includes(moved.locationId));

/** By product. */
export const unsentOnFloor = (movements: readonly UnsentMovement[], storeId: string, floors: Floors) =>
  sumByKey(onFloorOf(movements, storeId, floors), (movement) => movement.productId);

/** After a lost answer the cloud's figure already holds a movement that still counts as unsent here. */
function hasUnsentMovement({ work }: ApplyContext) {
  // Matching goes by product alone, so a movement at one location marks the product's rows at
  // every location.
  const moved = new Set(work.movements.map((movement) => movement.productId));
  return (row: JsonRecord) => moved.has(textOf(row.product_id));
}

/** Writes an outlet's store-level figures, and their copy on the products. */
export async function writeInventory(db: LocalDb, rows: readonly JsonRecord[], now: string): Promise<void> {
  await applyMappedRows(db, 'inventory', rows, {}, now);
  // The comparison spares products that already show the figure a needless write.
  const sql = 'UPDATE products SET stock_quantity = ?1 WHERE id = ?2 AND stock_quantity <> ?1';
  await runForEach(db, sql, rows, ['quantity', 'product_id']);
}

/**
 * The nullable fields come from the outer joins: a product may have no inventory row, no ledger
 * entry, or neither.
 */
interface LocalStock {
  product_id: string;
  version: number | null;
  updated_at: string | null;
  ledger_quantity: number | null;
  ledger_at: string | null;
}

async function readLocalStock(db: LocalDb, storeId: string, floorId: string | undefined, productIds: string[]) {
  // `json_each` gives a row for each wanted product, even one with no stock here. The ledger entry
  // is the latest that is on the floor or has no location. The unary plus keeps SQLite from using
  // an index on `store_id` for that term.
  const rows = await db.all<LocalStock>(
    `SELECT wanted.value AS product_id, i.version, i.updated_at,
       ledger.quantity_after AS ledger_quantity, ledger.created_at AS ledger_at
     FROM json_each(?1) wanted
     LEFT JOIN inventory i ON i.product_id = wanted.value AND i.store_id = ?2
     LEFT JOIN inventory_adjustments ledger ON ledger.id = (
       SELECT id FROM inventory_adjustments
       WHERE product_id = wanted.value AND +store_id = ?2 AND (location_id IS NULL OR location_id = ?3)
       ORDER BY created_at DESC LIMIT 1)`,
    [listOf(productIds), storeId, floorId],
  );
  return new Map(rows.map((row) => [row.product_id, row]));
}

async function writeLegacyStock(storeId: string, rows: JsonRecord[], { db, now, work }: ApplyContext): Promise<void> {
  const floors = await readFloors(db);
  // Just floor movements are added back, since a legacy figure stands for the outlet's floor and
  // not for its other locations.
  const unsent = Map.groupBy(onFloorOf(work.movements, storeId, floors), (movement) => movement.productId);
  const stored = await readLocalStock(db, storeId, floors.get(storeId), valuesOf(rows, 'product_id'));
  const current = rows.flatMap((row) => {
    const productId = textOf(row.product_id);
    const local = stored.get(productId);
    const quantity = firstNumber(row.quantity) ?? 0;
    // Each unsent movement counts as a version of its own, and has set the time by this device's clock.
    const moves = unsent.get(productId) ?? [];
    // Movements carry the clocks of the tills; one that runs fast must not hold off a figure that is no older. An event
    // may have brought the same version with less in it.
    const isCurrent = (firstNumber(row.version) ?? 0) >= (local?.version ?? Infinity);
    // The unsent movements are taken off the local version before comparing: version 7 with two of
    // them is compared as 5, so a cloud version of 6 is newer. With movements waiting, the local
    // time is left out altogether.
    const decision = shouldApplyInventoryPullUpdate({
      localVersion: local?.version && local.version - moves.length,
      localUpdatedAt: moves.length > 0 ? null : local?.updated_at,
      incomingVersion: row.version,
      incomingTimestamp: row.updated_at,
      incomingQuantity: quantity,
      latestLedgerQuantityAfter: isCurrent ? null : local?.ledger_quantity,
      latestLedgerAt: local?.ledger_at,
      hasPendingLocal: moves.length > 0,
    });
    if (decision.apply) {
      // Adding the movements back keeps the count in step with the subtraction above. Cloud
      // version 6 with two unsent movements is stored as 8, and the next pull compares against 6
      // again.
      const version = row.version && (firstNumber(row.version) ?? 0) + moves.length;
      // A cloud figure of 10 with unsent changes of -2 and -1 shows as 7.
      const shown = withoutDust(quantity + sumBy(moves, ({ change }) => change));
      return [{ ...row, version, store_id: storeId, quantity: shown }];
    }
    // A stale row is no error: it is logged and dropped, and the others of the batch are still
    // written.
    console.info('[backgroundSync] Skipping stale inventory row', { productId, quantity, reason: decision.reason });
    return [];
  });
  await writeInventory(db, current, now);
}

const storeOf = keyFrom('store_id');

const recordOf = (row: JsonRecord) => stockRecord(textOf(row.product_id));

const inventory = mirror('inventory', {
  touches: ['products'],
  // Gives 's1:p1' for product p1 at store s1, and just 'p1' when no store is named. The product
  // may come under `id` instead.
  keyOf: (row) => [storeOf(row), textOf(row.product_id ?? row.id)].filter(Boolean).join(':'),
  findHeld: (_rows, { work }) => {
    // Updates are let through even with unsent work, because the write adds the unsent movements
    // to the cloud's figure. A deletion has no figure to add them to, so it waits.
    const unsent = work.idsOf('inventory');
    return (row) => Boolean(row.deleted_at) && unsent.has(inventory.keyOf(row));
  },
  findProvisional: hasUnsentMovement,
  recordOf,
  async write(rows, context) {
    // A batch may span outlets, and the authority is set for each. Outside 'legacy' these rows are
    // passed over, because there the figures are copied from the floor's balance.
    for (const [storeId, ofStore] of Map.groupBy(rows, storeOf)) {
      const isLegacy = (await readStockAuthority(context.db, storeId)) === 'legacy';
      if (isLegacy) await writeLegacyStock(storeId, ofStore, context);
    }
  },
  async remove(rows, { db }) {
    // A deletion may name its product in `product_id` or just in `id`.
    const gone = rows.map((row) => ({ at: row.deleted_at, product: row.product_id ?? row.id, store: storeOf(row) }));
    const sql = `UPDATE inventory SET deleted_at = ?1, updated_at = ?1 WHERE product_id = ?2 AND ?3 IN ('', store_id)`;
    await runForEach(db, sql, gone, ['at', 'product', 'store']);
    // Marking the inventory row leaves the copy on the product untouched, so that is set to 0
    // separately.
    await runForEach(db, 'UPDATE products SET stock_quantity = 0 WHERE id = ?', gone, ['product']);
  },
});

export const balanceKeyOf = keyFrom('product_id', 'store_id', 'location_id');

const placeOf = keyFrom('product_id', 'location_id');

export async function writeBalances(rows: readonly JsonRecord[], { db, now, work, storeId }: ApplyContext) {
  const floors = await readFloors(db);
  // A movement without a location is booked on its own outlet's floor. These keys must have the
  // same form as those of `placeOf`, or the lookup below finds nothing.
  const unsent = sumByKey(work.movements, (m) => `${m.productId}:${m.locationId ?? floors.get(m.storeId)}`);
  // A cloud balance of 12 with an unsent change of -3 at the same location is stored as 9.
  const quantity_base = (row: JsonRecord) =>
    withoutDust((firstNumber(row.quantity_base) ?? 0) + (unsent.get(placeOf(row)) ?? 0));
  await applyMappedRows(db, 'inventory_balances', rows, { from: { quantity_base }, preserveIfNull: ['id'] }, now);

  const floorId = storeId && floors.get(storeId);
  // In a legacy outlet `writeLegacyStock` sets these figures, and copying the balance would
  // overwrite them.
  if (!floorId || (await readStockAuthority(db, storeId)) === 'legacy') return;
  const onFloor = rows.filter((row) => row.location_id === floorId);
  // The copy reads the balances from the table, unsent movements included, so it has to follow the
  // write above.
  await copyFloorBalances(db, storeId, floorId, valuesOf(onFloor, 'product_id'));
}

/** For outlets on per-location balances: copies the floor's balance to `inventory` and `products.stock_quantity`. */
async function copyFloorBalances(db: LocalDb, storeId: string, floorId: string, productIds: string[]): Promise<void> {
  // Both updates share this fragment, and `values` must keep the order of its three placeholders:
  // store, floor, products.
  const balances = `FROM inventory_balances b WHERE b.store_id = ? AND b.location_id = ? AND b.product_id IN ${SQL_LIST}`;
  const values = [storeId, floorId, listOf(productIds)];
  await db.run(
    `UPDATE inventory SET quantity = b.quantity_base ${balances}
       AND inventory.product_id = b.product_id AND inventory.store_id = b.store_id AND quantity <> b.quantity_base`,
    values,
  );
  await db.run(
    `UPDATE products SET stock_quantity = b.quantity_base ${balances}
       AND products.id = b.product_id AND stock_quantity <> b.quantity_base`,
    values,
  );
}

const balances = mirror('inventory_balances', {
  touches: ['inventory', 'products'],
  // A balance is known by product, store and location together; a row that lacks one of them goes
  // by its own id.
  keyOf: (row) => balanceKeyOf(row) || textOf(row.id),
  findHeld: (_rows, context) => {
    const isMoved = hasUnsentMovement(context);
    // Only deletions wait for unsent movements, as `writeBalances` already works these into an
    // update.
    return (row) => Boolean(row.deleted_at) && isMoved(row);
  },
  findProvisional: hasUnsentMovement,
  recordOf,
  ageColumn: 'updated_at',
  write: writeBalances,
  async remove(rows, { db }) {
    const named = rows.map((row) => ({ ...row, product_id: row.product_id ?? row.id }));
    const byPlace = 'DELETE FROM inventory_balances WHERE product_id = ? AND store_id = ? AND location_id = ?';
    // Where the place is fully named, the delete goes by place, so it works even if the local row
    // has another id.
    await runForEach(db, byPlace, named.filter(balanceKeyOf), ['product_id', 'store_id', 'location_id']);
    // The rest can be found by their own id alone.
    const others = named.filter((row) => !balanceKeyOf(row));
    await runForEach(db, 'DELETE FROM inventory_balances WHERE id = ?', others, ['id']);
  },
});

export const STOCK_APPLIERS: Applier[] = [
  mirror('inventory_locations'),
  mirror('location_assignments', { remove: markDeleted('location_assignments', { switchOff: true }) }),
  inventory,
  balances,
  mirror('inventory_adjustments', {
    findHeld: nothingHeld,
    async write(rows, { db, now }) {
      // `applies_balance` keeps the value from the first write, even when the cloud sends the
      // adjustment again.
      await applyMappedRows(db, 'inventory_adjustments', rows, { skipOnUpdate: ['applies_balance'] }, now);
      // Runs once the adjustments are in the table, for the outlets that the rows name.
      for (const storeId of valuesOf(rows, 'store_id')) await confirmStock(db, storeId);
    },
    remove: deleteRows('inventory_adjustments'),
  }),
];
