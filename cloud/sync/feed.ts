import { DAY_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { SENT_KEPT_FOR_MS } from '#lib/trade/sent-again.ts';
import type { JsonRecord } from '#lib/values.ts';
import { type AddressedTable, outletParams, reachesOutletSql } from '../core/audiences.ts';
import { entityIdOf, type LogEntry, type Operation } from '../core/change-log.ts';
import type { Cloud } from '../core/cloud.ts';
import type { StoredRow } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { sameSecret, signature } from '../core/signing.ts';
import { hasColumn, type Row } from '../core/tables.ts';
import { wireSql } from '../core/wire.ts';
import { deviceKeyOf, MANAGE_DEVICES } from '../devices/admission.ts';
import { type Actor, can } from '../members/access.ts';
import { floorOf } from '../stock/locations.ts';
import { stockAt } from '../stock/movements.ts';

/** Who reads the log: a device at an outlet. */
export interface Reader {
  store: Row<'stores'>;
  deviceId: string | null;
  /** Tables that are not for this reader. */
  hidden: string[];
}

/** Whoever knows a device's id can act in its name, so only those who manage devices learn them. */
export const hiddenFrom = (actor: Actor): string[] => (can(actor, MANAGE_DEVICES) ? [] : ['store_devices']);

export const readerOf = (actor: Actor, deviceId: string | null): Reader => ({
  store: actor.store,
  deviceId,
  hidden: hiddenFrom(actor),
});

/** The audience of what is meant for this reader alone; the whole outlet when the device is unknown. */
export const privateAudience = ({ store, deviceId }: Omit<Reader, 'hidden'>): string =>
  deviceId ? `${store.id}/${deviceKeyOf(deviceId)}` : store.id;

/** For this device alone: rows as they stand here, deleted ones too. Of all, or of those that have the `id` in that column. */
export function sendRows(
  cloud: Cloud,
  reader: Omit<Reader, 'hidden'>,
  table: AddressedTable,
  { column, id }: { column: string; id: string | null } = { column: 'id', id: null },
): void {
  const operation = hasColumn(table, 'deleted_at') ? "iif(t.deleted_at IS NULL, 'create', 'delete')" : "'create'";
  const sql = `SELECT t.*, ${operation} AS sent_as, ${wireSql(table)} AS data FROM ${table} t
    WHERE ${reachesOutletSql(table)} AND (@id IS NULL OR t.${column} = @id) ORDER BY t.rowid`;
  const rows = cloud.db.all<StoredRow & { sent_as: Operation; data: string }>(sql, {
    ...outletParams(reader.store),
    id,
  });
  for (const { sent_as, data, ...row } of rows) {
    const entry = { table_name: table, operation: sent_as, entity_id: entityIdOf(table, row), data };
    cloud.log.append({ ...entry, audience: privateAudience(reader) }, cloud.now());
  }
}

const retentionStartMs = (cloud: Cloud): number => cloud.now() - cloud.settings.retention_days * DAY_MS;

export function forgetOldChanges(cloud: Cloud): void {
  cloud.log.forgetUpTo(
    cloud.db.number('SELECT max(position) FROM change_log WHERE at_ms < ?', retentionStartMs(cloud)),
  );
}

/** A place in the feed that a device was told of. Older devices name none. */
export interface Place {
  cursor: number;
  mark: string | null;
}

/** Signed for this place alone: nobody else can name one that the cloud has lost. */
const signed = (cloud: Cloud, cursor: number, told: string): string =>
  `${told}.${signature(cloud, 'feed-mark', `${told},${cursor}`)}`;

export const placeAt = (cloud: Cloud, position: number) => {
  const mark = cloud.log.markAt(position);
  return { cursor: String(position), mark: mark && signed(cloud, position, `${mark}.${cloud.now()}`) };
};

/** The entry's own mark, and when this cloud has told somebody of the place: null where it did so before it signed them. */
function readMark(cloud: Cloud, { cursor, mark }: Place): { entry: string | null; toldMs: number | null } {
  const told = mark?.slice(0, mark.lastIndexOf('.')) ?? '';
  if (!mark || !sameSecret(mark, signed(cloud, cursor, told))) return { entry: mark, toldMs: null };
  // The first that were signed name no time.
  const [entry = null, toldMs = cloud.now()] = told.split('.');
  return { entry, toldMs: Number(toldMs) };
}

const refusalOf = (cloud: Cloud, code: string, message: string) => ({
  bootstrap_required: true,
  code,
  message,
  retention_days: cloud.settings.retention_days,
});

/** Null unless this cloud has never written what the device was told of: it was set back to a backup since. */
function unknownPlaceRefusal(cloud: Cloud, place: Place) {
  const { cursor, mark } = place;
  const known = mark && cloud.log.markAt(cursor);
  const isOther = known && readMark(cloud, place).entry !== known;
  return cursor > cloud.log.head || isOther
    ? refusalOf(cloud, 'CURSOR_UNKNOWN', 'The cloud does not know this position. Download the outlet again.')
    : null;
}

/** The same, and the cloud hears by it that it was set back. */
export function lostPlaceRefusal(cloud: Cloud, place: Place) {
  const refusal = unknownPlaceRefusal(cloud, place);
  if (!refusal) return null;
  const toldMs =
    readMark(cloud, place).toldMs ?? (isRecent(cloud, notedMs(cloud, 'feed_marks_signed')) ? cloud.now() : null);
  // A refused call writes nothing.
  if (toldMs !== null) {
    cloud.memory.setBackHeardAt = cloud.nowIso();
    cloud.memory.lostPlaceToldMs = Math.max(cloud.memory.lostPlaceToldMs, toldMs);
  }
  return refusal;
}

export function assertKnowsPlace(cloud: Cloud, place: Place): void {
  const refusal = lostPlaceRefusal(cloud, place);
  if (refusal) throw new Refusal(409, 'bootstrap_required', refusal);
}

const SET_BACK_NOTED = 'set_back_noted';
const LOST_PLACE_TOLD = 'lost_place_told';

const notedMs = (cloud: Cloud, name: string): number | null => parseTimeMs(cloud.db.get('cloud_state', name)?.value);

const isRecent = (cloud: Cloud, ms: number | null): boolean => ms !== null && cloud.now() - ms < SENT_KEPT_FOR_MS;

/** An upload that is refused takes the note back, and leaves it to the next. */
export function noteSetBack(cloud: Cloud): void {
  const { setBackHeardAt, lostPlaceToldMs } = cloud.memory;
  if (!setBackHeardAt || (cloud.db.get('cloud_state', SET_BACK_NOTED)?.value ?? '') >= setBackHeardAt) return;
  const note = 'INSERT OR REPLACE INTO cloud_state (id, value) VALUES (?, ?)';
  cloud.db.run(note, SET_BACK_NOTED, cloud.nowIso());
  cloud.db.run(note, LOST_PLACE_TOLD, toIso(Math.max(lostPlaceToldMs, notedMs(cloud, LOST_PLACE_TOLD) ?? 0)));
}

/** When a till last heard that the cloud was set back. What was changed before may name versions that are no more. */
export const setBackNotedMs = (cloud: Cloud): number => notedMs(cloud, SET_BACK_NOTED) ?? -Infinity;

/** Whether some till may still have to send again what the cloud has lost: it had taken that by when it told of the place. */
export const mayLackRecords = (cloud: Cloud): boolean =>
  isRecent(cloud, notedMs(cloud, LOST_PLACE_TOLD) ?? notedMs(cloud, SET_BACK_NOTED));

/** The answer to a place that the feed cannot go on from, or null. */
export function cursorRefusal(cloud: Cloud, cursor: number) {
  const unknown = unknownPlaceRefusal(cloud, { cursor, mark: null });
  if (unknown) return unknown;
  const next = cloud.db.first<LogEntry>(
    'SELECT at_ms FROM change_log WHERE position > ? ORDER BY position LIMIT 1',
    cursor,
  );
  const isPastRetention = cursor < cloud.log.floor || (next && next.at_ms < retentionStartMs(cloud));
  return isPastRetention
    ? refusalOf(cloud, 'CURSOR_PAST_RETENTION', 'This device was away for too long. Download the outlet again.')
    : null;
}

/** The last position at or before a time. */
export const positionAt = (cloud: Cloud, ms: number): number =>
  cloud.db.column<number>('SELECT position FROM change_log WHERE at_ms <= ? ORDER BY at_ms DESC LIMIT 1', ms)[0] ?? 0;

export function entriesBetween(
  cloud: Cloud,
  reader: Reader,
  { after, upTo, limit = -1 }: { after: number; upTo: number; limit?: number },
): LogEntry[] {
  return cloud.db.all(
    `SELECT * FROM change_log WHERE position > @after AND position <= @upTo
       AND audience IN (@store, @catalog, @merchant, @device, '*')
       AND table_name NOT IN (SELECT value FROM json_each(@hidden)) ORDER BY position LIMIT CAST(@limit AS INTEGER)`,
    {
      ...outletParams(reader.store),
      device: privateAudience(reader),
      hidden: JSON.stringify(reader.hidden),
      after: Math.max(after, cloud.log.floor),
      upTo,
      limit,
    },
  );
}

export function pageAfter(cloud: Cloud, reader: Reader, position: number) {
  const { page_size } = cloud.settings;
  const entries = entriesBetween(cloud, reader, { after: position, upTo: cloud.log.head, limit: page_size + 1 });
  const hasMore = entries.length > page_size;
  return { entries: entries.slice(0, page_size), hasMore, last: hasMore ? entries[page_size - 1] : undefined };
}

/** A product shows each outlet its own stock. */
export function rowFor(cloud: Cloud, storeId: string, table: string, data: string): JsonRecord {
  const row = JSON.parse(data);
  return table === 'products' ? { ...row, stock_quantity: stockAt(cloud, floorOf(storeId), row.id) } : row;
}

export function toChange(
  cloud: Cloud,
  { store }: Reader,
  { table_name, operation, entity_id, at_ms, ...entry }: LogEntry,
) {
  const data = rowFor(cloud, store.id, table_name, entry.data);
  return {
    table: table_name,
    operation,
    entity_id,
    data,
    version: data.version ?? null,
    server_timestamp: toIso(at_ms),
  };
}

/** The changes after a time, and the time to go on from. */
export function pageSince(cloud: Cloud, reader: Reader, sinceMs: number) {
  const { entries, hasMore, last } = pageAfter(cloud, reader, positionAt(cloud, sinceMs));
  return { entries, hasMore, untilMs: last?.at_ms ?? cloud.log.mark(cloud.now()) };
}

export const timeRefusal = (cloud: Cloud, sinceMs: number) => cursorRefusal(cloud, positionAt(cloud, sinceMs));
