/*
 * Checks an outlet's sales book against a test database: which sales count, whose they are, and on
 * which local day or hour they fall. Two helpers fill the two places a sale can be kept, sales
 * with sale_items and transactions with transaction_items, and the tests then read the book back
 * through readDashboardCommercialBook or readOutletBook. Amounts are often doublings or powers of
 * ten, so a wrong total shows which row slipped in or fell out.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { tillBusinessRange } from '#lib/calendar/index.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import { filterBySaleOrigin } from '#services/sales/sale-origin.ts';
import { useTestDatabase } from '#tests/database.ts';
import { readDashboardCommercialBook } from './commercial-book.ts';
import { bucketSalesTrend, readOutletBook } from './dashboard.ts';
import { readTickets } from './orders/tickets.ts';
import { ticketsValueCents } from './orders/view-rows.ts';

const db = useTestDatabase();
/**
 * Also serves as the current time when the days test works out its presets, so "today" there is 10
 * March 2026.
 */
const NOON = '2026-03-10T12:00:00.000Z';

/**
 * Paid and in store 's' unless row says otherwise: row is spread last, so it overrides the
 * defaults. The one item carries the sale's whole amount.
 */
async function addSale(id: string, cents: number, row: Partial<Row<'sales'>> = {}) {
  await insertRow('sales', {
    id,
    store_id: 's',
    placed_at: NOON,
    total_cents: cents,
    buyer_payment_status: 'paid',
    ...row,
  });
  await insertRow('sale_items', {
    id,
    sale_id: id,
    product_id: 'rice',
    product_name: 'Rice',
    quantity: 1,
    subtotal_cents: cents,
  });
}

/**
 * A negative amount writes a return: with -50 the quantity is Math.sign(-50) = -1, so the item
 * takes one unit back.
 */
async function addTransaction(id: string, cents: number, product_id = 'rice') {
  await insertRow('transactions', {
    id,
    store_id: 's',
    created_at: NOON,
    total_cents: cents,
    payment_status: 'completed',
  });
  await insertRow('transaction_items', {
    id,
    transaction_id: id,
    product_id,
    quantity: Math.sign(cents),
    subtotal_cents: cents,
  });
}

test('each paid sale counts once, less returns', async () => {
  // One id in both tables stands for one sale; added twice it would make 200.
  await addSale('both', 100);
  await addTransaction('both', 100);
  await addSale('cancelled', 200, { lifecycle_status: 'cancelled' });
  await addTransaction('cancelled', 200);
  await addSale('unpaid', 400, { buyer_payment_status: 'unpaid' });
  await addSale('elsewhere', 800, { store_id: 'other' });
  await addSale('free', 0);
  await addTransaction('soap', 50, 'soap');
  await addTransaction('soap back', -50, 'soap');

  // The sales come to 100 + 0 + 50 - 50 = 100 and the items to 1 + 1 + 1 - 1 = 2. Soap nets to
  // nothing and must be missing from topProducts, while the free rice adds a unit but no revenue.
  expect(await readDashboardCommercialBook(db, { storeId: 's' })).toMatchObject({
    totalSales: 100,
    visitCount: 2,
    totalItemsSold: 2,
    topProducts: [{ id: 'rice', name: 'Rice', total_qty: 2, total_rev: 100 }],
  });
  const nothing = { totalSales: 0, visitCount: 0, trend: [], topProducts: [], totalItemsSold: 0 };
  expect(await readDashboardCommercialBook(db, { storeId: 's', matchNone: true })).toEqual(nothing);
});

test("a cashier's book holds no colleague's sale, in neither table", async () => {
  await addSale('mine', 1, { cashier_id: 'akosua' });
  await addSale('theirs', 10, { cashier_id: 'esi' });
  await addTransaction('nobodys', 100);
  // A total of 11 would mean a colleague's sale came in, and 101 the transaction that names no
  // cashier.
  expect(await readDashboardCommercialBook(db, { storeId: 's', cashierId: 'akosua' })).toMatchObject({
    totalSales: 1,
    totalItemsSold: 1,
  });
});

test('what a manager takes back comes off the sales of the cashier who sold it, at home, in the list and in the summary', async () => {
  for (const [id, cents, cashier_id] of [
    ['mine', 1000, 'akosua'],
    ['theirs', 5000, 'esi'],
    ['nobodys', 300, null],
  ] as const) {
    const visit_id = id === 'theirs' ? 'visit' : null;
    await addSale(id, cents, { cashier_id, visit_id });
    const sold = { id, store_id: 's', created_at: NOON, total_cents: cents, payment_status: 'completed', cashier_id };
    await insertRow('transactions', { ...sold, visit_id });
    // The return is tied to its sale by payment_ref, while its cashier is kwabena. It carries no
    // visit_id either, so the 4500 below holds only if it takes its origin from the sale.
    const back = {
      ...sold,
      id: `${id} back`,
      total_cents: -cents / 10,
      payment_ref: id,
      metadata: '{"type":"return"}',
    };
    await insertRow('transactions', { ...back, cashier_id: 'kwabena' });
  }
  const netOf = async (cashierId: string) => {
    const query = { storeId: 's', cashierId };
    const { orders } = await readTickets({ ...query, unbounded: true });
    const { totalRevenueCents } = await salesService.getSalesSummary(query);
    return [(await readDashboardCommercialBook(db, query)).totalSales, ticketsValueCents(orders), totalRevenueCents];
  };
  // 1000 sold less the 100 taken back. Kwabena, who took it back, gets 0 rather than a negative
  // total.
  expect(await netOf('akosua')).toEqual([900, 900, 900]);
  expect(await netOf('kwabena')).toEqual([0, 0, 0]);
  const { orders } = await readTickets({ storeId: 's', unbounded: true });
  // One sale has a visit: 5000 less its return of 500.
  expect(ticketsValueCents(filterBySaleOrigin(orders, 'field'))).toBe(4500);
});

// buyer_payment_status stays pending throughout, so a sale can count only through its collection.
// That collection is of 1 cent, yet the sale then counts whole: applied 1 + cleared 1000 = 1001.
test('a sale on account counts from its first collection, without waiting for the cloud', async () => {
  const account = { store_id: 's', customer_id: 'ama', amount_cents: 1 };
  const shares = { applied: 1, pending: 10, reversed: 100 };
  for (const [status, cents] of Object.entries(shares)) {
    await addSale(status, cents, { buyer_payment_status: 'pending' });
    const share = { ...account, id: status, sale_id: status, credit_transaction_id: status, status };
    await insertRow('payment_allocations', share);
  }
  for (const [status, cents] of Object.entries({ cleared: 1000, bounced: 10_000 })) {
    await addSale(status, cents, { buyer_payment_status: 'pending' });
    const cheque = { type: 'cheque', cheque_details: JSON.stringify({ status }) };
    await insertRow('credit_transactions', { ...account, ...cheque, id: status, transaction_id: status });
  }
  expect(await readDashboardCommercialBook(db, { storeId: 's' })).toMatchObject({ totalSales: 1001, visitCount: 2 });
});

test("days and hours are the outlet's", async () => {
  // Lagos is an hour ahead of UTC, so 22:59:59.999Z is the last millisecond of Sunday 8 March
  // there, and 23:00Z is already Monday's midnight.
  await addSale('sunday night', 1, { placed_at: '2026-03-08T22:59:59.999Z' });
  await addSale('monday', 10, { placed_at: '2026-03-08T23:00:00.000Z' });
  await addSale('tuesday dawn', 100, { placed_at: '2026-03-10T05:30:00.000Z' });
  const timezone = 'Africa/Lagos';
  async function trendOf(preset: string) {
    const period = { storeId: 's', timezone, range: tillBusinessRange(preset, timezone, Date.parse(NOON)) };
    return bucketSalesTrend((await readOutletBook(period)).trend, period);
  }
  expect(await trendOf('thisWeek')).toEqual([
    { label: '9 Mar', value: 10 },
    { label: '10 Mar', value: 100 },
  ]);
  // 05:30Z is 6:30 in Lagos, before the usual opening at 8, so the hours have to start earlier, at
  // 6.
  expect((await trendOf('today'))[0]).toEqual({ label: '6a', value: 100 });
});

test('a database without the sales tables answers from its transactions', async () => {
  await addTransaction('old', 100);
  // With sale_items gone, the figures have to come from the transaction and its item. The query is
  // empty too, so no store needs to be named.
  await db.exec('DROP TABLE sale_items');
  expect(await readDashboardCommercialBook(db, {})).toMatchObject({ totalSales: 100, totalItemsSold: 1 });
});
