// What the buttons of the printer settings do, and what they say afterwards.
import { errorMessage } from '#lib/values.ts';
import { printerAdvice } from '#services/printing/advice.ts';
import { describePrintResult } from '#services/printing/feedback.ts';
import { enhancedPrinterService as service } from '#services/printing/printer-service.ts';
import type { Printer } from '#services/printing/types.ts';
import { confirm, showErrorToast, showInfo, showInfoToast, showSuccessToast } from '#ui/index.ts';
import { confirmRemoval } from '../printer-parts.tsx';

const NOT_CONNECTED =
  'Could not connect. Make sure the printer is turned on, plugged in or paired, and on the same network.';

/**
 * Asks the service for the link at the moment of the tap, so the direction does not depend on what
 * the button last showed. Disconnecting says nothing on success.
 */
export async function toggleConnection({ id, name }: Printer): Promise<void> {
  try {
    // The await matters: without it a rejected disconnect would leave this function uncaught
    // instead of reaching the notice below.
    if (service.isConnected(id)) return await service.disconnect(id);
    if (!(await service.connect(id))) return showInfo('Connection Failed', NOT_CONNECTED);
    // Jobs that waited for this printer go out before success is announced. If this throws, the
    // user sees the error and no success toast.
    await service.processQueue();
    showSuccessToast(`Connected to ${name}`);
  } catch (error) {
    showInfo('Error', errorMessage(error, 'Connection error'));
  }
}

export async function sendTestPage({ id }: Printer): Promise<void> {
  // Shared by both ways to fail: a result that reports no success, and a thrown error.
  const failed = (cause: unknown) => showInfo('Test Failed', printerAdvice(cause, 'Could not print test page'));
  try {
    const result = await service.printTestPage(id);
    const { title, message } = describePrintResult(result);
    // Failure is tested first, then queued. A queued page has not come out yet, so it gets the
    // words of describePrintResult instead of "Check your printer".
    if (!result.success) failed(result.error);
    else if (result.queued) showInfo(title, message);
    else showInfo('Success', 'Test print sent! Check your printer.');
  } catch (error) {
    // The message kept in the printer's status goes before the thrown error, which serves when
    // there is none.
    failed(service.getStatus(id).errorMessage ?? error);
  }
}

export async function askToRemove(printer: Printer): Promise<void> {
  if (!(await confirmRemoval(printer))) return;
  try {
    await service.removePrinter(printer.id);
    showInfo('Success', 'Printer removed');
  } catch (error) {
    showInfo('Error', errorMessage(error, 'Failed to remove printer'));
  }
}

export async function retryQueue(): Promise<void> {
  showInfoToast('Retrying queued prints…');
  try {
    await service.retryQueue();
    // Read after the retry has finished, so it counts what is left over: 0 gives the success
    // toast, 2 gives "2 still waiting" for a longer time.
    const { pending } = service.getQueueStats();
    const waiting = `${pending} still waiting — turn on the printer and tap Reconnect on the printer card`;
    if (pending === 0) showSuccessToast('Queued receipts sent to printer');
    else showInfoToast(waiting, { duration: 'long' });
  } catch (error) {
    showErrorToast(errorMessage(error, 'Could not process queue'));
  }
}

export async function askToClearQueue(): Promise<void> {
  // Takes the total from the stats, a different field from the one that retryQueue reads, and uses
  // it for both the empty check and the question.
  const { total: pending } = service.getQueueStats();
  if (pending === 0) return showInfo('Queue Empty', 'There are no pending print jobs to clear.');
  // 1 gives "1 pending print job", 3 gives "3 pending print jobs". Zero has already returned
  // above.
  const question = `Are you sure you want to clear ${pending} pending print job${pending > 1 ? 's' : ''}? This cannot be undone.`;
  if (!(await confirm('Clear Print Queue', question, { confirmText: 'Clear All', destructive: true }))) return;
  try {
    service.clearQueue();
    showInfo('Success', 'Print queue cleared');
  } catch (error) {
    showInfo('Error', errorMessage(error, 'Failed to clear queue'));
  }
}
