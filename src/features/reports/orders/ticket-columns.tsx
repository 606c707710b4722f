/*
 * Defines the columns of the ticket table, bound to one store's currency and time zone. The sales
 * view builds them once per place, offers them in its column picker and renders the chosen ones.
 * The keys are a contract beyond the table: the view names its default columns by them and passes
 * the visible ones to the CSV builder, so a renamed key has to change there too.
 */
import { SaleOriginBadge, SalespersonOriginLabel } from '#features/orders/sale-origin-marks.tsx';
import { formatStoreDate, formatStoreDateTime } from '#lib/calendar/index.ts';
import { customerLabelOf, methodLabelOf, referenceOf } from '#services/reports/orders/ticket-words.ts';
import { isCancelledTicket, type OrderTicket } from '#services/reports/orders/tickets.ts';
import { type Column, DATE_TIME_PX, Money, Row, Text } from '#ui/index.ts';
import styles from './order-report.module.css';
import { moneyTone, moneyWordsOf } from './ticket-standing.ts';
import type { Place } from './use-order-report.ts';

/**
 * The tone comes from the bare label and not from the words shown. Those may have "Paid" put in
 * front, and the joined text would match none of the words that moneyTone knows.
 */
const moneyStatus = (row: OrderTicket) => (
  <Text as="div" variant="sm" weight="semiBold" tone={moneyTone(row.moneyStatusLabel)}>
    {moneyWordsOf(row)}
  </Text>
);

export const ticketColumns = ({ currency, timeZone }: Place): Column<OrderTicket>[] => [
  { key: 'orderId', label: 'Order', width: 132, render: referenceOf },
  { key: 'date', label: 'Date', width: DATE_TIME_PX, render: (row) => formatStoreDateTime(row.orderDate, timeZone) },
  { key: 'status', label: 'Status', flex: 1.2, render: moneyStatus },
  {
    key: 'source',
    label: 'Source',
    flex: 1.2,
    render: (row) => (
      <Row>
        <SaleOriginBadge origin={row.origin} />
        {row.sourceLabel}
      </Row>
    ),
  },
  {
    key: 'payment',
    label: 'Payment',
    flex: 1.4,
    // Method and money status share a cell, so how a ticket stands can be read without the status
    // column.
    render: (row) => (
      <>
        {methodLabelOf(row)}
        {moneyStatus(row)}
      </>
    ),
  },
  { key: 'customer', label: 'Customer', flex: 2, render: customerLabelOf },
  { key: 'institution', label: 'Organization', flex: 1.5, render: (row) => row.institutionName ?? 'N/A' },
  {
    key: 'salesperson',
    label: 'Salesperson',
    flex: 1.5,
    render: (row) => <SalespersonOriginLabel name={row.cashierName} origin={row.origin} />,
  },
  {
    key: 'delivery',
    label: 'Delivery',
    width: 130,
    render: (row) => formatStoreDate(row.expectedDeliveryAt, timeZone),
  },
  { key: 'items', label: 'Items', width: 76, align: 'right', render: (row) => `${row.itemCount}x` },
  {
    key: 'total',
    label: 'Amount',
    width: 140,
    align: 'right',
    // A cancelled ticket keeps its amount here; just the class sets it apart.
    render: (row) => (
      <Money
        cents={row.valueCents}
        currency={currency}
        weight="bold"
        className={isCancelledTicket(row) ? styles.cancelled : undefined}
      />
    ),
  },
];
