// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { FONT_PRESETS } from '#lib/font-presets.ts';
import { useAppSettingsStore } from '#state/app-settings-store.ts';
import { DisplaySection } from './display-section.tsx';

// React looks for this flag when `act` is used and warns without it.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
// Opening the font sheet starts loading the samples. This gives that code a `load` to call, which
// resolves with no faces.
Object.assign(document, { fonts: { load: async () => [] } });

test('each font says which device it suits and shows itself before it is chosen', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<DisplaySection />));
  await act(async () => document.querySelector<HTMLButtonElement>('[aria-label="Change font"]')!.click());

  expect(document.body.textContent).toContain('System (Fast) · Older computers');
  // The samples are the spans with an inline font family. The set drops duplicates, so two presets
  // showing the same family would make the count too small.
  const samples = [...document.querySelectorAll('span')].filter(({ style }) => style.fontFamily);
  expect(new Set(samples.map(({ style }) => style.fontFamily)).size).toBe(FONT_PRESETS.length);

  const plex = [...document.querySelectorAll('label')].find(({ textContent }) => textContent.includes('IBM Plex'));
  await act(async () => plex!.querySelector('input')!.click());
  expect(useAppSettingsStore.getState().fontPreset).toBe('plex');
  // Unmounts inside `act`, so that the cleanup of effects is done before the test ends.
  await act(async () => root.unmount());
});
