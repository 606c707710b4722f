/*
 * Follows a customer's account from its stored rows to what people see of it: the history on the
 * screen, the CSV file, the receipt and the profile. The first tests feed hand-made rows to the
 * view functions, and the later ones write to the test database and read back through the
 * services. Amounts are in cents, and a sign runs through all of it: a positive balance is owed by
 * the customer, a negative one is store credit.
 */
import { beforeEach, expect, test } from 'vitest';
import { getRow, insertRow, upsertRows } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { buildCustomerAccountReceiptData } from '#services/printing/account-receipt.ts';
import { formatReceipt } from '#services/printing/receipt/formatter.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { businessCreditVerdict } from '../collecting/credit-limit.ts';
import { createCustomer } from '../customer-records.ts';
import { getCreditHistory, recordCreditTransaction } from '../ledger/ledger.ts';
import { visibleUseCreditHistory } from '../ledger/use-credit-history.ts';
import { adoptMergedCustomerInDb, repointTillAfterCommit } from '../server-merge.ts';
import type { CreditTransaction } from '../types.ts';
import { buildCustomerCreditHistoryCsv, creditHistoryDownloadFileName } from './history-csv.ts';
import {
  entryDetails,
  entryNotes,
  filterCreditTransactions,
  formatCreditNotes,
  resolveCreditOrderId,
  withBalancesAfter,
} from './ledger-view.ts';
import { readCustomerProfile } from './profile.ts';

useTestDatabase();
beforeEach(() => void resetDevice());

const ID = '7c02e4a1-1557-4e43-8905-5999e3f162bf';
/**
 * The cast lets a test name just the fields it is about; the others are undefined at run time,
 * whatever the type says.
 */
const entry = (fields: Partial<CreditTransaction>) => ({ type: 'payment', ...fields }) as CreditTransaction;
const CHEQUE = JSON.stringify({ status: 'pending', cheque_number: '0046' });
/**
 * Newest first, the order that `withBalancesAfter` walks and that the CSV builder turns round.
 */
const ROWS = [
  entry({ type: 'cheque', amount_cents: -500, cheque_details: CHEQUE, created_at: '2026-03-03T00:00:00Z' }),
  entry({ amount_cents: -1250, notes: `pay_key:${ID} · =cmd, x`, visit_id: 'v', created_at: '2026-03-01T00:00:00Z' }),
];

// An id in the text counts as the order, and is cut out of the shown note together with its spare
// space. An id behind `pay_key:` is no order, and a note made up of nothing but markers shows as
// null.
test.each([
  [`On account sale ${ID}`, ID, 'On account sale'],
  [`Paid  ${ID} late`, ID, 'Paid late'],
  [`pay_key:${ID} · by her son`, null, 'by her son'],
  [`added_to_credit · pay_key:${ID}`, null, null],
])('the note "%s"', (notes, orderId, shown) => {
  expect(resolveCreditOrderId({ notes, transaction_id: null })).toBe(orderId);
  expect(formatCreditNotes(notes, orderId)).toBe(shown);
});

test("a mobile money payment's own key is no order", () => {
  // The same id stands in the text and in `request_key`. That match is what sets this row apart
  // from `Paid <id> late` above, where the id does name an order.
  const row = { notes: `pay_key:${ID} · Mobile money payment ${ID}`, transaction_id: null, request_key: ID };
  expect([resolveCreditOrderId(row), entryNotes(row)]).toEqual([null, 'Mobile money payment']);
});

// The recorded `tender` speaks first, and a typed note is added unless it says the same. So "Void:
// ..." typed on a payment stays a mere note, while on the adjustment the recorded `cause` replaces
// the text.
test.each([
  [{ type: 'payment', tender: 'cash', notes: 'Paid by card' }, 'Paid in cash · Paid by card'],
  [{ type: 'payment', tender: 'card', notes: 'Paid by card' }, 'Paid by card'],
  [{ type: 'payment', tender: 'cash', notes: 'Void: Revert debt payment' }, 'Paid in cash · Void: Revert debt payment'],
  [{ type: 'adjustment', cause: 'sale_voided', notes: 'Void: Revert debit increase' }, 'Sale voided, no longer owed'],
])('what somebody typed beside a payment is never taken for what happened: %o', (row, shown) => {
  expect(entryDetails({ ...row, transaction_id: null })).toBe(shown);
});

test('an amount is found as it stands on the screen', () => {
  // 1,250.50 is 125050 cents. The query keeps its thousands comma, and must match neither 5.00 nor
  // 12.50 from `ROWS`.
  const search = { filter: 'all', query: '1,250.50' };
  expect(filterCreditTransactions([...ROWS, entry({ amount_cents: 125_050 })], search)).toHaveLength(1);
  const group = { idempotencyKey: 'k', createdAt: '2026-03-02T00:00:00Z', amountCents: 125_050, saleCount: 2 };
  expect(visibleUseCreditHistory([group], search.filter, search.query)).toEqual([group]);
});

test('a cheque that has not cleared moves no balance, on the screen or in the file', () => {
  // The balance is worked out backwards from today's -1234. Had the pending cheque of -500
  // counted, the payment below it would show -734 instead.
  expect(withBalancesAfter(ROWS, -1234).map((row) => row.balanceAfterCents)).toEqual([-1234, -1234]);
  // The payment is found by its amount with or without the point, and by its field mark, which is
  // matched regardless of case.
  for (const query of ['12.50', '1250', 'FIELD']) {
    expect(filterCreditTransactions(ROWS, { filter: 'all', query })).toEqual([ROWS[1]]);
  }
  const useCreditGroups = [{ idempotencyKey: 'k', createdAt: '2026-03-02T00:00:00Z', amountCents: 100, saleCount: 2 }];
  const account = { customerName: 'Café, Crème', customerId: ID, creditBalanceCents: -1234 };
  // The balance of -1234 appears as 12.34 of store credit with nothing due. The cheque has an
  // amount of 5.00 but an effect of 0.00. The apostrophe before `=cmd` makes a spreadsheet read
  // the note as text and not as a formula.
  expect(
    buildCustomerCreditHistoryCsv({ ...account, transactions: ROWS, useCreditGroups }),
  ).toBe(`\uFEFFCustomer,"Café, Crème"
Customer ID,7C02E4A1
Due,0.00
Store credit,12.34

Date,Type,Amount,Effect on due,Notes,Order ID,Field,Cheque number,Cheque status
2026-03-01T00:00:00.000Z,Received,12.50,-12.50,"'=cmd, x",,Field,,
2026-03-02T00:00:00.000Z,Used store credit,1.00,0.00,Paid 2 sales. Store credit. Not money in.,,,,
2026-03-03T00:00:00.000Z,Cheque · received,5.00,0.00,,,,0046,pending
`);
  // Accents are dropped, and the comma with its space becomes a single hyphen.
  expect(creditHistoryDownloadFileName(account.customerName, ID)).toBe('credit-history-cafe-creme-7C02E4A1.csv');
});

test('the receipt shows the money as received, and the balance after it', async () => {
  const customer = await createCustomer({ store_id: 's', name: 'Ama' });
  const creditTx = entry({ amount_cents: -2500, notes: `pay_key:${ID}` });
  expect(buildCustomerAccountReceiptData({ customer, creditTx, balanceAfterCents: -300 })).toMatchObject({
    receiptData: { total: 2500, store: { name: 'Tavo POS Store' } },
    customFooter: 'Store credit: ₵3.00\nThank you for your business!\n',
  });

  const byCard = buildCustomerAccountReceiptData({
    customer,
    creditTx: { ...creditTx, id: ID, tender: 'card' },
    balanceAfterCents: 0,
  });
  expect(formatReceipt(byCard.receiptData).plainText).toMatch(/Payment Method: +CARD/);

  // No `status` is given here, yet the receipt must still say that the cheque is pending.
  const cheque_details = JSON.stringify({ cheque_number: '0042' });
  const byCheque = { ...creditTx, id: ID, type: 'cheque', cheque_details };
  const { receiptData } = buildCustomerAccountReceiptData({ customer, creditTx: byCheque, balanceAfterCents: 0 });
  const { plainText } = formatReceipt(receiptData);
  expect(plainText).toMatch(/Payment Method: +CHEQUE 0042\nCheque status: +PENDING CLEARANCE/);
});

test('a rep cannot read another rep’s customer, nor anybody another outlet’s; unsent terms are shown', async () => {
  // `yaw` is an agent of this outlet, but the customer below belongs to `efua`, so his read gives
  // null. `boss` has no member row and may read it.
  await upsertRows('store_members', [{ id: 'm', store_id: 's', user_id: 'yaw', role: 'agent', status: 'active' }]);
  const business = { party_type: 'business', credit_limit_cents: 500, primary_owner_id: 'efua' } as const;
  const { id } = await createCustomer({ store_id: 's', name: 'Shop', ...business });
  expect(await readCustomerProfile('s', 'yaw', id)).toBeNull();
  expect(await readCustomerProfile('other', 'boss', id)).toBeNull();
  expect((await readCustomerProfile('s', 'boss', id))?.business?.limitCents).toBe(500);
  // 600 against a limit of 500 gives a warning that names the limit.
  expect(await businessCreditVerdict(id, 's', 600)).toMatchObject({ action: 'warn', limitCents: 500 });
});

test('an open account goes on as the customer it was merged into, who owes what arrived before and stays a partner’s', async () => {
  const { id } = await createCustomer({ store_id: 's', name: 'Ama here' });
  await recordCreditTransaction(id, 's', 300, 'debit');
  // This debt names `winner` before any customer with that id is on the device. After the merge it
  // must add to the 300 above, giving 800.
  await insertRow('credit_transactions', {
    id: 'early',
    store_id: 's',
    customer_id: 'winner',
    type: 'debit',
    amount_cents: 500,
  });
  await insertRow('partner_members', { id: 'member', merchant_id: 'm', partner_id: 'school', customer_id: id });
  await withDbTransaction(async (db) => {
    await adoptMergedCustomerInDb(db, id, { id: 'winner', store_id: 's', name: 'Ama there' });
    repointTillAfterCommit(id, 'winner', db);
  });
  const customer = { name: 'Ama there', credit_balance_cents: 800 };
  // Asked with the old id on purpose: a screen still open on it has to get the winner's profile.
  expect(await readCustomerProfile('s', 'boss', id)).toMatchObject({ customer });
  expect(await getRow('partner_members', 'member')).toMatchObject({ customer_id: 'winner' });
});

test('money taken with a sale never shows as credit before its debt, whichever row arrived first', async () => {
  const { id } = await createCustomer({ store_id: 's', name: 'Ama' });
  const sale = { store_id: 's', customer_id: id, created_at: '2026-03-01T00:00:00.000Z' };
  // Both rows bear the same time, and the payment is written first. Listed newest first, the
  // balances must read 200 after the payment and 500 after the debt. In the opposite order the
  // payment would seem to leave 300 of credit.
  await upsertRows('credit_transactions', [
    { ...sale, id: 'paid', type: 'payment', amount_cents: -300 },
    { ...sale, id: 'owed', type: 'debit', amount_cents: 500 },
  ]);
  expect(withBalancesAfter(await getCreditHistory(id), 200).map((row) => row.balanceAfterCents)).toEqual([200, 500]);
});
