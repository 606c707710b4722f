/*
 * Takes one marketplace order through packing, dispatch and delivery on a synced test device, and
 * checks that device and cloud end with the same stage, stock and refund. A sync before each test
 * brings the order down and puts its id in `saleId`, which the helpers share. `pack` runs the
 * batch steps up to packing, and `expectAllToHold` syncs and then compares both sides. Syncing
 * also puts the device back online, so where it is called decides whether the steps after it run
 * online.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { getRow } from '#db/rows.ts';
import { sumBy } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { DEMO_PEOPLE } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { previewPayoutPosEscrowBatch } from '../payments/online/escrow.ts';
import { dispatchOrder, markOrderDelivered } from './delivery/delivery.ts';
import { loadDeskOrder } from './orders/order-desk.ts';
import { packOrders } from './packing/pack-orders.ts';
import { loadPackingOrders } from './packing/pages.ts';
import { listLocalFulfillmentBatches } from './stages/batch-rows.ts';
import { createFulfillmentBatch, listFulfillmentBatches, markBatchPicked } from './stages/batches.ts';
import { applyTicketCommand } from './tickets/commands.ts';
import { loadFulfilmentQueue } from './tickets/load-tickets.ts';

const device = useSyncedDevice('abena', 'tafo');
const { cloud, storeId } = device;

const actorId = DEMO_PEOPLE.abena.id;
const expectedDeliveryAt = '2030-01-05T12:00:00.000Z';
const owner = { storeId, actorId, role: 'owner', canFulfil: true, isPos: false, expectedDeliveryAt };

let saleId: string;

/** The first cycle may queue what follows from its pull. */
async function sync(): Promise<void> {
  // Tests that went offline rely on this to reconnect, so whatever they queued can go up here.
  device.setOnline(true);
  await triggerForegroundSync();
  await device.sync();
}

beforeEach(async () => {
  wireAllocations();
  await sync();
  // One id serves both tables: the tests look up the `sales` row and the `orders` row by it.
  saleId = (await cloud.rows('orders', { store_id: storeId }))[0].id;
});

/** The order is for three things, two of them on one line. */
async function pack({ atMost = 2, online = true } = {}) {
  const { batch } = await createFulfillmentBatch({ storeId, saleIds: [saleId], assignedTo: actorId });
  // Must come before the load below, which asks for orders at the `packing` stage only and takes
  // the first it gets.
  await markBatchPicked(storeId, batch.id);
  const orders = await loadPackingOrders({ storeId }, ['packing']);
  // The same figure goes to both lines, even where it is more than was ordered. With 2, the lines
  // of two and one give 2 + 1, so three things leave stock and not four.
  const lines = orders[0]!.items.map(({ id }) => ({ itemId: id, fulfilledSelectedQuantity: atMost }));
  return packOrders({ ...owner, online, pageId: 'page', orders, linesByOrderId: { [saleId]: lines } });
}

async function expectAllToHold(stage: string, taken: number) {
  await sync();
  // The stage is kept in two tables on the device and in the same two in the cloud, and a step
  // that misses one of the four fails here.
  const rows = [
    getRow('sales', saleId),
    getRow('orders', saleId),
    cloud.row('sales', saleId),
    cloud.row('orders', saleId),
  ];
  expect((await Promise.all(rows)).map((row) => row.fulfillment_status)).toEqual([stage, stage, stage, stage]);
  const movements = await cloud.rows('inventory_adjustments', { reference_id: saleId });
  // Stock going out is a negative change, so the sign is turned. Subtracting from 0 matters when
  // nothing was taken: a plain minus would give -0, which `toBe(0)` does not accept.
  expect(0 - sumBy(movements, (movement) => movement.quantity_change)).toBe(taken);
}

test('an online order waits with its address, and leaves the queue once delivered, though its money is still held', async () => {
  const viewer = { userId: actorId, canFulfil: true, canTakePayment: true, deviceWritable: true, online: true };
  const inQueue = async () => (await loadFulfilmentQueue({ storeId, viewer })).find(({ id }) => id === saleId);
  expect(await inQueue()).toMatchObject({ handover: { kind: 'delivery' }, deliveryAddress: 'Old Tafo, Kumasi' });
  await pack();
  await dispatchOrder({ ...owner, saleId });
  expect(await inQueue()).toMatchObject({ next: { command: { type: 'complete' } } });
  await markOrderDelivered({ ...owner, saleId });
  await sync();
  // Delivery takes the order out of the queue, but does not release the money: the sale's funds
  // still read `in_escrow`.
  expect([await inQueue(), (await getRow('sales', saleId))?.store_funds_status]).toEqual([undefined, 'in_escrow']);
});

test('a step counts as done when the cloud has told of it before the till has written it', async () => {
  const viewer = { userId: actorId, canFulfil: true, canTakePayment: true, deviceWritable: true, online: true };
  const { patch } = apiClient;
  // Only the first patch is caught. The real call goes through, then a whole sync runs before the
  // caller sees the reply, so the pull can bring the new stage down ahead of the till's own write.
  // The command must still report the step from `placed` to `packed`.
  vi.spyOn(apiClient, 'patch').mockImplementationOnce(async (...call) => {
    const reply = await patch(...call);
    await sync();
    return reply;
  });
  expect(
    await applyTicketCommand({ ticketId: saleId, storeId, viewer, command: { type: 'confirm_goods' } }),
  ).toMatchObject({
    status: 'applied',
    effects: expect.arrayContaining([{ kind: 'stage_advanced', from: 'placed', to: 'packed' }]),
  });
});

test('an order whose short packing got no answer is packed by the next press, and refunded once', async () => {
  const viewer = { userId: actorId, canFulfil: true, canTakePayment: true, deviceWritable: true, online: true };
  const items = (await loadDeskOrder(storeId, saleId))!.items;
  // One of each line, so the line of two is one short and a refund is due.
  const lines = items.map(({ id }) => ({ itemId: id, fulfilledSelectedQuantity: 1 }));
  const press = () =>
    applyTicketCommand({ ticketId: saleId, storeId, viewer, command: { type: 'confirm_goods', lines } });
  // The request is dropped after the cloud has handled it: the shortage is booked there, but the
  // till sees a failure and the first press throws.
  await cloud.addRule({ when: { method: 'POST', path: '/orders/*/short-pick' }, do: { drop: 'after' } });
  await expect(press()).rejects.toThrow();
  expect(await press()).toMatchObject({ status: 'applied' });
  await sync();
  await dispatchOrder({ ...owner, saleId });
  await sync();
  expect(await cloud.row('sales', saleId)).toMatchObject({ fulfillment_status: 'shipped' });
  // Matching an array also checks its length, so a second refund row would fail this even if its
  // amount were right.
  expect(await cloud.rows('transactions', { payment_ref: saleId })).toMatchObject([{ total_cents: -800 }]);
});

test('an online order is packed, dispatched by the cloud only, and delivered offline', async () => {
  await pack();
  device.setOnline(false);
  await expect(dispatchOrder({ ...owner, saleId })).rejects.toThrow('Dispatch requires an internet connection');
  // This check syncs, which puts the device online again. That is why the dispatch below succeeds
  // without a `setOnline(true)` of its own.
  await expectAllToHold('packed', 3);

  await dispatchOrder({ ...owner, saleId });
  expect(await getRow('orders', saleId)).toMatchObject({
    expected_delivery_at: expectedDeliveryAt,
    escrow_status: 'held_in_escrow',
    delivery_confirmation_status: 'pending',
  });
  // Unlike dispatch, delivery may be marked offline. It is queued, and the sync in the next check
  // sends it up.
  device.setOnline(false);
  expect(await markOrderDelivered({ ...owner, saleId })).toMatchObject({ status: 'delivered', queued: true });
  await expectAllToHold('delivered', 3);

  // The result is not used. The call comes first because the local list is read after it, and must
  // be empty once the batch's only order is delivered.
  await listFulfillmentBatches(storeId);
  expect(await listLocalFulfillmentBatches(storeId)).toEqual([]);
});

test('dispatched before its packing has gone up, it does not fall back', async () => {
  // No sync stands between packing and dispatch, so the later sync must not let the packed stage
  // overwrite `shipped`.
  await pack();
  await dispatchOrder({ ...owner, saleId });
  await expectAllToHold('shipped', 3);
});

const refundsInCloud = async () =>
  (await cloud.rows('transactions', { payment_ref: saleId })).map((row) => [row.total_cents, row.payment_method]);

// The lines hold two and one. At most 1 of each ships 1 + 1 = 2 and refunds the third; at most 0
// ships nothing, and the order ends cancelled with all its stock back.
test.each([
  { atMost: 1, stage: 'packed', taken: 2 },
  { atMost: 0, stage: 'cancelled', taken: 0 },
])('packed with $atMost of each line, it keeps only the stock and the money of what ships', async (packed) => {
  const { refunds } = await pack(packed);
  expect(refunds).toMatchObject([{ back: { cash: 0, store_credit: 0 } }]);
  const refundCents = refunds[0]?.back.mobile_money ?? 0;
  // Guards the checks below: with the `?? 0` above, a missing refund would otherwise count as a
  // refund of nothing.
  expect(refundCents).toBeGreaterThan(0);
  await expectAllToHold(packed.stage, packed.taken);
  // Of an order that is cancelled the cloud makes the refund, with no word from the till.
  expect(await refundsInCloud()).toEqual(packed.stage === 'packed' ? [[-refundCents, 'mobile_money']] : []);
  // A cancelled order shows zero for both figures, since `loadDeskOrder` reads the short refund
  // only of an order that is not called off.
  expect(await loadDeskOrder(storeId, saleId)).toMatchObject({
    shortRefundedCents: packed.stage === 'packed' ? refundCents : 0,
    shortUnrefundedCents: 0,
  });
  const { total_cents } = await cloud.row('sales', saleId);
  const payout = { storeId, items: [{ type: 'goods' as const, id: saleId }] };
  const { preview } = await previewPayoutPosEscrowBatch(payout);
  // The cloud's total stays that of the whole order, so the refund has to be taken off to get what
  // is still held.
  const heldCents = packed.stage === 'packed' ? total_cents - refundCents : 0;
  // The marketplace pays it out, once it is delivered.
  expect(preview).toMatchObject({ amount_cents: 0, items: [{ eligible: false, amount_cents: heldCents }] });
});

test('the refund is booked once, though the answer to the shortage was lost', async () => {
  await cloud.addRule({ when: { path: '/orders/*/short-pick' }, do: { drop: 'after' }, times: 1 });
  await expect(pack({ atMost: 1 })).rejects.toThrow();
  // No line counts are given this time, yet two things must ship and not three: the shortage the
  // cloud booked on the failed try has to stand.
  await packOrders({
    ...owner,
    online: true,
    pageId: 'page',
    orders: await loadPackingOrders({ storeId }, ['packing']),
  });
  await sync();
  await dispatchOrder({ ...owner, saleId });
  await markOrderDelivered({ ...owner, saleId });
  await expectAllToHold('delivered', 2);
  expect(await refundsInCloud()).toHaveLength(1);
});

test('it is not packed offline', async () => {
  // The device itself is online; it is the `online` flag that refuses. The batch was picked before
  // that, so the order stays at `packing` with all three things still taken from stock.
  await expect(pack({ online: false })).rejects.toThrow('Connect to short-pick a marketplace order.');
  await expectAllToHold('packing', 3);
});
