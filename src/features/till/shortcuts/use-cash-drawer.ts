/*
 * Opens the cash drawer, from code that calls openDrawer or from the shortcut, and reports the
 * outcome in a toast. openDrawer checks the permission, sets `busy` and waits for pulseDrawer,
 * which must initialize the printer service before it asks for the drawer.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { printerAdvice } from '#services/printing/advice.ts';
import { loadPrinterService } from '#services/printing/triggers.ts';
import { useShortcut } from './use-shortcut.ts';

const NOT_OPENED = 'Could not open cash drawer';

interface DrawerResult {
  success: boolean;
  error?: string;
  /**
   * Set when the permission is refused; this hook shows no toast for it.
   */
  denied?: boolean;
}

/**
 * A throw at any step becomes a failed result, so openDrawer still reaches setBusy(false) and can
 * show the advice.
 */
async function pulseDrawer(printerId?: string): Promise<DrawerResult> {
  try {
    const printers = await loadPrinterService();
    await printers.initialize();
    return await printers.openCashDrawer(printerId);
  } catch (error) {
    return { success: false, error: printerAdvice(error, NOT_OPENED) };
  }
}

export function useOpenCashDrawerAction() {
  const { can, guard } = usePermission();
  const [busy, setBusy] = useState(false);

  /** Of the default printer, unless one is named. Tells the user how it went. */
  async function openDrawer(printerId?: string): Promise<DrawerResult> {
    if (!guard('sales', 'open_drawer')) return { success: false, denied: true };
    setBusy(true);
    const result = await pulseDrawer(printerId);
    setBusy(false);
    if (result.success) showSuccessToast('Cash drawer opened');
    else showWarningToast(result.error || NOT_OPENED);
    return result;
  }
  return { openDrawer, busy, canOpen: can('sales', 'open_drawer') };
}

/** Also over a sheet: that is where change is counted. */
export function useOpenCashDrawerShortcut(enabled = true): void {
  const { openDrawer, busy, canOpen } = useOpenCashDrawerAction();
  // A press during a running pulse is dropped. `busy` belongs to this use of the hook and does not
  // reflect a pulse started through another.
  useShortcut('openCashDrawer', () => busy || void openDrawer(), { enabled: enabled && canOpen, inDialog: true });
}
