// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useToastStore } from '#platform/toast.ts';
import { useAppSettingsStore } from '#state/app-settings-store.ts';
import { TextSizeSettingsModal } from './text-size-settings-modal.tsx';

// React reads this global flag to learn that the environment supports `act`. Without it, the
// updates below would log warnings.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

const find = (selector: string) => document.querySelector<HTMLButtonElement>(selector);
const press = (selector: string) => act(async () => find(selector)!.click());
const overrides = () => useAppSettingsStore.getState().textSizeOverrides;

test('single sizes step to their limit, and choosing the same preset again clears them', async () => {
  // One press takes `sm` from 1 to 2, where its button is disabled, and `xl` from -1 to 0, which
  // drops the key instead of storing a 0.
  useAppSettingsStore.setState({ textSizePreset: 'large', textSizeOverrides: { sm: 1, xl: -1 } });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<TextSizeSettingsModal visible onClose={() => {}} />));

  const larger = '[aria-label="Increase Small (labels)"]';
  await press(larger);
  await press('[aria-label="Increase Extra (prices)"]');
  expect([overrides(), find(larger)?.disabled]).toEqual([{ sm: 2 }, true]);

  // The checked radio is the current preset, so only its click handler can report the press.
  // Afterwards `find(larger)` is null because the fine tuning has closed.
  await press('input:checked');
  expect([overrides(), find(larger), useToastStore.getState().message]).toEqual([{}, null, 'Text size: Large']);
  await act(async () => root.unmount());
});
