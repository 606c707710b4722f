import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import type { Figure } from './report.ts';
import type { Rig } from './rig.ts';
import { untilQuiet } from './stopwatch.ts';

const SAMPLE_EVERY_MS = 250;

/** As Linux counts it, without the browser's own code, which all its processes share. */
function memoryOfProcess(id: number): number {
  const kilobytes = readFileSync(`/proc/${id}/status`, 'utf8').match(/RssAnon:\s+(\d+) kB/)?.[1];
  return (Number(kilobytes) * 1024) / 1e6;
}

/** Null where the system does not tell. */
async function findPageProcess(page: Page): Promise<number | null> {
  const browser = await page.context().browser()?.newBrowserCDPSession();
  if (process.platform !== 'linux' || !browser) return null;
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
  const renderers = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id);
  return renderers.toSorted((a, b) => memoryOfProcess(b) - memoryOfProcess(a))[0] ?? null;
}

/** What the page's whole process needs at most while `step` runs: the system keeps no such peak without shared code. */
export const withPeakMemory =
  (what: string, target: number, step: (rig: Rig) => Promise<Figure[]>) =>
  async (rig: Rig): Promise<Figure[]> => {
    const id = await findPageProcess(rig.page);
    if (id === null) return step(rig);
    let value = 0;
    const sampling = setInterval(() => {
      value = Math.max(value, memoryOfProcess(id));
    }, SAMPLE_EVERY_MS);
    try {
      return [...(await step(rig)), { what, value, unit: 'MB', target }];
    } finally {
      clearInterval(sampling);
    }
  };

/** The page's whole process, the database worker included, once its garbage is collected. */
export async function memory({ page }: Rig): Promise<Figure[]> {
  await untilQuiet(page);
  // The stopwatch's own notes, some 50 kB for each sale, are none of the page's. Others look at the last one.
  await page.evaluate(() => void probe.statements.splice(0, probe.statements.length - 1));
  const tab = await page.context().newCDPSession(page);
  await tab.send('HeapProfiler.collectGarbage');
  const heap = (await tab.send('Runtime.getHeapUsage')).usedSize / 1e6;
  const id = await findPageProcess(page);
  if (id === null) return [{ what: "The page's script heap", value: heap, unit: 'MB' }];

  await page.waitForTimeout(2000);
  const note = `script heap ${Math.round(heap)} MB`;
  return [{ what: "The page's memory", value: memoryOfProcess(id), unit: 'MB', target: 212, note }];
}
