/*
 * Follows one busy spell on a fake clock to see when waiting work gets its turn.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { useTestDatabase } from '#tests/database.ts';
import { getAppState } from './app-state.ts';
import { whenDatabaseRests } from './rest.ts';
import { withDbTransaction } from './transaction.ts';

useTestDatabase();
beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => vi.useRealTimers());

test('what can wait lets a screen read step by step, and a transaction end; called off, it never comes', async () => {
  let restedAt = 0;
  const isNever = vi.fn();
  whenDatabaseRests(() => (restedAt = Date.now()));
  whenDatabaseRests(isNever)();
  const reading = async () => {
    for (let step = 0; step < 5; step++) {
      await getAppState('step');
      await sleep(250);
    }
    await withDbTransaction(() => sleep(2000));
  };
  // Run together, as the sleeps end only when the clock is moved on.
  await Promise.all([reading(), vi.advanceTimersByTimeAsync(10_000)]);
  // Reads and transaction end at 3250 ms; the checks at 3300, 3400, 3500 and 3600 then make the
  // four quiet ones.
  expect(restedAt).toBeGreaterThan(3500);
  expect(restedAt).toBeLessThan(4000);
  expect(isNever).not.toHaveBeenCalled();
});
