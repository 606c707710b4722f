import { useId, useState } from 'react';
import type { Customer } from '#services/customers/types.ts';
import {
  type CashApplyCreditSession,
  editCashCreditAmount,
  resolveCashApplyCreditSession,
  setCashApplyCredit,
} from '#services/sales/payments/apply-credit-choice.ts';
import { storeCreditToApplyCents } from '#services/sales/payments/store-credit-plan.ts';
import { isNamedCustomer } from '#services/till/checkout/customer-rules.ts';

/** Whether the customer's store credit goes into this sale and, for cash, how much of it. */
export function useStoreCredit(customer: Customer | null, saleTotalCents: number) {
  const checkoutKey = useId();
  const [chosen, setChosen] = useState<CashApplyCreditSession | null>(null);
  const sale = { named: isNamedCustomer(customer), balanceCents: customer?.credit_balance_cents, saleTotalCents };
  const session = resolveCashApplyCreditSession(chosen, { ...sale, customerKey: customer?.id ?? '', checkoutKey });
  const maxCents = storeCreditToApplyCents({ ...sale, apply: true });
  return {
    apply: session.apply,
    cashCents: session.appliedCents,
    maxCents,
    /** Keep this function and call it later to restore the choice of this render. */
    restore: () => setChosen(chosen),
    setApply: (on: boolean) => setChosen(setCashApplyCredit(session, on, maxCents)),
    setCashCents: (cents: number | null) =>
      setChosen(editCashCreditAmount(session, { cents: cents ?? 0, maxCents, raw: '' })),
  };
}
