import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { withoutDust } from '#lib/quantity.ts';
import { toIso } from '#lib/time.ts';
import { firstNumber, type JsonRecord } from '#lib/values.ts';
import { readStockAuthority } from '#services/inventory/floor-stock.ts';
import { settleArrivedMovements, settleCounted } from '../../apply/arrived-movements.ts';
import { PROVISIONAL } from '../../apply/dead-letters.ts';
import { textOf, valuesOf } from '../../apply/stored-rows.ts';
import { readFloors, unsentOnFloor, writeBalances, writeInventory } from '../../apply/tables/stock.ts';
import type { StoreBootstrapData } from '../receiving/snapshot.ts';
import { type ImportRun, importRows, inSteps, parkRows, type Rows, withStore } from './import-run.ts';

/** The figures of products that are being moved here are written again once the movements are sent. */
export function parkProvisional(run: ImportRun, table: 'inventory' | 'inventory_balances', rows: Rows): Promise<void> {
  const moved = new Set<unknown>(run.work.movements.map((movement) => movement.productId));
  const ofMoved = rows.filter((row) => moved.has(row.product_id));
  return parkRows(run, table, withStore(ofMoved, run.storeId), PROVISIONAL);
}

export async function replaceInventory(run: ImportRun, rows: Rows): Promise<void> {
  const { db, storeId, now, work } = run;
  const unsent = unsentOnFloor(work.movements, storeId, await readFloors(db));
  const listed = new Set(valuesOf(rows, 'product_id'));
  // The cloud knows nothing of the stock of a product that it has not received yet.
  const madeHere = [...work.idsOf('products')].filter((productId) => !listed.has(productId));
  const unlisted = [...unsent]
    .filter(([productId, change]) => change !== 0 && !listed.has(productId) && !madeHere.includes(productId))
    .map(([product_id]) => ({ product_id }));

  const figures = withStore([...rows, ...unlisted], storeId).map((row) => {
    const quantity = firstNumber(row.quantity) ?? 0;
    const change = unsent.get(textOf(row.product_id));
    return { ...row, quantity: change ? withoutDust(quantity + change) : quantity };
  });
  await db.run(`DELETE FROM inventory WHERE store_id = ? AND product_id NOT IN ${SQL_LIST}`, [
    storeId,
    listOf(madeHere),
  ]);
  await inSteps(run, 'stock', figures, (part) => writeInventory(db, part, now));
}

/** An outlet without a row in the list keeps its locations. */
async function replaceInventoryLocations(run: ImportRun, locations: Rows): Promise<void> {
  await run.db.run(`DELETE FROM inventory_locations WHERE store_id IN ${SQL_LIST}`, [
    listOf(valuesOf(locations, 'store_id')),
  ]);
  await importRows(run, 'inventory_locations', 'stock locations', locations);
}

/** For outlets on per-location balances the floor's rows are replaced as a whole; all others are only upserted. */
async function replaceInventoryBalances(run: ImportRun, rows: Rows): Promise<void> {
  const { db, storeId, work } = run;
  const floors = await readFloors(db);
  const location_id = floors.get(storeId);
  let unlisted: JsonRecord[] = [];
  if (location_id && (await readStockAuthority(db, storeId)) === 'balances_v1') {
    await db.run('DELETE FROM inventory_balances WHERE store_id = ? AND location_id = ?', [storeId, location_id]);
    const listed = new Set(rows.filter((row) => row.location_id === location_id).map((row) => row.product_id));
    unlisted = [...unsentOnFloor(work.movements, storeId, floors).keys()]
      .filter((productId) => !listed.has(productId))
      // By this device's clock it could be later than the cloud's first figure, which would then count as the older one.
      .map((product_id) => ({ product_id, store_id: storeId, location_id, updated_at: toIso(0) }));
  }
  await inSteps(run, 'stock balances', [...rows, ...unlisted], (part) => writeBalances(part, run));
}

/** Access that was withdrawn is simply missing from a snapshot, and the feed goes on behind its withdrawal. */
async function replaceLocationAssignments(run: ImportRun, data: StoreBootstrapData): Promise<void> {
  await run.db.run(`DELETE FROM location_assignments WHERE location_id IN ${SQL_LIST} AND id NOT IN ${SQL_LIST}`, [
    listOf(valuesOf(data.inventory_locations, 'id')),
    listOf(run.work.idsOf('location_assignments')),
  ]);
  await importRows(run, 'location_assignments', 'warehouse access', data.location_assignments);
}

export const importMovements = (run: ImportRun, rows: Rows): Promise<void> =>
  importRows(run, 'inventory_adjustments', 'stock movements', rows);

export async function replaceStock(opened: ImportRun, data: StoreBootstrapData): Promise<void> {
  const run = await settleArrivedMovements(opened, data.inventory_adjustments);
  await replaceInventoryLocations(run, data.inventory_locations);
  const { inventory, inventory_balances } = data;
  await replaceInventory(run, inventory);
  await parkProvisional(run, 'inventory', inventory);
  await replaceInventoryBalances(run, inventory_balances);
  await parkProvisional(run, 'inventory_balances', inventory_balances);
  await replaceLocationAssignments(run, data);
  await importMovements(run, data.inventory_adjustments);
  await settleCounted(run.db, data.inventory_adjustments);
}
