/*
 * Runs orders from booking to delivery on a synced test device and checks that device and cloud
 * end up agreeing. Most tests book the same sale, move it along by a ticket, a batch, a packing
 * page or a direct call, and then compare stage, stock taken and customer balance on both sides.
 * The starting stock and the customer's balance before booking are the baselines for those
 * figures. The comparison goes online and syncs first, so a test that works offline has to switch
 * the device off again afterwards.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { getRow, updateRow } from '#db/rows.ts';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { getLocalFloorStockByProductIds } from '#services/catalog/product-list.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { writeServerRows } from '#services/sync/apply/apply-change.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { wireOrders } from '../../../start/orders.ts';
import { voidSaleWithAccount } from '../cancellation/void-with-account.ts';
import { paymentService } from '../payments/payment-service.ts';
import { salesService } from '../records/sales-service.ts';
import { PROJECTED, salesFilter } from '../records/sources.ts';
import { voidTransaction } from '../transactions/void-sale.ts';
import { loadLiveCounterTickets } from './counter/counter-ticket.ts';
import { bulkDeliveredSummary, dispatchOrder, markOrderDelivered, markOrdersDelivered } from './delivery/delivery.ts';
import { confirmDeliveryDate } from './delivery/delivery-edits.ts';
import { loadDeskOrder, repairOrderDesk } from './orders/order-desk.ts';
import { closeFinishedBatches, packOrders } from './packing/pack-orders.ts';
import { buildPackingPages, loadPackingOrders, type PackingOrder } from './packing/pages.ts';
import { settleAskedPayment, settleOutstandingSalePayment } from './settlement.ts';
import { createFulfillmentBatch, listFulfillmentBatches, markBatchPacked, markBatchPicked } from './stages/batches.ts';
import { writeSaleTransition } from './stages/transition.ts';
import { captureDeliverySaleStock } from './stock/stock-capture.ts';
import { applyTicketCommand } from './tickets/commands.ts';
import { loadFulfilmentQueue } from './tickets/load-tickets.ts';
import { stepOrder } from './tickets/steps.ts';
import type { TicketCommand, TicketViewer } from './tickets/types.ts';

const device = useSyncedDevice('abena');
const { db, cloud, storeId } = device;

const actorId = DEMO_PEOPLE.abena.id;
const GARI = demoProductId('NP-105');
/**
 * Floor stock of the product before a test sells any. The stock taken is measured from here, so it
 * has to match the quantity that the synced device starts with.
 */
const IN_STOCK = 180.5;
const DATE = '2030-01-05T09:00:00.000Z';
const viewer = {
  userId: actorId,
  canFulfil: true,
  canTakePayment: true,
  deviceWritable: true,
  online: true,
  jobRole: 'owner',
};
/**
 * The caller for the direct delivery functions: an owner who may fulfil, working on till orders.
 * Tests spread their own fields after it to take a right away.
 */
const owner = { storeId, actorId, role: 'owner', canFulfil: true, isPos: true };

let customer: { id: string; credit_balance_cents: number };

/** The first cycle may queue what follows from its pull. */
async function sync(): Promise<void> {
  // Leaves the device online, also when the test had switched it off.
  device.setOnline(true);
  await triggerForegroundSync();
  await device.sync();
}

beforeEach(async () => {
  wireAllocations();
  await sync();
  // Read again before each test, because its balance at this point is the zero from which owed is
  // counted.
  customer = (await db.first('SELECT * FROM customers WHERE is_default = 0 ORDER BY name'))!;
});

/** Four olonkas of 2.5 kg for 10000, to be delivered. */
async function book(method: PaymentMethodId = 'cash', more: JsonRecord = {}): Promise<string> {
  // Four units at a factor of 2.5 are 10 in stock terms, and 4 × 2500 is the total of 10000. The
  // taken and owed figures in the tests follow from these numbers.
  const cartItems = [{ product_id: GARI, name: 'Gari', quantity: 4, conversion_factor: 2.5, price_cents: 2500 }];
  const sums = { subtotal_cents: 10000, tax_cents: 0, total_cents: 10000 };
  // The extra fields are spread last, so a test can replace the cart or add a partial payment.
  const metadata = {
    store_id: storeId,
    cashier_id: actorId,
    customer_id: customer.id,
    fulfillmentMode: 'deliver_later',
    cartItems,
    ...sums,
    ...more,
  };
  const result = await paymentService.processPayment(
    loosePayment({ method, amount: 10000, currency: 'GHS', metadata }),
  );
  expect(result).toMatchObject({ success: true });
  return result.transactionId!;
}

/**
 * Syncs, then holds the device's figures and the cloud's against the same expectation. Owed counts
 * as 0 unless a test says otherwise, so a stray debt or credit fails even a test that is about
 * stock.
 */
async function expectBothToHold(saleId: string, expected: { stage: string; taken: number; owed?: number }) {
  await sync();
  // Taken is what has left the stock since the start. Owed is how far the balance moved: positive
  // is new debt, negative is credit in the customer's favour.
  const figures = (stage: unknown, stock: number, balance: number) => ({
    stage,
    taken: IN_STOCK - stock,
    owed: balance - customer.credit_balance_cents,
  });
  expect([
    figures(
      (await salesService.getSaleDetail(storeId, saleId))?.fulfillmentStatus,
      (await getLocalFloorStockByProductIds(storeId, [GARI])).get(GARI)!,
      (await getRow('customers', customer.id))!.credit_balance_cents,
    ),
    figures(
      (await cloud.row('sales', saleId)).fulfillment_status,
      (await cloud.rows('inventory', { store_id: storeId, product_id: GARI }))[0].quantity,
      (await cloud.row('customers', customer.id)).credit_balance_cents,
    ),
  ]).toEqual([
    { owed: 0, ...expected },
    { owed: 0, ...expected },
  ]);
}

/**
 * Gives a command as the full-rights viewer, with single rights replaced by the last argument.
 */
const run = (ticketId: string, command: TicketCommand, as: Partial<TicketViewer> = {}) =>
  applyTicketCommand({ ticketId, storeId, command, viewer: { ...viewer, ...as } });

/**
 * Takes one order through a batch in the order that the stages need: created, picked, packed.
 */
async function batchAndPack(saleId: string, capturePosStock = false) {
  const created = await createFulfillmentBatch({ storeId, saleIds: [saleId], assignedTo: actorId, capturePosStock });
  await markBatchPicked(storeId, created.batch.id);
  await markBatchPacked(storeId, created.batch.id);
  return created;
}

/**
 * Asks for the packed stage directly, without a ticket or a batch. Tests also use it on orders
 * that are past that stage or at an unknown one.
 */
const pack = (saleId: string) =>
  writeSaleTransition({ saleId, storeId, actorId, stage: 'packed', push: { kind: 'outbox' } });

describe('goods leave stock once', () => {
  // Each road reaches delivery by other steps, some of which pack the goods on the way. The result
  // has to be the same 10 taken, and not 20 where both packing and delivering could take stock.
  test.each<[string, (saleId: string) => Promise<unknown>]>([
    ['delivered unpacked', async () => {}],
    ['sent out unpacked', (saleId) => dispatchOrder({ ...owner, saleId, expectedDeliveryAt: DATE })],
    ['served as a ticket', (saleId) => run(saleId, { type: 'confirm_goods' })],
    ['in a batch of the device', (saleId) => batchAndPack(saleId)],
    ['in a batch of the cloud that takes stock at once', (saleId) => sync().then(() => batchAndPack(saleId, true))],
  ])('%s', async (_, road) => {
    // The sale is booked offline, so the steps after it run on the device alone. The last road is
    // the exception, as its sync goes online before the batch is made.
    device.setOnline(false);
    const saleId = await book();
    await road(saleId);
    await markOrderDelivered({ ...owner, saleId });
    // A late packing step on a delivered order is ignored without an error, and reports the stage
    // that the order really has.
    expect(await pack(saleId)).toMatchObject({ applied: false, stage: 'delivered' });
    await expectBothToHold(saleId, { stage: 'delivered', taken: 10 });
    expect(asRecord((await cloud.row('transactions', saleId)).metadata).stock_captured_at).toEqual(expect.any(String));
  });

  test('a capture that fails leaves nothing behind, and the next one takes it all', async () => {
    const saleId = await book();
    // A location that refuses the capture, used here to make it fail.
    const depot = await db.first<{ id: string }>(
      "SELECT id FROM inventory_locations WHERE location_type = 'isolation'",
    );
    await expect(captureDeliverySaleStock({ saleId, storeId, locationId: depot?.id })).rejects.toThrow(
      'Isolation Depot',
    );
    // Packing afterwards has to take the full 10. Had the failed capture marked the sale as
    // captured or taken a part, the figure would differ.
    await pack(saleId);
    await expectBothToHold(saleId, { stage: 'packed', taken: 10 });
  });

  test('a void gives back what was packed, and the order stays where it was', async () => {
    const saleId = await book();
    await pack(saleId);
    await sync();
    // The void comes after the packed stage has reached the cloud, so the 10 have to come back on
    // both sides. The stage stays 'packed', and delivery is blocked from then on.
    await voidTransaction(saleId);
    expect(await markOrderDelivered({ ...owner, saleId })).toMatchObject({ status: 'blocked' });
    await expectBothToHold(saleId, { stage: 'packed', taken: 0 });
  });
});

test("a device's batch reaches the cloud with its code, and no step reopens a delivered order", async () => {
  device.setOnline(false);
  // Two offline orders in one batch: the first follows the batch, and the second is delivered
  // before the batch is picked.
  const [open, done] = [await book(), await book()];
  const { batch, createdLocally } = await createFulfillmentBatch({
    storeId,
    saleIds: [open, done],
    assignedTo: actorId,
    notes: 'By the back door',
  });
  // The code is made on the device and has to arrive unchanged, which the list read after the sync
  // confirms.
  expect([createdLocally, batch.code]).toEqual([true, expect.stringMatching(/^\d{10}-[0-9A-F]{2}-[A-Z]{2}$/)]);
  await markOrderDelivered({ ...owner, saleId: done });
  await markBatchPicked(storeId, batch.id);
  await sync();
  // The delivered order still counts as one of the two in the batch, although picking does not
  // move it back.
  expect(await listFulfillmentBatches(storeId)).toMatchObject([
    { id: batch.id, code: batch.code, status: 'packing', order_count: 2, notes: 'By the back door' },
  ]);
  await markBatchPacked(storeId, batch.id);
  // Stock is counted over both orders, so each check expects 2 × 10.
  await expectBothToHold(open, { stage: 'packed', taken: 20 });
  await expectBothToHold(done, { stage: 'delivered', taken: 20 });

  device.setOnline(false);
  // One order is already in the cloud and the other exists only on this device, so offline they
  // cannot share a batch.
  const mixed = { storeId, saleIds: [open, await book()], assignedTo: actorId };
  await expect(createFulfillmentBatch(mixed)).rejects.toThrow('Some selected orders have uploaded');
});

test('an order at a stage of a later version is shown as it came, and no step leads on from there', async () => {
  const saleId = await book();
  await pack(saleId);
  await sync();
  // The stage goes in under both spellings, camel case and snake case, and the same object serves
  // at the end to show that the device never sends it.
  const held = { fulfillmentStatus: 'at_customs', fulfillment_status: 'at_customs' };
  // Builds a server row from the cloud's current one with the version raised by one, so that it
  // arrives as a newer change.
  const asSent = async (table: string, more: object) => {
    const row = await cloud.row(table, saleId);
    return [{ ...row, ...more, version: row.version + 1 }];
  };
  const { metadata } = await cloud.row('transactions', saleId);
  // Both the transaction and the sale get the stage, written straight to the device as if they had
  // been pulled.
  await writeServerRows(
    db,
    'transactions',
    await asSent('transactions', { metadata: { ...asRecord(metadata), ...held } }),
  );
  await writeServerRows(db, 'sales', await asSent('sales', held));

  // The unknown stage is made readable for the message: 'at_customs' becomes "At customs".
  const unknown = /"At customs", which this till doesn't know yet/;
  const ticket = (await loadFulfilmentQueue({ storeId, viewer })).find(({ id }) => id === saleId);
  expect(ticket).toMatchObject({
    fulfillmentStatus: 'at_customs',
    next: { blocked: { message: expect.stringMatching(unknown) } },
  });
  expect((await loadPackingOrders({ storeId }, [])).map(({ id }) => id)).not.toContain(saleId);
  // A ticket command answers with a rejection, while the direct calls below throw the same
  // explanation.
  expect(await run(saleId, { type: 'complete' })).toMatchObject({ status: 'rejected' });
  await expect(pack(saleId)).rejects.toThrow(unknown);
  await expect(markOrderDelivered({ ...owner, saleId })).rejects.toThrow(unknown);
  // A date can still be confirmed and the desk repaired, but neither may put a known stage in
  // place of the one that came.
  await confirmDeliveryDate(saleId, '2030-01-05', actorId);
  await repairOrderDesk(storeId);
  expect(await getRow('sales', saleId)).toMatchObject({ fulfillment_status: 'at_customs', lifecycle_status: 'open' });
  // Just one change is waiting, and its payload does not carry the unknown stage back to the
  // cloud.
  expect(await listOpenQueueItems()).toMatchObject([{ payload: expect.not.objectContaining(held) }]);
});

test('a packed order reads as it leaves the shop, and as it was paid', async () => {
  const unit = { selected_uom_name: 'Olonka', selected_uom_abbreviation: 'olonka' };
  const line = { product_id: GARI, name: 'Gari', quantity: 4, conversion_factor: 2.5, price_cents: 2500, ...unit };
  // Booked on account with a named selling unit, so that both the pack wording and the later card
  // payment can be checked.
  const saleId = await book('on_account', { cartItems: [line] });
  const pageOf = async () => buildPackingPages(await loadPackingOrders({ storeId }, []), 'Africa/Accra');
  const packs = async () => (await pageOf()).flatMap((page) => page.aggregatedItems.map((item) => item.packs));
  expect(await packs()).toContain('4 olonkas');

  const { items } = (await salesService.getSaleDetail(storeId, saleId))!;
  // Three of four are supplied, so the page has to show 3 olonkas and no longer the 4 that were
  // ordered.
  const lines = [{ itemId: items[0]!.id, fulfilledSelectedQuantity: 3, shortReason: 'unavailable' }];
  await run(saleId, { type: 'confirm_goods', lines });
  expect(await packs()).toContain('3 olonkas');
  // The sale keeps on_account as its method, while paidBy names the card that settled it.
  expect(await run(saleId, { type: 'settle', method: 'card', onTerminal: true })).toMatchObject({
    ticket: { money: { kind: 'settled', method: 'on_account', paidBy: ['card'] } },
  });
  const atCounter = (await loadLiveCounterTickets(storeId, 40)).find(({ id }) => id === saleId);
  // The counter shows the supplied quantity: 3 × 2500 is 7500, with the line marked as short.
  expect(atCounter).toMatchObject({
    items: [{ qty: 3, unitPriceCents: 2500, short: true }],
    totalCents: 7500,
    tenderMethod: 'card',
    trail: expect.arrayContaining([expect.objectContaining({ label: 'Payment recorded', detail: 'Card' })]),
  });
});

describe('cash on delivery', () => {
  // In turn: no reason given, a reason that is not accepted, a role that may not override, and no
  // right to fulfil at all. Only the first offers an override and names the amount.
  test.each([
    [{}, { status: 'blocked', canOverride: true, owedCents: 10000 }],
    [{ codOverrideReason: 'ok' }, { status: 'blocked', message: 'Enter a reason for the override.' }],
    [
      { role: 'cashier', codOverrideReason: 'Regular' },
      { status: 'blocked', canOverride: false },
    ],
    [{ canFulfil: false }, { status: 'blocked', message: 'You do not have permission to fulfil orders.' }],
  ])('is not handed over unpaid: %o', async (who, result) => {
    const saleId = await book('cod');
    expect(await markOrderDelivered({ ...owner, saleId, ...who })).toMatchObject(result);
    // The refused order has not moved and no stock has left. The 10000 is on the customer's
    // balance since booking, not because of the delivery attempt.
    await expectBothToHold(saleId, { stage: 'placed', taken: 0, owed: 10000 });
  });

  test('is asked for as well where no account would hold what is owed, however it was to be paid', async () => {
    const saleId = await book();
    // Shows that the sale counted as paid before the next lines change it, so the block comes from
    // those changes.
    expect((await getRow('sales', saleId))?.buyer_payment_status).toBe('paid');
    // With no customer there is no account for the rest: 10000 less the 4000 paid leaves 6000 to
    // be collected before the goods go.
    const unpaid = { customer_id: null, buyer_payment_status: 'pending', amount_paid_cents: 4000 };
    await updateRow('sales', saleId, unpaid);
    expect(await markOrderDelivered({ ...owner, saleId })).toMatchObject({ status: 'blocked', owedCents: 6000 });
  });

  test('a bulk delivery skips it, and an override leaves the debt and its reason', async () => {
    const [paid, saleId] = [await book(), await book('cod')];
    // One paid order and one unpaid one: the first is delivered although the second is refused.
    const bulk = await markOrdersDelivered({ ...owner, saleIds: [paid, saleId], isPos: () => true });
    expect(bulkDeliveredSummary(bulk)?.message).toMatch(
      /^1 marked delivered\. 1 skipped \(\w{8}\): This cash-on-delivery/,
    );
    // The extra spaces are there to show that the reason is stored tidied, as 'Pays on Friday'.
    await markOrderDelivered({ ...owner, saleId, codOverrideReason: ' Pays  on Friday ' });
    // Both orders are out by now, so 20 are taken, but only the cash-on-delivery one leaves a
    // debt.
    await expectBothToHold(saleId, { stage: 'delivered', taken: 20, owed: 10000 });
    expect(asRecord((await cloud.row('transactions', saleId)).metadata).cod_delivery_override).toMatchObject({
      reason: 'Pays on Friday',
      owed_cents: 10000,
      decided_by: actorId,
    });
  });

  test('the cloud asks too, and its refusal is never shown as delivered', async () => {
    const saleId = await book('cod');
    await sync();
    const update = { store_id: storeId, status: 'completed', fulfillment_status: 'delivered' };
    // Calls the cloud directly, past the device's own check, to show that the cloud refuses by
    // itself.
    await expect(apiClient.patch(`/orders/${saleId}/status`, update)).rejects.toMatchObject({
      code: 'COD_UNPAID_DELIVERY',
    });
    const unknown = await book();
    // The rejection is a real API error, got by asking for an order that does not exist. The
    // argument is awaited before the mock is armed, so requests of the sync inside it still go
    // through and do not use up the single rejection.
    vi.spyOn(apiClient, 'patch').mockRejectedValueOnce(
      await sync().then(() => apiClient.get('/orders/none').catch((error) => error)),
    );
    expect(await markOrderDelivered({ ...owner, saleId: unknown, isPos: false })).toMatchObject({ status: 'blocked' });
    // This order was paid in cash. The 10000 owed belongs to the unpaid order booked before it on
    // the same account.
    await expectBothToHold(unknown, { stage: 'placed', taken: 0, owed: 10000 });
  });
});

describe('a ticket', () => {
  // Confirms the same supplied quantity on each line of the order. The items are read from the
  // stored sale because the command needs their ids.
  const supplying = async (saleId: string, fulfilledSelectedQuantity: number): Promise<TicketCommand> => {
    const { items } = (await salesService.getSaleDetail(storeId, saleId))!;
    return { type: 'confirm_goods', lines: items.map(({ id }) => ({ itemId: id, fulfilledSelectedQuantity })) };
  };

  test('packed short takes and collects only what is supplied', async () => {
    const saleId = await book('cod');
    device.setOnline(false);
    const packed = await run(saleId, await supplying(saleId, 3));
    // Three of four leaves 3 × 2500 to collect, so the amount due is 7500 and not the 10000 that
    // was booked.
    expect(packed.effects[0]).toMatchObject({ kind: 'short_picked', remainingDueCents: 7500 });
    expect(packed.ticket?.next?.label).toBe('Send it out');
    expect((await run(saleId, { type: 'dispatch' })).ticket?.next?.label).toBe('Take payment');
    // The order is out but unpaid, so completing it is refused until the payment below.
    expect(await run(saleId, { type: 'complete' })).toMatchObject({
      status: 'rejected',
      reason: { reason: 'cod_unpaid' },
    });
    const paid = await run(saleId, { type: 'settle', method: 'cash' });
    expect(paid.effects).toEqual([{ kind: 'payment_recorded', cents: 7500 }]);
    // For cash on delivery the payment step stands after dispatch and before completion.
    expect(stepOrder(paid.ticket!)).toEqual(['confirm_goods', 'dispatch', 'settle', 'complete']);
    expect((await run(saleId, { type: 'complete' })).ticket?.next).toBeNull();
    // Three units at 2.5 are 7.5 out of stock. Nothing is owed, as the missing unit was taken off
    // the debt and the rest was paid.
    await expectBothToHold(saleId, { stage: 'delivered', taken: 7.5 });
    expect((await loadFulfilmentQueue({ storeId, viewer })).map(({ id }) => id)).not.toContain(saleId);
  });

  test.each(['cod', 'on_account'] as const)(
    'of which nothing ships is cancelled, and leaves no debt: %s',
    async (method) => {
      const saleId = await book(method);
      // With nothing supplied the order is closed as cancelled, so no ticket is left to return.
      // The debt from booking has to go too, and owed is back at 0.
      expect(await run(saleId, await supplying(saleId, 0))).toMatchObject({ status: 'applied', ticket: null });
      await expectBothToHold(saleId, { stage: 'cancelled', taken: 0 });
    },
  );

  // Of 10000, 6000 is paid and 4000 owed. Supplying 3 makes it 2500 cheaper, which only lowers the
  // debt to 1500. Supplying 1 takes off 7500: 4000 clears the debt and 3500 is refunded. Supplying
  // none refunds the whole 6000.
  test.each([
    { supplied: 3, refundCents: 0, owed: 1500, stage: 'packed' },
    { supplied: 1, refundCents: 3500, owed: 0, stage: 'packed' },
    { supplied: 0, refundCents: 6000, owed: 0, stage: 'cancelled' },
  ])('paid in part, with $supplied of 4 supplied, loses its debt first', async ({ supplied, refundCents, ...rest }) => {
    const saleId = await book('cash', { amountReceived: 6000, isPartial: true, newCredit: 4000 });
    expect((await run(saleId, await supplying(saleId, supplied))).effects[0]).toMatchObject({ refundCents });
    await expectBothToHold(saleId, { ...rest, taken: supplied * 2.5 });
  });

  test('paid at the door before it is packed short is credited, and not refunded on top', async () => {
    const saleId = await book('cod');
    // Here the money comes first, so the full 10000 is paid before the shortage is known.
    await run(saleId, { type: 'settle', method: 'cash' });
    expect((await run(saleId, await supplying(saleId, 3))).effects[0]).toMatchObject({ refundCents: 0 });
    // The missing unit is worth 2500, which stays on the account as credit. A refund as well would
    // give it back twice.
    await expectBothToHold(saleId, { stage: 'packed', taken: 7.5, owed: -2500 });
  });

  test('paid with store credit, packed short and voided, gives that credit back once', async () => {
    // Brings the balance to exactly -3000, whatever it was, so that the customer has 3000 of
    // credit to spend.
    await recordCreditTransaction(customer.id, storeId, -customer.credit_balance_cents - 3000, 'adjustment');
    // The baseline has to be read again, or owed would still be counted from the old balance.
    customer = (await getRow('customers', customer.id))!;
    const saleId = await book('cash', { amountReceived: 7000, creditApplied: 3000 });
    await run(saleId, await supplying(saleId, 3));
    // Booking uses up the 3000 of credit and the short pick gives 2500 back. The balance goes from
    // -3000 to -2500, which reads as 500 owed.
    await expectBothToHold(saleId, { stage: 'packed', taken: 7.5, owed: 500 });
    const paidBy = ['cash', 'store_credit'];
    expect(await loadDeskOrder(storeId, saleId)).toMatchObject({ paidBy, shortCreditedCents: 2500 });
    // The void has only the remaining 500 to return to the account. Giving back the full 3000
    // would count the 2500 twice and show as a negative figure.
    await voidSaleWithAccount(saleId);
    await expectBothToHold(saleId, { stage: 'packed', taken: 0 });
  });

  test('refuses a step that the viewer may not take, or that is not due', async () => {
    const saleId = await book('cod');
    // All refusals are tried on the same fresh order. A card without a terminal, and completing
    // before the goods are confirmed, fail as out of order even with full rights.
    const refusals: [TicketCommand, Partial<TicketViewer>, string][] = [
      [{ type: 'confirm_goods' }, { canFulfil: false }, 'needs_permission'],
      [{ type: 'settle', method: 'cash' }, { canTakePayment: false, permissionsReady: false }, 'needs_permission'],
      [{ type: 'confirm_goods' }, { deviceWritable: false }, 'read_only_device'],
      [{ type: 'settle', method: 'card' }, {}, 'out_of_order'],
      [{ type: 'complete', codOverrideReason: 'Regular' }, {}, 'out_of_order'],
    ];
    for (const [command, as, reason] of refusals)
      expect(await run(saleId, command, as)).toMatchObject({ reason: { reason } });
    // None of the refused commands left a trace: stage, stock and debt are as they were at
    // booking.
    await expectBothToHold(saleId, { stage: 'placed', taken: 0, owed: 10000 });
  });
});

test('what was asked for is recorded as it was asked, whatever the order owes by now', async () => {
  const saleId = await book('cod');
  // The amount asked for and the amount received are separate, and equal unless a test says
  // otherwise.
  const take = (askedCents: number, receivedCents = askedCents) =>
    settleAskedPayment({ saleId, storeId, recordedBy: actorId, askedCents, receivedCents });
  const owedNow = (cents: number) => ({ owedCents: cents, hasAccount: true });
  // Asking for 7000 while 10000 is owed is refused, and the error carries the amount that is
  // really due.
  await expect(take(7000)).rejects.toMatchObject(owedNow(10000));
  // The amount asked for matches the debt, so the smaller sum received is recorded as it is, and
  // 3000 stays open.
  expect(await take(10000, 7000)).toMatchObject({ amountCents: 7000, fullySettled: false });
  expect((await getRow('sales', saleId))?.buyer_payment_status).not.toBe('paid');
  await expect(take(10000)).rejects.toMatchObject(owedNow(3000));
  // The 3000 asked for is correct and 7000 is handed over. All of it is recorded, which leaves
  // 4000 in the customer's favour.
  expect(await take(3000, 7000)).toMatchObject({ amountCents: 7000, fullySettled: true });
  await expect(take(3000)).rejects.toThrow(/^The order is paid: Abena .* took the money\.$/);
  expect(await run(saleId, { type: 'settle', method: 'cash' })).toMatchObject({
    reason: { message: 'This step is not available on this ticket yet.', because: expect.stringContaining('Abena') },
  });
  // The overpayment is the -4000, and the earlier refused attempts have changed nothing.
  await expectBothToHold(saleId, { stage: 'placed', taken: 0, owed: -4000 });
  expect(await cloud.row('sales', saleId)).toMatchObject({ buyer_payment_status: 'paid' });
});

test('an outstanding sale is settled once, and only an account takes part of it', async () => {
  const [cod, saleId] = [await book('cod'), await book('on_account')];
  // A cash-on-delivery order takes its full amount or nothing, unlike the on-account sale further
  // down.
  await expect(settleOutstandingSalePayment({ saleId: cod, storeId, amountCents: 4000 })).rejects.toThrow(
    'full outstanding',
  );
  // Both calls start without waiting for each other, so the second one must notice that the first
  // has settled the sale.
  const twice = await Promise.allSettled([1, 2].map(() => settleOutstandingSalePayment({ saleId: cod, storeId })));
  expect(twice.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  expect(await settleOutstandingSalePayment({ saleId, storeId, amountCents: 4000 })).toMatchObject({
    fullySettled: false,
  });
  // Without an amount the whole remainder is taken: 10000 less 4000 is 6000.
  expect(await settleOutstandingSalePayment({ saleId, storeId })).toMatchObject({
    amountCents: 6000,
    fullySettled: true,
  });
  await expectBothToHold(saleId, { stage: 'placed', taken: 0 });
});

test('the queue is read from an index of orders, not from every sale', async () => {
  // Tried with and without a start date, since a date filter could lead the query planner to
  // another index.
  for (const window of [{}, { startDate: DATE }]) {
    const { where, params } = salesFilter({ storeId, fulfilmentQueueOnly: true, ...window }, PROJECTED);
    const plan = await db.all(
      `EXPLAIN QUERY PLAN SELECT t.* FROM ${PROJECTED.from} WHERE ${where} ORDER BY t.placed_at DESC`,
      params,
    );
    // The plan is searched as text for the index name, so renaming that index breaks this test and
    // not the query.
    expect(JSON.stringify(plan)).toContain('idx_sales_orders');
  }
});

describe('a packing page', () => {
  const packer = { storeId, actorId, canFulfil: true, online: true, pageId: 'page', expectedDeliveryAt: DATE };
  // Supplies only the first line of an order, which is enough because the booked orders have a
  // single line.
  const supply = (order: PackingOrder, fulfilledSelectedQuantity: number) => ({
    [order.id]: [{ itemId: order.items[0]!.id, fulfilledSelectedQuantity }],
  });

  // Books two orders, picks them in one batch and reads the page that they share. With uploaded
  // false, orders and batch exist on the device alone.
  async function pickTwo({ uploaded = true } = {}) {
    device.setOnline(uploaded);
    const saleIds = [await book(), await book()];
    if (uploaded) await sync();
    const { batch } = await createFulfillmentBatch({ storeId, saleIds, assignedTo: actorId });
    await markBatchPicked(storeId, batch.id);
    const pages = buildPackingPages(await loadPackingOrders({ storeId }, ['packing']), 'Africa/Accra');
    // Both orders are added up on one line: 2 × 10 is 20.
    expect(pages).toMatchObject([{ aggregatedItems: [{ quantity: 20, orderCount: 2 }] }]);
    const [first, second] = pages[0]!.orders as [PackingOrder, PackingOrder];
    // The batch status is a function, so that each call reads the stored row anew.
    return { first, second, batchStatus: async () => (await getRow('fulfillment_batches', batch.id))?.status };
  }

  test.each([true, false])(
    'takes what is supplied, and its last order closes the batch (uploaded: %s)',
    async (uploaded) => {
      const { first, second, batchStatus } = await pickTwo({ uploaded });
      await packOrders({ ...packer, orders: [first], linesByOrderId: supply(first, 3) });
      await closeFinishedBatches(storeId, [first]);
      // The second order is still unpacked, so closing finished batches must leave this one open.
      expect(await batchStatus()).toBe('packing');

      // The page was not read again, and is completed twice.
      for (const _ of [1, 2])
        await packOrders({ ...packer, orders: [first, second], linesByOrderId: supply(second, 1) });
      await closeFinishedBatches(storeId, [second]);
      expect(await batchStatus()).toBe('packed');
      // Three and one supplied units are 4 × 2.5, so 10 in all. Completing the page a second time
      // must not take any more.
      await expectBothToHold(second.id, { stage: 'packed', taken: 10 });
      expect((await salesService.getSaleDetail(storeId, second.id))?.expectedDeliveryAt).toBe(DATE);
      expect(await cloud.rows('sale_items', { sale_id: second.id })).toMatchObject([
        { fulfilled_selected_quantity: 1 },
      ]);
    },
  );

  test('leaves alone an order that was sent out meanwhile, and cancels one with nothing to ship', async () => {
    const { first, second } = await pickTwo();
    const sentFor = '2031-02-02T12:00:00.000Z';
    // The first order leaves after the page was read, so the page still holds it as picked.
    await dispatchOrder({ ...owner, saleId: first.id, expectedDeliveryAt: sentFor });
    const linesByOrderId = { ...supply(first, 1), ...supply(second, 0) };
    const result = await packOrders({ ...packer, orders: [first, second], linesByOrderId });
    // The money for the cancelled order is listed to be paid back: 10000 in cash, as it was paid.
    expect(result).toMatchObject({ packed: 1, cancelled: 1, refunds: [{ saleId: second.id, back: { cash: 10000 } }] });
    // The page asked for 1 unit of the first order, but all 4 had gone out, so 10 are taken and
    // the date given at dispatch is kept.
    await expectBothToHold(first.id, { stage: 'shipped', taken: 10 });
    expect((await salesService.getSaleDetail(storeId, first.id))?.expectedDeliveryAt).toBe(sentFor);
    expect((await loadLiveCounterTickets(storeId)).map(({ id }) => id)).not.toContain(second.id);
  });

  test.each([
    [{ canFulfil: false }, 'You do not have permission to fulfil orders.'],
    [{ online: false }, 'Connect to short-pick a marketplace order.'],
  ])('writes nothing when it is refused: %o', async (obstacle, message) => {
    const { first, second } = await pickTwo();
    // The second order is made to look like a marketplace order, which cannot be short-picked
    // offline.
    const orders = [first, { ...second, saleChannel: 'marketplace_b2c' } as const];
    await expect(packOrders({ ...packer, ...obstacle, orders })).rejects.toThrow(message);
    // The first order is fine by itself, yet it too must be untouched when the run is refused.
    expect((await salesService.getSaleDetail(storeId, first.id))?.items[0]?.fulfilledSelectedQuantity).toBeNull();
    await expectBothToHold(first.id, { stage: 'packing', taken: 0 });
  });
});

test('a card pays a ticket only once the terminal has approved it', async () => {
  const saleId = await book('cod');
  const counterTicket = async () => (await loadLiveCounterTickets(storeId)).find(({ id }) => id === saleId);
  // Without the terminal flag a card payment is rejected, and the counter still shows the ticket
  // as unpaid.
  expect(await run(saleId, { type: 'settle', method: 'card' })).toMatchObject({ status: 'rejected' });
  expect(await counterTicket()).toMatchObject({ moneyStatus: 'unpaid', payWhen: 'on_delivery', items: [{ qty: 4 }] });
  await run(saleId, { type: 'settle', method: 'card', onTerminal: true });
  expect(await counterTicket()).toMatchObject({ moneyStatus: 'paid', amountPaidCents: 10000 });
  await expectBothToHold(saleId, { stage: 'placed', taken: 0 });
});

// Last, because the listener stays.
test("a device's batch follows its orders up without anybody opening the warehouse list", async () => {
  // From here on finished syncs can set off follow-up work, which is what this test relies on.
  wireOrders();
  device.setOnline(false);
  const { batch } = await createFulfillmentBatch({ storeId, saleIds: [await book()], assignedTo: actorId });
  await sync();
  // The follow-up may still be running when the sync returns, so the row is polled until it counts
  // as synced.
  await expect.poll(() => getRow('fulfillment_batches', batch.id)).toMatchObject({ synced: 1 });
  expect(await cloud.row('fulfillment_batches', batch.id)).toMatchObject({ code: batch.code });
});
