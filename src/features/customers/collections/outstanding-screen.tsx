/*
 * Shows an outlet's debtors, the unpaid orders of the one chosen, and a form to take their
 * payment. One piece of state holds the customer whose detail is open, and another the customer
 * who is paying, so closing the form leaves the detail as it was. The detail loads its orders
 * itself and hands taps on the customer or an order to the router. Nothing is drawn until both a
 * store and a role are known.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router } from '#platform/navigation.ts';
import { canRecordCustomerPayment } from '#services/customers/collect-rules.ts';
import type { CustomerOutstandingRow } from '#services/customers/debtors.ts';
import { listUnpaidCustomerOrders } from '#services/sales/allocations/debt-lines.ts';
import { isEarlierBalanceLineId } from '#services/sales/allocations/lines.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { LoadState } from '#ui/index.ts';
import { buildCustomerDetailHref } from '../account/detail-href.ts';
import { OutletDebtorsScreen } from './debtors-screen.tsx';
import { PaymentFollowUpCustomerDetail } from './follow-up-customer-detail.tsx';
import { TakePayment } from './take-payment.tsx';

async function unpaidOrders(storeId: string, customerId: string) {
  const lines = await listUnpaidCustomerOrders(storeId, customerId, { includeWaiting: true });
  // Lines for an earlier balance go, because the rows that stay are opened in the order history by
  // their sale id.
  const orders = lines
    .filter(({ saleId }) => !isEarlierBalanceLineId(saleId))
    .map((line) => ({ ...line, id: line.saleId, orderDate: line.createdAt }));
  // A sale with several lines becomes one row. The Map keeps the place of the first line but the
  // content of the last, so A, B, A2 (the same sale as A) becomes A2, B, and is then reversed to
  // B, A2.
  return [...new Map(orders.map((order) => [order.id, order])).values()].reverse();
}

function Debtor(props: {
  storeId: string;
  currencyCode: string;
  customer: CustomerOutstandingRow;
  onRecordPayment(): void;
}) {
  // The store id serves only the query here; the rest of the props pass straight through to the
  // detail.
  const { storeId, ...detail } = props;
  const { customerId } = props.customer;
  const { can } = usePermission();
  const orders = useLocalQuery(
    ['sales', 'customers', 'credit_transactions', 'payment_allocations'],
    () => unpaidOrders(storeId, customerId),
    [storeId, customerId],
  );
  // No orders is not an empty state: the debt may be all earlier balance, which the query leaves
  // out, and the detail must still open to take payment.
  return (
    <LoadState of={orders} isEmpty={() => false}>
      {(historyOrders) => (
        <PaymentFollowUpCustomerDetail
          {...detail}
          historyOrders={historyOrders}
          canRecordPayment={canRecordCustomerPayment(can('payments', 'process'))}
          onOpenCustomer={() => router.push(buildCustomerDetailHref(customerId, { tab: 'credit' }))}
          onOpenOrder={(saleId) => router.push({ pathname: '/(tabs)/order-history-report', params: { saleId } })}
        />
      )}
    </LoadState>
  );
}

/** Who owes, what for, and taking their money. */
export function OutstandingScreen() {
  const store = useAuthStore((auth) => auth.selectedStore);
  const userId = useAuthStore((auth) => auth.user?.id);
  const { role } = usePermission();
  const [customerId, setCustomerId] = useState<string>();
  const [payerId, setPayerId] = useState<string>();
  // Without the role, a Sales Rep would see the whole outlet.
  if (!store || !role) return null;
  // `||` rather than `??`, so a blank currency code falls back too.
  const outlet = { storeId: store.id, currencyCode: store.currency_code || 'GHS' };
  return (
    <>
      <OutletDebtorsScreen
        {...outlet}
        viewerUserId={userId}
        role={role}
        onSelectCustomer={setCustomerId}
        detail={{
          customerId,
          onClose: () => setCustomerId(undefined),
          // The key remounts the detail for another customer, so that no state carries over from
          // the one before.
          render: (customer) => (
            <Debtor key={customerId} {...outlet} customer={customer} onRecordPayment={() => setPayerId(customerId)} />
          ),
        }}
      />
      {payerId && (
        <TakePayment
          {...outlet}
          countryCode={store.country_code}
          customerId={payerId}
          onClose={() => setPayerId(undefined)}
        />
      )}
    </>
  );
}
