// However a session ends without the cashier's own wish, the sale on the till and the parked ones wait for her.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DAY_MS } from '#lib/time.ts';
import { addToCart, lockOf, press, sees, signIn, typePasscode, unlock } from '#tests/steps.ts';
import { setVisible } from '#tests/tabs.ts';
import { goOffline, useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum' });
/**
 * PARKED goes into the sale that is put aside, OPEN stays in the cart, so a check can tell which
 * of the two was lost.
 */
const [PARKED, OPEN] = ['Gari, loose', 'Perfumed rice 1 kg'];

/**
 * Added to the cloud's clock, these sixty-one days are enough for the session to count as over.
 */
const BEYOND_RENEWAL_MS = 61 * DAY_MS;

const cartOf = (page: Page) => page.getByRole('complementary', { name: 'Cart' });

/**
 * Leaves an unlocked page with one parked sale and one in the cart. The clock is installed before
 * the reload so that the app starts on it and fastForward can move its timers; the reload also
 * brings the lock, hence the unlock.
 */
async function tillWithWork(): Promise<Page> {
  const page = await shop.openAs('akosua');
  await page.clock.install();
  await page.reload();
  await unlock(page);
  await addToCart(page, PARKED);
  await cartOf(page).getByText(PARKED).waitFor();
  // The key h parks what the cart holds, so the product must have arrived there first.
  await page.keyboard.press('h');
  await addToCart(page, OPEN);
  await findsHerWork(page);
  return page;
}

/**
 * Looks for both halves of the work. A parked sale that had been doubled would read "Paused sales,
 * 2" and fail here as well.
 */
async function findsHerWork(page: Page): Promise<void> {
  await cartOf(page).getByText(OPEN).waitFor();
  await page.getByRole('button', { name: 'Paused sales, 1' }).waitFor();
}

async function findsAnEmptyTill(page: Page): Promise<void> {
  // count() does not wait, and a page still loading would pass with zero. A product on show proves
  // that the till has been drawn.
  await page.getByRole('article').first().waitFor();
  expect(await cartOf(page).getByText(OPEN).count()).toBe(0);
  expect(await page.getByRole('button', { name: 'Paused sales, 1' }).count()).toBe(0);
}

/** By keyboard alone: the form that loads under the notice must wait for the focus. */
async function isToldAndLeaves(page: Page, text: string): Promise<void> {
  await sees(page, text);
  await page.locator('input[type=tel]').waitFor();
  expect(await page.locator('input:focus').count()).toBe(0);
  await page.keyboard.press('Escape');
  await page.locator('input[type=tel]:focus').waitFor();
}

test('after six idle hours the work waits for its cashier, also through the shift of another', async () => {
  const page = await tillWithWork();
  // One minute past the six hours.
  await page.clock.fastForward('06:01:00');
  await isToldAndLeaves(page, 'You were signed out after 6 hours of inactivity.');

  await signIn(page, 'kwabena');
  await findsAnEmptyTill(page);
  await page.reload();
  await lockOf(page, 'kwabena').getByRole('button', { name: 'Log out' }).click();
  await page.waitForURL('/auth/login');

  // Without a network her work can come from nowhere but the till itself.
  await goOffline(page);
  await signIn(page, 'akosua');
  await findsHerWork(page);
});

test('an expired session costs no sale', async () => {
  const page = await tillWithWork();
  await shop.cloud.advanceClock(BEYOND_RENEWAL_MS);
  await page.reload();
  await isToldAndLeaves(page, 'Session Expired');
  await signIn(page, 'akosua');
  await findsHerWork(page);
});

test('when only the sync hears that the session is over, the cashier is asked for her passcode and stays', async () => {
  const page = await tillWithWork();
  // Parks the open sale too, which is why two paused sales are expected at the end.
  await page.keyboard.press('h');
  // These calls fail without an answer, so they cannot bring the news that the session is over. Of
  // the sync, the health address alone is cut.
  await page.context().route(/\/api\/(stores|payments|logs|sync\/health)\//, (route) => route.abort());
  await shop.cloud.advanceClock(BEYOND_RENEWAL_MS);
  // Every poll moves the page's clock on by a minute, so that the timed sync comes due; the 1500
  // ms of real time between polls leave its request time to be answered.
  const isAskedAMinuteLater = async () => {
    await page.clock.fastForward('01:00');
    return lockOf(page).isVisible();
  };
  await expect.poll(isAskedAMinuteLater, { interval: 1500 }).toBe(true);
  await unlock(page);
  await page.getByRole('button', { name: 'Paused sales, 2' }).waitFor();
});

test('whoever tries a locked till and logs it out takes nothing from its cashier, and the owner hears of it', async () => {
  const page = await tillWithWork();
  await page.reload();
  await typePasscode(page, '000000');
  await sees(page, 'Incorrect passcode. Please try again.');
  await press(page, 'Log out');
  await page.waitForURL('/auth/login');
  await signIn(page, 'akosua');
  await findsHerWork(page);
  // An array in toMatchObject must match in length too, so a second audit event would fail this.
  await expect
    .poll(() => shop.cloud.rows('audit_events'))
    .toMatchObject([{ event: { action: 'session_unlock_fail' } }]);
});

test('a second tab follows the first out of the session and into the next', async () => {
  const first = await tillWithWork();
  const second = await first.context().newPage();
  await second.goto('/store');
  await unlock(second);
  await findsHerWork(second);
  await setVisible(second, false);

  await first.bringToFront();
  // The clock belongs to the browser context, so the hidden second tab jumps ahead with the first.
  await first.clock.fastForward('06:01:00');
  for (const tab of [first, second]) await tab.waitForURL('/auth/login');
  await first.reload();
  await signIn(first, 'akosua');
  await findsHerWork(first);
  await second.bringToFront();
  await unlock(second);
  await findsHerWork(second);

  await second.getByRole('button', { name: /^Profile/ }).click();
  await press(second, 'Sign Out');
  // Here she gives up her work herself, so the next sign-in must find none of it.
  await press(second, 'Clear and sign out');
  await first.waitForURL('/auth/login');
  await signIn(second, 'akosua');
  await findsAnEmptyTill(second);
});
