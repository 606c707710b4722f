// Who reaches for a button must hit that button, also when the cloud's answer comes in between.
import { expect, test } from 'vitest';
import { findMoves } from '#tests/moves.ts';
import { addToCart, goTo, openPayment, payCash } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

/**
 * One page visits these in this order, so a path is reached from the one before it and not by a
 * fresh start.
 */
const JOURNEY = [
  '/reports',
  '/inventory',
  '/warehouse',
  '/escrow-payout-report',
  '/users',
  '/store/field-plan',
  '/promotions',
  '/merchant',
  '/merchant/price-books',
  '/merchant/bulk',
  '/merchant/classify',
  '/product/create',
  '/settings',
  '/settings/attention',
  '/products',
  '/messages',
  '/orders',
  '/quick-serve',
  '/switch-store',
  '/notifications',
  '/sync',
  '/agents',
];

/** Where a title that comes late takes a second line. */
const ON_A_PHONE = ['/merchant', '/merchant/demo-hub', '/merchant/catalog-listings'];

test.each([
  ['computer', 1366, JOURNEY],
  ['phone', 390, ON_A_PHONE],
])('on a %s no control moves by itself while the answers of a slow line come in', async (_, width, journey) => {
  const page = await shop.openAs('abena', '/home', { viewport: { width, height: 768 } });
  // Added after the sign-in, so the delay of 600 ms meets the journey and not the opening of the
  // till.
  await shop.cloud.addRule({ when: { path: '*' }, times: 0, do: { delay_ms: 600 } });
  // Moves are gathered by path and compared at the end, so one failure names all the pages at
  // fault and what moved there.
  const moves: Record<string, string[]> = {};
  for (const path of journey) {
    await goTo(page, path);
    const moved = await findMoves(page);
    if (moved.length > 0) moves[path] = moved;
  }
  expect(moves).toEqual({});
});

/** In the page: each place that the receipt's "Done" takes, from the frame in which it is first drawn. */
async function followDone(): Promise<number[]> {
  const places: number[] = [];
  // Looks once per frame. `end` is Infinity until the button is first found, then 1500 ms ahead; a
  // button that never comes leaves the test to its timeout.
  for (let end = Infinity; performance.now() < end; await new Promise((resolve) => requestAnimationFrame(resolve))) {
    const done = [...document.querySelectorAll('button')].find((button) => button.textContent?.startsWith('Done'));
    if (!done) continue;
    if (places.length === 0) end = performance.now() + 1500;
    const x = Math.round(done.getBoundingClientRect().x);
    // Only a change is noted: x at 700, 700, 500 gives [700, 500], which fails the test. Vertical
    // moves are not looked at.
    if (places.at(-1) !== x) places.push(x);
  }
  return places;
}

test('a receipt comes up in its full width, so that "Done" is where it is reached for', async () => {
  const page = await shop.openAs('abena', '/store');
  await addToCart(page, 'Perfumed rice 1 kg');
  await payCash(page);
  await addToCart(page, 'Perfumed rice 1 kg');
  await openPayment(page);
  // Not awaited yet: the watch must already run when the sale is completed, or the first frame of
  // the receipt could be missed.
  const places = page.evaluate(followDone);
  await page.getByRole('button', { name: 'Complete sale' }).click();
  expect(await places).toHaveLength(1);
});
