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
  expect(await secureStorage.getCurrentStoreIdForUser('ama')).toBe('adum');
});

test.each([
  ['login', 8000],
  ['session-restore', 1000],
] as const)('a sync that hangs holds a %s up for %i ms at most', async (context, ms) => {
  resetDevice();
  vi.useFakeTimers();
  authHooks.hang({ converge: () => new Promise(() => {}) });
  const convergence = runCriticalConvergence('adum', context);
  await vi.advanceTimersByTimeAsync(ms);
  expect((await convergence).offlineRecoveryMessage).toContain('Still finishing updates');
});
