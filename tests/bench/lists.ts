// The long lists beside the register: goods, customers and orders.
import type { Page } from 'playwright-core';
import { DEMO_OUTLETS } from '#tests/cloud.ts';
import { goTo, unlock } from '#tests/steps.ts';
import { floorId } from '../../cloud/stock/locations.ts';
import { type Figure, ofTries } from './report.ts';
import { BACKLOG_SCRIPT, type Rig } from './rig.ts';
import { lateFrames } from './selling.ts';
import { timeOfLandmark, timeReaction, untilQuiet } from './stopwatch.ts';

const PRODUCTS = 'table[aria-label=Products]';
const CUSTOMERS = 'table[aria-label=Customers]';

const LISTS = [
  { name: 'Product list', path: '/products', list: PRODUCTS },
  { name: 'Customer list', path: '/customers', list: CUSTOMERS },
  { name: 'Order queue', path: '/orders', list: 'ul[aria-label=Orders]' },
];

/**
 * These stand apart from the lists above because the ledger has to be filled before they are
 * opened.
 */
const STOCK_LISTS = [
  { name: 'Inventory grid', path: '/inventory', list: '[aria-label=Inventory]' },
  { name: 'Stock movements', path: '/bayloft/movements', list: '[aria-label=Movements]' },
];

/** Each puts other rows at the top than the one before; the last brings all of them back. */
const PRODUCT_SEARCHES = ['v', 'rice', 'sika', 'GR-0001', 'oil 1 l', '60310000001', 'no such thing', 'soap', ''];
const CUSTOMER_SEARCHES = ['w', 'mensah', 'kofi', '0200001', 'suame', 'no such name', 'efua', 'osei', ''];
const STARTS = 3;

/** A screen that was opened once stays built, so each try begins with a new page. */
async function timeOpening(page: Page, lists: typeof LISTS, target: number): Promise<Figure[]> {
  // A copy of each list with times of its own, so that the shared constants stay as they are.
  const tries = lists.map((list) => ({ ...list, times: [] as number[] }));
  for (let start = 0; start < STARTS; start++) {
    await page.goto('/store');
    await timeOfLandmark(page, 'allGoods');
    await unlock(page);
    for (const { path, list, times } of tries) {
      await untilQuiet(page);
      // The selector asks for a row, not for the table around it: an empty frame would not end the
      // measurement. It counts from the navigation, so what `goTo` does before that is left out.
      times.push(await timeReaction(page, 'popstate', `${list} [data-index]`, () => goTo(page, path)));
    }
  }
  return tries.map(({ name, times }) => ofTries(`${name}, first shown`, times, target));
}

export const openingLists = ({ page }: Rig): Promise<Figure[]> => timeOpening(page, LISTS, 200);

export async function stockLists({ page }: Rig): Promise<Figure[]> {
  // The module stays in the page and a handle to it comes back, because its functions could not be
  // sent over to this process.
  const script = await page.evaluateHandle((url) => import(url), BACKLOG_SCRIPT);
  const { id } = DEMO_OUTLETS.adum;
  // Ten movements for each product: with the 20,000 products that the bench asks for by default,
  // some 200,000 rows.
  await script.evaluate(({ fillLedger }, place) => fillLedger(...place), [id, floorId(id)]);
  return timeOpening(page, STOCK_LISTS, 300);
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
    // Filling the field sends no keydown, so the clock starts at Enter, when the text is already
    // there.
    times.push(await timeReaction(page, 'keydown', PRODUCTS, search));
  }
  // The last search was empty and has brought all rows back, so the scrolling below goes through
  // the whole list.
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
    // Here nothing is pressed after the text: the time runs from the input itself, and holds any
    // pause that the list makes before it searches.
    times.push(await timeReaction(page, 'input', CUSTOMERS, () => field.fill(text)));
  }
  return [ofTries('Customer list, key to found rows', times, 50)];
}
