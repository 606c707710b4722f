// The cloud refuses a product whose code somebody else gave away first. Mending the code frees all that waits of it.
import { expect, test } from 'vitest';
import { productService } from '#services/catalog/product-service.ts';
import { loadProductDetails } from '#services/catalog/products/product-details.ts';
import { countOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { listReviewCards } from '#services/sync/review/review-cards.ts';
import { getProductPriceTiers, saveProductPriceTiers } from '#services/warehouse/price-tiers.ts';
import { loadUnitsDraft, readSharedUnits, saveUnitsDraft } from '#services/warehouse/unit-setup.ts';
import { getProductUomStack, saveProductUomStack } from '#services/warehouse/unit-stacks.ts';
import { demoProductId, demoUnitId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { operation } from '../../../../cloud/testing/operations.ts';

const { cloud, db, storeId, sync, setOnline, newDevice, layAside } = useSyncedDevice();

/**
 * Pushes straight to the cloud from another till, so the device under test learns of the taken
 * code only by being refused. The check matters: had this push failed, the code would still be
 * free.
 */
async function takeCode(code: { sku: string } | { barcode: string }): Promise<void> {
  const till = await cloud.signIn('kwabena');
  expect(await till.push(operation('products', { name: 'Kenkey', price_cents: 500, ...code }))).toMatchObject([
    { success: true },
  ]);
}

test('an edit that the cloud refuses is refused whole, its price and its units too', async () => {
  const gari = demoProductId('NP-105');
  // Offline, so that the edits below wait in the queue until the code has been given away.
  setOnline(false);
  await productService.update({ id: gari, sku: 'TAKEN', priceCents: 4000 });
  const draft = await loadUnitsDraft(gari, readSharedUnits);
  // Swaps the base unit for Bottle in a save of its own, apart from the product edit that carries
  // the bad SKU.
  await saveUnitsDraft(gari, { ...draft, base: { ...draft.base, id: demoUnitId('Bottle'), name: 'Bottle' } });
  await takeCode({ sku: 'TAKEN' });
  setOnline(true);
  await triggerForegroundSync();
  // Reads the live rows as pairs of unit and price, leaving out those marked deleted.
  const unitsOnline = async () =>
    (await cloud.rows('product_uom_stacks', { product_id: gari, deleted_at: null })).map(
      ({ uom_id, sell_price_cents }) => [uom_id, sell_price_cents],
    );
  // The old base unit at its old price of 1400 shows that neither the new price nor the new unit
  // slipped through.
  expect(await unitsOnline()).toContainEqual([draft.base.id, 1400]);
  // One card stands for the whole edit, not one for the product and another for its units.
  expect(await listReviewCards()).toHaveLength(1);

  // Just the SKU is typed again. The price of 4000 and the Bottle unit must follow from what was
  // already waiting.
  await productService.update({ id: gari, sku: 'FREE' });
  await triggerForegroundSync();
  expect(await unitsOnline()).toContainEqual([demoUnitId('Bottle'), 4000]);
  expect(await countOutboxRows(SQL_OPEN)).toBe(0);
});

// The second edit comes before the create is sent, while it counts as being sent, or after it was
// refused.
test.each(['before', 'after', 'during'])(
  'a new product whose barcode was taken goes up whole once that is mended; edited %s the refusal',
  async (when) => {
    setOnline(false);
    const made = { storeId, name: 'Fufu', priceCents: 900, barcode: '6001234567899', stockQuantity: 5 };
    const { id } = await productService.create(made);
    // Sets the state of the queued create by hand, to imitate one that is on its way.
    const sendCreate = (status: string) =>
      db.run("UPDATE sync_queue SET sync_status = ? WHERE operation = 'create' AND entity_id = ?", [status, id]);
    if (when === 'during') await sendCreate('processing');
    if (when !== 'after') await productService.update({ id, name: 'Fufu powder' });
    // Back to pending, so that the sync below sends the create and meets the refusal.
    if (when === 'during') await sendCreate('pending');
    await takeCode({ barcode: made.barcode });
    setOnline(true);
    await triggerForegroundSync();
    if (when === 'after') await productService.update({ id, name: 'Fufu powder' });
    // Sends the edit in the 'after' case. In the other two nothing new was typed, and there must
    // still be a single card.
    await triggerForegroundSync();
    const cards = await listReviewCards();
    expect(cards.map(({ explanation }) => explanation)).toMatchObject([
      { title: expect.stringContaining('Fufu'), whatHappened: expect.stringContaining('barcode') },
    ]);

    await productService.update({ id, barcode: '6001234567900' });
    await triggerForegroundSync();
    // No row may stay open: neither the refused create nor the rename that waited behind it.
    expect(await countOutboxRows(SQL_OPEN)).toBe(0);
    expect((await loadProductDetails(id, storeId))?.syncState.status).toBe('synced');
    expect(await cloud.row('products', id)).toMatchObject({ name: 'Fufu powder', barcode: '6001234567900' });
    // One row of exactly 5 shows that the opening stock was neither lost with the refusal nor
    // counted twice.
    expect(await cloud.rows('inventory', { product_id: id })).toMatchObject([{ quantity: 5 }]);
  },
);

test('the packs and volume prices of a new product reach the other tills once its SKU is mended', async () => {
  // The first device becomes the other till, and the product is made on the second.
  const back = layAside();
  await newDevice('kwabena');
  setOnline(false);
  const { id } = await productService.create({ storeId, name: 'Fufu', priceCents: 900, sku: 'TAKEN' });
  const [bottle, carton] = [demoUnitId('Bottle'), demoUnitId('Carton')];
  const stack = [
    { uom_id: bottle, conversion_factor: 1, sell_price_cents: 900 },
    { uom_id: carton, conversion_factor: 12, sell_price_cents: 10_000 },
  ];
  // Packs and prices are saved while the product itself is still unsent, so they depend on a
  // create that will be refused.
  await saveProductUomStack(id, stack, bottle);
  await saveProductPriceTiers(id, [
    { uomId: bottle, minQuantity: 10, maxQuantity: null, unitPriceCents: 800, channel: 'both' },
  ]);
  await takeCode({ sku: 'TAKEN' });
  setOnline(true);
  await triggerForegroundSync();
  const resume = layAside();

  await back();
  // The other till syncs while the product is still held back. The packs and prices were saved
  // before this pull, and must reach it all the same once the SKU is mended.
  await sync();
  await resume();
  await productService.update({ id, sku: 'FREE' });
  await sync();
  await back();
  await sync();
  // Checks the order too: the base unit Bottle first, then the Carton of 12.
  expect((await getProductUomStack(id)).map(({ uom_id }) => uom_id)).toEqual([bottle, carton]);
  expect(await getProductPriceTiers(id)).toMatchObject([{ unitPriceCents: 800 }]);
});
