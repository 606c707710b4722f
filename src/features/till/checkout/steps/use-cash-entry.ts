/*
 * Holds the cash amount as typed text or a picked quick amount, plus the account options, and
 * settles them afresh on every render. Typing and picking clear each other, so at most one of them
 * sets the amount.
 */
import { useState } from 'react';
import { parseCurrency } from '#lib/money.ts';
import { type QuickAmount, quickAmounts, settleCash } from '#services/till/checkout/cash-tender.ts';
import { chargeOf, planFor } from '#services/till/checkout/payment.ts';
import type { Checkout } from '../use-checkout.ts';

const NO_OPTIONS = { clearDebt: false, changeToCredit: false, balanceByCheque: false };

/** Until the cashier says otherwise, the customer has handed over exactly what is due. */
export function useCashEntry({ payment, credit }: Checkout) {
  const [typed, setTyped] = useState<string | null>(null);
  const [picked, setPicked] = useState<QuickAmount | null>(null);
  const [options, setOptions] = useState(NO_OPTIONS);

  const owedCents = planFor(payment, 'cash').owedCents;
  const sale = { chargeCents: chargeOf(payment), creditApplied: credit.cashCents, owedCents };
  const due = sale.chargeCents - sale.creditApplied;
  // Typed text wins, then the pick, then what is due. Emptied text counts as nothing typed.
  const amountReceived = typed ? parseCurrency(typed) : (picked?.amount ?? due);
  const quick = quickAmounts(sale, credit.maxCents, payment.currency);
  // Several kinds can share an amount. The kind that was picked is then preferred, or else the
  // first match.
  const matching = quick.filter(({ amount }) => amount === amountReceived);

  return {
    sale,
    due,
    typed,
    options,
    quick,
    chosen: matching.find(({ kind }) => kind === picked?.kind) ?? matching[0],
    result: settleCash(sale, { ...options, amountReceived }),
    setOption: (change: Partial<typeof NO_OPTIONS>) => setOptions({ ...options, ...change }),
    /** Keep this function and call it later to restore the amount of this render. */
    restore() {
      setTyped(typed);
      setPicked(picked);
    },
    type(text: string) {
      setTyped(text);
      setPicked(null);
    },
    pick(option: QuickAmount) {
      if (option.kind === 'use_credit') credit.setApply(true);
      setTyped(null);
      // Other kinds store no amount, so the cash follows what is due: if credit lowers that from
      // 5000 to 3000, the amount received becomes 3000.
      setPicked(option.kind === 'notes' || option.kind === 'clear_debt' ? option : null);
      setOptions({ ...NO_OPTIONS, clearDebt: option.kind === 'clear_debt' });
    },
  };
}

export type CashEntryState = ReturnType<typeof useCashEntry>;
