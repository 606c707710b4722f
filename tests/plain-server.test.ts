/*
 * Checks that an open till survives a release being copied in parts onto a server that knows
 * nothing of releases. The server reads a site folder under .cache, which the test rewrites
 * between page loads. For three releases it builds a folder, deletes the old scripts, copies part
 * of the files, and sells from a page that must still run the previous release. Then it completes
 * the copy and expects the page to move over as a whole. A last sale made offline must reach the
 * cloud afterwards.
 */
import {
  appendFileSync,
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import type { RequestListener } from 'node:http';
import { extname, join, resolve } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { buildNext, copyPages } from '#tests/build-pages.ts';
import { addToCart, payCash, unlock } from '#tests/steps.ts';
import { cacheBuild, useShop } from '#tests/till.ts';

const FOLDER = resolve('.cache/plain-server');
const SITE = join(FOLDER, 'site');
const RICE = 'Perfumed rice 1 kg';

const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.wasm': 'application/wasm',
  '.json': 'application/json',
  '.png': 'image/png',
};

/** Sends no header that it need not, and the start page for whatever is not there, scripts too. */
const plainServer: RequestListener = ({ url = '', headers }, response) => {
  const named = join(SITE, new URL(url, 'http://site').pathname);
  // A folder counts as not there, so / answers with index.html as well. A missing script gets that
  // page with status 200 and type text/html, which a till must not take for the script.
  const file = existsSync(named) && statSync(named).isFile() ? named : join(SITE, 'index.html');
  const changed = statSync(file).mtime.toUTCString();
  response.setHeader('Last-Modified', changed);
  if (headers['if-modified-since'] === changed) return response.writeHead(304).end();
  response.setHeader('Content-Type', TYPES[extname(file)] ?? 'application/octet-stream');
  response.end(readFileSync(file));
};

const clear = () => rmSync(FOLDER, { recursive: true, force: true });
const shop = useShop({ akosua: 'adum' }, plainServer);
beforeEach(() => {
  clear();
  copyPages(SITE);
  configure('first');
  date(SITE, 0);
});
afterAll(clear);

const configure = (name: string) =>
  writeFileSync(
    join(SITE, 'config.js'),
    `globalThis.__RUNTIME_CONFIG__ = { API_URL: location.origin + '/api', name: '${name}' };`,
  );

/** Old dates, by which a browser takes its copies for fresh for weeks. */
function date(folder: string, release: number): void {
  const at = new Date(Date.UTC(2020 + release, 0));
  for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' })) utimesSync(join(folder, name), at, at);
}

/** The folder of a new release, still on the deployer's own machine. */
function build(release: number): string {
  const folder = join(FOLDER, `release-${release}`);
  copyPages(folder);
  appendFileSync(join(folder, 'splash.js'), `window.splashOf = ${release};`);
  buildNext(folder, `${release}.0.0`);
  // Without this the copy would overwrite the site's own config.js with the one from the build.
  rmSync(join(folder, 'config.js'), { force: true });
  date(folder, release);
  return folder;
}

const copy = (folder: string, isMeant: (name: string) => boolean) =>
  cpSync(folder, SITE, {
    recursive: true,
    preserveTimestamps: true,
    // Folders must pass, or cpSync would skip all they hold. For a file the slice leaves a path
    // such as assets/3.0.0/name.js, which the name tests expect.
    filter: (file) => statSync(file).isDirectory() || isMeant(file.slice(folder.length + 1)),
  });

/** As each open till does every minute. Waits until it has decided about what it found. */
const lookForRelease = (page: Page) =>
  page.evaluate(async () => {
    const registration = await navigator.serviceWorker.ready;
    await registration.update();
    const worker = registration.installing ?? registration.waiting;
    // A new worker ends up activated when it took over, or redundant when its install failed or it
    // was replaced. With no new worker the loop is skipped.
    while (worker && !['activated', 'redundant'].includes(worker.state)) {
      await new Promise((resolve) => worker.addEventListener('statechange', resolve, { once: true }));
    }
  });

/**
 * The script path holds the version, so assets/2.0.0/ gives 2. A path without one gives
 * Number(null), which is 0.
 */
const releaseOf = (page: Page) =>
  page.evaluate(() =>
    Number(
      document
        .querySelector('script[type=module]')
        ?.getAttribute('src')
        ?.match(/\d+(?=\.0\.0)/),
    ),
  );

const countSales = async () => (await shop.cloud.rows('sales')).length;

async function sell(page: Page): Promise<void> {
  await addToCart(page, RICE);
  await payCash(page);
}

const isWorker = (name: string) => name === 'service-worker.js';
const isScript = (name: string) => name.startsWith('assets');

test('tills sell on through three releases, whatever is copied first, and take each over whole', async () => {
  const before = await countSales();
  const page = await shop.openAs('akosua');
  await cacheBuild(page);

  // Each ends before the last of its files has arrived.
  const orders: ((folder: string) => void)[][] = [
    [(folder) => copy(folder, isWorker), (folder) => copy(folder, (name) => !isScript(name))],
    [(folder) => copy(folder, (name) => name !== 'splash.js')],
    [
      (folder) => {
        copy(folder, () => true);
        const scripts = join(SITE, 'assets/3.0.0');
        // All files are there by now, yet one script is cut to 5000 bytes, so the server answers
        // 200 with broken content.
        truncateSync(join(scripts, readdirSync(scripts).find((name) => name.startsWith('register-'))!), 5000);
      },
    ],
  ];
  let sales = 0;
  for (const [place, steps] of orders.entries()) {
    const release = place + 1;
    const folder = build(release);
    // With the old scripts gone from the server, the page can't fetch them again and must run from
    // its own copy.
    rmSync(join(SITE, 'assets'), { recursive: true });
    for (const step of steps) {
      step(folder);
      await lookForRelease(page);
      await page.reload();
      await unlock(page);
      // place is the number of the release before, so a partial copy must not have moved the page
      // on.
      expect(await releaseOf(page)).toBe(place);
      await sell(page);
      sales++;
    }
    copy(folder, () => true);
    configure(`of release ${release}`);
    await lookForRelease(page);
    await page.reload();
    await unlock(page);
    expect([await releaseOf(page), await page.evaluate('window.splashOf')]).toEqual([release, release]);
    expect(await page.evaluate('__RUNTIME_CONFIG__.name')).toBe(`of release ${release}`);
  }
  await page.context().setOffline(true);
  await page.reload();
  await unlock(page);
  await sell(page);
  await page.context().setOffline(false);
  // The steps sell 2 + 1 + 1 = 4 times and the offline sale makes 5; a lost or doubled sale would
  // miss that sum.
  await expect.poll(countSales).toBe(before + sales + 1);
});
