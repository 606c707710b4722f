// Two tabs of one till share one outbox. Whichever is looked at first must send it, and only once.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { addToCart, openPayment, payCash, typePasscode } from '#tests/steps.ts';
import { setVisible } from '#tests/tabs.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum' });
const RICE = 'Perfumed rice 1 kg';

/**
 * Reads sales and stock together, so that one poll compares both: a sale sent twice would show as
 * a transaction too many or a bag too few.
 */
async function inCloud() {
  const store_id = DEMO_OUTLETS.adum.id;
  const [{ quantity }] = await shop.cloud.rows('inventory', { store_id, product_id: demoProductId('NP-101') });
  return { sales: (await shop.cloud.rows('transactions', { store_id })).length, rice: quantity };
}

async function sellRice(tab: Page): Promise<void> {
  await addToCart(tab, RICE);
  await payCash(tab);
}

/**
 * Sets the visibility as well as bringing the tab to the front. It doesn't hide the other tab, so
 * the caller must have done that first.
 */
async function turnTo(tab: Page): Promise<void> {
  await tab.bringToFront();
  await setVisible(tab, true);
}

async function openSecondTab(first: Page): Promise<Page> {
  const second = await first.context().newPage();
  await second.goto(first.url());
  const register = second.getByRole('searchbox', { name: 'Search products' });
  const passcodePad = second.getByRole('img', { name: '0 of 6 digits' });
  // The new tab shows either the register or the passcode pad. Waiting for whichever comes first
  // lets the passcode be typed just where it is asked for; `first` is needed because both may
  // match.
  await register.or(passcodePad).first().waitFor();
  if (await passcodePad.isVisible()) await typePasscode(second, DEMO_PEOPLE.akosua.passcode);
  await register.waitFor();
  return second;
}

test('sales taken offline in one tab arrive once when the other tab is opened first', async () => {
  const before = await inCloud();
  // Counts from the start: with 10 sales and 40 bags before, three more must give 13 and 37.
  const afterSelling = (count: number) => ({ sales: before.sales + count, rice: before.rice - count });
  const first = await shop.openAs('akosua');
  await sellRice(first);
  await expect.poll(inCloud).toEqual(afterSelling(1));

  await setVisible(first, false);
  const second = await openSecondTab(first);
  await setVisible(second, false);

  await turnTo(first);
  await goOffline(first);
  await sellRice(first);
  await sellRice(first);
  // Hidden before the network returns, so that this tab doesn't send: its two sales wait in the
  // outbox and the cloud still counts one.
  await setVisible(first, false);
  await goOnline(first);
  expect(await inCloud()).toEqual(afterSelling(1));

  await turnTo(second);
  // The second tab sends the two sales that the first one made: 1 + 2 = 3, where sending them
  // twice would give 5.
  await expect.poll(inCloud).toEqual(afterSelling(3));
  await sellRice(second);
  await expect.poll(inCloud).toEqual(afterSelling(4));

  await setVisible(second, false);
  await turnTo(first);
  await sellRice(first);
  await expect.poll(inCloud).toEqual(afterSelling(5));
});

test('with two windows in sight, what is sold in either goes up at once', async () => {
  const before = await inCloud();
  const first = await shop.openRegister('akosua');
  const tabs = [first, await openSecondTab(first)];
  for (const tab of tabs) await sellRice(tab);
  await expect.poll(inCloud).toEqual({ sales: before.sales + 2, rice: before.rice - 2 });
});

/** Presses a button of this name in each tab, in the same millisecond. */
function pressAtOnce(tabs: Page[], name: string): Promise<unknown> {
  // One second ahead, to give each tab time to receive the order before the moment comes.
  const at = Date.now() + 1000;
  return Promise.all(
    tabs.map((tab) =>
      tab
        .getByRole('button', { name })
        .first()
        .evaluate((button, at) => {
          // Blocks the page's thread until the shared time, so nothing else in the page runs
          // between the wait and the click.
          while (Date.now() < at);
          (button as HTMLElement).click();
        }, at),
    ),
  );
}

test('a sale that is completed in both tabs at once has one receipt, and the other tab says so', async () => {
  const before = await inCloud();
  const first = await shop.openRegister('akosua');
  const tabs = [first, await openSecondTab(first)];
  await addToCart(first, RICE);
  for (const tab of tabs) await openPayment(tab);
  await pressAtOnce(tabs, 'Complete sale');
  const shown = (text: string) => Promise.all(tabs.map((tab) => tab.getByText(text, { exact: true }).count()));
  // Either tab may win, so the counts are sorted: [0, 1] and [1, 0] both pass, [1, 1] does not.
  await expect.poll(async () => (await shown('Completed in another window')).toSorted()).toEqual([0, 1]);
  await expect.poll(async () => (await shown('Sale complete')).toSorted()).toEqual([0, 1]);
  await expect.poll(inCloud).toEqual({ sales: before.sales + 1, rice: before.rice - 1 });
});

test('what is tapped in both tabs at once is all in the cart, and a paused sale that both resume is there once', async () => {
  const first = await shop.openRegister('akosua');
  const tabs = [first, await openSecondTab(first)];
  const lineIn = (tab: Page, units: number) =>
    tab
      .getByText(`${(units * 7).toFixed(2)}`)
      .first()
      .waitFor();
  // Four taps in each of two tabs make 8 units; at 7.00 each, the line reads 56.00 in both.
  for (let tap = 1; tap <= 4; tap++) await pressAtOnce(tabs, 'Add Cola');
  for (const tab of tabs) await lineIn(tab, 8);
  await first.getByRole('button', { name: 'Pause sale' }).click();
  for (const tab of tabs) await tab.getByRole('button', { name: 'Paused sales, 1' }).press('Enter');
  await pressAtOnce(tabs, 'Walk-in · 8 items');
  for (const tab of tabs) {
    // Though both tabs resumed it, the sale must have left the paused list once and filled the
    // cart once: 56.00, not 112.00.
    await tab.getByRole('button', { name: 'Paused sales, 0' }).waitFor();
    await lineIn(tab, 8);
  }
});
