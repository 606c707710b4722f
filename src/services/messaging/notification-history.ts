// A short log of what reached this device in the background. It never leaves the device by itself.
import { withLocalDb } from '#db/connection.ts';
import { updateRow, upsertRows } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { sleep } from '#lib/async.ts';
import { randomBase36 } from '#lib/ids.ts';
import { nowIso, nowMs, SECOND_MS } from '#lib/time.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { useAuthStore } from '#state/auth-store.ts';

const TAG = '[NotificationHistory]';
const KEPT_DAYS = 7;
const KEPT_ROWS = 50;
const DEBUG_BATCH_MS = 2 * SECOND_MS;
const NEWEST_FIRST = 'ORDER BY received_at DESC, rowid DESC';
/** What the sync does, and that there is something for it to fetch. Only news of one's own job is for people. */
const IS_OF_SYNC = `(type = 'sync_debug' OR COALESCE(data ->> '$.scope', 'members') <> 'members')`;

/** By turns a notification and a sync event, or the events of one busy hour would push out all that people read. */
const KEPT_FIRST = `ORDER BY row_number() OVER (PARTITION BY ${IS_OF_SYNC} ${NEWEST_FIRST})`;

type HistoryRow = Omit<Row<'notification_history'>, 'created_at'>;

export interface NotificationHistoryItem {
  id: string;
  type: string;
  title: string;
  body: string;
  data: JsonRecord;
  action: string;
  actionAt: string;
  receivedAt: string;
  storeId?: string;
  storeName?: string;
}

export const isOfSync = ({ type, data }: NotificationHistoryItem): boolean =>
  type === 'sync_debug' || (data.scope ?? 'members') !== 'members';

interface NewEntry {
  type: string;
  title: string;
  body?: string;
  data?: object;
  storeId?: string;
  storeName?: string;
}

const mapRowToItem = (row: HistoryRow): NotificationHistoryItem => ({
  id: row.id,
  type: row.type,
  title: row.title,
  body: row.body ?? '',
  data: asRecord(row.data),
  action: row.action,
  actionAt: row.action_at,
  receivedAt: row.received_at,
  ...(row.store_id && { storeId: row.store_id }),
  ...(row.store_name && { storeName: row.store_name }),
});

function rowOf({ type, title, body = '', data = {}, storeId, storeName }: NewEntry): HistoryRow {
  const now = nowIso();
  return {
    id: `notif_${nowMs()}_${randomBase36(7)}`,
    type,
    title,
    body,
    data: JSON.stringify(data),
    action: 'received',
    action_at: now,
    received_at: now,
    store_id: storeId ?? null,
    store_name: storeName ?? null,
  };
}

function cleanup(db?: LocalDb): Promise<unknown> {
  const oldest = new Date(nowMs());
  oldest.setDate(oldest.getDate() - KEPT_DAYS);
  const sql = `DELETE FROM notification_history
    WHERE received_at < ? OR id NOT IN (SELECT id FROM notification_history ${KEPT_FIRST} LIMIT ${KEPT_ROWS})`;
  return withLocalDb((db) => db.run(sql, [oldest.toISOString()]), db);
}

let isInitialized = false;

/** The table comes with the schema; what is left to do is to drop what has grown old since the last page. */
async function initialize(db?: LocalDb): Promise<void> {
  if (isInitialized) return;
  await cleanup(db);
  isInitialized = true;
  console.log(`${TAG} Initialized`);
}

const write = (rows: HistoryRow[]): Promise<unknown> =>
  withDbTransaction(
    async (db) => {
      await upsertRows('notification_history', rows, db);
      return cleanup(db);
    },
    { label: 'notification-history' },
  );

/** On a shared till the history also holds what was for a colleague. */
const IS_FOR_USER = `COALESCE(data ->> '$.user_id', ?1) = ?1`;

const reader = () => useAuthStore.getState().user?.id ?? '';

async function list(where = 'true', params: SqlParams = [], db?: LocalDb): Promise<NotificationHistoryItem[]> {
  await initialize(db);
  const sql = `SELECT * FROM notification_history WHERE ${IS_FOR_USER} AND ${where} ${NEWEST_FIRST}`;
  return (await withLocalDb((db) => db.all<HistoryRow>(sql, [reader(), ...params]), db)).map(mapRowToItem);
}

const unwritten: HistoryRow[] = [];
let batch: Promise<unknown> | undefined;

export const notificationHistoryService = {
  initialize,
  cleanup,

  async add(entry: NewEntry): Promise<NotificationHistoryItem> {
    const row = rowOf(entry);
    await write([row]);
    return mapRowToItem(row);
  },

  /** Every sale causes several of these. They are written together, so that the next sale waits for one write at most. */
  async addDebugEvent(event: Omit<NewEntry, 'type'>): Promise<NotificationHistoryItem> {
    const row = rowOf({ ...event, type: 'sync_debug' });
    unwritten.push(row);
    batch ??= sleep(DEBUG_BATCH_MS).then(() => {
      batch = undefined;
      return write(unwritten.splice(0).slice(-KEPT_ROWS));
    });
    await batch;
    return mapRowToItem(row);
  },

  async updateAction(id: string, action: string): Promise<void> {
    await updateRow('notification_history', id, { action, action_at: nowIso() });
  },

  getAll: (db?: LocalDb) => list(undefined, undefined, db),
  getByStore: (storeId: string) => list('store_id = ?2', [storeId]),
  getCount: async (): Promise<number> => (await list()).length,
  /** What people read, without the sync's own events. */
  countSince: async (time: string): Promise<number> =>
    (await list(`NOT ${IS_OF_SYNC} AND received_at > ?2`, [time])).length,

  async clearAll(): Promise<void> {
    await withLocalDb((db) => db.run(`DELETE FROM notification_history WHERE ${IS_FOR_USER}`, [reader()]));
    console.log(`${TAG} Cleared all notifications`);
  },
};
