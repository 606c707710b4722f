/*
 * Breaks the till's storage in several ways and checks that its cashier gets it selling again
 * without losing a sale. The database is damaged, a repair is killed midway, the disk is filled or
 * a save fails. Most tests count the sales in the cloud first and compare at the end, so a lost
 * sale and one sent twice both show. A sale is kept unsent by making the cloud refuse uploads;
 * that rule has to be cleared before the final count can be reached.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { enterAs, PAST_THE_NAME } from '#tests/signed-in.ts';
import {
  addToCart,
  chooseOutlet,
  enterPhone,
  finishSale,
  openPayment,
  payCash,
  press,
  sees,
  typePasscode,
  unlock,
} from '#tests/steps.ts';
import { damageDatabase, failToSave, fillDisk, roomIsKept } from '#tests/storage.ts';
import { useShop } from '#tests/till.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '../cloud/demo/business.ts';

const shop = useShop({ akosua: 'adum' });
const RICE = 'Perfumed rice 1 kg';

/**
 * Counts the sales of the whole cloud, which the tests here share, so it means something only
 * against a count taken at the start of the same test.
 */
const salesInCloud = async () => (await shop.cloud.rows('sales')).length;

/** Waits until the copy of what is unsent names it. */
const hasCopy = (page: Page) =>
  expect
    .poll(() =>
      page.evaluate(async () => {
        const root = await navigator.storage.getDirectory();
        const file = await root.getFileHandle('pending-uploads-backup.json').catch(() => null);
        // No file yet, or one without the word, gives false, and the poll looks again.
        return (await (await file?.getFile())?.text())?.includes('transactions') ?? false;
      }),
    )
    .toBe(true);

async function sellUnsent(page: Page): Promise<void> {
  // With uploads answered by 500 the sale stays on the till. The rule outlives this function, so
  // the caller clears it.
  await shop.cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { status: 500 } });
  await addToCart(page, RICE);
  await payCash(page);
  // Callers go on to damage the database or fill the disk, so the copy must be written by then.
  await hasCopy(page);
}

async function sellsAgain(page: Page, salesBefore: number): Promise<void> {
  await addToCart(page, RICE);
  await payCash(page);
  // Two more than before: the sale that was unsent and the one just made.
  await expect.poll(salesInCloud).toBe(salesBefore + 2);
}

test('a till whose file can’t be opened any more is repaired by its cashier, and no sale is lost', async () => {
  const before = await salesInCloud();
  const page = await shop.openRegister('akosua');
  await sellUnsent(page);
  await damageDatabase(page, PAST_THE_NAME);
  // Cleared before the restart, so the sale kept back can go up once the till works again.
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

/** After an unsent sale. */
async function loseProducts(page: Page): Promise<void> {
  await sellUnsent(page);
  // The damage is aimed at a product's name. The till can still be unlocked after it, whereas in
  // the test above the phone number has to be entered again.
  await damageDatabase(page, 'Vegetable oil 1 L');
  await shop.cloud.clearRules();
  await page.goto('/');
  await unlock(page);
}

test('a till that can’t read its products any more is repaired by its cashier, and no sale is lost', async () => {
  const before = await salesInCloud();
  const page = await shop.openRegister('akosua');
  await loseProducts(page);
  // The first repair fails at the download. The second must still succeed, so a failed repair may
  // not use up what the next one needs.
  await shop.cloud.addRule({ when: { path: '/stores/*/bootstrap' }, times: 0, do: { status: 503 } });
  await press(page, 'Repair this device');
  await sees(page, 'did not finish downloading outlet data');
  await shop.cloud.clearRules();
  await press(page, 'Repair this device');
  await sees(page, 'Fixed');
  await sellsAgain(page, before);
});

/** Kills the page when its repair says this, with the database's worker at whatever it was doing. Opens the next. */
async function cutRepairAt(page: Page, words: string): Promise<Page> {
  const context = page.context();
  const devtools = await context.newCDPSession(page);
  // Listens before the repair is started, so the message can't be missed.
  const said = page.waitForEvent('console', (message) => message.text() === 'cut here');
  await page.evaluate((words) => {
    const look = () => {
      if (!document.body.textContent?.includes(words)) return;
      console.log('cut here');
      // Blocks the page's thread for good, so the repair's own code in the page gets no further
      // until the crash. A worker has its own thread and is not halted by this.
      for (;;);
    };
    new MutationObserver(look).observe(document.body, { childList: true, characterData: true, subtree: true });
  }, words);
  // Neither the press nor the crash is ever answered.
  void press(page, 'Repair this device').catch(() => {});
  await said;
  void devtools.send('Page.crash').catch(() => {});
  await page.waitForEvent('crash');
  // A page of the same context shares its storage, so the next one starts from what the crash left
  // behind.
  const next = await context.newPage();
  await page.close();
  await next.goto('/');
  await unlock(next);
  return next;
}

test.each(['Refreshing this device', 'Updating this device', 'Fetching store snapshot'])(
  'a repair that is cut short at “%s” loses no sale, and the cashier gets the till going again',
  async (words) => {
    const before = await salesInCloud();
    const damaged = await shop.openRegister('akosua');
    await loseProducts(damaged);
    const page = await cutRepairAt(damaged, words);
    const repair = page.getByRole('button', { name: 'Repair this device' });
    const outlet = page.getByRole('button', { name: `Open ${DEMO_OUTLETS.adum.name}` });
    // Where the repair was cut decides what the cashier meets: the offer to repair again, or a
    // till that is ready and asks for the outlet. Both are accepted.
    await repair.or(outlet).waitFor();
    if (await outlet.isVisible()) await chooseOutlet(page, 'adum');
    else {
      await repair.click();
      await sees(page, 'Fixed');
    }
    await sellsAgain(page, before);
  },
);

test('a sale that finds no room is kept while the cashier makes some, and then goes through', async () => {
  const before = await salesInCloud();
  const page = await shop.openRegister('akosua');
  const makeRoom = await fillDisk(page);
  // The till warns ahead; she is busy.
  const later = page.getByRole('button', { name: 'Close Quick Fix Assistant' });
  const refusal = page.getByRole('alertdialog', { name: 'Cannot complete sale' });
  const done = page.getByRole('button', { name: 'Done' });
  // How many sales still fit is not known beforehand. If two go through and the third is refused,
  // the cloud must end at before + 2 + 1.
  let sold = 0;
  for (;;) {
    // It may be gone again by now, so this doesn't wait for it as a click would.
    await page.addLocatorHandler(later, () =>
      later.evaluateAll((buttons: HTMLElement[]) => {
        for (const button of buttons) button.click();
      }),
    );
    await addToCart(page, RICE);
    await openPayment(page);
    // What comes up with the refusal is for her.
    await page.removeLocatorHandler(later);
    await press(page, 'Complete sale');
    // Either the receipt or the refusal ends a round; the refusal alone ends the loop.
    await done.or(refusal).waitFor();
    if (await refusal.isVisible()) break;
    await done.click();
    sold++;
  }
  await refusal.getByText('storage is full').waitFor();
  await press(page, 'OK');
  const free = page.getByRole('button', { name: 'Free up space' });
  // Pressed while the disk is still full, it can just say what to delete. The same button is
  // pressed again once there is room.
  await free.click();
  await sees(page, 'Delete photos, videos or other files');
  await makeRoom();
  await free.click();
  await sees(page, 'Fixed');
  // Nothing is added to the cart here: the refused sale must still be in it.
  await payCash(page);
  await expect.poll(salesInCloud).toBe(before + sold + 1);
});

test('a new till whose disk fills up as its register opens sells all the same', async () => {
  const before = await salesInCloud();
  const page = await shop.openTill('/auth/login');
  await enterAs(page, 'akosua', 'adum');
  // Filled right after the entry, before the first sale is made.
  await fillDisk(page);
  for (const _ of [1, 2, 3]) {
    await addToCart(page, RICE);
    await payCash(page);
  }
  await expect.poll(salesInCloud).toBe(before + 3);
});

test('a new till that finds no room for sales says at once how to make some', async () => {
  // Holds the outlet's data back for 5 s, so that the disk can be filled while it is on its way.
  await shop.cloud.addRule({ when: { path: '/stores/*/bootstrap' }, do: { delay_ms: 5000 } });
  const page = await shop.openTill('/auth/login');
  // Not awaited until the disk is full, because the entry finishes only after the delayed
  // download.
  const entry = enterAs(page, 'akosua', 'adum');
  await expect.poll(() => shop.cloud.requests('/stores/*/bootstrap')).toHaveLength(1);
  // Enough for the outlet alone.
  const makeRoom = await fillDisk(page, { but: 8_000_000 });
  await entry;
  const free = page.getByRole('button', { name: 'Free up space' });
  await free.click();
  await sees(page, 'Delete photos, videos or other files');
  await makeRoom();
  await free.click();
  await sees(page, 'Fixed');
});

test('a till opens and sells on a disk that is full to the last byte, and what was unsent goes up', async () => {
  const before = await salesInCloud();
  const page = await shop.openRegister('akosua');
  await sellUnsent(page);
  await roomIsKept(page);
  await fillDisk(page);
  await page.reload();
  await unlock(page);
  // Uploads fail until the till has started again on the full disk, so the first sale can't have
  // left it before the reload.
  await shop.cloud.clearRules();
  await sellsAgain(page, before);
});

test.each([
  ['refuses it', 'SQLITE_CONSTRAINT: UNIQUE constraint failed: sales.id'],
  ['dies over it', undefined],
])('a sale that is not saved, as the database %s, stays open and is sold once', async (_, report) => {
  const before = await salesInCloud();
  const page = await shop.openRegister('akosua');
  await addToCart(page, RICE);
  await openPayment(page);
  // Broken after the payment sheet is open, so it is the saving of the sale that fails. `report`
  // is the error the database gives; undefined stands for one that dies instead.
  const mend = await failToSave(page, report);
  await press(page, 'Complete sale');
  await sees(page, 'could not be saved on this device');
  await mend();
  await press(page, 'OK');
  // The same sale is completed again without being rung up anew. One more in the cloud, not two,
  // shows that the failed try left no second sale.
  await press(page, 'Complete sale');
  await finishSale(page);
  await expect.poll(salesInCloud).toBe(before + 1);
});
