// An order may be changed, or paid in part, while its customer counts the money that somebody has asked for.
import { formatCurrency } from '#lib/money.ts';
import { choose, confirm, showInfo } from '#platform/alerts.ts';
import { type AskedSum, OwesAnotherSum } from '#services/sales/fulfillment/settlement.ts';

/** All that was asked for. */
export const inFull = (cents: number): AskedSum => ({ askedCents: cents, receivedCents: cents });

const TITLE = 'The order owes another sum now';

/** Null when nothing is to be recorded. */
async function askAgain({ owedCents, hasAccount, message }: OwesAnotherSum, inHandCents: number, currency: string) {
  const [owed, inHand, difference] = [owedCents, inHandCents, Math.abs(owedCents - inHandCents)].map((cents) =>
    formatCurrency(cents, currency),
  );
  const sums = (receivedCents: number | null): AskedSum | null =>
    receivedCents === null ? null : { askedCents: owedCents, receivedCents };
  if (owedCents === 0) {
    showInfo(
      'Nothing is owed any more',
      `${message} ${inHand} was not recorded again. If it is other money, hand it back.`,
    );
    return null;
  }
  const news = `It was changed or paid in part meanwhile, and owes ${owed}. You have asked for ${inHand}.`;
  if (owedCents > inHandCents) {
    const all = { text: `${owed} received`, answer: owedCents };
    const part = { text: `Only ${inHand} received`, answer: inHandCents };
    const fate = hasAccount
      ? `Ask for ${difference} more, or leave that to be collected.`
      : `Ask for ${difference} more.`;
    return sums(await choose(TITLE, `${news} ${fate}`, hasAccount ? [all, part] : [all]));
  }
  if (hasAccount) {
    const kept = `The ${difference} beyond that goes onto the customer's account.`;
    return (await confirm(TITLE, `${news} ${kept}`, { confirmText: `${inHand} received` })) ? sums(inHandCents) : null;
  }
  const options = { confirmText: `${owed} received` };
  return (await confirm(TITLE, `${news} Hand back ${difference}.`, options)) ? sums(owedCents) : null;
}

/** Records what was asked for. Where the order owes another sum by now, it asks again. Null when that was cancelled. */
export async function recordAsked<Done>(
  askedCents: number,
  currency: string,
  record: (sums: AskedSum) => Promise<Done>,
): Promise<Done | null> {
  let sums: AskedSum | null = inFull(askedCents);
  while (sums) {
    try {
      return await record(sums);
    } catch (error) {
      if (!(error instanceof OwesAnotherSum)) throw error;
      sums = await askAgain(error, sums.receivedCents, currency);
    }
  }
  return null;
}
