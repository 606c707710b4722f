/*
 * Real sales, returns and voids run on a synced device, and each test compares what the void
 * answers with the cash missing from the drawer and with the customer's balance. The helpers all
 * trade on one shared customer, `ama`, who is created anew before each test, so the order in which
 * a test sells, spends and returns decides what her account holds. Syncs between the steps let the
 * cloud book its own side, after which the same sums must still stand. Later tests remove local
 * rows, change the account behind an open question or let two tills void one sale.
 */
import { beforeEach, expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { nowIso } from '#lib/time.ts';
import { cancelCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import { createCustomer } from '#services/customers/customer-records.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { loadCashDrawer } from '#services/reports/till/cash-drawer.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { wireReturns } from '../../../start/returns.ts';
import { listPaidTwice } from '../money-back/paid-twice.ts';
import { moneyBackInWords, refundInWords } from '../money-back/words.ts';
import { paymentService } from '../payments/payment-service.ts';
import { returnItems } from '../returns/return-items.ts';
import { loadReturnableSale } from '../returns/returned-so-far.ts';
import { previewVoid, voidSaleWithAccount } from './void-with-account.ts';

const { db, cloud, storeId, sync, newDevice, layAside, setOnline } = useSyncedDevice();
const cashierId = DEMO_PEOPLE.abena.id;
let ama: string;

// A new customer each time lets the balances expected below count from nothing.
beforeEach(async () => {
  wireReturns();
  wireAllocations();
  ama = (await createCustomer({ store_id: storeId, name: 'Ama', created_by: cashierId })).id;
});

/** Packs for 95 each. `amount` is what is handed over. */
async function sell(quantity: number, amount: number, more: JsonRecord = {}, method = 'cash'): Promise<string> {
  // The total follows from the quantity, not from `amount`: one pack for 20,000 leaves 10,500
  // over, and `more` has to say where that goes.
  const [saleId, total_cents] = [crypto.randomUUID(), quantity * 9500];
  const line = { product_id: demoProductId('NP-101'), product_name: 'Rice', unit_price_cents: 9500 };
  const cartItems = [{ ...line, quantity, subtotal_cents: total_cents }];
  const sale = { store_id: storeId, cashier_id: cashierId, customer_id: ama, cartItems };
  const metadata = { ...sale, subtotal_cents: total_cents, tax_cents: 0, total_cents, ...more };
  const payment = loosePayment({ saleId, method, amount, currency: 'GHS', metadata });
  // A refused payment fails the test here, so callers can build on the sale whose id they get.
  expect(await paymentService.processPayment(payment)).toMatchObject({ success: true });
  return saleId;
}

/**
 * 20,000 is handed over for a pack of 9,500, and the 10,500 of change becomes store credit, a
 * balance of -10,500.
 */
const keepChange = () => sell(1, 20_000, { changeToCredit: true, newCredit: 10_500 });

/**
 * Two packs cost 19,000, and cash pays whatever the credit does not: spending 10,500 of credit
 * brings 8,500 into the drawer.
 */
const spend = (cents: number) => sell(2, 19_000 - cents, { applyStoreCredit: true, creditApplied: cents });

async function returnOne(saleId: string, refundMethod: string): Promise<void> {
  // `sell` gives out only the sale's id, so the id of its single line is read back. One pack is
  // worth 9,500.
  const items = [{ itemId: (await loadReturnableSale(storeId, saleId))?.items[0]?.id, returnQuantity: 1 }];
  await returnItems({ storeId, saleId, cashierId, items, refundMethod, reason: 'Other' });
}

async function drawer(): Promise<number> {
  // The day is cut from the timestamp in UTC, so the report is asked for in UTC as well.
  const today = nowIso().slice(0, 10);
  return (await loadCashDrawer(storeId, today, today, 'UTC')).totalCents;
}

/**
 * Negative is store credit, positive is what she owes. This is the device's own copy, which can
 * differ from the cloud's until a sync.
 */
const balance = async () => (await getRow('customers', ama))?.credit_balance_cents;

/** What the cashier reads, what leaves the drawer, and what Ama owes afterwards. */
test.each<[string, () => Promise<string>, string, number, number]>([
  [
    'the change kept as credit is still there',
    keepChange,
    'Hand back ₵200.00 in cash. ₵105.00 of store credit is taken back.',
    20_000,
    0,
  ],
  [
    'it is spent',
    async () => {
      // The spent 10,500 has already bought goods, so the void keeps it from the cash: 20,000 -
      // 10,500 = 9,500.
      const saleId = await keepChange();
      await spend(10_500);
      return saleId;
    },
    'Hand back ₵95.00 in cash. ₵105.00 stays in the drawer, for store credit that was spent. The customer then owes nothing.',
    9500,
    0,
  ],
  [
    'some of it is spent',
    async () => {
      // Of 10,500 credit, 5,000 is spent and 5,500 can still be taken back, so 20,000 - 5,000 =
      // 15,000 leaves the drawer.
      const saleId = await keepChange();
      await spend(5000);
      return saleId;
    },
    'Hand back ₵150.00 in cash. ₵50.00 stays in the drawer, for store credit that was spent. ₵55.00 of store credit is taken back. The customer then owes nothing.',
    15_000,
    0,
  ],
  [
    'it has paid for a part of what she owes since',
    async () => {
      // Buying for 19,000 on account uses up the credit: -10,500 + 19,000 = 8,500 owed. Credit
      // that has covered a debt counts as spent, so that debt stays at 8,500 after the void.
      const saleId = await keepChange();
      await sell(2, 19_000, {}, 'on_account');
      return saleId;
    },
    'Hand back ₵95.00 in cash. ₵105.00 stays in the drawer, for store credit that was spent. The customer then owes ₵85.00.',
    9500,
    8500,
  ],
  [
    'one of two came back for store credit, which is spent',
    async () => {
      // The return gave 9,500 as store credit, and spending it leaves just the other half of the
      // 19,000 to hand back.
      const saleId = await sell(2, 19_000);
      await returnOne(saleId, 'store_credit');
      await spend(9500);
      return saleId;
    },
    'Hand back ₵95.00 in cash. ₵95.00 stays in the drawer, for store credit that was spent. The customer then owes nothing.',
    9500,
    0,
  ],
  [
    'the sale had cleared an older debt',
    async () => {
      // The debt has to exist before the sale whose extra 10,500 clears it. The void returns all
      // 20,000, so the debt stands again.
      await recordCreditTransaction(ama, storeId, 10_500, 'debit');
      return sell(1, 20_000, { debtCleared: 10_500 });
    },
    'Hand back ₵200.00 in cash. The customer then owes ₵105.00.',
    20_000,
    10_500,
  ],
  [
    'store credit paid it, and one of two came back',
    async () => {
      // Credit of 19,000 pays the whole sale. The return puts 9,500 back on the account and the
      // void the other 9,500, so the balance ends at -19,000 without cash.
      await recordCreditTransaction(ama, storeId, -19_000, 'payment');
      const saleId = await spend(19_000);
      await returnOne(saleId, 'original');
      return saleId;
    },
    "₵95.00 goes to the customer's store credit. Hand back no cash.",
    0,
    -19_000,
  ],
])('a void says and does what is left to give back: %s', async (_, arrange, words, cash, owed) => {
  const saleId = await arrange();
  await sync();
  const [shown, before] = [await previewVoid(saleId), await drawer()];
  expect(shown && moneyBackInWords(shown, 'GHS')).toBe(words);
  // Handing in the preview makes the void refuse if its own sums differ. `previewVoid` gives null
  // for a sale it does not find, but the parameter takes undefined.
  expect(await voidSaleWithAccount(saleId, shown ?? undefined)).toEqual(shown);
  // Checked before and after the sync: the cloud must arrive at the same sums, and not give
  // anything back a second time.
  expect([before - (await drawer()), await balance()]).toEqual([cash, owed]);
  await sync();
  expect([before - (await drawer()), await balance()]).toEqual([cash, owed]);
  expect(await cloud.row('customers', ama)).toMatchObject({ credit_balance_cents: owed });
  if (cash > 0)
    expect(refundInWords((await getRow('transactions', saleId))!, 'GHS')).toBe(`Given back: ₵${cash / 100}.00 · Cash`);
});

/** As on another till between two parts of a download. */
async function forgetPaymentsOf(saleId: string): Promise<void> {
  const rows = `FROM credit_transactions WHERE transaction_id = '${saleId}'`;
  // The balance is lowered first, because its sum is read from the very rows that are deleted
  // next. There must be at least one: a sum over no rows is NULL, and so would be the balance.
  await db.exec(`UPDATE customers SET credit_balance_cents = credit_balance_cents - (SELECT sum(amount_cents) ${rows})
    WHERE id = '${ama}'; DELETE ${rows}`);
}

/** The cloud tells of the sale first, and of what was given beyond its total once it knows the payments. */
const forgetWhatWasBeyond = (saleId: string) =>
  db.exec(`UPDATE transactions SET metadata = json_remove(metadata, '$.creditDeposit', '$.debtCleared')
    WHERE id = '${saleId}'`);

const KEPT = { changeToCredit: true, newCredit: 10_500 };
const CLEARED = { debtCleared: 10_500 };

// Both the ledger rows and the sale's metadata tell of the 10,500 beyond the total. Each case
// removes one of the two, and the void must find it in the other, counting it once.
test.each([
  ['stayed on the account', 'came ahead of its payments', 0, KEPT, forgetPaymentsOf],
  ['cleared an older debt', 'came ahead of its payments', 10_500, CLEARED, forgetPaymentsOf],
  ['stayed on the account', 'does not tell of it yet', 0, KEPT, forgetWhatWasBeyond],
  ['cleared an older debt', 'does not tell of it yet', 10_500, CLEARED, forgetWhatWasBeyond],
])('what %s is handed back too when a sale is voided that %s', async (_, __, debt, tender, forget) => {
  if (debt > 0) await recordCreditTransaction(ama, storeId, debt, 'debit');
  const saleId = await sell(1, 20_000, tender);
  await sync();
  // Forgotten only after the sync, so the cloud has the whole sale while this device lacks a part.
  await forget(saleId);
  expect(await voidSaleWithAccount(saleId)).toMatchObject({ back: { cash: 20_000 }, keptCents: 0, owesCents: debt });
  await sync();
  expect(await cloud.row('customers', ama)).toMatchObject({ credit_balance_cents: debt });
});

test('a sale that came ahead of its rows on the account comes back for what has paid it, and no credit sale comes back paid', async () => {
  await recordCreditTransaction(ama, storeId, -1000, 'payment');
  // The 9,500 is made up of 8,000 in cash, 1,000 of store credit and 500 still owed.
  const partPaid = { isPartial: true, debtAmount: 500, applyStoreCredit: true, creditApplied: 1000 };
  const [saleId, onAccount] = [await sell(1, 8000, partPaid), await sell(1, 9500, {}, 'on_account')];
  await sync();
  for (const id of [saleId, onAccount]) await forgetPaymentsOf(id);
  const before = await drawer();
  await returnOne(saleId, 'original');
  // Without its row on the account this sale shows no debt here, yet it must not pass for a paid
  // one.
  await expect(returnOne(onAccount, 'original')).rejects.toThrow('Only paid completed sales');
  await sync();
  expect(before - (await drawer())).toBe(8000);
  // From -1,000 the two sales lead to 10,000 owed. The return takes off the 500 of debt and gives
  // back the 1,000 of credit, which leaves 8,500.
  expect(await cloud.row('customers', ama)).toMatchObject({ credit_balance_cents: 9500 - 1000 });
});

test('whoever voids what a colleague has voided meanwhile is told so, and offered no other sum', async () => {
  const saleId = await keepChange();
  const shown = await previewVoid(saleId);
  await voidSaleWithAccount(saleId, shown!);
  // The sums have changed too, but the check for an earlier void comes before they are compared,
  // so no new quote is offered.
  await expect(voidSaleWithAccount(saleId, shown!)).rejects.toThrow('Transaction already voided');
  await expect(returnOne(saleId, 'original')).rejects.toThrow(/void|cancel/i);
});

test('credit that is spent while the question is open is asked about again', async () => {
  const saleId = await keepChange();
  const shown = await previewVoid(saleId);
  await spend(10_500);
  // The error is caught as a value to read its `quote`. Had the void gone through, its answer
  // would have no `quote` and the next check would fail.
  const refusal = await voidSaleWithAccount(saleId, shown!).catch((error) => error);
  expect(refusal.quote).toMatchObject({ keptCents: 10_500, back: { cash: 9500 } });
  expect(await voidSaleWithAccount(saleId, refusal.quote)).toMatchObject({ back: { cash: 9500 } });
});

/** Each till hands back what it knows of. The drawer lacks just that, and the spent credit is paid for once. */
test.each([
  ['both know that the credit is spent', true, true],
  ['only the first to arrive does', true, false],
  ['only the second does', false, true],
])('two tills void one sale: %s', async (_, firstKnows, secondKnows) => {
  const saleId = await keepChange();
  await sync();
  const opening = await drawer();
  // A till that knows spends the credit itself, unless the balance is already zero because the
  // spending was synced beforehand. So each case has exactly one spending.
  const voidHere = async (knows: boolean) => {
    if (knows && (await balance()) !== 0) await spend(10_500);
    return (await voidSaleWithAccount(saleId)).back.cash;
  };
  if (firstKnows && secondKnows) {
    await spend(10_500);
    await sync();
  }
  // The cash part of that one spending, 19,000 - 10,500. It came in after `opening` was read, so
  // it is added before comparing.
  const spentCash = 8500;
  // The second till voids while offline, so its void waits on the device laid aside until the
  // first till's has reached the cloud.
  setOnline(false);
  const second = await voidHere(secondKnows);
  const takeUp = layAside();
  setOnline(true);
  await newDevice('kwabena');
  const first = await voidHere(firstKnows);
  await sync();
  await takeUp();
  await sync();
  const left = opening + spentCash - (await drawer());
  expect([first, second, left]).toEqual([firstKnows ? 9500 : 20_000, secondKnows ? 9500 : 20_000, first + second]);
  expect(await balance()).toBe(0);
  expect((await cloud.row('customers', ama)).credit_balance_cents).toBe(0);
  // Only 9,500 was due. If one till knows, 9,500 + 20,000 = 29,500 goes out and 20,000 is listed
  // as paid twice; if both know, it is 19,000 and 9,500.
  expect(await listPaidTwice(storeId)).toMatchObject([{ saleId, cents: left - 9500 }]);
});

test('a payment whose id somebody has worked out keeps nobody from voiding a sale', async () => {
  const saleId = await sell(1, 9500);
  // A void takes this id for a cancelled order only if the row is an adjustment of the same sale.
  // This one is a payment, so the void goes ahead and the 100 stays in the drawer and on the
  // account.
  await recordCreditTransaction(ama, storeId, -100, 'payment', { id: cancelCreditIdForSale(saleId) });
  await voidSaleWithAccount(saleId);
  expect([await drawer(), await balance()]).toEqual([100, -100]);
});

test('what comes back of a sale on account before anything is paid is no longer owed', async () => {
  const saleId = await sell(3, 28_500, {}, 'on_account');
  await sync();
  expect(await balance()).toBe(28_500);
  // Nothing was paid, so the pack's 9,500 comes off the debt, 28,500 - 9,500 = 19,000, and the
  // drawer is not touched.
  await returnOne(saleId, 'original');
  await sync();
  expect(await balance()).toBe(19_000);
  expect(await cloud.row('customers', ama)).toMatchObject({ credit_balance_cents: 19_000 });
  expect(await drawer()).toBe(0);
});
