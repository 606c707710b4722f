// What a sale leaves on its customer's account. Its till books that as debts, which come as rows of their own. Where
// they don't come the cloud books them, for the goods are gone.

import { isCausedBy } from '#lib/trade/money/ledger-cause.ts';
import { missingDebtIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { creditSpentAtTillCents, isDebit } from '#lib/trade/money/ledger-rows.ts';
import { CLEARS_LATER, IN_CASH, PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { changedCents, tenderAtTill } from '#lib/trade/money/tender-at-till.ts';
import { HANDED_OVER } from '#lib/trade/orders/fulfillment-stage.ts';
import { openCents } from '#lib/trade/orders/open-orders.ts';
import { owedAtHandoverCents } from '#lib/trade/orders/unpaid-handover.ts';
import { isWalkInCustomer } from '#lib/trade/people/walk-in.ts';
import { isFlagOn, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { recordIn } from '../core/known-rows.ts';
import { save, survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { entriesNaming, entryOf, type LedgerRow, saveLedgerRow } from '../customers/ledger.ts';
import { openOrder } from '../customers/open-orders.ts';
import { rowsComeBy } from './awaited-rows.ts';
import { takeOffDebt } from './off-the-debt.ts';
import { isReturn, isVoided } from './returns.ts';
import { isCalledOff, moneyOf, payableCents, refreshSale, type Sale } from './sale-state.ts';
import { countAsCash, countAsOwed, isCountedAsCash, isOverdue } from './unknown-debtors.ts';

/** Call when a till has sent a new sale. */
export function awaitDebts(cloud: Cloud, saleId: string): void {
  const sale = cloud.db.get('transactions', saleId);
  if (!sale || isReturn(sale) || isVoided(sale)) return;
  const { payment_method: method, total_cents } = sale;
  const metadata = recordIn(sale, 'metadata');
  const { creditCents, moneyCents } = tenderAtTill({ ...sale, metadata });
  const isPaidLater = PAID_LATER.includes(method);
  const isOwed = isPaidLater || CLEARS_LATER.includes(method) || isFlagOn(metadata.isPartial);
  // What is to be paid at the door, or by card, is asked for there, also where it stands on no account. What was taken home
  // is not.
  const isTaken = HANDED_OVER.includes(cloud.db.get('sales', saleId)?.fulfillment_status);
  const isToCome = isOwed ? isPaidLater && IN_CASH.includes(method) : sale.payment_status === 'pending';
  const isAskedLater = isToCome && creditCents === 0 && !isTaken;
  const account_cents = isOwed || isAskedLater ? total_cents - moneyCents : creditCents;
  // A payment on the account may come ahead of its order, and would else still be there to be spent.
  const isPaidAhead = () => moneyOf(cloud, saleId).paid > moneyCents;
  const isAwaited = account_cents > 0 && (!isAskedLater || isPaidAhead());
  const isSettled = cloud.db.get('sale_tenders', saleId)?.settled === 1;
  const debts_due_at = isAwaited ? (isSettled ? cloud.nowIso() : rowsComeBy(cloud)) : null;
  save(cloud, 'sale_tenders', { id: saleId, account_cents, debts_due_at });
}

/**
 * What stands on the account for the sale, without what has paid it since. What came off it again, as with a cancellation,
 * leaves no room for another debt.
 */
const debtsOf = (cloud: Cloud, saleId: string): LedgerRow[] =>
  entriesNaming(cloud, saleId).filter((row) => row.id !== missingDebtIdForSale(saleId) && isDebit(row));

/** How much of the sale as it was rung up is on the account. By what it has grown since stands there besides. */
const bookedCents = (debts: LedgerRow[]): number =>
  sumBy(debts, ({ amount_cents }) => amount_cents) - changedCents(debts);

/**
 * What the sale leaves on the account in all. Once it was paid at the door, that is only what store credit, payments
 * on the account and returned goods had taken off before: it would else still be there to be spent. What counts as cash
 * until its customer comes is owed.
 */
function leftCents(cloud: Cloud, { id, total_cents }: Sale): number {
  const tender = cloud.db.get('sale_tenders', id);
  if (!tender?.settled || isCountedAsCash(cloud, id)) return tender?.account_cents ?? total_cents;
  const returned = entriesNaming(cloud, id).filter((row) => isCausedBy(row, 'goods_returned'));
  return moneyOf(cloud, id).received - tender.tender_cents - sumBy(returned, ({ amount_cents }) => amount_cents);
}

/** Whether the sale has left so much on the account that is not there yet. */
export const hasLeftOnAccount = (cloud: Cloud, sale: Sale, cents: number): boolean =>
  bookedCents(debtsOf(cloud, sale.id)) + cents <= leftCents(cloud, sale);

/** A customer who is named but not here may still be in Review at a till. */
export function mayHaveAccount(cloud: Cloud, customerId: string | null): boolean {
  const id = survivorId(cloud, 'customers', customerId);
  return id !== null && !isWalkInCustomer(cloud.db.get('customers', id));
}

/** `isDone`: a till tells of it afterwards. */
export function owedAtHandover(cloud: Cloud, sale: Sale, isDone = false): number {
  const order = sale.payment_method === 'cod' ? openOrder(cloud, sale) : null;
  // Or a deposit had covered it.
  const paidCents = moneyOf(cloud, sale.id).received + (order?.coveredCents ?? 0);
  return owedAtHandoverCents({
    sale,
    hasAccount: mayHaveAccount(cloud, sale.customer_id),
    atDoorCents: order && openCents(order),
    wasPaidThen: isDone && paidCents > 0,
  });
}

export function accountHolderOf(
  cloud: Cloud,
  { customer_id, store_id }: Pick<Sale, 'customer_id' | 'store_id'>,
): Row<'customers'> | undefined {
  const customer = cloud.db.get('customers', survivorId(cloud, 'customers', customer_id));
  return customer && !isWalkInCustomer(customer) && customer.store_id === store_id ? customer : undefined;
}

/** What the cloud has booked for a debt that its till has not sent yet. */
export const standInFor = (cloud: Cloud, { id, store_id }: { id: string; store_id: string }): LedgerRow | undefined =>
  entryOf(cloud, { id: missingDebtIdForSale(id), store_id, type: 'debit', transaction_id: id });

/** An order at the door comes onto the account by whoever begins to pay for it, or hands it over. Store credit may pay the rest. */
const chargedBy = (cloud: Cloud, { id, payment_method, cashier_id }: Sale): string | null =>
  (payment_method === 'cod' && (cloud.workerId ?? cloud.db.get('sale_tenders', id)?.delivered_by)) || cashier_id;

/** Also of a customer who has yet to come: a till that knows of no debt would hand back cash for the sale. */
function bookStandIn(cloud: Cloud, sale: Sale, amount_cents: number): void {
  const customer_id = survivorId(cloud, 'customers', sale.customer_id);
  if (!customer_id || (cloud.db.get('customers', customer_id) && !accountHolderOf(cloud, sale))) return;
  saveLedgerRow(cloud, {
    id: missingDebtIdForSale(sale.id),
    store_id: sale.store_id,
    customer_id,
    transaction_id: sale.id,
    type: 'debit',
    amount_cents,
    notes: `On account sale ${sale.id}`,
    recorded_by: standInFor(cloud, sale)?.recorded_by ?? chargedBy(cloud, sale),
    deleted_at: amount_cents > 0 ? null : cloud.nowIso(),
  });
}

/**
 * Books what is missing once it is due, and takes that back when the till's own rows are there. Until then, store credit
 * that the sale says it spent has paid nothing.
 */
export function evenOutDebts(cloud: Cloud, saleId: string | null, isDue = false): void {
  evenOutStandIn(cloud, saleId, isDue);
  const sale = cloud.db.get('sales', saleId);
  if (sale) takeOffDebt(cloud, sale);
}

function evenOutStandIn(cloud: Cloud, saleId: string | null, isDue: boolean): void {
  const [sale, tender] = [cloud.db.get('sales', saleId), cloud.db.get('sale_tenders', saleId)];
  if (!sale || !tender?.account_cents) return;
  const standIn = standInFor(cloud, sale);
  const debts = debtsOf(cloud, sale.id);
  const missingCents = () => Math.max(0, leftCents(cloud, sale) - bookedCents(debts));
  // An order that is to be paid at the door is charged as a whole, whoever begins with a part of it.
  if (missingCents() > 0 && !standIn && !isDue && tender.debts_due_at) return;
  // Their customer may still be in Review at a till.
  if (sale.customer_id && !accountHolderOf(cloud, sale)) {
    const isLate = tender.debts_due_at && isOverdue(cloud, tender.debts_due_at) && !isCalledOff(sale);
    if (isLate) countAsCash(cloud, sale);
    if (isCountedAsCash(cloud, sale.id) && missingCents() !== (standIn?.amount_cents ?? 0))
      bookStandIn(cloud, sale, missingCents());
    if (!isCalledOff(sale)) return;
  }
  countAsOwed(cloud, sale.id);

  const missing = missingCents();
  const { settled, tender_cents, ...paid } = save(cloud, 'sale_tenders', { id: sale.id, debts_due_at: null });
  // It was paid at the door after all.
  const isPaid = settled ? missing === 0 : tender_cents >= payableCents(sale);
  if (isPaid && !paid.store_credit_cents && !standIn && debts.length === 0) return;
  if (!standIn && (missing === 0 || isCalledOff(sale))) return;
  bookStandIn(cloud, sale, missing);
  const transaction = cloud.db.get('transactions', sale.id);
  const spent = transaction ? tenderAtTill(transaction).creditCents : 0;
  const store_credit_cents = missing > 0 ? Math.min(spent, creditSpentAtTillCents(debts)) : spent;
  save(cloud, 'sale_tenders', { id: sale.id, store_credit_cents });
  refreshSale(cloud, sale.id);
}

/** It stands on no account yet or only in part, and nothing has paid it. */
function lacksDebt(cloud: Cloud, saleId: string | null): saleId is string {
  const [sale, tender] = [cloud.db.get('sales', saleId), cloud.db.get('sale_tenders', saleId)];
  // Of goods that have come back nobody owes anything.
  if (!tender?.account_cents || ['paid', 'refunded'].includes(String(sale?.buyer_payment_status))) return false;
  return bookedCents(debtsOf(cloud, String(saleId))) < tender.account_cents;
}

/**
 * Call when money of a customer's account is to pay an order. One that was to be paid at the door, or whose debt is still to
 * come, goes onto the account first: what pays it would else still be there to be spent again.
 */
export function chargeBeforePayment(cloud: Cloud, saleId: string | null): void {
  if (lacksDebt(cloud, saleId)) evenOutDebts(cloud, saleId, true);
  if (saleId) countAsOwed(cloud, saleId);
}

/** Call before an order is changed, or paid by a call: its debts that are still coming are those of the order as it is. */
export function chargeAwaited(cloud: Cloud, saleId: string): void {
  if (cloud.db.get('sale_tenders', saleId)?.debts_due_at) evenOutDebts(cloud, saleId, true);
}

/** Call when customers have come, with the orders that they had paid before: their payment would else be store credit too. */
export function chargePaidOrders(cloud: Cloud, saleIds: readonly string[]): void {
  for (const id of saleIds) {
    evenOutDebts(cloud, id, true);
    // Nothing has evened out what its void gave back, for want of an account.
    if (isVoided(cloud.db.get('transactions', id) ?? {}))
      save(cloud, 'sale_tenders', { id, void_due_at: cloud.nowIso() });
  }
}

/** What somebody whom nobody knows here yet has paid, or given back, and what was voided for them. */
export const paidOrdersOf = (cloud: Cloud, customer_id: string): string[] => [
  ...cloud.db
    .where('credit_transactions', { customer_id, deleted_at: null })
    .filter(({ amount_cents }) => amount_cents < 0)
    .flatMap(({ transaction_id }) => transaction_id ?? []),
  ...cloud.db.where('payment_allocations', { customer_id, deleted_at: null }).map(({ sale_id }) => sale_id),
  ...cloud.db.where('transactions', { customer_id, outcome: 'voided' }).map(({ id }) => id),
];

/** Its debt may be here, but nobody can be asked for it until its customer has come. */
function isOwedByUnknown(cloud: Cloud, saleId: string): boolean {
  const [sale, tender] = [cloud.db.get('sales', saleId), cloud.db.get('sale_tenders', saleId)];
  if (!sale || !tender?.account_cents || sale.buyer_payment_status === 'paid') return false;
  return mayHaveAccount(cloud, sale.customer_id) && !accountHolderOf(cloud, sale);
}

/** Call once an order is handed over. Unless its payment comes right behind, its customer owes it. */
export function awaitDebtOfDelivered(cloud: Cloud, saleId: string): void {
  save(cloud, 'sale_tenders', { id: saleId, delivered_by: cloud.workerId });
  const isAwaited = Boolean(cloud.db.get('sale_tenders', saleId)?.debts_due_at);
  if ((!isAwaited && lacksDebt(cloud, saleId)) || isOwedByUnknown(cloud, saleId))
    save(cloud, 'sale_tenders', { id: saleId, debts_due_at: rowsComeBy(cloud) });
}

/**
 * Call after a request, with the sales that it says store credit has settled: only then is it known that one which store
 * credit is to pay lacks its debt. Answers which sales it was due for.
 */
export function bookMissingDebts(cloud: Cloud, settledByCredit: ReadonlySet<string>): string[] {
  const awaited = cloud.db.all<{ id: string; store_credit_cents: number; debts_due_at: string }>(
    'SELECT id, store_credit_cents, debts_due_at FROM sale_tenders WHERE debts_due_at IS NOT NULL',
  );
  const due = awaited.filter(
    ({ id, store_credit_cents, debts_due_at }) =>
      store_credit_cents > 0 || debts_due_at <= cloud.nowIso() || settledByCredit.has(id),
  );
  cloud.each(due, ({ id }) => evenOutDebts(cloud, id, true));
  return due.map(({ id }) => id);
}
