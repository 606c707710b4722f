import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { poweredDevice } from '#tests/power-cut.ts';
import { addToCart, enterPhone, payCash, sees, signIn, typePasscode, unlock } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';
import { DEMO_PEOPLE } from '../cloud/demo/business.ts';

const shop = useShop();
const RICE = 'Perfumed rice 1 kg';
const OIL = 'Vegetable oil 1 L';

const emptyCart = (page: Page) => sees(page, 'Ready for the next sale');
const paused = (page: Page, count: number) => page.getByRole('button', { name: `Paused sales, ${count}` }).waitFor();

async function park(page: Page, name: string): Promise<void> {
  await addToCart(page, name);
  await page.getByRole('button', { name: /^Pause( sale)?$/ }).click();
  await emptyCart(page);
}

test('a power cut neither brings a paid cart back nor loses a parked sale', async () => {
  const before = (await shop.cloud.rows('sales')).length;
  const device = poweredDevice(shop.url);
  let page = await device.switchOn('/auth/login');
  await signIn(page);
  await addToCart(page, RICE);
  await device.shutDown();

  page = await device.switchOn();
  await unlock(page);
  // When the browser writes its storage to disk is chance. A full one is the worst case, every time.
  await page.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new DOMException('Full', 'QuotaExceededError');
    };
  });
  await payCash(page);
  await park(page, OIL);
  // The database takes its writes in turn, so the parked sale is saved once this one is.
  await addToCart(page, OIL);
  await payCash(page);
  await device.cutPower();

  page = await device.switchOn();
  await unlock(page);
  await paused(page, 1);
  await emptyCart(page);
  await expect.poll(async () => (await shop.cloud.rows('sales')).length).toBe(before + 2);
});

/** In the page: stops a first download where its sales stand in the file, and the rest does not. */
function stopHalfway(): void {
  const { postMessage } = Worker.prototype;
  let lent = 0;
  Worker.prototype.postMessage = function (...args: [object]) {
    if ('guest' in args[0] && ++lent === 2) console.log('half saved');
    else postMessage.apply(this, args);
  };
}

test('a power cut in the middle of the first download leaves nothing to sell from, and the next one is whole', async () => {
  const tables = ['transactions', 'transaction_items', 'sales', 'sale_items', 'credit_transactions', 'products'];
  const counts = tables.map((table) => `SELECT count(*) AS n FROM ${table}`);
  const rows = tables.map((table) => `SELECT * FROM ${table} ORDER BY id`);
  const schema = 'SELECT name, sql FROM sqlite_master ORDER BY 1';
  // Fewer would not be worth writing early.
  shop.cloud.grow({ sales: 1500, days: 25 });
  const untouched = poweredDevice(shop.url);
  await signIn(await untouched.switchOn('/auth/login'));
  await untouched.shutDown();

  const device = poweredDevice(shop.url);
  let page = await device.switchOn('/auth/login');
  await page.addInitScript(stopHalfway);
  const isHalfSaved = page.waitForEvent('console', (message) => message.text() === 'half saved');
  await page.reload();
  await enterPhone(page, 'akosua');
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);
  await isHalfSaved;
  await device.cutPower();
  expect(device.ask(counts)).toEqual(tables.map(() => [{ n: 0 }]));
  expect(device.ask([`SELECT count(*) AS n FROM sqlite_master WHERE name GLOB 'arriving_*_sales'`])).toEqual([
    [{ n: 1 }],
  ]);

  page = await device.switchOn('/favicon.ico');
  // Whether the session had reached the disk is chance.
  await page.evaluate(() => localStorage.clear());
  await signIn(page);
  await device.shutDown();
  expect(device.ask([...rows, schema])).toEqual(untouched.ask([...rows, schema]));
});

test('an outlet downloaded just before a power cut opens without the cloud', async () => {
  const device = poweredDevice(shop.url);
  let page = await device.switchOn('/auth/login');
  await signIn(page);
  await park(page, OIL);
  await addToCart(page, RICE);
  await payCash(page);
  await device.cutPower();

  page = await device.switchOn('/favicon.ico');
  // Whether any of it had reached the disk is chance; take the worst case.
  await page.evaluate(() => localStorage.clear());
  await page.goto('/auth/login');
  await page.waitForFunction(() => localStorage.getItem('pos-parked-tills-v1'));
  await page.context().setOffline(true);
  await enterPhone(page, 'akosua');
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);
  await paused(page, 1);
  await emptyCart(page);
});
