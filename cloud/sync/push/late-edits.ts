// An upload can be held up on the line until its device has sent newer edits of the record, or has removed it. When it
// arrives after all, it must not undo that.
import { parseTimeMs } from '#lib/time.ts';
import { asRecord, firstNumber } from '#lib/values.ts';
import { LONGEST_DELAY_MS } from '../../core/device-clock.ts';
import { omit } from '../../core/input.ts';
import { save } from '../../core/rows.ts';
import { isChosen, isEdit, isRemoval, rowIdOf, sentVersionOf, type Work } from './operation.ts';

/** Of these older tills send the whole row with each edit. */
const SENT_WHOLE = ['products', 'customers'];

/** They say which record it is, or are laid over what is there key by key. */
const NEVER_LATE = ['id', 'store_id', 'tenant_id', 'product_id', 'version', 'base_version', 'metadata', 'source'];

/** Null for what has no place in the order of a device's edits. */
function placeOf(work: Work) {
  const { cloud, entityType, kind } = work;
  const queued_ms = parseTimeMs(work.queuedAt);
  // Of a sale's changes each has effects of its own.
  const isOrdered = (isEdit(work) && entityType !== 'transactions') || SENT_WHOLE.includes(entityType);
  if (!isOrdered || queued_ms === null || !cloud.deviceKey || kind === 'create' || isRemoval(work)) return null;
  const id = [cloud.deviceKey, entityType, rowIdOf(work)].join(':');
  return { id, queued_ms, sent_version: sentVersionOf(work) ?? 0 };
}

/**
 * The upload without what a later edit of its device has set already. A device queues a record's edits at rising times
 * while it still has the earlier ones. After that its clock may have been set back, so an edit of a later version, or
 * one that comes long after, counts as new whatever its time.
 */
export function withoutLateFields(work: Work): Work {
  const { cloud, payload } = work;
  const place = placeOf(work);
  const newest = cloud.db.get('newest_edits', place?.id);
  if (!place || !newest || cloud.now() - newest.taken_ms > LONGEST_DELAY_MS) return work;
  if (place.sent_version > newest.sent_version || isChosen(work)) return work;
  const queuedMs = asRecord(newest.fields);
  const isLate = (field: string) => place.queued_ms < (firstNumber(queuedMs[field]) ?? 0);
  const late = Object.keys(payload).filter((field) => !NEVER_LATE.includes(field) && isLate(field));
  return { ...work, payload: omit(payload, late) };
}

export function noteNewestEdit(work: Work): void {
  const place = placeOf(work);
  if (!place) return;
  const { queued_ms, ...edit } = place;
  const before = asRecord(work.cloud.db.get('newest_edits', place.id)?.fields);
  const fields = Object.fromEntries(Object.keys(work.payload).map((field) => [field, queued_ms]));
  save(work.cloud, 'newest_edits', { ...edit, fields: { ...before, ...fields }, taken_ms: work.cloud.now() });
}

const removalId = ({ entityType }: Work, rowId: string): string => `${entityType}:${rowId}`;

/** With a record, its device also gives up the uploads of it that went unanswered. One may still be under way. */
export const noteUnseenRemoval = (work: Work, rowId: string) =>
  save(work.cloud, 'unseen_removals', { id: removalId(work, rowId) });

export const wasRemovedUnseen = (work: Work, rowId: string): boolean =>
  !!work.cloud.db.get('unseen_removals', removalId(work, rowId));
