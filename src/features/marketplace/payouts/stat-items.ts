// The figures above the escrow lists.
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import type { ActivityStateTotal } from '#services/marketplace/payouts/activity.ts';
import { PAYOUT_PAID_OUT_LABEL, PAYOUT_PROCESSING_LABEL } from '#services/marketplace/payouts/hold-rules.ts';
import type { PayoutCards, PayoutCardTotal, PayoutLedgerFilter } from '#services/marketplace/payouts/ledger.ts';
import { payoutAvailableCaptionParts } from '#services/marketplace/payouts/ledger-words.ts';
import type { PayoutMoneyTotals } from '#services/marketplace/payouts/money-picture.ts';
import { moneyFigure, type SalesHistoryStatItem, type Tone } from '#ui/index.ts';

const PAYOUT_STAT_HERO = { heroValue: true };

export function escrowActivityTone(label: string): Tone | 'strong' {
  if (label === 'Paid') return 'success';
  if (label === 'Failed' || label === 'Reversed') return 'danger';
  return ['Queued', 'Held back', PAYOUT_PROCESSING_LABEL, 'Status unknown'].includes(label) ? 'warning' : 'strong';
}

const payoutActivityStatusEmphasis = (label: string) => ({
  emphasize: ['danger', 'warning'].includes(escrowActivityTone(label)),
});

export function payoutOverviewStatStripItems(
  { held, retryableFailed: failed, inProgress }: PayoutCards,
  currency: string,
  filter: PayoutLedgerFilter,
  toggleFilter: (filter: PayoutLedgerFilter) => void,
): SalesHistoryStatItem[] {
  const money = (cents: number) => formatCurrency(cents, currency);
  const toggle = (key: PayoutLedgerFilter) => () => toggleFilter(filter === key ? 'all' : key);
  const item = (key: PayoutLedgerFilter, label: string, about: string, { cents, count }: PayoutCardTotal) => ({
    ...{ key, label, selected: filter === key, onPress: toggle(key) },
    ...moneyFigure(cents, currency),
    ...PAYOUT_STAT_HERO,
    accessibilityLabel: `${about}, ${money(cents)}, ${counted(count, 'item')}`,
  });
  const available = { cents: held.cents + failed.cents, count: held.count + failed.count };
  const parts = payoutAvailableCaptionParts({
    readyCents: held.cents,
    failedCents: failed.cents,
    readyText: money(held.cents),
    failedText: money(failed.cents),
  });
  const about = parts
    ? 'Money you can send from escrow now, including failed payouts you can retry'
    : 'Money you can send from escrow now';
  return [
    {
      ...item('available', 'Available', about, available),
      ...{ flex: 1.15, emphasize: true, muted: available.cents === 0 },
      caption: parts
        ? {
            leading: parts.leading,
            actionLabel: parts.failedLabel,
            onAction: toggle('retry_failed'),
            actionSelected: filter === 'retry_failed',
            actionAccessibilityLabel: `Show failed payouts you can send again, ${parts.failedLabel}`,
          }
        : undefined,
    },
    {
      ...item('in_progress', PAYOUT_PROCESSING_LABEL, 'Money submitted and not yet confirmed, now', inProgress),
      muted: true,
    },
  ];
}

const activityPeriodStatStripItems = (count: number): SalesHistoryStatItem[] => [
  {
    ...{ key: 'activity_total', label: 'Activity', value: String(count), muted: count === 0 },
    ...PAYOUT_STAT_HERO,
    accessibilityLabel: count === 1 ? '1 activity in this period' : `${count} activities in this period`,
  },
];

const activityStatusStatStripItems = (
  totals: readonly ActivityStateTotal[],
  currency: string,
): SalesHistoryStatItem[] =>
  totals.map(({ label: key, cents, count }) => {
    const label = key === 'Paid' ? PAYOUT_PAID_OUT_LABEL : key;
    return {
      ...{ key, label, muted: cents === 0, valueSuccess: label === PAYOUT_PAID_OUT_LABEL },
      ...moneyFigure(cents, currency),
      ...PAYOUT_STAT_HERO,
      ...payoutActivityStatusEmphasis(key),
      accessibilityLabel: `${label}, ${formatCurrency(cents, currency)}, ${counted(count, 'event')}`,
    };
  });

export const activityStatStripItems = (totals: readonly ActivityStateTotal[], currency: string, count: number) => [
  ...activityPeriodStatStripItems(count),
  ...activityStatusStatStripItems(totals, currency),
];

export type PayoutPage = 'holds' | 'sent' | 'review' | 'activity';

export function payoutMoneyStripItems(strip: {
  totals: PayoutMoneyTotals;
  currencyCode: string;
  page: PayoutPage;
  onOpen(key: string): void;
}): SalesHistoryStatItem[] {
  const { totals, page } = strip;
  return [
    {
      key: 'sent',
      label: PAYOUT_PAID_OUT_LABEL,
      cents: totals.sentCents,
      heroValue: true,
      flex: 1.35,
      about: 'Money paid out in this period',
    },
    {
      key: 'held',
      label: 'Held',
      cents: totals.heldCents,
      emphasize: true,
      flex: 1.35,
      about: 'Money still in escrow',
    },
    {
      key: 'progress',
      label: PAYOUT_PROCESSING_LABEL,
      cents: totals.inProgressCents,
      flex: 1.15,
      about: 'Money submitted and not confirmed',
    },
  ].map(({ cents, about, ...item }) => {
    const selected = item.key === (page === 'holds' ? 'held' : page);
    return {
      ...item,
      ...moneyFigure(cents, strip.currencyCode),
      muted: cents === 0,
      selected,
      accessibilityLabel: selected ? `${about}. Showing this list.` : about,
      onPress: selected ? undefined : () => strip.onOpen(item.key),
    };
  });
}
