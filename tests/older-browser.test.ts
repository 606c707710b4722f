/*
 * Runs the everyday work of a till in a browser that has been stripped of recent JavaScript and
 * DOM functions. The till first opens on an empty page, so that the stripping is registered before
 * any app code loads. After that it signs in, sells online, reloads, sells offline and prints, and
 * the cloud's count of sales shows whether both sales arrived.
 */
import { expect, test } from 'vitest';
import { EMPTY_PAGE } from '#tests/signed-in.ts';
import { addToCart, finishSale, openPayment, payCash, press, signIn, unlock } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop();
const RICE = 'Perfumed rice 1 kg';

/** What public/stand-ins.js stands in for. */
function forgetNewerFunctions(): void {
  // The list sits inside the function because Playwright sends the function's source to the
  // browser, where this module's own variables do not exist.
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
  // Reflect.deleteProperty returns false where a delete in strict mode would throw, and a name
  // that the browser lacks does no harm.
  for (const [owner, names] of newer) for (const name of names) Reflect.deleteProperty(owner, name);
}

test('a browser without the newer functions signs in, sells, reloads, sells offline, prints and uploads', async () => {
  const page = await shop.openTill(EMPTY_PAGE);
  // Init scripts run before a page's own scripts in each new document of the context, so the
  // reload and the print popup are stripped too.
  await page.context().addInitScript(forgetNewerFunctions);
  const countSales = async () => (await shop.cloud.rows('sales')).length;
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
  // The wait for the popup starts before the press. Begun afterwards, it could miss a popup that
  // opens at once.
  const [slip] = await Promise.all([page.waitForEvent('popup'), press(page, 'Use the print dialog instead')]);
  await slip.getByText(RICE).first().waitFor();
  await slip.close();
  await finishSale(page);

  await goOnline(page);
  // One sale was made online and one offline, hence two more than before.
  await expect.poll(countSales, { timeout: 45_000 }).toBe(before + 2);
});
