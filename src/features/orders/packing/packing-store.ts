// Shared by the list and by a page that has the screen to itself. The ticks outlast a restart.

import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { toggled } from '#lib/values.ts';
import { persistStorage } from '#platform/storage.ts';
import {
  getPackingChecklistKey,
  type PackingChecklist,
  type PackingPage,
  type PackingStatusKey,
  type TickedQuantities,
  tickKeysOf,
} from '#services/sales/fulfillment/packing/pages.ts';

/**
 * Used whole as the storage name. Changing it would leave the ticks already stored on a device
 * unread.
 */
const PACKING_CHECKLIST_STORAGE_PREFIX = 'order-report-packing-checklist';
const PACKING_DEFAULT_STATUSES: readonly PackingStatusKey[] = ['packing'];

export const PACKING_LIST_DATE_PRESETS = ['all', 'today', 'thisWeek', 'thisMonth', 'lastMonth'] as const;

export const PACKING_LIST_PROGRESS_CHIPS = [
  { id: 'all', label: 'All' },
  { id: 'in_progress', label: 'In progress' },
  { id: 'ready', label: 'Ready' },
] as const;

/**
 * The two tick maps share their keys, and setTicks writes and clears them together. The other
 * fields are the list's filters.
 */
interface PackingState {
  statuses: readonly PackingStatusKey[];
  preset: (typeof PACKING_LIST_DATE_PRESETS)[number];
  progress: (typeof PACKING_LIST_PROGRESS_CHIPS)[number]['id'];
  search: string;
  checklist: PackingChecklist;
  tickedQuantities: TickedQuantities;
}

export const usePackingStore = create<PackingState>()(
  persist(
    (): PackingState => ({
      statuses: PACKING_DEFAULT_STATUSES,
      preset: 'all',
      progress: 'all',
      search: '',
      checklist: {},
      tickedQuantities: {},
    }),
    {
      name: PACKING_CHECKLIST_STORAGE_PREFIX,
      storage: persistStorage(),
      // Only the ticks are stored. The filters and the search start from the defaults above after
      // a restart.
      partialize: ({ checklist, tickedQuantities }) => ({ checklist, tickedQuantities }),
    },
  ),
);

export const togglePackingStatusFilter = (keys: readonly PackingStatusKey[], key: PackingStatusKey) =>
  toggled(keys, key);

/**
 * Ticks or clears the given items in one store update. Both maps are copied first, because the
 * stored ones must not be changed in place: subscribers notice a change by the new reference.
 */
export function setTicks(page: PackingPage, items: PackingPage['aggregatedItems'], ticked: boolean): void {
  const stored = usePackingStore.getState();
  const checklist: Record<string, boolean> = { ...stored.checklist };
  const tickedQuantities: Record<string, number> = { ...stored.tickedQuantities };
  for (const { key, quantity } of items) {
    // Every key that tickKeysOf gives for the item is cleared, even when ticking, so that an item
    // ends up with one tick at most.
    for (const tick of tickKeysOf(page, key)) {
      delete checklist[tick];
      delete tickedQuantities[tick];
    }
    if (!ticked) continue;
    const tick = getPackingChecklistKey(page.id, key);
    checklist[tick] = true;
    // The quantity at the time of ticking is kept beside the tick. The queue passes both to
    // standingTicks, with the current pages, to work out which ticks count.
    tickedQuantities[tick] = quantity;
  }
  usePackingStore.setState({ checklist, tickedQuantities });
}
