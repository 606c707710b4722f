// Shared by the list and by a page that has the screen to itself. The ticks outlast a restart.

import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { toggled } from '#lib/values.ts';
import { persistStorage } from '#platform/storage.ts';
import type { PackingChecklist, PackingStatusKey } from '#services/sales/fulfillment/packing/pages.ts';

const PACKING_CHECKLIST_STORAGE_PREFIX = 'order-report-packing-checklist';
const PACKING_DEFAULT_STATUSES: readonly PackingStatusKey[] = ['packing'];

export const PACKING_LIST_DATE_PRESETS = ['all', 'today', 'thisWeek', 'thisMonth', 'lastMonth'] as const;

export const PACKING_LIST_PROGRESS_CHIPS = [
  { id: 'all', label: 'All' },
  { id: 'in_progress', label: 'In progress' },
  { id: 'ready', label: 'Ready' },
] as const;

interface PackingState {
  statuses: readonly PackingStatusKey[];
  preset: (typeof PACKING_LIST_DATE_PRESETS)[number];
  progress: (typeof PACKING_LIST_PROGRESS_CHIPS)[number]['id'];
  search: string;
  checklist: PackingChecklist;
}

export const usePackingStore = create<PackingState>()(
  persist(
    (): PackingState => ({
      statuses: PACKING_DEFAULT_STATUSES,
      preset: 'all',
      progress: 'all',
      search: '',
      checklist: {},
    }),
    {
      name: PACKING_CHECKLIST_STORAGE_PREFIX,
      storage: persistStorage(),
      partialize: ({ checklist }) => ({ checklist }),
    },
  ),
);

export const togglePackingStatusFilter = (keys: readonly PackingStatusKey[], key: PackingStatusKey) =>
  toggled(keys, key);

export function setTicks(keys: readonly string[], ticked: boolean): void {
  const checklist = { ...usePackingStore.getState().checklist };
  for (const key of keys) {
    if (ticked) checklist[key] = true;
    else delete checklist[key];
  }
  usePackingStore.setState({ checklist });
}
