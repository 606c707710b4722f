/*
 * Shares a little state between the customer list and controls outside it: the add dialog, the
 * export flag, and the functions that the list registers. A control outside calls a trigger, which
 * passes the call to whatever function is registered.
 */
import { create } from 'zustand';

type Trigger = (() => void) | null;

interface CustomersUIState {
  addCustomerModalVisible: boolean;
  isExporting: boolean;
  /** The list registers these, so that a button outside it can start its export or import. */
  exportTrigger: Trigger;
  importTrigger: Trigger;
  openAddCustomerModal(): void;
  closeAddCustomerModal(): void;
  setIsExporting(isExporting: boolean): void;
  /**
   * Only one function is kept, so registering replaces the former one and null withdraws it.
   */
  setExportTrigger(trigger: Trigger): void;
  setImportTrigger(trigger: Trigger): void;
  triggerExport(): void;
  triggerImport(): void;
}

export const useCustomersUIStore = create<CustomersUIState>((set, get) => ({
  addCustomerModalVisible: false,
  isExporting: false,
  exportTrigger: null,
  importTrigger: null,
  openAddCustomerModal: () => set({ addCustomerModalVisible: true }),
  closeAddCustomerModal: () => set({ addCustomerModalVisible: false }),
  setIsExporting: (isExporting) => set({ isExporting }),
  setExportTrigger: (exportTrigger) => set({ exportTrigger }),
  setImportTrigger: (importTrigger) => set({ importTrigger }),
  // Looks the function up at the moment of the call, so a replaced one is never used. With none
  // registered, nothing happens.
  triggerExport: () => get().exportTrigger?.(),
  triggerImport: () => get().importTrigger?.(),
}));
