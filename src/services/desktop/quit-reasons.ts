/*
 * Turns raw outbox counts into the reasons shown before quitting. The counts are first split into
 * changes that wait to sync and changes that need a person, and each group above zero then becomes
 * a line of text.
 */
import { counted } from '#lib/quantity.ts';

export interface OutboxCounts {
  pending?: number;
  processing?: number;
  failed?: number;
  /** Counted within `failed`. */
  needsReview?: number;
}

export interface QuitQueueCounts {
  waiting: number;
  attention: number;
}

export interface QuitConfirmReason {
  id: 'sale' | 'sync-pending' | 'sync-failed' | 'work-in-progress';
  label: string;
  detail?: string;
}

/**
 * A missing count is 0, and a negative one is raised to 0 so that it cannot lower a sum.
 */
const count = (value = 0) => Math.max(0, value);

export function summarizeQuitQueue({ pending, processing, failed, needsReview }: OutboxCounts): QuitQueueCounts {
  // No more can need a review than have failed: 3 failed with 5 to review gives 3.
  const attention = Math.min(count(failed), count(needsReview));
  // Failed changes without a review still wait: 1 pending, 1 processing, 2 failed and 1 to review
  // give 3 waiting and 1 for attention.
  return { waiting: count(pending) + count(processing) + count(failed) - attention, attention };
}

export function buildQuitConfirmReasons({
  salePending,
  waiting,
  attention,
}: QuitQueueCounts & { salePending: boolean }): QuitConfirmReason[] {
  // Stays empty when nothing holds the user back, which confirmClose takes as leave to quit
  // without asking.
  const reasons: QuitConfirmReason[] = [];
  if (salePending) {
    reasons.push({
      id: 'sale',
      label: 'Active sale in progress',
      detail: 'Finish or park the cart before leaving if you can.',
    });
  }
  if (waiting > 0) {
    reasons.push({
      id: 'sync-pending',
      label: `${counted(waiting, 'item')} waiting to sync`,
      detail: 'These will upload automatically when you return.',
    });
  }
  if (attention > 0) {
    reasons.push({
      id: 'sync-failed',
      label: `${attention} ${attention === 1 ? 'change needs' : 'changes need'} a review`,
      detail: 'Open Settings → Needs review after you sign back in.',
    });
  }
  return reasons;
}
