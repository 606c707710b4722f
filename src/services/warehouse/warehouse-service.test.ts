/*
 * Drives the warehouse service on a test device with a local database, a queue of unsent changes
 * and a test cloud. Most cases note the warehouse's balance, move stock from the device, from a
 * colleague or from both, and read the balance before and after a sync; the two readings must
 * agree, or the device showed a wrong figure in between. The cases on units and volume prices
 * follow a save from the device to the cloud and on to a second device. Rice is counted in bags,
 * 20 to a bale.
 */
import { setTimeout } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { nowIso, nowMs, toIso } from '#lib/time.ts';
import { countMetadata } from '#lib/trade/goods/stock-count.ts';
import { DEMO_BUSINESS, demoProductId, demoUnitId } from '#tests/cloud.ts';
import { readBalance } from '#tests/stocked-outlet.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { operation } from '../../../cloud/testing/operations.ts';
import { productService } from '../catalog/product-service.ts';
import { getFloorLocationId } from '../inventory/locations.ts';
import { recordInventoryAdjustment } from '../inventory/movements.ts';
import { takeBackUnsentMovement } from '../inventory/unsent-stock.ts';
import type { OutboxRow } from '../outbox/types.ts';
import { applyServerAdjustmentRows } from './server-adjustments.ts';
import { normalizeOutletSupplierRows } from './suppliers.ts';
import type { UomStackRow } from './unit-stacks.ts';
import { warehouseService as warehouse } from './warehouse-service.ts';
import { listWarehouseEvents } from './weekly-flow.ts';

const { db, cloud, storeId, sync, setOnline, newDevice } = useSyncedDevice();
const { warehouseId } = DEMO_BUSINESS;
const [rice, bag, bale] = [demoProductId('NP-101'), demoUnitId('Bag'), demoUnitId('Bale')];
/**
 * Read anew at each call, so a test can compare the balance before and after a step.
 */
const stored = () => readBalance(db, rice, warehouseId);
const recount = { product_id: rice, store_id: storeId, location_id: warehouseId, adjustment_type: 'recount' };
/**
 * Makes each write of the given kind to one table fail as on a full disk, while other tables still
 * take writes. The trigger's name is fixed, so it has to be dropped before another table can be
 * broken on the same connection.
 */
const breakTable = (table: string, write = 'INSERT') =>
  db.exec(`CREATE TEMP TRIGGER full_disk BEFORE ${write} ON ${table} BEGIN SELECT RAISE(ABORT, 'disk full'); END`);

test('a delivery and a transfer show on the device at once, and a repeated receive changes nothing', async () => {
  const [before, floor] = [await stored(), (await getFloorLocationId(storeId)) ?? ''];
  const form = { merchant_id: DEMO_BUSINESS.id, store_id: storeId, vendor_name: 'Aveyime Mills' };
  const create = (contact_phone: string) => warehouse.createSupplier({ ...form, contact_phone }, 'form');
  const { id: supplierId } = await create('+233244000110');
  // Corrected after an answer that was lost.
  const supplier = await create('+233244000111');
  // The form id `form` ties the three calls together: the corrected phone number changes the
  // supplier that the first call made, and an exact repeat returns it as it is.
  expect(await create('+233244000111')).toEqual(supplier);
  expect(supplier).toMatchObject({ id: supplierId, contact_phone: '+233244000111' });
  expect(await warehouse.getSuppliers()).toContainEqual(supplier);
  const line = { product_id: rice, uom_id: bale };
  const delivery = await warehouse.createConsignment({
    store_id: storeId,
    supplier_id: supplier.id,
    destination_location_id: warehouseId,
    items: [{ ...line, quantity_ordered: 3, cost_per_unit: 50000 }],
  });
  expect(await warehouse.receiveConsignment(delivery.id)).toEqual({ success: true });

  const { id } = await warehouse.createTransfer({
    source_store_id: storeId,
    destination_store_id: storeId,
    source_location_id: warehouseId,
    destination_location_id: floor,
    items: [{ ...line, quantity: 1 }],
  });
  await warehouse.shipTransfer(id);
  expect((await warehouse.previewReceiveTransfer(id)).items).toMatchObject([{ quantity_after: 260 }]);
  await warehouse.receiveTransfer(id);
  // Received a second time on purpose, after the transfer, so that a repeat would show in the
  // balance below.
  await warehouse.receiveConsignment(delivery.id);
  // Three bales in and one out is 60 - 20 = 40 for the warehouse, and the floor has the 260 that
  // the preview promised. A second booking of the delivery would give 100 instead of 40.
  expect([await stored(), await readBalance(db, rice, floor)]).toEqual([before + 40, 260]);
  expect((await warehouse.getTransfers(storeId, { status: 'received' }))[0]).toMatchObject({ id, item_count: 1 });
  expect((await warehouse.getConsignments(storeId))[0]).toMatchObject({ status: 'received', total_cost: 150000 });
  await sync();
  expect((await listWarehouseEvents(warehouseId)).slice(0, 2)).toMatchObject([
    { id, kind: 'transfer', isOutbound: true, products: 1, reference: expect.stringMatching(/^TR-/) },
    { id: delivery.id, kind: 'consignment', isOutbound: false, reference: delivery.reference_number },
  ]);
});

test('a count moves stock once, and is no failure when only the device could not write it', async () => {
  const before = await stored();
  await warehouse.adjustStock({ ...recount, quantity_change: 5 }, { idempotencyKey: 'count' });
  // The same key makes this a repeat of the call above, so the balance rises by 5 and not by 10.
  await warehouse.adjustStock({ ...recount, quantity_change: 5 }, { idempotencyKey: 'count' });
  expect(await stored()).toBe(before + 5);

  await breakTable('inventory_adjustments');
  // The cloud has booked the 2 although the device cannot write its own row, so the call must
  // succeed: an error would lead somebody to enter the count again. The sync below then brings the
  // device to the cloud's figure.
  const reply = await warehouse.adjustStock({ ...recount, quantity_change: 2 });
  expect(reply.location_balance?.quantity_after).toBe(before + 7);
  await db.exec('DROP TRIGGER full_disk');
  await sync();
  expect(await stored()).toBe(before + 7);
});

test('a count has seen what was moved before it, also where that is still to go up', async () => {
  const before = await stored();
  const move = (delta: number) =>
    recordInventoryAdjustment({ storeId, productId: rice, locationId: warehouseId, delta, adjustmentType: 'manual' });
  await move(-3);
  // The time of the count has to fall between the two movements: 1 ms later puts it after the -3,
  // and the wait of 5 ms puts the -1 after it.
  const at = toIso(nowMs() + 1);
  await setTimeout(5);
  await move(-1);
  // The count, not the change of 5, decides the balance. It found `before - 3`, so the unsent -3
  // is already in it, and only the later -1 still comes off: `before - 4`. Sending both movements
  // up must not take the 3 off again.
  await warehouse.adjustStock({ ...recount, quantity_change: 5, count: { quantity: before - 3, at } });
  expect(await stored()).toBe(before - 4);
  await sync();
  expect(await stored()).toBe(before - 4);

  await move(-2);
  // The colleague counts 50 on the cloud, at a time after the device's unsent -2.
  const colleague = await cloud.signIn('abena');
  const metadata = { counted_quantity: 50, counted_at: toIso(nowMs() + 1) };
  await colleague.succeed('POST', '/inventory/adjust', { ...recount, quantity_change: 0, metadata });
  const row = await db.first<OutboxRow>(`SELECT * FROM sync_queue WHERE sync_status = 'pending'`);
  // Held back for review, the -2 stays off the cloud while the count comes down, which is why the
  // sync reports one unsent change.
  await db.run(`UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'needs_review' WHERE id = ?`, [
    row!.id,
  ]);
  await expect(sync()).rejects.toThrow('1 unsent');
  expect(await stored()).toBe(50);
  // Taking back the -2 would normally add 2. The count of 50 was made after it and covers it, so
  // the balance must be neither 48 before this step nor 52 after it.
  await takeBackUnsentMovement(row!, db);
  expect(await stored()).toBe(50);
});

test('a count of the floor that the cloud has taken has seen a sale that it has not', async () => {
  const floor = (await getFloorLocationId(storeId)) ?? '';
  const sale = { storeId, productId: rice, delta: -2 };
  await recordInventoryAdjustment(sale);
  // The waits give the sale, the count and the second sale different times, since their order
  // decides which sale the count has seen.
  await setTimeout(5);
  const metadata = countMetadata({ quantity: 90, at: nowIso() });
  const delta = 90 - (await readBalance(db, rice, floor));
  await recordInventoryAdjustment({ ...sale, delta, adjustmentType: 'manual', referenceType: 'count', metadata });
  await setTimeout(5);
  await recordInventoryAdjustment({ ...sale, delta: -1 });
  const result = { success: false, retriable: true, error: 'Busy' };
  // The cloud turns down the first inventory change, the sale of 2, as busy, but takes the count
  // that was made after it.
  await cloud.addRule({ when: { entity_type: 'inventory', nth: 1 }, do: { result }, times: 0 });
  await expect(sync()).rejects.toThrow('1 unsent');
  // Counted 90, less the sale of 1 that came later, is 89. Taking the waiting sale off as well
  // would show 87. The balance stays at 89 once that sale has gone up too.
  expect(await readBalance(db, rice, floor)).toBe(89);
  await cloud.clearRules();
  await sync();
  expect(await readBalance(db, rice, floor)).toBe(89);
});

test('a delivery that comes while the answer to an upload is lost leaves out nothing and counts nothing twice', async () => {
  const before = await stored();
  const delivery = await warehouse.createConsignment({
    store_id: storeId,
    supplier_id: (
      await warehouse.createSupplier(
        { merchant_id: DEMO_BUSINESS.id, store_id: storeId, vendor_name: 'Ejura Farms' },
        'ejura',
      )
    ).id,
    destination_location_id: warehouseId,
    items: [{ product_id: rice, uom_id: bale, quantity_ordered: 1, cost_per_unit: 50000 }],
  });
  const move = (delta: number) =>
    recordInventoryAdjustment({ storeId, productId: rice, locationId: warehouseId, delta, adjustmentType: 'manual' });
  await move(-3);
  // The cloud books the -3, but the device does not learn of it and still has the movement as
  // unsent.
  await cloud.addRule({ when: { path: '/sync/push' }, do: { drop: 'after' } });
  await expect(sync()).rejects.toThrow();
  await move(-1);
  await warehouse.receiveConsignment(delivery.id);
  // The balance is -3 - 1 + 20 = +16. The cloud's figure at the receive holds the -3 and the 20
  // but not the -1, so the device has to add only the movement that the cloud lacks. Counting the
  // -3 again would give +13, and leaving out the -1 would give +17.
  expect(await stored()).toBe(before + 16);
  await sync();
  expect(await stored()).toBe(before + 16);
});

test('goods that were unloaded and counted before they are received show once on the device, also before its next sync', async () => {
  const before = await stored();
  // With no unit named, the 20 are base units, and the cost may stay open.
  const items = [{ product_id: rice, quantity_ordered: 20, cost_per_unit: null }];
  const form = { store_id: storeId, destination_location_id: warehouseId, items };
  const delivery = await warehouse.createConsignment(form);
  const colleague = await cloud.signIn('abena');
  // The colleague's count already includes the 20 unloaded bags, and this device has not heard of
  // it.
  const metadata = { counted_quantity: before + 20, counted_at: toIso(nowMs() + 1) };
  await colleague.succeed('POST', '/inventory/adjust', { ...recount, quantity_change: 0, metadata });
  await warehouse.receiveConsignment(delivery.id);
  // The count came before the receive and holds the goods, so receiving them must not add another
  // 20. The device has to get this right from the answer alone, since the sync follows only
  // afterwards.
  expect(await stored()).toBe(before + 20);
  await sync();
  expect(await stored()).toBe(before + 20);
});

test('a count whose answer was lost can be sent again, or corrected', async () => {
  const before = await stored();
  // The key and the change of 5 are the same in each call; only the counted quantity and its time
  // differ.
  const send = (quantity: number, at: string) =>
    warehouse.adjustStock(
      { ...recount, quantity_change: 5, count: { quantity, at } },
      { idempotencyKey: 'the same difference' },
    );
  await send(before + 5, toIso(nowMs() - 2000));
  // A later time with the same quantity is a repeat and moves nothing. The next call counts 5
  // more, and so counts as a correction even under the used key.
  await send(before + 5, toIso(nowMs() - 1000));
  expect(await stored()).toBe(before + 5);
  await send(before + 10, nowIso());
  expect(await stored()).toBe(before + 10);
});

test('rows that the ledger cannot take are skipped, and so are nameless suppliers', async () => {
  const row = { id: 'a', product_id: rice, store_id: storeId, adjustment_type: 'Received', quantity_change: '4' };
  const rows = [row, { ...row, id: 'b', adjustment_type: 'recount' }, { ...row, id: 'c', store_id: ' ' }];
  // Skipped rows show up neither as applied nor as failed. Row `a` passes although its type has a
  // capital and its quantity is text; `b` falls out for its type and `c` for its blank outlet.
  expect(await applyServerAdjustmentRows(rows, null)).toEqual({ applied: 1, failed: 0 });
  // A numeric id becomes text, the name is trimmed and a missing time becomes an empty string.
  expect(normalizeOutletSupplierRows({ data: [{ id: 7, name: ' Ama ' }, { id: 8 }] })).toMatchObject([
    { id: '7', vendor_name: 'Ama', created_at: '' },
  ]);
});

test('units and volume prices saved offline reach a second device, with the new main price', async () => {
  const sack = await warehouse.createGlobalUnit({ name: 'Half sack', abbreviation: 'hs' });
  const [base] = await warehouse.getProductUomStack(rice);
  setOnline(false);
  const pack = { uom_id: sack.id, conversion_factor: 25, display_order: 1, allow_selling: true, sell_price_cents: 7e4 };
  // The bag is sent with a factor of 12 but named as the base unit, so it must come back with 1.
  // Its price of 3300 also becomes the product's price.
  await warehouse.saveProductUomStack(
    rice,
    [{ ...base, uom_id: bag, conversion_factor: 12, sell_price_cents: 3300 }, pack],
    bag,
  );
  const tier = { uomId: bag, minQuantity: 10, maxQuantity: null, unitPriceCents: 3000, channel: 'both' } as const;
  await warehouse.saveProductPriceTiers(rice, [tier, { ...tier, minQuantity: 50 }]);
  // The saved list replaces the old one: the tier from 10 is left out here and so is removed,
  // which leaves the one from 50.
  await warehouse.saveProductPriceTiers(rice, (await warehouse.getProductPriceTiers(rice)).slice(1));

  async function expectSaved() {
    expect(await warehouse.getProductUomStack(rice)).toMatchObject([
      { uom_name: 'Bag', conversion_factor: 1, sell_price_cents: 3300 },
      { uom_name: 'Half sack', conversion_factor: 25, pos_enabled: true, allow_buying: false },
    ]);
    expect(await warehouse.getProductPriceTiers(rice)).toMatchObject([{ minQuantity: 50 }]);
    expect((await productService.getById(rice))?.price_cents).toBe(3300);
  }
  await expectSaved();
  setOnline(true);
  await sync();
  // The same checks now run on a device that did not make the changes, so they can pass only if
  // the queue carried them to the cloud.
  await newDevice('kwabena');
  await expectSaved();
});

test("a save leaves alone the unit that it doesn't change, and so a colleague's new price of it", async () => {
  const [base, pack] = (await warehouse.getProductUomStack(rice)) as [UomStackRow, UomStackRow];
  const { id, product_id, uom_id } = pack;
  const repriced = { id, product_id, uom_id, sell_price_cents: 61_000 };
  // The new price goes to the cloud alone; `pack` on this device still has the old one.
  await (await cloud.signIn('kwabena')).push(operation('product_uom_stacks', repriced, 'update'));
  // Only the bag differs from what was read. If the unchanged `pack` were written as well, its old
  // price would replace the colleague's 61,000.
  await warehouse.saveProductUomStack(rice, [{ ...base, sell_price_cents: 3300 }, pack], bag);
  await sync();
  const prices = (await warehouse.getProductUomStack(rice)).map(({ sell_price_cents }) => sell_price_cents);
  expect(prices).toEqual([3300, 61_000]);
});

test('a pack whose unit is missing is still read, and a save that fails half-way goes to the cloud alone', async () => {
  // Removes the bale's name but not its row for rice, which must still be listed; otherwise the
  // next save would take the bale for a unit that was dropped.
  await db.run('DELETE FROM global_units WHERE id = ?', [bale]);
  const stack = await warehouse.getProductUomStack(rice);
  expect(stack.map(({ uom_id }) => uom_id)).toEqual([bag, bale]);

  await breakTable('product_uom_stacks', 'UPDATE');
  // The bale is left out, so its row has to be removed, and the trigger makes the device's write
  // fail. The save still succeeds through the cloud.
  expect(await warehouse.saveProductUomStack(rice, stack.slice(0, 1), bag)).toEqual({
    success: true,
    base_uom_id: bag,
  });
  // Nothing of the failed write may stay in the queue, or the next sync would send the change
  // again. On the cloud a removed unit keeps its row with `deleted_at` set, so only rows without
  // it are counted.
  expect(await db.all('SELECT * FROM sync_queue')).toEqual([]);
  expect((await cloud.rows('product_uom_stacks', { product_id: rice })).filter((row) => !row.deleted_at)).toHaveLength(
    1,
  );
});
