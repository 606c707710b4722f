// A till takes the update while a day's money is still unsent. What it had written into notes then stands in columns.
import { beforeEach, expect, test } from 'vitest';
import { resetDatabaseConnection } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import type { JsonRecord } from '#lib/values.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { createCustomer } from '#services/customers/customer-records.ts';
import { loadCashDrawer } from '#services/reports/till/cash-drawer.ts';
import { recordCustomerSettlement } from '#services/sales/allocations/customer-payments.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { settleOutstandingSalePayment } from '#services/sales/fulfillment/settlement.ts';
import { commitShortPick } from '#services/sales/fulfillment/stock/short-pick.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { importRescuePack } from '#services/sync/rescue/import-pack.ts';
import { buildRescuePack } from '#services/sync/rescue/pack.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { WITHOUT_TRIGGERS } from '#tests/earlier-file.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { wireReturns } from '../../../start/returns.ts';

const { db, storeId, sync, setOnline, newDevice } = useSyncedDevice();
const RICE = demoProductId('NP-101');
const cashierId = DEMO_PEOPLE.abena.id;
const cheque = { chequeNumber: '001', bankCode: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-04-05' };
let customers: string[];

beforeEach(async () => {
  wireReturns();
  wireAllocations();
  // Emptied for each test. The order of the names matters, because the day's events take the
  // customers by position.
  customers = [];
  for (const name of ['Ama', 'Yaw', 'Efua', 'Kojo'])
    customers.push((await createCustomer({ store_id: storeId, name, created_by: cashierId })).id);
});

/** Five for 100.00. */
async function sell(customer_id: string, method: PaymentMethodId, amount: number, more: JsonRecord = {}) {
  // The sale is always 5 × 20.00 = 100.00, while `amount` is what is handed over. So 6000 leaves
  // 40.00 owing, and 12000 leaves 20.00 over. `more` is spread last and can override any field.
  const saleId = crypto.randomUUID();
  const goods = { product_id: RICE, product_name: 'Rice', quantity: 5, unit_price_cents: 2000, subtotal_cents: 10000 };
  const sale = { store_id: storeId, cashier_id: cashierId, customer_id, cartItems: [goods] };
  const metadata = { ...sale, subtotal_cents: 10000, tax_cents: 0, total_cents: 10000, ...more };
  const request = { saleId, method, amount, currency: 'GHS', metadata };
  expect(await paymentService.processPayment(loosePayment(request))).toMatchObject({ success: true });
  return saleId;
}

async function takeBack(saleId: string, returnQuantity: number, refundMethod: string, reason = 'Other') {
  // The line's key is made when the sale is stored, so it has to be looked up. Each sale here has
  // one line, hence the first.
  const items = [{ itemId: (await loadReturnableSale(storeId, saleId))?.items[0]?.id, returnQuantity }];
  await returnItems({ storeId, saleId, cashierId, items, refundMethod, reason });
}

const collect = (saleId: string, collectType: string, more: object = {}) =>
  settleOutstandingSalePayment({ saleId, storeId, collectType, recordedBy: cashierId, ...more });

const LATER = { fulfillmentMode: 'deliver_later' };

/** Everything in which notes once told where money had gone, and notes that people type alike. */
async function dayOfMoney(): Promise<void> {
  const [ama = '', yaw = '', efua = '', kojo = ''] = customers;
  // 300 on account: one part in cash with a misleading note, one by card, one by cheque.
  await collect(await sell(ama, 'on_account', 10000), 'payment', { notes: 'Paid by card', amountCents: 10000 });
  // Paid by card in truth, in contrast to the cash payment before it whose note merely says so.
  const byCard = await sell(ama, 'on_account', 10000, LATER);
  await collect(byCard, 'card');
  const settlement = { customerId: ama, storeId, recordedBy: cashierId };
  // This debt is paid in two parts, 40.00 in cash and 30.00 by cheque, so 30.00 stays open.
  const third = await sell(ama, 'on_account', 10000);
  await recordCustomerSettlement({
    ...settlement,
    idempotencyKey: crypto.randomUUID(),
    userNotes: 'Order changed',
    money: { amountCents: 4000, type: 'payment', lines: [{ saleId: third, amountCents: 4000 }] },
  });
  const details = {
    cheque_number: '7',
    amount_cents: 3000,
    status: 'pending',
    received_at: '2026-03-05T09:00:00.000Z',
  } as const;
  await recordCustomerSettlement({
    ...settlement,
    idempotencyKey: crypto.randomUUID(),
    money: { amountCents: 3000, type: 'cheque', chequeDetails: details, lines: [{ saleId: third, amountCents: 3000 }] },
  });

  // Change that stays on the account, is spent, and is topped up without a debt.
  await sell(yaw, 'cash', 12000, { changeToCredit: true, newCredit: 2000 });
  // The 20.00 kept from the sale before makes up what 80.00 in cash leaves short.
  await sell(yaw, 'cash', 8000, { applyStoreCredit: true, creditApplied: 2000 });
  // No lines means no sale to pay off, so the whole 15.00 becomes credit.
  await recordCustomerSettlement({
    ...settlement,
    customerId: yaw,
    idempotencyKey: crypto.randomUUID(),
    userNotes: 'added_to_credit',
    money: { amountCents: 1500, type: 'payment', lines: [] },
  });

  // Older debts paid with a sale's cash, and the sale voided. A cheque that clears, and one that bounces.
  await sell(efua, 'cash', 6000);
  // The sale before was paid with 60.00 and left 40.00 owing. These 140.00 cover a new sale and
  // that debt, and voiding has to deal with both parts.
  await voidSaleWithAccount(await sell(efua, 'cash', 14000, { debtCleared: 4000 }));
  for (const status of ['cleared', 'bounced'] as const) {
    const sale = await sell(efua, 'cheque', 10000, { chequeDetails: cheque });
    // The cheque's status is kept on the customer's ledger entry, not on the sale, so that entry
    // is looked up by the sale's key.
    const row = await db.first<{ id: string }>(
      "SELECT id FROM credit_transactions WHERE transaction_id = ? AND type = 'cheque'",
      [sale],
    );
    // Each cheque is deposited first, and only then clears or bounces.
    await updateChequeStatus(row?.id ?? '', 'deposited');
    await updateChequeStatus(row?.id ?? '', status);
  }

  // Goods that come back, for reasons that look like a refusal, and orders of which some or nothing is found.
  await takeBack(await sell(kojo, 'cash', 10000), 2, 'cash', '[rejected: too small]');
  // One of five comes back as store credit, so no cash leaves the drawer and the full 100.00 stays
  // counted.
  await takeBack(await sell(kojo, 'cash', 10000), 1, 'store_credit');
  // Three items are worth 60.00, but 40.00 was still owed, so only 20.00 is paid out in cash.
  await takeBack(await sell(kojo, 'cash', 6000), 3, 'cash');
  // With three of five found, the two missing ones bring 40.00 back. With none found, the whole
  // 100.00 goes back.
  for (const fulfilledSelectedQuantity of [3, 0]) {
    const saleId = await sell(kojo, 'cash', 10000, LATER);
    const lines = [
      { itemId: (await loadReturnableSale(storeId, saleId))?.items[0]?.id ?? '', fulfilledSelectedQuantity },
    ];
    await commitShortPick({ saleId, storeId, actorId: cashierId, lines, isMarketplace: false, online: false });
  }
}

const NEW_COLUMNS = ['tender', 'cause', 'request_key', 'outcome'];

/**
 * Strips the same facts from the queued payloads. `json_remove` passes over paths that are absent,
 * so one expression fits every kind of entry.
 */
const WITHOUT_THEM = "json_remove(payload, '$.tender', '$.cause', '$.request_key', '$.transaction.outcome')";

/** As the build before the columns had left it. */
const UPDATES = {
  // Turns the open database back in place: the columns go, the queue loses the same facts, and the
  // mark of the finished repair is deleted so that it can run again.
  async 'its own file'() {
    await db.exec(`${WITHOUT_TRIGGERS} DELETE FROM schema_repairs WHERE id = 'repair.ledger.facts_from_notes';
      ALTER TABLE transactions DROP COLUMN outcome;
      ALTER TABLE credit_transactions DROP COLUMN tender;
      ALTER TABLE credit_transactions DROP COLUMN cause; ALTER TABLE credit_transactions DROP COLUMN request_key;
      UPDATE sync_queue SET payload = ${WITHOUT_THEM}`);
    // Opening the file anew is what brings the columns back and fills them from the notes.
    await resetDatabaseConnection();
  },
  async 'a rescue pack'() {
    // The queue is stripped before the pack is built, because the pack carries these entries
    // along.
    await db.run(`UPDATE sync_queue SET payload = ${WITHOUT_THEM}`);
    const pack = await buildRescuePack(storeId);
    for (const rows of Object.values(pack.related))
      for (const row of rows) for (const name of NEW_COLUMNS) delete row[name];
    // The pack is already in memory here, so the rows now come from it and not from the earlier
    // device's file.
    await newDevice();
    await importRescuePack(pack, storeId);
  },
};

/**
 * The UTC date. Accra keeps UTC all year, so it names the same day as the drawer's time zone.
 */
const today = () => new Date().toISOString().slice(0, 10);

/**
 * Everything that must survive the update, in a fixed order by key, so that two snapshots can be
 * compared whole. Of the tender, only whether it is a card is compared.
 */
async function figures() {
  const balances = `SELECT id, credit_balance_cents AS cents FROM customers WHERE id IN ${SQL_LIST} ORDER BY id`;
  return {
    balances: await db.all(balances, [listOf(customers)]),
    drawer: await loadCashDrawer(storeId, today(), today(), 'Africa/Accra'),
    ledger: await db.all<{ isCard: number }>(
      "SELECT id, amount_cents, tender IS 'card' AS isCard, cause, request_key FROM credit_transactions ORDER BY id",
    ),
    outcomes: await db.all('SELECT id, outcome FROM transactions WHERE outcome IS NOT NULL ORDER BY id'),
  };
}

test.each(['its own file', 'a rescue pack'] as const)(
  'a day of money that an earlier build left unsent in %s agrees with the cloud and the next till to the pesewa',
  async (left) => {
    // The drawer may already hold money, so only the difference counts: 140 + 215 + 60 + 60 + 100
    // + 40 + 60 = 675.00. The voided sale, the card and the cheques add nothing to it.
    const before = await figures();
    setOnline(false);
    await dayOfMoney();
    const written = await figures();
    // Ama 100 + 40, Yaw 120 + 80 + 15, Efua 60. Kojo 100 - 40, 100, 60 - 20, 100 - 40, and 100 that he got back.
    expect(written.drawer.totalCents - before.drawer.totalCents).toBe(67500);
    // Exactly one entry is by card. The cash payment with the misleading note must not become a
    // second.
    expect(written.ledger.filter(({ isCard }) => isCard)).toHaveLength(1);

    // The till's own file is updated without a network, so its figures can come only from its own
    // rows.
    setOnline(left === 'a rescue pack');
    await UPDATES[left]();
    // Compared before any sync, to show that the update alone restores every figure.
    if (left === 'its own file') expect(await figures()).toEqual(written);
    setOnline(true);
    await sync();
    expect(await figures()).toEqual(written);
    // A fresh device has none of the local rows, so equal figures here mean that the cloud
    // received the whole day.
    await newDevice();
    expect(await figures()).toEqual(written);
  },
);
