/*
 * Follows one demo product through two outlets to show that a shelf label set at one does not leak
 * into the other, and that emptied shelves stay on offer until their label is deleted. Changes are
 * made on the device and synced, then read back from the device and the cloud. New devices are set
 * up midway to see what a fresh download brings. The steps build on each other, so their order
 * matters.
 */
import { expect, test } from 'vitest';
import { withDbTransaction } from '#db/transaction.ts';
import { fetchOutletCatalogListings, getBusinessShelfLabels } from '#services/cloud/business/listings.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoProductId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { createCategory, deleteCategory, getOfferedCategories } from '../category-service.ts';
import { listLocalSellableProducts } from '../product-list.ts';
import { loadProductDetails } from './product-details.ts';
import { placeOnShelf } from './shelf-place.ts';

const { sync, newDevice } = useSyncedDevice('abena', 'tafo');
const { adum, tafo } = DEMO_OUTLETS;
const rice = demoProductId('NP-101');

/** What the register, the product's page and the outlet's settings say. */
async function shelvesAt(storeId: string) {
  const [sold] = await listLocalSellableProducts(storeId, [rice]);
  // The search uses the same code that `rice` is built from, and the first hit is taken as that
  // product.
  const { products } = await fetchOutletCatalogListings(DEMO_BUSINESS.id, storeId, { search: 'NP-101' });
  const details = await loadProductDetails(rice, storeId);
  // The cloud's listing gives only the label's id, so its name is looked up among the labels of
  // the product's page. Without a label nothing matches, which is why the third value is
  // `undefined` where the others are null.
  const named = details?.shelfLabels.find(({ id }) => id === products[0]?.shelf_label_id);
  return [sold?.shelf_label_name, details?.product.shelf_label_name, named?.name];
}

test('a product stands under one label here and another there, on devices that hold one outlet or both', async () => {
  const [came] = await shelvesAt(tafo.id);
  // Without this check, three missing names would pass as equal in the next line.
  expect(came).toBeTruthy();
  expect(await shelvesAt(tafo.id)).toEqual([came, came, came]);

  const { id: shelfLabelId } = await createCategory({ storeId: tafo.id, name: 'Rice' });
  await withDbTransaction((db) => placeOnShelf(db, { storeId: tafo.id, productId: rice, shelfLabelId }));
  // The third value is read from the cloud, so the move has to be sent before it can show there.
  await sync();
  expect(await shelvesAt(tafo.id)).toEqual(['Rice', 'Rice', 'Rice']);

  // This device starts at the other outlet, where the label must still be the first one.
  await newDevice('abena', 'adum');
  expect(await shelvesAt(adum.id)).toEqual([came, came, came]);
  // Now one device holds both outlets, and the same product has to show a different label in each.
  await downloadAndBootstrapStore(tafo.id);
  expect([await shelvesAt(adum.id), await shelvesAt(tafo.id)]).toEqual([
    [came, came, came],
    ['Rice', 'Rice', 'Rice'],
  ]);

  await withDbTransaction((db) => placeOnShelf(db, { storeId: tafo.id, productId: rice, shelfLabelId: null }));
  await sync();
  expect(await shelvesAt(tafo.id)).toEqual([null, null, undefined]);
});

test('every shelf of the register can be chosen, also for what was taken off it, until its label is deleted', async () => {
  const shelves = async (storeId: string) => {
    // `?? []` makes `flatMap` drop products without a label, and the set leaves each name once.
    const sold = await listLocalSellableProducts(storeId);
    return [...new Set(sold.flatMap((product) => product.shelf_label_name ?? []))].sort();
  };
  const offered = async (storeId: string) => (await getOfferedCategories(storeId)).map(({ name }) => name);
  const all = await shelves(tafo.id);
  expect(all.length).toBeGreaterThan(1);
  // `toEqual` minds the order, so the offered categories must also come sorted by name.
  expect(await offered(tafo.id)).toEqual(all);

  const details = await loadProductDetails(rice, tafo.id);
  const label = details?.product.shelf_label_id ?? '';
  // Everything under the label is collected, because a single product left there would keep the
  // shelf in the register.
  const under = (await listLocalSellableProducts(tafo.id)).filter((product) => product.shelf_label_id === label);
  await withDbTransaction(async (db) => {
    for (const { id } of under) await placeOnShelf(db, { storeId: tafo.id, productId: id, shelfLabelId: null });
  });
  const name = details?.product.shelf_label_name;
  expect(await shelves(tafo.id)).not.toContain(name);
  expect(await offered(tafo.id)).toContain(name);
  const { shelf_labels } = await getBusinessShelfLabels(DEMO_BUSINESS.id);
  expect(shelf_labels.find(({ id }) => id === label)?.outlet_ids).toContain(tafo.id);

  await newDevice('abena', 'adum');
  // The label is deleted from a device of the other outlet, where it is still in use.
  await deleteCategory(label);
  await sync();
  const left = await shelves(adum.id);
  expect(left).not.toContain(name);
  expect(await offered(adum.id)).toEqual(left);
  expect(await shelvesAt(adum.id)).toEqual([null, null, undefined]);
  // A second fresh device shows that the deletion holds in what the cloud hands out, not just
  // where it was made.
  await newDevice('abena', 'adum');
  expect([await shelves(adum.id), await offered(adum.id)]).toEqual([left, left]);
});
