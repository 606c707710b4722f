/*
 * Drives printSaleReceipt and receiptOf against a stocked test outlet, with a stubbed
 * desktopHostAPI in place of the desktop host. The first two tests follow a print to its end: the
 * set-up prompt and dialog where there is no printer, the written bytes where there is one. The
 * others build a receipt and look at its plain text. Rows that receiptOf reads, such as the
 * outlet, a ledger entry or the original of a return, have to be in the database before it is
 * called.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { insertRow, updateRow } from '#db/rows.ts';
import { useToastStore } from '#platform/toast.ts';
import { usePrinterSetupPrompt } from '#state/printer-setup-store.ts';
import { cashReceipt, DRAWER_KICK } from '#tests/sample-receipts.ts';
import { useStockedOutlet } from '#tests/stocked-outlet.ts';
import { enhancedPrinterService } from './printer-service.ts';
import { formatReceipt } from './receipt/formatter.ts';
import { printSaleReceipt, receiptOf } from './sale-receipt.ts';

useStockedOutlet();
afterEach(() => vi.unstubAllGlobals());

test('a till without a printer offers the set-up, or the print dialog, only when asked', async () => {
  const printHtml = vi.fn(async () => true);
  vi.stubGlobal('desktopHostAPI', { isDesktopHost: true, printHtml });
  const { transaction, items } = cashReceipt();
  const sale = { ...transaction, items, store_id: 'adum' };

  expect(await printSaleReceipt(sale, { automatic: true })).toBe(false);
  expect(usePrinterSetupPrompt.getState().visible).toBe(false);
  expect(await printSaleReceipt(sale)).toBe(false);
  // The prompt holds the dialog as a callback. Running it here must give the one printHtml call,
  // which also proves that neither print above reached the dialog by itself.
  await usePrinterSetupPrompt.getState().byDialog?.();
  expect(printHtml).toHaveBeenCalledOnce();
});

test("prints a sale under its outlet's name and day, and opens the drawer for cash that is new", async () => {
  const jobs: string[] = [];
  vi.stubGlobal('desktopHostAPI', {
    isDesktopHost: true,
    tcpConnect: async () => 'line',
    // Each write is kept as one job, its bytes turned back into characters so that the drawer
    // command can be searched for as text.
    tcpWrite: async ({ data }: { data: number[] }) => jobs.push(String.fromCharCode(...data)),
  });
  await updateRow('stores', 'adum', { name: 'Adum Provisions', city: 'Kumasi' });
  // receiptOf hands on the zone from store_settings, so the date expected below is the day at the
  // outlet and not that of the machine running the test.
  await updateRow('store_settings', 'adum', { timezone: 'Africa/Lagos' });
  enhancedPrinterService.addPrinter({ name: 'Counter', type: 'wifi', address: '10.0.0.9' });
  const { transaction, items } = cashReceipt({ metadata: { customerName: 'Ama Walkington' } });
  const sale = { ...transaction, items, store_id: 'adum' };

  expect(await printSaleReceipt(sale, { automatic: true })).toBe(true);
  await printSaleReceipt(sale, { reprint: true });
  await printSaleReceipt({ ...sale, payment_method: 'cheque' });
  await printSaleReceipt({ ...sale, metadata: { creditApplied: transaction.total_amount_cents } });

  // Only the first print is new cash. The second is a reprint, the third was paid by cheque, and
  // in the fourth store credit covers the whole total.
  expect(jobs.map((job) => job.includes(DRAWER_KICK))).toEqual([true, false, false, false]);
  // The s flag lets .* run across line breaks, so this also checks the order: outlet, city,
  // customer, date.
  expect(jobs[0]).toMatch(/Adum Provisions.*Kumasi.*Ama Walkington.*Date: 06 Jan 2025/s);
  expect(useToastStore.getState().message).toBe('Receipt sent to the printer.');
});

const VAT = { tax_breakdown: { components: [{ code: 'VAT', name: 'VAT', cents: 1000 }] } };

/**
 * The last case below keeps this "placed" in its metadata while the sale itself says "delivered",
 * and the sale's own field has to win.
 */
const later = { fulfillment_mode: 'deliver_later', fulfillmentStatus: 'placed' };

test.each([
  ['goods taken now', { metadata: { fulfillment_mode: 'take_now' } }, 'COMPLETED'],
  ['a paid order for later', { metadata: later }, 'TO BE DELIVERED'],
  ['an unpaid order for later', { metadata: later, status: 'pending' }, 'PENDING'],
  ['an order that has since been delivered', { metadata: later, fulfillment_status: 'delivered' }, 'COMPLETED'],
])('the status line of %s', async (_, fields, status) => {
  const { transaction, items } = cashReceipt();
  const { receipt } = await receiptOf({ ...transaction, items, store_id: 'adum', ...fields });
  expect(formatReceipt(receipt, '58mm').plainText).toMatch(new RegExp(`^Status: +${status}$`, 'm'));
});

test('a receipt that is printed again says that its cheque has bounced', async () => {
  const { transaction, items } = cashReceipt({
    payment_method: 'cheque',
    metadata: { cheque_details: { cheque_number: '0042', status: 'pending' } },
  });
  // The sale above still says "pending". This ledger row, tied to it by transaction_id, says
  // "bounced", and withClearing must put the row's cheque details on the slip.
  const cheque = { id: 'c', store_id: 'adum', customer_id: 'ama', transaction_id: transaction.id, type: 'cheque' };
  const cheque_details = JSON.stringify({ cheque_number: '0042', status: 'bounced' });
  await insertRow('credit_transactions', { ...cheque, amount_cents: -132_000, cheque_details });
  const { receipt } = await receiptOf({ ...transaction, items, store_id: 'adum' });
  expect(formatReceipt(receipt).plainText).toMatch(/CHEQUE 0042\nCheque status: +CHEQUE BOUNCED/);
});

// Both cases come to the same goods: 0 - 4079 and -1000 - 3079 are each -4079 cents. Only the
// split between cash and debt differs.
test.each([
  ['all of it came off a debt', 0, 0, -4079, ['GOODS TOTAL: +-GH₵40.79', 'No longer owed: +GH₵40.79']],
  [
    'a part was paid out',
    -1000,
    -150,
    -3079,
    ['GOODS TOTAL: +-GH₵40.79', 'Cash +GH₵10.00', 'No longer owed: +GH₵30.79'],
  ],
])('the slip of a return adds up to its goods, where %s', async (_, total, tax, owed, lines) => {
  const { transaction, items } = cashReceipt();
  // The tax of the goods stands here as 612 cents, while the row's own tax is 0 or -150. The slip
  // must show 6.12 in both cases.
  const metadata = {
    type: 'return',
    originalTransactionId: 'sold',
    outstandingReductionCents: -owed,
    returnedItems: [{ taxCents: 612 }],
  };
  const refund = { ...transaction, store_id: 'adum', total_amount_cents: total, tax_cents: tax, metadata };
  // The original sale lends its tax components to the return. It has VAT alone, so the full 612
  // cents land on that line.
  await insertRow('transactions', { id: 'sold', store_id: 'adum', metadata: JSON.stringify(VAT) });
  const { receipt } = await receiptOf({ ...refund, items: [{ ...items[0]!, quantity: -1, subtotal_cents: -4079 }] });
  const slip = formatReceipt(receipt).plainText;
  for (const line of [...lines, 'VAT: +-GH₵6.12']) expect(slip).toMatch(new RegExp(`${line}$`, 'm'));
});
