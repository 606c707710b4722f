// The rescue pack: one JSON document with every unsent change, and the sales, customers and ledger rows they name.
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { sha256Hex } from '#lib/ids.ts';
import { nowIso, parseTimeMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, asRecords, firstText, isRecord, type JsonRecord, parseJson } from '#lib/values.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { APP_VERSION, BUILD_NUMBER } from '#platform/version.ts';
import { clockSetMs, likelyClockAheadMs } from '#services/cloud/clock.ts';
import { queueRecordId } from '#services/outbox/entity.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import type { OutboxRow } from '#services/outbox/types.ts';

const FORMAT = 'tavo-pos-pending-uploads';
/**
 * parseRescuePack accepts this number and no other, so raising it shuts out the files that people
 * have kept.
 */
const FORMAT_VERSION = 1;

export interface ImportCounts {
  queueInserted: number;
  queueSkipped: number;
  relatedInserted: number;
  /** Records whose edits stayed in the file, because somebody has changed the same since. */
  leftOut?: string[];
}

/**
 * Also spread into the results of failed imports, so that callers find the counts there too.
 */
export const NOTHING_IMPORTED: ImportCounts = { queueInserted: 0, queueSkipped: 0, relatedInserted: 0 };

/** In the order of a restore: a row comes after the one it belongs to. */
export const RELATED = [
  { table: 'customers', column: 'id', ids: 'customers' },
  { table: 'transactions', column: 'id', ids: 'sales' },
  { table: 'transaction_items', column: 'transaction_id', ids: 'sales' },
  { table: 'sales', column: 'id', ids: 'sales' },
  { table: 'sale_items', column: 'sale_id', ids: 'sales' },
  { table: 'credit_transactions', column: 'id', ids: 'credits' },
] as const;

/**
 * Derived from RELATED, so a table added there is at once a permitted key of a pack's related
 * rows.
 */
export type RelatedTable = (typeof RELATED)[number]['table'];

/**
 * Types of queue rows that belong to a sale. A row of any of them brings the sale's rows from four
 * tables, the two for heads and the two for items.
 */
const SALE_TYPES = ['transactions', 'sales', 'orders', 'order_cancellations'];

/**
 * Partial because a file may come from a build that wrote fewer columns: a reader has to reckon
 * with a missing payload, time or author.
 */
export type QueueEntry = Partial<ReturnType<typeof toQueueEntry>>;

export interface RescuePack {
  format: string;
  formatVersion: number;
  appVersion: string;
  buildNumber: string;
  storeId: string;
  deviceId: string | null;
  exportedAt: string;
  /** That device's, by then. Packs of earlier versions lack it. */
  clock?: { aheadMs: number | null; setMs: number };
  /**
   * Made by checksumOf. Comparing it is left to whoever restores the pack, as parseRescuePack does
   * not do it.
   */
  checksum: string;
  queue: QueueEntry[];
  related: Partial<Record<RelatedTable, JsonRecord[]>>;
  counts: Record<'queue' | 'transactions' | 'sales' | 'customers' | 'creditTransactions', number>;
}

/** The pack itself is at fault: trying again won't help. */
export class UnusablePackError extends UserError {
  override name = 'UnusablePackError';
}

/** Also inside of JSON that is itself a text. */
const AUTHOR_TOKEN = /(author_token\\*":\s*)\\*"[\w.-]*\\*"/g;

/** A pack may be read by anybody, and whoever restores it vouches for its rows. */
const withoutAuthorTokens = (text: string): string => text.replace(AUTHOR_TOKEN, '$1null');

/**
 * Names its columns one by one, so a new column of the outbox stays out of packs until it is added
 * here. QueueEntry is derived from this result and follows along. An empty payload becomes '{}'
 * and a missing retry count 0.
 */
const toQueueEntry = (row: OutboxRow) => ({
  id: row.id,
  entity_type: row.entity_type,
  entity_id: row.entity_id,
  operation: row.operation,
  payload: withoutAuthorTokens(row.payload || '{}'),
  client_timestamp: row.client_timestamp,
  sync_status: row.sync_status,
  retry_count: row.retry_count ?? 0,
  last_error: row.last_error,
  last_server_version: row.last_server_version,
  last_conflict_at: row.last_conflict_at,
  retry_policy_reason: row.retry_policy_reason,
  created_at: row.created_at,
  made_after: row.made_after,
  clock_ahead_ms: row.clock_ahead_ms,
  clock_set_ms: row.clock_set_ms,
  created_by_user_id: row.created_by_user_id,
});

/** A later edit may have joined a change that waits, in the same row. */
export const isStepAhead = (entry: QueueEntry, { payload }: Pick<OutboxRow, 'payload'>): boolean => {
  // A payload without a readable updated_at counts as 0. So a packed edit with a time is ahead of
  // a row here without one, while two rows without times, or with the same time, are not ahead of
  // each other.
  const [packed, here] = [entry.payload, payload].map((sent) => parseTimeMs(asRecord(sent).updated_at) ?? 0);
  return (packed ?? 0) > (here ?? 0);
};

/**
 * Covers the store, the ids in the order of the queue, and the export time. Whoever adds, drops or
 * reorders entries has to work it out anew; a changed payload leaves it as it was.
 */
export const checksumOf = ({ storeId, queue, exportedAt }: Pick<RescuePack, 'storeId' | 'queue' | 'exportedAt'>) =>
  sha256Hex(JSON.stringify([storeId, queue.map((entry) => entry.id), exportedAt]));

/**
 * Sorts the queue rows by what they speak of, then reads the records of each kind from the tables
 * in RELATED. It expects to run in the transaction that has read the rows.
 */
async function readRelated(rows: OutboxRow[], db: LocalDb): Promise<RescuePack['related']> {
  const ofType = (types: string[]) => rows.filter((row) => types.includes(row.entity_type));
  const idsOf = (types: string[]) => ofType(types).map((row) => queueRecordId(row.entity_type, row.entity_id));
  // A ledger row names its customer in the payload, not in its entity id. A row without one adds
  // nothing, since flatMap drops the empty list.
  const debtors = ofType(['credit_transactions']).flatMap((row) => firstText(asRecord(row.payload).customer_id) ?? []);
  const named = {
    sales: idsOf(SALE_TYPES),
    customers: [...idsOf(['customers']), ...debtors],
    credits: idsOf(['credit_transactions']),
  };
  const related: RescuePack['related'] = {};
  for (const { table, column, ids } of RELATED) {
    // A table without ids gets no key at all, which is why packOf counts with a fallback of 0.
    if (named[ids].length === 0) continue;
    // The ids travel as one bound list, so the statement has a single parameter however many there
    // are.
    const rows = await db.all<JsonRecord>(`SELECT * FROM ${table} WHERE ${column} IN ${SQL_LIST}`, [
      listOf(named[ids]),
    ]);
    // Metadata is JSON kept as text, and may hold an author token just as a payload does.
    related[table] = rows.map((row) =>
      typeof row.metadata === 'string' ? { ...row, metadata: withoutAuthorTokens(row.metadata) } : row,
    );
  }
  return related;
}

/**
 * Wraps rows that are already read into a pack, without touching the database. With the defaults
 * it gives a valid pack with an empty queue. The device id is null when it can't be had, which
 * does not stop the backup.
 */
export async function packOf(
  storeId: string,
  queue: QueueEntry[] = [],
  related: RescuePack['related'] = {},
): Promise<RescuePack> {
  // Taken once, because the same text must stand in the pack and go into its checksum.
  const exportedAt = nowIso();
  return {
    format: FORMAT,
    formatVersion: FORMAT_VERSION,
    appVersion: APP_VERSION,
    buildNumber: BUILD_NUMBER,
    storeId,
    deviceId: (await attempt('[EmergencyRescue] No device id for the pack', getOrCreateDeviceId)) ?? null,
    exportedAt,
    clock: { aheadMs: likelyClockAheadMs(), setMs: clockSetMs() },
    checksum: checksumOf({ storeId, queue, exportedAt }),
    queue,
    related,
    counts: {
      queue: queue.length,
      transactions: related.transactions?.length ?? 0,
      sales: related.sales?.length ?? 0,
      customers: related.customers?.length ?? 0,
      creditTransactions: related.credit_transactions?.length ?? 0,
    },
  };
}

/** Read in one transaction, so that the pack never holds half a sale. */
export async function buildRescuePack(storeId: string, db?: LocalDb): Promise<RescuePack> {
  const read = async (db: LocalDb) => {
    const rows = await listOpenQueueItems(db);
    return { rows, related: await readRelated(rows, db) };
  };
  // A caller that is already working with a database handle passes it on here, and read gets the
  // handle of the transaction.
  const { rows, related } = await withDbTransaction(read, { db, label: 'rescue:build' });
  return packOf(storeId, rows.map(toQueueEntry), related);
}

/**
 * Checks from the outside in, so that the message names the first thing that is wrong: JSON, then
 * the object, the format, the version, and last the store and the queue. It looks at neither the
 * checksum nor the single entries.
 */
export function parseRescuePack(text: string): RescuePack {
  const pack = parseJson(text);
  if (pack === undefined) throw new UnusablePackError('Backup file is not valid JSON.');
  // A list is valid JSON but no record, so '[]' ends here and not at the format.
  if (!isRecord(pack)) throw new UnusablePackError('Backup file is empty or invalid.');
  if (pack.format !== FORMAT) throw new UnusablePackError('This file is not an Tavo POS pending-upload backup.');
  if (pack.formatVersion !== FORMAT_VERSION) {
    throw new UnusablePackError(`Unsupported backup version (${pack.formatVersion}).`);
  }
  if (!firstText(pack.storeId) || !Array.isArray(pack.queue)) {
    throw new UnusablePackError('Backup is missing store or queue data.');
  }
  // Goes by the tables in RELATED and not by the keys of the file, so a table that is not listed
  // there is dropped.
  const related = RELATED.map(({ table }) => [table, asRecords(asRecord(pack.related)[table])]);
  return { ...pack, queue: pack.queue.map(asRecord), related: Object.fromEntries(related) } as unknown as RescuePack;
}
