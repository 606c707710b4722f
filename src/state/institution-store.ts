/*
 * Holds the selected institution and department and keeps both in secure storage across restarts.
 */
import { create } from 'zustand';
import { createJSONStorage, persist } from 'zustand/middleware';
import { secureStorage } from '#platform/secure-storage.ts';

interface Named {
  id: string;
  name: string;
}

interface InstitutionState {
  selectedInstitution: Named | null;
  selectedDepartment: Named | null;
  setSelectedInstitution(institution: Named | null): void;
  setSelectedDepartment(department: Named | null): void;
  clearSelection(): void;
}

/**
 * Serves as the starting state and as the reset. Since `set` merges, applying it leaves the
 * setters in place.
 */
const NO_SELECTION = { selectedInstitution: null, selectedDepartment: null };

/** The business client, and its department, that this device is working for. */
export const useInstitutionStore = create<InstitutionState>()(
  persist(
    (set) => ({
      ...NO_SELECTION,
      // Drops the department too, even when the same institution is chosen again, so set the
      // institution first and the department after it.
      setSelectedInstitution: (selectedInstitution) => set({ ...NO_SELECTION, selectedInstitution }),
      setSelectedDepartment: (selectedDepartment) => set({ selectedDepartment }),
      clearSelection: () => set(NO_SELECTION),
    }),
    { name: 'institution-storage', storage: createJSONStorage(() => secureStorage) },
  ),
);
