/*
 * Drives the order report end to end on a test device with a local database and a cloud to sync
 * with. Most tests sell through the payment service, change the sale by collecting, delivering,
 * returning, voiding or packing short, then load it again as a ticket. What they compare is the
 * ticket's sums, the printed slips and the CSV files, which have to tell the same story. The sale
 * made by `sell` is the base of nearly all figures: 10000 in all, five bags at 2000.
 */
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { orderReceiptOf } from '#services/printing/order-receipt.ts';
import { formatReceipt } from '#services/printing/receipt/formatter.ts';
import { receiptOf } from '#services/printing/sale-receipt.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import {
  confirmDeliveryDate,
  parseDeliveryFeeText,
  saveDeliveryFee,
  setDeliverySettlement,
} from '#services/sales/fulfillment/delivery/delivery-edits.ts';
import { writeSaleTransition } from '#services/sales/fulfillment/stages/transition.ts';
import { commitShortPick } from '#services/sales/fulfillment/stock/short-pick.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoId, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { canCollect, collectTicketPayment } from './collect-payment.ts';
import { buildHistoryCsv, buildLineItemsCsv } from './order-csv.ts';
import { deliveryReceiptOf, loadHistoryReceipt, type TicketReceipt } from './ticket-receipts.ts';
import { methodLabelOf, searchTextOf } from './ticket-words.ts';
import { loadOrderReport, loadOrderTicket } from './tickets.ts';
import { feeToCollectCents, isOwing, soldLines, ticketsValueCents } from './view-rows.ts';

const { db, cloud, storeId, sync, setOnline, newDevice } = useSyncedDevice();
const cashierId = DEMO_PEOPLE.abena.id;
/**
 * Accra keeps UTC all year, so no clock change moves a date in the files.
 */
const ZONE = 'Africa/Accra';

/**
 * Reads the ticket afresh from the database, for sales and returns alike. The `!` hides a null
 * from the type checker, so an id that is not found shows up only in the assertion that follows.
 */
const ticket = async (id: string) => (await loadOrderTicket({ storeId }, id))!;
const slipOf = async (sale: TicketReceipt) => formatReceipt((await receiptOf(sale)).receipt).plainText;
/**
 * Builds the slip from the stored sale, while `slipOf` starts from a ticket's receipt. Tests that
 * print both check that the two ways agree.
 */
const slipAtDesk = async (id: string) => {
  const receipt = await orderReceiptOf((await salesService.getSaleDetail(storeId, id))!);
  return formatReceipt((await receiptOf(receipt!)).receipt).plainText;
};
/**
 * The query must take exactly one parameter, the store's id, and throws here if no row matches.
 */
const firstId = async (sql: string) => (await db.first<{ id: string }>(sql, [storeId]))!.id;

/** Five bags at 2000, a tenth of which is tax. */
async function sell(method: string, more: JsonRecord = {}, amount = 10_000): Promise<string> {
  const saleId = crypto.randomUUID();
  // A customer with no balance, so that no older debt or store credit mixes with the sums of the
  // sale.
  const customer_id = await firstId(
    'SELECT id FROM customers WHERE store_id = ? AND is_default = 0 AND credit_balance_cents = 0',
  );
  // The name begins with an equals sign for the sake of the file test, which expects it to be
  // written as text.
  const line = { product_id: demoProductId('NP-101'), product_name: '=Rice', quantity: 5, unit_price_cents: 2000 };
  // `more` is spread last, so a test can replace the customer or the sums. The cart line stays at
  // 10000 unless replaced too, which is why a discounted sale has 9000 in its total and 10000 in
  // its line.
  const metadata = {
    store_id: storeId,
    cashier_id: cashierId,
    customer_id,
    subtotal_cents: 9000,
    tax_cents: 1000,
    total_cents: 10_000,
    cartItems: [{ ...line, subtotal_cents: 10_000, tax_cents: 1000 }],
    ...more,
  };
  const request = loosePayment({ saleId, method, amount, currency: 'GHS', metadata });
  // Checked in the helper, so that a refused payment fails here and not later as a puzzling sum.
  expect(await paymentService.processPayment(request)).toMatchObject({ success: true });
  return saleId;
}

/**
 * Returns part of the sale's first line for cash and answers the id of the return, which can be
 * loaded as a ticket of its own.
 */
async function takeBack(saleId: string, returnQuantity: number): Promise<string> {
  const id = crypto.randomUUID();
  const items = [{ itemId: (await loadReturnableSale(storeId, saleId))?.items[0]?.id, returnQuantity }];
  await returnItems({ id, storeId, saleId, cashierId, items, refundMethod: 'cash', reason: 'Other' });
  return id;
}

// A comma counts as the decimal mark, so 1,5 is 150 cents. No text means no fee, while a third
// decimal or a minus sign is refused with null.
test.each([
  ['15', 1500],
  [' 12.3 ', 1230],
  ['', 0],
  ['1.234', null],
  ['-5', null],
  ['1,5', 150],
])('the fee %j is %j', (text, cents) => expect(parseDeliveryFeeText(text)).toBe(cents));

test('the fee and the dates of a discounted order, edited offline, reach a second till and leave its total alone', async () => {
  await sync();
  // Goods of 10000 less a coupon of 1000 leave 9000, of which 900 is tax.
  const discounted = { subtotal_cents: 8100, tax_cents: 900, total_cents: 9000, coupon_discount_cents: 1000 };
  const saleId = await sell('on_account', { ...discounted, fulfillmentMode: 'deliver_later' }, 9000);
  await writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'packed', push: { kind: 'outbox' } });
  // The packed order reaches the cloud before the network goes, so what is done offline are edits
  // to an order the cloud already has.
  await sync();

  setOnline(false);
  await saveDeliveryFee(saleId, 1000);
  expect(await ticket(saleId)).toMatchObject({ deliverySettlement: 'store_collect', deliveryPaymentStatus: 'unpaid' });
  await setDeliverySettlement(saleId, 'store_collect', { markCollected: true });
  // Raised after the first fee was marked as collected, which must put the delivery payment back
  // to unpaid.
  await saveDeliveryFee(saleId, 1500);
  await confirmDeliveryDate(saleId, '2027-03-05', cashierId);
  setOnline(true);
  await sync();
  // Confirmed a second time with the network on, so the later date has to win over the one that
  // was waiting offline.
  await confirmDeliveryDate(saleId, '2027-03-09', cashierId);
  await sync();
  // The second till knows only what it gets from the cloud. Without the sync before it, the test
  // would not show that the edits had arrived.
  await newDevice();
  await sync();

  const order = await ticket(saleId);
  // The fee stands beside the total, not in it: the order still owes 9000 and has 1500 for
  // shipping. The date is kept as noon of the chosen day; month 2 is March, as months count from
  // 0.
  expect(order).toMatchObject({
    // The 1000 that were collected do not cover it any more.
    totalCents: 9000,
    dueCents: 9000,
    shippingCents: 1500,
    deliveryPaymentStatus: 'unpaid',
    displayStatusKey: 'out_for_delivery',
    deliveryDateLocked: true,
    expectedDeliveryAt: new Date(2027, 2, 9, 12).toISOString(),
  });
  expect(feeToCollectCents(order)).toBe(500);
  // Goods of 90.00 and the fee of 15.00 make the 105.00 to pay.
  expect(await slipOf(deliveryReceiptOf(order))).toMatch(/DELIVERY RECEIPT.*Goods:.*90\.00.*PAY STORE:.*105\.00/s);
  const sent = deliveryReceiptOf({ ...order, deliveryAddress: 'Old Tafo, Kumasi' });
  expect(await slipOf(sent)).toContain('To: Old Tafo, Kumasi');
  expect(await slipOf(await loadHistoryReceipt(order))).toMatch(/ORDER RECEIPT.*Goods:.*90\.00.*PAY STORE:.*105\.00/s);
});

/** More paid and delivered orders than a report reads, all newer than this one. */
async function addBusyYears(saleId: string): Promise<void> {
  // Copies the store and cashier of the given sale, so the 2100 rows fall into the same report. An
  // unknown id would insert nothing. The date in 2099 puts them ahead of any sale a test makes
  // now.
  await db.run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2100)
     INSERT INTO transactions (id, store_id, cashier_id, subtotal_cents, total_cents, payment_method, payment_status, created_at, updated_at)
     SELECT 'busy-' || i, store_id, cashier_id, 1, 1, 'cash', 'completed', '2099-01-01', '2099-01-01' FROM n, transactions WHERE id = ?`,
    [saleId],
  );
  // Gives each of those transactions its sale, paid and delivered, so that none of them belongs in
  // a list of what is owed or has to go out.
  await db.run(
    `INSERT INTO sales (id, store_id, total_cents, buyer_payment_status, store_funds_status, fulfillment_status, source, placed_at, created_at, updated_at)
     SELECT id, store_id, 1, 'paid', 'received', 'delivered', '{"fulfillment_mode":"deliver_later"}', created_at, created_at, created_at FROM transactions WHERE id LIKE 'busy-%'`,
  );
}

test('an order that still has to be picked or go out is found, however many orders came after it', async () => {
  const saleId = await sell('on_account', { fulfillmentMode: 'deliver_later' });
  await addBusyYears(saleId);
  const lists = async (allToDeliver: boolean) =>
    (await loadOrderReport({ storeId }, 'all', { allToDeliver })).orders.some(({ id }) => id === saleId);
  // The first answer shows that the later orders really push the sale out of a plain report.
  // Without it, the second could be true for no good reason.
  expect([await lists(false), await lists(true)]).toEqual([false, true]);
  await writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'packed', push: { kind: 'outbox' } });
  // Packed goods have yet to leave, so the order stays in the list after picking.
  expect(await lists(true)).toBe(true);
});

test('all that still owes money is found, however many sales came after it', async () => {
  const saleId = await sell('on_account');
  const owing = async (owingOnly: boolean) => {
    const { orders } = await loadOrderReport({ storeId }, 'all', { owingOnly });
    return orders.filter(isOwing).map(({ id }) => id);
  };
  const before = await owing(false);
  expect(before).toContain(saleId);
  await addBusyYears(saleId);
  // The plain report now reads paid orders only and finds nothing owed. `owingOnly` must give the
  // very ids, in the same order, that were found before the others came.
  expect([await owing(false), await owing(true)]).toEqual([[], before]);
});

test("confirming a marketplace order's date leaves it packed, and all its edits arrive", async () => {
  await newDevice('kwabena', 'tafo');
  // This `storeId` hides the one of the outer device, as the order belongs to another outlet.
  const [saleId, storeId] = [demoId('transactions', 'marketplace'), DEMO_OUTLETS.tafo.id];
  await writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'packed', push: { kind: 'outbox' } });
  await confirmDeliveryDate(saleId, '2027-03-05', cashierId);
  await saveDeliveryFee(saleId, 700);
  await sync();
  await confirmDeliveryDate(saleId, '2027-03-09', cashierId);
  await sync();
  // Read from the cloud, not from the till, so it shows what arrived. The status stays `packed`,
  // unlike the store's own order above, which goes out once its date is confirmed.
  expect(await cloud.row('orders', saleId)).toMatchObject({
    fulfillment_status: 'packed',
    shipping_cents: 700,
    expected_delivery_at: new Date(2027, 2, 9, 12).toISOString(),
  });
});

test('an on-account sale is collected in part and in full, and a cheque collects nothing yet', async () => {
  await sync();
  let saleId = await sell('on_account');
  // Loads the ticket anew on each call, so a second payment sees what the first one left due.
  // `saleId` is read at the time of the call, which lets the cheque part below switch to another
  // sale.
  const pay = async (amountCents: number, more = {}) =>
    collectTicketPayment(
      await ticket(saleId),
      { tender: 'cash', amountCents, notes: '', recordedBy: cashierId, ...more },
      'GHS',
    );
  expect((await pay(4000)).message).toMatch(/^Recorded ₵40\.00 on the customer account/);
  // 10000 less the 4000 collected.
  expect(await ticket(saleId)).toMatchObject({ dueCents: 6000, moneyStatusLabel: 'Partial' });

  expect((await pay(6000)).message).toBe('Payment recorded — customer Due updated');
  expect(isOwing(await ticket(saleId))).toBe(false);

  saleId = await sell('on_account');
  const cheque = { chequeNumber: '77', bankCode: 'GCB', chequeDate: '2027-01-05', dueDate: '2027-02-05' };
  const promised = await pay(1000, { tender: 'cheque', cheque });
  expect(JSON.stringify(promised.creditTransaction)).toContain('2027-02-05');
  // The cheque for 1000 is recorded with its due date, but all 10000 stay due until it clears.
  expect((await ticket(saleId)).dueCents).toBe(10_000);
});

test('cash for an unpaid card sale is taken in full, and stands although the device fails to note it', async () => {
  const saleId = await sell('cod', { customer_id: null });
  await sync();
  // Only the ticket in memory is turned into a card sale, which sends the cash through
  // `switchToCash`. The stored sale stays as it was sold.
  const unpaid = { ...(await ticket(saleId)), paymentMethod: 'card' };
  const pay = (amountCents: number) =>
    collectTicketPayment(unpaid, { tender: 'cash', amountCents, notes: '', recordedBy: cashierId }, 'GHS');
  // One cent short of the 10000 owed is enough to be refused, and this happens before the cloud is
  // asked.
  await expect(pay(9999)).rejects.toThrow('Enter the full outstanding amount');

  // Makes every update of a transaction fail, as a full disk would. The cloud has taken the cash
  // by then, so the cashier must still read that it was paid.
  await db.exec("CREATE TRIGGER full_disk BEFORE UPDATE ON transactions BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  expect((await pay(10_000)).message).toMatch(/^Paid in cash/);
  // Has to go before the sync, which could not write the sale otherwise.
  await db.exec('DROP TRIGGER full_disk');
  await sync();
  // Polled, since collecting also asks for a sync of its own that may still be under way. The
  // device learns of the cash from the cloud here, as its own note of it failed.
  await expect.poll(() => ticket(saleId)).toMatchObject({ paymentMethod: 'cash', dueCents: 0 });
});

test("of a marketplace order's money only the cash on delivery is taken here, and only with a network", async () => {
  // A sale on account that is made to look like a marketplace order, so that it owes 10000 under
  // each of the methods tried.
  const order = { ...(await ticket(await sell('on_account'))), saleChannel: 'marketplace_b2c' } as const;
  const methods = ['card', 'mobile_money', 'cod', 'on_account'];
  expect(methods.filter((paymentMethod) => canCollect({ ...order, paymentMethod }))).toEqual(['cod', 'on_account']);
  setOnline(false);
  // The full sum, so that the payment gets past the check for a partial amount and is refused for
  // want of a network.
  const payment = { tender: 'cash', amountCents: 10_000, notes: '', recordedBy: cashierId } as const;
  await expect(collectTicketPayment({ ...order, paymentMethod: 'cod' }, payment, 'GHS')).rejects.toThrow(
    'Connect to the internet',
  );
});

test('a part-paid sale reads partial on every receipt, until the rest is collected', async () => {
  // 6000 are paid at the till and 4000 go on the customer's account.
  const id = await sell('cash', { amountReceived: 6000, isPartial: true, newCredit: 4000 }, 6000);
  const slips = async () => [await slipAtDesk(id), await slipOf(await loadHistoryReceipt(await ticket(id)))];
  // Takes the first word after the status heading of each slip.
  const statuses = async () => (await slips()).map((slip) => /Status: +(\S+)/.exec(slip)?.[1]);
  expect(await statuses()).toEqual(['PARTIAL', 'PARTIAL']);
  const payment = { tender: 'cash', amountCents: 4000, notes: '', recordedBy: cashierId } as const;
  await collectTicketPayment(await ticket(id), payment, 'GHS');
  await sync();
  expect(await statuses()).toEqual(['COMPLETED', 'COMPLETED']);
});

// The cheque sale needs nothing more to happen, so `sync` itself stands in that place. Five bags
// are the whole sale, two only a part of it.
test.each<[string, string, (saleId: string) => Promise<unknown>, string]>([
  ['with a cheque that has not cleared', 'cheque', sync, 'COMPLETED'],
  ['that came back in part', 'cash', (saleId) => takeBack(saleId, 2), 'PARTLY RETURNED'],
  ['that came back', 'cash', (saleId) => takeBack(saleId, 5), 'RETURNED'],
])('a sale %s has one status on every receipt', async (_, method, happen, status) => {
  const id = await sell(method, {
    chequeDetails: { chequeNumber: '0042', bankCode: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-04-05' },
  });
  await happen(id);
  await sync();
  // With the `m` flag, `^` and `$` hold the pattern to one whole line, so PARTLY RETURNED cannot
  // pass for RETURNED.
  for (const slip of [await slipAtDesk(id), await slipOf(await loadHistoryReceipt(await ticket(id)))])
    expect(slip).toMatch(new RegExp(`^Status: +${status}$`, 'm'));
});

test('no file calls a sale completed that is still owed, or waits for a cheque', async () => {
  const cheque = { chequeNumber: '0042', bankCode: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-04-05' };
  const sold = [
    await sell('cash'),
    await sell('cash', { amountReceived: 6000, isPartial: true, newCredit: 4000 }, 6000),
    await sell('cheque', { chequeDetails: cheque }),
  ];
  const file = buildHistoryCsv(await Promise.all(sold.map(ticket)), ZONE, { keys: ['payment'] });
  // The second sale has 4000 of 10000 due, and the third all of it until the cheque clears. The
  // whole file is compared, heading included.
  const words = ['"Payment"', '"cash / completed"', '"cash / partially_paid"', '"cheque / pending"'];
  expect(file.split('\n')).toEqual(words);
});

test('a return and a void read as such, on screen, on paper and in the file', async () => {
  await sync();
  const [sold, voided] = [await sell('cash'), await sell('cash')];
  await voidSaleWithAccount(voided);
  const returnId = await takeBack(sold, 2);
  const rows = [await ticket(sold), await ticket(returnId), await ticket(voided)] as const;

  // 10000 for the sale less 4000 for two bags returned; the voided sale adds nothing.
  expect(ticketsValueCents(rows)).toBe(6000);
  expect(sumBy(rows, (row) => row.dueCents)).toBe(0);
  expect(searchTextOf(rows[0], ZONE)).toContain('till');
  expect(await slipOf(await loadHistoryReceipt(rows[0]))).toContain('Returned: 2');
  // Two bags at 20.00 give back 40.00, a tenth of which is tax.
  expect(await slipOf(await loadHistoryReceipt(rows[1]))).toMatch(
    /RETURN RECEIPT.*Rice.*-2 x .*-GH₵40\.00.*Tax: +-GH₵4\.00/s,
  );
  expect(await slipAtDesk(sold)).toMatch(/SALES RECEIPT.*Returned: 2/s);
  expect([await slipAtDesk(voided), await slipOf(await loadHistoryReceipt(rows[2]))]).toEqual([
    expect.stringContaining('CANCELLED SALE'),
    expect.stringContaining('CANCELLED SALE'),
  ]);
  // The voided sale keeps its 100 in the file and is marked only by its status, so the column adds
  // up to more than the value of the tickets above.
  expect(buildHistoryCsv(rows, ZONE, { keys: ['total', 'status'], isSales: true }).split('\n')).toEqual([
    '"Total","Status"',
    '"100","Partly returned"',
    '"-40","Refund"',
    '"100","Cancelled"',
  ]);
  // The line still reads 100 after the return, because the two bags taken back have a row of their
  // own.
  expect(buildLineItemsCsv(soldLines([rows[0]]), ZONE, ['product', 'lineTotal'])).toContain(`"'=Rice","100"`);
  // A filter on another cashier hides the sale even when its id is known.
  expect(await loadOrderTicket({ storeId, cashierId: 'a colleague' }, sold)).toBeNull();
});

// A return lowers the debt first, and only what is left goes back as cash. With 7000 paid, 3000
// are owed: one bag of 2000 is just taken off the debt, while two bags of 4000 clear it and give
// back 1000.
test.each([
  ['cash', 10_000, 1, 'Cash', 'Refund'],
  ['cash', 7000, 1, 'No longer owed', 'Return'],
  ['cash', 7000, 2, 'Cash, No longer owed', 'Refund'],
])(
  'a return of a sale by %s, %i of which are paid, says what became of its money',
  async (method, paid, returned, way, standing) => {
    const row = await ticket(await takeBack(await sell(method, {}, paid), returned));
    expect([methodLabelOf(row), row.moneyStatusLabel]).toEqual([way, standing]);
  },
);

test('a return leaves the value together with its sale when that is voided', async () => {
  const [saleId, id] = [await sell('cash'), crypto.randomUUID()];
  const items = [{ itemId: (await loadReturnableSale(storeId, saleId))?.items[0]?.id, returnQuantity: 2 }];
  await returnItems({ id, storeId, saleId, cashierId, items, refundMethod: 'cash', reason: 'Other' });
  // Counted as one line with two bags less, hence the negative quantity.
  expect(await ticket(id)).toMatchObject({ itemCount: 1, quantityTotal: -2 });
  await voidSaleWithAccount(saleId);
  // If the return still counted after the void, the two would come to -4000.
  expect(ticketsValueCents([await ticket(saleId), await ticket(id)])).toBe(0);
});

test('of missing goods only what was paid for them counts as sold, since only that comes back as a return', async () => {
  // Half is paid, so 5000 of the 10000 are owed.
  const saleId = await sell('cash', { fulfillmentMode: 'deliver_later' }, 5000);
  // Two of the five bags are found; three, worth 6000, are missing.
  const lines = (await ticket(saleId)).items.map(({ id }) => ({ itemId: id, fulfilledSelectedQuantity: 2 }));
  await commitShortPick({ saleId, storeId, actorId: cashierId, lines, isMarketplace: false, online: true });
  const order = await ticket(saleId);
  // Of 60.00 that are missing, 50.00 were owed.
  expect([order.valueCents, soldLines([order])[0]?.subtotalCents]).toEqual([5000, 5000]);
});

// Three of five bags are packed, so the total falls from 100.00 to 60.00. Paid in cash alone,
// 40.00 go back. With 70.00 of store credit and 30.00 in cash, only 30.00 of the credit is shown
// as applied, which again makes 60.00.
test.each([
  [0, /TOTAL: +GH₵60\.00.*Received: +GH₵100\.00\nGiven back:\n +Cash +GH₵40\.00/s],
  [7000, /TOTAL: +GH₵60\.00.*CASH\n.*Received: +GH₵30\.00\nStore credit applied: GH₵30\.00\nStatus/s],
])('the sums of a receipt come to its total when goods were missing (%i was store credit)', async (credit, sums) => {
  const customer_id = await firstId('SELECT id FROM customers WHERE store_id = ? AND NOT is_default');
  const balance = (await getRow('customers', customer_id))!.credit_balance_cents;
  // Brings the balance to minus `credit`, whatever it was: from 500, with a credit of 7000, the
  // entry is -7500. Store credit is a balance below zero.
  await recordCreditTransaction(customer_id, storeId, -balance - credit, 'adjustment');
  // Names the customer whose balance was just set, since `sell` would otherwise pick one with a
  // balance of zero.
  const paid = { customer_id, amountReceived: 10_000 - credit, creditApplied: credit };
  const saleId = await sell('cash', { ...paid, fulfillmentMode: 'deliver_later' }, 10_000 - credit);
  const lines = (await ticket(saleId)).items.map(({ id }) => ({ itemId: id, fulfilledSelectedQuantity: 3 }));
  await commitShortPick({ saleId, storeId, actorId: cashierId, lines, isMarketplace: false, online: true });
  for (const slip of [await slipAtDesk(saleId), await slipOf(await loadHistoryReceipt(await ticket(saleId)))])
    expect(slip).toMatch(sums);
});

test('each receipt of an order that was packed short asks only for what is brought', async () => {
  const discounted = { subtotal_cents: 8100, tax_cents: 900, total_cents: 9000, coupon_discount_cents: 1000 };
  // Gives the tax a name, which the delivery slip prints as its own line.
  const tax_breakdown = { components: [{ code: 'VAT', name: 'VAT', cents: 900 }] };
  const saleId = await sell('on_account', { ...discounted, tax_breakdown, fulfillmentMode: 'deliver_later' }, 9000);
  const lines = (await ticket(saleId)).items.map(({ id }) => ({ itemId: id, fulfilledSelectedQuantity: 3 }));
  await commitShortPick({ saleId, storeId, actorId: cashierId, lines, isMarketplace: false, online: true });
  // Set after the short pick: the fee of 1500 is not cut down with the goods.
  await saveDeliveryFee(saleId, 1500);
  const order = await ticket(saleId);
  // Three fifths of the 9000.
  expect(order.dueCents).toBe(5400);
  // Three bags cost 60.00 and bear three fifths of the coupon, 6.00, which leaves 54.00. That is
  // 48.60 and 5.40 of tax, and the fee of 15.00 brings it to 69.00.
  expect(await slipOf(deliveryReceiptOf(order))).toMatch(
    /3 x .*Discount: +-GH₵6\.00.*Subtotal: +GH₵48\.60\nVAT: +GH₵5\.40\nGoods:.*54\.00.*PAY STORE:.*69\.00/s,
  );
  for (const slip of [await slipAtDesk(saleId), await slipOf(await loadHistoryReceipt(order))])
    expect(slip).toMatch(/3 x .*Discount: +-GH₵6\.00.*Goods:.*54\.00.*PAY STORE:.*69\.00/s);
});
