import { useOrderNumbers } from '#features/shared/use-order-numbers.ts';
import { formatCurrency } from '#lib/money.ts';
import { dotted } from '#lib/values.ts';
import { confirm, showUntilRead } from '#platform/alerts.ts';
import { openDrawerForCash } from '#services/printing/triggers.ts';
import { decideWaitingRefund, type WaitingRefund } from '#services/sales/money-back/waiting-refunds.ts';
import { leftOnAccount } from '#services/sales/money-back/words.ts';
import { Banner, Button, Row, useAction } from '#ui/index.ts';

interface WaitingRefundsProps {
  refunds: readonly WaitingRefund[];
  storeId: string;
  currency: string;
}

export function WaitingRefunds({ refunds, storeId, currency }: WaitingRefundsProps) {
  const numberOf = useOrderNumbers(refunds.map(({ saleId }) => saleId));
  const money = (cents: number) => formatCurrency(cents, currency);

  const payInCash = useAction(async ({ id, cents }: WaitingRefund) => {
    const question = `${money(cents)} comes out of the drawer, and the provider is not asked again.`;
    if (!(await confirm('Refund in cash?', question, { confirmText: 'Refund in cash' }))) return;
    await decideWaitingRefund(storeId, id, 'cash');
    showUntilRead('Refund recorded', `Hand back ${money(cents)} in cash.`);
    void openDrawerForCash();
  });
  const giveCredit = useAction(async ({ id, cents, debtCents }: WaitingRefund) => {
    const question = `${leftOnAccount(cents, debtCents, currency)} Hand back no cash.`;
    if (!(await confirm('Refund as store credit?', question, { confirmText: 'To store credit' }))) return;
    await decideWaitingRefund(storeId, id, 'store_credit');
  });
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
      {dotted(`Order ${numberOf(refund.saleId)}`, refund.customerName)}
    </Banner>
  ));
}
