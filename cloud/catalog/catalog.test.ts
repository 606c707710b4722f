/*
 * Tries the catalog from outside, as tills and the back office use it: members of the demo
 * business sign in, call routes or push row operations, and the answers or the stored rows are
 * compared. Several tests set a rule through one way in and check it through the other, because
 * pushed operations and routes have to agree. The expected counts come from the demo data, so
 * adding a product or a listing there changes them here.
 */
import { expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { DAY_MS, nowMs, toIso } from '#lib/time.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoMemberId, demoUnitId, useTestCloud } from '#tests/cloud.ts';
import { operation, RICE } from '../testing/operations.ts';

/**
 * The tests count on fresh demo data: the first leaves this outlet with 13 products, and later
 * ones expect 14 again.
 */
const cloud = useTestCloud();
const { adum, tafo } = DEMO_OUTLETS;
const business = `/merchants/${DEMO_BUSINESS.id}`;

test('an outlet reads what it sells, at its own prices, until it takes a product off its list', async () => {
  const till = await cloud.signIn('kwabena', 'tafo');
  expect((await till.succeed('GET', `/products/${RICE}/sell-options`)).default_sell_option).toMatchObject({
    uom_name: 'Bag',
    sell_price_cents: 3400,
  });
  await till.succeed('DELETE', `/products/${RICE}?store_id=${tafo.id}`);
  expect(await till.succeed('GET', '/products')).toHaveLength(13);
  // The other sign-in still sees its 61 products, so the DELETE took away one listing and not the
  // product.
  expect(await (await cloud.signIn()).succeed('GET', '/products')).toHaveLength(61);
});

test('the offer of a product is that of its unit again once the unit’s own is over', async () => {
  const till = await cloud.signIn('kwabena');
  const { id } = (await cloud.rows('product_uom_stacks', { product_id: RICE, uom_id: demoUnitId('Bag') }))[0];
  // The unit's own offer ended a day ago. Were it still counted, the answer would show 3000
  // instead of half the price.
  const over = { discount_price_cents: 3000, discount_end_date: toIso(nowMs() - DAY_MS) };
  await till.push(
    operation('product_uom_stacks', { id, product_id: RICE, ...over }, 'update'),
    operation('products', { id: RICE, discount_percentage: 50 }, 'update'),
  );
  // Read after the push, so that the expected half is worked out from the price that is stored
  // now.
  const { price_cents } = await cloud.row('products', RICE);
  expect((await till.succeed('GET', `/products/${RICE}/sell-options`)).default_sell_option).toMatchObject({
    discount_percentage: 50,
    discount_price_cents: price_cents / 2,
  });
});

test('a new product is sold at every outlet of its catalog, unless the outlet picks its products', async () => {
  const owner = await cloud.signIn('abena');
  const outletsOf = async (name: string) => {
    const path = `${business}/catalogs/${DEMO_BUSINESS.catalogId}/products`;
    const { id } = await owner.succeed('POST', path, { name, price_cents: 500 });
    // Only active listings count, because an outlet can also have a row that is switched off.
    return (await cloud.rows('store_products', { product_id: id, is_active: true })).map(({ store_id }) => store_id);
  };
  // Sorted on both sides, since the order of the rows means nothing here.
  expect((await outletsOf('Kenkey')).sort()).toEqual([adum.id, tafo.id].sort());
  await owner.succeed('PUT', `${business}/outlets/${tafo.id}/assets`, { catalog_listing_mode: 'pick_listings' });
  // No origin is sent. Adum is the outlet that still lists everything, so the product gets its
  // home there and nothing makes Tafo list it.
  expect(await outletsOf('Banku')).toEqual([adum.id]);
});

test('a shelf label has no namesake among those in use', async () => {
  const [till, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  // The blank at the end and the capital letter differ from the name that is tried below, and it
  // still has to count as the same one.
  const label = { id: newSyncUuid(), name: 'Hair care ' };
  const add = () => owner.call('POST', `${business}/shelf-labels`, { store_id: adum.id, name: 'hair care' });
  await till.push(operation('product_categories', label));
  expect((await add()).status).toBe(409);
  // Switching the label off is enough to free its name; it need not be deleted.
  await till.push(operation('product_categories', { ...label, is_active: false }, 'update'));
  expect((await add()).status).toBe(200);
});

test('a new stack of units replaces the old one, and its base unit counts 1', async () => {
  const till = await cloud.signIn('kwabena');
  // Bag is the base unit of the product and is sent with a factor of 5 on purpose of the test. It
  // has to come back as 1, since all other factors are counted in it, while Sack keeps its 50.
  const stack = [
    { uom_id: demoUnitId('Bag'), conversion_factor: 5 },
    { uom_id: demoUnitId('Sack'), conversion_factor: 50, display_order: 1 },
  ];
  await till.succeed('POST', `/products/${RICE}/uom-stack`, { stack });
  expect(await till.succeed('GET', `/products/${RICE}/uom-stack`)).toMatchObject([
    { uom_name: 'Bag', conversion_factor: 1 },
    { uom_name: 'Sack', conversion_factor: 50 },
  ]);
});

// Four matches with an offset of 2 leave two to show, although the limit is 3. `%25` is a percent
// sign in a URL: taken as a wildcard it would match everything, so a total of 0 shows that it is
// searched for as it stands. The 61 products without a limit show the default page of 50.
test.each([
  { path: '/catalog?search=RICE&limit=3&offset=2', total: 4, shown: 2 },
  { path: '/catalog?search=%25', total: 0, shown: 0 },
  { path: `/catalogs/${DEMO_BUSINESS.catalogId}/detail/products?sold_at_store_id=${tafo.id}`, total: 14, shown: 14 },
  { path: `/catalogs/${DEMO_BUSINESS.catalogId}/detail/products?not_sold=1`, total: 0, shown: 0 },
  { path: `/outlets/${tafo.id}/catalog-listings`, total: 61, shown: 50 },
  { path: '/price-grid?search=np-105', total: 3, shown: 3 },
])('the back office pages through $path', async ({ path, total, shown }) => {
  const answer = await (await cloud.signIn('abena')).succeed('GET', business + path);
  // The price grid answers `rows` where the other calls answer `products`.
  expect([answer.total, (answer.products ?? answer.rows).length]).toEqual([total, shown]);
});

test.each(['unlist_all', 'new_catalog'])('a reset by %s empties one outlet, and can be undone once', async (mode) => {
  const till = await cloud.signIn('kwabena', 'tafo');
  const path = `${business}/outlets/${tafo.id}/product-reset`;
  // The name in capitals has to pass. The catalog's name is sent in both modes, though only
  // "new_catalog" uses it.
  const form = { mode, confirm_name: tafo.name.toUpperCase(), new_catalog_name: 'Fresh start' };
  expect((await till.call('POST', path, { ...form, confirm_name: 'Adum' })).status).toBe(400);
  // This account may not reset the outlet, even with the right name. Both refusals come before the
  // real reset, which then still finds all 14 listings.
  expect((await (await cloud.signIn()).call('POST', path, form)).status).toBe(403);

  const { reset_id } = await till.succeed('POST', path, form);
  expect((await till.succeed('GET', path)).resets).toMatchObject([{ id: reset_id, mode, unlisted_count: 14 }]);
  expect(await till.succeed('GET', '/products')).toEqual([]);
  expect(await (await cloud.signIn()).succeed('GET', '/products')).toHaveLength(61);

  // One product disappears between the reset and its undo, so 13 of the 14 come back and one is
  // counted as skipped.
  await till.push(operation('products', { id: RICE }, 'delete'));
  expect(await till.succeed('POST', `${path}/${reset_id}/undo`)).toEqual({ restored_count: 13, skipped_count: 1 });
  expect(await till.succeed('GET', '/products')).toHaveLength(13);
  // An undo is used up: the second one is refused, and the reset is no longer offered.
  expect((await till.call('POST', `${path}/${reset_id}/undo`)).status).toBe(409);
  expect((await till.succeed('GET', path)).resets).toEqual([]);
});

test('price corrections are told until they are acknowledged', async () => {
  const owner = await cloud.signIn('abena');
  const path = `${business}/price-corrections`;
  // `toMatchObject` wants lists of equal length, so this also says that there are exactly two
  // corrections.
  expect((await owner.succeed('GET', path)).items).toMatchObject([
    { product_name: 'Tomato paste 400 g', unit_name: 'Tin', store_name: null },
    { kind: 'outlet_price', store_name: tafo.name },
  ]);
  await owner.succeed('POST', `${path}/acknowledge`);
  expect((await owner.succeed('GET', path)).items).toEqual([]);
});

test('an account adds a hundred units a day to the list of all businesses, and changes none of theirs', async () => {
  const till = await cloud.signIn('kwabena');
  const unit = (nth: number) => operation('global_units', { name: `Heap ${nth}`, type: 'count' });
  // The numbers run from 0 to 100, which makes 101 units, one more than a day allows. Only the
  // last is refused, and as retriable, so a device may keep it for later.
  const results = await till.push(...Array.from({ length: 101 }, (_, nth) => unit(nth)));
  expect(results.filter(({ success }: any) => success)).toHaveLength(100);
  expect(results.at(-1)).toMatchObject({ reason: 'units_a_day', retriable: true });
  // The route counts toward the same limit as the push, so a new name is refused here too.
  expect((await till.call('POST', '/global-units', { name: 'Heap' })).status).toBe(409);
  // This name is known apart from its capital letter. The existing unit is answered, nothing is
  // added, and the limit does not matter.
  await till.succeed('POST', '/global-units', { name: 'heap 7' });
  expect((await till.call('PATCH', `/global-units/${demoUnitId('Dozen')}`, { name: 'Ten' })).status).toBe(409);
  await cloud.advanceClock(DAY_MS);
  // A day later the very unit that was refused goes through.
  expect(await (await cloud.signIn('kwabena')).push(unit(100))).toMatchObject([{ success: true }]);
});

test("an outlet's shelf labels are changed by those who work there, also from another outlet", async () => {
  const [{ id, name }] = await cloud.rows('product_categories', { store_id: adum.id });
  const [owner, manager] = [await cloud.signIn('abena', 'tafo'), await cloud.signIn('kwabena', 'tafo')];
  // The manager loses the place at Adum and stays signed in at Tafo.
  await owner.succeed('DELETE', `/stores/${adum.id}/staff/${demoMemberId('kwabena')}`);
  // The operations name Tafo, where the manager does work, while the stored label belongs to Adum.
  // The rights have to follow the stored outlet, or naming another one would be enough to change
  // the label.
  const label = { id, store_id: tafo.id };
  const rename = (to: string) => operation('product_categories', { ...label, name: to, base_version: 1 }, 'update');
  const removed = operation('product_categories', { ...label, deleted_at: toIso(nowMs()) }, 'update');
  const refused = { success: false, code: 'PERMISSION_DENIED' };
  expect(await manager.push(rename('Mine'), removed)).toMatchObject([refused, refused]);
  // A refused operation must leave no trace, so the row itself is read and not only the answer.
  expect(await cloud.row('product_categories', id)).toMatchObject({ name, deleted_at: null });
  await owner.push(rename('Front shelf'));
  expect(await cloud.row('product_categories', id)).toMatchObject({ name: 'Front shelf' });
});

test('a unit is there once under its name, and the volume prices of a product are replaced as a whole', async () => {
  const till = await cloud.signIn('kwabena');
  const { id } = await till.succeed('POST', '/global-units', { name: 'Tray', type: 'count', is_active: true });
  // Blanks and capitals do not make a new unit, and the name stays as it was first written.
  expect(await till.succeed('POST', '/global-units', { name: ' tray ' })).toMatchObject({ id, name: 'Tray' });
  expect((await till.call('PATCH', `/global-units/${id}`, { name: 'bag' })).status).toBe(409);
  // No name is sent, so the check for namesakes does not run and the unit keeps "Tray".
  await till.succeed('PATCH', `/global-units/${id}`, { abbreviation: 'tr' });
  expect(await till.succeed('GET', '/global-units')).toContainEqual(
    expect.objectContaining({ id, name: 'Tray', abbreviation: 'tr' }),
  );

  const tiers = `/products/${RICE}/price-tiers`;
  const tier = { uom_id: demoUnitId('Bag'), max_quantity: null, unit_price_cents: 3000, channel: 'b2b' };
  // Two tiers go in first, from 5 and from 10. After the second PUT only the one from 20 may be
  // left, and the comparison of whole lists would show any that stayed behind.
  await till.succeed('PUT', tiers, { tiers: [5, 10].map((min_quantity) => ({ ...tier, min_quantity })) });
  await till.succeed('PUT', tiers, { tiers: [{ ...tier, min_quantity: 20 }] });
  expect(await till.succeed('GET', tiers)).toMatchObject([{ ...tier, min_quantity: 20 }]);
});

test('the back office adds a shelf label, takes an outlet offline and retires a product by its name', async () => {
  const owner = await cloud.signIn('abena');
  const label = { name: 'Festive', store_id: adum.id };
  expect(await owner.succeed('POST', `${business}/shelf-labels`, label)).toMatchObject(label);
  expect((await owner.call('POST', `${business}/shelf-labels`, { ...label, name: 'festive ' })).status).toBe(409);

  const shopWindow = `${business}/outlets/${adum.id}/marketplace`;
  expect(await owner.succeed('PUT', shopWindow, { enabled: false })).toMatchObject({ state: 'offline' });
  expect((await owner.succeed('PUT', shopWindow, { enabled: true })).state).toBe('online');

  const { name } = await cloud.row('products', RICE);
  // Part of the name is not enough. The next call differs from the full name only in blanks and
  // capitals, and passes.
  expect((await owner.call('DELETE', `${business}/products/${RICE}`, { confirm_name: 'Rice' })).status).toBe(400);
  await owner.succeed('DELETE', `${business}/products/${RICE}`, { confirm_name: ` ${name.toUpperCase()} ` });
  // The row is still there after the DELETE, inactive and with the time of its deletion.
  expect(await cloud.row('products', RICE)).toMatchObject({ is_active: false, deleted_at: expect.any(String) });
});
