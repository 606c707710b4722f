// Two people may change one record. An upload changes the fields that it names and no others, so both changes stand.

import { parseTimeMs } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { type Edit, readEdit, type Seen } from '../../core/edits.ts';
import { fieldChanges, isWorkedOut } from '../../core/field-changes.ts';
import { pick } from '../../core/input.ts';
import { storedValues, survivorId } from '../../core/rows.ts';
import { enteredColumns, isTableName, type Row, type TableName, tableOf } from '../../core/tables.ts';
import { lastSyncOf } from '../../devices/syncs.ts';
import { wasRemovedUnseen } from './late-edits.ts';
import { type AuthoredOperation, isEdit, queuedMsOf, rowIdOf, sentVersionOf, waitFor } from './operation.ts';

/** Before they named only what was changed, tills sent these rows whole, with the version that they had seen. */
const SEEN_VERSION: Partial<Record<TableName, (authored: AuthoredOperation) => number>> = {
  // The device raised it before it sent.
  products: (authored) => (sentVersionOf(authored) ?? Infinity) - 1,
  // A row without a version was made on its device, and has seen none of the cloud's edits.
  customers: (authored) => sentVersionOf(authored) ?? 0,
  store_settings: (authored) => sentVersionOf(authored) ?? 0,
};

/** The version of the row that the upload's author had before them. */
export const seenVersionOf = (authored: AuthoredOperation, table: TableName): number | undefined =>
  isEdit(authored) ? (sentVersionOf(authored) ?? 0) : SEEN_VERSION[table]?.(authored);

/** An edit names too little to make the record from, so it waits for the upload that does. */
export function requireRecord(authored: AuthoredOperation): void {
  const { cloud, entityType } = authored;
  if (!isEdit(authored) || !isTableName(entityType) || tableOf(entityType).primaryKey.length > 1) return;
  const id = rowIdOf(authored);
  if (
    !cloud.db.get(entityType, id) &&
    !cloud.db.get(entityType, survivorId(cloud, entityType, id)) &&
    !wasRemovedUnseen(authored, id)
  )
    throw waitFor('record_missing', 'The record of this change has not arrived yet.');
}

/**
 * A create that comes again, as from an old backup, is older than anything that was done to its record. One that was made
 * after the removal brings it back: somebody saved a form that still had it.
 */
export const isRepeatedCreate = (
  authored: AuthoredOperation,
  stored: { deleted_at: string | null } | undefined,
): boolean =>
  authored.kind === 'create' &&
  stored !== undefined &&
  queuedMsOf(authored) <= (parseTimeMs(stored.deleted_at) ?? Infinity);

const REWORDED = ['products', 'product_uom_stacks', 'product_price_tiers', 'product_categories', 'customers'] as const;

/**
 * A device takes later edits into a create that it believes unsent, although the cloud may have saved that already. What
 * nobody has changed since is then set as the create says now.
 */
export function withLatestWording(authored: AuthoredOperation): AuthoredOperation {
  const { cloud, entityType, kind, payload } = authored;
  const table = REWORDED.find((name) => name === entityType);
  const row = table && kind === 'create' && cloud.db.get(table, rowIdOf(authored));
  if (!row || row.deleted_at) return authored;
  const changes = fieldChanges(cloud, table, row.id);
  const sent = storedValues(table, pick(payload, enteredColumns(table)));
  const stored = row as JsonRecord;
  const reworded = Object.keys(sent).filter(
    (field) => !changes[field] && !isWorkedOut(field, stored) && sent[field] !== stored[field],
  );
  if (reworded.length === 0) return authored;
  const edit = {
    ...pick(payload, ['id', 'store_id', 'tenant_id', 'product_id', ...reworded]),
    base_version: row.version,
  };
  return { ...authored, kind: 'update', payload: edit };
}

/** These came whole as well, but without a version. */
export const UNVERSIONED: readonly TableName[] = ['product_uom_stacks', 'product_price_tiers'];

/** What the author of a whole row had before them. Undefined where all counts that the upload says. */
function seenBy(authored: AuthoredOperation, table: TableName): Seen | undefined {
  const { cloud, actor, kind } = authored;
  if (isEdit(authored)) return undefined;
  // What their device has asked for since, they had seen.
  if (kind !== 'create' && UNVERSIONED.includes(table))
    return { atMs: lastSyncOf(cloud, actor.store.id).heardMs || Infinity };
  const version = SEEN_VERSION[table]?.(authored);
  return version === undefined ? undefined : { version };
}

/** What the upload changes of the stored row. An edit may change what people fill in, or the `fields` given here. */
export function editOf<T extends TableName>(
  authored: AuthoredOperation,
  table: T,
  stored: Row<T> | undefined,
  fields: JsonRecord = isEdit(authored) ? pick(authored.payload, enteredColumns(table)) : authored.payload,
): Edit {
  const seen = seenBy(authored, table);
  return stored && seen
    ? readEdit(authored.cloud, table, stored, fields, seen)
    : { changes: storedValues(table, fields), changedElsewhere: [] };
}
