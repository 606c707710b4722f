// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useAppSettingsStore } from '#stores/app-settings-store.ts';
import { DisplaySection } from './display-section.tsx';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

test('the choice of a font says which device it suits', async () => {
  useAppSettingsStore.setState({ fontPreset: 'system' });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<DisplaySection />));
  expect(document.querySelector('select')?.selectedOptions[0]?.text).toContain('Older computers');
  expect(document.body.textContent).toContain('Fastest startup');
  await act(async () => root.unmount());
});
