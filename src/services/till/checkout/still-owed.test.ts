/*
 * Checks what is still owed on a part-paid sale against a real customer row, with the sale and its
 * debit booked locally or not, so that both ways `stillOwedCents` finds its answer are covered.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { useTestDatabase } from '#tests/database.ts';
import { stillOwedCents } from './still-owed.ts';

useTestDatabase();

// Columns: account balance, whether the sale is booked here, cents expected. Goods worth 1350
// coming back leave 2000 - 1350 = 650, and a balance of 9000 still yields only this sale's 2000.
test.each([
  ['the till has yet to hear of it, and of the credit that is spent', -2000, false, 2000],
  ['nothing has happened since', 2000, true, 2000],
  ['goods for 13.50 have come back', 650, true, 650],
  ['the customer has paid since', 0, true, 0],
  ['there is an older debt too', 9000, true, 2000],
])('of 20.00 that a paid sale has left open, the till asks for what is owed by now: %s', async (...row) => {
  const [, credit_balance_cents, isBooked, owedCents] = row;
  await insertRow('customers', { id: 'yaa', store_id: 'adum', name: 'Yaa', credit_balance_cents });
  // 2900 less the 900 paid leaves the 2000 that the debit and `debtAmount` also carry.
  const sale = {
    id: 'sale',
    store_id: 'adum',
    customer_id: 'yaa',
    payment_method: 'mobile_money',
    buyer_payment_status: 'partially_paid',
    total_cents: 2900,
    amount_paid_cents: 900,
    placed_at: '2026-01-05T10:00:00.000Z',
  } as const;
  const debit = { id: 'd', store_id: 'adum', customer_id: 'yaa', type: 'debit', amount_cents: 2000 } as const;
  if (isBooked) {
    await insertRow('sales', sale);
    await insertRow('credit_transactions', { ...debit, transaction_id: 'sale' });
  }
  expect(await stillOwedCents({ id: 'sale', metadata: { debtAmount: 2000 } })).toBe(owedCents);
});
