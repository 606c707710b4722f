// `npm run tour`: opens every route in every role, online and offline, and fails on what no screen may do.
// For a part of it: npm run tour -- --as cashier --only /merchant --no-build
import { globSync } from 'node:fs';
import { parseArgs } from 'node:util';
import axe from 'axe-core';
import type { Browser, Page } from 'playwright-core';
import { barePath } from '#platform/navigation.ts';
import { watchActivity } from '#tests/activity.ts';
import { launchBrowser } from '#tests/browser.ts';
import { buildPagesInto } from '#tests/build-pages.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, type DemoPersonKey, type TestCloud } from '#tests/cloud.ts';
import { enterAs } from '#tests/signed-in.ts';
import { goTo } from '#tests/steps.ts';
import { goOffline, startShop } from '#tests/till.ts';

const PAGES = '.cache/tour-pages';
const PATIENCE_MS = 30_000;

const BACK_OFFICE = /^\/(merchant\/(?!device-support|institutions|sourcing)|partners|escrow-|promotions|agent-map)/;

/** What a role must be refused, stated apart from the app's own table of rights. */
const CLOSED_TO: Record<string, RegExp | null> = {
  owner: null,
  manager: null,
  cashier: BACK_OFFICE,
  agent: BACK_OFFICE,
};

/** They end or change the session, and have journeys of their own. */
const WAYS_IN = /^(auth\/|\(auth\)\/|switch-store)/;

const TABLE_OF_ID: [RegExp, string][] = [
  [/places/, 'inventory_locations'],
  [/units|^\/product/, 'products'],
  [/^\/customer/, 'customers'],
  [/catalogs/, 'catalogs'],
  [/price-books/, 'price_books'],
  [/suppliers/, 'suppliers'],
  [/^\/partners/, 'partners'],
];

const { values: options } = parseArgs({
  allowNegative: true,
  options: { as: { type: 'string' }, only: { type: 'string', default: '' }, build: { type: 'boolean', default: true } },
});

/** A route with a parameter is opened for a real record where there is one, else for one that does not exist. */
async function withId(path: string, cloud: TestCloud): Promise<string> {
  if (!path.includes('[')) return path;
  const table = TABLE_OF_ID.find(([pattern]) => pattern.test(path))?.[1];
  const id = table ? (await cloud.rows(table as never))[0]?.id : path.includes('storeId') && DEMO_OUTLETS.adum.id;
  return path.replace(/\[\w+\]/, id || 'unknown');
}

const ROUTES = globSync('**/*.tsx', { cwd: 'app' })
  .map((file) => file.replaceAll('\\', '/'))
  .filter((file) => !WAYS_IN.test(file) && !/_layout|\+not-found/.test(file))
  .map((file) => barePath(`/${file.replace(/\/?(index)?\.tsx$/, '')}`))
  .filter((path) => path.startsWith(options.only))
  .sort();

async function seriousFindings(page: Page): Promise<string[]> {
  if (!(await page.evaluate('"axe" in window'))) await page.evaluate(axe.source);
  // Contrast is held for the kit's parts; here axe can't see through their gradients.
  const rules = { 'color-contrast': { enabled: false }, 'label-content-name-mismatch': { enabled: false } };
  const settings = { runOnly: ['wcag2a', 'wcag2aa'], rules, iframes: false, resultTypes: ['violations'] };
  const { violations } = await page.evaluate<axe.AxeResults>(`axe.run(${JSON.stringify(settings)})`);
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes }) => `${id}: ${nodes[0]?.html.slice(0, 160)}`);
}

async function tour(browser: Browser, role: string): Promise<number> {
  const { cloud, url } = await startShop(PAGES);
  const page = await browser.newPage({ baseURL: url, reducedMotion: 'reduce', viewport: { width: 1366, height: 768 } });
  page.setDefaultTimeout(PATIENCE_MS * 2);
  const comesToRest = watchActivity(page, PATIENCE_MS);
  const faults: string[] = [];
  let total = 0;
  await page.goto('/auth/login');
  await enterAs(page, Object.values(DEMO_PEOPLE).find((each) => each.role === role)?.key as DemoPersonKey, 'adum');
  page.on('pageerror', (error) => faults.push(`uncaught: ${error.message}`));
  page.on('console', (message) => {
    // The browser's and the API client's own lines for a refused or failed request; the screen must tell of those.
    const isOfRequest = /^(Failed to load resource|WebSocket connection|\[ApiClient\]|\[API Request\])/.test(
      message.text(),
    );
    if (message.type() === 'error' && !isOfRequest) faults.push(`error: ${message.text().slice(0, 200)}`);
  });

  for (const line of ['online', 'offline']) {
    if (line === 'offline') await goOffline(page);
    for (const route of ROUTES) {
      const path = await withId(route, cloud);
      await goTo(page, path);
      if (!(await comesToRest())) faults.push('never stops loading');
      const text = await page.locator('body').innerText();
      const landed = new URL(page.url()).pathname;
      if (!(await page.locator('h1, h2, input').filter({ visible: true }).count())) faults.push('is blank');
      const isRefused = /permission|No access/i.test(text) || !CLOSED_TO[role]?.test(landed);
      if (!isRefused && line === 'online') faults.push(`is not refused: ${text.replace(/\s+/g, ' ').slice(0, 120)}`);
      if (line === 'online' && (role === 'owner' || role === 'agent')) faults.push(...(await seriousFindings(page)));
      total += faults.length;
      for (const fault of faults.splice(0)) console.log(`${role}, ${line}, ${route}: ${fault}`);
      if (await page.getByRole('dialog').count()) await page.keyboard.press('Escape');
    }
    console.log(`${role}, ${line}: ${ROUTES.length} routes opened`);
  }
  await page.close();
  await cloud.close();
  return total;
}

if (options.build) buildPagesInto(PAGES);
const browser = await launchBrowser();
const totals = await Promise.all(
  (options.as ? [options.as] : Object.keys(CLOSED_TO)).map((role) => tour(browser, role)),
);
await browser.close();
process.exitCode = totals.some((total) => total > 0) ? 1 : 0;
