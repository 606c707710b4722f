/*
 * Two stories are played through the shop's pages at the till of one cashier. In the first, a
 * manager-style approval opens the price dialog, an agreed total replaces the listed prices, and
 * the sale is completed without a network. Its stamp is then followed from pending on the screen,
 * through the cloud's rows, and back to the same screen. In the second, a key is rebound by
 * swapping it with its present owner, then tried on the register. The steps build on one another,
 * so their order matters.
 */
import { expect, test } from 'vitest';
import { DEMO_PEOPLE } from '#tests/cloud.ts';
import { addToCart, goTo, openPayment, pickCustomer, press, sees, typePasscode } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum' });

test('a sale at an agreed total, made offline, gets its stamp when the line is back', async () => {
  await shop.cloud.configure({ fiscal_delay_ms: 0 });
  const page = await shop.openAs('akosua');
  await addToCart(page, 'Perfumed rice 1 kg');
  await addToCart(page, 'Gari, loose');
  // The ₵ button is looked for inside the Gari line, as the cart holds two lines by now.
  const gari = page.getByRole('list', { name: 'Cart lines' }).getByRole('listitem').filter({ hasText: 'Gari, loose' });
  await gari.getByRole('button', { name: '₵' }).click();
  await sees(page, 'Choose a customer first');
  await pickCustomer(page, 'Kofi Asante');
  await page.getByText('Choose a customer first').waitFor({ state: 'hidden', timeout: 2000 });
  await page.getByRole('button', { name: DEMO_PEOPLE.abena.name }).click();
  await typePasscode(page, DEMO_PEOPLE.abena.passcode);

  const pressed = page.getByRole('textbox', { name: 'Unit price of Gari, loose' });
  // Rice was added first, but Gari's button was pressed, so Gari's field must have the focus. It
  // is polled because focus may move after the dialog appears.
  await expect.poll(() => pressed.evaluate((field) => field.matches(':focus'))).toBe(true);
  const total = page.getByRole('dialog').getByText('New total').locator('xpath=../..');
  const price = page.getByRole('textbox', { name: 'Unit price of Perfumed rice 1 kg' });
  const listed = await price.inputValue();
  // Letters are no price: leaving the field after them must not count as a discount.
  await price.pressSequentially('abc', { delay: 100 });
  await page.getByRole('textbox', { name: 'Agreed total' }).focus();
  expect(await total.innerText()).not.toContain('given away');
  // These keys go to whatever has the focus, which is the agreed total since the step above.
  await page.keyboard.type('30', { delay: 120 });
  await sees(page, 'given away');
  expect(await price.inputValue()).not.toBe(listed);
  await page.getByRole('button', { name: 'Apply prices' }).click();
  await press(page, 'Dynamic Pricing');
  await press(page, 'Close Dynamic Pricing');

  await openPayment(page);
  await goOffline(page);
  await page.getByRole('button', { name: 'Complete sale' }).click();
  await sees(page, 'Before discount');
  const stamp = page.getByRole('region', { name: 'E-VAT' });
  await stamp.getByText('Tap to preview pending').click();
  await stamp.getByText('EVAT STAMP PENDING').waitFor();

  await goOnline(page);
  // The 30 typed above is 3000 in cents. Until the sale has arrived there is no such row, and
  // `document` reads its id, so `sold` is awaited first.
  const sold = async () => (await shop.cloud.rows('sales', { total_cents: 3000 }))[0];
  await expect.poll(sold).toBeDefined();
  const document = async () => (await shop.cloud.rows('fiscal_events', { sale_id: (await sold()).id }))[0];
  await expect.poll(document).toMatchObject({ status: 'stamped' });
  await stamp.getByText((await document()).sdc_id).waitFor();
  await stamp.getByRole('img', { name: 'EVAT QR' }).waitFor();
});

test('a key that was changed works on the register, and leaves typing alone', async () => {
  const page = await shop.openAs('akosua', '/settings/keyboard-shortcuts');
  await press(page, 'Rebind Open cart');
  // Shift alone must not be taken for the new key: the question that follows has to name F8.
  await page.keyboard.press('Shift');
  await page.keyboard.press('F8');
  await sees(page, 'F8 is already assigned to “Open cash drawer (No Sale)”. Swap them?');
  await press(page, 'Swap');
  await page.getByRole('button', { name: 'Reset Open cart' }).waitFor();

  await goTo(page, '/store');
  await addToCart(page, 'Gari, loose');
  const search = page.getByRole('searchbox', { name: 'Search products' });
  await search.fill('');
  // Typed key by key, so that a shortcut which swallowed a letter would leave something other than
  // "rice".
  await search.pressSequentially('rice', { delay: 120 });
  expect(await search.inputValue()).toBe('rice');
  await search.blur();
  await page.keyboard.press('F8');
  await page.waitForURL('**/cart');
});
