import { useOrderNumbers } from '#features/shared/use-order-numbers.ts';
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

export function PaidTwiceCases({ cases, currency, timeZone }: PaidTwiceCasesProps) {
  const numberOf = useOrderNumbers(cases.map(({ saleId }) => saleId));
  const { run, busy } = useAction(async (paid: PaidTwiceCase, end: PaidTwiceEnd) => {
    const money = formatCurrency(paid.cents, currency);
    const isBack = end === 'came_back';
    const agreed = isBack
      ? await confirm('Did the money come back?', `${money} goes into the drawer, and is counted there from today.`, {
          confirmText: 'It came back',
        })
      : await confirm('Write this off?', `The customer keeps ${money}, and the drawer stays without it.`, {
          confirmText: 'Write off',
          destructive: true,
        });
    if (!agreed) return;
    await endPaidTwice(paid, end);
    if (isBack) void openDrawerForCash();
  });

  return cases.map((paid) => (
    <Banner
      key={paid.transactionId + paid.at}
      tone="danger"
      title={`${formatCurrency(paid.cents, currency)} was handed back in cash a second time`}
      action={
        <Row gap="sm" wrap>
          <Button
            size="sm"
            variant="secondary"
            title="It came back"
            disabled={busy}
            onPress={() => run(paid, 'came_back')}
          />
          <Button
            size="sm"
            variant="secondary"
            title="Write off"
            disabled={busy}
            onPress={() => run(paid, 'written_off')}
          />
        </Row>
      }
    >
      {dotted(`Order ${numberOf(paid.saleId)}`, paid.customerName, formatStoreDateTime(paid.at, timeZone))}
    </Banner>
  ));
}
