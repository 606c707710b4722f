// Every method whose money clears later, on two tills and in the cloud. A new one is tried here by itself.
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { nowIso } from '#lib/time.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import type { JsonRecord } from '#lib/values.ts';
import { countOpenChequesForStore, listStoreCheques } from '#services/customers/cheques/queue.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { buildCollectWrite, type CollectTender } from '#services/customers/collecting/collect-rules.ts';
import { createCustomer } from '#services/customers/customer-records.ts';
import { loadCashDrawer } from '#services/reports/till/cash-drawer.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { wireReturns } from '../../../start/returns.ts';
import { recordCustomerSettlement } from '../allocations/customer-payments.ts';
import { listCustomerDebtLines } from '../allocations/debt-lines.ts';
import { voidSaleWithAccount } from '../cancellation/void-with-account.ts';
import { settleOutstandingSalePayment } from '../fulfillment/settlement.ts';
import { salesService } from '../records/sales-service.ts';
import { returnItems } from '../returns/return-items.ts';
import { paymentService } from './payment-service.ts';

const { cloud, storeId, sync, newDevice, layAside } = useSyncedDevice();
/**
 * Five at 2000 make the 10000 that sell() states as subtotal and total. Change one and the other
 * has to follow, as do the sums expected below.
 */
const LINE = { product_id: demoProductId('NP-101'), product_name: 'Rice', quantity: 5, unit_price_cents: 2000 };
const cashierId = DEMO_PEOPLE.abena.id;
/** What only a cheque asks for. */
const PAPER = { chequeNumber: '001', bankCode: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-04-05' };

/**
 * Rings up one sale of 10000 without tax and answers its id. The default `more` suits on_account,
 * which needs no cheque details.
 */
async function sell(customer_id: string, method: string, more: JsonRecord = {}): Promise<string> {
  const saleId = crypto.randomUUID();
  const sale = {
    store_id: storeId,
    cashier_id: cashierId,
    customer_id,
    cartItems: [{ ...LINE, subtotal_cents: 10000 }],
  };
  const metadata = { ...sale, subtotal_cents: 10000, tax_cents: 0, total_cents: 10000, ...more };
  const request = loosePayment({ saleId, method, amount: 10000, currency: 'GHS', metadata });
  expect(await paymentService.processPayment(request)).toMatchObject({ success: true });
  return saleId;
}

// Runs once for each method word. Three sales and two collections are made, then cleared, bounced,
// voided and returned in turn, and after each step the debt is compared on the device and in the
// cloud.
test.each(CLEARS_LATER.words)('%s is owed until it has cleared, and never lies in the drawer', async (method) => {
  wireReturns();
  wireAllocations();
  const today = nowIso().slice(0, 10);
  // The dates passed are the UTC day taken from nowIso, with 'UTC' as the zone, so both name the
  // same day.
  const drawer = async () => (await loadCashDrawer(storeId, today, today, 'UTC')).totalCents;
  // Taken before anything is sold. Later checks compare with these figures, so cash or cheques
  // already in the store don't disturb them.
  const [morning, open] = [await drawer(), await countOpenChequesForStore(storeId)];
  const { id: customerId } = await createCustomer({ store_id: storeId, name: 'Ama', created_by: cashierId });
  // Turns an amount into the payment type and cheque details for a collection, with PAPER given
  // for every method under test.
  const write = (amountCents: number) =>
    buildCollectWrite({ ...PAPER, tender: method as CollectTender, amountCents, chequeEnabled: true });
  // Syncs first, so the local and the cloud balance are read after the device's own writes have
  // had their chance to travel. Cash is given as the change since the morning.
  const standing = async () => {
    await sync();
    const { credit_balance_cents: till } = (await getRow('customers', customerId)) ?? {};
    const { credit_balance_cents: inCloud } = await cloud.row('customers', customerId);
    const { dueCents, awaitingCents } = await listCustomerDebtLines(storeId, customerId);
    return { till, inCloud, dueCents, awaitingCents, cash: (await drawer()) - morning };
  };
  // The expected standing. Both balances must agree, a credit balance shows as nothing due, and
  // cash stays at 0 throughout, since none of this money reaches the drawer.
  const owing = (cents: number, awaitingCents: number) => ({
    till: cents,
    inCloud: cents,
    dueCents: Math.max(0, cents),
    awaitingCents,
    cash: 0,
  });

  const sold = await sell(customerId, method, { chequeDetails: PAPER });
  const voided = await sell(customerId, method, { chequeDetails: PAPER });
  // This sale starts with no payment at all. It exists so that money can be collected against it
  // in two ways: as a customer settlement and on the sale itself.
  const onAccount = await sell(customerId, 'on_account');
  const { type, chequeDetails } = write(6000);
  const collected = { type, chequeDetails, amountCents: 6000, lines: [{ saleId: onAccount, amountCents: 6000 }] };
  await recordCustomerSettlement({ customerId, storeId, idempotencyKey: 'once', money: collected });
  const settled = write(1000);
  await settleOutstandingSalePayment({
    saleId: onAccount,
    storeId,
    amountCents: 1000,
    collectType: settled.type,
    chequeDetails: settled.chequeDetails ?? undefined,
  });
  // Three sales of 10000 are owed in full. Awaiting are the two sale payments and the two
  // collections: 10000 + 10000 + 6000 + 1000 = 27000.
  expect(await standing()).toEqual(owing(30000, 27000));

  // The steps between here and takeUp() run after a new device has been opened, which must arrive
  // at the same figures from synced data.
  const takeUp = layAside();
  await newDevice('kwabena');
  expect(await standing()).toEqual(owing(30000, 27000));
  // Four payments are open: one for each of the two sales paid by this method, and one for each
  // collection. The on_account sale adds none.
  expect(await countOpenChequesForStore(storeId)).toBe(open + 4);
  const taken = (await listStoreCheques(storeId)).filter((row) => row.customerId === customerId);
  // Two payments are of 10000, so those need the sale id to tell them apart. The collections carry
  // no sale and are found by amount alone. An empty id stands for no match.
  const idOf = (cents: number, saleId: string | null = null) =>
    taken.find((row) => row.amountCents === cents && row.transactionId === saleId)?.id ?? '';

  // Clearing goes through 'deposited' first. The pair covers both kinds, a payment made with the
  // sale and one collected afterwards.
  for (const id of [idOf(10000, sold), idOf(1000)]) {
    await updateChequeStatus(id, 'deposited');
    await updateChequeStatus(id, 'cleared');
  }
  // What cleared comes off both figures: 30000 - 11000 = 19000 owed, and 27000 - 11000 = 16000
  // awaited.
  expect(await standing()).toEqual(owing(19000, 16000));
  await updateChequeStatus(idOf(6000), 'bounced');
  // A bounced payment had not lowered the debt, so 19000 stays owed. Only the awaited sum falls,
  // by 6000.
  expect(await standing()).toEqual(owing(19000, 10000));

  await voidSaleWithAccount(voided);
  // Voiding takes away the sale's 10000 of debt together with its uncleared payment, so nothing is
  // awaited any more.
  expect(await standing()).toEqual(owing(9000, 0));
  const items = (await salesService.getSaleDetail(storeId, sold))?.items ?? [];
  const back = { storeId, saleId: sold, cashierId, refundMethod: 'original', reason: 'Other' } as const;
  await returnItems({ ...back, items: items.map(({ id }) => ({ itemId: id, returnQuantity: 5 })) });
  // The returned sale had been paid by a cleared 10000, so the return goes to the account: 9000 -
  // 10000 leaves the customer 1000 in credit.
  expect(await standing()).toEqual(owing(-1000, 0));
  expect(await countOpenChequesForStore(storeId)).toBe(open);

  await takeUp();
  // The earlier device is asked last, and has to reach the same end from steps that were taken
  // elsewhere.
  expect(await standing()).toEqual(owing(-1000, 0));
});
