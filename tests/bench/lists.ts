// The long lists beside the register: goods, customers and orders.
import type { Page } from 'playwright-core';
import { goTo, unlock } from '#tests/steps.ts';
import { type Figure, ofTries } from './report.ts';
import type { Rig } from './rig.ts';
import { lateFrames } from './selling.ts';
import { timeOfLandmark, timeReaction, untilQuiet } from './stopwatch.ts';

const PRODUCTS = 'table[aria-label=Products]';
const CUSTOMERS = 'table[aria-label=Customers]';

const LISTS = [
  { name: 'Product list', path: '/products', list: PRODUCTS },
  { name: 'Customer list', path: '/customers', list: CUSTOMERS },
  { name: 'Order queue', path: '/orders', list: 'ul[aria-label=Orders]' },
];

/** Each puts other rows at the top than the one before; the last brings all of them back. */
const PRODUCT_SEARCHES = ['v', 'rice', 'sika', 'GR-0001', 'oil 1 l', '60310000001', 'no such thing', 'soap', ''];
const CUSTOMER_SEARCHES = ['w', 'mensah', 'kofi', '0200001', 'suame', 'no such name', 'efua', 'osei', ''];
const STARTS = 3;

/** A screen that was opened once stays built, so each try begins with a new page. */
export async function openingLists({ page }: Rig): Promise<Figure[]> {
  const tries = LISTS.map((list) => ({ ...list, times: [] as number[] }));
  for (let start = 0; start < STARTS; start++) {
    await page.goto('/store');
    await timeOfLandmark(page, 'allGoods');
    await unlock(page);
    for (const { path, list, times } of tries) {
      await untilQuiet(page);
      times.push(await timeReaction(page, 'popstate', `${list} [data-index]`, () => goTo(page, path)));
    }
  }
  return tries.map(({ name, times }) => ofTries(`${name}, first shown`, times, 200));
}

async function searchFieldAt(page: Page, path: string, name: RegExp) {
  await goTo(page, path);
  const field = page.getByRole('searchbox', { name });
  await field.waitFor();
  return field;
}

export async function productList({ page }: Rig): Promise<Figure[]> {
  const field = await searchFieldAt(page, '/products', /^Search product name/);
  const times = [];
  for (const text of PRODUCT_SEARCHES) {
    await untilQuiet(page);
    // Enter skips the pause that the list leaves for more typing.
    const search = () => field.fill(text).then(() => page.keyboard.press('Enter'));
    times.push(await timeReaction(page, 'keydown', PRODUCTS, search));
  }
  await untilQuiet(page);
  return [
    ofTries('Product list, Enter to found rows', times, 100),
    await lateFrames(page, PRODUCTS, 'Product list, late frames scrolling'),
  ];
}

export async function customerList({ page }: Rig): Promise<Figure[]> {
  const field = await searchFieldAt(page, '/customers', /^Search name, phone/);
  const times = [];
  for (const text of CUSTOMER_SEARCHES) {
    await untilQuiet(page);
    times.push(await timeReaction(page, 'input', CUSTOMERS, () => field.fill(text)));
  }
  return [ofTries('Customer list, key to found rows', times, 50)];
}
