/*
 * Runs getSnapshot against a test database under a fixed clock, from inserted rows to finished
 * report rows. Each test adds transactions, with a sale or an order beside them where the case
 * needs one, and then compares either the ids listed or some fields of the snapshot. The cases
 * cover the date window and its cap, who may see which sale, the derived statuses and amounts, the
 * filters, and the choice between two sources of line items. The last one also folds those items
 * into product totals.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { DAY_MS, setClock, toIso } from '#lib/time.ts';
import { useTestDatabase } from '#tests/database.ts';
import { type OrderReportQuery, orderReportsService } from './order-reports-service.ts';
import { aggregateLineItemsByProduct } from './product-sales.ts';

useTestDatabase();
const json = JSON.stringify;
/**
 * Months count from zero here, so this is noon on 20 June 2026 in local time. Sales and query
 * dates are both measured back from it.
 */
const NOW = new Date(2026, 5, 20, 12).getTime();
const daysAgo = (days: number) => toIso(NOW - days * DAY_MS);

// The window ends at the current day when no end date is given, so the clock must stand still for
// the expected ages to hold.
beforeEach(() => setClock(() => NOW));
afterEach(() => setClock());

/**
 * Leaving out `sale` or `order` means no such row exists. An empty object still inserts one with
 * the shared values, which is how the void gets a sale row.
 */
interface Rows {
  transaction?: Partial<Row<'transactions'>>;
  sale?: Partial<Row<'sales'>>;
  order?: Partial<Row<'orders'>>;
}

/**
 * All rows of one ticket share an id. The overrides are spread last, so a case can replace any
 * default, even the store. Without overrides it is a completed cash payment of 1000 cents made
 * now.
 */
async function add(id: string, { transaction, sale, order }: Rows = {}) {
  const shared = { id, store_id: 's', total_cents: 1000, created_at: daysAgo(0) };
  await insertRow('transactions', { ...shared, payment_status: 'completed', payment_method: 'cash', ...transaction });
  if (sale) await insertRow('sales', { ...shared, placed_at: daysAgo(0), ...sale });
  if (order) await insertRow('orders', { ...shared, order_date: daysAgo(0), ...order });
}

const snapshot = (query: Partial<OrderReportQuery> = {}) => orderReportsService.getSnapshot({ storeId: 's', ...query });
const idsOf = async (query: Partial<OrderReportQuery>) => (await snapshot(query)).orders.map(({ id }) => id);

// With only a start, the window runs forward from it, so a start 61 days back ends before the sale
// of 10 days ago. With a start too far from the end, the end wins: 90 to 1 days ago lists 10 and
// 30 but not 35. The last case reads one row and still lists the sale of 60 days ago, once,
// although its id is given twice beside a blank one.
test.each<[Partial<OrderReportQuery>, number[]]>([
  [{}, [0, 10, 30]],
  [{ unbounded: true }, [0, 10, 30, 35, 60]],
  [{ endDate: daysAgo(9) }, [10, 30, 35]],
  [{ startDate: daysAgo(61) }, [30, 35, 60]],
  [{ startDate: daysAgo(90), endDate: daysAgo(1) }, [10, 30]],
  [{ startDate: daysAgo(11), endDate: daysAgo(1) }, [10]],
  [{ maxRows: 1, includeSaleIds: ['60', '0', '60', ''] }, [0, 60]],
])('the window of %o holds the sales of %o days ago', async (query, days) => {
  // The age doubles as the id, so the expected days can be compared with the ids directly, newest
  // first.
  for (const age of [0, 10, 30, 35, 60]) await add(String(age), { transaction: { created_at: daysAgo(age) } });
  expect(await idsOf(query)).toEqual(days.map(String));
  // With maxRows at 1 the window still holds the sales of 0, 10 and 30 days ago, so two stay
  // unread and the snapshot must say so.
  expect((await snapshot(query)).isCapped).toBe(query.maxRows === 1);
});

// Asking by id lifts the window and the filters, but not the cashier, the store or a deletion. The
// deletion is marked on the sale row alone, while its transaction still stands.
test("a cashier's own sales exclude a colleague's, even one that is asked for by id", async () => {
  await add('mine', { transaction: { cashier_id: 'ama' } });
  await add('theirs', { transaction: { cashier_id: 'kofi' } });
  await add('elsewhere', { transaction: { cashier_id: 'ama', store_id: 'other' } });
  await add('deleted', { transaction: { cashier_id: 'ama' }, sale: { deleted_at: daysAgo(0) } });
  expect(await idsOf({ cashierId: 'ama', includeSaleIds: ['theirs', 'elsewhere', 'deleted'] })).toEqual(['mine']);
});

// Each case names only the fields it is about, and the others may hold anything. In the order paid
// by phone, the confirmation outweighs the pending transaction, and the order's 900 cents outweigh
// the transaction's 1000.
test.each<[string, Rows, object]>([
  [
    'a sale at the till',
    { sale: { fulfillment_status: 'fulfilled', store_funds_status: 'received', amount_paid_cents: 1000 } },
    { displayStatusKey: 'others', displayStatusLabel: 'Sale', moneyStatusLabel: 'Paid out', sourceLabel: 'In-store' },
  ],
  ['a part payment', { sale: { amount_paid_cents: 600 } }, { moneyStatusLabel: 'Partial', storeFundsReceived: false }],
  ['a void', { transaction: { payment_status: 'Voided' }, sale: {} }, { displayStatusLabel: 'Cancelled' }],
  [
    'a cancelled order of the till',
    { sale: { lifecycle_status: 'cancelled', fulfillment_status: 'cancelled' } },
    { displayStatusKey: 'cancelled' },
  ],
  [
    'an order on its way',
    { sale: { fulfillment_status: 'out_for_delivery' } },
    { displayStatusKey: 'out_for_delivery' },
  ],
  [
    'an order paid by phone',
    {
      transaction: { payment_status: 'pending', payment_method: 'mobile_money', metadata: json({ order_id: 'a' }) },
      order: { payment_confirmed_at: daysAgo(0), fulfillment_status: 'shipped', shipping_cents: 300, total_cents: 900 },
    },
    {
      displayStatusKey: 'out_for_delivery',
      escrowStatus: 'held_in_escrow',
      moneyStatusLabel: 'In escrow',
      buyerPaid: true,
      storeFundsReceived: false,
      shippingCents: 300,
      totalCents: 900,
    },
  ],
  [
    'an old booking',
    {
      transaction: {
        payment_status: null,
        metadata: json({ fulfillment_mode: 'deliver_later', expectedDeliveryAt: 'soon', deliveryDateLocked: 'true' }),
      },
    },
    { displayStatusKey: 'new', paymentStatus: 'pending', proposedDeliveryAt: 'soon', deliveryDateLocked: true },
  ],
])('%s', async (_, rows, expected) => {
  await add('a', rows);
  // Matching against an array of one also proves that the joined rows give a single ticket.
  expect((await snapshot()).orders).toMatchObject([expected]);
});

// The till sale displays as `others` but keeps `delivered` as its status key, and a filter may
// match either.
test('filters keep a till sale as delivered, and whatever is included', async () => {
  await add('till', { sale: { fulfillment_status: 'fulfilled' } });
  await add('school', { order: { fulfillment_status: 'packed', institution_name: 'School' } });
  expect(await idsOf({ statuses: ['delivered'] })).toEqual(['till']);
  expect(await idsOf({ institutionName: 'School' })).toEqual(['school']);
  // The packed order fails the `new` filter and is listed only because it was included. Counts and
  // institutions are taken from the listed rows, so the till sale adds nothing to `others`, and a
  // status without rows still reports zero.
  expect(await snapshot({ statuses: ['new'], includeSaleIds: ['school'] })).toMatchObject({
    institutions: ['School'],
    statusCounts: { packed: 1, others: 0, approved: 0 },
  });
});

// The short reason exists only on the sale's lines, so it shows which source was read. With one of
// two lines copied, the transaction's lines are still used.
test("a sale's lines are taken once all are there, and fold into products", async () => {
  await add('a', { sale: {} });
  const soap = { product_id: 'soap', product_name: 'Soap' };
  const boxes = { ...soap, id: '1', quantity: 2, unit_price_cents: 500, subtotal_cents: 1000 };
  const pieces = { ...soap, id: '2', quantity: 5, unit_price_cents: 50, subtotal_cents: 250 };
  const items = async () => (await snapshot()).orders[0]!.items;
  for (const line of [boxes, pieces]) await insertRow('transaction_items', { ...line, transaction_id: 'a' });
  await insertRow('sale_items', { ...boxes, sale_id: 'a', selected_uom_abbreviation: 'box', short_reason: 'Sold out' });
  expect(await items()).toMatchObject([{ shortReason: null }, { shortReason: null }]);
  await insertRow('sale_items', { ...pieces, sale_id: 'a', selected_uom_name: 'pcs' });
  expect(await items()).toMatchObject([{ shortReason: 'Sold out' }, { shortReason: null }]);
  // Two boxes at 500 and five pieces at 50 make 1000 + 250 = 1250 cents. Units and prices differ,
  // so there is no single unit price, and two lines of one ticket count as one order.
  expect(aggregateLineItemsByProduct(await items())).toMatchObject([
    { qtyLabel: '2 boxes · 5 pcs', uomLabel: 'Mixed', unitPriceCents: null, salesCents: 1250, orderCount: 1 },
  ]);
});
