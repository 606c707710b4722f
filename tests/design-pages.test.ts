/*
 * Walks design pages the way a user would and then checks that nothing was fetched from another
 * origin or from the shop's own `/assets/`. Each list in `WALKS` is replayed in order through
 * `take`, against a page freshly opened from the shared `shop`. The steps of a walk build on each
 * other, since values typed early decide the figures that later steps wait for. A separate test
 * checks that a till with a cached build keeps no copy of the design pages, and that offline the
 * app is not shown in their place.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { press, sees } from '#tests/steps.ts';
import { cacheBuild, useShop } from '#tests/till.ts';

const shop = useShop();

/**
 * The shape of a step picks the action in `take`: a string clicks, a pair fills a field, and the
 * objects wait for text, press a key or drag. Places in `drags` and `onto` count from 0, in the
 * order of the grips on the page.
 */
type Step =
  | string // A button's name.
  | [label: string, text: string]
  | { shows: string }
  | { key: string }
  | { drags: number; onto: number | string; chain: RegExp }; // Packs by their place, or a field by its label.

/**
 * Each key doubles as the page's file name, so `sol_product` opens `/sol_product.html`. Figures
 * depend on all the steps before them. In `opus_product`, a factor of 5 raised by ArrowUp makes a
 * carton of 6, so 1 piece and 2 cartons come to 1 + 2 × 6 = 13, and 1,000 pieces with the same
 * cartons to 1012.
 */
const WALKS: Record<string, Step[]> = {
  gemini_product: [
    'Continue to Pricing & Selling Units →',
    { shows: '▲ +33.3% Profit Margin' },
    'Configure Packs & Units →',
    { shows: '▲ +23.1%' },
    ['Factor', '0'],
    { shows: 'GH₵ 10.00' },
    ['Pack name', '<b>Tray'],
    'Save Units & Continue to Stock →',
    { shows: 'Stock in <b>Tray (Bundles)' },
  ],
  glm_product: [
    'Next',
    '+ Carton',
    '+ Pack',
    ['Selling price', '1,200'],
    { shows: 'Auto price: GH₵7,200.00' },
    'Edit details',
    { shows: 'Save 10%' },
    'Save units',
    'Continue',
    { shows: 'Product saved!' },
  ],
  grok_product: [
    'Next',
    { shows: 'Add a product name first.' },
    ['Product Name', ' Kolaro '],
    'Set category yourself',
    'Dairy',
    'Close',
    'Next',
    'Set up packs →',
    '+ Crate',
    ['Selling price', '100'],
    ['Crate quantity', '7'],
    { shows: '▼ -80.00%' },
    '+ Add volume discounts',
    '+ Add tier',
    { shows: '−10%' },
    ['Auto tier discount', '1,000'],
    '+ Add tier',
    { shows: '−100%' },
    ['Add another unit', 'Sack'],
    { key: 'Enter' },
    { drags: 1, onto: 0, chain: /Sack.*Crate/ },
    'Save units',
    'Continue',
    { shows: 'Crate (7× Box)' },
  ],
  kimi_product: [
    'Next',
    { shows: 'GH₵ 4.49 included' },
    'Set up packs & units',
    ['Search units', 'pk'],
    'Pack PK',
    { shows: 'A pack already uses "Pack".' },
    { drags: 0, onto: 'Cost', chain: /Pack.*Crate.*GH₵15Cost/ },
    { drags: 0, onto: 1, chain: /Crate.*Pack/ },
    '+ Add volume discounts',
    '+ max limit',
    ['Max order', '1,000'],
    ['Pack quantity', '1'],
    { shows: 'capped at 1000.' },
    'Save units',
    { shows: '"Pack" must contain more than one Bottle.' },
    ['Pack quantity', '6'],
    'Save units',
    { shows: 'GH₵ 150.00' },
    'Continue',
    ['Bottles', '3'],
    ['Packs', '2.7'],
    ['Crates', '1'],
    { shows: '= 39 Bottles in total' },
  ],
  opus_product: [
    'Next: Price',
    { shows: 'you keep GH₵173.91' },
    'Change',
    'Piece PC',
    'Set up units',
    'Add Carton',
    ['Carton conversion factor', '5'],
    { key: 'ArrowUp' },
    'Bulk discounts None ▾',
    ['Carton selling price', '1,100'],
    'Offer bulk discounts',
    { shows: 'Loss 3.3%' },
    ['Tier 1 minimum quantity', '1'],
    'Save and continue',
    { shows: 'Fix the bulk price rows in red' },
    'Back',
    'Edit units',
    { shows: 'Unsaved changes' },
    ['Tier 1 minimum quantity', '2'],
    ['Carton cost', '2.85'],
    ['Carton selling price', '3'],
    'Suggest tiers',
    'Store margin 0.0%. Show as amount',
    'Order limits Min 1 ▾',
    'Add max limit',
    ['Maximum order', ''],
    'Remove max limit',
    'Add max limit',
    ['Maximum order', '1,000'],
    'Open unit catalog',
    'Dozen DZ',
    { drags: 0, onto: 1, chain: /Dozen.*Carton/ },
    'Save and continue',
    ['Opening stock in Piece', '1'],
    ['Opening stock in Carton', '2'],
    { shows: 'Total 13 pieces on the shelf' },
    ['Opening stock in Piece', '1,000'],
    { shows: 'Total 1012 pieces on the shelf' },
  ],
  sol_product: [
    'Next',
    ['Selling price', '20'],
    { shows: '29.0%' },
    'Add ways to sell or receive',
    { drags: 1, onto: 0, chain: /Crate.*Pack/ },
    '+ Add a larger unit',
    { key: 'Escape' },
    '+ Add a larger unit',
    '+ Dozen',
    { shows: 'Profit GH₵45.60 · 21.1% margin' },
    'Save ways',
    { shows: '✓ Dozen · 12 Bottles' },
    'Continue',
    { shows: 'Pricing is ready' },
  ],
};

/**
 * Arrays are told apart before the `in` checks, which leaves the drag as the last case. A key goes
 * to whatever has the focus, so a `key` step relies on the step before it, as Enter does after the
 * fill of "Add another unit".
 */
async function take(page: Page, step: Step): Promise<void> {
  const seen = { visible: true };
  if (typeof step === 'string') {
    const named = { name: step, exact: true };
    // Some controls that the walks press are switches, hence the two roles. The exact name keeps
    // "Next" from also matching a longer name such as "Next: Price".
    await page.getByRole('button', named).or(page.getByRole('switch', named)).first().click();
  } else if (Array.isArray(step)) await page.getByLabel(step[0], { exact: true }).filter(seen).first().fill(step[1]);
  else if ('shows' in step) await page.getByText(step.shows).filter(seen).first().waitFor();
  else if ('key' in step) await page.keyboard.press(step.key);
  else {
    const { drags, onto, chain } = step;
    const grips = page.getByTitle('Drag to reorder');
    // A number means the grip of another pack, while a string drops the pack on a labelled field,
    // as with "Cost".
    const target = typeof onto === 'number' ? grips.nth(onto) : page.getByLabel(onto, { exact: true }).first();
    await grips.nth(drags).dragTo(target);
    // The order is read from the text of the relationship line, and polled because the page may
    // redraw after the drop.
    await expect.poll(() => page.getByLabel('Unit relationship').textContent()).toMatch(chain);
    // A card still marked as dragged could get in the way of the next step, so the drag has to be
    // over first.
    await expect.poll(() => page.locator('[data-drag="dragged"]').count()).toBe(0);
  }
}

test.each(Object.entries(WALKS))(
  '%s is walked through and counts right, fetching from nowhere else',
  async (id, steps) => {
    const page = await shop.openTill(`/${id}.html`);
    // Tall enough for a drag from one card to another.
    await page.setViewportSize({ width: 1366, height: 2400 });
    // One at a time: a step may need what the last one put on the page.
    for (const step of steps) await take(page, step);
    const fetched = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));
    // Only offenders are left in the list, so a failure names the URLs at fault.
    expect(fetched.filter((url) => !url.startsWith(shop.url) || url.includes('/assets/'))).toEqual([]);
  },
);

test('a till does not keep the design pages, and offline the app does not take their place', async () => {
  const page = await shop.openTill('/auth/welcome');
  // The build has to be cached before the design page is visited, or empty caches would pass the
  // check below without proving anything.
  await cacheBuild(page);
  await page.goto('/sol_product.html');
  await press(page, 'Add photo');
  await sees(page, 'About this product');
  // Collects the request URLs of all the caches of this origin, whatever their names.
  const kept = await page.evaluate(async () => {
    const requests = await Promise.all((await caches.keys()).map(async (name) => (await caches.open(name)).keys()));
    return requests.flat().map(({ url }) => url);
  });
  expect(kept.filter((url) => /\/side\/|_product\.html/.test(url))).toEqual([]);

  await page.context().setOffline(true);
  // The browser's own network error shows that no cached answer stood in for the page.
  await expect(page.goto('/kimi_product.html')).rejects.toThrow('ERR_INTERNET_DISCONNECTED');
});
