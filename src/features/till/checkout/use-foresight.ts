// Reads ahead what a sale will need, so that nobody waits for it once they have paid.
import { useEffect, useEffectEvent } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { attempt } from '#lib/attempt.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { listCustomerDebtLines } from '#services/sales/allocations/debt-lines.ts';
import { foreseeUnderWay } from '#services/sales/payments/online/under-way.ts';
import type { SaleLinePayload } from '#services/sales/payments/tenders/checkout-metadata.ts';
import { isNamedCustomer } from '#services/till/checkout/customer-rules.ts';
import { foresee, type Payment } from '#services/till/checkout/payment.ts';

/** Answers how much of the customer's debts a cheque is to pay. */
export function useForesight(payment: Payment, tender: PaymentMethodId | null, cartItems: SaleLinePayload[]): number {
  // `usePayment` builds a new payment object on each render while no charge is out. As an effect
  // event this reads the latest one without making the effect below run each time. With the list
  // open, it looks ahead for cash.
  const lookAhead = useEffectEvent(() => foresee(payment, tender ?? 'cash'));
  const { customer } = payment;
  const totalCents = payment.metadata.total_cents;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the answers depend on
  useEffect(() => {
    void attempt('[PaymentCheckout] Could not read ahead for the sale', lookAhead);
  }, [cartItems, totalCents, customer, tender]);

  // Null for a walk-in, which switches off both the look for payments under way and the debt
  // query.
  const [storeId, payerId] = [payment.metadata.store_id, isNamedCustomer(customer) ? customer.id : null];
  useEffect(() => {
    if (payerId) foreseeUnderWay({ storeId, customerId: payerId });
  }, [storeId, payerId]);

  const isInDebt = payerId !== null && readBalance(customer?.credit_balance_cents).dueCents > 0;
  // A walk-in and a customer who owes nothing get 0 without a read of the debt lines.
  const readAwaiting = async (db?: LocalDb) =>
    payerId && isInDebt ? (await listCustomerDebtLines(storeId, payerId, undefined, db)).awaitingCents : 0;
  // Also 0 until the first answer is there, so the caller can't tell "nothing awaited" from "not
  // read yet".
  const { data: awaitingCents = 0 } = useLocalQuery(readAwaiting, [storeId, payerId, isInDebt]);
  return awaitingCents;
}
