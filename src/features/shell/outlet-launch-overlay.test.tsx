// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { useAddress } from '#platform/navigation.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import {
  beginOutletLaunch,
  isOutletLaunchActive,
  outletLaunchSignal,
  setOutletLaunchMessage,
} from '#stores/outlet-launch-store.ts';
import { OutletLaunchOverlay } from './outlet-launch-overlay.tsx';

it('lets a slow download go on, gives up on a stalled one and leads back', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  useAuthStore.setState({ user: { id: 'u', username: 'akosua', role: 'cashier' } });
  act(() => createRoot(document.createElement('div')).render(<OutletLaunchOverlay />));
  act(() => beginOutletLaunch('adum'));
  const signal = outletLaunchSignal();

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
