/*
 * Runs the till reports against a test database with a fixed clock and a small catalog. `addSale`
 * writes a sale as rows of `sales` and `addLegacy` as rows of `transactions`, so the tests can
 * check that the reports take in both and count a sale held in both once. Most expectations
 * compare amounts that tell by their size which sale went in. The credit tests also write the
 * customer's account, where a negative amount is credit and a positive one is debt.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { insertRow, upsertRows } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { setClock } from '#lib/time.ts';
import { useTestDatabase } from '#tests/database.ts';
import { listCommercialSales } from '../commercial-sales.ts';
import { topStockHoldings } from '../offered.ts';
import { computeDayClose } from './day-close.ts';
import { listConcessions, withOtherSales } from './returns-discounts.ts';
import {
  bucketSalesByHour,
  listAgreedSales,
  listCategorySales,
  listHourlySalePoints,
  listTopCustomers,
  visibleTopCustomerRows,
} from './sales-breakdowns.ts';
import { listSpentCredit } from './spent-credit.ts';
import { listInventoryValuation, listSlowStock, listStockOnHand, rollupStockByCategory } from './stock-reports.ts';

const db = useTestDatabase();
const DAY = '2026-03-10';
/**
 * Noon at the outlet, not in UTC: Lagos is an hour ahead, so this is 12:30 there and falls into
 * hour 12.
 */
const NOON = `${DAY}T11:30:00.000Z`;

/**
 * The sale and its one line share an id, so a test that adds a second line has to give that an id
 * of its own. `row` changes the sale, not the line.
 */
async function addSale(id: string, product_id: string, cents: number, row: Partial<Row<'sales'>> = {}) {
  await insertRow('sales', { id, store_id: 's', placed_at: NOON, total_cents: cents, ...row });
  await insertRow('sale_items', { id, sale_id: id, product_id, quantity: 1, subtotal_cents: cents });
}

/**
 * The same sale as it stands in `transactions`. It is completed unless `row` says otherwise.
 */
async function addLegacy(id: string, product_id: string, cents: number, row: Partial<Row<'transactions'>> = {}) {
  const sale = { id, store_id: 's', created_at: NOON, total_cents: cents, payment_status: 'completed' };
  await insertRow('transactions', { ...sale, ...row });
  await insertRow('transaction_items', { id, transaction_id: id, product_id, quantity: 1, subtotal_cents: cents });
}

// The five products differ in what the stock tests need: oil has a fraction on hand, soap no cost
// and a stock equal to its threshold, salt nothing left, and retired is inactive with stock
// remaining.
beforeEach(async () => {
  // Ages in days are counted from here, so 10 March at 11:30 UTC is 20 days ago.
  setClock(() => Date.parse('2026-03-30T12:00:00.000Z'));
  await upsertRows('store_settings', [{ store_id: 's', timezone: 'Africa/Lagos' }]);
  await insertRow('product_categories', { id: 'food', store_id: 's', name: 'Food' });
  const products = [
    { id: 'rice', stock_quantity: 20, cost_cents: 100, price_cents: 150, shelf_label_id: 'food' },
    { id: 'oil', stock_quantity: 2.5, cost_cents: 333, price_cents: 400, shelf_label_id: 'food' },
    { id: 'soap', stock_quantity: 30, low_stock_threshold: 30, price_cents: 10 },
    { id: 'salt', stock_quantity: 0 },
    { id: 'retired', stock_quantity: 9, is_active: 0 },
  ];
  for (const product of products) await insertRow('products', { store_id: 's', name: product.id, ...product });
});
afterEach(() => setClock());

test("customers, categories and hours count each sale of the outlet's day once", async () => {
  await insertRow('customers', { id: 'ama', store_id: 's', name: 'Ama' });
  // The same id goes into both tables, and has to come out as one visit of 5000.
  await addSale('both', 'rice', 5000, { customer_id: 'ama' });
  await addLegacy('both', 'rice', 5000, { customer_id: 'ama' });
  // Half past midnight on 10 March in Lagos, though still 9 March in UTC. The next sale is an hour
  // earlier and belongs to the day before.
  await addSale('after midnight', 'soap', 100, { placed_at: '2026-03-09T23:30:00.000Z' });
  await addSale('day before', 'rice', 7, { placed_at: '2026-03-09T22:30:00.000Z' });
  await addSale('void', 'rice', 7, { lifecycle_status: 'voided' });
  await addSale('stored return', 'rice', -7);
  await addLegacy('unreadable', 'oil', 200, { metadata: '{broken' });
  await addLegacy('pending', 'oil', 400, { payment_status: 'pending' });
  await addLegacy('return', 'oil', 7, { metadata: '{"type":"return"}' });

  // The three sales without a customer are 100, 200 and 400, together 700. Any of the 7s that
  // slipped in would show in the sum.
  const customers = await listTopCustomers('s', DAY, DAY);
  expect(customers).toMatchObject([
    { customerId: 'ama', name: 'Ama', visits: 1, netCents: 5000 },
    { customerId: null, name: 'Walk-in / unassigned', visits: 3, netCents: 700, lastAt: NOON },
  ]);
  expect(visibleTopCustomerRows(customers, false)).toEqual([customers[0]]);
  // The pending 400 counts for customers and hours but not here: Food is 5000 and 200.
  expect(await listCategorySales('s', DAY, DAY)).toEqual([
    { category: 'Food', qty: 2, sold: '2', netCents: 5200, tickets: 2 },
    { category: 'Uncategorized', qty: 1, sold: '1', netCents: 100, tickets: 1 },
  ]);
  const hours = bucketSalesByHour(await listHourlySalePoints('s', DAY, DAY), 'Africa/Lagos');
  expect(hours.filter((hour) => hour.tickets > 0)).toEqual([
    { hour: 0, label: '12a', netCents: 100, tickets: 1 },
    { hour: 12, label: '12p', netCents: 5600, tickets: 3 },
  ]);
});

test('a sale at agreed prices is listed with what it came to below the public ones', async () => {
  await insertRow('customers', { id: 'ama', store_id: 's', name: 'Ama' });
  // The price is part of the line's id because one sale gets several lines. The public price is
  // 500 throughout, so each line's difference is easy to follow.
  const agreed = async (id: string, unit_price_cents: number, row: Partial<Row<'transaction_items'>>) => {
    const subtotal_cents = unit_price_cents * (row.quantity ?? 1);
    const terms = { price_source: 'agreed', public_unit_price_cents: 500, unit_price_cents, subtotal_cents } as const;
    await insertRow('transaction_items', { id: `${id}:${unit_price_cents}`, transaction_id: id, ...terms, ...row });
  };
  await insertRow('users', { id: 'kofi', first_name: 'Kofi' });
  for (const id of ['sold', 'dearer', 'void'])
    await addSale(id, 'rice', 900, { customer_id: 'ama', cashier_id: 'yaw' });
  // The seller comes from this metadata. `sales` names yaw as cashier, and the report still has to
  // say Kofi.
  await insertRow('transactions', { id: 'sold', store_id: 's', metadata: '{"cashier_id":"kofi"}' });
  await agreed('sold', 450, { quantity: 2 });
  await agreed('sold', 480, { quantity: 0.5 });
  await agreed('sold', 400, { quantity: 1, price_source: 'price_book' });
  await agreed('dearer', 600, { quantity: 1 });
  await agreed('void', 100, { quantity: 1 });
  await db.run("UPDATE sales SET lifecycle_status = 'voided' WHERE id = 'void'");

  // Two at 450 are 100 below the public price and half a unit at 480 is 10 below, together 110.
  // The `price_book` line was not agreed and adds nothing, and the one at 600 is above the public
  // price, so its sale is not listed.
  const rows = withOtherSales([], { 'Agreed price': await listAgreedSales('s', DAY, DAY) });
  expect(rows).toMatchObject([
    { id: 'sold', kind: 'Agreed price', customerName: 'Ama', cashierName: 'Kofi', cents: 110 },
  ]);
});

test('a sale that was paid with store credit is listed with its customer and seller, unless it was voided', async () => {
  await insertRow('customers', { id: 'ama', store_id: 's', name: 'Ama' });
  await insertRow('users', { id: 'kofi', first_name: 'Kofi' });
  // An order that Kofi has sold and Yaw packs.
  const paid = { customer_id: 'ama', cashier_id: 'yaw', payment_method: 'cash' } as const;
  // The 500 are paid with 300 of credit and 200 received, and the report must list just the 300.
  const metadata = JSON.stringify({ cashier_id: 'kofi', creditApplied: 300, amountReceivedCents: 200 });
  await addLegacy('with credit', 'rice', 500, { ...paid, metadata });
  await addLegacy('without', 'rice', 500, paid);
  const voided = { ...paid, payment_status: 'cancelled', outcome: 'voided' } as const;
  const undone = { void: { at: NOON, refundedBy: { store_credit: 300 } } };
  await addLegacy('void', 'rice', 500, { ...voided, metadata: JSON.stringify({ creditApplied: 300, ...undone }) });

  // The test writes no `money_movements` itself. `listSpentCredit` calls `bookRemainingMoney`
  // before it reads them.
  const rows = withOtherSales([], { 'Store credit': await listSpentCredit('s', DAY, DAY, 'Africa/Lagos') });
  expect(rows).toMatchObject([
    { id: 'with credit', kind: 'Store credit', customerName: 'Ama', cashierName: 'Kofi', cents: 300 },
  ]);
});

test('a sale on account is listed with its seller, or who has added to it, as far as store credit that was there has paid it', async () => {
  await insertRow('customers', { id: 'ama', store_id: 's', name: 'Ama' });
  for (const id of ['Kofi', 'Yaw']) await insertRow('users', { id: id.toLowerCase(), first_name: id });
  const account = { store_id: 's', customer_id: 'ama' };
  const before = { ...account, type: 'credit', created_at: `${DAY}T08:00:00.000Z` } as const;
  // Has to be older than the sales, since just the credit that was there already counts as having
  // paid them.
  await insertRow('credit_transactions', { ...before, id: 'credit', amount_cents: -1000 });
  const sold = { customer_id: 'ama', cashier_id: 'kofi', payment_method: 'on_account' } as const;
  // The sales follow at 10:00, 11:00 and 12:00, and 200 are added to the first at 10:30. The
  // credit of 1000 goes to them in that order: 500, then 200, then the 300 that are left, and
  // nothing for the last.
  for (const [index, id] of ['all', 'in part', 'owed'].entries()) {
    const created_at = `${DAY}T1${index}:00:00.000Z`;
    await addLegacy(id, 'rice', 500, { ...sold, payment_status: 'pending', created_at });
    const debt = { ...account, id, transaction_id: id, created_at };
    await insertRow('credit_transactions', { ...debt, type: 'debit', amount_cents: 500, recorded_by: 'yaw' });
    const share = { ...account, credit_transaction_id: 'credit', sale_id: id, amount_cents: 300, recorded_by: 'yaw' };
    await insertRow('payment_allocations', { ...share, id });
    const added = { ...debt, id: `${id}, added`, created_at: `${DAY}T1${index}:30:00.000Z`, recorded_by: 'yaw' };
    if (id === 'all')
      await insertRow('credit_transactions', { ...added, type: 'debit', amount_cents: 200, cause: 'order_changed' });
  }
  // Yaw has recorded every debt, but is named just for the one whose cause is `order_changed`. The
  // others fall back to Kofi, who sold them, and 'owed' is not listed because no credit reached
  // it.
  const listed = await listSpentCredit('s', DAY, DAY, 'Africa/Lagos');
  expect(listed).toMatchObject([
    { id: 'all', cents: 500, cashierName: 'Kofi' },
    { id: 'all', cents: 200, cashierName: 'Yaw' },
    { id: 'in part', cents: 300, cashierName: 'Kofi' },
  ]);
});

// The hour moves `cancelledAt` to before or after the sale at 12, and the answer has to be the
// same for both.
test.each([11, 13])('an order that was cancelled at %s has taken no store credit from the sale at 12', async (hour) => {
  const account = { store_id: 's', customer_id: 'ama' };
  const cancelled = {
    payment_status: 'cancelled',
    metadata: JSON.stringify({ cancelledAt: `${DAY}T${hour}:30:00.000Z` }),
  };
  await addLegacy('order', 'rice', 500, { customer_id: 'ama', ...cancelled });
  await addLegacy('sale', 'rice', 500, { customer_id: 'ama', payment_status: 'pending' });
  const rows = [
    { id: 'credit', type: 'credit', amount_cents: -500 },
    { id: 'ordered', type: 'debit', amount_cents: 500, transaction_id: 'order' },
    { id: 'sold', type: 'debit', amount_cents: 500, transaction_id: 'sale' },
    { id: 'cancelled', type: 'adjustment', amount_cents: -500, transaction_id: 'order' },
  ] as const;
  // The rows follow an hour apart from 10:00. When the sale is charged at 12:00, the order's debit
  // has used up the credit on paper and its adjustment comes only at 13:00, yet the sale must
  // count as fully covered.
  for (const [index, row] of rows.entries())
    await insertRow('credit_transactions', { ...account, ...row, created_at: `${DAY}T1${index}:00:00.000Z` });
  expect(await listSpentCredit('s', DAY, DAY, 'Africa/Lagos')).toMatchObject([{ id: 'sale', cents: 500 }]);
});

// One case for each place that can name who put the order onto the account: the credit used for
// it, the share of an earlier payment, or the debt itself.
test.each([
  ['store credit is used for it', 'use_credit_allocations', {}],
  ['an earlier payment has a share in it', 'payment_allocations', { credit_transaction_id: 'credit' }],
  ['it is charged', null, {}],
] as const)(
  'an order that is paid days later is listed with who has put it onto the account: %s',
  async (_, table, of) => {
    const account = { store_id: 's', customer_id: 'ama' };
    const before = { ...account, type: 'credit', created_at: '2026-01-01T08:00:00.000Z' } as const;
    await insertRow('credit_transactions', { ...before, id: 'credit', amount_cents: -800 });
    const order = { customer_id: 'ama', cashier_id: 'kofi', payment_method: 'cod', payment_status: 'pending' } as const;
    // The order is from January and the debt from `DAY`. It is listed on `DAY` because the report
    // goes by the time of the debt.
    await addLegacy('order', 'rice', 500, { ...order, created_at: '2026-01-02T08:00:00.000Z' });
    const debt = { ...account, id: 'debt', transaction_id: 'order', created_at: `${DAY}T10:00:00.000Z` };
    // Where an allocation exists, the debt names Kofi so that Yaw can come only from the
    // allocation. Without one the debt itself has to name Yaw. Kofi is the seller throughout, so
    // falling back to the seller would fail each case.
    const recorded_by = table ? 'kofi' : 'yaw';
    await insertRow('credit_transactions', { ...debt, type: 'debit', amount_cents: 500, recorded_by });
    // Kofi has booked it, and Yaw says that store credit pays for it.
    await upsertRows('users', [
      { id: 'kofi', first_name: 'Kofi' },
      { id: 'yaw', first_name: 'Yaw' },
    ]);
    const spent = { ...account, sale_id: 'order', amount_cents: 500, recorded_by: 'yaw' };
    if (table) await insertRow(table, { ...spent, ...of, id: 'spent' });
    const listed = { id: 'order', cents: 500, cashierName: 'Yaw' };
    expect(await listSpentCredit('s', DAY, DAY, 'Africa/Lagos')).toMatchObject([listed]);
  },
);

test('a discount is listed with who gave most of it, whoever packs the order', async () => {
  for (const [id, first_name] of Object.entries({ kofi: 'Kofi', yaw: 'Yaw' }))
    await insertRow('users', { id, first_name });
  const order = { discount_cents: 100, cashier_id: 'yaw', buyer_payment_status: 'paid' } as const;
  await addSale('order', 'rice', 900, order);
  // Of the discount of 100, Yaw added 60 to one order and 40 to the other. That leaves Kofi, the
  // seller, with 40 and 60, so Yaw is named for the first and Kofi for the second.
  for (const [id, discount_cents] of Object.entries({ grown: 60, 'grown a little': 40 })) {
    const source = JSON.stringify({ bookingChanges: [{ cents: 900, discount_cents, by: 'yaw' }] });
    await addSale(id, 'rice', 900, { ...order, source });
  }
  for (const id of ['order', 'grown', 'grown a little'])
    await insertRow('transactions', { id, store_id: 's', metadata: '{"cashier_id":"kofi"}' });
  const sales = await listCommercialSales('s', DAY, DAY);
  const rows = listConcessions(sales, computeDayClose(sales, 'Africa/Lagos', [DAY]));
  expect(rows).toMatchObject([
    { id: 'order', kind: 'Discount', cashierName: 'Kofi', cents: 100 },
    { id: 'grown', kind: 'Discount', cashierName: 'Yaw', cents: 100 },
    { id: 'grown a little', kind: 'Discount', cashierName: 'Kofi', cents: 100 },
  ]);
});

test('a category is counted unit by unit, also where one sale holds several', async () => {
  const line = { sale_id: 'mixed', product_id: 'oil', subtotal_cents: 100 };
  await addSale('mixed', 'rice', 500);
  await insertRow('sale_items', { ...line, id: 'boxes', quantity: 2, selected_uom_name: 'box' });
  await addSale('plain', 'rice', 500);
  // `addSale` sets no unit, so the rice lines get theirs afterwards. One bag in each sale and two
  // boxes in the mixed one make a quantity of 4, which the text keeps apart by unit.
  await db.run("UPDATE sale_items SET selected_uom_name = 'bag' WHERE product_id = 'rice'");
  expect(await listCategorySales('s', DAY, DAY)).toEqual([
    { category: 'Food', qty: 4, sold: '2 bags · 2 boxes', netCents: 1100, tickets: 2 },
  ]);
});

// One sale names the default customer and the other has no customer at all. Both have to land in
// one row with 500 and 900.
test("sales to nobody in particular are one customer's, with an id or without", async () => {
  await insertRow('customers', { id: 'nobody', store_id: 's', name: 'Walk-in Customer', is_default: 1 });
  await addSale('with', 'rice', 500, { customer_id: 'nobody' });
  await addSale('without', 'rice', 900);
  expect(await listTopCustomers('s', DAY, DAY)).toMatchObject([
    { name: 'Walk-in Customer', visits: 2, netCents: 1400 },
  ]);
});

test('a failing query is logged, and the other still answers', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await addSale('a', 'rice', 500);
  // Breaks the query that needs this table. The sale is in `sales`, so its 500 can still be read,
  // and the single warning shows that the failure did not pass silently.
  await db.exec('DROP TABLE transaction_items');
  expect(await listCategorySales('s', DAY, DAY)).toMatchObject([{ netCents: 500 }]);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});

// Rice has a sale in January, one on 10 March that is just in `transactions`, and a later return
// that must not count. Soap sold at another outlet alone, which leaves it without a sale here.
test('slow stock goes by the last sale at this outlet, which neither a return is nor goods that never left', async () => {
  await addSale('old', 'rice', 1, { placed_at: '2026-01-01T12:00:00.000Z' });
  await addLegacy('later', 'rice', 1);
  await addLegacy('return', 'rice', -1, { created_at: '2026-03-29T12:00:00.000Z', metadata: '{"type":"return"}' });
  // The later sale is stored first, so oil would look slow if the order of insertion decided
  // instead of the time.
  for (const placed_at of ['2026-03-29T12:00:00.000Z', '2026-02-10T12:00:00.000Z'])
    await addSale(`oil ${placed_at}`, 'oil', 1, { placed_at });
  await addSale('elsewhere', 'soap', 1, { store_id: 'other' });
  // The one unit of each of these sales is marked unavailable below. Counted as sales, they would
  // make rice and soap two days old and empty the list.
  for (const product of ['rice', 'soap'])
    await addSale(`no ${product}`, product, 1, { short_supply_goods_cents: 1, placed_at: '2026-03-28T12:00:00.000Z' });
  await db.run(`UPDATE sale_items SET unavailable_selected_quantity = 1 WHERE sale_id LIKE 'no %'`);
  // Soap comes first because it has no sale, though it is worth 0 without a cost. The 20 of rice
  // at 100 cents make 2000.
  expect(await listSlowStock('s')).toMatchObject([
    { productId: 'soap', daysSinceSale: null, costCents: null, deadValueCents: 0 },
    { productId: 'rice', daysSinceSale: 20, lastSoldAt: NOON, deadValueCents: 2000 },
  ]);
  expect(await listSlowStock('s', 21)).toMatchObject([{ productId: 'soap' }]);
  // Lies 90 days back, outside the 60 days that are read in one go, so it is found only by the
  // search per product.
  await addSale('last year', 'soap', 1, { placed_at: '2025-12-30T12:00:00.000Z' });
  expect(await listSlowStock('s')).toMatchObject([{ productId: 'soap', daysSinceSale: 90 }, { productId: 'rice' }]);
  for (const product of ['rice', 'soap'])
    await addSale(`${product} at once`, product, 1, { placed_at: '2026-03-28T12:00:00.000Z' });
  expect(await listSlowStock('s')).toEqual([]);
});

test('stock is valued, rolled up and called low at its threshold', async () => {
  const names = (rows: { name: string }[]) => rows.map((row) => row.name);
  const onHand = await listStockOnHand('s');
  // By count: 30, 20 and 2.5. Salt has none left and is missing here, but leads the low list
  // below, where soap is included because its 30 equal its threshold.
  expect(names(onHand)).toEqual(['soap', 'rice', 'oil']);
  expect(names(topStockHoldings(onHand, 2))).toEqual(['rice', 'oil']);
  expect(names(await listStockOnHand('s', { lowOnly: true }))).toEqual(['salt', 'oil', 'soap']);
  expect(rollupStockByCategory(onHand)).toMatchObject([{ lowItems: 1, retailValueCents: 0 }, { lowItems: 1 }]);
  // Food costs 2000 for the rice and 833 for the oil, and sells for 3000 and 1000. Soap has a
  // price but no cost, so it is worth 300 at retail and 0 at cost.
  expect(rollupStockByCategory(await listInventoryValuation('s'))).toMatchObject([
    { category: 'Food', items: 2, units: 22.5, costValueCents: 2833, retailValueCents: 4000 },
    { category: 'Uncategorized', items: 1, units: 30, costValueCents: 0, retailValueCents: 300 },
  ]);
});

// The branch shares the catalog but lists just rice, with 4 in its own inventory. The 20 on the
// product belong to the outlet that made it and must not show here.
test('a product that was made at another outlet counts with the stock that it has here', async () => {
  await upsertRows('stores', [{ id: 'branch', name: 'Tafo', catalog_id: 'c' }]);
  await db.run(`UPDATE products SET catalog_id = 'c'`);
  await insertRow('store_products', { store_id: 'branch', product_id: 'rice' });
  await insertRow('inventory', { store_id: 'branch', product_id: 'rice', quantity: 4 });
  expect(await listInventoryValuation('branch')).toMatchObject([{ productId: 'rice', onHand: 4, costValueCents: 400 }]);
});
