/*
 * Checks that reading one order by itself finds the same open on it as reading all orders of its
 * customer at once. It fills the test database with customers whose orders mix payment methods,
 * statuses, debits and payments, then reads them once by customer and once id by id. Both results
 * are cut down to orders with something open and sorted by id, so that order of reading and
 * settled orders play no part.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { createDice } from '#lib/dice.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { openCents } from '#lib/trade/orders/open-orders.ts';
import { useTestDatabase } from '#tests/database.ts';
import { readOpenOrders, readOpenSales } from './open-orders.ts';

useTestDatabase();

test('an order that is asked for alone has as much open as among all of its customer’s', async () => {
  const dice = createDice(1);
  const cents = () => dice.between(1, 9) * 100;
  const saleIds: string[] = [];
  const customerIds = Array.from({ length: 60 }, (_, at) => `customer-${at}`);
  for (const customer_id of customerIds) {
    await insertRow('customers', { id: customer_id, store_id: 's', name: 'Ama', credit_balance_cents: 3 * cents() });
    for (let count = 0; count < 6; count++) {
      const id = `${customer_id}-${count}`;
      // Some are placed at the same moment.
      const placed_at = toIso(Date.parse('2026-03-01') + dice.between(0, 5) * DAY_MS);
      const payment_method = dice.pick(['on_account', 'on_account', 'cod', 'cheque', 'cash'] as const);
      const buyer_payment_status = dice.pick(['pending', 'pending', 'partially_paid', 'paid'] as const);
      const sale = { id, store_id: 's', customer_id, payment_method, buyer_payment_status, total_cents: 1000 };
      await insertRow('sales', { ...sale, placed_at });
      const entry = { store_id: 's', customer_id, transaction_id: id };
      // Some cash sales get no debit, so orders without a debit row of their own are compared too.
      if (payment_method !== 'cash' || dice.chance(0.5))
        await insertRow('credit_transactions', { ...entry, id, type: 'debit', amount_cents: cents() });
      // Payments are stored below zero. The amount is drawn apart from the debit's, so a payment
      // can be smaller or larger than what it pays.
      if (payment_method === 'cheque' || dice.chance(0.3))
        await insertRow('credit_transactions', { ...entry, id: `${id}-paid`, type: 'cheque', amount_cents: -cents() });
      saleIds.push(id);
    }
  }

  // `readOpenOrders` strips `sale` and `account` as well; left in, they would make `toEqual` fail.
  const together = (await readOpenSales(customerIds)).map(({ sale, account, ...order }) => order);
  // One call for each id makes that order's own `placed_at` the start of the reading, so its
  // customer's older orders are left out.
  const alone = await Promise.all(saleIds.map(async (id) => (await readOpenOrders([id]))(id)));
  // Asked by id, a settled order still gets an answer, while the reading by customer may leave it
  // out. Hence the filter on both sides.
  const open = (orders: typeof alone) =>
    orders.filter((order) => openCents(order) > 0).sort((a, b) => a.id.localeCompare(b.id));
  expect(open(alone)).toEqual(open(together));
  // Without this, the comparison could pass on data in which hardly any open order is partly
  // covered.
  expect(open(alone).filter((order) => order.coveredCents > 0).length).toBeGreaterThan(10);
});
