// Reads the probe. All times are the page's own, in milliseconds since it began to load.
import type { Page } from 'playwright-core';
import type { Landmark } from './probe.ts';

const POLLING = { polling: 100 };

export async function timeOfLandmark(page: Page, name: Landmark): Promise<number> {
  const at = await page.waitForFunction((name) => probe.landmarks[name], name, POLLING);
  return (await at.jsonValue()) as number;
}

export const timeOfEvent = (page: Page, type: string): Promise<number> =>
  page.evaluate((type) => probe.events[type] ?? Number.NaN, type);

/** From the browser's receiving `event`, which `act` causes, to the frame that shows a change under `selector`. */
export async function timeReaction(
  page: Page,
  event: string,
  selector: string,
  act: () => Promise<void>,
  { comesBack = false } = {},
) {
  await page.evaluate(({ selector, comesBack }) => probe.watch(selector, comesBack), { selector, comesBack });
  await act();
  const shownAt = await page.waitForFunction(() => probe.changedAt, null, POLLING);
  return ((await shownAt.jsonValue()) as number) - (await timeOfEvent(page, event));
}

/** When the first transaction after `since` that ran a statement beginning with `sql` was safely on the disk. */
export async function timeOfCommit(page: Page, sql: string, since: number): Promise<number> {
  const at = await page.waitForFunction(
    ({ sql, since }) => {
      const write = probe.statements.find(({ text, sentAt }) => sentAt >= since && text.startsWith(sql));
      return (
        write && probe.statements.find(({ text, sentAt }) => text === 'commit' && sentAt >= write.sentAt)?.answeredAt
      );
    },
    { sql, since },
    POLLING,
  );
  return (await at.jsonValue()) as number;
}

/** The page's finished requests whose address holds `path`. */
export const requestsTo = (page: Page, path: string) =>
  page.evaluate(
    (path) =>
      (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
        .filter(({ name }) => name.includes(path))
        .map(({ name, startTime, responseStart, responseEnd, decodedBodySize }) => ({
          url: name,
          startTime,
          responseStart,
          responseEnd,
          bytes: decodedBodySize,
        })),
    path,
  );

/** Until the database has had nothing to do for a second. */
export async function untilQuiet(page: Page): Promise<void> {
  await page.waitForFunction(
    () => performance.now() - (probe.statements.at(-1)?.answeredAt ?? Number.POSITIVE_INFINITY) > 1000,
    null,
    POLLING,
  );
}
