// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, test, vi } from 'vitest';
import { withDbTurn } from '#db/turns.ts';
import { useAddress } from '#platform/navigation.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  beginOutletLaunch,
  isOutletLaunchActive,
  outletLaunchSignal,
  setOutletLaunchMessage,
} from '#state/outlet-launch-store.ts';
import { OutletLaunchOverlay } from './outlet-launch-overlay.tsx';

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers();
  useAuthStore.setState({ user: { id: 'u', username: 'akosua', role: 'cashier' } });
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<OutletLaunchOverlay />));
  // After the overlay is mounted and under fake timers, so that the overlay's interval is one the
  // tests can move.
  act(() => beginOutletLaunch('adum'));
  // Vitest runs the returned function after each test. The unmount comes first, while the fake
  // clock that owns the interval is still in place.
  return () => {
    act(() => root.unmount());
    vi.useRealTimers();
  };
});

test('waits for a large shop that is saved in silence, and offers a way out meanwhile', async () => {
  const signal = outletLaunchSignal();
  // Keeps the database turn busy until it is resolved below.
  const saved = Promise.withResolvers<void>();
  const entry = withDbTurn('bootstrap', 'outlet-entry', () => saved.promise);
  act(() => setOutletLaunchMessage('Almost there…'));

  // Nine ticks of 20 seconds make 180 seconds of silence, below the limit of ten minutes, so the
  // busy database only brings up Cancel.
  await act(() => vi.advanceTimersByTimeAsync(3 * 60_000));
  expect([signal?.aborted, document.body.textContent]).toEqual([false, 'Almost there…Cancel']);

  // Ten minutes in all: the 30th tick reaches the limit and fails the launch though the turn is
  // still busy.
  await act(() => vi.advanceTimersByTimeAsync(7 * 60_000));
  expect(signal?.aborted).toBe(true);
  saved.resolve();
  await entry;
});

test('lets a slow download go on, gives up on a stalled one and leads back', () => {
  const signal = outletLaunchSignal();

  // 57 seconds altogether, but each message starts the 20 seconds anew.
  for (let step = 0; step < 3; step++) {
    act(() => void vi.advanceTimersByTime(19_000));
    act(() => setOutletLaunchMessage('Downloading…'));
  }
  expect([signal?.aborted, document.body.textContent]).toEqual([false, 'Downloading…']);

  act(() => void vi.advanceTimersByTime(20_000));
  expect([signal?.aborted, document.body.textContent]).toEqual([true, expect.stringContaining('took too long')]);

  act(() => document.querySelector('button')?.click());
  expect([isOutletLaunchActive(), useAddress.getState().pathname]).toEqual([false, '/store-selection']);
});
