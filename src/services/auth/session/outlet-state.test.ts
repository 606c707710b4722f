/*
 * Checks two fallbacks of the outlet state: which outlet is restored when the remembered one is
 * not in the user's list, and what a sign-in gets when its sync never ends.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { secureStorage } from '#platform/secure-storage.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { authHooks } from '../hooks.ts';
import { restoreUserStoreState, runCriticalConvergence } from './outlet-state.ts';

useTestDatabase();
afterEach(() => vi.useRealTimers());

test('a remembered outlet that the user never opened gives way to one they did', async () => {
  resetDevice();
  await secureStorage.addStoreIdForUser('ama', 'adum');
  await secureStorage.setCurrentStoreIdForUser('ama', 'elsewhere');
  expect(await restoreUserStoreState('ama')).toMatchObject({ currentStoreId: 'adum', selectedStore: null });
  // The correction must be stored too, since requests read their outlet from there.
  expect(await secureStorage.getCurrentStoreIdForUser('ama')).toBe('adum');
});

test('a sync that hangs holds a sign-in up for 8 seconds at most', async () => {
  resetDevice();
  vi.useFakeTimers();
  authHooks.hang({ converge: () => new Promise(() => {}) });
  const convergence = runCriticalConvergence('adum', 'login');
  // Not awaited before this, as only the timeout can settle it. The async variant also lets the
  // network check finish, so the timer gets set.
  await vi.advanceTimersByTimeAsync(8000);
  expect((await convergence).offlineRecoveryMessage).toContain('Still finishing updates');
});
