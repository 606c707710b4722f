import { readMoney } from '#lib/typed-number.ts';
import { type QuickAmount, quickAmounts, settleCash } from '#services/till/checkout/cash-tender.ts';
import { chargeOf, planFor } from '#services/till/checkout/payment.ts';
import type { Checkout } from '../use-checkout.ts';

const NO_OPTIONS = { clearDebt: false, changeToCredit: false, balanceByCheque: false };

export interface CashDraft {
  typed: string | null;
  picked: QuickAmount | null;
  options: typeof NO_OPTIONS;
}

export const NO_CASH: CashDraft = { typed: null, picked: null, options: NO_OPTIONS };

/** The money is on the counter, whoever buys. What it pays off or leaves on an account was the other customer's. */
export const forNextCustomer = ({ typed, picked }: CashDraft): CashDraft => ({
  typed,
  picked: picked?.kind === 'notes' ? picked : null,
  options: NO_OPTIONS,
});

/** Until the cashier says otherwise, the customer has handed over exactly what is due. */
export function cashEntryOf({ payment, credit, cash, setCash, awaitingCents }: Checkout) {
  const { typed, picked, options } = cash;

  const owedCents = planFor(payment, 'cash').owedCents;
  const sale = { chargeCents: chargeOf(payment), creditApplied: credit.cashCents, owedCents, awaitingCents };
  const due = sale.chargeCents - sale.creditApplied;
  const amountReceived = typed ? (readMoney(typed).value ?? 0) : (picked?.amount ?? due);
  const quick = quickAmounts(sale, credit.maxCents, payment.currency);
  // An amount alone clears no debt, even when it would be enough for it.
  const matching = quick.filter(
    ({ amount, kind }) => amount === amountReceived && (kind !== 'clear_debt' || options.clearDebt),
  );

  return {
    sale,
    due,
    typed,
    options,
    quick,
    chosen: matching.find(({ kind }) => kind === picked?.kind) ?? matching[0],
    result: settleCash(sale, { ...options, amountReceived }),
    setOption: (change: Partial<typeof NO_OPTIONS>) => setCash({ ...cash, options: { ...options, ...change } }),
    /** Keep this function and call it later to restore the amount of this render. */
    restore: () => setCash(cash),
    type: (text: string) => setCash({ ...cash, typed: text, picked: null }),
    pick(option: QuickAmount) {
      if (option.kind === 'use_credit') credit.setApply(true);
      setCash({
        typed: null,
        picked: option.kind === 'notes' || option.kind === 'clear_debt' ? option : null,
        options: { ...NO_OPTIONS, clearDebt: option.kind === 'clear_debt' },
      });
    },
  };
}

export type CashEntryState = ReturnType<typeof cashEntryOf>;
