/*
 * Keeps the app settings in a zustand store and writes the lasting ones to storage under one key.
 * On loading, a record of another version goes through migrate first, and merge then lays the
 * result over the current state. On each change partialize picks what is written. Both ways pass
 * through storedFields, so the keys of DEFAULTS decide what lasts.
 */
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { DEFAULT_FONT_PRESET, type FontPresetId, isFontPresetId } from '#lib/font-ids.ts';
import {
  DEFAULT_TEXT_SIZE_PRESET,
  isTextSizePresetId,
  normalizeOverrides,
  type TextSizeOverrides,
  type TextSizePresetId,
  type TypeRole,
} from '#lib/text-size.ts';
import { isRecord } from '#lib/values.ts';
import { persistStorage } from '#platform/storage.ts';

interface StoredSettings {
  autoLogoutMinutes: number;
  forceMobileMode: boolean;
  showNavSubtitles: boolean;
  fontPreset: FontPresetId;
  textSizePreset: TextSizePresetId;
  textSizeOverrides: TextSizeOverrides;
}

/**
 * sidebarCollapsed is here and not in StoredSettings, so it is not written and starts as true
 * after each load.
 */
interface AppSettings extends StoredSettings {
  sidebarCollapsed: boolean;
  setAutoLogoutMinutes(minutes: number): void;
  setForceMobileMode(on: boolean): void;
  toggleForceMobileMode(): void;
  setShowNavSubtitles(on: boolean): void;
  toggleNavSubtitles(): void;
  setSidebarCollapsed(on: boolean): void;
  toggleSidebarCollapsed(): void;
  setFontPreset(id: FontPresetId): void;
  setTextSizePreset(id: TextSizePresetId): void;
  setTextSizeOverride(role: TypeRole, step: number): void;
  clearTextSizeOverrides(): void;
}

/**
 * A new lasting setting needs its default here: storedFields ignores names that are not among
 * these keys.
 */
const DEFAULTS: StoredSettings = {
  autoLogoutMinutes: 30,
  forceMobileMode: false,
  showNavSubtitles: false,
  fontPreset: DEFAULT_FONT_PRESET,
  textSizePreset: DEFAULT_TEXT_SIZE_PRESET,
  textSizeOverrides: {},
};

/** The lasting fields of `source` and no others, with defaults for those it lacks. */
function storedFields(source: unknown): StoredSettings {
  // A missing or broken record, such as a plain string, counts as empty and yields the defaults.
  const given = isRecord(source) ? source : {};
  // Drops null and undefined but keeps false and 0, so a stored forceMobileMode of false survives.
  // Types are not checked here.
  const fields = Object.keys(DEFAULTS).filter((name) => given[name] != null);
  return { ...DEFAULTS, ...Object.fromEntries(fields.map((name) => [name, given[name]])) };
}

/**
 * May change settings in place, because storedFields returns a new object and DEFAULTS stays
 * untouched.
 */
function migrate(stored: unknown, version: number): StoredSettings {
  const settings = storedFields(stored);
  // Ten minutes was the first default, not somebody's choice.
  if (version < 2 && settings.autoLogoutMinutes === 10) settings.autoLogoutMinutes = DEFAULTS.autoLogoutMinutes;
  // Before version 4 even a valid font gives way to the default; from then on only an unknown one
  // does.
  if (version < 4 || !isFontPresetId(settings.fontPreset)) settings.fontPreset = DEFAULTS.fontPreset;
  if (version < 5 || !isTextSizePresetId(settings.textSizePreset)) settings.textSizePreset = DEFAULTS.textSizePreset;
  return { ...settings, textSizeOverrides: normalizeOverrides(settings.textSizeOverrides) };
}

/** The preferences of this device: never synced, and kept through sign-outs. */
export const useAppSettingsStore = create<AppSettings>()(
  persist<AppSettings, [], [], StoredSettings>(
    (set, get) => ({
      ...DEFAULTS,
      sidebarCollapsed: true,
      setAutoLogoutMinutes: (autoLogoutMinutes) => set({ autoLogoutMinutes }),
      setForceMobileMode: (forceMobileMode) => set({ forceMobileMode }),
      toggleForceMobileMode: () => set({ forceMobileMode: !get().forceMobileMode }),
      setShowNavSubtitles: (showNavSubtitles) => set({ showNavSubtitles }),
      toggleNavSubtitles: () => set({ showNavSubtitles: !get().showNavSubtitles }),
      setSidebarCollapsed: (sidebarCollapsed) => set({ sidebarCollapsed }),
      toggleSidebarCollapsed: () => set({ sidebarCollapsed: !get().sidebarCollapsed }),
      setFontPreset: (fontPreset) => set({ fontPreset }),
      // Steps belong to the preset they were made for, so they go in the same update.
      setTextSizePreset: (textSizePreset) => set({ textSizePreset, textSizeOverrides: {} }),
      // Lays the new step over those of the other roles and normalizes them together, which bounds
      // it: -3 is kept as -2.
      setTextSizeOverride: (role, step) =>
        set({ textSizeOverrides: normalizeOverrides({ ...get().textSizeOverrides, [role]: step }) }),
      clearTextSizeOverrides: () => set({ textSizeOverrides: {} }),
    }),
    {
      name: 'app-settings-storage',
      version: 10,
      storage: persistStorage<StoredSettings>(),
      partialize: storedFields,
      migrate,
      // Runs for records of the current version too, which migrate never sees. The functions and
      // sidebarCollapsed come from current.
      merge: (stored, current) => ({ ...current, ...storedFields(stored) }),
    },
  ),
);
