// What a payment does to a customer's account, and how that is said before it is recorded.

import { getCurrencySymbol, nonNegativeCents, plainAmount, wholeCents } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { firstText } from '#lib/values.ts';

/**
 * storeCreditCents stands on both outcomes, so a caller can read it before looking at ok. A
 * refused payment has 0.
 */
export type PaymentDueCheck = { storeCreditCents: number } & (
  | { ok: true; needsBalanceConfirm: boolean }
  | { ok: false; message: string }
);

export const paymentStoreCreditCents = (dueCents: number | null | undefined, amountCents: number): number =>
  Math.max(0, wholeCents(amountCents) - nonNegativeCents(dueCents));

export function validatePaymentAgainstCustomerDue(payment: {
  dueCents: number | null | undefined;
  amountCents: number;
  type: string;
}): PaymentDueCheck {
  if (wholeCents(payment.amountCents) <= 0) return { ok: false, message: 'Enter a valid amount', storeCreditCents: 0 };
  // A payment that clears later is not money yet, so it leaves no credit and needs no question,
  // even when it is above Due. Otherwise 5000 on a Due of 3000 leaves 2000.
  const over = CLEARS_LATER.includes(payment.type) ? 0 : paymentStoreCreditCents(payment.dueCents, payment.amountCents);
  return { ok: true, storeCreditCents: over, needsBalanceConfirm: over > 0 };
}

export const balanceRemainderConfirmMessage = (cents: number, currencyCode: string): string =>
  cents > 0
    ? `This is ${getCurrencySymbol(currencyCode)}${plainAmount(cents)} more than they owe. The rest goes to their balance. Continue?`
    : 'Record this payment?';

/**
 * Both can hold at once: the balance is a net figure, so an account in credit may still have
 * single debts open that the credit can settle.
 */
export const creditStartsOn = (account: { balanceCents: number; openDebtCents: number }): boolean =>
  readBalance(account.balanceCents).storeCreditCents > 0 && account.openDebtCents > 0;

/**
 * Owing 1000 and paying 3000 gives -2000, which is credit. Money that doesn't move the balance yet
 * leaves it as it was.
 */
export const balanceAfterMoneyPayment = (payment: {
  balanceCents: number;
  moneyCents: number;
  moneyMovesBalance: boolean;
}): number => wholeCents(payment.balanceCents) - (payment.moneyMovesBalance ? nonNegativeCents(payment.moneyCents) : 0);

export const salesCountLabel = (count: number): string => counted(count, 'sale');

export function recordPaymentConfirmSentence(input: {
  customerName?: string | null;
  creditCents: number;
  moneyCents: number;
  salesCount: number;
  balanceAfterCents: number;
  tenderLabel?: string | null;
  moneyMovesBalance?: boolean;
  /** False while something stays owed on one of the sales, or waits on a cheque. */
  paysInFull?: boolean;
  currencyCode: string;
}): string {
  // Whole amounts lose their decimals and others keep two: 5000 is said as 50, 5050 as 50.50.
  const say = (cents: number) => getCurrencySymbol(input.currencyCode) + (cents / 100).toFixed(cents % 100 ? 2 : 0);
  const name = firstText(input.customerName) ?? 'Customer';
  const tender = firstText(input.tenderLabel) ?? 'cash';
  const credit = nonNegativeCents(input.creditCents);
  const money = nonNegativeCents(input.moneyCents);
  const count = nonNegativeCents(input.salesCount);
  const after = wholeCents(input.balanceAfterCents);
  const { dueCents, storeCreditCents } = readBalance(after);
  const [owe, left] = [say(dueCents), say(storeCreditCents)];
  const moves = input.moneyMovesBalance !== false;
  const sales = salesCountLabel(count);

  // after + money is the balance before the payment, which holds only if the money moves it. At 0
  // or below nothing was owed, so the whole amount becomes credit. With 5000 paid and -2000 after,
  // 3000 was owed, and the last sentence is used instead.
  if (moves && credit === 0 && money > 0 && count === 0 && after + money <= 0) {
    return `Add ${say(money)} to ${name}'s credit. New credit: ${left}.`;
  }
  // Credit spent on sales is not taken off again here: the sales were already counted in the
  // balance. That is why these sentences say that the credit stays.
  if (credit > 0 && count > 0) {
    const nowPaid = count === 1 ? ' This sale is now paid.' : ' These sales are now paid.';
    // Leaving paysInFull out counts as paid in full; it takes an explicit false to drop the claim.
    const paid = input.paysInFull === false ? '' : nowPaid;
    const taken = count === 1 ? 'this sale was already taken off it' : 'these sales were already taken off it';
    const stays = `${name}'s credit stays ${left} because ${taken}.`;
    if (money === 0) return `Use credit to pay ${sales} (${say(credit)}).${paid} ${stays}`;
    const given = `${say(money)} ${tender}`;
    const pays = `to pay ${sales} (${say(credit + money)}).${paid}`;
    // Money that moves the balance calls for the new amount owed. Money that waits to clear
    // changes nothing yet, so that sentence says so and names no debt.
    return moves
      ? `Use credit (${say(credit)}) and ${given} ${pays} ${name} will owe ${owe}. Credit stays ${left}: ${taken}, and the ${given} is what changed the balance.`
      : `Use credit (${say(credit)}) and a ${given} ${pays} ${stays} The ${tender} does not change it until it clears.`;
  }
  if (money === 0) return `Nothing to record for ${name}.`;
  return `Use ${say(money)} ${tender}${count > 0 ? ` to pay ${sales}` : ''}. ${name} will owe ${owe}. Credit left: ${left}.`;
}
