/*
 * Shows refunds that wait for a person and settles them in cash or, if the customer has an
 * account, as store credit. Both buttons lead to `decideAsShown`, which puts the amounts into a
 * question and sends the same figures along with the decision. If the service throws
 * `OtherMoneyBack`, the question is asked again with the figures in its quote. The cash path then
 * works with the refund that was agreed to, which may differ from the one on the banner.
 */
import { useOrderNumbers } from '#features/shared/use-order-numbers.ts';
import { SaleNumber } from '#features/shell/sale-number.tsx';
import { formatCurrency } from '#lib/money.ts';
import { confirm, showUntilRead } from '#platform/alerts.ts';
import { openDrawerForCash } from '#services/printing/triggers.ts';
import { OtherMoneyBack } from '#services/sales/money-back/other-money-back.ts';
import { decideWaitingRefund, type WaitingRefund } from '#services/sales/money-back/waiting-refunds.ts';
import { keptInWords, leftOnAccount, thenOwes } from '#services/sales/money-back/words.ts';
import { Banner, Button, Row, useAction } from '#ui/index.ts';

interface WaitingRefundsProps {
  refunds: readonly WaitingRefund[];
  storeId: string;
  currency: string;
}

export function WaitingRefunds({ refunds, storeId, currency }: WaitingRefundsProps) {
  const numberOf = useOrderNumbers(refunds.map(({ saleId }) => saleId));
  const money = (cents: number) => formatCurrency(cents, currency);

  /** The customer's account may change while somebody reads the question. */
  async function decideAsShown(refund: WaitingRefund, way: 'cash' | 'store_credit'): Promise<WaitingRefund | null> {
    // `keptCents` is the part that is not handed out. With 1000 to refund, 300 kept and a debt of
    // 500, the question says 700 comes out of the drawer and `thenOwes` is given the 200 left of
    // the debt.
    const { id, cents, keptCents, debtCents } = refund;
    const inCash = [
      `${money(cents - keptCents)} comes out of the drawer, and the provider is not asked again.`,
      keptInWords(keptCents, money),
      thenOwes(debtCents - keptCents, money),
    ];
    // `filter(Boolean)` leaves out a sentence that came back empty, so the join adds no stray
    // space.
    const [title, question, confirmText] =
      way === 'cash'
        ? ['Refund in cash?', inCash.filter(Boolean).join(' '), 'Refund in cash']
        : [
            'Refund as store credit?',
            `${leftOnAccount(cents, debtCents, currency)} Hand back no cash.`,
            'To store credit',
          ];
    // Null tells the caller that the person said no and nothing was recorded.
    if (!(await confirm(title, question, { confirmText }))) return null;
    try {
      // Gets the refund whose figures were just shown, so that the decision is tied to what the
      // person read.
      await decideWaitingRefund(storeId, id, way, refund);
      return refund;
    } catch (error) {
      // Other errors are passed on to `useAction`, since asking again would not help there.
      if (!(error instanceof OtherMoneyBack)) throw error;
      // Repeats for as long as the figures keep changing, and a no to one of the later questions
      // still ends it with null.
      return decideAsShown(error.quote, way);
    }
  }

  const payInCash = useAction(async (refund: WaitingRefund) => {
    const decided = await decideAsShown(refund, 'cash');
    if (!decided) return;
    // Taken from `decided` and not from `refund`, because the figures may have been replaced by a
    // newer quote.
    const cents = decided.cents - decided.keptCents;
    showUntilRead('Refund recorded', cents > 0 ? `Hand back ${money(cents)} in cash.` : 'Hand back no cash.');
    // When the whole amount is kept, say 500 of 500, no cash is due and the drawer stays shut.
    if (cents > 0) void openDrawerForCash();
  });
  const giveCredit = useAction((refund: WaitingRefund) => decideAsShown(refund, 'store_credit'));
  // The two actions each have their own `busy`. Joined, a running cash refund disables the credit
  // buttons as well, and the other way round.
  const busy = payInCash.busy || giveCredit.busy;

  return refunds.map((refund) => (
    <Banner
      key={refund.id}
      tone="warning"
      title={
        refund.isDeclined
          ? `The provider did not refund ${money(refund.cents)}`
          : `${money(refund.cents)} to refund: the payment was paid out already`
      }
      action={
        <Row gap="sm" wrap>
          <Button
            size="sm"
            variant="secondary"
            title="Pay in cash"
            disabled={busy}
            onPress={() => payInCash.run(refund)}
          />
          {refund.hasAccount && (
            <Button
              size="sm"
              variant="secondary"
              title="To store credit"
              disabled={busy}
              onPress={() => giveCredit.run(refund)}
            />
          )}
        </Row>
      }
    >
      {'Order '}
      <SaleNumber of={numberOf(refund.saleId)} />
      {refund.customerName && ` · ${refund.customerName}`}
    </Banner>
  ));
}
