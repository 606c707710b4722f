/*
 * Plays the first day of a month against the simulated cloud and checks whether the owner learns
 * of missing bags. The keeper sends recounts, two days go by, and then the shrinkage report and
 * the owner's messages are read; either may carry the news.
 */
import { expect, test } from 'vitest';
import { HOUR_MS, toIso } from '#lib/time.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { cashier, cloud, pass, readBy, signInKeeper, stock } from '#tests/adum.ts';
import { DEMO_BUSINESS } from '#tests/cloud.ts';
import { movement, RICE } from '../testing/operations.ts';

/** Last month's losses were read on the first morning. Each count: hours since midnight, and how much it has missed. */
test.each<[string, hours: number[], missed: number[], boolean]>([
  ['in the afternoon', [14], [50], true],
  ['in the afternoon, and were there as they were typed anew', [14, 14.5], [50, 0], true],
  ['in the afternoon, three in all, and typed anew', [14, 14.5], [3, 0], false],
  ['by a count that is said to have begun before midnight', [-0.4, 0.4], [0, 50], true],
  ['by one that is said so only afterwards', [0.4, -0.4], [50, 0], true],
])('who reads of bags that are missed on the first of a month, %s', async (_, hours, missed, expected) => {
  const now = new Date(cloud.cloud.now());
  // In December the month 12 rolls over to January of the next year.
  const midnight = Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1, 1);
  // The clock stops at 15:00, after the latest count of 14:30. An hour of -0.4 dates a count 24
  // minutes before midnight, in the month before, though it is sent only now.
  await pass((midnight - now.getTime()) / HOUR_MS + 15);
  const keeper = await signInKeeper();
  const [held, reference_id] = [await stock(), crypto.randomUUID()];
  for (const [index, hour] of hours.entries()) {
    const at = toIso(midnight + hour * HOUR_MS);
    // It is measured from the stock held at the start, while the change below goes by the current
    // stock. For 50 and then 0 missed, the changes are -50 and +50.
    const counted_quantity = held - Number(missed[index]);
    const metadata = { counted_quantity, counted_at: at };
    const change = counted_quantity - (await stock());
    await keeper.push(
      movement(change, { reference_type: 'count', reference_id, reason: 'recount', timestamp: at, metadata }),
    );
  }
  // A day at a time, with a push from the till after each.
  for (const _ of [1, 2]) {
    await pass(24);
    await cashier.push();
  }
  const owner = await cloud.signIn('abena');
  const { rows } = await owner.succeed('GET', `/merchants/${DEMO_BUSINESS.id}/reports/shrinkage/data`);
  const { name } = await cloud.row('products', RICE);
  const lost = sumBy(rows, ({ product, quantity }: JsonRecord) => (product === name ? Number(quantity) : 0));
  const told = (await readBy(owner)).some((body) => body.includes(name) || body.includes('lost goods'));
  expect(lost > 0 || told).toBe(expected);
});
