/*
 * Checks that a product change made in the back office shows up where the till reads it. Apart
 * from the first test, which only reads typed text, the tests change the demo business through the
 * functions of `masters.ts` and `price-update.ts`, then read the result through `productService`,
 * the outlet's marketplace state or the rows of the price grid. Where `sync()` stands between a
 * change and its check, the new value may arrive with that sync; where it is missing, the device
 * must show the change by itself.
 */
import { expect, test } from 'vitest';
import { saveProductPriceTiers } from '#services/warehouse/price-tiers.ts';
import { DEMO_BUSINESS, demoProductId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { getBusinessCatalog } from '../cloud/business/catalogs.ts';
import { getProductStoreSellOptions } from '../cloud/business/listings.ts';
import { getOutletMarketplaceAvailability } from '../cloud/business/outlet-assets.ts';
import { deleteMaster, saveBranchUnits, saveListings, switchOutletMarketplace } from './masters.ts';
import { classifyMoneyCell, formatCents, moneyReading } from './money-cells.ts';
import {
  buildPriceUpdatePatches,
  idleTiersOf,
  isHeldByOffer,
  loadPriceUpdateRows,
  savePriceUpdate,
} from './price-update.ts';
import { productService } from './product-service.ts';

const { storeId, sync, newDevice } = useSyncedDevice();
const merchantId = DEMO_BUSINESS.id;

async function withPacks() {
  const { products } = await getBusinessCatalog(merchantId, { limit: 500 });
  // Packs are needed so that a base unit can be told from other units, and a second outlet so that
  // a save carries more than one listing.
  const product = products.find((each) => each.sellable_unit_count > 1 && each.listings.length > 1);
  if (!product) throw new Error('The demo has no product with packs');
  // A function and not a value, as is `tillPrice`: the tests call it again after each change to
  // read the device anew.
  const onSale = async () => (await productService.getSellOptions(product.id, storeId)).sell_options;
  const baseId = (await productService.getById(product.id))?.base_uom_id;
  const tillPrice = async () => (await onSale()).find(({ uom_id }) => uom_id === baseId)?.sell_price_cents;
  // Puts the typed price on this outlet alone. The others send back the price they already have,
  // so the save changes nothing for them.
  const listed = (price_ghs: string) =>
    product.listings.map(({ store_id, is_active, price_cents }) => ({
      store_id,
      is_active,
      price_ghs: store_id === storeId ? price_ghs : formatCents(price_cents),
    }));
  return { ...product, baseId, onSale, tillPrice, listed };
}

test('a typed amount is shown as it was read', () => {
  const typed = ['9.50', '9.5', '9,50', '1 500', '-5', ' '];
  // The saved amount is 950. "9.5" and "9,50" both read as 950, so they are unchanged, but their
  // text differs from "9.50" and the reading is shown. "9.50" says it already, and a blank cell
  // has nothing to read.
  expect(typed.map((text) => [classifyMoneyCell(text, 950), moneyReading(text)])).toEqual([
    ['unchanged', undefined],
    ['unchanged', '= 9.50'],
    ['unchanged', '= 9.50'],
    ['dirty', '= 1,500.00'],
    ['invalid', 'Not a price'],
    ['unchanged', undefined],
  ]);
});

test("a grid price reaches the till after one sync, and the outlet's own price goes before it", async () => {
  const { id, baseId, tillPrice, listed } = await withPacks();
  // 'gone' is no product of the business: it is counted in `leftOut` and does not make the load
  // fail.
  const { rows, leftOut } = await loadPriceUpdateRows(merchantId, [id, 'gone']);
  expect(leftOut).toBe(1);
  // Every row gets the same good sell price, but outside the base unit the cost is unreadable. One
  // bad cell keeps the whole row out, so a single patch is left. The blank cost of the base unit
  // adds no cost to its patch.
  const patches = buildPriceUpdatePatches(
    rows.map((row) => ({ ...row, sellDraft: '77.7', costDraft: row.uom_id === baseId ? '' : 'abc' })),
  );
  // The patch carries the price that was on screen when the grid was loaded, next to the new one.
  const loaded = { sell_price_cents: rows.find(({ uom_id }) => uom_id === baseId)?.sell_price_cents };
  expect(patches).toEqual([{ product_id: id, uom_id: baseId, sell_price_cents: 7770, loaded }]);
  await savePriceUpdate(merchantId, patches);
  await sync();
  expect([await tillPrice(), (await productService.getById(id))?.price_cents]).toEqual([7770, 7770]);

  // The outlet's own 80.00 goes before the grid's 77.70. A blank then removes it, and the till
  // falls back to 7770.
  for (const [typed, charged] of [
    ['80', 8000],
    ['', 7770],
  ] as const) {
    await saveListings(merchantId, id, listed(typed));
    await sync();
    expect(await tillPrice()).toBe(charged);
  }

  await newDevice('akosua');
  // Takes the very patches that went through before, so the refusal comes from who is asking and
  // not from what is sent.
  await expect(savePriceUpdate(merchantId, patches)).rejects.toMatchObject({ statusCode: 403 });
  await expect(switchOutletMarketplace(merchantId, storeId, false)).rejects.toMatchObject({ statusCode: 403 });
  await expect(deleteMaster(merchantId, id, 'x')).rejects.toMatchObject({ statusCode: 403 });
});

test('a grid price above a fixed offer is known to be hidden by it, and ends it where that is chosen', async () => {
  const powder = demoProductId('NP-157');
  const { rows } = await loadPriceUpdateRows(merchantId, [powder]);
  const typed = (sellDraft: string) => rows.map((row) => ({ ...row, sellDraft }));
  // Only the drafts differ: at 45 one row is above its offer, at 30 none is.
  expect([typed('45'), typed('30')].map((all) => all.filter(isHeldByOffer).length)).toEqual([1, 0]);
  // 'end' is the choice to stop the offer along with the new price. The filter keeps just the
  // patches that do so, which must be the one row that was held.
  const ended = buildPriceUpdatePatches(typed('45'), 'end').filter((patch) => patch.end_offer);
  expect(ended).toMatchObject([{ product_id: powder, sell_price_cents: 4500 }]);
});

test('a grid price that falls to a volume price is told of', async () => {
  const powder = demoProductId('NP-157');
  const { rows: before } = await loadPriceUpdateRows(merchantId, [powder]);
  const uomId = before[0]?.uom_id ?? '';
  // Both tiers are open upwards and hold for both channels, so they differ only in where they
  // start and what they cost.
  const tier = { uomId, maxQuantity: null, channel: 'both' } as const;
  await saveProductPriceTiers(powder, [
    { ...tier, minQuantity: 10, unitPriceCents: 2000 },
    { ...tier, minQuantity: 50, unitPriceCents: 1500 },
  ]);
  await sync();
  // Loaded again because the rows in `before` were read when these tiers did not exist yet.
  const { rows } = await loadPriceUpdateRows(merchantId, [powder]);
  const noteAt = (sellDraft: string) => rows.map((row) => idleTiersOf({ ...row, sellDraft })).filter(Boolean);
  // 20.01 is still one pesewa above the dearer tier, and a blank draft changes no price, so
  // neither gives a note.
  expect([noteAt('20.01'), noteAt('')]).toEqual([[], []]);
  // An equal price counts already: at 20.00 buying 10 saves nothing, while the tier of 15.00 from
  // 50 on still does. At 15.00 both are idle.
  expect(noteAt('20')).toEqual(['One alone costs no more than 1 volume price, from 10 on. Lower it too.']);
  expect(noteAt('15')).toEqual(['One alone costs no more than 2 volume prices, from 10 and 50 on. Lower them too.']);
});

test('what the back office decides is not undone by an older change that still waited here', async () => {
  const { id, baseId, listings, tillPrice } = await withPacks();
  // There is no sync after this, so the 111 still waits on the device when the grid saves 222. If
  // it were sent later, it would overwrite the newer price.
  await productService.update({ id, priceCents: 111 });
  await savePriceUpdate(merchantId, [{ product_id: id, uom_id: baseId!, sell_price_cents: 222 }]);
  await sync();
  expect(await tillPrice()).toBe(222);

  // The same trap for the active state: this change waits as well, and `saveListings` has to send
  // it before it switches the outlet off.
  await productService.toggleActiveStatus(id, true);
  const rows = listings.map(({ store_id }) => ({ store_id, is_active: store_id !== storeId, price_ghs: '' }));
  await saveListings(merchantId, id, rows);
  await sync();
  expect(await productService.listLocalSellableProducts(storeId, [id])).toEqual([]);
});

test('a unit that is switched off stops selling at once, and the marketplace switch leaves it so', async () => {
  const { id, baseId, onSale } = await withPacks();
  const units = (await getProductStoreSellOptions(merchantId, id)).stores[0]?.units ?? [];
  // The price is 6.00 for every unit, so only `is_active` can explain why the packs are gone.
  const rows = units.map(({ uom_id }) => ({ uom_id, is_active: uom_id === baseId, price_ghs: '6' }));
  await saveBranchUnits(merchantId, id, storeId, rows);
  const onlyTheBase = [{ uom_id: baseId, sell_price_cents: 600 }];
  // Read before any sync, so it proves the local copy made by `saveBranchUnits`. An array must
  // match in length too: one more unit on sale would fail here.
  expect(await onSale()).toMatchObject(onlyTheBase);

  for (const [enabled, state] of [
    [false, 'offline'],
    [true, 'online'],
  ] as const) {
    // Off and on again, because switching back on is where units that were off by themselves could
    // come back.
    await switchOutletMarketplace(merchantId, storeId, enabled);
    expect(await getOutletMarketplaceAvailability(merchantId, storeId)).toMatchObject({ state });
  }
  await sync();
  expect(await onSale()).toMatchObject(onlyTheBase);
});

test('a master is deleted only by its name, and leaves the till at once', async () => {
  const { id, name } = await withPacks();
  await expect(deleteMaster(merchantId, id, 'another')).rejects.toMatchObject({ statusCode: 400 });
  // Case and a blank in front do not matter for the name, though another name is refused with 400.
  await deleteMaster(merchantId, id, ` ${name.toUpperCase()}`);
  expect((await productService.getProducts(storeId)).map((product) => product.id)).not.toContain(id);
});
