/*
 * Runs the sample data service against a synced test device and its test cloud, from seeding
 * through selling to clearing. The helpers make sales, empty the outlet of goods and read back
 * rows or queued uploads. The tests then compare what is left on the device, in the outbox, in the
 * cloud and, in one case, on a newly set up device. Clearing is tried online, where the server
 * wipes first, and offline, where deletes are queued instead.
 */
import { expect, test } from 'vitest';
import { insertRow, updateRow } from '#db/rows.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { listOutboundStatusItems, uploadsUnderWay } from '#services/sync/health/status.ts';
import { milkSale } from '#tests/stocked-outlet.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { demoDataService } from './demo-data-service.ts';

const shop = useSyncedDevice();
const { db, storeId } = shop;

/**
 * The argument is whatever follows FROM, with or without a WHERE. If no row matches, the fallback
 * at the end comes back, and the checks for absence compare with that.
 */
const idOf = async (sql: string) => (await db.first<{ id: string }>(`SELECT id FROM ${sql}`))?.id ?? '';
const unsent = async () => (await listOpenQueueItems()).map((row) => `${row.entity_type} ${row.operation}`);
const everything = () =>
  Promise.all(
    ['products', 'product_categories', 'customers', 'inventory', 'store_products', 'transactions', 'sales'].map(
      (table) => db.all(`SELECT * FROM ${table}`),
    ),
  );

/**
 * Makes a sale by hand: a header, one line per product and a queued create, but no sales or
 * sale_items rows.
 */
async function sell(id: string, productIds: string[], customer_id: string | null = null): Promise<void> {
  // An existing transaction serves as the model, so columns that do not matter here are filled;
  // its id, customer and numbers are replaced.
  const model = await db.first<any>('SELECT * FROM transactions');
  await insertRow('transactions', { ...model, id, customer_id, transaction_number: id, receipt_number: id });
  for (const product_id of productIds) {
    await insertRow('transaction_items', { id: id + product_id, transaction_id: id, product_id });
  }
  // The entity id carries the store id in front, so clearing has to reduce it to the bare
  // transaction id to recognise the item.
  await enqueue({ entityType: 'transactions', entityId: `${storeId}:${id}`, operation: 'create', payload: {} });
}

/**
 * sellsNothing counts a store's own products as well as its active listings, so both must go. The
 * cloud's listings are switched off too, or the next sync could bring them back.
 */
async function emptyOutlet(): Promise<void> {
  shop.cloud.cloud.db.run('UPDATE store_products SET is_active = 0');
  await db.exec('UPDATE store_products SET is_active = 0; UPDATE products SET store_id = NULL');
}

/**
 * Adds samples, sells one and syncs, so that the cloud knows the sale before a test clears or
 * renames anything.
 */
async function sellSample() {
  await emptyOutlet();
  await demoDataService.addSamples(storeId);
  const [id, sold] = [await idOf('products WHERE is_demo = 1'), newSyncUuid()];
  const items = [{ productId: id, productName: 'Sample', quantity: 1, unitPriceCents: 1e4, subtotalCents: 1e4 }];
  await recordLocalSale(milkSale({ transactionId: sold, storeId, cashierId: undefined, items }));
  await shop.sync();
  return { id, sold };
}

test('samples come and go without a trace on what is real, and nothing of them goes up afterwards', async () => {
  // Seven whole tables are kept as they were before seeding, so the comparison after clearing also
  // catches a changed column in a real row.
  const before = await everything();
  await demoDataService.seedDemoData(storeId);
  expect(await demoDataService.getDemoDataStatus(storeId)).toMatchObject({
    hasBeenSeeded: true,
    demoProductCount: 7,
    demoCustomerCount: 1,
    demoCategoryCount: 3,
  });
  expect(await demoDataService.shouldShowClearDemoButton(storeId)).toBe(true);
  await sell('sample', [await idOf('products WHERE is_demo = 1')]);

  const cleared = await demoDataService.clearDemoData(storeId);
  expect(cleared).toEqual({ productsDeleted: 7, categoriesDeleted: 3, customersDeleted: 1, transactionsDeleted: 1 });
  expect(await everything()).toEqual(before);
  // The customer's create from seeding and the sale's create are both superseded, and no delete is
  // queued because the server did the wipe.
  expect(await unsent()).toEqual([]);
  expect(await demoDataService.shouldShowClearDemoButton(storeId)).toBe(false);
});

test('without the cloud the deletes are queued, and it takes them all', async () => {
  await demoDataService.seedDemoData(storeId);
  await sell('sample', [await idOf('products WHERE is_demo = 1')]);
  shop.setOnline(false);
  await demoDataService.clearDemoData(storeId);
  // Seven products, one customer and one sale make nine deletes. The three categories are missing
  // because no delete is queued for them.
  expect(await unsent()).toEqual([...Array(7).fill('products delete'), 'customers delete', 'transactions delete']);
  const { items } = await listOutboundStatusItems();
  // The nine queued deletes appear to the user as a single upload.
  expect(uploadsUnderWay(items).map(({ entityLabel }) => entityLabel)).toEqual(['Sample data']);
  shop.setOnline(true);
  await shop.sync();
  expect(await shop.cloud.row('transactions', 'sample')).toBeUndefined();
});

test('a real line, and the customer and shelf label that real records use, stay', async () => {
  // With the existing default customer gone, the seeded walk-in is the default, and the check
  // further down can tell whether it was kept or replaced.
  await db.run('DELETE FROM customers WHERE is_default = 1');
  await demoDataService.seedDemoData(storeId);
  const [walkIn, shelf] = [
    await idOf('customers WHERE is_demo = 1'),
    await idOf('product_categories WHERE is_demo = 1'),
  ];
  const real = await idOf('products WHERE is_demo = 0');
  // Putting a real product on a sample shelf is what makes that category count as used.
  await db.run('UPDATE products SET shelf_label_id = ? WHERE id = ?', [shelf, real]);
  await sell('mixed', [real, await idOf('products WHERE is_demo = 1')], walkIn);

  await demoDataService.clearDemoData(storeId);
  // The sale had two lines, and only the one with the sample product is gone.
  expect(await db.all("SELECT product_id FROM transaction_items WHERE transaction_id = 'mixed'")).toEqual([
    { product_id: real },
  ]);
  expect(await idOf('customers WHERE is_default = 1 AND is_demo = 0')).toBe(walkIn);
  expect(await db.first('SELECT is_demo FROM product_categories WHERE id = ?', [shelf])).toEqual({ is_demo: 0 });
  // Both creates still wait, because the customer was adopted and the mixed sale was never
  // emptied.
  expect(await unsent()).toEqual(['customers create', 'transactions create']);
});

test('the cloud deletes no real sale', async () => {
  const id = await idOf('transactions');
  const owner = await shop.cloud.signIn('abena');
  const [result] = await owner.push({ entity_type: 'transactions', operation: 'delete', payload: { id } });
  // The refusal must also leave the row alone, hence the second look at deleted_at in the cloud.
  expect(result.success).toBe(false);
  expect((await shop.cloud.row('transactions', id)).deleted_at).toBeNull();
});

test('an empty outlet that sells from listings gets samples that it can sell, and is empty again afterwards', async () => {
  await emptyOutlet();
  expect(await demoDataService.sellsNothing(storeId)).toBe(true);
  await demoDataService.addSamples(storeId);
  expect((await demoDataService.getDemoDataStatus(storeId)).demoProductCount).toBe(7);
  expect(await demoDataService.sellsNothing(storeId)).toBe(false);
  await demoDataService.clearDemoData(storeId);
  expect(await demoDataService.sellsNothing(storeId)).toBe(true);
  // A sync after clearing must not download the samples again.
  await shop.sync();
  expect((await demoDataService.getDemoDataStatus(storeId)).demoProductCount).toBe(0);
});

// Online the server's wipe removes the samples, offline the queued deletes do so at the next sync;
// both ways must end alike.
test.each([true, false])('samples that were sold and sent up stay away (cleared online: %s)', async (isOnline) => {
  const { id, sold } = await sellSample();
  shop.setOnline(isOnline);
  await demoDataService.clearDemoData(storeId);
  shop.setOnline(true);
  await shop.sync();
  expect(await idOf(`transactions WHERE id = '${sold}' AND deleted_at IS NULL`)).toBe('');

  // A new device has only what the cloud sends it, so finding nothing there shows that the cloud
  // dropped the product and the sale, not just this device.
  await shop.newDevice();
  expect(await idOf(`products WHERE id = '${id}' AND deleted_at IS NULL`)).toBe('');
  expect(await idOf(`transactions WHERE id = '${sold}' AND deleted_at IS NULL`)).toBe('');
  expect(await idOf(`sales WHERE id = '${sold}' AND deleted_at IS NULL`)).toBe('');
});

// After the renaming has been synced, clearing finds 7 - 1 = 6 samples. The sale's only line names
// the product that stayed, so no transaction is touched.
test('a sample that was given another name is the shop’s own, and keeps its sales', async () => {
  const { id, sold } = await sellSample();
  await updateRow('products', id, { name: 'Shea butter' });
  await enqueue({ entityType: 'products', entityId: id, operation: 'update', payload: { id, name: 'Shea butter' } });
  await shop.sync();
  expect(await demoDataService.clearDemoData(storeId)).toMatchObject({ productsDeleted: 6, transactionsDeleted: 0 });
  expect(await shop.cloud.row('products', id)).toMatchObject({ deleted_at: null });
  expect(await shop.cloud.row('transactions', sold)).toMatchObject({ deleted_at: null });
});
