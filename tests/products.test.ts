/*
 * Drives the product pages in a real browser and then asks the cloud for its rows, so each change
 * is checked both where it is made and where it must arrive. The first test follows a photo from
 * the camera through a power cut to the cloud, the second a price and SKU up to the product's
 * deletion, the third the prices of packs, and the last a discount and borrowed pictures. Three of
 * the tests use the same product, and the second reprices and deletes it, while the last still
 * counts on its price of 14.00. Each test therefore has to start from untouched demo data.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { demoProductId } from '#tests/cloud.ts';
import { cameraShowing } from '#tests/fake-camera.ts';
import { poweredDevice } from '#tests/power-cut.ts';
import { goTo, press, sees, signIn, unlockAs } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ kwabena: 'adum', abena: 'adum' });
const gari = demoProductId('NP-105');
/**
 * Without exact, a name matches as part of a longer one, so a second field could answer to "SKU"
 * or "Barcode".
 */
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });

test('offline the camera reads a code and takes a photo, which outlives a power cut and goes up by itself', async () => {
  const device = poweredDevice(shop.url, cameraShowing('0036000291452'));
  let page = await device.switchOn('/auth/login');
  await signIn(page, 'kwabena');
  await goOffline(page);

  await goTo(page, '/product/create');
  await press(page, 'Scan barcode');
  // The camera shows 13 digits, and the form keeps 12: the leading zero is dropped.
  await expect.poll(() => field(page, 'Barcode').inputValue()).toBe('036000291452');
  await page.getByRole('dialog', { name: 'Scan Barcode' }).waitFor({ state: 'detached' });

  await goTo(page, `/product/${gari}`);
  await press(page, 'Add photo');
  // The wait starts before the press that opens the chooser, or the event could pass before anyone
  // listens.
  const chooser = page.waitForEvent('filechooser');
  await press(page, 'Device Gallery');
  // Name and type both claim a JPEG, but the bytes are plain text, so the refusal has to come from
  // the content.
  await (await chooser).setFiles({ name: 'letter.jpg', mimeType: 'image/jpeg', buffer: Buffer.from('Dear Sir') });
  await sees(page, 'That file is not a picture.');
  await press(page, 'OK');

  await press(page, 'Add photo');
  await press(page, 'Camera');
  await press(page, 'Take photo');
  // Once this button shows, the photo must already be stored on the device, because the power goes
  // before anyone presses it.
  await page.getByRole('button', { name: 'OK', exact: true }).waitFor();
  await device.cutPower();

  // The icon's address gives a page whose context can be put offline before the app opens, so the
  // photo can't go up on the way.
  page = await device.switchOn('/favicon.ico');
  await page.context().setOffline(true);
  await page.goto(`/product/${gari}`);
  await unlockAs(page, 'kwabena');
  const photo = page.getByRole('img', { name: 'Product photo' });
  await photo.scrollIntoViewIfNeeded();
  // An image that is missing or can't be decoded has a natural width of 0.
  await expect.poll(() => photo.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
  const onCloud = () => shop.cloud.rows('product_images', { product_id: gari });
  // The cloud has no row yet, so the picture just seen came from the device.
  expect(await onCloud()).toEqual([]);

  await goOnline(page);
  await expect.poll(onCloud).toHaveLength(1);
  await page.getByText('Primary', { exact: true }).waitFor();
  // The device's own copy and the one that went up count as a single photo.
  expect(await photo.count()).toBe(1);
});

test('a manager finds a product, reprices it, takes a new SKU for one in use, and deletes it', async () => {
  const page = await shop.openAs('kwabena', '/products');
  await page.getByRole('searchbox', { name: /^Search product name/ }).fill('np-105');
  await sees(page, '1 of 1 products');
  await page.getByRole('table').getByRole('button', { name: /^Gari/ }).click();
  await field(page, 'Sell price').click();
  // Nothing clears the field first: 3150 cents in the cloud also proves that the typed price
  // replaced the old one.
  await page.keyboard.type('31.5', { delay: 30 });
  await field(page, 'SKU').fill('NP-137');
  await page.keyboard.press('Control+s');
  await press(page, 'Use a new SKU');
  await expect.poll(() => field(page, 'SKU').inputValue()).toMatch(/^GAR/);
  // The first save stopped at the question about the SKU, and the answer only filled in the field,
  // so it takes a second one.
  await page.keyboard.press('Control+s');
  await sees(page, 'Price Updated');
  await press(page, 'OK');
  const onCloud = () => shop.cloud.row('products', gari);
  await expect.poll(onCloud).toMatchObject({ price_cents: 3150, sku: expect.stringMatching(/^GAR/) });

  await press(page, 'Delete product');
  // The name is read from the cloud while the product still exists, and typed in capitals to show
  // that case doesn't matter.
  await field(page, "Type the product's name to confirm").fill((await onCloud()).name.toUpperCase());
  await page.keyboard.press('Enter');
  await sees(page, 'was removed from every till');
  await press(page, 'OK');
  await sees(page, 'No products match your filters');
});

test("a manager changes a carton's price and gives trade a lower one, and the guided set-up adds a pack", async () => {
  const margarine = demoProductId('NP-116');
  const page = await shop.openAs('kwabena', `/product/${margarine}`);
  const carton = page.getByRole('region', { name: 'Carton' });
  await carton.getByRole('button', { name: /330\.00/ }).click();
  // The comma groups thousands here: 1,170 is saved as 117000 cents.
  await carton.getByRole('textbox', { name: 'Sell price' }).fill('1,170');
  await carton.getByRole('button', { name: 'Volume prices, None' }).click();
  await carton.getByRole('switch').click();
  await press(page, 'Ranges by channel');
  await carton.getByText('B2B', { exact: true }).click();
  await press(page, 'Add range');
  await page.keyboard.press('Control+s');
  await sees(page, 'Unit settings saved successfully.');
  await press(page, 'OK');
  const of = { product_id: margarine, deleted_at: null };
  // Nothing is typed into the new range, which is saved as starting from 2 at the 1,170.00 typed
  // above.
  await expect
    .poll(() => shop.cloud.rows('product_price_tiers', of))
    .toMatchObject([{ channel: 'b2b', min_quantity: 2, unit_price_cents: 117000 }]);

  // An unsaved edit, so that going away asks first. The final prices hold 117000 and not 100, so
  // it was dropped.
  await carton.getByRole('textbox', { name: 'Sell price' }).fill('1');
  await press(page, 'All unit settings');
  await press(page, 'Leave');
  await press(page, 'Guide me');
  await page.getByRole('button', { name: 'Bundle' }).click();
  await press(page, 'Save units');
  await sees(page, 'Unit settings saved successfully.');
  await press(page, 'OK');
  await page.getByRole('region', { name: 'Bundle' }).waitFor();
  const prices = async () => (await shop.cloud.rows('product_uom_stacks', of)).map((row) => row.sell_price_cents);
  // Sets, because neither the order of the rows nor a repeated price matters.
  await expect.poll(async () => new Set(await prices())).toEqual(new Set([1450, 117000, 7975]));
});

test('the owner hears of corrected prices only once unlocked, gives a discount, and borrows two pictures', async () => {
  const page = await shop.openAs('abena', '/products');
  const notice = page.getByText('We corrected some prices');
  await notice.waitFor();
  // The page is still locked when the corrections arrive. The notice has to wait until after the
  // unlocking, where "Got it" is pressed.
  await Promise.all([page.waitForResponse('**/price-corrections'), page.reload()]);
  await unlockAs(page, 'abena');
  await press(page, 'Got it');
  await notice.waitFor({ state: 'detached' });

  await goTo(page, `/product/${gari}`);
  await press(page, 'In-store discount, collapsed');
  await page.getByLabel('Percent off').pressSequentially('2.5');
  await page.keyboard.press('Control+s');
  await press(page, 'OK');
  const onCloud = () => expect.poll(() => shop.cloud.row('products', gari));
  // Of the 2.5 that was typed, 2 is kept. Two percent of 1400 cents is 28, which leaves 1372.
  await onCloud().toMatchObject({ discount_percentage: 2, discount_price_cents: 1372 });

  // The order matters: the first picture becomes the primary one, so "Make primary" below can only
  // mean the second.
  for (const name of ['Toilet roll', 'Cola 350 ml']) {
    await press(page, 'Add photo');
    await press(page, 'From Image Gallery');
    await page.getByRole('dialog').getByRole('button', { name }).click();
    await press(page, 'Use it');
  }
  const pictureOf = async (name: string) => ({ image_url: (await shop.cloud.rows('products', { name }))[0].image_url });
  await press(page, 'Make primary');
  await onCloud().toMatchObject(await pictureOf('Cola 350 ml'));
  // The first photo is now the cola, and once it is gone the toilet roll has to move up as
  // primary.
  await page.getByRole('button', { name: 'Remove photo' }).first().click();
  await press(page, 'Remove');
  await onCloud().toMatchObject(await pictureOf('Toilet roll'));
});
