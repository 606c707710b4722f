/*
 * Lists the deliveries of a period under a heading for each day, with the chosen order's detail
 * beside or over them. `useOrderReport` loads and filters by `RULES`; its rows are grouped into
 * `days`, and that one grouping feeds the list, the day count, the CSV file and the order to open
 * first. Only the id of the open order is kept in state, and the ticket is looked up again on each
 * render, so the detail shows its current data.
 */
import { useMemo, useState } from 'react';
import {
  DELIVERY_SCHEDULE_DEFAULT_DATE_PRESET,
  DELIVERY_SCHEDULE_DEFAULT_STATUSES,
  DELIVERY_SCHEDULE_EMPTY_COPY,
  DELIVERY_SCHEDULE_STATUS_KEYS,
} from '#features/orders/delivery/schedule-filters.ts';
import { formatQuantityNumber } from '#features/orders/line-quantity.ts';
import { useQueueSplit } from '#features/orders/queue-frame.tsx';
import { formatDateGroupLabel, formatStoreDate } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { dotted } from '#lib/values.ts';
import { buildDeliveryScheduleCsv } from '#services/reports/orders/order-csv.ts';
import { deliveryDateOf } from '#services/reports/orders/ticket-words.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import { asDelivered, deliveryDays, isDelivery } from '#services/reports/orders/view-rows.ts';
import { cx, PageStats, VirtualList } from '#ui/index.ts';
import { DeliveryDetail } from './delivery-detail.tsx';
import styles from './order-report.module.css';
import { OrderReportPage } from './order-report-page.tsx';
import { deliveryScheduleStatStripItems, untilLoaded } from './stat-cards.ts';
import { TicketQueueRow } from './ticket-queue-row.tsx';
import { deliveryStanding } from './ticket-standing.ts';
import { useOrderReport, type ViewProps } from './use-order-report.ts';

/**
 * Stands outside the component so that every render hands the hook the same object.
 */
const RULES = {
  defaultPreset: DELIVERY_SCHEDULE_DEFAULT_DATE_PRESET,
  allToDeliver: true,
  lists: isDelivery,
  statusKeys: DELIVERY_SCHEDULE_STATUS_KEYS,
  defaultStatuses: DELIVERY_SCHEDULE_DEFAULT_STATUSES,
} as const;

/** What goes out on which day. */
export function DeliveryView(props: ViewProps) {
  const report = useOrderReport(props, RULES);
  const { place } = report;
  // Memoised because `days` depends on it: a new array on each render would group all orders
  // again.
  const rows = useMemo(() => report.rows.map(asDelivered), [report.rows]);
  const { currency, timeZone } = place;
  const isSplit = useQueueSplit();
  // Null means that no order is open. An id that is no longer in `report.listed` has the same
  // effect, since the lookup then finds nothing.
  const [openId, setOpenId] = useState<string | null>(null);
  const close = () => setOpenId(null);
  // Not from `rows`: an edit may take the order out of the filter while it is open.
  const open = report.listed.find(({ id }) => id === openId);
  // Pairs of a day and its orders. The day is a key for the heading, not yet a text to show.
  const days = useMemo(() => deliveryDays(rows, timeZone), [rows, timeZone]);

  // The list mixes two kinds of entry: a string is a day's heading, anything else an order. The
  // key 'unknown' stands for orders without a delivery date and must be caught before the date
  // formatter sees it.
  function renderEntry(entry: string | OrderTicket) {
    if (typeof entry === 'string') {
      const title = entry === 'unknown' ? 'No delivery date' : formatDateGroupLabel(entry, nowMs(), timeZone);
      return <h2 className={cx(styles.day, styles.dayInList)}>{title}</h2>;
    }
    const date = deliveryDateOf(entry);
    // Institution and date may be missing here; the quantity is there on every row.
    const about = [
      entry.institutionName,
      date && formatStoreDate(date, timeZone),
      `${formatQuantityNumber(entry.quantityTotal)} qty`,
    ];
    return (
      <TicketQueueRow
        ticket={entry}
        currency={currency}
        subtitle={dotted(...about)}
        standing={deliveryStanding(entry)}
        selected={entry.id === open?.id}
        onPress={() => setOpenId(entry.id)}
      />
    );
  }

  // The detail is keyed by the order's id, so choosing another order mounts it anew and drops a
  // date or fee typed for the one before. The cap is ignored only if the period is 'all' and
  // 'delivered' is not among the chosen statuses.
  return (
    <OrderReportPage
      report={report}
      ignoresCap={report.preset === 'all' && !report.filters.statuses.includes('delivered')}
      stats={
        <PageStats
          items={untilLoaded(report.query.data, deliveryScheduleStatStripItems(rows, days.length, currency))}
        />
      }
      file={{
        name: 'delivery_schedule',
        // Flattens the same groups as the list does, so the file keeps the order seen on screen.
        // Two days with orders 1, 2 and 3 give the file 1, 2, 3, while the list gets day, 1, 2,
        // day, 3.
        build: () =>
          buildDeliveryScheduleCsv(
            days.flatMap(([, own]) => own),
            timeZone,
          ),
      }}
      empty={
        rows.length === 0 && {
          icon: 'bicycle-outline',
          title: 'No deliveries',
          description: DELIVERY_SCHEDULE_EMPTY_COPY,
        }
      }
      detail={{
        content: open && <DeliveryDetail key={open.id} ticket={open} place={place} onDismiss={close} />,
        placeholder: 'Select an order to confirm its date and fee.',
        first: days[0]?.[1][0]?.id,
        // With no deliveries there is no first id, and undefined becomes the null that means
        // nothing is open.
        openFirst: (id) => setOpenId(id ?? null),
        onClose: close,
      }}
    >
      <VirtualList
        surface={!isSplit}
        label="Deliveries"
        rows={days.flatMap(([day, own]) => [day, ...own])}
        keyExtractor={(entry) => (typeof entry === 'string' ? entry : entry.id)}
        renderRow={renderEntry}
      />
    </OrderReportPage>
  );
}
