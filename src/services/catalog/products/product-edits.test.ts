/*
 * Exercises price and detail edits, deletion and shelf labels on a local database that syncs with
 * a test cloud. Edits mostly go through save, which lays the typed values over the stored ones,
 * checks both halves and writes them together. To show that a change has travelled, a test syncs
 * and then reads the cloud's rows or starts a new device. Order matters within a test: a cap set
 * after a discount was saved meets a discount that is already there.
 */
import { expect, test } from 'vitest';
import { upsertRow } from '#db/rows.ts';
import { loadUnitsDraft, readSharedUnits, saveUnitsDraft } from '#services/warehouse/unit-setup.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoProductId, demoUnitId } from '#tests/cloud.ts';
import { openSecondBusiness, SPICES } from '#tests/second-business.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { categoryService } from '../category-service.ts';
import { queryStoreProductsPage } from '../list/store-products.ts';
import { productService } from '../product-service.ts';
import { createProduct } from './create-product.ts';
import { deleteProductPermanently, getProductDeleteImpact } from './delete-product.ts';
import { loadProductDetails } from './product-details.ts';
import {
  chargeWith,
  checkDetailsEdit,
  checkPriceEdit,
  type DetailInputs,
  type PriceInputs,
  saveProductEdits,
  storedDetailInputs,
  storedPriceInputs,
} from './product-edits.ts';

const { db, cloud, storeId, sync, newDevice } = useSyncedDevice();
const noodles = demoProductId('NP-137');
const load = async (at = storeId) => (await loadProductDetails(noodles, at))!;

/**
 * Both checks work from the same loaded details and finish before anything is written, so a
 * refusal leaves the product untouched. A check gives null when nothing changed, and those are
 * dropped. Being async, save turns a throw from checkPriceEdit into a rejection that the tests can
 * await.
 */
async function save(price: Partial<PriceInputs>, typed: Partial<DetailInputs> = {}) {
  const details = await load();
  const edits = [
    checkPriceEdit(details, { ...storedPriceInputs(details), ...price }),
    await checkDetailsEdit(details, { ...storedDetailInputs(details), ...typed }),
  ].filter((edit) => edit !== null);
  await saveProductEdits(details.product, edits);
}

/**
 * Makes each insert into the outbox abort, to show that the local write beside it is rolled back.
 * The trigger has to be dropped before the test queues anything again.
 */
const refuseOutbox = () =>
  db.exec("CREATE TRIGGER full BEFORE INSERT ON sync_queue BEGIN SELECT RAISE(ABORT, 'disk full'); END");

test('a price or discount that makes no sense, or passes the cap either way, is refused', async () => {
  await upsertRow('store_settings', { store_id: storeId, max_product_discount_percent: 20 });
  // Each case is laid over a price of 10,000 with a cap of 20. In the last one the percentage of
  // 15 would pass, but 7900 is 21% off, and the greater of the two is held against the cap.
  const refusals: [Partial<PriceInputs>, string][] = [
    [{ priceCents: 0 }, 'Invalid Price'],
    [{ discountPriceCents: 10_000 }, 'Invalid Discount Price'],
    [{ discountPercentage: 100 }, 'Invalid Discount Percentage'],
    [{ discountPercentage: 21 }, 'Discount cap exceeded'],
    [{ discountPriceCents: 7900, discountPercentage: 15 }, 'Discount cap exceeded'],
  ];
  for (const [inputs, title] of refusals)
    await expect(save({ priceCents: 10_000, ...inputs })).rejects.toMatchObject({ title });
  // Exactly 20% off: the cap itself is still allowed.
  await save({ priceCents: 10_000, discountPriceCents: 8000 });
});

test('a percentage follows a new price, and its days come back as typed in any time zone', async () => {
  await upsertRow('store_settings', { store_id: storeId, timezone: 'Africa/Nairobi' });
  // One single day, so a shift of either end by the time zone would come back as another date.
  const days = { discountStartDate: '2031-03-05', discountEndDate: '2031-03-05' };
  await save({ priceCents: 1000, discountPercentage: 10, ...days });
  await save({ priceCents: 2000 });
  // 10% off 2000. The second save typed only the price, so the discount price had to be worked out
  // anew.
  expect((await load()).product.discount_price_cents).toBe(1800);
  expect(storedPriceInputs(await load())).toMatchObject(days);
});

test('a product of another business shows as at its own outlet, not as at the open one', async () => {
  // The open outlet belongs to another business than the product, so the details fall back to the
  // product's own outlet, and its GHS shows instead of NGN.
  await upsertRow('stores', { id: 'spices', merchant_id: 'other', name: 'Yaw Spices', currency_code: 'NGN' });
  expect(await load('spices')).toMatchObject({ storeId, currency: 'GHS', isActive: true });
  // This device may not know yet what is listed there.
  await db.run('DELETE FROM store_products WHERE product_id = ?', [noodles]);
  // With no listing row and the open outlet set aside, a missing row is not read as hidden.
  expect((await load('spices')).isActive).toBe(true);
});

test.each([
  ['beside an open outlet', { id: storeId, name: 'Adum', merchant_id: DEMO_BUSINESS.id }],
  ['with none open in this window', null],
])(
  'a product that the Control Centre makes and edits for another business reaches it, %s',
  async (_where, selectedStore) => {
    openSecondBusiness(cloud);
    const { id, outlets, catalogId } = SPICES;
    const made = {
      storeId: outlets.bantama.id,
      merchantId: id,
      catalogId,
      name: 'Cloves',
      baseUomId: demoUnitId('Piece'),
    };
    // The outlet selected here is never the one the product is made for, so the create has to go
    // by the ids it is given.
    useAuthStore.setState({ selectedStore });
    const product = await createProduct({ ...made, priceCents: 500 });
    await sync();
    expect(await cloud.rows('product_uom_stacks', { product_id: product.id })).toMatchObject([
      { sell_price_cents: 500 },
    ]);
    // Names neither outlet nor business: both have to come from the stored product, or the change
    // would go to the wrong place.
    await productService.update({ id: product.id, priceCents: 650 });
    await sync();
    expect(await cloud.row('products', product.id)).toMatchObject({ price_cents: 650, store_id: made.storeId });
  },
);

test("an outlet's own price is what its product page shows and changes", async () => {
  const soap = demoProductId('NP-151');
  const { tafo } = DEMO_OUTLETS;
  await newDevice('abena', 'tafo');
  await upsertRow('store_settings', { store_id: tafo.id, max_product_discount_percent: 5 });
  // An offer from elsewhere, beyond this outlet's cap, is not in its way.
  await productService.update({ id: soap, discountPriceCents: 700 });
  const details = (await loadProductDetails(soap, tafo.id))!;
  // The outlet's own price, while the product's shared price is 900.
  expect(storedPriceInputs(details).priceCents).toBe(1000);
  // The offer of 700 would be 30% off 1000; the cap of 5 stops it at 950.
  expect(chargeWith(details, storedPriceInputs(details))).toEqual({ listPriceCents: 1000, unitPriceCents: 950 });
  // Meanwhile the back office stops selling single bars there.
  const place = { store_id: tafo.id, product_id: soap, uom_id: details.product.base_uom_id ?? '' };
  // Changed in the cloud without a sync, so the details loaded above are out of date when the edit
  // below is saved from them.
  await cloud.change('store_product_sell_options', 'update', { ...place, sell_price_cents: 1000, is_active: false });
  const edit = checkPriceEdit(details, { ...storedPriceInputs(details), priceCents: 1100 });
  await saveProductEdits(details.product, [edit]);
  // Only the outlet's price moves; the shared one stays at 900 for the others.
  expect((await loadProductDetails(soap, tafo.id))!).toMatchObject({
    outletPriceCents: 1100,
    product: { price_cents: 900 },
  });
  await sync();
  // The new price arrives and is_active stays false: saving a price must not put the unit back on
  // sale from the device's older copy.
  expect(await cloud.rows('store_product_sell_options', place)).toMatchObject([
    { sell_price_cents: 1100, is_active: false },
  ]);
  expect(await cloud.rows('store_products', { store_id: tafo.id, product_id: soap })).toMatchObject([
    { price_cents: 1100 },
  ]);
  expect(await cloud.row('products', soap)).toMatchObject({ price_cents: 900 });
});

test('a discount that nobody touched stops no other change, and a new price is held to the cap on every page', async () => {
  await save({ priceCents: 10_000, discountPriceCents: 8000 });
  await upsertRow('store_settings', { store_id: storeId, max_product_discount_percent: 10 });
  // The discount of 20% is now beyond the cap of 10, but only the cost was changed, so it passes.
  await save({ costCents: 5000 });
  const draft = await loadUnitsDraft(noodles, readSharedUnits);
  // Raising the price to 13,000 turns the fixed 8000 into 38% off, a greater discount than before,
  // so the units page has to refuse it too.
  const raise = saveUnitsDraft(noodles, { ...draft, base: { ...draft.base, sellPrice: '130' } });
  await expect(raise).rejects.toMatchObject({ title: 'Discount cap exceeded' });
  expect((await load()).product).toMatchObject({ price_cents: 10_000, cost_cents: 5000 });
});

test('a percentage above the cap stops at it, and holds up no new price', async () => {
  await save({ discountPercentage: 20 });
  await upsertRow('store_settings', { store_id: storeId, max_product_discount_percent: 10 });
  await save({ priceCents: 1000 });
  // The stored percentage stays at 20 and is not cut down to the cap.
  expect((await load()).product).toMatchObject({ price_cents: 1000, discount_percentage: 20 });
});

test('price and details are saved together with their audit rows, or not at all', async () => {
  const details = await load();
  expect(await checkDetailsEdit(details, storedDetailInputs(details))).toBeNull();
  // The price alone would be fine; the SKU clash has to hold it back as well, which the comparison
  // with the earlier product proves.
  await expect(save({ priceCents: 777 }, { sku: 'np-105' })).rejects.toMatchObject({ code: 'SKU_EXISTS' });
  expect((await load()).product).toEqual(details.product);

  const pack = details.units.at(-1)!;
  // The threshold is typed in packs and stored in base units, so 2 becomes twice the pack's
  // conversion factor. The spaces around the name are trimmed.
  await save({ priceCents: 777 }, { name: ' Noodles ', threshold: 2, thresholdUomId: pack.uom_id });
  // One audit row for the price and one for the details.
  expect(await db.all("SELECT id FROM inventory_audit WHERE reason LIKE '%detail screen'")).toHaveLength(2);
  expect((await load()).syncState.status).toBe('pending');
  await sync();
  // A new device holds none of the local edits, so what it shows has come through the cloud.
  await newDevice('akosua');
  const expected = { name: 'Noodles', price_cents: 777, low_stock_threshold: 2 * pack.conversion_factor };
  expect((await load()).product).toMatchObject(expected);
});

test("a product made at another outlet shows this outlet's stock, and its status here", async () => {
  // The product's home is now another outlet, but its listing here makes the details use this
  // outlet's stock.
  await db.run("UPDATE products SET store_id = 'elsewhere' WHERE id = ?", [noodles]);
  const [row] = (await queryStoreProductsPage({ storeId, search: 'NP-137' })).items;
  expect((await load()).product.current_stock).toBe(row!.displayedQtyBase);
  await productService.toggleActiveStatus(noodles, false);
  expect((await load()).isActive).toBe(false);
});

test('a deleted product leaves every till; a refused or failed delete leaves it whole', async () => {
  const remove = (role: string, productId = noodles) => deleteProductPermanently({ productId, storeId, role });
  const impact = await getProductDeleteImpact(noodles);
  // Figures that cannot be read count as 0, so a positive stock shows that the later comparison is
  // not between two failed reads.
  expect(impact.stockQuantity).toBeGreaterThan(0);
  await expect(remove('cashier')).rejects.toThrow('Only owners and managers');
  await refuseOutbox();
  await expect(remove('owner')).rejects.toThrow('disk full');
  expect(await getProductDeleteImpact(noodles)).toEqual(impact);
  await db.exec('DROP TRIGGER full');

  // Deleted before any sync, so its create is still waiting in the outbox when the delete is
  // queued.
  const unsent = await productService.create({ storeId, name: 'Slip', priceCents: 1, baseUomId: demoUnitId('Tin') });
  await remove('owner', unsent.id);
  await remove('owner');
  await sync();
  await newDevice('akosua');
  for (const search of ['NP-137', 'Slip']) {
    // The filter "all" keeps a product that is merely hidden from passing as deleted.
    expect((await queryStoreProductsPage({ storeId, search, activityFilter: 'all' })).items).toEqual([]);
  }
});

test('a shelf label reaches the cloud as it was left, and is not changed where that cannot be queued', async () => {
  const { id } = await categoryService.create({ storeId, name: 'Aisle 9', description: 'Tins' });
  await sync();
  await refuseOutbox();
  await expect(categoryService.delete(id)).rejects.toThrow('disk full');
  await db.exec('DROP TRIGGER full');
  // Null has to travel as a value: if it were left out, the cloud would keep "Tins".
  await categoryService.update({ id, description: null });
  await sync();
  expect(await cloud.row('product_categories', id)).toMatchObject({ name: 'Aisle 9', description: null });
  // The delete runs first and reports true; an update of an unknown id gives null instead of
  // throwing.
  expect([await categoryService.delete(id), await categoryService.update({ id: 'none' })]).toEqual([true, null]);
  await sync();
  await newDevice('akosua');
  expect((await categoryService.getAll(storeId)).map(({ name }) => name)).not.toContain('Aisle 9');
});

test('a product whose category lacks its specifications can be renamed; a new category names what is missing', async () => {
  const fields = [{ key: 'size', label: 'Size', field_type: 'text', is_required: true }];
  const path = '/platform-catalog/subcategories/*/schema';
  await cloud.addRule({ when: { path }, do: { status: 200, body: { schema_version: 3, fields } } });
  // Sets the category without giving a size, which leaves the product short of a required
  // specification.
  await productService.update({ id: noodles, subcategoryId: 'leaf-1' });
  await save({}, { name: 'Noodles, big' });
  expect((await load()).product.name).toBe('Noodles, big');
  // Choosing another category does ask for the required fields, and the message uses the field's
  // label, not its key.
  await expect(save({}, { subcategoryId: 'leaf-2' })).rejects.toThrow('Size is required');
});
