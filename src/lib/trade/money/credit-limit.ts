// A business customer may have a credit limit. The outlet chooses whether going over it warns or blocks. Till and cloud
// ask this one rule before an account grows.
import { firstNumber, isFlagOn } from '../../values.ts';
import { IN_CASH, PAID_LATER } from './payment-methods.ts';

export type CreditLimitVerdict =
  { action: 'allow' } | { action: 'warn' | 'block'; projectedDue: number; limitCents: number };

/** What is to be paid at the door is no credit before it is handed over unpaid, though it stands on the account. */
export const isPaidAtDoor = (method: string | null | undefined): boolean =>
  PAID_LATER.includes(method) && IN_CASH.includes(method);

export interface CreditStanding {
  isBusiness: boolean | number | null;
  balanceCents: number | null;
  limitCents?: number | null;
  block?: boolean | number | null;
}

export function evaluateBusinessCreditLimit(input: CreditStanding & { deltaCents: number }): CreditLimitVerdict {
  const delta = firstNumber(input.deltaCents) ?? 0;
  const limitCents = firstNumber(input.limitCents);
  if (!input.isBusiness || delta <= 0 || limitCents === null) return { action: 'allow' };
  const projectedDue = Math.max(0, (firstNumber(input.balanceCents) ?? 0) + delta);
  if (projectedDue <= limitCents) return { action: 'allow' };
  return { action: isFlagOn(input.block) ? 'block' : 'warn', projectedDue, limitCents };
}
