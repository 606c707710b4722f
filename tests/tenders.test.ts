/*
 * Takes one till through a card payment and a mobile money payment, cuts the power after each
 * charge has begun, and checks that the till comes back to that charge. The test and its helper
 * share `page`, which each switch-on replaces, so no step may keep an older one. Cloud rows read
 * at the start are the measure at the end: two new charges, both successful, and two more sales.
 */
import { expect, test } from 'vitest';
import { poweredDevice } from '#tests/power-cut.ts';
import { addToCart, chooseTender, finishSale, goTo, openPayment, press, sees, signIn, unlock } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop();
const RICE = 'Perfumed rice 1 kg';

test('a power cut in the middle of a card or wallet payment leads back to that charge', async () => {
  const before = (await shop.cloud.rows('sales')).length;
  const earlier = new Set((await shop.cloud.rows('charges')).map(({ id }) => id));
  const device = poweredDevice(shop.url);
  let page = await device.switchOn('/auth/login');
  async function comeBackFromPowerCut(): Promise<void> {
    await device.cutPower();
    // An address on the shop's origin that doesn't start the app, so its storage can be changed
    // before the app reads it.
    page = await device.switchOn('/favicon.ico');
    // Whether these had reached the disk is chance; take the worst case.
    await page.evaluate(() => {
      for (const key of Object.keys(localStorage)) if (/open-charges|pos-cart/.test(key)) localStorage.removeItem(key);
    });
    await page.goto('/');
    await unlock(page);
    await page.getByRole('button', { name: 'See payment' }).click();
  }
  await signIn(page);
  await addToCart(page, RICE);
  // The rice must outlast this orderly shutdown, as nothing is added again before the payment.
  await device.shutDown();
  page = await device.switchOn();
  await unlock(page);

  await openPayment(page);
  await chooseTender(page, 'Card');
  await page.getByRole('textbox', { name: 'Email' }).fill('ama@example.com');
  // Listened for before the press, because the payment page may open before a later wait would
  // begin.
  const opened = page.context().waitForEvent('page');
  await press(page, 'Charge card');
  await press(await opened, 'Pay');
  await sees(await opened, 'Payment received');
  await comeBackFromPowerCut();
  await press(page, 'Verify Payment');
  await finishSale(page);

  await addToCart(page, RICE);
  await goTo(page, '/cart');
  const quantity = page.getByRole('textbox', { name: `Qty ${RICE}` });
  await quantity.fill('0');
  await quantity.fill('3');
  // Too many: the field names a maximum, and Enter puts back 3, the last quantity accepted.
  await quantity.fill('99999');
  await page.getByText(/^Max \d/).waitFor();
  await quantity.press('Enter');
  expect(await quantity.inputValue()).toBe('3');
  await page.getByRole('button', { name: 'Review and checkout' }).click();
  await page.getByRole('heading', { name: 'Checkout' }).waitFor();
  await press(page, 'Mobile money');
  await page.getByRole('textbox', { name: 'MoMo number' }).fill('0244000000');
  await page.keyboard.press('Enter');
  await sees(page, 'Registered wallet name');
  await shop.cloud.addRule({ when: { path: '/payments/direct-receive' }, times: 0, do: { drop: 'after' } });
  await press(page, 'Prompt customer');
  await sees(page, 'Waiting for customer');
  await comeBackFromPowerCut();
  await shop.cloud.clearRules();
  await press(page, 'Continue');
  await finishSale(page);
  await sees(page, 'Ready for the next sale');

  const charges = (await shop.cloud.rows('charges')).filter(({ id }) => !earlier.has(id));
  expect(charges).toMatchObject([{ status: 'success' }, { status: 'success' }]);
  expect(await shop.cloud.rows('sales')).toHaveLength(before + 2);
});
