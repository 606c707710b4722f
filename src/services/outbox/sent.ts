// What the cloud has taken is kept for two weeks. One that was set back to a backup lacks the latest of it, and gets it
// again, under the ids that it had: of what it still has, nothing counts twice.
import { type Row, TABLES } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso, nowMs, toIso } from '#lib/time.ts';
import { SENT_KEPT_FOR_MS } from '#lib/trade/sent-again.ts';
import { toCloudTime } from '#services/cloud/clock.ts';
import { SQL_KEPT_HERE } from './kept-here.ts';
import { withOutboxWrite } from './marks.ts';
import type { OutboxRow } from './types.ts';

const COLUMNS = Object.keys(TABLES.sent_changes.columns).join(', ');

/** A movement whose answer was lost has no time of the cloud: it came back with the feed. It counts as taken just now. */
const OF_QUEUE = COLUMNS.replace('server_timestamp', 'COALESCE(server_timestamp, ?) AS server_timestamp');

/** Not what was given up for the cloud's own version, or has become part of a later change. */
const SQL_WAS_TAKEN = `sync_status = 'synced' AND (server_timestamp IS NOT NULL OR entity_type = 'inventory') AND NOT ${SQL_KEPT_HERE}
  AND COALESCE(conflict_resolution, '') NOT IN ('server_wins', 'superseded')`;

/** Takes finished rows out of the outbox. Of their author's token only what proves this row stays. Returns how many there were. */
export async function putAway(where: string, params: (string | number)[], db: LocalDb): Promise<number> {
  await db.run(
    `INSERT OR REPLACE INTO sent_changes (${COLUMNS})
     SELECT ${OF_QUEUE} FROM sync_queue WHERE ${where} AND ${SQL_WAS_TAKEN} ORDER BY rowid`,
    [toCloudTime(nowIso()), ...params],
  );
  const { changes } = await db.run(`DELETE FROM sync_queue WHERE ${where}`, params);
  await db.run('DELETE FROM sent_changes WHERE server_timestamp < ?', [toIso(nowMs() - SENT_KEPT_FOR_MS)]);
  return changes;
}

/** A hand-over to the next database is one text in memory. */
const MOST_HANDED_OVER = 10_000;

/** The newest of what the cloud has taken, oldest first. */
export const readSent = (db: LocalDb): Promise<Row<'sent_changes'>[]> =>
  db.all(
    `SELECT ${COLUMNS} FROM (
       SELECT 0 AS part, rowid AS place, ${COLUMNS} FROM sent_changes
       UNION ALL SELECT 1, rowid, ${OF_QUEUE} FROM sync_queue WHERE ${SQL_WAS_TAKEN}
       ORDER BY part DESC, place DESC LIMIT ${MOST_HANDED_OVER})
     ORDER BY part, place`,
    [toCloudTime(nowIso())],
  );

/** With this note the row counts as one of which the cloud may know. */
export const SENT_AGAIN = 'Sent again, since the cloud was set back';

/**
 * Queues again what the cloud has taken since then, by its own clock, or all that is kept. It goes ahead of what waits,
 * which may build on it.
 */
export function sendAgain(since: string | null, db?: LocalDb): Promise<number> {
  return withOutboxWrite(async (db) => {
    const isLater = 'julianday(server_timestamp) > COALESCE(julianday(?1), 0)';
    const open: Partial<OutboxRow> = { sync_status: 'pending', last_error: SENT_AGAIN };
    const here = await db.run(
      `UPDATE sync_queue SET sync_status = ?2, last_error = ?3, synced_at = NULL, server_timestamp = NULL, push_attempts = 0,
         outbox_author_token = COALESCE(outbox_author_token, author_proof)
       WHERE (${isLater} OR server_timestamp IS NULL) AND ${SQL_WAS_TAKEN}`,
      [since, ...Object.values(open)],
    );
    const first = (await db.first<{ place: number }>('SELECT MIN(rowid) AS place FROM sync_queue'))?.place ?? 1;
    const putAway = await db.run(
      `INSERT OR IGNORE INTO sync_queue (rowid, ${COLUMNS}, ${Object.keys(open)}, outbox_author_token)
       SELECT ?4 - row_number() OVER (ORDER BY rowid DESC), ${COLUMNS}, ?2, ?3, author_proof FROM sent_changes WHERE ${isLater}`,
      [since, ...Object.values(open), first],
    );
    await db.run(`DELETE FROM sent_changes WHERE ${isLater}`, [since]);
    return here.changes + putAway.changes;
  }, db);
}
