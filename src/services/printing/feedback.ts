/*
 * Turns the result of a print into words for the cashier and shows them as a toast or an alert.
 * describePrintResult picks title, message and tone without showing anything;
 * showPrintResultFeedback maps the tone to a kind of toast.
 */
import { showInfo } from '#platform/alerts.ts';
import { showInfoToast, showSuccessToast, showWarningToast } from '#platform/toast.ts';
import type { PrintResult } from './types.ts';

interface PrintFeedback {
  title: string;
  message: string;
  tone: 'success' | 'info' | 'error';
}

const QUEUED =
  'The printer is not connected right now. Your receipt was saved and will print automatically when the printer is back online. Tap the printer icon in the header to reconnect.';
const FAILED = 'Could not print. Check that the printer is turned on and connected, then try again.';

export function describePrintResult(result: PrintResult): PrintFeedback {
  // An empty error text also falls back to the general advice.
  if (!result.success) return { title: 'Print Failed', message: result.error || FAILED, tone: 'error' };
  const { problem } = result;
  const drawer = result.drawerStayedShut ? ' Open the cash drawer with its key.' : '';
  if (result.queued) {
    // The problem is a phrase that follows "The printer": "is out of paper" gives "The printer is
    // out of paper. Your receipt was saved and will print after that."
    const message = problem ? `The printer ${problem}. Your receipt was saved and will print after that.` : QUEUED;
    return { title: 'Saved to Print Queue', message: message + drawer, tone: 'info' };
  }
  if (result.standIn) {
    const message = `The usual printer ${problem ?? 'does not answer'}. Receipts come out of “${result.standIn}” until it is back.${drawer}`;
    return { title: 'Printed', message, tone: 'info' };
  }
  return { title: 'Printed', message: 'Receipt sent to the printer.', tone: 'success' };
}

export function showPrintResultFeedback(result: PrintResult, mode: 'toast' | 'alert' = 'toast'): void {
  // Nothing is shown after the system's dialog, not even on failure: a blocked window has already
  // been reported by the code that tried to open it.
  if (result.viaDialog) return;
  const { title, message, tone } = describePrintResult(result);
  if (mode === 'alert') showInfo(title, message);
  else if (tone === 'success') showSuccessToast(message);
  else (tone === 'info' ? showInfoToast : showWarningToast)(message, { duration: 'long' });
}
