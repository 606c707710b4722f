/*
 * Runs a table of writes that people make, from sales and stock to customers and field visits,
 * against a device whose last sync is a day old, and expects each to be refused with nothing left
 * in the outbox. The setup before each case makes the device stale and hangs the real guard on the
 * outbox hooks. The table holds functions rather than promises, so a write starts only inside its
 * own case, after that setup. A new kind of write is covered only once it has an entry in the
 * table.
 */
import { beforeEach, expect, test } from 'vitest';
import { setAppState } from '#db/app-state.ts';
import { HOUR_MS, nowIso, nowMs, toIso } from '#lib/time.ts';
import { createCategory, deleteCategory, updateCategory } from '#services/catalog/category-service.ts';
import { createUnitOnDevice } from '#services/catalog/global-units.ts';
import { productImageService } from '#services/catalog/images/image-service.ts';
import { productService } from '#services/catalog/product-service.ts';
import { deleteProductPermanently } from '#services/catalog/products/delete-product.ts';
import { toggleActiveStatus } from '#services/catalog/products/listing-status.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { createCustomer, deleteCustomer, updateCustomer } from '#services/customers/customer-records.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { recordVisitActivity } from '#services/field/activities/visit-activities.ts';
import { checkoutDutySession } from '#services/field/duty/end-day.ts';
import { confirmDutyCheckout, startDutySession, undoDutyCheckout } from '#services/field/duty/start-day.ts';
import { beginVisit } from '#services/field/visits/begin-visit.ts';
import { discardBlankVisit, endVisit } from '#services/field/visits/end-visit.ts';
import { recordInventoryAdjustment } from '#services/inventory/movements.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { countOutboxRows } from '#services/outbox/queries.ts';
import { recordCustomerPaymentWithAllocations } from '#services/sales/allocations/customer-payments.ts';
import { cancelUnpaidOrder } from '#services/sales/cancellation/cancel-order.ts';
import { dispatchOrder, markOrderDelivered } from '#services/sales/fulfillment/delivery/delivery.ts';
import { confirmDeliveryDate, saveDeliveryFee } from '#services/sales/fulfillment/delivery/delivery-edits.ts';
import { packOrders } from '#services/sales/fulfillment/packing/pack-orders.ts';
import {
  confirmMarketplaceCodPayment,
  confirmPosCodPaymentLocally,
  markSalePaymentReceivedLocally,
  settleOutstandingSalePayment,
} from '#services/sales/fulfillment/settlement.ts';
import { createFulfillmentBatch, markBatchPacked, reassignBatch } from '#services/sales/fulfillment/stages/batches.ts';
import { writeSaleTransition } from '#services/sales/fulfillment/stages/transition.ts';
import { commitShortPick } from '#services/sales/fulfillment/stock/short-pick.ts';
import { decideWaitingRefund } from '#services/sales/money-back/waiting-refunds.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { assignTransaction } from '#services/sales/transactions/assign-sale.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { voidTransaction } from '#services/sales/transactions/void-sale.ts';
import { saveProductPriceTiers } from '#services/warehouse/price-tiers.ts';
import { saveProductUomStack } from '#services/warehouse/unit-stacks.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { assertCanMutateOffline } from './offline-read-only.ts';

useTestDatabase();

beforeEach(async () => {
  // Offline decides the wording of the refusal, not the refusal itself: with a sync time stored
  // that is a day old, the guard blocks an online device as well.
  resetDevice().setOnline(false);
  // The real guard and not a stub, so each refusal is worked out from the sync time stored below.
  // A write that never reaches the guard fails its case, because nothing else here raises this
  // error.
  outboxHooks.hang({ assertCanMutateOffline });
  // The limit is inclusive, so exactly 24 hours is enough, and the moments that pass before the
  // write only add to it. At 23.9 hours the writes would be let through. This is the key without
  // an outlet, which counts as a sync time beside the outlet's own.
  await setAppState('sync:last_successful_sync_at', toIso(nowMs() - 24 * HOUR_MS));
});

/**
 * These ids are only names: this file inserts no sale, product or customer to go with them. The
 * guard therefore has to speak before a write looks for its record, or the case would end in some
 * other error.
 */
const storeId = 's';
const saleId = 'sale';
/**
 * Shared by the order entries, which spread it and add what their own step needs.
 */
const order = { storeId, saleId, actorId: 'u', online: false };
const visit = { storeId, visitId: 'v', agentUserId: 'u', coords: { latitude: 6.7, longitude: -1.6 } };
const day = { storeId, sessionId: 'd', agentUserId: 'u', coords: visit.coords };
/**
 * The amounts agree, 5 + 0 = 5 cents, so a mismatch in the totals cannot be what gets the sale
 * refused.
 */
const money = { subtotalCents: 5, taxCents: 0, totalCents: 5 };

/** Everything that people write. What a sync sets right by itself is not among it. */
const WRITES: Record<string, () => Promise<unknown>> = {
  'a sale': () =>
    recordLocalSale({
      transactionId: saleId,
      storeId,
      ...money,
      items: [],
      paymentMethod: 'cash',
      paymentStatus: 'completed',
      createdAt: nowIso(),
      updatedAt: nowIso(),
    }),
  'a void': () => voidTransaction(saleId),
  'a return': () => returnItems({ storeId, saleId, cashierId: 'u', items: [], reason: 'Damaged' }),
  'cash for a declined refund': () => decideWaitingRefund(storeId, 'return', 'cash'),
  'a payment onto an account': () =>
    recordCustomerPaymentWithAllocations({ customerId: 'c', storeId, amountCents: 5, type: 'payment' }),
  'a payment for a sale': () => settleOutstandingSalePayment({ saleId, storeId }),
  'a sale marked as paid': () => markSalePaymentReceivedLocally(saleId, storeId),
  'cash on delivery': () => confirmPosCodPaymentLocally(saleId),
  'cash on delivery of the marketplace': () => confirmMarketplaceCodPayment(saleId, storeId),
  'a ledger row': () => recordCreditTransaction('c', storeId, 5, 'debit'),
  "a cheque's next step": () => updateChequeStatus('cheque', 'cleared'),

  'an order given to a colleague': () => assignTransaction(saleId, 'u'),
  'an order moved on': () => writeSaleTransition({ ...order, stage: 'packed', push: { kind: 'outbox' } }),
  'a packed order': () =>
    packOrders({ ...order, pageId: 'p', orders: [], expectedDeliveryAt: nowIso(), canFulfil: true }),
  'an order packed short': () => commitShortPick({ ...order, lines: [], isMarketplace: false }),
  'a dispatched order': () => dispatchOrder({ ...order, isPos: true, expectedDeliveryAt: nowIso() }),
  'a delivered order': () => markOrderDelivered({ ...order, isPos: true, canFulfil: true, permissionsReady: true }),
  'a cancelled order': () => cancelUnpaidOrder({ ...order, reason: 'Changed their mind', marketplace: false }),
  'a delivery fee': () => saveDeliveryFee(saleId, 5),
  'a delivery date': () => confirmDeliveryDate(saleId, '2026-03-02', 'u'),
  'a new batch': () => createFulfillmentBatch({ storeId, saleIds: [saleId], assignedTo: 'u' }),
  'a packed batch': () => markBatchPacked(storeId, 'batch'),
  'a batch given to a colleague': () => reassignBatch(storeId, 'batch', 'u'),

  'a stock movement': () => recordInventoryAdjustment({ storeId, productId: 'p', delta: 5, reason: 'Count' }),
  'a new product': () => productService.create({ storeId, name: 'Gari', priceCents: 5 }),
  'a changed product': () => productService.update({ id: 'p', name: 'Gari' }),
  'a product taken off sale': () => toggleActiveStatus('p', false),
  'a deleted product': () => deleteProductPermanently({ productId: 'p', storeId, role: 'owner' }),
  'a new photo': () => productImageService.add({ storeId, productId: 'p', localUri: 'photo' }),
  'a deleted photo': () => productImageService.delete('photo'),
  'units of a product': () => saveProductUomStack('p', []),
  'volume prices': () => saveProductPriceTiers('p', []),
  'a unit': () => createUnitOnDevice({ name: 'Crate' }),
  'a new shelf label': () => createCategory({ storeId, name: 'Drinks' }),
  'a changed shelf label': () => updateCategory({ id: 'label', name: 'Drinks' }),
  'a deleted shelf label': () => deleteCategory('label'),

  'a new customer': () => createCustomer({ store_id: storeId, name: 'Efua' }),
  'a changed customer': () => updateCustomer('c', { name: 'Efua' }),
  'a deleted customer': () => deleteCustomer('c'),

  'the start of a day': () => startDutySession(day),
  'the end of a day': () => checkoutDutySession(day),
  'an end of a day taken back': () => undoDutyCheckout(day),
  'an end of a day confirmed': () => confirmDutyCheckout(day),
  'the start of a visit': () => beginVisit({ ...visit, customerId: 'c' }),
  'the end of a visit': () => endVisit(visit),
  'a discarded visit': () => discardBlankVisit(visit),
  'work at a visit': () => recordVisitActivity({ ...visit, activityType: 'feedback', payload: {} }),
};

// One case for each entry, titled with its key, so a write that slips through fails under its own
// name and the others still run.
test.each(Object.entries(WRITES))('a day after the last sync, the device refuses %s', async (_, write) => {
  // Matched by name, as the message changes with the network and with how long the device has been
  // catching up. The write has to return a promise that rejects; one that throws straight away
  // would fail the case before the matcher sees it.
  await expect(write()).rejects.toMatchObject({ name: 'OfflineReadOnlyError' });
  // The condition TRUE counts rows in whatever state they are. A refused write must leave none, or
  // a change that the user was told had failed could still be uploaded later.
  expect(await countOutboxRows('TRUE')).toBe(0);
});
