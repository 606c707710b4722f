/*
 * Takes one new product through its whole life: made offline in the step-by-step form, sold at
 * once, synced, seen on a second till and then repriced. What each stage leaves behind is checked
 * by the next, so the order matters: the sale needs the stock typed in the form, and the second
 * till needs the sync. On the way the test presses buttons twice and tries to leave early, to see
 * that nothing typed is lost or saved twice.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { addToCart, goTo, payCash, press, sees, syncByKey } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum', kwabena: 'adum' });

const NAME = 'Shito pepper 250 g';
const type = (page: Page, name: string, text: string) => page.getByRole('textbox', { name }).fill(text);

test('a product made offline with a pack, a photo and stock sells at once and reaches a second till', async () => {
  const page = await shop.openAs('abena');
  await page.getByRole('searchbox', { name: 'Search products' }).waitFor();
  await goOffline(page);
  await goTo(page, '/product/create');
  await type(page, 'Product name', NAME);

  const photo = page.getByLabel('Photo', { exact: true });
  // The name and the MIME type both claim a JPEG while the bytes are plain text, so the refusal
  // must come from looking at the content.
  await photo.setInputFiles({ name: 'note.jpg', mimeType: 'image/jpeg', buffer: Buffer.from('not a picture') });
  await sees(page, 'That file is not a picture');
  await photo.setInputFiles({ name: 'shito.png', mimeType: 'image/png', buffer: await page.screenshot() });
  await page.getByRole('button', { name: 'Remove photo' }).waitFor();
  await type(page, 'SKU', 'NP-101');
  await press(page, 'Next: Price');
  await page.getByRole('textbox', { name: 'Selling price' }).pressSequentially('18');
  await type(page, 'Cost price', '13.50');
  // 18.00 less 13.50 leaves 4.50 a unit, and 4.50 / 18.00 is 25%.
  await sees(page, 'Margin 25.00% · ₵4.50 / unit');
  await page.getByText('Choose a unit').waitFor({ state: 'detached' });
  await press(page, 'Next: Ways to sell');
  // The first Next stays on the price step because of the SKU, so the form has to take a new one
  // before the step can be left.
  await press(page, 'Use a new SKU');
  await page.getByText('SKU NP-101').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Next: Ways to sell' }).dblclick();

  await page.getByRole('radio', { name: 'Different sizes' }).click();
  await press(page, 'Add pack');
  await page.getByRole('searchbox').fill('Gift tray');
  await page.keyboard.press('Enter');
  const tray = page.getByRole('region', { name: 'Gift tray' });
  // The new pack must put the focus in this field by itself, since the 12 is typed on the keyboard
  // without a click.
  await tray.getByRole('textbox', { name: 'Units inside' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.type('12');
  await tray.getByRole('button', { name: 'Volume prices, None' }).click();
  await tray.getByRole('switch').click();
  await press(page, 'Suggest tiers');
  await press(page, 'Continue');
  await sees(page, '1 = 12 Units');
  // The late half of a double click on Continue must not finish without the stock.
  await page
    .getByRole('button', { name: 'Finish' })
    .evaluate((button) =>
      button.dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true, cancelable: true })),
    );
  await page.getByRole('radio', { name: 'Add stock now' }).click();
  await type(page, 'Quantity in stock', '48');
  await press(page, 'Go back');
  await sees(page, 'The product is saved, but not the stock that you typed. Leave without it?');
  await press(page, 'Stay');
  await page.getByRole('button', { name: 'Save and finish' }).dblclick();

  await page.getByRole('searchbox', { name: 'Search products' }).waitFor();
  await goTo(page, '/product/create');
  // The finished product must leave no draft behind, or the next one would begin with its name.
  expect(await page.getByRole('textbox', { name: 'Product name' }).inputValue()).toBe('');
  await press(page, 'Go back');

  await addToCart(page, NAME);
  await payCash(page);

  await goOnline(page);
  await syncByKey(page);
  const rows = shop.cloud.rows;
  await expect.poll(() => rows('products', { name: NAME })).toHaveLength(1);
  // The id is read from the cloud only after the poll has seen the row, and the later row filters
  // and the address of the units page depend on it.
  const product_id = String((await rows('products', { name: NAME }))[0]?.id);
  await expect.poll(() => rows('product_images', { product_id })).toHaveLength(1);
  // One adjustment for the opening stock of 48 and one for the unit sold offline.
  await expect.poll(() => rows('inventory_adjustments', { product_id })).toHaveLength(2);

  const other = await shop.openAs('kwabena');
  await other.getByRole('searchbox', { name: 'Search products' }).fill(NAME);
  // 48 less the 1 sold is 47, which is 3 trays of 12 and 11 units.
  await other.getByRole('button', { name: `Add ${NAME}, ₵18.00, 3 gift trays 11 units in stock` }).waitFor();

  await goTo(page, `/product/${product_id}/units`);
  // The tray is found by its price: 12 units at 18.00 make 216.00.
  await tray.getByRole('button', { name: /216\.00/ }).click();
  await tray.getByRole('button', { name: 'Volume prices, 2 tiers' }).click();
  await tray.getByRole('textbox', { name: 'Sell price' }).fill('210');
  // Going back with an unsaved price asks first. Staying must keep the 210, as the save that
  // follows sends it.
  await press(page, 'Go back');
  await press(page, 'Stay');
  await press(page, 'Save units');
  await sees(page, 'Unit settings saved successfully.');
  const prices = async () =>
    (await rows('product_uom_stacks', { product_id, deleted_at: null })).map((row) => row.sell_price_cents);
  // Prices are in hundredths, so 18.00 is 1800 and 210.00 is 21000. The set ignores order and
  // repeats, so it proves which prices exist and not how many rows hold them.
  await expect.poll(async () => new Set(await prices())).toEqual(new Set([1800, 21000]));
  // Repricing the tray must leave its two volume tiers in place.
  expect(await rows('product_price_tiers', { product_id, deleted_at: null })).toHaveLength(2);
});
