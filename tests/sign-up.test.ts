import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { press, sees, typePasscode } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop();

const PASSCODE = '135790';
const PHONE_IN_ACCRA = {
  viewport: { width: 390, height: 844 },
  geolocation: { latitude: 5.67, longitude: -0.166 },
  permissions: ['geolocation'],
};

const field = (page: Page, name: string) => page.getByLabel(name, { exact: true });
const choose = (page: Page, name: string) => page.getByRole('button', { name }).click();

async function choosePasscode(page: Page): Promise<void> {
  await field(page, 'Enter passcode').fill(PASSCODE);
  await field(page, 'Confirm passcode').fill(PASSCODE);
  await press(page, 'Save passcode');
  await sees(page, 'Account created');
}

/** From the welcome screen to the choice of a path. `number` is the nine digits after +233. */
async function createAccount(page: Page, name: string, number: string): Promise<void> {
  await choose(page, 'Get Started');
  await press(page, 'Detect from my location');
  await sees(page, 'Detected: Ghana');
  await press(page, 'Continue');
  await field(page, 'Mobile number').pressSequentially(`0${number}`);
  await press(page, 'Send code');
  await field(page, '6-digit code').fill('000000');
  await sees(page, 'That code is not right.');
  await field(page, '6-digit code').fill(await shop.cloud.lastCode(`+233${number}`));
  await field(page, 'First name').fill(name);
  await page.keyboard.press('Enter');
  await choosePasscode(page);
}

async function reload(page: Page): Promise<void> {
  await page.reload();
  await typePasscode(page, PASSCODE);
}

test('a new owner signs up on a phone, through reloads, Back and a lost answer', { timeout: 240_000 }, async () => {
  await shop.cloud.reset({ seed: 'empty' });
  const page = await shop.openTill('/', PHONE_IN_ACCRA);
  await createAccount(page, 'Kofi', '205550199');

  // The cloud has no passcode yet: no lock may stand in the way, and it is asked for again.
  await page.reload();
  await choosePasscode(page);
  await choose(page, 'Create a new store');
  await choose(page, 'Business store');

  await field(page, 'Store name').waitFor();
  await reload(page);
  await field(page, 'Store name').fill('Kofi Stores');
  await press(page, 'Use my location');
  await sees(page, 'Location captured · Ghana');
  await shop.cloud.addRule({ when: { method: 'POST', path: '/stores' }, times: 0, do: { drop: 'after' } });
  await press(page, 'Create store');
  await sees(page, 'Store Creation Failed');
  await shop.cloud.clearRules();
  await press(page, 'OK');
  await press(page, 'Create store');
  await page.waitForURL('/business-verification');

  // The notice has left a history entry on the form, so Back offers it once more.
  await page.goBack();
  await press(page, 'Create store');
  await page.waitForURL('/business-verification');
  expect(await shop.cloud.rows('stores')).toMatchObject([{ name: 'Kofi Stores', city: 'Accra' }]);

  // The store is not on the device yet, so Back leads to the business and not into an empty till.
  await page.goBack();
  await page.waitForURL('/merchant');
  await page.goForward();
  await press(page, 'Continue setup');
  await page.waitForURL('/store-branding');
  await reload(page);
  await press(page, 'Skip for now');
  await page.getByRole('radio').first().click();
  await press(page, 'Standalone');
  await press(page, 'Save and continue');

  await page.getByLabel('I will remember').check();
  await press(page, 'Go to my business');
  await page.getByRole('button', { name: 'Open outlet Kofi Stores' }).waitFor();
  expect(await shop.cloud.rows('users')).toHaveLength(1);
});
