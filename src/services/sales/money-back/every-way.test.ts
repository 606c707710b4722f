/*
 * These tests pay for the same order of 100.00 in many ways, undo it by several roads, and check
 * that the customer gets back what was brought and no more. ORDERS says how an order is paid and
 * what each road should give back; ROADS carries the undoing out and answers with the amounts by
 * way. Those amounts are then held against the cash drawer, the customer's account, the refunds
 * through the provider and the words shown to the cashier. The later tests let two tills act on
 * one sale without hearing of each other, by laying one device aside, acting on another and
 * syncing both in a chosen order. A balance above zero is what the customer owes, and one below
 * zero is store credit.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { getRow } from '#db/rows.ts';
import { nowIso } from '#lib/time.ts';
import { type MoneyBack, moneyBack } from '#lib/trade/money/money-back.ts';
import { BY_PROVIDER } from '#lib/trade/money/payment-methods.ts';
import { refundedCents } from '#lib/trade/money/refunds.ts';
import { asRecord, type JsonRecord, sumBy } from '#lib/values.ts';
import * as alerts from '#platform/alerts.ts';
import { getCreditTypeLabel } from '#services/customers/account/ledger-view.ts';
import { listStoreCheques, withChequesToGiveBack } from '#services/customers/cheques/queue.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { createCustomer } from '#services/customers/customer-records.ts';
import { getCreditHistory, recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { canPayOutPosEscrowRow } from '#services/marketplace/payouts/hold-rules.ts';
import { loadEscrowLog, loadSaleHolds } from '#services/marketplace/payouts/sale-holds.ts';
import { loadCashDrawer } from '#services/reports/till/cash-drawer.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { wireReturns } from '../../../start/returns.ts';
import { loadRepBookingEditContext, saveRepBookingEdit } from '../booking-edit/booking-service.ts';
import { cancelUnpaidOrder, loadOrderCancelMoneyPreview } from '../cancellation/cancel-order.ts';
import { previewVoid, voidSaleWithAccount } from '../cancellation/void-with-account.ts';
import { loadDeskOrder } from '../fulfillment/orders/order-desk.ts';
import { settleOutstandingSalePayment } from '../fulfillment/settlement.ts';
import { writeSaleTransition } from '../fulfillment/stages/transition.ts';
import { commitShortPick } from '../fulfillment/stock/short-pick.ts';
import { loadFulfilmentTicket } from '../fulfillment/tickets/load-tickets.ts';
import { initiateDirectReceive, verifyMomoRegistration } from '../payments/online/direct-receive.ts';
import {
  payoutPosEscrow,
  previewPayoutPosEscrowBatch,
  reconcileEscrowPayoutBatches,
} from '../payments/online/escrow.ts';
import { paymentService } from '../payments/payment-service.ts';
import { salesService } from '../records/sales-service.ts';
import { returnItems } from '../returns/return-items.ts';
import { endPaidTwice, listPaidTwice } from './paid-twice.ts';
import { readSaleMoney } from './read-sale-money.ts';
import { decideWaitingRefund, listWaitingRefunds } from './waiting-refunds.ts';
import { moneyBackInWords, refundInWords } from './words.ts';

const { db, cloud, storeId, sync, newDevice, layAside, setOnline } = useSyncedDevice();
const RICE = demoProductId('NP-101');
const cashierId = DEMO_PEOPLE.abena.id;
const chequeDetails = { chequeNumber: '001', bankCode: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-04-05' };

beforeEach(async () => {
  wireReturns();
  wireAllocations();
  await cloud.configure({ wallet_outcomes: true });
});

/** Five for 100, booked for delivery. */
const LINE = { product_id: RICE, product_name: 'Rice', quantity: 5, unit_price_cents: 2000, subtotal_cents: 10000 };

/**
 * The order comes to 10000 whatever the amount is, so a smaller amount leaves the rest owed or
 * covered by credit, and a larger one has to be explained in `more`. Since `more` is spread last,
 * it can also replace the fields before it.
 */
async function sell(customer_id: string, method: string, amount: number, more: JsonRecord = {}): Promise<string> {
  const saleId = crypto.randomUUID();
  const order = { store_id: storeId, cashier_id: cashierId, customer_id, fulfillmentMode: 'deliver_later' };
  // A card tender needs a charge that the cloud has approved, for the same method and amount,
  // before the sale refers to it. Without recordTenderRemainder no reference is sent.
  const payment_ref = more.recordTenderRemainder ? await cloud.approveCharge(method, amount) : undefined;
  const sums = { subtotal_cents: 10000, tax_cents: 0, total_cents: 10000 };
  const metadata = { ...order, cartItems: [LINE], ...sums, payment_ref, ...more };
  const request = loosePayment({ saleId, method, amount, currency: 'GHS', metadata });
  expect(await paymentService.processPayment(request)).toMatchObject({ success: true });
  return saleId;
}

/**
 * With a saleId this pays an order that exists already; without one it sells the goods in the same
 * step. The sync before it lets the cloud know of the order or credit it builds on, and the one
 * after it brings the payment to the till.
 */
async function payByWallet(amountCents: number, about: { saleId?: string; customerId?: string; creditCents?: number }) {
  await sync();
  const items = about.saleId ? undefined : [LINE as never];
  const wallet = { phone: '0244000001', channel: 'mtn', amountCents, storeId, ...about, items };
  const { registrationProof } = await verifyMomoRegistration(wallet);
  // Credit is part of the price but not of the wallet charge: 7000 by wallet and 3000 of credit
  // make a sale of 10000.
  const saleTotalCents = amountCents + (about.creditCents ?? 0);
  const terms = { subtotalCents: saleTotalCents, saleTotalCents, fulfillmentMode: 'deliver_later' };
  const paid = await initiateDirectReceive({ ...wallet, ...terms, registrationProof });
  expect(paid).toMatchObject({ status: 'completed' });
  await sync();
  return paid.transactionId ?? '';
}

/**
 * The sign is turned because a payment lowers the balance: giving 3000 to a new customer leaves
 * -3000, which is store credit.
 */
const giveCredit = (customerId: string, cents: number) =>
  recordCreditTransaction(customerId, storeId, -cents, 'payment');

const CREDIT = { applyStoreCredit: true };

/**
 * Return takes back all five items, worth 100, and part takes two, worth 40. Short packs three of
 * five and edit cuts the booking to three, so these undo 40 as well. A road that is left out is
 * skipped for that way of paying.
 */
interface Row {
  pay(customerId: string): Promise<string>;
  /** What goes back, by way. Left out where the road is closed: unpaid goods are voided, a held payment is refunded. */
  return?: string;
  part?: string;
  void: string;
  cancel?: string;
  short: string;
  edit: string;
}

/**
 * The expected text has to match what `listed` writes: amounts in whole cedis, ways without money
 * left out, and the rest in the order of WAYS. In this table cancel and edit give nothing in cash:
 * what was paid becomes store credit.
 */
const ORDERS: Record<string, Row> = {
  cash: {
    pay: (id) => sell(id, 'cash', 10000),
    return: 'cash 100',
    part: 'cash 40',
    void: 'cash 100',
    cancel: 'store_credit 100',
    short: 'cash 40',
    edit: 'store_credit 40',
  },
  'cash, with change kept as credit': {
    // Of the 120 handed over, 100 pays for the goods and 20 is kept as credit. A void undoes the
    // whole payment, so it hands back 120 and the 20 of credit goes; a return concerns the goods
    // and gives 100.
    pay: (id) => sell(id, 'cash', 12000, { changeToCredit: true, newCredit: 2000 }),
    return: 'cash 100',
    part: 'cash 40',
    void: 'cash 120',
    cancel: 'store_credit 100',
    short: 'cash 40',
    edit: 'store_credit 40',
  },
  'cash, with an older debt cleared': {
    // The 408 in cash covers this order and an older debt of 308. A void hands back all 408 and
    // the old debt stands again, while a return gives back the 100 for the goods and leaves the
    // debt cleared.
    async pay(id) {
      await recordCreditTransaction(id, storeId, 30800, 'debit');
      return sell(id, 'cash', 40800, { debtCleared: 30800 });
    },
    return: 'cash 100',
    part: 'cash 40',
    void: 'cash 408',
    cancel: 'store_credit 100',
    short: 'cash 40',
    edit: 'store_credit 40',
  },
  'part cash, part owed': {
    // What is owed goes first: 40 of returned goods cancel the 30 still owed, and only the other
    // 10 are handed back in cash.
    pay: (id) => sell(id, 'cash', 7000),
    return: 'owed 30, cash 70',
    part: 'owed 30, cash 10',
    void: 'owed 30, cash 70',
    cancel: 'owed 30, store_credit 70',
    short: 'owed 30, cash 10',
    edit: 'owed 30, store_credit 10',
  },
  'part cash, the rest since': {
    // The 30 that were paid later are an account payment. A void or short pick turns them into
    // store credit, and does so before any cash goes back, whereas a return of the goods gives the
    // full sum in cash.
    async pay(id) {
      const saleId = await sell(id, 'cash', 7000);
      await settleOutstandingSalePayment({ saleId, storeId });
      return saleId;
    },
    return: 'cash 100',
    part: 'cash 40',
    void: 'store_credit 30, cash 70',
    cancel: 'store_credit 100',
    short: 'store_credit 30, cash 10',
    edit: 'store_credit 40',
  },
  'store credit': {
    async pay(id) {
      await giveCredit(id, 10000);
      return sell(id, 'cash', 0, { ...CREDIT, creditApplied: 10000 });
    },
    return: 'store_credit 100',
    part: 'store_credit 40',
    void: 'store_credit 100',
    cancel: 'store_credit 100',
    short: 'store_credit 40',
    edit: 'store_credit 40',
  },
  'store credit and cash': {
    // Store credit is restored before cash is handed out, so 40 of returned goods give 30 of
    // credit and 10 in cash.
    async pay(id) {
      await giveCredit(id, 3000);
      return sell(id, 'cash', 7000, { ...CREDIT, creditApplied: 3000 });
    },
    return: 'store_credit 30, cash 70',
    part: 'store_credit 30, cash 10',
    void: 'store_credit 30, cash 70',
    cancel: 'store_credit 100',
    short: 'store_credit 30, cash 10',
    edit: 'store_credit 40',
  },
  card: {
    pay: (id) => sell(id, 'card', 10000, { recordTenderRemainder: true }),
    return: 'card 100',
    part: 'card 40',
    void: 'card 100',
    cancel: 'store_credit 100',
    short: 'card 40',
    edit: 'store_credit 40',
  },
  'store credit and card': {
    async pay(id) {
      await giveCredit(id, 3000);
      return sell(id, 'card', 7000, { ...CREDIT, creditApplied: 3000, recordTenderRemainder: true });
    },
    return: 'store_credit 30, card 70',
    part: 'store_credit 30, card 10',
    void: 'store_credit 30, card 70',
    cancel: 'store_credit 100',
    short: 'store_credit 30, card 10',
    edit: 'store_credit 40',
  },
  wallet: {
    pay: (customerId) => payByWallet(10000, { customerId }),
    return: 'mobile_money 100',
    part: 'mobile_money 40',
    void: 'mobile_money 100',
    short: 'mobile_money 40',
    edit: 'store_credit 40',
  },
  'store credit and wallet': {
    async pay(customerId) {
      await giveCredit(customerId, 3000);
      return payByWallet(7000, { customerId, creditCents: 3000 });
    },
    return: 'store_credit 30, mobile_money 70',
    part: 'store_credit 30, mobile_money 10',
    void: 'store_credit 30, mobile_money 70',
    short: 'store_credit 30, mobile_money 10',
    edit: 'store_credit 40',
  },
  cheque: {
    // An uncleared cheque has brought no money yet. Undoing the sale lifts the debt of 100 and
    // gives the paper back, so both are named although only the debt counts as value. When the
    // goods are cut by two, the debt falls by 40 and the cheque is not given back.
    pay: (id) => sell(id, 'cheque', 10000, { chequeDetails }),
    void: 'owed 100, cheque 100',
    cancel: 'owed 100, cheque 100',
    short: 'owed 40',
    edit: 'owed 40',
  },
  'a cheque that has cleared': {
    // The cheque is taken through deposited to cleared, after which it counts as paid. From then
    // on what goes back is store credit, and neither the paper nor cash.
    async pay(id) {
      const saleId = await sell(id, 'cheque', 10000, { chequeDetails });
      const sql = "SELECT id FROM credit_transactions WHERE transaction_id = ? AND type = 'cheque'";
      const cheque = await db.first<{ id: string }>(sql, [saleId]);
      for (const status of ['deposited', 'cleared'] as const) await updateChequeStatus(cheque?.id ?? '', status);
      return saleId;
    },
    return: 'store_credit 100',
    part: 'store_credit 40',
    void: 'store_credit 100',
    cancel: 'store_credit 100',
    short: 'store_credit 40',
    edit: 'store_credit 40',
  },
  'on account': {
    pay: (id) => sell(id, 'on_account', 10000),
    void: 'owed 100',
    cancel: 'owed 100',
    short: 'owed 40',
    edit: 'owed 40',
  },
  'on account, paid since in cash': {
    async pay(id) {
      const saleId = await sell(id, 'on_account', 10000);
      await settleOutstandingSalePayment({ saleId, storeId });
      return saleId;
    },
    return: 'cash 100',
    part: 'cash 40',
    void: 'store_credit 100',
    cancel: 'store_credit 100',
    short: 'store_credit 40',
    edit: 'store_credit 40',
  },
  'on account, covered by a deposit': {
    // The order leaves the account at 10000 and the deposit brings it to 0. No payment names this
    // sale, yet it counts as paid, and it is the deposit that comes back as credit.
    async pay(id) {
      const saleId = await sell(id, 'on_account', 10000);
      await giveCredit(id, 10000);
      return saleId;
    },
    return: 'store_credit 100',
    part: 'store_credit 40',
    void: 'store_credit 100',
    cancel: 'store_credit 100',
    short: 'store_credit 40',
    edit: 'store_credit 40',
  },
  'on delivery': {
    pay: (id) => sell(id, 'cod', 10000),
    void: 'owed 100',
    cancel: 'owed 100',
    short: 'owed 40',
    edit: 'owed 40',
  },
  'on delivery, covered by a deposit in part, the rest since': {
    // The deposit of 30 already covers a part, so settling must ask for 7000 and not for 10000. A
    // return tells the two parts apart and gives 30 of credit and 70 in cash; a void gives the
    // whole 100 as credit.
    async pay(id) {
      const saleId = await sell(id, 'cod', 10000);
      await giveCredit(id, 3000);
      expect(await settleOutstandingSalePayment({ saleId, storeId })).toMatchObject({ amountCents: 7000 });
      return saleId;
    },
    return: 'store_credit 30, cash 70',
    part: 'store_credit 30, cash 10',
    void: 'store_credit 100',
    cancel: 'store_credit 100',
    short: 'store_credit 40',
    edit: 'store_credit 40',
  },
  'on delivery, paid by wallet': {
    // The wallet payment comes after the booking here. A return or void still sends it back to the
    // wallet, but a short pick gives store credit, unlike an order that was paid by wallet from
    // the start.
    async pay(id) {
      const saleId = await sell(id, 'cod', 10000);
      await payByWallet(10000, { saleId });
      return saleId;
    },
    return: 'mobile_money 100',
    part: 'mobile_money 40',
    void: 'mobile_money 100',
    short: 'store_credit 40',
    edit: 'store_credit 40',
  },
};

const WAYS = ['owed', 'store_credit', 'cash', 'card', 'mobile_money', 'cheque'] as const;

/**
 * A way with nothing in it is dropped and cents become whole units, so 3000 owed and 7000 in cash
 * read "owed 30, cash 70".
 */
const listed = (back: MoneyBack): string =>
  WAYS.flatMap((way) => (back[way] > 0 ? `${way} ${back[way] / 100}` : [])).join(', ');

const lineOf = async (saleId: string) => (await salesService.getSaleDetail(storeId, saleId))?.items[0]?.id ?? '';

/**
 * The order is marked delivered first, so that the return concerns goods the customer has. The
 * answer is what returnItems says it gave back, not a figure worked out here.
 */
async function takeBack(saleId: string, returnQuantity: number): Promise<MoneyBack> {
  await writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'delivered', push: { kind: 'outbox' } });
  const items = [{ itemId: await lineOf(saleId), returnQuantity }];
  return (await returnItems({ storeId, saleId, cashierId, items, refundMethod: 'original', reason: 'Other' })).back;
}

/**
 * The quantity is what was found, not what is missing: 3 of 5 leaves two missing, worth 4000. The
 * quote must hold a refund, so this is for picks that do fall short.
 */
async function packOnly(fulfilledSelectedQuantity: number, saleId: string): Promise<MoneyBack> {
  const lines = [{ itemId: await lineOf(saleId), fulfilledSelectedQuantity }];
  const pick = { saleId, storeId, actorId: cashierId, lines, isMarketplace: false, online: true };
  return (await commitShortPick(pick)).quote.refund!.back;
}

const ROADS = {
  return: (saleId) => takeBack(saleId, 5),
  part: (saleId) => takeBack(saleId, 2),
  async void(saleId) {
    // The preview has to be read before the void changes the sale. Comparing the two keeps what
    // the cashier is promised equal to what is then done.
    const promised = await previewVoid(saleId);
    const { back } = await voidSaleWithAccount(saleId);
    expect(promised?.back).toEqual(back);
    return back;
  },
  async cancel(saleId) {
    // This road reports the amounts of the preview, which is read while the order still stands. It
    // names no cash or provider refund, so those are given as 0, and the main test then checks
    // that the drawer and the provider indeed moved nothing.
    const money = await loadOrderCancelMoneyPreview(saleId);
    await cancelUnpaidOrder({ saleId, storeId, reason: 'Moved away', marketplace: false, online: true });
    const { owedClearedCents: owed = 0, storeCreditCents: store_credit = 0, chequeCents: cheque = 0 } = money ?? {};
    return { owed, store_credit, cheque, cash: 0, card: 0, mobile_money: 0 };
  },
  short: (saleId) => packOnly(3, saleId),
  async edit(saleId) {
    // The money is read before the edit, because moneyBack splits the amount over what had been
    // brought by then. Going from five items to three takes 4000 off the order.
    const money = await readSaleMoney(saleId);
    const { items } = await loadRepBookingEditContext(storeId, saleId);
    const cut = { storeId, orderId: saleId, booked: items, items: [{ id: items[0]!.id, quantity: 3 }] };
    const saved = await saveRepBookingEdit({ ...cut, customerConfirmed: true });
    return moneyBack(money, 'edit', saved.to_store_credit_cents);
  },
} satisfies Record<string, (saleId: string) => Promise<MoneyBack>>;

/**
 * This is the total for the whole day in UTC, with everything the test did earlier. It is
 * therefore compared as a difference between two readings.
 */
async function drawer(): Promise<number> {
  const today = nowIso().slice(0, 10);
  return (await loadCashDrawer(storeId, today, today, 'UTC')).totalCents;
}

/** What the cloud has sent back through the provider. */
async function sentBack(saleId: string): Promise<number> {
  // A void keeps its refund inside the metadata of the sale itself, while a return has a
  // transaction of its own that refers to the sale. The void is wrapped to look like such a
  // transaction, so that one sum covers both.
  const voided = asRecord(asRecord((await cloud.row('transactions', saleId)).metadata).void);
  const refunds = [{ metadata: voided }, ...(await cloud.rows('transactions', { payment_ref: saleId }))];
  return sumBy(refunds, (refund) => refundedCents(refund, BY_PROVIDER));
}

test.each(Object.keys(ROADS) as (keyof typeof ROADS)[])(
  '%s: each tender gets back what it brought, on the till and in the cloud',
  async (road) => {
    // Two of five items at 2000 make 4000; the other roads undo the full 10000.
    const undone = ['part', 'short', 'edit'].includes(road) ? 4000 : 10000;
    const orders = [];
    for (const [name, row] of Object.entries(ORDERS)) {
      const expected = row[road];
      if (!expected) continue;
      const customer = await createCustomer({ store_id: storeId, name, created_by: cashierId });
      // Every order is paid before the first one is undone, and a single sync then brings them to
      // the cloud. Each has a customer of its own, so the balances do not mix.
      orders.push({ name, expected, customerId: customer.id, saleId: await row.pay(customer.id) });
    }
    await sync();
    const named: Record<string, string> = {};
    const moved: Record<string, number> = {};
    for (const { name, customerId, saleId } of orders) {
      // Both readings have to be taken before the road is walked, as the changes are worked out
      // from them.
      const owedBefore = (await cloud.row('customers', customerId)).credit_balance_cents;
      const drawerBefore = await drawer();
      const back = await ROADS[road](saleId);
      named[name] = listed(back);
      await sync();
      const account = (await cloud.row('customers', customerId)).credit_balance_cents;
      expect((await getRow('customers', customerId))?.credit_balance_cents, `${name}: the till's account`).toBe(
        account,
      );
      const cash = drawerBefore - (await drawer());
      expect(cash, `${name}: cash`).toBe(back.cash);
      expect(await sentBack(saleId), `${name}: provider`).toBe(back.card + back.mobile_money);
      // Value can reach the customer as cash, through the provider or as a better balance, and
      // together these must equal the goods undone. For the order with 70 paid and 30 owed, a
      // return gives 7000 + 0 + 3000 - 0 = 10000. A cheque handed back adds nothing, since the
      // paper carried no money yet.
      moved[name] = cash + (await sentBack(saleId)) + owedBefore - account;
      if (back.cash > 0)
        expect(moneyBackInWords({ back }, 'GHS')).toContain(`Hand back ₵${back.cash / 100}.00 in cash.`);
      else if (back.card + back.mobile_money + back.store_credit > 0)
        expect(moneyBackInWords({ back }, 'GHS')).toContain('Hand back no cash.');
    }
    expect(named).toEqual(Object.fromEntries(orders.map(({ name, expected }) => [name, expected])));
    expect(moved).toEqual(Object.fromEntries(orders.map(({ name }) => [name, undone])));
  },
);

test.each([
  ['return', 'store_credit'],
  ['void', 'store_credit'],
  ['return', 'cash'],
  ['void', 'cash'],
] as const)(
  'a wallet payment that was paid out already is refunded in cash after a %s; a second refund, by %s, is noticed',
  async (road, second) => {
    const told = vi.spyOn(alerts, 'showInfo').mockReset();
    const customer = await createCustomer({ store_id: storeId, name: 'Kofi', created_by: cashierId });
    const saleId = await payByWallet(10000, { customerId: customer.id });
    await payoutPosEscrow(saleId, storeId);
    // The words are not passed on; the loop simply reconciles twice, which the payout needs to get
    // through to paid.
    for (const _ of ['processing', 'paid']) await reconcileEscrowPayoutBatches(storeId);
    // This till has not heard of the payout.
    const morning = await drawer();
    // The till still promises the wallet, because it does not know that the money has left. After
    // the sync nothing was sent back by the provider, and the refund waits for somebody to decide
    // how it is given.
    expect(listed(await ROADS[road](saleId))).toBe('mobile_money 100');
    await sync();
    const [waiting] = await listWaitingRefunds(storeId);
    expect(waiting).toMatchObject({ saleId, cents: 10000, customerName: 'Kofi', hasAccount: true });
    expect(await sentBack(saleId)).toBe(0);

    const takeUp = layAside();
    await newDevice('kwabena');
    const decidedAfter = nowIso();
    await decideWaitingRefund(storeId, waiting!.id, 'cash');
    const [sent] = await db.all<{ at: string }>('SELECT client_timestamp AS at FROM sync_queue ORDER BY 1 DESC');
    // ISO times compare correctly as text. The newest queued change must carry the time of the
    // decision or a later one, not an earlier time taken from the refund it is about.
    expect(sent!.at >= decidedAfter).toBe(true);
    await sync();
    expect((await drawer()) - morning).toBe(-10000);
    await takeUp();
    // This till was laid aside before the other one decided, so it still sees the refund as
    // waiting and gives it a second time.
    await decideWaitingRefund(storeId, waiting!.id, second);
    await sync();
    expect(await listWaitingRefunds(storeId)).toEqual([]);
    const fate = second === 'cash' ? '₵100.00 went back twice' : 'store credit given here was taken back';
    expect(told.mock.calls).toEqual([
      [expect.stringContaining('refunded at another till too'), expect.stringContaining(fate), expect.anything()],
    ]);
    expect(await getRow('customers', customer.id)).toMatchObject({ credit_balance_cents: 0 });

    // Both devices have the case, with its amount, until somebody closes it.
    const isTwice = second === 'cash';
    const open = { saleId, cents: 10000, customerName: 'Kofi', closed: null };
    // Each round ends on a new device, so the second look reads what came down from the cloud and
    // not what the first device had kept.
    const onBoth = async (seen: object[], drawerCents: number) => {
      for (const _ of [1, 2]) {
        expect(await listPaidTwice(storeId)).toMatchObject(seen);
        expect((await drawer()) - morning).toBe(drawerCents);
        await newDevice('kwabena');
      }
    };
    // Cash that went out twice cannot be called back, so the drawer is down by 20000 and a case
    // stays open. Store credit can be withdrawn, so there the drawer is down by 10000 and no case
    // is needed.
    await onBoth(isTwice ? [open] : [], isTwice ? -20000 : -10000);
    // When the customer brings the second 10000 back, the drawer is down by the one rightful
    // refund again. A closed case cannot be closed a second time in another way.
    for (const paid of await listPaidTwice(storeId)) {
      await endPaidTwice(paid, 'came_back');
      await expect(endPaidTwice(paid, 'written_off')).rejects.toThrow('closed this case already');
      await sync();
    }
    await onBoth(isTwice ? [{ ...open, closed: { how: 'came_back' } }] : [], -10000);
  },
);

test.each([1, 2])('spent store credit is kept back from a refund that %i people decide in cash', async (people) => {
  const customer = await createCustomer({ store_id: storeId, name: 'Esi', created_by: cashierId });
  const saleId = await payByWallet(10000, { customerId: customer.id });
  await payoutPosEscrow(saleId, storeId);
  for (const _ of ['processing', 'paid']) await reconcileEscrowPayoutBatches(storeId);
  const decide = async (way: 'cash' | 'store_credit') => {
    const [waiting] = await listWaitingRefunds(storeId);
    await decideWaitingRefund(storeId, waiting!.id, way, waiting);
    await sync();
    return waiting;
  };
  // Two of five come back as store credit, which she spends.
  await ROADS.part(saleId);
  await sync();
  await decide('store_credit');
  // The 4000 of credit are used up here together with 6000 in cash. The drawer is read after this
  // sale, so that its cash does not count against the refund.
  await sell(customer.id, 'cash', 6000, { ...CREDIT, creditApplied: 4000 });
  const before = await drawer();
  await ROADS.void(saleId);
  await sync();
  if (people === 2) {
    const takeUp = layAside();
    await newDevice('kwabena');
    await decide('cash');
    await takeUp();
  }
  // The void leaves 10000 to give back, but 4000 of that had come as credit and is spent. That
  // part is kept, so 6000 goes out in cash for each person who decides. The account must end at 0,
  // however many decided.
  expect(await decide('cash')).toMatchObject({ cents: 10000, keptCents: 4000, debtCents: 4000 });
  expect(before - (await drawer())).toBe(people * 6000);
  expect(await getRow('customers', customer.id)).toMatchObject({ credit_balance_cents: 0 });
  expect(await cloud.row('customers', customer.id)).toMatchObject({ credit_balance_cents: 0 });
  await newDevice();
  expect(refundInWords((await getRow('transactions', saleId))!, 'GHS')).toBe('Given back: ₵60.00 · Cash');
});

test.each(['return', 'void'] as const)('store credit that two people give for one %s counts once', async (road) => {
  const told = vi.spyOn(alerts, 'showInfo').mockReset();
  const customer = await createCustomer({ store_id: storeId, name: 'Kofi', created_by: cashierId });
  const saleId = await payByWallet(10000, { customerId: customer.id });
  await payoutPosEscrow(saleId, storeId);
  for (const _ of ['processing', 'paid']) await reconcileEscrowPayoutBatches(storeId);
  await ROADS[road](saleId);
  await sync();
  const [waiting] = await listWaitingRefunds(storeId);
  const takeUp = layAside();
  await newDevice('kwabena');
  await decideWaitingRefund(storeId, waiting!.id, 'store_credit');
  await sync();
  await takeUp();
  // The second till has not heard of the first decision. Both gave the same thing, so the balance
  // is -10000 and not -20000, and since nothing was lost nobody is told.
  await decideWaitingRefund(storeId, waiting!.id, 'store_credit');
  await sync();
  expect(told).not.toHaveBeenCalled();
  expect(await getRow('customers', customer.id)).toMatchObject({ credit_balance_cents: -10000 });
  expect(await cloud.row('customers', customer.id)).toMatchObject({ credit_balance_cents: -10000 });
});

test.each([
  ['return', 'cash 100', 0],
  ['void', 'store_credit 100', -10000],
] as const)('a payment of which only the news has come yet goes back after a %s', async (road, expected, account) => {
  const customer = await createCustomer({ store_id: storeId, name: 'Ama', created_by: cashierId });
  const saleId = await sell(customer.id, 'on_account', 10000);
  await settleOutstandingSalePayment({ saleId, storeId });
  await sync();
  // This leaves the till with the sale marked as paid but without the rows that say by what. The
  // refund then has to be worked out from the sale alone, and the payment must not be taken for a
  // debt.
  await db.exec("DELETE FROM payment_allocations; DELETE FROM credit_transactions WHERE type <> 'debit'");
  expect(listed(await ROADS[road](saleId))).toBe(expected);
  await sync();
  expect((await cloud.row('customers', customer.id)).credit_balance_cents).toBe(account);
});

/**
 * Cash of 4000 and a cheque for 6000 make up the order. A return gives each back in its own form,
 * so the words name two amounts.
 */
const CASH_FIRST = { splitCashReceivedCents: 4000, amountReceived: 4000, isPartial: true };

test.each([
  ['void', 10000, {}, 'Give the cheque for ₵100.00 back.'],
  ['return', 6000, CASH_FIRST, 'Hand back ₵40.00 in cash. Give the cheque for ₵60.00 back.'],
] as const)(
  'the cheque of a sale that was undone by a %s is to be given back, not taken to the bank',
  async (road, amount, split, words) => {
    const customer = await createCustomer({ store_id: storeId, name: 'Esi', created_by: cashierId });
    const saleId = await sell(customer.id, 'cheque', amount, { chequeDetails, ...split });
    const back = await ROADS[road](saleId);
    expect(moneyBackInWords({ back }, 'GHS')).toContain(words);
    const cheque = (await listStoreCheques(storeId)).find(({ transactionId }) => transactionId === saleId);
    expect(cheque).toMatchObject({ status: 'to_give_back' });
    const account = await withChequesToGiveBack(customer.id, await getCreditHistory(customer.id));
    expect(account.map((row) => getCreditTypeLabel(row.type, row.cheque_details))).toContain('Cheque · to give back');
    // The cheque no longer stands for a debt. Banking it would take money for goods that came
    // back, so the change of status has to be refused.
    await expect(updateChequeStatus(cheque!.id, 'deposited')).rejects.toThrow('Give the cheque back');
  },
);

test('what is still owed after a part return reads alike on the account, the order and its ticket, and can be paid', async () => {
  const customer = await createCustomer({ store_id: storeId, name: 'Ama', created_by: cashierId });
  const saleId = await sell(customer.id, 'cash', 3000);
  // 30 of 100 was paid, so 70 is owed. Three items worth 60 come back and are taken off that debt,
  // which leaves 10 to collect and gives no cash back.
  await takeBack(saleId, 3);
  await sync();
  expect(await getRow('customers', customer.id)).toMatchObject({ credit_balance_cents: 1000 });
  expect(await loadDeskOrder(storeId, saleId)).toMatchObject({ collectableCents: 1000 });
  const viewer = { userId: cashierId, canFulfil: true, canTakePayment: true, deviceWritable: true, online: true };
  const ticket = await loadFulfilmentTicket({ storeId, saleId, viewer });
  expect(ticket?.money).toMatchObject({ kind: 'owing', outstandingCents: 1000 });
  // The order is delivered already, so completing it is no longer offered, and taking the last
  // payment is what remains.
  expect(ticket?.next?.command).toMatchObject({ type: 'settle' });
  expect(await settleOutstandingSalePayment({ saleId, storeId })).toMatchObject({ amountCents: 1000 });
  await sync();
  expect(await cloud.row('customers', customer.id)).toMatchObject({ credit_balance_cents: 0 });
});

test('goods that come back of an order on no account are not asked for at the door', async () => {
  const walkIn = (await db.first<{ id: string }>('SELECT id FROM customers WHERE is_default'))!.id;
  const saleId = await sell(walkIn, 'cod', 10000);
  await payByWallet(2000, { saleId });
  // The goods are handed over with 80 still unpaid, which needs a role and a reason to get past
  // the block on unpaid deliveries.
  const letGo = { role: 'owner', overrideReason: 'Pays tomorrow' };
  const step = { saleId, storeId, actorId: cashierId, push: { kind: 'outbox' } } as const;
  await writeSaleTransition({ ...step, stage: 'delivered', cod: letGo });
  await takeBack(saleId, 2);
  // Of the 80 still unpaid, two returned items take off 40. The figure is read before the sync and
  // again after it, so that the till's own sum and the synced one agree. Without an account there
  // is no balance to lower, so the order itself has to show it.
  for (const when of ['here', 'there']) {
    expect(await loadDeskOrder(storeId, saleId), when).toMatchObject({ collectableCents: 4000 });
    await sync();
  }
  const before = await drawer();
  expect(await settleOutstandingSalePayment({ saleId, storeId })).toMatchObject({ amountCents: 4000 });
  await sync();
  expect((await drawer()) - before).toBe(4000);
  expect(await readSaleMoney(saleId)).toMatchObject({ owedCents: 0, broughtCents: 6000 });
});

test('a deposit that has paid a part of a delivery goes back as store credit, also before the till has sent the rest', async () => {
  const customer = await createCustomer({ store_id: storeId, name: 'Ama', created_by: cashierId });
  const row = ORDERS['on delivery, covered by a deposit in part, the rest since']!;
  const before = await drawer();
  const saleId = await row.pay(customer.id);
  expect(listed(await ROADS.return(saleId))).toBe(row.return);
  await sync();
  // The deposit itself came in cash.
  expect([(await drawer()) - before, (await cloud.row('customers', customer.id)).credit_balance_cents]).toEqual([
    3000, -3000,
  ]);
});

test('what a return leaves on an account that owes is said to come off that debt', async () => {
  const customer = await createCustomer({ store_id: storeId, name: 'Ama', created_by: cashierId });
  const saleId = await ORDERS['store credit']!.pay(customer.id);
  await sync();
  // The sale itself was paid with credit, so this separate debt of 7000 is what the account now
  // shows. A void would give 10000: 7000 meets the debt and 3000 is left as credit.
  await recordCreditTransaction(customer.id, storeId, 7000, 'debit');
  const promised = await previewVoid(saleId);
  expect(moneyBackInWords(promised!, 'GHS')).toBe(
    "₵70.00 is taken off what the customer owes. ₵30.00 goes to the customer's store credit. Hand back no cash.",
  );
  const items = [{ itemId: await lineOf(saleId), returnQuantity: 2 }];
  const request = { storeId, saleId, cashierId, items, refundMethod: 'original', reason: 'Other' };
  // The preview changed nothing, so the sale can still be returned. Two items give 4000, which all
  // goes against the 7000 and leaves 3000 owed.
  await writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'delivered', push: { kind: 'outbox' } });
  expect(moneyBackInWords(await returnItems(request), 'GHS')).toBe(
    '₵40.00 is taken off what the customer owes. Hand back no cash. The customer then owes ₵30.00.',
  );
  expect(await getRow('customers', customer.id)).toMatchObject({ credit_balance_cents: 3000 });
});

test('a voided wallet sale leaves nothing to pay out', async () => {
  const customer = await createCustomer({ store_id: storeId, name: 'Yaa', created_by: cashierId });
  const saleId = await payByWallet(10000, { customerId: customer.id });
  const items = [{ type: 'goods' as const, id: saleId }];
  const payable = async () => (await previewPayoutPosEscrowBatch({ storeId, items })).preview?.amount_cents;
  const held = async () => {
    const holds = await loadSaleHolds(storeId, {}, await loadEscrowLog(storeId, {}));
    return holds.filter(canPayOutPosEscrowRow).map(({ id }) => id);
  };
  // Two separate readings must agree: the preview of what can be paid out, and the list of held
  // rows that may be. Before the void they show 10000 and this sale; after it, 0 and no row for
  // it.
  expect([await payable(), await held()]).toEqual([10000, expect.arrayContaining([saleId])]);
  await voidSaleWithAccount(saleId);
  await sync();
  expect([await payable(), await held()]).toEqual([0, expect.not.arrayContaining([saleId])]);
  const { metadata } = (await getRow('transactions', saleId))!;
  expect(refundInWords({ metadata }, 'GHS')).toBe('Given back: ₵100.00 · Mobile Money');
});

test('what a void hands back after a return leaves the drawer, for every way of paying', async () => {
  const [handedBack, left]: Record<string, number>[] = [{}, {}];
  for (const [name, row] of Object.entries(ORDERS)) {
    // Orders that cannot be returned in part are left out. For the others a part goes back first
    // and the void has to deal with what is left, so the cash of both steps together must match
    // what the drawer lost.
    if (!row.part) continue;
    const customer = await createCustomer({ store_id: storeId, name, created_by: cashierId });
    const saleId = await row.pay(customer.id);
    await sync();
    const before = await drawer();
    handedBack![name] = (await ROADS.part(saleId)).cash + (await ROADS.void(saleId)).cash;
    left![name] = before - (await drawer());
  }
  expect(left).toEqual(handedBack);
});

/**
 * This adds a pick in which none of the goods was found, so that the whole order is refunded
 * without a void or a return.
 */
const PAID_AT_ONCE = { ...ROADS, nothing: (saleId: string) => packOnly(0, saleId) };

// The last column is what the customer should get in total. With a void on both tills 20000 leaves
// the drawer where 10000 was due, so the case is 10000. With two short picks it is 8000 against
// 4000, and the case is 4000.
test.each<[keyof typeof PAID_AT_ONCE, keyof typeof PAID_AT_ONCE, number]>([
  ['part', 'void', 10000],
  ['void', 'part', 10000],
  ['void', 'void', 10000],
  ['return', 'return', 10000],
  ['short', 'short', 4000],
  ['nothing', 'nothing', 10000],
  ['short', 'nothing', 4000],
])(
  'cash that two tills pay back for one sale has left the drawer on both (%s there, %s here)',
  async (there, here, due) => {
    const customer = await createCustomer({ store_id: storeId, name: 'Efua', created_by: cashierId });
    const saleId = await sell(customer.id, 'cash', 10000);
    await sync();
    const before = await drawer();
    setOnline(false);
    const handedBack = [(await PAID_AT_ONCE[here](saleId)).cash];
    const takeUp = layAside();
    setOnline(true);
    await newDevice('kwabena');
    handedBack.push((await PAID_AT_ONCE[there](saleId)).cash);
    await sync();
    await takeUp();
    await sync();
    // The cash is really gone on both tills, so the drawer must show both sums even though one was
    // too much. The new device below has to arrive at the same figure from the cloud.
    const left = before - (await drawer());
    expect(left).toBe(sumBy(handedBack, (cents) => cents));
    await newDevice();
    expect(before - (await drawer())).toBe(left);
    // What the customer got too much stays an open case, which moves no money when it is written off.
    const cases = await listPaidTwice(storeId);
    expect(cases).toMatchObject([{ saleId, cents: left - due, closed: null }]);
    await endPaidTwice(cases[0]!, 'written_off');
    await sync();
    expect([before - (await drawer()), (await listPaidTwice(storeId))[0]?.closed]).toMatchObject([
      left,
      { how: 'written_off' },
    ]);
  },
);

/**
 * Money that comes in counts as a negative amount handed back, so that it can be summed with the
 * refunds of the other deeds.
 */
const settled = async (saleId: string) => {
  const { amountCents } = await settleOutstandingSalePayment({ saleId, storeId, recordedBy: cashierId });
  return { cash: 0 - amountCents };
};

const { nothing, short, void: voided } = PAID_AT_ONCE;

test.each([
  ['its rest was paid here, and then it was voided', 'part cash, part owed', [settled, voided]],
  ['some was missing here, and then it was voided', 'store credit and cash', [short, voided]],
])(
  'all cash that is handed back for an order has left the drawer, though nothing was found of it at another till: %s',
  async (_, way, here) => {
    const customer = await createCustomer({ store_id: storeId, name: 'Efua', created_by: cashierId });
    const saleId = await ORDERS[way]!.pay(customer.id);
    await sync();
    const before = await drawer();
    setOnline(false);
    let handedBack = 0;
    for (const deed of here) handedBack += (await deed(saleId)).cash;
    const takeUp = layAside();
    setOnline(true);
    await newDevice('kwabena');
    handedBack += (await nothing(saleId)).cash;
    await sync();
    await takeUp();
    await sync();
    // Whatever was handed over on either till is missing from the drawer, less what was taken in.
    // The 30 of store credit, which both tills gave, counts once on the account.
    expect([before - (await drawer()), (await cloud.row('customers', customer.id)).credit_balance_cents]).toEqual([
      handedBack,
      -3000,
    ]);
  },
);

const THERE = {
  paid: (saleId: string) => settleOutstandingSalePayment({ saleId, storeId, recordedBy: cashierId }),
  cancelled: (saleId: string) =>
    cancelUnpaidOrder({ saleId, storeId, reason: 'Moved away', marketplace: false, online: true }),
  voided: voidSaleWithAccount,
};

/** A walk-in's order is paid here, unheard by the other till, and `there` without this one having heard. */
async function payUnheard(there: keyof typeof THERE, alsoHere: (saleId: string) => unknown = () => {}) {
  const walkIn = await db.first<{ id: string }>('SELECT id FROM customers WHERE is_default');
  const saleId = await sell(walkIn!.id, 'cod', 10000);
  await sync();
  const before = await drawer();
  setOnline(false);
  await settleOutstandingSalePayment({ saleId, storeId, recordedBy: cashierId });
  await alsoHere(saleId);
  const takeUp = layAside();
  setOnline(true);
  await newDevice('kwabena');
  await THERE[there](saleId);
  await sync();
  await takeUp();
  await sync();
  return { saleId, before };
}

test.each<[keyof typeof THERE, number]>([
  ['paid', 10000],
  ['cancelled', 0],
  ['voided', 0],
])('cash for an order that was %s at another till lies in the drawer until it is given back', async (there, due) => {
  const told = vi.spyOn(alerts, 'showInfo').mockClear();
  const { saleId, before } = await payUnheard(there);
  expect(told.mock.calls).toEqual([
    [expect.stringContaining('at another till'), expect.stringContaining('₵100.00 that was taken'), expect.anything()],
  ]);
  // The amount due is what the drawer should keep in the end: one payment if the order was paid,
  // nothing if it was called off. The 10000 taken here lies on top of that until the customer has
  // it back.
  expect((await drawer()) - before).toBe(due + 10000);

  await newDevice('kwabena');
  const cases = await listPaidTwice(storeId);
  expect(cases).toMatchObject([{ saleId, cents: 10000, byCustomer: true, closed: null }]);
  expect((await drawer()) - before).toBe(due + 10000);
  // It was the customer who paid too much, so closing the case takes 10000 out of the drawer. That
  // is the reverse of a refund given twice, where the same word puts money back in.
  await endPaidTwice(cases[0]!, 'came_back');
  await sync();
  expect((await drawer()) - before).toBe(due);
});

test.each<keyof typeof THERE>(['cancelled', 'voided'])(
  'nobody hears of cash for an order that was %s at another till once it went back with a void',
  async (there) => {
    const told = vi.spyOn(alerts, 'showInfo').mockClear();
    const { before } = await payUnheard(there, voidSaleWithAccount);
    // The void on this till already handed back the cash it had taken, so the drawer is level and
    // there is nothing to tell. The case is still kept on record, closed from the start.
    expect([told.mock.calls, (await drawer()) - before]).toEqual([[], 0]);
    expect(await listPaidTwice(storeId)).toMatchObject([{ closed: { how: 'came_back' } }]);
  },
);

test.each<keyof typeof THERE>(['cancelled', 'voided'])(
  'cash for an order that was %s at another till is asked for no more once it went back with its goods',
  async (there) => {
    const { before } = await payUnheard(there, ROADS.return);
    await sync();
    const cases = (await listPaidTwice(storeId)).map(({ cents, closed }) => [cents, closed?.how]);
    const back = [10000, 'came_back'];
    // The return gives the cash back, so the two cases that are listed must both be closed. An
    // open one would ask the cashier to pay the same 10000 out again.
    expect([(await drawer()) - before, cases]).toEqual([0, [back, back]]);
    await newDevice();
    expect((await drawer()) - before).toBe(0);
  },
);
