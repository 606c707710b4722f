/*
 * Draws a red banner for each case it is given and lets a person end it in one of two ways. A
 * press goes through `run`: the flags of the case pick the words, a question says what will follow
 * for the drawer or the account, and after a yes `endPaidTwice` gets the case and its end. The
 * component keeps no list of its own, so a banner goes when the caller passes `cases` without it.
 * One `busy` covers the whole list, so a running decision disables the buttons of the other
 * banners too.
 */
import { useOrderNumbers } from '#features/shared/use-order-numbers.ts';
import { SaleNumber } from '#features/shell/sale-number.tsx';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import type { PaidTwiceEnd } from '#lib/trade/money/paid-twice.ts';
import { dotted } from '#lib/values.ts';
import { confirm } from '#platform/alerts.ts';
import { openDrawerForCash } from '#services/printing/triggers.ts';
import { endPaidTwice, type PaidTwiceCase } from '#services/sales/money-back/paid-twice.ts';
import { Banner, Button, Row, useAction } from '#ui/index.ts';

interface PaidTwiceCasesProps {
  cases: readonly PaidTwiceCase[];
  currency: string;
  timeZone: string;
}

/**
 * `back` and `keep` are used twice, as the title of a button and as the confirm text of its
 * question, so the two cannot drift apart. `about` ends in a space because the word "Order"
 * follows it directly.
 */
const WORDS = {
  twice: {
    title: (money: string) => `${money} was handed back in cash a second time`,
    about: 'Two tills paid back the same thing. Ask who has the money. ',
    back: 'It came back',
    keep: 'Write off',
    askBack: 'Did the money come back?',
    askKeep: 'Write this off?',
  },
  packed: {
    title: (money: string) => `${money} was refunded for goods that were packed after all`,
    about: 'One packer found goods missing, another packed them. Ask what the customer got. ',
    back: 'Got them, and paid again',
    keep: 'Leave the refund',
    askBack: 'Has the customer paid it again?',
    askKeep: 'Leave the refund as it is?',
  },
  onAccount: {
    title: (money: string) => `${money} came off the account for goods that were packed after all`,
    about: 'One packer found goods missing, another packed them. Ask what the customer got. ',
    back: 'Got them: charge it again',
    keep: 'Leave it off',
    askBack: 'Charge it to the account again?',
    askKeep: 'Leave it off the account?',
  },
  byCustomer: {
    title: (money: string) => `${money} too much was taken for an order`,
    about: 'It was paid, changed or cancelled at another till. Ask who took the money, and give it back. ',
    back: 'Given back',
    keep: 'Never came in',
    askBack: 'Has the customer got it back?',
    askKeep: 'Was it written down by mistake?',
  },
};

/**
 * The order of the tests counts when several flags are set. A case that is both `packed` and
 * `onAccount` gets the account words, and `byCustomer` wins over both.
 */
const wordsOf = ({ packed, onAccount, byCustomer }: PaidTwiceCase) =>
  byCustomer ? WORDS.byCustomer : onAccount ? WORDS.onAccount : packed ? WORDS.packed : WORDS.twice;

/**
 * Says what the chosen end does to the money. `byCustomer` turns the direction round: there "back"
 * takes cash out of the drawer, while in a plain case it puts cash in. `packed` changes nothing
 * here, as the drawer is affected in the same way.
 */
const outcomeOf = ({ onAccount, byCustomer, byCard }: PaidTwiceCase, isBack: boolean, money: string): string => {
  if (byCustomer)
    return isBack
      ? `${money} goes out of the drawer, and is counted there no longer from today.`
      : `Two tills wrote down one payment. ${money} comes off the ${byCard ? 'card slip' : 'cash'} of the day on which it was noted.`;
  // Has to come before the drawer sentences, since an account case changes a debt and moves no
  // cash.
  if (onAccount) return isBack ? `The customer owes ${money} more.` : `The customer does not pay ${money}.`;
  return isBack
    ? `${money} goes into the drawer, and is counted there from today.`
    : `The customer keeps ${money}, and the drawer stays without it.`;
};

export function PaidTwiceCases({ cases, currency, timeZone }: PaidTwiceCasesProps) {
  const numberOf = useOrderNumbers(cases.map(({ saleId }) => saleId));
  const { run, busy } = useAction(async (paid: PaidTwiceCase, end: PaidTwiceEnd) => {
    const money = formatCurrency(paid.cents, currency);
    const isBack = end === 'came_back';
    const words = wordsOf(paid);
    const agreed = isBack
      ? await confirm(words.askBack, outcomeOf(paid, isBack, money), {
          confirmText: words.back,
        })
      : await confirm(words.askKeep, outcomeOf(paid, isBack, money), {
          confirmText: words.keep,
          destructive: true,
        });
    // A no leaves the case as it was: nothing is stored and the drawer stays shut.
    if (!agreed) return;
    await endPaidTwice(paid, end);
    // Comes after the await, so a failed `endPaidTwice` does not open the drawer. It opens for
    // cash in either direction, into it or back to a customer, but not for an account. The call is
    // not awaited, so the buttons do not wait for it.
    if (isBack && !paid.onAccount) void openDrawerForCash();
  });

  // The key joins the transaction and the time, which keeps two cases of one transaction apart.
  return cases.map((paid) => (
    <Banner
      key={paid.transactionId + paid.at}
      tone="danger"
      title={wordsOf(paid).title(formatCurrency(paid.cents, currency))}
      action={
        <Row gap="sm" wrap>
          <Button
            size="sm"
            variant="secondary"
            title={wordsOf(paid).back}
            disabled={busy}
            onPress={() => run(paid, 'came_back')}
          />
          <Button
            size="sm"
            variant="secondary"
            title={wordsOf(paid).keep}
            disabled={busy}
            onPress={() => run(paid, 'written_off')}
          />
        </Row>
      }
    >
      {wordsOf(paid).about}
      {'Order '}
      <SaleNumber of={numberOf(paid.saleId)} />
      {' · '}
      {dotted(
        paid.customerName,
        paid.paidBy && `${paid.byCustomer ? 'taken' : 'handed out'} by ${paid.paidBy}`,
        paid.packedBy && `packed by ${paid.packedBy}`,
        formatStoreDateTime(paid.at, timeZone),
      )}
    </Banner>
  ));
}
