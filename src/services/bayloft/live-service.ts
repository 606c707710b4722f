// The floor changes on the device, through the outbox; every other place on the cloud.
import type { BayloftLiveCommand, BayloftLiveContext, BayloftRefusal, CommandOutcome } from './live-types.ts';
import type { BayloftPlace, BayloftSnapshot } from './model.ts';
import { postCount } from './post-count.ts';
import { saveBulkOpening, saveOpening } from './save-opening.ts';
import { saveReceive } from './save-receive.ts';
import { saveTransfer } from './save-transfer.ts';

/**
 * Each branch hands back the saver's own promise, so its outcome or rejection reaches the caller
 * unchanged. There is no default branch: a kind added to BayloftLiveCommand needs its case here,
 * or the call would end without a promise.
 */
export function dispatchLiveCommand(
  context: BayloftLiveContext,
  snapshot: BayloftSnapshot,
  command: BayloftLiveCommand,
): Promise<CommandOutcome> {
  switch (command.kind) {
    case 'opening':
      return saveOpening(context, snapshot, command.input);
    case 'bulkOpening':
      return saveBulkOpening(context, snapshot, command.input);
    case 'receive':
      return saveReceive(context, snapshot, command.input);
    case 'transfer':
      return saveTransfer(context, snapshot, command.input);
    case 'count':
      // A count carries its lines as a `draft`, where the other kinds have an `input`.
      return postCount(context, snapshot, command.draft);
  }
}

/**
 * Answers at once and takes no context, so nothing can be saved through it.
 */
export const saveReturn = (): BayloftRefusal => ({
  ok: false,
  reason: 'Customer returns go through the sale return log. This screen does not change stock.',
});

/**
 * A missing place gets the floor's wording.
 */
export const renameLocation = (place: BayloftPlace | undefined): BayloftRefusal => ({
  ok: false,
  reason:
    !place || place.locationType === 'floor' ? 'Floor cannot be renamed here.' : 'Rename warehouses in Control Centre.',
});
