/*
 * Lists the unpaid tickets of a rep's customers under two totals, the amount due and the number
 * owing. The search text narrows the tickets first, and both totals and rows are then taken from
 * that narrowed list. Loading, an empty list and a search without a match each have their own
 * display.
 */
import { formatStoreDate } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import {
  type FieldRepOutstandingTicket,
  filterFieldRepOutstandingTickets,
  summarizeFieldRepOutstandingTickets,
} from '#services/field/home/outstanding.ts';
import {
  formatPaymentFollowUpMethodLabel,
  paymentFollowUpTicketSubtitle,
} from '#services/sales/allocations/follow-up.ts';
import { Card, moneyFigure, PageStats, Row, SalesStockQueueRow, Spinner, Text } from '#ui/index.ts';

interface OutstandingPanelProps {
  loading: boolean;
  /**
   * The whole list, before any search; the panel does the filtering itself.
   */
  tickets: readonly FieldRepOutstandingTicket[];
  currencyCode: string;
  timezone: string;
  searchQuery: string;
  emptyLine?: string;
  /**
   * Without it the rows get no press handler.
   */
  onOpenCustomer?(customerId: string): void;
}

export function FieldHomeOutstandingPanel(props: OutstandingPanelProps) {
  const { currencyCode, searchQuery, onOpenCustomer, emptyLine = 'No unpaid tickets for your customers.' } = props;
  const tickets = filterFieldRepOutstandingTickets(props.tickets, searchQuery);
  // Summed after filtering, so the figures above the list agree with the rows below it while a
  // search is active.
  const { count, dueCents } = summarizeFieldRepOutstandingTickets(tickets);
  // Looks at the unfiltered tickets on purpose: a reload keeps the rows already there, and a
  // search that matches nothing shows its message, not a spinner.
  const isWaiting = props.loading && props.tickets.length === 0;
  // Spread into the first figure below. The dash keeps an unfinished load from looking like a
  // balance of zero.
  const due = isWaiting ? { value: '—' } : moneyFigure(dueCents, currencyCode);
  return (
    <>
      <PageStats
        items={[
          { label: 'Due', ...due },
          { label: 'Owing', value: isWaiting ? '—' : String(count) },
        ]}
      />
      {tickets.length > 0 ? (
        <Card padded={false}>
          {tickets.map((ticket) => (
            <SalesStockQueueRow
              key={ticket.saleId}
              title={ticket.customerName}
              subtitle={paymentFollowUpTicketSubtitle({
                methodLabel: ticket.paymentMethod && formatPaymentFollowUpMethodLabel(ticket.paymentMethod),
                dateLabel: ticket.orderDate && formatStoreDate(ticket.orderDate, props.timezone),
              })}
              trailingFull={formatCurrency(ticket.dueCents, currencyCode)}
              statusLabel={ticket.statusLabel}
              statusTone={ticket.statusTone}
              avatarSeed={ticket.customerId ?? ticket.saleId}
              showChevron
              onPress={onOpenCustomer && (() => onOpenCustomer(ticket.customerId))}
            />
          ))}
        </Card>
      ) : isWaiting ? (
        <Row justify="center" padding="md">
          <Spinner label="Loading balances" />
        </Row>
      ) : (
        <Text as="p" tone="muted">
          {searchQuery.trim() ? 'No matching outstanding payments.' : emptyLine}
        </Text>
      )}
    </>
  );
}
