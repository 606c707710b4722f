/*
 * Checks opening an outlet and what hangs on it: the business it joins, its catalog, suppliers,
 * warehouses, samples, ways to pay and the map. The tests send requests to a test cloud, mostly as
 * the owner, and then look at the reply or at the rows left behind. Several expected values, such
 * as the count of copied listings, rest on the demo data.
 */
import { expect, test } from 'vitest';
import { DEMO_BUSINESS, DEMO_OUTLETS, useTestCloud } from '#tests/cloud.ts';
import { openSecondBusiness, SPICES } from '#tests/second-business.ts';
import { LATER, sale } from '../testing/operations.ts';

const cloud = useTestCloud();
const { adum, tafo } = DEMO_OUTLETS;
/**
 * Can be sent repeatedly, because its route ignores any store code and draws an unused one each
 * time.
 */
const form = { storeName: 'Suame', countryCode: 'GH' };
const catalogs = `/merchants/${DEMO_BUSINESS.id}/catalogs`;

test('an owner of two businesses says which one gets the outlet, whichever is open', async () => {
  const owner = await cloud.signIn('abena');
  const open = (more = {}) => owner.call('POST', '/stores/add-for-current-user', { ...form, ...more });
  expect((await open()).body.store.merchant_id).toBe(DEMO_BUSINESS.id);
  openSecondBusiness(cloud);
  expect((await open({ merchant_id: SPICES.id })).body.store.merchant_id).toBe(SPICES.id);
  // With two businesses and none named, the server must ask instead of taking the first. The count
  // below shows that the refused request left no outlet.
  expect((await open()).status).toBe(400);
  expect(await cloud.rows('stores', { name: 'Suame' })).toHaveLength(2);
});

test('a warehouse and a supplier are for the outlet that they name, and for none from the business’s own pages', async () => {
  const owner = await cloud.signIn('abena');
  const make = async (path: string, body: object) => (await owner.succeed('POST', path, body)).id;
  const suppliers = `/merchants/${DEMO_BUSINESS.id}/suppliers`;
  // The cast only satisfies the type checker, so that one helper can read both link tables.
  const usersOf = async (table: string, where: Record<string, string>) =>
    cloud.cloud.db.where(table as 'outlet_suppliers', where).map(({ store_id }) => store_id);

  // An undefined store_id vanishes from the JSON body, which is how a request from the business's
  // own pages looks: the thing is made but linked to no outlet.
  for (const [name, store_id, outlets] of [
    ['Depot', tafo.id, [tafo.id]],
    ['Stores', undefined, []],
  ] as const) {
    const warehouse = { name, store_id, merchant_id: DEMO_BUSINESS.id };
    expect(await usersOf('outlet_warehouses', { location_id: await make('/warehouses', warehouse) })).toEqual(outlets);
    expect(await usersOf('outlet_suppliers', { supplier_id: await make(suppliers, { name, store_id }) })).toEqual(
      outlets,
    );
  }
});

test('samples are sold only at the outlet that asked for them, and go with their shelf labels', async () => {
  const owner = await cloud.signIn('abena');
  const { store } = await owner.succeed('POST', '/stores/add-for-current-user', form);
  // Adum is set to auto_all before the samples are made, so the check below would catch samples
  // being listed there as well.
  await owner.succeed('PUT', `/merchants/${DEMO_BUSINESS.id}/outlets/${adum.id}/assets`, {
    catalog_listing_mode: 'auto_all',
  });
  const { products } = await owner.succeed('POST', `/stores/${store.id}/seed-products`);
  expect(products.map(({ name }: { name: string }) => name)).toContain('Ghana Chocolate Bar');
  for (const { id } of products) {
    expect((await cloud.rows('store_products', { product_id: id })).map((row) => row.store_id)).toEqual([store.id]);
  }

  const [first, last] = [products[0], products.at(-1)];
  // Moves the first sample to the last one's shelf label, so its former label no longer has that
  // product on it. Deleting the samples must still leave no live label of this outlet.
  await owner.succeed('PUT', `/products/${first.id}?store_id=${store.id}`, { shelf_label_id: last.shelf_label_id });
  await owner.succeed('DELETE', `/stores/${store.id}/sample-data`);
  expect(await cloud.rows('product_categories', { store_id: store.id, deleted_at: null })).toEqual([]);
});

test('the next outlet shares the catalog of the one it copies, and there is always a default in use', async () => {
  const owner = await cloud.signIn('abena');
  const main = `${catalogs}/${DEMO_BUSINESS.catalogId}`;
  // The default cannot simply be switched off. Making another catalog the default is the way to
  // replace it, and that one then cannot be made inactive either.
  expect((await owner.call('PATCH', main, { is_default: false })).status).toBe(409);
  const { id } = await owner.succeed('POST', catalogs, { name: 'Depot', is_default: true });
  expect((await owner.call('PATCH', `${catalogs}/${id}`, { is_active: false })).status).toBe(409);

  const copy = { ...form, copy_listings_from_store_id: adum.id };
  const { store } = await owner.succeed('POST', '/stores/add-for-current-user', copy);
  // Depot is the default by now, so this passes only because the copied outlet's catalog comes
  // before the default.
  expect(store.catalog_id).toBe(DEMO_BUSINESS.catalogId);
  // Counts the active listings copied from Adum, which happens only because both outlets share a
  // catalog.
  expect(await cloud.rows('store_products', { store_id: store.id, is_active: 1 })).toHaveLength(61);
  const suppliersOf = async (storeId: string) =>
    cloud.cloud.db.where('outlet_suppliers', { store_id: storeId }).map(({ supplier_id }) => supplier_id);
  expect(await suppliersOf(store.id)).toEqual(await suppliersOf(adum.id));
});

test('a new catalog leaves behind what is ordered from the old one, and its preview counts that', async () => {
  const owner = await cloud.signIn('abena');
  const { id } = await owner.succeed('POST', catalogs, { name: 'Depot' });
  const preview = `/merchants/${DEMO_BUSINESS.id}/outlets/${adum.id}/assets/preview?catalog_id=`;
  const left = async (catalog: string) => (await owner.succeed('GET', preview + catalog)).booked_orders_with_old_lines;
  const before = await left(id);
  // Two sales go in, but the count may rise by one only: the sale for later is still to be handed
  // over.
  await owner.push(sale('taken'), sale('later', 1, LATER));
  // Previewing the catalog that the outlet already uses must count 0, since no line would be left
  // behind.
  expect([await left(id), await left(DEMO_BUSINESS.catalogId)]).toEqual([before + 1, 0]);
});

test('an outlet offers shoppers the ways to pay that it chose, and never none', async () => {
  const owner = await cloud.signIn('abena');
  const path = `/stores/${adum.id}/marketplace-checkout-payment-methods`;
  // Writes the b2b choice only. The b2c list read at the end must still be its own, untouched by
  // the change to card.
  const choose = (methods: string[]) => owner.call('PUT', path, { variant: 'b2b', methods });
  expect((await choose([])).status).toBe(400);
  expect((await choose(['card'])).body.effective).toEqual(['card']);
  expect((await owner.succeed('GET', `${path}?variant=b2c`)).effective).toEqual(['cod']);
});

test('the map finds a town by its name, and the town at a place', async () => {
  // The coordinates found go straight back in, so the nearest place is the very one that the
  // search returned, at distance 0.
  const [{ lat, lon }] = await cloud.succeed('GET', '/geocoder/search?q=Kumasi&format=json&limit=1');
  const { address } = await cloud.succeed('GET', `/geocoder/reverse?lat=${lat}&lon=${lon}&format=json`);
  expect(address.city).toBe('Kumasi');
});
