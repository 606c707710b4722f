/*
 * Draws one escrow event, either as the cells of a table or as a single list row. Both forms share
 * the same status label, actor name and detail preview, so a change to one of those helpers shows
 * in both. The place passed in supplies the time and money formatters and the currency; the event
 * itself is only read. The status adds a live countdown while a payout is still awaited.
 */
import { errorMessage } from '#lib/values.ts';
import { copyText } from '#platform/share.ts';
import {
  escrowActivityDetailPreview,
  escrowActivityDetailText,
  isAwaitedPayout,
} from '#services/marketplace/payouts/activity.ts';
import { type EscrowActivityEvent, escrowActivityLabel } from '#services/marketplace/payouts/escrow-history.ts';
import {
  Avatar,
  type Column,
  DATE_TIME_PX,
  ListRow,
  Money,
  moneyFigure,
  Pressable,
  showErrorToast,
  showInfo,
  showSuccessToast,
  Text,
  useLongPress,
} from '#ui/index.ts';
import { PayoutCountdown } from './countdown.tsx';
import { escrowActivityTone } from './stat-items.ts';
import type { EscrowPlace } from './use-escrow-place.ts';

const actorOf = (row: EscrowActivityEvent): string => row.actorName ?? 'System';

function EventState({ row }: { row: EscrowActivityEvent }) {
  const label = escrowActivityLabel(row.eventType);
  return (
    <Text weight="semiBold" tone={escrowActivityTone(label)}>
      {label}
      {isAwaitedPayout(row) && (
        <>
          {' · '}
          <PayoutCountdown submittedAt={row.createdAt} />
        </>
      )}
    </Text>
  );
}

/** Three dots are too small for a finger; the text keeps its place. */
const TOUCHABLE = { margin: '-14px -16px', padding: '14px 16px' };

function EscrowActivityDetailPreview({ full }: { full: string }) {
  const { preview, hasMore } = escrowActivityDetailPreview(full);
  // The hook is called before the early return below, because React needs the same hooks in the
  // same order on each render, even when the text is short enough to show whole.
  const longPress = useLongPress(() => {
    copyText(full.trim()).then(
      () => showSuccessToast('Copied'),
      (error) => showErrorToast(errorMessage(error)),
    );
  });
  if (!hasMore) return preview;
  return (
    <>
      {preview}{' '}
      <Pressable
        {...longPress}
        aria-label="More details"
        style={TOUCHABLE}
        aria-description="Long press to copy the full error log"
        onPress={() => showInfo('Details', full)}
      >
        <Text weight="bold" tone="primary">
          ...
        </Text>
      </Pressable>
    </>
  );
}

export const activityColumns = ({ when, money, currency }: EscrowPlace): Column<EscrowActivityEvent>[] => [
  { key: 'state', label: 'Status', width: 240, render: (row) => <EventState row={row} /> },
  { key: 'when', label: 'When', width: DATE_TIME_PX, render: (row) => when(row.createdAt) },
  { key: 'by', label: 'By', flex: 1.5, render: actorOf },
  {
    key: 'details',
    label: 'Details',
    flex: 3,
    render: (row) => <EscrowActivityDetailPreview full={escrowActivityDetailText(row, money)} />,
  },
  {
    key: 'amount',
    label: 'Amount',
    width: 140,
    align: 'right',
    // Null means that the event has no amount and gives a dash, while 0 still goes through Money.
    // A truthiness test here would turn a zero amount into a dash.
    render: (row) =>
      row.amountCents === null ? '—' : <Money cents={row.amountCents} currency={currency} weight="bold" />,
  },
];

export function EscrowActivityMobileRow({ row, place }: { row: EscrowActivityEvent; place: EscrowPlace }) {
  // The whole text is built once here and cut down inside the preview, so a long press can copy
  // more than the row shows.
  const detail = escrowActivityDetailText(row, place.money);
  return (
    <ListRow
      leading={<Avatar name={actorOf(row)} sign={row.actorName ? undefined : 'settings-outline'} />}
      title={<EventState row={row} />}
      subtitle={`${place.when(row.createdAt)} · ${actorOf(row)}`}
      detail={detail && <EscrowActivityDetailPreview full={detail} />}
      {...(row.amountCents === null ? { value: '—' } : moneyFigure(row.amountCents, place.currency))}
    />
  );
}
