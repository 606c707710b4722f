// Catching up with the cloud, both ways.
import { newSyncUuid } from '#lib/ids.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE } from '#tests/cloud.ts';
import { movement, sale } from '../../cloud/testing/operations.ts';
import type { Figure } from './report.ts';
import { BACKLOG_SCRIPT, type Rig } from './rig.ts';
import { requestsTo, timeOfCommit, timeOfEvent, untilQuiet } from './stopwatch.ts';

/**
 * Both the cloud's page size and the number of changes made elsewhere, so that the feed has a full
 * page to give.
 */
const PAGE = 500;
const STORE_ID = DEMO_OUTLETS.adum.id;

/** Another till sells until the feed holds a full page. */
async function sellElsewhere({ cloud }: Rig): Promise<void> {
  const other = await cloud.signIn('kwabena');
  const { log } = cloud.cloud;
  // The log's head is read anew before each round, so the loop counts the changes really logged
  // and not the operations sent. The last push may carry it a little past the page.
  for (const start = log.head; log.head - start < PAGE; ) await other.push(sale(newSyncUuid()), movement(-0.5));
}

async function goOnline({ page }: Rig): Promise<number> {
  // An `online` event from earlier must not count, so the wait asks for one later than this moment
  // on the page's own clock.
  const before = await page.evaluate(() => performance.now());
  await page.context().setOffline(false);
  await page.waitForFunction((before) => (probe.events.online ?? 0) > before, before);
  return timeOfEvent(page, 'online');
}

export async function feedPage(rig: Rig): Promise<Figure[]> {
  const { page, cloud } = rig;
  // The till goes offline only when it is quiet, and before the other one sells. Otherwise it
  // would fetch the changes a few at a time and never meet a full page.
  await untilQuiet(page);
  await page.context().setOffline(true);
  await cloud.configure({ page_size: PAGE });
  await sellElsewhere(rig);
  const online = await goOnline(rig);
  const saved = await timeOfCommit(page, 'INSERT INTO sales', online);
  // The pull that brought these sales had ended before they were committed. A later one, already
  // asking for the next page, ends after that and is passed over.
  const pull = (await requestsTo(page, '/sync/pull')).findLast(({ responseEnd }) => responseEnd < saved);
  if (!pull) throw new Error('The feed was not asked');
  const note = `${Math.round(pull.bytes / 1000)} kB, of which the cloud ${Math.round(pull.responseEnd - pull.startTime)} ms`;
  return [{ what: `Feed page of ${PAGE} changes`, value: saved - pull.startTime, unit: 'ms', target: 500, note }];
}

async function sellOffline({ page, size }: Rig): Promise<void> {
  const script = await page.evaluateHandle((url) => import(url), BACKLOG_SCRIPT);
  const sell = (count: number) =>
    script.evaluate(({ sellMany }, { count, storeId, cashierId }) => sellMany(count, storeId, cashierId), {
      count,
      storeId: STORE_ID,
      cashierId: DEMO_PEOPLE.akosua.id,
    });
  // Its database worker has to be fetched while there is a network.
  await sell(0);
  // From here the sales can only pile up on the till, which is the backlog to be pushed.
  await page.context().setOffline(true);
  await sell(size.backlog);
  // The register catches up with what it takes for another tab's sales.
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  // The backlog has to be written completely before the network returns, or the writing would be
  // timed as pushing.
  await untilQuiet(page);
}

export async function pushing(rig: Rig): Promise<Figure[]> {
  const { page, cloud, size } = rig;
  const salesInCloud = () => cloud.cloud.db.number('SELECT count(*) FROM sales');
  await untilQuiet(page);
  // Counted before the till sells. With 100 sales in the cloud and a backlog of 50, the pushing
  // has to end at exactly 150, so both a lost sale and a doubled one fail the run.
  const expected = salesInCloud() + size.backlog;
  await sellOffline(rig);
  const online = await goOnline(rig);

  // A cycle pulls only when it has pushed all there is.
  await page.waitForFunction(
    (online) =>
      performance.getEntriesByType('resource').some((it) => it.name.includes('/sync/pull') && it.startTime > online),
    online,
    { polling: 250 },
  );
  if (salesInCloud() !== expected) throw new Error(`The cloud lacks ${expected - salesInCloud()} of the sales`);
  const pushes = (await requestsTo(page, '/sync/push')).filter(({ startTime }) => startTime > online);
  // The time ends when the till has committed something after the last push was answered, not at
  // the answer itself. Without any push the limit is NaN, which no statement passes, and the wait
  // runs out.
  const noted = await timeOfCommit(page, '', pushes.at(-1)?.responseEnd ?? Number.NaN);
  const what = `${size.backlog.toLocaleString('en')} sales pushed`;
  return [{ what, value: (noted - online) / 1000, unit: 's', target: 2, note: `${pushes.length} requests` }];
}
