// What an escrow event says, and what the events add up to.
import { dotted, sumBy } from '#lib/values.ts';
import {
  type EscrowActivityEvent,
  escrowActivityLabel,
  escrowTransferStatusLabel,
  type MoneyFormatter,
} from './escrow-history.ts';
import { UNDER_WAY } from './hold-rules.ts';

type Events = readonly EscrowActivityEvent[];

/**
 * Matches exact event types, which is narrower than the label 'Paid'. A type such as
 * 'escrow_released' would be labelled 'Paid' but is not counted here as money sent.
 */
export const isPaidOutEvent = ({ eventType }: EscrowActivityEvent): boolean =>
  ['payout_batch_paid', 'payout_released', 'collect_payout_paid'].includes(eventType);

/**
 * An event without an amount counts as 0 cents, so it still adds to a count but not to a sum.
 */
const centsOf = (events: Events): number => sumBy(events, (event) => event.amountCents ?? 0);

export const sentCentsFromActivity = (events: Events): number => centsOf(events.filter(isPaidOutEvent));

export const escrowActivityIsFailed = (eventType: string): boolean => escrowActivityLabel(eventType) === 'Failed';

/** The event that queued a payout whose outcome is still open. */
export const isAwaitedPayout = ({ eventType, items }: EscrowActivityEvent): boolean =>
  escrowActivityLabel(eventType) === 'Queued' && items.some(({ status }) => UNDER_WAY.includes(status));

/** A step that its payout has left behind. */
function isOvertaken({ eventType, items }: EscrowActivityEvent): boolean {
  const label = escrowActivityLabel(eventType);
  // Other labels stand for an outcome or an arrival, which no later step replaces. An event
  // without items gives no status to compare with, so it stays in the totals.
  if (items.length === 0 || !['Queued', 'Processing', 'Status unknown'].includes(label)) return false;
  // A 'Queued' step lasts only while an item is still queued, and the other two last while an item
  // is anywhere under way. With one item now 'processing', the queued event drops out and the
  // processing event stays, so the payout counts once.
  return !items.some(({ status }) => (label === 'Queued' ? status === 'queued' : UNDER_WAY.includes(status)));
}

export interface ActivityStateTotal {
  label: string;
  cents: number;
  count: number;
}

const STATE_ORDER = ['Paid in', 'Paid', 'Queued', 'Processing', 'Status unknown', 'Held back', 'Failed', 'Reversed'];

/** A payout counts where it stands, not again at each step that it has passed. */
export function activityStateTotals(events: Events): ActivityStateTotal[] {
  const byState = Map.groupBy(
    events.filter((event) => !isOvertaken(event)),
    (event) => escrowActivityLabel(event.eventType),
  );
  // The known states come first in their fixed order, then labels outside the list in the order
  // they turned up. The Set keeps a label from appearing twice, and states without events yield
  // nothing.
  return [...new Set([...STATE_ORDER, ...byState.keys()])].flatMap((label) => {
    const own = byState.get(label);
    return own ? { label, cents: centsOf(own), count: own.length } : [];
  });
}

const EMPTY_SUMMARIES = ['Hold opened', 'Payment received', 'Transactions'];

export function escrowActivityDetailText(event: EscrowActivityEvent, money: MoneyFormatter): string {
  const given = event.summary?.trim() ?? '';
  // A summary that only repeats the event's label or a stock phrase tells the reader nothing, so
  // it becomes empty.
  const summary = [...EMPTY_SUMMARIES, escrowActivityLabel(event.eventType)].includes(given) ? '' : given;
  // Drops what the summary already mentions. Blank texts go too, because every string includes the
  // empty string.
  const more = [event.providerError, event.paymentRef, event.saleId]
    .map((text) => text?.trim() ?? '')
    .filter((text) => !summary.includes(text));
  const items = event.items.map(
    ({ type, id, amountCents, currency, status }) =>
      `${type === 'goods' ? 'Order' : 'Collect'} ${id} · ${money(amountCents, currency)} · ${escrowTransferStatusLabel(status)}`,
  );
  // The bare count stands in only for a batch that came without usable items.
  const holds = items.join('; ') || (event.kind === 'batch' && event.itemCount > 0 && `${event.itemCount} holds`);
  return dotted(summary, ...more, holds);
}

export function escrowActivityDetailPreview(detail: string): { preview: string; hasMore: boolean } {
  const text = detail.trim();
  // Takes the first sentence, else the part before the first ' · ', else the whole text. A stop
  // counts only before a space or the end, so 'Order 7 · 1.50 · Paid' is not cut inside 1.50 and
  // gives 'Order 7'.
  const preview = (/^.*?[.!?](?=\s|$)/s.exec(text) ?? /^.+?(?= · )/s.exec(text))?.[0].trim() ?? text;
  // The preview is empty only when the detail is blank, so the dash never comes with hasMore set.
  return { preview: preview || '—', hasMore: preview.length < text.length };
}

export function escrowLoadEmptyCopy(
  state: string,
  texts: { emptyTitle: string; emptyHint: string; errorMessage?: string | null },
) {
  if (state === 'offline')
    return { title: 'You are offline', hint: 'This list loads from the server. Connect to the internet to see it.' };
  if (state !== 'error') return { title: texts.emptyTitle, hint: texts.emptyHint };
  return {
    title: 'Could not load',
    hint: texts.errorMessage?.trim() || 'Check your connection and open this screen again.',
  };
}
