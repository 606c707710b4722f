/*
 * Runs floor adjustments and Isolation Depot moves at two outlets against a test cloud, and
 * compares floor and depot after each stage. The first test isolates goods offline, syncs, and
 * then repeats depot moves whose answers were lost, to show that each counts once. The second test
 * tries adjustments that must fail and expects both figures to stay as they were. Both go through
 * `adjust` and `stock`, and the second takes its starting figures from whatever it finds.
 */
import { describe, expect, test } from 'vitest';
import { demoProductId } from '#tests/cloud.ts';
import { readBalance } from '#tests/stocked-outlet.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { type FloorAdjustment, saveFloorAdjustment } from '../catalog/stock/floor-adjustment.ts';
import { getInventoryProductById } from '../catalog/stock/inventory-list.ts';
import { getIsolationLocationId } from '../inventory/locations.ts';
import { getIsolationBalances, releaseIsolationStock, writeOffIsolationStock } from './isolation.ts';

const product_id = demoProductId('NP-101');

describe.each(['adum', 'tafo'] as const)('at %s', (outlet) => {
  const { db, cloud, storeId, sync, setOnline, newDevice } = useSyncedDevice('abena', outlet);
  // A product that is not found gives NaN for the floor, which matches no expected count, so a
  // missing row can't pass for an empty shelf.
  const stock = async () => ({
    floor: (await getInventoryProductById(storeId, product_id))?.stock_quantity ?? Number.NaN,
    depot: await readBalance(db, product_id, (await getIsolationLocationId(storeId)) ?? ''),
  });
  // By default five are removed as expired; each call overrides only what its case is about.
  const adjust = (entry: Partial<FloorAdjustment>) =>
    saveFloorAdjustment({
      product: { id: product_id, stock_quantity: 0, base_uom_id: null },
      units: [],
      intent: 'adjust',
      mode: 'remove',
      total: 5,
      reason: 'expiry',
      notes: '',
      ...entry,
    });

  test('goods are isolated offline, and leave the depot once although the answer is lost', async () => {
    setOnline(false);
    await adjust({ mode: 'set', total: 33, reason: 'recount' });
    await adjust({ total: 3 });
    await adjust({ total: 2, reason: 'damage' });
    // The recount sets the floor to 33. Taking off 3 and then 2 leaves 28, and both reasons send
    // their goods to the depot, which makes 5.
    expect(await stock()).toEqual({ floor: 28, depot: 5 });
    setOnline(true);
    await sync();

    const release = () => releaseIsolationStock(storeId, { product_id, quantity_base: 2 }, 'release');
    const writeOff = () =>
      writeOffIsolationStock(storeId, { product_id, quantity_base: 1, reason_type: 'loss' }, 'loss');
    for (const send of [release, writeOff]) {
      // The first send fails on the lost answer, the second goes out with the same key and must
      // succeed. Were the key new each time, the goods would leave twice.
      await cloud.addRule({ when: { method: 'POST', path: '*/isolation/*' }, do: { drop: 'after' } });
      await expect(send()).rejects.toThrow();
      await send();
    }
    // 5 less 2 released and 1 written off is 2, already before the sync, as the replies are
    // mirrored. The floor is checked only after it, since a legacy outlet's comes with the sync:
    // 28 + 2 = 30.
    expect((await stock()).depot).toBe(2);
    await sync();
    expect(await stock()).toEqual({ floor: 30, depot: 2 });
    expect(await getIsolationBalances(storeId)).toContainEqual(
      expect.objectContaining({ product_id, quantity_base: 2 }),
    );
    await newDevice();
    expect(await stock()).toEqual({ floor: 30, depot: 2 });
  });

  test('a refused or half-failed adjustment moves nothing', async () => {
    const before = await stock();
    await expect(adjust({ total: before.floor + 1 })).rejects.toThrow('Current stock is only');
    await expect(adjust({ mode: 'set', total: null })).rejects.toThrow('valid count');
    await expect(adjust({ mode: 'set', total: before.floor })).rejects.toThrow('no stock change');
    // Only the row that adds stock fails, which is the depot's half of the move. In SQLite, ABORT
    // undoes just the failing statement, so the floor's half goes back only if both share a
    // transaction.
    await db.exec(`CREATE TEMP TRIGGER full_disk BEFORE INSERT ON inventory_adjustments WHEN NEW.quantity_change > 0
                   BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    await expect(adjust({ total: 1 })).rejects.toThrow('disk full');
    expect(await stock()).toEqual(before);
  });
});
