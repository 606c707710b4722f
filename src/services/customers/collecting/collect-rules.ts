// What a form that takes money for a customer's account must have.

import { localDateString } from '#lib/dates.ts';
import { formatAmount, wholeCents } from '#lib/money.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { joinNotes } from '#lib/trade/money/ledger-notes.ts';
import { creditRowBalanceAmount } from '#lib/trade/money/ledger-rows.ts';
import type { OfferedAt, PaymentEntry } from '#lib/trade/money/payment-methods.ts';
import { OWNER_OR_MANAGER } from '#lib/trade/people/rights.ts';
import { UserError } from '#lib/user-error.ts';
import { firstText, statusWord } from '#lib/values.ts';
import { type ChequeDetails, toBeCleared } from '../cheques/details.ts';

export const CHEQUE_NUMBER_PLACEHOLDER = 'Enter cheque number';

export const MOMO_NETWORKS = [
  { code: 'mtn', name: 'MTN' },
  { code: 'telecel', name: 'Telecel' },
  { code: 'airteltigo', name: 'AirtelTigo' },
] as const;

export type CollectTender = 'cash' | OfferedAt<'account'>;

export type CollectType = PaymentEntry;

export interface CollectWrite {
  type: CollectType;
  chequeDetails: ChequeDetails | null;
  notes: string | null;
}

/**
 * One flat shape serves every tender. The chosen rule reads the fields of its own method, so
 * cheque fields left filled in are ignored once the tender is cash.
 */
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
  // Spreading false adds no key, so a complete cheque gives an empty object. The order of the keys
  // counts as well: the cheque rule below shows the first value, so a cheque that lacks both
  // number and bank is reported for its number.
  return {
    ...(!firstText(cheque.chequeNumber) && { chequeNumber: 'Enter the cheque number' }),
    ...(!cheque.bankCode && { bankCode: noBank }),
    ...(!firstText(cheque.chequeDate) && { chequeDate: 'Select the cheque date' }),
    ...(!firstText(cheque.dueDate) && { dueDate: 'Select the due date' }),
  };
}

/**
 * Codes are compared after statusWord, so 'MTN ' still finds mtn. An unknown or missing code gives
 * undefined, which the mobile money rule reports as no network selected.
 */
const momoNetworkOf = (code: string | null | undefined) => MOMO_NETWORKS.find((each) => each.code === statusWord(code));

export const formatMajorFromCents = (cents: number): string => formatAmount(wholeCents(cents));

export const formatCollectDateYmd = localDateString;

export const momoNetworkName = (code: string | null | undefined): string =>
  momoNetworkOf(code)?.name ?? statusWord(code);

export const formatMomoCollectNote = (momo: {
  network?: string | null;
  phone?: string | null;
  notes?: string | null;
}) => joinNotes(`MoMo ${momoNetworkName(momo.network)} ${firstText(momo.phone) ?? ''}`, momo.notes);

interface CollectRule {
  /** Only where the outlet takes it. */
  isTaken(input: CollectInput): boolean;
  problem(input: CollectInput): string | null;
  write(input: CollectInput): CollectWrite;
}

/**
 * The Record type makes the compiler demand a rule for each CollectTender, so a method newly
 * offered for accounts can't be left without one.
 */
const RULES: Record<CollectTender, CollectRule> = {
  cash: {
    isTaken: () => true,
    problem: () => null,
    write: ({ notes }) => ({ type: 'payment', chequeDetails: null, notes: firstText(notes) }),
  },
  cheque: {
    isTaken: (input) => input.chequeEnabled === true,
    problem: (input) => Object.values(chequeProblems(input))[0] ?? null,
    write(input) {
      const { amountCents, recordedAt, photoUrl } = input;
      // Settled before the object is built because the due date falls back to it. chequeProblems
      // asks for both dates, so the fallbacks count when write runs on input that was not
      // validated.
      const cheque_date = firstText(input.chequeDate) ?? formatCollectDateYmd();
      // toBeCleared is spread first, so the form's fields win over a key of the same name. Without
      // a photo the photo_url key is left out altogether.
      const chequeDetails = {
        ...toBeCleared(wholeCents(amountCents), recordedAt),
        cheque_number: firstText(input.chequeNumber) ?? '',
        bank_code: input.bankCode ?? '',
        ...(photoUrl && { photo_url: photoUrl }),
        cheque_date,
        due_date: firstText(input.dueDate) ?? cheque_date,
      };
      return { type: 'cheque', chequeDetails, notes: firstText(input.notes) };
    },
  },
  mobile_money: {
    isTaken: (input) => input.momoEnabled === true,
    problem({ momoNetwork, momoPhone }) {
      if (!momoNetworkOf(momoNetwork)) return 'Select the MoMo network';
      return firstText(momoPhone) ? null : 'Enter the MoMo number';
    },
    write({ momoNetwork, momoPhone, notes }) {
      const momo = { network: momoNetwork, phone: momoPhone, notes: firstText(notes) };
      return { type: 'mobile_money', chequeDetails: null, notes: formatMomoCollectNote(momo) };
    },
  },
};

/** What the outlet does not take is paid in cash instead; a method that nobody knows is not. */
function ruleFor(input: CollectInput): CollectRule {
  // Object.hasOwn keeps inherited names such as 'toString' from passing as a tender. It has to run
  // before the lookup, which would give undefined for an unknown method and fail on isTaken.
  if (!Object.hasOwn(RULES, input.tender)) throw new UserError(`Unsupported payment method: ${input.tender}`);
  const rule = RULES[input.tender];
  return rule.isTaken(input) ? rule : RULES.cash;
}

export function validateCollectInput(input: CollectInput): { ok: true } | { ok: false; message: string } {
  // Number(null) is 0, so an empty amount fails just like 0, a negative or NaN. A rule is asked
  // only once there is an amount; from then on an unsupported tender throws UserError instead of
  // coming back as a message.
  const hasAmount = Number(input.amountCents) > 0;
  const message = hasAmount
    ? ruleFor(input).problem(input)
    : 'Enter an amount. It can be less than Due, or a deposit when not owing.';
  return message ? { ok: false, message } : { ok: true };
}

/**
 * Checks neither the amount nor the fields, so validateCollectInput should have passed on the same
 * input. Both go through ruleFor and therefore agree on when a method falls back to cash.
 */
export const buildCollectWrite = (input: CollectInput): CollectWrite => ruleFor(input).write(input);

export function previewBalanceAfterPayment(payment: {
  type: CollectType;
  amountCents: number;
  chequeDetails?: ChequeDetails | null;
  currentBalanceCents: number;
}): number {
  // A payment lowers the balance, hence the minus. creditRowBalanceAmount decides how much of the
  // row counts for its type and cheque details: where 3000 counts in full, a balance of 5000
  // becomes 2000.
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
