// Slips that are owed to the customer with the stamp that came late, each saying what happened.
import { type FiscalEvent, loadReprintNeededEvents } from '#services/sales/fiscal/events.ts';
import { noteStampPrinted } from '#services/sales/fiscal/receipt-stamp.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import { readOrderNumber } from '#services/sales/transactions/stored-sale.ts';
import { orderReceiptOf } from './order-receipt.ts';
import type { ReceiptData } from './receipt/types.ts';
import { receiptOf } from './sale-receipt.ts';
import { hasPrinter, loadPrinterService } from './triggers.ts';
import type { PrintOptions } from './types.ts';

interface StampedSlip {
  fiscal: FiscalEvent;
  receipt: ReceiptData;
  options: PrintOptions;
}

async function slipOf(fiscal: FiscalEvent): Promise<StampedSlip | null> {
  const documentId = fiscal.return_id ?? fiscal.sale_id;
  const record = documentId && (await salesService.getSaleDetail(fiscal.store_id, documentId));
  const stored = record && (await orderReceiptOf(record));
  if (!stored) return null;
  const { receipt, timezone } = await receiptOf(stored);
  const options: PrintOptions = { timezone, evatEnabled: true, fiscal };
  if (!fiscal.credit_note_id) return { fiscal, receipt, options };
  const creditNote = { ...receipt, receiptType: 'Credit Note', originalNumber: await readOrderNumber(record.id) };
  return { fiscal, receipt: creditNote, options: { ...options, template: 'creditNote' } };
}

/**
 * Each slip that reached paper leaves the list, or is marked there with the time; one that only went to the print
 * queue has not. Without a printer all of them open in one preview, and whoever sees it has to say whether they were
 * printed.
 */
export async function reprintStampedSlips(storeId: string, { again = true } = {}) {
  const events = (await loadReprintNeededEvents(storeId)).filter((event) => again || !event.reprinted_at);
  const slips = [];
  for (const event of events) slips.push((await slipOf(event)) ?? []);
  const found = slips.flat();
  if (found.length > 0 && !hasPrinter()) {
    const { success } = await (await import('./html/dialog.ts')).printSlipsByDialog(found, 'EVAT slips');
    return { waiting: events.length, printed: 0, previewed: success ? found.map(({ fiscal }) => fiscal) : [] };
  }
  const service = await loadPrinterService();
  let printed = 0;
  for (const { receipt, options, fiscal } of found) {
    const result = await service.printReceipt(receipt, options);
    if (!result.success || result.queued) continue;
    printed += 1;
    await noteStampPrinted(fiscal);
  }
  return { waiting: events.length, printed, previewed: [] };
}
