import { readFileSync } from 'node:fs';
import type { Figure } from './report.ts';
import type { Rig } from './rig.ts';
import { untilQuiet } from './stopwatch.ts';

/** As Linux counts it, without the browser's own code, which all its processes share. */
function memoryOfProcess(id: number) {
  const status = readFileSync(`/proc/${id}/status`, 'utf8');
  const megabytes = (name: string) => (Number(status.match(`${name}:\\s+(\\d+) kB`)?.[1]) * 1024) / 1e6;
  return { own: megabytes('RssAnon'), peak: megabytes('VmHWM') - megabytes('RssFile') };
}

/** The page's whole process, the database worker included, once its garbage is collected. */
export async function memory({ page }: Rig): Promise<Figure[]> {
  await untilQuiet(page);
  const tab = await page.context().newCDPSession(page);
  await tab.send('HeapProfiler.collectGarbage');
  const heap = (await tab.send('Runtime.getHeapUsage')).usedSize / 1e6;
  const browser = await page.context().browser()?.newBrowserCDPSession();
  if (process.platform !== 'linux' || !browser) return [{ what: "The page's script heap", value: heap, unit: 'MB' }];

  await page.waitForTimeout(2000);
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
  const renderers = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => memoryOfProcess(id));
  const { own, peak } = renderers.reduce((largest, each) => (each.own > largest.own ? each : largest));
  const note = `script heap ${Math.round(heap)} MB; peak so far ${Math.round(peak)} MB`;
  return [{ what: "The page's memory", value: own, unit: 'MB', target: 300, note }];
}
