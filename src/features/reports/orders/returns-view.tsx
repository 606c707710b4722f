/*
 * Draws the order history, with one ticket at a time open for returns, other corrections and its
 * receipt. The report hook supplies the rows, and the view derives lists from them that must stay
 * apart: one for display, one for the figures and one for the CSV file. The id of the open ticket
 * decides which detail is built, and that detail goes to the page's detail pane or, when the queue
 * is not split, under its own row. Corrections and receipts run through one shared actions object,
 * whose dialogs are rendered beside the page.
 */
import { type ReactNode, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useQueueSplit } from '#features/orders/queue-frame.tsx';
import { OrderReturnsDetailBody } from '#features/orders/returns/order-returns-detail-body.tsx';
import {
  findOrderByFocusSaleId,
  ORDER_RETURNS_DEFAULT_DATE_PRESET,
  ORDER_RETURNS_EMPTY_COPY,
  orderReturnsListSubtitle,
  orderReturnsTrailingMeta,
} from '#features/orders/returns/perspective.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { buildHistoryCsv } from '#services/reports/orders/order-csv.ts';
import { ORDER_REPORT_STATUS_OPTIONS } from '#services/reports/orders/statuses.ts';
import { soldAndReturned } from '#services/reports/orders/ticket-money.ts';
import { customerLabelOf, methodLabelOf, referenceOf } from '#services/reports/orders/ticket-words.ts';
import { isCancelledTicket, type OrderTicket } from '#services/reports/orders/tickets.ts';
import { isWithin } from '#services/reports/orders/view-rows.ts';
import { soldLines } from '#services/reports/sum-lines.ts';
import { RETURNED_LABELS } from '#services/sales/records/money-status.ts';
import { Banner, Button, PageStats, Stack, useReveal, VirtualList } from '#ui/index.ts';
import { SumsLine } from '../frame/day-sums-line.tsx';
import styles from './order-report.module.css';
import { OrderReportPage } from './order-report-page.tsx';
import { orderReturnsStatStripItems, untilLoaded } from './stat-cards.ts';
import { TicketQueueRow } from './ticket-queue-row.tsx';
import { type Place, SALE_NOT_HERE, useOrderReport, type ViewProps } from './use-order-report.ts';
import { type TicketActions, useTicketActions, useTicketCorrections } from './use-ticket-actions.tsx';

/**
 * Built once at module level, so the hook gets the same object on each render.
 */
const RULES = {
  defaultPreset: ORDER_RETURNS_DEFAULT_DATE_PRESET,
  statusKeys: ORDER_REPORT_STATUS_OPTIONS.map(({ key }) => key),
} as const;

function ReturnsDetail(props: {
  ticket: OrderTicket;
  place: Place;
  actions: TicketActions;
  inline: boolean;
  onDismiss(): void;
}) {
  // What stays in frame is inline and onDismiss, which go to the body as they are.
  const { ticket, place, actions, ...frame } = props;
  // The corrections in others become the buttons inside the body; the rest are spread as props.
  // The props written out after the two spreads win over a spread one of the same name.
  const { others, ...returning } = useTicketCorrections(ticket, actions);
  return (
    <OrderReturnsDetailBody
      {...frame}
      {...returning}
      order={ticket}
      currency={place.currency}
      customerLabel={customerLabelOf(ticket)}
      institutionLabel={ticket.institutionName}
      totalLabel={formatCurrency(ticket.valueCents, place.currency)}
      orderIdLabel={referenceOf(ticket)}
      orderDateLabel={formatStoreDateTime(ticket.orderDate, place.timeZone)}
      paymentMethodLabel={methodLabelOf(ticket)}
      paymentStatusLabel={ticket.moneyStatusLabel}
      onViewReceipt={() => actions.viewReceipt(ticket)}
    >
      {others.map(({ key, label, icon, destructive, onPress }) => (
        <Button
          key={key}
          title={label}
          icon={icon}
          variant="ghost"
          style={destructive ? { color: 'var(--danger-ink)' } : undefined}
          onPress={onPress}
        />
      ))}
    </OrderReturnsDetailBody>
  );
}

/**
 * A falsy panel draws nothing below the row, so callers can pass the result of an && chain.
 */
function FoldingRow({ panel, children }: { panel: ReactNode; children: ReactNode }) {
  // The ref is on the wrapper, so what gets revealed is the row together with its panel and not
  // the panel alone.
  const row = useReveal<HTMLDivElement>(Boolean(panel));
  return (
    <div ref={row}>
      {children}
      {panel && <div className={styles.panel}>{panel}</div>}
    </div>
  );
}

/** The order history: find a sale, take something of it back, print it again. */
export function ReturnsView(props: ViewProps) {
  const report = useOrderReport(props, RULES);
  const { rows, place, query } = report;
  const isSplit = useQueueSplit();
  const { can } = usePermission();
  const actions = useTicketActions(place);
  // The prop gives the first value only. Later the state follows the user's presses, and undefined
  // means that no ticket is open.
  const [openId, setOpenId] = useState(props.focusSaleId);
  // Looked up in the filtered rows, so a ticket that a filter takes away loses its detail while
  // its id stays in the state.
  const open = findOrderByFocusSaleId(rows, openId);
  // Looked up in listed and not in rows, so a sale that is merely filtered out is still found. It
  // is then not moved to the front, and the banner for a missing sale stays away as well.
  const focused = findOrderByFocusSaleId(report.listed, props.focusSaleId);
  // The sale that the user was sent to comes first, however old it is.
  const shown = focused && rows.includes(focused) ? [focused, ...rows.filter((row) => row !== focused)] : rows;
  // It is no part of another period's figures, though.
  const ofPeriod = rows.filter((row) => row !== focused || !query.data || isWithin(row, query.data.range));
  // For the file alone. Cancelled tickets go in when the user has filtered for them, and are
  // dropped otherwise: of 10 rows with 2 cancelled, 8 are written, and since 8 is less than 10 the
  // note says so.
  const counted = report.filters.statuses.includes('cancelled')
    ? ofPeriod
    : ofPeriod.filter((row) => !isCancelledTicket(row));
  // The report's own sums come first, and the rows of the period stand in while there are none.
  // Cancelled tickets are not removed here, unlike in the file.
  const summed = report.sums?.tickets ?? ofPeriod;

  // The key makes React mount a new detail for another ticket, so state held inside, such as a
  // half-made choice of items, cannot carry over from the last one.
  const detail = open && (
    <ReturnsDetail
      key={open.id}
      ticket={open}
      place={place}
      actions={actions}
      inline={!isSplit}
      onDismiss={() => setOpenId(undefined)}
    />
  );
  // Rows are compared with the open ticket by identity, so this relies on both being the same
  // object and not a copy. Pressing the open row closes it when the detail folds out in the list;
  // in the split layout it stays open, so the pane does not go empty.
  const renderRow = (ticket: OrderTicket) => {
    // What came of the sale tells more than that it was one.
    const isUndone = isCancelledTicket(ticket) || RETURNED_LABELS.has(ticket.paymentStatus);
    return (
      <FoldingRow panel={ticket === open && !isSplit && detail}>
        <TicketQueueRow
          ticket={ticket}
          currency={place.currency}
          subtitle={orderReturnsListSubtitle({
            institutionName: ticket.institutionName,
            dateLabel: formatStoreDateTime(ticket.orderDate, place.timeZone),
            methodLabel: methodLabelOf(ticket),
          })}
          standing={orderReturnsTrailingMeta(isUndone ? { displayStatusLabel: ticket.moneyStatusLabel } : ticket)}
          selected={ticket === open}
          onPress={() => setOpenId(ticket === open && !isSplit ? undefined : ticket.id)}
        />
      </FoldingRow>
    );
  };

  return (
    <>
      <OrderReportPage
        report={report}
        offersAllSales
        stats={
          <>
            {props.focusSaleId && query.data && !focused && <Banner>{SALE_NOT_HERE}</Banner>}
            <Stack gap="xs">
              <PageStats items={untilLoaded(query.data, orderReturnsStatStripItems(summed, place.currency))} />
              {query.data && (
                <SumsLine
                  lines={soldLines(soldAndReturned(summed))}
                  money={(cents) => formatCurrency(cents, place.currency)}
                />
              )}
            </Stack>
          </>
        }
        file={{
          name: 'order_history',
          // Built from counted and not from shown, so a focused sale from outside the period is on
          // the screen but not in the file.
          build: () => buildHistoryCsv(counted, place.timeZone),
          note: counted.length < ofPeriod.length ? 'Cancelled tickets are left out.' : undefined,
        }}
        empty={
          rows.length === 0 && { icon: 'receipt-outline', title: 'No orders', description: ORDER_RETURNS_EMPTY_COPY }
        }
        detail={{
          content: detail,
          first: shown[0]?.id,
          openFirst: setOpenId,
          placeholder: `Select a ticket to ${can('orders', 'refund') ? 'return items or ' : ''}view its receipt.`,
        }}
      >
        <VirtualList surface={!isSplit} label="Orders" rows={shown} renderRow={renderRow} />
      </OrderReportPage>
      {actions.dialogs}
    </>
  );
}
