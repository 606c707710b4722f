/*
 * Tells the members of an outlet which ways of paying it takes, and records that a sale was
 * settled in cash. Settling takes one of two paths. A sale that stands on a customer's account
 * gets a payment row in the ledger, shared out to that sale; any other has its tender marked as
 * settled. Both paths end by refreshing the sale, and both can leave word of a visit that has yet
 * to arrive. Repeats are recognised from what is stored, by a ledger key on the first path and by
 * who was paid on the second.
 */
import { newSyncUuid } from '#lib/ids.ts';
import { METHOD_NAMES, methodsOffered, methodsWhere, type PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { conflict, found } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { signature } from '../core/signing.ts';
import { saveLedgerRow } from '../customers/ledger.ts';
import { openOrder, shareOut } from '../customers/open-orders.ts';
import { awaitVisit, mayNameVisit } from '../field/awaited-visits.ts';
import { visitPaidOn } from '../field/visits.ts';
import { ANY_MEMBER, atOutlet, type WorkCall } from '../members/entries.ts';
import { tellOfOthersCustomer } from '../messages/taken-orders.ts';
import { chargeAwaited } from '../sales/account-debts.ts';
import { bookedOnVisit, notePaidAtDoor } from '../sales/late-payments.ts';
import { isCalledOff, isPaidFor, refreshSale, type Sale } from '../sales/sale-state.ts';
import { laterNotes } from '../sales/transactions.ts';
import { countAsOwed } from '../sales/unknown-debtors.ts';
import { paymentCalls } from './calls.ts';

/**
 * The widest choice that an outlet can make. What it has stored is filtered against these lists,
 * so a method missing here cannot be switched on by a setting.
 */
const POLICY: Record<'defaults' | 'global_enabled' | 'ledger_enabled', string[]> = {
  defaults: ['cash'],
  global_enabled: methodsOffered('till'),
  ledger_enabled: methodsOffered('account'),
};

const DESCRIPTIONS: Partial<Record<PaymentMethodId, string>> = {
  card: 'Debit or credit card',
  mobile_money: "Paid from the customer's wallet",
};

const PROVIDER_METHODS = methodsWhere(({ through }) => through === 'provider').map((id) => ({
  id,
  name: METHOD_NAMES[id],
  description: DESCRIPTIONS[id] ?? '',
}));

/**
 * Null means that no list was stored, which callers must tell apart from a list that came out
 * empty.
 */
const chosenFrom = (offered: string[], choice: unknown): string[] | null =>
  Array.isArray(choice) ? choice.filter((id) => offered.includes(id)) : null;

/**
 * An empty choice of tenders falls back to cash, so there is always a way to pay. An empty choice
 * for paying off accounts stays empty, and only a missing one falls back to the full list.
 */
export function tendersOf(cloud: Cloud, storeId: string) {
  const stored = cloud.db.get('store_settings', storeId)?.pos_payment_methods;
  const choice = asRecord(stored);
  const tenders = chosenFrom(POLICY.global_enabled, choice.methods);
  return {
    global: POLICY,
    effective: tenders?.length ? tenders : POLICY.defaults,
    ledger_enabled: chosenFrom(POLICY.ledger_enabled, choice.ledger_enabled) ?? POLICY.ledger_enabled,
    store: stored ? choice : null,
  };
}

/** A call goes out at once, and its rep's phone may have yet to send the visit. */
function awaitNamedVisit({ cloud, actor, body }: WorkCall, money: { paymentId: string } | { saleId: string }): void {
  const visit_id = firstText(body.visit_id);
  // Nothing is to be awaited if no visit was named, if it has arrived already, or if this member
  // may not name it.
  if (!visit_id || cloud.db.get('agent_visits', visit_id) || !mayNameVisit(cloud, actor, visit_id)) return;
  const awaited = { visit_id, user_id: actor.userId };
  if ('paymentId' in money) awaitVisit(cloud, { ...awaited, id: money.paymentId, is_payment: true });
  // The sale itself may await the visit on which it was booked.
  else awaitVisit(cloud, { ...awaited, id: `paid:${money.saleId}`, is_payment: false, paid_sale_id: money.saleId });
}

const PAID_ALREADY = 'This sale is paid already.';

/**
 * What stands on the customer's account is paid there, today, and the sale stays as it was made. False where nothing
 * does.
 */
function payOffAccount(call: WorkCall, sale: Sale): boolean {
  // Nothing is written before the two ways out that return false or throw, so the caller can go on
  // to the other path with the sale untouched.
  const { cloud, actor, body } = call;
  const { id, store_id, customer_id } = sale;
  const { isOnAccount, pickableCents } = openOrder(cloud, sale);
  // No device can say beforehand that it was done.
  const request_key = signature(cloud, 'settle-cash', `${id}:${actor.userId}`);
  if (!customer_id || !isOnAccount) return false;
  // The key is made of the sale and the member, so a second cashier who settles the same sale does
  // not pass for a repeat.
  const isRepeat = cloud.db.find('credit_transactions', { request_key, transaction_id: id }) !== undefined;
  // With nothing left to pay, a first request is refused and a repeat is let through to get its
  // success below.
  if (pickableCents === 0 && !isRepeat) {
    const isPaid = sale.buyer_payment_status === 'paid';
    const sentence = 'Nothing is owed for this sale. What its customer had paid before covers it.';
    throw conflict(isPaid ? PAID_ALREADY : sentence, 'SALE_ALREADY_PAID');
  }
  // The order may have grown since, or a cheque of it bounced.
  if (pickableCents === 0) return true;
  const visit = visitPaidOn(cloud, cloud.nowIso(), { store_id, customer_id, agent_user_id: actor.userId });
  // The amount is negative because a payment lowers what the customer owes: 4999 still open
  // becomes a row of -4999. A repeat that finds new debt pays it under no key, as the key already
  // stands on the earlier row.
  const payment = saveLedgerRow(cloud, {
    id: newSyncUuid(),
    store_id,
    customer_id,
    transaction_id: id,
    type: 'payment',
    amount_cents: -pickableCents,
    notes: firstText(body.notes) ?? 'Paid in cash',
    recorded_by: actor.userId,
    visit_id: visit?.id ?? bookedOnVisit(cloud, sale) ?? null,
    request_key: isRepeat ? null : request_key,
  });
  // The awaited visit refers to the payment by its id, so the row must be there first.
  if (!visit) awaitNamedVisit(call, { paymentId: payment.id });
  // The whole sum goes to this sale and not to older debts of the customer. The refresh comes
  // after it, so that the sale is worked out with this share.
  shareOut(cloud, payment, [{ saleId: id, cents: pickableCents }]);
  refreshSale(cloud, id);
  tellOfOthersCustomer(cloud, payment);
  return true;
}

export const paymentRoutes = described(paymentCalls, {
  'GET /payments/methods': atOutlet(ANY_MEMBER, (call) => {
    const { effective: allowed, ledger_enabled } = tendersOf(call.cloud, call.actor.store.id);
    return {
      methods: PROVIDER_METHODS.map((method) => ({ ...method, enabled: allowed.includes(method.id) })),
      pos_payment_policy: POLICY,
      allowed_methods: allowed,
      ledger_enabled,
    };
  }),

  'POST /payments/sales/:saleId/settle-cash': atOutlet('payments:process', (call) => {
    // The order matters: a cancelled sale is refused before anything is written, the account is
    // tried next, and the tender is touched last.
    const { cloud, params, body } = call;
    const { store } = call.actor;
    const sale = found(cloud.db.find('sales', { id: params.saleId, store_id: store.id }), 'Sale');
    const { id } = sale;
    if (isCalledOff(sale)) throw conflict('This sale was cancelled.', 'SALE_CANCELLED');
    // This step and the next run before owed_cents is read, so the comparison below is made with
    // the sum as they leave it.
    chargeAwaited(cloud, id);
    countAsOwed(cloud, id);
    const [askedCents, owed_cents] = [firstNumber(body.asked_cents), openOrder(cloud, sale).pickableCents];
    // A cashier who asked for 5000 where 4999 is owed is refused and told the 4999. Where nothing
    // is owed the check is passed over, so that a repeat can still be answered with success.
    if (askedCents !== null && owed_cents > 0 && askedCents !== owed_cents)
      throw conflict('This sale owes another sum by now.', 'OWES_ANOTHER_SUM', { owed_cents });
    if (payOffAccount(call, sale)) return { success: true };
    if (isPaidFor(cloud, sale)) {
      // Only whoever was paid in cash asks once more. Anybody else has money that was not due.
      const tender = cloud.db.get('sale_tenders', id);
      // It counts as a repeat if no card took the money and the tender names nobody or this same
      // member. Another cashier gets the conflict.
      const isRepeat = !tender?.card_by && [undefined, null, call.actor.userId].includes(tender?.paid_by);
      if (isRepeat && sale.payment_method === 'cash') return { success: true };
      throw conflict(PAID_ALREADY, 'SALE_ALREADY_PAID');
    }
    notePaidAtDoor(cloud, id, cloud.nowIso(), undefined, firstText(body.payment_ref) ?? undefined);
    const transaction = cloud.db.get('transactions', id);
    // A visit that the transaction already has is kept, and the one named in the call is then
    // ignored.
    if (!transaction?.visit_id) awaitNamedVisit(call, { saleId: id });
    if (transaction) save(cloud, 'transactions', { id, notes: laterNotes(cloud, transaction, firstText(body.notes)) });
    // Read again after the payment was noted, so a status that is there survives. Pending is
    // written just where there is none.
    const tillStatus = cloud.db.get('sale_tenders', id)?.till_status ?? 'pending';
    save(cloud, 'sale_tenders', { id, settled: true, till_status: tillStatus });
    refreshSale(cloud, id);
    return { success: true };
  }),
});
