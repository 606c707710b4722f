// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { setNetworkOnline } from './network.ts';
import { useNetworkStatus } from './use-network-status.ts';

const Status = () => (useNetworkStatus().isOnline ? 'online' : 'offline');

test('a brief drop is never shown; a longer one is, and the return at once', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers();
  const screen = document.createElement('div');
  act(() => createRoot(screen).render(<Status />));
  // Reports a change of the network, lets the given time pass and returns what the screen then
  // says.
  const shownAfter = (online: boolean, ms: number) => {
    act(() => setNetworkOnline(online));
    act(() => void vi.advanceTimersByTime(ms));
    return screen.textContent;
  };
  expect(shownAfter(false, 399)).toBe('online');
  expect(shownAfter(true, 0)).toBe('online');
  // The two drops last 798 ms together, yet nothing shows, because the return between them
  // cancelled the first wait. One more millisecond completes the 400.
  expect(shownAfter(false, 399)).toBe('online');
  expect(shownAfter(false, 1)).toBe('offline');
  expect(shownAfter(true, 0)).toBe('online');
});
