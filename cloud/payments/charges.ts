// What becomes of a card or wallet charge: a new sale, a payment on an order, or money on a customer's account.

import { newSyncUuid } from '#lib/ids.ts';
import { wholeCents } from '#lib/money.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import type { LedgerCause } from '#lib/trade/money/ledger-cause.ts';
import { addedToCreditNote, paymentIdempotencyNote, storeCreditAppliedNote } from '#lib/trade/money/ledger-notes.ts';
import { HELD_IN_ESCROW } from '#lib/trade/money/payment-methods.ts';
import { buildTaxBreakdownSnapshot, shareTax } from '#lib/trade/money/tax.ts';
import { asRecord, asRecords, clamp, firstNumber, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit, pick } from '../core/input.ts';
import { conflict, found } from '../core/refusal.ts';
import { create, save, survivorId } from '../core/rows.ts';
import type { Patch, Row } from '../core/tables.ts';
import { restoreAccountHolders } from '../customers/customers.ts';
import { balanceOf, saveLedgerRow } from '../customers/ledger.ts';
import { openOrder, partsPaidBy, shareOut } from '../customers/open-orders.ts';
import { newsMsOf } from '../devices/syncs.ts';
import { awaitVisit, mayNameVisit } from '../field/awaited-visits.ts';
import { bringBackVisits } from '../field/visits.ts';
import type { Actor } from '../members/access.ts';
import { tellOfWorkAfterwards } from '../messages/earlier-pay.ts';
import { tellOfOthersCustomer } from '../messages/taken-orders.ts';
import { chargeAwaited, chargeBeforePayment, mayHaveAccount } from '../sales/account-debts.ts';
import { linesOf } from '../sales/lines.ts';
import { noteOwedTooMuch } from '../sales/owed-too-much.ts';
import { tellOfCreditAtDoor } from '../sales/paid-at-door.ts';
import { refreshSale, type Sale } from '../sales/sale-state.ts';
import { isForLater, saveTransaction } from '../sales/transactions.ts';
import { requireLocation } from '../stock/locations.ts';
import { moveStock } from '../stock/movements.ts';
import { accountPaymentId, chargeProof } from './charge-proof.ts';

export type Charge = Row<'charges'>;

const WALLET_ANSWERS_MS = 3000;
const WALLET_LAPSES_MS = 5 * MINUTE_MS;

export const CHARGE_MESSAGES: Record<string, string> = {
  pending: 'Waiting for the customer to approve',
  success: 'Payment received',
  failed: 'The customer did not approve the payment.',
  abandoned: 'The payment timed out.',
};

/** For tests, a number's last digit says how its wallet behaves. */
export const walletDigit = (cloud: Cloud, phone: string): string =>
  cloud.settings.wallet_outcomes ? phone.slice(-1) : '';

export const storeCreditOf = (cloud: Cloud, customerId: string | null): number =>
  mayHaveAccount(cloud, customerId) ? readBalance(customerId && balanceOf(cloud, customerId)).storeCreditCents : 0;

export const dueOn = (cloud: Cloud, sale: Sale): number => openOrder(cloud, sale).pickableCents;

export function customerIdOf(cloud: Cloud, { store }: Actor, id: unknown): string | null {
  const given = survivorId(cloud, 'customers', firstText(id));
  if (!given) return null;
  const customer = cloud.db.get('customers', given);
  if (!customer) throw conflict('This customer has not synced yet. Sync, then try again.', 'CUSTOMER_MISSING');
  return found(customer.store_id === store.id && customer, 'Customer').id;
}

/** What a checkout says, without the visit of somebody else. */
export const withOwnVisit = (cloud: Cloud, actor: Actor, checkout: JsonRecord): JsonRecord =>
  mayNameVisit(cloud, actor, firstText(checkout.visit_id) ?? '') ? checkout : omit(checkout, ['visit_id']);

interface Why {
  id?: string;
  created_at?: string;
  cause?: LedgerCause;
  request_key?: string;
  notes: string;
}

/** The visit on which it was asked for, once that is here. What is booked under this id waits for it until then. */
function visitOf(cloud: Cloud, { checkout, user_id }: Charge, id: string, is_payment: boolean): string | null {
  const visit_id = firstText(asRecord(checkout).visit_id);
  if (!visit_id || cloud.db.get('agent_visits', visit_id)) return visit_id;
  awaitVisit(cloud, { id, visit_id, user_id, is_payment });
  return null;
}

function writeLedger(cloud: Cloud, charge: Charge, type: string, amount_cents: number, why: Why) {
  const { customer_id, store_id, sale_id: transaction_id, user_id: recorded_by } = charge;
  const id = why.id ?? newSyncUuid();
  const visit_id = visitOf(cloud, charge, id, true);
  const row = { customer_id, store_id, transaction_id, recorded_by, visit_id, type, amount_cents, ...why };
  return saveLedgerRow(cloud, { ...row, id });
}

function takeStock(cloud: Cloud, store: Row<'stores'>, charge: Charge, vanId?: string): void {
  const location = requireLocation(cloud, store, vanId);
  for (const line of linesOf(cloud, String(charge.sale_id))) {
    const { product_id } = line;
    if (!product_id || !cloud.db.get('products', product_id)) continue;
    moveStock(cloud, location, {
      product_id,
      quantity_change: roundQuantity(-(line.base_quantity ?? line.quantity)),
      adjustment_type: 'sale',
      reason: `Sale ${charge.sale_id}`,
      adjusted_by: charge.user_id,
      reference_type: 'sale',
      reference_id: charge.sale_id,
    });
  }
}

/** A wallet charge brings no breakdown of its own. A coupon has taken its share off each of the lines' taxes. */
const taxBreakdownOf = (lines: JsonRecord[], taxCents: number) =>
  buildTaxBreakdownSnapshot(
    shareTax(
      lines.flatMap((line) => asRecords(asRecord(line.metadata).tax_components)),
      taxCents,
    ),
  );

function makeSale(cloud: Cloud, charge: Charge, id: string): void {
  const { store_id, user_id, customer_id, amount_cents } = charge;
  const store = found(cloud.db.get('stores', store_id), 'Outlet');
  const { cartItems, ...checkout } = asRecord(charge.checkout);
  const lines = asRecords(cartItems).map((line) => omit(line, ['id']));
  const total_cents = firstNumber(checkout.total_cents) ?? amount_cents;
  // The credit may have been spent while the customer was deciding. What is missing then is owed.
  const creditApplied = clamp(total_cents - amount_cents, 0, storeCreditOf(cloud, customer_id));
  const debtAmount = total_cents - amount_cents - creditApplied;
  const isLater = isForLater(checkout);
  const ownVan = { store_id, location_type: 'agent_bag', assigned_user_id: user_id, deleted_at: null };
  const van = checkout.visit_id && !isLater ? cloud.db.find('inventory_locations', ownVan) : undefined;
  const isWalkIn = !customer_id || cloud.db.get('customers', customer_id)?.is_default === 1;
  const metadata = {
    tax_breakdown: taxBreakdownOf(lines, wholeCents(checkout.tax_cents)),
    ...omit(checkout, ['visit_id']),
    cashier_id: user_id,
    ...(debtAmount > 0 && { isPartial: true, debtAmount }),
    creditApplied,
    discount_cents: Math.max(0, sumBy(lines, (line) => wholeCents(line.subtotal_cents)) - total_cents),
    amountReceivedCents: amount_cents,
    charge_proof: chargeProof(cloud, charge),
    fulfillmentStatus: isLater ? 'placed' : isWalkIn ? 'delivered' : 'not_required',
    source: {
      type: 'pos',
      platform: 'pos',
      channel: checkout.visit_id ? 'field' : 'in_store',
      fulfillment_mode: isLater ? 'deliver_later' : 'take_now',
      ...pick(checkout, ['fulfillment_source_type', 'fulfillment_source_location_id']),
      ...(van && { fulfillment_source_type: 'agent_bag', fulfillment_source_location_id: van.id }),
    },
  };
  const transaction = {
    ...pick(checkout, ['subtotal_cents', 'tax_cents', 'partner_id', 'price_book_id', 'notes']),
    id,
    visit_id: visitOf(cloud, charge, id, false),
    tenant_id: store_id,
    cashier_id: user_id,
    user_id,
    customer_id,
    total_cents,
    total_amount_cents: total_cents,
    payment_method: charge.method,
    payment_ref: charge.id,
    metadata,
  };
  saveTransaction(cloud, store, { transaction, lines, idempotencyKey: charge.idempotency_key });
  if (!isLater) takeStock(cloud, store, charge, van?.id);
  if (creditApplied > 0)
    writeLedger(cloud, charge, 'debit', creditApplied, { cause: 'credit_spent', notes: storeCreditAppliedNote(id) });
  if (debtAmount > 0)
    writeLedger(cloud, charge, 'debit', debtAmount, { notes: `Partial payment for transaction ${id}` });
}

function payAccount(cloud: Cloud, charge: Charge, customer_id: string, created_at?: string): void {
  const { id, amount_cents, sale_id } = charge;
  const parts = partsPaidBy(cloud, customer_id, amount_cents, sale_id);
  const paidCents = sumBy(parts, ({ cents }) => cents);
  // The debt was paid another way while the customer was deciding.
  const isTooLate = paidCents < charge.owed_cents;
  save(cloud, 'charges', { id, credited_cents: amount_cents - paidCents, ...(isTooLate && { flagged: true }) });
  const typed = `Mobile money payment ${id}`;
  const why: Why =
    parts.length > 0
      ? { notes: paymentIdempotencyNote(id, typed) }
      : { cause: 'added_to_credit', notes: addedToCreditNote(id, typed) };
  const paid = { ...charge, customer_id };
  const fact = { id: accountPaymentId(cloud, charge, customer_id), created_at, request_key: id };
  const payment = writeLedger(cloud, paid, 'mobile_money', -amount_cents, { ...why, ...fact });
  shareOut(cloud, payment, parts);
  for (const { saleId } of parts) refreshSale(cloud, saleId);
}

/** Of a payment that comes from a till, since the cloud was set back. False where it has never been booked here. */
export function bookAccountPaymentAgain(cloud: Cloud, row: Patch<'credit_transactions'> & { id: string }): boolean {
  const [id, store_id, customer_id] = [row.request_key, row.store_id, row.customer_id].map((part) => firstText(part));
  if (!id || !store_id || !customer_id || cloud.db.get('charges', id)) return false;
  const about = { id, store_id, method: 'mobile_money', amount_cents: -Number(row.amount_cents) };
  if (row.id !== accountPaymentId(cloud, about, customer_id)) return false;
  const charge = create(cloud, 'charges', {
    ...about,
    ...{ user_id: row.recorded_by ?? '', sale_id: row.transaction_id, customer_id, status: 'success', due_ms: 0 },
    checkout: pick(row, ['visit_id']),
  });
  payAccount(cloud, charge, customer_id, firstText(row.created_at) ?? undefined);
  return true;
}

function payOrder(cloud: Cloud, charge: Charge, sale: Sale): void {
  const { id, customer_id } = sale;
  const wasOnAccount = openOrder(cloud, sale).isOnAccount;
  if (customer_id) chargeBeforePayment(cloud, id);
  const order = openOrder(cloud, cloud.db.get('sales', id) ?? sale);
  const due = order.pickableCents;
  if (customer_id && order.isOnAccount) {
    // All of it was owed when it was asked for. The oldest debts may have taken what the order has not.
    payAccount(cloud, { ...charge, owed_cents: charge.amount_cents }, customer_id);
    if (!wasOnAccount) tellOfCreditAtDoor(cloud, sale);
    return;
  }
  const over_cents = Math.max(0, charge.amount_cents - due);
  if (over_cents > 0) save(cloud, 'charges', { id: charge.id, flagged: true, over_cents });
  const { tender_cents = 0, till_status = 'pending' } = cloud.db.get('sale_tenders', id) ?? {};
  save(cloud, 'sale_tenders', { id, till_status, tender_cents: tender_cents + Math.min(due, charge.amount_cents) });
  refreshSale(cloud, id);
}

/** Of the sale that it made, as its customer's store credit was spent while they decided. */
export function leftOwingBy(cloud: Cloud, { id, sale_id }: Charge): number | undefined {
  const made = cloud.db.get('transactions', sale_id);
  return made?.payment_ref === id ? (firstNumber(asRecord(made.metadata).debtAmount) ?? undefined) : undefined;
}

/** It pays what its customer owes, and so no sale that names it. */
export const paysAccount = ({ sale_id, customer_id, method }: Charge): boolean =>
  !sale_id && customer_id !== null && method === 'mobile_money';

const holdFunds = (cloud: Cloud, id: string) =>
  save(cloud, 'sales', { id, store_funds_status: 'in_escrow', store_funds_received_at: null });

/** The sale has come back from a till, and its charge with it. */
export function holdFundsAgain(cloud: Cloud, saleId: string): void {
  const charges = cloud.db.where('charges', { sale_id: saleId, status: 'success' });
  if (charges.some(({ method }) => HELD_IN_ESCROW.includes(method))) holdFunds(cloud, saleId);
}

function book(cloud: Cloud, charge: Charge): void {
  const { sale_id: id, store_id, customer_id } = charge;
  if (!id) {
    if (customer_id && paysAccount(charge)) payAccount(cloud, charge, customer_id);
    return;
  }
  const known = cloud.db.get('transactions', id);
  const makesSale = asRecords(asRecord(charge.checkout).cartItems).length > 0;
  if (known && (makesSale || known.store_id !== store_id)) {
    // Whoever could read the id of its sale has given that to another one meanwhile.
    book(cloud, save(cloud, 'charges', { id: charge.id, sale_id: newSyncUuid() }));
    return;
  }
  const order = cloud.db.get('sales', id);
  if (order) {
    payOrder(cloud, charge, order);
    chargeAwaited(cloud, id);
  } else makeSale(cloud, charge, id);
  if (!HELD_IN_ESCROW.includes(charge.method)) return;
  holdFunds(cloud, id);
  const changes = { store_id, payment_ref: charge.id, storeFundsStatus: 'in_escrow' };
  cloud.announce({
    audience: store_id,
    event: 'transaction:updated',
    payload: { id, timestamp: cloud.nowIso(), changes },
  });
}

/** Whoever hears of the answer first, it was sold by whoever asked for the money, at the prices that their till knew. */
function bookAsAsked(cloud: Cloud, charge: Charge): void {
  const { userId, deviceKey, heardMs } = cloud;
  Object.assign(cloud, { userId: charge.user_id, deviceKey: charge.device_key, heardMs: charge.heard_ms });
  const store = found(cloud.db.get('stores', charge.store_id), 'Outlet');
  try {
    tellOfWorkAfterwards(cloud, { store, userId: charge.user_id }, asRecord(charge.checkout));
    book(cloud, charge);
    const { visit_id, cartItems } = asRecord(charge.checkout);
    const isSale = asRecords(cartItems).length > 0;
    const entry = { request_key: charge.id, transaction_id: charge.sale_id };
    tellOfOthersCustomer(cloud, {
      id: isSale ? undefined : cloud.db.find('credit_transactions', entry)?.id,
      store_id: charge.store_id,
      customer_id: charge.customer_id,
      visit_id: firstText(visit_id),
      cashier_id: isSale ? charge.user_id : null,
      transaction_id: isSale ? null : charge.sale_id,
    });
  } finally {
    Object.assign(cloud, { userId, deviceKey, heardMs });
  }
}

/** The charge as it stands now: one whose time has come gets its answer, once. */
export function currentCharge(cloud: Cloud, reference: string | undefined): Charge {
  const charge = found(cloud.db.get('charges', reference), 'Payment');
  if (charge.status !== 'pending' || cloud.now() < charge.due_ms) return charge;
  // Its customer may have been made one with another while they decided.
  const customer_id = survivorId(cloud, 'customers', charge.customer_id);
  const ended = save(cloud, 'charges', { id: charge.id, customer_id, status: charge.answer ?? 'abandoned' });
  if (ended.status === 'success') {
    bookAsAsked(cloud, ended);
    bringBackVisits(cloud, asRecord(ended.checkout));
    restoreAccountHolders(cloud);
    noteOwedTooMuch(cloud);
  }
  return found(cloud.db.get('charges', reference), 'Payment');
}

/** Its customer may take half an hour over it. Meanwhile the till hears of new prices, and goes by those that it has asked for. */
export const askedBy = (cloud: Cloud, storeId: string) => ({
  device_key: cloud.deviceKey,
  heard_ms: newsMsOf(cloud, storeId),
});

/** Asks the wallet, which answers whether or not the till is still listening. */
export function chargeWallet(cloud: Cloud, phone: string, charge: Patch<'charges'> & { store_id: string }): Charge {
  const digit = walletDigit(cloud, phone);
  const waitMs = digit === '3' ? WALLET_LAPSES_MS : ['1', '5'].includes(digit) ? 0 : WALLET_ANSWERS_MS;
  const { id } = create(cloud, 'charges', {
    ...charge,
    id: `MM-${newSyncUuid().slice(0, 13).toUpperCase()}`,
    ...askedBy(cloud, charge.store_id),
    method: 'mobile_money',
    answer: digit === '3' ? null : digit === '2' ? 'failed' : 'success',
    flagged: digit === '5',
    due_ms: cloud.now() + waitMs,
  });
  setTimeout(() => {
    try {
      if (cloud.db.isOpen && cloud.db.get('charges', id)) cloud.write(() => currentCharge(cloud, id));
    } catch (error) {
      console.error(`[cloud] The charge ${id} could not be settled:`, error);
    }
  }, waitMs + 20).unref();
  return currentCharge(cloud, id);
}
