/*
 * Checks the older printer service from outside: its list and default, its failures, and the text
 * of a narrow receipt. The first test stores printers and reads the saved list back, so it depends
 * on storage that starts empty. The second needs no printer, as it looks only at the generated
 * text.
 */
import { expect, test } from 'vitest';
import { keyValueStorage } from '#platform/storage.ts';
import { cashReceipt, DRAWER_KICK } from '#tests/sample-receipts.ts';
import { escposToPlainText } from '../escpos/read.ts';
import { getPrinters } from '../printer-list.ts';
import { legacyPrinterService as service } from './legacy-printer-service.ts';

test('keeps a list of its own, and reports a print that it cannot send', async () => {
  const fields = { name: 'Old', type: 'wifi', address: '10.0.0.9', paperSize: '80mm', enabled: true } as const;
  // The first asks not to be the default and becomes it all the same, because the list was empty.
  const [first, second] = [service.addPrinter({ ...fields, isDefault: false }), service.addPrinter(fields)];
  // This `getPrinters` reads the newer list, which must stay empty.
  expect([service.getDefaultPrinter()?.id, getPrinters()]).toEqual([first.id, []]);
  service.removePrinter(first.id);
  expect(keyValueStorage.getJson('pos_printers')).toMatchObject([{ id: second.id, isDefault: true }]);
  // The same refusal comes out in two ways: false from the test print, a rejection from the
  // receipt.
  expect(await service.testPrinter(second)).toBe(false);
  await expect(service.printReceipt(cashReceipt())).rejects.toThrow('TCP sockets not supported on web.');
});

test('writes a narrow receipt on 30 columns, with no command from a name', () => {
  const items = [{ product_name: DRAWER_KICK, quantity: 2, unit_price_cents: 500, subtotal_cents: 1000 }];
  const job = service.generateReceiptESCPOS({ ...cashReceipt({ total_amount_cents: 1000 }), items }, '58mm');
  // 'Subtotal:' takes 9 columns and the amount 20, so 29 in all: a total leaves the last column of
  // narrow paper free, while the rule fills all 30.
  expect(escposToPlainText(job)).toContain(`Subtotal:${'GH₵10.00'.padStart(20)}\n${'='.repeat(30)}\nTOTAL:`);
  // ESC p is the command that opens a cash drawer; the product name carries one here.
  expect(job).not.toContain('\x1bp');
});
