// @vitest-environment happy-dom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MINUTE_MS } from '#lib/time.ts';
import { DutyDayBar } from './duty-day-bar.tsx';

// React expects this flag before `act` is used, and warns without it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const host = document.createElement('div');
const root = createRoot(host);
/**
 * `act` flushes effects, so the bar's interval already runs when `render` returns.
 */
const render = (bar: ReactNode) => act(() => root.render(bar));

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2025-03-17T16:02:00Z') }));
// Unmounting comes first, so the bar clears its interval while the fake timers that made it are
// still in place.
afterEach(() => {
  render(null);
  vi.useRealTimers();
});

const ended = {
  session: null,
  undoable: { checkout_at: '2025-03-17T16:00:00Z' },
  canPunch: true,
  identity: { first_name: 'Yaw' },
  onStartDay: vi.fn(),
  onCheckout: vi.fn(),
  onUndo: vi.fn(),
  onConfirmEndDay: vi.fn(),
};

/**
 * An icon button has no text of its own to read, so the label goes before the text.
 */
const buttons = () =>
  [...host.querySelectorAll('button')].map((each) => each.getAttribute('aria-label') ?? each.textContent);

// The day ended at 16:00 and the clock starts at 16:02. One minute on, at 16:03, two minutes are
// left, so the window closes at 16:05; three more minutes pass that end.
test('the undo counts down, and its end is told once', () => {
  const onUndoWindowEnd = vi.fn();
  render(<DutyDayBar {...ended} onUndoWindowEnd={onUndoWindowEnd} />);
  act(() => void vi.advanceTimersByTime(MINUTE_MS));
  expect(host.textContent).toContain('0:02:00');
  expect(buttons()).toEqual(['Undo end day', 'End day now']);
  act(() => void vi.advanceTimersByTime(3 * MINUTE_MS));
  expect(buttons()).toEqual(['Start day']);
  expect(onUndoWindowEnd).toHaveBeenCalledOnce();
});

test('a day begun anew hides the undo of the one before', () => {
  render(<DutyDayBar {...ended} session={{ status: 'open', checkin_at: '2025-03-17T16:01:00Z' }} />);
  expect(buttons()).toEqual(['End day']);
  expect(host.querySelector('[role=img]')?.getAttribute('aria-label')).toBe('Yaw, On the day, started at 16:01');
});
