// What a form that takes money for a customer's account must have.

import { localDateString } from '#lib/dates.ts';
import { formatAmount, wholeCents } from '#lib/money.ts';
import { nowIso } from '#lib/time.ts';
import { readBalance } from '#lib/trade/account-balance.ts';
import { joinNotes } from '#lib/trade/ledger-notes.ts';
import { creditRowBalanceAmount } from '#lib/trade/ledger-rows.ts';
import type { OfferedAt } from '#lib/trade/payment-methods.ts';
import { OWNER_OR_MANAGER } from '#lib/trade/rights.ts';
import { firstText, statusWord } from '#lib/values.ts';
import type { ChequeDetails } from '../cheques/details.ts';

export const CHEQUE_NUMBER_PLACEHOLDER = 'Enter cheque number';

export const MOMO_NETWORKS = [
  { code: 'mtn', name: 'MTN' },
  { code: 'telecel', name: 'Telecel' },
  { code: 'airteltigo', name: 'AirtelTigo' },
] as const;

export type CollectTender = 'cash' | OfferedAt<'account'>;

export type CollectType = 'payment' | OfferedAt<'account'>;

export interface CollectWrite {
  type: CollectType;
  chequeDetails: ChequeDetails | null;
  notes: string | null;
}

export interface CollectInput {
  amountCents: number | null;
  tender: CollectTender;
  chequeEnabled?: boolean;
  chequeNumber?: string | null;
  bankCode?: string | null;
  banksCount?: number;
  chequeDate?: string | null;
  dueDate?: string | null;
  photoUrl?: string | null;
  momoEnabled?: boolean;
  momoNetwork?: string | null;
  momoPhone?: string | null;
  notes?: string | null;
  recordedAt?: string;
}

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

const isCheque = (input: CollectInput) => input.tender === 'cheque' && input.chequeEnabled === true;

const isMomo = (input: CollectInput) => input.tender === 'mobile_money' && input.momoEnabled === true;

const momoNetworkOf = (code: string | null | undefined) => MOMO_NETWORKS.find((each) => each.code === statusWord(code));

function firstProblem(input: CollectInput): string | null {
  if (!(Number(input.amountCents) > 0)) return 'Enter an amount. It can be less than Due, or a deposit when not owing.';
  if (isCheque(input)) return Object.values(chequeProblems(input))[0] ?? null;
  if (!isMomo(input)) return null;
  if (!momoNetworkOf(input.momoNetwork)) return 'Select the MoMo network';
  return firstText(input.momoPhone) ? null : 'Enter the MoMo number';
}

export function validateCollectInput(input: CollectInput): { ok: true } | { ok: false; message: string } {
  const message = firstProblem(input);
  return message ? { ok: false, message } : { ok: true };
}

export const formatMajorFromCents = (cents: number): string => formatAmount(wholeCents(cents));

export const formatCollectDateYmd = localDateString;

export const momoNetworkName = (code: string | null | undefined): string =>
  momoNetworkOf(code)?.name ?? statusWord(code);

export const formatMomoCollectNote = (momo: {
  network?: string | null;
  phone?: string | null;
  notes?: string | null;
}) => joinNotes(`MoMo ${momoNetworkName(momo.network)} ${firstText(momo.phone) ?? ''}`, momo.notes);

function receivedCheque(input: CollectInput): ChequeDetails {
  const at = input.recordedAt ?? nowIso();
  const chequeDate = firstText(input.chequeDate) ?? formatCollectDateYmd();
  return {
    cheque_number: firstText(input.chequeNumber) ?? '',
    amount_cents: wholeCents(input.amountCents),
    bank_code: input.bankCode ?? '',
    ...(input.photoUrl && { photo_url: input.photoUrl }),
    status: 'pending',
    received_at: at,
    cheque_date: chequeDate,
    due_date: firstText(input.dueDate) ?? chequeDate,
    status_history: [{ status: 'pending', at }],
  };
}

export function buildCollectWrite(input: CollectInput): CollectWrite {
  const notes = firstText(input.notes);
  if (isCheque(input)) return { type: 'cheque', chequeDetails: receivedCheque(input), notes };
  if (!isMomo(input)) return { type: 'payment', chequeDetails: null, notes };
  const momo = { network: input.momoNetwork, phone: input.momoPhone, notes };
  return { type: 'mobile_money', chequeDetails: null, notes: formatMomoCollectNote(momo) };
}

export function previewBalanceAfterPayment(payment: {
  type: CollectType;
  amountCents: number;
  chequeDetails?: ChequeDetails | null;
  currentBalanceCents: number;
}): number {
  const row = {
    type: payment.type,
    amount_cents: -wholeCents(payment.amountCents),
    cheque_details: payment.chequeDetails,
  };
  return wholeCents(payment.currentBalanceCents) + creditRowBalanceAmount(row);
}

export function collectFormSnapshot(customer: { name?: string | null; credit_balance_cents?: number | null } | null) {
  const dueCents = readBalance(customer?.credit_balance_cents).dueCents;
  return { dueCents, customerName: firstText(customer?.name) ?? 'Customer', hasDue: dueCents > 0 };
}

/** Both follow the right to take payments. */
export const canRecordCustomerPayment = (mayTakePayments: unknown): boolean => mayTakePayments === true;
export const canMarkChequeDeposited = canRecordCustomerPayment;

/** Only these may clear or bounce a cheque. */
export const canConfirmCheque = (role: string | null | undefined): boolean => OWNER_OR_MANAGER.includes(role);
