// A download leaves alone what it does not bring itself: visits, rounds, goals, partners' prices. The feed brings all of
// that behind it. After the cloud was set back, what does not come is lost there, and nobody would ever take it away here.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { FEED_ONLY, FEED_ONLY_TABLES } from '#lib/trade/feed-only.ts';
import type { JsonRecord } from '#lib/values.ts';
import { openApplyContext } from '../apply/apply-change.ts';
import { readLocalWork } from '../apply/local-work.ts';
import { applierOf } from '../apply/tables/index.ts';

const keyOf = (storeId: string) => `sync:rows_in_doubt:${storeId}`;

// e.g. table = 'agent_visits'
const isOfOutlet = (table: keyof typeof FEED_ONLY) =>
  `deleted_at IS NULL AND coalesce(${FEED_ONLY[table]}, ?1) IN (?1, (SELECT merchant_id FROM stores WHERE id = ?1))`;

/** Call with the download. The cloud's versions begin at 1, so each row that it still has gets another one. */
export async function doubtRowsOfFeed(storeId: string, db: LocalDb): Promise<void> {
  const work = await readLocalWork(db);
  for (const table of FEED_ONLY_TABLES) {
    const sql = `UPDATE ${table} AS t SET version = 0 WHERE ${isOfOutlet(table)} AND id NOT IN ${SQL_LIST}`;
    await db.run(sql, [storeId, listOf(work.idsOf(table))]);
  }
  await setAppState(keyOf(storeId), 'yes', db);
}

/** Call when the feed has been read to its end. */
export async function dropRowsInDoubt(storeId: string): Promise<void> {
  if (!(await getAppState(keyOf(storeId)))) return;
  await withDbTransaction(async (db) => {
    const context = await openApplyContext(db, storeId);
    for (const table of FEED_ONLY_TABLES) {
      const { findHeld, remove } = applierOf(table);
      const sql = `SELECT * FROM ${table} AS t WHERE version = 0 AND ${isOfOutlet(table)}`;
      const rows = await db.all<JsonRecord>(sql, [storeId]);
      const isHeld = await findHeld(rows, context);
      const lost = rows.filter((row) => !isHeld(row)).map((row) => ({ ...row, deleted_at: context.now }));
      await remove(lost, context);
    }
    await deleteAppState(keyOf(storeId), db);
  });
}
