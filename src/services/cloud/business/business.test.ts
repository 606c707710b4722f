/*
 * Runs the catalog and listing calls against a test cloud and a test database, and compares the
 * parsed replies with the cloud's own rows or with what the local till would sell. Every test
 * starts on a reset device with the session of `abena`; the last one signs in again as `akosua` to
 * meet a refusal. Expected prices and counts rest on the demo data, so a change there can break
 * these tests without any change in the calls.
 */
import { beforeEach, expect, test } from 'vitest';
import { syncStoreProductSellOptionsLocally } from '#services/catalog/listing-mirror.ts';
import { enrichLocalSellOptions } from '#services/catalog/sell-options.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoProductId, demoUnitId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { signInAs } from '#tests/session.ts';
import {
  getBusinessCatalog,
  getCatalogDetail,
  listCatalogDetailProducts,
  listCatalogProducts,
  listMerchantCatalogs,
} from './catalogs.ts';
import {
  bulkAssignCatalogByShelfLabel,
  fetchOutletCatalogListings,
  getBusinessShelfLabels,
  getProductStoreSellOptions,
  updateProductCatalogListings,
  updateProductStoreSellOptions,
} from './listings.ts';
import { listMyMerchants } from './profile.ts';

useTestDatabase();
const cloud = useTestCloud();

const business = DEMO_BUSINESS.id;
const [adum, tafo] = [DEMO_OUTLETS.adum.id, DEMO_OUTLETS.tafo.id];
const gari = demoProductId('NP-105');

beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  await signInAs('abena');
});

test('the owner finds her business, its catalog and a product in it', async () => {
  expect(await listMyMerchants()).toMatchObject([{ id: business, is_owner: true }]);
  const [catalog] = await listMerchantCatalogs(business);
  const { counts } = await getCatalogDetail(business, catalog!.id);
  const found = { total: 1, products: [{ id: gari }] };
  // Padded with spaces, split by a comma and in mixed case, yet both searches must find the same
  // single product.
  const search = ' gari, LOOSE ';
  expect(await getBusinessCatalog(business, { search, catalogId: catalog!.id })).toMatchObject(found);
  expect(await listCatalogProducts(business, catalog!.id, { search })).toMatchObject(found);
  // The page stops at two products while `total` still counts the whole catalog, so it must equal
  // the count in the catalog's detail. `notSold: false` becomes null and drops out of the query,
  // so it filters nothing.
  const page = await listCatalogDetailProducts(business, catalog!.id, { limit: 2, offset: 0, notSold: false });
  expect([page.products.length, page.total]).toEqual([2, counts?.products]);
});

test('a product is listed at a price of its own, and unlisted with its whole shelf', async () => {
  const { listings } = await updateProductCatalogListings(business, gari, [
    { store_id: tafo, is_active: true, price_cents: 1550 },
  ]);
  expect(listings).toMatchObject([{ store_id: tafo, is_active: true, effective_price_cents: 1550 }]);
  // Comes after the check above, which expects the 1550 without any discount.
  await cloud.change('products', 'update', { id: gari, discount_percentage: 20 });
  const { products } = await getBusinessCatalog(business, { search: 'gari' });
  const charged = products[0]?.listings.map(({ effective_price_cents }) => effective_price_cents);
  // The 20 percent comes off each outlet's price: 1550 gives 1240, and 1120 is what 1400 gives. A
  // plain `sort` compares as text, which agrees with the order of numbers here because both have
  // four digits.
  expect(charged?.sort()).toEqual([1120, 1240]);

  const { shelf_label_id } = await cloud.row('products', gari);
  const shelf = (await getBusinessShelfLabels(business)).shelf_labels.find(({ id }) => id === shelf_label_id);
  const change = await bulkAssignCatalogByShelfLabel(business, { store_id: tafo, shelf_label_id, is_active: false });
  expect(change.product_count).toBe(shelf?.product_count);

  const listedAt = async (outlet: string) =>
    (await fetchOutletCatalogListings(business, outlet, { shelfLabelId: shelf_label_id })).products.filter(
      (product) => product.is_listed,
    ).length;
  // The change named one outlet, so the shelf must stay fully listed at the other.
  expect([await listedAt(adum), await listedAt(tafo)]).toEqual([change.product_count, 0]);
});

test('a unit that is switched off leaves the till at once', async () => {
  await downloadAndBootstrapStore(adum);
  const sack = demoUnitId('Sack');
  const isSold = async () =>
    (await enrichLocalSellOptions(adum, [{ id: gari }]))[0]?.sell_options.some(({ uom_id }) => uom_id === sack);
  // Proves that the sack was on sale first; without this the later `false` could just mean that it
  // was never there.
  expect(await isSold()).toBe(true);

  const off = { uom_id: sack, is_active: false, sell_price_cents: null };
  const { units } = await updateProductStoreSellOptions(business, gari, adum, [off]);
  // The form of a unit declares neither outlet nor product, so both are added before the rows are
  // mirrored. No second download runs, so the mirror alone has to take the unit off the till.
  await syncStoreProductSellOptionsLocally(units.map((unit) => ({ ...unit, store_id: adum, product_id: gari })));
  expect(await isSold()).toBe(false);
  const { stores } = await getProductStoreSellOptions(business, gari);
  // The unit stays in the cloud's list, inactive and without a price, rather than vanishing from
  // it.
  expect(stores.find(({ store_id }) => store_id === adum)?.units).toContainEqual(expect.objectContaining(off));
});

test('a cashier changes no listing', async () => {
  await signInAs('akosua');
  // Not awaited here, so that the rejection reaches the expectation below instead of ending the
  // test.
  const change = updateProductCatalogListings(business, gari, [{ store_id: adum, is_active: false }]);
  await expect(change).rejects.toMatchObject({ statusCode: 403 });
});
