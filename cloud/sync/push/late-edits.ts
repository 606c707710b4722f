// An upload can be held up on the line until its device has replaced it with a newer edit of the whole record, or has
// removed the record. When it arrives after all, it must not undo that.
import { MINUTE_MS, parseTimeMs } from '#lib/time.ts';
import { save } from '../../core/rows.ts';
import { isRemoval, rowIdOf, sentVersionOf, type Work } from './operation.ts';

/** Longer than any request is under way. */
const LONGEST_DELAY_MS = 15 * MINUTE_MS;

/** Null for what has no place in the order of a device's edits. */
function placeOf(work: Work) {
  const { cloud, entityType, kind } = work;
  const queued_ms = parseTimeMs(work.queuedAt);
  if (queued_ms === null || !cloud.deviceKey || kind === 'create' || isRemoval(work)) return null;
  const id = [cloud.deviceKey, entityType, rowIdOf(work)].join(':');
  return { id, queued_ms, sent_version: sentVersionOf(work) ?? 0 };
}

/**
 * A device queues a record's edits at rising times while it still has the earlier ones. After that its clock may have
 * been set back, so an edit of a later version, or one that comes long after, counts as new whatever its time.
 */
export function isLateEdit(work: Work): boolean {
  const place = placeOf(work);
  const newest = work.cloud.db.get('newest_edits', place?.id);
  if (!place || !newest || work.cloud.now() - newest.taken_ms > LONGEST_DELAY_MS) return false;
  return place.queued_ms < newest.queued_ms && place.sent_version <= newest.sent_version;
}

export function noteNewestEdit(work: Work): void {
  const place = placeOf(work);
  if (place) save(work.cloud, 'newest_edits', { ...place, taken_ms: work.cloud.now() });
}

const removalId = ({ entityType }: Work, rowId: string): string => `${entityType}:${rowId}`;

/** With a record, its device also gives up the uploads of it that went unanswered. One may still be under way. */
export const noteUnseenRemoval = (work: Work, rowId: string) =>
  save(work.cloud, 'unseen_removals', { id: removalId(work, rowId) });

export const wasRemovedUnseen = (work: Work, rowId: string): boolean =>
  !!work.cloud.db.get('unseen_removals', removalId(work, rowId));
