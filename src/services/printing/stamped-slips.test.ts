import { afterEach, expect, test, vi } from 'vitest';
import { insertRow, updateRow } from '#db/rows.ts';
import { nowIso } from '#lib/time.ts';
import { loadTillFiscalBadge, upsertLocalFiscalEvent } from '#services/sales/fiscal/events.ts';
import { resetDevice } from '#tests/device.ts';
import { cashReceipt } from '#tests/sample-receipts.ts';
import { pretendSignedIn } from '#tests/session.ts';
import { useStockedOutlet } from '#tests/stocked-outlet.ts';
import { enhancedPrinterService } from './printer-service.ts';
import { printSaleReceipt } from './sale-receipt.ts';
import { reprintStampedSlips } from './stamped-slips.ts';

useStockedOutlet();
afterEach(() => vi.unstubAllGlobals());

test('a slip says that its stamp is pending, and is owed again until the stamped one is on paper', async () => {
  const { transaction, items } = cashReceipt();
  const event = { id: 'stamp', store_id: 'adum', sale_id: transaction.id, status: 'stamped', mode: 'live' };
  const device = resetDevice(() => ({ event }));
  await pretendSignedIn({ storeId: 'adum', role: 'owner' });
  const jobs: string[] = [];
  vi.stubGlobal('desktopHostAPI', {
    isDesktopHost: true,
    tcpConnect: async () => 'line',
    tcpWrite: async ({ data }: { data: number[] }) => jobs.push(Buffer.from(data).toString('latin1')),
  });
  enhancedPrinterService.addPrinter({ name: 'Counter', type: 'wifi', address: '10.0.0.9' });
  await updateRow('stores', 'adum', { country_code: 'GH' });
  await updateRow('store_settings', 'adum', { tax_configuration: '{"fiscal_mode":"LIVE"}' });

  await printSaleReceipt({ ...transaction, items, store_id: 'adum' }, { automatic: true });
  expect(jobs.join()).toContain('EVAT STAMP PENDING');
  expect(device.requests).toEqual([]);

  const sale = { id: transaction.id, store_id: 'adum', total_cents: 500, discount_cents: 50 };
  await insertRow('sales', { ...sale, placed_at: nowIso() });
  await insertRow('sale_items', { id: 'line', sale_id: transaction.id, product_name: 'Shito', quantity: 1 });
  await upsertLocalFiscalEvent({ ...event, sdc_id: 'E123', qr_payload: 'gra:1', reprint_needed: true });
  vi.spyOn(enhancedPrinterService, 'printReceipt').mockResolvedValueOnce({ success: true, queued: true });
  expect(await reprintStampedSlips('adum', { mark: true })).toEqual({ waiting: 1, printed: 0 });
  expect(await reprintStampedSlips('adum', { mark: true })).toEqual({ waiting: 1, printed: 1 });
  expect(jobs.join()).toMatch(/Shito.*Discount: +-GHS0\.50.*SDC ID: +E123/s);
  expect((await loadTillFiscalBadge('adum')).reprintNeeded).toBe(0);
});
