/*
 * Checks how a leading mark sets a toast's type, and that a new toast restarts the clock. Fake
 * timers make the waiting exact.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { showToast } from './offered.ts';
import { showErrorToast, useToastStore } from './toast.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test.each([
  ['✓ Saved', 'success', 'Saved'],
  ['⚠️ Low paper', 'warning', 'Low paper'],
  ['Queued ✓', 'info', 'Queued ✓'],
])('%s', (text, type, message) => {
  showToast(text);
  expect(useToastStore.getState()).toMatchObject({ visible: true, type, message });
});

test('a toast gets its whole time, however soon it follows another', () => {
  showToast('Saved');
  vi.advanceTimersByTime(2900);
  showErrorToast('Could not print', { duration: 'long' });
  // The first toast's timer was due at 3000 ms, within this wait. The second began at 2900 ms and
  // must last until 7900 ms.
  vi.advanceTimersByTime(4999);
  expect(useToastStore.getState().visible).toBe(true);
  vi.advanceTimersByTime(1);
  expect(useToastStore.getState().visible).toBe(false);
});
