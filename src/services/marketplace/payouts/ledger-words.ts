/*
 * Supplies the wording for the payout ledger's captions and its period summary, and turns a view
 * parameter into a ledger filter.
 */
import type { PayoutLedgerFilter } from './ledger.ts';

/**
 * The lookup must have an entry for each filter, or the file no longer compiles.
 */
export const payoutLedgerCaption = (filter: PayoutLedgerFilter, period: string): string =>
  ({
    review: 'Disputed, failed, and held-back items, now',
    available: 'Money you can send, now',
    retry_failed: 'Failed payouts you can send again',
    held: 'In your account, now',
    in_progress: 'Processing payouts, now',
    came_in: `Money that came in, ${period}`,
    paid_out: `Paid out in, ${period}`,
    all: `All holds and collections, ${period}`,
  })[filter];

/**
 * Null when nothing failed, so the caller needs no split caption. With no ready money the leading
 * part is empty and only the failed amount shows.
 */
export const payoutAvailableCaptionParts = (parts: {
  readyCents: number;
  failedCents: number;
  readyText: string;
  failedText: string;
}) =>
  parts.failedCents > 0
    ? { leading: parts.readyCents > 0 ? `${parts.readyText} ready · ` : '', failedLabel: `${parts.failedText} failed` }
    : null;

export const payoutPeriodSummaryText = (texts: Record<'periodLabel' | 'cameInText' | 'paidOutText', string>): string =>
  `${texts.periodLabel.trim() || 'This period'}: ${texts.cameInText} Came In • ${texts.paidOutText} Paid Out`;

/**
 * Uses the first of repeated values. 'failed' opens the review list, which contains the failed
 * holds, and a missing or unlisted view gives 'all'.
 */
export function payoutOverviewFilterFromView(view?: string | readonly string[]): PayoutLedgerFilter {
  const first = typeof view === 'string' ? view : view?.[0];
  if (first === 'failed') return 'review';
  return (['came_in', 'held', 'in_progress', 'review'] as const).find((filter) => filter === first) ?? 'all';
}
