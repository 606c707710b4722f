/*
 * Shows one inbox order with its lines, its total and, when unpaid, a change calculator. The
 * record passed in fills the pane at once while a local query fetches the detail: sample ids are
 * answered from memory, other ids by the sales service. Nothing here records a payment or a
 * delivery; the footer button leads to Serve.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { formatCurrency } from '#lib/money.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { dotted } from '#lib/values.ts';
import { asPacked } from '#services/sales/records/linked-money.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import {
  Banner,
  Button,
  DetailPane,
  FilterChip,
  ListRow,
  LoadState,
  MoneyField,
  moneyFigure,
  Row,
  Total,
} from '#ui/index.ts';
import { DetailHeading, StepFooter } from '../queue-frame.tsx';
import { ticketsHref } from '../serve/ticket-route.ts';
import { getSampleSaleDetail, type InboxDetail, type InboxOrder, isSampleOrderId } from './sample-orders.ts';

const TENDERS = { cash: 'Cash', card: 'Card', mobile_money: 'Mobile Money', cod: 'CoD', on_account: 'On account' };

/**
 * A missing status counts as not delivered. The pattern is anchored, so a longer status that
 * merely contains the word does not match, while letter case is ignored.
 */
export const isDelivered = (order: InboxOrder): boolean =>
  /^(delivered|fulfilled)$/i.test(order.fulfillmentStatus ?? '');

/** Only works out the change: the money is taken in Serve. */
function ChangeCalculator({ dueCents, currency }: { dueCents: number; currency: string }) {
  // Choosing a tender stores nothing outside this component. Only cash reveals the received field,
  // and the typed amount survives switching away and back because it is held here.
  const [tender, setTender] = useState('cash');
  const [receivedCents, setReceivedCents] = useState<number | null>(null);
  // An empty field counts as 0. With 17900 due, 20000 received gives 2100 in change, 15000 gives
  // -2900, shown as 2900 short, and the exact amount gives 0 in change.
  const overCents = (receivedCents ?? 0) - dueCents;
  return (
    <>
      <Row wrap>
        {Object.entries(TENDERS).map(([id, label]) => (
          <FilterChip key={id} label={label} selected={tender === id} onPress={() => setTender(id)} />
        ))}
      </Row>
      {tender === 'cash' && (
        <>
          <MoneyField label="Cash received" currency={currency} value={receivedCents} onChange={setReceivedCents} />
          <Banner tone={overCents < 0 ? 'warning' : 'success'}>
            {overCents < 0 ? 'Cash short' : 'Change'} {formatCurrency(Math.abs(overCents), currency)}
          </Banner>
        </>
      )}
    </>
  );
}

export function InboxDetailPane(props: { record: InboxOrder; storeId: string; currency: string; onClose(): void }) {
  const { record, storeId, currency, onClose } = props;
  const isSample = isSampleOrderId(record.id);
  const detail = useLocalQuery<InboxDetail | null>(
    async (db) => {
      // Sample ids exist only in memory, so they must be answered before the store is asked.
      if (isSample) return getSampleSaleDetail(record.id);
      const sale = await salesService.getSaleDetail(storeId, record.id, db);
      return sale && asPacked(sale);
    },
    [storeId, record.id],
  );
  // Until the detail arrives, or when it comes back null, the header, total and paid state come
  // from the list record; only the lines wait for the query.
  const order = detail.data ?? record;
  const header = (
    <DetailHeading
      title={`#${orderNumber(order.id, order.paymentRef)} · ${order.customerName ?? 'Walk-in'}`}
      subtitle={dotted(order.saleChannelLabel, order.moneyStatusLabel, order.customerPhone)}
      backLabel="Close order"
      onBack={onClose}
    />
  );
  const footer = !isDelivered(order) && (
    <StepFooter>
      <Button title="Open in Serve" onPress={() => router.push(ticketsHref(order.id))} />
    </StepFooter>
  );
  return (
    <DetailPane header={header} footer={footer}>
      <LoadState of={detail} empty="This order is no longer here">
        {(loaded) =>
          loaded?.items.map(({ id, productName, quantity, subtotalCents }) => (
            <ListRow
              key={id}
              title={`${quantity} × ${productName ?? 'Item'}`}
              {...moneyFigure(subtotalCents, currency)}
            />
          ))
        }
      </LoadState>
      <Total label={order.buyerPaid ? 'Paid' : 'Amount due'} cents={order.totalCents} currency={currency} />
      {!order.buyerPaid && <ChangeCalculator dueCents={order.totalCents} currency={currency} />}
    </DetailPane>
  );
}
