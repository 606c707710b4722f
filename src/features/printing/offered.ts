// Offered to callers to come: printing a receipt from a button.
import { useState } from 'react';
import { errorMessage } from '#lib/values.ts';
import { showPrintResultFeedback } from '#services/printing/feedback.ts';
import { enhancedPrinterService as service } from '#services/printing/printer-service.ts';
import type { ReceiptData } from '#services/printing/receipt/types.ts';
import type { PrintOptions, PrintResult } from '#services/printing/types.ts';
import { showInfo } from '#ui/index.ts';
import { usePrinting } from './use-printer.ts';

/** Prints a receipt and says in a notice how it went. */
export function useQuickPrint() {
  const { isPrinting, whilePrinting } = usePrinting();
  const [lastResult, setLastResult] = useState<PrintResult | null>(null);
  const quickPrint = whilePrinting(async (receipt: ReceiptData, options?: PrintOptions) => {
    try {
      const result = await service.printReceipt(receipt, options);
      setLastResult(result);
      showPrintResultFeedback(result, 'alert');
      return result;
    } catch (error) {
      showInfo('Print Error', errorMessage(error, 'Print failed'));
      throw error;
    }
  });
  return { quickPrint, isPrinting, lastResult };
}
