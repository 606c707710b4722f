/*
 * Checks the account rules on a local database, with no cloud: the balance, the ledger rows, the
 * shares of a payment and the outbox have to move together or not at all. Each test starts with
 * Ama owing 9000, and the expected balances count from there. The hook that refreshes a sale's
 * paid state is a stub that does nothing, until one test swaps in a failing one to see what is
 * rolled back.
 */
import { beforeEach, expect, test } from 'vitest';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { updateChequeStatus } from '../cheques/status.ts';
import { businessCreditVerdict } from '../collecting/credit-limit.ts';
import { requireCustomer } from '../customer-list.ts';
import { customerHooks } from '../hooks.ts';
import { getCreditHistory, recordCreditTransaction } from './ledger.ts';
import { recordPurchase, voidCustomerTransaction } from './purchases.ts';

useTestDatabase();

beforeEach(async () => {
  resetDevice();
  customerHooks.hang({ refreshSalePaidStateForAllocations: async () => {} });
  await insertRow('customers', { id: 'ama', store_id: 's', name: 'Ama', credit_balance_cents: 9000 });
});

const balance = async () => (await requireCustomer('ama')).credit_balance_cents;
/**
 * The two shares can both have the id `share`, as they are in different tables.
 */
const shareStatuses = async () => [
  (await getRow('payment_allocations', 'share'))?.status,
  (await getRow('payment_balance_allocations', 'share'))?.status,
];

/**
 * A pending cheque of 5000, split into 3000 for a sale and 2000 for the rest of the account. The
 * shares are inserted by hand, because recordCreditTransaction writes only the ledger row.
 */
async function takeCheque(): Promise<string> {
  const chequeDetails = { cheque_number: '77', status: 'pending' };
  const { id } = await recordCreditTransaction('ama', 's', -5000, 'cheque', { chequeDetails });
  const share = { id: 'share', store_id: 's', customer_id: 'ama', credit_transaction_id: id, status: 'pending' };
  await insertRow('payment_allocations', { ...share, sale_id: 'sale', amount_cents: 3000 });
  await insertRow('payment_balance_allocations', { ...share, amount_cents: 2000 });
  return id;
}

// 1999.6 is rounded to 2000 before it is saved, so 9000 + 2000 - 500 = 10500. Adding to the stored
// balance, and not writing a total read earlier, keeps both changes.
test('rows written at once all reach the balance and the outbox, in whole cents', async () => {
  await Promise.all([1999.6, -500].map((cents) => recordCreditTransaction('ama', 's', cents, 'adjustment')));
  expect(await balance()).toBe(10500);
  const queued = await listOpenQueueItems();
  expect(queued.map((row) => row.entity_type)).toEqual(['credit_transactions', 'credit_transactions']);
});

test('a sale that fails takes its ledger row, balance, tally and outbox rows with it', async () => {
  const sale = withDbTransaction(async (db) => {
    // Passing `db` on puts both calls into the sale's transaction. Without it their writes would
    // not be tied to the sale's failure.
    await recordCreditTransaction('ama', 's', 3000, 'debit', {}, db);
    await recordPurchase('ama', 3000, db);
    throw new Error('Disk full');
  });
  await expect(sale).rejects.toThrow('Disk full');
  expect(await requireCustomer('ama')).toMatchObject({ credit_balance_cents: 9000, total_visits: 0 });
  expect([await getCreditHistory('ama'), await listOpenQueueItems()]).toEqual([[], []]);
});

test('a device that may only show writes nothing', async () => {
  // The refusal comes before the first insert, so there is neither a row nor a change of balance.
  resetDevice().setOnline(false);
  await expect(recordCreditTransaction('ama', 's', 3000, 'debit')).rejects.toThrow('view only');
  expect(await balance()).toBe(9000);
});

// A cleared cheque takes its 5000 off, 9000 to 4000, and its shares apply. A bounced one never
// moved the balance, so 9000 stays owed and its shares are reversed.
test.each([
  ['cleared', 4000, 'applied'],
  ['bounced', 9000, 'reversed'],
] as const)('a cheque that has %s leaves %i owed, for good', async (end, owed, shares) => {
  const id = await takeCheque();
  await expect(updateChequeStatus(id, 'cleared')).rejects.toThrow('must be marked deposited before clearing');
  await updateChequeStatus(id, 'deposited');
  expect(await balance()).toBe(9000);

  const row = await updateChequeStatus(id, end, { userId: 'u', displayName: 'Esi' });
  // The history starts with the first change of status, so the `pending` that the cheque was taken
  // with is not in it. The deposit was made without naming a user, hence the null.
  expect(JSON.parse(row.cheque_details ?? '')).toMatchObject({
    cheque_number: '77',
    [`${end}_at`]: row.updated_at,
    status_history: [
      { status: 'deposited', by_name: null },
      { status: end, by_name: 'Esi' },
    ],
  });
  // A finished cheque can't be finished again, which would otherwise take its amount off a second
  // time.
  await expect(updateChequeStatus(id, end)).rejects.toThrow('This cheque is already finished.');
  expect([await balance(), await shareStatuses()]).toEqual([owed, [shares, shares]]);
});

test('a cheque whose sales could not be settled stays open', async () => {
  const id = await takeCheque();
  await updateChequeStatus(id, 'deposited');
  // Replaces the stub from the setup. The error has to undo the whole change, so balance, shares
  // and cheque details are all checked.
  customerHooks.hang({ refreshSalePaidStateForAllocations: () => Promise.reject(new Error('Disk full')) });
  await expect(updateChequeStatus(id, 'cleared')).rejects.toThrow('Disk full');
  expect([await balance(), await shareStatuses()]).toEqual([9000, ['pending', 'pending']]);
  expect((await getRow('credit_transactions', id))?.cheque_details).not.toContain('"status":"cleared"');
});

// 2000 of new debt comes off and 500 of cleared debt goes back on: 9000 - 2000 + 500 = 7500.
// creditApplied is 0 and gets no row. Ama has no purchases on record, so taking 7000 off her tally
// must stop at 0.
test('a void reverses each movement of the sale, and no figure goes below 0', async () => {
  await voidCustomerTransaction('ama', 's', 7000, {
    saleId: 'sale',
    newCredit: 2000,
    debtCleared: 500,
    creditApplied: 0,
  });
  expect((await getCreditHistory('ama')).map((row) => [row.amount_cents, row.notes])).toEqual([
    [500, 'Void: Revert debt payment'],
    [-2000, 'Void: Revert debit increase'],
  ]);
  expect(await requireCustomer('ama')).toMatchObject({
    credit_balance_cents: 7500,
    total_visits: 0,
    total_purchases_cents: 0,
  });
});

// Exactly at the limit still passes: 9000 + 1000 = 10000. One cent more warns, or blocks where the
// shop has that switched on. In the fourth case the 5000 is already booked, so it adds nothing
// new. A person is not held to the limit.
test.each([
  ['business', 0, 1000, 'allow'],
  ['business', 0, 1001, 'warn'],
  ['business', 1, 1001, 'block'],
  ['business', 1, 5000, 'allow', 5000],
  ['person', 1, 5000, 'allow'],
])('a %s owing 9000 of 10000, block %i, adding %i: %s', async (kind, block, cents, action, bookedCents = 0) => {
  await insertRow('customer_profiles', { id: 'p', kind, credit_limit_cents: 10000 });
  await insertRow('store_settings', { store_id: 's', block_business_credit_limit: block });
  await updateRow('customers', 'ama', { profile_id: 'p' });
  expect((await businessCreditVerdict('ama', 's', cents, undefined, bookedCents)).action).toBe(action);
});
