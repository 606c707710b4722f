import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { parseTimeMs } from '#lib/time.ts';
import { resolveStoreTimezone } from '#lib/time-zone.ts';
import type { Routes } from '../core/call.ts';
import { atOutlet } from '../members/entries.ts';

const COLUMNS = [
  'id',
  'placed_at',
  'channel',
  'lifecycle_status',
  'payment_method',
  'buyer_payment_status',
  'currency',
  'subtotal_cents',
  'discount_cents',
  'tax_cents',
  'total_cents',
  'amount_paid_cents',
] as const;

export const salesExportRoutes: Routes = {
  'GET /analytics/export/sales': atOutlet('reports:export', (call) => {
    const { store } = call.actor;
    const { start_date: first, end_date: last } = call.query;
    // This locale writes 2026-03-31.
    const outletDay = new Intl.DateTimeFormat('en-CA', { timeZone: resolveStoreTimezone(store.timezone) });
    const rows = call.cloud.db
      .where('sales', { store_id: store.id })
      .map((sale) => ({ sale, at: parseTimeMs(sale.placed_at) ?? 0 }))
      .sort((a, b) => a.at - b.at)
      .flatMap(({ sale, at }) => {
        const day = outletDay.format(at);
        return (first && day < first) || (last && day > last)
          ? []
          : [[day, ...COLUMNS.map((name) => spreadsheetText(sale[name]))]];
      });
    return new Response(buildCsv(['day', ...COLUMNS], rows), {
      headers: { 'Content-Type': 'text/csv; charset=utf-8', 'Cache-Control': 'no-store' },
    });
  }),
};
