// Slips that left the till before their stamp came, printed again from the device's own tables.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { loadReprintNeededEvents } from '#services/sales/fiscal/events.ts';
import { markFiscalReprintDone } from '#services/sales/fiscal/fiscal-service.ts';
import { receiptOf } from './sale-receipt.ts';
import { loadPrinterService } from './triggers.ts';

const LINES_SQL = 'SELECT * FROM sale_items WHERE sale_id = ? AND deleted_at IS NULL ORDER BY rowid';

async function storedReceipt(saleId: string) {
  const sale = await getRow('sales', saleId);
  if (!sale || sale.deleted_at) return null;
  const lines = await withLocalDb((db) => db.all<Row<'sale_items'>>(LINES_SQL, [saleId]));
  const cashier = sale.cashier_id ? await getRow('users', sale.cashier_id) : null;
  return receiptOf({
    id: sale.id,
    store_id: sale.store_id,
    cashier_name: [cashier?.first_name, cashier?.last_name].filter(Boolean).join(' ') || null,
    transaction_date: sale.placed_at,
    tax_cents: sale.tax_cents,
    total_amount_cents: sale.total_cents,
    payment_method: sale.payment_method,
    status: 'completed',
    metadata: { tax_breakdown: sale.tax_breakdown, coupon_discount_cents: sale.discount_cents },
    items: lines.map((line) => ({ ...line, product_name: line.product_name || 'Item' })),
  });
}

/** With `mark`, each slip that reached paper leaves the list. One that only went to the print queue has not. */
export async function reprintStampedSlips(storeId: string, { mark }: { mark: boolean }) {
  const events = await loadReprintNeededEvents(storeId);
  if (events.length === 0) return { waiting: 0, printed: 0 };
  const printers = await loadPrinterService();
  await printers.initialize();
  let printed = 0;
  for (const fiscal of events) {
    const stored = fiscal.sale_id && (await storedReceipt(fiscal.sale_id));
    if (!stored) continue;
    const result = await printers.printReceipt(stored.receipt, {
      timezone: stored.timezone,
      evatEnabled: true,
      fiscal,
    });
    if (!result.success || result.queued) continue;
    printed += 1;
    if (mark) await markFiscalReprintDone(storeId, fiscal.id);
  }
  return { waiting: events.length, printed };
}
