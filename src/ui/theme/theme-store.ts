import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { persistStorage } from '#platform/storage.ts';

export type ThemeMode = 'light' | 'dark';

interface ThemeState {
  mode: ThemeMode;
  setMode(mode: ThemeMode): void;
  toggleTheme(): void;
}

/** Chosen per device; the operating system's own dark setting has no say. The colours are in tokens.css. */
export const useThemeStore = create<ThemeState>()(
  persist(
    (set, get) => ({
      mode: 'light',
      setMode: (mode) => set({ mode }),
      toggleTheme: () => set({ mode: get().mode === 'light' ? 'dark' : 'light' }),
    }),
    { name: 'theme-storage', storage: persistStorage<{ mode: ThemeMode }>(), partialize: ({ mode }) => ({ mode }) },
  ),
);

/** Paints the page in the stored theme, now and after every change. */
export function followTheme(): void {
  const paint = ({ mode }: ThemeState) => {
    document.documentElement.dataset.theme = mode === 'dark' ? 'dark' : 'light';
  };
  paint(useThemeStore.getState());
  useThemeStore.subscribe(paint);
}
