// What is open on each order and each customer, wherever somebody reads it, over two months of trade.
import { expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { openCents } from '#lib/trade/orders/open-orders.ts';
import { sumBy } from '#lib/values.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { listCustomerOutstandingRows } from '#services/customers/collecting/debtors.ts';
import { createCustomer } from '#services/customers/customer-records.ts';
import { buildOutstandingCsv } from '#services/reports/orders/order-csv.ts';
import { readTickets } from '#services/reports/orders/tickets.ts';
import { outstandingCents } from '#services/reports/orders/view-rows.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { openOrder } from '../../../../cloud/customers/open-orders.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { paymentService } from '../payments/payment-service.ts';
import { returnItems } from '../returns/return-items.ts';
import { loadReturnableSale } from '../returns/returned-so-far.ts';
import { recordCustomerSettlement } from './customer-payments.ts';
import { listCustomerDebtLines, resolveDefaultAllocationLines } from './debt-lines.ts';

const { cloud, storeId, sync, newDevice } = useSyncedDevice('abena', 'adum', 'trading');
const cashierId = DEMO_PEOPLE.abena.id;

/**
 * Cents by the id of an order or a customer.
 */
type Figures = Record<string, number>;

/**
 * Brings differently shaped lists to one form. Rows with the same key are added up, and keys at 0
 * or below are dropped, so a list that still shows settled orders equals one that leaves them out.
 */
const figuresOf = <T>(rows: readonly T[], keyOf: (row: T) => string, centsOf: (row: T) => number): Figures =>
  Object.fromEntries(
    [...Map.groupBy(rows, keyOf)]
      .map(([key, own]) => [key, sumBy(own, centsOf)] as const)
      .filter(([, cents]) => cents > 0)
      .sort(([a], [b]) => a.localeCompare(b)),
  );

/**
 * Reads a report over the cloud's own route, as a signed-in till does. A customer may have several
 * rows, and they are added up.
 */
async function inReport(id: string): Promise<Figures> {
  const till = await cloud.signIn('abena');
  const merchantId = (await cloud.row('stores', storeId)).merchant_id;
  const { rows } = await till.succeed('GET', `/merchants/${merchantId}/reports/${id}/data?store_ids=${storeId}`);
  return figuresOf<any>(
    rows,
    (row) => row.customer_id,
    (row) => row.outstanding_cents,
  );
}

/** What all places agree on. */
async function expectAgreement(): Promise<{ orders: Figures; customers: Figures }> {
  // The device's tickets are the measure for the orders. The cloud, the file and the accounts are
  // held against them.
  const { orders: tickets } = await readTickets({ storeId, unbounded: true });
  const orders = figuresOf(
    tickets,
    ({ id }) => id,
    (ticket) => ticket.dueCents,
  );
  // The cloud's side is worked out anew from its stored sales, with the same openCents that the
  // device uses.
  const inCloud = cloud.cloud.db.where('sales', { store_id: storeId, deleted_at: null });
  expect(
    figuresOf(
      inCloud,
      ({ id }) => id,
      (sale) => openCents(openOrder(cloud.cloud, sale)),
    ),
  ).toEqual(orders);

  // Cuts the outer quotes off and splits at the quotes between cells. This relies on quoted cells
  // without line breaks inside.
  const [headers, ...lines] = buildOutstandingCsv(tickets, 'Africa/Accra')
    .split('\n')
    .map((line) => line.slice(1, -1).split('","'));
  // The file has amounts in whole units. Rounding is needed because 19.99 * 100 comes out just
  // under 1999.
  const inFile = sumBy(lines, (cells) => Math.round(Number(cells[headers!.indexOf('Owes')]) * 100));
  expect(inFile).toBe(sumBy(tickets, outstandingCents));

  const debtors = await listCustomerOutstandingRows(storeId);
  const customers = figuresOf(
    debtors,
    (row) => row.customerId,
    (row) => row.dueCents,
  );
  const accounts = await Promise.all(debtors.map((row) => listCustomerDebtLines(storeId, row.customerId)));
  // An earlier balance belongs to no ticket, so it is left out. Lines that wait on a cheque stay
  // in: together with the order's line they make up what the ticket still owes.
  const onAccounts = accounts.flatMap(({ lines }) => lines).filter(({ kind }) => kind !== 'earlier_balance');
  // Accounts were opened for debtors alone, so orders of walk-in buyers and of customers who owe
  // nothing on balance are left out of this comparison.
  const owed = tickets.filter(({ customerId }) => customerId && customerId in customers);
  expect(
    figuresOf(
      onAccounts,
      (line) => line.saleId,
      (line) => line.remainingCents,
    ),
  ).toEqual(
    figuresOf(
      owed,
      ({ id }) => id,
      (ticket) => ticket.dueCents,
    ),
  );
  // Both reports have to give the same Due per customer as the device's list of debtors.
  expect([await inReport('debtors'), await inReport('credit_aging')]).toEqual([customers, customers]);
  return { orders, customers };
}

/**
 * Sells five at 2000 on account through the real payment service, so the order owes 10000.
 */
async function sellOnAccount(customer_id: string): Promise<string> {
  const saleId = newSyncUuid();
  const line = { product_id: demoProductId('NP-101'), quantity: 5, unit_price_cents: 2000, subtotal_cents: 10000 };
  const totals = { subtotal_cents: 10000, tax_cents: 0, total_cents: 10000 };
  const metadata = { store_id: storeId, cashier_id: cashierId, customer_id, cartItems: [line], ...totals };
  const sale = loosePayment({ saleId, method: 'on_account', amount: 10000, currency: 'GHS', metadata });
  expect(await paymentService.processPayment(sale)).toMatchObject({ success: true });
  return saleId;
}

/**
 * Pays the way the form does: suggested lines first, then the settlement. The new key makes each
 * call a payment of its own, and a cheque starts as pending. The amounts used here are above 0, so
 * moneyTx is there.
 */
async function pay(customerId: string, amountCents: number, type: 'payment' | 'cheque', forSaleId?: string) {
  const options = { prioritizeSaleId: forSaleId };
  const lines = await resolveDefaultAllocationLines(storeId, customerId, amountCents, options);
  const money = { amountCents, type, lines, chequeDetails: type === 'cheque' ? { status: 'pending' } : null };
  return (await recordCustomerSettlement({ storeId, customerId, idempotencyKey: newSyncUuid(), money })).moneyTx!;
}

/**
 * This money goes straight to the cloud. The device has no part in it and learns of it at the next
 * sync.
 */
async function payByPhone(customer_id: string, amount_cents: number): Promise<void> {
  await cloud.configure({ wallet_outcomes: true });
  const wallet = { phone: '0244000001', channel: 'mtn', amount_cents, customer_id };
  const till = await cloud.signIn();
  const { registration_proof } = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  expect(await till.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof })).toMatchObject({
    status: 'paid',
  });
}

/**
 * One of the five comes back for store credit, which takes 2000 off the sale made by
 * sellOnAccount.
 */
async function bringBackOne(saleId: string): Promise<void> {
  const [line] = (await loadReturnableSale(storeId, saleId))!.items;
  const items = [{ itemId: line!.id, returnQuantity: 1 }];
  await returnItems({ storeId, saleId, cashierId, items, refundMethod: 'store_credit', reason: 'Other' });
}

/** Another till has lent to somebody with the same phone, whom the cloud then makes one with ours. */
async function merge(): Promise<string> {
  const person = { store_id: storeId, name: 'Efua', phone: '+233209990001' };
  const ours = await createCustomer(person);
  const saleId = await sellOnAccount(ours.id);
  await pay(ours.id, 2500, 'payment');
  const other = await cloud.signIn('abena');
  // Same outlet, name and phone as our customer, but another id. The sale made above has to keep
  // its 7500 open through the merge.
  await other.push({ entity_type: 'customers', payload: { id: newSyncUuid(), ...person } });
  return saleId;
}

test('every list, the accounts, the files and the cloud agree on each order, whatever is paid, returned or merged', async () => {
  wireAllocations();
  const start = await expectAgreement();
  // The three who owe most are used, so that the payments below have a Due to go against.
  const byDue = Object.entries(start.customers).sort(([, a], [, b]) => b - a);
  const [[first], [second], [third]] = byDue as [[string, number], [string, number], [string, number]];

  await pay(first, 5000, 'payment');
  await payByPhone(second, 7000);
  const cheque = await pay(third, 6000, 'cheque');
  const saleId = await sellOnAccount(third);
  // Named as the sale to pay first. Without that, the money would go to the oldest debts and not
  // to the sale just made.
  await pay(third, 4000, 'payment', saleId);
  // Until now the phone payment is known to the cloud alone and the rest to the device, so the two
  // can agree only after this.
  await sync();
  const paid = await expectAgreement();
  // The third customer bought for 10000 and paid 4000, which makes 6000 more. The pending cheque
  // of 6000 does not lower the Due yet.
  expect([paid.customers[first], paid.customers[second], paid.customers[third]]).toEqual([
    start.customers[first]! - 5000,
    start.customers[second]! - 7000,
    start.customers[third]! + 6000,
  ]);

  // The cheque passes through both steps in turn, and its 6000 comes off the Due once it has
  // cleared.
  for (const status of ['deposited', 'cleared'] as const) await updateChequeStatus(cheque.id, status);
  await bringBackOne(saleId);
  const merged = await merge();
  await sync();
  const end = await expectAgreement();
  // 10000 bought, less 4000 paid, 6000 by cheque and 2000 returned, is 2000 below the start.
  expect(end.customers[third]).toBe(start.customers[third]! - 2000);
  // 10000 sold less the 2500 paid before the merge.
  expect(end.orders[merged]).toBe(7500);

  // The same figures have to come out on a new device, which shows that they do not hang on what
  // the first one kept locally.
  await newDevice();
  expect(await expectAgreement()).toEqual(end);
});
