import { useEffect, useEffectEvent, useId, useRef, useState } from 'react';
import type { Customer } from '#services/customers/types.ts';
import {
  type CashApplyCreditSession,
  editCashCreditAmount,
  resolveCashApplyCreditSession,
  setCashApplyCredit,
} from '#services/sales/payments/tenders/apply-credit-choice.ts';
import { storeCreditToApplyCents } from '#services/sales/payments/tenders/store-credit-plan.ts';
import { isNamedCustomer } from '#services/till/checkout/customer-rules.ts';

/**
 * Whether the customer's store credit goes into this sale and, for cash, how much of it. `onChanged` hears what is
 * left to pay when another till has changed the credit meanwhile: the money may be on the counter already.
 */
export function useStoreCredit(
  customer: Customer | null,
  saleTotalCents: number,
  onChanged: (dueCents: number) => void,
) {
  const checkoutKey = useId();
  const [chosen, setChosen] = useState<CashApplyCreditSession | null>(null);
  const sale = { named: isNamedCustomer(customer), balanceCents: customer?.credit_balance_cents, saleTotalCents };
  const session = resolveCashApplyCreditSession(chosen, { ...sale, customerKey: customer?.id ?? '', checkoutKey });
  const maxCents = storeCreditToApplyCents({ ...sale, apply: true });

  const { appliedCents } = session;
  const last = useRef({ customer, appliedCents });
  const tell = useEffectEvent(() => onChanged(saleTotalCents - appliedCents));
  useEffect(() => {
    const before = last.current;
    last.current = { customer, appliedCents };
    const isNewBalance = customer !== before.customer && customer?.id === before.customer?.id;
    if (isNewBalance && appliedCents !== before.appliedCents) tell();
  }, [customer, appliedCents]);

  return {
    apply: session.apply,
    cashCents: appliedCents,
    maxCents,
    /** Keep this function and call it later to restore the choice of this render. */
    restore: () => setChosen(chosen),
    setApply: (on: boolean) => setChosen(setCashApplyCredit(session, on, maxCents)),
    setCashCents: (cents: number | null) =>
      setChosen(editCashCreditAmount(session, { cents: cents ?? 0, maxCents, raw: '' })),
  };
}
