import { sqliteOrderableTimestampSql } from '#db/timestamps.ts';
import { nowIso } from '#lib/time.ts';
import { withOutboxWrite } from './marks.ts';
import { SQL_DONE_WITH } from './overtaking.ts';
import { putAway } from './sent.ts';

/** Deletes the rows synced up to `cutOff`, and of the other synced rows all but the newest. Never an open row. */
export function purgeSynced(cutOff = nowIso(), { maxSyncedRows = 5000 } = {}): Promise<number> {
  return withOutboxWrite(async (db) => {
    const old = await putAway(`${SQL_DONE_WITH} AND synced_at <= ?`, [cutOff], db);
    const surplus = await putAway(
      `rowid IN (
         SELECT rowid FROM sync_queue WHERE ${SQL_DONE_WITH}
         ORDER BY ${sqliteOrderableTimestampSql('COALESCE(synced_at, created_at)')} DESC, rowid DESC LIMIT -1 OFFSET ?)`,
      [maxSyncedRows],
      db,
    );
    return old + surplus;
  });
}
