// Takes the money of a sale that was left outstanding.
import { getRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nonNegativeCents } from '#lib/money.ts';
import { nowIso } from '#lib/time.ts';
import { codCollectCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { CARD_PAYMENT_NOTES, notesWith } from '#lib/trade/money/ledger-notes.ts';
import {
  CLEARS_LATER,
  IN_CASH,
  normalizePaymentMethod,
  PAID_LATER,
  type PaymentEntry,
  paymentEntryOf,
} from '#lib/trade/money/payment-methods.ts';
import { CALLED_OFF_MESSAGE, isSaleCalledOff } from '#lib/trade/orders/called-off.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { isBookedAtTill, type OpenOrder, openCents } from '#lib/trade/orders/open-orders.ts';
import {
  COD_CHEQUE_NOT_CLEARED_MESSAGE,
  COD_ON_ACCOUNT_NOT_AVAILABLE_MESSAGE,
} from '#lib/trade/orders/unpaid-handover.ts';
import { UserError } from '#lib/user-error.ts';
import { firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { accountHolderId } from '#services/customers/account-holder.ts';
import { visitOfMoney } from '#services/customers/active-visit.ts';
import type { ChequeDetails } from '#services/customers/cheques/details.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { recordCustomerPaymentWithAllocations, recordCustomerSettlement } from '../allocations/customer-payments.ts';
import { resolveDefaultAllocationLines } from '../allocations/debt-lines.ts';
import type { AllocationLine } from '../allocations/lines.ts';
import { readOpenOrder } from '../allocations/open-orders.ts';
import { isSaleSettled, loadSettlementSale, type SettlementSale } from '../allocations/settlement-sale.ts';
import { insertPaymentAllocationRowsInTxn } from '../allocations/shares.ts';
import { reconcileCodShortSupplyCredit } from '../allocations/short-supply-credit.ts';
import { paidInWords } from '../allocations/trail.ts';
import { settleSaleWithCash } from '../payments/online/direct-receive.ts';
import { methodLabel } from '../payments/policy/methods.ts';
import { getTransaction } from '../transactions/stored-sale.ts';
import { queueTransactionChange } from '../transactions/upload.ts';
import { detailsOf, readOrderRows, writeOrderChange } from './orders/order-rows.ts';

/**
 * Each transaction that is opened here carries this, so a settlement names the same tables
 * whichever way it was made.
 */
const SETTLED = {
  changed: ['transactions', 'sales', 'customers', 'credit_transactions'],
  reason: 'sale-payment-settled',
} as const;

/**
 * One input travels through all the steps of a settlement. `settlementMethod` chooses nothing:
 * 'on_account' is merely refused for a sale that isn't on account. How the money is entered
 * follows from `collectType` and `chequeDetails` together.
 */
interface Settlement {
  saleId: string;
  storeId: string;
  settlementMethod?: string;
  /** All that is outstanding, unless given. */
  amountCents?: number;
  notes?: string | null;
  chequeDetails?: ChequeDetails;
  collectType?: string;
  allocationLines?: AllocationLine[];
  recordedBy?: string | null;
}

/**
 * A missing or blank method gives false, and so do cash and pay-later methods. Any other word
 * gives true, also one that isn't known.
 */
export function saleNeedsCashMethodSwitch(method: string | null | undefined): boolean {
  const word = normalizePaymentMethod(firstText(method));
  return word !== '' && !IN_CASH.includes(word) && !PAID_LATER.includes(word);
}

interface Paid {
  notes?: string | null;
  payment_method?: string;
  /** Where its money came in. An order that was booked on a visit stays there. */
  visitId?: string | null;
}

/**
 * Marks the transaction first and then the sale, with one timestamp for both. It neither checks
 * whether that is allowed nor queues an upload, so its callers must see to both.
 */
async function writePaid(db: LocalDb, saleId: string, changes: Paid) {
  const { payment_method } = changes;
  const at = nowIso();
  const known = await getRow('transactions', saleId, db);
  const notes = notesWith(known?.notes, changes.notes);
  const visit_id = known?.visit_id ?? changes.visitId;
  const paidSale = { payment_status: 'completed', payment_method, notes, visit_id, updated_at: at };
  await updateRow('transactions', saleId, paidSale, db);
  const sale = await getRow('sales', saleId, db);
  // Without a row in `sales`, the transaction alone is marked.
  if (!sale) return;
  // The whole total counts as paid, not the sum that came in just now. The lifecycle is completed
  // only for goods that were delivered already; otherwise the order still has its way to go.
  const paid = {
    payment_method,
    buyer_payment_status: 'paid',
    amount_paid_cents: sale.total_cents,
    store_funds_status: 'received',
    buyer_paid_at: at,
    store_funds_received_at: at,
    lifecycle_status: DELIVERED.includes(sale.fulfillment_status) ? 'completed' : undefined,
    updated_at: at,
  };
  await updateRow('sales', saleId, paid, db);
}

/**
 * For money that this device took itself, so the change has to be uploaded. A given `db` is handed
 * on, so that the mark stands or falls with the ledger rows its caller writes.
 */
export function markSalePaymentReceivedLocally(
  saleId: string,
  storeId: string,
  { notes, paidBy }: { notes?: string | null; paidBy?: JsonRecord } = {},
  db?: LocalDb,
) {
  const mark = async (db: LocalDb) => {
    await assertCanMutateOffline(db);
    await writePaid(db, saleId, { notes });
    await updateRow('sales', saleId, { synced: 0 }, db);
    // The sale is read again after `writePaid`, because the queued change needs the notes as they
    // were merged there.
    const sale = await getTransaction(saleId, db);
    if (!sale) throw new UserError('Sale not found after payment update');
    const metadata = paidBy && JSON.stringify(paidBy);
    // Notes go up only if the caller brought some, and then as the merged text of the sale.
    // `metadata` tells how much came in as cash or by card, if the caller knows.
    const paid = { payment_status: 'completed', notes: firstText(notes) ? sale.notes : undefined, metadata };
    await queueTransactionChange(db, { ...sale, store_id: sale.store_id || storeId }, paid);
  };
  return withDbTransaction(mark, { ...SETTLED, db });
}

/** After the cloud has settled the sale in cash: there is nothing to upload. */
export const applyServerCashSettlementLocally = (saleId: string, paid: Omit<Paid, 'payment_method'>): Promise<void> =>
  withDbTransaction((db) => writePaid(db, saleId, { ...paid, payment_method: 'cash' }), SETTLED);

/**
 * The cloud has to accept the payment first. Any refusal throws before the local write, so this
 * device never shows a payment that the cloud turned down.
 */
export async function confirmMarketplaceCodPayment(saleId: string, storeId: string, askedCents?: number) {
  await assertCanMutateOffline();
  // Without `askedCents` this device's own sum is sent. If that is out of date, the cloud answers
  // with the sum it holds and `settleInCash` throws `OwesAnotherSum`.
  const { visitId } = await settleInCash(saleId, {
    storeId,
    askedCents: askedCents ?? (await readOpenOrder(saleId)).pickableCents,
  });
  await applyServerCashSettlementLocally(saleId, { visitId });
}

interface CashForSale {
  storeId: string;
  askedCents: number;
  notes?: string | undefined;
  paymentRef?: string | undefined;
  cartSessionId?: string | undefined;
}

/** The cloud knows best what it owes. A till that has yet to hear of that asks once more. */
export async function settleInCash(saleId: string, paid: CashForSale) {
  const { storeId, notes, paymentRef, cartSessionId, askedCents } = paid;
  const answer = await settleSaleWithCash(saleId, storeId, notes, paymentRef, cartSessionId, askedCents);
  // This comes before the check of `success`, so that the caller gets the new sum and not just a
  // message.
  if (answer.owedCents) throw new OwesAnotherSum(answer.owedCents, false);
  if (!answer.success) throw new UserError(answer.message ?? 'Could not confirm the payment.');
  return { visitId: answer.visitId };
}

/** Every device derives the same ids, so that one collection recorded twice is one ledger row. */
async function freeCollectId(db: LocalDb, saleId: string): Promise<string> {
  // Takes the first id that isn't used yet: with indexes 0 and 1 in the ledger, the third
  // collection gets index 2. The lookup and the insert must share a transaction, or two
  // collections could pick the same id.
  for (let index = 0; ; index++) {
    const id = codCollectCreditIdForSale(saleId, index);
    if (!(await getRow('credit_transactions', id, db))) return id;
  }
}

/**
 * A card payment always carries the fixed card note, and the caller's notes are dropped here.
 * Otherwise the caller's notes are used, with `usual` as the fallback.
 */
const paidBy = ({ collectType, notes }: Settlement, usual: string) =>
  collectType === 'card'
    ? ({ tender: 'card', notes: CARD_PAYMENT_NOTES } as const)
    : { notes: firstText(notes) ?? usual };

/** The sale keeps the tender that it was booked with, so whoever counts the drawer must take this part off. */
async function noteCardPart(db: LocalDb, saleId: string, cents: number) {
  // The sum adds up over part payments: 5,000 by card before and 3,000 now are stored as 8,000.
  // The returned details hold that running total, which the caller can queue along with the paid
  // mark.
  const rows = await readOrderRows(saleId, db);
  const details = { card_paid_cents: nonNegativeCents(detailsOf(rows).card_paid_cents) + cents };
  await writeOrderChange(db, rows, { at: nowIso(), details, upload: true });
  return details;
}

/**
 * Cheque details turn the payment into a cheque, unless `collectType` already names a method that
 * clears later. Without details, `collectType` alone decides.
 */
const entryTypeOf = ({ collectType, chequeDetails }: Settlement): PaymentEntry =>
  chequeDetails && !CLEARS_LATER.includes(collectType) ? 'cheque' : paymentEntryOf(collectType);

/** The payment and its share, so that the account names the order that it paid. */
async function collectOnDelivery(db: LocalDb, sale: SettlementSale, input: Settlement, cents: number, usual: string) {
  const { storeId, recordedBy } = input;
  const holderId = await accountHolderId(sale.customer_id, db);
  // Null means that nothing was written, as there is no account to write to or nothing to collect.
  // `collectPart` turns that into a refusal, while `collectCodAndMarkSalePaid` goes on to mark the
  // sale.
  if (!holderId || cents === 0) return null;
  const type = entryTypeOf(input);
  const id = await freeCollectId(db, sale.id);
  const visitId = await visitOfMoney({ storeId, customerId: holderId, recordedBy, bookedOn: sale.visit_id }, db);
  const entry = { ...paidBy(input, usual), id, recordedBy, visitId, transactionId: sale.id };
  // A payment lowers the debt, so its ledger amount is negative, while the share below is
  // positive: 6,000 collected is an entry of -6,000 with a share of 6,000.
  const collected = await recordCreditTransaction(holderId, storeId, -cents, type, entry, db);
  // The share needs the payment's id and its time of creation, so it can be written only after the
  // payment.
  await insertPaymentAllocationRowsInTxn(db, {
    storeId,
    customerId: holderId,
    recordedBy,
    paymentType: type,
    creditTransactionId: id,
    createdAt: collected.created_at,
    lines: [{ saleId: sale.id, amountCents: cents }],
  });
  return collected;
}

async function collectCodAndMarkSalePaid(
  db: LocalDb,
  sale: SettlementSale,
  input: Settlement,
  order: OpenOrder,
  ledgerNotes: string,
) {
  // Takes the whole open sum, so a part payment must not come this way. Say an order on an account
  // totals 10,000 and a deposit covers 4,000: the ledger gets 6,000, and the sale is returned
  // unmarked, because the mark would set all 10,000 as paid.
  const cents = order.pickableCents;
  const collected = order.isOnAccount ? await collectOnDelivery(db, sale, input, cents, ledgerNotes) : null;
  // Others may have packed the order short, or taken a part of its money, unheard: the cloud can't know what came in here.
  const inCash = collected ? undefined : { cash_paid_cents: cents };
  // A card payment is noted on the order whether or not it has a ledger row. Cash is noted only
  // without one, since the ledger row otherwise tells of it.
  const paidBy = input.collectType === 'card' ? await noteCardPart(db, sale.id, cents) : inCash;
  // Marked as paid, what a deposit covers would seem to have come in cash too.
  if (collected && order.coveredCents > 0) return collected;
  await markSalePaymentReceivedLocally(sale.id, input.storeId, { notes: input.notes, paidBy }, db);
  return collected;
}

/**
 * The gate that the local settlements pass before they read or change what is owed. It refuses a
 * sale that isn't there or was called off.
 */
async function loadPayableSale(db: LocalDb, saleId: string): Promise<SettlementSale> {
  await assertCanMutateOffline(db);
  const sale = await loadSettlementSale(saleId, db);
  if (!sale) throw new UserError('Sale not found');
  if (isSaleCalledOff(sale)) throw new UserError(CALLED_OFF_MESSAGE);
  return sale;
}

export function confirmPosCodPaymentLocally(saleId: string): Promise<void> {
  const confirm = async (db: LocalDb) => {
    const sale = await loadPayableSale(db, saleId);
    // The credit for goods that were packed short has to be settled before the order is read, or
    // the sum to collect could still include them.
    await reconcileCodShortSupplyCredit(saleId, db);
    const order = await readOpenOrder(saleId, db);
    // With no `collectType` this counts as cash, and with no notes the text given here goes into
    // the ledger.
    await collectCodAndMarkSalePaid(db, sale, { saleId, storeId: sale.store_id }, order, 'CoD collected from Orders');
  };
  return withDbTransaction(confirm, { ...SETTLED, label: `confirmPosCodPayment:${saleId}` });
}

const ACCOUNT_NOTES: Record<PaymentEntry, string> = {
  cheque: 'Cheque recorded from Outstanding',
  mobile_money: 'MoMo recorded from Outstanding',
  payment: 'Payment recorded from Outstanding',
};

/**
 * Enters a payment on the customer's account, where it may also pay other orders. Any positive
 * amount will do, unlike at the door.
 */
async function payOntoAccount(
  db: LocalDb,
  sale: SettlementSale,
  input: Settlement,
  amountCents: number,
  outstanding: number,
) {
  const { saleId, storeId, chequeDetails, recordedBy } = input;
  const customer = sale.customer_id && (await getRow('customers', sale.customer_id, db));
  if (!customer) throw new UserError('On-account sales require a customer to update Due');
  const type = entryTypeOf(input);
  // What clears later is not money yet. It is recorded with a pending cheque, and the result
  // reports neither a recorded credit nor a settled sale, even if the amount would cover
  // everything.
  const isMoney = !CLEARS_LATER.includes(type);
  const cheque = isMoney
    ? null
    : {
        ...chequeDetails,
        amount_cents: amountCents,
        photo_url: chequeDetails?.photo_url || null,
        status: 'pending' as const,
      };
  // The caller's own split is used as it is. Without one, the amount is shared out by default with
  // this sale first.
  const lines = input.allocationLines?.length
    ? input.allocationLines
    : await resolveDefaultAllocationLines(storeId, customer.id, amountCents, { prioritizeSaleId: saleId }, db);
  const payment = {
    customerId: customer.id,
    storeId,
    amountCents,
    recordedBy,
    bookedOn: sale.visit_id,
    chequeDetails: cheque,
  };
  const creditTransaction = await recordCustomerPaymentWithAllocations(
    { ...payment, ...paidBy(input, ACCOUNT_NOTES[type]), type, allocationLines: lines },
    db,
  );
  // Only the share of this sale counts for it. If 10,000 is split into 6,000 here and 4,000 for
  // another order, 6,000 is noted as its card part, and it is settled if no more than 6,000 was
  // outstanding.
  const share = lines.find((line) => line.saleId === saleId)?.amountCents ?? 0;
  if (input.collectType === 'card' && share > 0) await noteCardPart(db, saleId, share);
  return {
    creditPaymentRecorded: isMoney,
    amountCents,
    fullySettled: isMoney && share >= outstanding,
    creditTransaction,
  };
}

async function readOwed(db: LocalDb, saleId: string) {
  const sale = await loadPayableSale(db, saleId);
  // Reconciling may change the ledger, so it comes before the order is read. It is done for cash
  // on delivery alone.
  if (sale.payment_method === 'cod') await reconcileCodShortSupplyCredit(saleId, db);
  const order = await readOpenOrder(saleId, db);
  const outstanding = order.pickableCents;
  // A booking that was closed at the till but still has something outstanding is treated as on
  // account, whatever method it was booked with.
  const isClosed = isBookedAtTill(order, sale.payment_method);
  // The rest of a part payment, or the rise of an edited booking, went on the account.
  const onAccount = sale.payment_method === 'on_account' || (isClosed && outstanding > 0);
  return { sale, order, outstanding, isClosed, onAccount };
}

/**
 * The refusals come before any payment is written. After them the way splits: a sale on account
 * goes to `payOntoAccount`, and the others must be collected in full.
 */
async function settle(db: LocalDb, input: Settlement) {
  const { saleId } = input;
  const { sale, order, outstanding, isClosed, onAccount } = await readOwed(db, saleId);
  // Nothing more can be taken while a cheque is awaited for the whole rest, or the order would be
  // paid twice.
  if (isClosed && !onAccount && order.awaitingCents > 0)
    throw new UserError("This order was paid by a cheque that hasn't cleared yet.");
  if (input.settlementMethod === 'on_account' && !onAccount) throw new UserError(COD_ON_ACCOUNT_NOT_AVAILABLE_MESSAGE);
  if (openCents(order) === 0 && isSaleSettled(sale)) throw new UserError('This sale is already marked as paid');
  // Marked as paid, it would seem to have brought cash, which a return would hand out.
  if (openCents(order) === 0 && order.coveredCents > 0)
    throw new UserError('Nothing is owed for this sale. What its customer had paid before covers it.');

  const amount = Math.round(input.amountCents ?? outstanding);
  // A sale off account with nothing outstanding needs no amount, because it may lack no more than
  // its paid mark. In the other cases zero, negative and non-finite amounts are refused.
  if (!onAccount && outstanding <= 0) {
    if (order.awaitingCents > 0) throw new UserError(COD_CHEQUE_NOT_CLEARED_MESSAGE);
  } else if (!Number.isFinite(amount) || amount <= 0) throw new UserError('Enter a valid amount');

  const facts = { paymentMethod: statusWord(sale.payment_method, 'unknown'), customerId: sale.customer_id };
  if (onAccount) return { ...facts, ...(await payOntoAccount(db, sale, input, amount, outstanding)) };
  if (CLEARS_LATER.includes(entryTypeOf(input)))
    throw new UserError(`${methodLabel(entryTypeOf(input))} pays only what is on the customer's account.`);
  // With 5,000 outstanding, 4,999 is refused. A larger amount passes, but 5,000 is what gets
  // collected and reported; `settleAsked` deals with a surplus itself.
  if (outstanding > 0 && amount < outstanding)
    throw new UserError('Enter the full outstanding amount to confirm this payment.');
  const creditTransaction = await collectCodAndMarkSalePaid(db, sale, input, order, 'CoD collected from Outstanding');
  return {
    ...facts,
    creditPaymentRecorded: creditTransaction !== null,
    amountCents: outstanding,
    fullySettled: true,
    creditTransaction,
  };
}

/** On account, a payment that is shared out over the customer's orders, this one first; else the whole outstanding amount. */
export const settleOutstandingSalePayment = (input: Settlement) =>
  withDbTransaction((db) => settle(db, input), { ...SETTLED, label: `settleOutstanding:${input.saleId}` });

/** The order has come to owe another sum while its payer was being asked for the one before. Nothing is recorded. */
export class OwesAnotherSum extends UserError {
  readonly owedCents: number;
  /** What is beyond the order, or short of it, can go onto the customer's account. */
  readonly hasAccount: boolean;

  /**
   * `why` can be replaced where the general text wouldn't help, such as for an order that has been
   * paid in the meantime.
   */
  constructor(
    owedCents: number,
    hasAccount: boolean,
    why = 'The order owes another sum by now. Check it and try again.',
  ) {
    super(why);
    this.owedCents = owedCents;
    this.hasAccount = hasAccount;
  }
}

/** What the payer was asked for, and what they gave. */
export interface AskedSum {
  askedCents: number;
  receivedCents: number;
}

/** A part of what is to be paid at the door: the order goes on owing the rest. */
async function collectPart(db: LocalDb, sale: SettlementSale, input: Settlement, cents: number) {
  const creditTransaction = await collectOnDelivery(db, sale, input, cents, 'CoD collected from Outstanding');
  // Null comes back for an order without an account holder, and also when `settleAsked` passes 0
  // for one that isn't on an account. Without a ledger row there would be no trace of what is
  // still owed.
  if (!creditTransaction) throw new UserError('Enter the full outstanding amount to confirm this payment.');
  if (input.collectType === 'card') await noteCardPart(db, sale.id, cents);
  const facts = { paymentMethod: statusWord(sale.payment_method, 'unknown'), customerId: sale.customer_id };
  return { ...facts, creditPaymentRecorded: true, amountCents: cents, fullySettled: false, creditTransaction };
}

async function settleAsked(db: LocalDb, { askedCents, receivedCents, ...input }: Settlement & AskedSum) {
  const { sale, order, outstanding, onAccount } = await readOwed(db, input.saleId);
  const holderId = await accountHolderId(sale.customer_id, db);
  // The sum is compared inside the transaction and before any money is written, so a payer who was
  // asked for an old sum is never charged by it. If nothing is owed any more, the message tells
  // how it was paid.
  if (outstanding !== askedCents) {
    const why = outstanding === 0 ? await paidInWords(sale.id, db) : undefined;
    throw new OwesAnotherSum(outstanding, holderId !== null, why);
  }
  // On account any sum will do, and `settle` shares out what goes beyond this order, so the split
  // below isn't needed.
  if (onAccount) return settle(db, { ...input, amountCents: receivedCents });
  // With 5,000 outstanding, 3,000 received gives -2,000 and is collected as a part. 7,000 gives
  // 2,000: the order takes its 5,000, and the other 2,000 goes onto the account.
  const beyondCents = receivedCents - outstanding;
  if (beyondCents < 0) return collectPart(db, sale, input, order.isOnAccount ? receivedCents : 0);
  // Leaving out the amount makes `settle` take all that is outstanding, which is the sum just
  // compared.
  const settled = await settle(db, { ...input, amountCents: undefined });
  // Without an account holder there is nowhere to put a surplus, so the result names only what the
  // order took.
  if (beyondCents === 0 || !holderId) return settled;
  const { storeId, recordedBy, collectType } = input;
  // This runs after the order is settled, so the surplus is shared over debts that remain and
  // can't fall on the same order again.
  await recordCustomerSettlement(
    {
      idempotencyKey: newSyncUuid(),
      customerId: holderId,
      storeId,
      recordedBy,
      money: {
        amountCents: beyondCents,
        type: paymentEntryOf(collectType),
        tender: collectType === 'card' ? collectType : undefined,
        lines: await resolveDefaultAllocationLines(storeId, holderId, beyondCents, {}, db),
      },
    },
    db,
  );
  // Reports all that was received, the order's part and the surplus together.
  return { ...settled, amountCents: receivedCents };
}

/** As `settleOutstandingSalePayment`, for a sum that somebody was asked for. */
export const settleAskedPayment = (input: Settlement & AskedSum) =>
  withDbTransaction((db) => settleAsked(db, input), { ...SETTLED, label: `settleOutstanding:${input.saleId}` });
