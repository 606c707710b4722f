// How a hold stands, and which holds an outlet may pay out.
import { asRecord, firstText, statusWord } from '#lib/values.ts';
import type { OrderReportRow } from '#services/reports/orders/order-row.ts';

export const PAYOUT_PAID_OUT_LABEL = 'Paid out';
export const PAYOUT_ACCOUNT_BALANCE_LABEL = 'Account';
export const PAYOUT_PROCESSING_LABEL = 'Processing';

/**
 * Fields may be missing or null, and the rules below accept that.
 */
export interface HoldStatus {
  escrowStatus?: string | null;
  payoutStatus?: string | null;
  escrowHoldReason?: string | null;
}

type Hold = HoldStatus & { saleChannel?: string | null; moneyStatusLabel?: string | null };
type Identity = Pick<OrderReportRow, 'id' | 'metadata'>;

/**
 * The activity totals use this list too, so a status added here also changes which events count as
 * overtaken or awaited.
 */
export const UNDER_WAY = ['queued', 'processing', 'submitting', 'unknown'];
const TROUBLED_ESCROW = ['disputed', 'release_failed', 'held_manual'];
const TROUBLED_PAYOUT = ['failed', 'on_hold'];
/**
 * Looks for a cause in free text, and allows a space, hyphen, underscore or nothing between the
 * words.
 */
const BLOCKING_REASON = /kyc|(payout|momo)[_\s-]?profile|no[_\s-]?payout|verification/i;

const wordsOf = (hold: HoldStatus) => [statusWord(hold.escrowStatus), statusWord(hold.payoutStatus)] as const;

/**
 * One sign of trouble is enough, be it the escrow status, the payout status or the reason.
 */
export function isEscrowNeedsAttention(hold: HoldStatus): boolean {
  const [escrow, payout] = wordsOf(hold);
  return (
    TROUBLED_ESCROW.includes(escrow) ||
    TROUBLED_PAYOUT.includes(payout) ||
    BLOCKING_REASON.test(hold.escrowHoldReason ?? '')
  );
}

/**
 * Null means that no money is open on the hold, which the ledger shows as paid for its members.
 */
export function payoutOpenBucket(hold: HoldStatus): 'review' | 'progress' | 'held' | null {
  const [escrow, payout] = wordsOf(hold);
  const isUnderWay = escrow === 'release_queued' || UNDER_WAY.includes(payout);
  const isOpen =
    isUnderWay ||
    ['held_in_escrow', ...TROUBLED_ESCROW].includes(escrow) ||
    ['held', ...TROUBLED_PAYOUT].includes(payout);
  // Must come before the check for trouble, or an old blocking reason would reopen a hold that is
  // already closed.
  if (!isOpen) return null;
  // Trouble outranks progress: a hold with escrow 'release_queued' and payout 'failed' is for
  // review.
  if (isEscrowNeedsAttention(hold)) return 'review';
  return isUnderWay ? 'progress' : 'held';
}

export const isMarketplaceHold = ({ saleChannel }: Hold): boolean => /^marketplace/i.test(saleChannel ?? '');

/**
 * Decides which holds can be selected for payout. Marketplace sales are excluded whatever their
 * status. A held one passes if its payout has not begun, and a missing payout status counts as
 * that. A failed one passes only when both statuses report the failure.
 */
export function canPayOutPosEscrowRow(hold: Hold): boolean {
  if (isMarketplaceHold(hold)) return false;
  const [escrow, payout] = [hold.escrowStatus?.toLowerCase(), hold.payoutStatus?.toLowerCase() ?? ''];
  if (escrow === 'held_in_escrow') return ['held', 'not_ready', ''].includes(payout);
  return escrow === 'release_failed' && payout === 'failed';
}

/**
 * A flag counts only when it is exactly true, so the text 'true' does not. Otherwise the row is a
 * collect if its payment reference is its own id, and the check for a reference keeps a missing
 * one from being compared as text.
 */
export function isCollectEscrowRow({ id, metadata }: Identity): boolean {
  const meta = asRecord(metadata);
  const reference = meta.payment_ref || meta.paymentRef;
  return (
    [meta.account_collect, meta.payment_only, meta.collect_escrow].includes(true) ||
    (Boolean(reference) && String(reference) === id)
  );
}

/**
 * Uses the row's own id, not the hold id, so parts of one sale share this item while their
 * selection keys differ.
 */
export const payoutItemOf = (row: Identity) =>
  ({ type: isCollectEscrowRow(row) ? 'collect' : 'goods', id: row.id }) as const;

/** Tells apart the rows of a sale whose money is in several places. */
export const holdIdOf = ({ id, metadata }: Identity): string =>
  metadata?.hold_part ? `${id}/${metadata.hold_part}` : id;

/**
 * A split goods sale gives keys such as 'goods:12/a', so each part can be ticked on its own.
 */
export const payoutRowSelectionKey = (row: Identity): string => `${payoutItemOf(row).type}:${holdIdOf(row)}`;

export const selectEligiblePayoutRows = (rows: readonly (Hold & Identity)[]): Set<string> =>
  new Set(rows.filter(canPayOutPosEscrowRow).map(payoutRowSelectionKey));

/**
 * Works on a copy and leaves the given set alone. delete returns false when the key was absent,
 * and only then is it added.
 */
export function togglePayoutRowSelection(keys: ReadonlySet<string>, key: string): Set<string> {
  const next = new Set(keys);
  if (!next.delete(key)) next.add(key);
  return next;
}

export function hasFailedPayout(hold: HoldStatus): boolean {
  const [escrow, payout] = wordsOf(hold);
  return escrow === 'release_failed' || payout === 'failed';
}

/**
 * The first match decides, so a dispute hides a failure, and a failure hides that the money is
 * held.
 */
export function escrowPayoutTrailingMeta(hold: Hold): { label: string; tone: 'danger' | 'warning' } {
  const [escrow, payout] = wordsOf(hold);
  if (escrow === 'disputed') return { label: 'Disputed', tone: 'danger' };
  if (hasFailedPayout(hold)) return { label: 'Failed', tone: 'danger' };
  if (['held_in_escrow', 'held_manual'].includes(escrow) || ['held', 'on_hold'].includes(payout))
    return { label: 'Held', tone: 'warning' };
  if (escrow === 'release_queued' || payout === 'queued') return { label: 'Queued', tone: 'warning' };
  return { label: firstText(hold.moneyStatusLabel) ?? 'In escrow', tone: 'warning' };
}

/**
 * Problems are tested before progress, so that a hold needing action never reads as moving.
 */
export function escrowPayoutHoldLine(hold: Hold): string {
  const [escrow, payout] = wordsOf(hold);
  if (escrow === 'disputed') return 'Disputed — needs review';
  if (hasFailedPayout(hold)) return 'Transfer failed — retry needed';
  if (escrow === 'held_manual' || payout === 'on_hold') return 'Held back — needs review';
  if (escrow === 'release_queued' || payout === 'queued') return 'Transfer in progress';
  // From here on, only money still held in escrow gets a 'Held' line. Any other status shows the
  // row's own label, if it has one.
  if (escrow !== 'held_in_escrow') return firstText(hold.moneyStatusLabel) ?? 'In escrow';
  return canPayOutPosEscrowRow(hold) ? 'Held · ready to transfer' : 'Held · paid via marketplace';
}
