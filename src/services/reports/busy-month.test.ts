/*
 * Fills a test database with a month of sales and checks that the reports agree on it. liveAMonth
 * writes more sales than a list of tickets may hold, each of them both as a sale and as a
 * transaction under the same id. The first test compares the reports with the day close or with
 * sums worked out by hand. The second compares summed tickets with the list of a day that is short
 * enough to be whole.
 */
import { afterEach, expect, test } from 'vitest';
import { insertRow, upsertRows } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { listBusinessDates } from '#lib/calendar/index.ts';
import { setClock } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { useTestDatabase } from '#tests/database.ts';
import { countTickets, listCommercialSales, sumCommercialSales } from './commercial-sales.ts';
import { loadSoldProducts } from './orders/product-sales.ts';
import { salesHeldHeaderCents, salesOutstandingHeaderCents, salesReceivedHeaderCents } from './orders/ticket-money.ts';
import { sumTickets } from './orders/ticket-sums.ts';
import { loadOrderReport, readTickets } from './orders/tickets.ts';
import { isStandingSale, ticketsValueCents } from './orders/view-rows.ts';
import { loadCashDrawer } from './till/cash-drawer.ts';
import { buildCashierPerformance } from './till/cashier-performance.ts';
import { computeDayClose, countedSales } from './till/day-close.ts';
import { loadReceived } from './till/received.ts';
import { listConcessions } from './till/returns-discounts.ts';
import { listCategorySales, listHourlySalePoints, listTopCustomers } from './till/sales-breakdowns.ts';
import { loadTaxReport } from './till/tax-report.ts';

useTestDatabase();
afterEach(() => setClock());

const [FIRST, LAST] = ['2026-03-01', '2026-03-31'];
const DATES = listBusinessDates(FIRST, LAST);
const PLAIN = 3100;
const json = JSON.stringify;

type Sale = Partial<Row<'sales'>> & { id: string };

/** Sales as a synced till holds them: 1000 each, of which 100 are tax, paid in cash. */
async function addSales(rows: Sale[], transaction: Partial<Row<'transactions'>> = {}): Promise<void> {
  // A row's own fields are spread last and win over these. The tax breakdown follows the row's own
  // tax where it has one, so the two agree.
  const sales = rows.map((row) => ({
    store_id: 's',
    placed_at: '2026-03-10T12:00:00.000Z',
    subtotal_cents: 900,
    tax_cents: 100,
    total_cents: 1000,
    payment_method: 'cash',
    buyer_payment_status: 'paid',
    amount_paid_cents: 1000,
    store_funds_status: 'received',
    lifecycle_status: 'completed',
    fulfillment_status: 'delivered',
    cashier_id: 'ama',
    tax_breakdown: json({ components: [{ code: 'VAT', cents: row.tax_cents ?? 100 }] }),
    ...row,
  }));
  await upsertRows('sales', sales);
  // The transaction carries the sale's source as its metadata. The second argument goes on every
  // transaction of the call, so a sale that needs fields of its own there is added alone.
  await upsertRows(
    'transactions',
    sales.map(({ id, placed_at, subtotal_cents, tax_cents, total_cents, payment_method, cashier_id, ...sale }) => ({
      id,
      store_id: 's',
      created_at: placed_at,
      subtotal_cents,
      tax_cents,
      total_cents,
      payment_method,
      cashier_id,
      payment_status: 'completed',
      metadata: sale.source ?? '{}',
      ...transaction,
    })),
  );
  const goods = { product_id: 'rice', product_name: 'Rice', quantity: 1, selected_uom_name: 'bag' };
  // A line is worth what its sale came to after discount, 800 for the coupon, so the products add
  // up to the same as the sales.
  const lines = sales.map(({ id, total_cents }) => ({
    id: `${id}-line`,
    ...goods,
    subtotal_cents: total_cents,
    unit_price_cents: total_cents,
  }));
  await upsertRows(
    'sale_items',
    lines.map((line, n) => ({ ...line, sale_id: sales[n]!.id })),
  );
  await upsertRows(
    'transaction_items',
    lines.map((line, n) => ({ ...line, transaction_id: sales[n]!.id })),
  );
}

/** Counts 3,106 sales for 3,106,000 less 200 of a coupon, and 400 that came back. */
async function liveAMonth(): Promise<void> {
  // The last one, n = 3099, falls 43,386 minutes in, on 31 March at 03:06, so all of them lie
  // within the month.
  const minute = (n: number) => new Date(Date.parse(`${FIRST}T00:00:00Z`) + n * 14 * 60_000).toISOString();
  // Every fifth sale is paid by mobile money and still in escrow: 620 of the 3,100, which leaves
  // 2,480 in cash.
  await addSales(
    Array.from({ length: PLAIN }, (_, n) => ({
      id: `plain-${n}`,
      placed_at: minute(n),
      cashier_id: n % 2 ? 'ama' : 'kofi',
      ...(n % 5 === 0 && { payment_method: 'mobile_money', store_funds_status: 'in_escrow' }),
    })),
  );
  await addSales([{ id: 'voided', lifecycle_status: 'voided' }], { payment_status: 'cancelled', outcome: 'voided' });
  // Each leaves its own mark in the figures: 200 off, 300 by card beside 700 in cash, 1000 of
  // store credit, and a sale of which 400 later comes back.
  await addSales([
    { id: 'coupon', discount_cents: 200, subtotal_cents: 700, total_cents: 800, amount_paid_cents: 800 },
    { id: 'card too', source: json({ card_paid_cents: 300, amountReceivedCents: 700, isPartial: true }) },
    { id: 'credit', source: json({ creditApplied: 1000 }) },
    { id: 'returned' },
  ]);
  const owing = { buyer_payment_status: 'unpaid', amount_paid_cents: 0, store_funds_status: 'not_received' };
  await addSales([{ id: 'owed', payment_method: 'on_account', customer_id: 'esi', ...owing }], { customer_id: 'esi' });
  await addSales([{ id: 'door', payment_method: 'cod', fulfillment_status: 'packed', ...owing }]);
  await insertRow('customers', { id: 'esi', store_id: 's', name: 'Esi', credit_balance_cents: 1000 });
  const debt = { customer_id: 'esi', store_id: 's', transaction_id: 'owed', created_at: '2026-03-10T12:00:00.000Z' };
  await insertRow('credit_transactions', { id: 'debt', type: 'debit', amount_cents: 1000, ...debt });
  // The return is a transaction with no row in sales. It points back to its sale by payment_ref
  // and by its metadata, and comes three weeks later under another cashier.
  await insertRow('transactions', {
    id: 'back',
    store_id: 's',
    created_at: '2026-03-31T20:00:00.000Z',
    total_cents: -400,
    tax_cents: -40,
    payment_method: 'cash',
    payment_status: 'completed',
    payment_ref: 'returned',
    cashier_id: 'manager',
    metadata: json({ type: 'return', originalTransactionId: 'returned', returnedItems: [{ quantity: 1 }] }),
  });
}

test('every report of a month holds all of it, however many sales that is', async () => {
  // On 2 April, 'lastMonth' means March.
  setClock(() => Date.parse('2026-04-02T09:00:00Z'));
  await liveAMonth();
  const [tickets, sold] = [PLAIN + 6, (PLAIN + 6) * 1000 - 200];

  const sales = await sumCommercialSales('s', FIRST, LAST, null);
  // Fewer than 500 rows for 3,106 sales means that the rows are sums over several sales.
  expect(sales.length).toBeLessThan(500);
  const close = computeDayClose(sales, null, DATES);
  expect(close).toMatchObject({
    txCount: tickets,
    netCents: sold - 400,
    returnCents: 400,
    discountCents: 200,
    creditExtendedCents: 1000,
    taxChargedCents: tickets * 100,
  });
  expect(close.tender).toContainEqual({ method: 'store_credit', cents: 1000, count: 1 });

  // A day has fewer sales than a list may hold, so one by one they must come to the same.
  const days = await Promise.all(
    DATES.map(async (day) => countedSales(await listCommercialSales('s', day, day), null, [day])),
  );
  const oneByOne = computeDayClose(days.flat(), null, DATES);
  // The cashiers may come in another order in the two results, so their rows are compared as
  // sorted text.
  const inOrder = (rows: { netCents?: number; cents?: number }[]) => rows.map((row) => json(row)).sort();
  expect({ ...close, cashiers: inOrder(close.cashiers) }).toEqual({
    ...oneByOne,
    cashiers: inOrder(oneByOne.cashiers),
  });
  const received = await loadReceived(sales, close);
  expect(received).toEqual(await loadReceived(days.flat(), close));

  const net = (rows: { netCents: number }[]) => sumBy(rows, (row) => row.netCents);
  // What was sold is 3,105,800 here, before the return. The concessions are the 200 of the coupon
  // and the 400 that came back.
  expect({
    hours: net(await listHourlySalePoints('s', FIRST, LAST)),
    customers: net(await listTopCustomers('s', FIRST, LAST)),
    categories: await listCategorySales('s', FIRST, LAST),
    cashiers: net(buildCashierPerformance({ sales, timezone: 'Africa/Accra', dates: DATES, sparklineDates: DATES })),
    concessions: sumBy(listConcessions(sales, close), (row) => row.cents),
    tax: net(await loadTaxReport('s', { from: `${FIRST}T00:00:00.000Z`, to: `${LAST}T23:59:59.999Z` })),
  }).toEqual({
    hours: sold,
    customers: sold,
    cashiers: sold,
    concessions: 600,
    tax: close.taxCents,
    categories: [{ category: 'Uncategorized', qty: tickets, sold: `3,106 bags`, netCents: sold, tickets }],
  });
  const { salesCents, refundedCents } = await loadCashDrawer('s', FIRST, LAST, 'Africa/Accra');
  // The plain cash sales make 2,480,000. The coupon sale, the cash part of the card sale and the
  // returned sale bring it to 2,482,500, and the refund stands apart.
  expect([salesCents, refundedCents]).toEqual([((PLAIN * 4) / 5) * 1000 + 800 + 700 + 1000, 400]);

  const history = await loadOrderReport({ storeId: 's' }, 'lastMonth');
  // The list stops at 2,000 orders, but its sums cover the whole month, and the checks below rest
  // on them.
  expect([history.orders.length, history.isCapped]).toEqual([2000, true]);
  const { tickets: all, ledgers } = history.sums!;
  expect(ticketsValueCents(all)).toBe(close.netCents);
  expect(countTickets(all.filter(isStandingSale))).toBe(tickets);
  expect(salesReceivedHeaderCents(all, ledgers)).toBe(received.receivedCents);
  expect(salesHeldHeaderCents(all, ledgers)).toBe(received.heldCents);
  // The unpaid sales 'owed' and 'door', 1000 each.
  expect(salesOutstandingHeaderCents(all)).toBe(2000);
  expect((await loadOrderReport({ storeId: 's' }, 'lastMonth', { owingOnly: true })).isCapped).toBe(false);
  const { products } = await loadSoldProducts({ storeId: 's' }, history.range);
  // The lines are stored for the sale and again for its transaction, yet count once. The returned
  // bag is not taken off here.
  expect(products).toMatchObject([{ quantity: tickets, salesCents: sold, orderCount: tickets, lineCount: tickets }]);
});

test('what a list of tickets comes to, their sums do too', async () => {
  await liveAMonth();
  // From 10 March on there are 2,174 plain sales alone, more than the 2,000 that a list holds.
  const range = { startDate: new Date('2026-03-10T00:00:00Z'), endDate: new Date('2026-04-01T00:00:00Z') };
  const rows = await readTickets({ storeId: 's', ...range });
  expect(rows.isCapped).toBe(true);
  // This day has 103 plain sales and the seven others placed at noon, so its list is whole and can
  // be held against the sums.
  const day = { ...range, endDate: new Date('2026-03-11T00:00:00Z') };
  const figuresOf = ({ tickets, ledgers }: Awaited<ReturnType<typeof sumTickets>>) => ({
    value: ticketsValueCents(tickets),
    count: countTickets(tickets.filter(isStandingSale)),
    received: salesReceivedHeaderCents(tickets, ledgers),
    held: salesHeldHeaderCents(tickets, ledgers),
    due: salesOutstandingHeaderCents(tickets),
  });
  // The seven sales at noon keep the default cashier 'ama', so kofi's figures come from plain
  // sales alone.
  for (const cashierId of [null, 'ama', 'kofi']) {
    const { orders, ledgers } = await readTickets({ storeId: 's', cashierId, ...day });
    expect(figuresOf(await sumTickets({ storeId: 's', cashierId }, day))).toEqual(
      figuresOf({ tickets: orders, ledgers: new Map(ledgers) }),
    );
  }
});
