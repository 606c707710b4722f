// What a line is said to cost is what comes off the order when its goods are missing, so its price is judged by that.

import { expect, test } from 'vitest';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  inDrawer,
  manager,
  messages,
  outcomes,
  owed,
  pass,
  rep,
  stock,
  visit,
} from '#tests/adum.ts';
import { demoProductId } from '#tests/cloud.ts';
import {
  AKUA,
  change,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  RICE,
  sale,
  saleOnAccount,
  shortRefundOf,
} from '../testing/operations.ts';

/**
 * One of these costs 15,500 and ten bags cost 10 × 3200 = 32,000, which gives the 47,500 used as a
 * total further down. Neither constant has a subtotal, so a test that judges a price adds its own.
 */
const SCARCE = { id: 'scarce', product_id: demoProductId('NP-102'), quantity: 1, unit_price_cents: 15_500 };
const BAGS = { id: 'bags', product_id: RICE, quantity: 10, unit_price_cents: 3200 };

/**
 * Replaces just the items. The transaction keeps the total that was given to `sale`, so a test
 * that changes what its lines come to has to pass a matching `total_cents` itself, unless the
 * mismatch is its point.
 */
const withLines = (row: ReturnType<typeof sale>, items: JsonRecord[]) => ({
  ...row,
  payload: { ...row.payload, items },
});

/** The report of agreed prices. */
const report = async () =>
  (await manager.succeed('GET', `/stores/${manager.storeId}/agreed-prices/report?from=2020-01-01&to=2099-01-01`)).data;

/**
 * The report covers the whole store, so its rows are narrowed to one sale before they are counted.
 */
const named = async (saleId: string) => (await report()).rows.filter((row: JsonRecord) => row.sale_id === saleId);

const isNamed = async (saleId: string) => (await named(saleId)).length > 0;

// Five bags at 3200 are 16,000. In the second case the unit is said to hold 0, but
// `unitQuantities` passes over a zero and reckons 5 × 1 = 5 bags, so one pesewa for them is still
// seen as too cheap.
test.each<[string, JsonRecord, cents: number, lines: number]>([
  ['at their price', {}, 16_000, 0],
  ['for a pesewa, by a line whose unit holds nothing', { base_quantity: 0 }, 1, 1],
])('five bags that leave %s are named where they were too cheap', async (_, said, cents, lines) => {
  // Both figures are read before anything is sent, as the store may already hold stock and debts.
  // What the test checks is the difference.
  const [held, before] = [await stock(), await owed()];
  // None is left.
  const { product_id } = SCARCE;
  await manager.push(movement(-90, { product_id, adjustment_type: 'damage' }));
  // The dear goods carry nearly the whole total: 100 × 15,500 = 1,550,000, beside 16,000 or 1 for
  // the bags. Once none of them is found, the price of the bags stands alone.
  const scarce = { ...SCARCE, quantity: 100, subtotal_cents: 1_550_000 };
  const total_cents = cents + scarce.subtotal_cents;
  const items = [{ ...BAGS, quantity: 5, ...said, subtotal_cents: cents }, scarce];
  const debt = ledgerRow('debit', total_cents, { transaction_id: 'order' });
  const order = withLines(saleOnAccount('order', 1, { ...LATER, total_cents }), items);
  expect(await areTaken(cashier, order, debt)).toEqual([true, true]);
  // Whoever packs it is honest: the bags are there, and the other goods aren't.
  await rep.succeed('POST', '/orders/order/short-pick', {
    lines: [{ itemId: 'scarce', fulfilledSelectedQuantity: 0 }],
  });
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  expect(await areTaken(rep, ofSale('order', -5), packed)).toEqual([true, true]);
  await pass(100);
  await manager.push();
  // Five bags are gone, and that is all that is owed for them.
  expect([held - (await stock()), (await owed()) - before]).toEqual([5, cents]);
  // Even the sale for a pesewa raises no message here. It shows up in the report and nowhere else.
  expect(await messages()).toEqual([]);
  expect(await named('order')).toHaveLength(lines);
});

// Each order totals 47,500, and the scarce line is found missing. Taking off 15,500 leaves 32,000,
// or 3200 a bag. Taking off 31,500 leaves 16,000, or 1600 a bag, and that is named. The gift's
// -40,000 must neither lower the debt nor make the honest bags look cheap.
test.each([
  ['honestly', [32_000, 15_500], 32_000, false],
  ['for half, and the rest for what will be missing', [16_000, 31_500], 16_000, true],
  ['beside something that costs less than nothing', [32_000, 15_500, -40_000], 32_000, false],
])('ten bags that were sold %s', async (_, [bags, scarce, gift], owedCents, seen) => {
  const before = await owed();
  const total_cents = 47_500;
  const items = [
    { ...BAGS, subtotal_cents: bags },
    { ...SCARCE, subtotal_cents: scarce },
    ...(gift ? [{ id: 'gift', product_name: 'Wrapping', quantity: 1, unit_price_cents: 0, subtotal_cents: gift }] : []),
  ];
  await cashier.push(
    withLines(saleOnAccount('order', 1, { ...LATER, total_cents }), items),
    ledgerRow('debit', total_cents, { transaction_id: 'order' }),
  );
  // Nothing is found of the scarce line and the bags aren't mentioned, so what is owed afterwards
  // is what the order asked for the bags.
  const lines = [{ itemId: 'scarce', fulfilledSelectedQuantity: 0 }];
  await manager.succeed('POST', '/orders/order/short-pick', { lines });
  const packed = { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } };
  await manager.push(ofSale('order', -10), change('order', packed));
  await pass(1);
  await manager.push();
  expect([(await owed()) - before, await isNamed('order')]).toEqual([owedCents, seen]);
});

// The total is right: 12,800 + 32,000 = 44,800 = 14 × 3200. But two bags stand at 6400 each and
// twelve at about 2667, so a check of the total alone would find nothing.
test('what one line is said to cost too much, the others cost too little', async () => {
  const items = [
    { ...BAGS, id: 'dear', quantity: 2, subtotal_cents: 12_800 },
    { ...BAGS, id: 'cheap', quantity: 12, subtotal_cents: 38_400 - 6400 },
  ];
  await cashier.push(withLines(sale('sold', 14), items), ofSale('sold', -14));
  expect(await isNamed('sold')).toBe(true);
});

// The line says quantity 0 but 5 base units. `inOneUnit` then takes the base as the quantity, so
// five bags leave at a price of 0 and the report counts 5 × 3200 = 16,000 as given away.
test('bags that leave for nothing are given away, also where their line names none', async () => {
  const [held, { totals }] = [await stock(), await report()];
  const items = [{ ...BAGS, quantity: 0, base_quantity: 5, subtotal_cents: 0, unit_price_cents: 0 }];
  await outcomes(cashier, withLines(sale('sold', 5, { total_cents: 0 }), items), ofSale('sold', -5));
  const given = (await report()).totals.given_away_cents - totals.given_away_cents;
  expect([await stock(), given]).toEqual([held - 5, 16_000]);
});

// Thirds that add up to 3200 are plain rounding. The others end 10, 10 and 9 pesewas below 3200,
// and in the last case that is less than one for each of its ten lines, so a limit that grew with
// the number of lines would let it pass.
test.each<[string, number[], total: number, seen: boolean]>([
  ['rounded by the till, thirds of a bag', [1067, 1067, 1066], 3200, false],
  ['cut into lines that are each a pesewa too cheap', Array(10).fill(319), 3190, true],
  ['a few pesewas below its lines', Array(10).fill(320), 3190, true],
  ['less than a pesewa for each line below them', Array(10).fill(320), 3191, true],
])('a sale %s', async (_, cents, total_cents, seen) => {
  const quantity = 1 / cents.length;
  // The unit price is worked out from the subtotal, so a line agrees with itself: 319 for a tenth
  // of a bag gives 3190. Its cheapness shows only against the price of the goods.
  const lineOf = (subtotal_cents: number, index: number) => ({
    ...BAGS,
    id: `line ${index}`,
    quantity,
    unit_price_cents: subtotal_cents / quantity,
    subtotal_cents,
  });
  await cashier.push(withLines(sale('sold', 1, { total_cents }), cents.map(lineOf)));
  expect(await isNamed('sold')).toBe(seen);
});

const [SACHET, GARI] = ['NP-117', 'NP-105'].map(demoProductId);

// The last two cases ask 350 for amounts that differ by 0.0002, and the limit of honest rounding
// lies between them. The bag beside them is sold at its full 3200, so whatever is named comes from
// the small line.
test.each([
  ['a crumb of a sachet, which no till sells in parts', SACHET, 0.0055, 1, true],
  ['as little of gari that is sold by the kilogram', GARI, 0.0013, 1, true],
  ['gari of which half a pesewa more was rounded off', GARI, 0.2505, 350, true],
  ['gari that its till has rounded to the nearest pesewa', GARI, 0.2503, 350, false],
])('a sale of a bag, and of %s', async (_, product_id, quantity, subtotal_cents, seen) => {
  const { payload, ...row } = sale('sold', 1, { total_cents: 3200 + subtotal_cents });
  const unit_price_cents = Math.round(subtotal_cents / quantity);
  const other = { id: 'other', product_id, quantity, unit_price_cents, subtotal_cents };
  await cashier.push(withLines({ ...row, payload }, [...payload.items, other]));
  expect(await isNamed('sold')).toBe(seen);
});

// The goods cost 0.02 × 850 = 17 a line, and 2000 lines come back at 18 each: 36,000 asked for
// what brought 34,000. Rounding each line up by itself would give away a pesewa 2000 times, which
// is why `costliestOf` also caps the sum.
test('a refund is not worth more for having been cut into two thousand lines', async () => {
  await pass(50);
  const crumb = { product_id: demoProductId('NP-139'), quantity: 0.02, unit_price_cents: 850, subtotal_cents: 17 };
  const items = Array.from({ length: 2001 }, (_, index) => ({ ...crumb, id: `line ${index}` }));
  const missing = items.slice(1);
  const shortPick = { lines: missing.map(({ id }) => ({ itemId: id, fulfilledSelectedQuantity: 0 })) };
  // `originalItemId` ties each returned line to the one it was sold on, and `goodsOf` looks up the
  // goods there.
  const back = missing.map(({ id }) => ({
    ...crumb,
    id: `${id} back`,
    quantity: -0.02,
    subtotal_cents: -18,
    metadata: { originalItemId: id },
  }));
  const taken = await areTaken(
    rep,
    visit('visit'),
    withLines(sale('order', 1, { ...LATER, ...AKUA, visit_id: 'visit', total_cents: 17 * 2001 }), items),
    change('order', { metadata: { shortPick } }),
    withLines(shortRefundOf('order', 1, { ...AKUA, total_cents: -18 * 2000 }), back),
  );
  // The refund is accepted although it asks too much. What is limited is how much the drawer is
  // held to have paid out: less than 10 beyond the 34,000.
  expect(taken).toEqual([true, true, true, true]);
  expect(inDrawer('order')).toBeGreaterThan(-17 * 2000 - 10);
});

// The name in the second case gives way to the product's own, and without a unit id the base unit
// is named. In the third, ten packs with 5 base units hold 5 / 10 = 0.5 each, which is no plain
// bag, so the packer reads the number.
test.each<[string, JsonRecord, packs: string]>([
  ['by their own name', {}, '10 bags'],
  ['by a name and unit of dearer ones', { product_name: 'Perfumed rice 5 kg', selected_uom_name: 'Bale' }, '10 bags'],
  ['by a pack that holds half a bag', { selected_uom_name: 'Bale', base_quantity: 5 }, '10 × 0.5'],
])('bags of an order that a till calls %s are fetched for what was paid', async (_, said, packs) => {
  const { name } = await cloud.row('products', RICE);
  const items = [{ ...BAGS, product_name: name, subtotal_cents: 32_000, ...said }];
  await cashier.push(withLines(sale('order', 10, LATER), items));
  const batches = `/stores/${manager.storeId}/fulfillment-batches`;
  const { batch } = await manager.succeed('POST', batches, { sale_ids: ['order'], assigned_to: manager.userId });
  const { pick_lines } = await manager.succeed('GET', `${batches}/${batch.id}`);
  expect(pick_lines).toMatchObject([{ product_name: name, packs }]);
});

// The order of the three saves matters: the bale holds 10, is left out, and returns holding 20.
// The sale still says 10, which no longer fits the stored pack, so `byItsName` writes "× 10"
// instead of a name that now means twice as much.
test('an order of a pack that held fewer before it was given anew says how many were paid for', async () => {
  const path = `/products/${RICE}/uom-stack`;
  const [bag, bale]: JsonRecord[] = await manager.succeed('GET', path);
  const save = (...stack: unknown[]) => manager.succeed('POST', path, { stack, base_uom_id: bag?.uom_id });
  await save(bag, { ...bale, conversion_factor: 10 });
  await save(bag);
  await save(bag, { ...bale, conversion_factor: 20 });
  const packed = { quantity: 1, selected_uom_id: bale?.uom_id, conversion_factor: 10, base_quantity: 10 };
  await cashier.push(withLines(sale('order', 10, LATER), [{ ...BAGS, ...packed, unit_price_cents: 32_000 }]));
  expect(await cloud.rows('sale_items', { sale_id: 'order' })).toMatchObject([{ selected_uom_name: '× 10' }]);
});

// For a single bag, 1.0009 would pass as rounded, being within 0.001 of 1. Over 200 bags it adds
// up to 0.18 of a bag that nobody could find, so the factor becomes 200 / 200 = 1.
test('all of an order of 200 bags is 200 bags, though its till says that each holds a little more', async () => {
  const line = { ...BAGS, quantity: 200, base_quantity: 200, conversion_factor: 1.0009, subtotal_cents: 640_000 };
  await rep.push(withLines(sale('order', 200, { ...LATER, ...AKUA }), [line]));
  expect(await cloud.rows('sale_items', { sale_id: 'order' })).toMatchObject([{ quantity: 200, conversion_factor: 1 }]);
});
