// What a person has decided on a change that online did not take holds through the checks against the cloud.
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import type { TableName } from '#db/schema/index.ts';
import { type JsonRecord, omit } from '#lib/values.ts';
import { createCategory } from '#services/catalog/category-service.ts';
import { deleteProductImage } from '#services/catalog/images/image-service.ts';
import { productService } from '#services/catalog/product-service.ts';
import { deleteProductPermanently } from '#services/catalog/products/delete-product.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { updateCustomer } from '#services/customers/customer-records.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { cancelUnpaidOrder } from '#services/sales/cancellation/cancel-order.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import {
  confirmDeliveryDate,
  saveDeliveryFee,
  setDeliverySettlement,
} from '#services/sales/fulfillment/delivery/delivery-edits.ts';
import { detailsOf, readOrderRows } from '#services/sales/fulfillment/orders/order-rows.ts';
import { writeSaleTransition } from '#services/sales/fulfillment/stages/transition.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { assignTransaction } from '#services/sales/transactions/assign-sale.ts';
import { voidTransaction } from '#services/sales/transactions/void-sale.ts';
import { DEMO_PEOPLE, demoCustomerId, demoMemberId, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { signInAs } from '#tests/session.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireReturns } from '../../../start/returns.ts';
import { runIntegrityAfterSyncCycle } from '../healers/integrity.ts';
import { sendInOwnName, sendReviewedAgain, stopSending } from './decisions.ts';
import { listReviewCards } from './review-cards.ts';

/**
 * Plays through what follows when the cloud refuses a change made on a device and a person has to
 * decide on it. The tests make a change, let a sync run into the refusal, read the review cards
 * and act on them with stopSending, sendInOwnName or sendReviewedAgain, then compare rows. A
 * refusal comes about either through a rule on the push path or through a role that may not make
 * the change. The order of calls matters: the connection, the signed-in person and the rules are
 * shared state, and the refusal has to be in place before the sync that should meet it.
 */
const { db, cloud, storeId, setOnline, sync, newDevice, layAside } = useSyncedDevice();
const rice = demoProductId('NP-101');

const addFufu = async () => (await productService.create({ storeId, name: 'Fufu', priceCents: 900 })).id;

async function takeOffSale(): Promise<string> {
  await productService.toggleActiveStatus(rice, false);
  return rice;
}

// Both cases end in the same state, an active product, but for different reasons: a new one stays
// because giving up on sending must not remove it, while the one taken off sale comes back because
// its change is undone.
test.each([
  ['a new product is left here and goes on selling', addFufu, 'Leave it on this phone'],
  ['a product was taken off sale, which is undone', takeOffSale, 'Undo this change'],
])('%s', async (_, change, label) => {
  // The change is made offline so that nothing can be pushed before the refusing rule below is in
  // place.
  setOnline(false);
  const product_id = await change();
  setOnline(true);
  const result = { success: false, needs_review: true, error: 'No.' };
  await cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { result } });
  await triggerForegroundSync();
  const cards = await listReviewCards();
  // The choices of all cards are put in one list, because a change may give more than one card and
  // the label has to be on just one of them.
  expect(cards.flatMap(({ explanation }) => explanation.choices)).toContainEqual(expect.objectContaining({ label }));
  for (const { item } of cards) await stopSending(item.id);
  // Cleared only after the decisions, so that the sync and the integrity run below meet a cloud
  // that answers normally. A product dropped by either of them would show in the last check.
  await cloud.clearRules();

  await triggerForegroundSync();
  await runIntegrityAfterSyncCycle({ pullSuccess: true, storeId });
  expect(await getRow('store_products', { store_id: storeId, product_id })).toMatchObject({ is_active: 1 });
});

/**
 * One fixed id for the sale under test, which lets ringUp, order, cancelOrder and takeOneBack work
 * on the same sale without passing it around. A second sale in the same test needs an id of its
 * own.
 */
const saleId = 'a1b2c3d4-0000-4000-8000-000000000001';

/**
 * Sells two units at 3200, so 6400 is subtotal, total and amount paid alike, with no tax. Without
 * customer_id the sale belongs to nobody; the on_account case passes a customer, whose account
 * takes the debt.
 */
async function ringUp(
  method: 'cash' | 'cod' | 'on_account',
  fulfillmentMode: string,
  customer_id: string | null = null,
): Promise<void> {
  const line = { product_id: rice, quantity: 2, unit_price_cents: 3200, subtotal_cents: 6400 };
  const totals = { subtotal_cents: 6400, tax_cents: 0, total_cents: 6400 };
  const metadata = { store_id: storeId, customer_id, fulfillmentMode, ...totals, cartItems: [line] };
  await paymentService.processPayment(loosePayment({ saleId, method, amount: 6400, currency: 'GHS', metadata }));
}

const bookOrder = () => ringUp('cod', 'deliver_later');
const sellForCash = () => ringUp('cash', 'take_now');

/**
 * Snapshot of the order for comparing before and after. It joins the parsed details with five
 * columns of the sale row, and the columns win where a name occurs in both. It throws when the
 * sale has not been written yet, so ring up first.
 */
async function order() {
  const rows = await readOrderRows(saleId);
  const { fulfillment_status, lifecycle_status, cashier_id, shipping_cents, delivery_settlement } = rows.sale!;
  return { ...detailsOf(rows), fulfillment_status, lifecycle_status, cashier_id, shipping_cents, delivery_settlement };
}

const { id: actorId } = DEMO_PEOPLE.kwabena;

// Each row has the field, the change to be refused and the words that the card must use for it.
// For the fee, 2500 cents has to read as ₵25.00.
test.each<[string, () => Promise<unknown>, told: string]>([
  ['fee', () => saveDeliveryFee(saleId, 2500), 'the delivery fee is ₵25.00'],
  ['date', () => confirmDeliveryDate(saleId, '2099-05-04', null), 'the delivery date is 04 May 2099'],
  ['assignee', () => assignTransaction(saleId, actorId), 'changed the person who handles it'],
  [
    'payer of the fee',
    () => setDeliverySettlement(saleId, 'courier_direct'),
    'changed the way in which the delivery fee is paid',
  ],
  [
    'stage',
    () => writeSaleTransition({ saleId, storeId, actorId, stage: 'processing', push: { kind: 'outbox' } }),
    'the delivery stage is “Processing”',
  ],
])('an order goes on with its old %s once a refused one is given up', async (_, change, told) => {
  await bookOrder();
  // A fee of 1500 and a date are set and synced first, so that undoing has earlier values to go
  // back to and not just empty fields.
  await saveDeliveryFee(saleId, 1500);
  await confirmDeliveryDate(saleId, '2099-05-01', null);
  await sync();
  const before = await order();
  const result = { success: false, code: 'PERMISSION_DENIED', error: 'This phone is not allowed to change orders.' };
  await cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { result } });
  await change();
  // Proves that the change did reach the local rows. Without this, the equality at the end would
  // also hold for a change that never happened.
  expect(await order()).not.toEqual(before);
  await triggerForegroundSync();
  const [card] = await listReviewCards();
  // Matching against an array also checks its length, so the card must offer exactly these two
  // choices, in this order.
  expect(card!.explanation.choices).toMatchObject([{ label: 'Try sending again' }, { label: 'Undo this change' }]);
  expect(card!.explanation.details).toContain(told);
  await stopSending(card!.item.id);
  // No sync comes between the decision and this check, and the rule still refuses pushes, so
  // stopSending itself has to bring the old values back.
  expect(await order()).toEqual(before);
});

// One function makes both edits: isLater false gives the value refused on the first device, true
// the one saved from the second. For the fee these are 2500 and 3000, and the card must name both,
// as ₵25.00 and ₵30.00.
test.each<[string, (isLater: boolean) => Promise<unknown>, told: RegExp]>([
  ['fee', (isLater) => saveDeliveryFee(saleId, isLater ? 3000 : 2500), /fee is ₵25.00. The saved version is ₵30.00/],
  [
    'date',
    (isLater) => confirmDeliveryDate(saleId, isLater ? '2099-05-08' : '2099-05-04', null),
    /date is 04 May 2099. The saved version is 08 May 2099/,
  ],
  [
    'assignee',
    (isLater) => assignTransaction(saleId, isLater ? DEMO_PEOPLE.yaw.id : actorId),
    /person who handles it. Online it is somebody else/,
  ],
])("an order's %s that was refused here and set online since: what is chosen stands", async (_, change, told) => {
  await bookOrder();
  await sync();
  const result = { success: false, code: 'PERMISSION_DENIED', error: 'This phone is not allowed to change orders.' };
  await cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { result } });
  await change(false);
  // Taken after the local edit and before the sync, so it holds the refused value, which has to
  // win in the end.
  const chosen = await order();
  await triggerForegroundSync();
  // The first device is put aside with its refused change still waiting. The rule must go before
  // the second device pushes, or the later value would be refused as well.
  const takeUp = layAside();
  await cloud.clearRules();
  await newDevice('kwabena');
  await change(true);
  await sync();
  await takeUp();
  // This sync brings the first device up against the later value, which is what turns the card
  // into a choice between two versions.
  await triggerForegroundSync();
  const [card] = await listReviewCards();
  expect(card!.explanation.details).toMatch(told);
  expect(card!.explanation.choices).toMatchObject([{ id: 'send_in_own_name' }, { id: 'keep_server' }]);
  await sendInOwnName(card!.item.id);
  await sync();
  // The time stamp of the delivery date is left out of the comparison: what has to stand is the
  // chosen value, not the moment at which it was recorded.
  const { deliveryDateUpdatedAt, ...stands } = chosen as JsonRecord;
  expect(await order()).toMatchObject(stands);
});

test('a description that was refused here and written online since is not replaced unseen', async () => {
  const result = { success: false, code: 'PERMISSION_DENIED', error: 'This phone is not allowed to change products.' };
  await cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { result } });
  await productService.update({ id: rice, description: 'Long grain' });
  await triggerForegroundSync();
  // Writes the row in the cloud directly. The rule covers the push path only, so this gets through
  // while the device's own description stays refused.
  await cloud.change('products', 'update', { id: rice, description: 'From Thailand' });
  await triggerForegroundSync();
  const [card] = await listReviewCards();
  expect(card!.explanation.details).toContain('is “Long grain”. The saved version is “From Thailand”.');
  expect(card!.explanation.choices).toContainEqual(expect.objectContaining({ id: 'keep_server' }));
});

test('what a cashier may not change, the owner sends in their own name', async () => {
  await newDevice('akosua');
  await productService.update({ id: rice, priceCents: 3300 });
  await triggerForegroundSync();
  const [own] = await listReviewCards();
  expect(own!.explanation.details).toContain('can sign in here and send it');

  // Signs in on the same device, without newDevice, so the cashier's refused change is still there
  // for the owner to take over.
  await signInAs('abena');
  for (const { item, others, explanation } of await listReviewCards()) {
    expect(explanation.choices).toContainEqual(expect.objectContaining({ label: 'Send it in my name' }));
    // A card can stand for several queued items, with the rest in others. Sending only item would
    // leave part of the change behind.
    for (const { id } of [item, ...others]) await sendInOwnName(id);
  }
  await sync();
  expect(await cloud.row('products', rice)).toMatchObject({ price_cents: 3300 });
});

test('a void that a cashier may not make goes up with the owner, and its goods too', async () => {
  await newDevice('akosua');
  await sellForCash();
  await sync();
  await voidTransaction(saleId);
  await triggerForegroundSync();
  await signInAs('abena');
  // Here the ids of a whole card go into a single call, so that the void and what belongs to it
  // are sent again together.
  for (const { item, others } of await listReviewCards())
    await sendReviewedAgain([item, ...others].map(({ id }) => id));
  await triggerForegroundSync();
  await sync();
  expect(await cloud.row('transactions', saleId)).toMatchObject({ payment_status: 'cancelled' });
});

const akua = demoCustomerId('akua');
const cancelOrder = () =>
  cancelUnpaidOrder({ saleId, storeId, reason: 'Not needed', marketplace: false, online: false });

/**
 * The device goes offline before the role is changed, so it goes on acting as a manager and
 * accepts the next change locally. The owner's request goes through a separate cloud session. The
 * caller has to go online again before syncing.
 */
async function demoteWhileOffline(): Promise<void> {
  const owner = await cloud.signIn('abena');
  setOnline(false);
  await owner.succeed('PATCH', `/stores/${storeId}/staff/${demoMemberId('kwabena')}/role`, { role: 'cashier' });
}

/**
 * Reads an id from the local database. If no row matches, the result is the text "undefined" and
 * not an error, so the data must already hold a fitting row.
 */
const idIn = async (sql: string) => String((await db.first<{ id: string }>(sql))?.id);
const bounceCheque = async () =>
  updateChequeStatus(
    await idIn(`SELECT id FROM credit_transactions WHERE type = 'cheque' AND transaction_id NOTNULL`),
    'bounced',
  );
const removePhoto = async () => deleteProductImage(await idIn('SELECT id FROM product_images'));

/**
 * Takes back one of the two units that ringUp sold, using the first line of what can still be
 * returned. The sale must therefore exist locally first.
 */
async function takeOneBack(refundMethod: string): Promise<void> {
  const items = [{ itemId: (await loadReturnableSale(storeId, saleId))?.items[0]?.id, returnQuantity: 1 }];
  await returnItems({ storeId, saleId, cashierId: actorId, items, refundMethod, reason: 'Other' });
}

// The list gives the outcomes expected in the cloud and, through its length, the number of cards:
// one for cash, none for store credit.
test.each([
  ['cash', ['refused']],
  ['store_credit', []],
])('a return by a manager who was made a cashier while he was offline, for %s', async (way, told) => {
  wireReturns();
  await newDevice('kwabena');
  await ringUp('cash', 'take_now', akua);
  await sync();
  const balance = async () => (await getRow('customers', akua))?.credit_balance_cents;
  const before = await balance();
  await demoteWhileOffline();
  await takeOneBack(way);
  setOnline(true);
  await triggerForegroundSync();
  // Holds for both ways before anybody has decided anything. Credit given by a refused return must
  // not stay on the account for the customer to spend.
  expect(await balance()).toBe(before);
  const cards = await listReviewCards();
  // The cash is gone from the drawer, which others must hear of.
  expect(cards.map(({ explanation }) => explanation.choices.map(({ label }) => label))).toEqual(
    told.map(() => ['Try sending again']),
  );
  await signInAs('abena');
  // For store credit there are no cards, so nothing is sent and the cloud must hold no row for
  // this sale. For cash the owner's sending leaves one row, marked as refused.
  for (const { item } of cards) await sendReviewedAgain([item.id]);
  await sync();
  expect((await cloud.rows('transactions', { payment_ref: saleId })).map(({ outcome }) => outcome)).toEqual(told);
});

// The table names the rows to watch, not always the one that the change is aimed at. A new price
// is checked twice, on the product and on its unit, since undoing only one would leave two prices.
test.each<[string, TableName, change: () => Promise<unknown>]>([
  ['a new price', 'products', () => productService.update({ id: rice, priceCents: 3300 })],
  ['its price for the unit', 'product_uom_stacks', () => productService.update({ id: rice, priceCents: 3300 })],
  [
    'a removed product',
    'product_uom_stacks',
    () => deleteProductPermanently({ productId: rice, storeId, role: 'manager' }),
  ],
  ['a new shelf label', 'product_categories', () => createCategory({ storeId, name: 'Top' })],
  ['a note on a customer', 'customers', () => updateCustomer(akua, { notes: 'Call first' })],
  ['less debt', 'customers', () => recordCreditTransaction(akua, storeId, -900, 'adjustment')],
  ['a cancelled order', 'sales', cancelOrder],
  ['a cheque that bounced', 'credit_transactions', bounceCheque],
  ['a removed photo', 'product_images', removePhoto],
])('a manager who was made a cashier while he was offline: %s is undone here', async (_, table, change) => {
  wireReturns();
  await newDevice('kwabena');
  // Booked and synced for every case, though only the cancelled order needs it.
  await bookOrder();
  await sync();
  // Rows marked as deleted are filtered out, so a removal shows as a missing row and a creation as
  // an extra one. Columns that syncing itself may alter are dropped, or the comparison would fail
  // on bookkeeping.
  const shown = async () => {
    const rows = await db.all<JsonRecord>(`SELECT * FROM ${table} WHERE deleted_at IS NULL ORDER BY id`);
    return rows.map((row) => omit(row, ['version', 'updated_at', 'synced', 'source', 'metadata']));
  };
  const before = await shown();
  await demoteWhileOffline();
  await change();
  expect(await shown()).not.toEqual(before);
  setOnline(true);
  await triggerForegroundSync();
  for (const { item, explanation } of await listReviewCards()) {
    expect(explanation.choices).toContainEqual(expect.objectContaining({ label: 'Undo this change' }));
    await stopSending(item.id);
  }
  await sync();
  expect(await shown()).toEqual(before);
});

/**
 * Unlike ringUp, the amount paid may differ from the total: 6400 with 9600 paid leaves 3200 over,
 * and more says where that goes. The quantity is cents / 3200, so pass multiples of 3200. Fields
 * in more override the defaults.
 */
const sellTo = (id: string, cents: number, amount: number, more: JsonRecord = {}, method = 'cash') => {
  const totals = { subtotal_cents: cents, tax_cents: 0, total_cents: cents };
  const line = { product_id: rice, quantity: cents / 3200, unit_price_cents: 3200, subtotal_cents: cents };
  const metadata = { store_id: storeId, customer_id: akua, ...totals, cartItems: [line], ...more };
  return paymentService.processPayment(loosePayment({ saleId: id, method, amount, currency: 'GHS', metadata }));
};

test.each<[string, () => Promise<unknown>]>([
  ['cash', () => ringUp('cash', 'take_now')],
  ['on account', () => ringUp('on_account', 'take_now', akua)],
  [
    'that had paid an older debt too',
    async () => {
      // The customer first owes 3200. The sale to be voided then takes 9600: 6400 for its goods
      // and 3200 for that debt, so a void touches both sales.
      await sellTo(crypto.randomUUID(), 3200, 3200, {}, 'on_account');
      await sync();
      await sellTo(saleId, 6400, 9600, { debtCleared: 3200 });
    },
  ],
  [
    'whose change has been spent',
    async () => {
      // The 3200 of change becomes store credit, and the second sale of 6400 uses it up with 3200
      // in cash. The void then concerns credit that is no longer there.
      await sellTo(saleId, 6400, 9600, { changeToCredit: true, newCredit: 3200 });
      await sync();
      await sellTo(crypto.randomUUID(), 6400, 3200, { applyStoreCredit: true, creditApplied: 3200 });
    },
  ],
])('a refused void of a sale %s is undone whole', async (_, arrange) => {
  await newDevice('kwabena');
  await arrange();
  await sync();
  // Covers sales, stock, customer totals, money movements and allocations, because a void reaches
  // into all of them. The synced flags are included, so an undone void must not leave its rows
  // marked as still to be sent.
  const shown = () =>
    Promise.all([
      db.all('SELECT id, payment_status, outcome, notes, metadata, synced FROM transactions'),
      db.all('SELECT id, lifecycle_status, notes, synced FROM sales'),
      db.all('SELECT product_id, quantity FROM inventory'),
      db.all('SELECT location_id, product_id, quantity_base FROM inventory_balances'),
      db.all('SELECT id, credit_balance_cents, total_purchases_cents, total_visits FROM customers'),
      db.all('SELECT * FROM money_movements ORDER BY at, sale_id, part'),
      db.all('SELECT * FROM paid_sales'),
      db.all('SELECT id, sale_id, amount_cents, status FROM payment_allocations'),
      db.all('SELECT id, amount_cents, status FROM payment_balance_allocations'),
    ]);
  const before = await shown();
  await demoteWhileOffline();
  await voidSaleWithAccount(saleId);
  setOnline(true);
  await triggerForegroundSync();
  const [card, ...others] = await listReviewCards();
  // The void must come up as one card, so that a person cannot undo one part and keep another.
  expect(others).toEqual([]);
  expect(card!.explanation.choices).toMatchObject([{ label: 'Try sending again' }, { label: 'Undo the void' }]);
  await stopSending(card!.item.id);
  // Checked twice: here for what stopSending restores by itself, and after the sync to show that
  // the exchange with the cloud does not disturb it.
  expect(await shown()).toEqual(before);
  await sync();
  expect(await shown()).toEqual(before);
});
