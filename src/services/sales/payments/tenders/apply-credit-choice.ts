// The "Apply credit" switch of a checkout, and the cash tender's field for how much of it.

import { nonNegativeCents, plainAmount } from '#lib/money.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { type CreditStanding, storeCreditToApplyCents } from './store-credit-plan.ts';

/** A new customer or a new checkout gets new keys, and with them a fresh choice. */
interface CheckoutKeys {
  customerKey: string;
  checkoutKey: string;
}

interface ApplyCreditInput extends CheckoutKeys, CreditStanding {
  saleTotalCents: number;
}

/**
 * The two flags are not opposites: a customer without credit has both false, and `apply` can turn
 * true once credit appears.
 */
export interface ApplyCreditChoice extends CheckoutKeys {
  userTurnedOff: boolean;
  apply: boolean;
}

/**
 * While `amountEdited` is false, the amount follows the balance and the sale total. Once true, the
 * typed amount is kept as far as it fits.
 */
export interface CashApplyCreditSession extends ApplyCreditChoice {
  amountEdited: boolean;
  appliedCents: number;
  creditInput: string;
}

/**
 * Zero shows as an empty field, not as "0.00".
 */
const moneyText = (cents: number): string => (cents > 0 ? plainAmount(cents) : '');

const isSameCheckout = (a: CheckoutKeys, b: CheckoutKeys): boolean =>
  a.customerKey === b.customerKey && a.checkoutKey === b.checkoutKey;

export const defaultApplyStoreCredit = (input: CreditStanding & { userTurnedOff?: boolean }): boolean =>
  !input.userTurnedOff && readBalance(input.balanceCents, input.named).storeCreditCents > 0;

/**
 * Only the "turned off" flag is carried over, and only within the same checkout. `apply` is worked
 * out anew each time, so a changed balance takes effect at once.
 */
export function resolveApplyCreditChoice(
  previous: ApplyCreditChoice | null | undefined,
  input: CheckoutKeys & CreditStanding,
): ApplyCreditChoice {
  const { customerKey, checkoutKey } = input;
  const userTurnedOff = !!previous?.userTurnedOff && isSameCheckout(previous, input);
  return { customerKey, checkoutKey, userTurnedOff, apply: defaultApplyStoreCredit({ ...input, userTurnedOff }) };
}

export const chooseApplyCredit = <T extends ApplyCreditChoice>(choice: T, apply: boolean): T => ({
  ...choice,
  apply,
  userTurnedOff: !apply,
});

const withAmount = (choice: ApplyCreditChoice, appliedCents: number): CashApplyCreditSession => ({
  ...choice,
  amountEdited: false,
  appliedCents,
  creditInput: moneyText(appliedCents),
});

export function setCashApplyCredit(session: ApplyCreditChoice, on: boolean, maxCents: number): CashApplyCreditSession {
  // Switching on with nothing to apply leaves `apply` false but does not count as the user turning
  // it off.
  const amount = on ? nonNegativeCents(maxCents) : 0;
  return withAmount({ ...session, userTurnedOff: !on, apply: amount > 0 }, amount);
}

export function editCashCreditAmount(
  session: ApplyCreditChoice,
  typed: { cents: number; maxCents: number; raw: string },
): CashApplyCreditSession {
  // Typing 9000 cents against a limit of 5000 gives 5000. Typing zero counts as switching the
  // credit off.
  const amount = Math.min(nonNegativeCents(typed.cents), nonNegativeCents(typed.maxCents));
  const edited = { ...withAmount(chooseApplyCredit(session, amount > 0), amount), amountEdited: amount > 0 };
  // Text within the limit stays as typed, so "20" does not turn into "20.00" under the user's
  // hands. Above the limit the field shows the capped amount.
  return amount > 0 && typed.cents <= typed.maxCents ? { ...edited, creditInput: typed.raw } : edited;
}

/**
 * Meant to be called again whenever the customer, balance or total changes, with the last session
 * as `previous`.
 */
export function resolveCashApplyCreditSession(
  previous: CashApplyCreditSession | null | undefined,
  input: ApplyCreditInput,
): CashApplyCreditSession {
  const choice = resolveApplyCreditChoice(previous, input);
  const maxCents = storeCreditToApplyCents({ ...input, apply: choice.apply });
  // An amount that was not edited, or that belongs to another checkout, is replaced by the full
  // limit.
  if (!previous?.amountEdited || !isSameCheckout(previous, input)) return withAmount(choice, maxCents);
  // The typed amount passes through the same cap again: 2000 kept from before, with a sale of now
  // 500, applies 500. The next line puts the typed text back, unless nothing is left to apply.
  const kept = editCashCreditAmount(choice, { cents: previous.appliedCents, maxCents, raw: previous.creditInput });
  return kept.apply ? { ...kept, creditInput: previous.creditInput } : kept;
}
