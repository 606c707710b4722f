/*
 * Checks that units and prices outlast saving, syncing, a second device and changes made
 * elsewhere. A typical test makes or picks a product, loads its draft, saves an altered one and
 * reads the outcome from the device, the cloud or the price charged. `load` and `save` go through
 * the units draft, `saveGuided` through the guided set-up, and all share the device and cloud of
 * `useSyncedDevice`. What this device has saved is synced before a test looks for it on the cloud
 * or on a new device.
 */
import { expect, test, vi } from 'vitest';
import { rebase } from '#lib/rebase.ts';
import { resolvePosUnitPriceCents } from '#lib/trade/money/product-prices.ts';
import { DEMO_OUTLETS, demoProductId, demoUnitId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { operation } from '../../../cloud/testing/operations.ts';
import * as globalUnits from '../catalog/global-units.ts';
import { productService } from '../catalog/product-service.ts';
import { loadProductDetails } from '../catalog/products/product-details.ts';
import { type GuidedSetup, resolveGuidedSetup } from '../catalog/units/guided-setup.ts';
import { loadGlobalUnitCatalog, unitNamed } from '../catalog/units/unit-catalog.ts';
import { packDraftOf, type UnitsDraft, unitsDraftProblem, withFractions } from '../catalog/units/units-draft.ts';
import { buildVolumeTierDraft } from '../catalog/units/volume-tiers.ts';
import * as priceTiers from './price-tiers.ts';
import {
  loadGuidedSetup,
  loadUnitsDraft,
  persistProductPriceTiers,
  persistUomConfiguratorPayload,
  saveUnitsDraft,
} from './unit-setup.ts';

const { db, cloud, storeId, sync, setOnline, newDevice } = useSyncedDevice();
const load = (id: string) => loadUnitsDraft(id, loadGlobalUnitCatalog);

/**
 * Checks the draft first, so that a test fails here if its own draft is at fault, and not later in
 * what was stored.
 */
async function save(id: string, draft: UnitsDraft) {
  expect(unitsDraftProblem(draft)).toBeNull();
  await saveUnitsDraft(id, draft);
}

test.each([true, false])(
  'a pack in a new unit outlasts the next edit and reaches a second till (online: %s)',
  async (online) => {
    // In the offline run the product, the unit and its prices all exist on this device before the
    // cloud hears of them.
    setOnline(online);
    const { id } = await productService.create({ storeId, name: 'Gari', priceCents: 200 });
    const draft = await load(id);
    const pack = packDraftOf(unitNamed([], 'Ɔlonka'), { conversionFactor: 12, allowBuying: true });
    // `unitPrice` is given in whole currency and kept in cents: 28 is read back below as 2800.
    const tiers = [buildVolumeTierDraft({ uomId: pack.id, minQuantity: 5, unitPrice: 28, displayOrder: 0 })];
    const edited = {
      ...draft,
      base: { ...draft.base, sellPrice: '2.50', buyCost: '1.80' },
      packs: [{ ...pack, volumeEnabled: true, tiers }],
    };
    // The same draft goes in twice, with the pack still under the id it got here, and then once
    // more as it was stored. None of these saves may make another unit, which the count of one at
    // the end proves.
    await save(id, edited);
    await save(id, edited);
    await save(id, await load(id));

    setOnline(true);
    await sync();
    await newDevice('kwabena');
    expect(await load(id)).toMatchObject({
      base: { sellPrice: '2.50', buyCost: '1.80' },
      packs: [{ name: 'Ɔlonka', qty: '12', sellPrice: '', tiers: [{ minQuantity: 5, unitPriceCents: 2800 }] }],
    });
    expect(await cloud.rows('global_units', { name: 'Ɔlonka' })).toHaveLength(1);
  },
);

test('volume prices that could not be read are not written', async () => {
  const id = demoProductId('NP-101');
  const draft = await load(id);
  const tiers = [buildVolumeTierDraft({ uomId: draft.base.id, minQuantity: 5, unitPrice: 1, displayOrder: 0 })];
  await persistProductPriceTiers(id, tiers);
  // Fails a single read, so the load in the last line sees the stored prices again. If the save
  // took the failed read for an empty list, it would wipe them.
  vi.spyOn(priceTiers, 'getProductPriceTiers').mockRejectedValueOnce(new Error('busy'));
  await save(id, await load(id));
  expect((await load(id)).base.tiers).toMatchObject(tiers);
});

test('a save keeps the unit that the till offers first, until that unit is no longer sold', async () => {
  const { id } = await productService.create({ storeId, name: 'Gari', priceCents: 200 });
  await save(id, {
    ...(await load(id)),
    packs: [packDraftOf(unitNamed([], 'Bag'), { conversionFactor: 50, allowBuying: true })],
  });
  // Makes the bag the till's default and takes that from the base unit: 50 > 1 is true, 1 > 1 is
  // not.
  await db.run('UPDATE product_uom_stacks SET is_default_pos = conversion_factor > 1 WHERE product_id = ?', [id]);
  // The factor tells which unit is offered: 50 is the bag, 1 the base unit.
  const offered = async () => (await productService.getSellOptions(id)).default_sell_option?.conversion_factor;

  const draft = await load(id);
  await save(id, draft);
  expect(await offered()).toBe(50);
  // The bag stays a pack of the product but is no longer sold, so the default has to fall back to
  // the base unit.
  await save(id, { ...draft, packs: draft.packs.map((pack) => ({ ...pack, allowSelling: false })) });
  expect(await offered()).toBe(1);
});

// All start at 10000 cents. Ten percent off the new 6000 leaves 5400; a discount price of 9000
// still lies below 9500 and stays; above 6000 it would be no discount, so 6000 is charged.
test.each([
  ['a percentage follows', { discountPercentage: 10 }, '60', 5400],
  ['a lower discount price stays', { discountPriceCents: 9000 }, '95', 9000],
  ['a discount price above it ends', { discountPriceCents: 9000 }, '60', 6000],
])('with a new base price, %s', async (_, discount, sellPrice, charged) => {
  const { id } = await productService.create({ storeId, name: 'Gari', priceCents: 10000, ...discount });
  const draft = await load(id);
  await save(id, { ...draft, base: { ...draft.base, sellPrice } });
  await sync();
  const { discount_price_cents, price_cents } = await cloud.row('products', id);
  // Where the discount has ended its price is null, and the plain price counts.
  expect(discount_price_cents ?? price_cents).toBe(charged);
});

test('a pack without a price of its own costs what it holds, whichever editor changes the base price', async () => {
  const { id } = await productService.create({ storeId, name: 'Gari', priceCents: 15_000 });
  // The pack gets no price, so it has to follow the base price: 12 × 15,000 = 180,000, then 12 ×
  // 15,500 = 186,000 and 12 × 16,000 = 192,000.
  const pack = packDraftOf(unitNamed([], 'Bag'), { conversionFactor: 12 });
  const draft = await load(id);
  await save(id, { ...draft, packs: [pack] });
  // Takes the till's way to a price: the local product, its sell options, then the option that
  // holds more than one base unit.
  const charged = async () => {
    const [product] = await productService.enrichLocalSellOptions(
      storeId,
      await productService.listLocalSellableProducts(storeId, [id]),
    );
    const option = product?.sell_options.find(({ conversion_factor }) => conversion_factor > 1);
    return resolvePosUnitPriceCents(product!, option).unitPriceCents;
  };
  expect(await charged()).toBe(180_000);
  await saveGuided(id, { basePrice: '155' });
  expect(await charged()).toBe(186_000);
  await productService.update({ id, priceCents: 16_000 });
  expect(await charged()).toBe(192_000);
  const [stored] = (await load(id)).packs;
  // Loads again because two other editors have changed the base price since; the first draft would
  // bring back 150.00. With ten in the pack, 10 × 16,000 gives 160,000.
  await save(id, { ...(await load(id)), packs: [{ ...stored!, qty: '10' }] });
  expect(await charged()).toBe(160_000);
});

test('a new base unit has the outlet, book and volume prices of the old one, here, online and at other outlets', async () => {
  const id = demoProductId('NP-151');
  const draft = await load(id);
  const tiers = [buildVolumeTierDraft({ uomId: draft.base.id, minQuantity: 5, unitPrice: 8, displayOrder: 0 })];
  await persistProductPriceTiers(id, tiers);
  await sync();
  // The order matters: `before[0]` is read below as the outlet prices and `before[1]` as those of
  // the price book.
  const tables = ['store_product_sell_options', 'price_book_sell_options', 'product_price_tiers'];
  // Deleted rows stay on the cloud with a `deleted_at` and are left out here. The volume prices
  // have their amount in `unit_price_cents`, the other two in `sell_price_cents`.
  const pricesOf = (uom_id: string) =>
    Promise.all(
      tables.map(async (table) =>
        (await cloud.rows(table, { product_id: id, uom_id })).flatMap(
          ({ deleted_at, sell_price_cents, unit_price_cents }) =>
            deleted_at ? [] : (sell_price_cents ?? unit_price_cents ?? []),
        ),
      ),
    );
  const before = await pricesOf(draft.base.id);
  // Without a price in each table, the comparisons further down would hold for empty lists and
  // prove nothing.
  expect(before.map((prices) => prices.length > 0)).toEqual([true, true, true]);

  // `draft` was read before the volume price was added, so it cannot be the basis of this save.
  const current = await load(id);
  await save(id, { ...current, base: { ...current.base, id: demoUnitId('Bottle'), name: 'Bottle' } });
  const bookSql = 'SELECT sell_price_cents FROM price_book_sell_options WHERE product_id = ? AND uom_id = ?';
  const here = () => db.all(bookSql, [id, demoUnitId('Bottle')]);
  // Read before the sync, to show that the device moves the book prices by itself. The sync must
  // then leave them as they are.
  const atOnce = await here();
  expect(atOnce).toEqual(before[1]!.map((sell_price_cents: number) => ({ sell_price_cents })));
  await sync();
  expect(await pricesOf(demoUnitId('Bottle'))).toEqual(before);
  expect(await pricesOf(draft.base.id)).toEqual([[], [], []]);
  expect(await here()).toEqual(atOnce);
  await newDevice('kwabena', 'tafo');
  expect((await loadProductDetails(id, DEMO_OUTLETS.tafo.id))?.outletPriceCents).toBe(before[0]![0]);
});

/**
 * Lays the changes over the set-up as it is stored now and resolves the whole of it, so the
 * answers that were not changed are saved again too.
 */
async function saveGuided(id: string, changes: Partial<GuidedSetup>) {
  const { setup, catalog } = await loadGuidedSetup(id);
  await persistUomConfiguratorPayload(id, await resolveGuidedSetup({ ...setup, ...changes }, catalog));
}

test('the guided set-up keeps a pack that is sold under a name of its own', async () => {
  const id = demoProductId('NP-137');
  // Only the name changes. The id still points to the same unit, so the pack now goes by another
  // name than its unit.
  const named = { ...(await load(id)).packs[0]!, name: 'Big box' };
  await save(id, { ...(await load(id)), packs: [named] });
  await saveGuided(id, { basePrice: '5' });
  expect(await load(id)).toMatchObject({
    base: { sellPrice: '5.00' },
    packs: [{ id: named.id, name: 'Big box', qty: '40', tiers: named.tiers }],
  });
});

test('the guided set-up sells what is weighed in parts, until somebody switches that off', async () => {
  const { id } = await productService.create({ storeId, name: 'Gari', priceCents: 200 });
  // Hides the outer `saveGuided`. It sets the base and the purchase unit alike, and answers
  // whether the saved base unit is sold in parts.
  async function saveGuided(baseUnit: string) {
    const { catalog, setup } = await loadGuidedSetup(id);
    await persistUomConfiguratorPayload(
      id,
      await resolveGuidedSetup({ ...setup, baseUnit, purchaseUnit: baseUnit }, catalog),
    );
    return (await load(id)).base.isFractional;
  }
  expect(await saveGuided('Kilogram')).toBe(true);
  const draft = await load(id);
  await save(id, { ...draft, base: withFractions(draft.base, false) });
  // The same set-up as before, but the switch was turned off in between: choosing kilograms again
  // must not turn it back on.
  expect(await saveGuided('Kilogram')).toBe(false);
});

test('a cost typed in any editor of units or on the product is the cost everywhere', async () => {
  const { id } = await productService.create({ storeId, name: 'Gari', priceCents: 200, costCents: 100 });
  const draft = await load(id);
  await save(id, { ...draft, base: { ...draft.base, buyCost: '1.20' } });
  expect((await productService.getById(id))?.cost_cents).toBe(120);

  await saveGuided(id, { purchaseCost: '1.30' });
  expect((await productService.getById(id))?.cost_cents).toBe(130);

  // The other direction: a cost set on the product has to show up in the units draft, here on a
  // second device.
  await productService.update({ id, priceCents: 250, costCents: 150 });
  await sync();
  await newDevice('kwabena');
  expect((await load(id)).base).toMatchObject({ sellPrice: '2.50', buyCost: '1.50' });
});

test('a unit that another till named first takes the place of the one made offline', async () => {
  setOnline(false);
  const { id } = await productService.create({ storeId, name: 'Gari', priceCents: 200 });
  const pack = packDraftOf(unitNamed([], 'Olonka'), { conversionFactor: 12 });
  const tiers = [buildVolumeTierDraft({ uomId: pack.id, minQuantity: 5, unitPrice: 20, displayOrder: 0 })];
  await save(id, { ...(await load(id)), packs: [{ ...pack, volumeEnabled: true, tiers }] });
  // Made straight on the cloud while this device is offline, and in lower case: `olonka` and
  // `Olonka` have to count as one unit.
  const first = await (await cloud.signIn('abena')).succeed('POST', '/global-units', { name: 'olonka' });

  setOnline(true);
  await sync();
  // Saves once more after the units were merged, since a stale id in the draft could bring the
  // replaced unit back.
  await save(id, await load(id));
  await sync();
  expect((await load(id)).packs).toMatchObject([{ id: first.id, tiers: [{ unitPriceCents: 2000 }] }]);
  expect(await db.all("SELECT id FROM global_units WHERE name LIKE 'olonka' AND is_active")).toEqual([
    { id: first.id },
  ]);
  // The base unit and one pack. A third row would be the pack left behind under the unit made
  // offline.
  expect(await cloud.rows('product_uom_stacks', { product_id: id, deleted_at: null })).toHaveLength(2);
});

test("a colleague's units and prices stay, although they arrive while the units are edited here", async () => {
  const id = demoProductId('NP-137');
  // What the editor was opened with. `rebase` needs it later to tell the edits made here from
  // those of the colleague.
  const opened = await load(id);
  const [pack] = opened.packs;
  const stored = (await cloud.rows('product_uom_stacks', { product_id: id })).find(({ uom_id }) => uom_id === pack?.id);
  const [{ id: dozen }] = await cloud.rows('global_units', { name: 'Dozen' });
  const tier = {
    store_id: null,
    product_id: id,
    uom_id: opened.base.id,
    min_quantity: 20,
    unit_price_cents: 100,
    channel: 'both',
  };
  // Another user reprices the pack, adds a dozen and adds a volume price. None of this is in
  // `opened`.
  await (await cloud.signIn('kwabena')).push(
    operation('product_uom_stacks', { ...stored, sell_price_cents: 12_300 }, 'update'),
    operation('product_uom_stacks', { product_id: id, uom_id: dozen, conversion_factor: 12, sell_price_cents: 4000 }),
    operation('product_price_tiers', tier),
  );
  await sync();
  const edited = { ...opened, base: { ...opened.base, sellPrice: '4.75' }, packs: [{ ...pack!, maxSell: '9' }] };
  // Only what differs between `opened` and `edited` counts as an edit. So 4.75 and the limit of 9
  // are laid over the stored state, and the colleague's 123.00 stays.
  await save(id, rebase(opened, edited, await load(id)));
  await sync();
  await newDevice('kwabena');
  expect(await load(id)).toMatchObject({
    base: { sellPrice: '4.75', tiers: [{ minQuantity: 20 }] },
    packs: [
      { id: pack?.id, sellPrice: '123.00', maxSell: '9' },
      { id: dozen, sellPrice: '40.00' },
    ],
  });

  const current = await load(id);
  // Here nothing has arrived in between, so the pack that is absent from the edited draft was
  // removed by the user and has to go.
  await save(id, rebase(current, { ...current, packs: current.packs.slice(1) }, await load(id)));
  expect((await load(id)).packs).toMatchObject([{ id: dozen }]);
});

test("on a line that never answers, the device's units are offered", async () => {
  // The promise never settles, so the test can only end if the catalog stops waiting and takes the
  // units stored on the device.
  vi.spyOn(globalUnits, 'getGlobalUnits').mockReturnValueOnce(new Promise(() => {}));
  expect((await loadGlobalUnitCatalog()).map(({ name }) => name)).toContain('Carton');
});
