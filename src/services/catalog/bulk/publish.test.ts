/*
 * Publishes parsed files from a simulated device to a simulated cloud and checks what the cloud
 * then holds. The main concern is repetition: the same list sent again, after failures, from
 * another device or saved anew by a spreadsheet, must not double products or stock. Other cases
 * cover rows that match existing products, where the price may be changed for one outlet or for
 * all, and offers, units, shelves, pictures and refusals. Publishing can leave work queued on the
 * device, so the tests sync before they rely on the cloud's rows.
 */
import { expect, test } from 'vitest';
import { escapeCsvValue } from '#lib/csv.ts';
import { readCsvRecords } from '#lib/csv-reader.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoUnitId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { updateProductStoreSellOptions } from '../../cloud/business/listings.ts';
import { FLOOR_QTY_PLAN } from '../../inventory/qty-plan.ts';
import { parseBulkProductsCsv, parseBulkProductsFile } from '../offered.ts';
import { productService } from '../product-service.ts';
import { deleteProductPermanently } from '../products/delete-product.ts';
import { buildInventoryCsv } from '../stock/inventory-csv.ts';
import { queryInventoryGridCsvRows, withUnitNames } from '../stock/inventory-grid.ts';
import {
  findKnownRows,
  isOnOfferBelow,
  type KnownRowsChoice,
  planImport,
  readKnownProducts,
  readRowsImportedBefore,
  repriceKnownRows,
  takePrices,
} from './known-products.ts';
import { publishBulkProducts } from './publish.ts';
import { readOutletStockByCode, reviewBulkImport } from './review.ts';

const { cloud, storeId, sync, setOnline, newDevice } = useSyncedDevice();

/**
 * The request that creates products in a catalog; rules on it make that step fail.
 */
const MASTERS = { method: 'POST', path: '*/catalogs/*/products' };
/**
 * One product with everything that could be doubled: a barcode, a unit and an opening stock of 12.
 */
const FILE = 'name,price,barcode,qty,unit\nShito jar,18,5551234,12,jar';

/**
 * Parses the text afresh on each call, so a repeat brings new row objects. `changes` go onto every
 * row of the file.
 */
const publish = (text = FILE, changes = {}) =>
  publishBulkProducts({
    rows: parseBulkProductsCsv(text).rows.map((row) => ({ ...row, ...changes })),
    storeId,
    merchantId: DEMO_BUSINESS.id,
    catalogId: DEMO_BUSINESS.catalogId,
  });

/**
 * The lists must match in length as well, so a second product, stock movement or unit fails here.
 * The price of 18 is 1800 in cents, and the stock must have been booked once, as a single movement
 * of 12.
 */
async function expectOneWithItsStock() {
  // Sends what an offline or failed publish has left waiting; before that the cloud may have no
  // product.
  await sync();
  const products = await cloud.rows('products', { name: 'Shito jar', deleted_at: null });
  expect(products).toMatchObject([{ price_cents: 1800 }]);
  const product_id = String(products[0]?.id);
  const movements = await cloud.rows('inventory_adjustments', { product_id });
  expect(movements.map((movement) => Number(movement.quantity_change))).toEqual([12]);
  expect(await cloud.rows('product_uom_stacks', { product_id, deleted_at: null })).toHaveLength(1);
  const saved = (await readOutletStockByCode(storeId)).filter(({ barcode }) => barcode === '5551234');
  expect(saved).toMatchObject([{ stock_quantity: 12 }]);
}

// The hard case is the lost answer: the cloud has made the product, but the device cannot know it.
test.each([
  ['the cloud answers', async () => {}],
  ['its answer is lost', () => cloud.addRule({ when: MASTERS, do: { drop: 'after' } })],
  ['it fails', () => cloud.addRule({ when: MASTERS, do: { status: 500 } })],
  ['the device is offline', async () => setOnline(false)],
])('when %s, the same file again makes no second product or stock', async (_case, arrange) => {
  await arrange();
  // The row counts as a success in all four cases, also offline, since the work is kept and sent
  // later.
  expect(await publish()).toMatchObject({ succeeded: 1, failed: 0 });
  setOnline(true);
  // The second run succeeds too, and its note says that the row was imported before.
  expect((await publish()).results).toMatchObject([{ ok: true, note: expect.stringContaining('before') }]);
  await expectOneWithItsStock();
  // The third run comes from a new device, so the recognition cannot rest on the first device
  // alone.
  await newDevice();
  await publish();
  await expectOneWithItsStock();
});

// The second file has another delimiter, order of lines and spelling of a price, yet its old lines
// are recognised. Only Sponge is new, because "two" was no price and its line was left out the
// first time.
test('a file whose bad lines were corrected brings only those, and equal lines stay products of their own', async () => {
  await publish(`${FILE}\nComb,2\nComb,2\nSponge,two`);
  const { results } = await publish(
    'Item;Price;Barcode;Qty;Unit\nSponge;2\nComb;2,00\nComb;2\nShito jar;18;5551234;12;jar',
  );
  // True only for a row that was really added; one imported before is ok as well but carries a
  // note.
  expect(results.map(({ ok, note }) => ok && !note)).toEqual([true, false, false, false]);
  await expectOneWithItsStock();
  expect(await cloud.rows('products', { name: 'Comb' })).toHaveLength(2);
  expect(await cloud.rows('products', { name: 'Sponge' })).toHaveLength(1);
});

// Two questions are asked of each row: does it match a product that is there, and was this very
// row imported. The first three are repeats of an import. Comb at 3 and the gari match existing
// products by name, and Kenkey is in neither group.
test('a row of a product that is there already is told apart from one that was imported before', async () => {
  await publish(`${FILE}\nComb,2\nComb,2`);
  // Made directly and not through a file, so no import can account for it.
  const product = { name: 'Gari fɔfɔ', storeId, merchantId: DEMO_BUSINESS.id, catalogId: DEMO_BUSINESS.catalogId };
  await productService.create({ ...product, priceCents: 1200 });
  await sync();
  const products = await readKnownProducts({ merchantId: DEMO_BUSINESS.id, catalogId: DEMO_BUSINESS.catalogId });
  // The name comes back with question marks for the letters that were lost, and in lower case, and
  // must still match.
  const { rows } = parseBulkProductsCsv(`${FILE}\nComb,2\nComb,2\nComb,3\ngari f?f?,12\nKenkey,5`);
  const known = findKnownRows(rows, products, DEMO_BUSINESS.catalogId);
  expect(rows.map(({ id }) => known.has(id))).toEqual([false, false, false, true, true, false]);
  const before = await readRowsImportedBefore(rows, DEMO_BUSINESS.catalogId);
  expect(rows.map((row) => before.has(row))).toEqual([true, true, true, false, false, false]);
});

// The jar is found by its barcode under a new name, and Comb by its name. Salt is known too, but
// was saved by the kg and is now listed by the bag, so it is neither added nor given the price of
// another unit.
test('a price list that comes again with other prices changes them, and makes no second product', async () => {
  await publish(`${FILE}\nComb,2,,5,\nSalt,3,,5,kg`);
  await sync();
  const { rows } = parseBulkProductsCsv(
    'name,price,barcode,qty,unit\nJar of shito,21,5551234,12,jar\nComb,2.50,,5,\nSalt,4,,5,bag',
  );
  const catalog = { merchantId: DEMO_BUSINESS.id, catalogId: DEMO_BUSINESS.catalogId };
  const known = findKnownRows(rows, await readKnownProducts(catalog), catalog.catalogId);
  // With this choice known rows are left as they are, and there is nothing new to add.
  expect(planImport(rows, known, 'leave')).toEqual({ toAdd: [], toReprice: [] });
  const { toAdd, toReprice } = planImport(rows, known, 'reprice');
  expect([toAdd, toReprice.map(({ name }) => name)]).toEqual([[], ['Jar of shito', 'Comb']]);
  expect(await repriceKnownRows(catalog.merchantId, toReprice, known)).toMatchObject([{ ok: true }, { ok: true }]);
  const prices = await cloud.cloud.db.column(
    "SELECT price_cents FROM products WHERE name IN ('Shito jar', 'Comb', 'Salt') ORDER BY name",
  );
  // In the order of the names: Comb at 2.50, Salt still at 3.00 and the jar at 21.00.
  expect(prices).toEqual([250, 300, 2100]);
});

/** The inventory's list of the outlet, with each cell as a spreadsheet saves it again. */
async function rewrittenList(storeId: string, rewrite: (cell: string) => string, delimiter: string) {
  const products = await queryInventoryGridCsvRows(FLOOR_QTY_PLAN, { storeId, activityFilter: 'all' });
  const csv = buildInventoryCsv(await withUnitNames(products), true);
  const { records } = readCsvRecords(csv, ',');
  // Cells are escaped after the rewrite, because the rewrite may put in a comma that would
  // otherwise split the cell.
  const lines = records.map(({ cells }) => cells.map((cell) => escapeCsvValue(rewrite(cell))).join(delimiter));
  // Adds a byte order mark, CRLF line ends and a last line of bare delimiters, which must not
  // become a row.
  return parseBulkProductsFile(Buffer.from(`\uFEFF${lines.join('\r\n')}\r\n${delimiter.repeat(5)}\r\n`)).rows;
}

const BUSINESS = { merchantId: DEMO_BUSINESS.id, catalogId: DEMO_BUSINESS.catalogId };

// Each pattern does one kind of damage: "0012345678905" loses its zeros, "7.50" becomes "7,50", a
// 13-digit code is split after six digits, one that starts with 603 becomes "6.03E+12", and
// "12345.00" becomes "12,345.00". The first pattern matches empty cells only and changes nothing.
test.each([
  ['as it left', ',', /^$/, ''],
  ['without leading zeros', '\t', /^0+(?=\d+$)/, ''],
  ['with decimal commas', ';', /(?<=^\d+)\.(?=\d+$)/, ','],
  ['with codes in groups', ',', /(?<=^\d{6})(?=\d{6,7}$)/, ' '],
  ['with long codes shortened', ',', /^603\d{10}$/, '6.03E+12'],
  ['with thousands marked', ',', /(?<=^\d+)(?=\d{3}\.\d\d$)/, ','],
])('the price list of each outlet that comes back %s changes nothing', async (_how, delimiter, lost, put) => {
  const odd = { ...BUSINESS, storeId, baseUomId: demoUnitId('Piece') };
  // The name has a comma, a line break and quotes, and the next one starts with an apostrophe and
  // holds an equals sign. Escaping and cell cleaning must bring both back unchanged.
  const zest = await productService.create({ ...odd, name: 'Zest,\n"can"', priceCents: 750, barcode: '0012345678905' });
  await productService.create({ ...odd, name: "'Best' =soap", priceCents: 1_234_500, sku: '00042' });
  await sync();
  // One outlet sells at 8.00 what the catalog has at 7.50, so the two lists differ although
  // nothing was edited.
  const own = [{ uom_id: demoUnitId('Piece'), sell_price_cents: 800 }];
  await updateProductStoreSellOptions(BUSINESS.merchantId, zest.id, DEMO_OUTLETS.tafo.id, own);
  for (const outlet of ['adum', 'tafo'] as const) {
    await newDevice('abena', outlet);
    const rows = await rewrittenList(DEMO_OUTLETS[outlet].id, (cell) => cell.replace(lost, put), delimiter);
    expect(rows.find(({ name }) => name.startsWith('Zest'))?.price).toBe(outlet === 'tafo' ? '8.00' : '7.50');
    const { ready } = reviewBulkImport(rows);
    // The review must hold back no row, whatever the spreadsheet did to the codes.
    expect(ready).toEqual(rows);
    const known = findKnownRows(ready, await readKnownProducts(BUSINESS, ready), BUSINESS.catalogId);
    const { toAdd, toReprice } = planImport(ready, known, 'reprice');
    // Nothing to add means that every row found its product, and nothing to reprice means that
    // each price was read as the one in force.
    expect([...toAdd, ...toReprice]).toEqual([]);
  }
});

// The choice decides how far a price reaches: to the outlet's own price alone, or to the catalog
// as well.
test('a price that was changed in the list of one outlet is changed there alone, or everywhere', async () => {
  const product = { ...BUSINESS, storeId, baseUomId: demoUnitId('Piece'), name: 'Comb', priceCents: 500 };
  const { id } = await productService.create(product);
  await sync();
  const tafo = { merchantId: BUSINESS.merchantId, originStoreId: DEMO_OUTLETS.tafo.id };
  // Returns the outlet and its own price, if one is set, and then the price and the cost in the
  // catalog.
  async function take(price: number, choice: KnownRowsChoice) {
    const { rows } = parseBulkProductsCsv(`name,price,cost\nComb,${price},2`);
    const known = findKnownRows(rows, await readKnownProducts(BUSINESS, rows), BUSINESS.catalogId);
    expect(await takePrices(tafo, planImport(rows, known, choice).toReprice, known, choice)).toMatchObject([
      { ok: true },
    ]);
    const ownPrices = await cloud.rows('store_product_sell_options', { product_id: id });
    const { price_cents, cost_cents } = await cloud.row('products', id);
    const own = ownPrices.flatMap(({ store_id, sell_price_cents }) =>
      sell_price_cents ? [store_id, sell_price_cents] : [],
    );
    return [...own, price_cents, cost_cents];
  }
  // Only the outlet's price moves to 800. The catalog keeps 500, and the cost in the file is not
  // taken.
  expect(await take(8, 'reprice_here')).toEqual([tafo.originStoreId, 800, 500, null]);
  // The own price set before must move along, or it would go on hiding the new catalog price in
  // that outlet.
  expect(await take(9, 'reprice')).toEqual([tafo.originStoreId, 900, 900, 200]);
});

// Both products cost 5 in the catalog and 6 in one outlet, so a 6 in a list can be old news or a
// change. The other rows decide which.
test('a price that one outlet has already is a change for the others, unless the list is from there', async () => {
  const base = { ...BUSINESS, storeId, baseUomId: demoUnitId('Piece') };
  const made = [];
  for (const name of ['Comb', 'Brush']) made.push(await productService.create({ ...base, name, priceCents: 500 }));
  await sync();
  const own = [{ uom_id: base.baseUomId, sell_price_cents: 600 }];
  for (const { id } of made) await updateProductStoreSellOptions(BUSINESS.merchantId, id, DEMO_OUTLETS.tafo.id, own);
  async function changesIn(list: string) {
    const { rows } = parseBulkProductsCsv(`name,price\n${list}`);
    const known = findKnownRows(rows, await readKnownProducts(BUSINESS, rows), BUSINESS.catalogId);
    return planImport(rows, known, 'reprice').toReprice.map(({ name }) => name);
  }
  expect(await changesIn('Comb,6\nBrush,6')).toEqual([]);
  // Brush at 7 fits neither price, so it is a change, while Comb still has the outlet's price.
  expect(await changesIn('Comb,6\nBrush,7')).toEqual(['Brush']);
  // Brush at 5 has the catalog's price and not the outlet's. The list is then not from there, and
  // Comb at 6 counts as a change.
  expect(await changesIn('Comb,6\nBrush,5')).toEqual(['Comb']);
});

// The new price is 8 and the offer stands at 4, so customers would go on paying 4 unless the offer
// is ended.
test('a price from a file that an offer would hide is told, and ends the offer where that is chosen', async () => {
  const catalog = { merchantId: DEMO_BUSINESS.id, catalogId: DEMO_BUSINESS.catalogId };
  const base = { storeId, ...catalog, baseUomId: demoUnitId('Piece') };
  const { id } = await productService.create({ ...base, name: 'Comb', priceCents: 500, discountPriceCents: 400 });
  await sync();
  const { rows } = parseBulkProductsCsv('name,price\nComb,8');
  const known = findKnownRows(rows, await readKnownProducts(catalog), catalog.catalogId);
  expect([...known.values()].map(isOnOfferBelow)).toEqual([true]);
  // `known` is read once and used for both runs; the second sets the same price again and differs
  // only in ending the offer.
  await repriceKnownRows(catalog.merchantId, rows, known, 'keep');
  expect(await cloud.row('products', id)).toMatchObject({ price_cents: 800, discount_price_cents: 400 });
  await repriceKnownRows(catalog.merchantId, rows, known, 'end');
  expect(await cloud.row('products', id)).toMatchObject({ price_cents: 800, discount_price_cents: null });
});

// Units are understood in spite of capitals, a full stop or a plural. Offline, the same choice has
// to hold once the queue is sent.
test.each([true, false])('what is weighed, poured or cut sells in parts (online: %s)', async (online) => {
  setOnline(online);
  await publish('name,price,unit\nSalt,3,KG.\nPalm oil,9,Litre\nCloth,20,Yards\nComb,2,piece');
  setOnline(true);
  await sync();
  const names = await cloud.cloud.db.column(
    `SELECT p.name FROM product_uom_stacks s JOIN products p ON p.id = s.product_id
     WHERE s.is_fractional AND p.name IN ('Salt', 'Palm oil', 'Cloth', 'Comb') ORDER BY p.name`,
  );
  // Comb is missing because a piece cannot be divided.
  expect(names).toEqual(['Cloth', 'Palm oil', 'Salt']);
});

// The two spellings differ only in case, so the second row must use the shelf that the first one
// made.
test('a shelf that the file names is made once, and holds its products', async () => {
  await publish('name,price,shelf\nComb,2,Hair care\nHair oil,9,hair care');
  await sync();
  const labels = await cloud.rows('product_categories', { store_id: storeId, name: 'Hair care' });
  expect(labels).toHaveLength(1);
  expect(await cloud.rows('products', { shelf_label_id: labels[0]?.id })).toHaveLength(2);
});

// No picture has this id. Attaching it fails, but that must not undo the product or its stock, so
// the row stays ok and only carries a note.
test('a picture that cannot be attached is a note: the product and its stock are there', async () => {
  const { results } = await publish(FILE, { mediaAssetId: 'gone' });
  expect(results).toMatchObject([{ ok: true, note: expect.stringContaining('picture') }]);
  await expectOneWithItsStock();
});

// Both rows have the same shortened barcode, yet both must be saved, as that text does not prove
// that the codes are equal.
test('a code that a spreadsheet has shortened is not saved', async () => {
  await publish('name,price,barcode,sku\nComb,2,6.03E+12,6.03E+12\nSponge,2,6.03E+12,S-1');
  await sync();
  // Joins the two codes so that one check covers both columns of a product.
  const saved = await cloud.cloud.db.column("SELECT sku || barcode FROM products WHERE name IN ('Comb', 'Sponge')");
  expect(saved).toEqual([expect.not.stringContaining('E+'), expect.not.stringContaining('E+')]);
});

// A is refused by the cloud, and B has a SKU that is already taken, though by no row of this file.
// D shows that a barcode used earlier in the same run counts as well.
test('a refusal fails its row and queues nothing; the next row goes on', async () => {
  await cloud.addRule({ when: MASTERS, do: { status: 422, body: { error: 'Not this one.' } } });
  const { results } = await publish('name,price,sku,barcode\nA,2,,\nB,2,np-101,\nC,2,,881\nD,2,,881');
  expect(results.map(({ error }) => error)).toEqual([
    'Not this one.',
    expect.stringMatching(/^SKU already used by “/),
    undefined,
    'Barcode already used by “C”.',
  ]);
  // Syncing must not bring A back: a refusal is final, unlike a failed or lost request, which is
  // sent again.
  await sync();
  expect(await cloud.rows('products', { name: 'A' })).toEqual([]);
});

// Importing a file again is normally recognised as a repeat, but not once its product is deleted.
// The final check counts only products that are not deleted.
test('a product that was deleted can be imported anew from the same file', async () => {
  const productId = (await publish()).results[0]?.productId ?? '';
  await sync();
  await deleteProductPermanently({ productId, storeId, role: 'owner' });
  await sync();
  await newDevice();
  const [again] = (await publish()).results;
  expect(again?.error).toBeUndefined();
  // The new product must have an id of its own and not revive the deleted one.
  expect(again?.productId).not.toBe(productId);
  await expectOneWithItsStock();
});
