// What a form that takes money for a customer's account must have.
import { nonNegativeCents } from '#lib/money.ts';
import { firstText } from '#lib/values.ts';

export interface CollectInput {
  amountCents: number | null;
  tender: 'cash' | 'mobile_money' | 'cheque';
  chequeEnabled?: boolean;
  chequeNumber?: string | null;
  bankCode?: string | null;
  banksCount?: number;
  chequeDate?: string | null;
  dueDate?: string | null;
}

/** What the customer owes; store credit is no due. */
export const customerDueCents = nonNegativeCents;

/** What a cheque lacks, by field, in the order of the form. */
export function chequeProblems(cheque: Omit<CollectInput, 'amountCents' | 'tender'>): Record<string, string> {
  const noBank = cheque.banksCount === 0 ? 'No banks for this country. Ask Overdeck to add them.' : 'Select a bank';
  return {
    ...(!firstText(cheque.chequeNumber) && { chequeNumber: 'Enter the cheque number' }),
    ...(!cheque.bankCode && { bankCode: noBank }),
    ...(!firstText(cheque.chequeDate) && { chequeDate: 'Select the cheque date' }),
    ...(!firstText(cheque.dueDate) && { dueDate: 'Select the due date' }),
  };
}

function firstProblem(input: CollectInput): string | null {
  if (!(Number(input.amountCents) > 0)) return 'Enter an amount. It can be less than Due, or a deposit when not owing.';
  if (input.tender !== 'cheque' || !input.chequeEnabled) return null;
  return Object.values(chequeProblems(input))[0] ?? null;
}

export function validateCollectInput(input: CollectInput): { ok: true } | { ok: false; message: string } {
  const message = firstProblem(input);
  return message ? { ok: false, message } : { ok: true };
}
