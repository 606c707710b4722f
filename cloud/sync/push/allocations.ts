// Which money of an account pays which sale. Nothing is paid twice, and no payment pays more than it has brought.

import { isPaidAtDoor } from '#lib/trade/money/credit-limit.ts';
import { isBeyondSale } from '#lib/trade/money/ledger-cause.ts';
import { CARD_PAYMENT_NOTES } from '#lib/trade/money/ledger-notes.ts';
import { clearingOf, hasComeIn, isDebit } from '#lib/trade/money/ledger-rows.ts';
import { firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { withTimesHere } from '../../core/device-clock.ts';
import { pick, requirePositive, requireText } from '../../core/input.ts';
import { Refusal } from '../../core/refusal.ts';
import { save } from '../../core/rows.ts';
import { wire } from '../../core/wire.ts';
import { entriesNaming, type LedgerRow } from '../../customers/ledger.ts';
import { openOrdersOfCustomer } from '../../customers/open-orders.ts';
import { accountHolderOf, chargeBeforePayment, evenOutDebts, mayHaveAccount } from '../../sales/account-debts.ts';
import { wasChanged } from '../../sales/order-stock.ts';
import { moveMoney } from '../../sales/paid-at-door.ts';
import { moveShare, SHARE_STEPS, type ShareTable, shareStatusOf } from '../../sales/payment-shares.ts';
import {
  allocationsOf,
  isCalledOff,
  leftToPay,
  moneyOf,
  PAYMENT_SHARE_TABLES,
  refreshSale,
  type Sale,
} from '../../sales/sale-state.ts';
import { wentBackWithVoid } from '../../sales/voided-account.ts';
import { workerOf } from './authors.ts';
import { noteCardPayments } from './given-credit.ts';
import { correctedTime } from './made-at.ts';
import {
  type AuthoredOperation,
  CONFIRM_CHEQUES,
  customerIdOf,
  type EntityHandler,
  isCustomerOf,
  ownRow,
  rowIdOf,
  TAKE_PAYMENTS,
  waitFor,
} from './operation.ts';
import { tellNamed } from './who-reads.ts';
import { collectedUnder } from './worked-out-ids.ts';

const rejected = (code: string, sentence: string): Refusal =>
  new Refusal(409, sentence, { reason: 'allocation_rejected', code });

const parentMissing = (): Refusal =>
  waitFor('allocation_parent_missing', 'The payment or its sale has not arrived yet.');

const heldCents = (allocations: { status: string; amount_cents: number }[], ...statuses: string[]): number =>
  sumBy(allocations, ({ status, amount_cents }) => (statuses.includes(status) ? amount_cents : 0));

/**
 * Earlier tills tell by the shares of a payment alone which orders their card terminal was asked for, and of one that is refused
 * they never speak again.
 */
const isNamedByShares = (payment: LedgerRow | undefined): boolean =>
  payment?.tender === null && payment.notes === CARD_PAYMENT_NOTES;

/**
 * What is left of the sale for this payment. What has come in waits for no cheque, and pays ahead of store credit, which is still there to
 * be spent.
 */
function leftForPayment(cloud: Cloud, sale: Sale, payment?: LedgerRow): number {
  const left = sale.total_cents - moneyOf(cloud, sale.id, payment?.id).received;
  if (!payment || !hasComeIn(payment)) return left - heldCents(allocationsOf(cloud, sale.id), 'pending');
  return left + heldCents(cloud.db.where('use_credit_allocations', { sale_id: sale.id, deleted_at: null }), 'applied');
}

/**
 * How much of it the sale takes. A payment that names the sale counts there already, and gives way to its share. Whoever was paid may
 * not have heard that the order was cut, or paid in part: the rest stays with the customer. Null where nothing of it counts, and it
 * has to be kept all the same.
 */
function centsForSale(authored: AuthoredOperation, saleId: string, amount: number, payment?: LedgerRow): number | null {
  const sale = ownRow(authored, 'sales', saleId);
  if (!sale) throw parentMissing();
  if (!isCustomerOf(authored, sale)) throw rejected('ALLOCATION_OVER_ORDER', "This order is another customer's");
  if (isCalledOff(sale) && isNamedByShares(payment)) return null;
  if (isCalledOff(sale)) throw rejected('ALLOCATION_ORDER_CANCELLED', 'Order is cancelled or voided');
  // Without an account there is nothing to spend, but what was paid for no other order.
  const isFree = payment && (payment.transaction_id ?? saleId) === saleId;
  if (!isFree && !accountHolderOf(authored.cloud, sale)) {
    if (mayHaveAccount(authored.cloud, sale.customer_id)) throw parentMissing();
    throw rejected('ALLOCATION_OVER_PAYMENT', 'This customer has no account');
  }
  chargeBeforePayment(authored.cloud, saleId);
  const leftCents = leftForPayment(authored.cloud, sale, payment);
  if (amount <= leftCents) return amount;
  if (leftCents > 0 && (payment || wasChanged(authored.cloud, sale))) return leftCents;
  if (isNamedByShares(payment)) return null;
  throw rejected('ALLOCATION_OVER_ORDER', 'Allocation exceeds order remaining balance');
}

/** A payment that names an order at the door pays that first, whatever its other shares say. What is on the account stays owed. */
function keptForItsSale(cloud: Cloud, payment: LedgerRow): number {
  const sale = cloud.db.get('sales', payment.transaction_id);
  if (!sale || isBeyondSale(payment) || !isPaidAtDoor(sale.payment_method) || isCalledOff(sale)) return 0;
  const { received, isSettled } = moneyOf(cloud, sale.id, payment.id);
  return isSettled ? 0 : Math.max(0, leftToPay(cloud, sale, received));
}

function assertPaymentHolds(authored: AuthoredOperation, payment: LedgerRow, amount: number, saleId: string | null) {
  const { cloud } = authored;
  if (!isCustomerOf(authored, payment)) throw rejected('ALLOCATION_OVER_PAYMENT', "This payment is another customer's");
  const others = PAYMENT_SHARE_TABLES.flatMap((table) =>
    cloud.db.where(table, { credit_transaction_id: payment.id, deleted_at: null }),
  );
  const keptCents = saleId === payment.transaction_id ? 0 : keptForItsSale(cloud, payment);
  if (heldCents(others, 'applied', 'pending') + keptCents + amount > 0 - payment.amount_cents) {
    throw rejected('ALLOCATION_OVER_PAYMENT', 'Total allocated exceeds payment amount');
  }
}

/**
 * The customer's money may come behind what it pays, as after an upload that broke off. That lacks no record, for which a
 * device would wait without counting its tries once the cloud was set back.
 */
const TRIES_AHEAD_OF_CREDIT = 2;

/** Of two tills that spend the same store credit, the second finds only what is left. The rest stays owed. */
function creditThatCounts({ cloud, retryCount }: AuthoredOperation, saleId: string, amount: number): number {
  evenOutDebts(cloud, saleId, true);
  const orders = openOrdersOfCustomer(cloud, cloud.db.get('sales', saleId)?.customer_id ?? '');
  const credit = sumBy(orders, ({ coveredCents }) => coveredCents);
  const cents = Math.min(amount, credit, orders.find(({ id }) => id === saleId)?.uncoveredCents ?? 0);
  if (cents < amount && retryCount < TRIES_AHEAD_OF_CREDIT)
    throw waitFor('store_credit_awaited', 'The store credit has not arrived yet.');
  if (cents > 0) return cents;
  throw rejected('ALLOCATION_OVER_PAYMENT', 'The customer has no store credit left for this order');
}

/** Whoever was paid at a door has their money beside what others had under its id. */
function paymentIdIn({ cloud, worker, payload }: AuthoredOperation): string | null {
  const id = firstText(payload.credit_transaction_id);
  return id && (collectedUnder(cloud, id, worker.userId).rows.at(-1)?.id ?? id);
}

function addAllocation(authored: AuthoredOperation, table: ShareTable, id: string, sentStatus: string): void {
  const { cloud, actor, payload } = authored;
  let amount_cents = requirePositive(payload, 'amount_cents');
  const sale_id = table === 'payment_balance_allocations' ? null : requireText(payload, 'sale_id');
  const needsPayment = table !== 'use_credit_allocations';
  const credit_transaction_id = needsPayment ? requireText({ id: paymentIdIn(authored) }, 'id') : null;
  const payment = ownRow(authored, 'credit_transactions', credit_transaction_id);
  const clearing = payment ? clearingOf(payment) : null;
  const isGone = sentStatus === 'reversed' || (payment && wentBackWithVoid(cloud, payment));
  // Only a cheque's share waits.
  const counted = clearing === null ? 'applied' : shareStatusOf(clearing);
  let status = isGone ? 'reversed' : counted;
  const customer_id = customerIdOf(authored);

  if (status !== 'reversed') {
    if (needsPayment && !payment) throw parentMissing();
    const forSale = sale_id ? centsForSale(authored, sale_id, amount_cents, payment) : amount_cents;
    if (forSale === null) status = 'reversed';
    else amount_cents = forSale;
    if (payment && forSale !== null) assertPaymentHolds(authored, payment, amount_cents, sale_id);
    if (sale_id && !needsPayment) amount_cents = creditThatCounts(authored, sale_id, amount_cents);
  }
  const { created_at } = withTimesHere(authored, payload, ['created_at']);
  const fields = {
    ...pick(payload, ['idempotency_key']),
    ...(credit_transaction_id && { credit_transaction_id }),
    created_at: firstText(correctedTime(authored, null, created_at), created_at) ?? undefined,
  };
  const allocation = {
    ...fields,
    id,
    recorded_by: workerOf(authored, payload.recorded_by),
    store_id: actor.store.id,
    customer_id,
    sale_id,
    amount_cents,
    status,
  };
  save(cloud, table, allocation);
  // What had come in before an order at the door was charged was store credit by then.
  const isAtDoor = isPaidAtDoor(cloud.db.get('sales', sale_id)?.payment_method);
  const isLater = (row: LedgerRow) => isDebit(row) && payment !== undefined && row.created_at > payment.created_at;
  const isSpent = !payment || (isAtDoor && entriesNaming(cloud, sale_id ?? '').some(isLater));
  if (isSpent) {
    authored.found.set('spentCredit', amount_cents);
    tellNamed(authored, null, allocation.recorded_by);
  }
  if (payment && !payment.tender && sale_id) noteCardPayments(authored, sale_id);
  for (const id of new Set([sale_id, payment?.transaction_id ?? null])) refreshSale(cloud, id);
}

/** One settlement is one row for each sale, under whatever id it comes again. */
function sameSettlementId({ cloud, actor, payload }: AuthoredOperation): string | undefined {
  const [idempotency_key, sale_id] = [firstText(payload.idempotency_key), firstText(payload.sale_id)];
  if (!idempotency_key || !sale_id) return undefined;
  return cloud.db.find('use_credit_allocations', {
    idempotency_key,
    sale_id,
    store_id: actor.store.id,
    deleted_at: null,
  })?.id;
}

/** What has paid for something else may pay for an order at the door. */
function giveMoney(authored: AuthoredOperation, give: () => void): void {
  const { cloud, payload } = authored;
  const [customerId, saleId] = [customerIdOf(authored), firstText(payload.sale_id)];
  moveMoney(cloud, { customerId, saleId, paymentId: paymentIdIn(authored) }, give);
}

const sentStatusOf = ({ payload }: AuthoredOperation): string =>
  SHARE_STEPS.find((status) => status === payload.status) ?? 'applied';

const allocations = (table: ShareTable): EntityHandler => ({
  right(authored) {
    const known = ownRow(authored, table, rowIdOf(authored));
    const moves = known && SHARE_STEPS.indexOf(sentStatusOf(authored)) > SHARE_STEPS.indexOf(known.status);
    return moves ? CONFIRM_CHEQUES : TAKE_PAYMENTS;
  },

  apply(authored) {
    const sentId = rowIdOf(authored);
    const sentStatus = sentStatusOf(authored);
    const knownId =
      ownRow(authored, table, sentId)?.id ??
      (table === 'use_credit_allocations' ? sameSettlementId(authored) : undefined);
    if (knownId) moveShare(authored.cloud, table, knownId, sentStatus);
    else giveMoney(authored, () => addAllocation(authored, table, sentId, sentStatus));

    const row = wire(authored.cloud.db, table, { id: knownId ?? sentId });
    const isAsSent =
      row.id === sentId &&
      row.status === sentStatus &&
      row.amount_cents === (authored.payload.amount_cents ?? row.amount_cents);
    return isAsSent ? undefined : { server_row: row };
  },
});

export const payment_allocations = allocations('payment_allocations');

export const payment_balance_allocations = allocations('payment_balance_allocations');

export const use_credit_allocations = allocations('use_credit_allocations');
