/*
 * Runs saveProduct against a synced test device and a test cloud, and checks above all that saving
 * again changes the same product instead of making a second one. openWizard stands in for the
 * screen: it holds one form and one progress object, and each `save` merges its changes into that
 * form first. Most tests sync before they look at cloud rows, since saving writes on the device.
 * The rest covers packs, units sold in parts, masters, refused saves and photos.
 */
import { expect, test, vi } from 'vitest';
import { imageUploadQueue } from '#services/catalog/images/upload-queue.ts';
import { listBusinessMedia } from '#services/catalog/media-library.ts';
import { readOutletCatalog } from '#services/catalog/outlet-catalog.ts';
import { productService } from '#services/catalog/product-service.ts';
import { unitNamed } from '#services/catalog/units/unit-catalog.ts';
import { persistUomConfiguratorPayload, readUnitSetup } from '#services/warehouse/unit-setup.ts';
import { DEMO_BUSINESS, demoUnitId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { EMPTY_PRODUCT_FORM, type ProductForm } from './product-form.ts';
import { newSaveProgress, saveProduct } from './save-product.ts';

const { db, cloud, storeId, sync, setOnline } = useSyncedDevice();

async function openWizard(isMaster = false) {
  const { catalogId, merchantId } = await readOutletCatalog(storeId);
  const form = { ...EMPTY_PRODUCT_FORM, name: 'Shito 250 g', price: '18', unit: unitNamed([], 'Tin'), catalogId };
  const progress = newSaveProgress();
  // Changes the form in place and returns it, so what one save sets is still there for the next,
  // and saveProduct can write to the same form through `context.set`.
  const set = (changes: Partial<ProductForm>) => Object.assign(form, changes);
  // `progress` is shared by all saves of one wizard; it is how a later save finds the product made
  // by an earlier one.
  const context = { isMaster, storeId, merchantId, mayWriteCatalog: true, progress, set };
  return { form, progress, save: (changes: Partial<ProductForm> = {}) => saveProduct(set(changes), context) };
}

test('back on Pricing, a new price and base unit change the same product and keep its packs', async () => {
  const { form, progress, save } = await openWizard();
  // A typed '0' has to arrive as the number 0 and not be taken for an empty threshold.
  await save({ lowStockThreshold: '0' });
  const id = progress.product?.id ?? '';
  const carton = { uomId: demoUnitId('Carton'), displayName: 'Carton', conversionFactor: 12, sellPriceCents: 20000 };
  // Spreads the stored setup, so the carton is added without touching the base unit.
  await persistUomConfiguratorPayload(id, { ...(await readUnitSetup(id)).payload, sellingUnits: [carton] });
  await save({ price: '19', unit: unitNamed([], 'Bottle') });

  await sync();
  // The array must match in length too, so a second product of that name would fail here. The
  // price '19' is 1900 cents.
  expect(await cloud.rows('products', { name: form.name })).toMatchObject([
    { id, sku: form.sku, price_cents: 1900, low_stock_threshold: 0 },
  ]);
  const { sell_options } = await productService.getSellOptions(id, storeId);
  expect(sell_options.map((unit) => [unit.uom_name, unit.sell_price_cents])).toEqual([
    ['Bottle', 1900],
    ['Carton', 20000],
  ]);

  // With the row marked as deleted there is nothing left to update, and the save must say so
  // instead of passing silently.
  await db.run("UPDATE products SET deleted_at = '2026-01-01' WHERE id = ?", [id]);
  await expect(save()).rejects.toThrow('Failed to save product details.');
});

test('what is weighed sells in parts, until somebody switches that off', async () => {
  const { progress, save } = await openWizard();
  const sellsInParts = async () => {
    await sync();
    const units = await cloud.rows('product_uom_stacks', { product_id: progress.product?.id ?? '', deleted_at: null });
    return units.map(({ is_fractional }) => is_fractional);
  };
  await save({ unit: unitNamed([], 'Kg.') });
  expect(await sellsInParts()).toEqual([true]);
  const id = progress.product?.id ?? '';
  const { payload } = await readUnitSetup(id);
  await persistUomConfiguratorPayload(id, {
    ...payload,
    baseAdvanced: { ...payload.baseAdvanced, isFractional: false },
  });
  // The unit is unchanged here, so the switch made by hand must survive. The next save picks a new
  // unit, which sets the default for that unit again.
  await save({ price: '19' });
  expect(await sellsInParts()).toEqual([false]);
  await save({ unit: unitNamed([], 'Litre') });
  expect(await sellsInParts()).toEqual([true]);
});

test('a master is made once, however often the save is tried', async () => {
  const { form, progress, save } = await openWizard(true);
  // Only the first create fails; the later save reaches the real one. The master has been made by
  // then, which is the state the retry must cope with.
  vi.spyOn(productService, 'create').mockRejectedValueOnce(new Error('The disk is full.'));
  await expect(save({ taxExempt: true })).rejects.toThrow('disk');
  // As after an answer that was lost, with the master pulled meanwhile.
  progress.master = undefined;
  await sync();
  await save();
  await sync();
  expect(await cloud.rows('products', { name: form.name })).toMatchObject([
    { id: progress.product?.id, tax_exempt: true },
  ]);
  // The retry must not give the master a second base unit either.
  expect(await cloud.rows('product_uom_stacks', { product_id: progress.masterId, deleted_at: null })).toHaveLength(1);
});

test('nothing is saved with a taken code, or at an outlet without a catalog', async () => {
  const { progress, save } = await openWizard();
  await expect(save({ sku: 'np-101' })).rejects.toMatchObject({ code: 'SKU_EXISTS' });
  // The form still holds the taken code, so the save below clears it; otherwise that error could
  // come first.
  await db.run('UPDATE stores SET catalog_id = NULL');
  await expect(save({ sku: '' })).rejects.toMatchObject({ title: 'This store has no catalog' });
  expect(progress.product).toBeUndefined();
});

test("a gallery picture becomes the new product's photo, once", async () => {
  const { progress, save } = await openWizard();
  const [asset] = (await listBusinessMedia(DEMO_BUSINESS.id, { storeId })).items;
  // The empty `uri` shows that the picture is attached by its id and not copied from a file.
  await save({ photo: { uri: '', mediaAssetId: asset?.id } });
  // The form still carries the photo in this second save, yet the product must end up with one
  // image.
  await save({ price: '19' });
  await sync();
  const id = progress.product?.id ?? '';
  expect(await cloud.rows('product_images', { product_id: id })).toMatchObject([{ media_asset_id: asset?.id }]);
  expect((await productService.getById(id))?.image_url).toBe(asset?.image_url);
});

test('a gallery picture for a product that has not reached the cloud waits for it', async () => {
  const { progress, save } = await openWizard();
  const [asset] = (await listBusinessMedia(DEMO_BUSINESS.id, { storeId })).items;
  // The picture needs a readable address this time, because a copy is made from it while the
  // product is unsent.
  const uri = URL.createObjectURL(new Blob([Uint8Array.of(0xff, 0xd8, 0xff, 0xe0, ...new Uint8Array(2000))]));
  setOnline(false);
  await save({ photo: { uri, mediaAssetId: asset?.id } });
  setOnline(true);
  // The product has to reach the cloud before the queue can deliver its picture, so the order of
  // these two calls matters.
  await sync();
  await imageUploadQueue.processQueue();
  // Polled, as the row may appear a little after the queue has been processed.
  await expect.poll(() => cloud.rows('product_images', { product_id: progress.product!.id })).toHaveLength(1);
});
