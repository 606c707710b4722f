/*
 * Runs a foreground sync, reports an event one second later, and counts the cycles that follow.
 * Fake timers carry the clock through the throttle window, and a mock engine hung on the outbox
 * hooks does the counting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { skippedResult } from '#services/outbox/cycle-result.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { syncForEvent } from './sync-for-event.ts';

const runSyncCycle = vi.fn(async (trigger: string) => skippedResult(trigger, 'test'));

beforeEach(() => {
  vi.useFakeTimers();
  outboxHooks.hang({ loadEngine: async () => ({ runSyncCycle }) });
});

afterEach(() => vi.useRealTimers());

test.each([
  ['a change right after a sync is fetched by one of its own', [], 1],
  ['unless another sync has begun since', [3000], 1],
  ['and a burst of changes by one', ['event', 'event'], 1],
])('%s', async (_, later, cycles) => {
  await triggerForegroundSync();
  runSyncCycle.mockClear();
  await vi.advanceTimersByTimeAsync(1000);
  await syncForEvent();
  expect(runSyncCycle).not.toHaveBeenCalled();
  for (const step of later) {
    // With 3000 the new cycle starts at 4 s, so the follow-up due at 6 s is still throttled.
    if (step === 'event') await syncForEvent();
    else await vi.advanceTimersByTimeAsync(Number(step)).then(() => triggerForegroundSync());
  }
  await vi.advanceTimersByTimeAsync(60_000);
  expect(runSyncCycle).toHaveBeenCalledTimes(cycles);
});
