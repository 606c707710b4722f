// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useShortcut } from './use-shortcut.ts';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

function Till({ onContinue }: { onContinue(): void }) {
  useShortcut('primaryContinue', onContinue);
  return null;
}

test.each([
  ['pp', 1],
  ['rice', 0],
  ['bell', 0],
])('Enter behind “%s” continues %i times', async (letters, times) => {
  const onContinue = vi.fn();
  const root = createRoot(document.body);
  await act(async () => root.render(<Till onContinue={onContinue} />));
  onTestFinished(() => act(async () => root.unmount()));
  for (const key of [...letters, 'Enter']) {
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  }
  expect(onContinue).toHaveBeenCalledTimes(times);
});
