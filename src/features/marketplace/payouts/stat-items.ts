// The figures above the escrow lists.
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import type { ActivityStateTotal } from '#services/marketplace/payouts/activity.ts';
import { PAYOUT_PAID_OUT_LABEL, PAYOUT_PROCESSING_LABEL } from '#services/marketplace/payouts/hold-rules.ts';
import type { PayoutCards, PayoutCardTotal, PayoutLedgerFilter } from '#services/marketplace/payouts/ledger.ts';
import type { PayoutMoneyTotals } from '#services/marketplace/payouts/money-picture.ts';
import { moneyFigure, type PageStat, type Tone } from '#ui/index.ts';

/**
 * Matches on the exact label text, so a label that is reworded elsewhere drops through to 'strong'
 * and loses its colour without any error. 'Reversed' counts as a failure here, and 'Status
 * unknown' as something still to watch.
 */
export function escrowActivityTone(label: string): Tone | 'strong' {
  if (label === 'Paid') return 'success';
  if (label === 'Failed' || label === 'Reversed') return 'danger';
  return ['Queued', 'Held back', PAYOUT_PROCESSING_LABEL, 'Status unknown'].includes(label) ? 'warning' : 'strong';
}

export function payoutOverviewStatStripItems(
  { held, retryableFailed: failed, inProgress }: PayoutCards,
  currency: string,
  filter: PayoutLedgerFilter,
  toggleFilter: (filter: PayoutLedgerFilter) => void,
): PageStat[] {
  // One builder for both figures, so that the amount shown and the amount read aloud come from the
  // same cents. The count is only in the accessibility label.
  const item = (key: PayoutLedgerFilter, label: string, about: string, { cents, count }: PayoutCardTotal) => ({
    label,
    selected: filter === key,
    // Pressing the figure that is already selected asks for 'all', so a second press takes the
    // filter off again.
    onPress: () => toggleFilter(filter === key ? 'all' : key),
    ...moneyFigure(cents, currency),
    accessibilityLabel: `${about}, ${formatCurrency(cents, currency)}, ${counted(count, 'item')}`,
  });
  // Held money and retryable failed payouts form one figure: 5000 cents in 2 items and 1500 cents
  // in 1 item give 6500 cents in 3 items.
  const available = { cents: held.cents + failed.cents, count: held.count + failed.count };
  const about = 'Money you can send from escrow now';
  return [
    item(
      'available',
      'Available',
      failed.cents > 0 ? `${about}, including failed payouts you can retry` : about,
      available,
    ),
    item('in_progress', PAYOUT_PROCESSING_LABEL, 'Money submitted and not yet confirmed, now', inProgress),
  ];
}

/**
 * The count parameter is the figure of the first item. Inside the map the same name means the
 * count of that one total, which goes into its hint.
 */
export const activityStatStripItems = (
  totals: readonly ActivityStateTotal[],
  currency: string,
  count: number,
): PageStat[] => [
  { label: 'Activity', value: String(count) },
  ...totals.map(({ label, cents, count }) => ({
    label: label === 'Paid' ? PAYOUT_PAID_OUT_LABEL : label,
    ...moneyFigure(cents, currency),
    hint: counted(count, 'event'),
  })),
];

export type PayoutPage = 'holds' | 'sent' | 'review' | 'activity';

/**
 * Builds each item with its raw cents and description, then turns these into a figure and an
 * accessibility label, so neither field reaches the strip.
 */
export function payoutMoneyStripItems(strip: {
  totals: PayoutMoneyTotals;
  currencyCode: string;
  page: PayoutPage;
  onOpen(key: string): void;
}): (PageStat & { key: string })[] {
  const { totals, page } = strip;
  return [
    {
      key: 'sent',
      label: PAYOUT_PAID_OUT_LABEL,
      cents: totals.sentCents,
      about: 'Money paid out in this period',
    },
    { key: 'held', label: 'Held', cents: totals.heldCents, about: 'Money still in escrow' },
    {
      key: 'progress',
      label: PAYOUT_PROCESSING_LABEL,
      cents: totals.inProgressCents,
      about: 'Money submitted and not confirmed',
    },
  ].map(({ cents, about, ...item }) => {
    // Page names and item keys differ only for 'holds', which lights up 'held'. On 'review' and
    // 'activity' no item matches, so all three can be pressed; a selected item gets no press
    // handler.
    const selected = item.key === (page === 'holds' ? 'held' : page);
    return {
      ...item,
      ...moneyFigure(cents, strip.currencyCode),
      selected,
      accessibilityLabel: selected ? `${about}. Showing this list.` : about,
      onPress: selected ? undefined : () => strip.onOpen(item.key),
    };
  });
}
