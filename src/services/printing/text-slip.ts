import { paperOf } from './escpos/paper.ts';
import { generateLineReceiptPayload } from './escpos/sample-pages.ts';
import { spellCedis } from './escpos/text.ts';
import { assertPrinter } from './missing-printer.ts';
import { prepareStorePrinter } from './setup-prompt.ts';
import { loadPrinterService } from './triggers.ts';
import type { Printer, PrintResult } from './types.ts';

/** Plain lines on the receipt printer. They are never queued: figures that come out hours later would mislead. */
export async function printTextSlip(text: string): Promise<PrintResult> {
  const { printer } = await prepareStorePrinter();
  assertPrinter(printer);
  const lines = spellCedis(text)
    .split('\n')
    .map((left) => ({ left }));
  const write = (target: Printer) =>
    generateLineReceiptPayload(target.profileId ?? 'escpos_standard', { lines }, paperOf(target));
  return (await loadPrinterService()).print(write, { printerId: printer.id, queueIfOffline: false });
}
