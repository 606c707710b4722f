/*
 * Lists sales tickets by day and narrows them first by origin and then by the received or
 * outstanding choice. Two streams run side by side: the loaded rows feed the table and the CSV
 * file, while the report's sums, when present, feed the cards, the sums line and the day headers.
 * The day headers pass through the same two filters as the table, so both agree on what is chosen.
 * One id holds the open ticket, whose panel unfolds in the table and whose actions open dialogs
 * rendered beside the page.
 */
import { useMemo, useState } from 'react';
import { SaleOriginBadge, SaleOriginFilterIcon } from '#features/orders/sale-origin-marks.tsx';
import { walkInSign } from '#features/shared/walk-in-sign.ts';
import { useOpenRegister } from '#features/till/use-open-register.ts';
import { formatDateGroupLabel, localDateKey } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { counted as countText } from '#lib/quantity.ts';
import { nowMs } from '#lib/time.ts';
import { dotted } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { countTickets } from '#services/reports/commercial-sales.ts';
import { buildHistoryCsv } from '#services/reports/orders/order-csv.ts';
import {
  filterSalesListRows,
  salesHeldHeaderCents,
  salesOutstandingHeaderCents,
  salesReceivedHeaderCents,
  ticketSums,
} from '#services/reports/orders/ticket-money.ts';
import type { TicketSum } from '#services/reports/orders/ticket-sums.ts';
import { customerLabelOf, methodLabelOf } from '#services/reports/orders/ticket-words.ts';
import { isCancelledTicket, type OrderTicket } from '#services/reports/orders/tickets.ts';
import { isStandingSale, ticketsValueCents } from '#services/reports/orders/view-rows.ts';
import { NOT_PAID_OUT } from '#services/reports/till/received.ts';
import {
  filterBySaleOrigin,
  SALE_ORIGIN_FILTER_ACCESSIBILITY_LABEL,
  SALE_ORIGIN_FILTERS,
  saleOriginFilteredEmptyMessage,
  saleOriginFilterLabel,
} from '#services/sales/sale-origin.ts';
import { AvatarListRow, DataTable, FilterChip, moneyFigure, type PageStat, PageStats, Row, Stack } from '#ui/index.ts';
import { TicketSumsLine } from '../frame/day-sums-line.tsx';
import styles from './order-report.module.css';
import { OrderReportPage } from './order-report-page.tsx';
import { untilLoaded } from './stat-cards.ts';
import { ticketColumns } from './ticket-columns.tsx';
import { TicketPanel } from './ticket-panel.tsx';
import { salesPerspectivesTrailingMeta } from './ticket-standing.ts';
import { useColumnChoice } from './use-column-choice.tsx';
import { useOrderReport, type ViewProps } from './use-order-report.ts';
import { useTicketActions } from './use-ticket-actions.tsx';

const RULES = { defaultPreset: 'today' } as const;
const COLUMNS_ID = 'sales-transactions-columns-v2';
/**
 * These must be keys that ticketColumns defines. Status, source, institution and delivery are left
 * for the user to switch on; the payment column shows the money status too, so it is not lost
 * without the status column.
 */
const DEFAULT_COLUMNS = ['orderId', 'date', 'payment', 'customer', 'salesperson', 'items', 'total'];
const SALES_PERSPECTIVES_EMPTY_COPY =
  'No matching tickets for this range. Try another date or filter. Tap a row to expand line items, return, or receipt.';

type MoneyView = 'all' | 'received' | 'outstanding';

/**
 * The rows come from the day's sums and may be more than the tickets listed below the header.
 */
function SalesHistoryDateHeader(props: { title: string; rows: readonly TicketSum[]; currency: string }) {
  const { title, rows } = props;
  // As everywhere, a return or a cancelled sale is no ticket of the day.
  const count = countTickets(rows.filter(isStandingSale));
  // The value is taken over the rows as given, without the filter used for the count. A row that
  // is no standing sale therefore still reaches the value, though it is missing from the number in
  // brackets.
  const sum = formatCurrency(ticketsValueCents(rows), props.currency);
  return (
    <h2 className={styles.day} aria-label={`${title}, ${sum} from ${countText(count, 'ticket')}`}>
      <span>{title}</span>
      <span className="num">{`${sum} (${count})`}</span>
    </h2>
  );
}

/**
 * The card form of a table row. Without a customer id the avatar is seeded by the ticket's own id,
 * and the payment method is named only when the ticket has one.
 */
function SalesHistoryTicketRow(props: { row: OrderTicket; currency: string; selected: boolean; onPress(): void }) {
  // What remains in press is selected and onPress, handed on untouched.
  const { row, currency, ...press } = props;
  const { label, tone } = salesPerspectivesTrailingMeta(row);
  const { value, fullValue } = moneyFigure(row.valueCents, currency);
  return (
    <AvatarListRow
      {...press}
      className={styles.sale}
      variant="inset"
      title={customerLabelOf(row)}
      subtitle={
        <>
          <SaleOriginBadge origin={row.origin} compact />{' '}
          {dotted(row.cashierName, row.paymentMethod && methodLabelOf(row))}
        </>
      }
      avatarSeed={row.customerId ?? row.id}
      sign={walkInSign(row.customerName)}
      trailingValue={value}
      trailingFull={fullValue}
      trailingLabel={label}
      trailingTone={tone}
    />
  );
}

/** The Sales tab: the tickets day by day, each opening in place. */
export function SalesView(props: ViewProps) {
  const report = useOrderReport(props, RULES);
  const { currency, timeZone } = report.place;
  const { data } = report.query;
  const actions = useTicketActions(report.place);
  const [origin, setOrigin] = useState<(typeof SALE_ORIGIN_FILTERS)[number]>('all');
  const [moneyView, setMoneyView] = useState<MoneyView>('all');
  // A single id, so opening one ticket closes the one before it.
  const [openId, setOpenId] = useState<string | null>(null);

  // Kept apart from rows because the empty message needs this middle step: if the report has rows
  // and this list is empty, the origin filter alone is to blame, and the text says so.
  const tickets = useMemo(() => filterBySaleOrigin(report.rows, origin), [report.rows, origin]);
  // Sorting tickets into received and outstanding needs the ledgers, so the list stays empty until
  // the query has data.
  const rows = useMemo(
    () => (data ? filterSalesListRows(tickets, moneyView, data.ledgers) : []),
    [tickets, moneyView, data],
  );
  // The list may stop, and no figure does.
  const counted = useMemo(
    () => filterBySaleOrigin<TicketSum>(report.sums?.tickets ?? report.rows, origin),
    [report.sums, report.rows, origin],
  );
  // Must come from the same source as counted: the sums for both when they are there, the loaded
  // data for both otherwise. Tickets from one source with ledgers from the other could leave a
  // ticket without its money entries.
  const ledgers = (report.sums ?? data)?.ledgers;
  // Grouped by the day in the store's time zone, not the device's. The key has to be made just as
  // keyOf makes it below, or a header would look up a day that is not in the map.
  const byDay = useMemo(
    () =>
      Map.groupBy(ledgers ? filterSalesListRows(counted, moneyView, ledgers) : [], (row) =>
        localDateKey(row.orderDate, timeZone),
      ),
    [counted, moneyView, ledgers, timeZone],
  );
  const columns = useMemo(() => ticketColumns({ currency, timeZone }), [currency, timeZone]);
  const { visible, picker } = useColumnChoice(COLUMNS_ID, props.scope.storeId, columns, DEFAULT_COLUMNS);
  // Memoized so that the table gets a new grouping only when the currency, the zone or the day
  // sums change.
  const groups = useMemo(
    () => ({
      keyOf: (row: OrderTicket) => localDateKey(row.orderDate, timeZone),
      // Ignores the rows that the table hands over and takes the day's sums, so a list that stops
      // part way through a day does not cut that day's total. A day without sums gets an empty
      // list.
      header: (_: readonly OrderTicket[], day: string) => (
        <SalesHistoryDateHeader
          title={formatDateGroupLabel(day, nowMs(), timeZone)}
          rows={byDay.get(day) ?? []}
          currency={currency}
        />
      ),
    }),
    [currency, timeZone, byDay],
  );

  // Zero until the ledgers are known, which leaves the Received card with its plain hint. With
  // 2500 held, the hint names that amount instead.
  const heldCents = ledgers ? salesHeldHeaderCents(counted, ledgers) : 0;
  // Makes a card work as a switch. Pressing the chosen card goes back to all tickets, and pressing
  // the other one changes over directly without passing through all.
  const offer = (view: MoneyView) => ({
    selected: moneyView === view,
    onPress: () => setMoneyView(moneyView === view ? 'all' : view),
  });
  // Both amounts are taken over counted, which follows the origin filter but not the chosen card.
  // Pressing Received thus narrows the list and leaves both figures as they were.
  const cards: PageStat[] = [
    {
      ...offer('received'),
      label: 'Received',
      ...moneyFigure(ledgers && salesReceivedHeaderCents(counted, ledgers), currency),
      hint:
        heldCents > 0 ? `${NOT_PAID_OUT}: ${formatCurrency(heldCents, currency)}` : 'Cleared money on these tickets',
      accessibilityLabel:
        moneyView === 'received' ? 'Received tickets, selected. Tap to show all tickets.' : 'Show received tickets',
    },
    {
      ...offer('outstanding'),
      label: 'Outstanding',
      ...moneyFigure(data && salesOutstandingHeaderCents(counted), currency),
      hint: 'Still due on these tickets',
      accessibilityLabel:
        moneyView === 'outstanding'
          ? 'Outstanding tickets, selected. Tap to show all tickets.'
          : 'Show outstanding tickets',
    },
  ];

  // Spread into the empty state only when the report itself has no rows and nothing is searched
  // for; a filter that hides existing sales gives no cause to offer it. The icon, title and
  // description come after the spread and replace its own.
  const openRegister = useOpenRegister();
  const toggle = ({ id }: OrderTicket) => setOpenId(id === openId ? null : id);
  // Searched in the filtered rows, so a filter that hides the open ticket also takes its panel
  // away. The id is kept, and the panel is back once the ticket is listed again.
  const open = rows.find(({ id }) => id === openId);
  // The rows for the file. They follow both filters, as the list does, but leave out cancelled
  // tickets, which the list still shows.
  const standing = rows.filter((row) => !isCancelledTicket(row));
  const controls = (
    <>
      <Row role="group" aria-label={SALE_ORIGIN_FILTER_ACCESSIBILITY_LABEL}>
        {SALE_ORIGIN_FILTERS.map((filter) => (
          <FilterChip
            key={filter}
            label={saleOriginFilterLabel(filter)}
            icon={<SaleOriginFilterIcon filter={filter} selected={filter === origin} />}
            selected={filter === origin}
            onPress={() => setOrigin(filter)}
          />
        ))}
      </Row>
      {picker}
    </>
  );

  return (
    <>
      <OrderReportPage
        report={report}
        offersAllSales
        controls={controls}
        actions={[
          {
            key: 'lines',
            label: 'Line items',
            icon: 'list-outline',
            // The time is read at the press and not at render, so it is the moment when the other
            // report was opened. It is turned into text to travel as a route parameter.
            onPress: () =>
              router.push({
                pathname: '/line-items-report',
                params: { period: report.preset, openedAt: String(nowMs()) },
              }),
          },
        ]}
        stats={
          <Stack gap="xs">
            <PageStats items={untilLoaded(data, cards)} />
            {data && ledgers && (
              <TicketSumsLine
                sums={ticketSums(counted, ledgers)}
                money={(cents) => formatCurrency(cents, currency)}
                whose={props.scope.cashierId ? 'Your own sales' : undefined}
              />
            )}
          </Stack>
        }
        file={{
          name: 'sales',
          // The visible column keys go along, so the file follows the user's choice of columns.
          build: () => buildHistoryCsv(standing, timeZone, { keys: visible, isSales: true }),
          note: standing.length < rows.length ? 'Cancelled tickets are left out.' : undefined,
        }}
        empty={
          rows.length === 0 && {
            ...(report.rows.length === 0 && !report.search && openRegister),
            icon: 'receipt-outline',
            title: 'No sales',
            description:
              origin !== 'all' && report.rows.length > 0 && tickets.length === 0
                ? saleOriginFilteredEmptyMessage(origin)
                : SALES_PERSPECTIVES_EMPTY_COPY,
          }
        }
      >
        <DataTable
          label="Sales"
          variant="list"
          rows={rows}
          columns={columns}
          groups={groups}
          visibleColumns={visible}
          selectedKey={openId}
          expansion={open && <TicketPanel ticket={open} currency={currency} actions={actions} />}
          onRowPress={toggle}
          renderCard={(row) => (
            <SalesHistoryTicketRow
              row={row}
              currency={currency}
              selected={row.id === openId}
              onPress={() => toggle(row)}
            />
          )}
        />
      </OrderReportPage>
      {actions.dialogs}
    </>
  );
}
