/*
 * Follows slips and their fiscal stamps through the real printer service, down to the bytes handed
 * to a stubbed desktop host. Each test starts from a freshly recorded sale at an outlet with live
 * fiscal mode, and plays the stamp's arrival by writing a fiscal event. The event's id returns on
 * paper as part of the SDC ID, which is how a job is matched to its stamp. The tests then compare
 * what was printed with what the till still counts as owed, including slips that were held in the
 * queue.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { updateRow } from '#db/rows.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { loadReprintNeededEvents, loadTillFiscalBadge, upsertLocalFiscalEvent } from '#services/sales/fiscal/events.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { resetDevice, type TestDevice } from '#tests/device.ts';
import { DRAWER_KICK } from '#tests/sample-receipts.ts';
import { pretendSignedIn } from '#tests/session.ts';
import { milkSale, useStockedOutlet } from '#tests/stocked-outlet.ts';
import { escposToPlainText } from './escpos/read.ts';
import { orderReceiptOf } from './order-receipt.ts';
import { enhancedPrinterService } from './printer-service.ts';
import { printSaleReceipt } from './sale-receipt.ts';
import { reprintStampedSlips } from './stamped-slips.ts';

useStockedOutlet();
let jobs: string[];
let device: TestDevice;

/**
 * Columns are padded with spaces; squeezing each run into one keeps the patterns free of the
 * paper's width.
 */
const plain = (job: string) => escposToPlainText(job).replace(/ +/g, ' ');

const SALE = '11111111-5be0-4c11-9d2e-0a1b2c3d4e5f';
/**
 * 1250 + 417 make the 1667 cents that are put on the sale's line below.
 */
const taxBreakdown = {
  components: [
    { code: 'VAT', name: 'VAT', rate_percent: 15, cents: 1250 },
    { code: 'NHIL', name: 'NHIL', rate_percent: 5, cents: 417 },
  ],
};
// The session, the country and the fiscal mode are set before the sale is recorded, and the
// printer is added last.
beforeEach(async () => {
  device = resetDevice();
  await pretendSignedIn({ storeId: 'adum', role: 'owner' });
  await updateRow('stores', 'adum', { country_code: 'GH' });
  await updateRow('store_settings', 'adum', { tax_configuration: '{"fiscal_mode":"LIVE"}' });
  const sale = milkSale({ transactionId: SALE, taxBreakdown });
  await recordLocalSale({ ...sale, items: sale.items.map((line) => ({ ...line, taxCents: 1667 })) });
  jobs = [];
  vi.stubGlobal('desktopHostAPI', {
    isDesktopHost: true,
    tcpConnect: async () => 'line',
    tcpWrite: async ({ data }: { data: number[] }) => jobs.push(Buffer.from(data).toString('latin1')),
  });
  enhancedPrinterService.addPrinter({ name: 'Counter', type: 'wifi', address: '10.0.0.9' });
});
afterEach(async () => {
  // The printer service is one shared instance, so a printer left behind would still be there when
  // the next test adds its own.
  for (const { id } of enhancedPrinterService.getPrinters()) await enhancedPrinterService.removePrinter(id);
  vi.unstubAllGlobals();
});

/**
 * Reads the sale back from storage each time, so a print sees the current record and gets a new
 * object.
 */
async function soldSale() {
  const record = await salesService.getSaleDetail('adum', SALE);
  return (await orderReceiptOf(record!))!;
}

/**
 * Later fields override the defaults, so a test can turn this into a refund, a void or a
 * simulator's stamp. The same id updates the same event.
 */
const stamp = (id: string, fields: object = {}) =>
  upsertLocalFiscalEvent({
    id,
    store_id: 'adum',
    sale_id: SALE,
    status: 'stamped',
    mode: 'live',
    sdc_id: `E-${id}`,
    qr_payload: 'gra:1',
    ...fields,
  });

test('the drawer opens at once, and the slip that prints by itself waits for its stamp', async () => {
  // Not awaited on purpose: the print cannot finish until the stamp below exists, so awaiting it
  // here would hold up the test.
  const printing = printSaleReceipt(await soldSale(), { automatic: true });
  await expect.poll(() => jobs).toEqual([expect.stringContaining(DRAWER_KICK)]);
  // The first job carries the drawer command alone; the slip has not been written yet.
  expect(jobs[0]).not.toContain('RECEIPT');
  await stamp('sale');
  await printing;
  await printSaleReceipt(await soldSale(), { reprint: true });
  // The lookahead rules out COPY anywhere after the title on the first slip, while the reprint
  // must have it.
  expect(jobs.slice(1)).toEqual([
    expect.stringMatching(/SALES RECEIPT\n(?!.*COPY).*SDC ID: +E-sale/s),
    expect.stringMatching(/SALES RECEIPT\n.*COPY.*SDC ID: +E-sale/s),
  ]);
  // The drawer was opened in a job of its own, so neither slip may open it again.
  expect(jobs.slice(1).join()).not.toContain(DRAWER_KICK);
  expect((await loadTillFiscalBadge('adum')).reprintNeeded).toBe(0);
});

test('a slip that left without its stamp is owed again until the stamped one is on paper', async () => {
  // Offline, the automatic print goes out at once and says that its stamp is pending.
  device.setOnline(false);
  await printSaleReceipt(await soldSale(), { automatic: true });
  expect(jobs).toEqual([expect.stringMatching(/SALES RECEIPT.*EVAT STAMP PENDING/s)]);
  device.setOnline(true);
  await stamp('sale');
  expect((await loadTillFiscalBadge('adum')).reprintNeeded).toBe(1);
  // One print is made to end in the queue. That counts as success but not as paper, so the slip is
  // still waiting on the next round, which prints for real.
  vi.spyOn(enhancedPrinterService, 'printReceipt').mockResolvedValueOnce({ success: true, queued: true });
  expect(await reprintStampedSlips('adum')).toMatchObject({ waiting: 1, printed: 0 });
  expect(await reprintStampedSlips('adum')).toMatchObject({ waiting: 1, printed: 1 });
  // No COPY here: what the customer got before had no stamp, so this is the first full receipt.
  expect(jobs[1]).toMatch(/SALES RECEIPT\n(?!.*COPY).*SDC ID: +E-sale/s);
  expect((await loadTillFiscalBadge('adum')).reprintNeeded).toBe(0);
});

test('a slip of the simulator is printed again as a copy, whichever stamp is on it', async () => {
  await updateRow('store_settings', 'adum', { tax_configuration: '{"fiscal_mode":"SIMULATOR"}' });
  await printSaleReceipt(await soldSale(), { automatic: true });
  await stamp('sale', { mode: 'simulator' });
  await printSaleReceipt(await soldSale(), { reprint: true });
  // In simulator mode the unstamped slip already counted as complete, so the second one is a copy
  // although its stamp is new.
  expect(jobs).toEqual([expect.not.stringContaining('COPY'), expect.stringContaining('COPY')]);
});

test('a stamped slip that waited for paper is marked once it is out, and not printed again', async () => {
  await stamp('sale', { reprint_needed: true });
  // The failing write leaves the slip in the print queue, not on paper.
  const write = vi.spyOn(globalThis.desktopHostAPI!, 'tcpWrite').mockRejectedValue(new Error('No paper'));
  expect(await reprintStampedSlips('adum')).toMatchObject({ waiting: 1, printed: 0 });
  write.mockRestore();
  await enhancedPrinterService.processQueue();
  // Exactly one: the queue's print must not be doubled by the reprint list.
  expect(jobs.filter((job) => job.includes('E-sale'))).toHaveLength(1);
  // Polled, because the mark may be stored only after processQueue has resolved.
  await expect
    .poll(() => loadReprintNeededEvents('adum'))
    .toMatchObject([{ id: 'sale', reprinted_at: expect.any(String) }]);
  // With again set to false, slips already marked as reprinted are left out; by default they are
  // offered again, as the next test relies on.
  expect(await reprintStampedSlips('adum', { again: false })).toMatchObject({ waiting: 0 });
});

test('the slips of a refund, a void and a credit note say what happened, and so do their copies', async () => {
  const [line] = (await soldSale()).items;
  // One unit is half of the sale, so 50.00 of 100.00 comes back, with 6.25 of the 12.50 VAT. Half
  // of 4.17 is no whole cent, so the pattern below stops at 2.0.
  const returned = { items: [{ itemId: line!.id, returnQuantity: 1 }], reason: 'Leaking' };
  const id = '22222222-5be0-4c11-9d2e-0a1b2c3d4e5f';
  await returnItems({ id, storeId: 'adum', saleId: SALE, cashierId: 'kofi', ...returned });
  await recordLocalSale(milkSale({ transactionId: 'wrong' }));
  await voidSaleWithAccount('wrong');
  // Three documents get stamps: the refund through return_id, the voided sale through its own
  // sale_id, and a credit note on the first sale.
  await stamp('refund', { doc_type: 'refund', return_id: id, reprint_needed: true });
  await stamp('void', { sale_id: 'wrong', reprint_needed: true });
  await stamp('note', { doc_type: 'credit_note', credit_note_id: 'n', invoice_number: 'CRN-1', reprint_needed: true });

  const slipOf = (stampId: string) => jobs.filter((job) => job.includes(`E-${stampId}`)).map(plain);
  // The same slips are printed twice. The first round must not say COPY, the second must, and jobs
  // is emptied in between so that each round is judged alone.
  for (const marker of ['(?!.*COPY)', '.*COPY']) {
    jobs = [];
    expect(await reprintStampedSlips('adum')).toMatchObject({ waiting: 3, printed: 3 });
    expect(slipOf('refund')).toEqual([
      expect.stringMatching(
        new RegExp(
          `RETURN RECEIPT\nReturn of TXN# 11111111\n${marker}.*VAT: -GHS6.25\nNHIL: -GHS2.0.*Given back:\\n Cash GHS50.00`,
          's',
        ),
      ),
    ]);
    expect(slipOf('void')).toEqual([
      expect.stringMatching(
        new RegExp(`CANCELLED SALE\n${marker}.*Given back:\\n Cash GHS100.00\\nStatus: CANCELLED`, 's'),
      ),
    ]);
    expect(slipOf('note')).toEqual([
      expect.stringMatching(new RegExp(`CREDIT NOTE\nFor TXN# 11111111\n${marker}.*Invoice: CRN-1`, 's')),
    ]);
    // The credit note names its sale and invoice but carries no sums.
    expect(slipOf('note').join()).not.toContain('TOTAL');
  }
});
