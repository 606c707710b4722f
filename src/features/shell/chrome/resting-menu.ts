import { create } from 'zustand';
import { keyValueStorage } from '#platform/storage.ts';

const WIDE_KEY = 'pos-side-navigation-wide';

interface RestingMenu {
  wide: boolean;
  /** What was folded out or in by hand, by the option's key. */
  folds: Record<string, boolean>;
  toggleWide(): void;
  fold(key: string, open: boolean): void;
}

/** The tabs and the outlet's other pages each draw the menu. What is done to one of them shows in both. */
export const useRestingMenu = create<RestingMenu>((set, get) => ({
  wide: keyValueStorage.getItem(WIDE_KEY) === '1',
  folds: {},
  toggleWide() {
    const wide = !get().wide;
    set({ wide });
    keyValueStorage.setItem(WIDE_KEY, wide ? '1' : '0');
  },
  fold: (key, open) => set(({ folds }) => ({ folds: { ...folds, [key]: open } })),
}));

/** Not part of the state above, since nothing is drawn anew for it. */
export const restingPlace = { scrollTop: 0 };
