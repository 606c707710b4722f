import { expect, test } from 'vitest';
import { addToCart, chooseCustomer, chooseTender, finishSale, openPayment, press, sees } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum' });
const RICE = 'Perfumed rice 1 kg';

test('a sale stands as its customer was asked to pay it, until that payment is paid or given up', async () => {
  await shop.cloud.configure({ wallet_outcomes: true });
  const page = await shop.openRegister('akosua');
  await addToCart(page, RICE);
  await addToCart(page, RICE);
  await chooseCustomer(page, 'Kofi Asante');
  await openPayment(page);
  const sheet = page.getByRole('dialog', { name: 'Payment' });
  await chooseTender(page, 'Mobile Money');
  await page.getByRole('textbox', { name: 'MoMo number' }).fill('0244000000');
  await page.keyboard.press('Enter');
  await shop.cloud.addRule({ when: { path: '/payments/verify/*' }, times: 0, do: { status: 503 } });
  await press(page, 'Prompt customer');
  await sees(page, 'Waiting for customer');
  await sheet.getByRole('button', { name: /^Change customer/ }).click({ force: true });
  await sees(page, /Customer can’t be changed while a payment is in progress/);
  expect(await sheet.getByRole('radio', { name: 'Deliver later' }).isDisabled()).toBe(true);
  expect(await sheet.getByRole('switch', { name: 'Apply credit' }).isDisabled()).toBe(true);

  await chooseTender(page, 'Cash');
  await sees(page, 'Earlier payment still open');
  await press(page, 'Cancel');
  await shop.cloud.clearRules();
  await shop.cloud.advanceClock(4000);
  await sees(page, 'Paid');
  await chooseTender(page, 'Cash');
  await sees(page, 'Already paid');
  await press(page, 'OK');
  expect(await sheet.getByText('store credit has changed').count()).toBe(0);
  await press(page, 'Continue');
  await finishSale(page);
});
