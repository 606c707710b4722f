/*
 * Judges from a visit's figures whether it came to anything, and so whether ending it needs a
 * no-sale reason. A breakdown goes through isVisitProductive to the blank test, on to
 * endVisitNeedsReason, and endVisitConfirmBlock turns that answer into a message or null. No state
 * is kept here: the caller reads the breakdown first.
 */
import { UNPRODUCTIVE_REASON_LABELS } from '#lib/trade/field/reasons.ts';

/** What one visit produced. */
export interface VisitBreakdown {
  vanSaleCents: number;
  bookedCents: number;
  collectedCents: number;
  /** Earlier bookings that were handed over at this visit. */
  fulfilledCount: number;
  saleCount: number;
  activityCount: number;
  /** Cleared or not. */
  chequeRecorded: boolean;
}

type MaybeBreakdown = Partial<VisitBreakdown> | null | undefined;

export { UNPRODUCTIVE_REASON_LABELS };

export type UnproductiveReason = keyof typeof UNPRODUCTIVE_REASON_LABELS;

export const UNPRODUCTIVE_REASONS = Object.keys(UNPRODUCTIVE_REASON_LABELS) as UnproductiveReason[];

export const END_VISIT_TITLE = 'End this visit?';
export const END_VISIT_FORCE_TITLE = 'Force-end this visit?';
export const END_VISIT_BLANK_TITLE = 'End without saving?';
export const END_VISIT_CONFIRM_LABEL = 'End visit';
export const END_VISIT_FAILED_TITLE = 'End visit failed';
export const END_VISIT_REASON_REQUIRED = 'Pick a no-sale reason to end this visit.';

export function isVisitProductive(breakdown: Partial<VisitBreakdown>): boolean {
  const { vanSaleCents, bookedCents, collectedCents, fulfilledCount, activityCount, chequeRecorded } = breakdown;
  // saleCount is left out, so a sale that came to zero cents does not make the visit productive by
  // itself.
  const figures = [vanSaleCents, bookedCents, collectedCents, fulfilledCount, activityCount];
  return Boolean(chequeRecorded) || figures.some((figure = 0) => figure > 0);
}

/** A blank visit is thrown away, so one whose breakdown has not been read is not blank. */
export const isBlankVisitBreakdown = (breakdown: MaybeBreakdown): boolean =>
  breakdown ? !isVisitProductive(breakdown) : false;

export const endVisitNeedsReason = (breakdown: MaybeBreakdown, { blank }: { blank?: boolean } = {}): boolean =>
  !blank && isBlankVisitBreakdown(breakdown);

/**
 * An empty string counts as no reason, just as null does.
 */
export const endVisitConfirmBlock = (needsReason: boolean, reason?: string | null): string | null =>
  needsReason && !reason ? END_VISIT_REASON_REQUIRED : null;

/**
 * One decimal is kept: 1 of 3 gives 333.3, rounded to 333, then 33.3. No visits give 0 instead of
 * NaN.
 */
export const strikeRatePercent = (productive: number, total: number): number =>
  total > 0 ? Math.round((productive / total) * 1000) / 10 : 0;
