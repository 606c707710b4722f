import { asRecord, firstNumber, firstText } from '#lib/values.ts';

export const chequeStatus = (details: unknown): string | null =>
  firstText(asRecord(details).status)?.toLowerCase() ?? null;

export const chequeAffectsBalance = (details: unknown): boolean => chequeStatus(details) === 'cleared';

/** What a ledger row adds to the customer's debt. A cheque counts only once it has cleared. */
export function creditRowBalanceAmount(
  row: { type?: unknown; amount_cents?: unknown; cheque_details?: unknown } | null | undefined,
): number {
  if (!row || (row.type === 'cheque' && !chequeAffectsBalance(row.cheque_details))) return 0;
  return firstNumber(row.amount_cents) ?? 0;
}
