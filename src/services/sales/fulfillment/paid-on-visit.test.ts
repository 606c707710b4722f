// Cash that is confirmed by a call. A Sales Rep's is work of their visit, also before that has gone up.

import { expect, test } from 'vitest';
import { HOUR_MS, toIso } from '#lib/time.ts';
import { codBookingDebitIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { visitHasWork } from '#services/field/agent-visit-service.ts';
import { startDutySession } from '#services/field/duty-session-service.ts';
import { beginVisit } from '#services/field/visits/begin-visit.ts';
import { leaveVisit } from '#services/field/visits/end-visit.ts';
import { DEMO_PEOPLE, demoCustomerId, demoId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { save } from '../../../../cloud/core/rows.ts';
import { lineOf, record } from '../../../../cloud/demo/record-sale.ts';
import { stageMetadata } from '../../../../cloud/sales/stages.ts';
import { floorId } from '../../../../cloud/stock/locations.ts';
import { AT_DOOR, ledgerRow, operation, sale } from '../../../../cloud/testing/operations.ts';
import { readOpenOrder } from '../allocations/open-orders.ts';
import { confirmMarketplaceCodPayment, settleOutstandingSalePayment } from './settlement.ts';

/**
 * The phone keeps its own `db` beside the test cloud. What either side writes is unknown to the
 * other until `sync` runs, and each test below chooses when that happens.
 */
const { cloud, db, sync, storeId } = useSyncedDevice('yaw');

/** A marketplace's, to be paid at the door. */
function placeOrder(): string {
  // `id` must be the id of the transaction that `record` writes under the key 'online', because
  // the sale, the order and its lines are all tied together by it.
  const [id, customer_id] = [demoId('transactions', 'online'), demoCustomerId('akua')];
  const source = { platform: 'marketplace', type: 'order', variant: 'b2b', channel: 'online_b2b' };
  cloud.cloud.write(() => {
    const lines = [lineOf('online', ['NP-101', 5, 'Bag'])];
    const metadata = { ...stageMetadata('placed'), source, fulfillmentMode: 'deliver_later' };
    const unpaid = { cashier_id: null, customer_id, payment_method: 'cod', payment_status: 'pending', metadata };
    record(cloud.cloud, storeId, 'online', lines, floorId(storeId), unpaid);
    const online = { id, channel: 'online_b2b', origin_platform: 'marketplace', legacy_order_id: id };
    // `save` gives back the stored sale, so the order below can copy its fields and take its date
    // from `placed_at`.
    const sale = save(cloud.cloud, 'sales', online);
    save(cloud.cloud, 'orders', { ...sale, source, order_date: sale.placed_at, customer_name: 'Akua' });
    for (const line of lines) save(cloud.cloud, 'order_items', { ...line, order_id: id });
  });
  return id;
}

test.each([
  ['has gone up', false],
  ['waits on their phone', true],
])('a Sales Rep who was paid on a visit that %s has that cash, wherever they go next', async (_, waits) => {
  const id = placeOrder();
  const rep = { storeId, agentUserId: DEMO_PEOPLE.yaw.id, coords: { latitude: 6.7, longitude: -1.62, accuracy: 5 } };
  await startDutySession(rep);
  await sync();
  // While each push is answered with 503, the visit can't reach the cloud before the cash is
  // confirmed. The rule stays in force until `clearRules`.
  if (waits) await cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { status: 503 } });
  const visit = await beginVisit({ ...rep, customerId: demoCustomerId('akua') });
  if (!waits) await sync();
  // No sum is given, so the one asked for is read from the phone's own copy of the order. The
  // first `sync` must have brought that copy down.
  await confirmMarketplaceCodPayment(id, storeId);
  if (!waits) await sync();
  // A soft check lets the test go on, so a failure here doesn't hide where the cloud put the cash.
  expect.soft(await visitHasWork(visit.id)).toBe(true);
  await leaveVisit({ visitId: visit.id, storeId, agentUserId: rep.agentUserId });
  // The rule has to go before the last `sync`, or the waiting visit would never be uploaded.
  await cloud.clearRules();
  await sync();
  // One entry is expected, so a second movement for the same sale would fail this too.
  expect(cloud.cloud.db.column('SELECT place FROM money_movements WHERE sale_id = ?', id)).toEqual(['rep']);
});

test('a Sales Rep who delivers what they had booked has its cash, though no visit is open', async () => {
  const [phone, customer_id] = [await cloud.signIn('yaw'), demoCustomerId('akua')];
  const [started_at, ended_at] = [toIso(cloud.cloud.now() - HOUR_MS), cloud.cloud.nowIso()];
  const visit = { id: 'visit', agent_user_id: phone.userId, customer_id, status: 'ended', started_at, ended_at };
  // The debit has the id that is derived from the sale and also names the sale as its transaction,
  // which ties the 16,000 to this order.
  const debt = { customer_id, id: codBookingDebitIdForSale('order'), transaction_id: 'order' };
  // The sale names the visit and the debit names the sale, so the three go up together in that
  // order.
  await phone.push(
    operation('agent_visits', visit),
    sale('order', 5, { ...AT_DOOR, customer_id, visit_id: 'visit' }),
    ledgerRow('debit', 16_000, debt),
  );
  await sync();
  // The visit has ended, so the payment can get it only from the sale, whose `visit_id` the
  // settlement passes on as `bookedOn`.
  await settleOutstandingSalePayment({ saleId: 'order', storeId, collectType: 'cash', recordedBy: phone.userId });
  // This is read before the next `sync`, so it shows what the phone itself wrote.
  const paid = await db.first(
    "SELECT visit_id FROM credit_transactions WHERE transaction_id = 'order' AND type = 'payment'",
  );
  expect(paid).toEqual({ visit_id: 'visit' });
  await sync();
  expect(cloud.cloud.db.column("SELECT place FROM money_movements WHERE sale_id = 'order'")).toEqual(['rep']);
});

test('whoever is paid what an order cost before a colleague packed it short is asked again', async () => {
  const id = placeOrder();
  await sync();
  // The sum is kept from before the short pick. The phone doesn't sync after that, so its own copy
  // of the order goes on showing the old sum.
  const askedCents = (await readOpenOrder(id)).pickableCents;
  const [line] = await cloud.rows('order_items', { order_id: id });
  const lines = [{ itemId: line.id, fulfilledSelectedQuantity: 3 }];
  const colleague = await cloud.signIn('kwabena');
  await colleague.succeed('POST', `/orders/${id}/short-pick`, { store_id: storeId, lines });
  // Three of the five bags were packed, so three fifths of the first sum are owed.
  const owedCents = (askedCents * 3) / 5;
  await expect(confirmMarketplaceCodPayment(id, storeId, askedCents)).rejects.toMatchObject({ owedCents });
  await confirmMarketplaceCodPayment(id, storeId, owedCents);
  // A single movement shows that the refused attempt recorded nothing.
  expect(cloud.cloud.db.column('SELECT cents FROM money_movements WHERE sale_id = ?', id)).toEqual([owedCents]);
});
