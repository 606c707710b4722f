/*
 * Works out which steps a cheque may take next for this user, and carries out the one chosen. A
 * step runs in a fixed order: confirm if needed, update the status, read the customer's balance
 * again, then tell the result and call `onDone`. The caller supplies the words for each step, so
 * different screens can phrase them in their own way.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { formatCurrency } from '#lib/money.ts';
import { moreThanOwed, readBalance } from '#lib/trade/money/account-balance.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { errorMessage } from '#lib/values.ts';
import type { NextChequeStatus } from '#services/customers/cheques/details.ts';
import { nextChequeActions } from '#services/customers/cheques/queue.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { canConfirmCheque, canMarkChequeDeposited } from '#services/customers/collecting/collect-rules.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { confirm, showErrorToast, showSuccessToast, useAction } from '#ui/index.ts';

interface Cheque {
  id: string;
  status: string | null;
  cents: number;
  customerName: string;
  currencyCode: string;
}

/** The steps that this user may take next with a cheque. `take` asks first, as neither end can be undone. */
export function useChequeSteps(
  { id, status, cents, customerName, currencyCode }: Cheque,
  wordsOf: (step: NextChequeStatus) => { label: string; done: string },
  onDone?: () => void,
) {
  const { can, role } = usePermission();
  // Depositing hangs on the right to process payments, while clearing or bouncing hangs on the
  // role, so a user may have one without the other.
  const mayDeposit = canMarkChequeDeposited(can('payments', 'process'));
  const { run: take, busy } = useAction(async (step: NextChequeStatus) => {
    const { label, done } = wordsOf(step);
    const question = `${formatCurrency(cents, currencyCode)} from ${customerName}. This cannot be undone.`;
    const options = { confirmText: label, destructive: step === 'bounced' };
    // The button that clears it appears under the finger that pressed "deposited".
    if (step !== 'deposited' && !(await confirm(`${label}?`, question, options))) return;
    try {
      // Read from the store at the time of the press, so the step is recorded under the user
      // signed in then.
      const { user } = useAuthStore.getState();
      const cheque = await updateChequeStatus(id, step, { userId: user?.id, displayName: personName(user) });
      // The debt may have been paid in cash while the cheque was at the bank.
      const { storeCreditCents } = readBalance((await getCustomerById(cheque.customer_id))?.credit_balance_cents);
      // Only a cleared cheque can leave an excess, and never more than its own amount. A cheque of
      // 50000 cents with 12000 of store credit afterwards gives 12000; with 80000 of credit it
      // gives 50000.
      const excessCents = step === 'cleared' ? Math.min(cents, storeCreditCents) : 0;
      const excess = excessCents > 0 && moreThanOwed(excessCents, currencyCode);
      // The toast stays longer when it also has to tell of the excess.
      showSuccessToast(excess ? `${done}. ${excess}.` : done, { duration: excess ? 'long' : 'short' });
      onDone?.();
    } catch (error) {
      showErrorToast(errorMessage(error, 'Could not update cheque'));
    }
  });
  return { steps: nextChequeActions(status, mayDeposit, canConfirmCheque(role)), take, busy };
}
