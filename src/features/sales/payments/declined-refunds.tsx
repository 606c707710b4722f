/*
 * Lists the refunds that the provider declined at this store and lets the cashier pay each in cash
 * instead. A refund is recorded only after confirmation, and the cashier is told to hand over
 * money only after it is recorded.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useOrderNumbers } from '#features/shared/use-order-numbers.ts';
import { formatCurrency } from '#lib/money.ts';
import { dotted } from '#lib/values.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import {
  type DeclinedRefund,
  listDeclinedRefunds,
  payDeclinedRefundInCash,
} from '#services/sales/returns/declined-refunds.ts';
import { Banner, Button, useAction } from '#ui/index.ts';

/** These wait on this device, so they show without a network too. */
export function DeclinedRefunds({ storeId, currency }: { storeId: string; currency: string }) {
  // Read from the device, and again when either of the two named tables changes.
  const declined = useLocalQuery(['sync_queue', 'transactions'], () => listDeclinedRefunds(storeId), [storeId]);
  const numberOf = useOrderNumbers(declined.data?.map(({ saleId }) => saleId) ?? []);
  // One action serves all banners, so while one refund is being paid the buttons of the others are
  // locked too.
  const pay = useAction(async ({ id, cents }: DeclinedRefund) => {
    const amount = formatCurrency(cents, currency);
    const question = `${amount} comes out of the drawer, and the provider is not asked again.`;
    if (!(await confirm('Refund in cash?', question, { confirmText: 'Refund in cash' }))) return;
    // If this throws, the message below is not reached, and nobody is told to hand out unrecorded
    // cash.
    await payDeclinedRefundInCash(storeId, id);
    showInfo('Refund recorded', `Hand back ${amount} in cash.`);
  });
  return declined.data?.map((refund) => (
    <Banner
      key={refund.id}
      tone="warning"
      title={`The provider did not refund ${formatCurrency(refund.cents, currency)}`}
      action={
        <Button size="sm" variant="secondary" title="Pay in cash" disabled={pay.busy} onPress={() => pay.run(refund)} />
      }
    >
      {dotted(`Order ${numberOf(refund.saleId)}`, refund.customerName)}
    </Banner>
  ));
}
