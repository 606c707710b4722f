// From a closed browser to a register full of goods.
import { gzipSync } from 'node:zlib';
import type { Page, Request } from 'playwright-core';
import { sumBy } from '#lib/values.ts';
import { DEMO_PEOPLE } from '#tests/cloud.ts';
import { enterPhone, typePasscode } from '#tests/steps.ts';
import { cacheBuild } from '#tests/till.ts';
import { type Figure, ofTries, seconds } from './report.ts';
import type { Rig } from './rig.ts';
import { requestsTo, timeOfCommit, timeOfEvent, timeOfLandmark, untilQuiet } from './stopwatch.ts';

const STARTS = 5;

/**
 * Weighs what the page had begun to load before `until`, a time on its own clock. The resource
 * entries give only unpacked sizes, so each script is fetched again and compressed here.
 */
async function scriptWeight(page: Page, until: number): Promise<Figure> {
  // The search by path also finds addresses that merely contain ".js", such as a ".json" file; the
  // second test on the ending drops those.
  const scripts = (await requestsTo(page, '.js')).filter(
    ({ url, startTime }) => url.endsWith('.js') && startTime < until,
  );
  const weigh = async (url: string) => {
    const text = await page.evaluate(async (url) => (await fetch(url)).text(), url);
    return gzipSync(text).length / 1000;
  };
  // The database's worker counts only if a statement was sent before the sign-in was usable. The
  // set below keeps a script from being weighed twice when both lists name it.
  const needsDatabase = await page.evaluate((until) => probe.statements.some(({ sentAt }) => sentAt < until), until);
  const workers = needsDatabase ? page.workers().map((worker) => worker.url()) : [];
  const urls = new Set([...scripts.map(({ url }) => url), ...workers]);
  const value = sumBy(await Promise.all([...urls].map(weigh)), (kB) => kB);
  const note = `gzip, ${urls.size} files; the database worker ${needsDatabase ? 'is among them' : 'comes afterwards'}`;
  return { what: 'Script for the sign-in', value, unit: 'kB', target: 172, note };
}

export async function signInPage({ page }: Rig): Promise<Figure[]> {
  // This first visit fills the cache and is not timed, so that the starts in the loop are all warm
  // ones.
  await page.goto('/auth/login');
  await cacheBuild(page);
  await timeOfLandmark(page, 'signIn');
  const times = [];
  for (let start = 0; start < STARTS; start++) {
    await page.goto('/auth/login');
    times.push(await timeOfLandmark(page, 'signIn'));
  }
  // The page still holds the entries of the last start, so only that start's time can divide its
  // scripts into before and after.
  return [ofTries('Start to a usable sign-in, warm', times, 1000), await scriptWeight(page, times.at(-1) ?? 0)];
}

/**
 * Both landmarks count from the page's load, so the register's own opening time is taken off:
 * goods at 1,900 ms on a register opened at 1,500 ms give 400 ms.
 */
async function goodsOnRegister(page: Page, when: string): Promise<Figure> {
  const opened = await timeOfLandmark(page, 'register');
  const [first, all] = [await timeOfLandmark(page, 'firstGoods'), await timeOfLandmark(page, 'allGoods')];
  const note = `all of them after ${seconds(all - opened)}`;
  return { what: `Register's first goods, ${when}`, value: first - opened, unit: 'ms', note };
}

export async function firstDownload({ page }: Rig): Promise<Figure[]> {
  // A worker sends it, so it is missing among the page's own. The browser may call it cut off when that worker ends.
  const sentRequests: Request[] = [];
  // Listening has to begin before the sign-in, which sets off the download.
  page.context().on('request', (request) => sentRequests.push(request));
  await enterPhone(page, 'akosua');
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);
  const typed = await timeOfEvent(page, 'keydown');
  // The download counts as saved at the first commit that follows this statement, and only if the
  // statement was sent after the passcode was typed.
  const saved = await timeOfCommit(page, 'PRAGMA optimize', typed);
  const opened = await timeOfLandmark(page, 'register');
  const goods = await goodsOnRegister(page, 'first time');
  const snapshot = sentRequests.find((request) => request.url().includes('/bootstrap?'));
  if (!snapshot) throw new Error('The outlet was not downloaded');
  const { responseStart, responseEnd, ...sent } = snapshot.timing();
  const { responseBodySize } = await snapshot.sizes();
  // Playwright gives a request's start as time since the epoch, but its other timings relative to
  // that start. Taking off the page's time origin puts the start on the clock of `saved` and
  // `typed`.
  const startTime = sent.startTime - (await page.evaluate(() => performance.timeOrigin));
  // The stages follow one another. With a start at 500, a first byte at 800, a last byte at 3,000
  // and the commit at 4,200, the cloud took 0.8 s, receiving 2.2 s and saving 4,200 - 500 - 3,000
  // = 700 ms.
  const stages = [
    `cloud ${seconds(responseStart)}`,
    `receiving ${Math.round(responseBodySize / 1e6)} MB ${seconds(responseEnd - responseStart)}`,
    `saving ${seconds(saved - startTime - responseEnd)}`,
  ];
  return [
    {
      what: 'Store download',
      value: (saved - startTime) / 1000,
      unit: 's',
      target: 6,
      slowTarget: 20,
      note: stages.join(', '),
    },
    { what: 'Passcode to the register, first time', value: (opened - typed) / 1000, unit: 's' },
    goods,
  ];
}

export async function nextMorning({ page }: Rig): Promise<Figure[]> {
  // Work left over from the sign-in would otherwise run into the reload and be measured with it.
  await untilQuiet(page);
  await page.reload();
  // The goods are awaited before the passcode is typed, so the time spent on typing is no part of
  // their figure.
  await timeOfLandmark(page, 'allGoods');
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);
  await page.getByRole('dialog', { name: DEMO_PEOPLE.akosua.name }).waitFor({ state: 'detached' });
  await untilQuiet(page);
  const first = await timeOfLandmark(page, 'firstGoods');
  return [
    await goodsOnRegister(page, 'reopened'),
    { what: 'Start to the first goods, reopened', value: first, unit: 'ms', target: 1000, slowTarget: 2500 },
  ];
}
