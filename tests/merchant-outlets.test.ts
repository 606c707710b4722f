import { expect, test } from 'vitest';
import { press, sees } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

test('the owner adds an outlet and sets it up; a detour and a lost network cost her nothing typed', async () => {
  const page = await shop.openAs('abena', '/merchant/outlets/create');
  await page.getByRole('textbox', { name: 'Outlet name' }).fill('Bantama');
  for (const name of ['Use selected outlet phone number', 'Standalone', 'Next']) await press(page, name);
  await sees(page, 'Copy what another outlet sells');
  await press(page, 'Next');
  await sees(page, 'Link existing warehouses');
  await press(page, 'Next');
  await press(page, 'Create outlet');
  await sees(page, '"Bantama" is ready');

  await press(page, 'Guided setup');
  await page.getByRole('textbox', { name: 'Store Email' }).fill('bantama@example.com');
  await page.getByRole('button', { name: /^Payments\./ }).click();
  await page.getByRole('switch', { name: 'Visa / Mastercard' }).check();
  await press(page, 'Create supplier');
  await page.waitForURL('**/suppliers/new*');
  await page.goBack();
  await press(page, 'Continue');
  await sees(page, 'Cash, Visa / Mastercard');

  await goOffline(page);
  await sees(page, 'Saving needs the network');
  await goOnline(page);
  await press(page, 'Save outlet');
  await sees(page, 'Outlet settings saved.');
  const [store] = await shop.cloud.rows('stores', { name: 'Bantama' });
  expect(store.email).toBe('bantama@example.com');
  const [settings] = await shop.cloud.rows('store_settings', { store_id: store.id });
  expect(settings.pos_payment_methods.methods).toEqual(['cash', 'card']);
});
