/*
 * Serves a device what has changed since it last asked, a page per call. `pull` first settles who
 * is asking, then hands over to one branch: customer profiles, older sales, or the change feed by
 * cursor or by time. Both kinds of feed read the same log, and each answer names the place to go
 * on from, which the device sends back. A place that the feed cannot go on from ends in a 409
 * before any change is read.
 */
import { MINUTE_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import type { Call } from '../core/call.ts';
import type { LogEntry } from '../core/change-log.ts';
import type { Cloud } from '../core/cloud.ts';
import { sentMsOf } from '../core/device-clock.ts';
import { invalid, Refusal } from '../core/refusal.ts';
import type { Row } from '../core/tables.ts';
import { queryWire, wire } from '../core/wire.ts';
import { seeDevice } from '../devices/admission.ts';
import { noteNews } from '../devices/syncs.ts';
import { holdsAnyRight, noAccess } from '../members/access.ts';
import type { WorkCall } from '../members/entries.ts';
import { countsOf } from './counts.ts';
import {
  assertKnowsPlace,
  cursorRefusal,
  entriesBetween,
  type Place,
  pageAfter,
  pageSince,
  placeAt,
  positionAt,
  type Reader,
  readerOf,
  timeRefusal,
  toChange,
} from './feed.ts';
import { salesBefore } from './sales-history.ts';

/** A device may have taken its `last_sync` from its own clock. */
const CLOCK_ALLOWANCE_MS = 2 * MINUTE_MS;

/**
 * Null, 0 and an empty string start from 0, and " 42 " reads as 42. Signs, fractions and blanks
 * alone are refused.
 */
function readCursor(value: unknown): number {
  const digits = String(value || '0').trim();
  if (!/^\d+$/.test(digits)) throw invalid('cursor', `Invalid oplog cursor: ${digits}`);
  return Number(digits);
}

export const readPlace = ({ cursor, mark }: JsonRecord): Place => ({
  cursor: readCursor(cursor),
  mark: firstText(mark),
});

function pullByCursor(cloud: Cloud, reader: Reader, cursor: number): JsonRecord {
  if (!cloud.settings.oplog_changefeed)
    throw new Refusal(503, 'oplog_unavailable', { message: 'Oplog feed temporarily unavailable' });
  // `entriesBetween` starts at the log's floor when the cursor is older, so without this check
  // forgotten entries would be skipped unnoticed.
  const refusal = cursorRefusal(cloud, cursor);
  if (refusal) throw new Refusal(409, 'bootstrap_required', refusal);

  const { store } = reader;
  const { entries, hasMore, last } = pageAfter(cloud, reader, cursor);
  // The last page goes on from the head, not from its last entry. With pages of 2, entries at 5, 6
  // and 9 and the head at 12, the cursor is 6 and then 12. Left at 9, it would have entries for
  // other readers ahead of it, and once those were past retention `cursorRefusal` would turn the
  // device away.
  return {
    protocol: 'oplog',
    ...placeAt(cloud, last?.position ?? cloud.log.head),
    hasMore,
    changes: entries.map((entry) => toChange(cloud, reader, entry)),
    store_catalog: {
      store_id: store.id,
      catalog_id: store.catalog_id,
      catalog_name: cloud.db.get('catalogs', store.catalog_id)?.name ?? null,
    },
    server_counts: hasMore ? undefined : countsOf(cloud, store),
  };
}

/** For a device that has read on by cursor already, and would show again what it has deleted until the last page came. */
function withoutDeleted(cloud: Cloud, entries: LogEntry[]): LogEntry[] {
  const keyOf = (entry: LogEntry) => `${entry.audience} ${entry.table_name} ${entry.entity_id}`;
  const deleted = cloud.db.all<LogEntry>(
    `SELECT audience, table_name, entity_id, max(position) AS position FROM change_log
     WHERE position > ? AND operation = 'delete' GROUP BY audience, table_name, entity_id`,
    entries[0]?.position ?? cloud.log.head,
  );
  const positions = new Map(deleted.map((entry) => [keyOf(entry), entry.position]));
  // With a create at 10 and a delete at 30, a page up to 20 drops the create; the delete comes
  // with its own page. A row created again at 40 stays, as does the delete itself.
  return entries.filter((entry) => entry.position >= (positions.get(keyOf(entry)) ?? 0));
}

function pullByTime(cloud: Cloud, reader: Reader, sinceMs: number): JsonRecord {
  const refusal = timeRefusal(cloud, sinceMs);
  if (refusal) throw new Refusal(409, 'bootstrap_required', refusal);

  // The allowance comes on top of the page, or a busy two minutes would be served for ever. The time at which a page
  // ended is the cloud's own and needs none.
  const { pageEnds } = cloud.memory;
  const repeatFrom = positionAt(cloud, pageEnds.has(sinceMs) ? sinceMs : sinceMs - CLOCK_ALLOWANCE_MS);
  // Ends where `pageSince` begins, so the two lists neither overlap nor leave a gap. It has no
  // limit of its own.
  const repeated = entriesBetween(cloud, reader, { after: repeatFrom, upTo: positionAt(cloud, sinceMs) });
  const { entries, hasMore, untilMs } = pageSince(cloud, reader, sinceMs);
  // Found again only if the device sends back this very millisecond. Should the memory be lost,
  // the two minutes are merely repeated.
  if (hasMore) pageEnds.add(untilMs);
  // The repeated ones go first: `withoutDeleted` takes the first entry for the earliest. The head
  // is named with the last page alone, as before that there are entries still to come.
  return {
    changes: withoutDeleted(cloud, [...repeated, ...entries]).map((entry) => toChange(cloud, reader, entry)),
    server_timestamp: toIso(untilMs),
    hasMore,
    feed: hasMore ? undefined : placeAt(cloud, cloud.log.head),
  };
}

function pullProfiles(cloud: Cloud, { store }: Reader, after: JsonRecord): JsonRecord {
  const { page_size } = cloud.settings;
  // Time and id are compared as a pair, so profiles changed at the same moment are not lost where
  // a page ends between them. The one row too many only shows whether there are more.
  const found = queryWire(
    cloud.db,
    'customer_profiles',
    'merchant_id = ? AND (updated_at, id) > (?, ?) ORDER BY updated_at, id LIMIT CAST(? AS INTEGER)',
    store.merchant_id,
    firstText(after.updated_at) ?? '',
    firstText(after.id) ?? '',
    page_size + 1,
  );
  const rows = found.slice(0, page_size);
  const { updated_at, id } = rows.at(-1) ?? after;
  return {
    customer_profile_snapshot: {
      unavailable: false,
      rows,
      hasMore: found.length > page_size,
      next: id ? { updated_at, id } : null,
    },
  };
}

/** Somebody without a job hears of their own membership alone, and stays where they are until there is one. */
function pullNothing({ cloud, body }: Call, { id, version, updated_at }: Row<'store_members'>): JsonRecord {
  if (body.hydrate_customer_profiles === true) return { customer_profile_snapshot: { unavailable: true, rows: [] } };
  if (body.older_sales === true) return { older_sales: { changes: [], next: null } };
  const data = wire(cloud.db, 'store_members', { id });
  const own = {
    table: 'store_members',
    operation: 'update',
    entity_id: id,
    data,
    version,
    server_timestamp: updated_at,
  };
  // The device gets back the place it sent. The head instead would make it miss whatever changed
  // before it had a job again.
  const place =
    body.protocol === 'oplog'
      ? { protocol: 'oplog', cursor: String(readCursor(body.cursor)) }
      : { server_timestamp: toIso(parseTimeMs(body.last_sync) ?? 0) };
  return { ...place, hasMore: false, changes: [own] };
}

export function pull(call: WorkCall): JsonRecord {
  const { cloud, body } = call;
  const { actor } = call;
  const reader = readerOf(actor, call.caller.deviceId);
  if (actor.member.status !== 'active') {
    // Checked even for those who are turned away, since `lostPlaceRefusal` is how the cloud hears
    // that it was set back.
    assertKnowsPlace(cloud, readPlace(asRecord(body.feed)));
    throw noAccess(actor.member.status);
  }
  seeDevice(cloud, actor, reader.deviceId);
  if (!holdsAnyRight(actor)) return pullNothing(call, actor.member);
  if (body.hydrate_customer_profiles === true)
    return pullProfiles(cloud, reader, asRecord(body.profile_snapshot_after));
  if (body.older_sales === true)
    return { ...salesBefore(cloud, reader, asRecord(body.older_sales_before)), server_time: cloud.nowIso() };
  // The branches above carry places of their own and do not need this one. It comes before
  // `noteNews`, so a refused call leaves no news.
  assertKnowsPlace(cloud, readPlace(asRecord(body.feed)));
  noteNews(cloud, actor.store.id, sentMsOf(cloud, body.sent_at, call.arrivedMs), body.has_unsent === true);
  const page =
    body.protocol === 'oplog'
      ? pullByCursor(cloud, reader, readCursor(body.cursor))
      : pullByTime(cloud, reader, parseTimeMs(body.last_sync) ?? 0);
  return { ...page, server_time: cloud.nowIso() };
}
