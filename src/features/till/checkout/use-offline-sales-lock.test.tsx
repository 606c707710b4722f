// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isOfflineSalesBlocked } from '#services/auth/session/offline-read-only.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';
import { resetDevice } from '#tests/device.ts';
import { useOfflineSalesLock } from './use-offline-sales-lock.ts';

// With `spy` the module keeps its real functions, so the messages below are the real ones. Only
// `isOfflineSalesBlocked` gets an answer from the test.
vi.mock('#services/auth/session/offline-read-only.ts', { spy: true });
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

const frames: ReturnType<typeof useOfflineSalesLock>[] = [];
/**
 * Keeps the result of each render, and `void` makes the component draw nothing. The last frame is
 * what a screen would see now.
 */
const Lock = () => void frames.push(useOfflineSalesLock());

test('a lock that can’t be read blocks selling, until the end of a sync lifts it', async () => {
  resetDevice().setOnline(false);
  const check = vi.mocked(isOfflineSalesBlocked).mockRejectedValue(new Error('Database is busy'));
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(() => root.unmount()));

  // The first check runs on mount and is rejected, so this frame comes from the catch branch:
  // locked, with the message for an unknown connection.
  await act(async () => root.render(<Lock />));
  expect(frames.at(-1)).toMatchObject({
    salesBlocked: true,
    blockMessage: 'Welcome back — your device is catching up.',
  });
  expect(frames.at(-1)?.guardSell()).toBe(false);

  check.mockResolvedValue(true);
  // False means that a sync has ended. The hook then checks at once, and the test needn't wait for
  // the timer.
  await act(async () => syncEvents.emit(false));
  expect(frames.at(-1)?.blockMessage).toBe('Been offline a while — view only. Reconnect to sync and resume.');

  check.mockResolvedValue(false);
  await act(async () => syncEvents.emit(false));
  expect(frames.at(-1)?.guardSell()).toBe(true);
});
