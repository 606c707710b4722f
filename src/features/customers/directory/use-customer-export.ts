/*
 * Parks a download function in the customers UI store, for buttons that don't know the store id or
 * scope, and takes it out again on unmount. The `isExporting` flag in that store blocks a second
 * run.
 */
import { useEffect, useEffectEvent } from 'react';
import { localDateString } from '#lib/dates.ts';
import { errorMessage } from '#lib/values.ts';
import { downloadTextFileInBrowser } from '#platform/download.ts';
import type { BookScope } from '#services/customers/books/scope.ts';
import { exportCustomersCsv } from '#services/customers/export.ts';
import { showErrorToast } from '#ui/index.ts';
import { useCustomersUIStore } from '../customers-ui-store.ts';

/** While the list is shown, `triggerExport` downloads the book of `scope`. */
export function useCustomerExport(storeId: string, scope: BookScope): void {
  // An effect event sees the `storeId` and `scope` of the latest render, so the trigger can be
  // registered once and still export what is ticked now.
  const download = useEffectEvent(async () => {
    const { isExporting, setIsExporting } = useCustomersUIStore.getState();
    if (isExporting) return;
    setIsExporting(true);
    try {
      const csv = await exportCustomersCsv(storeId, scope);
      downloadTextFileInBrowser(`customers-${localDateString()}.csv`, csv);
    } catch (error) {
      showErrorToast(errorMessage(error, 'Could not export the customers'));
    } finally {
      setIsExporting(false);
    }
  });
  useEffect(() => {
    const { setExportTrigger } = useCustomersUIStore.getState();
    setExportTrigger(() => download());
    return () => setExportTrigger(null);
  }, []);
}
