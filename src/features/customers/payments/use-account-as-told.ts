import { useEffect, useRef } from 'react';
import { attempt } from '#lib/attempt.ts';
import { formatCurrency } from '#lib/money.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { confirm } from '#platform/alerts.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';

const balanceOf = async (customerId: string): Promise<number> =>
  (await getCustomerById(customerId))?.credit_balance_cents ?? 0;

function standing(cents: number, currency: string, words: { owes: string; has: string }): string {
  const { dueCents, storeCreditCents } = readBalance(cents);
  return storeCreditCents > 0
    ? `${words.has} ${formatCurrency(storeCreditCents, currency)} store credit`
    : `${words.owes} ${formatCurrency(dueCents, currency)}`;
}

/**
 * A colleague may take the same money from a customer while a form for it is open. To be asked before it is recorded:
 * false when the account has changed since the form opened, and the payment is not meant to come on top.
 */
export function useAccountAsTold(customerId: string | null, currency: string) {
  const told = useRef<Promise<number | undefined>>(null);
  useEffect(() => {
    if (customerId !== null)
      told.current = attempt('[payments] Could not read the account', () => balanceOf(customerId));
  }, [customerId]);

  return async (customerName: string): Promise<boolean> => {
    const before = await told.current;
    if (customerId === null || before === undefined || before === null) return true;
    const now = await balanceOf(customerId);
    if (before === now) return true;
    const was = standing(before, currency, { owes: 'owed', has: 'had' });
    const is = standing(now, currency, { owes: 'owes', has: 'has' });
    const question = `${customerName} ${was} when you began, and ${is} now. Did a colleague record this payment already?`;
    if (!(await confirm('The account has changed', question, { confirmText: 'Record this one too' }))) return false;
    told.current = Promise.resolve(now);
    return true;
  };
}
