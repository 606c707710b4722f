/*
 * Keeps a chosen fulfilment mode for each outlet id and saves the choices across restarts. An
 * outlet that was never set has no entry, so looking it up gives undefined.
 */
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { asRecord } from '#lib/values.ts';
import { persistStorage } from '#platform/storage.ts';

export type FulfilmentMode = 'tickets' | 'assignment';

export const isFulfilmentMode = (value: unknown): value is FulfilmentMode =>
  value === 'tickets' || value === 'assignment';

interface FulfilmentModeState {
  overridesByStoreId: Record<string, FulfilmentMode>;
  setOverride(storeId: string, mode: FulfilmentMode): void;
}

/** How each outlet's order desk runs on this device. It is not synced. */
export const useFulfilmentModeStore = create<FulfilmentModeState>()(
  persist(
    (set) => ({
      overridesByStoreId: {},
      setOverride: (storeId, mode) =>
        set(({ overridesByStoreId }) => ({ overridesByStoreId: { ...overridesByStoreId, [storeId]: mode } })),
    }),
    {
      name: 'fulfilment-mode-storage',
      storage: persistStorage(),
      partialize: ({ overridesByStoreId }) => ({ overridesByStoreId }),
      // Checks saved entries one by one, so a mode that is no longer known costs only its own
      // outlet: { a: 'tickets', b: 'x' } comes back as { a: 'tickets' }. The setter comes from the
      // fresh state.
      merge(saved, state) {
        const entries = Object.entries(asRecord(asRecord(saved).overridesByStoreId));
        const valid = entries.flatMap(([storeId, mode]) => (isFulfilmentMode(mode) ? [[storeId, mode] as const] : []));
        return { ...state, overridesByStoreId: Object.fromEntries(valid) };
      },
    },
  ),
);
