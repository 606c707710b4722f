/*
 * Lists a store's payout holds that are not yet paid and lets the user tick some and pay them out.
 * The chosen period drives `usePayoutLedger`; its rows are cut down to open holds in `data`, pass
 * through `useOrderFilters` and come back as `rows` for the cards, the table, the CSV file and
 * `usePayOut`. The ticks are stored together with the period and filters they were made under, so
 * a change of either starts a new selection. `usePayOut` returns the notice, bar, sheet and tick
 * rules that are placed around the table.
 */
import { useMemo, useState } from 'react';
import { PayoutMoneyStrip } from '#features/marketplace/payouts/money-strip.tsx';
import { PayoutPeriodBar, usePayoutPeriod } from '#features/marketplace/payouts/period.tsx';
import { usePayOut } from '#features/marketplace/payouts/use-pay-out.tsx';
import { usePayoutLedger } from '#features/marketplace/payouts/use-payout-ledger.tsx';
import { FulfillmentStatusMark } from '#features/orders/status-mark.tsx';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { formatStoreDate, formatStoreDateTime } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { type ListedStage, listedAs, stagesAfter } from '#lib/trade/orders/fulfillment-stage.ts';
import { dotted } from '#lib/values.ts';
import { escrowTransferStatusLabel } from '#services/marketplace/payouts/escrow-history.ts';
import {
  canPayOutPosEscrowRow,
  escrowPayoutHoldLine,
  escrowPayoutTrailingMeta,
  isCollectEscrowRow,
  payoutRowSelectionKey,
  selectEligiblePayoutRows,
  togglePayoutRowSelection,
} from '#services/marketplace/payouts/hold-rules.ts';
import { filterLedgerRows, netCentsOf } from '#services/marketplace/payouts/ledger.ts';
import { buildEscrowPayoutCsv } from '#services/reports/orders/order-csv.ts';
import { ORDER_REPORT_STATUS_OPTIONS } from '#services/reports/orders/statuses.ts';
import { customerLabelOf, referenceOf } from '#services/reports/orders/ticket-words.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import { standingOf } from '#services/sales/fulfillment/stages/status-words.ts';
import {
  type Column,
  DATE_TIME_PX,
  DataTable,
  IconButton,
  LinkButton,
  ListRow,
  Money,
  PageStats,
  Text,
} from '#ui/index.ts';
import { OrderReportPage } from './order-report-page.tsx';
import { escrowPayoutCards, untilLoaded } from './stat-cards.ts';
import { useColumnChoice } from './use-column-choice.tsx';
import { type Place, useOrderFilters, type ViewProps } from './use-order-report.ts';
import { openInOrders } from './use-ticket-actions.tsx';

const ESCROW_PAYOUT_DEFAULT_DATE_PRESET = 'all';
/**
 * Every status of the order report can be filtered on here, though only a part of them is chosen
 * at the start.
 */
const ESCROW_PAYOUT_STATUS_KEYS = ORDER_REPORT_STATUS_OPTIONS.map(({ key }) => key);
/** All that somebody works on or has delivered. */
const ESCROW_PAYOUT_DEFAULT_STATUSES: readonly ListedStage[] = [...listedAs(stagesAfter('placed')), 'others'];
const ESCROW_PAYOUT_EMPTY_COPY =
  'No escrow or payout holds for this range. Try another date or filter. Tap a row to open settlement in Orders.';

const RULES = { statusKeys: ESCROW_PAYOUT_STATUS_KEYS, defaultStatuses: ESCROW_PAYOUT_DEFAULT_STATUSES };
const DEFAULT_COLUMNS = ['orderId', 'date', 'customer', 'escrow', 'payout', 'total', 'netPayout'];

/**
 * A payment on account has no order reference to show, so its own id stands in, both on the card
 * and in the tick's spoken name.
 */
const holdReferenceOf = (row: OrderTicket): string => (isCollectEscrowRow(row) ? row.id : referenceOf(row));

/** A payment on account has no order to open. */
const OrderLink = ({ row }: { row: OrderTicket }) =>
  isCollectEscrowRow(row) ? (
    row.id
  ) : (
    <LinkButton
      aria-label={`Open order ${referenceOf(row)}`}
      style={{ whiteSpace: 'nowrap' }}
      onPress={() => openInOrders(row.id)}
    >
      {referenceOf(row)} ›
    </LinkButton>
  );

/**
 * Two lines that can differ: the state of the hold with its tone above, and the order's own money
 * status muted below.
 */
function EscrowCell({ row }: { row: OrderTicket }) {
  const { label, tone } = escrowPayoutTrailingMeta(row);
  return (
    <>
      <Text as="div" weight="semiBold" tone={tone}>
        {label}
      </Text>
      <Text as="div" variant="sm" tone="muted">
        {row.moneyStatusLabel}
      </Text>
    </>
  );
}

// The table makes its first cell the row's button, so the link cannot stand there.
const escrowColumns = ({ currency, timeZone }: Place): Column<OrderTicket>[] => [
  { key: 'customer', label: 'Customer', flex: 2, render: customerLabelOf },
  { key: 'orderId', label: 'Order', width: 184, render: (row) => <OrderLink row={row} /> },
  { key: 'date', label: 'Date', width: DATE_TIME_PX, render: (row) => formatStoreDateTime(row.orderDate, timeZone) },
  { key: 'escrow', label: 'Escrow', flex: 1.3, render: (row) => <EscrowCell row={row} /> },
  {
    key: 'payout',
    label: 'Payout',
    flex: 1.2,
    // A payout that is 'not_ready' is worded as 'held' when the row can in fact be paid out, so
    // the column agrees with the tick box. Any other status keeps its own label.
    render: (row) =>
      escrowTransferStatusLabel(
        row.payoutStatus === 'not_ready' && canPayOutPosEscrowRow(row) ? 'held' : row.payoutStatus,
      ),
  },
  {
    key: 'status',
    label: 'Status',
    flex: 1.6,
    render: (row) => (
      <FulfillmentStatusMark
        status={row.fulfillmentStatus}
        statusKey={standingOf(row.displayStatusKey, row.paymentStatus)}
        label={row.displayStatusLabel}
      />
    ),
  },
  { key: 'due', label: 'Delivery', width: 130, render: (row) => formatStoreDate(row.expectedDeliveryAt, timeZone) },
  {
    key: 'total',
    label: 'Total',
    width: 130,
    align: 'right',
    render: (row) => <Money cents={row.valueCents} currency={currency} weight="bold" />,
  },
  {
    key: 'netPayout',
    label: 'Net payout',
    width: 130,
    align: 'right',
    // Null means that there is no net sum, and gives a dash. A net payout of 0 is a real sum and
    // is shown as money.
    render: ({ marketplaceNetPayoutCents: cents }) =>
      cents === null ? '—' : <Money cents={cents} currency={currency} />,
  },
];

/** The open holds of a period, order by order. All that can be paid out start ticked. */
export function EscrowPayoutView({ scope }: ViewProps) {
  const picker = usePayoutPeriod(useStoreTimezone(scope.storeId), ESCROW_PAYOUT_DEFAULT_DATE_PRESET);
  const { period } = picker;
  const ledger = usePayoutLedger(scope.storeId, period);
  // Stays undefined until the ledger has loaded, which lets the cards and the ticks below tell
  // loading from an empty period. In a report for one cashier, other cashiers' sales drop out, but
  // rows of kind 'collect' stay whoever took them.
  const data = useMemo(() => {
    if (!ledger.data) return undefined;
    const orders = filterLedgerRows(ledger.data, 'all', period)
      .filter(
        ({ state, kind, record }) =>
          state !== 'paid' && (kind === 'collect' || !scope.cashierId || record.cashierId === scope.cashierId),
      )
      .map(({ record }) => record);
    // Gives the ledger the shape that `useOrderFilters` expects. Orders without an institution add
    // nothing, and repeats fall away: B, none, A, B becomes A, B.
    return {
      orders,
      institutions: [...new Set(orders.flatMap((row) => row.institutionName ?? []))].sort(),
      isCapped: false,
    };
  }, [ledger.data, period, scope.cashierId]);
  // `data` must come after the spread, or the raw ledger rows would take its place.
  const report = useOrderFilters(scope, RULES, { ...ledger, data });
  const { rows, place } = report;
  const { currency } = place;

  // A string, so that periods and filters are compared by content. New objects with the same
  // values do not count as a change and leave the ticks alone.
  const filterState = JSON.stringify([period, report.filters]);
  // The ticked keys along with the filter state they belong to. Undefined until the first rows are
  // there.
  const [chosen, setChosen] = useState<{ filterState: string; keys: ReadonlySet<string> }>();
  // Sets state during render, which React answers by rendering again at once; the stored filter
  // state then matches, so it does not loop. Waiting for `data` matters: otherwise an empty
  // selection would be stored for this filter state and nothing would be ticked once the rows
  // arrive. A reload under the same filters keeps the user's ticks.
  if (data && chosen?.filterState !== filterState)
    setChosen({ filterState, keys: selectEligiblePayoutRows(report.filtered) });
  const keys = chosen?.keys ?? new Set<string>();
  // Stores the user's ticks under the current filter state, so the check above does not replace
  // them with the default selection.
  const select = (next: ReadonlySet<string>) => setChosen({ filterState, keys: next });
  const payOut = usePayOut({ storeId: scope.storeId, currency, holds: rows, keys, onSelect: select });

  // Depends on the two values and not on `place`, so a new `place` object with the same content
  // does not rebuild the columns.
  const columns = useMemo(() => escrowColumns({ currency, timeZone: place.timeZone }), [currency, place.timeZone]);
  // The order link is not up for choice: it is taken out here and added back to the visible
  // columns below, so it cannot be hidden.
  const choice = useColumnChoice(
    'escrow-holds',
    scope.storeId,
    columns.filter(({ key }) => key !== 'orderId'),
    DEFAULT_COLUMNS,
  );

  // One press, two meanings: a row that may be ticked is ticked or unticked, and any other opens
  // its order. A payment on account that cannot be ticked does nothing, as it has no order.
  function press(row: OrderTicket): void {
    if (payOut.selection?.canTick(row)) select(togglePayoutRowSelection(keys, payoutRowSelectionKey(row)));
    else if (!isCollectEscrowRow(row)) openInOrders(row.id);
  }

  // The table's row key and the ticked keys both come from `payoutRowSelectionKey` and must stay
  // the same function, or ticks would not match their rows. On the card, the store's share is
  // named only if it differs from the value: 10000 with a net of 9500 shows it, 10000 with 10000
  // does not.
  return (
    <>
      <OrderReportPage
        report={report}
        dates={<PayoutPeriodBar picker={picker} />}
        controls={choice.picker}
        stats={
          <>
            {payOut.notice}
            {ledger.notice}
            <PayoutMoneyStrip
              storeId={scope.storeId}
              currencyCode={currency}
              range={period}
              page="holds"
              revision={ledger.revision}
            />
            <PageStats even items={untilLoaded(data, escrowPayoutCards(rows, currency))} />
          </>
        }
        file={{ name: 'escrow_holds', build: () => buildEscrowPayoutCsv(rows, place.timeZone) }}
        empty={
          rows.length === 0 && { icon: 'lock-closed-outline', title: 'No holds', description: ESCROW_PAYOUT_EMPTY_COPY }
        }
        footer={payOut.bar}
      >
        <DataTable
          label="Escrow holds"
          variant="list"
          rows={rows}
          columns={columns}
          visibleColumns={[...choice.visible, 'orderId']}
          keyExtractor={payoutRowSelectionKey}
          selection={
            payOut.selection && { ...payOut.selection, nameOf: (row) => `payout hold ${holdReferenceOf(row)}` }
          }
          onRowPress={press}
          renderCard={(row) => (
            <ListRow
              title={customerLabelOf(row)}
              subtitle={escrowPayoutHoldLine(row)}
              detail={dotted(
                holdReferenceOf(row),
                netCentsOf(row) !== row.valueCents && `Store share ${formatCurrency(netCentsOf(row), currency)}`,
              )}
              value={formatCurrency(row.valueCents, currency)}
              note={escrowPayoutTrailingMeta(row).label}
              noteTone={escrowPayoutTrailingMeta(row).tone}
              trailing={
                !isCollectEscrowRow(row) && (
                  <IconButton
                    icon="chevron-forward"
                    label={`Open order ${referenceOf(row)}`}
                    onPress={() => openInOrders(row.id)}
                  />
                )
              }
              onPress={() => press(row)}
            />
          )}
        />
      </OrderReportPage>
      {payOut.sheet}
    </>
  );
}
