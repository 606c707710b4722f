import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { addToCart, enterPhone, payCash, press, sees, typePasscode, unlock } from '#tests/steps.ts';
import { damageDatabase, fillDisk, PAST_THE_NAME, roomIsKept } from '#tests/storage.ts';
import { useShop } from '#tests/till.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '../cloud/demo/business.ts';

const shop = useShop({ akosua: 'adum' });
const RICE = 'Perfumed rice 1 kg';

const salesInCloud = async () => (await shop.cloud.rows('sales')).length;

/** Waits until the copy of what is unsent names it. */
const hasCopy = (page: Page) =>
  expect
    .poll(() =>
      page.evaluate(async () => {
        const root = await navigator.storage.getDirectory();
        const file = await root.getFileHandle('pending-uploads-backup.json').catch(() => null);
        return (await (await file?.getFile())?.text())?.includes('transactions') ?? false;
      }),
    )
    .toBe(true);

async function sellUnsent(page: Page): Promise<void> {
  await shop.cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { status: 500 } });
  await addToCart(page, RICE);
  await payCash(page);
  await hasCopy(page);
}

async function sellsAgain(page: Page, salesBefore: number): Promise<void> {
  await addToCart(page, RICE);
  await payCash(page);
  await expect.poll(salesInCloud, { timeout: 60_000 }).toBe(salesBefore + 2);
}

test('a till whose file can’t be opened any more is repaired by its cashier, and no sale is lost', async () => {
  const before = await salesInCloud();
  const page = await shop.openRegister('akosua');
  await sellUnsent(page);
  await damageDatabase(page, PAST_THE_NAME);
  await shop.cloud.clearRules();
  await page.goto('/');
  await enterPhone(page, 'akosua');
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);
  await sees(page, 'is damaged; sales that were not sent yet are safe');
  await press(page, 'Repair this device');
  await sees(page, 'Fixed');
  await page.getByRole('button', { name: DEMO_OUTLETS.adum.name }).click();
  await sellsAgain(page, before);
});

test('a till that can’t read its products any more is repaired by its cashier, and no sale is lost', async () => {
  const before = await salesInCloud();
  const page = await shop.openRegister('akosua');
  await sellUnsent(page);
  await damageDatabase(page, 'Vegetable oil 1 L');
  await shop.cloud.clearRules();
  await page.goto('/');
  await unlock(page);
  await press(page, 'Repair this device');
  await sees(page, 'Fixed');
  await sellsAgain(page, before);
});

test('a till opens and sells on a disk that is full to the last byte, and what was unsent goes up', async () => {
  const before = await salesInCloud();
  const page = await shop.openRegister('akosua');
  await sellUnsent(page);
  await roomIsKept(page);
  await fillDisk(page);
  await page.reload();
  await unlock(page);
  await shop.cloud.clearRules();
  await sellsAgain(page, before);
});
