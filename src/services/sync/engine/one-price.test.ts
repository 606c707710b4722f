// Two people change what one product costs, without a network. Afterwards every till and screen shows the same price.
import { expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { resolvePosUnitPriceCents } from '#lib/trade/money/product-prices.ts';
import { productService } from '#services/catalog/product-service.ts';
import { chargeHere, loadProductDetails } from '#services/catalog/products/product-details.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { loadUnitsDraft, readSharedUnits, saveUnitsDraft } from '#services/warehouse/unit-setup.ts';
import { DEMO_OUTLETS, demoProductId, demoUnitId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';

const { cloud, storeId, sync, newDevice, layAside, setOnline } = useSyncedDevice();

/**
 * Every product starts at 1400 less 10 percent, so it sells for 1260 until somebody edits it.
 */
const [price, percent] = [1400, 10];
/**
 * The id is spread in last, so the changes cannot replace it.
 */
const update = (changes: object) => (id: string) => productService.update({ ...changes, id });

/**
 * Replaces only the given fields of the base unit; the rest of the draft is saved as it was
 * loaded.
 */
async function changeUnits(id: string, changes: object): Promise<void> {
  const draft = await loadUnitsDraft(id, readSharedUnits);
  await saveUnitsDraft(id, { ...draft, base: { ...draft.base, ...changes } });
}

/**
 * What a product costs after an edit, in cents. The edits below set either a percentage or an
 * offer and drop the other; with neither there is no discount.
 */
interface Costs {
  price: number;
  /** Off the price, or a price of its own. */
  percent?: number;
  offer?: number;
}

/** What somebody does on a screen, and what it means. */
const EDITS: Record<string, [(id: string) => Promise<unknown>, (before: Costs) => Costs]> = {
  'a price': [update({ priceCents: 2800 }), (before) => ({ ...before, price: 2800 })],
  'a percentage': [
    update({ discountPercentage: 20, discountPriceCents: null }),
    ({ price }) => ({ price, percent: 20 }),
  ],
  'an offer': [update({ discountPriceCents: 1100, discountPercentage: null }), ({ price }) => ({ price, offer: 1100 })],
  'no discount': [update({ discountPriceCents: null, discountPercentage: null }), ({ price }) => ({ price })],
  'a price on the units page': [
    (id) => changeUnits(id, { sellPrice: '35.00' }),
    (before) => ({ ...before, price: 3500 }),
  ],
  'a base unit': [(id) => changeUnits(id, { id: demoUnitId('Bottle'), name: 'Bottle' }), (before) => before],
  'a name': [update({ name: 'Shito' }), (before) => before],
};

const NAMES = Object.keys(EDITS);
/**
 * Slicing from i pairs each edit with itself and with those after it: 7 edits make 28 pairs. The
 * first of a pair belongs to the first device, the second to the other.
 */
const PAIRS = NAMES.flatMap((one, i) => NAMES.slice(i).map((other) => [one, other] as const));

/**
 * Collects the price from each place that shows one, and checks on the way that the product page
 * would charge exactly what the till does.
 */
async function shownHere(id: string, outlet = storeId) {
  const products = await productService.listLocalSellableProducts(outlet, [id]);
  const [sold] = await productService.enrichLocalSellOptions(outlet, products);
  const details = await loadProductDetails(id, outlet);
  const till = resolvePosUnitPriceCents(sold!, sold?.default_sell_option);
  const base = details!.units.find(({ uom_id }) => uom_id === details!.product.base_uom_id);
  expect(chargeHere(details!, base)).toEqual(till);
  return {
    till: till.unitPriceCents,
    list: till.listPriceCents,
    page: details?.product.price_cents,
    unit: base?.sell_price_cents,
    offer: details?.product.discount_price_cents ?? null,
  };
}

test.each([
  ['one', [0, 1]],
  ['other', [1, 0]],
])('whatever two people change of a product, it has one price; the %s comes back first', async (_, order) => {
  // One product for each pair, so the edits of one pair cannot touch another. A Map keeps the
  // order of insertion, which lets the expected and the shown lists be compared as they are.
  const products = new Map<string, readonly [string, string]>();
  for (const pair of PAIRS) {
    const made = { storeId, name: pair.join(' and '), priceCents: price, discountPercentage: percent };
    products.set((await productService.create(made)).id, pair);
  }
  await sync();
  // Laying a device aside gives back the function that resumes it. The list is indexed by device:
  // 0 is the first, 1 the one signed in next.
  const resume = [layAside()];
  await newDevice('kwabena');
  resume.push(layAside());
  // Resumes a device, does the work and lays it aside again. The new resume function has to
  // replace the old one, or the next visit would not pick up from here.
  async function at(device: number, work: () => Promise<void>): Promise<void> {
    await resume[device]!();
    await work();
    resume[device] = layAside();
  }

  // Both devices edit offline before either syncs, so each starts from the same 1400 less 10
  // percent and knows nothing of the other's edit.
  for (const device of [0, 1]) {
    await at(device, async () => {
      setOnline(false);
      for (const [id, pair] of products) await EDITS[pair[device]!]![0](id);
    });
  }
  // With the order [1, 0] the later edits reach the cloud first, and the earlier ones must not win
  // by arriving last.
  for (const device of order) await at(device, sync);

  const owner = await cloud.signIn('abena');
  const { merchant_id } = await cloud.row('stores', storeId);
  const grid = await owner.succeed('GET', `/merchants/${merchant_id}/price-grid?limit=500`);
  const expected = [...products].map(([id, pair]) => {
    // The first device's people typed first, whenever it comes back.
    const costs = [0, 1].reduce<Costs>((before, device) => EDITS[pair[device]!]![1](before), { price, percent });
    // A percentage is worked out on the final price. For "a price and a percentage", 1400 becomes
    // 2800, then 20 percent off gives 2240. Without a percentage the fixed offer counts, or null
    // if there is none.
    const offer = costs.percent ? Math.round((costs.price * (100 - costs.percent)) / 100) : (costs.offer ?? null);
    return [id, pair, { till: offer ?? costs.price, list: costs.price, page: costs.price, unit: costs.price, offer }];
  });
  // The cloud's grid is compared with the list price, before any discount.
  for (const [id, , { list }] of expected as [string, unknown, { list: number }][])
    expect(grid.rows.find((row: { product_id: string }) => row.product_id === id).sell_price_cents).toBe(list);
  for (const device of [0, 1]) {
    await at(device, async () => {
      // Another sync is needed because the device that came back first has not yet seen what the
      // other one sent.
      await sync();
      const shown = [];
      for (const [id, pair] of products) shown.push([id, pair, await shownHere(id)]);
      expect(shown).toEqual(expected);
    });
  }
});

test('each outlet takes an offer off its own price, up to its own cap, and the cloud knows what it charges', async () => {
  const soap = demoProductId('NP-151');
  const tafo = DEMO_OUTLETS.tafo.id;
  const { uom_id, price_book_id } = (await cloud.rows('price_book_sell_options', { product_id: soap }))[0];
  const owner = await cloud.signIn('abena', 'tafo');
  // Syncs first, so that the latest change is in the cloud before a new device signs in at the
  // other outlet. What its till charges must equal the outlet price in the cloud's grid.
  async function chargedAtTafo(): Promise<number> {
    await sync();
    await newDevice('abena', 'tafo');
    const grid = await owner.succeed('GET', `/stores/${tafo}/price-books/${price_book_id}/grid?product_ids=${soap}`);
    const { till } = await shownHere(soap, tafo);
    expect(grid.data.rows.find((row: { uom_id: string }) => row.uom_id === uom_id).outlet_price_cents).toBe(till);
    return till;
  }
  await productService.update({ id: soap, discountPercentage: 10 });
  expect(await chargedAtTafo()).toBe(900);
  // The price of the first outlet goes to 1600, but Tafo keeps charging 900: the 10 percent comes
  // off its own price of 1000.
  await productService.update({ id: soap, priceCents: 1600 });
  expect(await chargedAtTafo()).toBe(900);
  // With a cap of 5 percent only 50 of the 1000 may come off, so 10 percent now gives 950.
  await owner.succeed('PUT', `/stores/${tafo}/product-discount-policy`, { max_product_discount_percent: 5 });
  expect(await chargedAtTafo()).toBe(950);
  // A fixed offer is capped as well: 600 would be 40 percent off, so the charge stays at 950.
  await productService.update({ id: soap, discountPercentage: null, discountPriceCents: 600 });
  expect(await chargedAtTafo()).toBe(950);
  const { sell_options } = await owner.succeed('GET', `/products/${soap}/sell-options?store_id=${tafo}`);
  expect(sell_options.find((unit: { uom_id: string }) => unit.uom_id === uom_id).discount_price_cents).toBe(950);
});

test('what was sold between two price changes without a network has brought what it cost then', async () => {
  const { id: productId } = await productService.create({ storeId, name: 'Soap', priceCents: 1000 });
  await sync();
  setOnline(false);
  // The price goes from 1000 to 900 and later to 800 within one offline spell, with the sale in
  // between. The cloud hears of all three only afterwards.
  await productService.update({ id: productId, priceCents: 900 });
  const [totalCents, at] = [900, nowIso()];
  const line = { productId, productName: 'Soap', quantity: 1, unitPriceCents: totalCents, subtotalCents: totalCents };
  const money = { subtotalCents: totalCents, taxCents: 0, totalCents };
  const paid = { paymentMethod: 'cash', paymentStatus: 'completed', createdAt: at, updatedAt: at } as const;
  await recordLocalSale({ transactionId: newSyncUuid(), storeId, ...money, ...paid, items: [line] });
  await productService.update({ id: productId, priceCents: 800 });
  setOnline(true);
  await sync();
  expect((await cloud.row('products', productId)).price_cents).toBe(800);
  // The sale was made at 900, which is neither the price before the spell nor the one after it. It
  // must still not be listed as an unapproved price.
  expect(await cloud.rows('unapproved_prices')).toEqual([]);
});
