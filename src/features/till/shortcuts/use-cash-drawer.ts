import { usePermission } from '#features/auth/use-permission.ts';
import { singleFlight } from '#lib/async.ts';
import { errorMessage } from '#lib/values.ts';
import { showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { useShortcut } from './use-shortcut.ts';

const NOT_OPENED = 'Could not open cash drawer';

const openDrawer = singleFlight(async () => {
  try {
    const { enhancedPrinterService } = await import('#services/printing/printer-service.ts');
    await enhancedPrinterService.initialize();
    const { success, error } = await enhancedPrinterService.openCashDrawer();
    if (success) showSuccessToast('Cash drawer opened');
    else showWarningToast(error || NOT_OPENED);
  } catch (error) {
    showWarningToast(errorMessage(error, NOT_OPENED));
  }
});

export const useCanOpenCashDrawer = (): boolean => usePermission().can('sales', 'open_drawer');

/** Also over a sheet: that is where change is counted. */
export const useOpenCashDrawerShortcut = (): void =>
  useShortcut('openCashDrawer', openDrawer, { enabled: useCanOpenCashDrawer(), inDialog: true });
