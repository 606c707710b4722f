/*
 * Keeps the user's choices about the merchant menu in a store that is saved on the device, and
 * works out which menu those choices lead to. The store holds the raw preference, null until one
 * is set. resolveMerchantChromeMode weighs it against the number of outlets without changing it.
 */
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { persistStorage } from '#platform/storage.ts';

type MenuMode = 'full' | 'simple';

/**
 * The part that is saved. A change of its shape needs a higher version and a step in migrate.
 */
interface Preferences {
  railCollapsed: boolean;
  menuModePreference: MenuMode | null;
}

interface MerchantShellState extends Preferences {
  setRailCollapsed(value: boolean): void;
  toggleRailCollapsed(): void;
  setMenuModePreference(value: MenuMode | null): void;
}

export const useMerchantShellStore = create<MerchantShellState>()(
  persist(
    (set) => ({
      railCollapsed: false,
      menuModePreference: null,
      setRailCollapsed: (railCollapsed) => set({ railCollapsed }),
      // Reads the current state inside set, so two quick toggles cancel out.
      toggleRailCollapsed: () => set((state) => ({ railCollapsed: !state.railCollapsed })),
      setMenuModePreference: (menuModePreference) => set({ menuModePreference }),
    }),
    {
      name: 'merchant-shell-nav',
      version: 1,
      storage: persistStorage<Preferences>(),
      // Saves the two values and leaves the setters out.
      partialize: ({ railCollapsed, menuModePreference }) => ({ railCollapsed, menuModePreference }),
      // Runs when the saved version differs from the current one. A 'full' saved at version 0
      // becomes 'simple', while a 'full' saved at version 1 stays.
      migrate(stored, version): Preferences {
        const old = stored as Preferences;
        return version < 1 && old?.menuModePreference === 'full' ? { ...old, menuModePreference: 'simple' } : old;
      },
    },
  ),
);

/** Without an outlet there is nothing for the full menu to manage. */
export function resolveMerchantChromeMode({ outletCount, preference }: { outletCount: number; preference: unknown }) {
  // Null and unknown values count as 'simple'.
  const resolvedPreference: MenuMode = preference === 'full' ? 'full' : 'simple';
  // With 0 outlets and 'full', the mode is 'simple', the resolved preference stays 'full', and
  // forcedSimpleByEmpty is true.
  const hasOutlets = outletCount >= 1;
  return {
    effectiveMode: hasOutlets ? resolvedPreference : 'simple',
    resolvedPreference,
    forcedSimpleByEmpty: !hasOutlets && resolvedPreference === 'full',
  };
}
