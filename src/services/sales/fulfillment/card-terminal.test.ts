// What the shop's card terminal has taken for an order is looked for on its slip, and never in the cash drawer.
import { expect, test } from 'vitest';
import { createCustomer } from '#services/customers/customer-records.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { ledgerRow, operation } from '../../../../cloud/testing/operations.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { paymentService } from '../payments/payment-service.ts';
import { settleAskedPayment, settleOutstandingSalePayment } from './settlement.ts';

const { cloud, storeId, sync, newDevice, layAside, setOnline } = useSyncedDevice('kwabena');
const [recordedBy, akosua] = [DEMO_PEOPLE.kwabena.id, DEMO_PEOPLE.akosua.id];

/** For ₵320.00, of a customer who has nothing else on their account. */
async function bookOrder(method: 'on_account' | 'cod', name: string | null = 'Ama'): Promise<string> {
  wireAllocations();
  // A null name books the order with no customer at all, so there is no account that a later
  // payment could be put on.
  const customer_id = name && (await createCustomer({ store_id: storeId, name, created_by: recordedBy })).id;
  // Ten at 3200 make the 32,000 that the metadata below repeats as subtotal and total, with no
  // tax.
  const cartItems = [{ product_id: demoProductId('NP-101'), name: 'Rice', quantity: 10, price_cents: 3200 }];
  const order = { store_id: storeId, cashier_id: recordedBy, customer_id, fulfillmentMode: 'deliver_later', cartItems };
  const metadata = { ...order, subtotal_cents: 32_000, tax_cents: 0, total_cents: 32_000 };
  const booked = loosePayment({ method, amount: 32_000, currency: 'GHS', metadata });
  const { transactionId = '' } = await paymentService.processPayment(booked);
  // The order has to be in the cloud before a test reads its row there or lets another till settle
  // it.
  await sync();
  return transactionId;
}

/**
 * SQLite's total() gives 0 where no row fits, so neither sum is ever null. Both run over the whole
 * table, which is why each test compares with the sums it took beforehand.
 */
const SUMS = `SELECT total(cents) FILTER (WHERE place = 'drawer') AS inDrawer,
  total(cents) FILTER (WHERE place = 'provider' AND tender = 'card' AND kind = 'payment') AS onSlip FROM money_movements`;

const sums = () => cloud.cloud.db.first<{ inDrawer: number; onSlip: number }>(SUMS) ?? { inDrawer: 0, onSlip: 0 };

test.each([
  ['on account', 'on_account', 'Ama'],
  ['of somebody unnamed', 'cod', null],
] as const)('it has paid one order %s at two tills that had not heard of each other', async (_, method, name) => {
  const saleId = await bookOrder(method, name);
  const { inDrawer, onSlip } = sums();
  const takeUpFirst = layAside();
  await newDevice('akosua');
  // Cut off from here, this till settles without the cloud, so the first till cannot hear of its
  // payment before it settles the same order.
  setOnline(false);
  await settleOutstandingSalePayment({ saleId, storeId, recordedBy: akosua, collectType: 'card' });
  const takeUpSecond = layAside();
  await takeUpFirst();
  await settleOutstandingSalePayment({ saleId, storeId, recordedBy, collectType: 'card' });
  await sync();
  await takeUpSecond();
  await sync();
  // Both card payments were really taken, so both stay: twice 32,000 is 64,000. The drawer must
  // not move.
  expect(sums()).toEqual({ inDrawer, onSlip: onSlip + 64_000 });
});

test('it has taken more than an order came to, which was cut meanwhile', async () => {
  const saleId = await bookOrder('cod');
  const { inDrawer, onSlip } = sums();
  // The surplus of 6,400 over what was asked was taken by the terminal too, so the slip has to
  // show the full 38,400.
  const asked = { askedCents: 32_000, receivedCents: 38_400 };
  await settleAskedPayment({ saleId, storeId, recordedBy, collectType: 'card', ...asked });
  await sync();
  expect(sums()).toEqual({ inDrawer, onSlip: onSlip + 38_400 });
});

test.each([
  ['the same', 'by nobody known', null, 32_000, false],
  ['the same, as his till has heard', 'by nobody known', null, 32_000, true],
  ['more than a till can add to, as his has heard', 'by nobody known', null, 1e13, true],
  ['a pesewa', 'on an account', 'Ama', 1, false],
])('it has paid him, though a colleague has said before that it had paid %s for the order %s', async (...said) => {
  // The first two entries of a row serve its title only.
  const [, , name, cents, isHeard] = said;
  const saleId = await bookOrder('cod', name);
  const customer_id = (await cloud.row('transactions', saleId)).customer_id;
  // Taken before the colleague's claim is pushed, so that a claim which counts as money shows up
  // in the difference.
  const before = sums();
  // A payment stands in the ledger with a minus sign. It is pushed only for a named customer;
  // without one, the claim is a mere note in the sale's metadata.
  const payment = ledgerRow('payment', -cents, { customer_id, transaction_id: saleId, tender: 'card', cause: null });
  const note = operation('sales', { id: saleId, metadata: { card_paid_cents: cents } }, 'update');
  await (await cloud.signIn('akosua')).push(name ? payment : note);
  if (isHeard) await sync();
  await settleOutstandingSalePayment({ saleId, storeId, recordedBy, collectType: 'card' });
  await sync();
  // A note moves no money, so even one of 1e13 adds nothing to the 32,000 taken here. The ledger
  // payment of one pesewa does count, which makes 32,001.
  expect(sums()).toEqual({ ...before, onSlip: before.onSlip + 32_000 + (name ? cents : 0) });
});
