// What completing each tender does. None throws: the outcome says what the sheet is to do next.

import { validateCollectInput } from '#services/customers/collecting/collect-rules.ts';
import { withinCreditLimit } from '#services/customers/collecting/credit-limit.ts';
import type { Customer } from '#services/customers/types.ts';
import { makeWayForPayment } from '#services/sales/payments/online/open-charges.ts';
import { mayBookSale, mayTakePayment } from '#services/sales/payments/online/under-way.ts';
import { pendingCheque } from '#services/sales/payments/tenders/ledger-entries.ts';
import type { ChequeInput } from '#services/sales/payments/types.ts';
import { useCartStore } from '#state/cart-store.ts';
import { CART_SUBJECT, chargeOfCart } from '../cart/standing.ts';
import type { CashResult } from './cash-tender.ts';
import { isNamedCustomer } from './customer-rules.ts';
import { type CashThenCheque, chargeOf, type Payment, planFor, refused, send, type TenderOutcome } from './payment.ts';
import { preCheckProblem, SALE_CHANGED_MESSAGE } from './pre-checks.ts';

type Outcome = Promise<TenderOutcome>;

/** A queue waits behind this sale. The answer was asked for when its payment was opened. */
const PATIENCE_MS = 800;

/** The same customer may have been prompted at another till, and sent here when nothing came. */
async function mayGoOnBeside({ customer, metadata }: Payment, mayGoOn: typeof mayTakePayment): Promise<boolean> {
  // Without a named customer there is no account under which another till's prompt could be found.
  if (!isNamedCustomer(customer)) return true;
  const beside = CART_SUBJECT + useCartStore.getState().saleId;
  const debt = { storeId: metadata.store_id, customerId: customer.id };
  return mayGoOn(debt, { beside, patienceMs: PATIENCE_MS });
}

/** Before any other payment: what is out for the cart is finished, waited for, or given up on the cashier's word. */
export async function leaveCharge(): Promise<TenderOutcome | null> {
  // With no charge out for the cart, `way` is falsy and the result is null, which tells the caller
  // to go on. 'paid' ends the payment because the money is already in, and 'kept' stops it because
  // the charge stays open.
  const charge = chargeOfCart();
  const way = charge && (await makeWayForPayment(charge.subject));
  if (charge && way === 'paid') return { kind: 'already_paid', method: charge.method };
  return way === 'kept' ? { kind: 'stopped' } : null;
}

/**
 * Wraps a tender so that it runs only once the sale may be paid. The order matters: a sale that is
 * refused anyway must not disturb a charge that is still out, and the customer's payments
 * elsewhere are looked at only after this cart's own charge is settled. Bookings pass
 * `mayBookSale` in place of the default.
 */
export const preChecked =
  <Args extends unknown[]>(action: (payment: Payment, ...args: Args) => Outcome, mayGoOn = mayTakePayment) =>
  async (payment: Payment, ...args: Args): Outcome => {
    const problem = await preCheckProblem(payment);
    if (problem) return refused(problem);
    const unfinished = await leaveCharge();
    if (unfinished) return unfinished;
    return (await mayGoOnBeside(payment, mayGoOn)) ? action(payment, ...args) : { kind: 'stopped' };
  };

export const hasNobodyToDeliverTo = (payment: Payment): boolean =>
  payment.fulfillmentMode === 'deliver_later' && !isNamedCustomer(payment.customer);

/**
 * `cents` is everything the sale adds to the balance, spent store credit included. When this gives
 * false, the callers return 'stopped' without a message of their own.
 */
const mayOwe = ({ metadata, currency }: Payment, { id: customerId }: Customer, cents: number): Promise<boolean> =>
  withinCreditLimit({ customerId, storeId: metadata.store_id, currency }, cents);

/**
 * The value is written under both spellings of the key.
 */
const HANDED_OVER = { fulfillmentStatus: 'delivered', fulfillment_status: 'delivered' } as const;

/**
 * Records cash that `settleCash` has already divided up. Everything that can refuse or stop the
 * sale comes before `send`, so those outcomes leave nothing behind. A balance to be paid by cheque
 * also returns early: the cash is recorded later, together with the cheque, by `payByCheque`.
 */
export const payCash = preChecked(async (payment, cash: CashResult) => {
  if (hasNobodyToDeliverTo(payment)) return { kind: 'needs_customer' };
  const { customer } = payment;
  // `balanceByCheque` is taken out because `amounts` is spread into the saved keys and the
  // receipt, and a sale that gets that far has no cheque part.
  const { balanceByCheque, ...amounts } = cash;
  const { amountReceived, creditApplied, newCredit } = cash;
  // Credit counts as paid: 5000 in cash and 3000 of credit on a charge of 10000 is partial, while
  // 0 in cash and 10000 of credit is not.
  const isPartial = amountReceived + creditApplied < chargeOf(payment);
  if (isPartial) {
    if (!isNamedCustomer(customer)) return refused('Partial payments are not allowed for this customer');
    // Spent store credit raises the balance just as new debt does, so both count against the limit.
    if (!(await mayOwe(payment, customer, newCredit + creditApplied))) return { kind: 'stopped' };
    if (balanceByCheque && payment.chequesEnabled) {
      return { kind: 'needs_cheque', split: { cashReceived: amountReceived, creditApplied, chequeAmount: newCredit } };
    }
  }
  // A customer without a name takes the goods along at once. For a named one this is false, which
  // spreads to nothing and leaves the delivery fields alone.
  const handedOver = !isNamedCustomer(customer) && HANDED_OVER;
  const keys = { ...amounts, isPartial, ...handedOver };
  // `newCredit` has two meanings: in a partial sale it is new debt, otherwise it is change left on
  // the account. Paying 12000 for 10000 with `changeToCredit` deposits 2000; paying 9000 deposits
  // nothing and shows 1000 as debt.
  const creditDeposit = !isPartial && cash.changeToCredit ? newCredit : 0;
  return send(payment, {
    method: 'cash',
    amount: amountReceived,
    keys: { ...keys, originalTotal: chargeOf(payment) },
    receipt: { ...keys, debtAmount: isPartial ? newCredit : 0, creditDeposit },
  });
});

interface ChequeEntry {
  form: ChequeInput;
  banksCount: number;
  /**
   * The parts that `payCash` returned with 'needs_cheque', or null when the cheque is not topping
   * up cash.
   */
  split: CashThenCheque | null;
}

export const payByCheque = preChecked(async (payment, { form, banksCount, split }: ChequeEntry) => {
  if (!isNamedCustomer(payment.customer)) return refused('Select a named customer to take a cheque.');
  const plan = planFor(payment, 'cheque');
  // After cash, the credit agreed in the split is kept and not planned afresh, so that the parts
  // still match what the cashier was shown.
  const creditApplied = split?.creditApplied ?? plan.creditAppliedCents;
  // Credit covers the whole sale, so no cheque is written and the form is not checked.
  if (plan.paidByCredit && !split) {
    return send(payment, { method: 'cheque', amount: 0, keys: { applyStoreCredit: true }, receipt: { creditApplied } });
  }

  const amount = split?.chequeAmount ?? plan.tenderCents;
  // The sale may have changed while the cheque was being written. With 4000 in cash and 3000 of
  // credit, a cheque of 3000 fits a charge of 10000 and one of 2000 is refused. Without a split
  // the same sum checks the plan.
  if ((split?.cashReceived ?? 0) + creditApplied + amount !== chargeOf(payment)) return refused(SALE_CHANGED_MESSAGE);
  const check = validateCollectInput({
    ...form,
    amountCents: amount,
    tender: 'cheque',
    chequeEnabled: true,
    banksCount,
  });
  if (!check.ok) return refused(check.message);
  // It is owed until the cheque clears. After cash, that was asked before the cheque was written.
  if (!split && !(await mayOwe(payment, payment.customer, amount + creditApplied))) return { kind: 'stopped' };
  const chequeDetails = { ...form, chequeNumber: form.chequeNumber.trim() };
  // The cash is stored under two names, both with the same amount. Without a split this is null
  // and adds nothing below.
  const cashPart = split && { splitCashReceivedCents: split.cashReceived, amountReceived: split.cashReceived };
  // In a split the credit is passed as a fixed amount with `applyStoreCredit` off; a cheque alone
  // leaves the flag to the payment's own setting.
  return send(payment, {
    method: 'cheque',
    amount,
    keys: {
      chequeDetails,
      applyStoreCredit: payment.applyCredit && !split,
      ...(split && { ...cashPart, isPartial: true, creditApplied }),
    },
    receipt: {
      cheque_details: pendingCheque(chequeDetails, amount),
      creditApplied,
      ...(split && { ...cashPart, balanceByCheque: true }),
    },
  });
});

/** A sale that is paid later stays pending, unless store credit covers it. */
function booking(payment: Payment, method: 'on_account' | 'cod') {
  // On a charge of 10000, credit of 3000 leaves the sale pending, while credit of 20000 covers it
  // and completes it.
  const { creditAppliedCents, paidByCredit } = planFor(payment, method);
  return { creditApplied: creditAppliedCents, status: paidByCredit ? 'completed' : 'pending' } as const;
}

export const chargeOnAccount = preChecked(async (payment) => {
  if (!isNamedCustomer(payment.customer)) return refused('Select a named customer to charge On account.');
  // The limit is asked for the full charge, not for what remains after credit, because using up
  // credit raises the balance by the same amount.
  if (!(await mayOwe(payment, payment.customer, chargeOf(payment)))) return { kind: 'stopped' };
  const { creditApplied, status } = booking(payment, 'on_account');
  return send(payment, {
    method: 'on_account',
    amount: chargeOf(payment),
    keys: { isOnAccount: true, applyStoreCredit: payment.applyCredit },
    receipt: { isOnAccount: true, creditApplied },
    status,
  });
}, mayBookSale);

/**
 * Without a named customer the outcome asks for one instead of refusing, since there is nobody to
 * deliver to. Unlike `chargeOnAccount`, this does not ask about the credit limit.
 */
export const bookCashOnDelivery = preChecked(async (payment) => {
  if (!isNamedCustomer(payment.customer)) return { kind: 'needs_customer' };
  const { creditApplied, status } = booking(payment, 'cod');
  const flags = { fulfillmentMode: 'deliver_later', fulfillment_mode: 'deliver_later', isCoD: true } as const;
  return send(payment, {
    method: 'cod',
    amount: chargeOf(payment),
    keys: { ...flags, applyStoreCredit: payment.applyCredit },
    receipt: { ...flags, creditApplied },
    status,
  });
}, mayBookSale);

/** Store credit covers the sale, so neither card nor wallet is charged. */
export const completeWithCredit = preChecked(async (payment, method: 'card' | 'mobile_money') => {
  // Whether the credit is enough is not compared here, so callers choose this action only once the
  // plan shows that it is.
  if (hasNobodyToDeliverTo(payment)) return { kind: 'needs_customer' };
  return send(payment, {
    method,
    amount: chargeOf(payment),
    keys: { applyStoreCredit: true, settleWithStoreCredit: true },
    receipt: { creditApplied: planFor(payment, method).creditAppliedCents },
  });
});
