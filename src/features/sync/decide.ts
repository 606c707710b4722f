// What the buttons of the sync screens do: ask, act, and say so when it fails.
import { errorMessage } from '#lib/values.ts';
import { allInDeviceWords } from '#services/sync/health/device-words.ts';
import type { OutboundStatusItem } from '#services/sync/health/status.ts';
import { dropLocalCustomerRemoval } from '#services/sync/review/customer-removals.ts';
import {
  discardOutboundUpload,
  resolveReviewKeepDevice,
  resolveReviewKeepServer,
  sendInOwnName,
  sendReviewedAgain,
  stopSending,
} from '#services/sync/review/decisions.ts';
import { keepDevice, type SyncReviewChoice } from '#services/sync/review/explain.ts';
import { type ReviewCard, splitOthers } from '#services/sync/review/review-cards.ts';
import { openQuickFixAssistant } from '#state/quick-fix-store.ts';
import { confirm, showInfo } from '#ui/index.ts';

export interface Question {
  confirmTitle: string;
  confirmBody: string;
  confirmAction: string;
  destructive?: boolean;
}

/**
 * Runs the work and shows a failure instead of passing it on. The promise resolves either way, so
 * a caller can't tell from it whether the work succeeded. Work that throws at once is caught just
 * like a rejected promise.
 */
export async function act(work: () => unknown): Promise<void> {
  try {
    await work();
  } catch (error) {
    showInfo('That did not work', errorMessage(error));
  }
}

/**
 * Resolves after a no as well as after the work, so code that follows must not take it that
 * something was done.
 */
export async function askThenAct(question: Question, work: () => unknown): Promise<void> {
  const { confirmTitle, confirmBody, confirmAction: confirmText, destructive } = allInDeviceWords(question);
  if (await confirm(confirmTitle, confirmBody, { confirmText, destructive })) await act(work);
}

/**
 * The type asks for an entry for each choice id, so a new choice does not compile until it has
 * something to do here.
 */
const RESOLUTIONS: Record<SyncReviewChoice['id'], (id: string) => unknown> = {
  keep_device: resolveReviewKeepDevice,
  send_again: (id) => sendReviewedAgain([id]),
  send_in_own_name: sendInOwnName,
  keep_server: resolveReviewKeepServer,
  dont_send: stopSending,
  drop_removal: dropLocalCustomerRemoval,
  // The one choice that settles nothing about the change itself: it opens the assistant for
  // updating the app.
  update_phone: () => openQuickFixAssistant('update_app'),
};

/** One decision for the whole card. */
export async function decideCard(card: ReviewCard, choice: SyncReviewChoice['id']): Promise<void> {
  const { parts, versions } = splitOthers(card);
  // Goes through the card's own item and then its versions, each awaited before the next. With
  // item A and versions B and C, a failure at B leaves A decided, C untouched and the parts
  // unsent, and the error goes on to the caller.
  for (const { id } of [card.item, ...versions]) await RESOLUTIONS[choice](id);
  // The parts are not decided one by one but sent again together, after the decisions they came
  // with. Opening the update assistant decides nothing, so there the parts stay as they are.
  if (choice !== 'update_phone' && parts.length > 0) await sendReviewedAgain(parts.map(({ id }) => id));
}

const UPLOAD_ACTIONS = {
  onRetryUpload({ id, isDisputed, entityLabel }: OutboundStatusItem) {
    // A disputed change would replace what is online, so it needs a yes, and then goes by way of
    // the review decision. Any other change is simply sent again without a question.
    if (isDisputed) return askThenAct(keepDevice(entityLabel), () => resolveReviewKeepDevice(id));
    return act(() => sendReviewedAgain([id]));
  },

  onDropCustomerDelete: ({ id, entityLabel }: OutboundStatusItem) =>
    askThenAct(
      {
        confirmTitle: 'Drop this upload?',
        confirmBody: `This phone will stop trying to remove ${entityLabel}. They stay online.`,
        confirmAction: 'Drop upload',
        destructive: true,
      },
      () => dropLocalCustomerRemoval(id),
    ),

  onDiscardUpload: ({ id, entityLabel }: OutboundStatusItem) =>
    askThenAct(
      {
        confirmTitle: 'Discard this upload?',
        confirmBody: `Online will never get this change (${entityLabel}). This cannot be undone.`,
        confirmAction: 'Discard',
        destructive: true,
      },
      async () => {
        // A change that could no longer be discarded is reported by a falsy result and not by an
        // error. `act` would therefore stay silent, so it has to be said here.
        if (await discardOutboundUpload(id)) return;
        showInfo('Not discarded', 'This change is being sent, or has gone up meanwhile.');
      },
    ),
};

/** A discard would leave a payment's order paid on this device alone. Review gives that link up properly. */
export const actionsFor = ({ entityType, saleId }: OutboundStatusItem) =>
  saleId || entityType === 'payment_allocations' ? { onRetryUpload: UPLOAD_ACTIONS.onRetryUpload } : UPLOAD_ACTIONS;
