/*
 * Drives the merchant pages as the owner, first opened directly and then framed by another origin.
 * The first test saves a pack of rights before it adds a member, because the job form can only
 * offer packs that exist by then. The second takes a token from the test cloud, serves a local
 * page under the console's origin and hands over the session by a button, so the workspace can be
 * seen both before and after it has one.
 */
import { expect, test } from 'vitest';
import { CONSOLE_ORIGIN } from '#tests/build-pages.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { goTo, press, sees } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

test('the owner hires somebody and makes them a Sales Rep with a van and a pack of her own', async () => {
  const page = await shop.openAs('abena', '/merchant/roles');
  await press(page, 'New pack');
  await page.getByLabel('Name', { exact: true }).fill('Counting');
  await page.getByLabel('Stock counter').check();
  await press(page, 'Save');
  await sees(page, 'Counting');

  await goTo(page, '/users');
  await press(page, 'Add member');
  await page.getByRole('textbox', { name: 'Phone number' }).fill('0244000111');
  await press(page, 'Continue');
  await page.getByLabel('First name').fill('Efua');
  await page.getByLabel('Last name').fill('Sarpong');
  await page.getByLabel('Passcode', { exact: true }).fill('135790');
  await page.getByLabel('Confirm passcode').fill('135790');
  await press(page, 'Create member');
  await press(page, 'Choose their job');
  await page.getByRole('radio', { name: /^Sales Rep/ }).click();
  await page.getByRole('checkbox', { name: /^Counting/ }).check();
  await press(page, 'Save');
  // A Sales Rep needs a van, so the first Save only raises this notice. The second Save, with a
  // van chosen, completes the change.
  await sees(page, 'Van Inventory required');
  await press(page, 'OK');
  await page.getByRole('radio', { name: 'Create new Van Inventory' }).click();
  await press(page, 'Save');
  await sees(page, 'Efua Sarpong is now Sales Rep · Counting.');
});

test('framed by the console, the workspace waits for its session and then shows the business', async () => {
  const { token } = await shop.cloud.signIn('abena');
  const page = await shop.openAs('abena', '/merchant');
  // Read before the page moves to the console, since afterwards its URL would give the console's
  // origin instead of the app's.
  const app = new URL(page.url()).origin;
  const query = new URLSearchParams({ app, token, merchantId: DEMO_BUSINESS.id, ownerId: DEMO_PEOPLE.abena.id });
  await page.context().grantPermissions(['local-network-access']);
  await page.route(`${CONSOLE_ORIGIN}/**`, (route) => route.fulfill({ path: 'tests/pages/console/index.html' }));
  await page.goto(`${CONSOLE_ORIGIN}/?${query}`);

  const desk = page.frameLocator('iframe');
  await desk.getByText('Waiting for Overdeck…').waitFor();
  // count() does not wait, so it is read only once the waiting text shows. Earlier, an empty frame
  // would also give 0 and prove nothing.
  expect(await desk.getByText(DEMO_BUSINESS.name).count()).toBe(0);
  await press(page, 'Hand over the session');
  await desk.getByText(DEMO_OUTLETS.tafo.name).waitFor();
  await desk.getByRole('button', { name: 'Team' }).click();
  await desk.getByText(DEMO_PEOPLE.akosua.name).waitFor();
});
