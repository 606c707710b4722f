/*
 * Checks that a called-off sale leaves no trace in the figures of its day, and neither does a
 * refund made on it. Each case writes the sale to `transactions`, mostly to `sales` as well, then
 * adds a completed return that points to it. The same rows are then read through the day close,
 * the sales history, the orders, the home's book, the breakdowns and the tax report, and every
 * result must be zero or empty.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import { useTestDatabase } from '#tests/database.ts';
import { readDashboardCommercialBook } from './commercial-book.ts';
import { listCommercialSales } from './commercial-sales.ts';
import { readTickets } from './orders/tickets.ts';
import { isStandingSale, ticketsValueCents } from './orders/view-rows.ts';
import { computeDayClose } from './till/day-close.ts';
import { listHourlySalePoints, listTopCustomers } from './till/sales-breakdowns.ts';
import { loadTaxReport } from './till/tax-report.ts';

const db = useTestDatabase();
const storeId = 's';
const DAY = '2026-03-10';
/**
 * Midday in UTC stays on the same date in any zone less than twelve hours away, so the day's
 * bounds play no part.
 */
const NOON = `${DAY}T12:00:00.000Z`;

async function figures() {
  // This list still holds voided sales, so the zeros must come from the day close itself.
  const close = computeDayClose(await listCommercialSales(storeId, DAY, DAY), null, [DAY]);
  const summary = await salesService.getSalesSummary({ storeId });
  const { orders } = await readTickets({ storeId, unbounded: true });
  const [customers, hours] = [await listTopCustomers(storeId, DAY, DAY), await listHourlySalePoints(storeId, DAY, DAY)];
  const home = (await readDashboardCommercialBook(db, { storeId })).totalSales;
  // Last, as it fills in missing rows of `sales`.
  const tax = await loadTaxReport(storeId, { from: `${DAY}T00:00:00.000Z`, to: `${DAY}T23:59:59.999Z` });
  return {
    dayClose: [close.txCount, close.netCents, close.returnCents],
    home,
    history: [summary.transactionCount, summary.totalOrderValueCents],
    orders: [orders.filter(isStandingSale).length, ticketsValueCents(orders)],
    customers,
    hours,
    tax: tax.filter((row) => row.netCents !== 0),
  };
}

/**
 * With null for the sale there is no `sales` row, and the readers have only the transaction to
 * judge by.
 */
type Rows = [sale: Partial<Row<'sales'>> | null, transaction: Partial<Row<'transactions'>>];

test.each<Rows>([
  [{ lifecycle_status: 'cancelled' }, { metadata: '{"fulfillmentStatus":"cancelled"}' }],
  [{ lifecycle_status: 'canceled' }, { payment_status: 'canceled' }],
  [{ lifecycle_status: 'voided' }, { payment_status: 'cancelled' }],
  [{ lifecycle_status: 'void' }, { payment_status: 'void' }],
  [null, { payment_status: 'cancelled' }],
  [null, { payment_status: 'voided' }],
])(
  'a sale with %j and its transaction with %j is in no figure, nor is what was refunded of it',
  async (sale, transaction) => {
    const shared = {
      id: 'a',
      store_id: storeId,
      subtotal_cents: 900,
      tax_cents: 100,
      total_cents: 1000,
      created_at: NOON,
    };
    const tax_breakdown = '{"components":[{"code":"VAT","cents":100}]}';
    // Paid and received, so only the lifecycle status can keep this sale out.
    const paid = { placed_at: NOON, buyer_payment_status: 'paid', store_funds_status: 'received', tax_breakdown };
    // The case is spread last, so its status replaces 'completed'. The first case sets none and
    // stays completed.
    await insertRow('transactions', { ...shared, payment_status: 'completed', payment_method: 'cash', ...transaction });
    if (sale) await insertRow('sales', { ...shared, ...paid, ...sale });
    const refund = { payment_ref: 'a', payment_status: 'completed', metadata: '{"type":"return","returnedItems":[]}' };
    await insertRow('transactions', { ...shared, ...refund, id: 'r', total_cents: -200 });
    // Were the refund counted alone, `home` would be -200 and the day close would show 200
    // returned.
    expect(await figures()).toEqual({
      dayClose: [0, 0, 0],
      home: 0,
      history: [0, 0],
      orders: [0, 0],
      customers: [],
      hours: [],
      tax: [],
    });
  },
);
