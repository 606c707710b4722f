/*
 * Runs one cashier's journey, from signing in to an offline sale that reaches the cloud, in
 * several browsers. The journey is written once and takes a way to launch a browser and a function
 * to run in each page before its scripts. Chromium goes through it twice, the second time with
 * newer built-in functions removed, and Firefox joins where it is installed.
 */
import type { Browser } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { launchBrowser, launchFirefox } from '#tests/browser.ts';
import { TEST_PAGES } from '#tests/build-pages.ts';
import { EMPTY_PAGE } from '#tests/signed-in.ts';
import { addToCart, finishSale, openPayment, payCash, press, signIn, unlock } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';
import { findFirefox } from '../scripts/find-browsers.ts';

const RICE = 'Perfumed rice 1 kg';

/** What public/stand-ins.js stands in for. */
function forgetNewerFunctions(): void {
  // The list must stay inside the function, which is sent to the browser as source text and can
  // see nothing of this module there. Static functions are deleted from their constructor, methods
  // from the prototype.
  const newer: [owner: object, names: string[]][] = [
    [Map, ['groupBy']],
    [Object, ['groupBy']],
    [Promise, ['withResolvers']],
    [Array, ['fromAsync']],
    [Array.prototype, ['toSorted', 'toReversed', 'toSpliced', 'with']],
    [Set.prototype, ['union', 'difference', 'symmetricDifference', 'isSupersetOf']],
    [ArrayBuffer.prototype, ['transfer']],
    [URL, ['parse', 'canParse']],
    [AbortSignal, ['any']],
    [Element.prototype, ['checkVisibility']],
  ];
  // A function that the browser never had, or will not give up, is passed over without an error.
  for (const [owner, names] of newer) for (const name of names) Reflect.deleteProperty(owner, name);
}

function sellsInEveryWay(launch: () => Promise<Browser>, prepare: () => void = () => {}): void {
  const shop = useShop({}, TEST_PAGES, launch);

  test('signs in, sells, reloads, sells offline, prints and uploads', async () => {
    const page = await shop.openTill(EMPTY_PAGE);
    // The script runs only in documents loaded after this line. That is why the till opens on an
    // empty page and goes to the shop afterwards; the reload and the popup get it too.
    await page.context().addInitScript(prepare);
    const countSales = async () => (await shop.cloud.rows('sales')).length;
    // The shop may start with sales of its own, so the end is compared with this count: one sale
    // online and one offline make two more.
    const before = await countSales();

    await page.goto('/auth/login');
    await signIn(page);
    await addToCart(page, RICE);
    await payCash(page);
    await page.reload();
    await unlock(page);

    await goOffline(page);
    await addToCart(page, RICE);
    await openPayment(page);
    await press(page, 'Complete sale');
    await press(page, 'Print receipt');
    // The wait for the popup starts before the press, or a quickly opened window could be missed.
    const [slip] = await Promise.all([page.waitForEvent('popup'), press(page, 'Use the print dialog instead')]);
    await slip.getByText(RICE).first().waitFor();
    await slip.close();
    await finishSale(page);

    await goOnline(page);
    await expect.poll(countSales).toBe(before + 2);
  });
}

describe('a Chromium', () => sellsInEveryWay(launchBrowser));

describe('a browser without the newer functions', () => sellsInEveryWay(launchBrowser, forgetNewerFunctions));

describe('a Firefox', () => {
  // This is decided while the tests are being collected. The skipped test gives the suite
  // something to hold and puts the reason in the results.
  if (findFirefox()) sellsInEveryWay(launchFirefox);
  else test('is left out', ({ skip }) => skip('No firefox-esr is installed, and FIREFOX_PATH names no other Firefox.'));
});
