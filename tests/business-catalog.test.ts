/*
 * Takes an owner through the ways of changing the catalogue: importing lists, repricing by
 * keyboard, and adding a picture. Steps are made on the page, and the cloud's rows then show what
 * was really stored. Each test builds on its own earlier steps, as the prices changed later are
 * those of the goods imported first.
 */
import { expect, test } from 'vitest';
import { DEMO_OUTLETS } from '#tests/cloud.ts';
import { addToCart, chooseOutlet, goTo, payCash, press, sees } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

/**
 * The shape in which Playwright takes a file from memory, so no list has to lie on the disk.
 */
const csv = (text: string) => ({ name: 'goods.csv', mimeType: 'text/csv', buffer: Buffer.from(text) });

test('a list is imported, repriced by keyboard and given a cropped picture', async () => {
  const page = await shop.openAs('abena', '/merchant/bulk');
  const box = (name: string) => page.getByRole('textbox', { name, exact: true });
  // The name and type say CSV, but the content begins like a zip archive, as a workbook does. The
  // refusal must come from the content.
  await page.getByLabel('Product list').setInputFiles(csv('PK\x03\x04'));
  await sees(page, 'Excel workbooks (.xlsx) are not supported');

  // A long list is only walked through: the focus must outlive the rows that scroll away.
  const many = Array.from({ length: 20_000 }, (_, at) => `Item ${at},5`);
  await page.getByLabel('Product list').setInputFiles(csv(['name,price', ...many].join('\n')));
  await sees(page, 'has 20,000 rows');
  await press(page, 'Next');
  await box('Price for Item 0').focus();
  // Each step waits for the row after the focused one, so the next key press has somewhere to go.
  // After 40 presses from Item 0 the focus is on Item 40.
  for (let row = 1; row <= 40; row++) {
    await page.keyboard.press('ArrowDown');
    await box(`Price for Item ${row + 1}`).waitFor({ state: 'attached' });
  }
  // Nothing is focused again first: the keys reach the field only if the focus survived the
  // scrolling. They also have to replace the old price of 5, not add to it.
  await page.keyboard.type('7.25');
  expect(await box('Price for Item 40').inputValue()).toBe('7.25');
  await press(page, 'Back');
  await press(page, 'Back');

  await page
    .getByLabel('Product list')
    .setInputFiles(csv('Item;Price;Qty\nZomi oil;18,50;12\nZomi soap;;\nZomi gum;x'));
  await sees(page, 'has 3 rows');
  await press(page, 'Next');
  await press(page, 'Review');
  await sees(page, 'Line 4: invalid price "x".');
  // With a price the soap joins the oil, which makes the two products on the button; the gum stays
  // out.
  await box('Price for Zomi soap').pressSequentially('4.50');
  // The second click must not import again. The check below allows exactly one soap, at 4.50 or
  // 450 cents.
  await page.getByRole('button', { name: 'Import 2 products' }).dblclick();
  await page.getByRole('list', { name: 'Results' }).waitFor();
  expect(await shop.cloud.rows('products', { name: 'Zomi soap' })).toMatchObject([{ price_cents: 450 }]);

  await goTo(page, '/merchant/price-update');
  await page.getByRole('searchbox').fill('Zomi');
  // Two products and the box that selects them all.
  await expect.poll(() => page.getByRole('checkbox').count()).toBe(3);
  await page.getByRole('checkbox', { name: 'Select all' }).click();
  await press(page, 'Edit prices (2)');
  await page.getByRole('textbox', { name: /^Zomi oil .* cost$/ }).focus();
  // From the cost the arrow leads to the price in the same row, and the arrow down below goes to
  // the soap's price. The 5 typed there is the 500 cents found in the cloud at the end.
  await page.keyboard.press('ArrowRight');
  // A space between thousands and a decimal comma are understood: this is 1,950.50. Coming from
  // 18.50, it also sets off the warning of a big change.
  await page.keyboard.type('1 950,5');
  await sees(page, '= 1,950.50');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.type('5');
  // Leaving with unsaved prices has to ask first, and staying has to keep them, since they are
  // reviewed and saved next.
  await page.getByText('Suppliers', { exact: true }).click();
  await press(page, 'Stay');
  await press(page, 'Review changes');
  await sees(page, 'Big change');
  await press(page, 'Save prices');
  await sees(page, 'Prices saved for 2 units');
  expect(await shop.cloud.rows('products', { name: 'Zomi soap' })).toMatchObject([{ price_cents: 500 }]);

  await goTo(page, '/merchant/gallery');
  // Any real PNG will do as the picture, so the page photographs itself.
  const buffer = await page.screenshot();
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(page, 'Add image')]);
  await chooser.setFiles({ name: 'oil.png', mimeType: 'image/png', buffer });
  await box('Name').fill('Zomi Oil (1L)');
  await press(page, 'Crop');
  await press(page, 'Apply crop');
  await page.getByText('Crop image').waitFor({ state: 'detached' });
  await press(page, 'Save');
  await sees(page, 'Image added to your gallery.');
  await press(page, 'OK');
  await sees(page, 'zomi-oil-1l');
  await press(page, 'Options for Zomi Oil (1L)');
  await press(page, 'Delete');
  await sees(page, 'Delete this image?');
  // The first press chose the action from the menu; this one confirms it.
  await press(page, 'Delete');
  await page.getByText('zomi-oil-1l').waitFor({ state: 'detached' });
});

test('a price list makes 200 products, raises their prices when it comes again, and they sell at the second outlet', async () => {
  const page = await shop.openAs('abena', '/merchant/bulk');
  // Names run from Zomi 100 to Zomi 299. Item 42 is Zomi 142, at 5.42 in the first list (500 + 42
  // cents) and 6.42 in the second.
  const priceList = (cents: (item: number) => number) =>
    csv(['Item,Price', ...Array.from({ length: 200 }, (_, at) => `Zomi ${at + 100},${cents(at) / 100}`)].join('\n'));
  async function review(file: ReturnType<typeof csv>) {
    await page.getByLabel('Product list').setInputFiles(file);
    await press(page, 'Next');
    await press(page, 'Review');
  }
  await review(priceList((at) => 500 + at));
  await press(page, 'Import 200 products');
  await press(page, 'Import more');
  await review(priceList((at) => 600 + at));
  // The names are known by now, so the second list creates nothing; its prices are offered as a
  // change of their own.
  await press(page, 'Import 0 products');
  await sees(page, 'Nothing to import');
  await press(page, 'OK');
  await page.getByRole('radio', { name: 'Change 200 prices at both outlets' }).click();
  await press(page, 'Change 200 prices');
  await press(page, 'Done');
  // A count of 200 shows that no product was made twice. The first list had prices from 500 to 699
  // cents, so half the goods would fall below 600 had the second not been applied.
  const products = (await shop.cloud.rows('products', { deleted_at: null })).filter(({ name }) => /^Zomi /.test(name));
  expect([products.length, products.every(({ price_cents }) => price_cents >= 600)]).toEqual([200, true]);

  const { id: store_id } = DEMO_OUTLETS.tafo;
  const product = products.find(({ name }) => name === 'Zomi 142');
  const owner = await shop.cloud.signIn('abena', 'tafo');
  const [floor] = await shop.cloud.rows('inventory_locations', { store_id, location_type: 'floor' });
  const count = { location_id: floor.id, product_id: product?.id, adjustment_type: 'recount', quantity_change: 5 };
  // Puts five on the second outlet's floor through the cloud's own interface, before the till
  // moves there to sell one.
  expect((await owner.call('POST', '/inventory/adjust', count, { 'X-Store-Id': store_id })).status).toBe(200);
  await goTo(page, '/store-selection');
  await chooseOutlet(page, 'tafo');
  await goTo(page, '/store');
  await addToCart(page, 'Zomi 142');
  await payCash(page);
  // 642 cents is the price from the second list, so the raise has reached this outlet as well.
  await expect.poll(() => shop.cloud.rows('sales', { store_id, total_cents: 642 })).toHaveLength(1);
});
