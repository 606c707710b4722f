/*
 * Checks how stored settings of older versions are brought up to date, and how text size steps are
 * bounded and written to storage.
 */
import { expect, test } from 'vitest';
import { resolveTypeScale } from '#lib/text-size.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { useAppSettingsStore } from './app-settings-store.ts';

const KEY = 'app-settings-storage';

// In the row with overrides, -5 is held to -2, the string '2' is dropped and 1.5 becomes 2. A
// record of version 10 skips migrate, so its font stays as stored.
test.each([
  [1, { autoLogoutMinutes: 10 }, { autoLogoutMinutes: 30 }],
  [1, { autoLogoutMinutes: 15 }, { autoLogoutMinutes: 15 }],
  [9, { autoLogoutMinutes: 10 }, { autoLogoutMinutes: 10 }],
  [3, { fontPreset: 'inter' }, { fontPreset: 'jakarta' }],
  [9, { fontPreset: 'gothic' }, { fontPreset: 'jakarta' }],
  [10, { fontPreset: 'gothic' }, { fontPreset: 'gothic' }],
  [4, { textSizePreset: 'huge' }, { textSizePreset: 'comfortable' }],
  [9, { textSizeOverrides: { sm: -5, md: '2', lg: 1.5 } }, { textSizeOverrides: { sm: -2, lg: 2 } }],
  [8, { sidebarCollapsed: false }, { sidebarCollapsed: true }],
  [8, 'broken', { autoLogoutMinutes: 30, fontPreset: 'jakarta' }],
])('a record of version %i holding %j', async (version, state, expected) => {
  keyValueStorage.setItem(KEY, JSON.stringify({ state, version }));
  await useAppSettingsStore.persist.rehydrate();
  expect(useAppSettingsStore.getState()).toEqual(expect.objectContaining(expected));
});

test('fine tuning is bounded, and goes with the preset it was made for', () => {
  const { setTextSizePreset, setTextSizeOverride } = useAppSettingsStore.getState();
  // Reads the written record and not the store's memory, so it also proves that the setters
  // persist.
  const scale = () => {
    const { state } = JSON.parse(keyValueStorage.getItem(KEY)!);
    return resolveTypeScale(state.textSizePreset, state.textSizeOverrides);
  };
  setTextSizePreset('compact');
  setTextSizeOverride('sm', -3);
  // The step of -3 is held to -2: sm is 0.875 × 14.4 = 12.6, less 2 is 10.6.
  expect(scale()).toEqual({ sm: 10.6, md: 14.4, lg: 18, xl: 25.2 });
  setTextSizePreset('huge');
  expect(scale()).toEqual({ sm: 24.5, md: 28, lg: 35, xl: 49 });
});
