/*
 * Checks that `money_movements` agrees with the sales and credit entries that it is derived from.
 * A single write shows there at once, whichever way it is made. Large numbers of sales are booked
 * only in part at first, and `bookRemainingMoney` works out the rest.
 */
import { expect, test } from 'vitest';
import { useTestDatabase } from '#tests/database.ts';
import { WITHOUT_TRIGGERS } from '#tests/earlier-file.ts';
import { resetDatabaseConnection } from './connection.ts';
import { bookRemainingMoney } from './money-book.ts';
import { deleteRow, insertRow, insertRows, updateRow } from './rows.ts';
import { newSideName, sideTables } from './side-tables.ts';
import { withDbTransaction } from './transaction.ts';

const db = useTestDatabase();

const sale = (id: string, total_cents = 1000) => ({
  id,
  store_id: 's',
  total_cents,
  payment_method: 'cash',
  payment_status: 'completed',
});

/**
 * Sums up by sale, so the tests do not depend on how many movements one row gives.
 */
const booked = () =>
  db.all<{ sale_id: string; cents: number }>(
    'SELECT sale_id, sum(cents) AS cents FROM money_movements GROUP BY 1 ORDER BY 1',
  );

test('whoever writes a row that moves money, its movements stand with it and follow each change', async () => {
  await insertRow('transactions', sale('a'));
  expect(await booked()).toEqual([{ sale_id: 'a', cents: 1000 }]);
  await insertRow('transactions', { ...sale('r', -300), payment_ref: 'a' });
  await insertRow('credit_transactions', {
    id: 'p',
    store_id: 's',
    customer_id: 'c',
    transaction_id: 'a',
    amount_cents: -50,
  });
  await insertRow('credit_transactions', { id: 'q', store_id: 's', customer_id: 'c', amount_cents: -7 });
  // The refund takes 300 from the sale and the credit entry of -50 brings in 50: 1000 - 300 + 50 =
  // 750. The entry `q` names no sale, so its 7 stand under its own id.
  expect(await booked()).toEqual([
    { sale_id: 'a', cents: 750 },
    { sale_id: 'q', cents: 7 },
  ]);
  // Cancelling the refund gives the 300 back, and deleting `p` takes its 50 away, which leaves
  // 1000. One deletion is plain SQL, as the movements must not depend on the row helpers.
  await updateRow('transactions', 'r', { payment_status: 'cancelled' });
  await db.exec("DELETE FROM credit_transactions WHERE id = 'q'");
  await deleteRow('credit_transactions', 'p');
  expect(await booked()).toEqual([{ sale_id: 'a', cents: 1000 }]);

  const failing = withDbTransaction(async (db) => {
    await insertRow('transactions', sale('b'), db);
    throw new Error('no');
  });
  await expect(failing).rejects.toThrow('no');
  // The movement of `b` was rolled back together with its sale.
  expect(await booked()).toHaveLength(1);
});

test('what another outlet has taken back or been paid under the name of a sale leaves its money alone', async () => {
  await insertRow('transactions', sale('a'));
  await insertRow('transactions', { ...sale('r', -300), payment_ref: 'a', store_id: 'other' });
  const paid = { id: 'p', customer_id: 'c', transaction_id: 'a', amount_cents: -50 };
  await insertRow('credit_transactions', { ...paid, store_id: 'other' });
  // Both foreign rows name sale `a`, yet they count for their own store: -300 + 50 = -250.
  expect(await db.all('SELECT store_id, sum(cents) AS cents FROM money_movements GROUP BY 1 ORDER BY 1')).toEqual([
    { store_id: 'other', cents: -250 },
    { store_id: 's', cents: 1000 },
  ]);
});

const MANY = Array.from({ length: 700 }, (_, at) => sale(`sale-${at}`));

test.each<[string, () => Promise<unknown>]>([
  ['a download writes at once', () => insertRows('transactions', MANY)],
  [
    'an earlier build left',
    async () => {
      // With no triggers in place the sales arrive unbooked, and the reopened file has to cope
      // with them.
      await db.exec(WITHOUT_TRIGGERS);
      await insertRows('transactions', MANY);
      await resetDatabaseConnection();
    },
  ],
  [
    'arrived beside the table',
    async () => {
      const tables = sideTables(newSideName(), ['transactions']);
      await withDbTransaction((db) => tables.create(db));
      await insertRows('transactions', MANY);
      await withDbTransaction((db) => tables.takePlace(db));
    },
  ],
])('the money of many sales that %s is worked out in parts, also while people sell', async (_, arrive) => {
  await arrive();
  expect((await booked()).length).toBeLessThan(MANY.length);
  // A new sale does not wait for the backlog.
  await insertRow('transactions', sale('new'));
  expect(await booked()).toContainEqual({ sale_id: 'new', cents: 1000 });
  await bookRemainingMoney();
  expect(await booked()).toHaveLength(MANY.length + 1);
});
