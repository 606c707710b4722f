/*
 * Works the register as a cashier does, by scanner, keyboard and touch, and checks that stray keys
 * do no harm and that controls stay visible. Each test opens a register or till of its own. Layout
 * is judged by measured edges in the browser, and key presses by what the fields and buttons show
 * afterwards.
 */
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { addToCart, lockOf, openPayment, scan, sees, typeUnwaited, unlock } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum' });

/** At a person's pace by the keys' own clock, however busy the machine is. */
const typeByHand = (page: Page, word: string): Promise<void> => typeUnwaited(page, [...word], 120);

async function edgesOf(part: Locator): Promise<{ top: number; bottom: number }> {
  await part.waitFor();
  // A rectangle does not cross from the browser as it is, so it is turned into a plain object
  // first.
  return part.evaluate((element) => element.getBoundingClientRect().toJSON());
}

test('a name typed with nothing in focus is searched for, whatever its letters, and pays nothing', async () => {
  const page = await shop.openRegister('akosua');
  const search = page.getByRole('searchbox', { name: 'Search products' });
  // With goods in the cart, a letter taken as a shortcut would have something to act on.
  await scan(page, 'NP-110');
  await page.getByRole('button', { name: 'Qty Bread flour 50 kg' }).waitFor();
  for (const word of ['salt', 'shito', 'sugar', 'rice', 'honey', 'chicken']) {
    await typeByHand(page, word);
    await expect.poll(() => search.inputValue()).toBe(word);
    // Takes the focus away again, so that the next word also starts with nothing in focus.
    await search.blur();
  }
  // The h of honey is also the key that pauses a sale, as the next test uses it. No sale may have
  // been paused by the typing.
  await page.getByRole('button', { name: 'Paused sales, 0' }).waitFor();

  // Where there is no search, the Enter behind a name still takes no money.
  await openPayment(page);
  // Neither the letters nor the Enter may have any effect: the amount then holds just the 7, and
  // the sale is still open and short of money.
  await typeByHand(page, 'shito');
  await page.keyboard.press('Enter');
  await page.keyboard.type('7');
  await expect.poll(() => page.getByRole('textbox', { name: 'Amount received' }).inputValue()).toBe('7');
  await sees(page, 'Short by');
});

test('the till is locked by its two keys, and a toast keeps clear of the lock', async () => {
  const page = await shop.openRegister('akosua', { viewport: { width: 390, height: 844 } });
  // The key is held down, so the lock has to appear on the press and not on the release.
  await page.keyboard.down('Backquote');
  await lockOf(page).waitFor();
  await page.keyboard.up('Backquote');
  await unlock(page);
  await lockOf(page).waitFor({ state: 'detached' });

  await addToCart(page, 'Perfumed rice 1 kg');
  await page.keyboard.press('h');
  const toast = page.getByText('Sale paused.');
  await toast.waitFor();
  await page.keyboard.press('Control+Backquote');
  const firstKey = await edgesOf(lockOf(page).getByRole('button').first());
  // Distances grow downwards, so the toast must end above the top of the lock's first key.
  expect((await edgesOf(toast)).bottom).toBeLessThan(firstKey.top);
});

test('a ninth sale is told why it cannot be paused', async () => {
  const page = await shop.openRegister('akosua');
  // Nine rounds, from 0 to 8 paused sales. The first eight are paused, and each count is awaited
  // before the next sale begins; the ninth meets the limit.
  for (let paused = 0; paused <= 8; paused++) {
    await page.getByRole('button', { name: `Paused sales, ${paused}` }).waitFor();
    await addToCart(page, 'Perfumed rice 1 kg');
    await page.getByRole('button', { name: 'Pause sale' }).click();
  }
  await sees(page, 'Too many paused sales (8).');
});

test('the amount and the button stay in sight on a phone on its side, and at the largest text', async () => {
  const page = await shop.openRegister('akosua');
  await addToCart(page, 'Perfumed rice 1 kg');
  await openPayment(page);
  const amount = page.getByRole('textbox', { name: 'Amount received' });
  // A long amount, to show whether the field still has room for all its digits.
  await amount.fill('12009.00');
  for (const textSize of ['comfortable', 'huge']) {
    await page.evaluate((size) => document.documentElement.setAttribute('data-text-size', size), textSize);
    for (const [width, height] of [
      [844, 390],
      [390, 844],
      [820, 1180],
      [1366, 768],
    ] as const) {
      await page.setViewportSize({ width, height });
      const sheet = await edgesOf(page.getByRole('dialog', { name: 'Payment' }));
      const button = await edgesOf(page.getByRole('button', { name: 'Complete sale' }));
      // How far the text is wider than its field; zero means that the whole amount can be read.
      const hidden = await amount.evaluate((field) => field.scrollWidth - field.clientWidth);
      // A soft check lets all eight combinations of text size and screen run, so one failure does
      // not hide the others.
      expect.soft([button.bottom <= sheet.bottom, hidden], `${textSize} at ${width}`).toEqual([true, 0]);
    }
  }
});

test('the passcode step shows the number without its trunk zero', async () => {
  const page = await shop.openTill('/auth/login');
  // The leading 0 gives way to the country code: 024 481 2703 becomes +233 and the nine digits 244
  // 812 703.
  await page.getByRole('textbox', { name: 'Mobile number' }).fill('024 481 2703');
  await page.keyboard.press('Enter');
  await sees(page, '+233 244 812 703');
});
