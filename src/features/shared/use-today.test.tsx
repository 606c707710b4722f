// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MINUTE_MS } from '#lib/time.ts';
import { useToday } from './use-today.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const Today = () => useToday('Africa/Nairobi');

test("a phone that slept through the outlet's midnight wakes on the new day", () => {
  // 16:00 UTC is 19:00 in Nairobi, three hours ahead, so the day there is still the 17th.
  vi.useFakeTimers({ now: Date.parse('2025-03-17T16:00:00Z') });
  const host = document.createElement('div');
  const root = createRoot(host);
  onTestFinished(() => {
    act(() => root.unmount());
    vi.useRealTimers();
  });
  act(() => root.render(<Today />));
  expect(host.textContent).toBe('2025-03-17');

  // Setting the clock fires no timer, as in a sleep. 21:30 UTC is 00:30 on the 18th in Nairobi,
  // and the minute advanced next lets the hook's interval look again.
  vi.setSystemTime(Date.parse('2025-03-17T21:30:00Z'));
  act(() => void vi.advanceTimersByTime(MINUTE_MS));
  expect(host.textContent).toBe('2025-03-18');
});
