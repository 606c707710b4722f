// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { openQuickFixAssistant } from '#state/quick-fix-store.ts';
import { Modal } from '#ui/index.ts';
import { QuickFixAssistant } from './quick-fix-assistant.tsx';

test('an assistant that nobody asked for waits until the payment is over', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers();
  const root = createRoot(document.createElement('div'));
  // Renders into the same root each time, so the assistant keeps its state and only sees the
  // payment open or close.
  async function isShownWhile({ paying }: { paying: boolean }) {
    act(() =>
      root.render(
        <>
          <Modal visible={paying} onClose={() => {}} aria-label="Payment" />
          <QuickFixAssistant />
        </>,
      ),
    );
    // Moves the fake clock on by a second, so that a wait based on timers can end before the text
    // is read.
    await act(() => vi.advanceTimersByTimeAsync(1000));
    return document.body.textContent?.includes('Quick Fix Assistant');
  }
  // `auto` is what makes it wait: an assistant opened by hand would show at once.
  openQuickFixAssistant('update_app', { auto: true });
  expect(await isShownWhile({ paying: true })).toBe(false);
  expect(await isShownWhile({ paying: false })).toBe(true);
  act(() => root.unmount());
  vi.useRealTimers();
});
