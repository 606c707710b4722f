/*
 * Keeps the sale just completed, prints it and supplies the state and handlers of the receipt
 * sheet. showReceipt stores the record and starts an automatic print without waiting for it. Later
 * prints and shares of that sale go through the same print function, which marks the running job
 * and turns a failure into a toast.
 */
import { useEffect, useRef, useState } from 'react';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { withPrintWindow } from '#platform/print-document.ts';
import { canSharePdf } from '#platform/share.ts';
import { showErrorToast } from '#platform/toast.ts';
import { prefersDigitalReceiptDelivery } from '#services/printing/capabilities.ts';
import type { CompletedSaleRecord } from '#services/till/checkout/types.ts';
import { useReceiptOnScreen } from '#services/till/session/outlet-of-tabs.ts';

type Printing = typeof import('#services/printing/sale-receipt.ts');

async function loadPrinting(): Promise<Printing> {
  try {
    return await import('#services/printing/sale-receipt.ts');
  } catch (cause) {
    throw new UserError('Printing is not on the device yet. It needs the network once. The sale is saved.', { cause });
  }
}

/** The sale just made, and printing it. The next sale never waits for the printer. */
export function useReceipt() {
  const [sale, setSale] = useState<CompletedSaleRecord | null>(null);
  useEffect(() => {
    if (!sale) return;
    // Cleared only if it is still this sale's id. When sale B replaces A, showReceipt has already
    // written B, and the cleanup of A must not wipe it.
    return () => useReceiptOnScreen.setState(({ saleId }) => ({ saleId: saleId === sale.id ? null : saleId }));
  }, [sale]);
  const [printingId, setPrintingId] = useState<string | null>(null);
  const printedId = useRef<string | null>(null);

  async function print(record: CompletedSaleRecord, job: (printing: Printing) => Promise<unknown>): Promise<void> {
    setPrintingId(record.id);
    try {
      // Only a job that resolves to something truthy counts as printed, and the next press of
      // Print is then sent as a reprint.
      if (await job(await loadPrinting())) printedId.current = record.id;
    } catch (error) {
      console.error('Print error:', error);
      showErrorToast(errorMessage(error, 'Failed to print receipt. Please try again.'));
    } finally {
      // The print of sale A may end after that of B has begun, and must then leave B marked as
      // printing.
      setPrintingId((id) => (id === record.id ? null : id));
    }
  }

  function printByDialog(): void {
    // Called straight from the press, before anything is awaited, since browsers may block a
    // window that is opened later.
    if (sale) void withPrintWindow(() => print(sale, (printing) => printing.printSaleReceiptByDialog(sale)));
  }

  function share(): void {
    if (!sale) return;
    const send = () => print(sale, (printing) => printing.shareSaleReceipt(sale));
    // Without a share sheet for files it goes to the print dialog.
    void (canSharePdf() ? send() : withPrintWindow(send));
  }

  function handlePrintReceipt(): void {
    if (!sale || printingId === sale.id) return;
    if (prefersDigitalReceiptDelivery()) printByDialog();
    else void print(sale, (printing) => printing.printSaleReceipt(sale, { reprint: printedId.current === sale.id }));
  }

  return {
    completedTransaction: sale,
    showReceiptModal: sale !== null,
    isPrinting: sale !== null && printingId === sale.id,
    showReceipt(record: CompletedSaleRecord): void {
      setSale(record);
      // Before it is drawn: the page may be about to follow another tab to its outlet.
      useReceiptOnScreen.setState({ saleId: record.id });
      void print(record, (printing) => printing.printSaleReceipt(record, { automatic: true }));
    },
    handleCloseReceipt: () => setSale(null),
    handlePrintReceipt,
    handleShareReceiptPdf: share,
    handleAirPrintReceipt: printByDialog,
  };
}
