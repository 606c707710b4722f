// The owner's reports, and what they cost the cashier.
import type { Page } from 'playwright-core';
import { DEMO_OUTLETS, demoMemberId } from '#tests/cloud.ts';
import { goTo, press, unlock } from '#tests/steps.ts';
import { type Figure, ofTries } from './report.ts';
import type { Rig } from './rig.ts';
import { timeReaction, untilQuiet } from './stopwatch.ts';

/**
 * Switches reports and the sales history between periods, times each switch until the new content
 * is drawn, and then finds the slowest database statement of that stretch. The role has to be
 * raised before a report can be opened. Both measuring functions read the page's clock before they
 * start, and longestHold uses that moment to leave out statements sent earlier.
 */
const REPORTS = [
  { name: 'Day close', path: '/day-close' },
  { name: 'Payment mix', path: '/payment-mix' },
  { name: 'Sales by cashier', path: '/sales-by-cashier' },
  { name: 'Sales by hour', path: '/sales-by-hour' },
  { name: 'Sales by category', path: '/sales-by-category' },
  { name: 'Sales by Customers', path: '/top-customers' },
  { name: 'Tax calculator', path: '/tax-report' },
];

/** The last month is a whole one on whatever day this runs. */
const PERIODS = [
  { label: 'Last Month', what: 'a month', target: 1000 },
  { label: 'Today', what: 'today', target: 300 },
];
/**
 * An odd number has a true middle: of three sorted times the median is the second.
 */
const TRIES = 3;

/** From the press to the frame in which the report is no longer busy. */
async function timePeriod(page: Page, label: string): Promise<number> {
  // Work left over from an earlier press would otherwise be counted in this one.
  await untilQuiet(page);
  const body = await page.locator('[aria-busy=false]:visible').first().elementHandle();
  // Clock and click both run inside the page, so the trip between test and browser is not in the
  // time.
  return page.getByRole('radio', { name: label }).evaluate(async (radio: HTMLElement, body) => {
    const pressed = performance.now();
    await new Promise((resolve) => {
      if (!body) throw new Error('No report is shown');
      // Observing starts before the click, so no change is missed. Turning busy also wakes the
      // observer but is passed over. If the attribute is never set, the promise stays pending, so
      // the press has to choose a period that makes the report load.
      new MutationObserver(() => body.ariaBusy === 'false' && resolve(null)).observe(body, {
        attributeFilter: ['aria-busy'],
      });
      radio.click();
    });
    // A frame callback runs before its frame is painted; the timer set within it runs afterwards.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - pressed;
  }, body);
}

async function longestHold(page: Page, began: number, who: string): Promise<Figure> {
  const statements = await page.evaluate((began) => probe.statements.filter(({ sentAt }) => sentAt >= began), began);
  // A statement still unanswered counts as 0 ms. The steps of one transaction are sent and
  // answered together, so each counts with the whole transaction's length.
  const waits = statements.map(({ text, sentAt, answeredAt = sentAt }) => ({ text, ms: answeredAt - sentAt }));
  // Without a starting value this throws on an empty list, so at least one statement must have
  // been sent since `began`.
  const longest = waits.reduce((most, wait) => (wait.ms > most.ms ? wait : most));
  const note = `the longest statement, which a sale would wait behind: ${longest.text.replace(/\s+/g, ' ').slice(0, 50)}`;
  return { what: `${who} holds the database`, value: longest.ms, unit: 'ms', target: 100, note };
}

/** A cashier may open neither reports nor the stock's lists. */
export async function becomeManager({ page, cloud }: Rig): Promise<Figure[]> {
  const membership = { id: demoMemberId('akosua', 'adum'), role: 'manager' };
  await cloud.change('store_members', 'update', membership, DEMO_OUTLETS.adum.id);
  await page.goto('/store');
  await unlock(page);
  await page
    .getByRole('button', { name: /^Reports/ })
    .first()
    .waitFor();
  await untilQuiet(page);
  return [];
}

export async function reports({ page }: Rig): Promise<Figure[]> {
  const began = await page.evaluate(() => performance.now());
  const figures: Figure[] = [];
  for (const { name, path } of REPORTS) {
    await goTo(page, path);
    await page.getByRole('heading', { name, level: 1 }).waitFor();
    // Neither timed period is chosen at the start, so even the first press is a real change.
    await page.getByRole('radio', { name: 'This Week' }).click();
    const tries = PERIODS.map((period) => ({ ...period, times: [] as number[] }));
    for (let round = 0; round < TRIES; round++) {
      // The periods take turns, so no press repeats the choice before it.
      for (const { label, times } of tries) times.push(await timePeriod(page, label));
    }
    figures.push(...tries.map(({ what, times, target }) => ofTries(`${name}, ${what}`, times, target)));
  }
  return [...figures, await longestHold(page, began, 'A report')];
}

export async function salesHistory({ page }: Rig): Promise<Figure[]> {
  await goTo(page, '/sales');
  await page.getByRole('heading', { name: 'Sales', level: 1, exact: true }).waitFor();
  const began = await page.evaluate(() => performance.now());
  const tries = PERIODS.map((period) => ({ ...period, times: [] as number[] }));
  for (let round = 0; round < TRIES; round++) {
    for (const { label, times } of tries) {
      await press(page, 'Date range');
      // The opening of the menu must be over before the choice in it is timed.
      await untilQuiet(page);
      const choose = () => page.getByRole('menuitem', { name: label }).click();
      // The row's disappearance does not count as the reaction, only different text in its place.
      times.push(
        await timeReaction(page, 'click', 'table[aria-label=Sales] [data-index]', choose, { comesBack: true }),
      );
    }
  }
  const figures = tries.map(({ what, times, target }) => ofTries(`Sales history, ${what}`, times, target));
  return [...figures, await longestHold(page, began, 'The history')];
}
