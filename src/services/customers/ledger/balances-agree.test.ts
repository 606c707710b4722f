/*
 * Runs one till against a test cloud and checks that both end up with the same customer balances.
 * The setup fills the till from the cloud and takes it offline, so what a test books here waits in
 * the outbox while another signed-in client changes the cloud. syncAndCompare then goes online,
 * pushes, pulls and compares the two sides, so it has to come after both have written. The figures
 * checked afterwards show that no movement was lost or counted twice.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { recordCustomerSettlement } from '#services/sales/allocations/customer-payments.ts';
import { listCustomerDebtLines } from '#services/sales/allocations/debt-lines.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { setOplogChangefeedCapability } from '#services/sync/pull/oplog-cursor.ts';
import { pullDuringCycle } from '#services/sync/pull/pull.ts';
import { writeLastSuccessfulSyncAt } from '#services/sync/pull/pull-cursor.ts';
import { pushOutbox } from '#services/sync/push/push.ts';
import { DEMO_OUTLETS, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice, type TestDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { LATER, ledgerRow, sale } from '../../../../cloud/testing/operations.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { requireCustomer } from '../customer-list.ts';
import { customerService as service } from '../customer-service.ts';

const db = useTestDatabase();
const cloud = useTestCloud();
const storeId = DEMO_OUTLETS.adum.id;
let device: TestDevice;

// Going offline comes last, because the download before it needs the cloud. From then on the till
// is stale: it learns nothing of the other client's writes until syncAndCompare.
beforeEach(async () => {
  device = resetDevice(cloud.apiUrl);
  resetSession();
  await signInAs('kwabena');
  await setOplogChangefeedCapability(true);
  await downloadAndBootstrapStore(storeId, { force: true });
  await writeLastSuccessfulSyncAt(storeId);
  device.setOnline(false);
});

const idOf = async (name: string) => (await service.quickSearch(storeId, name))[0]!.id;
const balanceOf = async (id: string) => (await requireCustomer(id)).credit_balance_cents;
/**
 * Keyed by id, so the order of the rows doesn't matter. Deleted rows are left out, so a customer
 * marked deleted on one side and absent on the other counts as equal.
 */
const balances = (rows: { id: string; credit_balance_cents: number; deleted_at?: string | null }[]) =>
  Object.fromEntries(rows.filter((row) => !row.deleted_at).map((row) => [row.id, row.credit_balance_cents]));

async function syncAndCompare(): Promise<void> {
  device.setOnline(true);
  await pushOutbox();
  // Push comes before pull, so the cloud has this till's rows before its answer is read. pullRan
  // is checked too, since a skipped pull would leave old figures to compare.
  expect(await pullDuringCycle(true)).toMatchObject({ pullSuccess: true, pullRan: true });
  // A row that the cloud refused would still be open here, even where the balances happen to
  // match.
  expect(await listOpenQueueItems()).toEqual([]);
  const here = await db.all<never>('SELECT * FROM customers WHERE store_id = ?', [storeId]);
  expect(balances(here)).toEqual(balances(await cloud.rows('customers', { store_id: storeId })));
}

/**
 * `cents` is the sum paid, above 0. The row holds it below 0, because a payment lowers what is
 * owed. It goes to the cloud alone, so this till sees it at its next pull.
 */
async function payAtOtherTill(customer_id: string, cents: number): Promise<void> {
  const payload = {
    id: newSyncUuid(),
    customer_id,
    store_id: storeId,
    type: 'payment',
    amount_cents: -cents,
    created_at: nowIso(),
  };
  const other = await cloud.signIn();
  expect(await other.push({ entity_type: 'credit_transactions', payload })).toMatchObject([{ success: true }]);
}

test('a day offline: a new customer, debts, a void and a cheque', async () => {
  const { id } = await service.createCustomer({ store_id: storeId, name: 'Abena', phone: '0200000001' });
  await service.recordCreditTransaction(id, storeId, 12000, 'debit');
  await service.recordCreditTransaction(id, storeId, -2000, 'payment');
  // Takes 1000 of debt back: 12000 - 2000 - 1000 = 9000. The cheque below is not in that figure
  // while it is pending or deposited.
  await service.voidCustomerTransaction(id, storeId, 1000, { saleId: 'sale', newCredit: 1000 });
  const chequeDetails = { cheque_number: '7', amount_cents: 5000, bank_code: 'gcb', status: 'pending' };
  const cheque = await service.recordCreditTransaction(id, storeId, -5000, 'cheque', { chequeDetails });
  await service.updateChequeStatus(cheque.id, 'deposited');
  await syncAndCompare();
  expect(await balanceOf(id)).toBe(9000);

  // Clearing is what moves the balance: 9000 - 5000 = 4000.
  await service.updateChequeStatus(cheque.id, 'cleared');
  await syncAndCompare();
  expect(await balanceOf(id)).toBe(4000);
});

test('a sale that two tills void comes off the account once, and nobody has to review it', async () => {
  const id = await idOf('Mama Adwoa');
  const before = await balanceOf(id);
  await service.voidCustomerTransaction(id, storeId, 700, { saleId: 'sale-1', newCredit: 700 });
  const [ours] = await service.getCreditHistory(id, 1);
  const other = await cloud.signIn();
  // The other till sends the same row id with another time, as if it had voided the sale itself.
  // One id means one ledger row, so 700 comes off and not 1400, and this till's own upload has to
  // pass as a repeat.
  await other.push({ entity_type: 'credit_transactions', payload: { ...ours, created_at: '2026-01-01T10:00:00Z' } });
  await syncAndCompare();
  expect(await balanceOf(id)).toBe(before! - 700);
});

test('an edit and a sale on a stale till undo no payment taken elsewhere', async () => {
  const id = await idOf('Mama Adwoa');
  await payAtOtherTill(id, 6000);
  await service.updateCustomer(id, { phone: '+233200000002' });
  await service.recordCreditTransaction(id, storeId, 500, 'debit');
  await syncAndCompare();
  // 20500 holds both movements, -6000 from the other till and +500 from here. A total uploaded
  // from this till's stale row would have wiped out the payment.
  expect(await requireCustomer(id)).toMatchObject({ phone: '+233200000002', credit_balance_cents: 20500 });
});

test('a sale on a stale till undoes no edit made elsewhere', async () => {
  const id = await idOf('Kofi Asante');
  const payload = { ...(await cloud.row('customers', id)), phone: '+233200000004' };
  await (await cloud.signIn('kwabena')).push({ entity_type: 'customers', operation: 'update', payload });
  // Booked while this till still has the old phone number. If the debit took the whole customer
  // row along to the cloud, that number would overwrite the new one.
  await service.recordCreditTransaction(id, storeId, 500, 'debit');
  await syncAndCompare();
  expect((await cloud.row('customers', id)).phone).toBe('+233200000004');
  expect((await requireCustomer(id)).phone).toBe('+233200000004');
});

test('a new credit limit reaches the cloud, though a later change replaced its upload', async () => {
  // The limit is kept on the profile and not on the customer's row, so the check below reads
  // customer_profiles by the profile_id that the edit returned.
  const { id, profile_id } = await service.updateCustomer(await idOf('Mama Adwoa'), { credit_limit_cents: 5 });
  await service.recordCreditTransaction(id, storeId, 500, 'debit');
  await syncAndCompare();
  expect((await cloud.row('customer_profiles', profile_id!)).credit_limit_cents).toBe(5);
});

test("a manager's unsent credit limit still counts when a cashier takes a payment at the same till", async () => {
  const { id, profile_id } = await service.updateCustomer(await idOf('Mama Adwoa'), { credit_limit_cents: 5 });
  // Online just for the change of user. The test pushes nothing in between, as the manager's edit
  // is meant to be waiting still when the cashier's payment is booked.
  device.setOnline(true);
  await signInAs('akosua');
  device.setOnline(false);
  await service.recordCreditTransaction(id, storeId, -500, 'payment');
  await syncAndCompare();
  expect((await cloud.row('customer_profiles', profile_id!)).credit_limit_cents).toBe(5);
});

test('a customer added on two tills becomes one, who owes what both booked', async () => {
  const winner = { id: newSyncUuid(), store_id: storeId, name: 'Abena', phone: '+233200000003' };
  await (await cloud.signIn()).push({ entity_type: 'customers', payload: winner });
  await payAtOtherTill(winner.id, 300);
  // The same phone number in its local form, under a slightly different name: the number is what
  // the two customers share. The debt is then booked on the id that the merge gives up.
  const { id } = await service.createCustomer({ store_id: storeId, name: 'Abena O.', phone: '0200000003' });
  await service.recordCreditTransaction(id, storeId, 1000, 'debit');
  await syncAndCompare();
  // The local id is gone, and its debt has moved to the winner: 1000 - 300 = 700.
  expect([await service.getCustomerById(id), await balanceOf(winner.id)]).toEqual([null, 700]);
});

test('a second walk-in is folded away on both sides', async () => {
  const second = { id: newSyncUuid(), store_id: storeId, name: 'Walk-in Customer', is_default: 1 };
  await (await cloud.signIn()).push({ entity_type: 'customers', payload: second });
  // The same row on both sides, written straight to the table and not through the service. The
  // next call is made for its effect on the two default customers, so its result is dropped.
  await insertRow('customers', second);
  await service.getOrCreateDefaultCustomer(storeId);
  await syncAndCompare();
  expect(await service.quickSearch(storeId, 'Walk-in')).toHaveLength(1);
});

test('a sale paid on two tills: the second pays what is left of it, and the rest stays on the account', async () => {
  wireAllocations();
  const customerId = await idOf('Mama Adwoa');
  const before = await balanceOf(customerId);
  const { saleId, remainingCents } = (await listCustomerDebtLines(storeId, customerId)).pickable.find(
    (line) => line.kind === 'order',
  )!;
  const money = {
    amountCents: remainingCents,
    type: 'payment',
    lines: [{ saleId, amountCents: remainingCents }],
  } as const;
  // Pays all that is left of the sale, before this till knows of the other one's 100.
  await recordCustomerSettlement({ storeId, customerId, idempotencyKey: 'here', money });
  // A function, so that the sale is read afresh after the sync.
  const state = () => db.first('SELECT buyer_payment_status, amount_paid_cents FROM sales WHERE id = ?', [saleId]);
  expect(await state()).toMatchObject({ buyer_payment_status: 'paid' });

  const other = await cloud.signIn();
  const theirs = { id: newSyncUuid(), store_id: storeId, customer_id: customerId };
  await other.push({ entity_type: 'credit_transactions', payload: { ...theirs, type: 'payment', amount_cents: -100 } });
  // Takes the shop and customer from the payment but needs an id of its own. credit_transaction_id
  // ties it to the payment, which is pushed first.
  const share = { ...theirs, id: newSyncUuid(), credit_transaction_id: theirs.id, sale_id: saleId, amount_cents: 100 };
  await other.push({ entity_type: 'payment_allocations', payload: share });

  await syncAndCompare();
  // Both payments lower the balance in full, though the sale has no room for the second. With 5000
  // left on the sale, the account would fall by 5100.
  expect(await balanceOf(customerId)).toBe(before - remainingCents - 100);
  expect(await cloud.row('sales', saleId)).toMatchObject({ ...(await state())!, buyer_payment_status: 'paid' });
});

test('a payment that gives way to the rows of an order is here once', async () => {
  const till = await cloud.signIn('akosua');
  // The id is worked out from the sale's id, so this payment already holds the one that a
  // short-supply credit for `order` would get.
  const id = codShortSupplyCreditIdForSale('order');
  await till.push(ledgerRow('payment', -16_000, { id, customer_id: await idOf('Kofi') }));
  await syncAndCompare();
  // The order arrives once the payment has been pulled here. A till that kept the payment beside
  // the order's rows would differ from the cloud, and the second comparison would fail.
  await till.push(sale('order', 1, LATER));
  await syncAndCompare();
});
