/*
 * Checks which of several tabs in one browser profile is elected leader, using a small page that
 * exposes the election code. Tabs are opened with a pretended visibility and asked for their
 * status, while the tests close, hide or suspend them to make the lead move.
 */
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { launchBrowser } from '#tests/browser.ts';
import { setVisible } from '#tests/tabs.ts';
import { useUnshippedPage } from '#tests/unshipped-page.ts';

const site = useUnshippedPage('election');
let browser: Browser;
let profile: BrowserContext;

beforeAll(async () => {
  browser = await launchBrowser();
});

// Tabs of one context share storage and locks, so a new one keeps earlier tests' tabs out of the
// election.
beforeEach(async () => {
  profile = await browser.newContext();
});

afterAll(() => browser.close());

/**
 * Visibility is set after loading, because a navigation would discard the overridden document, and
 * before the tab is first asked to take part.
 */
async function loadTab(visible: boolean): Promise<Page> {
  const tab = await profile.newPage();
  await tab.goto(site.url);
  await setVisible(tab, visible);
  return tab;
}

const elect = (tab: Page) => tab.evaluate<string>('election.initializeSingleInstance()');
const statuses = (...tabs: Page[]) => Promise.all(tabs.map(elect));

test('of tabs that start together exactly one leads, and the next takes over when it ends', async () => {
  let tabs = await Promise.all([true, true, false, false].map(loadTab));
  const leaders = async () =>
    (await statuses(...tabs)).flatMap((status, i) => (status === 'primary' ? [tabs[i]!] : []));
  const [first, second] = tabs;
  // With 4 or 3 tabs left a visible one must lead; with 2 or 1 only the hidden remain, so any may.
  // Comparing with `[true]` also fails when there are two leaders or none.
  for (let left = 4; left > 0; left--) {
    const eligible = left > 2 ? [first, second] : tabs;
    await expect.poll(async () => (await leaders()).map((tab) => eligible.includes(tab))).toEqual([true]);
    const [leader] = await leaders();
    await leader!.close();
    tabs = tabs.filter((tab) => tab !== leader);
  }
});

test('the lead follows the visible tab, and stays put while none is visible', async () => {
  const till = await loadTab(true);
  expect(await elect(till)).toBe('primary');
  const reports = await loadTab(false);
  expect(await elect(reports)).toBe('secondary');

  await setVisible(till, false);
  expect(await statuses(till, reports)).toEqual(['primary', 'secondary']);
  await setVisible(reports, true);
  await expect.poll(() => statuses(till, reports)).toEqual(['secondary', 'primary']);

  await setVisible(till, true);
  // Both are visible now, and the present leader keeps its place.
  expect(await statuses(till, reports)).toEqual(['secondary', 'primary']);
  await setVisible(reports, false);
  await expect.poll(() => statuses(till, reports)).toEqual(['primary', 'secondary']);
});

test('a hidden leader whose scripts are suspended does not keep a new tab from syncing', async () => {
  const sleeper = await loadTab(false);
  expect(await elect(sleeper)).toBe('primary');
  const devtools = await profile.newCDPSession(sleeper);
  await devtools.send('Debugger.enable');
  // Listens before the pause is provoked, so the event cannot be missed. The timer lets `evaluate`
  // return first; a direct `debugger` would leave it hanging.
  const paused = new Promise((resolve) => devtools.once('Debugger.paused', resolve));
  await sleeper.evaluate('setTimeout(() => { debugger; })');
  await paused;

  expect(await elect(await loadTab(true))).toBe('primary');
  await devtools.send('Debugger.resume');
  await expect.poll(() => elect(sleeper)).toBe('secondary');
});
