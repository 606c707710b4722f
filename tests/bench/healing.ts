// What the healers cost a cashier: they run at the end of every cycle, on the one connection that a sale needs too.
import { type Figure, ofTries } from './report.ts';
import type { Rig } from './rig.ts';
import { untilQuiet } from './stopwatch.ts';

const CYCLES = 7;
/** The first statement of a pass. */
const PASS_BEGINS = 'UPDATE transactions SET synced = 1\n  WHERE synced = 0 AND upload_intent = 0';

/** A sale waits for the statement, or the transaction, that has the database when it asks. */
function longestHold(since: number) {
  let longest = { ms: 0, text: '' };
  let begunAt: number | null = null;
  for (const { text, sentAt, answeredAt = sentAt } of probe.statements.filter(({ sentAt }) => sentAt > since)) {
    if (text === 'begin') begunAt = sentAt;
    const ms = answeredAt - (begunAt ?? sentAt);
    if (ms > longest.ms) longest = { ms, text };
    if (text === 'commit' || text === 'rollback') begunAt = null;
  }
  return longest;
}

export async function quietCycles({ page }: Rig): Promise<Figure[]> {
  const holds = [];
  for (let cycle = 0; cycle <= CYCLES; cycle++) {
    await untilQuiet(page);
    const since = await page.evaluate(() => {
      const now = performance.now();
      document.dispatchEvent(new Event('visibilitychange'));
      return now;
    });
    await page.waitForFunction(
      ({ since, sql }) => probe.statements.some(({ text, sentAt }) => sentAt > since && text.startsWith(sql)),
      { since, sql: PASS_BEGINS },
    );
    await untilQuiet(page);
    // The first may still have the last sale's stock to compare.
    if (cycle > 0) holds.push(await page.evaluate(longestHold, since));
  }
  const times = holds.map(({ ms }) => ms);
  const figure = ofTries('Quiet cycle, longest delay to a sale', times, 50);
  const culprit = holds.find(({ ms }) => ms === figure.value)?.text.replaceAll(/\s+/g, ' ');
  return [{ ...figure, note: `${figure.note}; ${culprit?.slice(0, 40)}` }];
}
