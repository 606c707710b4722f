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

function firstProblem(input: CollectInput): string | null {
  if (!(Number(input.amountCents) > 0)) return 'Enter an amount. It can be less than Due, or a deposit when not owing.';
  if (input.tender !== 'cheque' || !input.chequeEnabled) return null;
  if (!firstText(input.chequeNumber)) return 'Enter the cheque number';
  if (!input.bankCode) {
    return input.banksCount === 0 ? 'No banks for this country. Ask Overdeck to add them.' : 'Select a bank';
  }
  if (!firstText(input.chequeDate)) return 'Select the cheque date';
  return firstText(input.dueDate) ? null : 'Select the due date';
}

export function validateCollectInput(input: CollectInput): { ok: true } | { ok: false; message: string } {
  const message = firstProblem(input);
  return message ? { ok: false, message } : { ok: true };
}
