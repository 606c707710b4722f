// Edits are merged by field: what a device changed is its row less the row that it started from.

import { asRecord } from '#lib/values.ts';
import type { Cloud } from './cloud.ts';
import type { StoredRow } from './database.ts';
import { pick } from './input.ts';
import { save, storedValues } from './rows.ts';
import type { Patch, Row, TableName } from './tables.ts';
import { keyOf } from './wire.ts';

export interface Edit {
  /** The fields that the device changed. */
  changes: StoredRow;
  /** The fields that somebody else has changed since. */
  changedElsewhere: string[];
}

const differing = (a: StoredRow, b: StoredRow): string[] => Object.keys(a).filter((field) => a[field] !== b[field]);

/** Keeps the earlier state of each edited row: `fields` are the values that the edit to `row_version` replaced. */
function trackEdit(cloud: Cloud, table: TableName, before: StoredRow, after: StoredRow): void {
  const changed = differing(after, before).filter((field) => field !== 'version' && field !== 'updated_at');
  if (changed.length === 0) return;
  const edit = { table_name: table, row_id: String(keyOf(table, after)[0]), row_version: String(after.version) };
  const fields = { ...pick(before, changed), ...asRecord(cloud.db.find('edit_history', edit)?.fields) };
  save(cloud, 'edit_history', { ...edit, fields, device_key: cloud.deviceKey, saved_ms: cloud.now() });
}

/** Call with the row as saved after the sender's value of a field was older than what stands: later rows of theirs repeat it. */
export function noteLost(cloud: Cloud, table: TableName, row: StoredRow, fields: StoredRow): void {
  const edit = { table_name: table, row_id: String(keyOf(table, row)[0]), row_version: String(row.version) };
  save(cloud, 'edit_history', { ...edit, fields, device_key: cloud.deviceKey, saved_ms: cloud.now(), is_lost: 1 });
}

/** Changes a row that devices edit too. */
export function saveEdit<T extends TableName>(
  cloud: Cloud,
  table: T,
  before: Row<T>,
  patch: Patch<T>,
  above?: number | null,
): Row<T> {
  const key = table === 'store_settings' ? 'store_id' : 'id';
  const after = save(cloud, table, { ...patch, [key]: (before as StoredRow)[key] }, { above });
  trackEdit(cloud, table, before as StoredRow, after as StoredRow);
  return after;
}

/** The row that a device has started from: that of a version, or the one of a time. */
export interface Seen {
  version?: number;
  atMs?: number;
}

/** What `sent` changes for a device that saw the row so, and its own edits since. */
export function readEdit<T extends TableName>(
  cloud: Cloud,
  table: T,
  current: Row<T>,
  sent: object,
  { version = -1, atMs = -1 }: Seen,
): Edit {
  const newestFirst = cloud.db.all<Row<'edit_history'>>(
    `SELECT * FROM edit_history WHERE table_name = ? AND row_id = ? AND CAST(row_version AS INTEGER) > ? AND saved_ms > ?
     ORDER BY CAST(row_version AS INTEGER) DESC`,
    table,
    keyOf(table, current)[0] ?? null,
    version,
    atMs,
  );
  const base = { ...current } as StoredRow;
  const ownFields = new Set<string>();
  for (const edit of newestFirst) {
    const isOwn = edit.device_key !== null && edit.device_key === cloud.deviceKey;
    for (const [field, replaced] of Object.entries(JSON.parse(edit.fields) as StoredRow)) {
      if (isOwn && edit.is_lost && !ownFields.has(field)) base[field] = replaced;
      if (isOwn) ownFields.add(field);
      else if (!ownFields.has(field)) base[field] = replaced;
    }
  }
  const values = storedValues(table, sent);
  return {
    changes: pick(values, differing(values, base)) as StoredRow,
    changedElsewhere: differing(base, current as StoredRow),
  };
}
