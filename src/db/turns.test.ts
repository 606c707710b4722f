/*
 * Checks how database turns are ordered, waited for and retried, by reading the moment at which
 * each piece of work runs. A fake clock starts at 0 before each test, so expected values are
 * elapsed milliseconds. The tests start turns, transactions or an exclusive writer and then move
 * the clock through `played`, without which sleeping work would never wake.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { useTestDatabase } from '#tests/database.ts';
import { setAppState } from './app-state.ts';
import { createDbBusyError } from './errors.ts';
import { withExclusiveDbAccess } from './exclusive.ts';
import { withDbTransaction } from './transaction.ts';
import { shouldDeferBackgroundSync, waitForDbTurnSlot, withDbTurn } from './turns.ts';
import { withUnbrickRetryBudget } from './unbrick.ts';

useTestDatabase();
beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => vi.useRealTimers());

/**
 * Moves the clock while `pending` runs and gives its result. The clock goes the full 60 s even
 * when the work ends sooner, so a second call in the same test starts at 60,000.
 */
async function played<T>(pending: Promise<T>): Promise<T> {
  return (await Promise.all([pending, vi.advanceTimersByTimeAsync(60_000)]))[0];
}

const now = async () => Date.now();

// All four queue before the first is admitted, so lane decides: bootstrap ends at 100, the two
// syncs at 200 and 300 in order of arrival, ui at 400.
test('turns run one at a time, by lane and then by arrival', async () => {
  const lanes = ['ui', 'sync', 'bootstrap', 'sync'] as const;
  const ends = lanes.map((lane) => withDbTurn(lane, 'test', () => sleep(100).then(now)));
  expect(await played(Promise.all(ends))).toEqual([400, 200, 100, 300]);
});

// The nested call passes its `turn` and runs at once, at 0. The ui call doesn't, so it is let in
// when its patience of 1000 ms ends. Sleeping 20,000 more brings the download to 21,000, when the
// second may start.
test('a download waits neither for itself nor keeps a sale waiting; a second download waits for it', async () => {
  const download = withDbTurn('bootstrap', 'first', async (turn) => {
    const nested = await withDbTurn('bootstrap', 'nested', now, { turn });
    const unaware = await withDbTurn('ui', 'devices', now);
    await sleep(20_000);
    await withDbTransaction((db) => setAppState('import', 'done', db));
    return [nested, unaware];
  });
  const second = withDbTurn('bootstrap', 'second', now);
  const sale = sleep(50).then(() => withDbTransaction(now));
  // True already before any turn is admitted, because waiting downloads count as well as running
  // ones.
  expect(shouldDeferBackgroundSync()).toBe(true);
  expect(await played(Promise.all([download, sale, second, waitForDbTurnSlot('ui')]))).toEqual([
    [0, 1000],
    50,
    21_000,
    false,
  ]);
  expect(shouldDeferBackgroundSync()).toBe(false);
});

// The polite turn gives up at 8000, but `played` leaves the clock at 60,000; the entry turn then
// waits its own 8000 and runs at 68,000.
test('behind a hung exclusive writer a turn fails after its wait, or frees the database when told to', async () => {
  void withExclusiveDbAccess(() => new Promise(() => {}));
  // Lets pending promise steps run, so that the writer has its access before the first turn looks.
  await vi.advanceTimersByTimeAsync(0);
  await played(expect(withDbTurn('ui', 'polite', now)).rejects.toThrow('database is locked'));
  expect(await played(withDbTurn('bootstrap', 'entry', now, { stealExclusiveOnTimeout: true }))).toBe(68_000);
});

type Retry = (work: () => Promise<never>) => Promise<never>;

// A turn waits 120 × attempt²: 120, 480, 1080. An unbrick doubles from 400: 400, 800, 1600. With a
// budget of 500 the second wait is cut from 800 to 100. A full disk isn't a busy error, so it gets
// one try.
test.each<[string, Retry, Error, number[]]>([
  ['a turn', (work) => withDbTurn('ui', 'test', work), createDbBusyError(), [0, 120, 600, 1680]],
  ['a turn on a full disk', (work) => withDbTurn('ui', 'test', work), new Error('quota exceeded'), [0]],
  ['an unbrick', (work) => withUnbrickRetryBudget('test', work), createDbBusyError(), [0, 400, 1200, 2800]],
  [
    'a short budget',
    (work) => withUnbrickRetryBudget('test', work, { budgetMs: 500 }),
    createDbBusyError(),
    [0, 400, 500],
  ],
])('failing work is tried at the stated times: %s', async (_, retry, error, times) => {
  const tried: number[] = [];
  const work = async () => {
    tried.push(Date.now());
    throw error;
  };
  await played(expect(retry(work)).rejects.toBe(error));
  expect(tried).toEqual(times);
});
