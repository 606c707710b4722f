/*
 * Follows one customer's debts and payments through the real services and a test database. `sell`
 * and `pay` write sales, ledger rows and the shares that tie a payment to its sales; the tests
 * then read the balance, the state of the sales and the list of what is owed, which have to agree.
 * A positive balance is owed by the customer, a negative one is store credit. `pay` picks its
 * lines from what is owed at that moment, so the order of the calls decides which sale a payment
 * reaches.
 */
import { beforeEach, expect, test } from 'vitest';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { DAY_MS, nowMs, toIso } from '#lib/time.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { loadCollectionsMenuBadge } from '#services/customers/collecting/debtors.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { listUseCreditHistoryGroups } from '#services/customers/ledger/use-credit-history.ts';
import { listCollectionsDue } from '#services/sales/allocations/collections-due.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { recordCustomerSettlement } from './customer-payments.ts';
import { listCustomerDebtLines, resolveDefaultAllocationLines } from './debt-lines.ts';
import { buildOldestFirstAllocationLines, splitCreditAndMoneyLines, validateAllocationLines } from './lines.ts';
import { codDeliveryRemainingCents, getOutstandingSalePaymentCents } from './open-orders.ts';
import * as repairs from './repairs.ts';
import { reconcileCodShortSupplyCredit } from './short-supply-credit.ts';
import { listCreditTransactionAllocations, listSalePaymentApplications } from './trail.ts';

const db = useTestDatabase();
const ama = { customerId: 'ama', storeId: 's' };

beforeEach(async () => {
  resetDevice();
  // Allocations are wired up after the reset, before a test records anything.
  wireAllocations();
  await insertRow('customers', { id: 'ama', store_id: 's', name: 'Ama' });
});

/**
 * Writes one sale under the same id in `transactions` and `sales`, then its debt. With a total of
 * 10_000 and 3000 of credit the ledger gets debits of 3000 and 7000, so the balance still moves by
 * the full total.
 */
async function sell(id: string, total: number, { method = 'on_account', daysAgo = 1, credit = 0 } = {}) {
  const at = toIso(nowMs() - daysAgo * DAY_MS);
  const sale = { id, store_id: 's', customer_id: 'ama', total_cents: total, payment_method: method, created_at: at };
  await insertRow('transactions', { ...sale, payment_status: 'pending' });
  await insertRow('sales', { ...sale, placed_at: at, updated_at: at });
  const spent = { transactionId: id, cause: 'credit_spent' } as const;
  if (credit) await recordCreditTransaction('ama', 's', credit, 'debit', spent);
  const debit = await recordCreditTransaction('ama', 's', total - credit, 'debit', { transactionId: id });
  // The debit takes the sale's date, so that the ledger and the sale agree on how old the debt is.
  await updateRow('credit_transactions', debit.id, { created_at: at });
}

/**
 * Each call is a payment of its own, thanks to the fresh key; passing the same key twice stands
 * for saving one form twice.
 */
async function pay(amountCents: number, type: 'payment' | 'cheque' = 'payment', key = crypto.randomUUID() as string) {
  const lines = await resolveDefaultAllocationLines('s', 'ama', amountCents);
  const money = { amountCents, type, lines, chequeDetails: type === 'cheque' ? { status: 'pending' } : null };
  return (await recordCustomerSettlement({ ...ama, idempotencyKey: key, money })).moneyTx!;
}

/**
 * A cheque is taken through 'deposited' on its way to 'cleared'.
 */
const clear = async (id: string) => {
  await updateChequeStatus(id, 'deposited');
  await updateChequeStatus(id, 'cleared');
};
const balance = async () => (await getRow('customers', 'ama'))?.credit_balance_cents;
const state = async (id: string) => (await getRow('sales', id))?.buyer_payment_status;
/**
 * Takes the first share, which is the only one where a single payment has reached the sale.
 */
const shareOf = async (saleId: string) => (await listSalePaymentApplications(saleId))[0]!.allocationId;
const owed = async () =>
  (await listCustomerDebtLines('s', 'ama')).lines.map((line) => `${line.lineKey} ${line.remainingCents}`);
const line = (saleId: string, amountCents: number) => ({ saleId, amountCents });

test('a payment pays the oldest first, and the lines always add up to the Due', async () => {
  await sell('old', 3000, { daysAgo: 10 });
  await sell('new', 4000);
  await recordCreditTransaction('ama', 's', 500, 'adjustment', { notes: 'Opening' });
  // Of 7500 owed, 5000 are paid: 3000 close the old sale and 2000 go to the new one. That leaves
  // 2000 on it and the opening 500, which belong to no sale.
  const { id } = await pay(5000);
  expect([await balance(), await state('old'), await state('new')]).toEqual([2500, 'paid', 'unpaid']);
  expect(await owed()).toEqual(['sale:new 2000', 'balance 500']);
  expect((await listCreditTransactionAllocations(id)).map((share) => share.amountCents)).toEqual([3000, 2000]);
  expect(await listCollectionsDue('s')).toMatchObject([{ dueCents: 2500, ageLabel: '1 day' }]);

  // This payment names no sale. It uses up the loose 500 first, and the other 500 lower the sale
  // from 2000 to 1500, so the lines still match the balance.
  await recordCreditTransaction('ama', 's', -1000, 'payment');
  expect(await owed()).toEqual(['sale:new 1500']);
});

test('saves of one form at the same moment record one payment', async () => {
  await sell('a', 3000);
  const rows = await Promise.all([pay(1000, 'payment', 'key-10'), pay(1000, 'payment', 'key-10')]);
  expect([rows[0].id, await balance()]).toEqual([rows[1].id, 2000]);
  // 'key-1' is the beginning of 'key-10'. The key is kept inside the notes, so a loose text match
  // would take this for a repeat and leave the balance at 2000.
  await pay(1000, 'payment', 'key-1');
  expect(await balance()).toBe(1000);
});

test('store credit settles a sale once, and moves no balance', async () => {
  // Nothing is owed yet, so the whole payment becomes credit.
  expect((await pay(5000, 'payment', 'k')).notes).toBe('added_to_credit · pay_key:k');
  await sell('a', 3000);
  const settle = () => recordCustomerSettlement({ ...ama, idempotencyKey: 'c', creditLines: [line('a', 3000)] });
  await Promise.all([settle(), settle()]);
  // The sale has already moved the balance from -5000 to -2000. Settling it from credit only ties
  // the two together; another debit would count the sale twice.
  expect([await balance(), await state('a')]).toEqual([-2000, 'paid']);
  expect(await listUseCreditHistoryGroups('ama')).toMatchObject([{ amountCents: 3000, saleCount: 1 }]);
});

test('store credit is not offered for what a cheque is about to pay', async () => {
  await sell('a', 1000);
  await pay(700, 'cheque');
  // The 1200 of credit would cover the whole sale, but the cheque has claimed 700 of its 1000,
  // which leaves 300 to pick.
  await recordCreditTransaction('ama', 's', -1200, 'payment');
  const { pickable } = await listCustomerDebtLines('s', 'ama', { includeCoveredForCredit: true });
  expect(pickable.map((line) => [line.saleId, line.remainingCents])).toEqual([['a', 300]]);
});

test.each([
  ['refused', repairs.reconcilePaymentAllocationAfterPushReject],
  ['kept as credit', repairs.keepLocalAllocationAsCustomerCredit],
  ['discarded', repairs.discardLocalPaymentAllocationForServerWins],
  ['reversed by the cloud', (id: string) => repairs.adoptServerPaymentAllocationRow({ id, status: 'reversed' })],
])('a share that is %s puts its sale back, and leaves the money on the account', async (_, repair) => {
  await sell('a', 3000);
  await pay(3000);
  await repair(await shareOf('a'));
  expect(await getRow('sales', 'a')).toMatchObject({ buyer_payment_status: 'unpaid', amount_paid_cents: 0 });
  // The balance stays 0 because the payment itself stands; only its tie to the sale is undone.
  expect([(await getRow('transactions', 'a'))?.payment_status, await balance()]).toEqual(['pending', 0]);
});

test('a part payment is paid once its rest is collected, and part paid again when that is refused', async () => {
  await sell('a', 3000, { method: 'cash' });
  // The debit of 3000 made by `sell` now stands for the rest of a sale of 10_000, of which 7000
  // were paid before.
  const partPaid = { total_cents: 10_000, amount_paid_cents: 7000, buyer_payment_status: 'partially_paid' };
  await updateRow('sales', 'a', partPaid);
  await updateRow('transactions', 'a', { total_cents: 10_000, payment_status: 'completed' });
  await pay(1000);
  // With 1000 of the 3000 collected, the sale's row does not change yet. It moves to 10_000 only
  // when the rest is complete.
  expect(await getRow('sales', 'a')).toMatchObject(partPaid);
  await pay(2000);
  expect(await getRow('sales', 'a')).toMatchObject({ store_funds_status: 'received', amount_paid_cents: 10_000 });
  // Losing one share makes the rest incomplete again, so the paid amount drops back to 7000, not
  // to 0.
  await repairs.reconcilePaymentAllocationAfterPushReject(await shareOf('a'));
  expect(await getRow('sales', 'a')).toMatchObject({ ...partPaid, store_funds_status: 'not_received' });
});

test('a cheque pays its sales when it clears, but not through a share that was refused', async () => {
  await sell('a', 3000, { daysAgo: 2 });
  await sell('b', 2000);
  const { id } = await pay(5000, 'cheque');
  expect([await balance(), await state('a')]).toEqual([5000, 'unpaid']);
  // Two unpaid sales of one customer make one follow-up, and the cheque adds one more.
  expect(await loadCollectionsMenuBadge('s')).toEqual({ openCheques: 1, paymentFollowUp: 1, total: 2 });
  await repairs.reconcilePaymentAllocationAfterPushReject(await shareOf('b'));
  await clear(id);
  // The cheque takes its full 5000 off the account when it clears, yet 'b' stays unpaid, as its
  // share was refused before.
  expect([await balance(), await state('a'), await state('b')]).toEqual([0, 'paid', 'unpaid']);
});

test('a cheque on a delivery lowers what may be collected, blocks the delivery, and is owed again when it bounces', async () => {
  await sell('a', 5000, { method: 'cod' });
  const { id } = await pay(2000, 'cheque');
  expect(await owed()).toEqual(['sale:a 3000', 'awaiting:a 2000']);
  // The two figures differ on purpose: 3000 is what may still be asked for, while the delivery
  // counts all 5000 until the cheque has cleared.
  expect([await getOutstandingSalePaymentCents('a'), await codDeliveryRemainingCents('a')]).toEqual([3000, 5000]);
  await updateChequeStatus(id, 'bounced');
  expect(await owed()).toEqual(['sale:a 5000']);
});

test('what a cheque is to pay is not paid yet: of 155 with 29 paid and a cheque for 60, 66 may be asked for', async () => {
  await sell('a', 15_500);
  await pay(2900);
  await pay(6000, 'cheque');
  const { lines } = await listCustomerDebtLines('s', 'ama');
  // One sale gives two lines: 15_500 less 2900 paid and 6000 promised leaves 6600 to ask for, and
  // the 6000 wait for the cheque. Neither line counts the cheque as paid.
  expect(lines.map(({ paidCents, remainingCents }) => [paidCents, remainingCents])).toEqual([
    [2900, 6600],
    [2900, 6000],
  ]);
});

test.each(['on_account', 'cod'])(
  '%s: neither credit spent at the till nor a synced share counts twice',
  async (method) => {
    await recordCreditTransaction('ama', 's', -3000, 'payment');
    await sell('a', 10_000, { method, credit: 3000 });
    expect(await getOutstandingSalePaymentCents('a')).toBe(7000);
    await pay(4000);
    // Writes the paid amount onto the sale as a sync would. The same 4000 are also in the share,
    // and taking off both would leave nothing of the 7000 instead of 3000.
    await updateRow('sales', 'a', { amount_paid_cents: 4000, buyer_payment_status: 'partially_paid' });
    expect(await owed()).toEqual(['sale:a 3000']);
    await pay(3000);
    expect([await balance(), await state('a')]).toEqual([0, 'paid']);
  },
);

test('a short supply comes off the debt once, grows with it, and stops at the debit', async () => {
  await sell('a', 10_000, { method: 'cod' });
  const moved = [];
  // The shortage is a running total, so only its growth is booked: 2500, nothing for the repeat,
  // 1500 up to 4000, then 6000, because the debit of 10_000 is the limit.
  for (const short of [2500, 2500, 4000, 20_000]) {
    await updateRow('sales', 'a', { short_supply_goods_cents: short });
    moved.push(await reconcileCodShortSupplyCredit('a'));
  }
  expect([moved, await balance()]).toEqual([[2500, 0, 1500, 6000], 0]);
  // One adjustment grows to the full amount; there is not a row for each step.
  expect(await db.all(`SELECT amount_cents FROM credit_transactions WHERE type = 'adjustment'`)).toEqual([
    { amount_cents: -10_000 },
  ]);
});

test('splitting: the chosen sale first, and credit before money', () => {
  const orders = [10_000, 20_000].map((remainingCents, i) => ({ saleId: 'ab'.charAt(i), remainingCents }));
  // Left to age alone, 'a' would take 10_000 and 'b' the other 15_000. Putting 'b' first fills it
  // and leaves 5000 for 'a'.
  expect(buildOldestFirstAllocationLines(orders, 25_000, { prioritizeSaleId: 'b' })).toEqual([
    line('b', 20_000),
    line('a', 5000),
  ]);
  const lines = [line('a', 100), line('b', 100)];
  // Credit of 150 covers 'a' and half of 'b', so 'b' appears on both sides. Money pays only the
  // missing 50, though 100 are at hand.
  expect(splitCreditAndMoneyLines({ useCredit: true, creditBudgetCents: 150, moneyCents: 100, lines })).toEqual({
    creditLines: [line('a', 100), line('b', 50)],
    moneyLines: [line('b', 50)],
  });
});

// Each case breaks one rule and keeps clear of the others: the repeated lines add up to only 20 of
// 100, 101 is one cent over the balance, and 60 fits the balance but not the payment of 50.
test.each([
  [0, [], 'Enter a valid payment amount'],
  [100, [line('a', 10), line('a', 10)], 'Each line can only appear once'],
  [500, [line('a', 101)], 'An amount exceeds that line’s remaining balance'],
  [50, [line('a', 60)], 'Allocated total exceeds the payment amount'],
])('a payment of %i with %j is refused', (paymentCents, lines, message) => {
  const remainingBySaleId = new Map([['a', 100]]);
  expect(validateAllocationLines({ paymentCents, lines, remainingBySaleId })).toEqual({ ok: false, message });
});
