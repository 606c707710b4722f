// The README's pictures. The shop has the same day each time, so that only a change of the product changes them.
import { readFileSync, writeFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { watchActivity } from '#tests/activity.ts';
import { launchBrowser } from '#tests/browser.ts';
import { buildPagesInto } from '#tests/build-pages.ts';
import { enterAs } from '#tests/signed-in.ts';
import { addToCart, chooseCustomer, goTo } from '#tests/steps.ts';
import { startShop } from '#tests/till.ts';

/**
 * The moment at which the shop's clock starts. Accra keeps UTC, so the pages show four in the
 * afternoon.
 */
const DAY = Date.parse('2026-06-19T16:00:00Z');
const PAGES = '.cache/look-pages';
/** A new word on a button is more than this. */
const DIFFERENT = 0.001;

/**
 * The key names the file under docs/pictures/. The entries run in this order on one signed-in
 * page, so what an earlier one leaves behind is still there for the next.
 */
const PICTURES: Record<string, (page: Page) => Promise<unknown>> = {
  async register(page) {
    await goTo(page, '/store');
    for (const name of ['Bathing soap 150 g', 'Cola 350 ml', 'Cream crackers 200 g', 'Bread flour 50 kg'])
      await addToCart(page, name);
    await page.getByRole('searchbox', { name: 'Search products' }).fill('');
    await chooseCustomer(page, 'Mama Adwoa Provisions');
  },
  'day-close': (page) => goTo(page, '/day-close'),
  reports: (page) => goTo(page, '/merchant/reports/command_dashboard'),
};

/** In this process and in the page. */
function setDate(aheadMs: number): void {
  // The original is kept, because the new now() would otherwise call itself. The function is also
  // sent to the page as text, so it may use nothing but its argument and globals.
  const Real = Date;
  globalThis.Date = class extends Real {
    constructor(...args: [] | [number]) {
      // Only a Date made without arguments is shifted; new Date(0) stays 1970. The clock goes on
      // running from the shifted moment.
      super(...((args.length > 0 ? args : [Real.now() + aheadMs]) as [number]));
    }
    static now = () => Real.now() + aheadMs;
  } as DateConstructor;
}

/** In the page: which part of two pictures is not alike. */
async function differenceOf(sources: string[]): Promise<number> {
  async function pixelsOf(source = ''): Promise<Uint8ClampedArray> {
    const image = await createImageBitmap(await (await fetch(source)).blob());
    const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d');
    canvas?.drawImage(image, 0, 0);
    return canvas?.getImageData(0, 0, image.width, image.height).data ?? new Uint8ClampedArray();
  }
  const [before, now] = [await pixelsOf(sources[0]), await pixelsOf(sources[1])];
  // Pictures of different size can't be compared value by value and count as wholly different.
  if (before.length !== now.length) return 1;
  // The share is of channel values, four to a pixel. A picture of 1366 by 768 has 4,196,352, so
  // 0.001 is reached at 4,197 of them, or about 1,400 pixels that change in red, green and blue.
  // Steps of up to 48 are ignored.
  return now.filter((value, at) => Math.abs(value - (before[at] ?? 0)) > 48).length / now.length;
}

const isCheck = process.argv.includes('--check');
/**
 * Taken from the real clock, so it must stand before setDate: afterwards Date.now() gives DAY and
 * the distance would be nil. The shop starts later still, so that its data are made on the same
 * day.
 */
const aheadMs = DAY - Date.now();
setDate(aheadMs);
buildPagesInto(PAGES);
const [browser, { cloud, url }] = await Promise.all([launchBrowser(), startShop(PAGES, { seed: 'trading' })]);
try {
  const page = await browser.newPage({
    baseURL: url,
    reducedMotion: 'reduce',
    viewport: { width: 1366, height: 768 },
    timezoneId: 'Africa/Accra',
  });
  // Must precede the first goto, as an init script applies to documents loaded after it.
  await page.addInitScript(setDate, aheadMs);
  const comesToRest = watchActivity(page);
  await page.goto('/auth/login');
  await enterAs(page, 'abena', 'adum');
  for (const [name, open] of Object.entries(PICTURES)) {
    await open(page);
    await comesToRest();
    // A pointer left on a button would show its hover style in the picture.
    await page.mouse.move(0, 0);
    const file = `docs/pictures/${name}.png`;
    const picture = await page.screenshot({ animations: 'disabled', caret: 'hide' });
    // The old picture must exist already, since reading a missing file throws. Both become data
    // addresses because the comparison runs in the page, which can't read the disk.
    const sources = [readFileSync(file), picture].map((png) => `data:image/png;base64,${png.toString('base64')}`);
    if ((await page.evaluate(differenceOf, sources)) < DIFFERENT) continue;
    if (!isCheck) writeFileSync(file, picture);
    console.log(isCheck ? `${file} shows an older product. "npm run pictures" takes it anew.` : `Took ${file}`);
    // Setting the exit code instead of leaving lets the loop name the other outdated pictures too,
    // and the browser and cloud are still closed.
    if (isCheck) process.exitCode = 1;
  }
} finally {
  await browser.close();
  await cloud.close();
}
