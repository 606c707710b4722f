// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#lib/async.ts';
import { skippedResult } from '#services/outbox/cycle-result.ts';
import { clearDeviceSyncPause, noteDeviceSyncDenial } from '#services/outbox/device-pause.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { isSyncPaused } from '#services/outbox/sync-pause.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { registerBackgroundSync, unregisterBackgroundSync } from './page-triggers.ts';

/**
 * Stands in for the engine and records its arguments, so the tests count requests without a real
 * cycle.
 */
const runSyncCycle = vi.fn(async (trigger: string) => skippedResult(trigger, 'test'));

async function become(state: DocumentVisibilityState): Promise<void> {
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(state);
  document.dispatchEvent(new Event('visibilitychange'));
  await sleep(0);
}

beforeEach(async () => {
  // Fakes the poll's interval and the clock that throttling reads, and leaves `setTimeout` real.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  outboxHooks.hang({ loadEngine: async () => ({ runSyncCycle }) });
  await become('visible');
  useAuthStore.setState({ isAuthenticated: true });
  useSessionLockStore.getState().unlock();
  clearDeviceSyncPause();
  // Cleared after the page is made visible and before registering, so that counts start from zero.
  runSyncCycle.mockClear();
  registerBackgroundSync();
});

afterEach(() => {
  unregisterBackgroundSync();
  vi.useRealTimers();
});

test('a hidden tab rests, and syncs the moment it is shown again', async () => {
  await become('hidden');
  // Hidden twice on purpose: the second event must not pause again, because the return resumes
  // just once.
  await become('hidden');
  // Ten minutes are twenty polls of 30 seconds, and none of them may reach the engine.
  await vi.advanceTimersByTimeAsync(600_000);
  expect([isSyncPaused(), runSyncCycle.mock.calls]).toEqual([true, []]);
  await become('visible');
  expect([isSyncPaused(), runSyncCycle.mock.calls]).toEqual([false, [['manual', { userRequested: false }]]]);
});

test('a locked till does not sync on its return', async () => {
  // Being visible is not enough: `syncOnReturn` also asks whether the session is locked.
  useSessionLockStore.getState().lock();
  await become('visible');
  expect(runSyncCycle).not.toHaveBeenCalled();
});

test.each([
  ['an idle till', () => {}, 4],
  ['a device that the cloud has refused', () => noteDeviceSyncDenial('device_pending'), 0],
  ['the sign-in page', () => useAuthStore.setState({ isAuthenticated: false }), 0],
])('in two minutes, %s asks so often', async (_, arrange, cycles) => {
  arrange();
  // Polls fall at 30, 60, 90 and 120 seconds. The throttle of 29 seconds lets all four through.
  await vi.advanceTimersByTimeAsync(120_000);
  expect(runSyncCycle).toHaveBeenCalledTimes(cycles);
});
