/*
 * Runs stock movements against a test database and checks that the figures, the ledger and the
 * outbox stay in step. The cases start from one outlet whose stock row and floor balance differ,
 * so that a result shows which of the two was read. They cover both stock authorities, fractions,
 * withdrawn products, movements at once, a failed transaction and figures told by the cloud.
 */
import { beforeEach, expect, test } from 'vitest';
import { localDataEvents } from '#db/events.ts';
import { getRow, insertRow, updateRow, upsertRows } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { useTestDatabase } from '#tests/database.ts';
import { readBalance, readOutletStock } from '#tests/stocked-outlet.ts';
import { getLocalFloorStockByProductIds } from '../catalog/product-list.ts';
import { writeRetiredCatalogProductLocal } from '../catalog/products/retire-product.ts';
import {
  applyIncomingStockAuthority,
  readStockAuthority,
  type StockAuthority,
  writeStockAuthority,
} from './floor-stock.ts';
import { reconcileAllFloorInventoryFromLedger, reconcileLocationBalancesFromLedger } from './ledger-reconcile.ts';
import { recordInventoryAdjustment, type StockMovementInput } from './movements.ts';
import { adoptServerLocationBalances } from './server-movements.ts';

const db = useTestDatabase();
const rice = { storeId: 'adum', productId: 'rice' };

// The product and its stock row say 7, the floor balance 20 and the warehouse 3. The warehouse
// balance stands under another outlet than the one whose movements use it, so it is found only if
// it is sought by location.
beforeEach(async () => {
  await insertRow('products', { id: 'rice', name: 'Rice', store_id: 'adum', stock_quantity: 7 });
  await insertRow('inventory', { product_id: 'rice', store_id: 'adum', quantity: 7 });
  await upsertRows('inventory_locations', [
    { id: 'floor', store_id: 'adum', code: 'floor' },
    { id: 'depot', store_id: 'adum', code: 'isolation', location_type: 'isolation' },
    { id: 'warehouse', location_type: 'warehouse' },
  ]);
  await upsertRows('inventory_balances', [
    { product_id: 'rice', store_id: 'adum', location_id: 'floor', quantity_base: 20 },
    { product_id: 'rice', store_id: 'tafo', location_id: 'warehouse', quantity_base: 3 },
  ]);
});

/**
 * `shown` goes through the product list and the others read stored figures, so a wrong reading can
 * be told from a wrong writing.
 */
const stock = async () => ({
  shown: (await getLocalFloorStockByProductIds('adum', ['rice'])).get('rice'),
  outlet: await readOutletStock(db, 'adum', 'rice'),
  floor: await readBalance(db, 'rice', 'floor'),
  warehouse: await readBalance(db, 'rice', 'warehouse'),
});
const queued = async () =>
  (await db.all<{ payload: string }>('SELECT payload FROM sync_queue')).map((row) => JSON.parse(row.payload));

test.each<[StockAuthority, Partial<StockMovementInput>, number[], string | null]>([
  ['balances_v1', {}, [14.5, 14.5, 14.5, 3], 'floor'],
  ['balances_v1', { locationId: 'warehouse' }, [20, 7, 20, -2.5], 'warehouse'],
  ['balances_v1', { locationId: 'warehouse', skipFloorInventory: true }, [20, 7, 20, 0], 'warehouse'],
  ['legacy', { locationId: 'warehouse', skipFloorInventory: true }, [7, 7, 20, 0], 'warehouse'],
  ['legacy', { locationId: 'floor' }, [1.5, 1.5, 20, 3], 'floor'],
  ['legacy', { skipFloorInventory: true }, [1.5, 1.5, 20, 3], null],
])('on %s, taking 5.5 with %j leaves %j', async (authority, where, [shown, outlet, floor, warehouse], location) => {
  await writeStockAuthority(db, 'adum', authority);
  const { adjustmentId } = await recordInventoryAdjustment({ ...rice, delta: -5.5, ...where });

  expect(await stock()).toEqual({ shown, outlet, floor, warehouse });
  // The cloud is told the whole -5.5, also where the warehouse balance stopped at 0.
  expect(await queued()).toMatchObject([
    { adjustment_id: adjustmentId, adjustment_type: 'sale', quantity_change: -5.5, location_id: location },
  ]);
});

test("a legacy outlet's first movement starts from the figure that it showed", async () => {
  // With the stock row gone, the list shows the 7 on the product itself. Starting from 0 instead
  // would leave -1.
  await db.run('DELETE FROM inventory');
  expect(await recordInventoryAdjustment({ ...rice, delta: -1 })).toMatchObject({
    quantityBefore: 7,
    quantityAfter: 6,
  });
  expect((await stock()).shown).toBe(6);
});

test('what was weighed out to the last gram leaves nothing', async () => {
  // In binary fractions 7 - 6.7 is slightly less than 0.3. If that error were kept, the last step
  // would not end at exactly 0.
  await recordInventoryAdjustment({ ...rice, delta: -6.7 });
  for (const shown of [0.2, 0.1, 0]) {
    await recordInventoryAdjustment({ ...rice, delta: -0.1 });
    expect((await stock()).shown).toBe(shown);
  }
});

test.each(['balances_v1', 'legacy'] as const)(
  'on %s, a withdrawn product holds nothing, though some of it lay in a cart',
  async (authority) => {
    await writeStockAuthority(db, 'adum', authority);
    await recordInventoryAdjustment({ ...rice, delta: -1, locationId: 'floor' });
    // An unsent movement would by itself keep the repairs away from this product, and the test
    // would say nothing about its being withdrawn.
    await db.run(`DELETE FROM sync_queue`);
    await writeRetiredCatalogProductLocal(db, 'rice');
    // With the balances cleared, any that a repair or the next movement wrote would show up as a
    // row.
    await db.run('DELETE FROM inventory_balances');
    for (const reconcile of [reconcileLocationBalancesFromLedger, reconcileAllFloorInventoryFromLedger])
      expect(await reconcile(db)).toMatchObject({ healed: 0 });
    await recordInventoryAdjustment({ ...rice, delta: -2 });

    expect(await db.all('SELECT quantity_base FROM inventory_balances')).toEqual([]);
    expect(await readOutletStock(db, 'adum', 'rice')).toBe(0);
    expect(await queued()).toMatchObject([{ quantity_change: -2 }]);
  },
);

test('two movements at once both count', async () => {
  // One after the other, they leave 7 - 1 - 2 = 4. Had both started from 7, one would be lost and
  // the figure would be 6 or 5.
  await Promise.all([-1, -2].map((delta) => recordInventoryAdjustment({ ...rice, delta })));
  expect((await stock()).shown).toBe(4);
  expect(await db.first('SELECT version FROM sync_metadata')).toEqual({ version: 2 });
});

test("a movement falls with its caller's transaction, and nobody hears of it", async () => {
  const heard: unknown[] = [];
  const stop = localDataEvents.subscribe((event) => heard.push(event));
  const sale = withDbTransaction(async (db) => {
    await recordInventoryAdjustment({ ...rice, delta: -1, referenceId: 'sale-1' }, { db });
    // A negative delta without a type is a sale, which an isolation location refuses. The first
    // movement has been recorded by then and has to be undone with it.
    await recordInventoryAdjustment({ ...rice, delta: -1, locationId: 'depot' }, { db });
  });
  await expect(sale).rejects.toThrow('Cannot sell from Isolation Depot');
  stop();
  expect([(await stock()).shown, await queued(), heard]).toEqual([7, [], []]);
});

test("the cloud's figure replaces the balance, however often it is told, and queues nothing", async () => {
  await writeStockAuthority(db, 'adum', 'balances_v1');
  const movement = {
    ...rice,
    adjustmentId: 'a1',
    locationId: 'floor',
    adjustmentType: 'recount',
    quantityBefore: 20,
    quantityAfter: 12,
    quantityChange: -8,
  };
  await adoptServerLocationBalances([movement]);
  await adoptServerLocationBalances([movement]);

  expect(await stock()).toMatchObject({ shown: 12, outlet: 12 });
  // Both tellings carry the same adjustment id and leave one ledger row, with 'recount' filed as
  // 'correction'.
  expect(await db.all('SELECT adjustment_type FROM inventory_adjustments')).toEqual([
    { adjustment_type: 'correction' },
  ]);
  expect(await queued()).toEqual([]);
});

test("the cloud's figure of a warehouse does not put back what an outlet has not sent yet", async () => {
  await insertRow('stores', { id: 'adum', name: 'Adum' });
  const packed = { ...rice, locationId: 'warehouse', skipFloorInventory: true, delta: -1 };
  // Takes the warehouse from 3 to 2 and stays in the outbox.
  await recordInventoryAdjustment(packed);
  const counted = { quantityBefore: 3, quantityAfter: 10, quantityChange: 7, adjustmentType: 'correction' };
  await adoptServerLocationBalances([{ ...packed, ...counted, storeId: 'tafo', adjustmentId: 'a1' }]);
  // The cloud's 10 does not include the unsent -1, so the balance becomes 9, while the ledger row
  // keeps the 10 as told.
  expect((await stock()).warehouse).toBe(9);
  expect(await getRow('inventory_adjustments', 'a1')).toMatchObject({ quantity_after: 10 });
});

test('either copy of the authority makes an outlet count by balances, and nonsense changes nothing', async () => {
  await writeStockAuthority(db, 'adum', 'balances_v1');
  // Sets back only the copy in the settings. The one in the app state still says balances, and
  // that is enough.
  await updateRow('store_settings', 'adum', { stock_authority: 'legacy' });
  expect((await stock()).shown).toBe(20);
  expect(await applyIncomingStockAuthority(db, 'adum', 'balances_v9')).toBe('balances_v1');
  // Writes both copies, so the outlet shows its own row's 7 again.
  await applyIncomingStockAuthority(db, 'adum', 'legacy');
  expect([await readStockAuthority(db, 'adum'), (await stock()).shown]).toEqual(['legacy', 7]);
});
