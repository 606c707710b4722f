/*
 * Pins the rules for money owed by customers: who counts as a debtor, which filters and actions a
 * cheque gets, what a collect form accepts and writes, and how a payment is put into words. The
 * first test inserts customers and runs three separate queries over them, to show that they agree.
 * The others hand literal values to rule functions and compare the results, so the exact wording
 * and the order of filters are part of what is checked. Amounts go in as cents and come out in the
 * sentences as cedis.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { listCollectionsDue } from '#services/sales/allocations/collections-due.ts';
import { useTestDatabase } from '#tests/database.ts';
import { CHEQUE_FILTER_CHIPS, type ChequeRow, chequeFilterMatches, nextChequeActions } from '../cheques/queue.ts';
import { buildCollectWrite, validateCollectInput } from './collect-rules.ts';
import { listCustomerOutstandingRows, queryStoreOutstandingCredit } from './debtors.ts';
import { recordPaymentConfirmSentence, validatePaymentAgainstCustomerDue } from './payment-rules.ts';

useTestDatabase();

// Three customers owe 500 each. The inactive one still counts for the whole outlet, the deleted
// one for nobody, and the rep sees just the customer whose primary_owner_id is theirs.
test('list, total and ages count the same debtors: none deleted, and for a rep only their book', async () => {
  const owing = { store_id: 's', credit_balance_cents: 500 };
  await insertRow('customers', { ...owing, id: 'mine', name: 'Ama', primary_owner_id: 'rep' });
  await insertRow('customers', { ...owing, id: 'off', name: 'Esi', is_active: 0 });
  await insertRow('customers', { ...owing, id: 'gone', name: 'Kofi', deleted_at: '2026-01-01' });
  for (const [scope, ids] of [
    [undefined, ['mine', 'off']],
    [{ ownerBook: 'book', viewerUserId: 'rep' }, ['mine']],
  ] as const) {
    // toEqual checks the order too. The balances are equal, so the name decides, and Ama comes
    // before Esi.
    expect((await listCustomerOutstandingRows('s', scope)).map((row) => row.customerId)).toEqual(ids);
    expect((await listCollectionsDue('s', 0, { bookScope: scope })).map((row) => row.customerId)).toEqual(ids);
    expect((await queryStoreOutstandingCredit('s', scope)).outstandingCents).toBe(ids.length * 500);
  }
});

// The edges of each filter: due on the 10th is not overdue on the 10th, due on the 17th is still
// soon and due on the 18th is not. A cheque without dates is merely open, and a bounced one has
// left every filter but 'all', however late it is.
test.each([
  [{ due_date: '2026-03-09' }, 'all open overdue'],
  [{ due_date: '2026-03-10', cheque_date: '2026-03-17' }, 'all open post_dated due_soon'],
  [{ due_date: '2026-03-17' }, 'all open due_soon'],
  [{ due_date: '2026-03-18' }, 'all open'],
  [{}, 'all open'],
  [{ due_date: '2026-03-09', status: 'bounced' }, 'all'],
])('late on 10 March, the cheque %j is under: %s', (details: { status?: string; due_date?: string }, filters) => {
  const row = { chequeDetails: details, status: details.status ?? null } as ChequeRow;
  // The clock is passed in, so the result doesn't depend on the day of the run. The expected text
  // follows the order of CHEQUE_FILTER_CHIPS.
  const passed = CHEQUE_FILTER_CHIPS.filter(({ id }) => chequeFilterMatches(row, id, new Date('2026-03-10T23:30Z')));
  expect(passed.map(({ id }) => id).join(' ')).toBe(filters);
});

test('a cashier may deposit a cheque, but neither clear nor bounce it', () => {
  expect([nextChequeActions(null, true, false), nextChequeActions('deposited', true, false)]).toEqual([
    ['deposited'],
    [],
  ]);
});

// The network is given as 'MTN ' to show that case and spaces don't matter. The cheque at the end
// has no chequeEnabled, which counts as not taken.
test('MoMo needs a known network, and a cheque that the outlet does not take is a plain payment', () => {
  const momo = { amountCents: 100, tender: 'mobile_money', momoEnabled: true, momoPhone: '020 111 2222' } as const;
  expect(validateCollectInput({ ...momo, momoNetwork: 'x' })).toEqual({
    ok: false,
    message: 'Select the MoMo network',
  });
  expect(buildCollectWrite({ ...momo, momoNetwork: 'MTN ', notes: 'May rent' }).notes).toBe(
    'MoMo MTN 020 111 2222 · May rent',
  );
  expect(buildCollectWrite({ amountCents: 100, tender: 'cheque' }).type).toBe('payment');
});

test.each([
  ['payment', { storeCreditCents: 2000, needsBalanceConfirm: true }],
  ['cheque', { storeCreditCents: 0, needsBalanceConfirm: false }],
])('a %s above what is owed leaves credit, and asks first, only where it is money already', (type, left) => {
  expect(validatePaymentAgainstCustomerDue({ dueCents: 3000, amountCents: 5000, type })).toEqual({ ok: true, ...left });
});

// The first and third rows take the same money. What differs is the balance before it: 0 in the
// first, so all becomes credit, and 3000 owed in the third, so 2000 is left.
test.each([
  [0, 5000, 0, -5000, "Add ₵50 to Customer's credit. New credit: ₵50."],
  [0, 5050, 2, 1000, 'Use ₵50.50 cash to pay 2 sales. Customer will owe ₵10. Credit left: ₵0.'],
  [0, 5000, 0, -2000, 'Use ₵50 cash. Customer will owe ₵0. Credit left: ₵20.'],
  [0, 0, 0, -2000, 'Nothing to record for Customer.'],
])('credit %i and money %i on %i sales, leaving %i', (creditCents, moneyCents, salesCount, balanceAfterCents, said) => {
  expect(
    recordPaymentConfirmSentence({ creditCents, moneyCents, salesCount, balanceAfterCents, currencyCode: 'GHS' }),
  ).toBe(said);
});

test.each([
  [true, 'Use credit to pay 1 sale (₵30). This sale is now paid. '],
  [false, 'Use credit to pay 1 sale (₵30). '],
])('store credit that pays an order in full (%s)', (paysInFull, said) => {
  const settled = { creditCents: 3000, moneyCents: 0, salesCount: 1, balanceAfterCents: -3000, currencyCode: 'GHS' };
  expect(recordPaymentConfirmSentence({ ...settled, paysInFull })).toBe(
    `${said}Customer's credit stays ₵30 because this sale was already taken off it.`,
  );
});
