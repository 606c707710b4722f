// An upload can be held up on the line until its device has sent newer edits of the record, or has removed it. When it
// arrives after all, it must not undo that.
import { parseTimeMs } from '#lib/time.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { LONGEST_DELAY_MS } from '../../core/device-clock.ts';
import { save } from '../../core/rows.ts';
import { isTableName, type Patch, tableOf } from '../../core/tables.ts';
import { businessIdOf } from '../../devices/admission.ts';
import {
  type AuthoredOperation,
  isChosen,
  isEdit,
  isRemoval,
  queuedMsOf,
  rowIdOf,
  sentVersionOf,
} from './operation.ts';

/** An outlet's prices and listings name no version, and of the others older tills send the whole row with each edit. */
const SENT_WITHOUT_VERSION = [
  'store_product_sell_options',
  'store_products',
  'store_settings',
  'products',
  'product_uom_stacks',
  'product_price_tiers',
  'product_categories',
  'customers',
];

/** They say which record it is, or are laid over what is there key by key. */
const NEVER_LATE = ['id', 'store_id', 'tenant_id', 'product_id', 'version', 'base_version', 'metadata', 'source'];

/** Null for what has no place in the order of a device's edits. */
function placeOf(authored: AuthoredOperation) {
  const { cloud, entityType, kind } = authored;
  // Of a sale's changes each has effects of its own.
  const isOrdered = (isEdit(authored) && entityType !== 'transactions') || SENT_WITHOUT_VERSION.includes(entityType);
  if (!isOrdered || !cloud.deviceKey || kind === 'create' || isRemoval(authored)) return null;
  const queued_ms = parseTimeMs(authored.queuedAt);
  if (queued_ms === null) return null;
  // Each outlet has its own price of a unit, and each product a unit of that name.
  const isNamedWhole = isTableName(entityType) && tableOf(entityType).primaryKey.length > 1;
  const record = isNamedWhole ? authored.entityId : rowIdOf(authored);
  // Whoever works on a shared till could else have a colleague's waiting edit taken for an older one of their own.
  const id = [cloud.deviceKey, authored.actor.userId, entityType, record].join(':');
  return { id, queued_ms, here_ms: queuedMsOf(authored), sent_version: sentVersionOf(authored) ?? 0 };
}

/** Who has sent the later edit, by field. Whoever knows the author's token may have done so in their name. */
export type LateFields = Record<string, string | null>;

/**
 * What a later edit of the upload's device has set already. A device queues a record's edits at rising times while it
 * still has the earlier ones. After that its clock may have been set back, so what was set on a later version than before, or
 * comes long after, counts as new whatever its time.
 */
export function findLateFields(authored: AuthoredOperation): LateFields {
  const { cloud, payload } = authored;
  const place = placeOf(authored);
  const newest = cloud.db.get('newest_edits', place?.id);
  if (!place || !newest || cloud.now() - newest.taken_ms > LONGEST_DELAY_MS) return {};
  if (isChosen(authored)) return {};
  const noted = asRecord(newest.fields);
  return Object.fromEntries(
    Object.keys(payload).flatMap((field) => {
      const { queued_ms, here_ms, sent_by, sent_version } = asRecord(noted[field]);
      const isOfLaterVersion = place.sent_version > (firstNumber(sent_version) ?? 0);
      const isOlder =
        place.queued_ms < (firstNumber(queued_ms) ?? 0) && place.here_ms < (firstNumber(here_ms) ?? Infinity);
      const isLate = !NEVER_LATE.includes(field) && !isOfLaterVersion && isOlder;
      return isLate ? [[field, firstText(sent_by)]] : [];
    }),
  );
}

export function noteNewestEdit(authored: AuthoredOperation, sent_by: string): void {
  const place = placeOf(authored);
  if (!place) return;
  const { id, ...edit } = place;
  const before = asRecord(authored.cloud.db.get('newest_edits', id)?.fields);
  const fields = Object.fromEntries(Object.keys(authored.payload).map((field) => [field, { ...edit, sent_by }]));
  save(authored.cloud, 'newest_edits', { id, fields: { ...before, ...fields }, taken_ms: authored.cloud.now() });
}

/** A product is the whole business's, a visit its rep's own. Whoever has read the id of what waits on a till removes nothing. */
const removalId = ({ entityType, actor }: AuthoredOperation, rowId: string): string =>
  [entityType, entityType === 'agent_visits' ? actor.userId : businessIdOf(actor.store), rowId].join(':');

/** With a record, its device also gives up the uploads of it that went unanswered. One may still be under way. */
export const noteUnseenRemoval = (authored: AuthoredOperation, rowId: string) =>
  save(authored.cloud, 'unseen_removals', { id: removalId(authored, rowId) });

export const wasRemovedUnseen = (authored: AuthoredOperation, rowId: string): boolean =>
  !!authored.cloud.db.get('unseen_removals', removalId(authored, rowId));

/**
 * Call with a record that is gone before it came. Whoever sends it may not know: another till after the cloud was set
 * back, or one that has lost its last writes. So the feed tells of the removal, though nothing is kept.
 */
export function tellOfUnseenRemoval<T extends 'products' | 'agent_visits'>(
  cloud: Cloud,
  table: T,
  row: Patch<T> & { id: string },
): void {
  save(cloud, table, { ...row, deleted_at: cloud.nowIso() });
  cloud.logChanges();
  // e.g. table = 'products'
  cloud.db.run(`DELETE FROM ${table} WHERE id = ?`, row.id);
}
