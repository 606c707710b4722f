/*
 * Lists unpaid sales by customer or by order, opens either one beside the list and starts taking
 * payment. Tickets come from `useOrderReport` and customer accounts from a second local read;
 * `useDebtors` joins them, so the customer rows follow the period and filters of the report. The
 * `open` state drives the detail pane, while `payerId` and `paying` decide which payment form is
 * shown. Figures, export and empty text follow the chosen list.
 */
import { useState } from 'react';
import { TakePayment } from '#features/customers/collections/take-payment.tsx';
import { useQueueSplit } from '#features/orders/queue-frame.tsx';
import { useOrderViewer } from '#features/orders/use-order-viewer.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatStoreDate } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { phoneText } from '#lib/phone.ts';
import { dotted, sumBy } from '#lib/values.ts';
import {
  type CustomerOutstandingRow,
  customerDueListScopeForMembership,
  filterCustomerOutstandingRows,
  listCustomerOutstandingRows,
} from '#services/customers/collecting/debtors.ts';
import { buildDebtorsCsv, buildOutstandingCsv } from '#services/reports/orders/order-csv.ts';
import { methodLabelOf } from '#services/reports/orders/ticket-words.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import { isOwing, outstandingCents } from '#services/reports/orders/view-rows.ts';
import {
  buildPaymentFollowUpCustomerRows,
  OWN_SALES_EMPTY_COPY,
  PAYMENT_FOLLOW_UP_DEFAULT_DATE_PRESET,
  PAYMENT_FOLLOW_UP_EMPTY_COPY,
  PAYMENT_FOLLOW_UP_STATUS_KEYS,
  paymentFollowUpHeaderSummary,
  paymentFollowUpListSubtitle,
  paymentFollowUpTrailingMeta,
} from '#services/sales/allocations/follow-up.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Avatar, ListRow, LoadState, moneyFigure, PageStats, Segmented, VirtualList } from '#ui/index.ts';
import { CollectPayment } from './collect-payment.tsx';
import { OrderReportPage } from './order-report-page.tsx';
import { DebtorDetail, PaymentDetail } from './payment-detail.tsx';
import { paymentStatStripItems, untilLoaded } from './stat-cards.ts';
import { TicketQueueRow } from './ticket-queue-row.tsx';
import { useOrderReport, type ViewProps } from './use-order-report.ts';

/**
 * The default statuses are the same set as those on offer, so the view starts with its whole set
 * chosen.
 */
const RULES = {
  defaultPreset: PAYMENT_FOLLOW_UP_DEFAULT_DATE_PRESET,
  lists: isOwing,
  owingOnly: true,
  statusKeys: PAYMENT_FOLLOW_UP_STATUS_KEYS,
  defaultStatuses: PAYMENT_FOLLOW_UP_STATUS_KEYS,
} as const;

const LISTS = [
  { id: 'customers', label: 'Customers' },
  { id: 'orders', label: 'Orders' },
] as const;

/**
 * Returns the read beside the rows, because the rows alone cannot tell 'still loading' from
 * 'nobody owes'.
 */
function useDebtors({ filtered, preset }: ReturnType<typeof useOrderReport>) {
  const { storeId, userId, role } = useOrderViewer();
  const book = customerDueListScopeForMembership({ viewerUserId: userId, role });
  // `book` is worked out again on each render, so the viewer's id inside it serves as the
  // dependency, not the object.
  const read = useLocalQuery((db) => listCustomerOutstandingRows(storeId, book, db), [storeId, book?.viewerUserId]);
  // Accounts that are not read yet count as an empty list. `customerDueCents` keeps the account's
  // own due under a second name, and `allTime` tells the builder whether the report spans the
  // whole account or a shorter period.
  const rows = buildPaymentFollowUpCustomerRows({
    customers: read.data?.map((row) => ({ ...row, customerDueCents: row.dueCents })) ?? [],
    tickets: filtered,
    allTime: preset === 'all',
  });
  return { read, rows };
}

/** Who owes, what for, and taking their money. */
export function PaymentView(props: ViewProps) {
  const report = useOrderReport(props, RULES);
  const { rows, place } = report;
  const { currency, timeZone } = place;
  const countryCode = useAuthStore((auth) => auth.selectedStore?.country_code);
  const isSplit = useQueueSplit();
  const [list, setList] = useState<(typeof LISTS)[number]['id']>('customers');
  // Both ids may be set at once: an order opened from a customer keeps `customerId`, so that going
  // back can return there. `saleId` wins when the pane is chosen.
  const [open, setOpen] = useState<{ customerId?: string; saleId?: string }>({});
  // Both payment states are kept apart from `open`, so closing a payment form leaves the pane
  // beside the list as it was.
  const [payerId, setPayerId] = useState<string | null>(null);
  const [paying, setPaying] = useState<OrderTicket | null>(null);
  const debtors = useDebtors(report);
  const customers = filterCustomerOutstandingRows(debtors.rows, report.search);
  // Looked up in the rows before the search is applied, so typing a search does not close the
  // customer who is open.
  const customer = debtors.rows.find(({ customerId }) => customerId === open.customerId);
  // Over all time the Due is the whole account's, whoever sold what.
  const isOwnSales = report.preset !== 'all' && Boolean(props.scope.cashierId);
  // From an order opened under a customer this returns to the customer, and a second step back
  // closes the pane. An order opened from the list has no `customerId`, so one step closes it.
  const back = () => setOpen(open.saleId ? { customerId: open.customerId } : {});

  // The keys mount a fresh pane for another order or customer, so no state of the previous one is
  // carried over.
  const detail = open.saleId ? (
    <PaymentDetail key={open.saleId} report={report} saleId={open.saleId} onSettle={setPaying} onDismiss={back} />
  ) : (
    customer && (
      <DebtorDetail
        key={customer.customerId}
        report={report}
        customer={customer}
        dueLabel={isOwnSales ? 'Owes on your sales' : 'Due'}
        onDismiss={back}
        onRecordPayment={() => setPayerId(customer.customerId)}
        onOpenOrder={(saleId) => setOpen({ ...open, saleId })}
      />
    )
  );

  // Pressing a row sets a new object without `saleId`, so it leaves an open order and shows the
  // customer. The row stays marked while one of that customer's orders is open, as `customerId` is
  // kept.
  const renderCustomer = ({ customerId, name, phone, dueCents }: CustomerOutstandingRow) => (
    <ListRow
      {...moneyFigure(dueCents, currency)}
      leading={<Avatar name={name} seed={customerId} size={36} />}
      title={name}
      subtitle={dotted(phoneText(phone), isOwnSales && 'on your sales')}
      showChevron
      selected={customerId === open.customerId}
      onPress={() => setOpen({ customerId })}
    />
  );
  // The whole value is named for part-paid orders alone: 4000 cents due of 10000 adds 'of' and the
  // 10000, while an order with its full value due leaves it out.
  const renderOrder = (ticket: OrderTicket) => (
    <TicketQueueRow
      ticket={ticket}
      currency={currency}
      cents={outstandingCents(ticket)}
      subtitle={dotted(
        ticket.dueCents > 0 &&
          ticket.dueCents < ticket.valueCents &&
          `of ${formatCurrency(ticket.valueCents, currency)}`,
        paymentFollowUpListSubtitle({
          institutionName: ticket.institutionName,
          methodLabel: methodLabelOf(ticket),
          dueLabel: formatStoreDate(ticket.expectedDeliveryAt, timeZone),
        }),
      )}
      standing={paymentFollowUpTrailingMeta(ticket)}
      selected={ticket.id === open.saleId}
      onPress={() => setOpen({ saleId: ticket.id })}
    />
  );

  // The customer figure is taken after the search, so it adds up the customers that are listed.
  const dueCents = list === 'orders' ? sumBy(rows, outstandingCents) : paymentFollowUpHeaderSummary(customers).dueCents;
  // For a user limited to their own sales, the orders read 'On your sales' in whatever period, but
  // the customers do so in a limited period alone; over all time their due is the account's and
  // reads 'Outstanding'.
  const label = isOwnSales || (list === 'orders' && props.scope.cashierId) ? 'On your sales' : 'Outstanding';
  // True in one case: such a user looks at the customers over all time. The due is then the whole
  // account's, while the `rows` handed to the cards still come from the user's own scope.
  const isOwnCount = Boolean(props.scope.cashierId) && label === 'Outstanding';
  const stats = paymentStatStripItems(rows, { label, dueCents, isOwnCount, withFees: list === 'orders' }, currency);
  const files = {
    customers: { name: 'outstanding_customers', build: () => buildDebtorsCsv(customers) },
    orders: { name: 'outstanding', build: () => buildOutstandingCsv(rows, timeZone) },
  };
  // The customer list counts as empty once the accounts are read, so the page does not say
  // 'Everything is paid' while they are loading.
  const isEmpty = list === 'orders' ? rows.length === 0 : debtors.read.data && customers.length === 0;
  const nobody = isOwnSales ? OWN_SALES_EMPTY_COPY : PAYMENT_FOLLOW_UP_EMPTY_COPY;
  const nothing = list === 'orders' ? 'No order waits for money in the current filters.' : nobody;
  // The cards wait for both reads, as their figures draw on tickets and accounts. Customers over
  // all time ignore the cap, since their dues do not depend on how many tickets were read. The
  // payment forms stand beside the page and not in the detail pane, so a change of the pane does
  // not unmount them.
  return (
    <>
      <OrderReportPage
        report={report}
        controls={<Segmented label="List" options={LISTS} value={list} onChange={(id) => setList(id)} />}
        ignoresCap={list === 'customers' && report.preset === 'all'}
        stats={<PageStats items={untilLoaded(report.query.data && debtors.read.data, stats)} />}
        file={files[list]}
        empty={Boolean(isEmpty) && { icon: 'wallet-outline', title: 'Everything is paid', description: nothing }}
        detail={{
          content: detail,
          placeholder: 'Select a customer or an order to see what they owe.',
          first: customers[0]?.customerId,
          openFirst: (customerId) => setOpen({ customerId }),
          onClose: back,
        }}
      >
        {list === 'orders' ? (
          <VirtualList surface={!isSplit} label="Orders not paid yet" rows={rows} renderRow={renderOrder} />
        ) : (
          <LoadState of={debtors.read}>
            {() => (
              <VirtualList
                surface={!isSplit}
                label="Customers who owe"
                rows={customers}
                keyExtractor={(row) => row.customerId}
                renderRow={renderCustomer}
              />
            )}
          </LoadState>
        )}
      </OrderReportPage>
      {payerId && (
        <TakePayment
          storeId={props.scope.storeId}
          customerId={payerId}
          currencyCode={currency}
          countryCode={countryCode}
          onClose={() => setPayerId(null)}
        />
      )}
      {paying && <CollectPayment ticket={paying} currency={currency} onClose={() => setPaying(null)} />}
    </>
  );
}
